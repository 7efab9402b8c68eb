/*
 * Changes a surface's net in place, with an index into kDirections choosing the next link,
 * previous link and knot cell to use. Rescaling and transposing walk the linked nodes from the
 * corner, reversal and degree raising go through a SurfaceArrays copy, and knot insertion does
 * both. Nodes point to knot cells shared along a whole line, so a value written through one node
 * is seen by the others.
 */
#include <algorithm>

#include "nq/nq_surface.h"
#include "nqInternal/records/KnotCells.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Parameters, direction, knots and degree of surfaces.

namespace {

using nqi::kDirections;

nq_snd* corner(const nq_surface* s) {
  nq_snd* node = s->first;
  while (node->pu) node = node->pu;
  while (node->pv) node = node->pv;
  return node;
}

// Knots outside the range from s->first to s->end are scaled by the same factor. Mapping 0..2 to
// -5..5 gives the factor 5, so knot 1 becomes 0. An empty or NaN range returns -1 and changes
// nothing.
int mapKnots(nq_surface* s, int dir, double t0, double t1) {
  if (!s || !s->first || !s->end || !(t0 < t1)) return -1;
  const auto [next, prev, kn] = kDirections[dir];
  const double from = *(s->first->*kn), to = *(s->end->*kn);
  if (!(from < to)) return -1;
  const double f = (t1 - t0) / (to - from);
  for (nq_snd* node = corner(s); node; node = node->*next) {
    // Equal neighbours can share one cell, which must be mapped only once.
    if (node->*prev && node->*prev->*kn == node->*kn) continue;
    double& t = *(node->*kn);
    // The end knot gets t1 itself, because the formula could miss it by rounding.
    t = t == to ? t1 : t0 + (t - from) * f;
  }
  return 0;
}

// Links a line of new nodes across the net in behind the line of `left`.
void addLine(nq_surface* s, int dir, nq_snd* left) {
  const auto [next, prev, kn] = kDirections[dir];
  const auto [across, back, crossKn] = kDirections[1 - dir];
  // The first degree - 1 nodes carry knots but no point: degree 3 and a count of 3 across give 8
  // nodes and 6 points.
  const int lead = (dir ? s->degu : s->degv) - 1;
  const int points = dir ? s->nsu + s->degu : s->nsv + s->degv;
  const int width = s->dim + (s->ratu || s->ratv);
  auto* node = nqi::storeAllocate<nq_snd>(&s->store, lead + points);
  auto* crd = nqi::storeAllocate<double>(&s->store, size_t(points) * width);
  for (int i = 0; left && i < lead + points; ++i, ++node, left = left->*across) {
    node->*prev = left;
    node->*next = left->*next;
    left->*next = node;
    if (node->*next) node->*next->*prev = node;
    if (i) {
      node->*back = node - 1;
      (node - 1)->*across = node;
    }
    // Only the cross knot is set here, by sharing the neighbour's cell; addKnot sets the other one
    // afterwards.
    node->*crossKn = left->*crossKn;
    if (i < lead) continue;
    node->crd = crd;
    crd += width;
  }
}

int addKnot(nq_surface* s, int dir, double t, int mult, double eps) {
  if (!s || !s->first || !s->end) return 0;
  nqi::SurfaceArrays b = nqi::load(s);
  nqi::SplineArrays lines = b.along(dir);
  int at = 0;
  const int added = nqi::insert(lines, t, mult, eps, &at);
  if (!added) return 0;
  b.setAlong(dir, lines);

  const auto [next, prev, kn] = kDirections[dir];
  const auto across = kDirections[1 - dir].next;
  nq_snd* left = corner(s);
  // Takes at - 1 steps from the corner, to the line that the new ones follow.
  for (int i = 1; i < at; ++i) left = left->*next;
  for (int i = 0; i < added; ++i) addLine(s, dir, left);
  (dir ? s->nsv : s->nsu) += added;

  std::vector<double**> cells;
  for (nq_snd* node = corner(s); node; node = node->*next) cells.push_back(&(node->*kn));
  nqi::assignCells(cells, lines.t, &s->store);
  for (nq_snd* line = corner(s); line; line = line->*next)
    for (nq_snd* node = line; node; node = node->*across) node->*kn = line->*kn;
  // The points come last, when the net has its new nodes and the raised count.
  nqi::write(s, b);
  return added;
}

int reverse(nq_surface* s, int dir) {
  if (!s || !s->first) return -1;
  nqi::SurfaceArrays b = nqi::loadRaw(s);
  nqi::SplineArrays lines = b.along(dir);
  nqi::reverse(lines);
  b.setAlong(dir, lines);
  nqi::storeRaw(s, b);
  int& pole = dir ? s->polev : s->poleu;
  // The ends trade places and so do their bits: 1 becomes 2, 2 becomes 1, 3 stays.
  pole = (pole & 1) << 1 | (pole & 2) >> 1;
  return 0;
}

}  // namespace

int nq_srf_chv_lnu(nq_surface* s, double u0, double u1) { return mapKnots(s, 0, u0, u1); }
int nq_srf_chv_lnv(nq_surface* s, double v0, double v1) { return mapKnots(s, 1, v0, v1); }

int nq_srf_trns(nq_surface* s) {
  if (!s || !s->first) return -1;
  for (nq_snd* line = corner(s); line;) {
    // Must be read before the swap, after which line->nu leads along the old v direction.
    nq_snd* following = line->nu;
    for (nq_snd* node = line; node;) {
      nq_snd* next = node->nv;
      std::swap(node->nu, node->nv);
      std::swap(node->pu, node->pv);
      std::swap(node->ku, node->kv);
      node = next;
    }
    line = following;
  }
  std::swap(s->degu, s->degv);
  std::swap(s->nsu, s->nsv);
  std::swap(s->formu, s->formv);
  std::swap(s->poleu, s->polev);
  return 0;
}

int nq_srf_rev_dir_u(nq_surface* s) { return reverse(s, 0); }
int nq_srf_rev_dir_v(nq_surface* s) { return reverse(s, 1); }

int nq_srf_deg_up(nq_surface* s, int dir) {
  if (!s || !s->first || dir < 0 || dir > 1) return -1;
  nqi::SurfaceArrays b = nqi::load(s);
  nqi::SplineArrays lines = b.along(dir);
  nqi::elevate(lines, lines.deg + 1);
  b.setAlong(dir, lines);
  nqi::store(s, b);
  return 0;
}
int nq_srf_deg_up_u(nq_surface* s) { return nq_srf_deg_up(s, 0); }
int nq_srf_deg_up_v(nq_surface* s) { return nq_srf_deg_up(s, 1); }

int nq_srf_add_knu(double u, int mult, nq_surface* s, double eps) {
  return addKnot(s, 0, u, mult, eps);
}
int nq_srf_add_knv(double v, int mult, nq_surface* s, double eps) {
  return addKnot(s, 1, v, mult, eps);
}
