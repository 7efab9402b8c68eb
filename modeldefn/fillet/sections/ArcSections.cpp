#include "modeldefn/fillet/sections/ArcSections.h"

#include "modeldefn/fillet/sections/BezierTools.h"
#include "nq/nq_vector.h"

// The outer control points follow from the arc's derivatives at its ends. The inner ones then move
// along directions that keep those conditions, by one linearised step of collocation: the curve is
// to meet the circle at one or three parameters.

using nqv::pointOf;
using nqv::store;
using nqv::Vector;

namespace {

constexpr double kLeastHalfTurnSine = 0.01745;  // of one degree; flatter sections are round enough

constexpr double kHalfCircle[8][2] = {{1.0, 0.0},
                                      {1.0, 0.460512855050082},
                                      {0.752583029177709, 0.908701237463938},
                                      {0.281588225642056, 1.19124822283437},
                                      {-0.281588225642055, 1.1912482228338},
                                      {-0.75258302917771, 0.908701237464256},
                                      {-1.0, 0.460512855049999},
                                      {-1.0, 0.0}};

// Control points and the arc that they are to follow.
struct Arc {
  int n;
  double* cvs;
  Vector centre;
  double r;
  Vector tangents[2];  // from each end into the curve
  Vector inwards[2];
  Vector bulge;  // from the centre to the arc's middle

  double* point(int end, int k) const { return cvs + 3 * (end ? n - k : k); }
  void move(int i, const Vector& by) const { store(pointOf(cvs, i) + by, cvs + 3 * i); }
};

// How far the curve lies inside the circle at t, and the direction outwards there.
struct Miss {
  Vector outwards;
  double depth;
};
Miss missAt(const Arc& arc, double t) {
  const Vector radial = msf::bezierAt(arc.n, arc.cvs, t) - arc.centre;
  return {nqv::unit(radial), arc.r - radial.length()};
}
bool isRounding(const Arc& arc, const Miss& miss) {
  return std::abs(miss.depth) <= 4 * NQ_tol_mach * (arc.r + arc.centre.length());
}

double bernstein(int n, int i, double t) {
  return nq_binom(n, i) * nq_pow(t, i) * nq_pow(1 - t, n - i);
}

// Sets the end curvatures by the third point from each end, which keeps its place along the
// tangent.
void setEndCurvatures(const Arc& arc) {
  const double factor = arc.n / (arc.n - 1.0) / arc.r;
  for (int end : {0, 1}) {
    const Vector start(arc.point(end, 0)), arm = Vector(arc.point(end, 1)) - start;
    const Vector& T = arc.tangents[end];
    store(start + ((Vector(arc.point(end, 2)) - start) * T) * T +
              factor * arm.length2() * arc.inwards[end],
          arc.point(end, 2));
  }
}

// Arcs of an even degree: the three middle points meet the circle at t, 1/2 and 1 - t.
void meetCircleThrice(const Arc& arc, double t) {
  const int first = arc.n / 2 - 1;
  const Vector directions[] = {arc.tangents[0], arc.bulge, arc.tangents[1]};
  const double parameters[] = {t, 0.5, 1 - t};
  double A[3][3], depths[3], moves[3];
  bool met = true;
  for (int k = 0; k < 3; ++k) {
    const Miss miss = missAt(arc, parameters[k]);
    met = met && isRounding(arc, miss);
    depths[k] = miss.depth;
    for (int j = 0; j < 3; ++j)
      A[k][j] = bernstein(arc.n, first + j, parameters[k]) * (directions[j] * miss.outwards);
  }
  if (met || nq_slv_eqn3(A, depths, moves) != 0) return;
  for (int j = 0; j < 3; ++j) arc.move(first + j, moves[j] * directions[j]);
}

void zs_msf_bez_mid_fix_4(const Arc& arc) { meetCircleThrice(arc, 0.25); }

void zs_msf_bez_mid_fix_5(const Arc& arc) {
  setEndCurvatures(arc);
  const Miss miss = missAt(arc, 0.5);
  const double rate = bernstein(5, 2, 0.5) * (miss.outwards * (arc.tangents[0] + arc.tangents[1]));
  if (isRounding(arc, miss) || !(std::abs(rate) > NQ_tol_mach10)) return;
  for (int end : {0, 1}) arc.move(2 + end, miss.depth / rate * arc.tangents[end]);
}

void zs_msf_bez_mid_fix_6(const Arc& arc) {
  setEndCurvatures(arc);
  meetCircleThrice(arc, 1.0 / 3);
}

// The first `count` points from an end, by the arc's derivatives there.
void matchDerivatives(const Arc& arc, int end, int count, double phi) {
  const double c1 = 1.0 / arc.n, c2 = c1 / (arc.n - 1), c3 = c2 / (arc.n - 2);
  const Vector P = arc.centre - arc.r * arc.inwards[end];
  const Vector D1 = arc.r * phi * arc.tangents[end], D2 = arc.r * phi * phi * arc.inwards[end];
  const Vector D3 = -phi * phi * D1;
  const Vector points[] = {P, P + c1 * D1, P + 2 * c1 * D1 + c2 * D2,
                           P + 3 * c1 * D1 + 3 * c2 * D2 + c3 * D3};
  for (int k = 0; k < count; ++k) store(points[k], arc.point(end, k));
}

Arc arcOf(zs_msf_xsection* x, int n, const double* T0, const double* T1, const double* N0,
          const double* N1) {
  return {n,
          x->ctl,
          Vector(x->centre),
          x->r,
          {Vector(T0), Vector(T1)},
          {Vector(N0), Vector(N1)},
          nqv::unit(Vector(T0) + Vector(T1))};
}

double halfTurnSine(double c) { return std::sqrt(std::max(1 - c * c, 0.0)); }

bool followsCircle(int circular, int chordal, int plain, const zs_msf_xsection* x, double c) {
  return circular && !chordal && !plain && x->r > 0 && halfTurnSine(c) >= kLeastHalfTurnSine;
}

// `asked` is the curvature of a unit arc that a shape mode asks for.
void reportCurvatures(const zs_msf_xsection* x, const double* N0, const double* N1,
                      std::optional<double> asked, double* K0, double* K1) {
  *K0 = asked ? *asked / x->r : zs_msf_xse_end_curvature(x, 0, N0);
  *K1 = asked ? *asked / x->r : zs_msf_xse_end_curvature(x, 1, N1);
}

}  // namespace

void zs_msf_bez_arc(const zs_msf_header* header, int n, const double* O, const double* D,
                    const double* T, double r, double* cvs, double phi) {
  if (!header || n < 3 || n >= msf::kMostSectionPoints) return;
  const auto radial = [&](double angle) {
    return std::cos(angle) * Vector(D) + std::sin(angle) * Vector(T);
  };
  const Arc arc{n,
                cvs,
                Vector(O),
                r,
                {Vector(T), std::sin(phi) * Vector(D) - std::cos(phi) * Vector(T)},
                {-Vector(D), -radial(phi)},
                radial(phi / 2)};
  for (int end : {0, 1}) matchDerivatives(arc, end, (n + 2 - end) / 2, phi);
  if (n == 3) {
    // The usual 4/3 tan(phi / 4) r, bounded near a full turn.
    const double chord = nqv::distance(pointOf(cvs, 0), pointOf(cvs, 3));
    const double arm = 2.0 / 3 * chord / std::max(0.1, 1 + std::cos(phi / 2));
    for (int end : {0, 1})
      store(Vector(arc.point(end, 0)) + arm * arc.tangents[end], arc.point(end, 1));
  }
  if (!(r > 0)) return;
  if (n == 4) zs_msf_bez_mid_fix_4(arc);
  if (n == 5) zs_msf_bez_mid_fix_5(arc);
  if (n == 6) zs_msf_bez_mid_fix_6(arc);
}

void zs_msf_bez_half_circle_7(const double* O, const double* D, const double* T, double r,
                              double* cvs) {
  for (int i = 0; i < 8; ++i)
    store(Vector(O) + r * (kHalfCircle[i][0] * Vector(D) + kHalfCircle[i][1] * Vector(T)),
          cvs + 3 * i);
}

int zs_msf_xse_fit_circle_deg4(int circular, int chordal, int plain, zs_msf_xsection* x,
                               const double* T0, const double* T1, const double* N0,
                               const double* N1, double c) {
  if (!followsCircle(circular, chordal, plain, x, c)) return 0;
  zs_msf_bez_mid_fix_4(arcOf(x, 4, T0, T1, N0, N1));
  return 1;
}

void zs_msf_xse_fit_circle_deg5(int circular, int chordal, int plain, zs_msf_xsection* x,
                                const double* T0, const double* T1, const double* N0,
                                const double* N1, double c, double* K0, double* K1, int modeInForce,
                                double a) {
  const bool fits = followsCircle(circular, chordal, plain, x, c);
  if (fits) zs_msf_bez_mid_fix_5(arcOf(x, 5, T0, T1, N0, N1));
  reportCurvatures(x, N0, N1, fits && modeInForce ? std::optional(a * a) : std::nullopt, K0, K1);
}

void zs_msf_xse_fit_circle_deg6(int circular, int chordal, int plain, zs_msf_xsection* x,
                                const double* T0, const double* T1, const double* N0,
                                const double* N1, double c, double* K0, double* K1, int modeInForce,
                                double a) {
  const bool fits = followsCircle(circular, chordal, plain, x, c);
  if (fits) zs_msf_bez_mid_fix_6(arcOf(x, 6, T0, T1, N0, N1));
  reportCurvatures(x, N0, N1, fits && modeInForce ? std::optional(a * a) : std::nullopt, K0, K1);
}

double zs_msf_xse_end_curvature(const zs_msf_xsection* x, int side, const double* N) {
  const Vector D1 = msf::bezierAt(x->deg, x->ctl, side != 0, 1);
  const Vector D2 = msf::bezierAt(x->deg, x->ctl, side != 0, 2);
  const double speed = D1.length();
  if (!(speed > NQ_tol_mach10)) return 0;
  return nqv::across(cross(D1, D2), Vector(N)).length() / (speed * speed * speed);
}
