#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nqInternal/fitting/KnotReduction.h"
#include "nqInternal/intersection/SurfaceSurface.h"
#include "nqInternal/records/Allocation.h"

// Surface against surface: the phases and the curves that callers get.

namespace {

using nqi::Place;
using nqi::SplineArrays;
using nqi::SurfaceSurface;

SurfaceSurface* workOf(nq_Hspsp* data) {
  return data ? static_cast<SurfaceSurface*>(data->work) : nullptr;
}

// A shorter one would lie between knots that count as one.
bool isSpan(const Place& a, const Place& b) { return nqi::Tracer::length(a, b) > NQ_tol_knot; }

// Of places at one point the first and the last count, which are the two sides of a joint; at an
// end of the path only the one that lies on a span.
std::vector<Place> endsOfSpans(const std::vector<Place>& places) {
  std::vector<Place> kept;
  for (size_t i = 0; i < places.size(); ++i)
    if ((i > 0 && isSpan(places[i - 1], places[i])) ||
        (i + 1 < places.size() && isSpan(places[i], places[i + 1])))
      kept.push_back(places[i]);
  if (kept.empty()) return places;
  nq_V_copy(places.front().P, kept.front().P, 3);
  nq_V_copy(places.back().P, kept.back().P, 3);
  return kept;
}

// One piece as a cubic in seven coordinates: the point and both pairs of parameters, these scaled
// to lengths in space, so that one tolerance serves all.
struct Piece {
  SplineArrays b{7, 3, 0, 0, -2, {}, {}};
  double scale[4];

  Piece(const nqi::Tracer::Path& path, const SurfaceSurface& work, double& start) {
    const std::vector<Place> places = endsOfSpans(path.places);
    std::vector<std::array<double, 4>> speeds(places.size());
    for (size_t i = 0; i < places.size(); ++i)
      for (int s : {0, 1}) {
        nqi::Sheet::Frame f;
        work.sheet(s).frame(places[i].uv[s], path.cells.of[s], f);
        for (int dir : {0, 1}) speeds[i][2 * s + dir] = nq_v_len(f.S[dir], 3);
      }
    for (int c = 0; c < 4; ++c) {
      scale[c] = 0;
      for (const auto& speed : speeds) scale[c] = std::max(scale[c], speed[c]);
      if (!(scale[c] > 0)) scale[c] = 1;
    }
    const bool wavers = path.cells.beyond > 0;
    // The control point that lies `arm` along the tangent from a place.
    const auto add = [&](const Place& x, double arm) {
      for (int c = 0; c < 3; ++c) b.P.push_back(x.P[c] + arm * x.T[c]);
      for (int c = 0; c < 4; ++c) {
        const int s = c / 2, dir = c % 2;
        const double low = work.sheet(s).low(dir), high = work.sheet(s).high(dir);
        const double from = wavers ? x.uv[s][dir] : std::clamp(x.uv[s][dir], low, high);
        double at = from + arm * x.d[s][dir];
        // What wavers about an edge is drawn onto it.
        const double inside = std::clamp(at, low, high);
        const double out = std::abs(at - inside) * speeds[&x - places.data()][c];
        if (wavers && out <= 2 * path.cells.beyond) at = inside;
        b.P.push_back(at * scale[c]);
      }
    };
    b.t.assign(3, start);
    add(places[0], 0);
    for (size_t i = 1; i < places.size(); ++i) {
      const double length = nqi::Tracer::length(places[i - 1], places[i]);
      if (!isSpan(places[i - 1], places[i])) {  // the two sides of a joint
        add(places[i], 0);
        b.t.push_back(start);
        continue;
      }
      add(places[i - 1], length / 3);
      add(places[i], -length / 3);
      start += length;
      b.t.insert(b.t.end(), i + 1 < places.size() ? 2 : 3, start);
    }
    add(places.back(), 0);
    b.n = int(b.t.size()) - 5;
    const double spare = 0.25 * work.tolerance();
    nqi::removeKnots(b, spare);
    if (wavers) drawInside(work, spare);
  }

  // Removing knots moves parameters that lay on an edge to either side of it.
  void drawInside(const SurfaceSurface& work, double most) {
    for (int i = 0; i < b.points(); ++i)
      for (int c = 0; c < 4; ++c) {
        const nqi::Sheet& sheet = work.sheet(c / 2);
        double& at = b.point(i)[3 + c];
        const double inside =
            std::clamp(at, sheet.low(c % 2) * scale[c], sheet.high(c % 2) * scale[c]);
        if (std::abs(at - inside) <= most) at = inside;
      }
  }

  // Some of the coordinates as a spline of their own.
  nq_spline* part(int first, int dim) const {
    SplineArrays p{dim, 3, b.n, 0, -2, b.t, {}};
    for (int i = 0; i < b.points(); ++i)
      for (int c = first; c < first + dim; ++c)
        p.P.push_back(c < 3 ? b.point(i)[c] : b.point(i)[c] / scale[c - 3]);
    return nqi::make(p);
  }
};

void addBranch(nq_Hsegs* segments, const SurfaceSurface& work,
               const SurfaceSurface::Branch& branch) {
  nq_curve* curves[3] = {nq_bld_crv(3), nq_bld_crv(2), nq_bld_crv(2)};
  double start = 0;
  const Place* before = branch.closed ? &branch.pieces.back()->places.back() : nullptr;
  for (const nqi::Tracer::Path* path : branch.pieces) {
    Piece piece(*path, work, start);
    if (before) nq_V_copy(before->P, piece.b.point(0), 3);  // no gap in space, however small
    before = &path->places.back();
    nq_spline* parts[3] = {piece.part(0, 3), piece.part(3, 2), piece.part(5, 2)};
    for (int i = 0; i < 3; ++i) {
      nqi::append(curves[i]->first, parts[i]);
      ++curves[i]->n;
    }
  }
  for (nq_curve* c : curves) {
    for (nq_spline* s : nqi::Ring(c->first)) nq_set_form_bs(s);
    nq_set_form_crv(c);
  }
  nq_xseg* segment =
      nq_bld_xss_crvseg(segments->first, nullptr, segments->n, curves[0], curves[1], curves[2]);
  if (!segments->first) segments->first = segment;
  ++segments->n;
}

}  // namespace

nq_xseg* nq_bld_xss_crvseg(nq_xseg* next, nq_xseg* prev, int id, nq_curve* crv, nq_curve* uv0,
                           nq_curve* uv1) {
  auto* segment = nqi::allocate<nq_xseg>();
  segment->id = id;
  segment->crv = crv;
  segment->uv0 = uv0;
  segment->uv1 = uv1;
  nqi::link(segment, next, prev);
  return segment;
}

void nq_db_Hsegs_contents(nq_Hsegs* segments) {
  if (!segments) return;
  while (nq_xseg* segment = segments->first) {
    segments->first = segment->next == segment ? nullptr : segment->next;
    nqi::unlink(segment);
    nq_delete(&segment->crv);
    nq_delete(&segment->uv0);
    nq_delete(&segment->uv1);
    nqi::release(segment);
  }
  segments->n = 0;
}

void nq_db_Hspsp_contents(nq_Hspsp* data) {
  delete workOf(data);
  if (data) data->work = nullptr;
}

int nq_xss_tree_prep(nq_Hsegs* segments, nq_Hspsp* data) {
  if (!segments || !data) return -1;
  data->work = new SurfaceSurface(segments->s0, segments->s1, segments->gap, segments->tol);
  if (workOf(data)->valid()) return 0;
  nq_db_Hspsp_contents(data);
  return -1;
}
int nq_xss_g_exbi_all(nq_Hsegs*, nq_Hspsp* data) {
  if (!workOf(data)) return -1;
  workOf(data)->intersectEdges();
  return 0;
}
int nq_xss_db_ve(nq_Hsegs*, nq_Hspsp* data) {
  if (!workOf(data)) return -1;
  workOf(data)->dropDoubles();
  return 0;
}
int nq_xss_dstrb_cnorm(nq_Hsegs*, nq_Hspsp* data) {
  if (!workOf(data)) return -1;
  workOf(data)->findNormals();
  return 0;
}
int nq_xss_dstrb_exbi(nq_Hsegs*, nq_Hspsp* data) {
  if (!workOf(data)) return -1;
  workOf(data)->pairPatches();
  return 0;
}
int nq_xss_resolve(nq_Hsegs*, nq_Hspsp* data) {
  if (!workOf(data)) return -1;
  workOf(data)->follow();
  return 0;
}
int nq_xss3_fit_segs(nq_Hsegs* segments, nq_Hspsp* data) {
  if (!segments || !workOf(data)) return -1;
  for (const SurfaceSurface::Branch& branch : workOf(data)->branches())
    addBranch(segments, *workOf(data), branch);
  return workOf(data)->complete() ? 0 : -1;  // what was found stays
}

int nq_xss_3cvs(nq_Hsegs* segments) {
  if (!segments) return -1;
  segments->first = nullptr;
  segments->n = 0;
  nq_Hspsp data{};
  int status = 0;
  for (auto* phase : {nq_xss_tree_prep, nq_xss_g_exbi_all, nq_xss_db_ve, nq_xss_dstrb_cnorm,
                      nq_xss_dstrb_exbi, nq_xss_resolve, nq_xss3_fit_segs})
    if ((status = phase(segments, &data)) != 0) break;
  nq_db_Hspsp_contents(&data);
  return status;
}

nq_ssxh* nq_bld_ssxh(nq_ob* s1, nq_ob* s2, nq_ob*, nq_ob*, nq_ob*, double tol) {
  auto* h = nqi::create<nq_ssxh>(NQ_K_SSXH);
  h->s1 = s1;
  h->s2 = s2;
  h->eps = tol;
  return h;
}

int nq_x_srf_srf_eps(nq_ssxh* h, double tol, int, int, int* err) {
  if (!h) return -1;
  nq_delete(&h->crvs);
  nq_Hsegs segments{h->s1, h->s2, 0, tol > 0 ? tol : h->eps, 0, nullptr};
  const int status = nq_xss_3cvs(&segments);
  if (err) *err = status;
  h->crvs = nqi::create<nq_crvl>(NQ_K_CRVL);
  for (nq_xseg* segment : nqi::Ring(segments.first))
    nq_crvl_app_crv(h->crvs, std::exchange(segment->crv, nullptr));
  nq_db_Hsegs_contents(&segments);
  return status;
}
