#pragma once

#include "modeldefn/surfalign/rows/CurveEntity.h"

// A copy of bs, the caller's, with some control points moved so that it comes nearer to a curve.
//
// There are |count| rising indices, the first at least 1. With a positive count their neighbours
// within the degree move too; a count of -1 makes one exact least-squares step of that point. The
// outputs are the copy's largest distance and the largest sine of the tangents' angle, which is
// pi / 2 where it runs against the curve. A curve on a surface keeps its refinement switched on.
// 0; or -1, with *maxDist -1 and no copy, for bad indices, missing input or fewer than three
// points.
int zs_refit_crvEntity_CV_list(const nq_spline* bs, int count, const int* indices,
                               zs_crvEntity* entity, double reserved1, double reserved2,
                               nq_spline** result, double* maxDist, double* maxAngle);
