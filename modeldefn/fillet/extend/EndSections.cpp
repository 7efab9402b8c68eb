/*
 * Builds cross-sections for a fillet's extension by cutting a straight piece at u and drawing the
 * ends of the cut onto the sides. A foot on the side is sought for each end whose limit has not
 * been passed; the inner points then follow and are scaled back to their former share of the
 * chord. Once both limits are passed, the last section that still touched is moved along instead.
 * The foot search also serves callers that only need to know whether a point is still over a side.
 */
#include "modeldefn/fillet/extend/EndSections.h"

#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

int zs_msf_pt_to_cenRail_wall(const double* point, const zs_msf_header* header, double* proj,
                              zs_msf_multiSrf_srf** entry, double* uv) {
  using namespace msf;
  // If no piece gives a point, `nearest` stays P itself. No tangent point can then be nearer, so
  // the result is 0 with P as the projection.
  const Vector P(point);
  Vector nearest = P;
  *entry = nullptr;
  uv[0] = uv[1] = 0;
  for (const zs_msf_cenRail_piece* piece : *header->cenRail) {
    double t = 0, at[3] = {};
    if (rma_clspt_crv(piece->crv, point, 0, &t) != 0) continue;
    // The rail's curve and its curve in the surface's (u, v) share a parameter, so t found on the
    // first gives the surface point through the second.
    nq_eval1_0(t, piece->uv_crv0, at);
    Triple Q;
    nq_eval2_0(at[0], at[1], piece->srf0->srf, Q);
    if (*entry && distance(P, Vector(Q.xyz)) >= distance(P, nearest)) continue;
    nearest = Vector(Q.xyz);
    *entry = piece->srf0;
    std::copy_n(at, 2, uv);
  }
  for (int end : {0, 1}) {
    const nq_curve* curve = (end ? header->cenRail->last() : header->cenRail->first)->crv;
    Triple tip, D;
    nq_eval1_1(domainOf(curve).at(end), curve, tip, D);
    const Vector outwards = (end ? 1 : -1) * unit(Vector(D.xyz));
    const double beyond = (P - Vector(tip.xyz)) * outwards;
    const Vector onTangent = Vector(tip.xyz) + beyond * outwards;
    // A tangent counts only for points that lie past its tip, and only if it comes nearer than the
    // rail did. `uv` then still holds the values of the last piece taken, so it has a meaning only
    // together with an entry.
    if (beyond <= NQ_tol_dist || distance(P, onTangent) >= distance(P, nearest)) continue;
    nearest = onTangent;
    *entry = nullptr;
  }
  store(nearest, proj);
  return *entry != nullptr;
}

namespace msf {
namespace {

// The number of inner points that belong to a side.
int innerPoints(const zs_msf_xsection* x, int side) { return (x->deg - side) / 2; }

// The distance of the side's innermost point from its contact, as a share of the chord.
double zs_msf_xse_cv_ratio(const zs_msf_xsection* x, int side) {
  // A section shrunk to a point has no chord to divide by.
  return isPoint(x)
             ? 0
             : distance(cv(x, side, innerPoints(x, side)), cv(x, side)) / chordOf(x).length();
}

void zs_msf_xse_cv_set_ratio(zs_msf_xsection* x, int side, double ratio) {
  const double present = zs_msf_xse_cv_ratio(x, side);
  // Scaling about the contact keeps the directions of the arms: from 0.25 to 0.3 each arm grows by
  // 1.2. The sides share no point, since of the three inner points of degree 4 side 0 has two and
  // side 1 has one.
  for (int k = 1; k <= innerPoints(x, side) && present > NQ_tol_mach10; ++k)
    store(cv(x, side) + ratio / present * (cv(x, side, k) - cv(x, side)), x->point(side, k));
}

}  // namespace

std::optional<WallPoint> footOnWall(const zs_msf_header* header, int wall, const Vector& P,
                                    double max_dist) {
  WallPoint foot;
  Triple point(P);
  // When this fails, `point` has become the projection onto the rail's tangent, and the general
  // search below starts from there and not from P.
  if (wall == 0 && header->cenRail && header->chordType == kSymmetricRail &&
      zs_msf_pt_to_cenRail_wall(Triple(P), header, point, &foot.entry, foot.uv))
    return foot;
  if (zs_msf_pt_to_multiSrf(header, wall, point, NQ_tol_dist, max_dist, 0, &foot.entry, foot.uv))
    return foot;
  return std::nullopt;
}

double departureOver(double length, const zs_msf_header* header) {
  constexpr double kFitted = 10;  // of the fillet itself, in tolerances
  // With a tolerance of 0.01, a length of 4 allows 2 + 0.1 = 2.1, and a length of 0 still allows
  // 0.1.
  return length / 2 + kFitted * header->dist_tol;
}

bool EndSections::touches(int wall, double u) const {
  return (m_end ? u - m_limits[wall] : m_limits[wall] - u) <= NQ_tol_knot;
}

OwnedSection EndSections::sectionOfPiece(double u) const {
  OwnedSection x(new zs_msf_xsection);
  x->u = u;
  x->deg = zs_msf_srf_iso_u_cvs(m_piece, u, x->ctl) - 1;
  return x->deg > 0 ? std::move(x) : nullptr;
}

// The inner points of that side follow as far as it takes to bring the first into the tangent
// plane; where the fillet only touches the side, they stay.
void EndSections::zs_msf_xse_end_to_wall(zs_msf_xsection* x, int wall) const {
  // Measured from the junction with the fillet, which is the piece's start when it continues the
  // end, and its end otherwise.
  const double length = std::abs(x->u - surfaceDomainOf(m_piece).u.at(!m_end));
  const auto foot = footOnWall(m_header, wall, cv(x, wall), departureOver(length, m_header));
  const auto N = foot ? orientedNormal(foot->entry, foot->uv) : std::nullopt;
  if (!N) return;
  const Vector Q = evalSurface(foot->entry->srf, foot->uv, 0).value_or(SurfacePoint()).P;
  // Only the part along the normal is shifted. If the first inner point is 0.2 above the tangent
  // plane at Q, all inner points of this side go down by 0.2.
  const Vector shift = zs_msf_q_G0_freeform_xsectType_side(wall, m_header->xsectType)
                           ? Vector()
                           : ((Q - cv(x, wall, 1)) * *N) * *N;
  store(Q, x->point(wall));
  for (int k = 1; k <= innerPoints(x, wall); ++k) store(cv(x, wall, k) + shift, x->point(wall, k));
  // beyondBothWalls reads the surface and (u, v) back from here to get the normal at the last
  // contact.
  x->srf(wall) = foot->entry;
  std::ranges::copy(foot->uv, x->uv(wall));
}

OwnedSection EndSections::beyondBothWalls(double u) const {
  const int wall = touches(1, m_limits[0]);  // the one that reaches farther
  // This cannot recurse again, because at its own limit the side still counts as touched.
  const OwnedSection last = zs_msf_xtd_xse_at_u(m_limits[wall]);
  const double uv[] = {m_limits[wall], surfaceDomainOf(m_piece).v.at(wall)};
  const auto edge = evalSurface(m_piece, uv, 1);
  OwnedSection x = sectionOfPiece(u);
  if (!last || !edge || !x) return nullptr;
  const Vector N = orientedNormal(last->srf(wall), last->uv(wall)).value_or(Vector());
  // The whole section moves by one vector, so its shape is kept: with the last contact at u = 12,
  // the section at 15 is moved by three times that vector. The points cut from the piece are all
  // overwritten.
  for (int k = 0; k <= x->deg; ++k)
    store(cv(last.get(), 0, k) + (u - last->u) * across(edge->Su, N), x->point(0, k));
  return x;
}

OwnedSection EndSections::zs_msf_xtd_xse_at_u(double u) const {
  if (!touches(0, u) && !touches(1, u)) return beyondBothWalls(u);
  OwnedSection x = sectionOfPiece(u);
  if (!x) return nullptr;
  // To be measured before the ends move, since that changes both chord and arms. Both sides are
  // reset afterwards, as moving one end alters the chord for the other too.
  const double ratios[] = {zs_msf_xse_cv_ratio(x.get(), 0), zs_msf_xse_cv_ratio(x.get(), 1)};
  for (int wall : {0, 1})
    if (touches(wall, u)) zs_msf_xse_end_to_wall(x.get(), wall);
  for (int side : {0, 1}) zs_msf_xse_cv_set_ratio(x.get(), side, ratios[side]);
  return x;
}

}  // namespace msf
