#include "modeldefn/tools/face_repair.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_set>
#include <vector>

#include "krNQ/Owned.h"
#include "krNQ/nqCompactSpline.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nq/nq_vector.h"

namespace krModelDefn {

namespace {

using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using nqi::Ring;

constexpr double kTinySpan = 1e-8;  // far below any tolerance of a model
constexpr double kSameKnot = 1e-9;  // also how far needless knots may move a (u, v) curve

// A list that stays good while the ring is edited.
template <class T>
std::vector<T*> listOf(T* first) {
  std::vector<T*> members;
  for (T* member : Ring(first)) members.push_back(member);
  return members;
}

std::vector<nq_tedge*> edgesOf(const nq_face* face) {
  std::vector<nq_tedge*> edges;
  for (const nq_boundary* boundary : Ring(face->bnd))
    for (nq_tedge* edge : Ring(boundary->te)) edges.push_back(edge);
  return edges;
}

// Frees a member of the ring that begins at `first`.
template <class T>
void deleteFrom(T*& first, T* member) {
  if (first == member) first = member->next == member ? nullptr : member->next;
  nq_delete(&member);
}

void forgetBoxes(nq_tedge* edge) {
  nq_boxdel(edge);
  nq_boxdel(edge->bnd);
  if (nq_face* const face = nq_face_of_te(edge)) nq_boxdel(face), nq_boxdel(face->sh);
}

// ---- Small pieces of curves

// The curve takes the replacement over; null removes the piece.
void replacePiece(nq_curve& curve, nq_spline* piece, nq_spline* replacement) {
  if (replacement)
    nqi::link<nq_spline>(replacement, nullptr, piece);
  else
    --curve.n;
  deleteFrom(curve.first, piece);
  curve.cur = curve.first;
  nq_boxdel(&curve);
}

bool isSmallerThan(const nq_spline& piece, double size) {
  const nq_mmbox* const box = nq_box(&piece);
  for (int c = 0; box && c < 3; ++c)
    if (box->max[c] - box->min[c] >= size) return false;
  return true;
}

bool isDegenerate(const nq_spline& piece, double size) {
  return isSmallerThan(piece, size) || (piece.n == 1 && piece.first->kn == piece.end->kn);
}

// A line between the ends of a piece, with its parameters; null if they are within the tolerance.
nq_spline* newChord(const nq_spline& piece, double tolerance) {
  const double *start = piece.first->crd, *end = nq_cnd_bs_right(&piece)->crd;
  const auto isNear = [&](double a, double b) { return std::abs(a - b) < tolerance; };
  if (std::equal(start, start + piece.dim, end, isNear)) return nullptr;
  nq_spline* const chord = nq_bs_line_t2pt(*piece.first->kn, *piece.end->kn, start, end, piece.dim);
  if (!chord) return nullptr;
  chord->tag = piece.tag;
  if (piece.rat) nq_bs_make_rat(chord);
  return chord;
}

// The number of pieces that were removed or straightened.
int mo_clean_edge_curve(nq_curve& curve, double tolerance, bool collapse) {
  int count = 0;
  for (nq_spline* piece : listOf(curve.first)) {
    if (isDegenerate(*piece, tolerance))
      replacePiece(curve, piece, nullptr);
    else if (collapse && piece->deg > 2 && isSmallerThan(*piece, 3 * tolerance) &&
             nq_get_form_bs(piece) == 0)
      replacePiece(curve, piece, newChord(*piece, tolerance));
    else
      continue;
    ++count;
  }
  return count;
}

bool mo_remove_tiny_spans(nq_curve& curve) {
  return mo_clean_edge_curve(curve, kTinySpan, false) > 0;
}

// True if its face went with it.
bool mo_remove_trim_edge(nq_tedge* edge, nq_face*& list) {
  forgetBoxes(edge);
  nq_boundary* const boundary = edge->bnd;
  nq_face* const face = boundary->face;
  if (nqi::length(boundary->te) > 1) {
    deleteFrom(boundary->te, edge);
    return false;
  }
  if (nqi::length(face->bnd) > 1) {
    deleteFrom(face->bnd, boundary);
    return false;
  }
  if (face->sh && face->sh->face == face)
    face->sh->face = face->next == face ? nullptr : face->next;
  deleteFrom(list, face);
  return true;
}

// Cleans the face's edges up to the first of which nothing is left, and returns that or null.
nq_tedge* cleanUntilEmptyEdge(const nq_face* face, double tolerance, int& numChanged) {
  for (nq_tedge* edge : edgesOf(face)) {
    nq_curve* const curve = nq_edge_of_te(edge);
    if (!curve) continue;
    const int count = mo_clean_edge_curve(*curve, tolerance, true);
    numChanged += count;
    if (count > 0) forgetBoxes(edge);
    if (!curve->first) return edge;
  }
  return nullptr;
}

// ---- Splitting; direction 0 is u

void mo_snap_trim_ends(nq_face* faces, int direction, double value, double tolerance) {
  for (const nq_face* face : Ring(faces))
    for (const nq_tedge* edge : edgesOf(face))
      for (nq_spline* piece : Ring(edge->pcrv ? edge->pcrv->first : nullptr))
        for (double* point : {piece->first->crd, nq_cnd_bs_right(piece)->crd}) {
          if (!point || std::abs(point[direction] - value) >= tolerance) continue;
          point[direction] = value;
          nq_boxdel(piece);
          nq_boxdel(edge->pcrv);
        }
}

// The multiple knots inside the domain that keep `gap` from its ends and from each other.
std::vector<double> multipleKnots(const nq_surface& surface, int direction, double gap) {
  const auto knotOf = [=](const nq_snd* node) { return direction == 0 ? *node->ku : *node->kv; };
  const int degree = direction == 0 ? surface.degu : surface.degv;
  std::vector<double> knots;
  double previous = knotOf(surface.first);
  for (const nq_snd* node = surface.first; node && knotOf(surface.end) - knotOf(node) >= gap;
       node = direction == 0 ? node->nu : node->nv)
    if (knotOf(node) - previous >= gap && nq_mlt_kn_srf(node, direction) >= std::min(2, degree))
      knots.push_back(previous = knotOf(node));
  return knots;
}

// One line across the domain for each multiple knot; null for none.
OwnedCurve prepareCuts(nq_face* face, int direction, double tolerance) {
  double domain[4];
  nq_dom_def_srf(face->srf, domain);
  OwnedCurve cuts;
  for (const double knot :
       multipleKnots(*face->srf, direction, direction == 0 ? kSameKnot : tolerance)) {
    double from[] = {domain[0], domain[1]}, to[] = {domain[2], domain[3]};
    from[direction] = to[direction] = knot;
    nq_spline* const line = nq_bs_line_t2pt(0, 1, from, to, 2);
    mo_snap_trim_ends(face, direction, knot, tolerance);
    if (cuts) {
      nq_crv_app_bs(cuts, line);
      nq_set_form_crv_value(cuts, -1);
    } else {
      cuts.reset(nq_crv_bs(line));
    }
  }
  return cuts;
}

int split(nq_face* face, const nq_curve* cuts, double tolerance) {
  int added = 0, error1 = 0, error2 = 0;
  if (cuts) nq_f_split_t(face, nullptr, cuts, 1, tolerance, 0, &added, &error1, &error2);
  return added;
}

// ---- New edge curves

// The unit vector from an end of a Bezier span into it, if the next control point lies on that end.
bool hiddenEndDirection(const nq_cnd* end, nq_cnd* nq_cnd::*inward, int dim, double* direction) {
  const nq_cnd* node = end->*inward;
  if (!nq_q_V_equal(node->crd, end->crd, dim)) return false;
  while (node && node->crd && nq_q_V_equal(node->crd, end->crd, dim)) node = node->*inward;
  if (!node || !node->crd) return false;
  nq_V_AmB(node->crd, end->crd, direction, dim);
  return nq_V_unit(direction, direction, dim);
}

// Moves such points off the ends, so that there is a tangent. True if it moved any.
bool mo_fix_bezier_end_tangents(nq_spline& span) {
  if (span.deg < 2 || span.dim > 3) return false;
  nq_cnd *first = span.first, *last = nq_cnd_bs_right(&span);
  double atStart[3], atEnd[3];
  const bool fixStart = hiddenEndDirection(first, &nq_cnd::next, span.dim, atStart);
  const bool fixEnd = hiddenEndDirection(last, &nq_cnd::prev, span.dim, atEnd);
  if (fixStart) nq_V_peq(NQ_tol_dist, atStart, first->next->crd, span.dim);
  if (fixEnd) nq_V_peq(NQ_tol_dist, atEnd, last->prev->crd, span.dim);
  nq_boxdel(&span);
  return fixStart || fixEnd;
}

// The piece itself if it is sound, else a new one, or null if nothing is left.
nq_spline* mo_clean_spline_piece(nq_spline* piece) {
  const OwnedCurve spans(nq_bld_crv(piece->dim));
  bool changed = false;
  for (nq_cnd* node = piece->first; node && node != piece->end; node = node->next) {
    if (node->kn == node->next->kn) continue;
    piece->cur = node;
    nq_spline* const span = nq_bs_sp_to_Bez(piece, nullptr);
    if (!span) continue;
    changed |= mo_fix_bezier_end_tangents(*span);
    nq_crv_app_bs(spans, span);
  }
  changed |= mo_remove_tiny_spans(*spans);
  if (!spans->first) return nullptr;
  if (!changed) return piece;
  nq_spline* const merged = nq_bs_crv(spans);
  if (!merged || merged->next == merged) return merged;
  nq_db_bs_loop(merged);  // the spans no longer meet, and a part of them would shorten the edge
  return piece;
}

// Whether a coordinate runs evenly over the parameter. Then the control points have it in common
// with the straight line, on which they lie over the means of their knots.
bool runsEvenly(const krNQ::nqCompactSpline& uv, int coordinate) {
  constexpr double kEven = 1e-9;
  if (uv.rational) return false;
  const double from = uv.cvs[coordinate],
               range = uv.cvs[(uv.getNumCVs() - 1) * uv.cvSize + coordinate] - from,
               start = uv.knots[0], length = uv.knots[uv.n] - start;
  for (int i = 0; i < uv.getNumCVs(); ++i) {
    const double* const knots = uv.knots + i - uv.deg + 1;
    const double mean = std::accumulate(knots, knots + uv.deg, 0.0) / uv.deg;
    const double even = from + range * (mean - start) / length;
    if (std::abs(uv.cvs[i * uv.cvSize + coordinate] - even) > kEven * std::abs(range)) return false;
  }
  return true;
}

// The surface's own curve, if the piece keeps its coordinate `fixed` and keeps pace with it; else
// null.
nq_spline* newIsoCurve(const nq_surface* surface, const nq_spline& uv, int fixed) {
  const double* const start = uv.first->crd;
  const int running = 1 - fixed;
  double low = start[running], high = low;
  for (const nq_cnd* node = uv.first; node && node->crd; node = node->next) {
    if (std::abs(node->crd[fixed] - start[fixed]) > NQ_tol_knot) return nullptr;
    low = std::min(low, node->crd[running]);
    high = std::max(high, node->crd[running]);
  }
  if (!runsEvenly(krNQ::nqCompactSpline(&uv), running)) return nullptr;
  const OwnedSpline whole(nq_bs_srf_u_v(fixed, start[fixed], surface, nullptr));
  nq_spline* const part = nq_bs_trim(low, high, whole);
  if (!part) return nullptr;
  if (start[running] != low) nq_bs_rev_dir(part);
  nq_bs_chv_ln(part, *uv.first->kn, *uv.end->kn);
  return part;
}

OwnedCurve imageOf(const nq_surface* surface, nq_curve& uv, double tolerance) {
  for (const int fixed : {0, 1})
    if (nq_spline* const iso = uv.n == 1 ? newIsoCurve(surface, *uv.first, fixed) : nullptr)
      return OwnedCurve(nq_crv_bs(iso));

  for (nq_spline* piece : listOf(uv.first)) {
    nq_bs_rem_kn_red(piece, kSameKnot);
    if (nq_spline* const cleaned = mo_clean_spline_piece(piece); cleaned != piece)
      replacePiece(uv, piece, cleaned);
  }
  int status = 0;
  OwnedCurve image(uv.first ? nq_crv_srf_xyz_uv(surface, &uv, tolerance / 2, &status) : nullptr);
  if (!image || !image->first) return {};
  nq_crv_bs_merge(image, *image->first->first->kn);
  for (nq_spline* piece : Ring(image->first)) nq_bs_rem_kn_red(piece, tolerance / 2);
  return image;
}

OwnedCurve mo_build_edge_curve(const nq_face& face, const nq_tedge& edge, double tolerance) {
  if (!face.srf || !edge.pcrv || !edge.pcrv->first) return {};
  const OwnedCurve uv(nq_crv_bs(nq_bs_crv(edge.pcrv)));
  OwnedCurve image = uv ? imageOf(face.srf, *uv, tolerance) : OwnedCurve();
  if (image) mo_remove_tiny_spans(*image);
  if (!image || !image->first) return {};
  for (nq_spline* piece : Ring(image->first)) nq_bs_make_rat(piece);
  if (edge.rev) nq_crv_rev_dir(image);
  return image;
}

}  // namespace

void md_fixBadFaceInList(nq_face** face, nq_face** list, double tolerance, int& numChanged) {
  numChanged = 0;
  if (!face || !*face || !list || !*list) return;
  const nq_face* const repaired = *face;  // `face` may be `list`, which moves
  while (nq_tedge* const edge = cleanUntilEmptyEdge(repaired, tolerance, numChanged)) {
    if (edge->twin && edge->twin != edge) mo_remove_trim_edge(edge->twin, *list);
    if (!mo_remove_trim_edge(edge, *list)) continue;
    if (face != list) *face = nullptr;
    return;
  }
}

int mo_face_split_at_multi_knots(nq_face* face, double tolerance) {
  if (!face || !face->srf) return 0;
  tolerance = std::max(tolerance, 1e-6);  // the least fit tolerance of a table
  const OwnedCurve uCuts = prepareCuts(face, 0, tolerance), vCuts = prepareCuts(face, 1, tolerance);

  const nq_face* const following = face->next;
  int added = split(face, uCuts, tolerance);
  std::vector<nq_face*> strips;
  for (nq_face* strip : Ring(face)) {
    if (strip == following && !strips.empty()) break;
    strips.push_back(strip);
  }
  for (nq_face* strip : strips) added += split(strip, vCuts, tolerance);
  return added;
}

void mo_trim_face_refit_edges(nq_face* face, double tolerance) {
  // Never less than 0.001: the curve doesn't come from a twin's own curve in (u, v).
  const double edgeTolerance = std::max(0.001, tolerance);
  std::unordered_set<const nq_tedge*> renewed;
  for (const nq_face* member : Ring(face))
    for (nq_tedge* edge : edgesOf(member)) {
      // Twins share one curve.
      nq_tedge* const holder = !edge->crv && edge->twin && edge->twin->crv ? edge->twin : edge;
      if (!renewed.contains(holder)) {
        OwnedCurve curve = mo_build_edge_curve(*member, *edge, tolerance);
        if (!curve) continue;
        nq_delete(&holder->crv);
        holder->crv = curve.release();
        renewed.insert(holder);
        forgetBoxes(holder);
      }
      edge->tol = edgeTolerance;
      forgetBoxes(edge);
    }
}

}  // namespace krModelDefn
