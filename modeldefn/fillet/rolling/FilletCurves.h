#pragma once

#include "modeldefn/fillet/records/Records.h"

// Curves derived from a fitted fillet. All are new and the caller's.

// The edges along both sides of a rolling fillet, over the sections' range of u; a clipped one
// gives those that it would have without the clip. 0, or -1 and nulls.
int zs_msf_get_default_fillet_rails(const zs_msf_header* header, nq_spline** rail0,
                                    nq_spline** rail1);

// The sharp edge that the fillet replaces, with its u or, when `normalise`d, with 0 and 1 at the
// end sections. Null without surfaces and sections.
nq_curve* zs_msf_fillet_theoretical(const zs_msf_header* header, int normalise);

// A cubic over [0, 1] that rounds the point of `crv` at u as the fillet does there, but with the
// size `len` in the measure of the chord type. 0, or -1 and null.
int zs_msf_approx_fillet_arc(const nq_srfl* filSrf, const nq_curve* crv, int chordType, double u,
                             double len, nq_spline** arc);
