#pragma once

#include <set>

#include "modeldefn/toponet/core/Entities.h"

namespace krModeling::CNetTopo {

enum class Place { kInside, kNearBoundary, kOutside };

// Tells which points of a face's surface belong to the face, as that was at construction. Without a
// surface none do. The margin is a distance from the edges in space. A seam or pole of the surface
// that is no edge of the face bounds it for the kernel only.
class FaceRegion {
 public:
  explicit FaceRegion(Face face);

  // On a closed surface, points a period apart are the same.
  Place locate(const krLinear::Point2& uv, double margin) const;

  // The surface of the kernel face may go round more than once (see FlatLayout). Null without one.
  const nq_face* kernelFace() const { return m_face.get(); }
  Place locateOnKernelFace(const krLinear::Point2& uv, double margin) const;

 private:
  krNQ::NQSharedHandle<nq_face> m_face;
  std::set<const nq_tedge*> m_edges;  // those that are the face's own
  krLinear::Range2d m_firstRound;
  bool m_isClosed[2] = {};
  int m_rounds[2] = {};
};

}  // namespace krModeling::CNetTopo
