#pragma once

#include "modeldefn/surfalign/rows/AlignSlider.h"

// Makes one end of a spline in space, 0 its start, meet a surface or a curve with continuity 0 to
// 3. As many control points move as that takes, and those that the options blend. Knots and weights
// stay, but an unclamped spline is clamped. The continuity is at most the degree.
//
// Results: 0 done, 1 input is missing or not finite, 2 no such end can be made. Unless it is 0, the
// slave is unchanged.

namespace surfalign {

enum TangentRule : int {
  kAlongU = 0,
  kAlongV = 1,
  kAlongNearerParameter = 2,
  kAlongUvCurve = 3,
  kOwnTangentProjected = 4,
  kSlideAlongVector = 5  // all points move along V only; no turn, and the arms are not shaped
};

// Of the first four rules. kChooseSense is replaced by the one that suits the slave.
enum Sense : int { kForward = 0, kBackward = 1, kChooseSense = 2 };

enum CurvatureMode : int {
  kNormalCurvature = 0,  // the slave keeps its curvature within the tangent plane
  kNormalSection = 1,    // it loses that
  kPathCurvature = 2     // it takes that of the master's path
};

enum CurveRelation : int {
  kContinueMaster = 0,
  kAtRightAngles = 1,  // in the plane of both tangents; fails when they are parallel
  kKeepOwnShape = 2    // only the end moves, unless the tangents are parallel: then as the first
};

}  // namespace surfalign

// The end goes to uv if that is given, else to the nearest point (along V under the last rule) and
// uv is set; under kAlongUvCurve that lies on the curve, at *uvCrvParam. The tangent is then turned
// about the normal. With G3 the end follows the master's normal section.
int zs_crv_align_srf(nq_spline* slave, int end, const nq_surface* master, int continuity,
                     int tangentRule, const nq_ob* uvCrv, const double* V, int uvGiven,
                     double uv[2], double* uvCrvParam, int* sense, double angleDegrees,
                     int curvatureMode, zs_alignSlider* options);

// The end goes to the master's point at t. Only an end that continues the master can have G3.
int zs_crv_align_crv(nq_spline* slave, int end, const nq_spline* master, double t, int continuity,
                     int mode, int* sense, zs_alignSlider* options);
