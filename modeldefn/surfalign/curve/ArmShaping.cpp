#include "modeldefn/surfalign/curve/ArmShaping.h"

#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign {
namespace {

void record(double value, bool isLength, double present, double& factor, double& length) {
  factor = !isLength ? value : present != 0 ? value / present : 1;
  length = isLength ? value : value * present;
}

void recordEnd(zs_alignSlider& o, int end, int continuity, const Column& column) {
  o.endDone[end] = 1;
  if (o.tanArmMode == 0)
    record(1, false, column.tangentLength(), o.tanFactorAt[end], o.tanLenAt[end]);
  if (o.tanArmMode == 1)
    record(o.tanArmLen[end], o.tanArmLenIsAbs, column.tangentLength(), o.tanFactorAt[end],
           o.tanLenAt[end]);
  if (continuity > 1 && o.kArmMode == 2)
    record(o.kArmLen[end], o.kArmLenIsAbs, column.curvatureLength(), o.kFactorAt[end],
           o.kLenAt[end]);
}

// The longest coordinate along the tangent arm, in distances of the curvature point. Where that arm
// runs nearly along the edge, as where a side of the slave does, the two hardly span a plane, and
// the point has coordinates of any size. Without a limit the test NoSlaveIsThrownOut fails.
constexpr double kMostStretch = 3;

std::optional<double> interpolated(int applyAbs, const double* factors, const double* lengths,
                                   double s, double present) {
  if (applyAbs == 0) return std::lerp(factors[0], factors[1], s) * present;
  if (applyAbs == 1) return std::lerp(lengths[0], lengths[1], s);
  return std::nullopt;
}

std::optional<double> wantedTangent(const zs_alignSlider& o, double s, double present) {
  if (o.tanArmMode == 2) return lawAt(o.tanArmLens, s);
  if (o.tanArmMode != 1) return std::nullopt;
  return interpolated(o.tanArmApplyAbs, o.tanFactorAt, o.tanLenAt, s, present);
}

std::optional<double> wantedCurvature(const zs_alignSlider& o, double s, double present) {
  if (o.kArmMode == 3) return lawAt(o.kArmLens, s);
  if (o.kArmMode != 2) return std::nullopt;
  return interpolated(o.kArmApplyAbs, o.kFactorAt, o.kLenAt, s, present);
}

}  // namespace

bool isSound(const zs_alignSlider* o) {
  if (!o) return false;
  double sum = o->kNFactor + o->kSideFactor + o->blendPower;
  for (int end : {0, 1})
    sum += o->tanArmLen[end] + o->kArmLen[end] + o->endAngle[end] + o->endSideFactor[end];
  return std::isfinite(sum) && (o->tanArmMode != 2 || isSound(o->tanArmLens)) &&
         (o->kArmMode != 3 || isSound(o->kArmLens));
}

void forgetRecordedArms(zs_alignSlider& o) {
  for (int end : {0, 1}) {
    o.endDone[end] = 0;
    o.tanFactorAt[end] = o.tanLenAt[end] = o.kFactorAt[end] = o.kLenAt[end] = 0;
  }
}

double lawAt(const nq_spline* law, double fraction) {
  return pointAt(law, domainOf(law).at(fraction)).x;
}

Vec turned(const Vec& V, const Vec& a, const Vec& b, double angle) {
  const double x = V * a, y = V * b, cosine = std::cos(angle), sine = std::sin(angle);
  return V + ((cosine - 1) * x - sine * y) * a + (sine * x + (cosine - 1) * y) * b;
}

std::optional<Vec> zs_align_rotate_and_scale_CV2(bool tilt, const Vec& N, const Column& column,
                                                 const Vec& before) {
  const Vec tangent = unit(column.arm(1));
  Vec old = before - column[0], arm = column.arm(2);
  if (tangent == Vec()) return std::nullopt;
  if (tilt) {
    const double x = old * tangent, y = old * N;
    if (std::hypot(x, y) < NQ_tol_dist2 || unit(cross(N, tangent)) == Vec()) return std::nullopt;
    old = turned(old, tangent, N, -std::atan2(y, x));
    arm = turned(arm, tangent, N, -std::atan2(y, x));
  }
  old = across(old, N);
  const Vec a = unit(old), b = cross(N, a);
  if (a == Vec()) return std::nullopt;
  const double angle = std::atan2(tangent * b, tangent * a);
  const Vec inPlane = turned(across(arm, N), a, b, angle);
  return column[0] + column.tangentLength() / old.length() * inPlane + (arm * N) * N;
}

Vec zs_align_transport_CV2(const Vec& edgeDirection, const Column& column, const Vec& before) {
  const Vec &W = edgeDirection, from = unit(before - column[0]), to = unit(column.arm(1));
  const Vec normalFrom = unit(cross(W, from)), normalTo = unit(cross(W, to)), arm = column.arm(2);
  double alpha, beta;
  if (normalFrom == Vec() || normalTo == Vec() ||
      !nq_slv_2x2(W * W, W * from, W * from, 1, arm * W, arm * from, &alpha, &beta))
    return column[2];
  const double most = kMostStretch * across(arm, normalFrom).length();
  if (std::abs(beta) > most) {
    beta = std::copysign(most, beta);
    alpha = (arm - beta * from) * W;
  }
  return column[0] + alpha * W + beta * to + (arm * normalFrom) * normalTo;
}

void zs_align_slider_adjust_end_CVs(zs_alignSlider& options, double s, const EndFactors& factors,
                                    int continuity, const std::optional<Vec>& N, Column& column) {
  if (continuity == 0 || (options.tanArmMode == 0 && options.kArmMode == 0)) return;
  for (int end : {0, 1})
    if (std::abs(s - end) < NQ_tol_knot) recordEnd(options, end, continuity, column);
  const Vec tangent = unit(column.arm(1));
  if (tangent == Vec()) return;

  const double present = column.tangentLength();
  const std::optional<double> length =
      options.tanArmMode == 0 ? present : wantedTangent(options, s, present);
  if (!length) return;
  const double ratio = *length / present;
  const auto curving = [&](const Vec& V) { return N ? (V * *N) * *N : V; };

  if (continuity > 1 && options.kArmMode == 1) {
    if (options.tanArmMode == 0) return;
    const Derivatives d = factors.derivativesOf(column);
    column[2] = factors.pointsFor({d[0], ratio * d[1], ratio * ratio * curving(d[2])})[2];
  } else if (continuity > 1 && options.kArmMode != 0) {
    const std::optional<double> reach = wantedCurvature(options, s, column.curvatureLength());
    if (!reach) return;
    const Vec offset = across(column.arm(2), tangent);
    column[2] = column[0] + *reach * tangent + offset + (ratio * ratio - 1) * curving(offset);
  }
  column[1] = column[0] + *length * tangent;
}

std::optional<Continuation> Continuation::withArms(const ArmLengths& arms,
                                                   const Derivatives& master,
                                                   const EndFactors& slave) {
  const Vec outward = -unit(master[1]);
  if (outward == Vec()) return std::nullopt;
  const double rate = master[1] * outward;
  Continuation result{arms.tangent / (rate * slave.k11)};
  if (slave.k22 != 0) {
    const double reached = result.columnFor(master, slave).arm(2) * outward;
    result.acceleration = (arms.curvature - reached) / (slave.k22 * rate);
  }
  return result;
}

Column Continuation::columnFor(const Derivatives& master, const EndFactors& slave) const {
  return slave.pointsFor(
      {master[0], speed * master[1], speed * speed * master[2] + acceleration * master[1]});
}

}  // namespace surfalign

using namespace surfalign;

void zs_align_get_slave_armLens_via_master(int continuity, int knownEnd, const nq_surface* slave,
                                           int edgeNo, const nq_surface* master, int masterEdgeNo,
                                           double t0, double t1, double* tanLen0, double* tanLen1,
                                           double* kLen0, double* kLen1) {
  *tanLen0 = *tanLen1 = *kLen0 = *kLen1 = 0;
  if (continuity <= 0 || !isSound(slave) || !isSound(master) || !isEdge(edgeNo)) return;
  const TurnedSurface turned(slave, edgeNo);
  const OwnedSurface strip = masterStrip(master, masterEdgeNo, {t0, t1}, turned);
  if (!strip) return;

  const ControlNet own(turned), other(strip);
  const auto factorsAt = [&](int end) { return factorsOf(turned, own, end * (own.count(0) - 1)); };
  const auto masterAt = [&](int end) {
    const int i = end * (other.count(0) - 1);
    return factorsOf(strip, other, i).derivativesOf(columnOf(other, i));
  };
  const int known = knownEnd != 0, far = 1 - known;
  const Column given = columnOf(own, known * (own.count(0) - 1));
  ArmLengths arms[2];
  arms[known] = {given.tangentLength(), given.curvatureLength()};
  const auto continuation = Continuation::withArms(arms[known], masterAt(known), factorsAt(known));
  const Vec outward = -unit(masterAt(far)[1]);
  if (!continuation || outward == Vec() || unit(given.arm(1)) == Vec()) return;

  const Column predicted = continuation->columnFor(masterAt(far), factorsAt(far));
  arms[far] = {predicted.arm(1) * outward, predicted.arm(2) * outward};
  *tanLen0 = arms[0].tangent;
  *tanLen1 = arms[1].tangent;
  if (continuity < 2) return;
  *kLen0 = arms[0].curvature;
  *kLen1 = arms[1].curvature;
}
