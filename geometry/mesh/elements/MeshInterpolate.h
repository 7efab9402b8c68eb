#pragma once

#include <span>

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Element d of `out` becomes (1 - s - t) of element i0, s of i1 and t of i2. It must have as many
// components.
void meshInterpolate(const MeshAttributes& channel, int i0, int i1, int i2, float s, float t,
                     MeshAttributes& out, int d);
// The same of the UVs at a triangle's corners; 0 without UVs.
void meshInterpolate(const CompactMesh& mesh, int triangle, float s, float t, MeshUV& out);

struct VertexBlend {  // of what a mesh has at three vertices
  int vertices[3];
  double s, t;  // shares of the last two
  krLinear::Point place;
};
// Adds them in every channel. One is selected if all three are.
void appendVertexBlends(PointMesh& mesh, std::span<const VertexBlend> blends);

}  // namespace krGeom
