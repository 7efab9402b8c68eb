#pragma once

#include "nq/nq_records.h"

// A narrow surface that leaves a boundary as its neighbour would go on. Its edge v = 0 runs through
// the n points; at each it has the given normal, leaves in the cross direction (both of any length)
// and, with continuity 2 instead of 1, has the given curvature towards the normal. Its width is
// `widthFactor` times the boundary's length.
//
// It starts with equal spans and gets up to `passes` fits, between which spans are halved until
// there are `spanLimit` (0: no limit). The outputs are the largest distance, the largest sine of
// the normals' angle and `carried`; all are -1 when nothing was measured.
//
// 1 within the tolerances, 0 not; *result is the caller's in both cases. -1 and null for a negative
// limit, missing input or a boundary without length.
int zs_collar_srf(int continuity, int degree, double distTol, double angleTol, double carried,
                  int spans, int spanLimit, int passes, double widthFactor, int n,
                  const double* const* points, const double* const* normals,
                  const double* const* crossDirs, const double* curvatures, nq_surface** result,
                  double* maxDist, double* maxAngle, double* carriedOut);
