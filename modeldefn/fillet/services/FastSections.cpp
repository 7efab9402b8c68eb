/*
 * Computes single cross-sections of a tube, or of a wall with its fillet, straight from a rail on
 * surfaces. Both entry points check the rail, prepare it on request, and find the frame at u. From
 * the frame they build a circle or wall line, cut the circle and add a line, stopping at the first
 * step that fails. Results go to the caller's pointers as soon as they exist, so those made before
 * a failure remain. Preparing changes the caller's curves and flips in place.
 */
#include "modeldefn/fillet/services/FastSections.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/services/AngleCurves.h"
#include "modeldefn/fillet/services/RailTools.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"
#include "modeldefn/fillet/wall/WallSection.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::OwnedSpline;

namespace {

constexpr int kCircleDegree = 5;
constexpr int kTrimAtWall = 2;

struct Rail {
  int n_srfs;
  nq_ob* const* srfs;
  int* flips;
  int n_pieces;
  const int* piece_srf;
  nq_curve* const* pcrvs;
};

struct Frame {
  Vector P, T, N, X;  // X = N x T
  double curvature;   // of the surface along X, towards N
};

struct PullTrim {
  int kind;
  double angle;
  const double* vec;
  const nq_spline* law;
};

// The indices are checked before zs_msf_flip_array_1rail uses them, as that has no test against
// the upper bound. Curves of more than three dimensions are refused because their points are
// evaluated into arrays of three.
bool makeReady(const Rail& rail, bool prepare) {
  if (rail.n_srfs < 1 || rail.n_pieces < 1 || !rail.srfs || !rail.flips || !rail.piece_srf ||
      !rail.pcrvs)
    return false;
  for (int i = 0; i < rail.n_pieces; ++i)
    if (rail.piece_srf[i] < 0 || rail.piece_srf[i] >= rail.n_srfs ||
        nq_id_object(rail.pcrvs[i]) != NQ_K_CRV || rail.pcrvs[i]->dim > 3)
      return false;
  if (!prepare) return true;
  zs_msf_reparam_crvs_01(rail.n_pieces, rail.pcrvs);
  return zs_msf_flip_array_1rail(rail.srfs, rail.flips, rail.n_pieces, rail.piece_srf,
                                 rail.pcrvs) == 0;
}

// A joint belongs to the piece before it: with pieces that end at 0.5 and 1, u = 0.5 gives piece 0
// and 0.75 gives piece 1. Past the rail's end it is the last piece, so the caller has to clamp u.
// The domains must ascend.
int zs_msf_fast_find_piece(const Rail& rail, double u) {
  int i = 0;
  while (i + 1 < rail.n_pieces && domainOf(rail.pcrvs[i]).t1 + NQ_tol_knot <= u) ++i;
  return i;
}

std::optional<Frame> zs_msf_fast_rail_frame(const Rail& rail, double u) {
  const int i = zs_msf_fast_find_piece(rail, u);
  zs_msf_multiSrf_srf entry;
  entry.srf = rail.srfs[rail.piece_srf[i]];
  entry.flip = rail.flips[rail.piece_srf[i]];
  double uv[3] = {}, duv[3] = {};
  if (nq_eval1_1(domainOf(rail.pcrvs[i]).clamp(u), rail.pcrvs[i], uv, duv) != 0)
    return std::nullopt;
  const auto S = evalSurface(surfaceOf(&entry), uv, 2);
  const auto N = orientedNormal(&entry, uv);
  if (!S || !N) return std::nullopt;
  // The velocity of the (u, v) curve, carried through the surface's derivatives, gives the rail's
  // direction in space.
  const Vector T = unit(S->along(duv[0], duv[1])), X = cross(*N, T);
  const auto curvature = S->normalCurvature(X, *N);
  return curvature ? std::optional(Frame{S->P, T, *N, X, *curvature}) : std::nullopt;
}

// A law takes precedence over the constant and is held at its ends outside its domain. One of more
// than four dimensions would not fit the buffer and is passed over.
double valueAt(double u, double constant, const nq_spline* law) {
  double value[4] = {constant};
  if (law && law->dim <= 4) nq_eval1_0(domainOf(law).clamp(u), law, value);
  return value[0];
}

int pullAt(int kind, double u, const double* vec, const nq_spline* law, double* pull) {
  const Interval domain = domainOf(law);
  return zs_msf_eval_pullVec(kind, u, domain.t0, domain.t1, vec, law, pull);
}

// Starts at centre + r X and turns towards Y. Empty when the radius is not positive, or when
// centre or radius is not finite.
OwnedSpline circle(const Vector& centre, const Vector& X, const Vector& Y, double r) {
  OwnedSpline curve;
  if (r > 0 && std::isfinite(centre.length() + r))
    zs_msf_bs_1span_full_circ(kCircleDegree, Triple(centre), Triple(X), Triple(Y), r,
                              curve.address());
  return curve;
}

nq_spline* partOf(const nq_spline* curve, double t0, double t1) {
  nq_spline* part = nq_bs_trim(t0, t1, curve);
  if (part) nq_bs_chv_ln01(part);
  return part;
}

nq_spline* zs_msf_fast_tube_circ(const Frame& f, int arc_mode, double a, double b, double r) {
  a = std::clamp(a, -1.0, 1.0);
  b = std::clamp(b, -1.0, 1.0);
  const OwnedSpline whole =
      circle(f.P + r * (a * f.N + b * f.X), arc_mode == 2 ? f.N : -f.N, f.X, r);
  // The tangent plane cuts the circle at the angle acos(a) from -N. As a fraction of the turn this
  // is taken as linear in a: right for a = 1, 0 and -1 with 0, 1/4 and 1/2, while a = 0.5 gives
  // 1/8 for an angle of 1/6. Mode 2 starts at N, which changes the sign of a. At 1/2 no arc is
  // left.
  const double cutOff = arc_mode == 1 ? (1 - a) / 4 : arc_mode == 2 ? (1 + a) / 4 : 0;
  return partOf(whole, cutOff, 1 - cutOff);
}

// D is the wall's direction and B its normal towards the circle. A surface that curves enough
// across the rail is taken as its osculating circle, any other as its tangent plane.
nq_spline* zs_msf_fast_rWall_fil_circ(const Frame& f, const Vector& D, const Vector& B, double r,
                                      Vector* onWall) {
  constexpr double kLeastTurn = 0.0175;  // radians of the surface up to the contact
  const double c = D * f.N, g = f.curvature;
  // A wall within the tangent plane makes no corner, and c is a divisor below.
  if (std::abs(c) < NQ_tol_mach10) return nullptr;
  // Puts the centre P + height D + r B at the distance r above the tangent plane: height c + r (B
  // N) = r.
  double height = (1 - B * f.N) * r / c;
  // Touching the osculating circle instead means g h^2 - 2 c h + 2 c h0 = 0, with h0 the height
  // for the plane. Where this has no usable root, the plane's height stays.
  const double discriminant = 1 - 2 * g * height / c;
  const bool curved =
      std::abs(g) > NQ_tol_dist && std::abs(height * g) > kLeastTurn && discriminant > 0.01;
  // The root that tends to the plane's height as g goes to 0. With r = 2, c = 1, B N = 0 and g =
  // -0.1 the height falls from 2 to 1.832, and the two centres are 12 = 10 + 2 apart.
  if (curved) height = (1 - std::sqrt(discriminant)) * c / g;
  *onWall = f.P + height * D;
  const Vector centre = *onWall + r * B;
  // Points from the circle's centre to its contact with the surface. The factor g makes this hold
  // for both signs of the curvature, whose centre lies above or below the surface.
  const Vector down = curved ? unit(g * (centre - f.P) - f.N) : -f.N;
  Vector towardsWall = across(-B, down);
  return makeUnit(towardsWall) ? circle(centre, down, towardsWall, r).release() : nullptr;
}

// Ends a circle where its normal has the pull angle. It is made a narrow tube for this.
nq_spline* zs_msf_fast_trim_at_pull_angle(const nq_spline* section, double u, const PullTrim& trim,
                                          bool reverse) {
  double pull[3], v, extra;
  if (pullAt(trim.kind, u, trim.vec, trim.law, pull) < 0) return nullptr;
  const OwnedSpline curve(nq_bs_copy(section));
  if (reverse) {
    nq_bs_rev_dir(curve);
    nq_bs_chv_ln01(curve);
  }
  // The first three control points give the tangent at the start and the circle's plane. They are
  // read after any reversal, so the axis turns over with the direction of travel.
  const Vector start(curve->first->crd), arm = Vector(curve->first->next->crd) - start;
  const Vector axis = unit(cross(Vector(curve->first->next->next->crd) - start, arm));
  const OwnedSpline shifted(nq_bs_copy(curve));
  nq_translate(shifted, Triple(arm.length() * axis));
  const krNQ::OwnedSurface strip(nq_srf_rule(curve, shifted, 0, 1, 0));
  if (zs_msf_v_at_angle(strip, 0, trim.kind, trim.angle, pull, &v, &extra) != 0) return nullptr;
  return partOf(curve, 0, v);
}

nq_spline* trimAtPoint(const nq_spline* section, const Vector& P) {
  double t = 0;
  return rma_clspt_crv(section, Triple(P), 0, &t) == 0 ? partOf(section, 0, t) : nullptr;
}

nq_spline* lineFrom(const Vector& P, const Vector& direction, double length) {
  if (direction == Vector() || !std::isfinite(length)) return nullptr;
  return nq_bs_line_t2pt(0, 1, Triple(P), Triple(P + length * direction), 3);
}

// The curve must be over [0, 1], as partOf leaves it, for 1 to be its end.
nq_spline* zs_msf_fast_end_line(const nq_spline* curve, double length) {
  Triple P, D;
  nq_eval1_1(1, curve, P, D);
  return lineFrom(Vector(P.xyz), unit(Vector(D.xyz)), length);
}

}  // namespace

int zs_msf_fast_tube_xse(double u, int prepare, int n_srfs, nq_ob* const* srfs, int* srf_flips,
                         int n_pieces, const int* piece_srf, nq_curve* const* pcrvs, int arc_mode,
                         double a, double b, double radius, const nq_spline* radius_law,
                         int angle_trim, int pull_kind, double pull_angle, const double* pull_vec,
                         const nq_spline* pull_law, int trim_rev, int extend, double extend_len,
                         nq_spline** out_section, nq_spline** out_trimmed, nq_spline** out_line) {
  *out_section = *out_trimmed = *out_line = nullptr;
  const Rail rail{n_srfs, srfs, srf_flips, n_pieces, piece_srf, pcrvs};
  if (!makeReady(rail, prepare)) return -1;
  if (const auto frame = zs_msf_fast_rail_frame(rail, u))
    *out_section = zs_msf_fast_tube_circ(*frame, arc_mode, a, b, valueAt(u, radius, radius_law));
  if (!*out_section) return -2;
  if (arc_mode != 0 || !angle_trim) return 0;
  *out_trimmed = zs_msf_fast_trim_at_pull_angle(
      *out_section, u, {pull_kind, pull_angle, pull_vec, pull_law}, trim_rev);
  if (!*out_trimmed) return -3;
  if (extend) *out_line = zs_msf_fast_end_line(*out_trimmed, extend_len);
  return extend && !*out_line ? -4 : 0;
}

int zs_msf_fast_rWall_fil_xse(double u, int prepare, int n_srfs, nq_ob* const* srfs, int* srf_flips,
                              int n_pieces, const int* piece_srf, nq_curve* const* pcrvs,
                              double wall_height, const nq_spline* wall_height_law,
                              int wall_pull_kind, double wall_angle, const double* wall_pull_vec,
                              const nq_spline* wall_pull_law, int wall_pull_side, int fillet,
                              int fillet_flip, double fillet_radius,
                              const nq_spline* fillet_radius_law, int trim_kind, int trim_pull_kind,
                              double trim_angle, const double* trim_pull_vec,
                              const nq_spline* trim_pull_law, int extend, double extend_len,
                              nq_spline** out_wall, nq_spline** out_section,
                              nq_spline** out_trimmed, nq_spline** out_line) {
  *out_wall = *out_section = *out_trimmed = *out_line = nullptr;
  const Rail rail{n_srfs, srfs, srf_flips, n_pieces, piece_srf, pcrvs};
  if (!makeReady(rail, prepare)) return -1;
  const auto f = zs_msf_fast_rail_frame(rail, u);
  const double draft = wall_angle * kDegree;
  double pull[3];
  if (!f || !std::isfinite(draft) ||
      pullAt(wall_pull_kind, u, wall_pull_vec, wall_pull_law, pull) < 0)
    return -2;
  // Without a pull the draft leans the wall from N towards X: 0 is upright, and 30 degrees gives
  // 0.87 N + 0.5 X.
  const auto D = wall_pull_kind ? draftedDirection(Vector(pull), wall_pull_side, draft, f->T, f->N)
                                : std::cos(draft) * f->N + std::sin(draft) * f->X;
  if (D) *out_wall = lineFrom(f->P, *D, valueAt(u, wall_height, wall_height_law));
  if (!*out_wall) return -2;
  if (!fillet) return 0;

  Vector onWall;
  // At right angles to D, which the equation for curved surfaces in zs_msf_fast_rWall_fil_circ
  // relies on.
  const Vector B = (fillet_flip ? -1 : 1) * unit(cross(f->T, *D));
  *out_section =
      zs_msf_fast_rWall_fil_circ(*f, *D, B, valueAt(u, fillet_radius, fillet_radius_law), &onWall);
  if (!*out_section) return -3;
  if (!trim_kind) return 0;
  // The circle already starts at the surface, so it is not reversed. Cut at onWall it runs from
  // surface to wall, and the extension then goes on along the wall.
  const PullTrim trim{trim_pull_kind, trim_angle, trim_pull_vec, trim_pull_law};
  *out_trimmed = trim_kind == kTrimAtWall
                     ? trimAtPoint(*out_section, onWall)
                     : zs_msf_fast_trim_at_pull_angle(*out_section, u, trim, false);
  if (!*out_trimmed) return -4;
  if (extend) *out_line = zs_msf_fast_end_line(*out_trimmed, extend_len);
  return extend && !*out_line ? -5 : 0;
}
