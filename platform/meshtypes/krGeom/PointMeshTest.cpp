/*
 * Checks that a mesh keeps its channels, vertex selection and sizes in step. The tests write
 * through the pointers that the mesh hands out, then resize, replace, delete, copy or swap, and
 * fetch the arrays again to read them back. A channel pointer such as heat outlives the resizes,
 * because the mesh holds its added channels by pointer and only their arrays may move.
 */
#include <gtest/gtest.h>

#include "krGeom/PointMesh.h"

namespace krGeom {
namespace {

const MeshVertex kVertices[] = {{1, 5, -2}, {3, 4, 7}, {2, 9, 0}, {0, 6, 1}, {2, 2, 2}};

TEST(PointMesh, AllChannelsFollowTheVertices) {
  const MeshUV uvs[] = {{1, 2}, {3, 4}, {5, 0}};
  PointMesh mesh(3, kVertices, nullptr, uvs, nullptr);
  MeshAttributes* heat = mesh.allocAttributes("heat", 1);
  heat->asFloat()[1] = 8;
  mesh.getSelectedVertices().resize(3);
  mesh.getSelectedVertices().setBit(1);
  // Cuts off element 2, which the first step of the loop makes again: its UV must then read as
  // zero and not as the old {5, 0}.
  mesh.resizeVertexArray(2);
  for (int n = 3; n <= 50; ++n) mesh.resizeVertexArray(n);

  EXPECT_EQ(mesh.getVertices()[1], kVertices[1]);
  EXPECT_EQ(mesh.getVertices()[2], (MeshVertex{0, 0, 0}));
  EXPECT_EQ(mesh.getUVs()[1].v, 4);
  EXPECT_EQ(mesh.getUVs()[2].u, 0);
  EXPECT_EQ(heat->getNumElements(), 50);
  EXPECT_EQ(heat->asFloat()[1], 8);
  EXPECT_EQ(mesh.getSelectedVertices().size(), 50);
  EXPECT_EQ(mesh.getSelectedVertices().numSet(), 1);

  mesh.copyVertices(4, kVertices);
  // The source starts one vertex into the array that is being overwritten and shrunk from 4 to 2,
  // so the old vertices 1 and 2 must be read before they are lost.
  mesh.copyVertices(2, mesh.getVertices() + 1);  // its own
  EXPECT_EQ(mesh.getVertices()[0], kVertices[1]);
  EXPECT_EQ(mesh.getNumVertices(), 2);

  // A negative count acts as 0: the arrays become empty and their pointers null, but the channels
  // themselves stay.
  mesh.resizeVertexArray(-1);
  EXPECT_FALSE(mesh.getVertices() || mesh.getUVs() || heat->asFloat());
  EXPECT_EQ(mesh.getAttributes("heat"), heat);
}

TEST(PointMesh, NamesItsChannels) {
  PointMesh mesh(2, kVertices, nullptr, nullptr, nullptr);
  mesh.setNormalsComputed(true);
  mesh.allocNormalArray();
  EXPECT_FALSE(mesh.getNormalsComputed());
  mesh.getNormals()[1].set(0., 0., 1.);
  mesh.allocNormalArray();
  EXPECT_EQ(mesh.getNormals()[1].z, 1) << "what is there stays";
  MeshAttributes* uvs = mesh.allocAttributes("uvs", 2);
  EXPECT_EQ(mesh.getUVs(), uvs->asMeshUV());
  EXPECT_EQ(mesh.getAttributes(0)->getName(), PointMesh::VerticesName);
  EXPECT_EQ(mesh.getAttributes(2), uvs);
  EXPECT_FALSE(mesh.getAttributes(3) || mesh.getAttributes(-1) || mesh.getAttributes("sts"));

  // With another size it is no longer what getUVs() gives.
  EXPECT_EQ(mesh.allocAttributes("uvs", 3)->asMeshUV(), nullptr);
  EXPECT_EQ(mesh.getUVs(), nullptr);
  EXPECT_TRUE(mesh.getUVRange().isUnbounded());
  mesh.allocUVArray();
  EXPECT_NE(mesh.getUVs(), nullptr);
  EXPECT_EQ(mesh.allocAttributes("vertices", 2), nullptr);

  kr::set<krString::CString> names;
  mesh.getAttributeNames(names);
  EXPECT_EQ(names.size(), 3);
  EXPECT_TRUE(names.contains("vertices") && names.contains("normals") && names.contains("uvs"));

  // The name is a reference into the channel that is being deleted, so it must not be read once
  // that channel is gone.
  mesh.deleteAttributes(mesh.getAttributes(1)->getName());
  mesh.deleteAttributes("vertices");
  EXPECT_FALSE(mesh.getNormals());
  EXPECT_EQ(mesh.getNumVertices(), 2);
}

TEST(PointMesh, MeasuresItself) {
  PointMesh mesh;
  krLinear::Range3d box;
  mesh.getBoundingBox(box);
  EXPECT_TRUE(box.isUnbounded());
  mesh.copyVertices(5, kVertices);
  mesh.getBoundingBox(box);
  EXPECT_EQ(box, krLinear::Range3d(krLinear::Point(0, 2, -2), krLinear::Point(3, 9, 7)));
  mesh.allocUVArray();
  // u runs from 0 up to 8 while v runs from 3 down to -1, so the two minima come from opposite
  // ends of the array.
  for (int i = 0; i < 5; ++i) mesh.getUVs()[i].set(i * 2., 3. - i);
  EXPECT_EQ(mesh.getUVRange(), krLinear::Range2d(krLinear::Point2(0, -1), krLinear::Point2(8, 3)));
}

TEST(PointMesh, CopiesAndSwapsEverything) {
  GridMesh mesh(2, 2, kVertices);
  mesh.allocAttributes("heat", 1)->setStoreable(false);
  mesh.allocColourArray();
  mesh.getColours()[3].a = 0.5;
  PointMesh copy(mesh), other;
  // Written after copying: if both meshes shared an array, the 0.5 expected below would read 0.
  mesh.getColours()[3].a = 0;
  other.swap(copy);
  EXPECT_EQ(copy.getNumVertices(), 0);
  EXPECT_FALSE(copy.getColours());
  EXPECT_EQ(other.getColours()[3].a, 0.5);
  EXPECT_FALSE(other.getAttributes("heat")->isStoreable());
  EXPECT_EQ(mesh.getWidth() * mesh.getHeight(), other.getNumVertices());
}

}  // namespace
}  // namespace krGeom
