#include "modeldefn/fillet/sections/CornerSections.h"

#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/BezierTools.h"

namespace msf {
namespace {

constexpr Interval kSlackness{0.05, 0.95};  // from the sharpest corner to the bluntest
constexpr int kMostHalvings = 20;           // down to a millionth of the range

// At a contact the corner would be a crease. This far away a section keeps to its side for about a
// thousandth of the radius.
double placeOf(const zs_msf_header* header) {
  return Interval{0.01, 0.99}.clamp(header->centralK[1]);
}

bool isCentred(double skew) { return std::abs(skew - 0.5) < NQ_tol_knot; }

// The point of a side's end tangent that lies level with the section's point at t.
Vector zs_msf_xse_end_leg_point(const zs_msf_xsection* x, int side, double t) {
  const Vector end = cv(x, side), arm = cv(x, side, 1) - end;
  const Vector direction = bezierAt(x->deg, x->ctl, t, 1);
  if (std::abs(arm * direction) < NQ_tol_mach10) return end + arm;
  return end + (bezierAt(x->deg, x->ctl, t) - end) * direction / (arm * direction) * arm;
}

void zs_msf_xse_corner_inner_CVs(zs_msf_xsection* x, const SectionFrame& frame,
                                 const Corner& corner, double slackness) {
  const double outer = slackness <= 1.0 / 3 ? 2 * slackness : (slackness + 1) / 2;
  for (int side : {0, 1}) {
    const int k = side ? 6 - corner.index : corner.index;
    const Vector fixed = cv(x, side, k - 2);
    Vector neighbour = (1 - outer) * corner.point + outer * fixed;
    // Next to a contact it keeps to the tangent, also when the corner lies on the other one.
    const Vector& T = frame.ends[side].T;
    if (k == 2) neighbour = fixed + ((neighbour - fixed) * T) * T;
    store(neighbour, x->point(side, k - 1));
    store((1 - slackness) * corner.point + slackness * fixed, x->point(side, k));
  }
}

// Finds the middle curvature by bisection; one out of reach leaves the nearer extreme. A bound on
// the curvature itself would depend on the scale and make neighbours uneven.
void zs_msf_xse_match_mid_curvature(zs_msf_xsection* x, const SectionFrame& frame,
                                    const Corner& corner, double target) {
  Interval bracket = kSlackness;
  for (int i = 0; i < kMostHalvings; ++i) {
    zs_msf_xse_corner_inner_CVs(x, frame, corner, bracket.middle());
    const double curvature = curvatureVector(x, (corner.index + 0.5) / 7).length();
    (curvature < target ? bracket.t1 : bracket.t0) = bracket.middle();
  }
}

// The third point of a side with curvature would pull the section back if it lay beyond the corner.
// With a shorter arm, the offset shrinks by the square.
void endBeforeCorner(zs_msf_xsection* x, int side, const Vector& T, const Corner& corner) {
  constexpr double kMostOfTheWay = 0.9;  // the tests hold from half of it to all
  const Vector contact = cv(x, side), third = cv(x, side, 2) - contact;
  const double way = third * T, most = kMostOfTheWay * ((corner.point - contact) * T);
  if (way <= most || !(most > 0)) return;
  const double share = most / way;
  store(contact + share * (cv(x, side, 1) - contact), x->point(side, 1));
  store(contact + most * T + share * share * (third - way * T), x->point(side, 2));
}

}  // namespace

std::optional<Corner> cornerOf(const zs_msf_header* header, const zs_msf_xsection* cubic) {
  const int type = header->xsectType;
  if (!hasCorner(type)) return std::nullopt;
  const double skew = placeOf(header);
  const int curved[] = {zs_msf_q_G2_on_side_from_xsectType(0, type),
                        zs_msf_q_G2_on_side_from_xsectType(1, type)};
  const int side = isCentred(skew) ? curved[0] : skew >= 0.5;
  return Corner{zs_msf_xse_end_leg_point(cubic, side, skew), 3 + curved[0] - curved[1]};
}

void pullIntoCorner(const zs_msf_header* header, zs_msf_xsection* x, const SectionFrame& frame,
                    const Corner& corner) {
  const double depth = header->centralK[0], skew = placeOf(header);
  const double curvature =
      frame.kind == SectionFrame::kCircular ? 1 / x->r : curvatureVector(x, skew).length();
  // The deeper the corner, the longer the arms: from 0.1 to 0.9 of the way to it.
  const double share = 0.9 - (std::clamp(depth, 0.1, 1.0) - 0.1) * 0.8 / 0.9;
  const double t = share * std::min(skew, 1 - skew);
  const Vector arms[] = {zs_msf_xse_end_leg_point(x, 0, t), zs_msf_xse_end_leg_point(x, 1, 1 - t)};
  const bool farFromCorner[] = {skew >= 0.8, skew <= 0.2};
  for (int side : {0, 1}) {
    if (zs_msf_q_G2_on_side_from_xsectType(side, header->xsectType))
      endBeforeCorner(x, side, frame.ends[side].T, corner);
    else if (!farFromCorner[side])
      store(arms[side], x->point(side, 1));
  }
  zs_msf_xse_match_mid_curvature(x, frame, corner, curvature / std::max(depth, NQ_tol_mach10));
}

}  // namespace msf
