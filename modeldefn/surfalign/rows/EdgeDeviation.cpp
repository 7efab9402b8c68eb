/*
 * Measures how far a surface's edge and a curve on its master stray from each other, and how far
 * their normals differ. Each is wrapped as a Side, which gives points in space and normals at the
 * same parameter; a Deviation samples one side and looks for the feet on the other, then keeps its
 * largest values while the roles are swapped. The remaining functions compare weights and knots
 * along edges, to tell whether two surfaces are laid out alike there.
 */
#include "modeldefn/surfalign/rows/EdgeDeviation.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/CurveEntity.h"

using namespace surfalign;

namespace {

constexpr int kLeastSteps = 10;

// A stretch of a curve on a surface.
struct Side {
  Side(const nq_surface* srf, const nq_curve* pcrv, const Interval& stretch)
      : surface(srf), path(pcrv), curve(entityOf(pcrv, srf)), range(stretch) {}

  // An edge is a spline, which is searched many times faster than a surface.
  Side(const nq_surface* srf, int edge, const Interval& stretch)
      : surface(srf), spline(zs_get_CV_row_from_srf(srf, edge, 0)), range(stretch) {
    // The line spans the edge's whole domain and not just the stretch, so that one parameter t
    // means the same place on the spline and in the parameter plane. For edge 2 of a unit square
    // it runs from (0, 1) to (1, 1).
    const Interval whole = domainOf(srf, directionOf(edge));
    double start[2], end[2];
    zs_srf_edge_uv_ends(srf, edge, whole.t0, whole.t1, start, end);
    line.reset(nq_crv_line_t2pt(whole.t0, whole.t1, start, end, 2));
    path = line;
    curve = entityOf(spline);
  }

  // Goes by the path, because the curve of an edge is a bare spline that knows no surface.
  Vec normal(double t) const {
    const Vec uv = pointAt(path, t);
    return normalAt(surface, uv.x, uv.y);
  }

  const nq_surface* surface;
  OwnedSpline spline;
  OwnedCurve line;
  const nq_curve* path;  // in the parameter plane
  zs_crvEntity curve;
  Interval range;
};

struct Sample {
  double distance;
  Vec point;
};

// How far one side strays from the other. The feet are followed from one sample to the next, and
// the whole curve is searched for the farthest ones only, until the largest distance is a true one.
struct Deviation {
  // The distance and the normals build up over successive calls of measure, so both directions
  // share one result.
  int steps;
  bool withNormals;
  double distance = 0;
  NormalGap normals = {};

  void measure(const Side& from, const Side& to) {
    std::vector<Sample> samples;
    FootTracker feet(to.curve, to.range);
    // After a confirmed 0.3, samples up to 0.6 pass without a search of the whole curve; one at
    // 0.7 has been searched and raises the limit to 1.4.
    double trusted = NQ_tol_dist;  // twice the last distance that a search has confirmed
    for (double t : from.range.divide(steps)) {
      feet.trustWithin(trusted);
      const Vec point = evaluate(from.curve, t).point;
      const std::optional<Foot> foot = feet.follow(point);
      if (!foot) continue;
      if (foot->distance > trusted) trusted = 2 * foot->distance;
      samples.push_back({foot->distance, point});
      if (withNormals)  // 0 where a side has none
        normals.add(from.normal(t), to.normal(foot->t));
    }
    // A followed distance is at least the true one, so from the farthest down the search can end
    // as soon as a sample does not exceed what is confirmed. With 0.5, 0.3 and 0.25, of which the
    // first proves to be 0.2 and the second true, the third needs no search.
    std::ranges::sort(samples, std::greater(), &Sample::distance);
    for (const Sample& sample : samples) {
      if (sample.distance <= distance) break;
      // A fresh tracker has no last foot and trusts nothing, which forces the search of the whole
      // curve.
      FootTracker whole(to.curve, to.range);
      whole.follow(sample.point);
      distance = std::max(distance, std::min(sample.distance, whole.largest()));
    }
  }
};

void measure(int continuity, const nq_surface* srf, int edgeNo, const Side& target, bool twoWay,
             int leastSteps, double* maxDist, double* maxAngle) {
  const int along = directionOf(edgeNo);
  const Side edge(srf, edgeNo, domainOf(srf, along));
  // A cubic edge along u with 8 spans has detail 24 and gets 48 steps. Along v the larger detail
  // of the two directions counts.
  const int detail = std::max(srf->nsu * srf->degu, along == 1 ? srf->nsv * srf->degv : 0);
  Deviation deviation{std::max({kLeastSteps, leastSteps, 2 * detail}), continuity > 0};
  deviation.measure(target, edge);
  if (twoWay) deviation.measure(edge, target);
  *maxDist = deviation.distance;
  *maxAngle = deviation.normals.sine();
}

bool knotsEqual(const nq_surface* a, const nq_surface* b, int dir) {
  if (!a || !b) return false;
  const krNQ::SplineBasis first(a, dir), second(b, dir);
  // Must come before the loop, which reads both bases with the one count.
  if (first.spans() != second.spans()) return false;
  for (int i = 0; i <= first.spans(); ++i)
    if (!(std::abs(first.knot(i) - second.knot(i)) <= NQ_tol_knot)) return false;
  return true;
}

}  // namespace

void zs_srf_align_careful_fit_check(const nq_ob* master, const nq_surface* srf, int edgeNo,
                                    int continuity, int masterEdgeNo, const nq_curve* pcrv,
                                    double t0, double t1, nq_curve* const* contact, double* maxDist,
                                    double* maxAngle, int leastSteps) {
  nq_face* face;
  nq_surface* masterSrf;
  zs_srfobj_face_and_srf(master, &face, &masterSrf);
  Interval range{t0, t1};
  // The contact curve replaces the given curve and also its range, so t0 and t1 count only without
  // it. What is left incomplete goes on to zs_srf_edge_master_deviation, which returns zeros for
  // it.
  if (contact && *contact) {
    pcrv = *contact;
    range = domainOf(pcrv);
  } else if (!pcrv && srf && masterSrf && isEdge(edgeNo) && isEdge(masterEdgeNo)) {
    return measure(continuity, srf, edgeNo, Side(masterSrf, masterEdgeNo, range), true, leastSteps,
                   maxDist, maxAngle);
  }
  zs_srf_edge_master_deviation(continuity, srf, edgeNo, masterSrf, pcrv, range.t0, range.t1, true,
                               maxDist, maxAngle, leastSteps);
}

void zs_srf_edge_master_deviation(int continuity, const nq_surface* srf, int edgeNo,
                                  const nq_surface* master, const nq_curve* pcrv, double t0,
                                  double t1, int twoWay, double* maxDist, double* maxAngle,
                                  int leastSteps) {
  *maxDist = *maxAngle = 0;
  if (!srf || !master || !pcrv || !isEdge(edgeNo)) return;
  measure(continuity, srf, edgeNo, Side(master, pcrv, {t0, t1}), twoWay, leastSteps, maxDist,
          maxAngle);
}

void zs_clamp_to_interval(double a, double b, double* t) { *t = Interval{a, b}.clamp(*t); }

int zs_align_srf_edge_common_structure(const nq_surface* a, const nq_surface* b, int edgeNo) {
  // Comes first because it also turns down null surfaces and edge numbers outside 0 to 3, so the
  // lines below may read the members.
  if (!zs_srf_edge_weights_equal(a, edgeNo) || !zs_srf_edge_weights_equal(b, edgeNo)) return 0;
  if (directionOf(edgeNo) == 0)
    return a->degu == b->degu && nq_q_srf_mek_u(a) && nq_q_srf_mek_u(b) && knotsEqual(a, b, 0);
  return a->degv == b->degv && nq_q_srf_mek_v(a) && nq_q_srf_mek_v(b) && knotsEqual(a, b, 1);
}

int zs_srf_edge_weights_equal(const nq_surface* srf, int edgeNo) {
  if (!srf || !isEdge(edgeNo)) return 0;
  if (!srf->ratu && !srf->ratv) return 1;
  const ControlNet net(srf);
  // The weight stands behind the coordinates. A weight that is the same along the whole row
  // cancels out of the edge's points, so it need not be 1.
  const auto weight = [&](int k) { return net.inRow(edgeNo, 0, k)[srf->dim]; };
  for (int k = 1; k < net.count(directionOf(edgeNo)); ++k)
    if (!(std::abs(weight(k) - weight(0)) <= NQ_tol_mach10)) return 0;
  return 1;
}

int zs_srf_u_knots_equal(const nq_surface* a, const nq_surface* b) { return knotsEqual(a, b, 0); }
int zs_srf_v_knots_equal(const nq_surface* a, const nq_surface* b) { return knotsEqual(a, b, 1); }
