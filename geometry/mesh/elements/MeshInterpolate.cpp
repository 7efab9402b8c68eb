#include "geometry/mesh/elements/MeshInterpolate.h"

#include <algorithm>

#include "geometry/mesh/elements/MeshNormalize.h"

namespace krGeom {

void meshInterpolate(const MeshAttributes& channel, int i0, int i1, int i2, float s, float t,
                     MeshAttributes& out, int d) {
  const int n = channel.getNumComponents();
  KR_CHECK(out.getNumComponents() >= n);
  const auto element = [n](auto* data, int i) { return data + long(i) * n; };
  const float* a = element(channel.asFloat(), i0);
  const float* b = element(channel.asFloat(), i1);
  const float* c = element(channel.asFloat(), i2);
  float* to = out.asFloat() + long(d) * out.getNumComponents();
  for (int i = 0; i < n; ++i) to[i] = (1 - s - t) * a[i] + s * b[i] + t * c[i];
}

void meshInterpolate(const CompactMesh& mesh, int triangle, float s, float t, MeshUV& out) {
  out = {0, 0};
  const MeshUV* uvs = mesh.getUVs();
  if (!uvs) return;
  const MeshTriangle& corners = mesh.getTriangles()[triangle];
  const MeshUV &a = uvs[corners[0]], &b = uvs[corners[1]], &c = uvs[corners[2]];
  out.u = (1 - s - t) * a.u + s * b.u + t * c.u;
  out.v = (1 - s - t) * a.v + s * b.v + t * c.v;
}

void appendVertexBlends(PointMesh& mesh, std::span<const VertexBlend> blends) {
  const int first = mesh.getNumVertices();
  mesh.resizeVertexArray(first + int(blends.size()));
  for (int k = 0; k < int(blends.size()); ++k) {
    const auto& [vertices, s, t, place] = blends[k];
    mesh.getVertices()[first + k].set(place.x, place.y, place.z);
    for (int i = 1; MeshAttributes* channel = mesh.getAttributes(i); ++i)
      meshInterpolate(*channel, vertices[0], vertices[1], vertices[2], float(s), float(t), *channel,
                      first + k);
    BitVector& selected = mesh.getSelectedVertices();
    if (std::ranges::all_of(vertices, [&](int v) { return selected.isBitSet(v); }))
      selected.setBit(first + k);
  }
  if (mesh.getNormals()) meshNormalize(mesh.getNormalsRaw() + 3L * first, int(blends.size()));
}

}  // namespace krGeom
