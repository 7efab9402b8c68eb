#include "modeldefn/fillet/tube/TubePath.h"

#include "modeldefn/fillet/records/Laws.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// A bare curve has no normal, so each stretch becomes the edge of a narrow strip that does not
// twist, and the circle is carried along beside that.

namespace msf {
namespace {

constexpr double kStripWidth = 0.05;  // of the stretch's length
// As a share of the velocity; 0.06 degrees of direction. A spline with smooth sections would swing
// about such a place.
constexpr double kJump = 1e-3;

bool velocityJumps(const nq_spline* curve, double t) {
  Triple before, behind;
  double* const D[] = {before, behind};
  nq_eval1_n(t, curve, -1, 1, nullptr, D);
  nq_eval1_n(t, curve, 1, 1, nullptr, D + 1);
  return nq_v_dist(before, behind, 3) > kJump * std::max(nq_v_len(before, 3), nq_v_len(behind, 3));
}

std::vector<krNQ::OwnedSpline> smoothStretches(const nq_spline* curve) {
  std::vector<krNQ::OwnedSpline> stretches;
  krNQ::OwnedSpline rest(nq_bs_copy(curve));
  for (const nq_cnd* node = curve->first->next; node != curve->end; node = node->next) {
    if (node->kn == node->prev->kn || !velocityJumps(curve, *node->kn)) continue;
    krNQ::OwnedSpline part(nq_bs_div(*node->kn, rest));
    if (!part) continue;
    nq_bs_unlink(part);
    stretches.push_back(std::move(part));
  }
  stretches.push_back(std::move(rest));
  return stretches;
}

// At the joint of two paths.
struct Joint {
  TubePath::Place end, start;

  bool isCorner() const { return end.T * start.T <= NQ_tol_parall; }
  // Normal to the plane half way between both directions; zero when the curve turns right back.
  Vector mirror() const { return unit(end.T + start.T); }
  // By how much the circle behind the joint has to turn to go on from the one before it.
  double turn() const {
    const Vector X = end.outX - 2 * (end.outX * mirror()) * mirror();
    return std::atan2(X * start.outY, X * start.outX);
  }
};

// Nothing when the paths don't meet.
std::optional<Joint> jointOf(const TubePath& a, const TubePath& b, double tol) {
  const auto end = a.atEnd(1), start = b.atEnd(0);
  if (!end || !start || distance(end->section.centre, start->section.centre) > tol)
    return std::nullopt;
  return Joint{*end, *start};
}

}  // namespace

TubePath::TubePath(krNQ::OwnedSurface strip, double radius, const nq_spline* radius_law,
                   Interval whole)
    : m_strip(std::move(strip)), m_radius(radius), m_law(radius_law), m_whole(whole) {}

std::optional<TubePath::Place> TubePath::at(double t) const {
  const SurfaceDomain domain = surfaceDomainOf(m_strip);
  const double uv[] = {domain.u.clamp(t), domain.v.lo};
  const auto S = evalSurface(m_strip, uv, 2);
  if (!S) return std::nullopt;
  Vector T = S->Su;
  const double speed = T.length();
  if (!makeUnit(T)) return std::nullopt;
  Vector B = across(S->Sv, T);
  const double width = B.length();
  if (!makeUnit(B)) return std::nullopt;
  double r = m_radius, dr = 0;
  if (m_law) {
    const auto law = evalLaw(m_law, t, m_whole);
    if (!law) return std::nullopt;
    r = law->value.x;
    dr = law->slope.x;
  }
  if (!(r > 0) || !std::isfinite(r)) return std::nullopt;

  const Vector dT = across(S->Suu, T) / speed;
  const Vector dB = across(S->Suv - (S->Suv * T + S->Sv * dT) * T - (S->Sv * T) * dT, B) / width;
  const double angle = m_turn + m_turnRate * (uv[0] - m_whole.lo);
  const double c = std::cos(angle), s = std::sin(angle);
  const Vector X = c * B + s * cross(T, B), Y = cross(T, X);
  const Vector dX = c * dB + s * (cross(dT, B) + cross(T, dB)) + m_turnRate * Y;
  const Vector dY = cross(dT, X) + cross(T, dX);

  const double f = domain.u.fractionOf(uv[0]), df = 1 / domain.u.length();
  const auto leaning = [&](double start, double end) { return Interval{start, end}.at(f); };
  const double leanX = leaning(m_leans[0].x, m_leans[1].x);
  const double leanY = leaning(m_leans[0].y, m_leans[1].y);
  const double dLeanX = df * (m_leans[1].x - m_leans[0].x);
  const double dLeanY = df * (m_leans[1].y - m_leans[0].y);
  if (std::hypot(dLeanX, dLeanY) >= speed) return std::nullopt;
  return Place{
      uv[0],
      {S->P, r * X + leanX * T, r * Y + leanY * T},
      {S->Su, dr * X + r * dX + dLeanX * T + leanX * dT, dr * Y + r * dY + dLeanY * T + leanY * dT},
      T,
      X,
      Y,
      r,
      dT.length() / speed * (leanX * leanX + leanY * leanY) / 2};
}

void TubePath::turn(double radians, double rate) {
  m_turn += radians;
  m_turnRate += rate;
}

bool TubePath::endInPlane(int end, const Vector& N) {
  const auto place = atEnd(end);
  if (!place || std::abs(place->T * N) < NQ_tol_mach10) return false;
  const double reach = -place->radius / (place->T * N);
  m_leans[end] = {reach * (place->outX * N), reach * (place->outY * N)};
  return true;
}

std::vector<TubePath> tubePathsAlong(const nq_spline* curve, const TubeInput& in) {
  const Interval whole = domainOf(curve);
  std::vector<TubePath> paths;
  for (const krNQ::OwnedSpline& stretch : smoothStretches(curve)) {
    const double width = kStripWidth * nq_len_bs(stretch, in.dist_tol, nullptr);
    krNQ::OwnedSurface strip(
        nq_srf_parallel_ruled_srf(stretch, width, in.strip_opts[0], in.strip_opts[1]));
    if (!strip) return {};
    TubePath path(std::move(strip), in.radius, in.radius_law, whole);
    if (!paths.empty()) {
      const auto joint = jointOf(paths.back(), path, in.dist_tol);
      if (!joint) return {};
      path.turn(joint->turn(), 0);
    }
    paths.push_back(std::move(path));
  }
  // Round a closed curve the angle that is left goes evenly over all paths.
  const auto seam = jointOf(paths.back(), paths.front(), in.dist_tol);
  for (TubePath& path : paths)
    if (seam) path.turn(0, -seam->turn() / whole.length());

  for (size_t i = seam ? 0 : 1; i < paths.size(); ++i) {
    TubePath &a = i ? paths[i - 1] : paths.back(), &b = paths[i];
    const auto joint = jointOf(a, b, in.dist_tol);
    if (!joint) return {};
    if (joint->isCorner() &&
        !(a.endInPlane(1, joint->mirror()) && b.endInPlane(0, joint->mirror())))
      return {};
  }
  return paths;
}

}  // namespace msf
