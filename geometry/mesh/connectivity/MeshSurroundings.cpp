/*
 * Cuts out of a mesh the triangles near some listed vertices and numbers their corners afresh. A
 * grid of bits first marks the cells that the listed vertices reach; then each vertex is looked up
 * in it, and a triangle with at least one near corner is kept whole. Since a whole cell counts as
 * near, the choice may take in more than the radius asks for.
 */
#include "geometry/mesh/connectivity/MeshSurroundings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

namespace krGeom {
namespace {

// The cells of a coarse grid that have a listed vertex within the radius. They are twice as wide as
// that at least, so each vertex takes eight at most.
class NearCells {
 public:
  NearCells(const CompactMesh& mesh, const BitVector& vertices, double radius)
      : m_isNear(kCells * kCells * kCells) {
    const double reach = radius * 1.001;  // more than any rounding
    forEachFinite(mesh, vertices, [&](const krLinear::Point& p) {
      for (int k = 0; k < 3; ++k) {
        m_axes[k].low = std::min(m_axes[k].low, p[k] - reach);
        m_axes[k].high = std::max(m_axes[k].high, p[k] + reach);
      }
    });
    for (Axis& axis : m_axes) {
      const double width = std::max((axis.high - axis.low) / kCells, 2 * reach);
      // The width is 0 for a single place with radius 0. A scale of 0 then puts everything into
      // cell 0, and the bounds alone decide.
      axis.scale = width > 0 && std::isfinite(width) ? 1 / width : 0;
    }
    forEachFinite(mesh, vertices, [&](const krLinear::Point& p) {
      std::array<int, 3> from, to;
      for (int k = 0; k < 3; ++k) {
        from[k] = m_axes[k].cellOf(p[k] - reach);
        to[k] = m_axes[k].cellOf(p[k] + reach);
      }
      for (int x = from[0]; x <= to[0]; ++x) {
        for (int y = from[1]; y <= to[1]; ++y) {
          for (int z = from[2]; z <= to[2]; ++z) m_isNear.setBit(indexOf(x, y, z));
        }
      }
    });
  }

  bool contain(const MeshVertex& p) const {
    // The bounds come first because cellOf moves what lies outside into a border cell. They also
    // turn away NaN, which must not be converted to int.
    return m_axes[0].holds(p.x) && m_axes[1].holds(p.y) && m_axes[2].holds(p.z) &&
           m_isNear.isBitSet(
               indexOf(m_axes[0].cellOf(p.x), m_axes[1].cellOf(p.y), m_axes[2].cellOf(p.z)));
  }

 private:
  static constexpr int kCells = 32;  // along each axis; the bits stay in the nearest cache

  struct Axis {
    double low = HUGE_VAL, high = -HUGE_VAL, scale = 0;
    bool holds(double x) const { return x >= low && x <= high; }
    // At the upper bound the product can be 32, one past the last cell, so it is clamped to 31.
    int cellOf(double x) const { return std::clamp(int((x - low) * scale), 0, kCells - 1); }
  };

  static int indexOf(int x, int y, int z) { return (x * kCells + y) * kCells + z; }

  template <class Visit>
  static void forEachFinite(const CompactMesh& mesh, const BitVector& vertices,
                            const Visit& visit) {
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      if (!vertices.isBitSet(v)) continue;
      const krLinear::Point p = mesh.getVertices()[v].asPoint();
      // The sum is infinite or NaN if one coordinate is, so one test covers all three.
      if (std::isfinite(p.x + p.y + p.z)) visit(p);
    }
  }

  std::array<Axis, 3> m_axes;
  BitVector m_isNear;
};

}  // namespace

MeshSurroundings findSurroundings(const CompactMesh& mesh, const BitVector& vertices,
                                  double radius) {
  const int n = mesh.getNumVertices();
  const NearCells cells(mesh, vertices, radius);
  Array<char> isNear(n), isCorner(n);  // quicker to ask than bits
  for (int v = 0; v < n; ++v) {
    // Listed vertices are asked for separately because those that aren't finite have marked no
    // cell.
    isNear[v] = cells.contain(mesh.getVertices()[v]) || vertices.isBitSet(v);
  }
  Array<MeshTriangle> triangles;
  for (const MeshTriangle& corners : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    const auto [a, b, c] = corners.vertices;
    if (!(isNear[a] | isNear[b] | isNear[c])) continue;
    triangles.append(corners);
    isCorner[a] = isCorner[b] = isCorner[c] = true;
  }
  MeshSurroundings part;
  Array<int> numbers(n);
  // Going up by number keeps the list ascending: if the corners are 4, 9 and 12, they become 0, 1
  // and 2. Other entries of numbers are not read, as the kept triangles have no other corners.
  for (int v = 0; v < n; ++v) {
    if (!isCorner[v]) continue;
    numbers[v] = part.vertices.size();
    part.vertices.append(v);
  }
  for (MeshTriangle& corners : triangles) {
    for (int& v : corners.vertices) v = numbers[v];
  }
  part.mesh.resizeVertexArray(part.vertices.size());
  if (mesh.getNormals()) part.mesh.allocNormalArray();
  for (int v = 0; v < part.vertices.size(); ++v) {
    part.mesh.getVertices()[v] = mesh.getVertices()[part.vertices[v]];
    if (mesh.getNormals()) part.mesh.getNormals()[v] = mesh.getNormals()[part.vertices[v]];
  }
  part.mesh.copyTriangles(triangles.size(), triangles.data());
  return part;
}

}  // namespace krGeom
