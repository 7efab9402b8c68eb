#include "geometry/mesh/connectivity/MeshCharacteristics.h"

#include <algorithm>
#include <array>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/queries/MeshIntersect.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/MeshBodies.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/space/TriangleDepth.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// Of all that touches each triangle.
std::vector<double> findReaches(const CompactMesh& mesh) {
  const MeshPlaces places(mesh);
  JoinedSets pieces;  // of vertices
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle corners = places(mesh.getTriangles()[t]);
    pieces.join(corners[0], corners[1]), pieces.join(corners[0], corners[2]);
  }
  std::vector<krLinear::Range3d> boxes(mesh.getNumVertices());
  for (int v = 0; v < mesh.getNumVertices(); ++v)
    boxes[pieces.find(places(v))].unite(krLinear::Range3d(mesh.getVertices()[v].asPoint()));
  const std::vector<double> reaches = findTouchingReaches(boxes);
  std::vector<double> reachAt;
  for (int t = 0; t < mesh.getNumTriangles(); ++t)
    reachAt.push_back(reaches[pieces.find(places(mesh.getTriangles()[t][0]))]);
  return reachAt;
}

}  // namespace

MeshCharacteristics::MeshCharacteristics(const CompactMesh& mesh)
    : m_mesh(mesh), m_ownCache(new SimpleMeshCache), m_cache(m_ownCache.get()) {}

void MeshCharacteristics::setCache(MeshCache& cache) {
  m_cache = &cache;
  m_ownCache.reset();
}

bool MeshCharacteristics::checkGoodAngles(double angleDegrees) {
  m_requestedAngle = angleDegrees;
  if (m_requestedAngle != m_testedAngle) reset(kGoodAngles);
  return check(kGoodAngles);
}

bool MeshCharacteristics::checkNonIntersecting(double depth) {
  if (depth != m_testedDepth) reset(kNonIntersecting);
  m_testedDepth = depth;
  return check(kNonIntersecting);
}

bool MeshCharacteristics::check(Test test) {
  if (!(m_performed & test)) record(test, run(test));
  return m_passed & test;
}

void MeshCharacteristics::record(int test, bool passed) {
  m_performed |= test;
  m_passed = passed ? m_passed | test : m_passed & ~test;
}

bool MeshCharacteristics::run(Test test) {
  switch (test) {
    case kManifold:
      meshManifold(m_mesh, *m_cache->getAdjTris(m_mesh), m_manifold);
      return m_manifold.badVertices.numSet() == 0 && m_manifold.badEdges.isEmpty();
    case kOriented:
      return meshOriented(m_mesh, *m_cache->getAdjTris(m_mesh)) && !meshHasTurnedTriangles(m_mesh);
    case kNonIntersecting:
      return computeIntersection();
    case kGoodAngles:
      meshFindAnglesLessThan(m_mesh, *m_cache->getAdjTris(m_mesh), m_requestedAngle, m_angles);
      m_testedAngle = m_requestedAngle;
      return m_angles.edges.isEmpty();
    default: {  // one search answers both questions about triangles
      const bool good = !meshDuplicateTris(m_mesh, m_duplicates);
      const bool topoGood =
          m_duplicates.duplicates.isEmpty() && m_duplicates.repeatedVertices.isEmpty();
      record(kGoodTriangles, good);
      record(kTopoGoodTriangles, topoGood);
      return test == kGoodTriangles ? good : topoGood;
    }
  }
}

bool MeshCharacteristics::computeIntersection() {
  const kr::Reference<Octree> octree = m_cache->getOctree(m_mesh, -1);
  const kr::Reference<OctreeTris> tris = m_cache->getOctreeTris(m_mesh);
  krUtil::Progress progress;
  std::deque<MeshIntersectPair> pairs;
  MeshIntersect(m_mesh, *octree, *tris).selfIntersect(progress, pairs);
  m_intersecting.resize(m_mesh.getNumTriangles());
  const auto cornersOf = [this](const MeshIntersectPair& pair) {
    const MeshTriangle& triangle = m_mesh.getTriangles()[pair.start.triangle];
    const auto corner = [&](int i) { return m_mesh.getVertices()[triangle[i]].asPoint(); };
    return std::array{corner(0), corner(1), corner(2)};
  };
  std::vector<double> reaches;
  if (m_testedDepth > 0 && !pairs.empty()) reaches = findReaches(m_mesh);
  for (std::size_t i = 0; i < pairs.size(); i += 2) {
    if (m_testedDepth > 0 && crossingDepth(cornersOf(pairs[i]), cornersOf(pairs[i + 1])) <=
                                 m_testedDepth * reaches[pairs[i].start.triangle])
      continue;
    for (const std::size_t side : {i, i + 1}) m_intersecting.setBit(pairs[side].start.triangle);
  }
  return m_intersecting.numSet() == 0;
}

int MeshCharacteristics::getNumBadTriangles() const {
  kr::vector<int> bad;
  m_duplicates.getBadTriangles(m_mesh, bad);
  return bad.size();
}

void MeshCharacteristics::reset(int tests) {
  constexpr int kTriangles = kGoodTriangles | kTopoGoodTriangles;
  if (tests & kTriangles) {
    tests |= kTriangles;
    m_duplicates = {};
  }
  if (tests & kManifold) m_manifold = {};
  if (tests & kNonIntersecting) m_intersecting = {};
  m_passed &= ~tests;
  m_performed &= ~tests;
}

}  // namespace krGeom
