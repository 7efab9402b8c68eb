/*
 * Checks which half-edges get linked when triangles share two vertices, and how many notices are
 * sent. The fixture's six vertices lie on one line, so the triangles have no area; this does no
 * harm, as linking goes by vertices and not by shape.
 */
#include <gtest/gtest.h>

#include <vector>

#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

class MeshTwin : public testing::Test {
 protected:
  MeshTwin() {
    for (int i = 0; i < 6; ++i) m_v.push_back(m_mesh.allocVertex({double(i), 0, 0}));
    m_mesh.getModifiedSignal().addCallback(
        new krRTB::FunctionArgMember<EntityModification&, MeshTwin>(this, &MeshTwin::onModified));
  }
  void onModified(EntityModification&) { ++m_notices; }
  // Counts half-edges, so a joined pair adds 2.
  int numTwins() const {
    int n = 0;
    for (TopoMeshEdge e = m_mesh.firstEdge(); e; e = e.nextEdge()) {
      if (!e.twin()) continue;
      EXPECT_EQ(e.twin().twin(), e);
      ++n;
    }
    return n;
  }

  TopoMesh m_mesh;
  std::vector<TopoMeshVertex> m_v;
  int m_notices = 0;
};

TEST_F(MeshTwin, LinksWhateverTheDirection) {
  const TopoMeshFace a = m_mesh.allocTriangle(m_v[0], m_v[1], m_v[2]);
  const TopoMeshFace b = m_mesh.allocTriangle(m_v[1], m_v[0], m_v[3]);
  const TopoMeshFace c = m_mesh.allocTriangle(m_v[1], m_v[2], m_v[4]);
  meshTwin(m_mesh);
  EXPECT_EQ(a.edge().twin(), b.edge());
  EXPECT_EQ(a.edge().next().twin(), c.edge());  // both from 1 to 2
  EXPECT_EQ(numTwins(), 4);
  meshTwin(m_mesh);
  // The second call found nothing left to link and sent no notice.
  EXPECT_EQ(m_notices, 1);
}

TEST_F(MeshTwin, PairsWhereManyMeet) {
  for (int i = 2; i < 5; ++i) m_mesh.allocTriangle(m_v[0], m_v[1], m_v[i]);
  meshTwin(m_mesh);
  // Three half-edges run from 0 to 1: two become a pair and one is left, which the triangle added
  // next can take.
  EXPECT_EQ(numTwins(), 2);
  m_mesh.allocTriangle(m_v[1], m_v[0], m_v[5]);
  meshTwin(m_mesh);
  EXPECT_EQ(numTwins(), 4);
}

// As where two bodies touch along an edge.
TEST_F(MeshTwin, PrefersThoseThatRunAgainstEachOther) {
  for (int i = 2; i < 4; ++i) m_mesh.allocTriangle(m_v[0], m_v[1], m_v[i]);
  for (int i = 4; i < 6; ++i) m_mesh.allocTriangle(m_v[1], m_v[0], m_v[i]);
  meshTwin(m_mesh);
  int numOpposite = 0;
  for (TopoMeshEdge e = m_mesh.firstEdge(); e; e = e.nextEdge()) {
    numOpposite += e.twin().firstVertex() == e.secondVertex();
  }
  // Were the two from 0 to 1 linked to each other, those from 1 to 0 would be too, and the count
  // would be 0.
  EXPECT_EQ(numOpposite, 4);
}

}  // namespace
}  // namespace krGeom
