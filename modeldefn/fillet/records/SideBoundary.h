#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Records.h"

namespace msf {

// An edge of a face has its trimming edge, one of a bare surface its number.
struct BoundaryEdge {
  nq_curve* curve;  // in space
  nq_tedge* edge;
  int index;
};

// The edges round a side's face or surface, but for those that are points. Borrows the face.
class SideBoundary {
 public:
  explicit SideBoundary(const zs_msf_multiSrf_srf* entry);
  const std::vector<BoundaryEdge>& edges() const { return m_edges; }

 private:
  std::vector<BoundaryEdge> m_edges;
  krNQ::OwnedCurve m_natural[4];
};

}  // namespace msf
