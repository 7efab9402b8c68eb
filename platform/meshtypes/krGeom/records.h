/*
 * Plain element types for a mesh's arrays, with setters and conversions to krLinear types, and a
 * placement that pairs a mesh with a matrix.
 */
#pragma once

#include "krLinear/Matrix.h"
#include "krLinear/Point.h"

namespace krGeom {

class CompactMesh;

// Elements of the flat float and int arrays of a mesh. Doubles are rounded to the nearest float.
struct MeshVertex {
  // Without an initializer these hold garbage until set() fills them.
  float x, y, z;

  // Three ints, or doubles mixed with floats, match neither overload better, so such a call
  // doesn't compile.
  void set(double newX, double newY, double newZ) {
    x = float(newX), y = float(newY), z = float(newZ);
  }
  void set(float newX, float newY, float newZ) { x = newX, y = newY, z = newZ; }
  void set(const double* p) { set(p[0], p[1], p[2]); }
  void set(const float* p) { set(p[0], p[1], p[2]); }
  krLinear::Point asPoint() const { return {x, y, z}; }
  operator krLinear::PointFlt() const { return {x, y, z}; }
  // Exact, without tolerance: 0 equals -0, NaN equals nothing, and vertices a rounding error apart
  // differ.
  friend bool operator==(const MeshVertex&, const MeshVertex&) = default;
};

struct MeshNormal {
  float x, y, z;

  void set(double newX, double newY, double newZ) {
    x = float(newX), y = float(newY), z = float(newZ);
  }
  void set(float newX, float newY, float newZ) { x = newX, y = newY, z = newZ; }
  void set(const double* n) { set(n[0], n[1], n[2]); }
  void set(const float* n) { set(n[0], n[1], n[2]); }
  operator krLinear::VectorFlt() const { return {x, y, z}; }
};

struct MeshUV {
  float u, v;

  void set(double newU, double newV) { u = float(newU), v = float(newV); }
  void set(float newU, float newV) { u = newU, v = newV; }
};

struct MeshColour {
  float r, g, b, a;
};

struct MeshTriangle {
  int vertices[3];

  // The corner must be 0 to 2; it isn't checked.
  int& operator[](int corner) { return vertices[corner]; }
  int operator[](int corner) const { return vertices[corner]; }
};

struct MeshLine {
  int vertices[2];

  int& operator[](int end) { return vertices[end]; }
  int operator[](int end) const { return vertices[end]; }
};

// A mesh, which belongs to somebody else, and where it stands.
struct MeshPlacement {
  krLinear::AffineMatrixFlt matrix;
  // Null until assigned. Copies of a placement share the mesh, which must outlive their use of it.
  CompactMesh* mesh = nullptr;
};

}  // namespace krGeom
