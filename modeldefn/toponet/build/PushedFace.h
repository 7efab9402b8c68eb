#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Entities.h"

namespace krModeling::CNetTopo {

// The part of its surface that a face uses, pushed along the face's normals. Where the face comes
// to a tip, the pushed one does so as well, at the distance from all sides of the tip.
class PushedFace {
 public:
  PushedFace(Face face, double distance, const Tolerances& tolerances);

  // False without a surface, and where the face tears or folds on the way: at a crease, or in a
  // hollow that is narrower than the distance.
  bool isValid() const { return m_pushed; }
  SurfaceRef surface() const;
  // The curve on that surface along a coedge of the face. A closed one begins at its vertex. Null
  // for one that has none on the face.
  SplineRef paramCurveOf(Coedge coedge) const;

 private:
  struct Rim;
  void closeTips(double tolerance);
  void closeTip(const Rim& rim, double tolerance);
  std::vector<krLinear::Normal> normalsAt(const Rim& rim) const;
  double startOfTip(const Rim& rim, double reach) const;
  void drawRimTo(const krLinear::Point& point, const Rim& rim, double start);
  bool holdsTogether(double tolerance) const;
  bool isEven(double tolerance) const;

  kr::map<Coedge, nq_tedge*> m_sides;
  krNQ::NQSharedHandle<nq_face> m_face;
  double m_distance;  // along the surface's normal
  krNQ::OwnedSurface m_pushed;
};

}  // namespace krModeling::CNetTopo
