#include "modeldefn/curves/parameters.h"

#include <cmath>

namespace krModelDefn {

using krLinear::epsilonTol;

namespace {

void adjustClosed(double& low, double& high, const parametric_domain& domain,
                  bool completeDegenerate) {
  const double period = domain.size();
  if (completeDegenerate && std::abs(std::remainder(high - low, period)) < epsilonTol)
    high = low + period;
  if (low > high) high += std::ceil((low - high) / period) * period;
  double periods = 0;
  if (low >= domain.max() - epsilonTol)
    periods = -1 - std::floor((low - domain.max() + epsilonTol) / period);
  else if (high <= domain.min() + epsilonTol)
    periods = 1 + std::floor((domain.min() + epsilonTol - high) / period);
  low += periods * period;
  high += periods * period;
}

void adjustOpen(double& low, double& high, const parametric_domain& domain) {
  if (domain.contains(low, 0) && domain.contains(high, 0)) return;
  low = domain.clamp(low);
  high = domain.clamp(high);
  if (high - low >= epsilonTol) return;
  low = domain.hasLowerBound() ? domain.min() : domain.max() - 1;
  high = domain.hasUpperBound() ? domain.max() : domain.min() + 1;
}

bool hasPeriod(const parametric_domain& domain) { return domain.isClosed() && domain.size() > 0; }

}  // namespace

double degrees_of(double x, double y) {
  if (std::abs(x) < epsilonTol && std::abs(y) < epsilonTol) return 0;
  const double angle = std::atan2(y, x) / kRadiansPerDegree;
  return angle < 0 ? std::fmod(angle + 360, 360) : angle;
}

void adjust_trim_parameters(double& t1, double& t2, bool& sense, const parametric_domain& domain,
                            bool completeDegenerate) {
  if (!hasPeriod(domain)) sense = t2 >= t1;
  double &low = sense ? t1 : t2, &high = sense ? t2 : t1;
  if (hasPeriod(domain))
    adjustClosed(low, high, domain, completeDegenerate);
  else
    adjustOpen(low, high, domain);
}

double adjust_projection_in_closed_domain(double t, const parametric_domain& domain,
                                          double reference) {
  if (!hasPeriod(domain)) return t;
  const double periods = (reference - t) / domain.size();
  return t +
         std::copysign(std::ceil(std::abs(periods) - 0.5), periods) * domain.size();  // ties stay
}

double convert_basis_param_to_trim(double u, double origin, double end,
                                   const parametric_domain& domain, bool sense) {
  if (hasPeriod(domain)) {
    const auto [low, high] = std::minmax(origin, end);
    const double period = domain.size();
    if (domain.min() > low && u > high && u - period >= low)
      u -= period;
    else if (high > domain.max() && u < low && u + period <= high)
      u += period;
  }
  return sense ? u - origin : origin - u;
}

bool is_surface_edge_line_ccw(const double* from, int fromSides, const double* to, int toSides) {
  switch (fromSides & toSides) {
    case 1:
      return to[1] <= from[1];
    case 2:
      return to[1] >= from[1];
    case 4:
      return to[0] >= from[0];
    case 8:
      return to[0] <= from[0];
    default:
      return false;
  }
}

}  // namespace krModelDefn
