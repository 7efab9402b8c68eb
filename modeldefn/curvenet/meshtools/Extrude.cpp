#include "modeldefn/curvenet/meshtools/Extrude.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "modeldefn/curvenet/meshtools/Rings.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"
#include "modeldefn/curvenet/utilities/CurveFrames.h"
#include "nq/nq_curve.h"

// The outline is taken into the first of a row of rotation-minimising frames and put out again in
// each of the others, so that no ring inherits the errors of the one before.

namespace krModeling::TopoMesh {
namespace {

using krGeom::TopoMeshEdge;
using krGeom::TopoMeshFace;
using krLinear::AffineMatrix;
using krLinear::Point;
using krLinear::Vector;
using Ring = kr::vector<krGeom::TopoMeshVertex>;
using Frames = kr::vector<AffineMatrix>;

Ring cornersOf(TopoMeshFace face) {
  Ring corners(face.numVertices());
  TopoMeshEdge edge = face.edge();
  for (auto& corner : corners) corner = std::exchange(edge, edge.next()).firstVertex();
  return corners;
}

double longestEdge(const Ring& ring) {
  double longest = 0;
  for (int j = 0; j < ring.size(); ++j)
    longest = std::max(longest, distance(ring[j].point(), ring[(j + 1) % ring.size()].point()));
  return longest;
}

// Frames along the path: at least three, equally far apart. None without a length or a spacing, and
// when there would be more than a mesh can hold.
Frames framesAlong(const krNQ::nqCompactSpline& path, double tolerance, double spacing,
                   const Vector& up) {
  constexpr double kMostSteps = 1e8;
  tolerance = std::min(tolerance, spacing / 100);  // a coarser one would show in the rings
  const krNQ::OwnedSpline spline(path.toNQ());
  const double length = nq_len_bs(spline, tolerance, nullptr);
  if (!(length > 0) || !(length < kMostSteps * spacing)) return {};
  kr::vector<double> params(int(std::max(std::round(length / spacing), 1.0)) + 2);
  for (int i = 0; i < params.size(); ++i)
    nq_crvp_fract_bs(spline, double(i) / (params.size() - 1), tolerance, nullptr, &params[i],
                     nullptr);
  Frames frames;
  // Only the first parameter is the path's start, however small the first step is.
  generateRotationMinimizingFrames((params[1] - params[0]) / 2, path, up, params, frames);
  return frames;
}

// Appends a ring to the rings so far and joins it to the last of them.
void attachRing(krGeom::TopoMesh& mesh, Ring& rings, const Ring& ring) {
  joinRings(mesh, {rings.end() - ring.size(), rings.end()}, ring);
  rings.append(ring);
}

// The far corners in the order of the near ones: faces that look at each other run opposite ways.
Ring pairedWith(const Ring& near, const Ring& far, const AffineMatrix& toFarEnd) {
  const Point carried = near[1].point() * toFarEnd;
  const auto gap = [&](krGeom::TopoMeshVertex v) { return distance(v.point(), carried); };
  const int n = far.size(), best = int(std::ranges::min_element(far, {}, gap) - far.begin());
  Ring paired(n);
  for (int j = 0; j < n; ++j) paired[j] = far[(best + 1 - j + n) % n];
  return paired;
}

}  // namespace

Vector approxFaceNormal(TopoMeshFace face) {
  const int n = face.numVertices();
  Vector mean;
  TopoMeshEdge edge = face.edge();
  for (int j = 0; j < n; ++j, edge = edge.next())
    mean += cross(edge.vector(), edge.next().vector()) / n;
  return mean;
}

void alignCurveToFaceNormal(TopoMeshFace face, krNQ::nqCompactSpline& curve, int end) {
  const krLinear::Normal normal(approxFaceNormal(face));
  const int count = curve.getNumCVs();
  if (!normal.isValid() || count < 2) return;
  const int neighbour = end ? count - 2 : 1;
  const Point tip = controlPoint(curve, end ? count - 1 : 0);
  setControlPoint(curve, neighbour, tip + distance(tip, controlPoint(curve, neighbour)) * normal);
}

TopoMeshFace polyExtrude(krGeom::TopoMesh& mesh, TopoMeshFace face,
                         const krNQ::nqCompactSpline& path, double tolerance, double endScale,
                         Ring& vertices) {
  const Ring outline = cornersOf(face);
  if (outline.size() < 3 || !std::isfinite(endScale)) return {};
  const double spacing = longestEdge(outline) * std::max(endScale / 2, 1.0);
  const Frames frames = framesAlong(path, tolerance, spacing, outline[0].point() - face.centroid());
  if (frames.isEmpty()) return {};

  mesh.deleteFace(face);
  vertices = outline;
  const AffineMatrix toLocal = frames[0].inverse();
  Ring ring(outline.size());
  for (int i = 1; i < frames.size(); ++i) {
    const double scale = 1 + (i + 1) * (endScale - 1) / frames.size();
    const AffineMatrix pose = toLocal * AffineMatrix(scale) * frames[i];
    for (int j = 0; j < ring.size(); ++j) ring[j] = mesh.allocCopy(outline[j], pose);
    attachRing(mesh, vertices, ring);
  }
  const TopoMeshFace cap = mesh.allocFace(ring);
  linkAndAnnounce(mesh);
  return cap;
}

void createBridge(krGeom::TopoMesh& mesh, TopoMeshFace first, TopoMeshFace second,
                  const krNQ::nqCompactSpline& path, double tolerance, Ring& vertices) {
  const Ring near = cornersOf(first), unpaired = cornersOf(second);
  if (first == second || near.size() < 3 || near.size() != unpaired.size() || !path.n) return;
  const double spacing = (longestEdge(near) + longestEdge(unpaired)) / 2;
  const Frames frames =
      framesAlong(path, tolerance, spacing, near[0].point() - controlPoint(path, 0));
  if (frames.isEmpty()) return;
  const AffineMatrix fromStart = frames.front().inverse(), fromEnd = frames.back().inverse();
  const Ring far = pairedWith(near, unpaired, fromStart * frames.back());

  mesh.deleteFace(first);
  mesh.deleteFace(second);
  vertices = near;
  Ring ring(near.size());
  for (int i = 1; i + 1 < frames.size(); ++i) {
    const double share = double(i) / (frames.size() - 1);
    for (int j = 0; j < ring.size(); ++j) {
      const Point local = interpolate(near[j].point() * fromStart, far[j].point() * fromEnd, share);
      ring[j] = mesh.allocBetween(near[j], far[j], share, local * frames[i]);
    }
    attachRing(mesh, vertices, ring);
  }
  attachRing(mesh, vertices, far);
  linkAndAnnounce(mesh);
}

}  // namespace krModeling::TopoMesh
