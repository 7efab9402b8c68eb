#include "geometry/mesh/connectivity/MeshCharacteristics.h"

#include <algorithm>

#include "geometry/mesh/queries/MeshIntersect.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// How far the second triangle reaches through the plane of the first one.
double depthBehind(const CompactMesh& mesh, int first, int second) {
  const auto corner = [&](int t, int i) {
    return mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint();
  };
  const krLinear::Point origin = corner(first, 0);
  const krLinear::Normal normal(cross(corner(first, 1) - origin, corner(first, 2) - origin));
  double heights[3];
  for (int i = 0; i < 3; ++i) heights[i] = normal * (corner(second, i) - origin);
  const auto [low, high] = std::ranges::minmax(heights);
  return std::min(-low, high);
}

// By how much one of them would have to move so that they don't cross, or a little more.
double depthOf(const CompactMesh& mesh, const MeshIntersectPair& a, const MeshIntersectPair& b) {
  const auto placeOf = [&](const MeshCoord& coord) {
    return coord.evaluate(mesh.getVertices(), mesh.getTriangles());
  };
  return std::min({depthBehind(mesh, a.start.triangle, b.start.triangle),
                   depthBehind(mesh, b.start.triangle, a.start.triangle),
                   distance(placeOf(a.start), placeOf(a.end))});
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
      return meshOriented(m_mesh, *m_cache->getAdjTris(m_mesh));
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
  for (std::size_t i = 0; i < pairs.size(); i += 2) {
    if (m_testedDepth > 0 && depthOf(m_mesh, pairs[i], pairs[i + 1]) <= m_testedDepth) continue;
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
