#include "modeldefn/curvenet/editing/CurveStretch.h"

#include <set>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curvenet/utilities/CurveSystem.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;
using krNQ::OwnedSpline;
using nqv::Interval;
using Triples = const double (*)[3];

bool turnAndScale(nq_spline* curve, Triples sources, Triples targets, bool noScale) {
  const int pivot = nq_v_dist2(sources[0], targets[0], 3) > nq_v_dist2(sources[1], targets[1], 3);
  const Vector from = Point(sources[1 - pivot]) - Point(sources[pivot]);
  const Vector to = Point(targets[1 - pivot]) - Point(targets[pivot]);
  if (!Normal(from).isValid() || !Normal(to).isValid()) return false;
  krLinear::AffineMatrix map;
  map.translate(Vector(sources[pivot])).rotate(Normal(from), Normal(to));
  if (!noScale) map.scale(to.length() / from.length());
  krNQ::transform(map.translate(-Vector(sources[pivot])), curve);
  return true;
}

// The cubic with a knot at each parameter; the one at the start is free if nothing is asked there.
OwnedSpline periodicThrough(const kr::vector<Point>& moves, const double* params, int dim,
                            const Interval& domain) {
  constexpr int kDegree = 3;
  std::set<double> breaks(params, params + moves.size());
  breaks.insert(domain.t0);
  breaks.erase(domain.t1);  // where the start comes again
  const std::vector<double> period(breaks.begin(), breaks.end());
  const int spans = int(period.size());
  std::vector<double> knots;
  for (int i = 1 - kDegree; i < spans + kDegree; ++i) {
    const int turns = int(std::floor(double(i) / spans));
    knots.push_back(period[i - turns * spans] + turns * domain.length());
  }
  OwnedSpline spline(nq_bs_array(kDegree, spans, knots.data(), dim));
  if (!spline) return {};
  nq_set_form_bs_value(spline, 2);
  CurveSystem system(spline, 2);
  for (int k = 0; k < moves.size(); ++k) system.require(params[k], 0, moves[k].asVector());
  if (system.freePoints() > 0) system.wishUnchanged(1);
  if (!system.solve()) return {};
  return spline;
}

OwnedSpline polynomialThrough(const kr::vector<Point>& moves, const double* params, int dim,
                              const Interval& domain) {
  OwnedSpline spline(nq_Bez_get(moves.size() - 1, 0, 0, dim));
  nq_bs_chv_ln(spline, domain.t0, domain.t1);
  CurveSystem system(spline);
  for (int k = 0; k < moves.size(); ++k) system.require(params[k], 0, moves[k].asVector());
  if (system.freePoints() > 0 || !system.solve()) return {};
  return spline;
}

// Gives the curve the knots that it needs to hold the displacement. The sum is then fitted, since
// adding control points goes wrong where only one of the two is clamped or rational.
bool makeRoom(nq_spline* curve, const nq_spline* displacement) {
  const OwnedSpline alike(nq_bs_copy(displacement));
  // A lower degree follows within the kernel's tolerance; let that be the same share of any size.
  constexpr double kShare = 1e-4;
  const double origin[3] = {};
  const double size = std::ranges::max(nqv::controlPoints(alike), {}, &Vector::length2).length();
  if (size > 0) nq_scale(alike, origin, NQ_tol_dist / kShare / size);
  if (nq_set_deg_bs(alike, curve->deg) != 0) return false;
  int multiplicity = 0;
  for (const nq_cnd* node = alike->first->next; node->kn != alike->end->kn; node = node->next) {
    ++multiplicity;
    if (node->kn != node->next->kn) nq_bs_add_kn(*node->kn, std::exchange(multiplicity, 0), curve);
  }
  return true;
}

}  // namespace

bool curveStretch(nq_spline* curve, int n, Triples sources, Triples targets, const double* params,
                  bool rigid, bool noScale) {
  if (!nqv::isSound(curve) || n < 1) return false;
  if (rigid && n == 2) return turnAndScale(curve, sources, targets, noScale);

  kr::vector<Point> moves;
  for (int k = 0; k < n; ++k) moves.append(Point(targets[k]) - Vector(sources[k]));
  const int form = nq_get_form_bs(curve);
  const Interval domain = nqv::domainOf(curve);
  const OwnedSpline displacement = form ? periodicThrough(moves, params, curve->dim, domain)
                                        : polynomialThrough(moves, params, curve->dim, domain);
  const OwnedSpline work(nq_bs_copy(curve));
  const auto moved = [&](double t) {
    return nqv::pointAt(curve, t) + nqv::pointAt(displacement, t);
  };
  const std::span<const double> places(params, n);
  if (!displacement || !makeRoom(work, displacement)) return false;
  if (nqv::pointCount(work) < n)  // one for each target, however little they move
    for (double t : places) nq_bs_add_kn(t, 1, work);
  if (!fitToCurve(work, form, moved, places)) return false;
  return nq_bs_transfer(work, curve) == 0;
}

}  // namespace krModeling
