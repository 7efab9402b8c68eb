#include <algorithm>
#include <cmath>

#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nqInternal/fitting/PointSystem.h"
#include "nqInternal/splines/SurfaceArrays.h"

namespace {

using nqi::PointSystem;

constexpr double kSmooth = 1e-3;  // of a set's weight for smoothness

// Neighbours in a row lean towards a straight line, measured over the places where the control
// points of a plane lie.
void smooth(PointSystem& system, const nqi::SurfaceArrays& net, int dir, double w) {
  const int m = net.deg[dir], across = net.points(1 - dir);
  std::vector<double> place;
  for (int i = 0; i < net.points(dir); ++i) {
    double sum = 0;
    for (int k = 0; k < m; ++k) sum += net.t[dir][i + k];
    place.push_back(sum / m);
  }
  for (int i = 1; i + 1 < net.points(dir); ++i) {
    const double width = place[i + 1] - place[i - 1];
    if (!(width > 0)) continue;
    const double f = (place[i] - place[i - 1]) / width;
    for (int j = 0; j < across; ++j) {
      const auto index = [&](int k) { return dir == 0 ? k * across + j : j * net.points(dir) + k; };
      system.wish({{{index(i - 1), f - 1}, {index(i), 1}, {index(i + 1), -f}}, {}, {}, {}, w});
    }
  }
}

}  // namespace

int nq_srf_from_psets_uv(int n, nq_ob** sets, const nq_surface* like, const int*,
                         nq_surface** out) {
  if (!out) return -1;
  *out = nullptr;
  if (n < 1 || !sets || !like || !like->first || like->dim != 3) return -1;
  nqi::SurfaceArrays net = nqi::load(like);
  std::fill(net.P.begin(), net.P.end(), 0.0);
  net.rat = 0;
  net.P.resize(size_t(net.points(0)) * net.points(1) * net.dim);
  nq_surface* s = nqi::make(net);

  int status = 0;
  double faint = 0;
  nq_mvls* system = nq_mvls_ob(s, 1, &status);
  nq_mvls_fix(system, &status);
  for (int i = 0; i < n; ++i) {
    auto* set = static_cast<const nq_pset*>(sets[i]);
    if (nq_id_object(set) != NQ_K_PSET || !set->P || !set->uv) status = 1;
    for (int k = 0; status <= 0 && k < set->n; ++k)
      nq_mvls_at_pt_s(system, 0, set->uv + 2 * k, nullptr, set->P + 3 * k, set->w[0], &status);
    if (status <= 0) faint = std::max(faint, kSmooth * set->w[3]);
  }
  if (status <= 0 && faint > 0)
    for (int dir : {0, 1}) smooth(*system->system, net, dir, faint);
  nq_mvls_solve(system, &status);
  nq_mvls_db(&system);
  if (status > 0) {
    nq_delete(&s);
    return status;
  }
  nq_set_formuv(s);
  nq_set_poleuv(s);
  *out = s;
  return 0;
}
