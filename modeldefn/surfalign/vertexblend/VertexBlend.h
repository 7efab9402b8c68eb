#pragma once

#include "nq/nq_records.h"

// A hole between six surfaces, and the six patches that fill it. Only the patches are written.
struct zs_6Sided_blend {
  void* userData = nullptr;
  // The curves around the hole, on [0, 1] and end to end, with derivatives at their ends.
  nq_spline* bndCrv[6] = {};
  nq_surface* adjSrf[6] = {};  // each gives its side's position and tangent plane
  // None, or all six patches of an earlier blend of this hole. They give the cross derivatives and
  // the degrees and numbers of spans; without them a patch is one quintic span.
  nq_surface* tmplSrf[6] = {};
  double splitT[6] = {};  // with templates: where on curve i templates i - 1 and i meet
  // The caller's. Patch i has the centre at (0, 0), the middles of sides i and i + 1 at (1, 0) and
  // (0, 1), and the corner between them at (1, 1).
  nq_surface* patch[6] = {};
};

// Fills the hole with patches that are tangent to its neighbours as nearly as their spans allow,
// and to each other, from degree 5 on without any crease. 0; or -1 and no patches when input is
// missing or unusable.
int zs_srf_6Sided_vertex_blend(zs_6Sided_blend* blend);
