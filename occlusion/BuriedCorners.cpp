#include "occlusion/BuriedCorners.h"

#include <array>
#include <span>
#include <vector>

#include "geometry/mesh/elements/MeshInterpolate.h"
#include "krLinear/operations.h"
#include "occlusion/computeAttributes.h"

namespace krOcclusion {
namespace {

using krGeom::CompactMesh;
using krGeom::MeshTriangle;

constexpr float kBuried = 0.1f;  // some rays find a gap, but a corner of a room sees a quarter
constexpr int kParts = 5;        // of each edge

using Weights = std::array<float, 3>;  // of a triangle's corners

// Of six points inside.
std::vector<Weights> sampleWeights() {
  std::vector<Weights> samples;
  constexpr float kPart = 1.0f / kParts;
  for (int i = 1; i < kParts; ++i)
    for (int j = 1; i + j < kParts; ++j)
      samples.push_back({i * kPart, j * kPart, (kParts - i - j) * kPart});
  return samples;
}

bool hasEdgeOver(float length, const CompactMesh& mesh, const MeshTriangle& triangle) {
  const auto corner = [&](int i) { return mesh.getVertices()[triangle[i % 3]].asPoint(); };
  return std::ranges::any_of(std::array{0, 1, 2}, [&](int i) {
    return krLinear::distance(corner(i), corner(i + 1)) > length;
  });
}

kr::Reference<CompactMesh> samplePoints(const CompactMesh& mesh,
                                        const std::vector<MeshTriangle>& triangles,
                                        const std::vector<Weights>& samples) {
  const kr::Reference<CompactMesh> points = new CompactMesh;
  points->resizeVertexArray(int(triangles.size() * samples.size()));
  points->allocNormalArray();
  for (const auto& name : {CompactMesh::VerticesName, CompactMesh::NormalsName})
    for (int i = 0; const MeshTriangle& t : triangles)
      for (const Weights& w : samples)
        meshInterpolate(*mesh.getAttributes(name), t[0], t[1], t[2], w[1], w[2],
                        *points->getAttributes(name), i++);
  return points;
}

}  // namespace

void lightenBuriedCorners(const Options& options, const Octree& octree, const CompactMesh& mesh,
                          krGeom::MeshAttributes& values, float edge) {
  float* const open = values.asFloat();
  const auto isBuried = [&](int vertex) { return open[vertex] < kBuried; };
  std::vector<MeshTriangle> triangles;
  for (const MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles()))
    if (std::ranges::any_of(t.vertices, isBuried) && hasEdgeOver(edge, mesh, t))
      triangles.push_back(t);
  if (triangles.empty() || !mesh.getNormals()) return;

  const std::vector<Weights> samples = sampleWeights();
  const kr::Reference<CompactMesh> points = samplePoints(mesh, triangles, samples);
  krGeom::MeshAttributes* const seen = points->allocAttributes(valueAttrName(), 1);
  computeAttributes(options, &octree, {points}, {seen}, nullptr);

  std::vector<float> sums(mesh.getNumVertices()), weights(mesh.getNumVertices());
  for (const float* value = seen->asFloat(); const MeshTriangle& t : triangles)
    for (const Weights& w : samples)
      if (const float sample = *value++; sample >= kBuried)
        for (int k = 0; k < 3; ++k) sums[t[k]] += w[k] * sample, weights[t[k]] += w[k];
  for (int i = 0; i < mesh.getNumVertices(); ++i)
    if (isBuried(i) && weights[i] > 0) open[i] = sums[i] / weights[i];
}

}  // namespace krOcclusion
