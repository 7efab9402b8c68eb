#include "modeldefn/surfalign/extend/Extension.h"

#include "modeldefn/surfalign/driver/SurfaceAlign.h"
#include "modeldefn/surfalign/extend/CutBack.h"
#include "modeldefn/surfalign/extend/RowJoining.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// A ruled strip is aligned to the edge with the two amounts as its arms. That gives every row of
// control points a length, to which the continued last span is then cut. Where that would turn back
// before, the strip itself goes on, bent as the surface ends.

using namespace surfalign;

namespace {

constexpr int kFarEdge = 1, kNearEdge = 3;  // of the surface, and of an extension
constexpr double kLeastShare = 0.01;        // keeps a pinched side's tangent for the alignment

// How far the extension reaches along v = vmin and v = vmax.
struct Reach {
  double parameter[2], distance[2];

  bool pinched(int side) const { return distance[side] == 0; }
  double meanEnd() const { return 1 + std::abs(parameter[0] + parameter[1]) / 2; }
};

std::optional<Reach> reachOf(const nq_surface* surface, int mode, double f, double g) {
  if (mode < kCutByLength || mode > kCutByParameter) return std::nullopt;
  const std::vector<double> breaks = breaksOf(weightedRow(surface, 0, 0));
  Reach reach{{f, g}, {}};
  for (int side : {0, 1}) {
    const double speed = evaluate(surface, 1, side, 1).Su.length();
    if (!(speed > NQ_tol_mach10)) return std::nullopt;
    if (mode == kCutByLength) reach.parameter[side] /= speed;
    if (mode == kCutByEndSpan) reach.parameter[side] *= 1 - breaks[breaks.size() - 2];
    reach.distance[side] = speed * reach.parameter[side];
    if (std::abs(reach.distance[side]) < NQ_tol_dist) reach.distance[side] = 0;
  }
  if (reach.pinched(0) && reach.pinched(1)) return std::nullopt;
  return reach;
}

int rowAt(const ControlNet& net, int side, int depth = 0) {
  return side == 0 ? depth : net.count(1) - 1 - depth;
}

void zs_xtd_strip_pinch_side(nq_surface* strip, int side, const nq_surface* surface) {
  const ControlNet net(strip);
  const Vec corner = pointAt(surface, 1, side), normal = normalAt(surface, 1, side);
  for (int i : {0, 1}) store(corner, net.at(i, rowAt(net, side)));
  const int next = rowAt(net, side, 1);
  store(corner + across(net.point(1, next) - corner, normal), net.at(1, next));
}

OwnedSurface makeStrip(const nq_surface* surface, const Reach& reach) {
  const OwnedSpline edge = weightedRow(surface, kFarEdge, 0);
  OwnedSurface strip(nq_srf_rule(edge, edge, 0, 1, 0));
  if (!strip) return {};
  const ControlNet net(strip), own(surface);
  for (int j = 0; j < net.count(1); ++j)
    store(2.0 * net.point(0, j) - Vec(own.inRow(kFarEdge, 1, j)), net.at(1, j));
  reclassify(strip);

  zs_alignSlider options{.tanArmMode = 1, .tanArmLen = {reach.distance[0], reach.distance[1]}};
  if (alignEdgeToEdge(surface, strip, {kNearEdge, 1, kFarEdge, {}}, options) != kAligned) return {};
  for (int side : {0, 1})
    if (reach.pinched(side)) zs_xtd_strip_pinch_side(strip, side, surface);
  return strip;
}

bool hasPositiveWeights(const nq_surface* surface) {
  const ControlNet net(surface);
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 0; j < net.count(1); ++j)
      if (!(net.weight(i, j) > 0)) return false;
  return true;
}

// A polynomial that slows down stops in the end and turns back. So nowhere may it lead against both
// its first tangent and that of the circle on which it begins, which an arc follows all the way.
bool goesForwards(const nq_spline* row) {
  constexpr int kSteps = 50;
  double P[3], T[3], D2[3];
  nq_eval1_2(0, row, P, T, D2);
  const Vec tangent = unit(Vec(T)), bend = across(Vec(D2), tangent) / (Vec(T) * Vec(T));
  const double curvature = bend.length();
  Vec before(P);
  double way = 0;
  for (double t : domainOf(row).divide(kSteps)) {
    const CurvePoint at = evaluate(row, t);
    way += (at.point - std::exchange(before, at.point)).length();
    const Vec onCircle =
        std::cos(curvature * way) * tangent + std::sin(curvature * way) * unit(bend);
    if (at.derivative * tangent < 0 && at.derivative * onCircle < 0) return false;
  }
  return true;
}

struct Continued {
  OwnedSurface piece;        // not aligned
  std::vector<double> ends;  // the surface's parameter at the end of each row
  bool turnsBack = false;
};

std::optional<Continued> continueSpan(const nq_surface* surface, const nq_surface* strip,
                                      const Reach& reach, bool byLength) {
  const Interval added{1, 1 + std::max(reach.parameter[0], reach.parameter[1])};
  OwnedSurface whole = copyOf(surface), piece;
  if (nq_srf_xtd_u_right(whole, added.t1) != 0 ||
      nq_srf_div(1, 1, whole.address(), piece.address()) != 0 || !isSound(piece.get()) ||
      !hasPositiveWeights(piece))
    return std::nullopt;
  setDomain(piece, {}, {});

  const ControlNet lengths(strip);
  std::vector<double> ends;
  bool turnsBack = false;
  for (int j = 0; j < lengths.count(1); ++j) {
    const OwnedSpline row = weightedRow(piece, 0, j);
    const double length = (lengths.point(1, j) - lengths.point(0, j)).length();
    const double speed = evaluate(row.get(), 0).derivative.length();
    const double share = length == 0 || speed < NQ_tol_dist ? 0
                         : byLength ? zs_bs_param_at_distance(row, length, false)
                                    : length / speed;
    ends.push_back(added.at(share));
    const bool isSide = j == 0 || j == lengths.count(1) - 1;
    const bool pinched = share == 0 || (isSide && reach.pinched(j != 0));
    nq_bs_xtd_right(row, pinched ? std::max(share, kLeastShare) : share);
    turnsBack |= !pinched && !goesForwards(row);
    // A continued arc never gets all the way round.
    if (byLength && !pinched && nq_len_bs(row, 0, nullptr) < 0.99 * length - NQ_tol_dist)
      return std::nullopt;
    zs_srf_row_CVs_copy(row, 0, piece, j);
  }
  return Continued{std::move(piece), std::move(ends), turnsBack};
}

// Rows that are cut to different lengths have lost the continuity between them.
bool alignPiece(nq_surface* piece, const nq_surface* surface, const Reach& reach) {
  zs_alignSlider options;
  const EdgeToEdge how{.edge = kNearEdge,
                       .continuity = std::min(piece->degu - 1, 2),
                       .masterEdge = kFarEdge,
                       .stretch = {},
                       .mode = kToEdge,
                       .ends = kFreeEnd,
                       .armScale = 0};
  if (alignEdgeToEdge(surface, piece, how, options) != kAligned) return false;
  const ControlNet net(piece);
  for (int side : {0, 1})
    for (int i = 1; reach.pinched(side) && i < net.count(0); ++i)
      store(net.point(0, rowAt(net, side)), net.at(i, rowAt(net, side)));
  return true;
}

struct Request {
  bool pieceOnly, refitRows, strip, bothEnds;
  int mode;
  double f, g;
};

// What a surface gets beyond its end.
struct Addition {
  Reach reach;
  OwnedSurface piece;
  std::vector<double> ends;  // of rows that can simply go on; otherwise empty
  double end = 1;            // of the whole, where the piece is joined to it
};

std::optional<Addition> additionTo(const nq_surface* surface, const Request& request) {
  const std::optional<Reach> reach = reachOf(surface, request.mode, request.f, request.g);
  OwnedSurface strip = reach ? makeStrip(surface, *reach) : OwnedSurface();
  if (!strip) return std::nullopt;
  if (request.strip) return Addition{*reach, std::move(strip), {}};
  auto continued = continueSpan(surface, strip, *reach, request.mode == kCutByLength);
  if (!continued) return std::nullopt;
  if (continued->turnsBack) return Addition{*reach, std::move(strip), {}, 1 + reach->parameter[0]};
  const double end = continued->ends[0];
  return Addition{*reach, std::move(continued->piece), std::move(continued->ends), end};
}

bool finishPiece(Addition& addition, const nq_surface* surface, const Request& request) {
  const int degree = request.strip && request.pieceOnly ? 1 : surface->degu;
  while (addition.piece->degu < degree) nq_srf_deg_up(addition.piece, 0);
  if (!request.strip && !alignPiece(addition.piece, surface, addition.reach)) return false;
  setDomain(addition.piece, {1, addition.reach.meanEnd()}, {});
  return true;
}

// Whether rows turn back where those of the surface, which has the same knots, don't.
bool foldsUnlike(const nq_surface* surface, const nq_surface* whole) {
  constexpr int kSteps = 100;
  for (int j = 0; j < ControlNet(surface).count(1); ++j) {
    const OwnedSpline own = weightedRow(surface, 0, j), row = weightedRow(whole, 0, j);
    Vec ownBefore, before;
    for (double t : domainOf(row.get()).divide(kSteps)) {
      const Vec ownWay = evaluate(own.get(), t).derivative, way = evaluate(row.get(), t).derivative;
      const bool ownTurns = ownWay * std::exchange(ownBefore, ownWay) < 0;
      if (way * std::exchange(before, way) < 0 && !ownTurns) return true;
    }
  }
  return false;
}

// Where only the points of the last span follow, and have far to go, they may overtake each other.
OwnedSurface joined(const nq_surface* surface, const nq_surface* piece, bool refitRows) {
  OwnedSurface whole = copyOf(surface);
  zs_xtd_join_rows(whole, piece, refitRows);
  if (!refitRows && foldsUnlike(surface, whole)) return joined(surface, piece, true);
  return whole;
}

void reverse(nq_surface* surface) {
  nq_srf_rev_dir_u(surface);
  setDomain(surface, {}, {});
}

OwnedSurface zs_xtd_build_extension(OwnedSurface surface, const Request& request) {
  const bool keepsRows = !request.pieceOnly && !request.strip && !request.refitRows;
  const bool atBothEnds = keepsRows && request.bothEnds;
  const bool refitRows = request.refitRows || !request.strip;
  const OwnedSurface reversed = copyOf(surface);
  reverse(reversed);
  std::optional<Addition> end = additionTo(surface, request),
                          start = atBothEnds ? additionTo(reversed, request) : std::nullopt;
  if (!end || (atBothEnds && !start)) return {};

  if (keepsRows && !end->ends.empty() && !(start && start->ends.empty())) {
    std::vector<double> starts;
    for (int j = 0; start && j < int(start->ends.size()); ++j) starts.push_back(1 - start->ends[j]);
    continueRows(surface, starts, end->ends);
    return surface;
  }
  if (!finishPiece(*end, surface, request) || (start && !finishPiece(*start, reversed, request)))
    return {};
  if (request.pieceOnly) return std::move(end->piece);
  surface = joined(surface, end->piece, refitRows);
  if (start) {
    reverse(surface);
    surface = joined(surface, start->piece, refitRows);
    reverse(surface);
  }
  setDomain(surface, {start ? 1 - start->end : 0, end->end}, {});
  return surface;
}

}  // namespace

int zs_srf_xtd_nonP_pos(const nq_surface* srf, int pieceOnly, int refitRows, int strip,
                        int bothEnds, int mode, double f, double g, nq_surface** result) {
  if (result) *result = nullptr;
  if (!result || !isSound(srf) || !std::isfinite(f + g) || (pieceOnly && strip != 0 && strip != 1))
    return -1;
  if (std::min(f, g) < -NQ_tol_mach10 && (std::max(f, g) > NQ_tol_mach10 || !pieceOnly || !strip))
    return -1;
  OwnedSurface surface = copyOnUnitSquare(srf);
  clampKnots(surface);
  OwnedSurface extended = zs_xtd_build_extension(
      std::move(surface), {pieceOnly != 0, refitRows != 0, strip != 0, bothEnds != 0, mode, f, g});
  if (!isSound(extended.get()) || !hasPositiveWeights(extended)) return -1;
  reclassify(extended);
  *result = extended.release();
  return 0;
}
