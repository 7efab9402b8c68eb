#pragma once

#include "krGeom/Array.h"

namespace krGeom {

// The neighbours of vertex i of a graph stand at adjacent[starts[i]] to adjacent[starts[i + 1] -
// 1]. Both must name each other, none itself or another twice. Returns the vertices in an order in
// which a symmetric matrix of that pattern is factored with few new elements.
Array<int> eliminationOrder(const Array<int>& starts, const Array<int>& adjacent);

}  // namespace krGeom
