#pragma once

#include "modeldefn/toponet/core/Entities.h"

namespace krModeling::CNetTopo {

enum class Place { kInside, kNearBoundary, kOutside };

// Tells which points of a face's surface belong to the face, as that was at construction. Without a
// surface none do. The margin is a distance from the edges in space.
class FaceRegion {
 public:
  explicit FaceRegion(Face face);

  Place locate(const krLinear::Point2& uv, double margin) const;

  // Its surface may go round more than once (see FlatLayout). Null without one.
  const nq_face* kernelFace() const { return m_face.get(); }
  Place locateOnKernelFace(const krLinear::Point2& uv, double margin) const;

 private:
  krNQ::NQSharedHandle<nq_face> m_face;
  krLinear::Point2 m_period;
  int m_rounds[2] = {};
};

}  // namespace krModeling::CNetTopo
