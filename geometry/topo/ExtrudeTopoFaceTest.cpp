#include <gtest/gtest.h>

#include "geometry/topo/ExtrudeTopoFace.h"
#include "geometry/topo/MeshFromTopo.h"
#include "geometry/topo/TestCurves.h"
#include "krGeom/TopoMeshFaults.h"

namespace krGeom {
namespace {

class ExtrudeTopoFaceTest : public test::SheetTest {
 protected:
  ExtrudeTopoFaceTest() { m_up.translate(krLinear::Vector(0, 0, 1)); }
  // Those whose centroid lies between these bounds.
  kr::unordered_set<TopoMeshFace> facesIn(double x0, double y0, double x1, double y1) const {
    kr::unordered_set<TopoMeshFace> faces;
    for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) {
      const krLinear::Point p = f.centroid();
      if (x0 < p.x && p.x < x1 && y0 < p.y && p.y < y1) faces.insert(f);
    }
    return faces;
  }
  // That twins run against each other; the number of half-edges without one.
  static int numOpen(const TopoMesh& mesh) {
    EXPECT_EQ(test::faultIn(mesh), "");
    int n = 0;
    for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
      if (!e.twin())
        ++n;
      else
        EXPECT_EQ(e.twin().firstVertex(), e.secondVertex());
    }
    return n;
  }
  // Above the plane z = 0, of what is wound to look outward.
  static double volume(const TopoMesh& mesh) {
    const auto flat = meshConvertRep(mesh);
    double sum = 0;
    for (int t = 0; t < flat->getNumTriangles(); ++t) {
      const auto [a, b, c] = flat->getTriangles()[t].vertices;
      const krLinear::Vector p = flat->getVertices()[a].asPoint().asVector();
      const krLinear::Vector q = flat->getVertices()[b].asPoint().asVector();
      sum += cross(p, q) * flat->getVertices()[c].asPoint().asVector() / 6;
    }
    return sum;
  }

  krLinear::AffineMatrix m_up;
};

TEST_F(ExtrudeTopoFaceTest, FreeTriangleBecomesAPrism) {
  TopoMesh mesh;
  const TopoMeshVertex a = mesh.allocVertex({0, 0, 0}), b = mesh.allocVertex({0, 1, 0});
  const TopoMeshFace bottom = mesh.allocTriangle(a, b, mesh.allocVertex({1, 0, 0}));
  test::TopoMeshListener listener(mesh);
  const TopoMeshFace top = extrudeFace(mesh, bottom, m_up);
  EXPECT_EQ(listener.count, 1);
  EXPECT_EQ(mesh.numFaces(), 5);
  EXPECT_EQ(numOpen(mesh), 0);
  EXPECT_DOUBLE_EQ(top.centroid().z, 1);
  EXPECT_DOUBLE_EQ(volume(mesh), 0.5);
  EXPECT_FALSE(extrudeFace(mesh, {}, m_up));
}

TEST_F(ExtrudeTopoFaceTest, AttachedRegions) {
  const struct {
    const char* name;
    kr::unordered_set<TopoMeshFace> region;
    int numWalls;
    double volume;
  } cases[] = {
      {"one triangle", {m_mesh->firstFace()}, 3, 0.5},
      {"two triangles", facesIn(1, 1, 2, 2), 4, 1},
      {"two patches", {m_mesh->firstFace(), *facesIn(2, 2, 3, 3).begin()}, 6, 1},
  };
  for (const auto& c : cases) {
    TopoMesh copy(*m_mesh);
    kr::unordered_set<TopoMeshFace> region, newFaces;
    for (const TopoMeshFace f : c.region) region.insert({&copy, std::ptrdiff_t(f.hash())});
    const int numFaces = copy.numFaces(), numBefore = region.size();
    ExtrudeTopoFace extrude(copy);
    extrude(region, newFaces, m_up);
    EXPECT_TRUE(region.isEmpty()) << c.name;
    EXPECT_EQ(newFaces.size(), numBefore) << c.name;
    EXPECT_EQ(copy.numFaces(), numFaces + c.numWalls) << c.name;
    EXPECT_EQ(numOpen(copy), 16) << c.name;
    EXPECT_NEAR(volume(copy), c.volume, 1e-12) << c.name;
  }
}

TEST_F(ExtrudeTopoFaceTest, FreeRegionWithAHole) {
  for (const TopoMeshFace f : facesIn(1, 1, 3, 3)) m_mesh->deleteFace(f);
  kr::unordered_set<TopoMeshFace> region = facesIn(0, 0, 4, 4), newFaces;
  ExtrudeTopoFace extrude(*m_mesh);
  m_up.translate(krLinear::Vector(0, 0, -2));  // below, so that the sheet itself looks outward
  extrude(region, newFaces, m_up);
  EXPECT_EQ(region.size(), 24);
  EXPECT_EQ(newFaces.size(), 24);
  EXPECT_EQ(m_mesh->numFaces(), 24 + 24 + 16 + 8);
  EXPECT_EQ(numOpen(*m_mesh), 0);
  EXPECT_NEAR(volume(*m_mesh), 12, 1e-12);

  region = facesIn(0, 0, 4, 4);  // closed now
  for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) region.insert(f);
  extrude(region, newFaces, m_up);
  EXPECT_TRUE(newFaces.isEmpty());
  EXPECT_EQ(m_mesh->numFaces(), 72);
}

TEST_F(ExtrudeTopoFaceTest, ExpandRegion) {
  kr::unordered_set<TopoMeshFace> part, region = facesIn(1, 1, 3, 3);
  kr::vector<TopoMeshEdge> boundary;
  EXPECT_TRUE(expandRegion(*m_mesh, region, part, boundary));
  EXPECT_EQ(part.size(), 8);
  ASSERT_EQ(boundary.size(), 8);
  for (int i = 0; i < 8; ++i) {
    EXPECT_EQ(boundary[i].secondVertex(), boundary[(i + 1) % 8].firstVertex());
  }
  for (const TopoMeshFace f : facesIn(0, 0, 0.9, 0.9)) region.insert(f);
  boundary.clear();
  EXPECT_FALSE(expandRegion(*m_mesh, region, part, boundary));
  EXPECT_EQ(boundary.size(), part.size() == 8 ? 8 : 4);
  EXPECT_TRUE(expandRegion(*m_mesh, {}, part, boundary));
  EXPECT_TRUE(part.isEmpty());
}

}  // namespace
}  // namespace krGeom
