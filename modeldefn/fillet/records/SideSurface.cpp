/*
 * Evaluates the surfaces at a fillet's sides and finds points on them. zs_msf_get_fsrf turns an
 * entry into a face, a surface and a sign, and the functions that take an entry rely on it, so a
 * face's reversal and the entry's flip are combined in one place. normalFrame supplies the normals
 * and partials from which the contact directions of a rolling ball are solved. The search for a
 * point projects it onto each candidate surface, moves a foot outside the trim to the boundary,
 * and compares the distances.
 */
#include "modeldefn/fillet/records/SideSurface.h"

#include <limits>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

using namespace nqv;

namespace {

constexpr int kSeededSteps = 40;  // Newton's method needs a handful where it works at all

// A surface point with its oriented unit normal and the normal's partials.
struct NormalFrame : SurfacePoint {
  Vector N, Nu, Nv;
};

std::optional<NormalFrame> normalFrame(const nq_surface* srf, int sign, const double* uv) {
  const auto S = evalSurface(srf, uv, 2);
  if (!S) return std::nullopt;
  const Vector W = cross(S->Su, S->Sv);
  // The partials are made unit vectors first, so the test responds to the angle between them and
  // not to how long they are.
  if (unit(cross(unit(S->Su), unit(S->Sv))) == Vector()) return std::nullopt;
  // The derivative of a unit normal is that of W divided by W's length, less its part along N. The
  // sign enters through the scale alone, as across() gives the same for N and -N.
  const double scale = (sign < 0 ? -1 : 1) / W.length();
  const Vector N = scale * W;
  return NormalFrame{*S, N, scale * across(cross(S->Suu, S->Sv) + cross(S->Su, S->Suv), N),
                     scale * across(cross(S->Suv, S->Sv) + cross(S->Su, S->Svv), N)};
}

struct BoundaryPlace {
  double uv[2], distance;
};

// The place on the face's surface under the boundary that is nearest to P, if nearer than `reach`.
std::optional<BoundaryPlace> nearestOnBoundary(const nq_face* face, const double* P, double reach) {
  std::optional<BoundaryPlace> best;
  for (const nq_boundary* loop : nqi::Ring(face->bnd))
    for (const nq_tedge* edge : nqi::Ring(loop->te)) {
      const nq_curve* curve = nq_edge_of_te(edge);
      if (!curve) continue;  // a pole, which the edges beside it end in
      // The edge's curve may lie off the surface by the edge's tolerance, so a box just beyond
      // reach can still belong to a near enough place.
      const double margin = reach + std::max(edge->tol, NQ_tol_dist);
      if (!nq_box_pt_eps2(nq_box(curve), P, margin * margin)) continue;
      BoundaryPlace place;
      double t = 0, Q[3];
      if (rma_clspt_crv(curve, P, 0, &t) != 0 || nq_eval1_0(t, curve, Q) != 0) continue;
      // The trimming curve's uv at t is the starting point for the refinement; when either step
      // fails, the surface is searched without a seed.
      const bool found = nq_eval_te(t, edge, place.uv, nullptr) == 0 &&
                         rma_clspt_srf(face->srf, Q, kSeededSteps, place.uv) == 0;
      if (!found && rma_clspt_srf(face->srf, Q, 0, place.uv) != 0) continue;
      // Q moves from the edge's curve onto the surface, so that the distance belongs to the uv
      // that is returned.
      if (nq_eval2_0(place.uv[0], place.uv[1], face->srf, Q) != 0) continue;
      place.distance = nq_v_dist(P, Q, 3);
      // Written as a negation so that a NaN distance is skipped too. An accepted place shortens
      // the reach, which lets the box test rule out more of the later edges.
      if (!(place.distance < reach)) continue;
      reach = place.distance;
      best = place;
    }
  return best;
}

// The nearest point of an entry within its trim.
struct Projection {
  double uv[2], distance;
  double sideways;  // the part of the distance along the surface

  // From afar, the search for the nearest point finds its direction no better than this.
  bool isPerpendicular(double tol) const { return sideways < std::max(tol, 1e-5 * distance); }
};

std::optional<Projection> project(const zs_msf_multiSrf_srf* entry, const double* point,
                                  const double* seed) {
  nq_face* face;
  nq_surface* srf;
  if (!zs_msf_get_fsrf(entry, &face, &srf)) return std::nullopt;
  Projection found{{seed ? seed[0] : 0, seed ? seed[1] : 0}, 0, 0};
  if (rma_clspt_srf(srf, point, seed ? kSeededSteps : 0, found.uv) != 0) return std::nullopt;
  // The foot on the whole surface may lie outside the trim; it is then replaced by the nearest
  // place of the boundary, and the distance below is measured from there.
  if (face && zs_msf_f_uv_to_bnd(face, found.uv, found.uv) < 0) return std::nullopt;
  double P[3], N[3];
  if (nq_eval2_0normal(found.uv[0], found.uv[1], srf, 1, P, N) != 0) return std::nullopt;
  const Vector offset = Vector(point) - Vector(P);
  found.distance = offset.length();
  // About zero for a true perpendicular foot. It grows when the foot was held back by a trim or by
  // the surface's end, which is how such feet are told apart.
  found.sideways = across(offset, Vector(N)).length();
  return found;
}

}  // namespace

namespace msf {

nq_surface* surfaceOf(const zs_msf_multiSrf_srf* entry) {
  nq_surface* srf;
  zs_msf_get_fsrf(entry, nullptr, &srf);
  return srf;
}

std::optional<Vector> orientedNormal(const zs_msf_multiSrf_srf* entry, const double* uv) {
  nq_surface* srf;
  const int sign = zs_msf_get_fsrf(entry, nullptr, &srf);
  double P[3], N[3];
  if (!sign || nq_eval2_0normal(uv[0], uv[1], srf, 1, P, N) != 0) return std::nullopt;
  return sign * Vector(N);
}

}  // namespace msf

void zs_msf_get_srfobj_fsrf(nq_ob* object, nq_face** face, nq_surface** srf) {
  const int kind = nq_id_object(object);
  nq_face* asFace = kind == NQ_K_FACE ? static_cast<nq_face*>(object) : nullptr;
  if (face) *face = asFace;
  if (!srf) return;
  *srf = asFace ? asFace->srf : kind == NQ_K_SRF ? static_cast<nq_surface*>(object) : nullptr;
}

int zs_msf_get_fsrf(const zs_msf_multiSrf_srf* entry, nq_face** face, nq_surface** srf) {
  nq_face* ownFace;
  nq_surface* ownSurface;
  zs_msf_get_srfobj_fsrf(entry ? entry->srf : nullptr, &ownFace, &ownSurface);
  if (face) *face = ownFace;
  if (srf) *srf = ownSurface;
  // Without a surface the sign is 0, so callers can test it before they evaluate anything.
  return !ownSurface ? 0 : zs_msf_set_srf_flip(ownFace, entry->flip) ? -1 : 1;
}

int zs_msf_set_srf_flip(const nq_face* face, int flip) {
  // Both reversals together cancel: a reversed face that is flipped gives 0, and either one alone
  // gives 1.
  return (face && face->rev) != (flip != 0);
}

// ---- Normals and curvature

int zs_msf_srf_nrm_derivs(const nq_surface* srf, int sign, double u, double v, double* P,
                          double* Su, double* Sv, double* N, double* Nu, double* Nv) {
  const double uv[] = {u, v};
  const auto frame = normalFrame(srf, sign, uv);
  if (!frame) return -1;
  store(frame->P, P);
  store(frame->Su, Su);
  store(frame->Sv, Sv);
  store(frame->N, N);
  store(frame->Nu, Nu);
  store(frame->Nv, Nv);
  return 0;
}

int zs_msf_obj_nrm_eval(const zs_msf_multiSrf_srf* entry, double u, double v, double* P, double* Su,
                        double* Sv, double* N, double* Nu, double* Nv) {
  nq_surface* srf;
  const int sign = zs_msf_get_fsrf(entry, nullptr, &srf);
  return zs_msf_srf_nrm_derivs(srf, sign, u, v, P, Su, Sv, N, Nu, Nv);
}

int zs_msf_eval_normal_k(const double* N, const double* Su, const double* Sv, const double* Suu,
                         const double* Suv, const double* Svv, double du, double dv, double* k) {
  const SurfacePoint S{{}, Vector(Su), Vector(Sv), Vector(Suu), Vector(Suv), Vector(Svv)};
  // The bend along the direction is divided by the squared speed. Doubling (du, dv) multiplies
  // both by four, so only the direction matters.
  const double duv[] = {du, dv}, length2 = S.along(du, dv).length2();
  if (!(length2 >= NQ_tol_mach10)) return -1;
  *k = Vector(N) * S.bend(duv, duv) / length2;
  return 0;
}

int zs_msf_srf_kN_ortho_rail(const nq_ob* srf, double u, double v, const double* Nref,
                             const double* D, double* k) {
  const double uv[] = {u, v};
  const auto S = evalSurface(srf, uv, 2);
  const auto curvature = S ? S->normalCurvature(Vector(D), Vector(Nref)) : std::nullopt;
  if (curvature) *k = *curvature;
  return curvature ? 0 : -1;
}

int zs_msf_curva_srf_dir(int flip, const zs_msf_multiSrf_srf* entry, const double* uv,
                         const double* P0, const double* P1, const double* P2, double* k) {
  nq_surface* srf;
  const bool reversed = zs_msf_get_fsrf(entry, nullptr, &srf) < 0;
  // The normal of the section plane; its length is immaterial, but three points in line leave it
  // zero.
  const Vector plane = cross(unit(Vector(P1) - Vector(P0)), unit(Vector(P2) - Vector(P0)));
  int status = 0;
  return nq_curva_srf_ns(uv, Triple(plane), 0, reversed != (flip != 0), srf, k, &status);
}

// The centre P + r N must stay at the distance r from the other side, and in the plane across the
// rail. Both conditions, differentiated, are linear in (du, dv).
int zs_msf_set_duv_dV(const nq_surface* srf0, int sign0, const double* uv0, const nq_surface* srf1,
                      int sign1, const double* uv1, double r, double dr, const double* O,
                      const double* O1, const double* O2, double* duv0, double* dir0, double* duv1,
                      double* dir1) {
  double *const duvs[] = {duv0, duv1}, *const dirs[] = {dir0, dir1};
  // The outputs get a default direction before anything can fail, so they hold values even when -1
  // is returned. If side 1 fails, those of side 0 are already solved.
  for (int side : {0, 1}) {
    duvs[side][0] = 1;
    duvs[side][1] = 0;
    store(Vector::xAxis, dirs[side]);
  }
  const std::optional<NormalFrame> frames[] = {normalFrame(srf0, sign0, uv0),
                                               normalFrame(srf1, sign1, uv1)};
  if (!frames[0] || !frames[1]) return -1;
  const Vector tangent(O1);
  for (int side : {0, 1}) {
    const NormalFrame& S = *frames[side];
    // Tu and Tv are the partials of the centre P + r N, that is, how the ball's centre moves as
    // its contact moves in u and v.
    const Vector other = frames[1 - side]->N, Tu = S.Su + r * S.Nu, Tv = S.Sv + r * S.Nv;
    // From (C - O) * O1 = 0 for the centre C, differentiated along the rail: C' * O1 = O1 * O1 +
    // (O - C) * O2. The share dr N of C', which comes from the growing radius, goes to the
    // right-hand side.
    const double inPlane =
        (Vector(O) - S.P - r * S.N) * Vector(O2) + (tangent - dr * S.N) * tangent;
    double duv[2];
    // The other condition is C' * other = dr, from which dr N * other is taken off. For a floor
    // and a wall at right angles with dr = 0.5 and O1 = (1, 0, 0), the right-hand sides are 0.5
    // and 1, so the floor contact moves along (1, 0.5, 0). Parallel normals leave the first
    // equation without unknowns.
    if (sineBetween(S.N, other) < NQ_tol_mach10 ||
        !nq_slv_2x2(Tu * other, Tv * other, Tu * tangent, Tv * tangent, (1 - S.N * other) * dr,
                    inPlane, &duv[0], &duv[1]))
      return -1;
    store(unit(S.along(duv[0], duv[1])), dirs[side]);
    // Made a unit vector in (u, v) on its own, after the direction in space was taken from the
    // unscaled solution; the two outputs therefore do not stand for the same step.
    nq_V_unit(duv, duvs[side], 2);
  }
  return 0;
}

// ---- Points on a side

int zs_msf_f_uv_act(const nq_face* face, const double* uv, double tol) {
  if (!face) return 0;
  if (nq_q_f_uv_act(face, uv, nullptr)) return 1;  // far quicker than the nearest edge
  nq_tedge* edge;
  double t, P[3];
  if (nq_act_pt_face(face, uv, tol, &edge, &t) > -3) return 1;
  return nq_eval2_0(uv[0], uv[1], face->srf, P) == 0 && nearestOnBoundary(face, P, tol);
}

int zs_msf_f_uv_to_bnd(const nq_face* face, const double* uv, double* uv_out) {
  // Copied first so that uv_out holds the given place when the result is 1 or -1. Both pointers
  // may be the same, as project() passes them.
  nq_V_copy(uv, uv_out, 2);
  int status = 0;
  if (nq_q_f_uv_act(face, uv, &status)) return 1;
  double P[3];
  if (status < 0 || nq_eval2_0(uv[0], uv[1], face->srf, P) != 0) return -1;
  const auto place = nearestOnBoundary(face, P, std::numeric_limits<double>::infinity());
  if (!place) return -1;
  nq_V_copy(place->uv, uv_out, 2);
  return 0;
}

int zs_msf_pt_to_multiSrf(const zs_msf_header* header, int side, const double* point, double tol,
                          double max_dist, int use_hint, zs_msf_multiSrf_srf** entry, double* uv) {
  if (!use_hint) {
    *entry = nullptr;
    uv[0] = uv[1] = -1;
  }
  const zs_msf_multiSrf* multiSrf = header->multiSrf[side != 0];
  if (!multiSrf) return 0;
  double best = max_dist;
  bool found = false;
  for (zs_msf_multiSrf_srf* candidate : nqi::Ring(use_hint ? *entry : multiSrf->first)) {
    // A hit within tol counts even if max_dist is smaller, so the box test must not reject
    // anything nearer than tol.
    const double reach = std::max(best, tol);
    if (!use_hint && !nq_box_pt_eps2(nq_box(msf::surfaceOf(candidate)), point, reach * reach))
      continue;
    const auto foot = project(candidate, point, use_hint ? uv : nullptr);
    // Within tol, a foot on the edge of a trim will do; farther away it must be perpendicular. The
    // strict comparison leaves a tie to the earlier entry.
    if (foot && (foot->distance < tol || (foot->isPerpendicular(tol) && foot->distance < best))) {
      *entry = candidate;
      nq_V_copy(foot->uv, uv, 2);
      best = foot->distance;
      found = true;
    }
    // The first entry within tol ends the search, even if a later one is nearer. With a hint, the
    // ring is left after its first member.
    if (use_hint || (found && best < tol)) break;
  }
  return found;
}

int zs_msf_crv_srf_it(const nq_ob* crv, const nq_ob* srf, double* t, double* uv, double tol,
                      double maxStep, int maxIt) {
  const Interval range = domainOf(crv);
  const SurfaceDomain domain = surfaceDomainOf(srf);
  const double start = *t;
  for (int step = 1; step <= maxIt; ++step) {
    double C[3] = {}, D[3] = {};
    const auto S = evalSurface(srf, uv, 1);
    if (!S || nq_eval1_1(*t, crv, C, D) != 0) return 0;
    const Vector gap = S->P - Vector(C), N = unit(cross(unit(S->Su), unit(S->Sv)));
    // Tested before a step is made, so a start that already fits returns 1. The limit maxStep
    // applies to the total move of t and is checked only here; t and uv keep their new values even
    // when it makes the result 0.
    if (gap.length() < attainable(tol, S->Su, S->Sv))
      return std::abs(start - *t) > maxStep ? 0 : step;
    // The speed of the curve across the tangent plane. Near zero the curve runs along the surface
    // and dt would be unbounded.
    const double slope = N * Vector(D);
    if (!(std::abs(slope) >= NQ_tol_mach10)) return 0;
    const double dt = gap * N / slope;
    double duv[2];
    // dt takes the curve's tangent line to the tangent plane; what is left of the gap lies in that
    // plane, and duv makes the surface point follow by it.
    if (!S->stepFor(dt * Vector(D) - gap, duv)) return 0;
    *t = range.clamp(*t + dt);
    uv[0] = domain.u.clamp(uv[0] + duv[0]);
    uv[1] = domain.v.clamp(uv[1] + duv[1]);
  }
  return 0;
}

void zs_msf_get_srf_len(const nq_surface* srf, double* lenU, double* lenV) {
  *lenU = *lenV = 0;
  if (!srf) return;
  for (const nq_snd* row = srf->first; row; row = row->nu)
    for (const nq_snd* node = row; node; node = node->nv) {
      // Each net segment is added once to its direction's sum. There are as many rows along u as
      // there are nodes in v, hence the division of lenU by v's count and of lenV by u's.
      if (node->nu) *lenU += nq_v_dist(node->crd, node->nu->crd, srf->dim);
      if (node->nv) *lenV += nq_v_dist(node->crd, node->nv->crd, srf->dim);
    }
  *lenU /= srf->degv + srf->nsv;
  *lenV /= srf->degu + srf->nsu;
}
