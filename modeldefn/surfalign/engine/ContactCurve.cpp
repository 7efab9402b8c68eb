/*
 * Finds the curve in the master's parameter plane that lies under the slave's aligned edge, in one
 * of three ways. If the option asks for a fit, a cubic goes through chosen stations, with a slope
 * at each that is estimated from its neighbours. Where the stations jump across a seam, or the job
 * goes to the nearest points, the edge is pulled back instead. Otherwise the master is cut with a
 * wall raised on the edge. Whichever way is chosen is final: if it fails, the result is null and
 * no other is tried.
 */
#include "modeldefn/surfalign/engine/ContactCurve.h"

#include "modeldefn/fillet/fit/EndTangents.h"
#include "nq/nq_fit.h"
#include "nq/nq_intersect.h"

// Hermite interpolation with recursive halving: O(stations x log stations) closest points.

namespace surfalign {
namespace {

constexpr int kMostHalvings = 10;   // a bound; three would do for the tests
constexpr int kShortestSpan = 5;    // in stations; it leaves each node three more to estimate from
constexpr int kPullBackDepth = 10;  // likewise, for curves that are pulled back

class HermiteFit {
 public:
  HermiteFit(const nq_surface* master, std::span<const Station> stations, double tolerance)
      : m_master(master), m_stations(stations), m_tolerance(tolerance) {}

  // One node where both components of the slope vanish discards the whole fit, since the curve
  // would have no direction there.
  OwnedSpline run() const {
    std::vector<int> nodes{0};
    divide(0, last(), kMostHalvings, nodes);
    for (int node : nodes) {
      const Vec slope = zs_contact_station_deriv(node);
      if (std::max(std::abs(slope.x), std::abs(slope.y)) < NQ_tol_knot) return {};
    }
    return through(nodes);
  }

 private:
  int last() const { return int(m_stations.size()) - 1; }
  Vec image(const Vec& uv) const { return pointAt(m_master, uv.x, uv.y); }

  // Appends the nodes behind `from`, up to `to`.
  void divide(int from, int to, int halvings, std::vector<int>& nodes) const {
    // Only the far end is appended, so the nodes stay in rising order without repeats. Stations 0
    // to 99 split at 49; a span of 6 still splits into 3 and 3, while one of 5 is taken unchecked.
    if (halvings == 0 || to - from <= kShortestSpan || zs_contact_span_fits(from, to))
      return nodes.push_back(to);
    divide(from, (from + to) / 2, halvings - 1, nodes);
    divide((from + to) / 2, to, halvings - 1, nodes);
  }

  // The slope at a station depends on its index alone, not on the other nodes. So the piece tested
  // here is the one that the finished curve has between these two nodes.
  bool zs_contact_span_fits(int from, int to) const {
    const OwnedSpline piece = through({from, to});
    for (int i = from + 1; i < to; ++i) {
      const Vec& uv = m_stations[i].uv;
      // The station is compared with the nearest place on the piece, so a mere shift along the
      // curve doesn't count. Nearness is found in the parameter plane, but the error is measured
      // in space.
      const Vec nearest = pointAt(piece.get(), closestParameter(piece, uv));
      // Written as a negation so that a distance that is not a number fails too.
      if (!((image(nearest) - image(uv)).length() <= m_tolerance)) return false;
    }
    return true;
  }

  Vec zs_contact_station_deriv(int i) const {
    // Looks forward from a station, but backward from the last one: of 100 stations, 0 uses 0 to 3
    // and 99 uses 99 down to 96. Any other node needs three stations behind it in the list.
    const auto at = [&](int k) -> const Station& {
      return m_stations[i == last() ? i - k : i + k];
    };
    double first[3] = {}, second[3];
    zs_msf_cubic_deriv_coeffs(at(0).u, at(1).u, at(2).u, at(3).u, &first[0], &first[1], &first[2],
                              &second[0], &second[1], &second[2]);
    Vec slope;
    // Only differences from the station itself are summed, so stations that share one place give a
    // slope of exactly 0, which run() rejects.
    for (int k = 1; k <= 3; ++k) slope += first[k - 1] * (at(k).uv - at(0).uv);
    return slope;
  }

  OwnedSpline through(const std::vector<int>& nodes) const {
    std::vector<double> parameters;
    std::vector<Triple> values;
    for (int node : nodes) {
      parameters.push_back(m_stations[node].u);
      values.emplace_back(m_stations[node].uv);
      values.emplace_back(zs_contact_station_deriv(node));
    }
    // These point into `values`, and `rows` points into them, so neither vector may grow from here
    // on. Point and slope alternate: node 2 has its point at 4 and its slope at 5.
    std::vector<double*> vectors(values.begin(), values.end());
    std::vector<double**> rows;
    for (size_t i = 0; i < nodes.size(); ++i) rows.push_back(&vectors[2 * i]);
    return OwnedSpline(nq_bs_hrm_intp(int(nodes.size()), 1, 2, parameters.data(), rows.data()));
  }

  const nq_surface* m_master;
  std::span<const Station> m_stations;
  double m_tolerance;
};

// A step of more than half the domain between neighbours counts as a jump. On a domain of length
// 1, going from 0.98 to 0.02 is a step of 0.96, and a cubic through both would run back across the
// whole master.
bool jumpsAtSeam(const nq_surface* master, std::span<const Station> stations) {
  for (int dir : {0, 1})
    for (size_t i = 1; i < stations.size(); ++i)
      if (std::abs(stations[i].uv[dir] - stations[i - 1].uv[dir]) >
          domainOf(master, dir).length() / 2)
        return true;
  return false;
}

OwnedCurve pulledBack(const AlignJob& job, const nq_spline* edge) {
  OwnedSpline uv;
  if (rma_pullback(job.master, edge, 0, nullptr, nullptr, 1, nullptr, nullptr,
                   std::max(job.distTol, NQ_tol_dist), kPullBackDepth, uv.address()) != 0 ||
      !uv)
    return {};
  return OwnedCurve(nq_crv_bs(uv.release()));
}

// Where the master cuts a wall that stands on the edge along the direction.
OwnedCurve cutByWall(const AlignJob& job, const nq_spline* edge,
                     std::span<const Station> stations) {
  double gap = 0;
  for (const Station& station : stations)
    gap = std::max(gap, (pointAt(edge, station.u) - station.column[0]).length());
  // The wall reaches this far to both sides of the edge, and the gap makes it long enough to meet
  // the master. An edge of length 100 with a gap of 2 gives 5 + 8 = 13, so the wall is 26 high and
  // then moved back by 13.
  const double height =
      std::max(0.05 * nq_len_bs(edge, NQ_tol_dist, nullptr) + 4 * gap, NQ_tol_dist);
  const OwnedSurface wall(nq_srf_extr_bs(edge, Triple(job.direction), 2 * height, 0, 1));
  if (!wall) return {};
  nq_translate(wall, Triple(-height * job.direction));

  const OwnedSurface master(nq_srf_copy(job.surface));  // the search caches boxes in it
  nq_Hsegs cuts{master, wall, 0, std::max(job.distTol, NQ_tol_dist), 0, nullptr};
  OwnedCurve contact;
  if (nq_xss_3cvs(&cuts) == 0 && cuts.n == 1) {
    const nq_curve* inSpace = cuts.first->crv;
    const Vec tangent = evaluate(inSpace, domainOf(inSpace).at(0.5)).derivative;
    // Taking the curve out of the segment keeps it alive when the segments are cleared below. With
    // no cut, or more than one, the contact stays null.
    contact.reset(std::exchange(cuts.first->uv0, nullptr));
    // The cut may run either way, so its direction in the middle is matched to that of the edge.
    if (tangent * evaluate(edge, 0.5).derivative < 0) nq_crv_rev_dir(contact);
    nq_crv_chv_ln(contact, 0, 1);
  }
  nq_db_Hsegs_contents(&cuts);
  return contact;
}

}  // namespace

OwnedSpline zs_contact_crv_hermite_fit(const nq_surface* master, std::span<const Station> stations,
                                       double tolerance) {
  // A slope takes four stations.
  return stations.size() < 4 ? OwnedSpline() : HermiteFit(master, stations, tolerance).run();
}

OwnedCurve contactCurveOf(const AlignJob& job, const nq_surface* slave,
                          std::span<const Station> stations) {
  const bool byFit = job.options->contactByFit;
  if (byFit && !jumpsAtSeam(job.surface, stations)) {
    // Well below the tolerance, since a later pass may align to this curve.
    const double tolerance = std::max(0.05 * job.distTol, 50 * NQ_tol_dist);
    OwnedSpline fit = zs_contact_crv_hermite_fit(job.surface, stations, tolerance);
    return OwnedCurve(fit ? nq_crv_bs(fit.release()) : nullptr);
  }
  const OwnedSpline edge(nq_bs_srf_v(0, slave, nullptr));
  // A fit gets here only if its stations jump at a seam.
  return byFit || job.mode == kToNearest ? pulledBack(job, edge) : cutByWall(job, edge, stations);
}

}  // namespace surfalign
