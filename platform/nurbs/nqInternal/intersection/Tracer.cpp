#include "nqInternal/intersection/Tracer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nq/nq_vector.h"
#include "nqInternal/search/NearestPoint.h"

// Marching with a predictor and a corrector. A step goes along the tangent N1 x N0; Newton brings
// it back to both surfaces in the plane across the step; its length follows from how far the
// Hermite cubic between the two places leaves them, as in an adaptive solver of fourth order. A
// step costs about ten evaluations of each surface, and their number grows with the fourth root of
// 1 / tol.
//
// A curve ends at a rim of its cells, at a pole, where the surfaces touch, or at its own start.
// Curves along which the surfaces touch have a corrector of their own, see TracerContact.cpp.

namespace nqi {
namespace {

constexpr double kPathShare = 0.6;  // of the tolerance

// A curve over a surface of 1000 x 1000 spans has fewer. Places of contact cost ten times as much.
constexpr int kMostPlaces = 20000;
// Halving the longest step down to the shortest takes 24. Who needs this many for one place does
// not get on, as next to a pole or where the surfaces lie on each other.
constexpr int kMostTriesForAPlace = 100;

// Newton converges quadratically, so it has the place exactly after a step this much shorter than
// the slack. It takes 3 or 4 steps, and up to 20 next to a touching point.
constexpr double kNewtonEnd = 1e-3;
constexpr int kNewtonSteps = 20;
// A place is on a joint within this share of the slack: ten times as much as Newton leaves. Where
// the pace grows a thousandfold that is still within the tolerance.
constexpr double kOnJoint = 0.01;
constexpr double kCrossing = 1e-3;  // sine against a rim; noise is flatter

// Tangents at both ends of a step: 20 degrees, so that the step cannot pass to another curve.
constexpr double kLeastCosine = 0.94;

// The middle, or another fraction, of the cubic between a and b in n coordinates.
void hermite(double f, double length, const double* a, const double* da, const double* b,
             const double* db, int n, double* out) {
  const double g = 1 - f;
  const double p0 = g * g * (1 + 2 * f), p1 = f * f * (1 + 2 * g);
  const double d0 = f * g * g * length, d1 = -f * f * g * length;
  for (int i = 0; i < n; ++i) out[i] = p0 * a[i] + p1 * b[i] + d0 * da[i] + d1 * db[i];
}

// Evaluation takes a parameter within NQ_tol_knot of a knot for that knot: how far points of both
// surfaces can be off by this. Newton gets no nearer.
double deadZone(const Sheet::Frame* f) {
  double speed = 0;
  for (int s : {0, 1}) speed += nq_v_len(f[s].S[0], 3) + nq_v_len(f[s].S[1], 3);
  return 2 * NQ_tol_knot * speed;
}

void turnAround(Place& x) {
  nq_V_neg(x.T, x.T, 3);
  nq_V_neg(&x.d[0][0], &x.d[0][0], 4);
}

}  // namespace

void Tracer::Path::findRuns() {
  constexpr size_t kLength = 16;
  for (size_t first = 0; first + 1 < places.size(); first += kLength) {
    Run run{first, std::min(first + kLength, places.size() - 1), {}, {}};
    run.lo.fill(HUGE_VAL);
    run.hi.fill(-HUGE_VAL);
    for (size_t k = run.first; k <= run.last; ++k) {
      const Place& x = places[k];
      const double all[7] = {x.P[0],     x.P[1],     x.P[2],    x.uv[0][0],
                             x.uv[0][1], x.uv[1][0], x.uv[1][1]};
      for (int i = 0; i < 7; ++i) {
        run.lo[i] = std::min(run.lo[i], all[i]);
        run.hi[i] = std::max(run.hi[i], all[i]);
      }
    }
    runs.push_back(run);
  }
}

void Tracer::Path::reverse() {
  std::ranges::reverse(places);
  for (Place& x : places) turnAround(x);
}

Tracer::Tracer(const Sheet& a, const Sheet& b, double tol)
    : m_sheets{&a, &b},
      m_tol(tol),
      m_slack(0.1 * NQ_tol_dist),
      m_size(std::min(a.size(), b.size())) {
  if (a.valid() && b.valid()) findPoles();
}

// ---- Places

Place Tracer::interpolate(const Place& a, const Place& b, double f, double length) {
  Place x = a;
  hermite(f, length, a.P, a.T, b.P, b.T, 3, x.P);
  for (int s : {0, 1}) hermite(f, length, a.uv[s], a.d[s], b.uv[s], b.d[s], 2, x.uv[s]);
  return x;
}

Tracer::Cells Tracer::cellsAt(const Place& x) const {
  return {{m_sheets[0]->cellAt(x.uv[0]), m_sheets[1]->cellAt(x.uv[1])}};
}

bool Tracer::complete(Place& x, const Cells& cells) const {
  if (cells.contact) return completeContact(x, cells);
  Sheet::Frame f[2];
  for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
  nq_V_mid(f[0].P, f[1].P, x.P, 3);
  nq_V_AxB(f[1].N, f[0].N, x.T);
  x.sine = nq_v_len(x.T, 3);
  if (!(x.sine > 1e-9)) return false;  // T would have fewer than 7 digits
  nq_V_aA(1 / x.sine, x.T, x.T, 3);
  for (int s : {0, 1}) tangentStep(x.T, f[s].S[0], f[s].S[1], x.d[s]);
  return true;
}

// Newton: the common point of both tangent planes and the given one.
bool Tracer::settle(Place& x, const Cells& cells, const double* Q, const double* T) const {
  if (cells.contact) return settleContact(x, cells, Q, T);
  for (int i = 0; i < kNewtonSteps; ++i) {
    Sheet::Frame f[2];
    double W[3], X[3], A[3], B[3], moved = 0;
    for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
    nq_V_AxB(f[0].N, f[1].N, W);
    const double det = nq_v_dot(W, T, 3);
    if (!(std::abs(det) > 1e-8)) return false;
    nq_V_AxB(f[1].N, T, A);
    nq_V_AxB(T, f[0].N, B);
    const double a = nq_v_difdot(f[0].P, Q, f[0].N, 3) / det;
    const double b = nq_v_difdot(f[1].P, Q, f[1].N, 3) / det;
    nq_V_ApbBpcC(Q, a, A, b, B, X, 3);
    for (int s : {0, 1}) {
      double D[3], d[2];
      nq_V_AmB(X, f[s].P, D, 3);
      moved = std::max(moved, nq_v_len(D, 3));
      if (!tangentStep(D, f[s].S[0], f[s].S[1], d)) return false;
      for (int dir : {0, 1}) {
        // A step takes half of the cell at most, so one from its rim stays within 0.6 of it.
        // Farther out the continuation of a surface means nothing.
        const double range = cells.of[s].hi[dir] - cells.of[s].lo[dir];
        x.uv[s][dir] += std::clamp(d[dir], -0.5 * range, 0.5 * range);
        if (!(x.uv[s][dir] > cells.of[s].lo[dir] - 0.6 * range &&
              x.uv[s][dir] < cells.of[s].hi[dir] + 0.6 * range))
          return false;
      }
    }
    if (!(moved < 2 * m_size)) return false;
    if (moved <= kNewtonEnd * m_slack + deadZone(f)) return complete(x, cells);
  }
  return false;
}

// Newton: where the tangent of the line of constant uv[sheet][dir] meets the other tangent plane.
bool Tracer::settleOn(Place& x, const Cells& cells, int sheet, int dir) const {
  for (int i = 0; i < kNewtonSteps; ++i) {
    Sheet::Frame f[2];
    for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
    const Sheet::Frame &on = f[sheet], &other = f[1 - sheet];
    const double* along = on.S[1 - dir];
    const double rise = nq_v_dot(other.N, along, 3);
    if (!(std::abs(rise) > 1e-8 * nq_v_len(along, 3))) return false;
    const double a = nq_v_difdot(other.P, on.P, other.N, 3) / rise;
    double D[3], d[2];
    nq_V_ApbB(on.P, a, along, D, 3);
    nq_V_AmB(D, other.P, D, 3);
    if (!tangentStep(D, other.S[0], other.S[1], d)) return false;
    x.uv[sheet][1 - dir] += a;
    nq_V_ApB(x.uv[1 - sheet], d, x.uv[1 - sheet], 2);
    const double moved = std::max(std::abs(a) * nq_v_len(along, 3), nq_v_len(D, 3));
    if (!(moved < 2 * m_size)) return false;
    if (moved <= kNewtonEnd * m_slack + deadZone(f)) return complete(x, cells);
  }
  return false;
}

bool Tracer::settleNear(Place& x, const Cells& cells) const {
  Sheet::Frame f[2];
  double Q[3], T[3];
  for (int i = 0; i < 3; ++i) {
    for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
    nq_V_mid(f[0].P, f[1].P, Q, 3);
    nq_V_AxB(f[1].N, f[0].N, T);
    if (!nq_V_unit_eps(T, T, 3, 1e-6)) return false;
    if (settle(x, cells, Q, T)) return true;
    if (i == 2) break;
    // Started too far away: from the feet of the middle on both surfaces.
    for (int s : {0, 1}) {
      double d2;
      if (m_sheets[s]->offset() != 0) return false;
      for (int dir : {0, 1})
        if (!std::isfinite(x.uv[s][dir])) return false;
      searchNear(m_sheets[s]->base(), Q, 10, x.uv[s], &d2);
    }
  }
  return false;
}

Tracer::Rim Tracer::worstRim(const Place& x, const Cells& cells) const {
  Rim worst;
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      const Sheet::Cell& cell = cells.of[s];
      const double over = x.uv[s][dir] - cell.hi[dir];
      const double under = cell.lo[dir] - x.uv[s][dir];
      if (over <= 0 && under <= 0) continue;
      Sheet::Frame f;
      m_sheets[s]->frame(x.uv[s], cell, f);
      const int way = over > 0 ? 1 : -1;
      const double allowed = m_sheets[s]->pole(dir, way) ? 0 : cells.beyond;
      const double out = std::max(over, under) * nq_v_len(f.S[dir], 3) - allowed;
      if (out > worst.out) worst = {s, dir, way, out};
    }
  return worst;
}

// Chord times asin(x) / x for half the turn, as a series in x^2.
double Tracer::length(const Place& a, const Place& b) {
  const double q = std::max(0.0, 0.5 - 0.5 * nq_v_dot(a.T, b.T, 3));
  return nq_v_dist(a.P, b.P, 3) * (1 + q * (1 / 6.0 + q * (3 / 40.0 + q * 15 / 336)));
}

// How far the cubic between two neighbours leaves the surfaces. Their second derivatives may jump
// on the way, so one sample in the middle would not do; the factor makes up for the missing peak.
double Tracer::gap(const Place& a, const Place& b, const Cells& cells, int way) const {
  const double len = way * length(a, b);
  double worst = 0;
  for (double f : {0.3, 0.7}) {
    const Place x = interpolate(a, b, f, len);
    double P[2][3];
    for (int s : {0, 1}) m_sheets[s]->point(x.uv[s], cells.of[s], P[s]);
    if (cells.contact) {  // the gap across it is no fault of the cubic's
      Sheet::Frame frame;
      m_sheets[0]->frame(x.uv[0], cells.of[0], frame);
      const double height = std::clamp(nq_v_difdot(P[1], P[0], frame.N, 3), -m_tol, m_tol);
      for (int s : {0, 1}) nq_V_peq((s ? -0.5 : 0.5) * height, frame.N, P[s], 3);
    }
    for (int s : {0, 1}) worst = std::max(worst, 1.42 * nq_v_dist(P[s], x.P, 3));
  }
  // Where the surfaces meet at a small angle the curve moves farther than the gap between them.
  worst /= std::max(0.1, std::min(a.sine, b.sine));
  // The cubic may also swing over a rim that the curve keeps to, and there is no surface.
  for (double f : {0.15, 0.5, 0.85})
    worst = std::max(worst, worstRim(interpolate(a, b, f, len), cells).out);
  return worst;
}

Place Tracer::nearest(const Place& a, const Place& b, const double* P) {
  double chord[3], f = 0;
  nq_V_AmB(b.P, a.P, chord, 3);
  const double c2 = nq_v_dot(chord, chord, 3), len = length(a, b);
  Place on = a;
  for (int i = 0; i < 3 && c2 > 0; ++i) {  // its parameter is not quite the chord's
    f = std::clamp(f + nq_v_difdot(P, on.P, chord, 3) / c2, 0.0, 1.0);
    on = interpolate(a, b, f, len);
  }
  return on;
}

bool Tracer::between(const Place& a, const Place& b, const Place& x) const {
  // At small angles a path lies up to ten of its tolerances beside the curve, see gap(); and three
  // rounds find the nearest point to a thousandth of the step.
  const double near = 10 * kPathShare * m_tol;
  if (nq_v_dist2(x.P, a.P, 3) > 2 * nq_v_dist2(a.P, b.P, 3) + 100 * near * near) return false;
  const double close = near + 1e-3 * length(a, b);
  // What lies ahead of an end may be the next piece, behind a crease, however short that is. Where
  // the surfaces meet at a small angle, an end is less exact.
  const double ahead = std::max(nq_v_difdot(x.P, b.P, b.T, 3), nq_v_difdot(a.P, x.P, a.T, 3));
  if (ahead * x.sine > 4 * m_slack) return false;
  const Place on = nearest(a, b, x.P);
  if (nq_v_dist(on.P, x.P, 3) > close) return false;
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      // A seam lies between places that agree only in space.
      const double step = std::abs(b.uv[s][dir] - a.uv[s][dir]);
      const double speed = std::max(std::abs(a.d[s][dir]), std::abs(b.d[s][dir]));
      const double slope = std::max(std::abs(x.d[s][dir]), speed);
      if (std::abs(on.uv[s][dir] - x.uv[s][dir]) >
          0.1 * step + 4 * slope * close + 1e-2 * m_sheets[s]->span(dir))
        return false;
    }
  return true;
}

// ---- Rims

// Between two places inside, a curve may pass beyond a rim and come back: b becomes the farthest
// place out there. Beyond a joint that changes the pace it may do so, too: b becomes the crossing.
bool Tracer::strays(const Place& a, Place& b, const Cells& cells, int way) const {
  const double len = way * length(a, b);
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      const double x0 = a.uv[s][dir], x3 = b.uv[s][dir];
      const double x1 = x0 + len / 3 * a.d[s][dir], x2 = x3 - len / 3 * b.d[s][dir];
      const auto [low, high] = std::minmax(x0, x3);
      const auto [least, most] = std::minmax(x1, x2);
      const Sheet::Cell& cell = cells.of[s];
      const bool joint = (least < low && m_sheets[s]->jointBetween(dir, low, least)) ||
                         (most > high && m_sheets[s]->jointBetween(dir, high, most));
      if (least >= cell.lo[dir] && most <= cell.hi[dir] && !joint) continue;
      // Where the cubic turns back.
      const double A = x3 - 3 * x2 + 3 * x1 - x0, B = x2 - 2 * x1 + x0, C = x1 - x0;
      const double root = std::sqrt(std::max(0.0, B * B - A * C));
      for (const double f : {C / (-B + root), C / (-B - root)}) {
        if (!(f > 0 && f < 1)) continue;
        Place x = interpolate(a, b, f, len);
        if (!joint && worstRim(x, cells).out <= 0.5 * m_slack) continue;
        if (!settle(x, cells, x.P, a.T)) continue;
        if (worstRim(x, cells).out <= m_slack && !(joint && cutAtJoint(a, x, cells, way))) continue;
        b = x;
        return true;
      }
    }
  return false;
}

// Brings b back to where the way from a crosses the line uv[sheet][dir] = bound.
bool Tracer::reachLine(const Place& a, Place& b, const Cells& cells, int way, int sheet, int dir,
                       double bound) const {
  const double from = a.uv[sheet][dir], to = b.uv[sheet][dir];
  const double f = to != from ? std::clamp((bound - from) / (to - from), 0.0, 1.0) : 0;
  Place x = interpolate(a, b, f, way * length(a, b));
  x.uv[sheet][dir] = bound;
  double D[3];
  if (!settleOn(x, cells, sheet, dir)) return false;
  nq_V_AmB(x.P, a.P, D, 3);
  const double ahead = way * nq_v_dot(D, a.T, 3);
  if (ahead < -m_slack || nq_v_len(D, 3) > 1.5 * nq_v_dist(a.P, b.P, 3) + m_slack) return false;
  b = x;
  return true;
}

// True when the curve leaves a place on a rim for the inside.
bool Tracer::leadsInside(const Place& a, const Cells& cells, int way) const {
  Place x = a;
  if (!complete(x, cells)) return false;  // a joint may have given it the other side's directions
  for (int s : {0, 1}) nq_V_peq(way * 2 * m_slack / kCrossing, x.d[s], x.uv[s], 2);
  return worstRim(x, cells).out <= 0;
}

// Brings b back to the first rim on the way from a; false when that way is not clear.
bool Tracer::cut(const Place& a, Place& b, const Cells& cells, int way) const {
  Place out = b;
  for (int i = 0; i < 4; ++i) {  // it may lie beyond a rim in each parameter
    const Rim rim = worstRim(out, cells);
    if (rim.sheet < 0 || rim.out <= m_slack || cells.contact) break;
    const Sheet::Cell& cell = cells.of[rim.sheet];
    const double bound = rim.way > 0 ? cell.hi[rim.dir] : cell.lo[rim.dir];
    if (!reachLine(a, out, cells, way, rim.sheet, rim.dir, bound)) break;
  }
  if (worstRim(out, cells).out <= m_slack) {
    // A curve that sets out from a rim may come back to it within the step: then that is too long.
    if (nq_v_dist(out.P, a.P, 3) <= m_slack && leadsInside(a, cells, way)) return false;
    b = out;
    return true;
  }
  // Along the rim, or into a pole: halve the way.
  Place in = a;
  for (int i = 0; i < 60 && nq_v_dist(in.P, b.P, 3) > 0.1 * m_slack; ++i) {
    Place x = interpolate(in, b, 0.5, way * length(in, b));
    if (!settle(x, cells, x.P, a.T)) break;
    (worstRim(x, cells).out > 0.01 * m_slack ? b : in) = x;
  }
  const bool reached = nq_v_dist(in.P, b.P, 3) <= m_tol;
  b = in;
  return reached;
}

void Tracer::addSeamCrossing(const Place& x, int sheet, int dir) {
  const bool atEnd = x.uv[sheet][dir] == m_sheets[sheet]->high(dir);
  m_seamCrossings.push_back({x, (x.d[sheet][dir] > 0) == atEnd ? 1 : -1});
}

// True, with that place in b, when the step passes a known crossing of a seam.
bool Tracer::reachSeam(const Place& a, Place& b, int way) const {
  bool found = false;
  for (const auto& [x, leaves] : m_seamCrossings) {
    const double ahead = way * nq_v_difdot(x.P, a.P, a.T, 3);
    if (leaves != way || ahead <= m_slack || ahead > way * nq_v_difdot(b.P, a.P, a.T, 3)) continue;
    if (nq_v_dot(x.T, a.T, 3) < kLeastCosine || !(way > 0 ? between(a, b, x) : between(b, a, x)))
      continue;
    b = x;
    found = true;
  }
  return found;
}

// Where points of a profile nearly coincide a parameter races, and a cubic that ends there would
// swing far out.
bool Tracer::races(const Place& from, const Place& end) const {
  constexpr double kMost = 20;  // as fast as before
  const double len = length(from, end);
  for (int s : {0, 1}) {
    const auto pace = [&](const double* d) {  // in spans
      return std::hypot(d[0] / m_sheets[s]->span(0), d[1] / m_sheets[s]->span(1));
    };
    const double way[2] = {end.uv[s][0] - from.uv[s][0], end.uv[s][1] - from.uv[s][1]};
    if (pace(end.d[s]) > kMost * std::max(pace(way) / len, pace(from.d[s]))) return true;
  }
  return false;
}

// A path may end hardly beyond a rim, or waver about one that it runs along. It ends at one that it
// crosses all the same.
void Tracer::pullIn(Path& path) const {
  std::vector<Place>& places = path.places;
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      Place end = places.back();
      const Sheet::Cell& cell = path.cells.of[s];
      const double bound = std::clamp(end.uv[s][dir], cell.lo[dir], cell.hi[dir]);
      if (bound == end.uv[s][dir]) continue;
      Sheet::Frame f;
      m_sheets[s]->frame(end.uv[s], cell, f);
      const double back = (end.uv[s][dir] - bound) / end.d[s][dir];
      if (!(back > 0) || std::abs(end.d[s][dir]) * nq_v_len(f.S[dir], 3) < kCrossing) continue;
      end.uv[s][dir] = bound;
      if (path.cells.contact || !settleOn(end, path.cells, s, dir) ||
          nq_v_dist(end.P, places.back().P, 3) > 2 * back + m_slack)
        continue;
      const Place last = places.back();
      if (nq_v_dot(end.T, last.T, 3) < 0) turnAround(end);
      const double gone = nq_v_dist(end.P, last.P, 3) + m_slack;
      auto rest = places.end();
      while (rest != places.begin() && nq_v_dist(rest[-1].P, last.P, 3) <= gone) --rest;
      if (rest != places.begin() && races(rest[-1], end)) continue;
      places.erase(rest, places.end());
      places.push_back(end);
    }
}

// ---- Joints

// How near a place is to a joint on which it lies, in the parameter across that.
double Tracer::nearJoint(const Place& x, int sheet, int dir) const {
  return std::max(kOnJoint * m_slack * std::abs(x.d[sheet][dir]), NQ_tol_knot);
}

// Across a joint the parameters may change their pace, and then no cubic follows them, however
// short it is. On one, x gets the directions that hold where the curve leaves it that way; true
// when they are others than those it had.
bool Tracer::turnAtJoint(Place& x, const Cells& cells, int way) const {
  if (cells.contact) return false;
  bool turns = false;
  for (int s : {0, 1}) {
    Sheet::Cell side = cells.of[s];
    for (int dir : {0, 1}) {
      const double at = x.uv[s][dir], near = nearJoint(x, s, dir);
      if (const auto joint = m_sheets[s]->jointBetween(dir, at - near, at + near))
        (way * x.d[s][dir] > 0 ? side.lo : side.hi)[dir] = *joint;
    }
    if (side == cells.of[s]) continue;
    Sheet::Frame f;
    double d[2];
    m_sheets[s]->frame(x.uv[s], side, f);
    if (!tangentStep(x.T, f.S[0], f.S[1], d)) continue;
    for (int dir : {0, 1}) {
      // What the longest step would be off by.
      const double off = std::abs(d[dir] - x.d[s][dir]) * nq_v_len(f.S[dir], 3) * longestStep();
      turns |= off > 0.1 * m_tol;
      x.d[s][dir] = d[dir];
    }
  }
  return turns;
}

// Brings b back to the first joint on the way from a; false when none changes the pace.
bool Tracer::cutAtJoint(const Place& a, Place& b, const Cells& cells, int way) const {
  if (cells.contact) return false;
  Place x = b;
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      const double from = a.uv[s][dir], to = x.uv[s][dir], near = nearJoint(a, s, dir);
      if (std::abs(to - from) <= near) continue;
      if (const auto joint =
              m_sheets[s]->jointBetween(dir, from + std::copysign(near, to - from), to))
        reachLine(a, x, cells, way, s, dir, *joint);
    }
  if (nq_v_dot(x.T, a.T, 3) < kLeastCosine) return false;
  Place ahead = x;
  if (!turnAtJoint(x, cells, -way) && !turnAtJoint(ahead, cells, way)) return false;
  b = x;
  return true;
}

// ---- Poles

void Tracer::findPoles() {
  for (int s : {0, 1})
    for (int dir : {0, 1})
      for (int way : {-1, 1}) {
        const Sheet &sheet = *m_sheets[s], &other = *m_sheets[1 - s];
        if (!sheet.pole(dir, way)) continue;
        Pole pole{{s, dir, way, 0}, {}, {}, 0};
        double uv[2] = {sheet.low(0), sheet.low(1)}, Q[3], d2 = HUGE_VAL;
        if (way > 0) uv[dir] = sheet.high(dir);
        sheet.point(uv, sheet.whole(), pole.P);
        if (!closestPoint(other.tree, other.base(), pole.P, pole.foot, &d2)) continue;
        other.point(pole.foot, other.whole(), Q);
        pole.gap = nq_v_dist(pole.P, Q, 3);
        if (pole.gap <= m_tol) m_poles.push_back(pole);
      }
}

bool Tracer::atPole(const Place& x) const {
  // From farther away a curve that passes within the tolerance heads for it, see enterPole().
  return std::ranges::any_of(
      m_poles, [&](const Pole& pole) { return nq_v_dist(x.P, pole.P, 3) <= 4 * m_tol; });
}

// Next to a pole the parameters change too fast to be followed. A curve that passes one within the
// tolerance ends there, and what lies beyond is a path of its own. True, with the pole in b, when
// one lies ahead within the step or just behind it.
bool Tracer::enterPole(const Place& a, Place& b, const Cells& cells, int way, double step) const {
  for (const Pole& pole : m_poles) {
    const double far = nq_v_dist(pole.P, a.P, 3);
    if (far > 1.2 * step || !(way * nq_v_difdot(pole.P, a.P, a.T, 3) > kLeastCosine * far))
      continue;
    const auto [s, dir, side, out] = pole.rim;
    Place x = a;
    x.uv[s][dir] = side > 0 ? m_sheets[s]->high(dir) : m_sheets[s]->low(dir);
    // The foot from a's side of a seam; at a pole of the other surface with a's free parameter.
    const Sheet& other = *m_sheets[1 - s];
    Sheet::Frame f;
    other.frame(pole.foot, other.whole(), f);
    for (int k : {0, 1}) {
      const double range = other.high(k) - other.low(k);
      const double turns =
          other.closed(k) ? std::round((a.uv[1 - s][k] - pole.foot[k]) / range) : 0;
      if (nq_v_len(f.S[k], 3) * range > m_tol) x.uv[1 - s][k] = pole.foot[k] + turns * range;
    }
    if (!complete(x, cells) || pole.gap > std::max(m_slack, m_tol * x.sine) ||
        nq_v_dot(x.T, a.T, 3) < kLeastCosine || worstRim(x, cells).out > m_slack)
      continue;
    b = x;
    return true;
  }
  return false;
}

// A place at a pole takes the free parameter with which the curve leaves it.
void Tracer::turnAtPole(Place& x, const Cells& cells, int way) const {
  for (int s : {0, 1}) {
    const int at = nq_q_srf_at_pole(x.uv[s], m_sheets[s]->base());
    if (!at) continue;
    Sheet::Frame f;
    m_sheets[s]->frame(x.uv[s], cells.of[s], f);
    double Q[3], uv[2] = {x.uv[s][0], x.uv[s][1]}, d2;
    nq_V_ApbBpcC(x.P, way * 1e-3 * m_size, x.T, -m_sheets[s]->offset(), f.N, Q, 3);
    searchNear(m_sheets[s]->base(), Q, 20, uv, &d2);
    const int free = at & 3 ? 1 : 0;
    x.uv[s][free] = std::clamp(uv[free], cells.of[s].lo[free], cells.of[s].hi[free]);
  }
}

// ---- Marching

// A place `step` ahead of a, or where the curve ends before that. False when b does not continue a
// smoothly, so that the step has to be shorter.
bool Tracer::advance(const Place& a, Place& b, const Cells& cells, int way, double step,
                     End& end) const {
  end = kRim;
  if (!enterPole(a, b, cells, way, step)) {
    Saddle saddle;
    const bool near = a.sine < kSharp && !cells.contact && findSaddle(a, cells, way, step, saddle);
    if (near && saddle.touches && way * nq_v_difdot(saddle.x.P, a.P, a.T, 3) > 0) {
      end = kTouch;
      b = saddle.x;
    } else {
      end = kNone;
      b = a;
      double Q[3];
      nq_V_ApbB(a.P, way * step, a.T, Q, 3);
      for (int s : {0, 1}) nq_V_peq(way * step, a.d[s], b.uv[s], 2);
      if (!settle(b, cells, Q, a.T) || (near && saddle.parts(a, b))) return false;
    }
    if (nq_v_dot(a.T, b.T, 3) < kLeastCosine) return false;
  }

  // The cubics below hold on one side of a joint only.
  if (cutAtJoint(a, b, cells, way)) end = kNone;
  turnAtJoint(b, cells, -way);
  if (end != kTouch && cells.beyond == 0 && !cells.contact && reachSeam(a, b, way)) end = kRim;
  if (end != kTouch && strays(a, b, cells, way)) end = kNone;
  if (const Rim rim = worstRim(b, cells); rim.out > m_slack) {
    if (m_sheets[rim.sheet]->pole(rim.dir, rim.way)) return false;  // the curve goes around it
    if (!cut(a, b, cells, way)) return false;
    end = kRim;
  }
  if (b.sine < 1e-5) b.sine = 0;  // it has come upon a touching point by chance
  return true;
}

// Adds places to the path until the curve ends or reaches `first` or its own start. Steps are as
// long as the cubic between neighbours allows.
Tracer::End Tracer::march(std::vector<Place>& path, const Cells& cells, int way, const Place& first,
                          int& tries) const {
  for (const auto& [x, leaves] : m_seamCrossings)
    if (leaves == way && std::equal(&x.uv[0][0], &x.uv[0][0] + 4, &path.back().uv[0][0]))
      return kRim;
  turnAtPole(path.back(), cells, way);
  turnAtJoint(path.back(), cells, way);
  Place a = path.back(), b;
  bool turned = false;  // a is the path's last place with the directions behind a joint
  double step = 0.02 * m_size;
  // The square root of what numbers resolve. A contact is no more exact than the tolerance.
  const double least = std::max(1e-8 * m_size, cells.contact ? 0.1 * m_tol : 0);
  const size_t most = cells.contact ? kMostPlaces / 10 : kMostPlaces;
  const double allowed = kPathShare * m_tol;
  for (int idle = 0; idle < kMostTriesForAPlace; ++idle) {
    if (path.size() >= most) return kGivenUp;
    step = std::min(step, longestStep());
    double fastest = 0;  // in spans
    for (int s : {0, 1})
      for (int dir : {0, 1})
        fastest = std::max(fastest, std::abs(a.d[s][dir]) / m_sheets[s]->span(dir));
    if (fastest * step > 1) step = 1 / fastest;  // details may be as small as a span
    // Where a profile stands still the parameter races, so that it gets far in the least step. A
    // cubic follows it only in steps shorter than the tolerance.
    const bool still = fastest * least > 1e-6;
    if (!(step > (still ? std::min(least, 0.1 * m_tol) : least))) break;

    End end;
    ++tries;
    if (!advance(a, b, cells, way, step, end)) {
      step *= 0.5;
      continue;
    }
    for (const Place* x : {&first, std::as_const(path).data()})
      if (path.size() > 2 && end != kTouch && way * nq_v_difdot(x->P, a.P, a.T, 3) > 0 &&
          (way > 0 ? between(a, b, *x) : between(b, a, *x))) {
        b = *x;
        end = kClosed;
      }
    turnAtJoint(b, cells, -way);
    const double error = gap(a, b, cells, way);
    // The error grows with the fourth power of the step; 0.9 makes the next one pass as a rule.
    const double factor = 0.9 * std::pow(allowed / std::max(error, 1e-3 * allowed), 0.25);
    if (error > allowed) {
      step = std::min(step, nq_v_dist(a.P, b.P, 3)) * std::clamp(factor, 0.1, 0.7);
      continue;
    }
    // An end hardly beyond the last place takes that one's place, but the way to a joint counts.
    const bool moved =
        nq_v_dist(a.P, b.P, 3) > (end == kNone || turned ? kOnJoint * m_slack : m_slack);
    if (moved) {
      if (turned) path.push_back(a);
      path.push_back(b);
      idle = 0;
    } else if (path.size() > 1 && !turned && !races(path.rbegin()[1], b)) {
      path.back() = b;
    }
    if (end != kNone) return end;
    a = b;
    turned = turnAtJoint(a, cells, way) || (turned && !moved);
    step *= std::clamp(factor, 0.5, 2.0);
    if (turned) step = std::max(step, 2 * least);  // short ones before the joint say nothing
  }
  return kNone;
}

Tracer::Path Tracer::follow(const Place& x, const Cells& cells) const {
  Path path{{x}, cells};
  End end = march(path.places, cells, 1, x, path.tries);
  // Beyond a pole the curve goes on with other parameters, as a path of its own.
  const bool fromPole = path.places.size() > 1 && atPole(x);
  if (end != kClosed && end != kGivenUp && !fromPole) {
    std::vector<Place> back{x};
    end = march(back, cells, -1, path.places.back(), path.tries);
    // All the way round: what seemed to be an end, as between two loops that nearly meet, was none.
    const double* uv = &back[0].uv[0][0];
    if (end == kClosed && std::equal(uv, uv + 4, &back.back().uv[0][0])) path.places.resize(1);
    Place& start = path.places[0];
    if (path.places.size() == 1) start = back[0];
    // On a joint the start stands twice.
    const bool twice =
        back.size() > 1 && !std::equal(&start.d[0][0], &start.d[0][0] + 4, &back[0].d[0][0]);
    path.places.insert(path.places.begin(), back.rbegin(), back.rend() - !twice);
  }
  path.closed = end == kClosed;
  path.givenUp = end == kGivenUp;
  for (int i = 0; i < 2 && !path.closed; ++i) {
    pullIn(path);
    path.reverse();
  }
  if (path.places.size() < 2) path.places.clear();
  return path;
}

}  // namespace nqi
