#pragma once

#include "tessellation/TesselateSurface.h"
#include "tessellation/surface/SurfaceQuadAllocator.h"

namespace krTess {

// A way to do the work of a TesselateSurface, which must outlive it.
class TessSurfaceImpl {
 public:
  explicit TessSurfaceImpl(TesselateSurface& owner) : m_owner(owner) {}
  virtual ~TessSurfaceImpl() = default;
  virtual bool compute() = 0;

  const krNQ::nqCompactSurface& getSurface() const { return m_owner.getSurface(); }
  const TessellationProperties& getTessProperties() const { return m_owner; }
  bool getFlipNorm() const { return m_owner.getFlipNorm(); }
  krGeom::CompactMesh* getMesh() const { return m_owner.getMesh().get(); }

 private:
  TesselateSurface& m_owner;
};

// Adaptive tessellation: a quad tree whose leaves meet the tolerances, as far as 14 levels and four
// million quads go.
class TessSurfaceTovra : public TessSurfaceImpl {
 public:
  using TessSurfaceImpl::TessSurfaceImpl;

  // Builds a tree of its own and triangulates it into the owner's mesh.
  bool compute() override;

  // For the tree alone. The allocator is borrowed, and cleared by createQuadTree, which also gives
  // the distinct knots and their multiplicities. False for a surface without area.
  void provideAllocator(SurfaceQuadAllocator* allocator) { m_allocator = allocator; }
  bool createQuadTree(kr::vector<double>& uKnots, kr::vector<double>& vKnots,
                      kr::vector<int>& uMults, kr::vector<int>& vMults);
  SurfaceQuad* getQuadTree() const { return m_root; }

 private:
  bool triangulate();

  SurfaceQuadAllocator* m_allocator = nullptr;
  SurfaceQuad* m_root = nullptr;
};

}  // namespace krTess
