#include "modeldefn/fillet/rolling/RoundEdge.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/extend/EndPiece.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/rolling/CentreRail.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

using krNQ::OwnedSpline;

// The fillet may go on beside the end of its edge, so an open rail is widened by up to this share.
constexpr double kWidening = 0.05;

void setSize(zs_msf_header* header, const FilletSize& size) {
  if (size.chordType != header->chordType) dropSections(header);
  header->chordType = size.chordType;
  if (zs_msf_is_chordType_chordal(size.chordType)) {
    header->chord = size.chord;
  } else if (size.law) {
    const auto [least, greatest] = std::ranges::minmax(samplesOf(size.law));
    header->radius = (least + greatest) / 2;
  } else {
    header->radius = size.radius;
  }
}

// Widens the rail beyond its pieces, always from their own range, so that doing it again changes
// nothing. The law is turned and continued to suit. False for a closed rail, which stays as it is.
bool widenRail(zs_msf_header* header, OwnedSpline& law) {
  zs_msf_cenRail* rail = header->cenRail;
  rail->u0 = domainOf(rail->first->crv).t0;
  rail->u1 = domainOf(rail->last()->crv).t1;
  const bool open = !isRing(header);
  const double length = rail->u1 - rail->u0;
  double by[2] = {};
  if (open) zs_msf_cenRail_end_xtd_amounts(rail, &by[0], &by[1]);
  for (double& amount : by) amount = std::min(amount, kWidening * length);
  rail->u0 -= by[0];
  rail->u1 += by[1];
  if (!law) return open;
  if (rail->kind == kRoundEdgeReversed) nq_bs_rev_dir(law);
  nq_bs_chv_ln01(law);
  for (int end : {0, 1}) zs_msf_law_xtd_end(law.address(), end, by[end] / length);
  nq_bs_chv_ln01(law);
  return open;
}

int initRoundEdge(const RoundEdgeInput& in, zs_msf_header** address) {
  if (!address) return 0;
  const bool existed = *address;
  zs_msf_header* header = setUpSides(in.fillet, address);
  OwnedSpline law(nq_bs_copy(in.fillet.size.law));
  FilletSize size = in.fillet.size;
  size.law = law;
  const double chordBefore = header->chord;
  setSize(header, size);
  bool open = false;
  {
    const ScopedValue givenLaw(header->radius_law, law);
    if (buildRoundEdgeRail(header, in.fillet.sides, in.chain)) open = widenRail(header, law);
  }
  if (replaceLaw(header->radius_law, law) || differs(chordBefore, header->chord))
    dropSections(header);
  setSectionShape(header, in.fillet.shape);
  setFitOptions(header, in.fillet.fit);

  const int ends = open ? in.ends : kNoEnd;
  if (header->extended_ends != kNoEnd &&
      (ends != header->extended_ends || in.xtd_type != header->xtd_type ||
       (in.xtd_type != 0 && differs(in.xtd_len, header->xtd_len))))
    dropSurfaces(header);
  header->extended_ends = ends;
  header->xtd_type = in.xtd_type;
  header->xtd_len = in.xtd_len;
  return existed;
}

// A side that goes on much further than a mitre of 30 degrees would need is no longer this edge's.
int endsThatStayShort(const zs_msf_header* header) {
  const auto staysShort = [&](int end) {
    const nq_surface* srf = endMember(header->filSrf, end)->srf;
    const krNQ::OwnedSurface trial(zs_msf_xtd_endSrf(header, srf, end, kAsFarAsSides, 0));
    return trial && lengthOf(trial) < 0.25 * lengthOf(header->filSrf) + 0.866 * widthOf(srf);
  };
  return endsCode(includesStart(header->extended_ends) && staysShort(0),
                  includesEnd(header->extended_ends) && staysShort(1));
}

}  // namespace

Extension roundEdgeExtension(const zs_msf_header* header) {
  return {0, header->xtd_type, {header->xtd_len, header->xtd_len}, endsThatStayShort};
}

int roundEdge(const RoundEdgeInput& in, zs_msf_header** address) {
  const FilletSize& size = in.fillet.size;
  const double value = zs_msf_is_chordType_chordal(size.chordType) ? size.chord : size.radius;
  if (!size.law && std::abs(value) < NQ_tol_dist) return 0;
  if (!address) return -1;
  zs_msf_check_abort_set_false();
  const int endsBefore = *address ? (*address)->extended_ends : kNoEnd;
  initRoundEdge(in, address);
  if (zs_msf_check_abort()) {
    zs_msf_header_dbl(address);
    return kAborted;
  }
  if (!(*address)->cenRail) return -1;
  return runStages(*address, {.endsBefore = endsBefore, .extension = roundEdgeExtension(*address)});
}

}  // namespace msf

void zs_msf_cenRail_end_xtd_amounts(const zs_msf_cenRail* rail, double* a, double* b) {
  using namespace msf;
  double P[2][3] = {}, D[2][3] = {};
  for (int end : {0, 1}) {
    const nq_curve* curve = (end ? rail->last() : rail->first)->crv;
    nq_eval1_1(domainOf(curve).at(end), curve, P[end], D[end]);
  }
  for (int end : {0, 1}) {
    const double speed = Vector(D[end]).length();
    *(end ? b : a) = speed > NQ_tol_mach10 ? distance(Vector(P[0]), Vector(P[1])) / 2 / speed : 0;
  }
}

void zs_msf_law_xtd_end(nq_spline** law, int end, double d) {
  if (!law || !*law || (*law)->dim > 1 || !(d > NQ_tol_knot)) return;
  const double t = nqv::domainOf(*law).at(end), step = end ? d : -d;
  double value, slope;
  nq_eval1_1(t, *law, &value, &slope);
  const double beyond = value + step * slope;
  krNQ::OwnedSpline own(nq_bs_copy(*law));
  krNQ::OwnedSpline line(end ? nq_bs_line_t2pt(t, t + step, &value, &beyond, 1)
                             : nq_bs_line_t2pt(t + step, t, &beyond, &value, 1));
  krNQ::OwnedSpline &front = end ? own : line, &back = end ? line : own;
  if (nq_bs_tmerge(front, back.address()) != 0) return;
  nq_bs_transfer(front, *law);
}

int zs_msf_round_edge(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                      nq_ob* const* srfs1, const int* flips1, int n, const nq_curve* const* crvs,
                      const int* idx0, const nq_curve* const* uv0, const int* idx1,
                      const nq_curve* const* uv1, int reset, double dist_tol, double angle_tol,
                      double radius, const nq_spline* radius_law, int chordType, double chord,
                      int xsectType, const double* centralK, int xsect_mode, int fit_split_mode,
                      int fit_split_side, double fit_split_dist, int fit_pass_max, int fit_u_max,
                      int fit_u_degree, int fit_join_mode, int bez_spans, int ends, int xtd_type,
                      double xtd_len, zs_msf_header** header) {
  const msf::RollingInput fillet{{{nsrf0, srfs0, flips0}, {nsrf1, srfs1, flips1}},
                                 reset,
                                 dist_tol,
                                 angle_tol,
                                 {radius, radius_law, chordType, chord},
                                 {xsectType, centralK, xsect_mode},
                                 {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max,
                                  fit_u_max, fit_u_degree, fit_join_mode, bez_spans}};
  const msf::EdgeChain chain{n, crvs, {idx0, idx1}, {uv0, uv1}};
  return msf::roundEdge({fillet, chain, ends, xtd_type, xtd_len}, header);
}

int zs_msf_init_round_edge(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                           nq_ob* const* srfs1, const int* flips1, int n,
                           const nq_curve* const* crvs, const int* idx0, const nq_curve* const* uv0,
                           const int* idx1, const nq_curve* const* uv1, int reset, double dist_tol,
                           double angle_tol, double radius, const nq_spline* radius_law,
                           int chordType, double chord, int xsectType, const double* centralK,
                           int xsect_mode, int fit_split_mode, int fit_split_side,
                           double fit_split_dist, int fit_pass_max, int fit_u_max, int fit_u_degree,
                           int fit_join_mode, int bez_spans, int ends, int xtd_type, double xtd_len,
                           zs_msf_header** header) {
  const msf::RollingInput fillet{{{nsrf0, srfs0, flips0}, {nsrf1, srfs1, flips1}},
                                 reset,
                                 dist_tol,
                                 angle_tol,
                                 {radius, radius_law, chordType, chord},
                                 {xsectType, centralK, xsect_mode},
                                 {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max,
                                  fit_u_max, fit_u_degree, fit_join_mode, bez_spans}};
  const msf::EdgeChain chain{n, crvs, {idx0, idx1}, {uv0, uv1}};
  return msf::initRoundEdge({fillet, chain, ends, xtd_type, xtd_len}, header);
}
