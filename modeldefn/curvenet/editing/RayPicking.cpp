/*
 * Finds where a ray meets a face or an edge, with the normal there, and the normal at a vertex.
 * castRay() serves both faces and edges. For a face, init() converts it and casts the first ray,
 * and update() casts further rays at that same face with the search tree kept, so init() has to
 * come first. Edges and vertices have several faces, whose points and normals are averaged by
 * MeanOfFaces.
 */
#include "modeldefn/curvenet/editing/RayPicking.h"

#include "krLinear/operations.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/Ring.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

namespace krModeling {

using CNetTopo::Coedge;
using CNetTopo::coordinates;
using CNetTopo::Face;
using krLinear::Normal;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

namespace {

// The places in (u, v) that a ray hits, from its origin on. Places that the ray passes within the
// tolerance count when it hits none: on a small part they may lie well before the hit. A tree that
// is given is built at the first ray and kept.
std::vector<Point2> castRay(const Point& origin, const Vector& dir, const nq_surface* surface,
                            double tolerance, nq_spa_tr** tree) {
  std::vector<Point2> places;
  // The narrow reach goes first, and the full tolerance is tried only if that finds nothing. Where
  // the tolerance is no greater than NQ_tol_dist, both passes use the same reach.
  for (double reach : {std::min(NQ_tol_dist, tolerance), tolerance}) {
    nq_csx* hits = nullptr;
    if (nq_x_ray_srf_eps(coordinates(origin), coordinates(dir), surface, 0, reach, tree, nullptr,
                         &hits) == 0)
      for (const nq_csx* hit : nqi::Ring(hits)) places.emplace_back(hit->uv);
    // Each pass has its own list of hits, which is freed here before the loop goes on or ends.
    nq_db_csxdl_eps(&hits);
    if (!places.empty()) break;
  }
  return places;
}

// Moves a place of the surface to where the face's boundary is nearest to it in space.
Point2 snapToBoundary(const nq_face* face, const Point2& place) {
  Point point;
  krNQ::evaluate(face->srf, place.x, place.y, point);
  // If no edge gives a usable foot, the place comes back unchanged.
  Point2 best = place;
  double least = HUGE_VAL;
  for (const nq_boundary* boundary : nqi::Ring(face->bnd))
    for (const nq_tedge* edge : nqi::Ring(boundary->te)) {
      const nq_curve* curve = nq_edge_of_te(edge);
      double t = 0, uv[2];
      Point foot;
      // Edges without a curve, or for which no nearest point is found, are passed over.
      if (!curve || !nq_cls_pt_crv(curve, coordinates(point), &t)) continue;
      krNQ::evaluate(curve, t, foot);
      // The place in (u, v) must be found before the distance is recorded; otherwise an edge that
      // can't give one would keep a slightly farther edge from being used.
      if (distance2(point, foot) >= least || nq_eval_te(t, edge, uv, nullptr) != 0) continue;
      least = distance2(point, foot);
      best = Point2(uv);
    }
  return best;
}

bool hasSurface(Face face) { return face && face.surface(); }

// The mean of points of faces and of the faces' normals there.
class MeanOfFaces {
 public:
  void add(Face face, double u, double v) {
    Point point;
    Normal normal;
    face.evaluate({u, v}, point, normal);
    // A face without a valid normal adds no point either, so both means are over the same faces.
    if (!normal.isValid()) return;
    m_points += point.asVector();
    m_normals += normal;
    ++m_count;
  }
  bool empty() const { return m_count == 0; }
  // Divides by the count, so callers have to check empty() first.
  Point point() const { return Point() + m_points / m_count; }
  // The sum needs no division, as it has the same direction as the mean.
  Normal normal() const { return Normal(m_normals); }

 private:
  Vector m_points, m_normals;
  int m_count = 0;
};

// Casts the ray at the surfaces of the adjoining faces in turn and takes the point of the edge
// nearest to the first hit. The faces' trimming isn't consulted, so a hit a little beyond the edge
// serves too. A surface that is missed, or whose hit gives no nearest point, leaves the search to
// the next face.
std::optional<Point> pointOfEdgeNearHit(const Point& origin, const Vector& dir,
                                        CNetTopo::Edge edge) {
  const double atRim = nqv::usualTolerance();  // where a ray still hits
  const CNetTopo::SplineRef curve = edge.computeTrimmedCurve();
  if (!curve) return {};
  for (Coedge coedge : coedgesOf(edge)) {
    if (!hasSurface(faceOf(coedge))) continue;
    const krNQ::OwnedSurface surface = CNetTopo::kernelSurface(faceOf(coedge).surface());
    // No tree is kept, since each surface gets just this one ray.
    const std::vector<Point2> hits = castRay(origin, dir, surface, atRim, nullptr);
    if (hits.empty()) continue;
    Point onSurface;
    krNQ::evaluate(surface.get(), hits[0].x, hits[0].y, onSurface);
    if (double t = 0; krNQ::closestPoint(*curve, onSurface, t) >= 0)
      return CNetTopo::pointAt(*curve, t);
  }
  return {};
}

}  // namespace

class rayCnetIntersectorImpl {
 public:
  explicit rayCnetIntersectorImpl(const Tolerances& tolerances) : m_tolerances(tolerances) {}
  ~rayCnetIntersectorImpl() { clearTree(); }
  rayCnetIntersectorImpl(const rayCnetIntersectorImpl&) = delete;

  void setFace(Face face) {
    // The tree is over the old face's surface, so it goes before that face is replaced.
    clearTree();
    m_face = convertToNQFace(face);
  }

  bool cast(const Point& origin, const Vector& dir, Point& hit, Normal& normal) {
    const nq_face* face = m_face.get();
    if (!face) return false;
    const std::vector<Point2> hits = castRay(origin, dir, face->srf, m_tolerances.g0Tol(), &m_tree);
    if (hits.empty()) return false;
    // Hits come in order from the origin, so this is the first that lies within the face's trimmed
    // region. A nearer hit in a hole is passed over.
    const auto inside = std::ranges::find_if(
        hits, [&](const Point2& uv) { return nq_q_f_uv_act(face, coordinates(uv), nullptr); });
    // When all hits are outside, the parameters kept are those of the first hit as it was, while
    // the point and normal returned are from the boundary place it is snapped to.
    setHitParams(inside != hits.end() ? *inside : hits[0]);
    const Point2 place = inside != hits.end() ? *inside : snapToBoundary(face, hits[0]);
    krNQ::evaluate(face->srf, place.x, place.y, hit, normal);
    return true;
  }

  Point2 hitParams() const { return m_hitParams; }

 private:
  void clearTree() {
    if (m_tree) nq_spa_tr_del(std::exchange(m_tree, nullptr));
  }
  void setHitParams(const Point2& uv) { m_hitParams = uv; }

  // Held by reference, so the caller's tolerances have to outlive the intersector.
  const Tolerances& m_tolerances;
  krNQ::NQSharedHandle<nq_face> m_face;
  nq_spa_tr* m_tree = nullptr;  // over the face's surface
  Point2 m_hitParams;
};

rayCnetIntersector::rayCnetIntersector(const CNetTopo::Topology&, const Tolerances& tolerances)
    : m_impl(std::make_shared<rayCnetIntersectorImpl>(tolerances)) {}

bool rayCnetIntersector::init(const Point& origin, const Vector& dir, Face face, Point& hit,
                              Normal& normal) {
  m_impl->setFace(face);
  return m_impl->cast(origin, dir, hit, normal);
}

bool rayCnetIntersector::update(const Point& origin, const Vector& dir, Face, Point& hit,
                                Normal& normal) {
  // The face passed in is ignored and the one from the last init() is used; another face needs a
  // new init(). Without any face the cast returns false.
  return m_impl->cast(origin, dir, hit, normal);
}

Point2 rayCnetIntersector::hitParams() const { return m_impl->hitParams(); }

// A parameter curve need not run in step with its edge, so the point is looked for on each.
bool rayEdgeIntersection(const Point& origin, const Vector& dir, CNetTopo::Edge edge, Point& hit,
                         Normal& normal) {
  // This fixes a single point on the edge first, so that all the faces are evaluated for the same
  // spot.
  const std::optional<Point> onEdge = pointOfEdgeNearHit(origin, dir, edge);
  if (!onEdge) return false;
  MeanOfFaces mean;
  for (Coedge coedge : coedgesOf(edge)) {
    const Face face = faceOf(coedge);
    const CNetTopo::SplineRef uvCurve = coedge.paramCurve();
    if (!hasSurface(face) || !uvCurve) continue;
    const Point uv =
        CNetTopo::pointAt(*uvCurve, CNetTopo::paramAtPoint(*uvCurve, *face.surface(), *onEdge));
    // Each face is evaluated at its own parameters for the point. Where neighbouring surfaces
    // don't quite meet, the hit is then midway between them rather than on one side.
    mean.add(face, uv.x, uv.y);
  }
  if (mean.empty()) return false;
  // The outputs are written only here, so a miss leaves the caller's values as they were.
  hit = mean.point();
  normal = mean.normal();
  return true;
}

bool vertexNormal(CNetTopo::Vertex vertex, Normal& normal) {
  std::vector<Face> faces;
  // A face can come up through more than one coedge at the vertex; counted twice, it would pull
  // the mean normal its way.
  for (Coedge coedge : coedgesOf(vertex))
    if (const Face face = faceOf(coedge); face && !std::ranges::count(faces, face))
      faces.push_back(face);
  if (faces.empty()) return false;
  MeanOfFaces mean;
  for (Face face : faces) {
    if (!hasSurface(face)) continue;
    krNQ::nqCompactSurfacePointProjector projector(*face.surface());
    // The faces give no parameters for the vertex, so its position is projected onto each surface.
    // Faces where that fails are left out of the mean.
    if (double u = 0, v = 0; projector.project(vertex.position(), u, v)) mean.add(face, u, v);
  }
  normal = mean.normal();
  return !mean.empty();
}

// The surface is converted once, here, and every extract() uses it. A face that is null or has no
// surface leaves the handle null.
FaceIsoparamExtractor::FaceIsoparamExtractor(Face face)
    : m_surface(hasSurface(face) ? face.surface()->toNQ() : nullptr) {}

krNQ::NQSharedHandle<nq_spline> FaceIsoparamExtractor::extract(double t, kIsoparamType type) const {
  // The type goes straight to the kernel as its choice between u and v, so the values of
  // kIsoparamType have to agree with the kernel's.
  return nq_bs_srf_u_v(type, t, m_surface.get(), nullptr);
}

}  // namespace krModeling
