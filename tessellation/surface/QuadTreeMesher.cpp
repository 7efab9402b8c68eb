// A leaf without samples on its sides is two triangles. Any other is triangulated over all samples
// of its border, which its finer neighbours use too.
#include "tessellation/surface/QuadTreeMesher.h"

#include <algorithm>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshTriStrip.h"
#include "tessellation/plane/Tess2dConstrainedTriangulate.h"
#include "tessellation/surface/MendTriangles.h"
#include "tessellation/surface/SurfaceQuadIterator.h"
#include "tessellation/surface/TessQuadTreeSampleCollector.h"

namespace krTess {

namespace {

// Counter-clockwise from corner 0.
void walkBorder(const SurfaceQuad& quad, kr::vector<SurfaceSample*>& border) {
  // Follows the sample links, not just the corners, so samples that finer neighbours have put on a
  // side are included. Each loop stops short of its end corner, so no corner is listed twice. The
  // links must be set first.
  border.clear();
  const auto [s0, s1, s2, s3] = quad.getSamples();
  for (SurfaceSample* s = s0; s != s1; s = s->right) border.append(s);
  for (SurfaceSample* s = s1; s != s3; s = s->above) border.append(s);
  for (SurfaceSample* s = s3; s != s2; s = s->left) border.append(s);
  for (SurfaceSample* s = s2; s != s0; s = s->below) border.append(s);
}

// Good for one run, since m_successors and m_inserted are only appended to. The successors are
// empty until then.
class QuadTreeMesher {
 public:
  QuadTreeMesher(SurfaceQuad* root, SurfaceQuadAllocator& allocator,
                 compactMeshWorkSpace& workSpace)
      : m_root(root), m_allocator(allocator), m_workSpace(workSpace) {}

  // The next vertex of each of the border's, which are the first ones.
  const kr::vector<int>& getSuccessors() const { return m_successors; }

  void run() {
    // walkBorder and matchSide both follow these links, so this comes before either.
    setQuadSampleNeighbours(m_root);
    const auto [s0, s1, s2, s3] = m_root->getSamples();
    // Once in each direction, because a call only fills gaps on its target side. Numbering waits
    // until both sides agree.
    if (s0->isUSeam()) matchSide(kSampleColumns, s0, s1), matchSide(kSampleColumns, s1, s0);
    if (s0->isVSeam()) matchSide(kSampleRows, s0, s2), matchSide(kSampleRows, s2, s0);
    numberSamples();
    SurfaceQuadLeafIterator leaves;
    for (leaves.sampleFrom(m_root); leaves.valid(); leaves.next())
      triangulateLeaf(*leaves.getQuad());
    // Only now, as the leaves' borders run through the copies. Each is unlinked before its
    // release, so no chain keeps a released sample.
    for (const auto& [sample, chain] : m_inserted) {
      chain->remove(sample);
      m_allocator.releaseSample(sample);
    }
  }

 private:
  struct InsertedSample {
    SurfaceSample* sample;
    const SampleChain* chain;
  };

  // The border comes first.
  void numberSamples() {
    walkBorder(*m_root, m_border);
    for (SurfaceSample* sample : m_border) {
      sample->state = SurfaceSample::kOnBoundary;
      sample->index = m_workSpace.load(*sample);
      // Counts on border vertices being numbered from 0 in walking order. With 6 of them, 5 is
      // followed by 0.
      m_successors.append((sample->index + 1) % m_border.size());
    }
    int count = m_workSpace.points.size();
    TessQuadTreeSampleCollector(true).collectSamples(m_root, m_workSpace, count);
  }

  // Gives the side of a seam that starts at `target` a copy of each sample that it lacks.
  void matchSide(const SampleChain& chain, const SurfaceSample* source, SurfaceSample* target) {
    const int axis = chain.axis;
    // Walks both sides together by rising parameter. With the source at 0, 0.25, 0.5, 1 and the
    // target at 0, 0.5, 1, the target waits at 0.5 while 0.25 is inserted before it. Both sides
    // end at the same parameter, so the target does not run out.
    for (; source; source = source->*chain.next) {
      while (target->uv[axis] < source->uv[axis]) target = target->*chain.next;
      if (target->uv[axis] == source->uv[axis]) continue;
      // The copy lies on the target's side of the domain, at the source's position along the seam.
      krLinear::Point2 uv = target->uv;
      uv[axis] = source->uv[axis];
      SurfaceSample* copy = m_allocator.sampleAt(uv);
      copy->copyFrom(*source);
      chain.insertBefore(copy, target);
      m_inserted.append({copy, &chain});
    }
  }

  void triangulateLeaf(const SurfaceQuad& leaf) {
    if (leaf.isGridCell()) {
      const auto [s0, s1, s2, s3] = leaf.getSamples();
      // Both triangles share the diagonal from s0 to s3 and run counter-clockwise in u and v.
      m_workSpace.addTriangle(*s0, *s1, *s3);
      m_workSpace.addTriangle(*s3, *s2, *s0);
      return;
    }
    // Overwrites the root's border, whose order m_successors holds by now.
    walkBorder(leaf, m_border);
    // In the unit square the triangulation cannot fail, whatever the parameters are like.
    const krLinear::Range2d box = leaf.getUVBBox();
    m_points.clear();
    m_loop.clear();
    for (const SurfaceSample* sample : m_border) {
      // In a box from (2, 10) to (4, 50), the sample at (3, 20) becomes (0.5, 0.25).
      const krLinear::Vector2 offset = sample->uv - box.min;
      m_loop.append(m_points.size());
      m_points.append({offset.x / box.size().x, offset.y / box.size().y});
    }
    // Closes the loop by repeating its first point: five samples give 0 1 2 3 4 0, which ends at
    // 6.
    m_loop.append(0);
    m_triangulator.triangulate(m_points, m_points.size(), m_loop, {m_loop.size()}, true, m_corners);
    // The corners index m_points, which has the order of m_border.
    for (int i = 0; i < m_corners.size(); i += 3)
      m_workSpace.addTriangle(*m_border[m_corners[i]], *m_border[m_corners[i + 1]],
                              *m_border[m_corners[i + 2]]);
  }

  SurfaceQuad* m_root;
  SurfaceQuadAllocator& m_allocator;
  compactMeshWorkSpace& m_workSpace;
  kr::vector<InsertedSample> m_inserted;
  kr::vector<int> m_successors;

  // For one leaf after the other.
  Tess2dConstrainedTriangulate m_triangulator;
  kr::vector<SurfaceSample*> m_border;
  kr::vector<krLinear::Point2> m_points;
  kr::vector<int> m_loop, m_corners;
};

}  // namespace

bool meshQuadTree(SurfaceQuad* root, SurfaceQuadAllocator& allocator, const FaceSurface& face,
                  std::optional<double> deviation, krGeom::CompactMesh& mesh) {
  compactMeshWorkSpace workSpace;
  QuadTreeMesher mesher(root, allocator, workSpace);
  mesher.run();
  if (workSpace.triangles.isEmpty()) return false;
  // An edge from i to its successor lies on the border of the domain. The splitting works on the
  // workspace, so it has to precede the conversion.
  if (deviation) splitStrayEdges(face, mesher.getSuccessors(), *deviation, workSpace);
  workSpace.toCompactMesh(mesh);
  return true;
}

bool buildTriangleStrips(krGeom::CompactMesh* mesh) {
  // A strip of 16 points holds 14 triangles.
  constexpr int kMaxStripPoints = 16;  // what a small vertex cache still holds
  if (!mesh) return false;
  krGeom::MeshAdjTris adjacency;
  krGeom::meshAdjTris(*mesh, adjacency);
  krGeom::MeshTriStrip(*mesh, adjacency).computeStrips(kMaxStripPoints, false);
  return true;
}

}  // namespace krTess
