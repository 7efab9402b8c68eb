/*
 * Finds, for each surface of a side, the curves in its (u, v) where the fillet ends. A fillet
 * surface gets one strip for each side, which is intersected with the side's surfaces in turn, and
 * the results go to the list member at the same place as the surface. Joining follows if asked
 * for, then closing at seams. Clipping to faces and images in space are separate steps on a
 * finished list. They walk the list and the surfaces in parallel, so members may be emptied but
 * must not be removed.
 */
#include "modeldefn/fillet/trim/TrimCurves.h"

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

// A fillet is tangent to its sides, so their intersection is ill-posed. A narrow strip that stands
// upright on the fillet's edge crosses the side at right angles, and is intersected in its place.

using namespace msf;
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

// ---- The strip

// The legs of the control net that leave the iso-line at v, as a spline with the knots in u.
OwnedSpline zs_msf_filSrf_edge_cross_bs(const nq_surface* fillet, double v) {
  // At either end of the range the fillet has a row of control points on the edge. For a v in
  // between, a copy is cut there and the last row of its lower part serves. A leg is the
  // neighbouring row minus the edge row, so it points across the edge along the fillet: with v
  // from 0 to 1, v = 0 takes the second row minus the first, v = 1 the last but one minus the
  // last.
  const Interval range = surfaceDomainOf(fillet).v;
  const bool atStart = v < range.t0 + NQ_tol_knot;
  OwnedSurface lower, upper;
  if (!atStart && v < range.t1 - NQ_tol_knot) {
    lower.reset(nq_srf_copy(fillet));
    nq_srf_div(v, 0, lower.address(), upper.address());
  }
  const nq_snd* edge = (lower ? lower.get() : fillet)->first;
  while (!atStart && edge->nv) edge = edge->nv;
  OwnedSpline legs(nq_bs_srf_v(v, fillet, nullptr));
  for (nq_cnd* node = legs->first; node && edge; node = node->next, edge = edge->nu)
    store(Vector((atStart ? edge->nv : edge->pv)->crd) - Vector(edge->crd), node->crd);
  return legs;
}

double zs_msf_bs_mean_norm(const nq_spline* field) {
  const OwnedSpline square(nq_bs_dot_bs(field, field));
  const nq_mmbox* box = nq_box(square);
  // The mean of the least and greatest length: squares from 4 to 16 give (2 + 4) / 2 = 3. The
  // absolute value keeps the root defined if a bound comes out below zero.
  return box ? (std::sqrt(std::abs(box->min[0])) + std::sqrt(std::abs(box->max[0]))) / 2 : 0;
}

// The fillet's normals along the iso-line, scaled to about unit length.
OwnedSpline exactNormals(const nq_spline* edge, const nq_spline* legs) {
  const OwnedSpline tangents(nq_bs_der(edge));
  const OwnedSpline normals(nq_bs_mult_bs(tangents, legs, 3));
  const double length = zs_msf_bs_mean_norm(normals);
  // One factor serves the whole field, so lengths still vary along the edge. With a mean near zero
  // there is no usable normal, and the surface gets no strip.
  return OwnedSpline(length > NQ_tol_mach10 ? nq_bs_times_c(normals, 1 / length) : nullptr);
}

// The exact ones leap where Bezier spans meet; those of the control net do not.
OwnedSpline netNormals(const nq_spline* edge, OwnedSpline legs) {
  nq_cnd* leg = legs->first;
  for (const nq_cnd* node = edge->first; node; node = node->next, leg = leg->next) {
    // The first and last control points stand in for their missing neighbours: points at 0, 1 and
    // 3 give differences of 1, 3 and 2. Only the direction counts, as the normal is made unit.
    const Vector before((node == edge->first ? node : node->prev)->crd);
    const Vector behind((node->next ? node->next : node)->crd);
    Vector normal = cross(behind - before, Vector(leg->crd));
    if (!makeUnit(normal)) return {};
    store(normal, leg->crd);
  }
  return legs;
}

OwnedSurface zs_msf_trim_strip_srf(const zs_msf_header* header, const nq_surface* fillet,
                                   int side) {
  const bool tangentTube = header->fillet_kind == kTube && header->tube_data->tangent();
  // On a tangent tube both sides use the same iso-line.
  const double v = tangentTube ? header->tube_data->tube_w : surfaceDomainOf(fillet).v.at(side);
  const OwnedSpline edge(nq_bs_srf_v(v, fillet, nullptr));
  if (!edge) return {};
  OwnedSpline legs = zs_msf_filSrf_edge_cross_bs(fillet, v);
  const OwnedSpline normals = fillet->nsu > nq_n_spu_in_srf(fillet) && header->bez_spans
                                  ? netNormals(edge, std::move(legs))
                                  : exactNormals(edge, legs);
  if (!normals) return {};
  double length, width;
  zs_msf_get_srf_len(fillet, &length, &width);
  // The strip reaches about one step to either side of the edge, so it still crosses the side
  // where the edge lies slightly off it. A fillet of 20 by 3 with a tolerance of 0.01 gets
  // max(0.3, 0.05) = 0.3; one only 0.2 wide gets 0.05.
  const double step = std::max(std::min(length, width) / 10, 5 * header->dist_tol);
  const OwnedSpline offset(nq_bs_times_c(normals, step));
  const OwnedSpline below(nq_bs_minus_bs(edge, offset)), above(nq_bs_plus_bs(edge, offset));
  return OwnedSurface(nq_srf_rule(below, above, 0, 2 * step, 1));
}

// ---- Intersecting

// Appends the curve as one piece, or one for each stretch between the seams of the surface.
void appendMerged(nq_curve** trim, const nq_curve* uv) {
  const OwnedCurve merged(nq_crv_bs(nq_bs_crv(uv)));
  for (const nq_spline* piece : piecesOf(merged)) zs_msf_crv_append_bs(trim, nq_bs_copy(piece));
}

const nq_spline* zs_msf_crv_longest_bs(const nq_curve* crv) {
  const nq_spline* longest = crv->first;
  for (const nq_spline* piece : piecesOf(crv))
    if (domainOf(piece).length() > domainOf(longest).length()) longest = piece;
  return longest;
}

// Whether the curve on `base` runs with the fillet's u.
bool zs_msf_trim_crvs_dir_check(const nq_surface* fillet, const nq_surface* base,
                                const nq_curve* trim) {
  const nq_spline* piece = zs_msf_crv_longest_bs(trim);
  double uv[3], duv[3], foot[2] = {};
  nq_eval1_1(domainOf(piece).middle(), piece, uv, duv);
  const auto on = evalSurface(base, uv, 1);
  if (!on || rma_clspt_srf(fillet, Triple(on->P), 0, foot) != 0) return true;
  const auto own = evalSurface(fillet, foot, 1);
  // A cosine below 0.5, more than 60 degrees off, counts as running against the fillet. Where a
  // point cannot be evaluated, the curve is left as it is.
  return !own || unit(on->along(duv[0], duv[1])) * unit(own->Su) >= 0.5;
}

void addIntersection(const zs_msf_header* header, const nq_surface* fillet, nq_surface* strip,
                     nq_surface* base, nq_curve** trim) {
  // The base is passed second, so `uv1` is the curve on it.
  nq_Hsegs segments{strip, base, 0, 0.5 * header->dist_tol, 0, nullptr};
  nq_xss_3cvs(&segments);
  for (const nq_xseg* segment : nqi::Ring(segments.first)) {
    if (!segment->uv1 || !(nq_len_crv(segment->crv, header->dist_tol) > NQ_tol_dist)) continue;
    if (header->cenRail && header->cenRail->kind != kPlainRail &&
        !zs_msf_trim_crvs_dir_check(fillet, base, segment->uv1)) {
      nq_crv_rev_dir(segment->uv1);
      nq_crv_re_par(segment->uv1, 0);
    }
    appendMerged(trim, segment->uv1);
  }
  nq_db_Hsegs_contents(&segments);
}

void collectTrimCurves(const zs_msf_header* header, int side, nq_crvl* list) {
  for (const nq_srfs* fillet : members(header->filSrf)) {
    const OwnedSurface strip = zs_msf_trim_strip_srf(header, fillet->srf, side);
    nq_crvs* member = list->first;
    for (const zs_msf_multiSrf_srf* entry : *header->multiSrf[side]) {
      // After an abort the lists stay partly filled, and zs_msf_fit_trim_crvs reports it.
      if (!strip || zs_msf_check_abort()) break;
      addIntersection(header, fillet->srf, strip, surfaceOf(entry), &member->crv);
      member = member->next;
    }
  }
}

// ---- Round a closed side

Vector imageOf(const nq_surface* srf, const nq_spline* uv, double share) {
  double place[3];
  nq_eval1_0(domainOf(uv).at(share), uv, place);
  const auto on = evalSurface(srf, place, 0);
  return on ? on->P : Vector();
}

using Ends = std::array<std::array<double, 2>, 2>;

// Moves ends on either side of a seam exactly there, and to one place.
void takeToSeam(const nq_surface* srf, Ends& ends) {
  const SurfaceDomain domain = surfaceDomainOf(srf);
  for (int dir : {0, 1}) {
    const Interval range = dir ? domain.v : domain.u;
    // Ends less than half the range apart lie on the same side of the seam. With u from 0 to 10,
    // ends at 0.1 and 9.9 go to 0 and 10, and the last takes the v of the first.
    if (std::abs(ends[1][dir] - ends[0][dir]) < range.length() / 2) continue;
    const bool rises = ends[0][dir] < ends[1][dir];
    ends[0][dir] = range.at(!rises);
    ends[1][dir] = range.at(rises);
    ends[1][!dir] = ends[0][!dir];
  }
}

// A closed fillet may begin a little beside the seam of its side. What lies between is too short
// for an edge, so the curve begins and ends on the seam instead.
void closeAtSeam(double tolerance, const nq_surface* srf, nq_curve*& trim) {
  constexpr double kShortest = 1.5;  // tolerances: as far apart as edges may be to be joined
  std::vector<OwnedSpline> pieces;
  for (const nq_spline* piece : piecesOf(trim)) pieces.emplace_back(nq_bs_copy(piece));
  if (pieces.empty() ||
      distance(imageOf(srf, pieces.front(), 0), imageOf(srf, pieces.back(), 1)) > tolerance)
    return;
  const auto isCrumb = [&](const nq_spline* piece) {
    // Measuring by way of the middle keeps a full turn, whose ends meet, from passing as a crumb.
    const Vector middle = imageOf(srf, piece, 0.5);
    return distance(imageOf(srf, piece, 0), middle) + distance(middle, imageOf(srf, piece, 1)) <
           kShortest * tolerance;
  };
  const auto placeOf = [](const nq_spline* piece, int end) {
    double place[3];
    nq_set_pt_soe_bs(piece, end, place);
    return std::array{place[0], place[1]};
  };
  Ends ends{placeOf(pieces.front(), 0), placeOf(pieces.back(), 1)};
  if (pieces.size() > 1 && isCrumb(pieces.front())) {
    // The joint between the crumb and its neighbour is the seam, seen from both sides. With a
    // crumb from 9.99 to 10 before a piece from 0 to 9.99, the ends become 0 and 10, and that
    // piece alone closes the loop.
    ends = {placeOf(pieces[1], 0), placeOf(pieces[0], 1)};
    pieces.erase(pieces.begin());
  } else if (pieces.size() > 1 && isCrumb(pieces.back())) {
    ends = {placeOf(pieces.back(), 0), placeOf(pieces.end()[-2], 1)};
    pieces.pop_back();
  }
  takeToSeam(srf, ends);
  nq_bs_mek(pieces.front(), 0);
  nq_bs_mek(pieces.back(), 0);
  // The first and last control points are the ends of the curve only while the end knots have full
  // multiplicity. The inner ones stay, so the curve bends only near its ends.
  std::ranges::copy(ends[0], pieces.front()->first->crd);
  std::ranges::copy(ends[1], nq_cnd_bs_right(pieces.back())->crd);
  nq_delete(&trim);
  for (OwnedSpline& piece : pieces) zs_msf_crv_append_bs(&trim, piece.release());
}

}  // namespace

void msf::joinTrimPieces(nq_crvl* list) {
  for (nq_crvs* member : members(list)) {
    if (!member->crv || member->crv->n < 2) continue;
    const OwnedCurve merged(nq_crv_bs(nq_bs_crv(member->crv)));
    const OwnedCurveList stretches(nq_crvl_crv(merged, 0, 1));
    nq_delete(&member->crv);
    member->crv = nq_crv_crvl(stretches);
  }
}

int zs_msf_fit_trim_crvs(const zs_msf_header* header, nq_crvl** trims0, nq_crvl** trims1,
                         int join) {
  *trims0 = *trims1 = nullptr;
  if (!header || !header->filSrf) return -1;
  for (int side : {0, 1}) {
    nq_crvl** list = side ? trims1 : trims0;
    const int count = header->multiSrf[side] ? header->multiSrf[side]->count : 0;
    // One null for each surface comes first, so that a place in the list means the same place in
    // the side.
    for (int i = 0; i < count; ++i) zs_msf_crvl_add(list, nullptr);
    // Without a list for side 0, the members of side 1 stay null.
    if (!*trims0 || !*list) continue;
    collectTrimCurves(header, side, *list);
    if (join) joinTrimPieces(*list);
    forEachTrimCurve(header, side, *list, [&](zs_msf_multiSrf_srf* entry, nq_curve*& trim) {
      closeAtSeam(header->dist_tol, surfaceOf(entry), trim);
    });
  }
  return zs_msf_check_abort() ? kAborted : 0;
}

int zs_msf_clip_trim_crvs_to_active(const zs_msf_header* header, int side, nq_crvl* list) {
  int clipped = 0;
  forEachTrimCurve(header, side, list, [&](const zs_msf_multiSrf_srf* entry, nq_curve*& trim) {
    nq_face* face;
    zs_msf_get_fsrf(entry, &face, nullptr);
    // Without a face there is nothing to clip against: the curve stays whole and is not counted.
    // One that is cut away entirely does count.
    if (!face) return;
    ++clipped;
    const OwnedCurve whole(std::exchange(trim, nullptr));
    for (const nq_spline* piece : piecesOf(whole)) {
      const OwnedCurve alone(nq_crv_bs(nq_bs_copy(piece)));
      nq_tedge* inside = nq_pcrv_or_crv_to_tedls(face, alone, 0, header->dist_tol, nullptr);
      for (const nq_tedge* edge : nqi::Ring(inside)) appendMerged(&trim, edge->pcrv);
      nq_db_tedl(&inside);
    }
  });
  return clipped;
}

nq_crvl* zs_msf_trim_crvs_3d(const zs_msf_header* header, const nq_crvl* list, int side) {
  nq_crvl* images = nullptr;
  forEachTrimCurve(header, side, list, [&](const zs_msf_multiSrf_srf* entry, const nq_curve* trim) {
    for (const nq_spline* piece : piecesOf(trim)) {
      const Interval range = domainOf(piece);
      nq_spline* image = nullptr;
      rma_pushforward(surfaceOf(entry), piece, range.t0, range.t1, header->dist_tol, 10, &image);
      // A piece without an image is left out, so a place in this list does not tell the surface.
      if (image) zs_msf_crvl_add(&images, nq_crv_bs(image));
    }
  });
  return images;
}
