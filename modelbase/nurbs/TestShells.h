#pragma once

#include <algorithm>

#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSurface.h"
#include "nq/nq_topo.h"

namespace krModelDefn {

// For tests: a face of flat facets over [0, 3] x [0, 2], with x = u + shift and y = v. It bends by
// 45 degrees along u = 1, not at all along u = 2, and by `bendV` in slope along v = 1.
inline nq_face* newFacetedFace(double bendV, double shift = 0) {
  krNQ::nqCompactSurface surface(3, 2, 1, 1, 0, 0, 3, false);
  for (int i = -1; i <= 4; ++i) surface.knotsU[i] = std::clamp(i, 0, 3);
  for (int j = -1; j <= 3; ++j) surface.knotsV[j] = std::clamp(j, 0, 2);
  for (int i = 0; i <= 3; ++i)
    for (int j = 0; j <= 2; ++j) {
      double* point = surface.cvs + i * surface.strideU + j * surface.strideV;
      point[0] = i + shift;
      point[1] = j;
      point[2] = std::min(i, 1) + (j == 2 ? bendV : 0);
    }
  return nq_face_srf(surface.toNQ());
}

}  // namespace krModelDefn
