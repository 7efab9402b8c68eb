#include "modeldefn/fillet/fit/Mitre.h"

#include <optional>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_fit.h"
#include "nq/nq_vector.h"

// Each row of control points, one of every section, is a curve along the rail. Where two of these
// cross, they get their new ends: a row is run through faster or slower up to there, and fitted
// anew with the piece's own knots and what else it needs. That keeps it on its curve. The rows next
// to an edge also stay in the tangent planes there.

namespace msf {
namespace {

// The first or last row for the one next to it, as far as sections have arms; others for
// themselves.
int edgeBeside(int k, int rows) { return rows < 4 ? k : k == 1 ? 0 : k == rows - 2 ? rows - 1 : k; }

Vector intoPlane(const Vector& P, const Vector& origin, const Vector& N) {
  return P - ((P - origin) * N) * N;
}

// A piece that can be followed beyond its joint.
class Leg {
 public:
  Leg(nq_spline* piece, int end)
      : m_piece(piece), m_end(end), m_old(nq_bs_copy(piece)), m_changes(piece->dim / 3) {}

  double joint() const { return range().at(m_end); }
  double newEnd(int k) const { return joint() + m_changes[k].by; }
  // The normal of the tangent plane along an edge row.
  Vector normalAt(double t, int edge) const {
    const auto [P, D] = at(t, edge);
    return unit(cross(D, at(t, edge ? edge - 1 : 1).first - P));
  }
  bool goesOn(double t) const { return m_end ? t > joint() : t < joint(); }

  // The k-th row's point, and its derivative. Beyond the joint it keeps its pace, and for some way
  // its bend. Its polynomials would soon turn back, even on a line.
  std::pair<Vector, Vector> at(double t, int k) const {
    double P[3 * kMostSectionPoints], D[3 * kMostSectionPoints];
    nq_eval1_1(goesOn(t) ? joint() : t, m_old, P, D);
    const Vector start = pointOf(P, k), velocity = pointOf(D, k), T = unit(velocity);
    if (!goesOn(t)) return {start, velocity};
    const double speed = velocity.length(), way = (t - joint()) * speed;
    Vector N = m_changes[k].bend;
    const double bend = N.length();
    if (!makeUnit(N)) return {start + way * T, velocity};
    const double most = std::min(bend * m_changes[k].bentWay, std::numbers::pi / 2);
    const double turn = std::clamp(bend * way, -most, most);
    const Vector ahead = std::cos(turn) * T + std::sin(turn) * N;
    return {start + (std::sin(turn) * T + (1 - std::cos(turn)) * N) / bend +
                (way - turn / bend) * ahead,
            speed * ahead};
  }

  // The curvature of the k-th row at the joint, times its normal.
  Vector bendOf(int k) const {
    double P[3 * kMostSectionPoints], D[3 * kMostSectionPoints], D2[3 * kMostSectionPoints];
    nq_eval1_2(joint(), m_old, P, D, D2);
    const Vector velocity = pointOf(D, k);
    return across(pointOf(D2, k), unit(velocity)) / velocity.length2();
  }
  // Keeps the bend of row k so far beyond the joint.
  void keepBend(int k, double way) {
    m_changes[k].bend = bendOf(k);
    m_changes[k].bentWay = way;
  }

  // Whether enough of the leg is left when it ends at t.
  bool canEndAt(double t) const {
    constexpr double kLeast = 0.01;
    const double far = range().at(!m_end);
    return (t - far) / (joint() - far) > kLeast;
  }
  // The change of the k-th row's pace begins gently, at a knot.
  void endAt(int k, double t) {
    constexpr double kGentle = 3;  // times as long as what is cut off or added
    const double by = t - joint();
    double start = range().at(!m_end);
    for (double knot : knots())
      if (std::abs(knot - joint()) >= kGentle * std::abs(by) &&
          std::abs(knot - joint()) < std::abs(start - joint()))
        start = knot;
    m_changes[k].by = by;
    m_changes[k].start = start;
  }

  // Draws the changed piece within tol, for which the piece may get more knots.
  bool redraw(const double* joint, double tol) {
    constexpr int kMostRounds = 5;
    if (std::ranges::none_of(m_changes, &Change::by)) return true;
    krNQ::OwnedSpline fit;
    int round = 0;
    do {
      fit = fitted(joint);
      if (!fit) return false;
    } while (++round < kMostRounds && addKnotsWhereOff(fit, tol));
    const nq_cnd* from = fit->first;
    for (nq_cnd* to = m_piece->first; to && from; to = to->next, from = from->next)
      for (size_t k = 0; k < m_changes.size(); ++k)
        if (m_changes[k].by != 0) nq_V_copy(from->crd + 3 * k, to->crd + 3 * k, 3);
    return true;
  }

 private:
  // How far a row's parameter moves at the joint, and where that change begins.
  struct Change {
    double by = 0, start = 0;
    // Beyond the joint.
    Vector bend;
    double bentWay = 0;
  };

  Interval range() const { return domainOf(m_piece); }

  // All rows as they are to be, on the piece's knots. Null on failure.
  krNQ::OwnedSpline fitted(const double* joint) const {
    std::vector<double> u = samples();
    krNQ::OwnedSpline fit(nq_bs_copy(m_piece));
    std::vector<std::vector<double>> vectors;
    std::vector<double*> points;
    for (double t : u) {
      std::vector<double>& x = vectors.emplace_back(m_piece->dim);
      for (size_t k = 0; k < m_changes.size(); ++k) store(wanted(t, int(k)), &x[3 * k]);
    }
    std::copy_n(joint, m_piece->dim, (m_end ? vectors.back() : vectors.front()).begin());
    for (std::vector<double>& x : vectors) points.push_back(x.data());
    const int failed = nq_bs_lsq_fit_1(fit, int(u.size()), points.data(), u.data(), points.front(),
                                       nullptr, points.back(), nullptr, 0, 0);
    return failed ? krNQ::OwnedSpline() : std::move(fit);
  }

  // Halves the spans in which a row that has changed is off at one of the samples.
  bool addKnotsWhereOff(const nq_spline* fit, double tol) {
    const std::vector<double> breaks = knots(), u = samples();
    bool added = false;
    for (size_t i = 1; i < breaks.size(); ++i)
      if (std::ranges::any_of(u, [&](double t) {
            return t > breaks[i - 1] && t < breaks[i] && missAt(t, fit) > tol;
          }))
        added |= nq_bs_add_knot((breaks[i - 1] + breaks[i]) / 2, 1, m_piece, NQ_tol_knot) > 0;
    return added;
  }

  double missAt(double t, const nq_spline* fit) const {
    double P[3 * kMostSectionPoints], miss = 0;
    nq_eval1_0(t, fit, P);
    for (size_t k = 0; k < m_changes.size(); ++k)
      if (m_changes[k].by != 0) miss = std::max(miss, distance(pointOf(P, k), wanted(t, int(k))));
    return miss;
  }

  std::vector<double> knots() const {
    std::vector<double> knots{range().t0};
    for (const nq_cnd* node = m_piece->first; node; node = node->next)
      if (*node->kn > knots.back() + NQ_tol_knot && *node->kn < range().t1 - NQ_tol_knot)
        knots.push_back(*node->kn);
    knots.push_back(range().t1);
    return knots;
  }

  std::vector<double> samples() const {
    const std::vector<double> breaks = knots();
    const int steps = m_piece->deg + 2;
    std::vector<double> u;
    for (size_t i = 1; i < breaks.size(); ++i)
      for (int j = 0; j < steps; ++j)
        u.push_back(Interval{breaks[i - 1], breaks[i]}.at(double(j) / steps));
    u.push_back(breaks.back());
    return u;
  }

  Vector wanted(double t, int k) const {
    const Vector P = at(redrawn(t, m_changes[k]), k).first;
    const int edge = edgeBeside(k, int(m_changes.size()));
    if (edge == k) return P;
    const double foot = redrawn(t, m_changes[edge]);
    return intoPlane(P, at(foot, edge).first, normalAt(foot, edge));
  }

  // The parameter at which the row is now passed at t.
  double redrawn(double t, const Change& change) const {
    if (change.by == 0) return t;
    const double f = std::max((t - change.start) / (joint() - change.start), 0.0);
    const bool isShort = std::abs(change.by) > 0.45 * std::abs(joint() - change.start);
    return t + change.by * (isShort ? f : f * f);
  }

  nq_spline* m_piece;
  int m_end;  // where the joint is
  krNQ::OwnedSpline m_old;
  std::vector<Change> m_changes;  // of the rows
};

struct Crossing {
  double t[2];
  Vector P;
  double gap = 0;  // in which the rows pass each other
};

// Where point k of both legs meets, by Newton's method from the joint.
std::optional<Crossing> crossingOf(const Leg& A, const Leg& B, int k) {
  constexpr int kMostSteps = 20;
  Crossing x{{A.joint(), B.joint()}, {}};
  for (int step = 0; step < kMostSteps; ++step) {
    const auto [P, D] = A.at(x.t[0], k);
    const auto [Q, E] = B.at(x.t[1], k);
    double s, t;
    if (!nq_x_ray_ray(Triple(P), Triple(unit(D)), Triple(Q), Triple(unit(E)), &s, &t)) break;
    const Vector near[] = {P + s * unit(D), Q + t * unit(E)};
    x.P = (near[0] + near[1]) / 2;
    x.gap = distance(near[0], near[1]);
    if (std::abs(s) + std::abs(t) < NQ_tol_dist) return x;
    x.t[0] += s / D.length();
    x.t[1] += t / E.length();
  }
  return std::nullopt;
}

// Puts the joint's own points next to its edges into the mean of both legs' tangent planes.
void levelArms(const Leg (&legs)[2], int rows, double* joint) {
  for (int k = 0; k < rows; ++k) {
    const int edge = edgeBeside(k, rows);
    if (edge == k) continue;
    const Vector M = legs[0].normalAt(legs[0].newEnd(edge), edge);
    const Vector N = legs[1].normalAt(legs[1].newEnd(edge), edge);
    const Vector mean = unit(M * N < 0 ? M - N : M + N);
    store(intoPlane(pointOf(joint, k), pointOf(joint, edge), mean), joint + 3 * k);
  }
}

}  // namespace

bool meetInMitre(nq_spline* A, nq_spline* B, int first, const MitreLimits& limits, double* joint) {
  constexpr double kApart = 5;  // in tolerances; with 50, tubes are not round up to their mitre
  Leg legs[] = {Leg(A, 1), Leg(B, 0)};
  bool met = true;
  for (int k = first; k < A->dim / 3; ++k) {
    const auto [P, D] = legs[0].at(legs[0].joint(), k);
    const auto [Q, E] = legs[1].at(legs[1].joint(), k);
    if (distance(P, Q) <= kApart * limits.tol || sineBetween(unit(D), unit(E)) < kCrease) continue;
    // Where they bend apart, they soon go straight on, or they might never cross. Where they bend
    // alike, as on a curved side, they do so all the way, or they would pass each other.
    const double half = radiansBetween(unit(D), -unit(E)) / 2;
    const double parting = (legs[0].bendOf(k) - legs[1].bendOf(k)) * unit(P - Q);
    for (Leg& leg : legs) leg.keepBend(k, parting > 0 ? half * std::sin(half) / parting : HUGE_VAL);
    const auto crossing = crossingOf(legs[0], legs[1], k);
    const Vector ends[] = {P, Q};
    bool fits = crossing && crossing->gap < limits.widest;
    for (int i = 0; i < 2 && fits; ++i)
      fits = legs[i].goesOn(crossing->t[i])
                 ? distance(ends[i], crossing->P) < limits.longest * distance(P, Q)
                 : legs[i].canEndAt(crossing->t[i]);
    met &= fits;
    if (!fits) continue;
    for (int i : {0, 1}) legs[i].endAt(k, crossing->t[i]);
    store(crossing->P, joint + 3 * k);
  }
  levelArms(legs, A->dim / 3, joint);
  return legs[0].redraw(joint, limits.tol) && legs[1].redraw(joint, limits.tol) && met;
}

}  // namespace msf
