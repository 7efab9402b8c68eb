#pragma once

#include <array>

#include "krLinear/Range.h"
#include "tessellation/surface/SurfaceSample.h"

namespace krTess {

class SurfaceQuadAllocator;

// How a rectangle of parameters lies in a trimmed face.
enum boxBoundaryClassifyType : int {
  kBoxUnclassified = -1,
  kBoxInside,
  kBoxCrossesLoop,
  kBoxOutside,
  kBoxContainsLoop,
};

// A node of the quad tree over a surface's parameters. Its allocator owns quads and samples.
//
//   2 - 3    Corners and sub-quads are numbered alike. A quad that is split only in u has the
//   |   |    sub-quads 0 and 1, one that is split only in v has 0 and 2.
//   0 - 1
class SurfaceQuad {
 public:
  void reset() { *this = {}; }

  SurfaceSample* getSample(int corner) const { return m_samples[corner]; }
  const std::array<SurfaceSample*, 4>& getSamples() const { return m_samples; }
  void setSample(int corner, SurfaceSample* sample) { m_samples[corner] = sample; }
  void setSamples(SurfaceSample* s0, SurfaceSample* s1, SurfaceSample* s2, SurfaceSample* s3) {
    m_samples = {s0, s1, s2, s3};
  }
  krLinear::Range2d getUVBBox() const { return {m_samples[0]->uv, m_samples[3]->uv}; }

  SurfaceQuad* getSubQuad(int i) const { return m_subQuads[i]; }  // may be null
  const std::array<SurfaceQuad*, 4>& getSubQuads() const { return m_subQuads; }
  void setSubQuads(SurfaceQuad* q0, SurfaceQuad* q1, SurfaceQuad* q2, SurfaceQuad* q3);
  bool isLeafQuad() const { return m_leaf; }

  SurfaceQuad* getParent() const { return m_parent; }
  void setParent(SurfaceQuad* parent) { m_parent = parent, m_level = parent->m_level + 1; }
  int getLevel() const { return m_level; }
  int getPosition() const { return m_position; }  // in its parent; -1 at the root

  bool isSplitU() const { return m_split[0]; }
  bool isSplitV() const { return m_split[1]; }
  bool isSplit(int axis) const { return m_split[axis]; }
  void setSplitU() { m_split[0] = true; }
  void setSplitV() { m_split[1] = true; }
  void setSplit(int axis) { m_split[axis] = true; }

  // Of a root: a limit ended the subdivision somewhere, so the tolerances need not hold.
  bool isCutShort() const { return m_cutShort; }
  void setCutShort() { m_cutShort = true; }

  boxBoundaryClassifyType getClassification() const { return m_classification; }
  void setClassification(boxBoundaryClassifyType type) { m_classification = type; }

  // Calls visit(SurfaceQuad&) for this quad and then for those below it, in index order.
  template <class Visit>
  void forEachQuad(const Visit& visit) {
    visit(*this);
    for (SurfaceQuad* quad : m_subQuads)
      if (quad) quad->forEachQuad(visit);
  }

  // Of all samples of the subtree.
  void resetVisited() const;
  // No other sample is linked in between its corners.
  bool isGridCell() const;
  // The subtree and its samples, without their side normals and links, in another allocator.
  SurfaceQuad* copy(SurfaceQuadAllocator& allocator, SurfaceQuad* parent) const;

 private:
  std::array<SurfaceSample*, 4> m_samples = {};
  std::array<SurfaceQuad*, 4> m_subQuads = {};
  SurfaceQuad* m_parent = nullptr;
  int m_level = 0;
  int m_position = -1;
  boxBoundaryClassifyType m_classification = kBoxUnclassified;
  bool m_split[2] = {};
  bool m_leaf = true;
  bool m_cutShort = false;
};

// Links the samples of a tree into sorted rows and columns. The side of a leaf then leads over the
// corners of all finer neighbours.
void setQuadSampleNeighbours(SurfaceQuad* root);

}  // namespace krTess
