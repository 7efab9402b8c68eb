#pragma once

#include "modeldefn/fillet/records/Header.h"

// The control points of a cross-section, from its contacts and the header's `xsectType`, which
// SectionKinds.h explains.

// Gives x the header's degree and its points; tubes and sections on free rails get their contacts
// here too. 1 done, 2 done after a neighbouring fillet. 0 when it has no shape, and when its
// contacts coincide: all points are equal then.
int zs_msf_xse_Bez_coeffs(zs_msf_header* header, zs_msf_xsection* x);
int zs_msf_xse_Bez_coeffs_all(zs_msf_header* header);  // the number that are done

// The curvature k and the distance m from the centre, half way along the header's kind of section
// for an arc of radius 1 that turns by phi radians between planes. 0, or -1 when there is none.
int zs_msf_unit_arc_mid(zs_msf_header* header, double phi, double* k, double* m);

namespace msf {

// An empty section of the header's degree; null when it has none.
OwnedSection newSection(const zs_msf_header* header, double u);

// As zs_msf_xse_Bez_coeffs, but a section that is a point counts as done.
bool shapeSection(zs_msf_header* header, zs_msf_xsection* x);

// `xsect_mode` for the types that are shaped by it, else 0.
int modeInForce(const zs_msf_header* header);

}  // namespace msf
