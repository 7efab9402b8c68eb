#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

namespace surfalign {

// One whole alignment of edge 0 in one mode: the cheapest way that serves the job, the finishing
// touches, and the blend of the rows behind. An AlignResult.
int zs_srf_align_srf_edge0(const AlignJob& job, nq_surface* slave, OwnedCurve& contact);

// Measures edge 0 densely against the job's edge or curve, both ways, or else against the surface.
EdgeGap measureEdge(const AlignJob& job, const nq_surface* slave);

// Rows 0 to `continuity` of `before` become those of `aligned`, and the next ones follow as the
// options say.
void blendInto(nq_surface* before, nq_surface* aligned, int continuity,
               const zs_alignSlider& options);

}  // namespace surfalign
