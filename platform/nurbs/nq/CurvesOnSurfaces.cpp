#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/Bernstein.h"
#include "nqInternal/splines/SurfaceArrays.h"

using nqi::SplineArrays;

// ---- Iso-curves

namespace {

// The curve at the fixed parameter t of one direction, along the other one.
template <nqi::Direction Fixed, nqi::Direction Along>
nq_spline* isoCurve(double t, const nq_surface* s, int fixedDeg, int fixedSpans, int deg, int n,
                    int form, nq_spline* reuse) {
  int status = 0;
  const nq_snd* first = nqi::findSpan<Fixed>(s->first, 0, fixedSpans, t, 1, status);
  if (!first) return nullptr;
  nqi::Scratch<32> knots(2 * fixedDeg), N(fixedDeg + 1);
  nqi::gatherKnots<Fixed>(first, 0, fixedDeg, knots);
  nqi::basis(fixedDeg, knots, t, 0, N);

  const int dim = s->dim, rat = s->ratu || s->ratv, width = dim + rat;
  SplineArrays b{width, deg, n, 0, form, std::vector<double>(n + 2 * deg - 1), {}};
  b.P.resize(size_t(b.points()) * width);
  const nq_snd* node = s->first;
  for (int i = -1; i > -deg; --i) {
    if (node->*Along.prev) node = node->*Along.prev;
    b.knot(i) = *(node->*Along.kn);
  }
  node = s->first;
  for (int j = 0; j < b.points(); ++j, first = first->*Along.next, node = node->*Along.next) {
    b.knot(j) = *(node->*Along.kn);
    double* out = b.point(j);
    const nq_snd* at = first;
    for (int i = 0; i <= fixedDeg; ++i, at = at->*Fixed.next) {
      if (N[i] == 1) {  // a row of the net itself
        nq_V_copy(at->crd, out, width);
        break;
      }
      const double f = rat ? N[i] * at->crd[dim] : N[i];
      nq_V_peq(f, at->crd, out, dim);
      if (rat) out[dim] += f;
      if (rat && i == fixedDeg) nq_V_aA(1 / out[dim], out, out, dim);
    }
  }
  if (!reuse) {
    reuse = nqi::create<nq_spline>(NQ_K_BS);
    nqi::link<nq_spline>(reuse, nullptr, nullptr);
  }
  reuse->dim = dim;
  reuse->rat = rat;
  nqi::storeRaw(reuse, b);
  return reuse;
}

}  // namespace

nq_spline* nq_bs_srf_u(double u, const nq_surface* s, nq_spline* reuse) {
  if (!s || !s->first) return nullptr;
  return isoCurve<nqi::kU, nqi::kV>(u, s, s->degu, s->nsu, s->degv, s->nsv, s->formv, reuse);
}
nq_spline* nq_bs_srf_v(double v, const nq_surface* s, nq_spline* reuse) {
  if (!s || !s->first) return nullptr;
  return isoCurve<nqi::kV, nqi::kU>(v, s, s->degv, s->nsv, s->degu, s->nsu, s->formu, reuse);
}
nq_spline* nq_bs_srf_u_v(int dir, double t, const nq_surface* s, nq_spline* reuse) {
  return dir == 0 ? nq_bs_srf_u(t, s, reuse) : nq_bs_srf_v(t, s, reuse);
}

// ---- Edges

nq_curve* nq_crv_srf_e(const nq_surface* s, int edge) {
  double d[4];
  if (nq_domain(s, d) != 0 || edge < 0 || edge > 3) return nullptr;
  nq_spline* c = edge % 2 ? nq_bs_srf_u(edge == 1 ? d[2] : d[0], s, nullptr)
                          : nq_bs_srf_v(edge == 0 ? d[1] : d[3], s, nullptr);
  if (edge >= 2) nq_bs_rev_dir(c);
  return nq_crv_bs(c);
}

nq_curve* nq_crv_srf_uv_e(const nq_surface* s, int edge) {
  double d[4];
  if (nq_domain(s, d) != 0 || edge < 0 || edge > 3) return nullptr;
  const double corners[4][2] = {{d[0], d[1]}, {d[2], d[1]}, {d[2], d[3]}, {d[0], d[3]}};
  const int along = edge % 2;  // the direction that changes
  const double a = d[along], b = d[2 + along];
  return nq_crv_line_t2pt(edge < 2 ? a : -b, edge < 2 ? b : -a, corners[edge],
                          corners[(edge + 1) % 4], 2);
}

// ---- Images of curves in the parameter plane

namespace {

// A line of constant u or v that runs evenly is cut out of the surface; null for anything else.
nq_spline* exactImage(const SplineArrays& uv, const nq_surface* s) {
  double d[4];
  if (uv.rat || nq_domain(s, d) != 0) return nullptr;
  const double *first = uv.point(0), *last = uv.point(uv.points() - 1);
  for (int fixed : {0, 1}) {
    const int along = 1 - fixed;
    const double a = first[along], b = last[along];
    const double eps = 1e-12 * std::max(1.0, std::abs(b - a));
    bool even = std::abs(b - a) > NQ_tol_knot && nqi::clamped(uv, false) && nqi::clamped(uv, true);
    for (int i = 0; i < uv.points() && even; ++i) {
      double t = 0;  // where a straight, evenly run curve has its control points
      for (int k = 0; k < uv.deg; ++k) t += uv.knot(i - k) / uv.deg;
      const double f = (t - uv.start()) / (uv.end() - uv.start());
      even = std::abs(uv.point(i)[fixed] - first[fixed]) <= eps &&
             std::abs(uv.point(i)[along] - (a + f * (b - a))) <= eps;
    }
    if (!even) continue;
    nq_spline* iso = nq_bs_srf_u_v(fixed, first[fixed], s, nullptr);
    nq_spline* part = nq_bs_trim(std::min(a, b), std::max(a, b), iso);
    nq_delete(&iso);
    if (!part) return nullptr;
    if (b < a) nq_bs_rev_dir(part);
    nq_bs_chv_ln(part, uv.start(), uv.end());
    nq_set_form_bs(part);
    return part;
  }
  return nullptr;
}

struct Image {
  const nq_surface* s;
  const nq_spline* uv;
  double t0, t1;
  bool isBeyond[2] = {};  // the surface's domain, in u and in v
};

// Breaks lie where the curve leaves the surface, so the middle tells for the whole piece.
Image pieceOf(const nq_surface* s, const nq_spline* uv, double t0, double t1) {
  Image image{s, uv, t0, t1};
  nqi::Scratch<4> middle(uv->dim);
  double d[4];
  nq_eval1_0(0.5 * (t0 + t1), uv, middle);
  nq_domain(s, d);
  for (int dir : {0, 1})
    image.isBeyond[dir] =
        middle[dir] < d[dir] - NQ_tol_knot || middle[dir] > d[2 + dir] + NQ_tol_knot;
  return image;
}

int evalImage(double t, void* data, double* P, double* T) {
  const Image& image = *static_cast<const Image*>(data);
  // At the ends of a piece the side counts on which the piece lies, in the curve and the surface.
  const int side = t >= image.t1 ? -1 : 1;
  nqi::Scratch<8> out(2 * image.uv->dim);
  double *uv = out, *d = uv + image.uv->dim, Su[3], Sv[3];
  nq_eval1_n(t, image.uv, side, 1, uv, &d);
  const int sideU = d[0] >= 0 ? side : -side, sideV = d[1] >= 0 ? side : -side;
  nqi::evalSides(image.s, uv[0], uv[1], sideU, sideV, P, Su, Sv);
  // Beyond an end the surface's point stands still, but its derivatives are those of the end.
  if (T) nq_V_aApbB(image.isBeyond[0] ? 0 : d[0], Su, image.isBeyond[1] ? 0 : d[1], Sv, T, 3);
  return 0;
}

// Where the surface ends or its second derivatives may jump, a cubic needs an end of its own.
void addBreaks(const SplineArrays& uv, const nqi::SurfaceArrays& s, int dir,
               std::vector<double>& breaks) {
  std::vector<double> D(uv.dim);
  D[dir] = 1;
  const SplineArrays along = s.along(dir);
  for (const nqi::KnotRun& run : nqi::knotRuns(along)) {
    const bool isEnd = run.t == along.start() || run.t == along.end();
    if (!isEnd && run.mult + 1 < s.deg[dir]) continue;
    const std::vector<double> found = nqi::crossings(uv, D.data(), run.t);
    breaks.insert(breaks.end(), found.begin(), found.end());
  }
}

// Within the spans: at their ends the fit has the tangents of the image.
double angleBetween(const Image& image, const nq_spline* c) {
  double worst = 0;
  const std::vector<nqi::KnotRun> ends = nqi::knotRuns(nqi::load(c));
  for (std::size_t span = 1; span < ends.size(); ++span)
    for (int i = 1; i < 8; ++i) {
      const double t = std::lerp(ends[span - 1].t, ends[span].t, i / 8.0);
      double P[3], T[3], D[3];
      evalImage(t, const_cast<Image*>(&image), P, T);
      nq_eval1_1(t, c, nullptr, D);
      if (nq_V_unit(T, T, 3) && nq_V_unit(D, D, 3))
        worst = std::max(worst, std::acos(std::min(1.0, nq_v_dot(T, D, 3))));
    }
  return worst;
}

// One spline that follows S(uv(t)); null when even its ends cannot be evaluated.
nq_spline* imageOf(const nq_surface* s, const nq_spline* uv, double tol, double ang, int* status) {
  if (!s || !uv || !s->first || !uv->first || s->dim != 3 || uv->dim < 2) return nullptr;
  const SplineArrays b = nqi::load(uv);
  if (!(b.start() < b.end())) return nullptr;
  if (nq_spline* exact = exactImage(b, s)) return exact;

  std::vector<double> breaks;
  for (const nqi::KnotRun& run : nqi::knotRuns(b))
    if (run.mult + 1 >= b.deg || run.t == b.start() || run.t == b.end()) breaks.push_back(run.t);
  const nqi::SurfaceArrays net = nqi::load(s);
  addBreaks(b, net, 0, breaks);
  addBreaks(b, net, 1, breaks);
  std::ranges::sort(breaks);

  SplineArrays all;
  double t0 = b.start();
  const double least = 1e-6 * (b.end() - b.start());
  for (double t1 : breaks) {
    if (t1 <= t0 + least || (t1 != b.end() && t1 > b.end() - least)) continue;
    Image image = pieceOf(s, uv, t0, t1);
    nq_spline* piece = nullptr;
    double within = tol;
    for (int tries = 0; tries < 8; ++tries, within *= 0.25) {
      nq_delete(&piece);
      int result = 0;
      piece = nq_bs_fit_pcrv(t0, t1, evalImage, &image, within, &result);
      if (result == 8) {  // a point, as along a pole
        double P[2][3];
        evalImage(t0, &image, P[0], nullptr);
        evalImage(t1, &image, P[1], nullptr);
        piece = nq_bs_line_t2pt(t0, t1, P[0], P[1], 3);
      } else if (result && status) {
        *status = result;
      }
      if (!piece || !(ang > 0) || result || angleBetween(image, piece) <= ang) break;
    }
    if (!piece) return nullptr;
    if (all.P.empty())
      all = nqi::load(piece);
    else
      nqi::join(all, nqi::load(piece));
    nq_delete(&piece);
    t0 = t1;
  }
  nq_spline* c = nqi::make(all);
  nq_set_form_bs(c);
  return c;
}

}  // namespace

nq_curve* nq_crv_fit_bs_uv(const nq_spline* uv, const nq_surface* s, double tol, double ang,
                           int* err) {
  int status = 0;
  nq_spline* c = imageOf(s, uv, tol, ang, &status);
  if (err) *err = c ? status : 1;
  return nq_crv_bs(c);
}

nq_curve* nq_crv_srf_xyz_uv(const nq_surface* s, const nq_curve* uv, double tol, int* status) {
  if (!s || !uv || !uv->first || (status && *status > 0)) return nullptr;
  nq_curve* c = nq_bld_crv(3);
  for (const nq_spline* piece : nqi::Ring(uv->first)) {
    nq_spline* image = imageOf(s, piece, tol, 0, status);
    if (!image) {
      if (status) *status = 1;
      nq_delete(&c);
      return nullptr;
    }
    nqi::append(c->first, image);
    ++c->n;
  }
  nq_set_form_crv(c);
  return c;
}

int rma_pushforward(const nq_surface* s, const nq_ob* uvcrv, double t0, double t1, double tol, int,
                    nq_spline** crv) {
  *crv = nullptr;
  nq_spline* uv = nullptr;
  if (nq_id_object(uvcrv) == NQ_K_BS) {
    uv = nq_bs_trim(t0, t1, static_cast<const nq_spline*>(uvcrv));
  } else if (nq_id_object(uvcrv) == NQ_K_CRV) {
    nq_curve* part = nq_crv_trim(t0, t1, static_cast<const nq_curve*>(uvcrv));
    uv = nq_bs_crv(part);
    nq_delete(&part);
  }
  if (uv) *crv = imageOf(s, uv, tol, 0, nullptr);
  nq_db_bs_loop(uv);
  return *crv ? 0 : -1;
}
