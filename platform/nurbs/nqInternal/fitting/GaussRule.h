#pragma once

#include <vector>

namespace nqi {

// Gauss-Legendre rule on [0, 1]: exact for polynomials of degree 2 k - 1; the weights add up to 1.
struct GaussRule {
  std::vector<double> x, w;
};
const GaussRule& gaussRule(int k);  // 1 to 64; kept for the life of the program

}  // namespace nqi
