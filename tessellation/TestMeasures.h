#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <vector>

#include "krLinear/operations.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "tessellation/TesselateShell.h"

// For tests and benchmarks: what meshes come to, measured without the tessellator's help.
namespace krTess::test {

using Meshes = std::vector<kr::Reference<krGeom::CompactMesh>>;

inline Meshes faceMeshes(TesselateShell& tessellator) {
  Meshes meshes;
  for (int i = 0; i < tessellator.getNumFaces(); ++i)
    meshes.push_back(tessellator.getMesh(i, false));
  return meshes;
}

struct Measures {
  int emptyMeshes = 0, triangles = 0;
  // After merging equal positions: sides that no triangle passes in the opposite direction.
  int openEdges = 0;
  int doubledSides = 0;  // those that several triangles pass in the same direction
  double area = 0, volume = 0;
  double backwardArea = 0;  // of triangles that face away from the normals of all their corners
};

inline Measures measure(const Meshes& meshes) {
  Measures m;
  std::map<std::array<float, 3>, int> vertexAt;
  std::map<std::pair<int, int>, int> balance;
  std::set<std::pair<int, int>> sides;
  for (const auto& mesh : meshes) {
    m.emptyMeshes += mesh->getNumTriangles() == 0;
    m.triangles += mesh->getNumTriangles();
    for (int t = 0; t < mesh->getNumTriangles(); ++t) {
      const krGeom::MeshTriangle& corners = mesh->getTriangles()[t];
      krLinear::Vector p[3];
      int merged[3];
      for (int k = 0; k < 3; ++k) {
        const auto [x, y, z] = mesh->getVertices()[corners[k]];
        p[k].set(x, y, z);
        merged[k] = vertexAt.emplace(std::array{x, y, z}, int(vertexAt.size())).first->second;
      }
      const krLinear::Vector normal = cross(p[1] - p[0], p[2] - p[0]);
      bool backward = mesh->getNormals();
      for (int k = 0; k < 3; ++k) {
        const int a = merged[k], b = merged[(k + 1) % 3];
        balance[std::minmax(a, b)] += (a < b) - (b < a);
        m.doubledSides += a != b && !sides.emplace(a, b).second;
        backward = backward && normal * krLinear::VectorFlt(mesh->getNormals()[corners[k]]) < 0;
      }
      m.area += normal.length() / 2;
      m.volume += p[0] * normal / 6;
      m.backwardArea += backward * normal.length() / 2;
    }
  }
  for (const auto& [edge, surplus] : balance) m.openEdges += std::abs(surplus);
  return m;
}

// The largest distance from the surface among the middles of the triangles and of their sides.
inline double largestDeviation(const krGeom::CompactMesh& mesh,
                               const krNQ::nqCompactSurface& surface) {
  constexpr double kWeights[][3] = {
      {.5, .5, 0}, {0, .5, .5}, {.5, 0, .5}, {1 / 3., 1 / 3., 1 / 3.}};
  krNQ::nqCompactSurfacePointProjector projector(surface);
  double largest = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    for (const auto& weights : kWeights) {
      krLinear::Point p, onSurface;
      double u = 0, v = 0;
      for (int k = 0; k < 3; ++k) {
        const int vertex = mesh.getTriangles()[t][k];
        p += mesh.getVertices()[vertex].asPoint().asVector() * weights[k];
        u += mesh.getUVs()[vertex].u * weights[k];
        v += mesh.getUVs()[vertex].v * weights[k];
      }
      surface.eval(u, v, &onSurface.x);
      const double atSameParameters = distance(p, onSurface);
      if (atSameParameters <= largest) continue;
      projector.project(p, u, v);
      surface.eval(u, v, &onSurface.x);
      largest = std::max(largest, std::min(atSameParameters, distance(p, onSurface)));
    }
  }
  return largest;
}

}  // namespace krTess::test
