/*
 * Draws rows of control points towards other curves. For a surface, the outer rows are taken from
 * it and from the fitted surface in pairs, each is carried onto its partner, all are pulled
 * together, and then they are written back. The feet are found for row 0 and shared by the others,
 * which keeps the rows in step across the surface. A single spline can also be pulled towards a
 * curve entity, where each point gets a foot of its own and no carrying comes first.
 */
#include "modeldefn/surfalign/curvefit/RowPull.h"

#include "modeldefn/surfalign/rows/BasisModes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/Transport.h"

// A row is first carried and bent as a whole, which keeps the spacing of its points, then pulled.

using namespace surfalign;

namespace {

constexpr int kRowRounds = 20;  // after 5, the test SlaveRowsFollowAFinerSurface fails
constexpr int kLeastPoints = 4;

// Reads both curves at the same parameter, so they must share a domain.
Vec missAt(double fraction, const nq_spline* row, const nq_spline* fit) {
  const double t = domainOf(row).at(fraction);
  return pointAt(fit, t) - pointAt(row, t);
}

void zs_bs_match_mid_pt(nq_spline* row, const nq_spline* fit) {
  const Vec miss = missAt(0.5, row, fit);
  // Adds 4s(1 - s) times the miss, s being the fraction of the domain: 0 at both ends and the
  // whole miss at s = 0.5.
  addPolynomial(row, {Vec(), 4 * miss, -4 * miss});
}

void zs_bs_match_third_pts(nq_spline* row, const nq_spline* fit) {
  const Vec first = missAt(1 / 3.0, row, fit), second = missAt(2 / 3.0, row, fit);
  // A cubic with zero ends is 4/9 c1 + 2/9 c2 at 1/3 and the mirror image at 2/3. Solving for the
  // two misses gives these: 4/9 * 3 - 2/9 * 1.5 = 1 for the first, and the second cancels.
  const Vec c1 = 3 * first - 1.5 * second, c2 = 3 * second - 1.5 * first;  // inner Bezier points
  addPolynomial(row, {Vec(), 3 * c1, 3 * c2 - 6 * c1, 3 * (c1 - c2)});
}

OwnedSpline carriedOnto(const nq_spline* row, const nq_spline* fit) {
  double start[3], end[3];
  store(pointAt(fit, domainOf(row).t0), start);
  store(pointAt(fit, domainOf(row).t1), end);
  OwnedSpline carried(transportToEnds(row, start, end));
  // A spline can take up a polynomial only of its own degree or less, hence the two conditions.
  // The cubic step comes last and may shift the midpoint again; the ends stay.
  if (row->deg >= 2) zs_bs_match_mid_pt(carried, fit);
  if (row->deg >= 3) zs_bs_match_third_pts(carried, fit);
  return carried;
}

void zs_bs_match_end_tangents(std::vector<Vec>& polygon, const nq_spline* fit,
                              const Interval& domain) {
  // Takes away the part of the arm across the fit's tangent and keeps its length along it: with
  // the tangent along x, an arm (3, 1, 0) becomes (3, 0, 0). Without a tangent the arm is left
  // alone.
  const auto turn = [&](const Vec& end, Vec& next, double t) {
    const Vec tangent = unit(evaluate(fit, t).derivative);
    if (tangent != Vec()) next -= across(next - end, tangent);
  };
  turn(polygon.front(), polygon[1], domain.t0);
  turn(polygon.back(), polygon[polygon.size() - 2], domain.t1);
}

// All rows aim at the parameter at which the edge row has its foot on the fit's.
void zs_align_pull_rows_to_fit_rows(std::vector<OwnedSpline>& rows,
                                    const std::vector<OwnedSpline>& fits, bool endTangents) {
  // One set of modes serves all the rows, so they must have the same knots.
  const BasisModes modes(rows[0]);
  const Interval domain = domainOf(rows[0]);
  std::vector<std::vector<Vec>> polygons;
  for (const nq_spline* row : rows) polygons.push_back(controlPoints(row));
  const auto turnArms = [&] {
    for (size_t i = 0; endTangents && rows[0]->deg >= 3 && i < rows.size(); ++i)
      zs_bs_match_end_tangents(polygons[i], fits[i], domain);
  };

  turnArms();
  std::vector<double> feet(modes.size());
  for (int round = 0; round < kRowRounds; ++round) {
    for (int k = 1; k < modes.size() - 1; ++k) {
      // The points are drawn to their feet, so those hardly move once they are found.
      const Vec point = modes.pointAt(k, polygons[0]);
      // The whole fit is searched once; later rounds start from the foot of the round before.
      feet[k] = round == 0 ? closestParameter(fits[0], point)
                           : refineFoot(entityOf(fits[0]), point, feet[k], domain, kRefineSteps).t;
    }
    for (size_t i = 0; i < rows.size(); ++i)
      modes.pull(polygons[i], [&](int k, const Vec& P) { return pointAt(fits[i], feet[k]) - P; });
    // The pull has moved the points next to the ends, so their arms are turned back, also after
    // the last round.
    turnArms();
  }
  for (size_t i = 0; i < rows.size(); ++i) setControlPoints(rows[i], polygons[i]);
}

}  // namespace

void zs_align_slaveSrf_to_fitSrf(nq_surface* slave, const nq_surface* fitSrf, int depth,
                                 int endTangents) {
  if (!isSound(slave) || !isSound(fitSrf) || depth < 0) return;
  const Interval u = domainOf(slave, 0);
  if (!nq_q_srf_mek_u(slave)) nq_srf_knmeu(u.t0, u.t1, slave);
  std::vector<OwnedSpline> rows, fits;
  for (int i = 0; i <= depth; ++i) {
    const OwnedSpline row(zs_get_CV_row_from_srf(slave, 0, i));
    OwnedSpline fit(zs_get_CV_row_from_srf(fitSrf, 0, i));
    // Stops at the first depth that either surface lacks, so fewer rows than asked for may be
    // moved.
    if (!row || !fit) break;
    rows.push_back(carriedOnto(row, fit));
    fits.push_back(std::move(fit));
  }
  // With fewer than four points the two end arms would share a point, so such rows are only
  // carried.
  if (pointCount(rows[0]) >= kLeastPoints) zs_align_pull_rows_to_fit_rows(rows, fits, endTangents);
  for (size_t i = 0; i < rows.size(); ++i) zs_set_srf_CV_row_from_bs(slave, rows[i], 0, int(i));
}

// Returns 0 with bs unchanged when there is nothing to work on or too few points, otherwise 1. The
// points are gathered in polygon and reach bs after the last round.
int zs_align_pull_CVs_to_crvEntity(nq_spline* bs, const zs_crvEntity* entity, int rounds, int) {
  if (!bs || !entity || pointCount(bs) < kLeastPoints) return 0;
  const BasisModes modes(bs);
  std::vector<Vec> polygon = controlPoints(bs);
  for (int round = 0; round < rounds; ++round)
    modes.pull(polygon, [&](int, const Vec& point) {
      // The foot is searched for afresh each round; without one the point is not drawn anywhere.
      const std::optional<Foot> foot = project(*entity, point);
      return foot ? foot->point - point : Vec();
    });
  setControlPoints(bs, polygon);
  return 1;
}
