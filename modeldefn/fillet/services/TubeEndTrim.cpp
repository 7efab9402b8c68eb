#include "modeldefn/fillet/services/TubeEndTrim.h"

#include "modeldefn/fillet/extend/EndPiece.h"
#include "modeldefn/fillet/extend/EndSurface.h"
#include "modeldefn/fillet/extend/Refit.h"
#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/tube/TubeCrossings.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "modeldefn/fillet/wall/RailWall.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"

// The tube is extended by its radius. A wall is set on each edge of the boundary near it, through
// the surface, and the outer half of the end surface is intersected with those walls.

namespace msf {
namespace {

using krNQ::OwnedCurve;
using krNQ::OwnedSurface;

enum Status { kTrimmed = 1, kAtOwnEnd = 0, kNoTube = -1, kNotNeeded = -2, kNoCut = -3 };

// A wall that stands as far below the surface as above it.
OwnedSurface zs_msf_non_tan_tube_wall_srf(const zs_msf_header* header, double height,
                                          const RimPiece& rim) {
  nq_ob* const srf = surfaceOf(rim.entry);
  const OwnedCurve natural(rim.edge ? nullptr : nq_crv_srf_uv_e(surfaceOf(rim.entry), rim.index));
  const bool reversed = rim.edge && rim.edge->rev;
  const OwnedCurve stretch(nq_crv_trim(reversed ? -rim.to : rim.from, reversed ? -rim.from : rim.to,
                                       rim.edge ? rim.edge->pcrv : natural.get()));
  const nq_curve* const rail = stretch.get();
  const int zero = 0;
  zs_msf_header* address = nullptr;
  const int built = railWall({.side = {1, &srf, &zero, 1, &zero, &rail},
                              .dist_tol = header->dist_tol,
                              .angle_tol = header->angle_tol,
                              .radius = height,
                              .fit = {}},
                             {}, &address);
  const OwnedHeader owner(address);
  if (built != 1) return {};
  OwnedSurface wall = takeSurface(address);
  for (nq_snd* foot = wall->first; foot; foot = foot->nu)
    store(2 * Vector(foot->crd) - Vector(foot->nv->crd), foot->crd);
  nq_boxdel(wall);
  return wall;
}

// Adds the intersections, in the tube's (u, v), where its seam divides them.
void zs_msf_non_tan_tube_x_wall(nq_surface* tube, nq_surface* wall, double tol,
                                std::vector<OwnedCurve>& cuts) {
  const OwnedSurface divided(nq_srf_avoid_closed_single_span(tube));
  nq_Hsegs segments{divided ? divided.get() : tube, wall, NQ_tol_dist, tol, 0, nullptr};
  nq_xss_3cvs(&segments);
  for (const nq_xseg* segment : nqi::Ring(segments.first)) {
    if (!segment->crv || !segment->uv0 || !(nq_len_crv(segment->crv, tol) > NQ_tol_dist)) continue;
    const OwnedCurve cut(nq_crv_bs(nq_bs_crv(segment->uv0)));
    for (const nq_spline* piece : piecesOf(cut)) cuts.emplace_back(nq_crv_bs(nq_bs_copy(piece)));
  }
  nq_db_Hsegs_contents(&segments);
}

// The point (u, v) as x and y.
Vector pointOn(const nq_curve* cut, double fraction) {
  Triple uv;
  nq_eval1_0(domainOf(cut).at(fraction), cut, uv);
  return Vector(uv.xyz);
}

class EndCut {
 public:
  // Of the end surface before it is extended.
  EndCut(const zs_msf_header* header, int end)
      : m_end(end), m_original(nq_srf_copy(endMember(header->filSrf, end)->srf)) {
    const zs_msf_tube_data* tube = header->tube_data;
    // The net of a flat arc is not much narrower than that of a radian.
    const double arc = std::clamp((tube->end_angle - tube->start_angle) * kDegree, 1.0, 6.0);
    m_radius = widthOf(m_original) / arc;
  }

  double radius() const { return m_radius; }
  Status status() const { return m_status; }
  double ownEnd() const { return surfaceDomainOf(m_original).u.at(m_end); }
  nq_surface* takeOriginal() { return m_original.release(); }
  nq_curve* takeCurve() { return m_status == kTrimmed ? m_curve.release() : nullptr; }

  void find(const zs_msf_header* header) {
    OwnedSurface halves[] = {OwnedSurface(nq_srf_copy(endMember(header->filSrf, m_end)->srf)), {}};
    nq_srf_div(surfaceDomainOf(m_original).u.middle(), 1, halves[0].address(), halves[1].address());
    nq_surface* half = halves[m_end];
    m_curve = cutAlong(rimNear(half, header), half, header);
    m_status = m_curve ? zs_msf_non_tan_tube_trim_crv(header->dist_tol) : kNoCut;
  }

 private:
  // The height of the walls, in radii. A tube reaches up to two from its surface, and must not just
  // touch the wall's top.
  static constexpr double kWallHeight = 2.5;
  // In tolerances. The tube, a wall and their cut each keep to one, so that cuts along the tube,
  // where the boundary has a step, may run as far back round it.
  static constexpr double kMostBack = 3;

  OwnedCurve cutAlong(const std::vector<RimPiece>& rims, nq_surface* half,
                      const zs_msf_header* header) const {
    std::vector<OwnedCurve> cuts;
    for (const RimPiece& rim : rims) {
      if (zs_msf_check_abort()) return {};
      if (const OwnedSurface wall =
              zs_msf_non_tan_tube_wall_srf(header, kWallHeight * m_radius, rim))
        zs_msf_non_tan_tube_x_wall(half, wall, header->dist_tol, cuts);
    }
    // The walls on two surfaces that are tangent within the tolerance part this far at the top.
    const double parted = header->dist_tol + 2 * m_radius * header->angle_tol;
    return chainRound(cuts, header->dist_tol, parted);
  }

  // One curve from the least v to the greatest; where there is a choice, the outermost.
  OwnedCurve chainRound(std::vector<OwnedCurve>& cuts, double same, double largestGap) const {
    const auto [u, v] = surfaceDomainOf(m_original);
    const double along = lengthOf(m_original) / u.length(),
                 round = widthOf(m_original) / v.length();
    for (OwnedCurve& cut : cuts)
      if (pointOn(cut, 0).y > pointOn(cut, 1).y) nq_crv_rev_dir(cut);
    std::ranges::sort(
        cuts, {}, [&](const OwnedCurve& cut) { return (m_end ? -1 : 1) * pointOn(cut, 0.5).x; });
    OwnedCurve chain;
    const auto gapTo = [&](const nq_curve* cut, int end) {
      const Vector step = pointOn(cut, end) - pointOn(chain, 1);
      return std::hypot(step.x * along, step.y * round);
    };
    const auto follows = [&](double gap) {
      return std::ranges::find_if(cuts, [&](const OwnedCurve& cut) {
        return chain ? gapTo(cut, 0) < gap : (pointOn(cut, 0).y - v.t0) * round < same;
      });
    };
    while (!chain || (v.t1 - pointOn(chain, 1).y) * round > same) {
      for (OwnedCurve& cut : cuts) {
        const bool runsAlong = (pointOn(cut, 1).y - pointOn(cut, 0).y) * round < kMostBack * same;
        if (chain && runsAlong && gapTo(cut, 1) < gapTo(cut, 0)) nq_crv_rev_dir(cut);
      }
      auto next = follows(same);
      if (next == cuts.end()) next = follows(largestGap);
      if (next == cuts.end()) return {};
      if (chain) {
        nq_spline* piece = nq_bs_crv(*next);
        nq_V_copy(nq_cnd_bs_right(chain->first->prev)->crd, piece->first->crd, 2);
        nq_crv_app_bs(chain, piece);
      } else {
        chain = std::move(*next);
      }
      cuts.erase(next);
    }
    chain.reset(nq_crv_bs(nq_bs_crv(chain)));
    chain->first->first->crd[1] = v.t0;
    nq_cnd_bs_right(chain->first->prev)->crd[1] = v.t1;
    nq_boxdel(chain->first);
    nq_boxdel(chain);
    return chain;
  }

  // A cut that is straight round the tube becomes a line.
  Status zs_msf_non_tan_tube_trim_crv(double tol) {
    const double round = widthOf(m_original) / surfaceDomainOf(m_original).v.length();
    for (nq_cnd* node = m_curve->first->first; node->next; node = node->next) {
      if ((node->crd[1] - node->next->crd[1]) * round > kMostBack * tol) return kNoCut;
      node->next->crd[1] = std::max(node->next->crd[1], node->crd[1]);
    }
    const nq_mmbox box = *nq_box(m_curve);
    const double same = std::max(
        NQ_tol_knot, NQ_tol_dist * surfaceDomainOf(m_original).u.length() / lengthOf(m_original));
    if (box.max[0] - box.min[0] > same) return kTrimmed;
    if (std::abs(box.min[0] - ownEnd()) <= same) return kAtOwnEnd;
    const double top[] = {box.min[0], box.max[1]};
    m_curve.reset(nq_crv_line_2pt(box.min, top, 2));
    return kTrimmed;
  }

  int m_end;
  OwnedSurface m_original;
  double m_radius;
  Status m_status = kNotNeeded;
  OwnedCurve m_curve;
};

// Returns the code of the ends that run off their surface.
int extendFreeEnds(zs_msf_header* header, const EndCut (&cuts)[2]) {
  double coarser;
  const ScopedValue tol(header->dist_tol,
                        zs_msf_non_tan_tube_fit_tol(header, &coarser) ? coarser : header->dist_tol);
  const auto isFree = [&](int end) {
    return zs_msf_q_freeRail_end_free(header, 0, end, kFreeEndReach * header->dist_tol);
  };
  const ScopedValue ends(header->extended_ends, endsCode(isFree(0), isFree(1)));
  EndRequest request{.types = {kExactLength, kExactLength},
                     .lengths = {cuts[0].radius(), cuts[1].radius()},
                     .dist_tol = header->dist_tol,
                     .angle_tol = header->angle_tol,
                     .fit = fitOptionsOf(header)};
  request.fit.u_degree = header->filSrf->first->srf->degu;
  extendAndRefit(header, request, nullptr);
  return header->extended_ends;
}

// Undoes the extension of an end that has no cut; `otherStays` when the other end keeps its
// extension.
void undoExtension(nq_srfl* list, int end, EndCut& cut, bool otherStays) {
  nq_surface*& srf = endMember(list, end)->srf;
  if (list->n > 1 || !otherStays) {
    nq_delete(&srf);
    srf = cut.takeOriginal();
    return;
  }
  const auto [u, v] = surfaceDomainOf(srf);
  const double lo[] = {end ? u.t0 : cut.ownEnd(), v.t0}, hi[] = {end ? cut.ownEnd() : u.t1, v.t1};
  nq_srf_sub_trim(lo, hi, srf);
}

}  // namespace
}  // namespace msf

void zs_msf_non_tan_tube_end_trim(zs_msf_header* header, nq_curve** start_curve,
                                  nq_curve** end_curve, int* start_status, int* end_status) {
  using namespace msf;
  *start_curve = *end_curve = nullptr;
  *start_status = *end_status = kNoTube;
  if (!header || !header->filSrf || header->fillet_kind != kTube || !hasOpenEnds(header)) return;
  EndCut cuts[] = {{header, 0}, {header, 1}};
  const int free = extendFreeEnds(header, cuts);
  if (includesStart(free)) cuts[0].find(header);
  if (includesEnd(free)) cuts[1].find(header);
  const bool aborted = zs_msf_check_abort();
  const auto stays = [&](int end) { return !aborted && cuts[end].status() == kTrimmed; };
  for (int end : {0, 1}) {
    *(end ? end_status : start_status) = aborted ? kAborted : int(cuts[end].status());
    if (stays(end))
      *(end ? end_curve : start_curve) = cuts[end].takeCurve();
    else if (free != kNoEnd)
      undoExtension(header->filSrf, end, cuts[end], stays(!end));
  }
}
