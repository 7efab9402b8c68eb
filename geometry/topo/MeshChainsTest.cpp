#include <gtest/gtest.h>

#include "geometry/topo/MeshChains.h"
#include "geometry/topo/MeshTwin.h"
#include "geometry/topo/MeshVerify.h"

namespace krGeom {
namespace {

// n by n quads; closed ones form a torus.
class QuadGrid {
 public:
  QuadGrid(int n, bool closed) : m_numColumns(closed ? n : n + 1) {
    const int size = m_numColumns;
    for (int i = 0; i < size * size; ++i) {
      m_vertices.append(mesh.allocVertex({i % size * 1.0, i / size * 1.0, i % 3 * 0.1}));
    }
    for (int y = 0; y < n; ++y) {
      for (int x = 0; x < n; ++x) {
        mesh.allocQuad(vertex(x, y), vertex(x + 1, y), vertex(x + 1, y + 1), vertex(x, y + 1));
      }
    }
    meshTwin(mesh);
  }
  TopoMeshVertex vertex(int x, int y) const {
    return m_vertices[y % m_numColumns * m_numColumns + x % m_numColumns];
  }
  TopoMeshEdge edge(int x, int y, int toX, int toY) const {
    return TopoMesh::findEdge(vertex(x, y), vertex(toX, toY));
  }

  TopoMesh mesh;

 private:
  const int m_numColumns;
  kr::vector<TopoMeshVertex> m_vertices;
};

TEST(EdgeChain, GoesStraightOn) {
  const QuadGrid open(10, false), torus(10, true), large(300, true);
  const struct {
    const QuadGrid& grid;
    TopoMeshEdge start;
    int size;
    bool isOpen;
  } cases[] = {{open, open.edge(5, 5, 6, 5), 10, true},
               {torus, torus.edge(5, 5, 5, 4), 10, false},
               {large, large.edge(5, 5, 6, 5), 200, true},
               {open, {}, 0, true}};
  for (const auto& c : cases) {
    const EdgeChain chain(c.grid.mesh, c.start);
    EXPECT_EQ(chain.edges().size(), c.size);
    EXPECT_EQ(chain.isOpen(), c.isOpen);
    for (int i = 1; i < c.size; ++i) {
      EXPECT_EQ(chain.edges()[i - 1].secondVertex(), chain.edges()[i].firstVertex());
    }
    kr::vector<TopoMeshVertex> vertices;
    chain.getSharedVertices(vertices);
    EXPECT_EQ(vertices.size(), c.size ? c.size + 1 : 0);
  }
}

TEST(FaceChain, CrossesQuads) {
  const QuadGrid open(10, false), torus(10, true);
  for (const QuadGrid* grid : {&open, &torus}) {
    const TopoMeshEdge edge = grid->edge(5, 5, 5, 6);
    for (const TopoMeshFace face : {edge.face(), edge.twin().face()}) {
      const FaceChain chain(grid->mesh, face, edge);
      EXPECT_EQ(chain.faces().size(), grid == &open ? 8 + 2 : 10);
      EXPECT_EQ(chain.isOpen(), grid == &open);
      kr::vector<TopoMeshEdge> rungs;
      chain.getSharedEdges(rungs);
      ASSERT_EQ(rungs.size(), chain.faces().size() + 1);
      for (int i = 0; i + 1 < rungs.size(); ++i) EXPECT_EQ(rungs[i].face(), chain.faces()[i]);
    }
    EXPECT_TRUE(FaceChain(grid->mesh, edge.face(), grid->edge(1, 1, 1, 2)).faces().isEmpty());
  }
  EXPECT_TRUE(FaceChain(open.mesh, open.mesh.firstFace(), open.edge(0, 0, 1, 0)).faces().isEmpty());
}

TEST(AdjacentVertices, ComeOnce) {
  const QuadGrid grid(2, false);
  const TopoMeshFace first = grid.mesh.firstFace(), second = first.next();
  kr::vector<TopoMeshVertex> vertices = {grid.vertex(0, 0)};
  getAdjacentVertices(kr::unordered_set<TopoMeshFace>{first, second}, vertices);
  EXPECT_EQ(vertices.size(), 6);
  vertices.clear();
  getAdjacentVertices(kr::vector<TopoMeshEntity>{first, grid.edge(0, 0, 1, 0), grid.vertex(2, 2)},
                      vertices);
  EXPECT_EQ(vertices.size(), 5);
  kr::vector<TopoMeshEntity> entities;
  getAdjacentEntities(grid.vertex(1, 1), entities);
  EXPECT_EQ(entities.size(), 8);
  kr::unordered_set<TopoMeshFace> faces;
  getAdjacentFaces(grid.vertex(1, 0), faces);
  EXPECT_EQ(faces.size(), 2);
}

TEST(MeshVerify, FindsFaults) {
  const MeshVerify verify;
  QuadGrid grid(3, false);
  EXPECT_TRUE(verify(grid.mesh, {}));
  const struct {
    const char* name;
    std::vector<std::vector<int>> faces;
    MeshVerify::Info passes;  // with the check that fails switched off
  } cases[] = {
      {"no angle", {{0, 4, 1}}, {.checkDegenerateCorners = false}},
      {"wound differently", {{0, 1, 2}, {0, 1, 3}}, {.checkDuplicateEdges = false}},
      {"touching", {{0, 1, 2}, {0, 3, 5}}, {.checkVertexFans = false, .checkVertexValence = false}},
  };
  for (const auto& c : cases) {
    TopoMesh mesh;
    kr::vector<TopoMeshVertex> vertices;
    for (const auto& [x, y] : {std::pair(0, 0), {2, 0}, {1, 1}, {-1, -3}, {1, 0}, {1, -1}}) {
      vertices.append(mesh.allocVertex({x * 1.0, y * 1.0, 0}));
    }
    for (const auto& face : c.faces) {
      mesh.allocTriangle(vertices[face[0]], vertices[face[1]], vertices[face[2]]);
    }
    meshTwin(mesh);
    EXPECT_FALSE(verify(mesh, {})) << c.name;
    EXPECT_TRUE(verify(mesh, c.passes)) << c.name;
  }
}

}  // namespace
}  // namespace krGeom
