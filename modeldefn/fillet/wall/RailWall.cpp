/*
 * Builds a wall along a rail, or rebuilds it when its input has changed. railWall first brings the
 * rail and header up to date, then setWallShape stores the direction, and runStages makes sections
 * and surface from both. The header is kept between calls: setWallShape compares the new shape
 * with the stored one and drops the sections only if they differ. Storing needs the rail to be
 * there already, because a pull with sign 1 or -1 is turned by looking along it.
 */
#include "modeldefn/fillet/wall/RailWall.h"

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

constexpr int kDrafted = 1;  // a `wall_kind`

// With a law only the law is turned, and the vector stays as it was.
void zs_msf_pull_reverse(double* vec, nq_spline* law) {
  if (!law) return store(-Vector(vec), vec);
  for (nq_cnd* node = law->first; node; node = node->next) store(-Vector(node->crd), node->crd);
  nq_boxdel(law);
}

// Turns the pull to the side that `pull_sign` asks for, as most places along the rail see it.
void orientPull(const zs_msf_header* header, zs_msf_railWall_data* wall) {
  constexpr int kSteps = 50;
  const Interval range = railDomain(header);
  int with = 0, against = 0;
  for (int j = 0; j <= kSteps; ++j) {
    const double u = range.at(double(j) / kSteps);
    const auto rail = railFrameAt(header, 0, u);
    Triple pull;
    zs_msf_eval_pullVec(1, u, range.t0, range.t1, wall->pull_vec, wall->pull_law, pull);
    const double cosine = rail ? rail->N * Vector(pull.xyz) : 0;
    // Places where the pull is within a tenth of a degree of the tangent plane, or where the rail
    // has no frame, have no vote.
    with += cosine > 0.1 * kDegree;
    against += cosine < -0.1 * kDegree;
  }
  // With 30 places for and 21 against, sign -1 reverses the pull and sign 1 keeps it. An even vote
  // counts as against; no votes leave the pull alone.
  if (with + against > 0 && wall->pull_sign == (with > against ? -1 : 1))
    zs_msf_pull_reverse(wall->pull_vec, wall->pull_law);
  // The stored pull is now the turned one. The 0 also makes hasDirection fail against a shape that
  // asks for 1 or -1, so such a wall is built anew each time.
  wall->pull_sign = 0;
}

bool hasDirection(const zs_msf_railWall_data* wall, const WallShape& shape) {
  if (wall->wall_kind != shape.wall_kind) return false;
  // For kind 0 no pull is stored, so there is none to compare.
  if (shape.wall_kind == 0) return wall->wall_opt == shape.wall_opt;
  return wall->pull_sign == shape.pull_sign &&
         zs_msf_pull_q_same(shape.pull, {wall->pull_vec, wall->pull_law});
}

bool setWallShape(zs_msf_header* header, const WallShape& shape) {
  // Tested before the header is touched, so a refusal leaves the stored shape as it was.
  if (shape.wall_kind == kDrafted && !isUsable(shape.pull)) return false;
  const bool fresh = !header->railWall_data;
  if (fresh) header->railWall_data = new zs_msf_railWall_data;
  zs_msf_railWall_data* wall = header->railWall_data;
  // This runs before the early return because replaceLaw also stores the draft law. The angle is
  // compared only when no law is given.
  const bool newDraft = replaceLaw(wall->draft_law, shape.draft_law) ||
                        (!shape.draft_law && differs(shape.draft_angle, wall->draft_angle));
  if (!fresh && !newDraft && hasDirection(wall, shape)) return true;

  wall->wall_kind = shape.wall_kind;
  wall->draft_angle = shape.draft_angle;
  wall->cos_draft = std::cos(shape.draft_angle * kDegree);
  wall->sin_draft = std::sin(shape.draft_angle * kDegree);
  wall->wall_opt = shape.wall_opt;
  storePull(shape.wall_kind ? shape.pull : Pull{}, wall->pull_vec, wall->pull_law);
  wall->pull_sign = shape.wall_kind ? shape.pull_sign : 0;
  // The turning reads the pull from `wall`, so it has to follow storePull. Sign 2 is stored as it
  // is.
  if (std::abs(wall->pull_sign) == 1) orientPull(header, wall);
  dropSections(header);
  return true;
}

}  // namespace

int railWall(const OneRailInput& input, const WallShape& shape, zs_msf_header** address) {
  zs_msf_check_abort_set_false();
  OneRailInput in = input;
  in.kind = kRailWall;
  // Read before initOneRail works on the header, and handed to runStages below as the state of the
  // ends before this call.
  in.extended_ends = address && *address ? (*address)->extended_ends : kNoEnd;
  if (initOneRail(in, address) < 0 || zs_msf_check_abort()) {
    zs_msf_header_dbl(address);
    return zs_msf_check_abort() ? kAborted : -1;
  }
  zs_msf_header* header = *address;
  if (!setWallShape(header, shape) || zs_msf_check_abort()) {
    // The header itself survives with its rail. Without its wall data, the next call takes the
    // shape as new.
    zs_msf_railWall_data_dbl(header);
    dropSections(header);
    return zs_msf_check_abort() ? kAborted : -3;
  }
  return runStages(header, {.sectionsFailed = -4,
                            .fitFailed = -5,
                            .railsCross = 0,
                            .atSpanLimit = 1,
                            .endsBefore = in.extended_ends});
}

}  // namespace msf

// A null header gives 2 as well.
int zs_msf_update_railWall_data(zs_msf_header* header, int wall_kind, double draft_angle,
                                const nq_spline* draft_law, int wall_opt, const double* pull_vec,
                                const nq_spline* pull_law, int pull_sign) {
  const msf::WallShape shape{wall_kind, draft_angle,          draft_law,
                             wall_opt,  {pull_vec, pull_law}, pull_sign};
  return header && msf::setWallShape(header, shape) ? 0 : 2;
}

int zs_msf_railWall(int nsrf0, nq_ob* const* srfs0, const int* flips0, int npiece,
                    const int* piece_srf, const nq_curve* const* piece_crv, int reset,
                    double dist_tol, double angle_tol, int crv_opt, int wall_kind,
                    double draft_angle, const nq_spline* draft_law, int wall_opt,
                    const double* pull_vec, const nq_spline* pull_law, int pull_sign, double radius,
                    const nq_spline* radius_law, int fit_split_mode, int fit_split_side,
                    double fit_split_dist, int fit_pass_max, int fit_u_max, int fit_u_degree,
                    int fit_join_mode, int bez_spans, zs_msf_header** hdr) {
  // The settings in `fit` are matched by position and are nearly all integers, so their order here
  // must follow that of the struct's fields.
  return msf::railWall(
      {.side = {nsrf0, srfs0, flips0, npiece, piece_srf, piece_crv},
       .reset = reset,
       .dist_tol = dist_tol,
       .angle_tol = angle_tol,
       .crv_opt = crv_opt,
       .radius = radius,
       .radius_law = radius_law,
       .fit = {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max, fit_u_max,
               fit_u_degree, fit_join_mode, bez_spans}},
      {wall_kind, draft_angle, draft_law, wall_opt, {pull_vec, pull_law}, pull_sign}, hdr);
}
