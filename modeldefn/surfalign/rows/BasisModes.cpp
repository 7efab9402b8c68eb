/*
 * Finds where each basis function of a spline peaks and keeps the function values there, so that
 * BasisModes can evaluate a control polygon at the modes and pull it towards targets without the
 * spline. Functions does the evaluation and the search, with weights where there are any. The
 * calls for surfaces work on a curve through the middle of the other direction. The range
 * functions answer the reverse question, which control points count at a parameter.
 */
#include "modeldefn/surfalign/rows/BasisModes.h"

// A polynomial basis function has one maximum, near its control point's place on a line, so its
// largest sample is found by climbing from there; with weights all samples are looked at.

using namespace surfalign;

namespace {

constexpr int kSteps = 100;  // over the support of a function

// The basis functions of a spline, with its weights.
class Functions {
 public:
  explicit Functions(const nq_spline* spline) : m_basis(spline), m_values(spline->deg + 1) {
    for (const nq_cnd* node = spline->first; spline->rat && node; node = node->next)
      m_weights.push_back(node->crd[spline->dim]);
  }

  // Evaluates those that count at t and returns the index of the first.
  int evaluate(double t) {
    const int first = m_basis.evaluate(t, 0, m_values.data());
    if (m_weights.empty()) return first;
    double sum = 0;
    // Each value is multiplied by its weight in place while the sum is formed. Values 0.5 and 0.5
    // with weights 1 and 3 become 0.5 and 1.5, then 0.25 and 0.75.
    for (size_t i = 0; i < m_values.size(); ++i) sum += m_values[i] *= m_weights[first + i];
    for (double& value : m_values) value /= sum;
    return first;
  }
  const std::vector<double>& values() const { return m_values; }

  double value(int k, double t) {
    const int i = k - evaluate(t);
    return i >= 0 && i < int(m_values.size()) ? m_values[i] : 0;
  }

  double mode(int k) {
    // Function k lives from knot k - degree to knot k + 1, cut off at the ends of the domain: with
    // degree 3, function 1 reaches from knot 0 to knot 2.
    const Interval support{m_basis.knot(std::max(k - m_basis.degree(), 0)),
                           m_basis.knot(std::min(k + 1, m_basis.spans()))};
    const auto sample = [&](int step) { return value(k, support.at(step, kSteps)); };
    int best = 0;
    if (m_weights.empty()) {
      best = std::clamp(int(kSteps * support.fractionOf(m_basis.greville(k))), 0, kSteps);
      double height = sample(best);
      for (int way : {1, -1})
        for (int next = best + way; next >= 0 && next <= kSteps; next += way) {
          const double there = sample(next);
          if (there < height || (there == height && way > 0)) break;  // of equals the first counts
          best = next, height = there;
        }
    } else {
      for (int step = 1; step <= kSteps; ++step)
        if (sample(step) > sample(best)) best = step;
    }
    return support.at(best, kSteps);
  }

 private:
  krNQ::SplineBasis m_basis;
  std::vector<double> m_weights, m_values;
};

// A null surface gives an empty spline, which the functions it is passed to turn away.
OwnedSpline middleCurve(const nq_surface* srf, int dir) {
  if (!srf) return {};
  return OwnedSpline(nq_bs_srf_u_v(1 - dir, domainOf(srf, 1 - dir).at(0.5), srf, nullptr));
}

}  // namespace

BasisModes::BasisModes(const nq_spline* spline) : m_width(spline->deg + 1) {
  Functions functions(spline);
  for (int k = 0; k < pointCount(spline); ++k) {
    const double t = m_parameters.emplace_back(functions.mode(k));
    // The search leaves the values of its last sample behind, so they are evaluated again at the
    // mode. A function is above 0 at its peak, so k lies within the values that begin at `first`.
    const int first = m_first.emplace_back(functions.evaluate(t));
    m_values.push_back(functions.values()[k - first]);
    m_functions.insert(m_functions.end(), functions.values().begin(), functions.values().end());
  }
}

Vec BasisModes::pointAt(int k, std::span<const Vec> polygon) const {
  Vec point;
  for (int i = 0; i < m_width; ++i) point += m_functions[k * m_width + i] * polygon[m_first[k] + i];
  return point;
}

void BasisModes::pull(std::vector<Vec>& polygon, const Miss& miss) const {
  // The misses are all taken from the polygon as it was, so the result does not depend on the
  // order of the points.
  const std::vector<Vec> before = polygon;
  // With value 0.5 and a miss of 0.2 the control point moves by 0.2, which moves the curve by 0.1
  // there, half the miss.
  for (int k = 1; k < size() - 1; ++k) polygon[k] += 0.5 / value(k) * miss(k, pointAt(k, before));
}

void zs_get_basis_fn_modes(const nq_spline* bs, double* params, double* values) {
  if (!bs) return;
  const BasisModes modes(bs);
  for (int k = 0; k < modes.size(); ++k) {
    params[k] = modes.parameter(k);
    values[k] = modes.value(k);
  }
}

void zs_get_srf_u_basis_fn_modes(const nq_surface* srf, double* params, double* values) {
  zs_get_basis_fn_modes(middleCurve(srf, 0), params, values);
}

void zs_get_srf_v_basis_fn_modes(const nq_surface* srf, double* params, double* values) {
  zs_get_basis_fn_modes(middleCurve(srf, 1), params, values);
}

int nq_bs_CV_range_for_t(double t, const nq_spline* bs, int* first, int* last) {
  *first = *last = -1;
  if (!bs || !bs->first || std::isnan(t) || !(domainOf(bs).length() > 0)) return -1;
  // Just beside a knot, a function that begins or ends there still has a tiny value; on the knot
  // it is 0 and does not count.
  for (double knot : breaksOf(bs))
    if (std::abs(t - knot) < NQ_tol_knot) t = knot;
  std::vector<double> values(bs->deg + 1);
  const int start = krNQ::SplineBasis(bs).evaluate(t, 0, values.data());
  const double noise = bs->deg * std::max(1.0, domainOf(bs).length()) * NQ_tol_mach10;
  for (int i = 0; i <= bs->deg; ++i) {
    if (values[i] <= noise) continue;
    *last = start + i;
    if (*first < 0) *first = *last;
  }
  return 0;
}

int nq_srf_CV_range_for_u(double u, const nq_surface* srf, int* first, int* last) {
  return nq_bs_CV_range_for_t(u, middleCurve(srf, 0), first, last);
}

int nq_srf_CV_range_for_v(double v, const nq_surface* srf, int* first, int* last) {
  return nq_bs_CV_range_for_t(v, middleCurve(srf, 1), first, last);
}
