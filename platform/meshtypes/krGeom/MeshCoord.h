#pragma once

#include "krGeom/records.h"

namespace krGeom {

// Weights of a triangle's corners, in stored order.
class MeshCoordBase {
 public:
  double w[3] = {0, 0, 0};

  bool valid() const { return w[0] != 0 || w[1] != 0 || w[2] != 0; }

  // The closest point of the closed triangle. False, and nothing changed, for one without area.
  bool project(const krLinear::Point& a, const krLinear::Point& b, const krLinear::Point& c,
               const krLinear::Point& p);
  krLinear::Point evaluate(const krLinear::Point& a, const krLinear::Point& b,
                           const krLinear::Point& c) const;

  // The foot of p in the triangle's plane, which may lie outside the triangle.
  bool setFromPoint(const krLinear::Point& a, const krLinear::Point& b, const krLinear::Point& c,
                    const krLinear::Point& p);
  // The corner, or the edge that starts at that corner, within the distance tol; -1 for none.
  int onVertex(const krLinear::Point corners[3], double tol) const;
  int onEdge(const krLinear::Point corners[3], double tol) const;
};

// A place on a triangle of a mesh, given by its flat arrays.
class MeshCoord : public MeshCoordBase {
 public:
  int triangle = -1;

  bool valid() const { return triangle >= 0 && MeshCoordBase::valid(); }

  // As above; false also for t < 0.
  using MeshCoordBase::project;
  bool project(int t, const float* vertices, const int* triangles, const krLinear::Point& p);
  bool setFromPoint(int t, const float* vertices, const int* triangles, const krLinear::Point& p);

  using MeshCoordBase::evaluate;
  krLinear::Point evaluate(const float* vertices, const int* triangles) const;
  krLinear::Point evaluate(const MeshVertex* vertices, const MeshTriangle* triangles) const {
    return evaluate(reinterpret_cast<const float*>(vertices),
                    reinterpret_cast<const int*>(triangles));
  }

  int onVertex(const float* vertices, const int* triangles, double tol) const;
  int onEdge(const float* vertices, const int* triangles, double tol) const;
};

}  // namespace krGeom
