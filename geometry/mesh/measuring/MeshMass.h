#pragma once

#include "kr/list.h"
#include "krGeom/CompactMesh.h"

namespace krGeom {

// Area, volume and moments of closed meshes, taken as solids of density 1 whose triangles run
// counter-clockwise as seen from outside; wound the other way, volume and moments are negative. A
// solid may come as a mesh for each face, if all of them are in the list. The list holds
// references: a mesh that is a local variable goes into it as a copy, new CompactMesh(mesh).
//
// Meshes have single precision. Of a board of 40 mm that lies 100 m away, the volume is off by up
// to 0.015 %, so bring shapes near the origin before they become meshes.
class MeshMassCalculator {
 public:
  enum Axis { kX, kY, kZ };

  explicit MeshMassCalculator(const kr::list<kr::Reference<CompactMesh>>& meshes)
      : m_meshes(meshes) {}

  double calculateArea() const;
  double calculateVolume() const;
  // The integrals of x, y and z, or of their squares, over the volume. They are computed along the
  // axis, which matters only for meshes that are not closed.
  void calculateFirstMom(double& mx, double& my, double& mz, Axis axis) const;
  void calculateSecondMom(double& mxx, double& myy, double& mzz, Axis axis) const;
  // The mean of the centroids of the meshes' surfaces, those without area left out; 0 for none.
  void calculateCentroid(double& x, double& y, double& z) const;

 private:
  struct Moments {
    double volume = 0, first[3] = {}, second[3] = {};
  };
  krLinear::Point middle() const;
  Moments momentsAround(const krLinear::Point& centre, Axis axis) const;
  template <class Take>
  void forEachTriangle(const Take& take) const;

  kr::list<kr::Reference<CompactMesh>> m_meshes;
};

}  // namespace krGeom
