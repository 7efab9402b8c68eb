/*
 * Builds surfaces in code, from a flat sheet to random triangles, so that tests need no mesh
 * files. makeSeams() turns such a mesh into the same surface with split vertices, and makeOctree()
 * puts an octree over one. findOctreeTris() then tries each triangle on each leaf, as a result to
 * hold faster partitions against. Listener stands apart from these and records the notices an
 * entity sends.
 */
#pragma once

#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <random>
#include <vector>

#include "geometry/space/OctreeIterators.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// What tests and benchmarks of mesh algorithms start from.
namespace krGeom::test {

// Counts the notices that an entity sends, and keeps the last one's type.
template <class Modification>
class Listener : public krRTB::SignalClient {
 public:
  // The callback holds the address of this listener, which therefore must not be moved while
  // connected.
  explicit Listener(const Entity& entity) {
    entity.getModifiedSignal().addCallback(
        new krRTB::FunctionArgMember<EntityModification&, Listener>(this, &Listener::hear), *this);
  }
  int count = 0;
  int type = -1;

 private:
  void hear(EntityModification& modification) {
    ++count;
    // The cast is unchecked: the entity has to send notices of the type Modification.
    type = static_cast<Modification&>(modification).getType();
  }
};
using MeshListener = Listener<MeshModification>;
using TopoMeshListener = Listener<TopoMeshModification>;

// n by n vertices, one apart, in the plane z = 0, seen from above.
inline CompactMesh makeSheet(int n) {
  CompactMesh mesh;
  mesh.resizeVertexArray(n * n);
  mesh.allocNormalArray();
  Array<MeshTriangle> triangles;
  for (int v = 0; v < n * n; ++v) {
    mesh.getVertices()[v] = {float(v % n), float(v / n), 0};
    mesh.getNormals()[v] = {0, 0, 1};
    // The last column and row only supply corners. For n = 3, vertex 0 starts (0, 1, 4) and (0, 4,
    // 3), counterclockwise from above.
    if (v % n == n - 1 || v / n == n - 1) continue;
    triangles.append({{v, v + 1, v + n + 1}});
    triangles.append({{v, v + n + 1, v + n}});
  }
  mesh.copyTriangles(triangles.size(), triangles.data());
  return mesh;
}

// A box of this size with vertices one apart.
inline CompactMesh makeBox(const std::array<int, 3>& size) {
  // Number of the vertex at each grid point, so sides that meet share vertices: a box of size 1,
  // 1, 1 has 8 and not 24.
  std::map<std::array<int, 3>, int> numbers;
  Array<MeshVertex> vertices;
  Array<MeshTriangle> triangles;
  for (int side = 0; side < 6; ++side) {
    const int axis = side / 2, u = (axis + 1) % 3, v = (axis + 2) % 3;
    const auto at = [&](int i, int j) {
      std::array<int, 3> p;
      p[axis] = side % 2 ? size[axis] : 0;
      // Swapping the two directions on the near sides reverses their winding, so triangles face
      // outward on all six.
      p[side % 2 ? u : v] = i;
      p[side % 2 ? v : u] = j;
      // vertices.size() is the number the new vertex is about to get; for a known point emplace()
      // changes nothing.
      const auto [place, isNew] = numbers.emplace(p, vertices.size());
      if (isNew) vertices.append({float(p[0]), float(p[1]), float(p[2])});
      return place->second;
    };
    for (int i = 0; i < size[side % 2 ? u : v]; ++i) {
      for (int j = 0; j < size[side % 2 ? v : u]; ++j) {
        triangles.append({{at(i, j), at(i + 1, j), at(i + 1, j + 1)}});
        triangles.append({{at(i, j), at(i + 1, j + 1), at(i, j + 1)}});
      }
    }
  }
  CompactMesh mesh(vertices.size(), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(triangles.size(), triangles.data());
  return mesh;
}

// The unit sphere with outward normals: an octahedron whose triangles are cut in four again and
// again.
inline CompactMesh makeSphere(int levels) {
  std::vector<krLinear::Vector> points = {{1, 0, 0},  {0, 1, 0},  {0, 0, 1},
                                          {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}};
  std::vector<MeshTriangle> triangles = {{0, 1, 2}, {1, 3, 2}, {3, 4, 2}, {4, 0, 2},
                                         {1, 0, 5}, {3, 1, 5}, {4, 3, 5}, {0, 4, 5}};
  // Each level makes four triangles of one, so 3 levels turn 8 into 512.
  for (int level = 0; level < levels; ++level) {
    std::map<std::pair<int, int>, int> middles;
    std::vector<MeshTriangle> parts;
    const auto middle = [&](int a, int b) {
      // std::minmax gives both triangles at an edge the same key, so its middle becomes one vertex
      // and no gap opens.
      const auto [place, isNew] = middles.insert({std::minmax(a, b), int(points.size())});
      // The middle of an edge lies inside the sphere; Normal brings it back to length 1.
      if (isNew) points.push_back(krLinear::Normal(points[a] + points[b]));
      return place->second;
    };
    for (const MeshTriangle& corners : triangles) {
      const auto [a, b, c] = corners.vertices;
      const int ab = middle(a, b), bc = middle(b, c), ca = middle(c, a);
      // Three parts at the corners and one in the middle, all wound like the old triangle.
      parts.insert(parts.end(), {{a, ab, ca}, {ab, b, bc}, {ca, bc, c}, {ab, bc, ca}});
    }
    triangles.swap(parts);
  }
  CompactMesh mesh;
  mesh.resizeVertexArray(int(points.size()));
  mesh.allocNormalArray();
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    mesh.getVertices()[v].set(points[v].x, points[v].y, points[v].z);
    mesh.getNormals()[v].set(points[v].x, points[v].y, points[v].z);
  }
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// A bumpy ball without its poles: 4 rings^2 triangles.
inline CompactMesh makeBall(int rings) {
  const int around = 2 * rings;
  CompactMesh mesh;
  mesh.resizeVertexArray((rings + 1) * around);
  Array<MeshTriangle> triangles;
  for (int r = 0; r <= rings; ++r) {
    for (int k = 0; k < around; ++k) {
      // Half a step keeps a away from 0 and pi, so no ring shrinks to a point and both ends stay
      // open.
      const double a = (r + 0.5) * M_PI / (rings + 1), b = k * 2 * M_PI / around;
      const double size = 100 + std::sin(20 * a) * std::sin(20 * b);
      mesh.getVertices()[r * around + k].set(size * std::sin(a) * std::cos(b),
                                             size * std::sin(a) * std::sin(b), size * std::cos(a));
      if (r == rings) continue;
      // The last column joins the first: with rings = 10, k = 19 gives next = 0.
      const int next = (k + 1) % around, v = r * around + k, w = r * around + next;
      triangles.append({{v, v + around, w}});
      triangles.append({{w, v + around, w + around}});
    }
  }
  mesh.copyTriangles(triangles.size(), triangles.data());
  return mesh;
}

// Triangles at random places in the box from -1 to 1, each with corners of its own.
inline CompactMesh makeTriangleSoup(int n, float size, unsigned seed = 1) {
  std::mt19937 random(seed);
  // Centres keep a distance of size from the border, so corners stay within the box; size 0.1
  // gives centres from -0.9 to 0.9. The size must not exceed 1, or the range would be reversed.
  std::uniform_real_distribution<float> place(-1 + size, 1 - size), offset(-size, size);
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  for (int t = 0; t < n; ++t) {
    const float x = place(random), y = place(random), z = place(random);
    for (int i = 0; i < 3; ++i) {
      vertices.push_back({x + offset(random), y + offset(random), z + offset(random)});
    }
    triangles.push_back({3 * t, 3 * t + 1, 3 * t + 2});
  }
  CompactMesh mesh(3 * n, vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(n, triangles.data());
  return mesh;
}

// A sphere of about n triangles with waves on it, for measuring.
inline CompactMesh makeWavySphere(int n) {
  // Makes 4 rows^2 triangles, rounded down: n = 1000 gives 15 rows, 30 columns and 900 triangles.
  // Below n = 4 there are none.
  const int rows = int(std::sqrt(n / 4.0)), columns = 2 * rows;
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  for (int i = 0; i <= rows; ++i) {
    for (int k = 0; k < columns; ++k) {
      const double theta = std::numbers::pi * (i + 0.5) / (rows + 1);
      const double phi = 2 * std::numbers::pi * k / columns;
      // The waves change the radius by at most 0.1 and fade towards the ends.
      const double r = 1 + 0.1 * std::sin(9 * phi) * std::sin(theta) * std::cos(13 * theta);
      vertices.push_back({float(r * std::sin(theta) * std::cos(phi)),
                          float(r * std::sin(theta) * std::sin(phi)), float(r * std::cos(theta))});
      if (i == rows) continue;
      const int a = i * columns + k, b = i * columns + (k + 1) % columns;
      triangles.push_back({a, a + columns, b});
      triangles.push_back({b, a + columns, b + columns});
    }
  }
  CompactMesh mesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// The same surface with a picture in several parts, the number of which partOf(triangle) tells.
// Each part has vertices of its own, whose UVs, STs and colours begin with its number.
template <class PartOf>
CompactMesh makeSeams(const CompactMesh& mesh, const PartOf& partOf) {
  // A vertex used by parts 0 and 2 gets two entries and becomes two vertices; within a part it
  // stays shared. Vertices that no triangle uses are not carried over.
  std::map<std::pair<int, int>, int> vertices;  // of each part and old vertex
  std::vector<MeshVertex> places;
  std::vector<MeshNormal> normals;
  std::vector<MeshTriangle> triangles(mesh.getTriangles(),
                                      mesh.getTriangles() + mesh.getNumTriangles());
  for (std::size_t t = 0; t < triangles.size(); ++t) {
    const int part = partOf(int(t));
    for (int& v : triangles[t].vertices) {
      const auto [corner, isNew] = vertices.insert({{part, v}, int(places.size())});
      if (isNew) places.push_back(mesh.getVertices()[v]);
      if (isNew && mesh.getNormals()) normals.push_back(mesh.getNormals()[v]);
      // Renumbers the corner in the copied triangle. The order of triangles and corners stays, so
      // triangle numbers mean the same in both meshes.
      v = corner->second;
    }
  }
  CompactMesh result(int(places.size()), places.data(), normals.data(), nullptr, nullptr);
  result.copyTriangles(int(triangles.size()), triangles.data());
  result.allocUVArray();
  result.allocSTArray();
  result.allocColourArray();
  for (const auto& [corner, v] : vertices) {
    const float part = float(corner.first);
    // A triangle within one part has the same first value at all corners, so a mix of parts shows
    // as differing values.
    result.getUVs()[v] = result.getSTs()[v] = {part, places[v].z};
    result.getColours()[v] = {part, 0, 0, 1};
  }
  return result;
}

inline Octree makeOctree(const CompactMesh& mesh, int leafCapacity = 10) {
  krLinear::Range3d range;
  mesh.getBoundingBox(range);
  return {mesh.getNumVertices(), mesh.getVerticesRaw(), BoundingBox(range), true, leafCapacity};
}

// The triangles in each leaf, found the slow way.
inline OctreeTris findOctreeTris(const CompactMesh& mesh, const Octree& octree) {
  // Tests all triangles against all leaves without a box search, so the time grows with the
  // product of both numbers.
  const float* vertices = mesh.getVerticesRaw();
  std::vector<int> pairs;
  for (OctreeLeafIterator leaf(octree); leaf.valid(); leaf.next()) {
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      const MeshTriangle& corners = mesh.getTriangles()[t];
      // The raw array holds three floats per vertex, so vertex 5 starts at 15.
      if (intersects(leaf.get(), vertices + 3 * corners[0], vertices + 3 * corners[1],
                     vertices + 3 * corners[2])) {
        pairs.insert(pairs.end(), {leaf.get().voxel(), t});
      }
    }
  }
  ArrayOfSets sets;
  sets.assignFromPairs(octree.numVoxels(), int(pairs.size() / 2), pairs.data());
  return OctreeTris(sets);
}

}  // namespace krGeom::test
