/*
 * Computes the sections of a tube, with their derivatives, along one smooth stretch of its curve.
 * Each evaluation takes a moving frame from the strip's edge, adds radius and lean and, once an
 * end has been moved, fits corrections that bring the section back onto the tube. The foot search
 * uses the bare frame, since the correction calls it and would otherwise recurse. Turns have to be
 * set before leans, and leans before moves, as each is worked out from the sections that the
 * former leave.
 */
#include "modeldefn/fillet/tube/TubePath.h"

#include "modeldefn/fillet/records/Laws.h"
#include "nq/nq_surface.h"

namespace msf {

TubePath::TubePath(krNQ::OwnedSurface strip, double radius, const nq_spline* radius_law,
                   Interval whole)
    : m_strip(std::move(strip)), m_radius(radius), m_law(radius_law), m_whole(whole) {}

std::optional<TubePath::Frame> TubePath::frameAt(double t) const {
  const SurfaceDomain domain = surfaceDomainOf(m_strip);
  const double uv[] = {domain.u.clamp(t), domain.v.t0};
  const auto S = evalSurface(m_strip, uv, 2);
  if (!S) return std::nullopt;
  Frame f;
  f.t = uv[0];
  f.P = S->P;
  f.dP = f.T = S->Su;
  f.d2P = S->Suu;
  f.speed = S->Su.length();
  if (!makeUnit(f.T)) return std::nullopt;
  Vector B = across(S->Sv, f.T);
  const double width = B.length();
  if (!makeUnit(B)) return std::nullopt;
  f.r = m_radius;
  f.dr = 0;
  if (m_law) {
    const auto law = evalLaw(m_law, f.t, m_whole);
    if (!law) return std::nullopt;
    f.r = law->value.x;
    f.dr = law->slope.x;
  }
  if (!(f.r > 0) || !std::isfinite(f.r)) return std::nullopt;

  // A unit vector changes by the derivative of the unscaled vector, less the part along itself,
  // divided by the unscaled length. This gives dT from Su, and dB from the part of Sv across T.
  f.dT = across(S->Suu, f.T) / f.speed;
  const Vector dB =
      across(S->Suv - (S->Suv * f.T + S->Sv * f.dT) * f.T - (S->Sv * f.T) * f.dT, B) / width;
  // Counted from the start of the whole curve, not of this stretch, so that neighbours with the
  // same rate agree at their joint: at t = 4 of a curve from 0, both have gained 4 times the rate.
  const double angle = m_turn + m_turnRate * (f.t - m_whole.t0);
  const double c = std::cos(angle), s = std::sin(angle);
  f.X = c * B + s * cross(f.T, B);
  f.Y = cross(f.T, f.X);
  f.dX = c * dB + s * (cross(f.dT, B) + cross(f.T, dB)) + m_turnRate * f.Y;
  f.dY = cross(f.dT, f.X) + cross(f.T, f.dX);
  return f;
}

std::optional<TubePath::Place> TubePath::at(double t) const {
  const auto f = frameAt(t);
  if (!f) return std::nullopt;
  const double share = domain().fractionOf(f->t), dShare = 1 / domain().length();
  const Lean &start = m_leans[0], &end = m_leans[1];
  const Lean lean{Interval{start.x, end.x}.at(share), Interval{start.y, end.y}.at(share)};
  const Lean dLean{dShare * (end.x - start.x), dShare * (end.y - start.y)};
  // The slopes follow by the product rule. offTube is estimated as curvature times lean squared
  // over 2, how far a tangent leaves a bend: a lean of 2 at curvature 0.1 gives 0.2.
  Place place{f->t,
              {f->P, f->r * f->X + lean.x * f->T, f->r * f->Y + lean.y * f->T},
              {f->dP, f->dr * f->X + f->r * f->dX + dLean.x * f->T + lean.x * f->dT,
               f->dr * f->Y + f->r * f->dY + dLean.y * f->T + lean.y * f->dT},
              f->T,
              f->X,
              f->Y,
              f->r,
              f->dT.length() / f->speed * (lean.x * lean.x + lean.y * lean.y) / 2};
  if (m_round) correct(place);
  return place;
}

void TubePath::correct(Place& place) const {
  const double share = domain().fractionOf(place.t);
  std::vector<Vector> missing, outwards;
  for (size_t k = 0; k < m_round->angles().size(); ++k) {
    const double angle = m_round->angles()[k];
    const Vector spoke = std::cos(angle) * place.section.X + std::sin(angle) * place.section.Y;
    Vector move;
    if (!m_moves[0].empty()) move += (1 - share) * m_moves[0][k];
    if (!m_moves[1].empty()) move += share * m_moves[1][k];
    // The end moves fade linearly along the path. What height remains above the tube after them is
    // then taken off along the outward direction.
    const auto foot = footOf(place.section.centre + spoke + move,
                             place.t + spoke * place.T / place.slope.centre.length());
    missing.push_back(foot ? move - foot->height * foot->out : Vector(NAN, NAN, NAN));
    outwards.push_back(foot ? foot->out : Vector());
  }
  RoundFit::Result fit = m_round->fit(missing);
  place.offTube = 0;
  for (size_t k = 0; k < outwards.size(); ++k) {
    // Only the part of a miss along the outward direction counts, because sliding along the tube
    // does not leave it.
    const double off = std::abs(fit.misses[k] * outwards[k]);
    if (!(off <= place.offTube)) place.offTube = off;
  }
  place.corrections = std::move(fit.points);
}

std::optional<TubePath::Foot> TubePath::footOf(const Vector& P, double from) const {
  constexpr int kSteps = 100;
  double t = from;
  for (int i = 0; i < kSteps; ++i) {
    const auto f = frameAt(t);
    if (!f) return std::nullopt;
    // The frame is clamped to the domain, so beyond an end the curve is continued along its last
    // velocity, without bend.
    const Vector way = P - f->P - (t - f->t) * f->dP;
    const double bend = t == f->t ? way * f->d2P : 0;
    const double speed2 = f->speed * f->speed;
    // From beyond the bend's centre a whole Newton step would lead to the farthest place.
    const double step = way * f->dP / std::max(speed2 - bend, speed2 / 4);
    t += step;
    if (std::abs(step) * f->speed < kSamePlace * f->r)
      return Foot{t, unit(way), way.length() - f->r};
  }
  return std::nullopt;
}

// Setting the round switches on the correction for the whole path, even if its other end has no
// moves. There must be one move for each angle, as they are read by the same index.
void TubePath::moveEnd(int end, const RoundFit& round, std::vector<Vector> moves) {
  m_round = &round;
  m_moves[end] = std::move(moves);
}

void TubePath::turn(double radians, double rate) {
  m_turn += radians;
  m_turnRate += rate;
}

bool TubePath::endInPlane(int end, const Vector& N) {
  const auto place = atEnd(end);
  if (!place || std::abs(place->T * N) < NQ_tol_mach10) return false;
  // Solves (r X + x T) * N = 0 for the lean x, and likewise for Y. With radius 2 and both T * N
  // and X * N at 0.707, x is -2. A later turn would change X and Y and take the section out of the
  // plane.
  const double reach = -place->radius / (place->T * N);
  m_leans[end] = {reach * (place->outX * N), reach * (place->outY * N)};
  return true;
}

}  // namespace msf
