#pragma once

#include <optional>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// What the sides ask of a cross-section at its two contacts, before its curve is chosen.

// The unit direction of the side's iso-line that an edge alignment measures its angles from: 0, or
// -1 when the header names none.
int zs_msf_get_freeRail_iso_xdir(const zs_msf_header* header, int side, const double* uv,
                                 const zs_msf_multiSrf_srf* entry, double* D);

namespace msf {

struct SectionEnd {
  Vector N;                         // unit normal of the side, towards the section's inside
  Vector T;                         // unit tangent, from the contact into the section
  bool flipped = false;             // N is opposite to the side's oriented normal
  std::optional<double> railEnd;    // the rail's last parameter, when the section lies beyond it
  double curvature = 0;             // along N
  std::optional<double> railwards;  // curvature along the rail, where a law asks for one
  Vector railTangent;               // unit; set with `railwards`
};

struct SectionFrame {
  enum Kind { kCircular, kChordal, kOnFreeRails };
  Kind kind = kCircular;
  SectionEnd ends[2];
  double halfTurnCosine = 1;
};

// The frame of a section between two sides. On free rails its contacts are set here, with their
// surfaces; other sections bring them along. Contacts that coincide get no tangents.
std::optional<SectionFrame> frameOf(const zs_msf_header* header, zs_msf_xsection* x);

// The direction of a chord, slid along the mean of both normals into the plane across the own.
inline Vector slidChord(const Vector& chord, const Vector& ownNormal, const Vector& otherNormal) {
  const Vector mean = (ownNormal + otherNormal) / 2;
  return unit((ownNormal * mean) * chord - (ownNormal * chord) * mean);
}

// The k-th control point as seen from a side.
inline Vector cv(const zs_msf_xsection* x, int side, int k = 0) {
  return Vector(x->point(side, k));
}
inline Vector chordOf(const zs_msf_xsection* x) { return cv(x, 1) - cv(x, 0); }
inline bool isPoint(const zs_msf_xsection* x) { return chordOf(x).length() < NQ_tol_mach10; }

// Moves the third control point from a side so that the section has the end's curvatures there.
void imposeCurvature(zs_msf_xsection* x, int side, const SectionEnd& end);
// Third-order contact with the side's surface or, when `flat`, its tangent plane. Nothing happens
// beyond the side.
void imposeG3(zs_msf_xsection* x, int side, bool flat = false);
// Evens out the legs round the middle of a section of degree 5 or 7.
void smoothMiddlePair(zs_msf_xsection* x, const SectionFrame& frame);

}  // namespace msf
