#include "geometry/mesh/editing/OffsetSurface.h"

#include <algorithm>
#include <cmath>

#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/editing/OffsetWay.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "krLinear/operations.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// Cells are as high as they are wide: a landscape's own box would be cut into thin slices, of which
// each search meets many.
Octree makeOctree(const CompactMesh& mesh) {
  constexpr int kLeafCapacity = 16;
  BoundingBox box;
  meshBoundingBox(mesh, box);
  box.extendToCube();
  return {mesh.getNumVertices(), mesh.getVerticesRaw(), box, true, kLeafCapacity};
}

Array<int> findPieces(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  Array<int> pieces;
  meshComponents(mesh, adjacency, &pieces);
  return pieces;
}

}  // namespace

OffsetSurface::OffsetSurface(const CompactMesh& mesh, const MeshBoundaries& boundaries,
                             const MeshAdjTris& adjacency, double distance)
    : m_mesh(mesh),
      m_adjacency(adjacency),
      m_distance(distance),
      m_octree(makeOctree(mesh)),
      m_closest(mesh, m_octree, m_tris),
      m_normals(mesh.getNumTriangles()),
      m_pieces(findPieces(mesh, adjacency)),
      m_hasRim(mesh.getNumVertices()) {
  for (int i = 0; i < boundaries.size(); ++i) m_hasRim.setBit(pieceOf(*boundaries.getStart(i)));
  computeOctreeTris(mesh, m_octree, m_tris);
  m_tracer.emplace(m_octree, m_tris, &mesh);
  m_tracer->setFindNearestHit(true);
  krUtil::forEachBlock(m_normals.size(), 10000, [&](int, int begin, int end) {
    for (int t = begin; t < end; ++t) m_normals[t] = computeNormal(t);
  });
}

// Cuts leave needles along rims that are turned over and lie on their neighbours: those count as
// turned back. Long sides of thin bars are narrow, too, but not beside the distance.
Normal OffsetSurface::computeNormal(int triangle) const {
  constexpr double kNeedle = 0.01, kTurned = -0.5;
  const MeshTriangle* const triangles = m_mesh.getTriangles();
  const MeshTriangle& corners = triangles[triangle];
  const Normal own = trueTriNormal(m_mesh.getVerticesRaw(), corners);
  const auto side = [&](int i) { return point(corners[nextCorner(i)]) - point(corners[i]); };
  int longest = 0;
  for (const int i : {1, 2}) {
    if (side(i).length2() > side(longest).length2()) longest = i;
  }
  const double size = cross(side(longest), side(nextCorner(longest))).length();
  const double length = side(longest).length();
  if (size > kNeedle * length * std::min(length, std::abs(m_distance))) return own;
  const int other = across(triangle, corners[longest], corners[nextCorner(longest)]);
  if (other < 0) return own;
  const Normal beside = trueTriNormal(m_mesh.getVerticesRaw(), triangles[other]);
  return own * beside < kTurned ? beside : own;
}

int OffsetSurface::across(int triangle, int a, int b) const {
  const int* const around = m_adjacency.triIndices(a);
  const int* const end = around + m_adjacency.numTris(a);
  const int* const found = std::find_if(around, end, [&](int t) {
    return t != triangle && findEdge(m_mesh.getTriangles()[t], a, b) >= 0;
  });
  return found == end ? -1 : *found;
}

OffsetSurface::Foot OffsetSurface::footOf(const Point& place) const {
  MeshCoord foot;
  const double gap = m_closest.compute(place, &foot) / std::abs(m_distance);
  if (foot.triangle < 0) return {-1, place, gap, 0, false};
  constexpr double kOnSurface = 1e-3;  // where walls only touch, copies of one lie on the next
  const Point closest = foot.evaluate(m_mesh.getVertices(), m_mesh.getTriangles());
  const double height = heightOver(foot, (closest - place) / m_distance);
  return {foot.triangle, closest, gap, height, height > -kOnSurface};
}

// How far the gap from a place to its foot, in distances, leads with the surface's normal. At an
// edge or a corner that triangle counts to which it is steepest: the others may face away.
double OffsetSurface::heightOver(const MeshCoord& foot, const Vector& gap) const {
  constexpr double kLeastWeight = 1e-9;
  const MeshTriangle& corners = m_mesh.getTriangles()[foot.triangle];
  const int v = corners[int(std::max_element(foot.w, foot.w + 3) - foot.w)];
  double steepest = gap * m_normals[foot.triangle];
  for (int i = 0; i < m_adjacency.numTris(v); ++i) {
    const int t = m_adjacency.triIndices(v)[i];
    const double rise = gap * m_normals[t];
    const auto holdsFoot = [&](int k) {
      return foot.w[k] < kLeastWeight || cornerOf(m_mesh.getTriangles()[t], corners[k]) >= 0;
    };
    if (std::abs(rise) > std::abs(steepest) && holdsFoot(0) && holdsFoot(1) && holdsFoot(2))
      steepest = rise;
  }
  return steepest;
}

std::optional<Vector> findWayFrom(const OffsetSurface& surface, const int* triangles,
                                  int numTriangles) {
  constexpr double kLongest = 30;  // an edge of 4 degrees; also where triangles are turned over
  kr::vector<OffsetPlane> planes;
  for (int i = 0; i < numTriangles; ++i) {
    const Normal& normal = surface.normal(triangles[i]);
    if (normal.isValid()) planes.append({normal});
  }
  const std::optional<Vector> way = findOffsetWay(planes);
  return way && way->length() < kLongest ? way : std::nullopt;
}

bool isSurfaceBetween(RayTracer& tracer, const Point& a, const Point& b) {
  return tracer.intersect(krLinear::PointFlt(a), b - a) && tracer.intersectionDist() < 1;
}

}  // namespace krGeom
