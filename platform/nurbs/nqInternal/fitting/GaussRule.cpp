#include "nqInternal/fitting/GaussRule.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <numbers>

namespace nqi {
namespace {

GaussRule compute(int k) {
  GaussRule rule{std::vector<double>(k), std::vector<double>(k)};
  for (int i = 0; i < k; ++i) {
    // Newton on the Legendre polynomial from a close first guess.
    double x = -std::cos(std::numbers::pi * (i + 0.75) / (k + 0.5)), slope = 1;
    for (int step = 0; step < 10; ++step) {
      double before = 1, value = x;
      for (int n = 2; n <= k; ++n) {
        const double next = ((2 * n - 1) * x * value - (n - 1) * before) / n;
        before = value;
        value = next;
      }
      slope = k * (x * value - before) / (x * x - 1);
      x -= value / slope;
    }
    rule.x[i] = 0.5 * (1 + x);
    rule.w[i] = 1 / ((1 - x * x) * slope * slope);
  }
  return rule;
}

}  // namespace

const GaussRule& gaussRule(int k) {
  static std::array<GaussRule, 65> rules;
  static std::array<std::once_flag, 65> ready;
  k = std::clamp(k, 1, 64);
  std::call_once(ready[k], [k] { rules[k] = compute(k); });
  return rules[k];
}

}  // namespace nqi
