#pragma once

#include "modeldefn/fillet/records/Records.h"

// The profile of a tube: one polynomial spline near an arc of the unit circle, which every
// cross-section scales and places. Angles are in degrees, from x towards y.

// Stores the tube's placement (see zs_msf_tube_data) and profile; on a change the profile is
// fitted anew and the sections and fitted surfaces go. 1 when done. 0 for an end below the start,
// which stores the full circle, and for values that give no profile (at most 16 control points).
int zs_msf_update_tube_data(zs_msf_header* header, double w0, double w1, int degree, int spans,
                            double start_angle, double end_angle);

// The parameter of the profile's point nearest to that angle, else -1. `tube_crv` is the unit arc
// again afterwards. Returns 0.
int zs_msf_tube_v_at_angle(zs_msf_header* header, double angle, double* v);
