/*
 * Looks for the place where a line meets a surface and, when it misses, for the nearest place on
 * the surface's four edges. An edge becomes a straight curve in the parameter plane and is
 * searched like any other such curve. Places come back through uv, which the edge and curve
 * searches write only on success; zs_hits_pick_nearest reports success as 1, the other searches as
 * 0. The last three functions change a vector in place and take no part in the search.
 */
#include "modeldefn/surfalign/rows/LineSearch.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/RootSearch.h"
#include "nq/nq_intersect.h"

// The search along a curve takes the best of a few samples. Between its neighbours it steps to the
// closest points of the curve's tangent and the line (Gauss-Newton), which alone could lead away
// from a round curve that the line misses.

using namespace surfalign;

namespace {

Vec footOnLine(const Vec& point, const double* P, const double* D) {
  return point - across(point - Vec(P), unit(Vec(D)));
}

bool crossSurface(const double* P, const double* D, const nq_surface* srf, double tol, double* uv) {
  nq_spa_tr* tree = nullptr;
  krNQ::Owned<nq_ob> spare;
  nq_csx* hits = nullptr;
  // The hits are read before they are freed, and both releases run whether or not the ray call
  // succeeded.
  const bool found = nq_x_ray_srf_eps(P, D, srf, 1, tol, &tree, spare.address(), &hits) == 0 &&
                     zs_hits_pick_nearest(hits, tol, uv);
  nq_db_csxdl_eps(&hits);
  nq_spa_tr_del(tree);
  return found;
}

std::vector<double> unitVector(const double* A, int dim) {
  std::vector<double> direction(dim);
  nq_V_unit(A, direction.data(), dim);
  return direction;
}

}  // namespace

int zs_srf_project_pt_along_dir(const double* P, const double* D, const nq_surface* srf, double tol,
                                double uv[2]) {
  if (!P || !D || !srf) return 1;
  if (crossSurface(P, D, srf, tol, uv)) return 0;
  double nearest = HUGE_VAL;
  for (int edge = 0; edge < 4; ++edge) {
    const Interval range = domainOf(srf, directionOf(edge));
    double onEdge[2];
    // An edge without a result, such as one parallel to the line, is passed over. If that happens
    // to all four, nearest stays HUGE_VAL and the function returns 1.
    if (zs_srf_edge_closest_to_line(P, D, srf, edge, range.t0, range.t1, onEdge) != 0) continue;
    const Vec point = pointAt(srf, onEdge[0], onEdge[1]);
    const double distance = (point - footOnLine(point, P, D)).length();
    if (distance < nearest) {
      nearest = distance;
      nq_V_copy(onEdge, uv, 2);
    }
  }
  return nearest < HUGE_VAL ? 0 : 1;
}

int zs_hits_pick_nearest(const nq_csx* hits, double bound, double uv[2]) {
  const nq_csx* best = nullptr;
  // The walk ends at null or back at the first hit, so a ring works as well as an open list. The
  // strict comparison drops a gap equal to the bound and keeps the earlier of two equal hits.
  for (const nq_csx* hit = hits; hit; hit = hit->next == hits ? nullptr : hit->next)
    if (hit->d < (best ? best->d : bound)) best = hit;
  if (best) nq_V_copy(best->uv, uv, 2);
  return best != nullptr;
}

int zs_srf_edge_closest_to_line(const double* P, const double* D, const nq_surface* srf, int edgeNo,
                                double t0, double t1, double uv[2]) {
  if (!srf || !isEdge(edgeNo)) return 1;
  double start[2], end[2];
  zs_srf_edge_uv_ends(srf, edgeNo, t0, t1, start, end);
  const OwnedCurve line(nq_crv_line_t2pt(0, 1, start, end, 2));
  return zs_pcrv_closest_to_line(P, D, srf, line, 0, 1, uv);
}

int zs_pcrv_closest_to_line(const double* P, const double* D, const nq_surface* srf,
                            const nq_ob* pcrv, double t0, double t1, double uv[2]) {
  constexpr int kSamples = 20;
  constexpr double kPrecision = 1e-12;  // of the interval
  if (!P || !D || !srf || !pcrv) return 1;
  const Interval range{t0, t1};
  int best = 0;
  double nearest = HUGE_VAL;
  for (int i = 0; i <= kSamples; ++i) {
    const double distance =
        zs_pcrv_pt_dist_to_line(srf, pcrv, range.at(i, kSamples), P, D, nullptr);
    if (distance < nearest) {
      nearest = distance;
      best = i;
    }
  }

  // Half the derivative of the squared distance, and what the tangent says of its own.
  const Vec direction = unit(Vec(D));
  // The offset from P needs no projection, as sideways is already perpendicular to the line. With
  // tangent (10, 0, 0) and a line along z at x = 4, a curve point at x = 5 for s = 0.5 gives slope
  // 10 and square 100, so a step of 0.1 back to 0.4.
  const auto slopeAt = [&](double s) {
    const CurvePoint at = evaluate(pcrv, range.at(s));
    const SurfacePoint S = evaluate(srf, at.point.x, at.point.y, 1);
    const Vec tangent = range.length() * (at.derivative.x * S.Su + at.derivative.y * S.Sv);
    const Vec sideways = across(tangent, direction);
    return std::pair((S.P - Vec(P)) * sideways, sideways.length2());
  };
  // Negated so that NaN counts as parallel too.
  const auto isParallel = [&](double s) { return !(slopeAt(s).second >= NQ_tol_mach10); };
  // Sample 7 gives [0.3, 0.4]; at the ends the interval is cut to [0, 0.05] or [0.95, 1].
  const Interval between{std::max(best - 1, 0) / double(kSamples),
                         std::min(best + 1, kSamples) / double(kSamples)};
  double s = double(best) / kSamples;
  // A round curve may touch the line's direction in the nearest point.
  if (isParallel(s) && isParallel(between.t0) && isParallel(between.t1)) return 1;
  const auto [slope, speed2] = slopeAt(s);
  // Where the distance does not fall from an end sample inwards, the end itself is taken and no
  // root is sought.
  const bool isEnd = (best == 0 && slope >= 0) || (best == kSamples && slope <= 0);
  if (!isEnd) s = findRoot(slopeAt, between, s, kPrecision * speed2);
  const Vec place = pointAt(pcrv, range.at(s));
  uv[0] = place.x;
  uv[1] = place.y;
  return 0;
}

double zs_pcrv_pt_dist_to_line(const nq_surface* srf, const nq_ob* pcrv, double t, const double* P,
                               const double* D, double* foot) {
  const Vec uv = pointAt(pcrv, t);
  const Vec point = pointAt(srf, uv.x, uv.y), onLine = footOnLine(point, P, D);
  store(onLine, foot);
  return (point - onLine).length();
}

void zs_vec_scale_perp_part(double* V, const double* A, double factor, int dim) {
  const std::vector<double> u = unitVector(A, dim);
  // The second term restores the part along A: doubling (5, 1, 0) across x gives (10, 2, 0) - (5,
  // 0, 0) = (5, 2, 0).
  nq_V_aApbB(factor, V, (1 - factor) * nq_v_dot(V, u.data(), dim), u.data(), V, dim);
}

void zs_vec_flip_along_part(double* V, const double* A, int dim) {
  const std::vector<double> u = unitVector(A, dim);
  nq_V_peq(-2 * nq_v_dot(V, u.data(), dim), u.data(), V, dim);
}

void zs_CV_set_arm_along_dir(const double* A, const double* B, double* C, double length, int dim) {
  std::vector<double> u(dim);
  nq_V_AmB(B, A, u.data(), dim);
  nq_V_unit(u.data(), u.data(), dim);
  nq_V_peq(length - nq_v_difdot(C, A, u.data(), dim), u.data(), C, dim);
}
