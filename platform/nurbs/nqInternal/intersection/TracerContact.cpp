#include <algorithm>
#include <cmath>

#include "nq/nq_surface.h"
#include "nq/nq_vector.h"
#include "nqInternal/intersection/Tracer.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/splines/SurfacePartials.h"

// Curves along which two surfaces touch. There both tangent planes agree and Newton on the common
// points fails; but across the curve the angle between the surfaces passes zero steeply, which
// fixes its place, and along it they bend alike, which gives its direction.

namespace nqi {
namespace {

// Curvature times the square of the size, in tolerances, from which surfaces count as parting: they
// are then one tolerance apart within a fifth of their size.
constexpr double kParting = 60;

}  // namespace

bool Sheet::shape(const double* uv, const Cell& cell, const double* E1, const double* E2,
                  double* S) const {
  double in[2], P[3], D[2][3], D2[3][3], N[3], a[2][2];
  for (int dir : {0, 1}) in[dir] = std::clamp(uv[dir], cell.lo[dir], cell.hi[dir]);
  nq_eval2_2(in[0], in[1], m_base, P, D[0], D[1], D2[0], D2[1], D2[2]);
  if (nq_eval2_0normal(in[0], in[1], m_base, 1, P, N) != 0) return false;
  for (int dir : {0, 1}) leaveStandstill(inward(m_base, dir, in[dir]), D2[2 * dir], D[dir]);
  if (!tangentStep(E1, D[0], D[1], a[0]) || !tangentStep(E2, D[0], D[1], a[1])) return false;
  const double L = nq_v_dot(D2[0], N, 3), M = nq_v_dot(D2[1], N, 3), K = nq_v_dot(D2[2], N, 3);
  const auto second = [&](const double* x, const double* y) {
    return L * x[0] * y[0] + M * (x[0] * y[1] + x[1] * y[0]) + K * x[1] * y[1];
  };
  S[0] = second(a[0], a[0]), S[1] = second(a[0], a[1]), S[2] = second(a[1], a[1]);
  if (m_offset != 0) {  // S (1 - d S)^-1
    const double d = m_offset, A = 1 - d * S[0], B = -d * S[1], C = 1 - d * S[2];
    const double det = A * C - B * B, s = S[0] * S[2] - S[1] * S[1];
    if (!(std::abs(det) > 1e-12)) return false;
    S[0] = (S[0] - d * s) / det, S[1] /= det, S[2] = (S[2] - d * s) / det;
  }
  for (int i = 0; i < 3; ++i) S[i] *= m_sign;
  return std::isfinite(S[0] + S[1] + S[2]);
}

// How the second surface bends away from the first one at x, in an orthonormal basis of the
// tangent plane.
bool Tracer::parting(const Place& x, const Cells& cells, double* E1, double* E2, double* K) const {
  Sheet::Frame f[2];
  for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
  nq_V_basis_3d(f[0].N, E1, E2);
  double A[3], B[3];
  if (!m_sheets[0]->shape(x.uv[0], cells.of[0], E1, E2, A) ||
      !m_sheets[1]->shape(x.uv[1], cells.of[1], E1, E2, B))
    return false;
  const double side = nq_v_dot(f[0].N, f[1].N, 3) > 0 ? 1 : -1;
  for (int i = 0; i < 3; ++i) K[i] = A[i] - side * B[i];
  return true;
}

bool Tracer::part(const Place& x, const Cells& cells) const {
  if (x.sine * m_size > 10 * m_tol) return true;
  double E1[3], E2[3], K[3];
  if (!parting(x, cells, E1, E2, K)) return false;
  const double steep = 0.5 * std::abs(K[0] + K[2]) + std::hypot(0.5 * (K[0] - K[2]), K[1]);
  return steep * m_size * m_size > kParting * m_tol;
}

// Point and direction at a place of contact; x.T tells which way. False where the surfaces touch in
// a point only or lie on each other.
bool Tracer::completeContact(Place& x, const Cells& cells) const {
  double E1[3], E2[3], K[3], T[3];
  if (!parting(x, cells, E1, E2, K)) return false;
  const double mean = 0.5 * (K[0] + K[2]), half = std::hypot(0.5 * (K[0] - K[2]), K[1]);
  const double steep = mean > 0 ? mean + half : mean - half,
               even = mean > 0 ? mean - half : mean + half;
  // The surfaces part across the curve, and much less along it: fitted surfaces ripple.
  if (!(std::abs(steep) * m_size * m_size > kParting * m_tol) ||
      std::abs(even) > 0.6 * std::abs(steep))
    return false;
  // Eigenvector of the even one.
  double a = K[1], b = even - K[0];
  if (std::hypot(a, b) < 1e-6 * std::abs(steep)) a = even - K[2], b = K[1];
  nq_V_aApbB(a, E1, b, E2, T, 3);
  if (!nq_V_unit_eps(T, T, 3, 1e-300)) return false;
  if (nq_v_dot(T, x.T, 3) < 0) nq_V_neg(T, T, 3);
  nq_V_copy(T, x.T, 3);
  Sheet::Frame f[2];
  for (int s : {0, 1}) {
    m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
    tangentStep(x.T, f[s].S[0], f[s].S[1], x.d[s]);
  }
  nq_V_mid(f[0].P, f[1].P, x.P, 3);
  x.sine = 1;  // the place is as certain as at a right angle
  double W[3];
  nq_V_AxB(f[0].N, f[1].N, W);
  return nq_v_len(W, 3) < kSharp && nq_v_dist(f[0].P, f[1].P, 3) <= m_tol;
}

// What settle() is for a crossing, for a curve of contact: the secant method on the angle between
// the surfaces, along the line B across the curve.
bool Tracer::settleContact(Place& x, const Cells& cells, const double* Q, const double* T) const {
  double E1[3], E2[3], K[3], B[3], at = 0, before = 0, last = 0;
  if (!parting(x, cells, E1, E2, K)) return false;
  Sheet::Frame f[2];
  m_sheets[0]->frame(x.uv[0], cells.of[0], f[0]);
  nq_V_AxB(f[0].N, T, B);
  if (!nq_V_unit(B, B, 3)) return false;
  const double b1 = nq_v_dot(B, E1, 3), b2 = nq_v_dot(B, E2, 3);
  // Normals tilt against the way in which a surface bends.
  double slope = -(b1 * b1 * K[0] + 2 * b1 * b2 * K[1] + b2 * b2 * K[2]);
  for (int i = 0; i < 20; ++i) {
    double X[3];
    nq_V_ApbB(Q, at, B, X, 3);
    for (int s : {0, 1})
      for (int k = 0; k < 20; ++k) {  // the foot of X
        double D[3], d[2];
        m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
        nq_V_AmB(X, f[s].P, D, 3);
        if (!tangentStep(D, f[s].S[0], f[s].S[1], d)) return false;
        nq_V_ApB(x.uv[s], d, x.uv[s], 2);
        nq_V_peq(-nq_v_dot(D, f[s].N, 3), f[s].N, D, 3);
        if (nq_v_len(D, 3) < 1e-4 * m_slack) break;
      }
    double W[3];
    nq_V_AxB(f[0].N, f[1].N, W);
    if (nq_v_dot(f[0].N, f[1].N, 3) < 0) nq_V_neg(W, W, 3);
    const double sine = nq_v_dot(W, T, 3);
    if (i > 0 && at != last) slope = (sine - before) / (at - last);
    if (!(std::abs(slope) * m_size > 1e-12)) return false;
    const double step = -sine / slope;
    if (!(std::abs(step) < m_size)) return false;
    if (std::abs(step) <= 0.01 * m_slack) return completeContact(x, cells);
    before = sine;
    last = at;
    at += step;
  }
  return false;
}

// Moves x to the curve of contact, and along that into the cells.
bool Tracer::startContact(Place& x, const Cells& cells) const {
  std::fill_n(x.T, 3, 0.0);
  if (!completeContact(x, cells)) return false;
  const Place given = x;
  for (double share : {0.0, 0.01, -0.01, 0.05, -0.05}) {
    double Q[3];
    x = given;
    nq_V_ApbB(given.P, share * m_size, given.T, Q, 3);
    if (settleContact(x, cells, Q, given.T) && worstRim(x, cells).out <= m_slack) return true;
  }
  return false;
}

bool Tracer::isContactCurve(const Path& path) const {
  double length = 0, width = 0;  // of the zone in which the surfaces are within the tolerance
  bool apart = false;
  for (size_t i = 0; i < path.places.size(); ++i) {
    const Place& x = path.places[i];
    double E1[3], E2[3], K[3], N[3], P[2][3];
    if (!parting(x, path.cells, E1, E2, K)) continue;
    for (int s : {0, 1}) m_sheets[s]->point(x.uv[s], path.cells.of[s], P[s]);
    nq_V_AxB(E1, E2, N);
    const double steep = K[0] + K[2], height = nq_v_difdot(P[0], P[1], N, 3);
    apart |= (steep > 0 ? height : -height) > -0.1 * m_slack;
    width = std::max(width, 2 * std::sqrt(2 * m_tol / std::abs(steep)));
    if (i > 0) length += nq_v_dist(path.places[i - 1].P, x.P, 3);
  }
  // Not one that it runs along, where it wavers.
  const auto crossesRim = [&](const Place& x) {
    return std::ranges::any_of(std::array{m_tol, -m_tol}, [&](double step) {
      Place beyond = x;
      nq_V_peq(step, &x.d[0][0], &beyond.uv[0][0], 4);
      return worstRim(beyond, path.cells).out > 0.05 * m_tol;
    });
  };
  // The zone around a touching point is an ellipse, which may be cut off by rims.
  const bool whole =
      path.closed || (crossesRim(path.places.front()) && crossesRim(path.places.back()));
  return apart && length > (whole ? 4 * m_tol : 5 * width);
}

Tracer::Path Tracer::followContact(Place x) const {
  Cells cells = cellsAt(x);
  cells.contact = true;
  if (!startContact(x, cells)) return {};
  Path path = follow(x, cells);
  if (path.givenUp || (!path.places.empty() && !isContactCurve(path))) path.places.clear();
  path.givenUp = false;  // exact curves are still looked for
  return path;
}

}  // namespace nqi
