/*
 * Makes the cross-section at one parameter of the rails. The drawn profiles on either side of it
 * are carried there from their own places and blended, and the ends are then bent until they meet
 * the sides as asked. All of this works in place on the Bezier control points of one section, in
 * the order position, tangent, curvature, third order. The blend law is made once and kept in the
 * header's profile data. Callers come in through placeProfiles, or through
 * zs_msf_calc_profile_at_u for a spline.
 */
#include "modeldefn/fillet/profile/ProfileSection.h"

#include <complex>

#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

using Frame = zs_msf_profile_frame;

// The frames of the rails at one parameter.
struct Station {
  // With one rail, at[1] stays empty and chord() has no meaning.
  int sides;
  Frame at[2];

  Vector chord() const { return at[1].P - at[0].P; }
};

std::optional<Station> stationAt(const zs_msf_header* header, double u) {
  Station station{header->freeRail && header->freeRail->count1 > 0 ? 2 : 1, {}};
  for (int side = 0; side < station.sides; ++side) {
    const auto frame = zs_msf_profile_rail_frame(header, u, side);
    if (!frame) return std::nullopt;
    station.at[side] = *frame;
  }
  return station;
}

// ---- Carrying a profile from its station to another

void zs_msf_profile_place_1rail(zs_msf_xsection* x, const Frame& from, const Frame& to) {
  // A rigid move: each point keeps its coordinates relative to the rail's frame.
  for (int i = 0; i <= x->deg; ++i) store(to.fromLocal(from.toLocal(cv(x, 0, i))), x->point(0, i));
}

// The profile moves with the frame of side 0. In the tangent plane, taken as the complex plane, it
// is then turned and spread to reach side 1, and a parabola gives it the height; so it stays
// tangent.
void placeBySurfaceFrame(zs_msf_xsection* x, Frame from, const Station& to) {
  using Complex = std::complex<double>;
  // With the origin at the profile's own first point, that point lands exactly on the rail of side
  // 0.
  from.P = cv(x, 0);
  const Vector reached = from.toLocal(cv(x, 1)), wanted = to.at[0].toLocal(to.at[1].P);
  const Complex reach(reached.x, reached.y);
  // The quotient holds the turn and the scale in one number. For a reach of (0, 2) and a wanted
  // (3, 0) it is -1.5i, a quarter turn back and 1.5 times the length. If the profile ends straight
  // above its start there is no direction to turn, and 1 leaves it as it is.
  const Complex spread = std::abs(reach) > NQ_tol_dist ? Complex(wanted.x, wanted.y) / reach : 1;
  for (int i = 0; i <= x->deg; ++i) {
    const Vector local = from.toLocal(cv(x, 0, i));
    const Complex flat = spread * Complex(local.x, local.y);
    store(to.at[0].fromLocal({flat.real(), flat.imag(), local.z}), x->point(0, i));
  }
  // These points make rest * t * t, which is zero with zero slope at side 0 and the whole rest at
  // side 1. A straight section cannot take a parabola; there the store below alone moves the end.
  if (x->deg >= 2) addBezier(x, {{}, {}, to.at[1].P - cv(x, 1)});
  store(to.at[1].P, x->point(1));
}

// The frame at a fraction of the chord; its axes are the chord and the rails' blended tangents.
std::optional<Frame> chordFrame(const Station& station, double t) {
  const Vector along = unit(station.chord());
  // Only the part square to the chord counts; if the blended tangents run along the chord, no
  // frame can be formed.
  Vector ahead = across((1 - t) * station.at[0].T + t * station.at[1].T, along);
  if (!makeUnit(ahead)) return std::nullopt;
  return Frame{
      nullptr, false, station.at[0].P + t * station.chord(), along, ahead, cross(along, ahead), {}};
}

// The profile is scaled with the chord.
bool zs_msf_profile_place_chordal(zs_msf_xsection* x, const Station& from, const Station& to) {
  // A profile whose ends stand on one point gives no scale.
  if (!(from.chord().length() > NQ_tol_mach10)) return false;
  const double scale = to.chord().length() / from.chord().length();
  for (int i = 1; i < x->deg; ++i) {
    const double t = i / (x->deg + 1.0);
    const auto a = chordFrame(from, t), b = chordFrame(to, t);
    if (!a || !b) return false;
    // The offset from the old chord is set off from the new one at the same fraction. With chords
    // of 10 and 15 it grows by 1.5.
    store(b->fromLocal(scale * a->toLocal(cv(x, 0, i))), x->point(0, i));
  }
  for (int side : {0, 1}) store(to.at[side].P, x->point(side));
  return true;
}

// Moves a profile from the place where it was drawn, uProfile, to the station. Only the first
// spline of the curve is read, and at most deg + 1 of its points, so the profile must already have
// the section's degree.
bool zs_msf_profile_place(const zs_msf_header* header, const nq_curve* profile, double uProfile,
                          const Station& to, zs_msf_xsection* x) {
  const auto from = stationAt(header, uProfile);
  if (!from) return false;
  int i = 0;
  for (const nq_cnd* node = profile->first->first; node && i <= x->deg; node = node->next)
    store(Vector(node->crd), x->point(0, i++));
  if (to.sides == 1)
    zs_msf_profile_place_1rail(x, from->at[0], to.at[0]);
  else if (header->profile_data->profile_kind == kChordalPlacement)
    return zs_msf_profile_place_chordal(x, *from, to);
  else
    placeBySurfaceFrame(x, from->at[0], to);
  return true;
}

// A smooth step that keeps to each profile for a tenth of the way.
const nq_spline* zs_msf_profile_blend_law(zs_msf_profile_data* data) {
  const double t[] = {0, 0.1, 0.9, 1}, weights[] = {0, 0, 1, 1};
  // Made at the first call and kept in the data for the later sections.
  if (!data->profile_obj_b) zs_msf_bld_bs_fun(0, 4, t, weights, &data->profile_obj_b);
  return data->profile_obj_b;
}

bool blendNearestProfiles(zs_msf_header* header, const Station& here, zs_msf_xsection* x) {
  zs_msf_profile_data* data = header->profile_data;
  const nq_crvs* profile = data->profile_list->first;
  const nq_cpt* place = data->profile_obj_a->first;
  // The list of places runs in step with that of the profiles. With places 0, 0.5 and 1, u = 0.6
  // stops at 0.5 and blends towards 1.
  for (; place->next && place->next->crd[0] <= x->u; place = place->next) profile = profile->next;
  if (!zs_msf_profile_place(header, profile->crv, place->crd[0], here, x)) return false;
  // Before the first place, after the last and exactly at a place, one profile serves alone.
  if (!place->next || x->u <= place->crd[0]) return true;

  zs_msf_xsection next;
  next.deg = x->deg;
  // The second profile is carried to the same station before the blend, so points of equal index
  // belong together.
  if (!zs_msf_profile_place(header, profile->next->crv, place->next->crd[0], here, &next))
    return false;
  const double w =
      lawOr(0, zs_msf_profile_blend_law(data), x->u, {place->crd[0], place->next->crd[0]});
  for (int i = 0; i <= x->deg; ++i)
    store((1 - w) * cv(x, 0, i) + w * cv(&next, 0, i), x->point(0, i));
  return true;
}

// ---- Meeting the sides

// How the derivative into the section has to change at a side.
Vector tangentChange(const zs_msf_xsection* x, int side, const Frame& frame, double degrees) {
  // Points into the section from either side, as the points are counted from that side.
  const Vector D = x->deg * (cv(x, side, 1) - cv(x, side));
  const double angle = degrees * kDegree;
  // Keeps the length of D, lays it into the tangent plane and tips it by the angle towards N. With
  // D = (3, 0, 4), N = z and 0 degrees the new derivative is (5, 0, 0), so the change is (2, 0,
  // -4).
  return D.length() * (std::cos(angle) * unit(across(D, frame.N)) + std::sin(angle) * frame.N) - D;
}

// How the second derivative at an end has to change for the side's curvature.
Vector bendChange(const zs_msf_xsection* x, int side, const Frame& frame) {
  const Vector D = bezierAt(x->deg, x->ctl, side, 1), D2 = bezierAt(x->deg, x->ctl, side, 2);
  const auto S = evalSurface(frame.srf_entry->srf, frame.uv, 2);
  const double curvature = S ? S->normalCurvature(D, frame.N).value_or(0) : 0;
  // A curve along the surface has a second derivative whose part along N is curvature * |D|
  // squared, such as 0.1 * 25 = 2.5. Only this part is changed. D must already be tangent, and
  // without a surface point the curvature counts as 0.
  return (curvature * D.length2() - D2 * frame.N) * frame.N;
}

// Contact of third order; beyond the rail, what it is where the rail ends.
void bendRateChange(zs_msf_xsection* x, int side, Frame here) {
  const auto S = evalSurface(here.srf_entry->srf, here.uv, 0);
  const auto N = orientedNormal(here.srf_entry, here.uv);
  if (!S || !N) return;
  Frame end = here;
  end.P = S->P;
  end.N = *N;
  end.B = cross(end.N, end.T);
  // Made square to N, so that the way to the other frame and back does not distort the points.
  here.T = unit(across(here.T, here.N));
  here.B = cross(here.N, here.T);
  double cvs[4][3];
  // The first four points are moved to the end of the rail, where there is a surface to compare
  // with, mended there and moved back. Point 0 is not written back and so stays in its place.
  for (int i = 0; i < 4; ++i) store(end.fromLocal(here.toLocal(cv(x, side, i))), cvs[i]);
  zs_msf_set_Bez_G3(x->deg, cvs[0], cvs[1], cvs[2], cvs[3], surfaceOf(here.srf_entry), here.uv, 0,
                    0);
  for (int i = 1; i < 4; ++i) store(here.fromLocal(end.toLocal(Vector(cvs[i]))), x->point(side, i));
}

// Each order is mended by the Hermite polynomial that leaves the lower ones alone.
void zs_msf_profile_end_continuity(const zs_msf_profile_data* data, const Station& here,
                                   zs_msf_xsection* x) {
  Vector first[2], second[2];
  for (int side = 0; side < here.sides; ++side) {
    const double degrees = data->cont(side) != kAtFixedAngle ? 0
                           : side                            ? data->angle1
                                                             : data->angle0;
    if (data->cont(side) != 0) first[side] = tangentChange(x, side, here.at[side], degrees);
  }
  // This cubic is zero at both ends and has the slopes first[0] and first[1] there, as a cubic's
  // end slope is three times its first step. Sections of lower degree are left alone.
  if (x->deg >= 3) addBezier(x, {{}, first[0] / 3, first[1] / 3, {}});
  for (int side = 0; side < here.sides; ++side)
    if (data->cont(side) >= 2) second[side] = bendChange(x, side, here.at[side]);
  // A quintic's second derivative at an end is 20 times the second difference, hence the division.
  // Its two outer points at each end are zero, so position and tangent hold. bendChange has to
  // come after the tangents were mended, since it reads them.
  if (x->deg >= 5) addBezier(x, {{}, {}, second[0] / 20, second[1] / 20, {}, {}});
  for (int side = 0; side < here.sides; ++side)
    if (data->cont(side) >= 3) bendRateChange(x, side, here.at[side]);
}

}  // namespace

std::optional<Frame> zs_msf_profile_rail_frame(const zs_msf_header* header, double u, int side) {
  const auto rail = railFrameAt(header, side, u);
  if (!rail) return std::nullopt;
  Triple P(rail->P), N(rail->N);
  // Beyond its end the rail is carried on from its last point, which gives P and N; T and uv stay
  // those of the end.
  if (rail->beyond)
    zs_msf_extend_eval(rail->u, u, 1, Triple(rail->P), Triple(rail->dP), Triple(rail->d2P),
                       Triple(rail->N), P, nullptr, nullptr, N);
  const Vector T = unit(rail->dP), normal(N.xyz);
  return Frame{
      rail->piece->srf_entry,    rail->beyond != 0, Vector(P.xyz), T, cross(normal, T), normal,
      {rail->uv[0], rail->uv[1]}};
}

// The number of points sets the degree, which is raised to that of the section so that the control
// points can be added one by one. It must not be higher than x->deg, hence the tests before the
// calls.
void addBezier(zs_msf_xsection* x, std::initializer_list<Vector> points) {
  zs_msf_xsection addend;
  addend.deg = -1;
  for (const Vector& point : points) store(point, addend.ctl + 3 * ++addend.deg);
  zs_msf_xse_Bez_raise_deg(&addend, x->deg);
  for (int i = 0; i <= x->deg; ++i) store(cv(x, 0, i) + cv(&addend, 0, i), x->point(0, i));
}

nq_spline* bezierOf(const zs_msf_xsection* x) {
  nq_spline* spline = nq_Bez_get(x->deg, 0, 0, 3);
  loadPoints(spline, x->ctl);
  return spline;
}

bool placeProfiles(zs_msf_header* header, zs_msf_xsection* x) {
  const zs_msf_profile_data* data = header->profile_data;
  const auto here = stationAt(header, x->u);
  if (!here || !data || !data->profile_list || !data->profile_obj_a ||
      !blendNearestProfiles(header, *here, x))
    return false;
  for (int side : {0, 1}) {
    // Beyond the rail the section touches no surface, so it names none, though uv still tells
    // where the rail ended. With one rail the empty second frame gives null as well.
    x->srf(side) = here->at[side].beyond ? nullptr : here->at[side].srf_entry;
    std::ranges::copy(here->at[side].uv, x->uv(side));
  }
  zs_msf_profile_end_continuity(data, *here, x);
  // One bad coordinate makes the length infinite or not a number, so this single test covers all
  // points.
  return std::isfinite(nq_v_len(x->ctl, 3 * (x->deg + 1)));
}

}  // namespace msf

nq_spline* zs_msf_calc_profile_at_u(zs_msf_header* header, double u, zs_msf_multiSrf_srf** srf0,
                                    zs_msf_multiSrf_srf** srf1, double* uv0, double* uv1) {
  // The section is freed on return, so its results are copied out. On failure the output arguments
  // are left untouched; on success a surface may still be null.
  const msf::OwnedSection x = header ? msf::newSection(header, u) : nullptr;
  if (!x || !msf::placeProfiles(header, x.get())) return nullptr;
  *srf0 = x->srf0;
  *srf1 = x->srf1;
  std::ranges::copy(x->uv0, uv0);
  std::ranges::copy(x->uv1, uv1);
  return msf::bezierOf(x.get());
}
