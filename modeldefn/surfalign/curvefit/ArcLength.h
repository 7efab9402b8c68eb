#pragma once

#include "nq/nq_records.h"

// Moves the inner control points along the curve so that its parameter comes nearer to its length.
// Knots and ends stay, and so does a spline of fewer than four points.
void zs_bs_adjust_CVs_to_arclen(nq_spline* bs, int iterations);
