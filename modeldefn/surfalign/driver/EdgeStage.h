#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

namespace surfalign {

// One whole alignment of edge 0 in one mode: the cheapest way that serves the job, the finishing
// touches, and the blend of the rows behind. An AlignResult.
int zs_srf_align_srf_edge0(const AlignJob& job, nq_surface* slave, OwnedCurve& contact);

// Aligns like zs_srf_align_srf_edge0, but a slave that this would bring no nearer to what the job
// asks for stays in place, as the result of an earlier alignment does.
int alignEdge0IfItGains(const AlignJob& job, nq_surface* slave, OwnedCurve& contact);

// Whether a miss, if it was one, has become smaller by enough to move a slave for it.
inline bool isGain(double before, double after, double least) {
  return before > least && after < 0.9 * before;
}
inline constexpr double kLeastMiss = 1e-5;  // of an arm or edge as a share of its length, or a sine

// Measures edge 0 densely against the job's edge or curve, both ways, or else against the surface.
EdgeGap measureEdge(const AlignJob& job, const nq_surface* slave);

// Whether the rows up to this depth have left their edge by many times the slave's size, as where a
// direction that they move along hardly leads to the master's tangent planes.
bool isThrownOut(const nq_surface* before, const nq_surface* aligned, int depth);

// The largest angle's cosine between neighbouring normals, at even steps that are some percent of
// the surface. Below 0 it has a fold or a sharp bend.
double sharpestTurn(const nq_surface* surface);

// Rows 0 to `continuity` of `before` become those of `aligned`, and the next ones follow as the
// options say.
void blendInto(nq_surface* before, nq_surface* aligned, int continuity,
               const zs_alignSlider& options);

}  // namespace surfalign
