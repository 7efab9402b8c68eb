#pragma once

#include <vector>

#include "krLinear/Point.h"
#include "krNQ/NQShared.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

// For tests and benchmarks: shells of loose faces.
namespace krTess::test {

using Shell = krNQ::NQSharedHandle<nq_shell>;

// From the corner along u and v; its normal is u x v.
inline nq_face* parallelogram(krLinear::Point corner, krLinear::Vector u, krLinear::Vector v) {
  const krLinear::Point alongU = corner + u, alongV = corner + v;
  return nq_face_srf(nq_srf_pln(&corner.x, &alongU.x, &alongV.x));
}

// In the plane z = 0, facing up.
inline nq_face* rectangle(double x, double y, double width = 1, double height = 1) {
  return parallelogram({x, y, 0}, {width, 0, 0}, {0, height, 0});
}

// Takes the faces over.
inline Shell shellOf(const std::vector<nq_face*>& faces) {
  for (size_t i = 0; i < faces.size(); ++i) {
    faces[i]->next = faces[(i + 1) % faces.size()];
    faces[i]->next->prev = faces[i];
  }
  return nq_bld_sh(nullptr, nullptr, nullptr, 0, faces.empty() ? nullptr : faces[0]);
}

}  // namespace krTess::test
