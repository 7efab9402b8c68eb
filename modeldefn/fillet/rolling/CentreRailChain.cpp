// The chain is built greedily: it begins with the piece whose start lies farthest from any other's
// end, and goes on to the nearest start each time, which compares each piece with each. Then the
// joints are mended one by one, which moves the end of the earlier piece only.

#include "modeldefn/fillet/rolling/CentreRailChain.h"

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/rolling/RailStretches.h"
#include "modeldefn/surfalign/curvefit/ReNurb.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::OwnedSpline;

namespace {

constexpr double kLeastJointCosine = 0.992115;  // 7.2 degrees

using Pieces = std::vector<zs_msf_cenRail_piece*>;

Pieces piecesOf(const zs_msf_cenRail* rail) {
  Pieces pieces;
  for (zs_msf_cenRail_piece* piece : *rail) pieces.push_back(piece);
  return pieces;
}

double lengthOf(const zs_msf_cenRail_piece* piece) { return polygonLength(piece->crv, 10); }

RailPoint pointAt(const nq_curve* curve, double t) {
  double P[3] = {}, D[3] = {};
  nq_eval1_1(t, curve, P, D);
  return {Vector(P), Vector(D)};
}
RailPoint endOf(const zs_msf_cenRail_piece* piece, int end) {
  return pointAt(piece->crv, domainOf(piece->crv).at(end));
}

// Has a direction, from the end of a to the start of b. For a piece and itself it is the distance
// between its own ends, about 0 when it is closed.
double gapBetween(const zs_msf_cenRail_piece* a, const zs_msf_cenRail_piece* b) {
  return distance(endOf(a, 1).P, endOf(b, 0).P);
}

// The cosine test is multiplied out, so a vanishing derivative causes no division; such an end
// passes whatever its direction.
bool follows(const zs_msf_cenRail_piece* a, const zs_msf_cenRail_piece* b, double reach) {
  const Vector from = endOf(a, 1).dP, to = endOf(b, 0).dP;
  const double lengths = from.length() * to.length();
  return gapBetween(a, b) <= reach &&
         (lengths <= NQ_tol_mach10 || from * to >= kLeastJointCosine * lengths);
}

// The piece that follows none; in a loop, the first.
zs_msf_cenRail_piece* startOf(const Pieces& pieces, double reach) {
  // The piece itself is among the candidates. For pieces from 0 to 9.8, 10 to 20 and 19.8 to 30 on
  // a line, the nearest ends are 9.8, 0.2 and 0.2 away from the starts, so the first piece is the
  // loneliest.
  const auto before = [&](const zs_msf_cenRail_piece* piece) {
    return std::ranges::min(pieces, {}, [&](auto* other) { return gapBetween(other, piece); });
  };
  zs_msf_cenRail_piece* loneliest =
      std::ranges::max(pieces, {}, [&](auto* piece) { return gapBetween(before(piece), piece); });
  return follows(before(loneliest), loneliest, reach) ? pieces.front() : loneliest;
}

// Moves one piece after another to the back of the list, which is sorted once `rest` is empty. On
// false it is left half sorted, and the caller frees it. The rail must have a piece, as the
// minimum of an empty range is undefined.
bool putInOrder(zs_msf_cenRail* rail, double tol) {
  Pieces rest = piecesOf(rail);
  // For lengths of 9.8, 10 and 10.2 the reach becomes min(4.9, 0.6) = 0.6, unless tol is larger.
  const double shortest = lengthOf(std::ranges::min(rest, {}, lengthOf));
  // No piece may be passed over, and a longer gap is a missing piece. In real parts the pieces meet
  // within a thousandth of the rail.
  const double reach = std::max(std::min(shortest / 2, 0.02 * zs_msf_cenRail_len(rail)), tol);
  for (zs_msf_cenRail_piece* piece = startOf(rest, reach);;) {
    rail->unlink(piece);
    rail->append(piece);
    std::erase(rest, piece);
    if (rest.empty()) return true;
    zs_msf_cenRail_piece* next =
        std::ranges::min(rest, {}, [&](auto* other) { return gapBetween(piece, other); });
    if (!follows(piece, next, reach)) return false;
    piece = next;
  }
}

// Takes over the new curve and frees the old one, so a curve made from the old has to be complete
// before the call.
void replaceCurve(zs_msf_cenRail_piece* piece, nq_curve* curve) {
  nq_delete(&piece->crv);
  piece->crv = curve;
}

// Lengthens or shortens the curve to the plane across the next piece's start. False when it does
// not get there.
bool bringLevel(zs_msf_cenRail_piece* piece, const RailPoint& end, const RailPoint& next) {
  const Interval range = domainOf(piece->crv);
  const Vector normal = unit(next.dP);
  // The shortfall is the signed distance from the end to the plane, the step the change of
  // parameter that covers it at the end's speed. With the end at 9.8, the next start at 10 and a
  // speed of 2 they are 0.2 and 0.1. The caller has ruled out a tangent along the plane, which
  // would make the divisor vanish.
  const double shortfall = (next.P - end.P) * normal, step = shortfall / (end.dP * normal);
  if (std::abs(shortfall) < NQ_tol_dist) return true;
  if (step > 0) {
    nq_crv_app_bs(piece->crv, nq_bs_line_t2pt(range.t1, range.t1 + step, Triple(end.P),
                                              Triple(end.P + step * end.dP), 3));
  } else {
    double t;
    if (nq_x_ebs_pln_it(piece->crv->first->prev, range.t1 + step, Triple(next.P), Triple(normal),
                        NQ_tol_dist, &t) != 0)
      return false;
    if (t > range.t0 + NQ_tol_knot && t < range.t1 - NQ_tol_knot)
      replaceCurve(piece, nq_crv_trim(range.t0, t, piece->crv));
  }
  // Restores the old range, which the piece's curves on the surfaces and the next piece's start
  // still go by.
  nq_crv_chv_ln(piece->crv, range.t0, range.t1);
  return true;
}

// Null when the curve has gaps.
OwnedSpline asOneSpline(const nq_curve* curve) {
  const krNQ::OwnedCurve joined(nq_crv_bs(nq_bs_crv(curve)));
  return OwnedSpline(joined && joined->n == 1 ? nq_bs_copy(joined->first) : nullptr);
}

// Bends only the last stretch, which is so short that the curve moves by `most` at the end.
void turnEndTowards(zs_msf_cenRail_piece* piece, const RailPoint& end, const RailPoint& next,
                    double most) {
  OwnedSpline spline = asOneSpline(piece->crv);
  while (spline && spline->deg < 3) spline.reset(nq_bs_deg_up(spline));
  if (!spline || nq_bs_mek(spline, 0) != 0) return;
  const Vector T = unit(next.dP);
  // Turning an arm of this length by the kink moves its tip by about `most`: for 3 degrees and 0.5
  // it is 0.5 / 0.0523 = 9.55 long.
  const double arm = most / sineBetween(unit(end.dP), T);  // between the last two control points
  const Interval range = domainOf(spline);
  // At a clamped end the derivative is the degree times the arm, divided by the last knot span. So
  // degree 3, an arm of 2 and a speed of 1 put the knot 6 before the end. If the last span is
  // already shorter, no knot is added and the end moves less.
  const double bend = range.t1 - spline->deg * arm / end.dP.length();
  if (bend > *spline->end->prev->kn + NQ_tol_knot) nq_bs_add_knot(bend, 1, spline, NQ_tol_knot);
  const nq_cnd* last = nq_cnd_bs_right(spline);
  const Vector before(last->prev->crd);
  // Puts the last control point where the line from its neighbour along T meets the plane across
  // the next start. So the end gets the direction T and stays level.
  store(before + ((next.P - before) * T) * T, last->crd);
  nq_set_form_bs(spline);
  nq_boxdel(spline);
  replaceCurve(piece, nq_crv_bs(spline.release()));
}

// Each piece is made to start where the one before ends.
OwnedSpline wholeRail(const zs_msf_cenRail* rail) {
  krNQ::OwnedCurve whole(nq_bld_crv(3));
  for (const zs_msf_cenRail_piece* piece : *rail) {
    OwnedSpline spline = asOneSpline(piece->crv);
    if (!spline || nq_bs_mek(spline, 0) != 0) return {};
    // Changes the copy, not the piece. A gap left here would keep the pieces from joining into one
    // spline.
    if (piece != rail->first) store(endOf(piece->prev, 1).P, spline->first->crd);
    nq_crv_app_bs(whole, spline.release());
  }
  return asOneSpline(whole);
}

}  // namespace

// u1 is the running end: pieces of length 12 and 5 from 0 get 0 to 12 and 12 to 17. The curves on
// the surfaces, which may be null, are given the same start, so they keep in step.
void msf::layEndToEnd(zs_msf_cenRail* rail, double start) {
  rail->u0 = rail->u1 = start;
  for (const zs_msf_cenRail_piece* piece : *rail) {
    for (nq_curve* curve : {piece->crv, piece->uv_crv0, piece->uv_crv1})
      if (curve) nq_crv_re_par(curve, rail->u1);
    rail->u1 = domainOf(piece->crv).t1;
  }
}

double zs_msf_cenRail_len(const zs_msf_cenRail* rail) {
  double length = 0;
  for (const zs_msf_cenRail_piece* piece : *rail) length += lengthOf(piece);
  return length;
}

// One-sided: eleven points of a are tested, while b may reach far beyond them. A failed projection
// or a vanishing derivative counts as not lying there.
int zs_msf_crv_lies_on_crv(const zs_msf_header* header, const nq_curve* a, const nq_curve* b) {
  constexpr double kSine = 0.01745, kCosine = 0.99985;  // one degree
  for (int i = 0; i <= 10; ++i) {
    RailPoint own = pointAt(a, domainOf(a).at(i / 10.0));
    double t = 0;
    if (rma_clspt_crv(b, Triple(own.P), 0, &t) != 0) return 0;
    RailPoint foot = pointAt(b, t);
    if (!makeUnit(own.dP) || !makeUnit(foot.dP)) return 0;
    const double gap = distance(own.P, foot.P);
    // Up to dist_tol the point must lie squarely beside b, with tangents parallel in either sense.
    // That keeps out a point beyond b's end, whose gap runs along the tangent.
    const bool beside = gap < header->dist_tol && std::abs(own.dP * foot.dP) > kCosine &&
                        std::abs((own.P - foot.P) * foot.dP) < kSine * gap;
    if (gap >= NQ_tol_dist && !beside) return 0;
  }
  return 1;
}

int zs_msf_cenRail_drop_duplicates(zs_msf_header* header) {
  zs_msf_cenRail* rail = header->cenRail;
  if (!rail) return 0;
  std::vector<std::pair<double, zs_msf_cenRail_piece*>> pieces;
  for (zs_msf_cenRail_piece* piece : *rail) pieces.emplace_back(lengthOf(piece), piece);
  const int before = rail->count;
  // The limit of a hundredth also keeps a piece from matching itself. A length of 0.01 against 9.8
  // passes, being below 0.098; two copies of equal length both stay.
  for (auto& [length, piece] : pieces)
    for (const auto& [otherLength, other] : pieces)
      if (other && length < 0.01 * otherLength &&
          zs_msf_crv_lies_on_crv(header, piece->crv, other->crv)) {
        rail->unlink(piece);
        for (nq_curve** curve : {&piece->crv, &piece->uv_crv0, &piece->uv_crv1}) nq_delete(curve);
        // The null entry keeps later rounds from comparing with a freed piece, and the break ends
        // this round, whose own piece is gone.
        delete std::exchange(piece, nullptr);
        break;
      }
  return before - rail->count;
}

int zs_msf_cenRail_chain(zs_msf_header* header) {
  zs_msf_cenRail* rail = header->cenRail;
  if (!rail || rail->count == 0) return 0;
  // After an abort the pieces are neither ordered nor mended, but still counted.
  if (zs_msf_check_abort()) return rail->count;
  if (!putInOrder(rail, header->dist_tol)) {
    zs_msf_cenRail_dbl(header);
    return 0;
  }
  layEndToEnd(rail, domainOf(rail->first->crv).t0);
  // Mending keeps a piece's range, so it can follow the layout of the parameters. The last piece
  // is not turned towards the first, even in a loop.
  for (zs_msf_cenRail_piece* piece : *rail)
    if (piece != rail->last()) zs_msf_cenRail_fix_joint(header, piece);
  return rail->count;
}

void zs_msf_cenRail_fix_joint(const zs_msf_header* header, zs_msf_cenRail_piece* piece) {
  const RailPoint end = endOf(piece, 1), next = endOf(piece->next, 0);
  if (std::abs(end.dP * next.dP) < NQ_tol_mach10 || !bringLevel(piece, end, next)) return;
  // A smaller kink is left as it is. With a radius of 5 the end may move by 0.5.
  if (unit(end.dP) * unit(next.dP) <= std::cos(header->angle_tol))
    turnEndTowards(piece, end, next, std::max(header->radius / 10, header->dist_tol));
}

void zs_msf_cenRail_reNURB(zs_msf_cenRail* rail, double dist_tol, double angle_tol) {
  constexpr int kPasses = 10;  // of adding knots: the sections are sought next to the rail
  const OwnedSpline whole = rail->count > 1 ? wholeRail(rail) : OwnedSpline();
  if (!whole) return;
  // The fit gets the knots of `whole`, but asks for multiplicity 1. Full multiplicity at the
  // joints would let their kinks remain.
  const OwnedSpline simpleKnots(nq_Bez_get(whole->deg, 0, 0, 3));
  const Interval range = domainOf(whole);
  nq_bs_chv_ln(simpleKnots, range.t0, range.t1);
  for (const nq_cnd* node = whole->first; node != whole->end; node = node->next)
    nq_bs_add_kn(*node->kn, 1, simpleKnots);
  OwnedSpline smooth;
  double gap, angle;
  if (zs_bs_reNURB(whole, surfalign::kMatchParameter, surfalign::kLikeReference, 0, 0, simpleKnots,
                   kPasses, dist_tol, angle_tol, smooth.address(), &gap, &angle) != 0)
    return;
  // The rail's domain was set by layEndToEnd, which must have run before. Cutting at the pieces'
  // own ranges keeps them in step with their curves on the surfaces.
  nq_bs_chv_ln(smooth, rail->u0, rail->u1);
  for (zs_msf_cenRail_piece* piece : *rail) {
    const Interval own = domainOf(piece->crv);
    replaceCurve(piece, nq_crv_bs(nq_bs_trim(own.t0, own.t1, smooth)));
  }
}
