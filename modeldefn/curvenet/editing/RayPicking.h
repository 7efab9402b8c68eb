#pragma once

#include <memory>

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Points and normals of a topology network for interactive tools. A query that fails, as it does
// for null handles and missing geometry, returns false and leaves the point alone.

namespace krModeling {

class rayCnetIntersectorImpl;

// Shoots rays at one face, as a drag does. The tolerances must outlive it. Copies share its state
// and serve one thread at a time.
class rayCnetIntersector {
 public:
  rayCnetIntersector(const CNetTopo::Topology& topology, const Tolerances& tolerances);

  // Takes a copy of the face and finds the first hit inside it, with the normal of its surface,
  // which a reversed face does not turn. A ray that meets the surface only outside the face gives
  // the point of the boundary nearest to its first hit.
  bool init(const krLinear::Point& origin, const krLinear::Vector& dir, CNetTopo::Face face,
            krLinear::Point& hit, krLinear::Normal& normal);
  // Picks like init(), on the face of the last init(), whichever is named here.
  bool update(const krLinear::Point& origin, const krLinear::Vector& dir, CNetTopo::Face,
              krLinear::Point& hit, krLinear::Normal& normal);

  // Where the last ray that hit met the surface, also when that is outside the face.
  krLinear::Point2 hitParams() const;

 private:
  std::shared_ptr<rayCnetIntersectorImpl> m_impl;
};

// The point of the edge nearest to where the ray meets the surface of one of its faces, and the
// mean of their normals there.
bool rayEdgeIntersection(const krLinear::Point& origin, const krLinear::Vector& dir,
                         CNetTopo::Edge edge, krLinear::Point& hit, krLinear::Normal& normal);

// The mean of the normals of the faces around the vertex.
bool vertexNormal(CNetTopo::Vertex vertex, krLinear::Normal& normal);

// Cuts curves out of a face's whole surface as that was at first.
class FaceIsoparamExtractor {
 public:
  enum kIsoparamType : int { kConstantU = 0, kConstantV = 1 };

  explicit FaceIsoparamExtractor(CNetTopo::Face face);
  krNQ::NQSharedHandle<nq_spline> extract(double t, kIsoparamType type) const;  // may be empty

 private:
  krNQ::NQSharedHandle<nq_surface> m_surface;
};

}  // namespace krModeling
