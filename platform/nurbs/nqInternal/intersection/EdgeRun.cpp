#include "nqInternal/intersection/EdgeRun.h"

#include <algorithm>
#include <cmath>

#include "nq/nq_vector.h"
#include "nqInternal/search/NearestPoint.h"

// Places are points of the edge with their feet on the other surface. The edge's interval is halved
// until the Hermite cubics between neighbours follow both: a few local searches for each span.

namespace nqi {
namespace {

// Shares of the tolerance. With the quarter that the removal of knots takes afterwards they leave
// room for the gap between the surfaces, which the curve halves.
constexpr double kFitShare = 0.4;
constexpr double kSnapShare = 0.2;  // less, so that a snapped place still fits its neighbours

// An edge runs along a rim of the other surface when the sine between them is smaller.
constexpr double kAlongRim = 0.05;

}  // namespace

EdgeRun::EdgeRun(const Tracer& tracer, const Edge& edge, const Stretch& along)
    : m_tracer(&tracer), m_edge(edge), m_cells{{tracer.sheet(0).whole(), tracer.sheet(1).whole()}} {
  for (const Crossing& x : along) m_samples.push_back(at(x.t, x.uv, x.uv));
  pullIn(m_samples.front(), -1);
  pullIn(m_samples.back(), 1);
  const double from = parameter(m_samples.front()), to = parameter(m_samples.back());
  if (from <= to)
    std::erase_if(m_samples,
                  [&](const Sample& x) { return parameter(x) < from || parameter(x) > to; });
}

// The search for the foot begins at `start`. On a seam it takes the side of `like`.
EdgeRun::Sample EdgeRun::at(double t, const double* start, const double* like) const {
  const int s = m_edge.sheet, o = 1 - s, along = 1 - m_edge.dir;
  Sample x{};
  x.uv[s][m_edge.dir] = m_edge.bound;
  x.uv[s][along] = t;
  std::copy_n(start, 2, x.uv[o]);
  Sheet::Frame f[2];
  own().frame(x.uv[s], m_cells.of[s], f[s]);
  other().foot(f[s].P, x.uv[o], f[o]);

  x.gap = nq_v_dist(f[s].P, f[o].P, 3);
  nq_V_ApbB(f[s].P, 0.5 * nq_v_difdot(f[o].P, f[s].P, f[o].N, 3), f[o].N, x.P, 3);
  double W[3];
  nq_V_AxB(f[0].N, f[1].N, W);
  x.sine = nq_v_len(W, 3);
  if (const double speed = nq_v_len(f[s].S[along], 3); speed > 0) {
    nq_V_aA(1 / speed, f[s].S[along], x.T, 3);
    x.d[s][along] = 1 / speed;
    tangentStep(x.T, f[o].S[0], f[o].S[1], x.d[o]);
  }
  snapToRims(x, f[o], like);
  return x;
}

// Searches from the nearest foot that is known, on the side of a seam where the place before it
// lies.
EdgeRun::Sample EdgeRun::at(double t, const Place& before) const {
  const auto way = [&](const Place& x) { return std::abs(parameter(x) - t); };
  const Sample& nearest = *std::ranges::min_element(m_samples, {}, way);
  return at(t, foot(way(before) <= way(nearest) ? before : nearest), foot(before));
}

// A foot that wavers about a rim or a seam of the other surface is put on it.
void EdgeRun::snapToRims(Sample& x, const Sheet::Frame& f, const double* like) const {
  double *uv = x.uv[1 - m_edge.sheet], *d = x.d[1 - m_edge.sheet];
  for (int dir : {0, 1}) {
    const double low = other().low(dir), high = other().high(dir), speed = nq_v_len(f.S[dir], 3);
    const double close = kSnapShare * m_tracer->tolerance();
    if ((high - low) * speed <= close) {  // at a pole any value will do
      uv[dir] = like[dir];
      d[dir] = 0;
    } else if (std::abs(d[dir]) * speed < kAlongRim &&
               std::min(uv[dir] - low, high - uv[dir]) * speed <= close) {
      const double side = other().closed(dir) ? like[dir] : uv[dir];
      uv[dir] = side - low < high - side ? low : high;
      d[dir] = 0;
    }
  }
}

// The run ends up to the tolerance beyond the other surface: brings an end back to its rim.
void EdgeRun::pullIn(Sample& end, int way) const {
  const int s = m_edge.sheet;
  for (int i = 0; i < 4; ++i) {
    double P[3], uv[2] = {foot(end)[0], foot(end)[1]}, aside[3];
    Sheet::Frame f;
    own().point(end.uv[s], m_cells.of[s], P);
    other().foot(P, uv, f);
    nq_V_AmB(P, f.P, aside, 3);
    nq_V_peq(-nq_v_dot(aside, f.N, 3), f.N, aside, 3);
    const double beyond = nq_v_len(aside, 3), ahead = way * nq_v_dot(aside, end.T, 3);
    if (beyond < 0.1 * m_tracer->slack() || ahead < kAlongRim * beyond) return;
    // To the foot of a corner, else to where the edge crosses the rim.
    const bool corner = other().onRim(uv, 0) && other().onRim(uv, 1);
    const double back = corner ? ahead : beyond * beyond / ahead;
    const double t = parameter(end) - way * back * end.d[s][1 - m_edge.dir];
    end = at(std::clamp(t, own().low(1 - m_edge.dir), own().high(1 - m_edge.dir)), uv, uv);
  }
}

double EdgeRun::meanGap() const {
  double sum = 0;
  for (const Sample& x : m_samples) sum += x.gap;
  return sum / m_samples.size();
}

bool EdgeRun::touches() const {
  return std::ranges::any_of(m_samples, [](const Sample& x) { return x.sine < Tracer::kSharp; });
}

// The gap is then a parabola, whose slope is the whole angle between the surfaces.
bool EdgeRun::climbs() const {
  if (!touches()) return false;
  constexpr int kSteps = 16;
  const double from = parameter(m_samples.front()), to = parameter(m_samples.back());
  std::vector<Sample> even{m_samples.front()};
  for (int i = 1; i <= kSteps; ++i)
    even.push_back(at(std::lerp(from, to, double(i) / kSteps), even.back()));
  const auto [lowest, highest] = std::ranges::minmax(even, {}, &Sample::gap);
  const double way = nq_v_dist(lowest.P, highest.P, 3), rise = 0.5 * highest.sine * way;
  if (rise < 1e-3 * m_tracer->tolerance()) return false;  // noise
  // A quarter leaves room for a vertex between the samples and for a curvature that changes.
  return std::ranges::all_of(even, [&](const Sample& x) {
    const double f = nq_v_dist(lowest.P, x.P, 3) / way;
    return std::abs(x.gap - lowest.gap - rise * f * f) < 0.25 * rise;
  });
}

bool EdgeRun::overlaps() const {
  constexpr int kVotes = 5;
  int votes = 0;
  for (int i = 0; i < kVotes; ++i) {
    const double t =
        std::lerp(parameter(m_samples.front()), parameter(m_samples.back()), (i + 0.5) / kVotes);
    votes += overlapsAt(at(t, m_samples.front()));
  }
  return 2 * votes > kVotes;
}

// Walks from the edge into its surface, in steps that double, and sees how that leaves the other.
bool EdgeRun::overlapsAt(const Sample& x) const {
  if (x.sine >= Tracer::kSharp) return false;
  const int s = m_edge.sheet, dir = m_edge.dir;
  const double tol = m_tracer->tolerance(), range = own().high(dir) - own().low(dir);
  const int inward = m_edge.bound == own().low(dir) ? 1 : -1;
  Sheet::Frame f;
  double across[3], uv[2] = {x.uv[s][0], x.uv[s][1]}, there[2] = {foot(x)[0], foot(x)[1]};
  own().frame(uv, m_cells.of[s], f);
  nq_V_AxB(f.S[dir], x.T, across);
  // Surfaces that end in a common edge may reach over it by the tolerance each.
  const double abutting = 4 * tol;
  for (double by = std::clamp(tol / nq_v_len(across, 3), 1e-9 * range, range), reached = 0;;
       by = std::min({2 * by, by + 0.1 * range, range})) {
    double P[3];
    uv[dir] = m_edge.bound + inward * by;
    own().point(uv, m_cells.of[s], P);
    other().foot(P, there, f);
    const double gap = nq_v_dist(P, f.P, 3);
    if (gap > 1.5 * tol) {
      const bool otherEnds = other().onRim(there, 0) || other().onRim(there, 1);
      return otherEnds && reached > abutting && !m_tracer->part(x, m_cells);
    }
    if (!(by < range)) return true;
    reached = std::max(reached, nq_v_dist(P, x.P, 3));
  }
}

// True when the cubics between two places follow the edge and its feet.
bool EdgeRun::fits(const Place& a, const Place& b) const {
  const int o = 1 - m_edge.sheet;
  const double length = Tracer::length(a, b), allowed = kFitShare * m_tracer->tolerance();
  for (int dir : {0, 1})  // details may be as small as a span
    if (length > allowed && std::abs(foot(b)[dir] - foot(a)[dir]) > 1.5 * other().span(dir))
      return false;
  for (double f : {0.5, 0.2, 0.8}) {
    const Place x = Tracer::interpolate(a, b, f, length);
    if (!(parameter(x) >= parameter(a) && parameter(x) <= parameter(b))) return false;
    const Sample exact = at(parameter(x), a);
    // Callers get no point beyond a rim, where the feet may head in a corner without an angle.
    double P[3], Q[3], uv[2] = {foot(x)[0], foot(x)[1]};
    for (int dir : {0, 1})
      if (!other().closed(dir)) uv[dir] = std::clamp(uv[dir], other().low(dir), other().high(dir));
    other().point(uv, m_cells.of[o], P);
    other().point(foot(exact), m_cells.of[o], Q);
    if (!(nq_v_dist(x.P, exact.P, 3) <= allowed && nq_v_dist(P, Q, 3) <= allowed)) return false;
  }
  return true;
}

// Carries the last path on to t. Where no cubic does however short it is, the foot jumps over a
// seam: a new path begins.
void EdgeRun::extend(std::vector<Tracer::Path>& paths, double t, int depth, int& steps) const {
  const Place a = paths.back().places.back(), b = at(t, a);
  if (--steps < 0) {
    paths.back().givenUp = true;
  } else if (fits(a, b)) {
    if (nq_v_dist(a.P, b.P, 3) > 0.1 * m_tracer->slack()) paths.back().places.push_back(b);
  } else if (depth > 2 && (depth > 50 || nq_v_dist(a.P, b.P, 3) < 0.5 * m_tracer->slack())) {
    paths.push_back({{b}, m_cells});
  } else {
    extend(paths, 0.5 * (parameter(a) + t), depth + 1, steps);
    extend(paths, t, depth + 1, steps);
  }
}

std::vector<Tracer::Path> EdgeRun::paths() const {
  const double from = parameter(m_samples.front()), to = parameter(m_samples.back());
  if (!(from < to)) return {};
  const int spans = int(std::ceil((to - from) / own().span(1 - m_edge.dir)));
  int steps = 10000 + 100 * spans;  // ten for a span are the rule
  std::vector<Tracer::Path> all{{{m_samples.front()}, m_cells}};
  for (int i = 1; i <= spans; ++i) extend(all, std::lerp(from, to, double(i) / spans), 0, steps);
  std::erase_if(all, [this](const Tracer::Path& path) {
    return !path.givenUp && lengthOf(path.places) <= 2 * m_tracer->slack();
  });

  double along = 0;  // N1 x N0, where there is one
  for (const Sample& x : m_samples)
    if (Place exact = x; m_tracer->complete(exact, m_cells))
      along += exact.sine * nq_v_dot(exact.T, x.T, 3);
  for (Tracer::Path& path : all) {
    path.cells.contact = touches();
    path.cells.beyond = kSnapShare * m_tracer->tolerance();
    for (Place& x : path.places) x.sine = 1;  // as certain as at a right angle
    if (along < 0) path.reverse();
  }
  return all;
}

}  // namespace nqi
