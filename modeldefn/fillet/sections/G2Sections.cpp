#include "modeldefn/fillet/sections/G2Sections.h"

#include "modeldefn/fillet/sections/BezierTools.h"
#include "nq/nq_vector.h"

namespace msf {
namespace {

// The s at which P + s A comes nearest to the line Q + t B.
std::optional<double> crossing(const Vector& P, const Vector& A, const Vector& Q, const Vector& B) {
  double s, t;
  if (!nq_slv_2x2(A * A, -(A * B), A * B, -(B * B), (Q - P) * A, (Q - P) * B, &s, &t))
    return std::nullopt;
  return s;
}

// The offset of the third point from the end's tangent.
Vector curvatureOffset(const zs_msf_xsection* x, const SectionEnd& end, double arm) {
  return x->deg / (x->deg - 1.0) * end.curvature * arm * arm * end.N;
}

// Legs that are s times as long bring the third points A s + B s² nearer to each other along the
// chord: A by the end tangents, B by the curvature offsets, whichever way the sides bend. This is
// just below the s at which they meet.
double growthUntilMeeting(const zs_msf_xsection* x, double A, double B) {
  constexpr double kShare = 0.99;  // at 0.8 not all radii in the middle can be reached
  const double chord = chordOf(x).length(), rate = A + std::sqrt(A * A + 4 * B * chord);
  return rate > 0 ? kShare * 2 * chord / rate : HUGE_VAL;
}

Vector towardsOther(const zs_msf_xsection* x, int side) {
  return (side ? -1 : 1) * unit(chordOf(x));
}

void imposeSelectedG3(int selection, zs_msf_xsection* x) {
  if (selection == kNoG3) return;
  for (int side : {0, 1}) imposeG3(x, side, selection == 1 - side);
}

// The middle legs turn half way from the end tangents to the line between the third points; before
// G3 ends they follow the tangents. All are equally long.
void bridgeMiddle(int selection, zs_msf_xsection* x, const SectionFrame& frame) {
  const Vector gap = cv(x, 1, 2) - cv(x, 0, 2);
  const bool tangential = x->deg == 7 && selection != kNoG3;
  Vector legs[2];
  double cosines[2];
  for (int side : {0, 1}) {
    const Vector onwards = unit(side ? -gap : gap), &T = frame.ends[side].T;
    legs[side] = tangential ? T : unit(T + onwards);
    cosines[side] = legs[side] * onwards;
  }
  if (x->deg == 6) {
    Vector sum;
    for (int side : {0, 1}) {
      sum += cv(x, side, 2);
      if (cosines[side] > NQ_tol_mach10) sum += gap.length() / 2 / cosines[side] * legs[side];
    }
    store(sum / 2, x->point(0, 3));
  } else if (x->deg == 7) {
    const double length = gap.length() / (cosines[0] + 1 + cosines[1]);
    for (int side : {0, 1}) store(cv(x, side, 2) + length * legs[side], x->point(side, 3));
    imposeSelectedG3(selection, x);
  }
}

// The leg of a control polygon with equal legs; the inner ones count `a` times.
double evenLeg(int selection, const zs_msf_xsection* x, double a, const SectionFrame& frame) {
  const double chord = chordOf(x).length(), c = unit(chordOf(x)) * frame.ends[0].T;
  const double halfWay = std::sqrt(std::abs(c + 1) / 2);
  if (x->deg == 5) return chord / (4 * c + a);
  if (x->deg == 6) return chord / (2 * a * halfWay + 4 * c);
  return chord / (2 * a * (selection == kNoG3 ? halfWay : c) + a + 4 * c);
}

}  // namespace

std::optional<TangentCorner> zs_msf_xse_tangent_corner(const zs_msf_xsection* x,
                                                       const SectionFrame& frame) {
  const auto& [start, end] = frame.ends;
  const Vector P = cv(x, 0), Q = cv(x, 1), chord = unit(Q - P);
  const auto toApex = crossing(P, start.T, Q, end.T), toCentre = crossing(P, start.N, Q, end.N);
  if (!toApex || !toCentre || *toApex < 0 || *toCentre < 0) return std::nullopt;
  TangentCorner corner{P + *toApex * start.T,
                       P + *toCentre * start.N,
                       {across(start.T, chord), across(end.T, chord)}};
  if (!makeUnit(corner.heights[0]) || !makeUnit(corner.heights[1])) return std::nullopt;
  return corner;
}

double greatestGrowth(const zs_msf_xsection* x, const SectionFrame& frame,
                      const TangentCorner& corner, PerSide lengths, double reach) {
  double A = 0, B = 0;
  for (int side : {0, 1}) {
    const SectionEnd& end = frame.ends[side];
    const Vector offset = curvatureOffset(x, end, lengths[side]), &up = corner.heights[side];
    const Vector onwards = towardsOther(x, side);
    const double slant = end.T * onwards / (end.T * up);
    A += reach * slant;
    B += std::abs(offset * onwards - offset * up * slant);
  }
  return growthUntilMeeting(x, A, B);
}

void zs_msf_xse_G2_legs(int selection, zs_msf_xsection* x, double a, const SectionFrame& frame,
                        const TangentCorner& corner, PerSide lengths, double reach) {
  const double share = std::min(greatestGrowth(x, frame, corner, lengths, reach), 1.0);
  for (int side : {0, 1}) {
    const SectionEnd& end = frame.ends[side];
    const double arm = share * lengths[side];
    const Vector offset = curvatureOffset(x, end, arm), &up = corner.heights[side];
    store(cv(x, side) + arm * end.T, x->point(side, 1));
    store(cv(x, side) + offset + (share * reach - offset * up) / (end.T * up) * end.T,
          x->point(side, 2));
  }
  continueLegsToMiddle(selection, x, a);
}

void zs_msf_xse_G2_shape(int selection, zs_msf_xsection* x, double a, const SectionFrame& frame,
                         PerSide scales) {
  const double even = evenLeg(selection, x, a, frame);
  double A = 0, B = 0;
  for (int side : {0, 1}) {
    const SectionEnd& end = frame.ends[side];
    const double arm = scales[side] * even;
    A += 2 * arm * (end.T * towardsOther(x, side));
    B += std::abs(curvatureOffset(x, end, arm) * towardsOther(x, side));
  }
  const double share = std::min(growthUntilMeeting(x, A, B), 1.0);
  for (int side : {0, 1}) {
    const SectionEnd& end = frame.ends[side];
    const double arm = share * scales[side] * even;
    const Vector offset = curvatureOffset(x, end, arm);
    const double along = std::sqrt(std::max(arm * arm - offset.length2(), 0.0));
    store(cv(x, side) + arm * end.T, x->point(side, 1));
    store(cv(x, side, 1) + offset + along * end.T, x->point(side, 2));
  }
  bridgeMiddle(selection, x, frame);
}

void continueLegsToMiddle(int selection, zs_msf_xsection* x, double a) {
  const double gap = distance(cv(x, 0, 2), cv(x, 1, 2));
  const auto onwards = [&](int side, double length) {
    return cv(x, side, 2) + length * unit(cv(x, side, 2) - cv(x, side, 1));
  };
  if (x->deg == 6) {
    const double length = gap / 2 * std::min(1.0, 2 - 2 * a);
    store((onwards(0, length) + onwards(1, length)) / 2, x->point(0, 3));
  } else if (x->deg == 7) {
    for (int side : {0, 1}) store(onwards(side, gap / 3), x->point(side, 3));
    imposeSelectedG3(selection, x);
  }
}

double zs_msf_xse_signed_curvature(const zs_msf_xsection* x, double t, const Vector& reference) {
  const Vector bend = curvatureVector(x, t);
  return (bezierAt(x->deg, x->ctl, t) - reference) * bend < 0 ? bend.length() : -bend.length();
}

}  // namespace msf
