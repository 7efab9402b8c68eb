#pragma once

#include <memory>

#include "kr/vector.h"
#include "tessellation/EvalContext.h"

namespace krTess {

// The surface of a face as its edges see it. All is borrowed from the face.
struct FaceSurface {
  const krNQ::nqCompactSurface* surface;
  krNQ::nqCompactSurfaceEval* context;
  krLinear::Range2d domain;
  bool flipNormal;
};

// A point of a face. The normal is the face's own, and zero where the surface has none.
struct FacePoint {
  krLinear::Point point;
  krLinear::Point2 uv;
  krLinear::Vector normal;
};

// Clamps uv into the domain. The partial derivatives may be left out.
FacePoint evaluateFace(const FaceSurface& face, const krLinear::Point2& uv,
                       krLinear::Vector* su = nullptr, krLinear::Vector* sv = nullptr);

// An edge as one of its faces has it: a (u, v) curve on the surface, by the edge's parameter.
class EdgeFaceSide {
 public:
  // A reversed curve runs against the edge, over the negated parameters.
  EdgeFaceSide(std::unique_ptr<krNQ::nqCompactSpline> uvCurve, const FaceSurface& face,
               bool reversed);

  // Also gives the derivative in space, if asked.
  FacePoint evaluate(double t, krLinear::Vector* derivative = nullptr) const;
  // The point in space, and the derivative just behind t or just before it: at a corner of the edge
  // they differ.
  krLinear::Point evaluateBeside(double t, bool behind, krLinear::Vector& derivative) const;
  // The inner parameters at which the edge turns sharply, ascending.
  kr::vector<double> getCorners() const;
  krLinear::Range2d getUVBoundingBox() const;
  // How far the middle of the chord lies from the surface's point at the middle of their (u, v).
  double midpointDeviation(const FacePoint& a, const FacePoint& b) const;

 private:
  std::unique_ptr<krNQ::nqCompactSpline> m_uvCurve;
  SplineContext m_context;
  FaceSurface m_face;
  double m_sense;  // 1 or -1
};

}  // namespace krTess
