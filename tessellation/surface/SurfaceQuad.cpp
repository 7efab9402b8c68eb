/*
 * Keeps the links of a quad tree consistent: sub-quads learn their position, samples are chained
 * to their neighbours, and a subtree can be copied along with its samples.
 */
#include "tessellation/surface/SurfaceQuad.h"

#include "tessellation/surface/SurfaceQuadAllocator.h"

namespace krTess {

void SurfaceQuad::setSubQuads(SurfaceQuad* q0, SurfaceQuad* q1, SurfaceQuad* q2, SurfaceQuad* q3) {
  m_subQuads = {q0, q1, q2, q3};
  m_leaf = !q0 && !q1 && !q2 && !q3;
  for (int i = 0; i < 4; ++i)
    if (m_subQuads[i]) m_subQuads[i]->m_position = i;
}

void SurfaceQuad::resetVisited() const {
  for (SurfaceSample* sample : m_samples) sample->setVisited(false);
  for (const SurfaceQuad* quad : m_subQuads)
    if (quad) quad->resetVisited();
}

bool SurfaceQuad::isGridCell() const {
  const auto [s0, s1, s2, s3] = m_samples;
  return s0->right == s1 && s2->right == s3 && s0->above == s2 && s1->above == s3;
}

SurfaceQuad* SurfaceQuad::copy(SurfaceQuadAllocator& allocator, SurfaceQuad* parent) const {
  SurfaceQuad* quad = allocator.newQuad(parent);
  *quad = *this;
  // The assignment has overwritten the parent that newQuad set. Level and position stay those of
  // the original.
  quad->m_parent = parent;
  for (SurfaceSample*& corner : quad->m_samples) {
    SurfaceSample* sample = allocator.sampleAt(corner->uv);
    // Quads share corners, so the mark on the new sample ensures that it is filled only once.
    // Samples already in the target allocator must be unmarked beforehand. The marks remain set
    // afterwards.
    if (!sample->visited) sample->copyFrom(*corner);
    sample->visited = true;
    corner = sample;
  }
  for (SurfaceQuad*& subQuad : quad->m_subQuads)
    if (subQuad) subQuad = subQuad->copy(allocator, quad);
  return quad;
}

void setQuadSampleNeighbours(SurfaceQuad* root) {
  if (!root) return;
  root->forEachQuad([](const SurfaceQuad& quad) {
    const auto [s0, s1, s2, s3] = quad.getSamples();
    s0->setSampleAbove(s2);
    s1->setSampleAbove(s3);
    s0->setSampleRight(s1);
    s2->setSampleRight(s3);
  });
}

}  // namespace krTess
