#include "modeldefn/fillet/fit/SectionSolve.h"

#include "modeldefn/fillet/fit/FitEstimates.h"
#include "nq/nq_fit.h"

using msf::FitSections;
using msf::SolveRequest;

namespace {

// While it lives, the spline shows only `dim` of its coordinates.
class BlockView {
 public:
  BlockView(nq_spline* S, int offset, int dim) : m_spline(S), m_offset(offset), m_dim(S->dim) {
    shift(offset, dim);
  }
  ~BlockView() { shift(-m_offset, m_dim); }
  BlockView(const BlockView&) = delete;
  BlockView& operator=(const BlockView&) = delete;

 private:
  void shift(int by, int dim) {
    for (nq_cnd* node = m_spline->first; node; node = node->next) node->crd += by;
    m_spline->dim = dim;
  }

  nq_spline* m_spline;
  int m_offset, m_dim;
};

// Fairing pulls a curve towards its centre of curvature by an amount that grows with the square
// of its speed. It is kept to what it is at unit speed over a unit interval, or a long fillet over
// a short interval, or any in metres, could never come within its tolerance.
double fairingShare(const SolveRequest& request, const FitSections& sections) {
  double length = 0;
  for (int i = request.first; i < request.last; ++i)
    length += zs_msf_fit_xse_dist(sections.vectors[i], sections.vectors[i + 1], sections.nd);
  const double range = sections.u[request.last] - sections.u[request.first];
  const double share = std::min({1.0, range, range / length});
  return share * share;
}

// Solves `dim` coordinates from `offset` on. 0 when done.
int zs_msf_fit_lsq(const SolveRequest& request, const FitSections& sections, nq_spline* S,
                   int offset, int dim, bool withTangents) {
  std::vector<double*> points;
  std::vector<double> u;
  for (int i = request.first; i <= request.last; ++i) {
    if (sections.side_flags[i] == msf::kNoSide && i != request.first && i != request.last) continue;
    points.push_back(sections.vectors[i] + offset);
    u.push_back(sections.u[i]);
  }
  const auto tangent = [&](int end) {
    return withTangents && request.tangents[end] ? request.tangents[end] + offset : nullptr;
  };
  const double share = fairingShare(request, sections);
  const BlockView view(S, offset, dim);
  return nq_bs_lsq_fit_1(S, int(points.size()), points.data(), u.data(), points.front(), tangent(0),
                         points.back(), tangent(1), share * request.fairing[0],
                         share * share * request.fairing[1]) != 0;
}

// One Newton step of each inner section towards its foot on the spline (Hoschek's parameter
// correction); none at all if their order would change.
void correctParameters(const SolveRequest& request, FitSections& sections, const nq_spline* S) {
  std::vector<double> u(sections.u.begin() + request.first, sections.u.begin() + request.last + 1);
  double P[3 * msf::kMostSectionPoints], D[3 * msf::kMostSectionPoints];
  for (size_t i = 1; i + 1 < u.size(); ++i) {
    nq_eval1_1(u[i], S, P, D);
    const double speed2 = nq_v_dot(D, D, S->dim);
    if (speed2 > NQ_tol_mach10)
      u[i] += nq_v_difdot(sections.vectors[request.first + i], P, D, S->dim) / speed2;
  }
  if (std::ranges::is_sorted(u) && u[u.size() - 2] < u.back())
    std::ranges::copy(u, sections.u.begin() + request.first);
}

}  // namespace

int zs_msf_fit_solve(const SolveRequest& request, FitSections& sections, nq_spline* S) {
  const int nd = sections.nd;
  if (request.held[0] || request.held[1]) {
    const int from = request.held[0] ? 3 : 0, to = request.held[1] ? nd - 3 : nd;
    return from < to ? zs_msf_fit_lsq(request, sections, S, from, to - from, false) : 0;
  }
  if (request.given) return zs_msf_fit_lsq(request, sections, S, 3, 3, S->n + S->deg >= 4);
  if (S->deg >= 2 && request.pass >= 3) correctParameters(request, sections, S);
  return zs_msf_fit_lsq(request, sections, S, 0, nd, true);
}

int zs_msf_fit_fix_end_tan(int nd, nq_spline* S, int end, const double* tangent) {
  if (!tangent || S->deg < 2 || S->n < 2) return 0;
  const nq_cnd* tip = end ? nq_cnd_bs_right(S) : S->first;
  const nq_cnd* arm = end ? tip->prev : tip->next;
  const nq_cnd* next = end ? arm->prev : arm->next;
  const auto ahead = [&](const nq_cnd* node) {
    return (end ? -1 : 1) * nq_v_difdot(node->crd, tip->crd, tangent, nd);
  };
  if (ahead(arm) > 0) return 0;
  if (ahead(next) < 0) return -1;
  nq_V_mid(tip->crd, next->crd, arm->crd, nd);
  return 1;
}
