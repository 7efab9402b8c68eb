/*
 * Simplifies a quad tree over a surface's parameters and makes its samples agree. Consolidation
 * works from the leaves up and drops each cut that neither the quads below nor differing
 * neighbours need. As the remaining quads then stand for larger areas, assignCornerSamples goes
 * from the root down and gives each the samples at its new corners. Where the surface closes on
 * itself or shrinks to a point, samples with different parameters are given a common point and
 * normal.
 */
#include "tessellation/surface/QuadTreeCleanup.h"

#include <algorithm>
#include <map>

#include "krLinear/operations.h"

namespace krTess {

using krLinear::Point2;
using krLinear::Range2d;

namespace {

// What has to be added to the index of a sub-quad to go on along the axis.
int stepAlong(int axis) { return 1 << axis; }

// Are two quads, which lie side by side across the axis, divided along it at the same places?
bool areAlike(const SurfaceQuad* a, const SurfaceQuad* b, int axis) {
  // A missing sub-quad sets no demands; its sibling covers that area.
  if (!a || !b) return true;
  if (a->isSplit(axis) != b->isSplit(axis)) return false;
  // Enough only because the sub-quads are consolidated first: a quad not split along the axis then
  // has nothing below it that is.
  if (!a->isSplit(axis)) return true;
  const int across = stepAlong(1 - axis);
  for (int half : {0, stepAlong(axis)}) {
    const SurfaceQuad* previous = nullptr;
    // For axis 0 these are a0, a2, b0, b2 and then a1, a3, b1, b3: each half's quads in their
    // order across the axis, every one compared with the last that exists.
    for (const SurfaceQuad* quad : {a->getSubQuad(half), a->getSubQuad(half + across),
                                    b->getSubQuad(half), b->getSubQuad(half + across)}) {
      if (!areAlike(previous, quad, axis)) return false;
      if (quad) previous = quad;
    }
  }
  return true;
}

// A cut can go if no sub-quad is split along the same axis and the quads on its two sides are
// divided alike along the other one. For axis 0 that compares 0 with 1 and 2 with 3.
bool needsSplit(const SurfaceQuad& quad, int axis) {
  const auto& sub = quad.getSubQuads();
  const int along = stepAlong(axis), across = stepAlong(1 - axis);
  return quad.isSplit(axis) ||
         std::ranges::any_of(sub, [=](const SurfaceQuad* q) { return q && q->isSplit(axis); }) ||
         !areAlike(sub[0], sub[along], 1 - axis) || !areAlike(sub[across], sub[3], 1 - axis);
}

// The samples on one side of the domain, by their other parameter.
using Side = std::map<double, SurfaceSample*>;

void collectSide(const SurfaceQuad& quad, int axis, double value, Side& side) {
  const Range2d box = quad.getUVBBox();
  // Quads that don't touch this side are skipped with all below them. Exact comparison relies on
  // border samples having the very same parameter.
  if (box.min[axis] != value && box.max[axis] != value) return;
  for (SurfaceSample* sample : quad.getSamples())
    if (sample->uv[axis] == value) side[sample->uv[1 - axis]] = sample;
  for (const SurfaceQuad* subQuad : quad.getSubQuads())
    if (subQuad) collectSide(*subQuad, axis, value, side);
}

void joinSeam(const Side& first, const Side& last) {
  for (const auto& [place, a] : first) {
    const auto found = last.find(place);
    // A place sampled on one side only has no partner and stays as it is.
    if (found == last.end()) continue;
    SurfaceSample* b = found->second;
    a->point = b->point = combine(a->point, b->point);
    a->normal = b->normal = krLinear::Normal(a->normal + b->normal);
  }
}

void joinPole(const Side& side) {
  krLinear::Vector pointSum, normalSum;
  for (const auto& [place, sample] : side) {
    pointSum += sample->point.asVector();
    normalSum += sample->normal;
  }
  for (const auto& [place, sample] : side) {
    sample->point = krLinear::Point::origin + pointSum / double(side.size());
    sample->normal = normalSum;
  }
}

}  // namespace

void consolidateQuadTree(SurfaceQuad* quad) {
  if (!quad || quad->isLeafQuad()) return;
  // A copy, as setSubQuads replaces the quad's own below.
  const auto sub = quad->getSubQuads();
  for (SurfaceQuad* subQuad : sub) consolidateQuadTree(subQuad);
  const bool u = needsSplit(*quad, 0), v = needsSplit(*quad, 1);
  if (u) quad->setSplitU();
  if (v) quad->setSplitV();
  // Where a cut is dropped, the lower half stands for both: with only v left, 0 and 2 stay and
  // each covers the full width in u. With neither left the quad becomes a leaf.
  quad->setSubQuads(u || v ? sub[0] : nullptr, u ? sub[1] : nullptr, v ? sub[2] : nullptr,
                    u && v ? sub[3] : nullptr);
}

void assignCornerSamples(SurfaceQuad* quad, const Range2d& box,
                         const SurfaceQuadAllocator& allocator) {
  for (int i = 0; i < 4; ++i) {
    // Bit 0 of the index chooses the upper end in u, bit 1 that in v, as for the sub-quads.
    const Point2 corner(i & 1 ? box.max.x : box.min.x, i & 2 ? box.max.y : box.min.y);
    if (quad->getSample(i)->uv != corner) quad->setSample(i, allocator.findSample(corner));
    KR_CHECK(quad->getSample(i));
  }
  if (quad->isLeafQuad()) return;
  // The upper corner of sub-quad 0 marks the cut. It has to be read before the recursion, which
  // may give that sub-quad another sample there.
  const Point2 cut = quad->getSubQuad(0)->getSample(3)->uv;
  for (int i = 0; i < 4; ++i) {
    if (!quad->getSubQuad(i)) continue;
    // With a box of 8 by 4 and a single cut at u = 4, sub-quad 0 gets u from 0 to 4, sub-quad 1
    // from 4 to 8, and both keep the full range in v.
    Range2d part = box;
    for (int axis : {0, 1})
      if (quad->isSplit(axis)) (i & stepAlong(axis) ? part.min : part.max)[axis] = cut[axis];
    assignCornerSamples(quad->getSubQuad(i), part, allocator);
  }
}

void reconcileSeamsAndPoles(SurfaceQuad* root) {
  const SurfaceSample* ends[] = {root->getSample(0), root->getSample(3)};
  if (!ends[0]->isSeam()) return;
  Side sides[2][2];  // by axis, then at its minimum or maximum
  for (int axis : {0, 1})
    for (int end : {0, 1}) collectSide(*root, axis, ends[end]->uv[axis], sides[axis][end]);
  if (ends[0]->isUSeam()) joinSeam(sides[0][0], sides[0][1]);
  if (ends[0]->isVSeam()) joinSeam(sides[1][0], sides[1][1]);
  // Poles come after the seams, so that a corner belonging to both ends up with the value shared
  // by the whole pole.
  for (int end : {0, 1}) {
    if (ends[end]->isUPole()) joinPole(sides[0][end]);
    if (ends[end]->isVPole()) joinPole(sides[1][end]);
  }
}

}  // namespace krTess
