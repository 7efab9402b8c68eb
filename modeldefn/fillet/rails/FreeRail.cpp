#include "modeldefn/fillet/rails/FreeRail.h"

#include <array>
#include <limits>
#include <utility>
#include <vector>

#include "modeldefn/fillet/records/RailEval.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// Points are searched on the surface itself, so that no curve in space has to be fitted and kept:
// samples bracket the zeros of the offset from a plane, or of the distance's derivative, and regula
// falsi (the Illinois variant) closes in on each. The cost is linear in the rail's spans.

using msf::piecePointAt;
using msf::RailPoint;
using nqv::domainOf;
using nqv::Interval;
using nqv::Vector;

namespace {

// ---- Appending

struct PieceEnds {
  Vector start, end;
};
PieceEnds endsOf(const zs_msf_freeRail_piece* piece) {
  const Interval domain = domainOf(piece->uv_crv);
  return {piecePointAt(piece, domain.t0).value_or(RailPoint{}).P,
          piecePointAt(piece, domain.t1).value_or(RailPoint{}).P};
}

void zs_msf_freeRail_orient_last_piece(zs_msf_freeRail* rail, int side) {
  if (rail->count(side) < 2) return;
  zs_msf_freeRail_piece *first = rail->first(side), *last = first->prev;
  const Vector start = endsOf(first).start, end = endsOf(last->prev).end;
  const PieceEnds added = endsOf(last);
  const double follows = nqv::distance(end, added.start), meets = nqv::distance(end, added.end);
  const double parts = nqv::distance(start, added.start), closes = nqv::distance(start, added.end);
  if (closes < std::min({follows, meets, parts})) return;
  if (parts < std::min(follows, meets)) {
    if (rail->count(side) == 2)
      nq_crv_rev_dir(first->uv_crv);
    else if (meets < closes && meets < follows)
      nq_crv_rev_dir(last->uv_crv);
  } else if (meets < follows) {
    nq_crv_rev_dir(last->uv_crv);
  }
}

// ---- Arc length

struct Chords {
  double halves[2] = {};  // the lengths before and behind the middle parameter
  double shortest = std::numeric_limits<double>::infinity(), longest = 0;
};

Chords zs_msf_bs_arclen_halves(const nq_spline* span, const nq_ob* srf, int n) {
  const Interval domain = domainOf(span);
  Chords chords;
  Vector before;
  for (int i = 0; i <= n; ++i) {
    double C[3] = {}, P[3] = {};
    nq_eval1_0(domain.at(double(i) / n), span, C);
    if (srf) nq_eval2_0(C[0], C[1], srf, P);
    const Vector point(srf ? P : C);
    const double chord = nqv::distance(point, std::exchange(before, point));
    if (i == 0) continue;
    chords.halves[i > n / 2] += chord;
    chords.shortest = std::min(chords.shortest, chord);
    chords.longest = std::max(chords.longest, chord);
  }
  return chords;
}

void evenOut(nq_curve* crv, nq_spline* span, const nq_ob* srf, double tol, int halvingsLeft) {
  const Chords chords = zs_msf_bs_arclen_halves(span, srf, 100);
  const bool even =
      chords.longest - chords.shortest < tol && std::abs(chords.halves[0] - chords.halves[1]) < tol;
  nq_spline* before =
      even || halvingsLeft == 0 ? nullptr : nq_bs_div(domainOf(span).middle(), span);
  if (!before || before == span) {
    // A span without length still needs an interval.
    nq_bs_chv_ln(span, 0, std::max(NQ_tol_dist, chords.halves[0] + chords.halves[1]));
    span->tag = 0;
    return;
  }
  ++crv->n;
  if (crv->first == span) crv->first = before;
  evenOut(crv, before, srf, tol, halvingsLeft - 1);
  evenOut(crv, span, srf, tol, halvingsLeft - 1);
}

// ---- Searching

// The rounding of distances. Where pieces meet, or a rail closes, the first place is the nearest
// one.
constexpr double kRounding = 1e-10;

// How many knot lines of the surface pass between two places.
int knotLinesBetween(const nq_surface* srf, const double* a, const double* b) {
  int lines = 0;
  for (const nq_snd* node = srf->first; node; node = node->nu)
    lines += (*node->ku - a[0]) * (*node->ku - b[0]) < 0;
  for (const nq_snd* node = srf->first; node; node = node->nv)
    lines += (*node->kv - a[1]) * (*node->kv - b[1]) < 0;
  return lines;
}

// Parameters so dense that the piece turns little between them.
std::vector<double> samplesOf(const zs_msf_freeRail_piece* piece, const nq_surface* srf) {
  std::vector<double> samples{domainOf(piece->uv_crv).t0};
  double from[3] = {}, to[3] = {};
  nq_eval1_0(samples[0], piece->uv_crv, from);
  for (const nq_spline* spline : nqi::Ring(piece->uv_crv->first))
    for (const nq_cnd* node = spline->first; node != spline->end; node = node->next) {
      if (node->kn == node->next->kn) continue;
      const Interval span{*node->kn, *node->next->kn};
      nq_eval1_0(span.t1, spline, to);
      const int patches = 1 + knotLinesBetween(srf, from, to);
      const int n = 2 * spline->deg + patches * (srf->degu + srf->degv);
      for (int i = 1; i <= n; ++i) samples.push_back(span.at(double(i) / n));
      nq_V_copy(to, from, 2);
    }
  return samples;
}

// The zero of f between a and b, where it has the values fa and fb of different signs.
template <class Function>
double zeroBetween(const Function& f, double a, double fa, double b, double fb) {
  const double close = 1e-12 * std::abs(b - a);
  for (int step = 0; step < 60 && fb != 0; ++step) {
    const double t = b - fb * (b - a) / (fb - fa);
    if (std::abs(t - b) <= close) return t;
    const double ft = f(t);
    if ((ft < 0) == (fb < 0)) {
      fa /= 2;
    } else {
      a = b;
      fa = fb;
    }
    b = t;
    fb = ft;
  }
  return b;
}

// ---- Iso-lines

using IsoDirections = std::array<Vector, 2>;  // along the piece and across it

std::optional<IsoDirections> isoDirections(const zs_msf_freeRail_piece* piece, double t,
                                           bool alongV) {
  double uv[3];
  nq_eval1_0(t, piece->uv_crv, uv);
  const auto S = nqv::evalSurface(piece->srf_entry->srf, uv, 1);
  if (!S) return std::nullopt;
  const Vector U = nqv::unit(S->Su), V = nqv::unit(S->Sv);
  return alongV ? IsoDirections{V, U} : IsoDirections{U, V};
}

bool agree(const IsoDirections& a, const IsoDirections& b) {
  return std::max(nqv::sineBetween(a[0], b[0]), nqv::sineBetween(a[1], b[1])) <= 0.1 * msf::kDegree;
}

}  // namespace

const nq_mmbox* msf::renewBox(nq_curve* crv) {
  if (!crv) return nullptr;
  for (nq_spline* spline : nqi::Ring(crv->first)) nq_boxdel(spline);
  nq_boxdel(crv);
  return nq_box(crv);
}

void zs_msf_add_freeRail_piece(zs_msf_header* header, int side, int crv_opt,
                               zs_msf_multiSrf_srf* srf_entry, nq_curve* uv_crv) {
  if (crv_opt == 1) zs_msf_pcrv_arclen_3d(uv_crv, srf_entry->srf, header->dist_tol);
  auto* piece = new zs_msf_freeRail_piece;
  piece->srf_entry = srf_entry;
  piece->uv_crv = uv_crv;
  nqi::append(header->freeRail->first(side), piece);
  ++header->freeRail->count(side);
  zs_msf_freeRail_orient_last_piece(header->freeRail, side);
}

void zs_msf_pcrv_arclen_3d(nq_curve* crv, const nq_ob* srf, double tol) {
  if (!crv || !crv->first || crv->dim > 3) return;
  std::vector<nq_spline*> spans;
  for (nq_spline* span : nqi::Ring(crv->first)) spans.push_back(span);
  for (nq_spline* span : spans) evenOut(crv, span, srf, tol, 6);
  nq_crv_re_par(crv, 0);
  nq_set_form_crv_invalid(crv);
  nq_boxdel(crv);
}

int zs_msf_freeRail_piece_close_pt(const zs_msf_header* header, const zs_msf_freeRail_piece* piece,
                                   const double* P, const double* dir, double* t, double* dist) {
  *t = 0;
  *dist = -1;
  const nq_surface* srf = msf::surfaceOf(piece->srf_entry);
  Vector normal = dir ? Vector(dir) : Vector();
  if (!srf || !piece->uv_crv || (dir && !nqv::makeUnit(normal))) return 0;
  const Vector target(P);
  // What is to vanish: the point's offset along dir or along its own tangent.
  const auto offset = [&](double u) {
    const auto at = piecePointAt(piece, u);
    return at ? (at->P - target) * (dir ? normal : nqv::unit(at->dP)) : NAN;
  };
  double best = 0, bestDistance = std::numeric_limits<double>::infinity();
  const auto consider = [&](double u) {
    const auto at = piecePointAt(piece, u);
    if (!at || (dir && !(std::abs((at->P - target) * normal) < NQ_tol_dist))) return;
    if (!(nqv::distance(at->P, target) < bestDistance - kRounding)) return;
    best = u;
    bestDistance = nqv::distance(at->P, target);
  };

  const std::vector<double> samples = samplesOf(piece, srf);
  consider(samples.front());
  double before = offset(samples.front());
  for (size_t i = 1; i < samples.size(); ++i) {
    const double now = offset(samples[i]);
    if ((before < 0 && now >= 0) || (dir && before > 0 && now <= 0))
      consider(zeroBetween(offset, samples[i - 1], before, samples[i], now));
    before = now;
  }
  consider(samples.back());
  if (!std::isfinite(bestDistance) || !(std::abs(offset(best)) <= header->dist_tol)) return 0;
  if (!dir && !(piecePointAt(piece, best)->dP.length() > NQ_tol_mach10)) return 0;
  *t = best;
  *dist = bestDistance;
  return 1;
}

int zs_msf_freeRail_close_pt(const zs_msf_header* header, int side, const double* P,
                             const double* dir, double* t, double* dist) {
  *dist = 0;
  if (!header->freeRail) return 0;
  bool found = false;
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side)) {
    double u, distance;
    if (!zs_msf_freeRail_piece_close_pt(header, piece, P, dir, &u, &distance)) continue;
    if (found && distance >= *dist - kRounding) continue;
    *t = u;
    *dist = distance;
    found = true;
  }
  return found;
}

int zs_msf_freeRail_q_closed(const zs_msf_header* header, int side) {
  if (!header->freeRail) return 0;
  const auto start = msf::railPointAt(header, side, header->freeRail->u0);
  const auto end = msf::railPointAt(header, side, header->freeRail->u1);
  return start && end && nqv::distance(start->P, end->P) <= header->dist_tol;
}

int zs_msf_freeRail_collinear(const zs_msf_header* header, int side) {
  if (!header->freeRail) return 0;
  std::optional<IsoDirections> railStart, before;
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side)) {
    const nq_mmbox* box = msf::renewBox(piece->uv_crv);
    if (!box) return 0;
    const bool alongV = box->max[0] - box->min[0] < NQ_tol_knot;
    if (!alongV && !(box->max[1] - box->min[1] < NQ_tol_knot)) return 0;
    const Interval domain = domainOf(piece->uv_crv);
    const auto start = isoDirections(piece, domain.t0, alongV);
    if (!start || (before && !agree(*before, *start))) return 0;
    if (!railStart) railStart = start;
    before = isoDirections(piece, domain.t1, alongV);
    if (!before) return 0;
  }
  return before && (!zs_msf_freeRail_q_closed(header, side) || agree(*before, *railStart));
}
