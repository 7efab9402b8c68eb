/*
 * Carries the decisions stored in the faces, sides and claims over to the topology. Each face is
 * flipped if needed; then joints that were given up are separated, and each new joint is made
 * once, from the side that owns the curve. For that, both claims are cut out of their edges, and
 * the two pieces become twins. The pieces of an edge are collected in its list, so later claims on
 * it search what earlier cuts left. Forms and tolerances are set at the end, when all the pieces
 * exist.
 */
#include <algorithm>
#include <cmath>

#include "krNQ/functions.h"
#include "krOS/AppOutput.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "tessellation/stitch/AutoStitchImpl.h"

// Writes flips and joints into the shell. Edges are divided at the ends of their claims; of two
// twinned pieces one keeps its curve in space. What fails is reported and stays open.

namespace krTess {
namespace {

using krLinear::Range1d;
using Side = AutoStitchFaceTwinEdge;

constexpr int kProjectionSteps = 20;
constexpr double kLeastPiece = 100;       // times the knot tolerance
constexpr double kToleranceMargin = 1.2;  // over the widest gap that may have been closed

Range1d domainOf(const nq_curve* curve) {
  Range1d domain;
  krNQ::domain(curve, domain);
  return domain;
}

// ---- Dividing edges

bool isSameEdgePoint(const AutoStitchEdge& edge, double s, double t) {
  if (std::abs(s - t) < NQ_tol_knot) return true;
  double p[3], q[3];
  nq_eval1_0(s, edge.tedge->crv, p);
  nq_eval1_0(t, edge.tedge->crv, q);
  return nq_v_dist(p, q, 3) < edge.matchTolerance;
}

// Stretches the claims over what would become slivers.
void prepareSplits(AutoStitchEdge& edge) {
  edge.pieces.push_back(edge.tedge);
  for (size_t i = 1; i < edge.claims.size(); ++i) {
    double &end = edge.claims[i - 1].range.max, &start = edge.claims[i].range.min;
    // Ends at 0.400 and 0.402 that count as one point both move to 0.401, so one cut serves both
    // claims. A wider gap stays as an open piece.
    if (isSameEdgePoint(edge, end, start)) end = start = (end + start) / 2;
  }
  const Range1d domain = domainOf(edge.tedge->crv);
  double &start = edge.claims.front().range.min, &end = edge.claims.back().range.max;
  if (isSameEdgePoint(edge, domain.min, start)) start = domain.min;
  if (isSameEdgePoint(edge, domain.max, end)) end = domain.max;
}

enum class Place { Before, AtStart, Inside, AtEnd, After };

Place placeOn(const nq_tedge* piece, double t) {
  const Range1d domain = domainOf(piece->crv);
  // The slack grows with the size of the parameters: on a domain from 0 to 200 it is 200 times the
  // knot tolerance.
  const double slack = NQ_tol_knot * std::max({std::abs(domain.min), std::abs(domain.max), 1.0});
  if (t < domain.min - slack) return Place::Before;
  if (t > domain.max + slack) return Place::After;
  if (t < domain.min + slack) return Place::AtStart;
  return t > domain.max - slack ? Place::AtEnd : Place::Inside;
}

// Does the point lie inside the piece in (u, v) too?
bool canSplit(const nq_tedge* piece, double t, const double* point) {
  // The point of the parameter curve at t is the starting guess for the projection onto the
  // surface.
  double uv[3] = {};
  nq_eval1_0(t, piece->pcrv, uv);
  if (rma_clspt_srf(nq_face_of_te(piece)->srf, point, kProjectionSteps, uv) < 0) return false;
  // Only the local t changes here; the caller still divides at its own value. Comparing it with
  // the domain of the space curve relies on both curves sharing their parameters.
  rma_clspt_crv(piece->pcrv, uv, kProjectionSteps, &t);
  const Range1d domain = domainOf(piece->crv);
  return std::min(std::abs(t - domain.min), std::abs(t - domain.max)) >= kLeastPiece * NQ_tol_knot;
}

// The piece behind t; null on failure. Both keep their parameters.
nq_tedge* split(AutoStitchEdge& edge, nq_tedge* piece, double t) {
  double point[3] = {};
  nq_eval1_0(t, piece->crv, point);
  if (!canSplit(piece, t, point)) return nullptr;
  if (nq_te_div_at_pt(t, piece, point) != 0) {
    krOS::AppOutput::getInstance().error(
        2, "Error: Geometric problem in splitting an edge.  Edge %d at %f\n", edge.index, t);
    return nullptr;
  }
  for (nq_curve* curve : {piece->crv, piece->pcrv, piece->next->crv, piece->next->pcrv})
    nq_set_form_crv_value(curve, 0);
  edge.pieces.push_back(piece->next);
  return piece->next;
}

// Null on failure.
nq_tedge* cutOut(const EdgeClaim& claim) {
  AutoStitchEdge& edge = claim.ownEdge();
  if (edge.pieces.empty()) prepareSplits(edge);
  const auto found = std::ranges::find_if(edge.pieces, [&](const nq_tedge* piece) {
    // This test comes first because a twinned piece may have lost the curve that placeOn reads.
    if (piece->twin) return false;
    const Place start = placeOn(piece, claim.range.min), end = placeOn(piece, claim.range.max);
    // A piece that merely touches the claim, with the start at its end or the end at its start,
    // does not count.
    return start == Place::AtStart || start == Place::Inside || end == Place::Inside ||
           end == Place::AtEnd;
  });
  if (found == edge.pieces.end()) return nullptr;
  // Copied out of the list, since split appends to it and may invalidate the iterator.
  nq_tedge* piece = *found;
  if (placeOn(piece, claim.range.min) == Place::Inside) piece = split(edge, piece, claim.range.min);
  if (piece && placeOn(piece, claim.range.max) == Place::Inside &&
      !split(edge, piece, claim.range.max))
    return nullptr;
  return piece;
}

// ---- Twins

void removeDegenerateSpans(nq_curve* curve) {
  nq_spline* span = curve->first;
  // Goes round the ring once by count, as curve->first may move on the way, and leaves at least
  // one span.
  for (int left = curve->n; left > 0 && curve->n > 1; --left) {
    nq_spline* next = span->next;
    if (*span->end->kn - *span->first->kn < NQ_tol_knot) {
      if (curve->first == span) curve->first = next;
      // It might point to the span that is deleted next.
      curve->cur = nullptr;
      --curve->n;
      nq_delete(&span);
    }
    span = next;
  }
}

void makeTwins(nq_tedge* owner, nq_tedge* other, bool against) {
  nq_delete(&other->crv);
  nq_boxdel(other);
  owner->twin = other;
  other->twin = owner;
  other->rev = against;
  // The parameter curve of the other edge takes over the owner's parameters, negated when it runs
  // against the curve. For an owner from 2 to 5 it then runs from -5 to -2.
  const Range1d domain = domainOf(owner->crv);
  if (against)
    nq_crv_chv_ln(other->pcrv, -domain.max, -domain.min);
  else
    nq_crv_chv_ln(other->pcrv, domain.min, domain.max);
  // Rescaling to a shorter domain can shrink spans below the knot tolerance.
  removeDegenerateSpans(other->pcrv);
}

void twinClaims(const Side& owner) {
  nq_tedge* own = cutOut(*owner.claim);
  nq_tedge* other = cutOut(*owner.partner->claim);
  if (own && other) return makeTwins(own, other, owner.partner->againstEdge);
  krOS::AppOutput::getInstance().error(
      2, "Warning: unsuccessful in twinning edge pair\n    Edge pair between: %d %d\n",
      owner.claim->ownEdge().index, owner.claim->otherEdge().index);
}

void separate(nq_tedge* edge) {
  nq_tedge* twin = edge->twin;
  // Both sides of a joint that was given up get here; the second finds it already undone.
  if (!twin) return;
  if (!edge->crv) edge->crv = nq_crv_copy(twin->crv);
  if (!twin->crv) twin->crv = nq_crv_copy(edge->crv);
  edge->twin = twin->twin = nullptr;
}

void resetForm(nq_curve* curve) {
  // An edge whose twin keeps the curve has none of its own.
  if (!curve) return;
  for (nq_spline* span : nqi::Ring(curve->first))
    nq_set_form_bs_value(span, curve->n == 1 ? nq_q_bsp(span, NQ_tol_knot, NQ_tol_dist) : 0);
}

void finishEdges(AutoStitchImpl& stitcher) {
  double maxGapTolerance = 0;
  for (const AutoStitchEdge& edge : stitcher.edges)
    maxGapTolerance = std::max(maxGapTolerance, edge.gapTolerance);
  for (const AutoStitchFace& face : stitcher.faces)
    forEachEdge(face.nqFace, [&](nq_tedge* edge) {
      resetForm(edge->pcrv);
      resetForm(edge->crv);
      // Applies to all edges of the faces, joined or not: a largest gap tolerance of 0.5 gives
      // 0.6. Without open edges the maximum is 0 and the old tolerances stay.
      if (maxGapTolerance > 0) edge->tol = edge->ptol = kToleranceMargin * maxGapTolerance;
    });
}

}  // namespace

void applyToShell(AutoStitchImpl& stitcher) {
  for (const AutoStitchFace& face : stitcher.faces) {
    if (face.flip) face.nqFace->rev = !face.nqFace->rev;
    for (const Side& side : face.twinEdges) {
      if (side.tedge && !side.partner) separate(side.tedge);
      if (side.claim && side.partner && side.ownsCurve) twinClaims(side);
    }
  }
  finishEdges(stitcher);
}

}  // namespace krTess
