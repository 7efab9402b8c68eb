#pragma once

#include "modeldefn/fillet/rails/OneRail.h"

// The centre rail of a round edge: the ball's own path where that clearly belongs to the given
// edges, else the edges themselves. Its `kind` is 1, or 2 when it runs against them.

// Builds the rail as zs_msf_cenRail_bld does; 0 too for an edge that is none or names no surface of
// the header.
int zs_msf_round_cenRail_bld(zs_msf_header* header, nq_ob* const* srfs0, nq_ob* const* srfs1, int n,
                             const nq_curve* const* crvs, const int* idx0,
                             const nq_curve* const* uv0, const int* idx1,
                             const nq_curve* const* uv1);

namespace msf {

// Edges in space that follow each other. For each side: the index of the surface that an edge lies
// on, and its curve in (u, v) there; these curves and their arrays may be null.
struct EdgeChain {
  int n = 0;
  const nq_curve* const* crvs = nullptr;
  const int* idx[2] = {};
  const nq_curve* const* uv[2] = {};
};
int buildRoundEdgeRail(zs_msf_header* header, const SideInput (&sides)[2], const EdgeChain& chain);

// The header's entry for the object with that index in the input; null when there is none.
zs_msf_multiSrf_srf* entryOf(const zs_msf_header* header, int side, const SideInput& input,
                             int index);

}  // namespace msf
