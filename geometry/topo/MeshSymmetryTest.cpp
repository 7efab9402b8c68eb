/*
 * Checks the mirroring on a flat sheet of 25 vertices and 32 triangles with 16 boundary edges,
 * mostly by counting what stays, what is added and what is removed. The sheet is changed in place,
 * so later calls in a test work on the result of earlier ones. Two tests move its points first, to
 * bring the rounding to floats into play.
 */
#include <gtest/gtest.h>

#include "geometry/topo/MeshSymmetry.h"
#include "geometry/topo/TestCurves.h"
#include "krGeom/TopoMeshFaults.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Plane;

class MeshSymmetryTest : public test::SheetTest {};

TEST_F(MeshSymmetryTest, ClosesTheSheetWithItsImage) {
  kr::unordered_map<TopoMeshEntity, TopoMeshEntity> images;
  const Plane plane({0, 0, -1}, Normal::zAxis);
  test::TopoMeshListener listener(*m_mesh);
  makeSymmetric(*m_mesh, plane, images);
  EXPECT_EQ(listener.count, 1);
  EXPECT_EQ(test::faultIn(*m_mesh), "");
  EXPECT_EQ(m_mesh->numVertices(), 50);
  EXPECT_EQ(m_mesh->numFaces(), 32 + 32 + 16);
  // The 25 vertices and 32 faces of the sheet; the 16 quads are images of nothing and are not in
  // the map.
  EXPECT_EQ(images.size(), 25 + 32);
  for (TopoMeshEdge e = m_mesh->firstEdge(); e; e = e.nextEdge()) {
    EXPECT_EQ(e.twin().firstVertex(), e.secondVertex());
  }
  for (const auto& [from, to] : images) {
    if (from.type() != 0) {
      EXPECT_EQ(to.face().centroid().z, -2);
      continue;
    }
    const krLinear::Point p = from.vertex().point();
    EXPECT_EQ(to.vertex().point(), krLinear::Point(p.x, p.y, -2));
  }
}

TEST_F(MeshSymmetryTest, CutsWhatLiesBelow) {
  const Plane middle({2, 0, 0}, Normal::xAxis), beyond({9, 0, 0}, Normal::xAxis);
  kr::unordered_map<TopoMeshEntity, TopoMeshEntity> images;
  EXPECT_EQ(computeSymmetricCopy(*m_mesh, Plane(), images), nullptr);
  const std::unique_ptr<TopoMesh> copy = computeSymmetricCopy(*m_mesh, middle, images);
  // The columns x = 0 and x = 1 go. Each of the 15 vertices left gets an image, even the 5 in the
  // plane, where both lie at the same place.
  EXPECT_EQ(copy->numVertices(), 30);
  // The half that stays is 2 by 4 squares, with 2 + 2 + 4 + 4 = 12 boundary edges.
  EXPECT_EQ(copy->numFaces(), 16 + 16 + 12);
  EXPECT_EQ(m_mesh->numFaces(), 32);

  kr::unordered_set<TopoMeshVertex> removed;
  makeSymmetricable(*m_mesh, middle, removed);
  EXPECT_EQ(removed.size(), 10);
  EXPECT_EQ(test::faultIn(*m_mesh), "");
  EXPECT_EQ(m_mesh->numFaces(), 16 + 16 + 12);  // all lie near the boundary
  makeSymmetricable(*m_mesh, beyond, removed);
  EXPECT_EQ(m_mesh->numVertices(), 0);
  // The 10 from the first call and all 30 of the mirrored mesh.
  EXPECT_EQ(removed.size(), 40);
}

// A slanted plane through the middle of a sheet that is 300 000 long.
TEST_F(MeshSymmetryTest, KeepsWhatLiesInThePlane) {
  const krLinear::Vector along(1, 3, 0), across(3, -1, 0);
  for (TopoMeshVertex v = m_mesh->firstVertex(); v; v = v.next()) {
    const krLinear::Point p = v.point();
    // The two directions are at right angles, so p.x alone decides the distance from the plane.
    // The column p.x = 2 gets the factor 3 and lies in it but for rounding: near 300 000, floats
    // are 1/32 apart.
    m_mesh->setPoint(v, krLinear::Point() + 23456.7 * ((p.x + 1) * across + p.y * along));
  }
  kr::unordered_set<TopoMeshVertex> removed;
  const krLinear::Point middle = krLinear::Point() + 23456.7 * (3 * across + 0.3 * along);
  makeSymmetricable(*m_mesh, Plane(middle, Normal(across)), removed);
  EXPECT_EQ(removed.size(), 10);
}

// As a float, 0.7 is a little less.
TEST_F(MeshSymmetryTest, KeepsHalvesThatEndInThePlane) {
  for (TopoMeshVertex v = m_mesh->firstVertex(); v; v = v.next()) {
    m_mesh->setPoint(v, {v.point().x + 0.7f, v.point().y, 0});
  }
  // The column x = 0 now lies about 1.2e-8 below the plane. Without a tolerance it would be cut
  // off with its faces.
  makeSymmetric(*m_mesh, Plane({0.7, 0, 0}, Normal::xAxis));
  EXPECT_EQ(m_mesh->numFaces(), 32 + 32 + 16);
}

TEST_F(MeshSymmetryTest, OnlyTheBand) {
  const int numFaces = m_mesh->numFaces();
  int numInside = 0;  // neither on the boundary nor next to such a face
  for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) {
    bool isNear = f.hasBoundaryEdge();
    for (const TopoMeshEdge e : {f.edge(), f.edge().next(), f.edge().prev()}) {
      // Evaluated only while isNear is false, that is for faces without a boundary edge, whose
      // half-edges all have twins.
      isNear = isNear || e.twin().face().hasBoundaryEdge();
    }
    numInside += !isNear;
  }
  EXPECT_GT(numInside, 0);
  makeSymmetricable(*m_mesh, Plane({0, 0, -1}, Normal::zAxis));
  // The sheet itself, the images of numFaces - numInside faces, and a quad for each of the 16
  // boundary edges.
  EXPECT_EQ(m_mesh->numFaces(), 2 * numFaces - numInside + 16);
}

}  // namespace
}  // namespace krGeom
