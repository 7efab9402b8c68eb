#include "modeldefn/fillet/rolling/SymmetricRail.h"

#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/rolling/CentreRailChain.h"
#include "modeldefn/fillet/rolling/RoundEdgeRail.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/sections/SymmetricSection.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

bool addRailPiece(zs_msf_header* header, zs_msf_multiSrf_srf* entry, krNQ::OwnedCurve uv) {
  const Interval range = domainOf(uv);
  nq_spline* image = nullptr;
  rma_pushforward(surfaceOf(entry), uv, range.t0, range.t1, header->dist_tol, 10, &image);
  krNQ::OwnedCurve curve(nq_crv_bs(image));
  const double length = nq_len_crv(curve, header->dist_tol);
  if (nq_crv_chv_ln(curve, 0, length) != 0 || nq_crv_chv_ln(uv, 0, length) != 0) return false;
  zs_msf_add_cenRail_piece(header, curve.release(), uv.release(), nullptr, entry, nullptr);
  return true;
}

// A curve that crosses a seam of its surface comes in parts that do not meet in (u, v).
bool addRailCurve(zs_msf_header* header, zs_msf_multiSrf_srf* entry, const nq_curve* given) {
  if (!entry) return false;
  const krNQ::OwnedCurve uv(nq_crv_copy(given));
  zs_msf_pcrv_arclen_3d(uv, entry->srf, header->dist_tol);
  const krNQ::OwnedCurve parts(nq_crv_bs(nq_bs_crv(uv)));
  for (const nq_spline* part : piecesOf(parts))
    if (!addRailPiece(header, entry, krNQ::OwnedCurve(nq_crv_bs(nq_bs_copy(part))))) return false;
  return true;
}

bool addRail(zs_msf_header* header, const SideInput& in) {
  if (in.nRails < 1 || !railsAreSound(in)) return false;
  for (int i = 0; i < in.nRails; ++i)
    if (!addRailCurve(header, entryOf(header, 0, in, in.railSrfIdx[i]), in.rails[i])) return false;
  zs_msf_cenRail* rail = header->cenRail;
  layEndToEnd(rail, 0);
  zs_msf_xsection* found;
  if (zs_msf_symm_rail_find_starting_xse(header, rail->u0, rail->u1, 1, &found) < 0) return false;
  const OwnedSection x(found);
  Triple T;
  zs_msf_find_railpiece_u(header, x->u, nullptr, T, nullptr);
  const Vector centre(x->centre);
  rail->kind = cross(centre - cv(found, 1), centre - cv(found, 0)) * Vector(T.xyz) > 0
                   ? kSymmetric
                   : kSymmetricReversed;
  return true;
}

int buildRail(zs_msf_header* header, const SideInput& in) {
  if (addRail(header, in)) return header->cenRail->count;
  dropRails(header);
  return 0;
}

int initSymmetric(const RollingInput& in, zs_msf_header** address) {
  if (!address) return -1;
  const bool existed = *address;
  zs_msf_header* header = setUpSides(in, address);
  if (std::exchange(header->chordType, kSymmetricRail) != kSymmetricRail) dropRails(header);
  setClip(header, in.clip, in.clip_range);
  setSectionShape(header, in.shape);
  setFitOptions(header, in.fit);
  return header->cenRail || buildRail(header, in.sides[0]) ? existed : -1;
}

// All stages after the set-up, which tells how it went as initSymmetric does.
template <class SetUp>
int runAll(SetUp setUp, zs_msf_header** address) {
  zs_msf_check_abort_set_false();
  const int endsBefore = address && *address ? (*address)->extended_ends : kNoEnd;
  if (setUp() < 0 || zs_msf_check_abort()) {
    zs_msf_header_dbl(address);
    return zs_msf_check_abort() ? kAborted : -1;
  }
  return runStages(
      *address,
      {.railsCross = -5, .endsBefore = endsBefore, .extension = extensionToClip(*address, 0)});
}

}  // namespace

int symmetricFillet(const RollingInput& in, zs_msf_header** address) {
  return runAll([&] { return initSymmetric(in, address); }, address);
}

}  // namespace msf

int zs_msf_symm_cenRail_bld(zs_msf_header* header, nq_ob* const* srfs0, int crvCount,
                            const int* idx, const nq_curve* const* crvs) {
  if (!header || !header->multiSrf[0]) return 0;
  return msf::buildRail(header, {header->multiSrf[0]->count, srfs0, nullptr, crvCount, idx, crvs});
}

int zs_msf_symm_rail(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                     nq_ob* const* srfs1, const int* flips1, int crvCount, const int* idx,
                     const nq_curve* const* crvs, int rebuild, double distTol, double angleTol,
                     int xsectType, const double* centralK, int xsectMode, int splitMode,
                     int splitSide, double splitDist, int passMax, int uMax, int uDegree,
                     int joinMode, int bezSpans, int clip, const double* clipRange,
                     zs_msf_header** header) {
  const auto setUp = [&] {
    return zs_msf_init_symm_rail(count0, srfs0, flips0, count1, srfs1, flips1, crvCount, idx, crvs,
                                 rebuild, distTol, angleTol, xsectType, centralK, xsectMode,
                                 splitMode, splitSide, splitDist, passMax, uMax, uDegree, joinMode,
                                 bezSpans, clip, clipRange, header);
  };
  return msf::runAll(setUp, header);
}

int zs_msf_init_symm_rail(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                          nq_ob* const* srfs1, const int* flips1, int crvCount, const int* idx,
                          const nq_curve* const* crvs, int rebuild, double distTol, double angleTol,
                          int xsectType, const double* centralK, int xsectMode, int splitMode,
                          int splitSide, double splitDist, int passMax, int uMax, int uDegree,
                          int joinMode, int bezSpans, int clip, const double* clipRange,
                          zs_msf_header** header) {
  return msf::initSymmetric(
      {{{count0, srfs0, flips0, crvCount, idx, crvs}, {count1, srfs1, flips1}},
       rebuild,
       distTol,
       angleTol,
       {},
       {xsectType, centralK, xsectMode},
       {splitMode, splitSide, splitDist, passMax, uMax, uDegree, joinMode, bezSpans},
       clip,
       clipRange},
      header);
}
