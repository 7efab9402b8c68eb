#pragma once

#include "kr/vector.h"
#include "tessellation/surface/SurfaceQuad.h"

// Walks over a quad tree: for (walk.sampleFrom(root); walk.valid(); walk.next()) ...
namespace krTess {

// All quads, each before its sub-quads, and of these the last one first.
class SurfaceQuadIterator {
 public:
  void sampleFrom(SurfaceQuad* root);
  bool valid() const { return !m_stack.isEmpty(); }
  SurfaceQuad* getQuad() const { return m_stack.back(); }
  void next();

 private:
  kr::vector<SurfaceQuad*> m_stack;
};

// The leaves, in the same order.
class SurfaceQuadLeafIterator : public SurfaceQuadIterator {
 public:
  void sampleFrom(SurfaceQuad* root);
  void next();

 private:
  void descendToLeaf();
};

// Every segment between two linked samples, once. It links the samples and uses their edge marks.
class SurfaceQuadEdgeIterator : public SurfaceQuadLeafIterator {
 public:
  void sampleFrom(SurfaceQuad* root);
  void getEdge(SurfaceSample*& a, SurfaceSample*& b, SurfaceQuad*& leaf) const;
  void next();

 private:
  bool claimSide();

  int m_side = 0;  // of the leaf: bottom, left, right, top
};

}  // namespace krTess
