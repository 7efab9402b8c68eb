/*
 * Rewrites the open edges of a shell in place, face by face. The curves of a face are turned to
 * run with their edges before any loop is touched, because merging compares the end of one curve
 * with the start of the next. Splitting comes last, since merging can leave a loop with a single
 * edge.
 */
#include <cmath>
#include <numbers>
#include <utility>

#include "nq/nq_curve.h"
#include "nq/nq_topo.h"
#include "tessellation/stitch/AutoStitchImpl.h"

// Brings open edges into a form that matches well: each runs with its curve, short ones become part
// of a longer neighbour that they continue, and no loop is a single edge.

namespace krTess {
namespace {

constexpr double kDefaultEdgeTolerance = 0.01;
constexpr double kLengthTolerance = 0.01;
constexpr double kSmoothDegrees = 5;  // edges that meet at a smaller angle continue each other
constexpr double kShortShare = 0.25;  // of the neighbour's length

void normalize(nq_tedge* edge) {
  if (edge->tol <= 0) edge->tol = kDefaultEdgeTolerance;
  if (edge->ptol <= 0) edge->ptol = kDefaultEdgeTolerance;
  if (!edge->rev || !isOpen(edge)) return;
  nq_crv_rev_dir(edge->crv);
  edge->rev = 0;
}

bool continues(const nq_curve* a, const nq_curve* b) {
  const nq_spline* last = nullptr;
  for (const nq_spline* piece : nqi::Ring(a->first)) last = piece;
  const double cosine = std::cos(kSmoothDegrees * std::numbers::pi / 180);
  // The tolerance is a global of the library, so the old value is put back at once; 5 degrees
  // gives a cosine of about 0.996.
  const double saved = std::exchange(NQ_tol_parall, cosine);
  const bool smooth = nq_q_bs2_G1(last, b->first);
  NQ_tol_parall = saved;
  return smooth;
}

bool canMerge(const nq_tedge* edge, const nq_tedge* next) {
  if (next == edge || !isOpen(edge) || !isOpen(next)) return false;
  if (!continues(edge->crv, next->crv) || !continues(edge->pcrv, next->pcrv)) return false;
  const double a = nq_len_crv(edge->crv, kLengthTolerance);
  const double b = nq_len_crv(next->crv, kLengthTolerance);
  // Lengths 1 and 5 merge, since 5 * 0.25 = 1.25 > 1; lengths 1 and 4 do not, and neither do two
  // equally short edges.
  return b * kShortShare > a || a * kShortShare > b;
}

void moveSpans(nq_curve* to, nq_curve* from) {
  // The source is left empty, so that deleting its edge afterwards does not take the moved spans
  // with it.
  nq_crv_app_bs(to, std::exchange(from->first, nullptr));
  from->n = 0;
  nq_set_form_crv_value(to, 0);
}

void absorbNext(nq_tedge* edge) {
  nq_tedge* next = edge->next;
  moveSpans(edge->crv, next->crv);
  moveSpans(edge->pcrv, next->pcrv);
  // The loop must not keep pointing at the edge that is about to be deleted.
  if (edge->bnd->te == next) edge->bnd->te = edge;
  nq_delete(&next);
  nq_boxdel(edge);
}

void mergeShortEdges(nq_boundary* loop) {
  nq_tedge* edge = loop->te;
  // Until the first step forward, standing at loop->te means the start of the round and not its
  // end.
  bool advanced = false;
  do {
    if (canMerge(edge, edge->next)) {
      // The edge stays current, so the longer result is tried against its new neighbour.
      absorbNext(edge);
    } else {
      edge = edge->next;
      advanced = true;
    }
  } while (!advanced || edge != loop->te);
}

void splitSingleEdge(nq_boundary* loop) {
  nq_tedge* edge = loop->te;
  if (edge->next != edge || !isOpen(edge)) return;
  double middle[3], t;
  if (nq_crvp_fract_crv(edge->crv, 0.5, 0.0, middle, &t) == 0) nq_te_div_at_pt(t, edge, middle);
}

}  // namespace

void prepareShell(nq_shell* shell) {
  for (const nq_face* face : nqi::Ring(shell->face)) {
    forEachEdge(face, normalize);
    for (nq_boundary* loop : nqi::Ring(face->bnd)) {
      mergeShortEdges(loop);
      splitSingleEdge(loop);
    }
  }
}

}  // namespace krTess
