#include "modeldefn/fillet/records/RailEval.h"

#include "nq/nq_curve.h"

using nqv::domainOf;
using nqv::Interval;
using nqv::store;
using nqv::Vector;

namespace {

// The first piece of a ring that reaches up to u, else the last.
template <class Piece, class CurveOf>
Piece* pieceAt(Piece* first, double u, CurveOf curveOf) {
  if (!first) return nullptr;
  Piece* piece = first;
  while (piece->next != first && domainOf(curveOf(piece)).t1 + NQ_tol_knot < u) piece = piece->next;
  return piece;
}

// Rails along an edge leave their surface's domain by rounding or by the error of a fit.
std::optional<nqv::SurfacePoint> surfacePointAt(const zs_msf_freeRail_piece* piece, double* uv,
                                                int order) {
  const nq_surface* srf = msf::surfaceOf(piece->srf_entry);
  const nqv::SurfaceDomain domain = nqv::surfaceDomainOf(srf);
  uv[0] = domain.u.clamp(uv[0]);
  uv[1] = domain.v.clamp(uv[1]);
  return nqv::evalSurface(srf, uv, order);
}

}  // namespace

namespace msf {

std::optional<RailFrame> railFrameAt(const zs_msf_header* header, int side, double u) {
  zs_msf_freeRail_piece* first = header->freeRail ? header->freeRail->first(side) : nullptr;
  zs_msf_freeRail_piece* piece = pieceAt(first, u, [](auto* at) { return at->uv_crv; });
  auto f = piece ? pieceFrameAt(piece, u) : std::nullopt;
  if (!f) return std::nullopt;
  const Interval domain = domainOf(piece->uv_crv);
  if (piece == first && u < domain.t0 - NQ_tol_knot) f->beyond = -1;
  if (piece == first->prev && u > domain.t1 + NQ_tol_knot) f->beyond = 1;
  return f;
}

std::optional<RailFrame> pieceFrameAt(zs_msf_freeRail_piece* piece, double u) {
  RailFrame f{};
  f.piece = piece;
  f.u = domainOf(piece->uv_crv).clamp(u);
  double c[3][3];  // a curve in (u, v) may carry a third coordinate
  if (nq_eval1_2(f.u, f.piece->uv_crv, c[0], c[1], c[2]) != 0) return std::nullopt;
  nq_V_copy(c[0], f.uv, 2);
  nq_V_copy(c[1], f.duv, 2);
  nq_V_copy(c[2], f.d2uv, 2);
  const auto S = surfacePointAt(f.piece, f.uv, 2);
  if (!S) return std::nullopt;
  f.P = S->P;
  f.dP = S->along(f.duv[0], f.duv[1]);
  f.d2P = S->bend(f.duv, f.duv) + S->along(f.d2uv[0], f.d2uv[1]);
  f.N = zs_msf_get_fsrf(f.piece->srf_entry, nullptr, nullptr) * cross(S->Su, S->Sv);
  // Near a pole, whose points coincide only within a tolerance, the product is noise.
  constexpr double kFlat = 1e-4;
  const double size2 = std::max(S->Su.length2(), S->Sv.length2());
  if (makeUnit(f.N, kFlat * size2)) return f;
  const auto limit = orientedNormal(f.piece->srf_entry, f.uv);
  if (!limit) return std::nullopt;
  f.N = *limit;
  return f;
}

std::optional<RailPoint> piecePointAt(const zs_msf_freeRail_piece* piece, double u) {
  double uv[3], duv[3];
  if (nq_eval1_1(domainOf(piece->uv_crv).clamp(u), piece->uv_crv, uv, duv) != 0)
    return std::nullopt;
  const auto S = surfacePointAt(piece, uv, 1);
  if (!S) return std::nullopt;
  return RailPoint{S->P, S->along(duv[0], duv[1])};
}

std::optional<RailPoint> railPointAt(const zs_msf_header* header, int side, double u) {
  const zs_msf_freeRail* rail = header->freeRail;
  if (!rail) return std::nullopt;
  for (const zs_msf_freeRail_piece* piece : rail->pieces(side)) {
    const Interval domain = domainOf(piece->uv_crv);
    const bool before = piece == rail->first(side) && u < rail->u0;
    const bool behind = piece->next == rail->first(side) && u > rail->u1;
    if (before || behind || std::abs(domain.clamp(u) - u) <= NQ_tol_knot)
      return piecePointAt(piece, u);
  }
  return std::nullopt;
}

}  // namespace msf

zs_msf_freeRail_piece* zs_msf_find_srfRail_u(const zs_msf_header* header, int side, double u,
                                             int* beyond, double* uClamped, double* uv, double* duv,
                                             double* d2uv, double* P, double* dP, double* d2P,
                                             double* N) {
  const msf::RailFrame f = msf::railFrameAt(header, side, u).value_or(msf::RailFrame{});
  if (beyond) *beyond = f.beyond;
  if (uClamped) *uClamped = f.beyond ? f.u : 0;
  if (uv) nq_V_copy(f.uv, uv, 2);
  if (duv) nq_V_copy(f.duv, duv, 2);
  if (d2uv) nq_V_copy(f.d2uv, d2uv, 2);
  store(f.P, P);
  store(f.dP, dP);
  store(f.d2P, d2P);
  store(f.N, N);
  return f.piece;
}

void zs_msf_eval_freeRail(const zs_msf_header* header, double u, int side, double* P, double* T) {
  const auto at = msf::railPointAt(header, side, u);
  if (!at) return;
  store(at->P, P);
  store(nqv::unit(at->dP), T);
}

int zs_msf_freeRail_side(const zs_msf_header* header, int side) {
  if (!header->freeRail) return 0;
  const double u = (header->freeRail->u0 + header->freeRail->u1) / 2;
  const auto own = msf::railFrameAt(header, side, u), other = msf::railFrameAt(header, !side, u);
  if (!own || !other) return 0;
  const double offset = (other->P - own->P) * own->binormal();
  return offset > NQ_tol_dist ? 1 : offset < -NQ_tol_dist ? 2 : 0;
}

zs_msf_cenRail_piece* zs_msf_find_railpiece_u(const zs_msf_header* header, double u, double* P,
                                              double* D1, double* D2) {
  for (double* out : {P, D1, D2}) store({}, out);
  zs_msf_cenRail_piece* piece = pieceAt(header->cenRail ? header->cenRail->first : nullptr, u,
                                        [](auto* at) { return at->crv ? at->crv : at->uv_crv0; });
  if (!piece || !piece->crv) return piece;
  const double inside = domainOf(piece->crv).clamp(u);
  double C[3][3];
  if (nq_eval1_2(inside, piece->crv, C[0], C[1], C[2]) != 0) return nullptr;
  store(Vector(C[0]) + (u - inside) * Vector(C[1]), P);
  store(nqv::evaluate(piece->crv, nqv::besideStandstill(piece->crv, inside)).derivative, D1);
  if (u == inside) store(Vector(C[2]), D2);
  return piece;
}

int zs_msf_extend_eval(double u0, double u, double s, const double* P0, const double* D1,
                       const double* D2, const double* N0, double* P, double* D1out, double* D2out,
                       double* N) {
  const double d = u - u0;
  const Vector first = s * Vector(D1), second = s * s * Vector(D2), tangent = first + d * second;
  Vector normal = cross(tangent, cross(Vector(N0), tangent));
  const bool turned = nqv::makeUnit(normal);
  store(Vector(P0) + d * first + d * d / 2 * second, P);
  store(tangent, D1out);
  store(second, D2out);
  store(turned ? normal : Vector(N0), N);
  return turned;
}

void zs_msf_reparam_crvs_01(int n, nq_curve* const* crvs) {
  double total = 0, start = 0;
  for (int i = 0; i < n; ++i) total += domainOf(crvs[i]).length();
  if (!(total > 0)) return;
  for (int i = 0; i < n; ++i) {
    const double end = i == n - 1 ? 1 : start + domainOf(crvs[i]).length() / total;
    nq_crv_chv_ln(crvs[i], start, end);
    start = end;
  }
}
