#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshRepair.h"
#include "krUtil/Progress.h"

// What tests of repairing and uniting start from, and how they measure it.
namespace krGeom::test {

inline void addTriangles(CompactMesh& mesh, std::initializer_list<MeshTriangle> triangles) {
  const int n = mesh.getNumTriangles();
  mesh.resizeTriangleArray(n + int(triangles.size()));
  std::copy(triangles.begin(), triangles.end(), mesh.getTriangles() + n);
}

inline int countHoles(const CompactMesh& mesh) {
  return SimpleMeshCache().getBoundaries(meshJoinPlaces(mesh, MeshSeams(mesh).join()))->size();
}

inline double volumeOf(const CompactMesh& mesh) {
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(new CompactMesh(mesh));
  return MeshMassCalculator(meshes).calculateVolume();
}

inline double areaOf(const CompactMesh& mesh) {
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(new CompactMesh(mesh));
  return MeshMassCalculator(meshes).calculateArea();
}

inline bool repairAll(CompactMesh& mesh) {  // whether the mesh is repaired then
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  bool isRepaired = false;
  repair.repairAll(&isRepaired);
  return isRepaired;
}

struct Box {  // with as few triangles as it can have
  krLinear::Vector size, low;
  double angle = 0;  // around the z axis
  bool isInsideOut = false;
};

inline CompactMesh makeBoxes(const std::vector<Box>& boxes) {
  CompactMesh mesh;
  for (const auto& [size, low, angle, isInsideOut] : boxes) {
    const CompactMesh cube = test::makeBox({1, 1, 1});
    const int first = mesh.getNumVertices();
    mesh.resizeVertexArray(first + cube.getNumVertices());
    for (int v = 0; v < cube.getNumVertices(); ++v) {
      krLinear::Point p = cube.getVertices()[v].asPoint();
      for (int k = 0; k < 3; ++k) p[k] = low[k] + size[k] * p[k];
      p = p * krLinear::AffineMatrix().rotateZ(angle);
      mesh.getVertices()[first + v].set(p.x, p.y, p.z);
    }
    for (int t = 0; t < cube.getNumTriangles(); ++t) {
      const MeshTriangle& c = cube.getTriangles()[t];
      addTriangles(mesh, {{{first + c[isInsideOut], first + c[!isInsideOut], first + c[2]}}});
    }
  }
  return mesh;
}

// Each triangle with its own, as many files have them.
inline CompactMesh withOwnCorners(const CompactMesh& joined) {
  CompactMesh mesh;
  mesh.resizeVertexArray(3 * joined.getNumTriangles());
  mesh.resizeTriangleArray(joined.getNumTriangles());
  for (int i = 0; i < mesh.getNumVertices(); ++i) {
    mesh.getVertices()[i] = joined.getVertices()[joined.getTrianglesRaw()[i]];
    mesh.getTrianglesRaw()[i] = i;
  }
  return mesh;
}

// So two bodies have vertices in common wherever their corners and sides agree.
inline CompactMesh addNormals(const CompactMesh& boxes) {
  const int numCorners = 3 * boxes.getNumTriangles();
  CompactMesh mesh;
  mesh.resizeVertexArray(numCorners);
  mesh.allocNormalArray();
  mesh.resizeTriangleArray(boxes.getNumTriangles());
  for (int i = 0; i < numCorners; ++i) {
    const auto at = [&](int k) {
      return boxes.getVertices()[boxes.getTriangles()[i / 3][k]].asPoint();
    };
    const krLinear::Normal normal(cross(at(1) - at(0), at(2) - at(0)));
    mesh.getVertices()[i] = boxes.getVertices()[boxes.getTrianglesRaw()[i]];
    mesh.getNormals()[i].set(normal.x, normal.y, normal.z);
    mesh.getTrianglesRaw()[i] = i;
  }
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  return mesh;
}

using Line = std::vector<std::array<float, 2>>;

// Strips of squares along lines in the plane, from z = -1 to 1.
inline CompactMesh makeStrips(const std::vector<Line>& lines) {
  CompactMesh mesh;
  for (const Line& line : lines) {
    for (std::size_t i = 0; i < line.size(); ++i) {
      const int v = mesh.getNumVertices();
      mesh.resizeVertexArray(v + 2);
      for (const int k : {0, 1}) mesh.getVertices()[v + k] = {line[i][0], line[i][1], 2.f * k - 1};
      if (i > 0) addTriangles(mesh, {{{v - 2, v, v + 1}}, {{v - 2, v + 1, v - 1}}});
    }
  }
  return mesh;
}

}  // namespace krGeom::test
