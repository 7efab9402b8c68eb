/*
 * Builds two kinds of display mesh for a face. For a filled face, the loops are sampled into one
 * shared array of points, with a ring of indices for each loop; bridges then join the rings into a
 * single one, which is triangulated and cut into strips. For an iso curve, the crossings with the
 * boundary select a piece of the curve, which is tessellated and given its share of the face's
 * parameter box. Ring indices are also mesh vertex numbers, so the order of the points must not
 * change in between.
 */
#include "modeldefn/toponet/convert/FaceMeshes.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshTriStrip.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/cut/BoundaryCrossings.h"
#include "tessellation/TesselateCurve.h"
#include "tessellation/curve/SplineSampling.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point, krLinear::Range1d, krLinear::Vector;
using Points = kr::vector<Point>;
using Ring = std::vector<int>;  // of indices of points

// Appends the loop's samples to the shared points and returns their indices. Dropping each last
// sample needs curves that run in the direction of their coedges: four coedges of 2 samples each
// give a ring of 4 points, not 8.
Ring appendLoop(Loop loop, const krTess::TessellationProperties& properties, Points& points) {
  Ring ring;
  for (Coedge coedge : coedgesOf(loop)) {
    const SplineRef curve = coedge.computeTrimmedCurve();
    Points polyline;
    kr::vector<double> parameters, knots;
    kr::vector<int> multiplicities;
    if (!curve || !krTess::tesselate_spline_adaptive(*curve, properties, polyline, parameters,
                                                     knots, multiplicities))
      continue;
    for (int i = 0; i + 1 < polyline.size(); ++i) {  // the last is the next coedge's first
      ring.push_back(points.size());
      points.append(polyline[i]);
    }
  }
  return ring;
}

// Sums the cross products of a fan from the first point, which gives twice the area as a vector:
// length 2 for a unit square. Rings that run the other way round subtract. Only its direction
// matters to the callers, so it isn't normalised.
Vector areaNormal(const Points& points, const std::vector<Ring>& rings) {
  Vector sum;
  for (const Ring& ring : rings)
    for (size_t i = 0; i < ring.size(); ++i)
      sum += cross(points[ring[i]] - points[0], points[ring[(i + 1) % ring.size()]] - points[0]);
  return sum;
}

// Whether the way from the ring's corner i to the target begins inside the ring.
bool opensTowards(const Points& points, const Ring& ring, size_t i, const Point& target,
                  const Vector& normal) {
  const Point& corner = points[ring[i]];
  const Vector in = corner - points[ring[(i + ring.size() - 1) % ring.size()]];
  const Vector out = points[ring[(i + 1) % ring.size()]] - corner;
  const auto isLeft = [&](const Vector& a, const Vector& b) { return cross(a, b) * normal > 0; };
  const bool ofIn = isLeft(in, target - corner), ofOut = isLeft(out, target - corner);
  // At a convex corner the way must lie to the left of both edges, at a reflex one to the left of
  // either. On a counterclockwise unit square, the corner (1, 0) opens towards (0, 1) but not
  // towards (2, 1).
  return isLeft(in, out) ? ofIn && ofOut : ofIn || ofOut;
}

// Joins each further ring to the first at their closest points, there and back, the nearest first.
// A point that has a bridge already is in the ring twice; the next starts where there is room.
Ring bridged(const Points& points, std::vector<Ring> rings) {
  const Vector normal = areaNormal(points, rings);
  Ring& all = rings[0];
  while (rings.size() > 1) {
    std::pair<double, bool> best(HUGE_VAL, true);
    size_t from = 0, hole = 1, to = 0;
    for (size_t h = 1; h < rings.size(); ++h)
      for (size_t j = 0; j < rings[h].size(); ++j)
        for (size_t i = 0; i < all.size(); ++i) {
          const Point& target = points[rings[h][j]];
          const double gap = distance2(points[all[i]], target);
          // Equal gaps must go on to the next test, since the two copies of a bridged point differ
          // only in where they open. Pairs compare the gap first, and then false, which means
          // open, comes before true.
          if (gap > best.first) continue;
          const std::pair rank(gap, !opensTowards(points, all, i, target, normal));
          if (rank < best) best = rank, from = i, hole = h, to = j;
        }
    // The reference to the first ring survives the erasure, as the hole's index is at least 1.
    Ring detour = std::move(rings[hole]);
    rings.erase(rings.begin() + hole);
    std::ranges::rotate(detour, detour.begin() + to);
    // Closes the hole and returns to the start of the bridge. With the ring 0 1 2 3, the hole 4 5
    // 6 and a bridge from 1 to 6, the detour is 6 4 5 6 1 and the result 0 1 6 4 5 6 1 2 3.
    detour.insert(detour.end(), {detour.front(), all[from]});
    all.insert(all.begin() + from + 1, detour.begin(), detour.end());
  }
  return all;
}

void triangulate(const Points& points, const Ring& ring, krGeom::CompactMesh& mesh) {
  constexpr int kStripPoints = 16;
  Points polygon;
  for (int index : ring) polygon.append(points[index]);
  kr::vector<int> corners;
  if (!krGeom::triangulatePolygon(polygon, corners)) return;
  // The triangulation counts places in the ring, where bridged points occur twice. Through the
  // ring both copies lead back to the same mesh vertex, so the triangles stay connected across a
  // bridge.
  for (int& corner : corners) corner = ring[corner];
  mesh.copyTriangles(corners.size() / 3, corners.data());
  krGeom::MeshAdjTris adjacency;
  krGeom::meshAdjTris(mesh, adjacency);
  krGeom::MeshTriStrip(mesh, adjacency).computeStrips(kStripPoints, false);
}

// `covered` is the face's share of the curve's parameters. It may lie across the end of a closed
// curve, whose crossings then count in the period about its middle.
SplineRef pieceAcross(Face face, const nq_spline* spline, const Range1d& covered) {
  const SplineRef curve = new krNQ::nqCompactSpline(spline);
  Crossings crossings;
  intersectSplineWithFaceBoundaries(face, spline, crossings, crossingTolerance(face));
  const bool closed = nq_q_bs_clsd(spline);
  // Without loops nothing bounds the curve, and a closed curve with one crossing starts and ends
  // there, so both keep their full length.
  if (!face.firstLoop() || (crossings.size() == 1 && closed)) return curve;
  if (crossings.size() < 2) return {};
  constexpr double kSeamGap = 1e-6;  // of the domain: how far a crossing at its end may miss that
  const Range1d domain = domainOf(*curve);
  const double period = closed ? domain.size() : 0;
  // Counts the whole periods between t and the one centred on the covered range. With period 1 and
  // 0.8 to 1.2 covered, a crossing at 0.2 gives floor(-0.8 + 0.5) = -1 and so moves to 1.2, while
  // 0.8 stays.
  const auto turnsTo = [&](double t) {
    return period > 0 ? std::floor((t - covered.mid()) / period + 0.5) : 0;
  };
  Range1d range;
  for (const EdgeSplineIntersectionPoint& crossing : crossings)
    range.unite(Range1d(crossing.splineParam - period * turnsTo(crossing.splineParam)));
  const double slack = kSeamGap * domain.size();
  if (range.min >= domain.min - slack && range.max <= domain.max + slack)
    return krNQ::trim(*curve, std::max(range.min, domain.min), std::min(range.max, domain.max))
               ? curve
               : nullptr;
  // The piece runs across the curve's end, so the curve must first start elsewhere. A range from
  // -0.2 to 0.2 on the domain 0 to 1 begins at 0.8 and is cut at 1.2.
  const double begin = range.min + period * (range.min < domain.min);
  const SplineRef piece = trimmedCopy(startedAt(curve, begin), begin, begin + range.size());
  // Returns to the period of the covered range, here from -0.2 to 0.2, on which the shares in "T"
  // rely.
  krNQ::reparameterise(*piece, range.min, range.max);
  return piece;
}

}  // namespace

kr::Reference<krGeom::CompactMesh> fillFace(Face face,
                                            const krTess::TessellationProperties& properties) {
  Points points;
  std::vector<Ring> rings;
  for (Loop loop : loopsOf(face))
    if (Ring ring = appendLoop(loop, properties, points); !ring.empty())
      rings.push_back(std::move(ring));
  const kr::Reference<krGeom::CompactMesh> mesh =
      new krGeom::CompactMesh(points.size(), nullptr, nullptr, nullptr, nullptr);
  for (int i = 0; i < points.size(); ++i) mesh->getVertices()[i].set(coordinates(points[i]));
  // Three points also guarantee the first ring and the first point that the bridging reads. With
  // fewer, the mesh keeps its vertices but has no triangles.
  if (points.size() >= 3) triangulate(points, bridged(points, std::move(rings)), *mesh);
  return mesh;
}

kr::Reference<krGeom::CompactMesh> tessellateFaceIsoparm(Face face, const nq_spline* curve,
                                                         int direction, double chordalDeviation,
                                                         double normalToleranceDegrees) {
  if (!face || !curve) return {};
  const krLinear::Range2d box = face.paramBBox();
  // The comparison serves as an index: direction 0 picks 1, which is v, and any other picks 0,
  // which is u.
  const Range1d covered(box.min[direction == 0], box.max[direction == 0]);
  const SplineRef piece = pieceAcross(face, curve, covered);
  if (!piece) return {};

  krTess::TessellationProperties properties(krTess::TessellationProperties::kTessellationOn);
  properties.setChordalDeviation(chordalDeviation);
  properties.setNormalTolerance(normalToleranceDegrees);
  krTess::TesselateCurve tessellator(*piece, properties);
  if (!tessellator.compute()) return {};
  const kr::Reference<krGeom::CompactMesh> mesh = tessellator.getMesh();
  krGeom::meshComputeNormals(*mesh);
  float* shares = mesh->allocAttributes("T", 1)->asFloat();
  // A box without width would divide by zero, so it leaves the shares unwritten. With 2 to 6
  // covered, the parameter 3 gives 0.25.
  for (int i = 0; i < mesh->getNumVertices() && covered.size() > 0; ++i)
    shares[i] = float((mesh->getUVs()[i].u - covered.min) / covered.size());
  return mesh;
}

}  // namespace krModeling::CNetTopo
