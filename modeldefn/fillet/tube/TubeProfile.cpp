#include "modeldefn/fillet/tube/TubeProfile.h"

#include <limits>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Header.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"

// Least squares through evenly spaced points of the arc, with its ends and end tangents held. A
// polynomial runs round a circle at an uneven pace, so the points' parameters are bent by a cubic
// with one free value c, and a grid search that narrows round by round finds the c with the least
// radial error.

using msf::kDegree;
using nqv::Triple;

namespace {

constexpr int kMostProfilePoints = 16;
constexpr int kSearchRounds = 11, kSearchSteps = 10;
constexpr double kTension = 0.2;  // weight of the first derivative; a fit without it competes

Triple onCircle(double degrees) {
  return Triple({std::cos(degrees * kDegree), std::sin(degrees * kDegree), 0});
}

// The cubic Bezier function with the values 0, c / 2, 1 - c / 2, 1.
double zs_msf_tube_param_map(double c, double t) {
  const double s = 1 - t;
  return 3 * s * t * (s * c / 2 + t * (1 - c / 2)) + t * t * t;
}

// The largest distance from the unit circle at steps + 1 parameters, as far as it is below `bound`.
double zs_msf_tube_profile_err(const nq_spline* profile, int steps, double bound) {
  double error = 0;
  for (int i = 0; i <= steps && error < bound; ++i) {
    double P[3];
    nq_eval1_0(double(i) / steps, profile, P);
    error = std::max(std::abs(1 - nq_v_len(P, 3)), error);
  }
  return error;
}

void zs_msf_bs_copy_cvs(const nq_spline* from, nq_spline* to) {
  const nq_cnd* source = from->first;
  for (nq_cnd* node = to->first; node; node = node->next, source = source->next)
    nq_V_copy(source->crd, node->crd, 3);
}

class ArcFit {
 public:
  explicit ArcFit(const zs_msf_tube_data& tube)
      : m_steps(std::max(16, 2 * (tube.tube_n0 + tube.tube_n1))),
        m_tangents{onCircle(tube.start_angle + 90), onCircle(tube.end_angle + 90)},
        m_t(m_steps + 1),
        m_trial(nq_bld_bs_kn(3, nullptr, nullptr, 0, tube.tube_n0, tube.tube_n1, 0, 0, 0)) {
    nq_bs_chv_ln01(m_trial.get());
    m_best.reset(nq_bs_copy(m_trial.get()));
    const nqv::Interval arc{tube.start_angle, tube.end_angle};
    for (int k = 0; k <= m_steps; ++k) m_targets.push_back(onCircle(arc.at(double(k) / m_steps)));
    for (Triple& target : m_targets) m_points.push_back(target);
  }

  // True when this c gives the best profile so far.
  bool zs_msf_tube_lsq_fit(double c) {
    for (int k = 0; k <= m_steps; ++k) m_t[k] = zs_msf_tube_param_map(c, double(k) / m_steps);
    const double before = m_error;
    for (double tension : {kTension, 0.0}) {
      if (nq_bs_lsq_fit_1(m_trial.get(), m_steps + 1, m_points.data(), m_t.data(), m_points.front(),
                          m_tangents[0], m_points.back(), m_tangents[1], tension, 0) != 0)
        continue;
      const double error = zs_msf_tube_profile_err(m_trial.get(), 2 * m_steps, m_error);
      if (!(error < m_error)) continue;
      m_error = error;
      zs_msf_bs_copy_cvs(m_trial.get(), m_best.get());
    }
    return m_error < before;
  }

  nq_spline* takeBest() {
    nq_set_form_bs_invalid(m_best.get());
    return std::isfinite(m_error) ? m_best.release() : nullptr;
  }

 private:
  int m_steps;
  Triple m_tangents[2];
  std::vector<Triple> m_targets;
  std::vector<double*> m_points;
  std::vector<double> m_t;
  krNQ::Owned<nq_spline> m_trial, m_best;
  double m_error = std::numeric_limits<double>::infinity();
};

nq_spline* zs_msf_tube_fit_profile(const zs_msf_tube_data& tube) {
  ArcFit fit(tube);
  nqv::Interval range{0, 1};
  double best = 0;
  std::vector<double> tried;  // each grid has half of its places in common with the one before
  for (int round = 0; round < kSearchRounds; ++round) {
    for (int i = 0; i <= kSearchSteps; ++i) {
      const double c = range.at(double(i) / kSearchSteps);
      if (!std::ranges::all_of(tried, [&](double old) { return msf::differs(c, old); })) continue;
      tried.push_back(c);
      if (fit.zs_msf_tube_lsq_fit(c)) best = c;
    }
    range = {(range.t0 + best) / 2, (range.t1 + best) / 2};
  }
  return fit.takeBest();
}

double parameterNearest(const nq_spline* profile, double degrees, double otherwise) {
  double t = 0;
  return rma_clspt_crv(profile, onCircle(degrees), 0, &t) == 0 ? t : otherwise;
}

double contactParameter(const zs_msf_tube_data& tube) {
  if (!(std::abs(tube.w1) < NQ_tol_mach10 && std::abs(tube.w0) > 1 - NQ_tol_mach10))
    return msf::kNotTangent;
  const double contact = tube.w0 > 0 ? 0 : 180;
  const double turns = std::ceil((tube.start_angle - contact - NQ_tol_mach10) / 360);
  if (contact + 360 * turns > tube.end_angle + NQ_tol_mach10) return msf::kNotTangent;
  return parameterNearest(tube.tube_crv, contact, msf::kNotTangent);
}

// A large tube would miss its surfaces by the profile's error.
void moveOntoContact(const zs_msf_tube_data& tube) {
  double P[3];
  nq_eval1_0(tube.tube_w, tube.tube_crv, P);
  nq_translate(tube.tube_crv, Triple({(tube.w0 > 0 ? 1 : -1) - P[0], -P[1], 0}));
}

bool fitsIntoSection(const zs_msf_tube_data& tube) {
  return tube.tube_n0 + tube.tube_n1 <= msf::kMostSectionPoints;
}

bool sameRequest(const zs_msf_tube_data& a, const zs_msf_tube_data& b) {
  using msf::differs;
  return !differs(a.w0, b.w0) && !differs(a.w1, b.w1) && !differs(a.start_angle, b.start_angle) &&
         !differs(a.end_angle, b.end_angle) && a.tube_n0 == b.tube_n0 && a.tube_n1 == b.tube_n1;
}

}  // namespace

int zs_msf_update_tube_data(zs_msf_header* header, double w0, double w1, int degree, int spans,
                            double start_angle, double end_angle) {
  if (degree < 1 || spans < 1 || degree > kMostProfilePoints - spans ||
      !std::isfinite(w0 + w1 + start_angle + end_angle))
    return 0;
  const bool ordered = start_angle <= end_angle;
  zs_msf_tube_data tube;
  tube.w0 = std::clamp(w0, -1.0, 1.0);
  tube.w1 = std::clamp(w1, -1.0, 1.0);
  tube.tube_n0 = degree;
  tube.tube_n1 = spans;
  tube.start_angle = ordered ? start_angle : 0;
  tube.end_angle = ordered ? end_angle : 360;
  if (header->tube_data && header->tube_data->tube_crv && sameRequest(*header->tube_data, tube))
    return ordered;

  msf::dropSections(header);
  zs_msf_tube_data_dbl(header);
  tube.tube_crv = zs_msf_tube_fit_profile(tube);
  if (!tube.tube_crv) return 0;
  tube.tube_w = contactParameter(tube);
  if (tube.tangent()) moveOntoContact(tube);
  if (fitsIntoSection(tube)) {
    double* pair = tube.tube_coef;
    for (const nq_cnd* node = tube.tube_crv->first; node; node = node->next, pair += 2)
      nq_V_copy(node->crd, pair, 2);
  }
  header->tube_data = new zs_msf_tube_data(tube);
  return ordered;
}

int zs_msf_tube_v_at_angle(zs_msf_header* header, double angle, double* v) {
  *v = -1;
  const zs_msf_tube_data* tube = header->tube_data;
  if (!tube || !tube->tube_crv) return 0;
  if (fitsIntoSection(*tube)) {  // a longer profile never serves as scratch
    const double* pair = tube->tube_coef;
    for (nq_cnd* node = tube->tube_crv->first; node; node = node->next, pair += 2)
      nqv::store({pair[0], pair[1], 0}, node->crd);
    nq_boxdel(tube->tube_crv);
  }
  *v = parameterNearest(tube->tube_crv, angle, -1);
  return 0;
}
