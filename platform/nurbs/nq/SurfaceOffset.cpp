#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>

#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Offsets and strips beside edges and curves.

using nqi::KnotRun;
using nqi::SplineArrays;
using nqi::SurfaceArrays;

// ---- Offset surface

namespace {

// A clamped knot vector with the places where its points are interpolated.
struct Axis {
  int deg;
  std::vector<KnotRun> runs;
  SplineArrays b;  // only its knots matter
  std::vector<double> at;
  // A place half way between two of them, where the error is large.
  struct Check {
    double t;
    int run;  // the span between this knot and the next
  };
  std::vector<Check> checks;

  void update() {
    b = SplineArrays{1, deg, 0, 0, 0, nqi::clampedKnots(deg, runs), {}};
    b.n = int(b.t.size()) - 2 * deg + 1;
    place();
  }
  void place() {
    at.assign(b.points(), 0);
    for (int i = 0; i < b.points(); ++i)
      for (int k = 0; k < deg; ++k) at[i] += b.t[i + k] / deg;
    at.front() = b.start();
    at.back() = b.end();
    checks.clear();
    for (int i = 1, run = 0; i < b.points(); ++i) {
      const double t = 0.5 * (at[i - 1] + at[i]);
      while (run + 2 < int(runs.size()) && runs[run + 1].t < t) ++run;
      checks.push_back({t, run});
    }
  }
  Eigen::MatrixXd collocation() const {
    Eigen::MatrixXd A = Eigen::MatrixXd::Zero(b.points(), b.points());
    std::vector<double> N(deg + 1);
    for (int i = 0; i < b.points(); ++i) {
      const int k = nqi::span(b, at[i]);
      nqi::basis(deg, &b.t[k], at[i], 0, N.data());
      for (int j = 0; j <= deg; ++j) A(i, k + j) = N[j];
    }
    return A;
  }
};

Axis axisOf(const SplineArrays& lines) {
  // The normal is once less smooth than the surface.
  Axis axis{std::max(3, lines.deg), nqi::knotRuns(lines), {}, {}, {}};
  for (KnotRun& run : axis.runs)
    run.mult = std::min(axis.deg, axis.deg - (lines.deg - run.mult) + 1);
  axis.update();
  return axis;
}

bool refine(Axis& axis, const std::vector<double>& gaps, double tol) {
  std::vector<KnotRun> runs{axis.runs[0]};
  for (size_t i = 0; i < gaps.size(); ++i) {
    if (gaps[i] > tol) runs.push_back({0.5 * (axis.runs[i].t + axis.runs[i + 1].t), 1});
    runs.push_back(axis.runs[i + 1]);
  }
  if (runs.size() == axis.runs.size() || runs.size() > 150) return false;
  axis.runs = std::move(runs);
  axis.update();
  return true;
}

// Gives the net the control points with which its surface goes through point(u, v) wherever both
// axes interpolate. Its weights stay.
template <class Point>
void interpolate(const Axis& u, const Axis& v, const Point& point, SurfaceArrays& net) {
  const int nu = u.b.points(), nv = v.b.points();
  const Eigen::MatrixXd Nu = u.collocation(), Nv = v.collocation();
  const Eigen::PartialPivLU<Eigen::MatrixXd> solveU(Nu), solveV(Nv);
  Eigen::MatrixXd weights = Eigen::MatrixXd::Ones(nu, nv);
  if (net.rat) {
    for (int i = 0; i < nu; ++i)
      for (int j = 0; j < nv; ++j) weights(i, j) = net.point(i, j)[3];
    weights = Nu * weights * Nv.transpose();
  }
  Eigen::MatrixXd values[3] = {Eigen::MatrixXd(nu, nv), Eigen::MatrixXd(nu, nv),
                               Eigen::MatrixXd(nu, nv)};
  for (int i = 0; i < nu; ++i)
    for (int j = 0; j < nv; ++j) {
      double P[3];
      point(u.at[i], v.at[j], P);
      for (int c = 0; c < 3; ++c) values[c](i, j) = weights(i, j) * P[c];
    }
  for (int c = 0; c < 3; ++c) {
    const Eigen::MatrixXd along = solveU.solve(values[c]);
    const Eigen::MatrixXd all = solveV.solve(along.transpose());
    for (int i = 0; i < nu; ++i)
      for (int j = 0; j < nv; ++j) net.point(i, j)[c] = all(j, i);
  }
}

// The offset over the surface's own knots and weights, if it is exact there: for planes, cylinders,
// cones, spheres and tori. Else null.
template <class Point>
nq_surface* offsetOverOwnNet(SurfaceArrays net, const Point& point) {
  Axis axes[2];
  for (int dir : {0, 1}) {
    const SplineArrays lines = net.along(dir);
    if (!nqi::clamped(lines, false) || !nqi::clamped(lines, true)) return nullptr;
    axes[dir].deg = lines.deg;
    axes[dir].b = SplineArrays{1, lines.deg, lines.n, 0, 0, lines.t, {}};
    axes[dir].place();
  }
  interpolate(axes[0], axes[1], point, net);
  nq_surface* result = nqi::make(net);
  const double rounding = 1e-3 * NQ_tol_dist;
  for (const Axis::Check& a : axes[0].checks)
    for (const Axis::Check& b : axes[1].checks) {
      double P[3], Q[3];
      point(a.t, b.t, P);
      nq_eval2_0(a.t, b.t, result, Q);
      if (nq_v_dist(P, Q, 3) <= rounding) continue;
      nq_delete(&result);
      return nullptr;
    }
  nq_set_formuv(result);
  nq_set_poleuv(result);
  return result;
}

}  // namespace

nq_surface* nq_srf_offset(const nq_surface* s, double d, double tol, int polynomial, int* err) {
  if (err) *err = 1;
  double domain[4];
  if (nq_domain(s, domain) != 0 || s->dim != 3 || !std::isfinite(d) ||
      !(domain[0] < domain[2] && domain[1] < domain[3]))
    return nullptr;
  if (!(tol > 0)) tol = NQ_tol_dist;
  const auto point = [&](double u, double v, double* P) {
    double N[3];
    nq_eval2_0normal(u, v, s, 1, P, N);
    nq_V_peq(d, N, P, 3);
  };
  const SurfaceArrays net = nqi::load(s);
  if (!polynomial || !net.rat)
    if (nq_surface* exact = offsetOverOwnNet(net, point)) {
      if (err) *err = 0;
      return exact;
    }
  Axis u = axisOf(net.along(0)), v = axisOf(net.along(1));
  nq_surface* result = nullptr;
  for (int round = 0; round < 8; ++round) {
    SurfaceArrays fit;
    fit.dim = 3;
    fit.deg[0] = u.deg, fit.deg[1] = v.deg;
    fit.n[0] = u.b.n, fit.n[1] = v.b.n;
    fit.t[0] = u.b.t, fit.t[1] = v.b.t;
    fit.P.resize(size_t(u.b.points()) * v.b.points() * 3);
    interpolate(u, v, point, fit);
    nq_delete(&result);
    result = nqi::make(fit);

    // Between the interpolated points of one direction, on those of the other: so each direction
    // answers for itself. Where both are between, they answer together.
    const auto gap = [&](double a, double b) {
      double P[3], Q[3];
      point(a, b, P);
      nq_eval2_0(a, b, result, Q);
      return nq_v_dist(P, Q, 3);
    };
    std::vector<double> gapsU(u.runs.size() - 1), gapsV(v.runs.size() - 1);
    for (const Axis::Check& a : u.checks)
      for (double b : v.at) gapsU[a.run] = std::max(gapsU[a.run], gap(a.t, b));
    for (const Axis::Check& b : v.checks)
      for (double a : u.at) gapsV[b.run] = std::max(gapsV[b.run], gap(a, b.t));
    for (const Axis::Check& a : u.checks)
      for (const Axis::Check& b : v.checks)
        if (const double both = gap(a.t, b.t); both > 0.9 * tol) {
          gapsU[a.run] = std::max(gapsU[a.run], both);
          gapsV[b.run] = std::max(gapsV[b.run], both);
        }
    const bool more = refine(u, gapsU, 0.45 * tol);
    if (!refine(v, gapsV, 0.45 * tol) && !more) {
      const double worst =
          std::max(*std::ranges::max_element(gapsU), *std::ranges::max_element(gapsV));
      if (err && worst <= 0.5 * tol) *err = 0;
      break;
    }
  }
  nq_set_formuv(result);
  nq_set_poleuv(result);
  return result;
}

// ---- Strips

nq_surface* nq_srf_edge_dir(const nq_surface* s, int edge, double len) {
  if (!s || !s->first || s->dim != 3 || (edge != 1 && edge != 3) || !(len > 0)) return nullptr;
  const SurfaceArrays net = nqi::load(s);
  const SplineArrays lines = net.along(0);
  const bool atEnd = edge == 1;
  const int width = net.stride(), count = net.points(1);
  std::vector<double> rows(2 * size_t(lines.stride()));
  const double u = atEnd ? lines.end() : lines.start();
  nqi::eval(lines, u, atEnd ? -1 : 1, 1, rows.data());
  double *edgeRow = rows.data(), *slope = edgeRow + lines.stride();

  if (net.rat) {
    // Adding the edge itself to the derivative turns no tangent plane; it keeps the weights as even
    // as possible.
    double mean = 0;
    for (int j = 0; j < count; ++j) mean += slope[j * width + 3] / edgeRow[j * width + 3] / count;
    for (int i = 0; i < lines.stride(); ++i) slope[i] -= mean * edgeRow[i];
  }
  // Lengths are measured on the surface, at places across the edge; with weights the mean is no
  // multiple of the factor.
  const int samples = 8 * net.n[1] + 1;
  std::vector<double> at(samples * size_t(2 * width));
  for (int side : {0, 1}) {
    const double* row = side ? slope : edgeRow;
    const SplineArrays across{
        width, net.deg[1], net.n[1], 0, 0, net.t[1], {row, row + lines.stride()}};
    for (int i = 0; i < samples; ++i)
      nqi::eval(across, across.start() + i * (across.end() - across.start()) / (samples - 1), 1, 0,
                &at[(2 * i + side) * size_t(width)]);
  }
  double f = atEnd ? 1e-6 * len : -1e-6 * len;
  for (int step = 0; step < 30; ++step) {
    double length = 0;
    for (int i = 0; i < samples; ++i) {
      const double *A = &at[2 * i * size_t(width)], *D = A + width;
      const double wa = net.rat ? A[3] : 1, wb = net.rat ? A[3] + f * D[3] : 1;
      if (!(wb > 0)) return nullptr;
      double d2 = 0;
      for (int c = 0; c < 3; ++c) d2 += nq_pow((A[c] + f * D[c]) / wb - A[c] / wa, 2);
      length += std::sqrt(d2) / samples;
    }
    if (!(length > 0)) return nullptr;
    if (std::abs(length - len) <= 1e-9 * len) break;
    f *= len / length;
  }
  std::vector<double> outer(lines.stride());
  for (size_t i = 0; i < outer.size(); ++i) outer[i] = edgeRow[i] + f * slope[i];
  for (int j = 0; net.rat && j < count; ++j)
    if (!(outer[j * width + 3] > 0)) return nullptr;

  SurfaceArrays strip = net;
  strip.deg[0] = strip.n[0] = 1;
  strip.form[0] = 0;
  strip.t[0] = atEnd ? std::vector{u, u + len} : std::vector{u - len, u};
  strip.P.assign(edgeRow, edgeRow + lines.stride());
  strip.P.insert(atEnd ? strip.P.end() : strip.P.begin(), outer.begin(), outer.end());
  nq_surface* result = nqi::make(strip);
  nq_set_formuv(result);
  nq_set_poleuv(result);
  return result;
}

namespace {

// Directions across a curve that turn about it as little as possible.
class Frames {
 public:
  Frames(const nq_spline* c, double t0, double t1) : m_c(c), m_t0(t0), m_t1(t1) {
    nq_eval1_1(t0, c, m_first.P, m_first.T);
    if (!nq_V_unit(m_first.T, m_first.T, 3)) return;
    double other[3];
    nq_V_basis_3d(m_first.T, m_first.N, other);
    m_frames.push_back(m_first);
    for (int i = 1; i <= kSteps; ++i)
      m_frames.push_back(carry(m_frames.back(), t0 + i * (t1 - t0) / kSteps));
    // On a closed curve the twist that is left goes evenly over its length.
    const Frame& last = m_frames.back();
    if (nq_v_dist(last.P, m_first.P, 3) > NQ_tol_dist ||
        nq_v_dot(last.T, m_first.T, 3) < NQ_tol_parall)
      return;
    double across[3];
    nq_V_AxB(last.T, last.N, across);
    m_twist = std::atan2(nq_v_dot(m_first.N, across, 3), nq_v_dot(m_first.N, last.N, 3));
  }

  bool valid() const { return !m_frames.empty(); }

  // The point at this distance from the curve.
  void pointBeside(double t, double distance, double* P) const {
    const double f = std::clamp((t - m_t0) / (m_t1 - m_t0), 0.0, 1.0);
    const Frame frame = carry(m_frames[std::min(int(f * kSteps), kSteps - 1)], t);
    double N[3] = {frame.N[0], frame.N[1], frame.N[2]};
    if (m_twist != 0) nq_V_rotate_3d(frame.N, frame.T, f * m_twist, N);
    nq_V_ApbB(frame.P, distance, N, P, 3);
  }

 private:
  static constexpr int kSteps = 500;
  struct Frame {
    double P[3], T[3], N[3];
  };

  // Two reflections: through the plane between both points, then through the one between what has
  // become of the old tangent and the new one.
  Frame carry(const Frame& from, double t) const {
    Frame to = from;
    nq_eval1_n(t, m_c, t >= m_t1 ? -1 : 1, 1, to.P, std::array<double*, 1>{to.T}.data());
    if (!nq_V_unit(to.T, to.T, 3)) nq_V_copy(from.T, to.T, 3);
    double v[3], T[3], w[3];
    nq_V_copy(from.T, T, 3);
    nq_V_AmB(to.P, from.P, v, 3);
    // The direction of so short a chord may be rounding alone, and would twist the frame at will.
    if (nq_v_len(v, 3) < NQ_tol_dist) nq_V_copy(from.T, v, 3);
    reflect(v, to.N);
    reflect(v, T);
    nq_V_AmB(to.T, T, w, 3);
    reflect(w, to.N);
    return to;
  }
  static void reflect(const double* through, double* V) {
    const double c = nq_v_dot(through, through, 3);
    if (c > 1e-30) nq_V_peq(-2 * nq_v_dot(through, V, 3) / c, through, V, 3);
  }

  const nq_spline* m_c;
  double m_t0, m_t1, m_twist = 0;
  Frame m_first;
  std::vector<Frame> m_frames;
};

// How exactly a strip keeps its width; it only has to show a direction beside the curve.
constexpr double kWidthShare = 1e-4;

struct Strip {
  const Frames* frames;
  double width;
};

int outerEdge(double t, void* data, double* P, double* T) {
  const Strip& strip = *static_cast<const Strip*>(data);
  strip.frames->pointBeside(t, strip.width, P);
  if (T) nq_V_zero(T, 3);  // left to the fit: on a bent curve it is not the curve's own
  return 0;
}

}  // namespace

nq_surface* nq_srf_parallel_ruled_srf(const nq_spline* c, double width, int, int) {
  double d[2];
  if (!c || c->dim != 3 || nq_domain(c, d) != 0 || !(d[0] < d[1]) || !(width != 0)) return nullptr;
  const Frames frames(c, d[0], d[1]);
  if (!frames.valid()) return nullptr;
  Strip strip{&frames, width};
  int status = 0;
  nq_spline* outer = nq_bs_fit_pcrv(d[0], d[1], outerEdge, &strip,
                                    std::max(NQ_tol_dist, kWidthShare * std::abs(width)), &status);
  if (!outer) return nullptr;
  nq_surface* s = nq_srf_rule(c, outer, 0, std::abs(width), 1);
  nq_delete(&outer);
  return s;
}
