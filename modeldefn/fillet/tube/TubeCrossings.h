#pragma once

#include <optional>
#include <vector>

#include "modeldefn/fillet/records/Records.h"

// Where the boundary of the surfaces of side 0 pierces a tube on them.

// Finds, on one side of the tube (as zs_msf_non_tan_tube_pt_LR tells it; 2: on either), the
// crossing with the least (end 0) or greatest u. 1 with the tube's (u, v) there, the entry, and its
// trimming edge or, of a bare surface, the number of its edge. Else 0, null, null and -1.
int zs_msf_non_tan_tube_find_edge(const nq_surface* tube, const zs_msf_header* header, int side,
                                  int end, double* uv, zs_msf_multiSrf_srf** entry, nq_tedge** edge,
                                  int* edge_index);

namespace msf {

constexpr int kEitherSide = 2;

// A stretch of an edge of side 0. A bare surface has no trimming edge, a face no index.
struct RimPiece {
  zs_msf_multiSrf_srf* entry;
  nq_tedge* edge;
  int index;
  double from, to;  // on the edge's curve in space
};

struct TubeCrossing {
  double uv[2];
  RimPiece rim;
};
std::optional<TubeCrossing> tubeCrossing(const nq_surface* tube, const zs_msf_header* header,
                                         int side, int end);

// Where side 0 ends near the tube; along edges that two of its surfaces share, it goes on.
std::vector<RimPiece> rimNear(const nq_surface* tube, const zs_msf_header* header);

}  // namespace msf
