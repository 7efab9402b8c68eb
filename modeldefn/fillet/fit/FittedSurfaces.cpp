/*
 * Walks the ring of surfaces of a finished fillet to extract their edges, find the nearest place
 * on these, measure them and attach pieces at either end. An edge is the curve at the start or end
 * of v, so its own parameter serves as u on the surface. A list of edges holds one curve per
 * surface in ring order, and the search for the nearest place relies on that pairing.
 */
#include "modeldefn/fillet/fit/FittedSurfaces.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace {

double edgeParameter(const nq_surface* srf, int side) {
  return nqv::surfaceDomainOf(srf).v.at(side != 0);
}

}  // namespace

nq_crvl* zs_msf_get_filSrf_rail(int side, const nq_srfl* filSrf) {
  nq_crvl* rails = nullptr;
  for (const nq_srfs* member : nqi::Ring(filSrf ? filSrf->first : nullptr)) {
    nq_curve* rail = nq_crv_bs(nq_bs_srf_v(edgeParameter(member->srf, side), member->srf, nullptr));
    if (rails)
      nq_crvl_app_crv(rails, rail);
    else
      rails = nq_bld_crvl(rail);
  }
  return rails;
}

int zs_msf_clspt_to_filSrf_rail(int side, const nq_crvl* rails0, const nq_crvl* rails1,
                                const nq_srfl* filSrf, const double* P, double* uv,
                                nq_surface** srf) {
  *srf = nullptr;
  const nq_crvl* rails = side ? rails1 : rails0;
  if (!rails || !filSrf || !filSrf->first) return 0;
  const nq_srfs* member = filSrf->first;
  // Means nothing until *srf is set: the first rail that yields a point is taken whatever its
  // distance.
  double best = 0;
  for (const nq_crvs* rail : nqi::Ring(rails->first)) {
    double t = 0, Q[3];
    if (rma_clspt_crv(rail->crv, P, 0, &t) == 0 && nq_eval1_0(t, rail->crv, Q) == 0 &&
        (!*srf || nq_v_dist(P, Q, 3) < best)) {
      best = nq_v_dist(P, Q, 3);
      *srf = member->srf;
      uv[0] = t;
      uv[1] = edgeParameter(member->srf, side);
    }
    // Steps on even when the rail gave no point, since curve and surface are paired only by their
    // position.
    member = member->next;
  }
  return 0;
}

int zs_msf_get_max_filSrf_nu_count(const nq_srfl* filSrf) {
  int most = 0;
  for (const nq_srfs* member : nqi::Ring(filSrf ? filSrf->first : nullptr))
    if (member->srf) most = std::max(most, member->srf->nsu);
  return most;
}

namespace msf {

std::vector<double> distinctKnotsInU(const nq_surface* srf) {
  std::vector<double> knots{*srf->first->ku};
  const nq_snd* node = srf->first;
  // Compares the pointers, not the values, so neighbours that share a knot add it once.
  for (int i = 0; i < srf->nsu; ++i, node = node->nu)
    if (node->nu->ku != node->ku) knots.push_back(*node->nu->ku);
  return knots;
}

nq_snd* lastColumn(const nq_surface* srf) {
  nq_snd* node = srf->first;
  while (node->nu) node = node->nu;
  return node;
}

double lengthOf(const nq_surface* srf) {
  double length, width;
  zs_msf_get_srf_len(srf, &length, &width);
  return length;
}

double widthOf(const nq_surface* srf) {
  double length, width;
  zs_msf_get_srf_len(srf, &length, &width);
  return width;
}

double lengthOf(const nq_srfl* list) {
  double length = 0;
  for (const nq_srfs* member : nqi::Ring(list->first)) length += lengthOf(member->srf);
  return length;
}

void addAtEnd(int end, nq_srfl* list, nq_surface* piece) {
  nq_srfl_app_srf(list, piece);
  // In a ring the appended piece already stands just before the first, so stepping back makes it
  // the head: A, B and then C become C, A, B.
  if (!end) list->first = list->first->prev;
}

bool mergeAtEnd(int end, nq_surface** srf, nq_surface* piece) {
  krNQ::OwnedSurface other(piece);
  if (*srf && end) return nq_srf_mrg_u(srf, other.address()) == 0;
  // Here the piece comes first in u, so *srf is merged onto it and the result takes its place.
  if (*srf && nq_srf_mrg_u(other.address(), srf) != 0) return false;
  *srf = other.release();
  return true;
}

}  // namespace msf
