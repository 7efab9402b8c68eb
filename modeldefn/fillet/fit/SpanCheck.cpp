// Measures a fit span by span. For each section the nearest point of the fillet's edge is found by
// a few Newton steps from the section's own parameter, on curves in the power basis, and position,
// normal and curvature are compared there. This is most of the work of a fit, hence the care for
// speed.

#include "modeldefn/fillet/fit/SpanCheck.h"

#include <limits>

#include "modeldefn/fillet/fit/SectionSpline.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

constexpr double kCosOneDegree = 0.9998476951563913;
constexpr int kFootSteps = 12;  // from the section's own parameter two or three are usual

// The angle at b, counted from one degree on.
double turnAt(const Vector& a, const Vector& b, const Vector& c) {
  Vector in = b - a, out = c - b;
  if (!makeUnit(in, NQ_tol_dist) || !makeUnit(out, NQ_tol_dist) || in * out >= kCosOneDegree)
    return 0;
  return in * out < -kCosOneDegree ? std::numbers::pi : std::acos(in * out);
}

// The Gauss-Newton method, which is quick for a point near the curve. Nothing when it does not
// settle; it stops with the first step that leaves the span.
std::optional<double> footNear(const PowerCurve& curve, double s, const Vector& target) {
  for (int step = 0; step < kFootSteps; ++step) {
    const auto [P, D] = curve.pointAndDerivative(s);
    const double ahead = (target - P) * D, speed2 = D.length2();
    if (!(speed2 > 0)) break;
    s += ahead / speed2;
    if (ahead * ahead < NQ_tol_dist2 * speed2) return std::clamp(s, 0.0, 1.0);
    if (s < 0 || s > 1) return s;
  }
  return std::nullopt;
}

}  // namespace

// The k-th coefficient is the k-th forward difference of the points, times n over k.
template <class Points>
void PowerCurve::setFromBezier(int degree, Points point) {
  std::vector<Vector>& c = m_coefficients;
  c.resize(degree + 1);
  for (int j = 0; j <= degree; ++j) c[j] = point(j);
  for (int k = 1; k <= degree; ++k)
    for (int j = degree; j >= k; --j) c[j] = double(degree - k + 1) / k * (c[j] - c[j - 1]);
}

Vector PowerCurve::point(double s) const {
  Vector P = m_coefficients.back();
  for (size_t k = m_coefficients.size() - 1; k-- > 0;) P = s * P + m_coefficients[k];
  return P;
}

std::pair<Vector, Vector> PowerCurve::pointAndDerivative(double s) const {
  Vector P = m_coefficients.back(), D;
  for (size_t k = m_coefficients.size() - 1; k-- > 0;) {
    D = s * D + P;
    P = s * P + m_coefficients[k];
  }
  return {P, D};
}

void Deviation::raiseTo(const Deviation& other) {
  position = std::max(position, other.position);
  normal = std::max(normal, other.normal);
  tangent = std::max(tangent, other.tangent);
  crossing = std::max(crossing, other.crossing);
  curvature = std::max(curvature, other.curvature);
}

void SpanCheck::load(nq_spline* S) {
  m_count = 0;
  for (nq_cnd* node = S->first; node != S->end; node = node->next) {
    if (node->kn == node->next->kn) continue;
    if (m_count == int(m_spans.size())) m_spans.emplace_back();
    Span& span = m_spans[m_count++];
    span.range = {*node->kn, *node->next->kn};
    S->cur = node;
    span.bezier.reset(nq_bs_sp_to_Bez(S, span.bezier.release()));
    span.net.clear();
    for (const nq_cnd* point = span.bezier->first; point; point = point->next)
      span.net.push_back(point->crd);
    const std::vector<Probe>& probes = m_sections.probes;
    span.contacts.resize(probes.size());
    for (size_t k = 0; k < probes.size(); ++k)
      span.contacts[k].setFromBezier(S->deg, [&](int j) { return probes[k].point(span.net[j]); });
    for (int side : {0, 1})
      span.crossings[side].setFromBezier(S->deg,
                                         [&](int j) { return probes[side].across(span.net[j]); });
  }
}

krNQ::OwnedSpline SpanCheck::boundaryOf(const Span& span, int side) const {
  krNQ::OwnedSpline boundary(nq_Bez_get(span.bezier->deg, 0, 0, 3));
  *boundary->first->kn = span.range.t0;
  *boundary->end->kn = span.range.t1;
  nq_cnd* point = boundary->first;
  for (const double* section : span.net) {
    store(m_sections.probes[side].point(section), point->crd);
    point = point->next;
  }
  return boundary;
}

double SpanCheck::travel(int span) const {
  const double *start = m_spans[span].net.front(), *end = m_spans[span].net.back();
  const int far = m_sections.nd - 3;
  return std::max(nq_v_dist(start, end, 3), nq_v_dist(start + far, end + far, 3));
}

// The foot of the perpendicular on the span or else on a neighbour. Where there is none, as
// outside a corner, the nearest end serves, so that no section goes unmeasured.
SpanCheck::Foot SpanCheck::zs_msf_fit_xse_foot(int span, int i, int side,
                                               const Vector& target) const {
  const Span* near = &m_spans[span];
  auto s = footNear(near->contacts[side], near->range.fractionOf(m_sections.u[i]), target);
  if (s && *s < 0 && span > 0)
    s = footNear((--near)->contacts[side], 1, target);
  else if (s && *s > 1 && span + 1 < m_count)
    s = footNear((++near)->contacts[side], 0, target);
  if (s && *s >= 0 && *s <= 1) return {near, *s};

  Foot nearest{&m_spans[span], m_spans[span].range.fractionOf(m_sections.u[i])};
  double least = std::numeric_limits<double>::infinity();
  for (int j : {span, span - 1, span + 1}) {
    if (j < 0 || j >= m_count) continue;
    const Span& candidate = m_spans[j];
    const krNQ::OwnedSpline boundary = boundaryOf(candidate, side);
    double t = candidate.range.clamp(m_sections.u[i]), P[3], D[3];
    if (rma_clspt_crv(boundary, Triple(target), kFootSteps, &t) != 0 &&
        rma_clspt_crv(boundary, Triple(target), 0, &t) != 0)
      continue;
    const Foot foot{&candidate, candidate.range.fractionOf(t)};
    if (candidate.range.t0 + NQ_tol_knot < t && t < candidate.range.t1 - NQ_tol_knot) return foot;
    nq_eval1_1(t, boundary, P, D);
    const Vector offset = target - Vector(P);
    if (std::abs(offset * unit(Vector(D))) < NQ_tol_dist) return foot;
    if (offset.length() >= least) continue;
    least = offset.length();
    nearest = foot;
  }
  return nearest;
}

Deviation SpanCheck::zs_msf_fit_xse_dev(int span, int i, int side) const {
  const Vector target = m_sections.probes[side].point(m_sections.vectors[i]);
  const Foot foot = zs_msf_fit_xse_foot(span, i, side, target);
  const auto [P, along] = foot.span->contacts[side].pointAndDerivative(foot.s);
  const Vector offset = target - P;
  const Vector& N = m_sections.normals[side][i];
  Deviation deviation;
  deviation.position =
      m_sections.dev_normal && N != Vector() ? std::abs(offset * N) : offset.length();
  // Inside a tight bend other lines may run back, so they are measured from the same section.
  for (size_t far = m_sections.profile_mode ? 1 : 2; far < m_sections.probes.size(); ++far) {
    const auto [Q, D] = foot.span->contacts[far].pointAndDerivative(foot.s);
    const Vector miss = across(m_sections.probes[far].point(m_sections.vectors[i]) - Q, unit(D));
    deviation.position = std::max(deviation.position, m_sections.free_shares[i] * miss.length());
  }
  if (!m_sections.meets_normals) return deviation;
  // A contact that stands still and a section that is a point have no direction and no normal.
  const Vector crossing = foot.span->crossings[side].point(foot.s), W = cross(along, crossing);
  const double speed = along.length(), width = crossing.length();
  if (speed > NQ_tol_dist) deviation.tangent = std::abs(along * N) / speed;
  if (width > NQ_tol_dist) deviation.crossing = std::abs(crossing * N) / width;
  if (std::min(speed, width) <= NQ_tol_dist || W.length() <= NQ_tol_mach10 * speed * width)
    return deviation;
  deviation.normal = std::sqrt(cross(W, N).length2() / W.length2());
  if (double k; !m_sections.curvatures[side].empty() &&
                zs_msf_bs_zs_srf_kN_ortho_rail(foot.span->bezier, foot.span->range.at(foot.s), side,
                                               Triple(N), &k) == 0)
    deviation.curvature = std::abs(k - m_sections.curvatures[side][i]);
  return deviation;
}

// A cell's far corner lies on the wrong side of its leg along the rail.
bool SpanCheck::folds(const Span& span) const {
  for (size_t j = 0; j + 1 < span.net.size(); ++j)
    for (int k = 0; k + 2 < m_sections.nd / 3; ++k) {
      const Vector corner = pointOf(span.net[j], k);
      Vector along = pointOf(span.net[j + 1], k) - corner;
      Vector sideways = pointOf(span.net[j], k + 1) - corner;
      if (!makeUnit(along, NQ_tol_dist) || !makeUnit(sideways, NQ_tol_dist) ||
          std::abs(along * sideways) > kCosOneDegree)
        continue;
      if ((pointOf(span.net[j + 1], k + 1) - corner) * unit(across(sideways, along)) < -NQ_tol_dist)
        return true;
    }
  return false;
}

// A row of the net turns 15 degrees more than as many of the sections.
bool SpanCheck::wiggles(const Span& span, int first, int last) const {
  const int degree = int(span.net.size()) - 1, step = (last - first + 1) / degree;
  for (int k = 0; k + 1 < m_sections.nd / 3; ++k) {
    const auto data = [&](int j) {
      return pointOf(m_sections.vectors[j == degree ? last : first + j * step], k);
    };
    const auto net = [&](int j) { return pointOf(span.net[j], k); };
    double excess = 0;
    for (int j = 1; j < degree; ++j) {
      excess += turnAt(net(j - 1), net(j), net(j + 1)) - turnAt(data(j - 1), data(j), data(j + 1));
      if (excess > 15 * kDegree) return true;
    }
  }
  return false;
}

SpanVerdict SpanCheck::zs_msf_fit_span_check(int span, bool early) const {
  const Span& own = m_spans[span];
  const double* u = m_sections.u.data();
  const int first = int(std::lower_bound(u + m_first, u + m_last + 1, own.range.t0) - u);
  const int last = int(std::upper_bound(u + first, u + m_last + 1, own.range.t1) - u) - 1;
  const int sides = m_sections.profile_mode ? 1 : 2;
  SpanVerdict verdict;
  verdict.sections = last - first + 1;
  if (verdict.sections == 0) return verdict;
  for (int i = first; i <= last; ++i)
    for (int side = 0; side < sides; ++side)
      if (m_sections.liesOn(i, side))
        verdict.sides[side].raiseTo(zs_msf_fit_xse_dev(span, i, side));
  for (const Deviation& side : verdict.sides)
    if (side.position > m_distTol || side.normal > m_angleTol) verdict.good = false;
  // More spans would not bring the surface to these, so they do not make it bad.
  const std::vector<int>& misfits = m_sections.misfits;
  for (auto i = std::ranges::lower_bound(misfits, first); i != misfits.end() && *i <= last; ++i)
    for (int side = 0; side < sides; ++side)
      verdict.sides[side].raiseTo({.position = zs_msf_fit_xse_dev(span, *i, side).position});
  if (verdict.good && early)
    verdict.good =
        !folds(own) && !(own.bezier->deg < verdict.sections && wiggles(own, first, last));
  return verdict;
}

}  // namespace msf
