#include <algorithm>
#include <cmath>

#include "nq/nq_vector.h"
#include "nqInternal/intersection/Tracer.h"
#include "nqInternal/search/NearestPoint.h"

// Two intersection curves cross where the surfaces touch in a point and part upwards in some
// directions and downwards in others. If the surfaces don't quite touch, the curves pass each other
// instead, and a step could leap from one to the other within the tolerance. In both cases the
// height of one surface above the other has a saddle. The surfaces are parallel there, so Newton
// finds it.

namespace nqi {
namespace {

constexpr int kNewtonSteps = 10;  // it takes 3 or 4

// Curves pass each other where the surfaces' angle has a larger sine, and else cross: below a third
// of this a curve can't be followed.
constexpr double kCrossing = 3e-5;

// Finds, of the two directions in which a surface with that curvature stays in its tangent plane,
// the one nearer to T.
void straightDirection(const double E[2][3], const double* K, const double* T, double* out) {
  const double q = K[1] + std::copysign(std::sqrt(K[1] * K[1] - K[0] * K[2]), K[1]);
  double A[3], B[3];
  nq_V_aApbB(K[2], E[0], -q, E[1], A, 3);
  nq_V_aApbB(q, E[0], -K[0], E[1], B, 3);
  nq_V_unit(A, A, 3);
  nq_V_unit(B, B, 3);
  const double a = nq_v_dot(A, T, 3), b = nq_v_dot(B, T, 3);
  if (std::abs(a) > std::abs(b))
    nq_V_aA(a < 0 ? -1 : 1, A, out, 3);
  else
    nq_V_aA(b < 0 ? -1 : 1, B, out, 3);
}

// How strongly a saddle of that height bends back to zero. The curves pass it there, and the square
// of their sine is twice the product of both.
double bendToZero(double height, const double* K) {
  const double mean = 0.5 * (K[0] + K[2]), half = std::hypot(0.5 * (K[0] - K[2]), K[1]);
  return height > 0 ? half - mean : half + mean;
}

}  // namespace

// Near the step from a, also where that is far shorter than the turn of a curve that passes by.
bool Tracer::findSaddle(const Place& a, const Cells& cells, int way, double step,
                        Saddle& saddle) const {
  Place& x = saddle.x = a;
  nq_V_peq(0.5 * way * step, &a.d[0][0], &x.uv[0][0], 4);
  double M[3];
  nq_V_ApbB(a.P, 0.5 * way * step, a.T, M, 3);
  for (int i = 0; i < kNewtonSteps; ++i) {
    Sheet::Frame f[2];
    double E[2][3], K[3], X[3], moved = 0;
    if (!parting(x, cells, E[0], E[1], K)) return false;
    const double det = K[0] * K[2] - K[1] * K[1];
    if (!(det < 0)) return false;
    for (int s : {0, 1}) m_sheets[s]->frame(x.uv[s], cells.of[s], f[s]);
    const double side = nq_v_dot(f[0].N, f[1].N, 3) > 0 ? 1 : -1;
    const double a0 = side * nq_v_dot(f[1].N, E[0], 3), a1 = side * nq_v_dot(f[1].N, E[1], 3);
    nq_V_ApbBpcC(f[0].P, (K[1] * a1 - K[2] * a0) / det, E[0], (K[1] * a0 - K[0] * a1) / det, E[1],
                 X, 3);
    const double steep = std::sqrt(-det), turn = kCrossing / steep;
    if (!(nq_v_dist(X, M, 3) <= step + 3 * turn)) return false;
    for (int s : {0, 1}) {
      double D[3], d[2];
      nq_V_AmB(X, f[s].P, D, 3);
      nq_V_peq(-nq_v_dot(D, f[s].N, 3), f[s].N, D, 3);
      if (!tangentStep(D, f[s].S[0], f[s].S[1], d)) return false;
      nq_V_ApB(x.uv[s], d, x.uv[s], 2);
      moved = std::max(moved, nq_v_len(D, 3));
    }
    if (moved > 0.01 * m_slack) continue;

    const double height = nq_v_difdot(f[0].P, f[1].P, f[0].N, 3);
    // Where the saddle bends less than it does on average, the sine soon grows.
    const double bend = std::max(steep, bendToZero(height, K));
    saddle.touches =
        2 * std::abs(height) * bend <= kCrossing * kCrossing && std::abs(height) <= 0.1 * m_tol;
    nq_V_aA(side * height, f[0].N, saddle.up, 3);
    nq_V_mid(f[0].P, f[1].P, x.P, 3);
    straightDirection(E, K, a.T, x.T);
    for (int s : {0, 1}) tangentStep(x.T, f[s].S[0], f[s].S[1], x.d[s]);
    x.sine = 0;
    return worstRim(x, cells).out <= m_slack;
  }
  return false;
}

// On the left of a curve the first surface is the higher one.
bool Tracer::Saddle::parts(const Place& a, const Place& b) const {
  constexpr double kBeside = 0.1;  // of the step, since that turns by less than 20 degrees
  double M[3], chord[3], left[3];
  nq_V_mid(a.P, b.P, M, 3);
  nq_V_AmB(b.P, a.P, chord, 3);
  if (nq_v_dot(chord, a.T, 3) < 0) nq_V_neg(chord, chord, 3);
  nq_V_AxB(up, chord, left);
  const double length2 = nq_v_dot(chord, chord, 3), beside = nq_v_difdot(x.P, M, left, 3);
  return beside < 0 && beside > -kBeside * length2 * nq_v_len(up, 3) &&
         std::abs(nq_v_difdot(x.P, M, chord, 3)) < 0.5 * length2;
}

}  // namespace nqi
