#include "geometry/mesh/connectivity/MeshCharacteristics.h"

#include "geometry/mesh/queries/MeshIntersect.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krUtil/Progress.h"

namespace krGeom {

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
  if (pairs.empty()) return true;
  m_intersecting.resize(m_mesh.getNumTriangles());
  for (const MeshIntersectPair& pair : pairs) m_intersecting.setBit(pair.start.triangle);
  return false;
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
