#pragma once

#include <vector>

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krOS/Filename.h"

namespace krTess {

// The greedy triangulation of a small polygon on a surface: diagonals are added from the shortest
// in space on, each if it fits in (u, v). Cubic. An object serves one thread, call after call.
class TessGreedyTriangulate {
 public:
  // Three indices for each triangle. False for fewer than three points, and when a piece is left
  // that no diagonal divides; the triangles are then only some.
  bool triangulate(const kr::vector<krLinear::Point>& points,
                   const kr::vector<krLinear::Point2>& uvs, kr::vector<int>& triangles);

  // For debugging: writes their outlines (see TextDumps.h) into a new temporary folder. Returns the
  // file, whose path is empty without triangles.
  krOS::Filename drawTriangles(const kr::vector<krLinear::Point>& points,
                               const kr::vector<int>& triangles) const;

 private:
  using Chain = std::vector<int>;  // a piece of the polygon

  void addDiagonal(int start, int end, const kr::vector<krLinear::Point2>& uvs);
  void splitChain(size_t index, size_t low, size_t high);
  bool convertToTriangleIndexArray(kr::vector<int>& triangles) const;

  std::vector<Chain> m_chains;
};

}  // namespace krTess
