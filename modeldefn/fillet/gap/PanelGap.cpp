// A gap takes its rail from the primary's sections and builds its own from them. A quick look,
// while the user drags, takes half as many sections and few passes of the fit.

#include "modeldefn/fillet/gap/PanelGap.h"

#include "modeldefn/fillet/gap/CloseOuts.h"
#include "modeldefn/fillet/gap/PartingLine.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/rolling/CentreRail.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "modeldefn/nqvalues/UsualTolerance.h"

namespace msf {
namespace {

// Shapes below 2 become arcs: cubic up to degree 3, else of the degree asked for but at most 7, so
// 9 gives 7. Shape 2 replaces the type with a G2 one, and there the degree counts only when a mode
// is requested.
SectionShape zs_msf_get_arc_xsectType(const GapShape& shape, const double* centralK) {
  SectionShape section{kCubicArc, centralK, kUnshaped, shape.mode_opt};
  if (shape.shapeKind < 2 && shape.degree >= 4)
    section.xsectType = arcOfDegree(std::min(shape.degree, 7));
  if (shape.shapeKind == 2) {
    section.xsectType = shape.chordChoice == 2 ? kG2OnBothSides : kG2OnSide0;
    // The clamp keeps the offset from 0 to 2: degree 3 gives kShapedQuintic itself, degree 6 the
    // mode one above. The modes for 5, 6 and 7 must therefore stay consecutive.
    section.mode =
        shape.modeRequest ? kShapedQuintic + std::clamp(shape.degree, 5, 7) - 5 : kUnshaped;
  }
  return section;
}

// The gap runs with the u of the primary's side 1, which as a rule is a wall along the gap's line.
bool zs_msf_panelGap_q_u_reversed(const zs_msf_header* primary) {
  // A null primary is allowed and counts as not reversed. The least count of ten also ensures that
  // x->next exists below.
  if (!primary || primary->rail_mode != kCentreRail || primary->chordType != kBallRadius ||
      !primary->xsections || primary->xsections->count < 10)
    return false;
  const zs_msf_xsection* x = primary->xsections->first;
  // The step between the first two contacts on side 1 tells which way the rail runs. With Su = (1,
  // 0, 0) and a step of (-0.2, 0, 0) the product is -0.2, so the gap is reversed.
  const auto S = evalSurface(surfaceOf(x->srf1), x->uv1, 1);
  return S && S->Su * (cv(x->next, 1) - cv(x, 1)) < 0;
}

// In the other modes a coarse request still gets all its sections and fit passes; panelGap only
// leaves out its close-out.
bool isQuickLook(const GapRequest& gap) { return gap.coarse == 1 && gap.mode == kAcrossGap; }

zs_msf_header* zs_msf_panelGap_header_bld(const PanelGapInput& in, zs_msf_header** address) {
  // The new header goes straight into the caller's pointer, so panelGap can dispose of it through
  // the same address after an abort.
  if (!*address) *address = zs_msf_header_bld(kFreeRails, 0, 0, 0, nullptr, 0);
  zs_msf_header* header =
      setUpSides({{in.panel, {}}, in.rebuild, in.dist_tol, in.angle_tol}, address);
  header->fillet_kind = kPanelGap;
  setClip(header, in.clip, in.clip_range);

  // A wrapping gap takes its radius from the primary's section. Storing 0 and no law for it keeps
  // a change of the unused radius from dropping its sections.
  const bool ownRadius = in.gap.mode != kWrap;
  const double radius = ownRadius ? in.radius : 0, centralK[] = {in.shape.k, in.shape.k};
  const SectionShape shape = zs_msf_get_arc_xsectType(in.shape, centralK);
  // The old values must be compared before they are overwritten below, or a change would go
  // unnoticed and old sections would stay. replaceLaw stands first because || stops at the first
  // true operand: further back it could be skipped, and the old law would remain.
  if (replaceLaw(header->radius_law, ownRadius ? in.radius_law : nullptr) ||
      differs(radius, header->radius) ||
      !zs_msf_xsectType_centralK_compat(shape.xsectType, header->xsectType, centralK,
                                        header->centralK, shape.mode, header->xsect_mode,
                                        shape.mode_opt, header->xsect_mode_opt))
    dropSections(header);
  header->radius = radius;
  setSectionShape(header, shape);

  FitOptions fit = in.fit;
  if (isQuickLook(in.gap)) fit.pass_max = 4;
  setFitOptions(header, fit);
  return header;
}

// 0 when the header has them.
int buildGapSections(zs_msf_header* header, const GapRequest& gap) {
  constexpr int kFailed = -4;
  if (!zs_msf_panelGap_partingLineFun_bld(header)) return zs_msf_check_abort() ? kAborted : kFailed;
  const int known = gap.primary->xsections ? gap.primary->xsections->count : 0;
  // A quick look at a primary with 300 sections asks for 150; with 100 or fewer it asks for 40.
  const int failure = !isQuickLook(gap) ? buildSections(header, kFailed)
                      : known > 100     ? buildSections(header, kFailed, known / 2, 1)
                                        : buildSections(header, kFailed, 40, 4);
  if (failure) zs_msf_panelGap_partingLineFun_dbl(header);
  return failure;
}

// The clip range is relative to the part of the rail that has sections.
Extension extensionOf(const zs_msf_header* header) {
  const zs_msf_panelGap_data* gap = header->panelGap_data;
  Extension extension = extensionToClip(header, 0);
  // Scales the lengths by the share of the primary's range that has sections: with a range of 0 to
  // 10 and sections from 2 to 7, a length of 4 becomes 2. The primary's range must not be empty.
  for (double& length : extension.lengths)
    length *= (gap->valid_u1 - gap->valid_u0) / (gap->primary_u1 - gap->primary_u0);
  return extension;
}

}  // namespace

// Runs in a fixed order: header, gap request, sections, then the stages up to the surface, and
// last the close-out. Each step relies on what the one before left in the header, and the first
// failure ends the run with its own code.
int panelGap(const PanelGapInput& in, zs_msf_header** address) {
  if (!address) return -3;
  zs_msf_check_abort_set_false();
  // Read before the header is set up again, since the same header is reused and runStages needs
  // the earlier state.
  const int endsBefore = *address ? (*address)->extended_ends : kNoEnd;
  zs_msf_header* header = zs_msf_panelGap_header_bld(in, address);
  // Only an abort this early disposes of the whole header; later failures leave it with the
  // caller.
  if (zs_msf_check_abort()) {
    zs_msf_header_dbl(address);
    return kAborted;
  }
  // Must succeed before buildGapSections, which dereferences the primary. After a refusal neither
  // the gap's data nor sections of an earlier request stay in use.
  if (const int refusal =
          setGapRequest(header, in.gap, in.rebuild, zs_msf_panelGap_q_u_reversed(in.gap.primary))) {
    zs_msf_panelGap_data_dbl(header);
    dropSections(header);
    return refusal == 1 ? -2 : -3;
  }
  if (const int failure = buildGapSections(header, in.gap)) return failure;
  const int built = runStages(header, {.fitFailed = -5,
                                       .extensionFailed = -6,
                                       .railsCross = 0,
                                       .endsBefore = endsBefore,
                                       .extension = extensionOf(header)});
  zs_msf_panelGap_data* gap = header->panelGap_data;
  // Any result but 0, failures included, discards the close-out, which belonged to the previous
  // state of the edge. After 0 an existing one is kept.
  if (built != 0) nq_delete(&gap->closeOut_srf);
  if (built < 0) return built;
  // The tests run from left to right, so buildCloseOut is called only when a close-out is wanted,
  // the request is not coarse and none exists yet.
  if (!gap->closeOut || gap->coarse == 1 || gap->closeOut_srf || buildCloseOut(header)) return 1;
  return zs_msf_check_abort() ? kAborted : -7;
}

}  // namespace msf

int zs_msf_primary_fillet(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                          nq_ob* const* srfs1, const int* flips1, int reset, double dist_tol,
                          double angle_tol, double radius, const nq_spline* radius_law,
                          int chordType, double chord, int degree, int shapeKind, int chordChoice,
                          int modeRequest, int xsect_mode_opt, double k, zs_msf_header** hdr) {
  using namespace msf;
  if (!hdr) return -1;
  zs_msf_check_abort_set_false();
  const double centralK[] = {k, 1}, whole[] = {0, 1};
  // The last member, k, keeps its default here, as zs_msf_get_arc_xsectType takes the central
  // values from the array instead.
  const GapShape shape{degree, shapeKind, chordChoice, modeRequest, xsect_mode_opt};
  initRolling({.sides = {{nsrf0, srfs0, flips0}, {nsrf1, srfs1, flips1}},
               .reset = reset,
               .dist_tol = dist_tol,
               .angle_tol = angle_tol,
               .size = {radius, radius_law, chordType, chord},
               .shape = zs_msf_get_arc_xsectType(shape, centralK),
               .fit = {kSplitIntoPieces, 0, 10 * usualTolerance(), 1, 10, 3, 0, 0},
               .clip_range = whole},
              hdr);
  if (zs_msf_check_abort()) {
    zs_msf_header_dbl(hdr);
    return kAborted;
  }
  // An abort can also come while the rail is being built, so the flag counts even if a rail was
  // returned. Either way the rails are dropped, and the second check only chooses the code.
  if (zs_msf_cenRail_bld(*hdr) == 0 || zs_msf_check_abort()) {
    dropRails(*hdr);
    return zs_msf_check_abort() ? kAborted : -1;
  }
  // Ten is also the fewest sections with which zs_msf_panelGap_q_u_reversed judges the direction.
  return buildSections(*hdr, -2, 10, 1);
}

int zs_msf_panelGap_fillet(zs_msf_header* primary, int nSrfs, nq_ob* const* srfs, const int* flips,
                           int rebuild, double dist_tol, double angle_tol, int mode, int /*unused*/,
                           double radius, const nq_spline* radius_law, double width,
                           const nq_spline* width_law, int angle_mode, double angle,
                           const nq_spline* angle_law, const double* pull,
                           const nq_spline* pull_law, int coarse, int fit_split_mode,
                           int fit_split_side, double fit_split_dist, int fit_pass_max,
                           int fit_u_max, int fit_u_degree, int degree, int shapeKind,
                           int chordChoice, int modeRequest, int xsect_mode_opt, double k,
                           int fit_join_mode, int bez_spans, int clip, const double* clip_range,
                           int closeOut, double closeOut_len, const nq_spline* closeOut_law,
                           int closeOut_u_degree, int closeOut_u_max, zs_msf_header** header) {
  // The nested braces fill PanelGapInput by position, so their order must follow the members of
  // each struct. Two neighbouring int arguments that change places would still compile.
  return msf::panelGap({{nSrfs, srfs, flips},
                        rebuild,
                        dist_tol,
                        angle_tol,
                        radius,
                        radius_law,
                        {primary,
                         mode,
                         coarse,
                         width,
                         width_law,
                         angle_mode,
                         angle,
                         angle_law,
                         {pull, pull_law},
                         {closeOut, closeOut_len, closeOut_law, closeOut_u_degree, closeOut_u_max}},
                        {degree, shapeKind, chordChoice, modeRequest, xsect_mode_opt, k},
                        {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max, fit_u_max,
                         fit_u_degree, fit_join_mode, bez_spans},
                        clip,
                        clip_range},
                       header);
}
