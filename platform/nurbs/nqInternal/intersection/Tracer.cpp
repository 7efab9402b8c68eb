#include "nqInternal/intersection/Tracer.h"

#include <algorithm>
#include <cmath>

#include "nq/nq_vector.h"
#include "nqInternal/search/NearestPoint.h"

namespace nqi {
namespace {

constexpr int kMostPlaces = 20000;

// The middle, or another fraction, of the cubic between a and b in n coordinates.
void hermite(double f, double length, const double* a, const double* da, const double* b,
             const double* db, int n, double* out) {
  const double g = 1 - f;
  const double p0 = g * g * (1 + 2 * f), p1 = f * f * (1 + 2 * g);
  const double d0 = f * g * g * length, d1 = -f * f * g * length;
  for (int i = 0; i < n; ++i) out[i] = p0 * a[i] + p1 * b[i] + d0 * da[i] + d1 * db[i];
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

Tracer::Tracer(const Sheet& a, const Sheet& b, double tol)
    : m_sheets{&a, &b},
      m_tol(tol),
      m_slack(0.1 * NQ_tol_dist),
      m_size(std::min(a.size(), b.size())) {}

Place Tracer::interpolate(const Place& a, const Place& b, double f, double length) {
  Place x = a;
  hermite(f, length, a.P, a.T, b.P, b.T, 3, x.P);
  for (int s : {0, 1}) hermite(f, length, a.uv[s], a.d[s], b.uv[s], b.d[s], 2, x.uv[s]);
  return x;
}

Tracer::Cells Tracer::cellsAt(const Place& x) const {
  return {{m_sheets[0]->cellAt(x.uv[0]), m_sheets[1]->cellAt(x.uv[1])}};
}

// Point and direction from the parameters.
bool Tracer::complete(Place& x, const Cells& cells) const {
  if (cells.contact) return completeContact(x, cells);
  Sheet::Frame f[2];
  for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
  nq_V_mid(f[0].P, f[1].P, x.P, 3);
  nq_V_AxB(f[1].N, f[0].N, x.T);
  x.sine = nq_v_len(x.T, 3);
  if (!(x.sine > 1e-9)) return false;
  nq_V_aA(1 / x.sine, x.T, x.T, 3);
  for (int s : {0, 1}) tangentStep(x.T, f[s].S[0], f[s].S[1], x.d[s]);
  return true;
}

// Newton: the common point of both tangent planes and the given one.
bool Tracer::settle(Place& x, const Cells& cells, const double* Q, const double* T) const {
  if (cells.contact) return settleContact(x, cells, Q, T);
  const double enough = 1e-3 * m_slack;
  for (int i = 0; i < 20; ++i) {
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
        const double range = cells.of[s].hi[dir] - cells.of[s].lo[dir];
        x.uv[s][dir] += std::clamp(d[dir], -0.5 * range, 0.5 * range);
        if (!(x.uv[s][dir] > cells.of[s].lo[dir] - 0.6 * range &&
              x.uv[s][dir] < cells.of[s].hi[dir] + 0.6 * range))
          return false;
      }
    }
    if (!(moved < 2 * m_size)) return false;
    if (moved <= enough) return complete(x, cells);
  }
  return false;
}

bool Tracer::settleOn(Place& x, const Cells& cells, int sheet, int dir) const {
  const double enough = 1e-3 * m_slack;
  for (int i = 0; i < 20; ++i) {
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
    if (moved <= enough) return complete(x, cells);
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
      const double over = x.uv[s][dir] - cell.hi[dir] - cells.beyond[s][dir];
      const double under = cell.lo[dir] - cells.beyond[s][dir] - x.uv[s][dir];
      if (over <= 0 && under <= 0) continue;
      Sheet::Frame f;
      m_sheets[s]->frame(x.uv[s], cell, f);
      const double out = std::max(over, under) * nq_v_len(f.S[dir], 3);
      if (out > worst.out) worst = {s, dir, over > 0 ? 1 : -1, out};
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
    for (int s : {0, 1}) {
      double P[3];
      m_sheets[s]->point(x.uv[s], cells.of[s], P);
      worst = std::max(worst, 1.42 * nq_v_dist(P, x.P, 3));
    }
  }
  // Where the surfaces meet at a small angle the curve moves farther than the gap between them.
  return worst / std::max(0.1, std::min(a.sine, b.sine));
}

bool Tracer::between(const Place& a, const Place& b, const Place& x) const {
  double chord[3];
  nq_V_AmB(b.P, a.P, chord, 3);
  const double c2 = nq_v_dot(chord, chord, 3), along = nq_v_difdot(x.P, a.P, chord, 3);
  if (nq_v_dist2(x.P, a.P, 3) > 2 * c2 + 1e4 * m_tol * m_tol) return false;
  const double len = length(a, b), close = 10 * m_tol + 1e-3 * len;
  double f = c2 > 0 ? std::clamp(along / c2, 0.0, 1.0) : 0;
  Place on = interpolate(a, b, f, len);
  for (int i = 0; i < 2 && c2 > 0; ++i) {  // its parameter is not quite the chord's
    f = std::clamp(f + nq_v_difdot(x.P, on.P, chord, 3) / c2, 0.0, 1.0);
    on = interpolate(a, b, f, len);
  }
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

// Between two places inside, a curve may pass beyond a rim and come back: b becomes the farthest
// place out there.
bool Tracer::strays(const Place& a, Place& b, const Cells& cells, int way) const {
  const double len = way * length(a, b);
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      const double x0 = a.uv[s][dir], x3 = b.uv[s][dir];
      const double x1 = x0 + len / 3 * a.d[s][dir], x2 = x3 - len / 3 * b.d[s][dir];
      const double low = cells.of[s].lo[dir] - cells.beyond[s][dir];
      const double high = cells.of[s].hi[dir] + cells.beyond[s][dir];
      if (std::min(x1, x2) >= low && std::max(x1, x2) <= high) continue;
      // Where the cubic turns back.
      const double A = x3 - 3 * x2 + 3 * x1 - x0, B = x2 - 2 * x1 + x0, C = x1 - x0;
      const double root = std::sqrt(std::max(0.0, B * B - A * C));
      for (const double f : {C / (-B + root), C / (-B - root)}) {
        if (!(f > 0 && f < 1)) continue;
        Place x = interpolate(a, b, f, len);
        if (x.uv[s][dir] >= low && x.uv[s][dir] <= high) continue;
        if (!settle(x, cells, x.P, a.T) || worstRim(x, cells).out <= m_slack) continue;
        b = x;
        return true;
      }
    }
  return false;
}

// Brings b back to the first rim on the way from a.
bool Tracer::cut(const Place& a, Place& b, const Cells& cells, int way) const {
  Place out = b;
  for (int i = 0; i < 4; ++i) {
    const Rim rim = worstRim(out, cells);
    if (rim.sheet < 0 || rim.out <= m_slack || cells.contact) break;
    const Sheet::Cell& cell = cells.of[rim.sheet];
    const double bound = rim.way > 0 ? cell.hi[rim.dir] : cell.lo[rim.dir];
    const double from = a.uv[rim.sheet][rim.dir], to = out.uv[rim.sheet][rim.dir];
    const double f = to != from ? std::clamp((bound - from) / (to - from), 0.0, 1.0) : 0;
    Place x = interpolate(a, out, f, way * length(a, out));
    x.uv[rim.sheet][rim.dir] = bound;
    double D[3];
    if (!settleOn(x, cells, rim.sheet, rim.dir)) break;
    nq_V_AmB(x.P, a.P, D, 3);
    const double ahead = way * nq_v_dot(D, a.T, 3);
    if (ahead < -m_slack || nq_v_len(D, 3) > 1.5 * nq_v_dist(a.P, out.P, 3) + m_slack) break;
    out = x;
  }
  if (worstRim(out, cells).out <= m_slack) {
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
  b = in;
  return true;
}

// Beyond a rim that is one point the surface goes on elsewhere. A curve through that point ends
// there; one that passes beside it has to be followed around it.
bool Tracer::enterPole(const Place& a, Place& b, const Cells& cells, const Rim& rim) const {
  const Sheet::Cell& cell = cells.of[rim.sheet];
  const int other = 1 - rim.sheet;
  Place x = b;
  x.uv[rim.sheet][rim.dir] = rim.way > 0 ? cell.hi[rim.dir] : cell.lo[rim.dir];
  x.uv[rim.sheet][1 - rim.dir] = a.uv[rim.sheet][1 - rim.dir];
  double P[3], D[3], d[2];
  m_sheets[rim.sheet]->point(x.uv[rim.sheet], cell, P);
  Sheet::Frame f;
  for (int i = 0; i < 10; ++i) {
    m_sheets[other]->frame(x.uv[other], cells.of[other], f);
    nq_V_AmB(P, f.P, D, 3);
    if (!tangentStep(D, f.S[0], f.S[1], d)) break;
    nq_V_ApB(x.uv[other], d, x.uv[other], 2);
  }
  if (!(std::abs(nq_v_dot(D, f.N, 3)) <= m_slack) || !complete(x, cells)) return false;
  nq_V_copy(P, x.P, 3);
  if (nq_v_dot(x.T, a.T, 3) < 0.9) return false;
  b = x;
  return true;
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

// Next to a pole the parameters change too fast to go on; the last place becomes the pole.
bool Tracer::endAtPole(std::vector<Place>& path, const Cells& cells) const {
  const Place& a = path.back();
  for (int s : {0, 1})
    for (int dir : {0, 1})
      for (int way : {-1, 1}) {
        Place b = a;
        if (!m_sheets[s]->pole(dir, way) || !enterPole(a, b, cells, {s, dir, way, 0}) ||
            nq_v_dist(a.P, b.P, 3) > 10 * m_slack)
          continue;
        path.back() = b;
        return true;
      }
  return false;
}

// Between a and b the surfaces touch, so that N1 x N0 passes zero: b becomes that point. Close to
// it nothing can be solved, so it is interpolated from three places around it.
bool Tracer::touch(const Place& a, Place& b, const Cells& cells, int way) const {
  Place in = a, out = b, third = b;
  turnAround(out);
  const auto signedSine = [&a](const Place& x) {
    return nq_v_dot(x.T, a.T, 3) > 0 ? x.sine : -x.sine;
  };
  const double close = std::max(1e-3 * m_size, 10 * m_slack);
  for (int i = 0; i < 40 && nq_v_dist(in.P, out.P, 3) > close; ++i) {
    double f = in.sine / (in.sine + out.sine);
    f = i % 2 ? 0.5 : std::clamp(f + (f < 0.5 ? 0.1 : -0.1), 0.1, 0.9);
    Place x = interpolate(in, out, f, way * length(in, out));
    if (!settle(x, cells, x.P, a.T)) break;
    if (signedSine(x) > 0) {
      third = in;
      in = x;
    } else {
      third = out;
      turnAround(third);
      turnAround(x);
      out = x;
    }
  }
  // A step onto another curve that runs the other way has no such point.
  if (nq_v_dist(in.P, out.P, 3) > close || in.sine + out.sine > 0.2 ||
      nq_v_dot(in.T, out.T, 3) < 0.9)
    return false;

  // The way as a quadratic function of the sine, at 0.
  const double len = length(in, out);
  double D[3], x1 = len, f0 = in.sine, f1 = -out.sine, f2 = signedSine(third);
  nq_V_AmB(third.P, in.P, D, 3);
  const double x2 = way * nq_v_dot(D, in.T, 3);
  double at = len * f0 / (f0 - f1);
  if (std::abs(x2) < 20 * len && f2 != f0 && f2 != f1)
    at = x1 * f0 * f2 / ((f1 - f0) * (f1 - f2)) + x2 * f0 * f1 / ((f2 - f0) * (f2 - f1));
  const double f = std::clamp(at / len, 0.0, 1.0);
  b = interpolate(in, out, f, way * len);
  nq_V_aApbB(1 - f, in.T, f, out.T, b.T, 3);
  nq_V_unit(b.T, b.T, 3);
  nq_V_aApbB(1 - f, &in.d[0][0], f, &out.d[0][0], &b.d[0][0], 4);
  b.sine = 0;
  for (int s : {0, 1}) {  // two curves that only come close leave a gap here
    double P[3];
    m_sheets[s]->point(b.uv[s], cells.of[s], P);
    if (nq_v_dist(P, b.P, 3) > m_slack) return false;
  }
  return true;
}

// A place `step` ahead of a, or where the curve ends before that. False when b does not continue a
// smoothly, so that the step has to be shorter.
bool Tracer::advance(const Place& a, Place& b, const Cells& cells, int way, double step,
                     End& end) const {
  b = a;
  end = kNone;
  double Q[3];
  nq_V_ApbB(a.P, way * step, a.T, Q, 3);
  for (int s : {0, 1}) nq_V_peq(way * step, a.d[s], b.uv[s], 2);
  if (!settle(b, cells, Q, a.T)) return false;
  if (nq_v_dot(a.T, b.T, 3) < -0.9) {
    if (!touch(a, b, cells, way)) return false;
    end = kTouch;
  }
  if (nq_v_dot(a.T, b.T, 3) < 0.94) return false;  // 20 degrees

  if (end == kNone) strays(a, b, cells, way);
  if (const Rim rim = worstRim(b, cells); rim.out > m_slack) {
    if (!m_sheets[rim.sheet]->pole(rim.dir, rim.way))
      cut(a, b, cells, way);
    else if (!enterPole(a, b, cells, rim))
      return false;
    end = kRim;
  }
  if (b.sine < 1e-5) b.sine = 0;
  return true;
}

// Adds places to the path until the curve ends or reaches `first`. Steps are as long as the cubic
// between neighbours allows.
Tracer::End Tracer::march(std::vector<Place>& path, const Cells& cells, int way, const Place& first,
                          int& tries) const {
  turnAtPole(path.back(), cells, way);
  Place a = path.back(), b;
  double step = 0.02 * m_size;
  const double least = 1e-8 * m_size;
  while (int(path.size()) < kMostPlaces) {
    step = std::min(step, longestStep());
    for (int s : {0, 1})
      for (int dir : {0, 1})
        if (const double speed = std::abs(a.d[s][dir]); speed * step > m_sheets[s]->span(dir))
          step = m_sheets[s]->span(dir) / speed;
    if (!(step > least)) return endAtPole(path, cells) ? kRim : kNone;

    End end;
    ++tries;
    if (!advance(a, b, cells, way, step, end)) {
      step *= 0.5;
      continue;
    }
    if (path.size() > 2 && (way > 0 ? between(a, b, first) : between(b, a, first))) {
      b = first;
      end = kClosed;
    }
    const double error = gap(a, b, cells, way);
    const double factor = 0.9 * std::pow(m_tol / std::max(error, 1e-3 * m_tol), 0.25);
    if (error > m_tol && step > 4 * least) {
      step = std::min(step, nq_v_dist(a.P, b.P, 3)) * std::clamp(factor, 0.1, 0.7);
      continue;
    }
    if (nq_v_dist(a.P, b.P, 3) > m_slack)
      path.push_back(b);
    else if (path.size() > 1)
      path.back() = b;
    if (end != kNone) return end;
    a = b;
    step *= std::clamp(factor, 0.5, 2.0);
  }
  return kNone;
}

// A path that may waver about an edge ends at that edge all the same, when it comes from inside.
void Tracer::trim(Path& path) const {
  Cells strict = path.cells;
  std::fill_n(&strict.beyond[0][0], 4, 0.0);
  for (int way : {1, -1}) {
    std::vector<Place>& places = path.places;
    size_t n = places.size();
    while (n > 0 && worstRim(places[n - 1], strict).out > m_slack) --n;
    if (n > 0 && n < places.size()) {
      Place end = places[n];
      cut(places[n - 1], end, strict, way);
      places.resize(n);
      if (nq_v_dist(places.back().P, end.P, 3) > m_slack) places.push_back(end);
    }
    std::ranges::reverse(places);
  }
}

Tracer::Path Tracer::follow(const Place& x, const Cells& cells) const {
  Path path{{x}, cells, false, {}, 0};
  path.closed = march(path.places, cells, 1, x, path.tries) == kClosed;
  if (path.closed) return path;
  // Beyond a pole the curve goes on with other parameters, as a path of its own.
  for (int s : {0, 1})
    if (path.places.size() > 1 && nq_q_srf_at_pole(x.uv[s], m_sheets[s]->base())) return path;
  std::vector<Place> back{x};
  path.closed = march(back, cells, -1, path.places.back(), path.tries) == kClosed;
  std::ranges::reverse(back);
  back.pop_back();
  path.places.insert(path.places.begin(), back.begin(), back.end());
  if (*std::max_element(&cells.beyond[0][0], &cells.beyond[0][0] + 4) > 0) trim(path);
  if (path.places.size() < 2) path.places.clear();
  return path;
}

}  // namespace nqi
