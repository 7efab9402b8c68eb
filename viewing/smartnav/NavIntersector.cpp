// There is no tree: once for each step a large mesh is cut down to the triangles around the eye,
// in linear time, and each ray tests those. Boxes by slabs, triangles after Möller and Trumbore.
#include "viewing/smartnav/NavIntersector.h"

#include <cstdio>
#include <vector>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "krLinear/operations.h"
#include "viewing/smartnav/WorldTriangles.h"

namespace krViewing {
namespace {

using krGeom::MeshTriangle;
using krLinear::Vector;

constexpr int kFewTriangles = 50;  // not worth trimming

// Where the ray enters the box; -1 when it doesn't, or not ahead of its origin.
double intersectBbox(const krLinear::Line& ray, const krSupport::BoundingBox& box) {
  // The stretch of the ray that lies within all slabs so far. From 0 along x, a box around the
  // axis with x from 2 to 4 gives near 2 and far 4; min and max below keep that order for a
  // negative direction too.
  double near = -NavIntersector::kNoHit, far = NavIntersector::kNoHit;
  for (int i = 0; i < 3; ++i) {
    const double low = box.min[i] - ray.origin[i], high = box.max[i] - ray.origin[i];
    if (std::abs(ray.direction[i]) < krLinear::epsilonTol) {
      // Parallel to this slab: outside it the ray can't meet the box, inside it the slab sets no
      // limit. Either way the division below is avoided.
      if (low > 0 || high < 0) return -1;
      continue;
    }
    const double first = low / ray.direction[i], second = high / ray.direction[i];
    near = std::max(near, std::min(first, second));
    far = std::min(far, std::max(first, second));
  }
  return near > 0 && far >= near ? near : -1;
}

// A bit for each face of the box that the point lies beyond.
unsigned char outcode(const krLinear::Point& point, const krLinear::Range3d& box) {
  // Two bits for each axis, x highest: below the minimum, then above the maximum. Below in x and
  // above in z gives 100001 in binary; 0 is inside.
  unsigned char code = 0;
  for (int i = 0; i < 3; ++i)
    code = code << 2 | (point[i] < box.min[i]) << 1 | (point[i] > box.max[i]);
  return code;
}

}  // namespace

double NavIntersector::intersectTriangle(const Line& ray, const Point& a, const Point& b,
                                         const Point& c) {
  const Vector ab = b - a, ac = c - a, across = cross(ray.direction, ac);
  const double determinant = ab * across;
  // No hit for a ray parallel to the triangle or a triangle without area. Written as a negation,
  // so that a NaN fails it too.
  if (!(std::abs(determinant) > std::numeric_limits<double>::epsilon())) return kNoHit;
  const Vector fromA = ray.origin - a;
  const double u = fromA * across / determinant;
  if (u < 0 || u > 1) return kNoHit;
  const Vector side = cross(fromA, ab);
  const double v = ray.direction * side / determinant;
  // For the corners (0, 0, 0), (1, 0, 0), (0, 1, 0) and a ray from (0.25, 0.25, 2) straight down,
  // u and v are 0.25 and the distance is 2.
  return v < 0 || u + v > 1 ? kNoHit : ac * side / determinant;
}

// `distanceTo` gets an object's index and the best distance so far.
template <class Distance>
double NavIntersector::nearest(int count, const NavSceneObject* objects, Distance distanceTo) {
  double best = kNoHit;
  for (int i = 0; objects && i < count; ++i) {
    const double distance = objects[i].active ? distanceTo(i, best) : kNoHit;
    best = std::min(best, distance);
  }
  return best;
}

double NavIntersector::intersectBboxes(const Line& ray, int count, const NavSceneObject* objects,
                                       int& boxTests, int& comparisons) {
  return nearest(count, objects, [&](int i, double) {
    ++comparisons;
    if (holdsOrigin(objects[i].box)) return kNoHit;
    ++boxTests;
    return withinReach(intersectBbox(ray, objects[i].box));
  });
}

double NavIntersector::intersectObjects(const Line& ray, int count, NavSceneObject* objects,
                                        int& boxTests, int& comparisons, int& triangleTests) {
  return nearest(count, objects, [&](int i, double best) {
    ++comparisons;
    // A box around the origin isn't entered ahead of it, so the box test would drop an object
    // whose triangles may be close. Such an object goes straight to its triangles.
    if (!holdsOrigin(objects[i].box)) {
      ++boxTests;
      // A missed box gives kNoHit and is skipped. So is a box entered at 4 when a triangle was
      // already met at 3, as nothing in it can be nearer.
      if (withinReach(intersectBbox(ray, objects[i].box)) >= best) return kNoHit;
    }
    return intersectObject(ray, objects[i], triangleTests);
  });
}

double NavIntersector::intersectObject(const Line& ray, NavSceneObject& object,
                                       int& triangleTests) const {
  // Asked for once for each object, even when that yields nothing; the triangles then stay for
  // later steps.
  if (!std::exchange(object.trianglesFetched, true) && object.node)
    object.worldTriangles = getWorldTris(*object.node);
  if (!object.worldTriangles) return kNoHit;
  const krGeom::CompactMesh& mesh = *object.worldTriangles;
  // Trimming depends on where the eye is, so NavPrototype::stripSceneObjects clears the flag at
  // each step. With a stale one the rays would test what lay around an earlier eye.
  if (!std::exchange(object.trimmed, true)) object.trimmedTriangles = stripTriangles(mesh);

  const krGeom::CompactMesh& tested = object.trimmedTriangles ? *object.trimmedTriangles : mesh;
  // The indices of the trimmed triangles count in the full mesh, so both the corners and the range
  // check use that one.
  const krGeom::MeshVertex* const vertices = mesh.getVertices();
  double best = kNoHit;
  for (const MeshTriangle& triangle : std::span(tested.getTriangles(), tested.getNumTriangles())) {
    if (!hasCorners(mesh, triangle)) {
      std::fputs("TRIANGLE HAS OUT OF RANGE VERTICES!!!\n", stderr);
      continue;
    }
    ++triangleTests;
    const auto corner = [&](int i) { return vertices[triangle[i]].asPoint(); };
    best = std::min(best, withinReach(intersectTriangle(ray, corner(0), corner(1), corner(2))));
  }
  return best;
}

bool NavIntersector::holdsOrigin(const krSupport::BoundingBox& box) const {
  return box.contains(*m_origin, krLinear::epsilonTol);
}

double NavIntersector::withinReach(double distance) const {
  // Also turns the -1 of intersectBbox, and triangles behind the eye, into kNoHit.
  return distance > 0 && distance <= m_maxDistance ? distance : kNoHit;
}

// What lies all above the eye is in nobody's way.
NavIntersector::MeshRef NavIntersector::stripTriangles(const krGeom::CompactMesh& mesh) const {
  if (mesh.getNumTriangles() <= kFewTriangles) return nullptr;
  const double reach = m_maxDistance;
  const krLinear::Range3d around(*m_origin - Vector(reach, reach, reach),
                                 *m_origin + Vector(reach, reach, 0));
  std::vector<unsigned char> codes(mesh.getNumVertices());
  for (std::size_t i = 0; i < codes.size(); ++i)
    codes[i] = outcode(mesh.getVertices()[i].asPoint(), around);

  // A triangle is dropped when all three corners lie beyond the same face of the box. The others
  // stay, even some that miss the box, since a large triangle can cross it with no corner inside.
  std::vector<MeshTriangle> near;
  for (const MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles()))
    if (hasCorners(mesh, t) && !(codes[t[0]] & codes[t[1]] & codes[t[2]])) near.push_back(t);
  // Stays a mesh when it is empty: null would mean that all triangles are to be tested.
  const MeshRef trimmed = new krGeom::CompactMesh;
  trimmed->copyTriangles(int(near.size()), near.data());
  return trimmed;
}

}  // namespace krViewing
