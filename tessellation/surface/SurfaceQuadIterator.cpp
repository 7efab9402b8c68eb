/*
 * Walks a quad tree with an explicit stack, in three layers: the quads, the leaves among them, and
 * the sides of those leaves. Each layer moves on through the one below it and skips what does not
 * qualify.
 */
#include "tessellation/surface/SurfaceQuadIterator.h"

#include <utility>

namespace krTess {

namespace {

// Corner numbers of the bottom, left, right and top side, each leading towards larger parameters,
// as the links do.
constexpr struct {
  int from, to;
  bool alongU;
} kSides[] = {{0, 1, true}, {0, 2, false}, {1, 3, false}, {2, 3, true}};

}  // namespace

void SurfaceQuadIterator::sampleFrom(SurfaceQuad* root) {
  m_stack.clear();
  if (root) m_stack.append(root);
}

void SurfaceQuadIterator::next() {
  const SurfaceQuad* quad = m_stack.back();
  m_stack.eraseBack();
  for (SurfaceQuad* subQuad : quad->getSubQuads())
    if (subQuad) m_stack.append(subQuad);
}

void SurfaceQuadLeafIterator::sampleFrom(SurfaceQuad* root) {
  SurfaceQuadIterator::sampleFrom(root);
  descendToLeaf();
}

void SurfaceQuadLeafIterator::next() {
  SurfaceQuadIterator::next();
  descendToLeaf();
}

void SurfaceQuadLeafIterator::descendToLeaf() {
  while (valid() && !getQuad()->isLeafQuad()) SurfaceQuadIterator::next();
}

void SurfaceQuadEdgeIterator::sampleFrom(SurfaceQuad* root) {
  // The links must be in place before the first side is claimed, because claimSide compares them.
  setQuadSampleNeighbours(root);
  if (root) root->resetVisited();
  SurfaceQuadLeafIterator::sampleFrom(root);
  m_side = 0;
  if (valid() && !claimSide()) next();
}

void SurfaceQuadEdgeIterator::getEdge(SurfaceSample*& a, SurfaceSample*& b,
                                      SurfaceQuad*& leaf) const {
  leaf = getQuad();
  a = leaf->getSample(kSides[m_side].from);
  b = leaf->getSample(kSides[m_side].to);
}

void SurfaceQuadEdgeIterator::next() {
  // After the fourth side the count returns to 0 and the next leaf is taken. Validity is tested
  // first, as claimSide needs a leaf.
  do {
    m_side = (m_side + 1) % 4;
    if (m_side == 0) SurfaceQuadLeafIterator::next();
  } while (valid() && !claimSide());
}

// A side with samples in between is left to the finer leaves beside it.
bool SurfaceQuadEdgeIterator::claimSide() {
  // The mark sits on the lower or left sample, so two leaves with a common side find the same mark
  // and only the first one claims it.
  SurfaceSample *a, *b;
  SurfaceQuad* leaf;
  getEdge(a, b, leaf);
  return kSides[m_side].alongU ? a->right == b && !std::exchange(a->rightEdgeVisited, true)
                               : a->above == b && !std::exchange(a->aboveEdgeVisited, true);
}

}  // namespace krTess
