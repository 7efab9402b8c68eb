#include "modeldefn/nqvalues/Geometry.h"

#include "krNQ/SplineBasis.h"

namespace nqv {

std::vector<double> Interval::divide(int steps) const {
  std::vector<double> values(steps + 1);
  for (int i = 0; i <= steps; ++i) values[i] = at(i, steps);
  return values;
}

std::vector<double> divideSpans(std::span<const double> breaks, int steps) {
  std::vector<double> values{breaks.front()};
  for (size_t span = 1; span < breaks.size(); ++span)
    for (int i = 1; i <= steps; ++i)
      values.push_back(Interval{breaks[span - 1], breaks[span]}.at(i, steps));
  return values;
}

Interval domainOf(const nq_ob* curve) {
  double d[4] = {};  // as many as any object has
  nq_domain(curve, d);
  return {d[0], d[1]};
}

Vec pointAt(const nq_ob* curve, double t) {
  double P[3] = {};
  nq_eval1_0(t, curve, P);
  return Vec(P);
}

CurvePoint evaluate(const nq_ob* curve, double t) {
  double P[3] = {}, D[3] = {};
  nq_eval1_1(t, curve, P, D);
  return {Vec(P), Vec(D)};
}

double besideStandstill(const nq_ob* curve, double t) {
  const auto derivativeAt = [&](double at) { return evaluate(curve, at).derivative; };
  return besideStandstill(domainOf(curve), t, derivativeAt);
}

OwnedSpline lineFromStandstill(const nq_spline* curve, double t) {
  const double beside = besideStandstill(curve, t);
  const Vec P = pointAt(curve, t), way = unit(evaluate(curve, beside).derivative);
  if (beside == t || way == Vec()) return {};
  return OwnedSpline(nq_bs_line_t2pt(t - 1, t + 1, Triple(P - way), Triple(P + way), curve->dim));
}

double closestParameter(const nq_ob* curve, const Vec& point) {
  double P[3], t = 0;
  store(point, P);
  return rma_clspt_crv(curve, P, 0, &t) == 0 ? t : domainOf(curve).t0;
}

bool isSound(const nq_spline* spline) {
  return spline && spline->first && spline->dim <= 3 && domainOf(spline).length() > 0 &&
         std::ranges::all_of(controlPoints(spline), isFinite);
}

std::vector<Vec> controlPoints(const nq_spline* spline) {
  std::vector<Vec> points;
  points.reserve(pointCount(spline));
  for (const nq_cnd* node = spline->first; node; node = node->next) {
    Vec& point = points.emplace_back();
    for (int c = 0; c < std::min(spline->dim, 3); ++c) point[c] = node->crd[c];
  }
  return points;
}

void setControlPoints(nq_spline* spline, std::span<const Vec> points) {
  nq_cnd* node = spline->first;
  for (size_t i = 0; node && i < points.size(); ++i, node = node->next)
    for (int c = 0; c < std::min(spline->dim, 3); ++c) node->crd[c] = points[i][c];
  nq_boxdel(spline);
  nq_set_form_bs_invalid(spline);
}

double polygonLength(std::span<const Vec> polygon) {
  double length = 0;
  for (size_t i = 1; i < polygon.size(); ++i) length += (polygon[i] - polygon[i - 1]).length();
  return length;
}

std::vector<double> breaksOf(const nq_spline* spline) {
  std::vector<double> breaks{*spline->first->kn};
  for (const nq_cnd* node = spline->first; node != spline->end; node = node->next)
    if (node->kn != node->next->kn) breaks.push_back(*node->next->kn);
  return breaks;
}

OwnedSpline copyOnUnitInterval(const nq_spline* spline) {
  OwnedSpline copy(nq_bs_copy(spline));
  nq_bs_chv_ln01(copy);
  return copy;
}

OwnedSpline uniformSpline(int degree, int spans, const Interval& domain) {
  OwnedSpline spline(
      nq_bld_bs(3, nullptr, nullptr, 0, std::max(degree, 1), std::max(spans, 1), false));
  nq_bs_chv_ln(spline, domain.t0, domain.t1);
  return spline;
}

// A control point of s^k is its blossom at the point's knots: their k-th elementary symmetric
// function over the number of its terms.
void addPolynomial(nq_spline* spline, std::initializer_list<Vec> coefficients) {
  const krNQ::SplineBasis basis(spline);
  const Interval domain = domainOf(spline);
  std::vector<Vec> points = controlPoints(spline);
  std::vector<double> symmetric;
  for (int i = 0; i < basis.count(); ++i) {
    symmetric.assign(coefficients.size(), 0);
    symmetric[0] = 1;
    for (int j = 0; j < basis.degree(); ++j)
      for (size_t k = symmetric.size() - 1; k > 0; --k)
        symmetric[k] += domain.fractionOf(basis.knot(i - j)) * symmetric[k - 1];
    int k = 0;
    for (const Vec& coefficient : coefficients) {
      points[i] += symmetric[k] / nq_binom(basis.degree(), k) * coefficient;
      ++k;
    }
  }
  setControlPoints(spline, points);
}

SurfaceDomain surfaceDomainOf(const nq_ob* surfaceOrFace) {
  double d[4] = {};
  nq_domain(surfaceOrFace, d);
  return {{d[0], d[2]}, {d[1], d[3]}};
}

Interval domainOf(const nq_surface* surface, int dir) {
  const SurfaceDomain domain = surfaceDomainOf(surface);
  return dir == 0 ? domain.u : domain.v;
}

void setDomain(nq_surface* surface, const Interval& u, const Interval& v) {
  nq_srf_chv_lnu(surface, u.t0, u.t1);
  nq_srf_chv_lnv(surface, v.t0, v.t1);
}

namespace {

// The kernel's status.
int evaluateTo(SurfacePoint& S, const nq_ob* surface, double u, double v, int order) {
  Triple d[6];
  const int status = order == 0   ? nq_eval2_0(u, v, surface, d[0])
                     : order == 1 ? nq_eval2_1(u, v, surface, d[0], d[1], d[2])
                                  : nq_eval2_2(u, v, surface, d[0], d[1], d[2], d[3], d[4], d[5]);
  S = {Vec(d[0].xyz), Vec(d[1].xyz), Vec(d[2].xyz), Vec(d[3].xyz), Vec(d[4].xyz), Vec(d[5].xyz)};
  return status;
}

}  // namespace

std::optional<SurfacePoint> evalSurface(const nq_ob* surfaceOrFace, const double* uv, int order) {
  SurfacePoint S;
  if (evaluateTo(S, surfaceOrFace, uv[0], uv[1], order) != 0) return std::nullopt;
  return S;
}

bool SurfacePoint::stepFor(const Vec& V, double* duv) const {
  return nq_slv_2x2(Su * Su, Su * Sv, Su * Sv, Sv * Sv, V * Su, V * Sv, &duv[0], &duv[1]);
}

std::optional<double> SurfacePoint::normalCurvature(const Vec& V, const Vec& Nref) const {
  Vec N = cross(unit(Su), unit(Sv));
  double duv[2];
  if (!makeUnit(N) || !stepFor(unit(V), duv)) return std::nullopt;
  const double length2 = along(duv[0], duv[1]).length2();
  if (!(length2 >= NQ_tol_mach10)) return std::nullopt;
  return (N * Nref < 0 ? -1 : 1) * (N * bend(duv, duv)) / length2;
}

Vec withinSeams(const nq_surface* surface, Vec place) {
  const int forms[] = {surface->formu, surface->formv};
  for (int dir : {0, 1}) {
    if (forms[dir] <= 0) continue;
    const Interval domain = domainOf(surface, dir);
    if (std::abs(domain.clamp(place[dir]) - place[dir]) > NQ_tol_knot)
      place[dir] -= std::floor(domain.fractionOf(place[dir])) * domain.length();
  }
  return place;
}

Vec pointAt(const nq_surface* surface, double u, double v) {
  double P[3] = {};
  const Vec place = withinSeams(surface, {u, v, 0});
  nq_eval2_0(place.x, place.y, surface, P);
  return Vec(P);
}

SurfacePoint evaluate(const nq_surface* surface, double u, double v, int order) {
  SurfacePoint S;
  const Vec place = withinSeams(surface, {u, v, 0});
  evaluateTo(S, surface, place.x, place.y, order);
  return S;
}

Vec besidePole(const nq_surface* surface, Vec place, const Vec& Su, const Vec& Sv) {
  constexpr double kPinched = 1e-6;     // of the other partial's length
  constexpr double kBesidePole = 1e-4;  // of the domain; directions are off by about as much
  const auto moveInside = [&](int dir) {
    place[dir] = std::lerp(place[dir], domainOf(surface, dir).at(0.5), kBesidePole);
  };
  const auto isPinched = [](const Vec& S, const Vec& other) {
    return S.length() <= kPinched * other.length();
  };
  const bool uIsPinched = isPinched(Su, Sv), vIsPinched = isPinched(Sv, Su);
  if (uIsPinched) moveInside(1);
  if (vIsPinched) moveInside(0);
  if (uIsPinched == vIsPinched) return place;
  // From an edge without handles the other parameter leads nowhere.
  const SurfacePoint S = evaluate(surface, place.x, place.y, 1);
  if (isPinched(S.Su, S.Sv)) moveInside(0);
  if (isPinched(S.Sv, S.Su)) moveInside(1);
  return place;
}

// Where a pole is one but for rounding, as in many files, the normal is that of the rounding.
Vec normalAt(const nq_surface* surface, double u, double v) {
  constexpr double kSameNormal = 0.99;  // a cosine; no surface turns so far beside a pole
  double P[3], Su[3], Sv[3], N[3] = {}, beside[3] = {};
  const Vec place = withinSeams(surface, {u, v, 0});
  nq_eval2_1normal(place.x, place.y, surface, 1, P, Su, Sv, N);
  const Vec inside = besidePole(surface, place, Vec(Su), Vec(Sv));
  if (inside == place || Vec(N) == Vec()) return Vec(N);
  nq_eval2_0normal(inside.x, inside.y, surface, 1, P, beside);
  return Vec(N) * Vec(beside) < kSameNormal ? Vec(beside) : Vec(N);
}

bool isSound(const nq_surface* surface) {
  return surface && surface->first && surface->dim == 3 && domainOf(surface, 0).length() > 0 &&
         domainOf(surface, 1).length() > 0 &&
         std::ranges::all_of(ControlNet(surface).points(), isFinite);
}

OwnedSurface copyOnUnitSquare(const nq_surface* surface) {
  OwnedSurface copy(nq_srf_copy(surface));
  setDomain(copy, {}, {});
  return copy;
}

void reclassify(nq_surface* surface) {
  nq_boxdel(surface);
  nq_set_poleuv(surface);
  nq_set_formuv(surface);
}

ControlNet::ControlNet(const nq_surface* surface)
    : m_count{surface->degu + surface->nsu, surface->degv + surface->nsv},
      m_rational(surface->ratu || surface->ratv) {
  m_points.reserve(size_t(m_count[0]) * m_count[1]);
  for (const nq_snd* column = surface->first; column; column = column->nu)
    for (const nq_snd* node = column; node; node = node->nv) m_points.push_back(node->crd);
}

double* ControlNet::inRow(int edge, int depth, int k) const {
  switch (edge) {
    case 0:
      return at(k, depth);
    case 1:
      return at(m_count[0] - 1 - depth, k);
    case 2:
      return at(k, m_count[1] - 1 - depth);
    default:
      return at(depth, k);
  }
}

std::vector<Vec> ControlNet::points() const {
  return std::vector<Vec>(m_points.begin(), m_points.end());
}

void ControlNet::setPoints(std::span<const Vec> points) const {
  for (size_t i = 0; i < m_points.size(); ++i) store(points[i], m_points[i]);
}

std::vector<double> flatten(std::span<const Vec> points) {
  std::vector<double> numbers(3 * points.size());
  for (size_t i = 0; i < points.size(); ++i) store(points[i], &numbers[3 * i]);
  return numbers;
}

std::vector<Vec> unflatten(std::span<const double> numbers) {
  std::vector<Vec> points(numbers.size() / 3);
  for (size_t i = 0; i < points.size(); ++i) points[i] = Vec(&numbers[3 * i]);
  return points;
}

}  // namespace nqv
