#pragma once

#include <memory>

#include "nq/nq_records.h"

namespace krModeling {

// One point of a blend curve and what the curve is to do there.
struct BlendPoint {
  enum Kind : int { kFree = 1, kAttached = 2 };
  enum TangentMode : int { kNoTangent = 1, kTangentDirection = 2, kTangentVector = 3 };
  // Which curve of a surface goes on in a given direction.
  enum SurfaceMode : int { kParameterLine = 1, kGeodesic = 2, kPlaneSection = 3 };
  static constexpr int kHighestOrder = 5;

  BlendPoint *next = nullptr, *prev = nullptr;
  int kind = kFree;
  int tangentMode = kNoTangent;
  // The geometric continuity with what the point is attached to. calculate() lowers it where that
  // has no such derivatives.
  int order = 0;
  int surfaceMode = kParameterLine;
  double position[3] = {};
  double tangent[3] = {};
  double planeNormal[3] = {};  // of kPlaneSection; perpendicular to `tangent`
  // Moves derivative i + 1 by this multiple of the first, which keeps the continuity. Only the
  // fourth and fifth can be moved: calculate() clears the others, and pointWeight too.
  double adjust[kHighestOrder] = {};
  double pointWeight[3] = {};

  // What the point is attached to, not owned: a surface, on it perhaps a curve, or else a curve.
  nq_spline* curve = nullptr;
  nq_surface* surface = nullptr;
  nq_spline* uvCurve = nullptr;
  double u = 0, v = 0;
  double curveParam = 0;  // on `curve` or `uvCurve`

  // Written by calculate().
  double param = 0;  // on the result
  int knotCount = 0;
  double uv[2] = {};                               // `uvCurve` at `curveParam`
  double targetDerivs[kHighestOrder + 1][3] = {};  // from the point on, scaled to unit speed
  double targetNormals[2][3] = {};                 // across the target's tangent
  double surfaceNormal[3] = {};
};

// The fairest spline through a chain of points that meets their conditions. Call allocPoints(),
// fill the records, then calculate(), as often as wanted. For one thread at a time.
class Blend_Geom_Curve {
 public:
  int degree = 5;
  int spanDivisions = 1;  // cuts each span into as many, at most 6
  int uniformParams = 0;  // 1: knots 0, 1, 2 ... in place of chord lengths
  int numPoints = 0;
  BlendPoint* points = nullptr;
  // The weights of the integrals of the squared derivatives, whose sum is made least.
  double weightD1 = 0.01, weightD2 = 0.01, weightD3 = 1;

  Blend_Geom_Curve() = default;
  Blend_Geom_Curve(const Blend_Geom_Curve&) = delete;
  Blend_Geom_Curve& operator=(const Blend_Geom_Curve&) = delete;
  virtual ~Blend_Geom_Curve() = default;

  void allocPoints(int n);  // free points at the origin, in place of all earlier ones

  // A new spline, the caller's. Null without two different points, for unknown kinds and modes, and
  // when the degree can't meet the conditions.
  nq_spline* calculate();

 private:
  std::unique_ptr<BlendPoint[]> m_records;
};

}  // namespace krModeling
