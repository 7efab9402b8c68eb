#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "krNQ/Owned.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/fitting/SampleFitting.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Sweeping ribs along one rail or two.
//
// Ribs are kept in frames that go with the rail and turn about it as little as possible, or look at
// the second rail; between two ribs stands their blend. Where the rail has a corner, each point of
// the rib runs on along its leg to the plane between the legs, as mouldings are mitred, and that is
// a rib, too. From rib to rib the sections are joined by cubics, with more of them where one
// between is off.

namespace {

using krNQ::OwnedSpline;

// One spline of a curve in space; null when it has gaps.
OwnedSpline splineOf(const nq_curve* c) {
  if (!c || !c->first || c->dim != 3) return {};
  OwnedSpline s(nq_bs_crv(c));
  if (s && s->next != s.get() && s->next) {
    nq_db_bs_loop(s.release());
    return {};
  }
  if (s) nq_bs_mek(s.get(), 0);
  return s;
}

struct Frame {
  double T[3], U[3], V[3];  // tangent and two directions across, right-handed

  void toLocal(const double* P, double* R) const {
    const double local[] = {nq_v_dot(P, T, 3), nq_v_dot(P, U, 3), nq_v_dot(P, V, 3)};
    nq_V_copy(local, R, 3);
  }
  void toSpace(const double* P, double* R) const {
    const double t = P[0], u = P[1], v = P[2];
    for (int c = 0; c < 3; ++c) R[c] = t * T[c] + u * U[c] + v * V[c];
  }
};

struct Station {
  double t, P[3], speed;
  Frame frame;
};

// A point of the curve with its direction behind t or before it, and nothing across.
Station placeOn(const nq_spline* c, double t, int side) {
  constexpr double kRest = 1e-9;  // of what the next derivative gives over the whole curve
  double d[2], D[3][3], *derivatives[] = {D[0], D[1], D[2]};
  nq_domain(c, d);
  Station s{t, {}, 0, {}};
  nq_eval1_n(t, c, side, 3, s.P, derivatives);
  s.speed = nq_v_len(D[0], 3);
  // Where a curve stands still the next derivative has the direction, against it before t.
  int k = 0;
  while (k < 2 && nq_v_len(D[k], 3) <= kRest * (d[1] - d[0]) * nq_v_len(D[k + 1], 3)) ++k;
  if (!nq_V_unit(D[k], s.frame.T, 3)) s.frame.T[0] = 1;
  if (side < 0 && k == 1)
    for (double& x : s.frame.T) x = -x;
  return s;
}

std::vector<double> knotsOf(const nq_spline* c) {
  std::vector<double> knots;
  for (const nqi::KnotRun& run : nqi::knotRuns(nqi::load(c))) knots.push_back(run.t);
  return knots;
}

// Inner parameters where the derivative jumps, rising.
std::vector<double> jumpsOf(const nq_spline* c) {
  constexpr double kJump = 1e-6;  // of the derivative; smooth rails have less by rounding
  const nqi::SplineArrays b = nqi::load(c);
  std::vector<double> jumps;
  for (const nqi::KnotRun& run : nqi::knotRuns(b)) {
    if (run.mult < b.deg || run.t <= b.start() || run.t >= b.end()) continue;
    const Station before = placeOn(c, run.t, -1), behind = placeOn(c, run.t, 1);
    if (nq_v_dist(before.frame.T, behind.frame.T, 3) > kJump ||
        std::abs(before.speed - behind.speed) > kJump * before.speed)
      jumps.push_back(run.t);
  }
  return jumps;
}

constexpr double kCorner = 0.1;  // radians; polylines that stand for curves turn by less

std::vector<double> cornersOf(const nq_spline* c) {
  std::vector<double> corners = jumpsOf(c);
  std::erase_if(corners, [&](double t) {
    const Station before = placeOn(c, t, -1), behind = placeOn(c, t, 1);
    return nq_v_dot(before.frame.T, behind.frame.T, 3) >= std::cos(kCorner);
  });
  return corners;
}

// Frames along a curve that turn about its tangent as little as possible (by double reflection).
// Where the derivative jumps there are two, before and behind.
class MovingFrame {
 public:
  explicit MovingFrame(const nq_spline* c) : m_c(c) {
    constexpr int kSteps = 16;  // from knot to knot; the error falls with their fourth power
    const nqi::SplineArrays b = nqi::load(c);
    for (double x : b.P) m_shortest = std::max(m_shortest, 1e-12 * std::abs(x));
    const std::vector<double> jumps = jumpsOf(c);
    Station first = placeOn(c, b.start(), 1);
    nq_V_basis_3d(first.frame.T, first.frame.U, first.frame.V);
    m_stations.push_back(first);
    double last = b.start();
    for (double knot : knotsOf(c)) {
      if (knot == last) continue;
      for (int i = 1; i < kSteps; ++i) add(std::lerp(last, knot, double(i) / kSteps), -1);
      add(knot, -1);
      if (std::ranges::binary_search(jumps, knot)) add(knot, 1);
      last = knot;
    }
  }

  Station at(double t, int side) const {
    const auto next = side < 0 ? std::ranges::lower_bound(m_stations, t, {}, &Station::t)
                               : std::ranges::upper_bound(m_stations, t, {}, &Station::t);
    if (side < 0 && next != m_stations.end() && next->t == t) return *next;
    const Station& last = *(next == m_stations.begin() ? next : next - 1);
    return last.t == t ? last : moved(last, placeOn(m_c, t, side));
  }

 private:
  void add(double t, int side) {
    m_stations.push_back(moved(m_stations.back(), placeOn(m_c, t, side)));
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
  double m_shortest = 0;
  std::vector<Station> m_stations;  // rising
};

// Where the curve is nearest to P; at a corner to the last bit.
double placeOf(const double* P, const nq_spline* c) {
  double t = 0, d[2];
  nq_domain(c, d);
  if (rma_clspt_crv(c, P, 0, &t) != 0) return d[0];
  for (const nqi::KnotRun& run : nqi::knotRuns(nqi::load(c)))
    if (std::abs(run.t - t) < 1e-7 * (d[1] - d[0])) return run.t;
  return t;
}

bool isClosed(const nq_spline* c) {
  double start[3], end[3];
  nq_set_pt_soe_bs(c, 0, start);
  nq_set_pt_soe_bs(c, 1, end);
  return nq_v_dist(start, end, 3) <= NQ_tol_dist;
}

using Points = std::vector<double>;  // control points of a section, each with its weight

class Sweep {
 public:
  Sweep(const nq_spline* rail1, const nq_spline* rail2, const std::vector<OwnedSpline>& ribs)
      : m_rail1(rail1), m_rail2(rail2), m_shape(nqi::load(ribs[0].get())), m_frames(rail1) {
    nq_domain(rail1, m_d);
    if (rail2) nq_domain(rail2, m_d2);
    const nq_mmbox* box = nq_box(rail1);  // models in metres are small
    m_tolerance = std::min(10 * NQ_tol_dist, 1e-5 * nq_v_dist(box->min, box->max, 3));
    for (int c = 0; c < 3; ++c)  // and some are far away
      for (double x : {box->min[c], box->max[c]})
        m_tolerance = std::max(m_tolerance, 1e-10 * std::abs(x));
    for (const OwnedSpline& rib : ribs) m_ribs.push_back(given(rib.get(), ribs.size() == 1));
    std::ranges::sort(m_ribs, {}, &Rib::t);
    const auto [first, last] = std::ranges::unique(
        m_ribs, [&](const Rib& a, const Rib& b) { return b.t - a.t < shortest(); });
    m_ribs.erase(first, last);
    addEnds();
    if (rail2) joinRails();
    m_knots = ofBothRails(knotsOf(rail1), rail2 ? knotsOf(rail2) : std::vector<double>());
    addMitres();
  }

  nq_surface* surface() const {
    nqi::SplineArrays rows;
    for (size_t i = 0; i + 1 < m_ribs.size(); ++i) {
      nqi::SplineArrays piece = between(m_ribs[i], m_ribs[i + 1]);
      if (!piece.n) return nullptr;
      rows.n ? nqi::join(rows, std::move(piece)) : void(rows = std::move(piece));
    }
    return withRows(rows);
  }

 private:
  struct Joint {
    double t, second = 0;  // parameters of the first rail and of the second
  };
  struct Rib : Joint {
    Points before, behind;  // in the frames there
  };

  // The way from `start`, a point of the first rail, to the second rail at that parameter.
  void wayAcross(double second, const double* start, double* way) const {
    nq_eval1_0(second, m_rail2, way);
    nq_V_AmB(way, start, way, 3);
  }
  // Between two rails the frames look at the second one: rails that wind go round each other.
  Station placeAt(const Joint& joint, int side) const {
    Station place = m_frames.at(joint.t, side);
    if (!m_rail2) return place;
    Frame& f = place.frame;
    double across[3];
    wayAcross(joint.second, place.P, across);
    nq_V_peq(-nq_v_dot(across, f.T, 3), f.T, across, 3);
    if (nq_V_unit(across, across, 3)) {
      nq_V_copy(across, f.U, 3);
      nq_V_AxB(f.T, f.U, f.V);
    }
    return place;
  }

  // Closer to a knot the kernel takes a parameter for the knot itself.
  double shortest() const { return std::max(1e-8 * (m_d[1] - m_d[0]), 20 * NQ_tol_knot); }
  // Between two joints the rails are run through in step.
  double onSecond(double t) const {
    const auto b =
        std::ranges::upper_bound(m_joints.begin() + 1, m_joints.end() - 1, t, {}, &Joint::t);
    const auto a = b - 1;
    return a->second + (t - a->t) / (b->t - a->t) * (b->second - a->second);
  }
  // Finds where the rails are in step: at the ribs, and at the corners between two ribs if both
  // rails have as many there.
  void joinRails() {
    const std::vector<double> first = cornersOf(m_rail1), second = cornersOf(m_rail2);
    const auto inside = [](const std::vector<double>& corners, double from, double to) {
      const auto begin = std::ranges::upper_bound(corners, from);
      return std::vector(begin, std::lower_bound(begin, corners.end(), to));
    };
    m_joints = {m_ribs[0]};
    for (size_t i = 1; i < m_ribs.size(); ++i) {
      const Rib &a = m_ribs[i - 1], &b = m_ribs[i];
      const std::vector<double> t = inside(first, a.t, b.t), u = inside(second, a.second, b.second);
      for (size_t k = 0; t.size() == u.size() && k < t.size(); ++k)
        m_joints.push_back({t[k], u[k]});
      m_joints.push_back(b);
    }
  }
  // Parameters of the second rail join those of the first, rising. What is there already stays as
  // it is, to the last bit.
  std::vector<double> ofBothRails(const std::vector<double>& first,
                                  const std::vector<double>& second) const {
    std::vector<double> both = first;
    for (double t : second)
      for (size_t i = 0; i + 1 < m_joints.size(); ++i) {
        const Joint &a = m_joints[i], &b = m_joints[i + 1];
        if (!((t - a.second) * (t - b.second) < 0)) continue;
        const double at = a.t + (t - a.second) / (b.second - a.second) * (b.t - a.t);
        const auto near = std::ranges::lower_bound(first, at - shortest());
        if (near == first.end() || *near > at + shortest()) both.push_back(at);
      }
    std::ranges::sort(both);
    return both;
  }

  // ---- Ribs

  Rib given(const nq_spline* rib, bool atStart) const {
    Points points;
    const nq_cnd* node = rib->first;
    for (int i = 0; i < m_shape.points(); ++i, node = node->next)
      points.insert(points.end(),
                    {node->crd[0], node->crd[1], node->crd[2], m_shape.rat ? node->crd[3] : 1});
    const double t = atStart ? m_d[0] : placeOf(points.data(), m_rail1);
    const double second =
        m_rail2 && !atStart ? endOnSecond(t, &points[points.size() - 4]) : m_d2[0];
    // Between two rails it begins on the first one; else it keeps its distance.
    double start[3];
    nq_V_copy(points.data(), start, 3);
    if (!m_rail2) nq_eval1_0(t, m_rail1, start);
    for (size_t i = 0; i < points.size(); i += 4) nq_V_AmB(&points[i], start, &points[i], 3);
    return standing({t, second}, points);
  }
  // The seam of a closed rail is at both its ends: then that counts which goes with t.
  double endOnSecond(double t, const double* P) const {
    const double at = placeOf(P, m_rail2);
    const double ahead = (at - m_d2[0]) / (m_d2[1] - m_d2[0]) - (t - m_d[0]) / (m_d[1] - m_d[0]);
    if (!isClosed(m_rail2) || std::abs(ahead) < 0.5) return at;
    return m_d2[ahead < 0];
  }
  Rib standing(const Joint& joint, const Points& offsets) const {
    const Frame before = placeAt(joint, -1).frame, behind = placeAt(joint, 1).frame;
    Rib rib{joint, offsets, offsets};
    for (size_t i = 0; i < offsets.size(); i += 4) {
      before.toLocal(&offsets[i], &rib.before[i]);
      behind.toLocal(&offsets[i], &rib.behind[i]);
    }
    return rib;
  }
  // An end without a rib has the nearest one, or on a closed rail the blend of those on both sides
  // of the seam.
  void addEnds() {
    Rib &first = m_ribs.front(), &last = m_ribs.back();
    if (first.t - m_d[0] < shortest()) first.t = m_d[0];
    if (m_d[1] - last.t < shortest()) last.t = m_d[1];
    Rib start{{m_d[0], m_d2[0]}, first.before, first.before};
    Rib end{{m_d[1], m_d2[1]}, last.behind, last.behind};
    if (m_ribs.size() > 1 && isClosed(m_rail1)) {
      const Points seam = overSeam(last, first);
      start = standing(start, seam);
      end = standing(end, seam);
    }
    if (end.t > last.t) m_ribs.push_back(end);
    if (start.t < m_ribs.front().t) m_ribs.insert(m_ribs.begin(), start);
  }
  Points overSeam(const Rib& last, const Rib& first) const {
    const double before = m_d[1] - last.t, behind = first.t - m_d[0];
    const double share = before > 0 ? before / (before + behind) : 0;
    const Frame end = placeAt({m_d[1], m_d2[1]}, -1).frame,
                start = placeAt({m_d[0], m_d2[0]}, 1).frame;
    Points a = last.behind, b = first.before;
    for (size_t i = 0; i < a.size(); i += 4) {
      end.toSpace(&a[i], &a[i]);
      start.toSpace(&b[i], &b[i]);
      for (size_t k = i; k < i + 4; ++k) a[k] = std::lerp(a[k], b[k], share);
    }
    return a;
  }
  // Adds a rib at each jump of a rail's derivative that has none. All are made of the ribs that
  // were given.
  void addMitres() {
    const std::vector<double> jumps =
        ofBothRails(jumpsOf(m_rail1), m_rail2 ? jumpsOf(m_rail2) : std::vector<double>());
    std::vector<Rib> all = m_ribs;
    for (double t : jumps) {
      const auto next = std::ranges::upper_bound(m_ribs, t, {}, &Rib::t), last = next - 1;
      if (t - last->t >= shortest() && next->t - t >= shortest())
        all.push_back(mitred({t, m_rail2 ? onSecond(t) : 0}, blend(*last, *next, t)));
    }
    std::ranges::sort(all, {}, &Rib::t);
    m_ribs = std::move(all);
  }
  // The rib in the plane that halves the corner. Where the speed alone jumps it stays as it is.
  Rib mitred(const Joint& joint, Points rib) const {
    constexpr double kSharpest = 0.1;  // beyond 154 degrees: else there are spikes
    const Station place = placeAt(joint, -1);
    const Frame &before = place.frame, behind = placeAt(joint, 1).frame;
    const double cosine = nq_v_dot(before.T, behind.T, 3);
    double between[3];
    nq_V_ApB(before.T, behind.T, between, 3);
    nq_V_unit(between, between, 3);
    for (size_t i = 0; i < rib.size(); i += 4) {
      // How far it leans along the rail would set all walls askew behind a corner.
      const double leaning = cosine < std::cos(kCorner) ? 0 : rib[i];
      rib[i] = 0;
      before.toSpace(&rib[i], &rib[i]);
      const double way = -nq_v_dot(&rib[i], behind.T, 3) / std::max(kSharpest, 1 + cosine);
      nq_V_peq(way, before.T, &rib[i], 3);
      nq_V_peq(leaning, between, &rib[i], 3);
    }
    if (m_rail2) reachSecondRail(joint.second, place.P, rib);
    return standing(joint, rib);
  }

  // ---- Sections

  static Points blend(const Rib& a, const Rib& b, double t) {
    const double share = (t - a.t) / (b.t - a.t);
    Points points(a.behind.size());
    for (size_t i = 0; i < points.size(); ++i)
      points[i] = std::lerp(a.behind[i], b.before[i], share);
    return points;
  }

  Points section(const Rib& a, const Rib& b, double t) const {
    const double second = m_rail2 ? onSecond(t) : 0;
    const Station place = placeAt({t, second}, t < b.t ? 1 : -1);
    Points points = blend(a, b, t);
    for (size_t i = 0; i < points.size(); i += 4) place.frame.toSpace(&points[i], &points[i]);
    if (m_rail2) reachSecondRail(second, place.P, points);
    for (size_t i = 0; i < points.size(); i += 4) nq_V_ApB(place.P, &points[i], &points[i], 3);
    return points;
  }
  // Turns the section the shortest way and scales it, so that its end is there.
  void reachSecondRail(double second, const double* start, Points& points) const {
    double target[3], axis[3];
    wayAcross(second, start, target);
    const double* end = &points[points.size() - 4];
    const double length = nq_v_len(end, 3);
    if (!(length > NQ_tol_dist)) return;
    const double scale = nq_v_len(target, 3) / length;
    nq_V_AxB(end, target, axis);
    const double angle = std::atan2(nq_v_len(axis, 3), nq_v_dot(end, target, 3));
    const bool turns = nq_V_unit_eps(axis, axis, 3, 1e-14 * length * length);
    for (size_t i = 0; i < points.size(); i += 4) {
      if (turns) nq_V_rotate_3d(&points[i], axis, angle, &points[i]);
      for (int c = 0; c < 3; ++c) points[i + c] *= scale;
    }
  }

  // The points of a section as one point of the spline that leads from section to section.
  std::vector<double> row(const Points& points) const {
    std::vector<double> row;
    for (size_t i = 0; i < points.size(); i += 4) {
      for (int c = 0; c < 3; ++c) row.push_back(points[i + 3] * points[i + c]);
      if (m_shape.rat) row.push_back(points[i + 3]);
    }
    return row;
  }

  // ---- The surface

  // Whole sections as points, homogeneous; empty if any is not finite. It begins with the rails'
  // knots, and halves the spans that miss.
  nqi::SplineArrays between(const Rib& a, const Rib& b) const {
    constexpr size_t kMost = 1 << 17;  // stations; only rails without end need them
    for (std::vector<double> t = knotsBetween(a.t, b.t); t.size() < kMost;) {
      nqi::Samples rows;
      rows.dim = m_shape.points() * m_shape.stride();
      for (double at : t) {
        rows.t.push_back(at);
        const std::vector<double> next = row(section(a, b, at));
        rows.P.insert(rows.P.end(), next.begin(), next.end());
      }
      if (!nqi::tidy(rows)) return {};
      const std::vector<double> slopes[] = {slope(a, b, t[0], t[1]),
                                            slope(a, b, t.back(), t[t.size() - 2])};
      const double* ends[] = {slopes[0].data(), slopes[1].data()};
      nqi::SplineArrays piece = nqi::interpolate(rows, ends);
      const size_t known = t.size();
      for (size_t k = 0; k + 1 < known; ++k)
        if (t[k + 1] - t[k] > 2 * shortest() && misses(piece, a, b, t[k], t[k + 1]))
          t.push_back(std::midpoint(t[k], t[k + 1]));
      if (t.size() == known) return piece;
      std::ranges::sort(t);
    }
    return {};
  }
  std::vector<double> knotsBetween(double from, double to) const {
    std::vector<double> t{from};
    const auto first = std::ranges::lower_bound(m_knots, from + shortest());
    t.insert(t.end(), first, std::lower_bound(first, m_knots.end(), to - shortest()));
    t.push_back(to);
    return t;
  }
  // How the sections move at t, by the cubic through four of them on the way to the next station.
  std::vector<double> slope(const Rib& a, const Rib& b, double t, double end) const {
    constexpr double kShares[] = {-11 / 6.0, 3, -1.5, 1 / 3.0};
    const double step = (end - t) / 8;
    std::vector<double> sum(m_shape.points() * m_shape.stride());
    for (int i = 0; i < 4; ++i) {
      const std::vector<double> next = row(section(a, b, t + i * step));
      for (size_t k = 0; k < sum.size(); ++k) sum[k] += kShares[i] / step * next[k];
    }
    return sum;
  }
  // Whether the rows miss the exact section: looked at in the middle, and where an error is largest
  // that has none there.
  bool misses(const nqi::SplineArrays& rows, const Rib& a, const Rib& b, double from,
              double to) const {
    std::vector<double> row(rows.dim);
    for (double share : {0.5, 0.276}) {
      const double t = std::lerp(from, to, share);
      const Points exact = section(a, b, t);
      nqi::eval(rows, t, 1, 0, row.data());
      const double* point = row.data();
      for (size_t i = 0; i < exact.size(); i += 4, point += m_shape.stride()) {
        double P[3];
        nq_V_copy(point, P, 3);
        if (m_shape.rat) nqi::dehomogenise(3, 0, point, P);
        if (!(nq_v_dist(&exact[i], P, 3) <= m_tolerance)) return true;
      }
    }
    return false;
  }

  nq_surface* withRows(const nqi::SplineArrays& rows) const {
    nqi::SurfaceArrays net;
    net.dim = 3;
    net.rat = m_shape.rat;
    net.deg[1] = m_shape.deg, net.n[1] = m_shape.n, net.form[1] = m_shape.form;
    net.t[1] = m_shape.t;
    net.setAlong(0, rows);
    return nqi::make(net);
  }

  const nq_spline *m_rail1, *m_rail2;
  const nqi::SplineArrays m_shape;  // what all ribs have in common
  const MovingFrame m_frames;
  double m_d[2], m_d2[2] = {}, m_tolerance = 0;
  std::vector<Joint> m_joints;  // of two rails; these and the ribs by rising t, from end to end
  std::vector<double> m_knots;  // of both rails
  std::vector<Rib> m_ribs;
};

// Turns a rail round whose end lies at the point; a closed one stays.
void startAt(nq_spline* rail, const double* P) {
  double d[2], start[3], end[3];
  nq_domain(rail, d);
  nq_set_pt_soe_bs(rail, 0, start);
  nq_set_pt_soe_bs(rail, 1, end);
  if (nq_v_dist(P, end, 3) + NQ_tol_dist >= nq_v_dist(P, start, 3)) return;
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
  const OwnedSpline rail1 = splineOf(r1), rail2 = splineOf(r2);
  if (!rail1 || (r2 && !rail2) || n < 1 || !curves) return nullptr;
  std::vector<OwnedSpline> ribs;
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
  if (status) *status = !s;
  if (!s) return nullptr;
  nq_set_formuv(s);
  nq_set_poleuv(s);
  return nq_bld_sh(nullptr, nullptr, nullptr, 0, nq_face_srf(s));
}
