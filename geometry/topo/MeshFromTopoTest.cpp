#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/topo/MeshFromTopo.h"

namespace krGeom {
namespace {

// A triangle, a quad and a pentagon side by side, and a vertex that belongs to nothing.
class MeshFromTopo : public testing::Test {
 protected:
  MeshFromTopo() {
    for (int i = 0; i < 9; ++i) m_v.push_back(m_mesh.allocVertex({i + 0.5, 0, 0}));
    m_triangle = m_mesh.allocTriangle(m_v[0], m_v[1], m_v[2]);
    m_quad = m_mesh.allocQuad(m_v[1], m_v[3], m_v[4], m_v[2]);
    m_pentagon = m_mesh.allocFace({m_v[3], m_v[5], m_v[6], m_v[7], m_v[4]});
  }
  // The triangles, each corner written as the number of its vertex in m_mesh.
  static std::string triangles(const CompactMesh& mesh) {
    std::string text;
    for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
      if (i && i % 3 == 0) text += ' ';
      text += std::to_string(int(mesh.getVertices()[mesh.getTrianglesRaw()[i]].x));
    }
    return text;
  }

  TopoMesh m_mesh;
  std::vector<TopoMeshVertex> m_v;
  TopoMeshFace m_triangle, m_quad, m_pentagon;
};

TEST_F(MeshFromTopo, WholeMesh) {
  m_mesh.deleteFace(m_triangle);
  m_mesh.deleteVertex(m_v[0]);
  ArrayMap<TopoMeshVertex, int> index(-1);
  const auto mesh = meshConvertRep(m_mesh, index);
  EXPECT_EQ(mesh->getNumVertices(), 8);
  EXPECT_EQ(triangles(*mesh), "134 142 356 367 374");
  EXPECT_EQ(index.get(m_v[8]), 7);
  EXPECT_EQ(index.get(m_v[0]), -1);

  EXPECT_EQ(meshConvertRep(TopoMesh())->getNumVertices(), 0);
}

// Around its first corner an arrowhead would be covered from outside.
TEST(MeshConvertRep, HollowFace) {
  const krLinear::Point corners[] = {{4, 0, 0}, {1, 1, 0}, {0, 4, 0}, {0, 0, 0}};
  TopoMesh arrow;
  kr::vector<TopoMeshVertex> vertices;
  for (const krLinear::Point& p : corners) vertices.append(arrow.allocVertex(p));
  arrow.allocFace(vertices);
  const kr::Reference<CompactMesh> mesh = meshConvertRep(arrow);
  ASSERT_EQ(mesh->getNumTriangles(), 2);
  for (int t = 0; t < 2; ++t) {
    const auto [a, b, c] = mesh->getTriangles()[t].vertices;
    EXPECT_EQ(cross(corners[b] - corners[a], corners[c] - corners[a]).z, 4);
  }
}

TEST(MeshConvertRep, CornerOnAStraightSide) {
  TopoMesh square;
  kr::vector<TopoMeshVertex> vertices;
  for (const krLinear::Point& p :
       {krLinear::Point(0, 0, 0), {1, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}}) {
    vertices.append(square.allocVertex(p));
  }
  square.allocFace(vertices);
  const kr::Reference<CompactMesh> mesh = meshConvertRep(square);
  ASSERT_EQ(mesh->getNumTriangles(), 3);
  for (int t = 0; t < 3; ++t) {
    EXPECT_TRUE(trueTriNormal(mesh->getVerticesRaw(), mesh->getTriangles()[t]).isValid());
  }
}

TEST_F(MeshFromTopo, SomeFacesWithNormals) {
  EXPECT_EQ(meshConvertRep(m_mesh, {m_triangle})->getNormals(), nullptr);

  kr::map<TopoMeshVertex, krLinear::Normal> normals;
  normals[m_v[1]] = krLinear::Normal::xAxis;
  const auto mesh = meshConvertRep(m_mesh, normals, {m_quad});
  EXPECT_EQ(mesh->getNumVertices(), 4);
  EXPECT_EQ(triangles(*mesh), "134 142");
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(mesh->getNormals()[i].x, mesh->getVertices()[i].x == 1.5f);
    EXPECT_EQ(mesh->getNormals()[i].z, mesh->getVertices()[i].x != 1.5f);
  }
}

TEST_F(MeshFromTopo, EdgesAsLines) {
  const kr::unordered_set<TopoMeshEdge> edges = {m_triangle.edge(), m_triangle.edge().next()};
  const auto mesh = meshConvertRep(m_mesh, edges);
  EXPECT_EQ(mesh->getNumVertices(), 3);
  ASSERT_EQ(mesh->getNumLines(), 2);
  for (int i = 0; i < 2; ++i) {
    const MeshLine line = mesh->getLines()[i];
    EXPECT_EQ(mesh->getVertices()[line[0]].x + 1, mesh->getVertices()[line[1]].x);
  }
}

TEST_F(MeshFromTopo, QuadsOnly) {
  kr::unordered_map<int, TopoMeshFace> faceOfPoly;
  ArrayMap<TopoMeshVertex, int> index(-1);
  faceOfPoly[7] = m_quad;
  EXPECT_FALSE(meshConvertRepQuad(m_mesh, faceOfPoly, index));
  EXPECT_EQ(faceOfPoly.size(), 1);

  m_mesh.deleteFace(m_triangle);
  m_mesh.deleteFace(m_pentagon);
  const auto mesh = meshConvertRepQuad(m_mesh, faceOfPoly, index);
  ASSERT_TRUE(mesh);
  EXPECT_EQ(mesh->getNumPolys(), 1);
  EXPECT_EQ(std::vector<int>(mesh->getPolyPoints(), mesh->getPolyPoints() + 4),
            (std::vector<int>{1, 3, 4, 2}));
  EXPECT_EQ(faceOfPoly[0], m_quad);
  EXPECT_EQ(faceOfPoly.size(), 1);
}

}  // namespace
}  // namespace krGeom
