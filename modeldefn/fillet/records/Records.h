#pragma once

#include <cmath>
#include <numbers>

#include "nq/Ring.h"
#include "nq/nq_records.h"

// The state of one fillet job. A fillet runs along a rail with the parameter u and spans from
// side 0 to side 1; it is made in stages, each kept in the header until its inputs change:
//
//   side surfaces -> centre rail or free rails -> cross-sections -> fitted surfaces
//
// The header owns all that hangs from it but what is called borrowed. Header.h builds and frees
// the records. One thread at a time uses a header; the engine has no other state.

namespace msf {

constexpr double kDegree = std::numbers::pi / 180;

// Whether an input has changed; what is not a number always has.
inline bool differs(double a, double b) { return !(std::abs(a - b) <= NQ_tol_mach10); }

// Records live in the kernel's memory.
struct Record {
  static void* operator new(size_t bytes) { return nq_al_mem(bytes); }
  static void operator delete(void* record, size_t bytes) { nq_dal_mem(&record, bytes); }
};

// Anchor of members that are linked in a circle by `next` and `prev`.
template <class T>
struct Anchor : Record {
  int count = 0;
  T* first = nullptr;

  T* last() const { return first ? first->prev : nullptr; }
  auto begin() const { return nqi::Ring(first).begin(); }
  auto end() const { return std::default_sentinel; }
  void append(T* member) {
    nqi::append(first, member);
    ++count;
  }
  void unlink(T* member) {  // it is the caller's afterwards
    if (member == first) first = member->next == member ? nullptr : member->next;
    nqi::unlink(member);
    --count;
  }
};

// Values of `fillet_kind`.
enum : int { kPlain = 0, kTube = 1, kRailWall = 2, kProfile = 3, kPanelGap = 4 };
// Values of `rail_mode`.
enum : int { kCentreRail = 0, kFreeRails = 1 };
// Values of `extended_ends`.
enum : int { kNoEnd = 0, kBothEnds = 1, kStartOnly = 2, kEndOnly = 3 };
constexpr bool includesStart(int ends) { return ends == kBothEnds || ends == kStartOnly; }
constexpr bool includesEnd(int ends) { return ends == kBothEnds || ends == kEndOnly; }
constexpr int endsCode(bool start, bool end) {
  return start ? (end ? kBothEnds : kStartOnly) : (end ? kEndOnly : kNoEnd);
}
// Values of `owned`. End patches are owned, duplicates of another entry are not.
enum : int { kBorrowed = 0, kOwned = 1, kEndPatch = -2, kDuplicate = 2 };
// A flag that a caller gives a surface: this one takes no part.
constexpr int kLeaveOut = 2;
// Values of `fit_split_mode`; any other takes the span count from the turning of the contacts.
enum : int {
  kSplitAutomatic = 0,
  kSplitEvenly = 1,
  kSplitAtSurfaceChanges = 2,
  kSplitIntoPieces = 3,
  kSplitAtSideKnots = 4
};
constexpr bool splitsAtSurfaces(int split_mode) {
  return split_mode == kSplitAtSurfaceChanges || split_mode == kSplitIntoPieces;
}
// Places of side 0 in `max_dev`; side 1 follows each.
enum : int { kPositionDeviation = 0, kAngleDeviation = 2, kCurvatureDeviation = 4 };

constexpr int kMostSectionPoints = 8;
constexpr double kNotTangent = -2;  // `tube_w` of a tube that does not touch along its rail

}  // namespace msf

struct zs_msf_header;

// One surface or face of a side.
struct zs_msf_multiSrf_srf : msf::Record {
  zs_msf_multiSrf_srf *next = this, *prev = this;
  nq_ob* srf = nullptr;
  int owned = msf::kBorrowed;
  int flip = 0;        // not 0: the fillet lies opposite to the object's own normal
  int given_flip = 0;  // as the caller gave it; the engine may turn `flip`
  // The caller's object, borrowed, when `srf` is a copy of its surface with u and v exchanged.
  const nq_ob* transposed_from = nullptr;
};
struct zs_msf_multiSrf : msf::Anchor<zs_msf_multiSrf_srf> {};

// A stretch of the ball centre's path. The three curves share their parameter.
struct zs_msf_cenRail_piece : msf::Record {
  zs_msf_cenRail_piece *next = this, *prev = this;
  nq_curve *crv = nullptr, *uv_crv0 = nullptr, *uv_crv1 = nullptr;
  zs_msf_multiSrf_srf *srf0 = nullptr, *srf1 = nullptr;  // borrowed

  nq_curve* uv_crv(int side) const { return side ? uv_crv1 : uv_crv0; }
  zs_msf_multiSrf_srf* srf(int side) const { return side ? srf1 : srf0; }
};
namespace msf {
// Values of a centre rail's `kind`. Reversed, the rail runs against its edge, or the ball against
// the rail.
enum : int {
  kPlainRail = 0,
  kRoundEdge = 1,
  kRoundEdgeReversed = 2,
  kSymmetric = 3,
  kSymmetricReversed = 4
};
}  // namespace msf
struct zs_msf_cenRail : msf::Anchor<zs_msf_cenRail_piece> {
  double u0 = 0, u1 = 1;
  int kind = msf::kPlainRail;
  // The offset distance and the class of chord type that the rail was built for.
  double distance = 0;
  int chord_class = 0;
};

// A stretch of a contact curve, in the parameter plane of one surface.
struct zs_msf_freeRail_piece : msf::Record {
  zs_msf_freeRail_piece *next = this, *prev = this;
  zs_msf_multiSrf_srf* srf_entry = nullptr;  // borrowed
  nq_curve* uv_crv = nullptr;
};

namespace msf {
// Values of `src_kind`: the fillet that an edge alignment starts from.
enum : int {
  kFromEvenBall = 0,    // of one radius or chord
  kFromUnevenBall = 1,  // by a law or a symmetric rail
  kFromFreeform = 2,
  kFromProfile = 3
};
}  // namespace msf
// The contact curves of both sides.
struct zs_msf_freeRail : msf::Record {
  double u0 = 0, u1 = 1;
  int count0 = 0, count1 = 0;
  zs_msf_freeRail_piece* first0 = nullptr;
  // Where the other rail lies: 0 undecided, 1 towards normal x tangent, 2 opposite; 3 and 4 the
  // same for a rail along iso-lines; 5 by the laws of an edge alignment; 6 towards `away`.
  int side0 = 0;
  zs_msf_freeRail_piece* first1 = nullptr;
  int side1 = 0;
  nq_spline *align_crv0 = nullptr, *align_crv1 = nullptr;  // edge alignment: angle laws
  nq_spline *align_law0 = nullptr, *align_law1 = nullptr;  // and curvature laws
  int crv_opt0 = 0, crv_opt1 = 0;     // 1: pieces get their arc length as parameter
  int has_ext_opt = 0;                // 1 in an edge alignment
  int ext_opt[3] = {};                // its codes for the start, the length and the end
  int src_kind = msf::kFromEvenBall;  // its source
  nq_srfl* src_filSrf = nullptr;      // who only lends them clears this before the record is freed
  nq_crvl *src_rail0 = nullptr, *src_rail1 = nullptr;  // its edges along the sides
  int ff_opt[4] = {};                                  // see zs_msf_freeRail_sync
  int shoulder = 0;        // what a free-form fillet was asked for; `xsect_mode` is what it got
  double away[2][3] = {};  // the direction of side code 6
  int passing = 0;         // how the side codes were chosen, see PassingRail.h

  int& count(int side) { return side ? count1 : count0; }
  int count(int side) const { return side ? count1 : count0; }
  zs_msf_freeRail_piece*& first(int side) { return side ? first1 : first0; }
  zs_msf_freeRail_piece* first(int side) const { return side ? first1 : first0; }
  nqi::Ring<zs_msf_freeRail_piece> pieces(int side) const { return nqi::Ring(first(side)); }
  int side(int which) const { return which ? side1 : side0; }
  int crv_opt(int side) const { return side ? crv_opt1 : crv_opt0; }
};

// The curve across the fillet at one rail parameter.
struct zs_msf_xsection : msf::Record {
  zs_msf_xsection *next = this, *prev = this;
  double u = 0;
  double r = -1;  // radius, chord or wall height; -1: none
  int deg = 1;    // one less than the number of control points
  zs_msf_multiSrf_srf *srf0 = nullptr, *srf1 = nullptr;  // borrowed; null beyond a rail's end
  double uv0[2] = {}, uv1[2] = {};
  // The ball's centre; for chordal sections and walls the unit normal of their plane.
  double centre[3] = {};
  double ctl[3 * msf::kMostSectionPoints] = {};  // from side 0 to side 1, the rest is 0

  zs_msf_multiSrf_srf*& srf(int side) { return side ? srf1 : srf0; }
  zs_msf_multiSrf_srf* srf(int side) const { return side ? srf1 : srf0; }
  double* uv(int side) { return side ? uv1 : uv0; }
  const double* uv(int side) const { return side ? uv1 : uv0; }
  // The k-th control point as seen from a side; the 0th is the contact.
  double* point(int side, int k = 0) { return ctl + 3 * (side ? deg - k : k); }
  const double* point(int side, int k = 0) const { return ctl + 3 * (side ? deg - k : k); }
};
struct zs_msf_xsection_ring : msf::Anchor<zs_msf_xsection> {  // by rising u
  bool has_hole = false;  // the fillet has no sections somewhere between its ends, or for much of
                          // its rail
};

// Laws are splines over the rail, see Laws.h; angles are in degrees.

struct zs_msf_railWall_data : msf::Record {
  int wall_kind = 0;  // 1: drafted against a pull direction
  double draft_angle = 0, cos_draft = 1, sin_draft = 0;
  nq_spline* draft_law = nullptr;
  int wall_opt = 0;  // the reference direction of a wall without pull direction
  double pull_vec[3] = {};
  nq_spline* pull_law = nullptr;
  int pull_sign = 0;  // 1 or -1 asks for an orientation and is 0 once that is done
};

struct zs_msf_profile_data : msf::Record {
  int profile_kind = 0;  // placement, 2: chordal
  nq_crvl* profile = nullptr;
  int cont0 = 0, cont1 = 0;  // G0 to G3; -1: at the fixed angle
  double angle0 = 0, angle1 = 0;
  int profile_state = 0;               // 1: the rails are closed
  nq_cpl* profile_obj_a = nullptr;     // the rail parameter of each prepared profile
  nq_crvl* profile_list = nullptr;     // the prepared profiles, one Bezier span each
  nq_spline* profile_obj_b = nullptr;  // blend law, built on first use

  int cont(int side) const { return side ? cont1 : cont0; }
  // The first prepared profile, whose knots the fillet has across; null without one.
  nq_spline* firstPrepared() const {
    const nq_crvs* member = profile_list ? profile_list->first : nullptr;
    return member && member->crv ? member->crv->first : nullptr;
  }
};

struct zs_msf_tube_data : msf::Record {
  double w0 = 0, w1 = 0;  // the centre, in radii from the rail along normal and normal x tangent
  double tube_w = msf::kNotTangent;  // where the profile touches the surface
  int tube_n0 = 0, tube_n1 = 0;      // degree and spans of the profile
  double start_angle = 0, end_angle = 0;
  double tube_coef[2 * msf::kMostSectionPoints] = {};  // (x, y) of the unit arc, if they fit in
  // The unit arc over [0, 1]. Once there are sections, its points are scratch.
  nq_spline* tube_crv = nullptr;

  bool tangent() const { return tube_w > -1; }
};

struct zs_msf_panelGap_data : msf::Record {
  zs_msf_header* primary = nullptr;  // borrowed
  int primary_end = 0, mode = 0, coarse = 0, u_reversed = 0, closeOut_kind = 0;
  double primary_u0 = 0, primary_u1 = 0;  // the rail's domain
  double valid_u0 = 0, valid_u1 = 0;      // its part that has sections
  double width = 0;
  nq_spline* width_law = nullptr;
  int angle_mode = 0;
  double angle = 0;
  nq_spline* angle_law = nullptr;
  double pull[3] = {};
  nq_spline* pull_law = nullptr;
  int closeOut = 0;
  double closeOut_len = 0;
  nq_spline* closeOut_law = nullptr;
  int closeOut_u_degree = 0, closeOut_u_max = 0;
  nq_srfl* closeOut_srf = nullptr;
  nq_spline* partingLineFun = nullptr;  // the turning angle over u
};

// Working record of an edge alignment; no header holds it.
struct zs_msf_align_data : msf::Record {
  int idx[4] = {-1, -1, -1, -1};  // end patches among the sides: start 0, start 1, end 0, end 1
  int align_flag = 0;             // 1: over `range_b` the fillet keeps its directions
  double range_b[2] = {-1, -1};
};

struct zs_msf_header : msf::Record {
  zs_msf_multiSrf* multiSrf[2] = {};
  double dist_tol = 0, angle_tol = 0;  // the angle in radians
  int rail_mode = msf::kCentreRail;
  int extended_ends = msf::kNoEnd;
  int xtd_type = 0;  // how a round edge is extended
  double xtd_len = 0;
  int clip = 0;
  double clip_range[2] = {};  // relative to the rail; beyond 0 to 1 asks for an extension
  int chordType = 0;
  double chord = -1;
  zs_msf_cenRail* cenRail = nullptr;
  int fillet_kind = msf::kPlain;
  zs_msf_tube_data* tube_data = nullptr;
  zs_msf_railWall_data* railWall_data = nullptr;
  zs_msf_profile_data* profile_data = nullptr;
  zs_msf_panelGap_data* panelGap_data = nullptr;
  zs_msf_freeRail* freeRail = nullptr;
  double radius = -1;               // also the centre rail's distance from the sides
  nq_spline* radius_law = nullptr;  // of the radius or chord; null: constant
  int xsectType = 0;                // SectionKinds.h names the values of this and of the modes
  double centralK[2] = {};
  int xsect_mode = 0, xsect_mode_opt = 0;
  zs_msf_xsection_ring* xsections = nullptr;
  nq_srfl* filSrf = nullptr;  // the result: u along the rail, v from side 0 to side 1
  int fit_split_mode = msf::kSplitAutomatic;  // these eight: see msf::FitOptions
  int fit_split_side = 0;
  double fit_split_dist = 0;
  int fit_pass_max = 10, fit_u_max = 100, fit_u_degree = 3, fit_join_mode = 1, bez_spans = 0;
  // The deviations of the last fit, for side 0 and side 1: position, sine of the normals' angle,
  // curvature.
  double max_dev[6] = {-1, -1, -1, -1, -1, -1};  // -1: not measured
};
