#pragma once

#include <array>
#include <optional>
#include <vector>

#include "geometry/mesh/repair/CrossingLines.h"

namespace krGeom {

// A part of a triangle that others pass through, or a whole one.
struct TrianglePart {
  MeshTriangle corners;  // points of the CrossingLines
  int triangle;
  // For each edge the triangle that passes through there, -1 for none, and whether this part lies
  // behind it.
  std::array<int, 3> cutting{-1, -1, -1};
  std::array<bool, 3> isBehind{};
};

// Splits the triangle along its lines and adds the parts. False, and nothing is added, where
// rounding makes lines cross that don't.
bool splitAtLines(const CompactMesh& surface, const std::vector<krLinear::Point>& places,
                  const CrossingLines& lines, int triangle, std::vector<TrianglePart>& parts);

}  // namespace krGeom
