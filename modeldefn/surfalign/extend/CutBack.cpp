/*
 * Cuts a surface across its u direction, either once, giving the rest, the part cut off or both,
 * or twice, giving the middle. The sizes at v = 0 and v = 1 first become values of u, then a cut
 * curve in the parameter plane, and the stretch between two cuts becomes a surface of its own.
 * Between two parameter lines that stretch is taken over directly; otherwise a polynomial surface
 * is fitted, with knots added until it is near enough or full. Codes run through all steps: 0 for
 * success, 1 for a fit that stayed too coarse, -1 for no result.
 */
#include "modeldefn/surfalign/extend/CutBack.h"

#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/surfalign/fit/InteriorFit.h"
#include "modeldefn/surfalign/fit/PointPulling.h"
#include "modeldefn/surfalign/fit/UvFlow.h"
#include "modeldefn/surfalign/rows/BasisModes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

// A piece keeps the surface's v and runs linearly in u from one cut to the other. A new surface is
// pulled onto that map. All work is on a copy over the unit square.

using namespace surfalign;

namespace {

// Of a piece behind an oblique cut.
double fitTolerance() { return 10 * usualTolerance(); }
constexpr int kMostPoints = 200;  // in a direction; a crease across the piece would take more
constexpr int kMostContinuations = 20;
constexpr double kNearlyWhole = 0.99999;  // an edge that keeps so much is not trimmed
// A curved cut need only resemble the parameter lines: within this share of its length.
constexpr double kCurvedCutShare = 0.01;
constexpr int kPullBackDepth = 10;
constexpr int kCrossingSteps = 64;

struct CutEnds {
  double x, y;  // u at v = 0 and at v = 1

  // The same cut as seen on the surface with its u reversed.
  CutEnds mirrored() const { return {1 - x, 1 - y}; }
  bool onSurface() const {
    return x >= -NQ_tol_knot && y >= -NQ_tol_knot && std::max(x, y) <= 1 + NQ_tol_knot;
  }
  bool isParameterLine() const { return std::abs(x - y) <= NQ_tol_knot; }
};

// The ends and the curve describe one cut and have to change together: the curve runs in (u, v)
// from (x, 0) to (y, 1), straight unless a curved one replaces it.
struct Cut {
  explicit Cut(const CutEnds& at) : ends(at) {
    const double start[2] = {at.x, 0}, end[2] = {at.y, 1};
    curve.reset(nq_bs_line_t2pt(0, 1, start, end, 2));
  }

  double uAt(double v) const { return pointAt(curve, parameterOfCoordinate(curve, 1, v)).x; }

  CutEnds ends;
  OwnedSpline curve;
};

void zs_uv_bs_mirror_u(Cut& cut) {
  cut.ends = cut.ends.mirrored();
  for (nq_cnd* node = cut.curve->first; node; node = node->next) node->crd[0] = 1 - node->crd[0];
  nq_boxdel(cut.curve);
}

OwnedSurface mirrored(const nq_surface* surface) {
  OwnedSurface copy(nq_srf_copy(surface));
  nq_srf_rev_dir_u(copy);
  nq_srf_chv_lnu(copy, 0, 1);
  return copy;
}

// Sizes count back from the edge u = 1, a along v = 0 and b along v = 1. A fraction of 0.25 puts
// the cut at u = 0.75. A length beyond the surface gives a negative u, which the callers reject
// through onSurface.
CutEnds zs_xtd_cut_params(const nq_surface* surface, int mode, double a, double b,
                          double otherwise) {
  const auto edge = [&](double v) { return OwnedSpline(nq_bs_srf_v(v, surface, nullptr)); };
  switch (mode) {
    case kCutByLength:
      return {zs_bs_param_at_distance(edge(0), a, true), zs_bs_param_at_distance(edge(1), b, true)};
    case kCutByFraction:
    case kCutByParameter:
      return {1 - a, 1 - b};
    case kCutByEndSpan: {
      // The last span starts at the last break but one: with breaks 0, 0.5, 0.8 and 1 it is 0.2
      // long, and half of it cuts at 0.9.
      const double span = 1 - breaksOf(edge(0)).rbegin()[1];
      return {1 - a * span, 1 - b * span};
    }
    default:
      return {otherwise, otherwise};
  }
}

// A curved cut passes from the parameter line at its start to that at its end.
Cut zs_xtd_cut_curve(const nq_surface* surface, const CutEnds& ends, bool curved) {
  Cut cut(ends);
  if (!curved || ends.isParameterLine()) return cut;
  const OwnedSpline blend(nq_bs_srf_u(ends.x, surface, nullptr));
  std::vector<Vec> polygon = controlPoints(blend);
  const std::vector<Vec> other = controlPoints(OwnedSpline(nq_bs_srf_u(ends.y, surface, nullptr)));
  // Lengths along the two polygons are averaged to tell how far each control point has gone over
  // to the other line. At 0, 1 and 4 the shares are 0, 0.25 and 1, so the blend starts on the
  // first line and ends on the second.
  std::vector<double> lengths{0};
  for (size_t k = 1; k < polygon.size(); ++k)
    lengths.push_back(
        lengths.back() +
        ((polygon[k] - polygon[k - 1]).length() + (other[k] - other[k - 1]).length()) / 2);
  if (!(lengths.back() > 0)) return cut;
  for (size_t k = 0; k < polygon.size(); ++k)
    polygon[k] = mix(polygon[k], other[k], lengths[k] / lengths.back());
  setControlPoints(blend, polygon);

  const double start[2] = {ends.x, 0}, end[2] = {ends.y, 1};
  // The blend lies only near the surface, so the pullback gets a wide tolerance: 2 for a length of
  // 200. If it fails, the straight cut stays.
  const double tolerance = std::max(NQ_tol_dist, kCurvedCutShare * lengths.back());
  OwnedSpline uv;
  if (rma_pullback(surface, blend, 0, start, nullptr, 1, end, nullptr, tolerance, kPullBackDepth,
                   uv.address()) == 0 &&
      uv)
    cut.curve = std::move(uv);
  return cut;
}

// The cuts may touch, as in a wedge that is 0 wide at one end and 0.3 at the other. They may not
// cross, nor coincide all along.
bool leavesPiece(const Cut& start, const Cut& end) {
  double widest = 0;
  for (double v : Interval{}.divide(kCrossingSteps)) {
    const double width = end.uAt(v) - start.uAt(v);
    if (width < -NQ_tol_knot) return false;
    widest = std::max(widest, width);
  }
  return widest > NQ_tol_knot;
}

// The code is 0 for a good surface, 1 for one that missed the tolerance and -1 for none. A piece
// that nobody asked for gets 0, so that it doesn't count as a failure.
struct Piece {
  OwnedSurface surface;
  int code = -1;
};

// The layout of one direction of a piece: clamped, polynomial, on [0, 1].
OwnedSpline asLayout(OwnedSpline curve) {
  nq_bs_mek(curve, 0);
  zs_bs_drop_rational(curve);
  nq_bs_chv_ln01(curve);
  return curve;
}

// The side on which the piece keeps more of u supplies the first knots along u: with 0 to 0.3 at
// the bottom and 0 to 0.8 on top, it is the top edge. It is only a start for the fit, so the whole
// edge will do if trimming fails.
OwnedSpline longerEdge(const nq_surface* surface, const CutEnds& start, const CutEnds& end) {
  const Interval bottom{start.x, end.x}, top{start.y, end.y};
  const bool onTop = top.length() > bottom.length();
  const Interval kept = onTop ? top : bottom;
  OwnedSpline edge(nq_bs_srf_v(onTop, surface, nullptr));
  if (kept.length() < kNearlyWhole)
    if (nq_spline* trimmed = nq_bs_trim(kept.t0, kept.t1, edge)) edge.reset(trimmed);
  return edge;
}

// Where a fitted piece meets its targets and where it is farthest from them: halfway between.
struct Probes {
  explicit Probes(const nq_spline* layout) : met(BasisModes(layout).parameters()) {
    for (size_t k = 1; k < met.size(); ++k) between.push_back((met[k - 1] + met[k]) / 2);
  }
  std::vector<double> met, between;
};

bool isNear(const nq_surface* piece, const PointFunction& target, const std::vector<double>& us,
            const std::vector<double>& vs) {
  const double bound = 0.8 * fitTolerance();  // the worst place may lie beside the probe
  for (double u : us)
    for (double v : vs) {
      const Vec point = target(u, v);
      // A piece that reaches beyond its cut would still hold the cut's points.
      const double distance = u == 0 || u == 1 ? (pointAt(piece, u, v) - point).length()
                                               : distanceNear(piece, point, u, v, bound);
      // Written so that a distance which is not a number fails as well.
      if (!(distance <= bound)) return false;
    }
  return true;
}

// False when it has enough points already.
bool halveSpans(nq_spline* layout) {
  const std::vector<double> breaks = breaksOf(layout);
  if (pointCount(layout) + int(breaks.size()) > kMostPoints) return false;
  // The breaks were read before the first insertion, so each old span gets just one new knot: 4
  // points on one span become 5.
  for (size_t i = 1; i < breaks.size(); ++i)
    nq_bs_add_knot((breaks[i - 1] + breaks[i]) / 2, 1, layout, NQ_tol_knot);
  return true;
}

// Each turn builds a new surface from the two layouts and pulls it onto the target. A turn that
// isn't the last adds knots to at least one layout, and both are limited in points, so the loop
// ends.
Piece fitPiece(const PointFunction& target, OwnedSpline alongU, OwnedSpline alongV) {
  for (;;) {
    OwnedSurface piece(nq_bld_srf_uv_bs(3, alongU, alongV));
    pullOnto(target, piece, kPullingPasses, 0.1 * NQ_tol_dist);
    const Probes u(alongU), v(alongV);
    // Probing between the places of one direction and at those of the other tells which layout is
    // too coarse, so that knots go only where they help.
    bool coarseU = !isNear(piece, target, u.between, v.met);
    bool coarseV = !isNear(piece, target, u.met, v.between);
    if (!coarseU && !coarseV) {
      if (isNear(piece, target, u.between, v.between)) return {std::move(piece), 0};
      // Each direction passes alone but the middles of the cells are off, which blames neither, so
      // both are refined.
      coarseU = coarseV = true;
    }
    const bool finerU = coarseU && halveSpans(alongU), finerV = coarseV && halveSpans(alongV);
    if (!finerU && !finerV) return {std::move(piece), 1};
  }
}

Piece zs_xtd_refit_between(const nq_surface* surface, const Cut& start, const Cut& end) {
  if (!leavesPiece(start, end)) return {};
  if (start.ends.isParameterLine() && end.ends.isParameterLine()) {
    OwnedSurface piece(
        zs_srf_edge_interval_to_edge_0(surface, surface, 0, start.ends.x, end.ends.x));
    // Taken before the move, which leaves the pointer empty and would turn success into -1.
    const int code = piece ? 0 : -1;
    return {std::move(piece), code};
  }
  const auto target = [&](double u, double v) {
    // At each v, u runs evenly from cut to cut: between 0.2 and 0.6, u = 0.5 reads the surface at
    // 0.4.
    return pointAt(surface, Interval{start.uAt(v), end.uAt(v)}.at(u), v);
  };
  return fitPiece(target, asLayout(longerEdge(surface, start.ends, end.ends)),
                  asLayout(OwnedSpline(nq_bs_srf_u(0, surface, nullptr))));
}

Piece zs_xtd_refit_piece(const nq_surface* surface, const Cut& cut) {
  return zs_xtd_refit_between(surface, Cut({0, 0}), cut);
}

}  // namespace

// `which` is 0 for the rest, 1 for the part cut off and 2 for both. The outputs stay null unless
// everything asked for succeeds, and the worse of the two codes is returned. The caller owns the
// pieces.
int zs_srf_xtd_nonP_neg(const nq_surface* srf, int mode, double a, double b, int curved, int which,
                        nq_surface** piece0, nq_surface** piece1) {
  if (piece0) *piece0 = nullptr;
  if (piece1) *piece1 = nullptr;
  const bool wantsRest = which == 0 || which == 2, wantsCutOff = which == 1 || which == 2;
  // The sum checks both sizes at once: infinities of opposite sign add up to a NaN, which isn't
  // finite either.
  if (!isSound(srf) || !std::isfinite(a + b) || (wantsRest && !piece0) || (wantsCutOff && !piece1))
    return -1;
  const OwnedSurface surface = copyOnUnitSquare(srf);
  const CutEnds ends = zs_xtd_cut_params(surface, mode, a, b, 0);
  if (!ends.onSurface()) return -1;

  Cut cut = zs_xtd_cut_curve(surface, ends, curved);
  Piece rest = wantsRest ? zs_xtd_refit_piece(surface, cut) : Piece{{}, 0};
  // Changes the cut in place, so the rest has to be built before. The part cut off is then built
  // like a rest of the mirrored surface: its u = 0 is the old edge u = 1, and its u runs
  // backwards.
  zs_uv_bs_mirror_u(cut);
  Piece cutOff = wantsCutOff ? zs_xtd_refit_piece(mirrored(surface), cut) : Piece{{}, 0};
  if (rest.code < 0 || cutOff.code < 0) return -1;
  if (wantsRest) *piece0 = rest.surface.release();
  if (wantsCutOff) *piece1 = cutOff.surface.release();
  return std::max(rest.code, cutOff.code);
}

int zs_srf_xtd_nonP_neg_2_sided(const nq_surface* srf, int mode, double aMin, double aMax,
                                double bMin, double bMax, int curved, nq_surface** piece) {
  if (!piece) return -1;
  *piece = nullptr;
  if (!isSound(srf) || !std::isfinite(aMin + aMax + bMin + bMax)) return -1;
  const OwnedSurface surface = copyOnUnitSquare(srf);
  // Sizes count from u = 1, so the start is measured on the mirrored surface and mirrored back: a
  // fraction of 0.2 gives 0.8 there and 0.2 here.
  const CutEnds start = zs_xtd_cut_params(mirrored(surface), mode, aMin, bMin, 0).mirrored();
  const CutEnds end = zs_xtd_cut_params(surface, mode, aMax, bMax, 1);
  if (!start.onSurface() || !end.onSurface()) return -1;
  Piece middle = zs_xtd_refit_between(surface, zs_xtd_cut_curve(surface, start, curved),
                                      zs_xtd_cut_curve(surface, end, curved));
  *piece = middle.surface.release();
  return middle.code;
}

// The parameter, on [0, 1], at a given length from the start or the end. Lengths below the
// tolerance, or a curve that isn't sound, give that end itself. A longer length than the curve has
// leads outside [0, 1].
double zs_bs_param_at_distance(const nq_spline* bs, double length, int fromEnd) {
  const auto result = [&](double fraction) { return fromEnd ? 1 - fraction : fraction; };
  if (!(length >= NQ_tol_dist) || !isSound(bs)) return result(0);
  const OwnedSpline curve(nq_bs_copy(bs));
  if (fromEnd) nq_bs_rev_dir(curve);
  nq_bs_chv_ln01(curve);

  double end = 1, reach = nq_len_bs(curve, 0, nullptr);
  for (int i = 0; i < kMostContinuations && reach > 0 && length > reach; ++i) {
    // On a curve 10 long, a length of 15 extends the end to 2. At constant speed that reaches 20,
    // and the place is t = 1.5, or -0.5 when counted from the end.
    end *= 1 + 2 * (length / reach - 1);  // twice what is missing at constant speed
    if (nq_bs_xtd_right(curve, end) != 0) break;
    reach = nq_len_bs(curve, 0, nullptr);
  }
  double t;
  // If the length stays out of reach or the search fails, the curve's opposite end is the answer.
  if (!(length <= reach) || nq_crvp_fs_bs(curve, length, 0, nullptr, &t) != 0) t = 1;
  return result(t);
}
