#include "modeldefn/fillet/fit/FittedSurfaces.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace {

double edgeParameter(const nq_surface* srf, int side) {
  return msf::surfaceDomainOf(srf).v.at(side != 0);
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
