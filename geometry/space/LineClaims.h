#pragma once

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

namespace krGeom {

// Parts of a line that are taken, by the numbers where they begin and end. They hardly overlap.
class LineClaims {
 public:
  void take(double from, double to) { m_claims.insert(std::minmax(from, to)); }

  // The largest part between two places that no claim takes; without a length if there is none.
  std::pair<double, double> findFree(double from, double to) const {
    std::pair<double, double> free{from, from};
    const auto offer = [&](double begin, double end) {
      if (end - begin > free.second - free.first) free = {begin, end};
    };
    auto claim = m_claims.upper_bound({from, HUGE_VAL});
    if (claim != m_claims.begin()) --claim;
    for (; claim != m_claims.end() && claim->first < to; ++claim) {
      offer(from, claim->first);
      from = std::max(from, claim->second);
    }
    offer(from, to);
    return free;
  }

 private:
  std::set<std::pair<double, double>> m_claims;
};

}  // namespace krGeom
