#pragma once

#include "nq/nq_records.h"

namespace surfalign {

// Which point of the old curve the new one has at a fraction of its domain.
enum ReNurbMatch : int {
  kMatchParameter = 0,        // that at the same fraction of the domain
  kMatchLength = 1,           // that at the same fraction of the length
  kMatchReferenceLength = 2,  // that as far along as the reference is there
  kMatchFromReference = 3     // as 0, but with the reference's knots and end points
};

// Where the new degree and knots come from. Any other value: from the spline in *result.
enum ReNurbStart : int {
  kLikeCurve = 0,
  kLikeReference = 1,
  kEqualSpans = 2,  // this and the next take the given degree and number of spans
  kSpacedLikeReference = 3,
  kSpacedLikeCurve = 4
};

}  // namespace surfalign

// Rebuilds a spline on other knots, over the same domain. Up to `passes` fits are made, between
// which the spans are halved that miss the distance or the sine of the tangents' angle; the outputs
// are the largest of the last one. When the new knots can hold the curve as it is, they do, and
// both are 0.
//
// 0 and *result, the caller's. -1 with *result untouched when the curve or a needed reference is
// missing; -1 with *result set when the fit fails.
int zs_bs_reNURB(const nq_spline* bs, int match, int start, int degree, int spans,
                 const nq_spline* ref, int passes, double distTol, double angleTol,
                 nq_spline** result, double* maxDist, double* maxAngle);

// A new spline on [0, 1] with points 0. Its spans are equal, or else each covers as many of the
// spans of `source`, which is on [0, 1] too.
nq_spline* zs_reNURB_knot_layout(const nq_spline* source, int uniform, int degree, int spans);
