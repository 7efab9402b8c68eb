/*
 * Builds a closed cage of quads around a curve and its mirror image. The curve is rebuilt if it
 * has too few spans, its control points become the spine, and each spine point gets a unit normal
 * that lies parallel to the plane. Every point then yields three vertices and their mirror images,
 * kept in three rings that run out along the spine and back along the image. Sides between the
 * rings and caps above and below close the cage. Whatever can fail is checked before the first
 * vertex is made, so a refusal leaves the mesh as it was.
 */
#include "modeldefn/curvenet/meshtools/SymmetricShape.h"

#include "krLinear/operations.h"
#include "modeldefn/curvenet/meshtools/Rings.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"
#include "modeldefn/nqvalues/Geometry.h"
#include "modeldefn/surfalign/curvefit/ReNurb.h"

namespace krModeling::TopoMesh {
namespace {

using krLinear::Normal;
using krLinear::Plane;
using krLinear::Point;
using krLinear::Vector;
using krNQ::OwnedSpline;
using Row = std::vector<Vector>;

constexpr int kFewestSpans = 4;
// One segment of a cubic B-spline takes four points. The end formulas in spineOf also read up to
// three points in from either end.
constexpr size_t kFewestPoints = 4;

// A curve with enough spans is passed on as a copy; a failed rebuild comes back as an empty
// spline.
OwnedSpline workingCurve(const krNQ::nqCompactSpline& curve, const Tolerances& tolerances) {
  OwnedSpline given(curve.toNQ()), rebuilt;
  if (curve.n >= kFewestSpans) return given;
  double distance, angle;
  const int failed = zs_bs_reNURB(given, surfalign::kMatchParameter, surfalign::kEqualSpans, 3,
                                  kFewestSpans, nullptr, 1, tolerances.g0Tol(), tolerances.g1Tol(),
                                  rebuilt.address(), &distance, &angle);
  return failed ? OwnedSpline() : std::move(rebuilt);
}

// Empty when there is none.
Row spineOf(OwnedSpline curve, int mode) {
  if (mode == kSpineUnclamped) curve.reset(convertUniformMekCubicSplineToNMek(curve.release()));
  if (!nqv::isSound(curve) || mode < kSpineExtended || mode > kSpineEndsReplaced) return {};
  const Row cvs = nqv::controlPoints(curve);
  if (cvs.size() < kFewestPoints) return {};
  Row spine = cvs;
  const size_t last = cvs.size() - 1;
  if (mode == kSpineExtended) {
    // A uniform cubic B-spline starts at (a + 4b + c) / 6 of its first three points. With a = 2b -
    // c that is b, so the spline begins at the curve's own end point.
    spine.insert(spine.begin(), 2 * cvs[0] - cvs[1]);
    spine.push_back(2 * cvs[last] - cvs[last - 1]);
  } else if (mode == kSpineEndsReplaced) {
    // Keeps the start and its tangent 3 * (c1 - c0). Points at 0, 1 and 3 on a line become -3, 0
    // and 3: the start is (-3 + 4 * 0 + 3) / 6 = 0, and the tangent (3 + 3) / 2 = 3. The formulas
    // read from cvs, since the spine is overwritten as they go.
    spine[0] = 6 * (cvs[0] - cvs[1]) + cvs[2];
    spine[1] = (3 * cvs[1] - cvs[2]) / 2;
    spine[last - 1] = (3 * cvs[last - 1] - cvs[last - 2]) / 2;
    spine[last] = 6 * (cvs[last] - cvs[last - 1]) + cvs[last - 2];
  }
  return spine;
}

// Unit vectors across the sheet between the spine and its image. They are carried outwards from
// where that is clearest, so that the cage does not twist where the spine turns back, touches the
// plane or heads straight for it.
Row sheetNormals(const Row& spine, const Plane& plane) {
  const int last = int(spine.size()) - 1;
  double side = 0;  // without the ends, which may lie far beyond the curve and the plane
  for (int i = 1; i < last; ++i) side += plane.eval(Point() + spine[i]);
  const Normal toPlane = side > 0 ? -plane.normal : plane.normal;
  Row normals;
  for (int i = 0; i <= last; ++i)
    normals.push_back(cross(toPlane, spine[std::min(i + 1, last)] - spine[std::max(i - 1, 0)]));

  const auto clearest = std::ranges::max_element(normals, {}, &Vector::length2);
  // Taken before the longest normal is brought to unit length. The others are still raw then, and
  // their lengths are compared with this.
  const double noise = 1e-6 * clearest->length();
  if (!clearest->normalize()) *clearest = Normal(toPlane.orthogonalVector());
  // The way from the first to the last point decides which side is up, so that the caps and sides
  // wind the same way for either side of the plane.
  if (*clearest * cross(toPlane, spine.back() - spine.front()) < 0) clearest->reverse();
  const auto carry = [&](Vector& normal, const Vector& before) {
    // Too short to have a direction of its own, as where the spine runs straight at the plane.
    if (normal.length() <= noise || !normal.normalize()) normal = before;
    if (normal * before < 0) normal.reverse();
  };
  for (auto at = clearest; at != normals.begin(); --at) carry(at[-1], *at);
  for (auto at = clearest + 1; at != normals.end(); ++at) carry(*at, at[-1]);
  return normals;
}

double meanStepAt(const Row& spine, size_t i) {
  // An end has only one neighbour, which is taken twice, so the mean is that one step.
  const size_t before = i > 0 ? i - 1 : 1, after = i + 1 < spine.size() ? i + 1 : i - 1;
  return ((spine[before] - spine[i]).length() + (spine[after] - spine[i]).length()) / 2;
}

// Along the spine and back along its image.
using Ring = std::vector<krGeom::TopoMeshVertex>;

void allocPair(krGeom::TopoMesh& mesh, Ring& ring, size_t i, const Point& point,
               const Plane& plane) {
  ring[i] = mesh.allocVertex(point);
  // Mirror images sit at indices that add up to 2n - 1: with n = 7, the image of 0 is 13, which
  // also makes the ring close from 13 back to 0.
  ring[ring.size() - 1 - i] = mesh.allocVertex(point - 2 * plane.eval(point) * plane.normal);
}

}  // namespace

bool createSymmetricShape(const Tolerances& tolerances, krGeom::TopoMesh& mesh,
                          const krNQ::nqCompactSpline& curve, const Plane& plane,
                          kr::vector<krGeom::TopoMeshVertex>& vertices, double taper,
                          double thickness, int spineMode) {
  const Row spine = spineOf(workingCurve(curve, tolerances), spineMode);
  if (spine.empty() || !plane.isValid()) return false;
  // At 0.5 the outer rings would meet their images on the plane; 0.45 leaves a tenth of the
  // distance.
  taper = std::clamp(taper, 0.0, 0.45);
  thickness = std::clamp(thickness, 1.0, 4.0);
  const Row normals = sheetNormals(spine, plane);

  const size_t n = spine.size(), last = 2 * n - 1;
  Ring upper(2 * n), middle(2 * n), lower(2 * n);
  for (size_t i = 0; i < n; ++i) {
    const Point point = Point() + spine[i];
    // A point 8 above the plane with a taper of 0.45 moves 7.2 down to 0.8, and its middle vertex
    // 3.6 up to 11.6. Then (0.8 + 4 * 11.6 + 0.8) / 6 is 8 again.
    const Vector inwards = -2 * taper * plane.eval(point) * plane.normal;
    const Vector rise = thickness * meanStepAt(spine, i) / 2 * normals[i];
    allocPair(mesh, upper, i, point + inwards + rise, plane);
    // Half as far out, so that the cubic B-spline of the three (1, 4, 1) stays on the spine.
    allocPair(mesh, middle, i, point - inwards / 2, plane);
    allocPair(mesh, lower, i, point + inwards - rise, plane);
    vertices.append(
        {upper[i], middle[i], lower[i], lower[last - i], middle[last - i], upper[last - i]});
  }
  joinRings(mesh, upper, middle);
  joinRings(mesh, middle, lower);
  // The caps span from the spine to its image, n - 1 quads each. The lower one lists its corners
  // the other way round, so that both face outwards.
  for (size_t i = 0; i + 1 < n; ++i) {
    mesh.allocQuad(upper[i + 1], upper[i], upper[last - i], upper[last - 1 - i]);
    mesh.allocQuad(lower[i], lower[i + 1], lower[last - 1 - i], lower[last - i]);
  }
  linkAndAnnounce(mesh);
  return true;
}

}  // namespace krModeling::TopoMesh
