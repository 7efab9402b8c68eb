#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <optional>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/fitting/SampleFitting.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Sweeping ribs along one rail or two.
//
// Sections at ever more stations are joined by cubics through their control points, until the
// sections between them come out right. Each doubling costs as much as all before it.
//
// At a corner of a rail the surface has a crease, so that it keeps to the rail. Unless the rib only
// moves there, it can't lie right on both sides: it turns in a short span of its own. Bends so
// small that a polyline has them where it stands for a curve, and jumps of the speed, are passed
// over as long as 1,024 even spans can do so; else they become creases, too, and each span is
// halved until it is right.

namespace {

struct Delete {
  template <class T>
  void operator()(T* ob) const {
    nq_delete(&ob);
  }
};
using Spline = std::unique_ptr<nq_spline, Delete>;

// One spline of a curve in space; null when it has gaps.
Spline splineOf(const nq_curve* c) {
  if (!c || !c->first || c->dim != 3) return nullptr;
  Spline s(nq_bs_crv(c));
  if (s && s->next != s.get() && s->next) {
    nq_db_bs_loop(s.release());
    return nullptr;
  }
  if (s) nq_bs_mek(s.get(), 0);
  return s;
}

struct Frame {
  double T[3], U[3], V[3];  // tangent and two directions across, right-handed

  // From this frame's coordinates of P in `other` to space.
  void turn(const Frame& from, const double* P, double* R) const {
    const double t = nq_v_dot(P, from.T, 3), u = nq_v_dot(P, from.U, 3);
    const double v = nq_v_dot(P, from.V, 3);
    for (int c = 0; c < 3; ++c) R[c] = t * T[c] + u * U[c] + v * V[c];
  }
};

// Where a rib turns; from equals to if it only moves on.
struct Corner {
  double from, to;
};

// Frames along a curve that turn about its tangent as little as possible (by double reflection).
// Between the two ends of a corner it keeps the direction before: there the far side of an earlier
// sweep may run back, and turning by nearly half a turn twice would twist it. Only where the curve
// itself turns back, as round a thin strip, the leg between tells about which axis.
class MovingFrame {
 public:
  // All corners, rising.
  MovingFrame(const nq_spline* c, int steps, std::vector<Corner> corners)
      : m_c(c), m_corners(std::move(corners)) {
    nq_domain(c, m_d);
    for (double x : nqi::load(c).P) m_shortest = std::max(m_shortest, 1e-12 * std::abs(x));
    std::vector<double> t;
    for (int i = 1; i <= steps; ++i) t.push_back(std::lerp(m_d[0], m_d[1], double(i) / steps));
    for (const Corner& corner : m_corners) t.push_back(corner.to);
    std::ranges::sort(t);

    Station first = place(m_d[0], 1);
    nq_V_basis_3d(first.frame.T, first.frame.U, first.frame.V);
    m_stations.push_back(first);
    for (double at : t) m_stations.push_back(next(m_stations.back(), at));
  }

  Frame at(double t) const {
    const auto behind = std::ranges::upper_bound(m_stations, t, {}, &Station::t);
    const Station& last = *(behind == m_stations.begin() ? behind : behind - 1);
    return last.t == t ? last.frame : next(last, t).frame;
  }

 private:
  struct Station {
    double t, P[3];
    Frame frame;
  };

  // With the direction behind t or before it, and nothing across.
  Station place(double t, int side) const {
    Station s{t, {}, {}};
    double D[3], *derivative = D, Q[3];
    nq_eval1_n(t, m_c, side, 1, s.P, &derivative);
    if (nq_V_unit(D, s.frame.T, 3)) return s;
    // A curve that stands still: the direction shortly before or behind.
    const double by = 1e-4 * (m_d[1] - m_d[0]);
    const bool back = side < 0 || t + by > m_d[1];
    nq_eval1_0(back ? t - by : t + by, m_c, Q);
    nq_V_AmB(back ? s.P : Q, back ? Q : s.P, D, 3);
    if (!nq_V_unit(D, s.frame.T, 3)) s.frame.T[0] = 1;
    return s;
  }

  // Across a corner only to its end.
  Station next(const Station& last, double t) const {
    const auto corner = std::ranges::upper_bound(m_corners, last.t, {}, &Corner::to);
    if (corner == m_corners.end() || t < corner->from) return moved(last, place(t, 1));
    Station before = moved(last, place(corner->from, -1));
    if (t < corner->to) return before;
    const Station behind = place(t, 1);
    Station leg = behind;
    nq_V_AmB(behind.P, before.P, leg.frame.T, 3);
    nq_V_copy(behind.P, before.P, 3);  // turns on the spot
    const bool turnsBack = nq_v_dot(before.frame.T, behind.frame.T, 3) < -0.9;
    if (turnsBack && nq_V_unit_eps(leg.frame.T, leg.frame.T, 3, m_shortest))
      before = moved(before, leg);
    return moved(before, behind);
  }

  static void reflect(const double* N, double* V) {
    const double nn = nq_v_dot(N, N, 3);
    if (nn > 0) nq_V_peq(-2 * nq_v_dot(N, V, 3) / nn, N, V, 3);
  }
  // Gives `to` the directions across of `from`. A chord that is too short to have a direction, for
  // all its coordinates' rounding, is taken for the tangent.
  Station moved(const Station& from, Station to) const {
    const Frame& f = from.frame;
    Frame& r = to.frame;
    double chord[3], U[3], T[3], change[3];
    nq_V_AmB(to.P, from.P, chord, 3);
    if (!(nq_v_len(chord, 3) > m_shortest)) nq_V_copy(f.T, chord, 3);
    nq_V_copy(f.U, U, 3);
    nq_V_copy(f.T, T, 3);
    reflect(chord, U);
    reflect(chord, T);
    nq_V_AmB(r.T, T, change, 3);
    reflect(change, U);
    nq_V_peq(-nq_v_dot(U, r.T, 3), r.T, U, 3);
    nq_V_unit(U, r.U, 3);
    nq_V_AxB(r.T, r.U, r.V);
    return to;
  }

  const nq_spline* m_c;
  double m_d[2], m_shortest = 0;
  std::vector<Corner> m_corners;
  std::vector<Station> m_stations;  // rising
};

// Inner parameters where the curve has a corner, or where its derivative jumps at all, rising.
std::vector<double> cornersOf(const nq_spline* c, bool small) {
  constexpr double kCorner = 0.1;  // radians; a polyline turns by less where it stands for a curve
  constexpr double kJump = 1e-6;   // of the speed; smooth rails have less by rounding
  const nqi::SplineArrays b = nqi::load(c);
  std::vector<double> corners;
  for (const nqi::KnotRun& run : nqi::knotRuns(b)) {
    if (run.mult < b.deg || run.t <= b.start() || run.t >= b.end()) continue;
    double before[3], behind[3], *sides[] = {before, behind};
    nq_eval1_n(run.t, c, -1, 1, nullptr, &sides[0]);
    nq_eval1_n(run.t, c, 1, 1, nullptr, &sides[1]);
    if (small) {
      if (nq_v_dist(before, behind, 3) > kJump * nq_v_len(before, 3)) corners.push_back(run.t);
      continue;
    }
    if (nq_V_unit(before, before, 3) && nq_V_unit(behind, behind, 3) &&
        nq_v_dot(before, behind, 3) < std::cos(kCorner))
      corners.push_back(run.t);
  }
  return corners;
}

// Where the curve is nearest to P; at a corner to the last bit.
double placeOf(const double* P, const nq_spline* c) {
  double t = 0, d[2];
  nq_domain(c, d);
  if (rma_clspt_crv(c, P, 0, &t) != 0) return d[0];
  for (const nqi::KnotRun& run : nqi::knotRuns(nqi::load(c)))
    if (std::abs(run.t - t) < 1e-7 * (d[1] - d[0])) return run.t;
  return t;
}

using Points = std::vector<double>;  // control points of a section, three coordinates each

class Sweep {
 public:
  Sweep(const nq_spline* rail1, const nq_spline* rail2, const std::vector<Spline>& ribs)
      : m_rail1(rail1), m_rail2(rail2), m_rib(nqi::load(ribs[0].get())) {
    nq_domain(rail1, m_d);
    if (rail2) nq_domain(rail2, m_d2);
    for (const Spline& rib : ribs) {
      Points points;
      const nq_cnd* node = rib->first;
      for (int i = 0; i < rib->n + rib->deg; ++i, node = node->next)
        points.insert(points.end(), node->crd, node->crd + 3);
      double t = m_d[0];
      if (ribs.size() > 1) t = placeOf(points.data(), rail1);
      m_places.push_back({t, std::move(points)});
    }
    std::ranges::sort(m_places, {}, &Place::t);
  }

  nq_surface* surface() {
    findCorners(false);
    // A smooth rail is worth more stations, unless it has as many ripples itself, as the far side
    // of an earlier sweep has.
    const bool smooth = m_rail1->n < kMostSpans && cornersOfRails(true).empty();
    for (int n = 8; n <= kMostSpans; n *= 2) {
      const std::vector<double> t = evenStations(n);
      const nqi::SplineArrays rows = through(t);
      if (misses(rows, t, n == kMostSpans && !smooth, 1).empty()) return withRows(rows);
    }
    findCorners(true);
    return refined();
  }

 private:
  static constexpr int kSteps = 2048, kMostSpans = 1024;
  const double m_tolerance = 10 * NQ_tol_dist;
  struct Place {
    double t;
    Points points;
    Frame frame = {};  // of the rail
  };

  // Begins with the spans of the rails, and halves those that miss: tight bends may need stations a
  // thousand times as close as elsewhere. Gives nothing if that doesn't help.
  nq_surface* refined() const {
    std::vector<double> t = stations(knotsOfRails(), shortest());
    for (const size_t most = 8 * t.size() + 64 * kMostSpans; t.size() < most;) {
      const nqi::SplineArrays rows = through(t);
      const std::vector<double> more = misses(rows, t, t.size() > 4 * kMostSpans, t.size());
      if (more.empty()) return withRows(rows);
      t.insert(t.end(), more.begin(), more.end());
      std::ranges::sort(t);
    }
    return nullptr;
  }

  std::vector<double> knotsOfRails() const {
    std::vector<double> t;
    for (const nqi::KnotRun& run : nqi::knotRuns(nqi::load(m_rail1))) t.push_back(run.t);
    if (m_rail2)
      for (const nqi::KnotRun& run : nqi::knotRuns(nqi::load(m_rail2)))
        t.push_back(sameShare(run.t, m_d2, m_d));
    return t;
  }

  std::vector<double> cornersOfRails(bool small) const {
    std::vector<double> at = cornersOf(m_rail1, small);
    if (m_rail2)
      for (double t : cornersOf(m_rail2, small)) at.push_back(sameShare(t, m_d2, m_d));
    std::ranges::sort(at);
    const auto same = [&](double a, double b) { return b - a < shortest(); };
    at.erase(std::unique(at.begin(), at.end(), same), at.end());  // both rails may have it
    std::erase_if(at, [&](double t) { return same(m_d[0], t) || same(t, m_d[1]); });
    return at;
  }
  // Closer to a knot the kernel takes a parameter for the knot itself.
  double rightBefore() const { return std::max(1e-9 * (m_d[1] - m_d[0]), 2 * NQ_tol_knot); }
  double shortest() const { return 10 * rightBefore(); }  // in less, ribs may turn as they like

  void findCorners(bool small) {
    m_corners.clear();
    // The far side of such a sweep has two corners, between which the next rib turns as well. With
    // spans of their own there, the sides of a profile would double them one by one.
    const std::vector<double> at = cornersOfRails(true), large = cornersOfRails(false);
    std::vector<Corner> all;
    for (size_t i = 0; i < at.size(); ++i) {
      const bool both = i + 1 < at.size() && isShortAndStraight(at[i], at[i + 1]) &&
                        !(lastRibBefore(at[i + 1]) > at[i]);
      const Corner c{at[i], at[i + both]};
      const auto next = std::ranges::lower_bound(large, c.from - shortest());
      const bool isLarge = next != large.end() && *next < c.to + shortest();
      if (small || isLarge) m_corners.push_back(c);
      if (isLarge)
        all.push_back(c);
      else
        for (size_t k = i; k <= i + both; ++k) all.push_back({at[k], at[k]});
      i += both;
    }
    m_frames.emplace(m_rail1, kSteps, std::move(all));
    for (Place& place : m_places) place.frame = m_frames->at(place.t);
    double last = m_d[0];
    for (Corner& c : m_corners) {
      if (c.from < c.to)
        c.from -= rightBefore();
      else if (!areNear(section(c.from - rightBefore()), section(c.from)))
        c.from = turnStart(last, c.to);
      last = c.to;
    }
  }

  // The rib turns straight on, so it must not take long where the rails are curved.
  double turnStart(double last, double t) const {
    last = std::max(last, lastRibBefore(t));
    double from = std::max(t - longestTurn(), std::midpoint(last, t));
    while (bulge(from, t) > m_tolerance / 2) from = std::midpoint(from, t);
    return from;
  }
  bool isShortAndStraight(double from, double to) const {
    return to - from < 1.01 * longestTurn() && bulge(from, to) <= m_tolerance / 2 &&
           isInPlane(from, to);
  }
  // Whether the way lies in the plane of the rail's directions before and behind, as it does on the
  // far side of a turn. A short leg between two corners points elsewhere, and ribs turn at both.
  bool isInPlane(double from, double to) const {
    double P[3], way[3], before[3], behind[3], normal[3], *sides[] = {before, behind};
    nq_eval1_n(from, m_rail1, -1, 1, P, &sides[0]);
    nq_eval1_n(to, m_rail1, 1, 1, way, &sides[1]);
    nq_V_AmB(way, P, way, 3);
    nq_V_AxB(before, behind, normal);
    return std::abs(nq_v_dot(way, normal, 3)) <= 0.05 * nq_v_len(way, 3) * nq_v_len(normal, 3);
  }
  double lastRibBefore(double t) const {
    const auto next = std::ranges::lower_bound(m_places, t, {}, &Place::t);
    return next == m_places.begin() ? m_d[0] : std::prev(next)->t;
  }
  double longestTurn() const { return (m_d[1] - m_d[0]) / kMostSpans; }

  // Of the rails beside their chords.
  double bulge(double from, double to) const {
    const double first = bulge(m_rail1, from, to);
    if (!m_rail2) return first;
    return std::max(first, bulge(m_rail2, sameShare(from, m_d, m_d2), sameShare(to, m_d, m_d2)));
  }
  static double bulge(const nq_spline* rail, double from, double to) {
    double P[3], Q[3], R[3], most = 0;
    nq_eval1_0(from, rail, P);
    nq_eval1_0(to, rail, R);
    for (double share : {0.25, 0.5, 0.75}) {  // an S crosses its chord in the middle
      nq_eval1_0(std::lerp(from, to, share), rail, Q);
      for (int c = 0; c < 3; ++c) Q[c] -= std::lerp(P[c], R[c], share);
      most = std::max(most, nq_v_len(Q, 3));
    }
    return most;
  }
  static double sameShare(double t, const double* from, const double* to) {
    return to[0] + (t - from[0]) / (from[1] - from[0]) * (to[1] - to[0]);
  }

  std::vector<double> evenStations(int n) const {
    const double spacing = (m_d[1] - m_d[0]) / n;
    std::vector<double> t;
    for (int i = 0; i <= n; ++i) t.push_back(m_d[0] + i * spacing);
    return stations(std::move(t), 0.01 * spacing);
  }
  // With the places of the ribs and the corners.
  std::vector<double> stations(std::vector<double> t, double close) const {
    for (const Place& place : m_places) t.push_back(place.t);
    std::ranges::sort(t);
    const auto same = [&](double a, double b) { return b - a < close; };
    t.erase(std::unique(t.begin(), t.end(), same), t.end());
    t.back() = m_d[1];

    for (const Corner& c : m_corners)
      t.erase(std::lower_bound(t.begin() + 1, t.end() - 1, c.from - close),
              std::upper_bound(t.begin() + 1, t.end() - 1, c.to + close));
    for (const Corner& c : m_corners) t.insert(t.end(), {c.from, c.to});
    std::ranges::sort(t);
    t.erase(std::unique(t.begin(), t.end()), t.end());
    return t;
  }

  bool areNear(const Points& a, const Points& b) const {
    for (size_t i = 0; i < a.size(); i += 3)
      if (!(nq_v_dist(&a[i], &b[i], 3) <= m_tolerance)) return false;
    return true;
  }

  // The rib of one place moved to t.
  Points moved(const Place& place, double t) const {
    const Frame &from = place.frame, to = m_frames->at(t);
    double P[3], start[3], chord[3], scale = 1, turnAxis[3] = {}, cosine = 1, sine = 0;
    nq_eval1_0(t, m_rail1, P);
    nq_V_copy(place.points.data(), start, 3);
    if (m_rail2) {  // the end goes to the second rail
      double target[3], own[3];
      nq_eval1_0(sameShare(t, m_d, m_d2), m_rail2, target);
      nq_V_AmB(target, P, target, 3);
      nq_V_AmB(&place.points[place.points.size() - 3], start, chord, 3);
      to.turn(from, chord, own);
      const double length = nq_v_len(own, 3);
      if (length > NQ_tol_dist) {
        scale = nq_v_len(target, 3) / length;
        nq_V_AxB(own, target, turnAxis);
        sine = nq_v_len(turnAxis, 3) / (length * length * scale);
        cosine = nq_v_dot(own, target, 3) / (length * length * scale);
        if (!(nq_V_unit_eps(turnAxis, turnAxis, 3, 1e-14 * length * length))) sine = 0, cosine = 1;
      }
    } else {  // a rib that does not begin on the rail keeps its distance
      nq_eval1_0(place.t, m_rail1, start);
    }
    Points points(place.points.size());
    for (size_t i = 0; i < points.size(); i += 3) {
      double Q[3], R[3];
      nq_V_AmB(&place.points[i], start, Q, 3);
      to.turn(from, Q, R);
      if (m_rail2) nq_V_rotate_3d(R, turnAxis, std::atan2(sine, cosine), R);
      nq_V_ApbB(P, scale, R, &points[i], 3);
    }
    return points;
  }

  Points section(double t) const {
    size_t i = 0;
    while (i + 1 < m_places.size() && m_places[i + 1].t <= t) ++i;
    Points points = moved(m_places[i], t);
    if (i + 1 == m_places.size() || t <= m_places[i].t) return points;
    const double f = (t - m_places[i].t) / (m_places[i + 1].t - m_places[i].t);
    const Points other = moved(m_places[i + 1], t);
    for (size_t k = 0; k < points.size(); ++k) points[k] += f * (other[k] - points[k]);
    return points;
  }

  // Whole sections as points, homogeneous; empty if any is not finite.
  nqi::SplineArrays through(const std::vector<double>& t) const {
    nqi::SplineArrays whole;
    nqi::Samples rows;
    rows.dim = m_rib.points() * m_rib.stride();
    for (const double at : t) {
      rows.t.push_back(at);
      append(section(at), 1, rows.P);
      if (at != t.back() && !isCrease(at)) continue;
      if (!nqi::tidy(rows)) return {};
      nqi::SplineArrays piece = smoothThrough(rows);
      whole.n ? nqi::join(whole, std::move(piece)) : void(whole = std::move(piece));
      rows.t = {at};
      rows.P.erase(rows.P.begin(), rows.P.end() - rows.dim);
    }
    return whole;
  }
  // Where a rib turns it moves straight on. Elsewhere the ends have exact slopes: the next side of
  // a profile is swept square to the far end of this one, and the wider it is, the more it feels
  // how that is tilted.
  nqi::SplineArrays smoothThrough(const nqi::Samples& rows) const {
    const double* ends[2] = {};
    const auto next = rows.t.begin() + 1, last = rows.t.end() - 1;
    const double length = std::min(*next - rows.t[0], *last - *(last - 1));
    const bool hasSlopes = length > 100 * shortest();  // else parameters have too few digits
    if (turnsFrom(rows.t[0]) || !hasSlopes) return nqi::interpolate(rows, ends);
    const std::vector<double> slopes[] = {slope(rows.t[0], *next), slope(*last, *(last - 1))};
    for (int end : {0, 1}) ends[end] = slopes[end].data();
    return nqi::interpolate(rows, ends);
  }
  // The weight is 1, or 0 for a slope.
  void append(const Points& points, double weight, std::vector<double>& rows) const {
    for (int i = 0; i < m_rib.points(); ++i) {
      const double w = m_rib.rat ? m_rib.point(i)[3] : 1;
      for (int c = 0; c < 3; ++c) rows.push_back(w * points[3 * i + c]);
      if (m_rib.rat) rows.push_back(weight * w);
    }
  }
  // How the sections move at t, by the cubic through four of them on the way to the next station.
  std::vector<double> slope(double t, double next) const {
    constexpr double kShares[] = {-11 / 6.0, 3, -1.5, 1 / 3.0};
    const double step = (next - t) / 8;
    Points sum(3 * m_rib.points());
    for (int i = 0; i < 4; ++i) {
      const Points points = section(t + i * step);
      for (size_t k = 0; k < sum.size(); ++k) sum[k] += kShares[i] / step * points[k];
    }
    std::vector<double> row;
    append(sum, 0, row);
    return row;
  }

  nq_surface* withRows(const nqi::SplineArrays& rows) const {
    if (!rows.n) return nullptr;
    nqi::SurfaceArrays net;
    net.dim = 3;
    net.rat = m_rib.rat;
    net.deg[1] = m_rib.deg, net.n[1] = m_rib.n, net.form[1] = m_rib.form, net.t[1] = m_rib.t;
    net.setAlong(0, rows);
    return nqi::make(net);
  }

  bool isCrease(double t) const {
    return std::ranges::binary_search(m_corners, t, {}, &Corner::from) ||
           std::ranges::binary_search(m_corners, t, {}, &Corner::to);
  }
  bool turnsFrom(double t) const {
    const auto corner = std::ranges::lower_bound(m_corners, t, {}, &Corner::from);
    return corner != m_corners.end() && corner->from == t && t < corner->to;
  }

  // Middles of up to `most` spans in which sections are wrong: in the middle or at a place that
  // differs from span to span, as else the stations could pass over a rail's regular waves.
  std::vector<double> misses(const nqi::SplineArrays& rows, const std::vector<double>& t,
                             bool onlyAtRails, size_t most) const {
    std::vector<double> middles;
    if (!rows.n) return middles;
    double share = 0;
    for (size_t k = 0; k + 1 < t.size() && middles.size() < most; ++k) {
      share = std::fmod(share + std::numbers::phi, 1);
      if (turnsFrom(t[k])) continue;
      const double middle = std::midpoint(t[k], t[k + 1]);
      const bool atRails = onlyAtRails || t[k + 1] - t[k] < shortest();
      if (!isNear(rows, middle, atRails) ||
          !isNear(rows, std::lerp(t[k], t[k + 1], 0.1 + 0.8 * share), atRails))
        middles.push_back(middle);
    }
    return middles;
  }
  bool isNear(const nqi::SplineArrays& rows, double t, bool onlyAtRails) const {
    const Points exact = section(t);
    std::vector<double> row(rows.dim);
    nqi::eval(rows, t, 1, 0, row.data());
    const double* point = row.data();
    for (size_t i = 0; i < exact.size(); i += 3, point += m_rib.stride()) {
      const bool isAtRail = i == 0 || (m_rail2 && i + 3 == exact.size());
      if (!isAtRail && onlyAtRails) continue;
      double P[3];
      nq_V_copy(point, P, 3);
      if (m_rib.rat) nqi::dehomogenise(3, 0, point, P);
      if (!(nq_v_dist(&exact[i], P, 3) <= m_tolerance)) return false;
    }
    return true;
  }

  const nq_spline *m_rail1, *m_rail2;
  const nqi::SplineArrays m_rib;  // the first one, for what they have in common
  std::optional<MovingFrame> m_frames;
  double m_d[2], m_d2[2] = {};
  std::vector<Place> m_places;    // by rising t
  std::vector<Corner> m_corners;  // too
};

// Turns a rail round whose end lies at the point.
void startAt(nq_spline* rail, const double* P) {
  double d[2], start[3], end[3];
  nq_domain(rail, d);
  nq_set_pt_soe_bs(rail, 0, start);
  nq_set_pt_soe_bs(rail, 1, end);
  if (nq_v_dist(P, end, 3) >= nq_v_dist(P, start, 3)) return;
  nq_bs_rev_dir(rail);
  nq_bs_chv_ln(rail, d[0], d[1]);
}

bool isStraight(const nq_spline* c) {
  double start[3], end[3], along[3];
  nq_set_pt_soe_bs(c, 0, start);
  nq_set_pt_soe_bs(c, 1, end);
  nq_V_AmB(end, start, along, 3);
  if (!nq_V_unit(along, along, 3)) return false;
  const nq_cnd* node = c->first;
  for (int i = 0; i < c->n + c->deg; ++i, node = node->next) {
    double off[3];
    nq_V_AmB(node->crd, start, off, 3);
    nq_V_peq(-nq_v_dot(off, along, 3), along, off, 3);
    if (!(nq_v_len(off, 3) <= 0.01 * NQ_tol_dist)) return false;
  }
  return true;
}

nq_surface* sweep(const nq_curve* r1, const nq_curve* r2, int n, nq_curve** curves) {
  const Spline rail1 = splineOf(r1), rail2 = splineOf(r2);
  if (!rail1 || (r2 && !rail2) || n < 1 || !curves) return nullptr;
  std::vector<Spline> ribs;
  for (int i = 0; i < n; ++i) {
    ribs.push_back(splineOf(curves[i]));
    if (!ribs.back()) return nullptr;
  }
  // Twice round, since a later rib may bring knots that earlier ones lack.
  for (int round = 0; round < 2; ++round)
    for (int i = 1; i < n; ++i)
      if (nq_bs_compat(ribs[0].get(), ribs[i].get()) != 0) return nullptr;

  double start[3], end[3], first[3];
  nq_set_pt_soe_bs(ribs[0].get(), 0, start);
  nq_set_pt_soe_bs(ribs[0].get(), 1, end);
  startAt(rail1.get(), start);
  if (rail2) startAt(rail2.get(), end);
  if (rail2 || n > 1 || !isStraight(rail1.get()))
    return Sweep(rail1.get(), rail2.get(), ribs).surface();
  nq_surface* s = nq_srf_sum(rail1.get(), ribs[0].get());
  nq_set_pt_soe_bs(rail1.get(), 0, first);
  nq_V_AmB(start, first, start, 3);
  if (s && nq_v_len(start, 3) > 0) nq_translate(s, start);
  return s;
}

}  // namespace

nq_shell* nq_sh_ribs_2rail(const nq_curve* r1, const nq_curve* r2, int n, nq_curve** ribs,
                           int* status) {
  nq_surface* s = sweep(r1, r2, n, ribs);
  if (!s) {
    if (status) *status = 1;
    return nullptr;
  }
  nq_set_formuv(s);
  nq_set_poleuv(s);
  return nq_bld_sh(nullptr, nullptr, nullptr, 0, nq_face_srf(s));
}
