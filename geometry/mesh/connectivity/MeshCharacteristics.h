#pragma once

#include <memory>

#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/measuring/MeshDihedral.h"
#include "geometry/mesh/repair/MeshDuplicates.h"

namespace krGeom {

// Tests a mesh, which it refers to, and keeps the answers with their details until they are reset:
// it does not notice when the mesh changes. Details of a test that has not run are empty.
class MeshCharacteristics : public kr::ReferenceCount {
 public:
  enum Test {
    kGoodTriangles = 1,
    kManifold = 2,
    kOriented = 4,
    kNonIntersecting = 8,
    kGoodAngles = 16,
    kTopoGoodTriangles = 32,
    kAllTests = 63,
  };

  explicit MeshCharacteristics(const CompactMesh& mesh);
  MeshCharacteristics(const MeshCharacteristics&) = delete;
  MeshCharacteristics& operator=(const MeshCharacteristics&) = delete;

  void setCache(MeshCache& cache);  // instead of its own one
  MeshCache& getCache() const { return *m_cache; }

  bool checkGoodTriangles() { return check(kGoodTriangles); }  // none duplicate or without area
  bool checkTopoGoodTriangles() { return check(kTopoGoodTriangles); }  // corners may coincide
  bool checkManifold() { return check(kManifold); }
  bool checkOriented() { return check(kOriented); }
  // Whether no triangles reach through each other, or not farther than that share of the largest
  // coordinate of all that touches them, as floats are rounded by it. With 0 some that only touch
  // count, too.
  bool checkNonIntersecting(double depth = 0);
  // Whether all folds are wider than the angle.
  bool checkGoodAngles(double angleDegrees);

  int getTestsPerformed() const { return m_performed; }  // both sums of Test values
  int getTestsPassed() const { return m_passed; }
  void reset(int tests);  // forgets them; the two triangle tests go together

  const MeshDuplicateTrisResult& getDuplicateTrisResult() const { return m_duplicates; }
  const MeshManifoldResult& getManifoldResult() const { return m_manifold; }
  const MeshDihedralAnglesResult& getGoodAnglesResult() const { return m_angles; }
  const BitVector& getIntersectingTriangles() const { return m_intersecting; }

  int getNumNonManifoldVertices() const { return m_manifold.badVertices.numSet(); }
  int getNumNonManifoldEdges() const { return m_manifold.badEdges.size(); }
  int getNumFoldedTriangles() const { return 2 * m_angles.edges.size(); }
  int getNumBadTriangles() const;

 private:
  bool check(Test test);
  bool run(Test test);
  bool computeIntersection();
  void record(int test, bool passed);

  const CompactMesh& m_mesh;
  std::unique_ptr<MeshCache> m_ownCache;
  MeshCache* m_cache;
  int m_passed = 0, m_performed = 0;
  double m_requestedAngle = 15, m_testedAngle = 15, m_testedDepth = 0;
  MeshManifoldResult m_manifold;
  MeshDuplicateTrisResult m_duplicates;
  MeshDihedralAnglesResult m_angles;
  BitVector m_intersecting;
};

}  // namespace krGeom
