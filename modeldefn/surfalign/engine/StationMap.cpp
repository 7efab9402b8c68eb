/*
 * Turns a parameter u of the slave's edge into a place on the path, a curve in the master's
 * parameter plane. The constructor prepares what one of three routes needs, and a lookup then only
 * reads it. The place is u itself where the path goes by the edge's parameter, else the foot of
 * the fitted edge's point, else the crossing with a plane that stands across the edge of the
 * carried slave. A route that finds no place yields nullopt.
 */
#include "modeldefn/surfalign/engine/StationMap.h"

#include "modeldefn/surfalign/curvefit/EntityFit.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/RootSearch.h"
#include "modeldefn/surfalign/rows/Transport.h"

namespace surfalign {
namespace {

// A plane is taken to cross each of them once at most. With 5, curves that turn back lose places.
constexpr int kStretches = 40;

OwnedCurve pathOf(const AlignJob& job) {
  if (job.toEdge()) {
    double start[2], end[2];
    zs_srf_edge_uv_ends(job.surface, job.masterEdge, job.edgeRange.t0, job.edgeRange.t1, start,
                        end);
    return OwnedCurve(nq_crv_line_t2pt(0, 1, start, end, 2));
  }
  if (!job.toCurve()) return {};
  const auto [t0, t1] = job.curveRange;
  OwnedCurve piece(nq_crv_trim(std::min(t0, t1), std::max(t0, t1), job.uvCurve));
  // The trim gets its bounds in rising order, so a falling range, as from 0.8 to 0.3, has to be
  // reversed for the path to start at 0.8.
  if (t1 < t0) nq_crv_rev_dir(piece);
  nq_crv_chv_ln(piece, 0, 1);
  return piece;
}

// A contact curve of an earlier pass has the slave's parameter already, so that fit is kept.
OwnedSpline fitEdge(const AlignJob& job, const nq_surface* slave) {
  const zs_crvEntity curve = entityOf(job.uvCurve, job.surface);
  const OwnedSpline edge(zs_get_CV_row_from_srf(slave, 0, 0));
  const int lastMode = job.options->masterIsCallers ? kFitByLengthAndTurning : kFitByParameter;
  OwnedSpline best;
  double least = 0;
  for (int mode = kFitByParameter; mode <= lastMode; ++mode) {
    double deviation = 0;
    OwnedSpline fit(zs_fit_crvEntity_to_bs_struct(&curve, job.curveRange.t0, job.curveRange.t1,
                                                  edge, mode, &deviation));
    // A later mode must be strictly better to win, but a fit by length and turning also replaces
    // one by length at equal deviation. The tag keeps the winner's mode for this test.
    const bool tieCounts = mode == kFitByLengthAndTurning && best && best->tag == kFitByLength;
    if (!fit || (best && (tieCounts ? deviation > least : deviation >= least))) continue;
    best = std::move(fit);
    best->tag = mode;
    least = deviation;
  }
  return best;
}

}  // namespace

zs_stationMap::zs_stationMap(const AlignJob& job, const nq_surface* slave)
    : m_master(job.surface), m_byParameter(job.edgeByParameter()), m_path(pathOf(job)) {
  if (!m_path || m_byParameter) return;
  if (job.mode == kToFittedCurve) {
    m_fittedEdge = fitEdge(job, slave);
    return;
  }
  for (int method = 0; method < 2 && !m_carried; ++method)
    m_carried.reset(zs_transport_srf_edge0_to_pcrv(slave, m_path, m_master, method));
  for (double t : Interval{}.divide(kStretches))
    m_posts.push_back(evaluate(entityOf(m_path, m_master), t).point);
}

std::optional<CurvePoint> zs_stationMap::find(double u) const {
  if (!m_path) return std::nullopt;
  // The ends go straight to the ends of the path, whatever the route, so no search can miss them
  // or shift them.
  const std::optional<double> t = m_byParameter || u == 0 || u == 1 ? u
                                  : m_fittedEdge                    ? nearest(u)
                                                                    : crossing(u);
  if (!t) return std::nullopt;
  return evaluate(m_path.get(), *t);
}

std::optional<double> zs_stationMap::nearest(double u) const {
  zs_crvEntity path = entityOf(m_path, m_master);
  path.refineSteps = kRefineSteps;
  const std::optional<Foot> foot = project(path, pointAt(m_fittedEdge.get(), u));
  return foot ? std::optional(foot->t) : std::nullopt;
}

std::optional<double> zs_stationMap::crossing(double u) const {
  if (!m_carried) return std::nullopt;
  const SurfacePoint at = evaluate(m_carried, u, 0, 1);
  // Su without its part along Sv: the plane thus holds the direction in which the slave leaves its
  // edge, even where the parameter lines meet askew.
  const Vec normal = unit(across(at.Su, unit(at.Sv)));  // of the plane across the edge
  const auto height = [&](const Vec& point) { return (point - at.P) * normal; };
  const double tolerance = 0.01 * NQ_tol_dist;

  const zs_crvEntity path = entityOf(m_path, m_master);
  std::optional<double> best;
  double least = HUGE_VAL;
  for (int i = 0; i < kStretches; ++i) {
    const double before = height(m_posts[i]), after = height(m_posts[i + 1]);
    // Heights of 3 and 2 rule a stretch out. If either post all but touches the plane, the stretch
    // is searched all the same, as rounding may give both heights one sign.
    if (before * after > 0 && std::min(std::abs(before), std::abs(after)) >= tolerance) continue;
    const Interval stretch{double(i) / kStretches, double(i + 1) / kStretches};
    const double rising = after > before ? 1 : -1;
    // The search starts where a chord would cross: heights 3 and -1 give 3 / 4 of the stretch.
    // Equal heights would divide by zero, so they start at 0.
    const double t = findRoot(
        [&](double x) {
          const CurvePoint point = evaluate(path, x);
          return std::pair(rising * height(point.point), rising * (point.derivative * normal));
        },
        stretch, stretch.at(before == after ? 0 : before / (before - after)), tolerance);
    // The path may cross the plane more than once; the crossing nearest to the carried edge's
    // point wins.
    const double distance = (evaluate(path, t).point - at.P).length();
    if (distance < least) best = t, least = distance;
  }
  return best;
}

}  // namespace surfalign
