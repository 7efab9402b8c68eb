#include "geometry/mesh/repair/BodyCells.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace krGeom {
namespace {

void addTo(BodyCells::Windings& windings, int body, int step) {
  const auto at = std::ranges::lower_bound(windings, body, {}, &std::pair<int, int>::first);
  if (at == windings.end() || at->first != body)
    windings.insert(at, {body, step});
  else if ((at->second += step) == 0)
    windings.erase(at);
}

}  // namespace

int BodyCells::beside(int cell, int body, int step) {
  const std::int64_t key = (std::int64_t(cell) << 32) | std::uint32_t(step * (body + 1));
  const auto [way, isNew] = m_ways.try_emplace(key, 0);
  if (!isNew) return way->second;
  Windings windings = m_cells[cell].windings;
  addTo(windings, body, step);
  const auto [known, isFirst] = m_numbers.try_emplace(windings, int(m_cells.size()));
  if (isFirst) m_cells.emplace_back().windings = windings;
  return way->second = known->second;
}

void BodyCells::addPart(int body, int cell, double area, double volume) {
  m_cells[cell].areas[body] += area;
  m_cells[cell].volume -= volume;
  m_cells[beside(cell, body, 1)].volume += volume;
}

void BodyCells::placeFirst(const Windings& windings) {
  for (Cell& cell : m_cells) {
    for (const auto& [body, winding] : windings) addTo(cell.windings, body, winding);
    cell.isSolid = isSolid(cell.windings);
  }
}

bool BodyCells::isSolid(const Windings& windings) const {
  std::vector<int> bodies, cavities;
  int last = -1;
  for (const auto& winding : windings) {
    if (!isIn(winding)) continue;
    last = winding.first;
    (m_pieces[last].isTool() ? cavities : bodies).push_back(last);
  }
  if (!m_found) return last >= 0 && !m_pieces[last].isTool();
  return int(bodies.size()) > countHollow(bodies, cavities);
}

// Each cavity takes away one body in which it mostly lies, or any one if there is none, as where
// two have grown together. So several that cross in one body take away that alone.
int BodyCells::countHollow(const std::vector<int>& bodies, const std::vector<int>& cavities) const {
  std::vector<int> takenBy(bodies.size(), -1);
  std::vector<bool> isTried;
  const std::function<bool(int)> take = [&](int cavity) {
    const auto canHold = [&](int body) {
      return std::ranges::count(m_found->holders[cavity], body) > 0;
    };
    const bool isInOne = std::ranges::any_of(bodies, canHold);
    for (std::size_t i = 0; i < bodies.size(); ++i) {
      if (isTried[i] || (isInOne && !canHold(bodies[i]))) continue;
      isTried[i] = true;
      if (takenBy[i] >= 0 && !take(takenBy[i])) continue;
      takenBy[i] = cavity;
      return true;
    }
    return false;
  };
  return int(std::ranges::count_if(cavities, [&](int cavity) {
    isTried.assign(bodies.size(), false);
    return take(cavity);
  }));
}

// Thin walls whose sides have changed places enclose hardly any volume, but show. What lies in
// other bodies doesn't, nor what is the wrong way round together with its cavity.
std::set<int> BodyCells::findLost() const {
  constexpr double kMostVolume = 1e-3, kMostArea = 2e-2;
  double kept = 0, lost = 0, area = 0, lostArea = 0;
  std::set<int> bodies;
  for (const Cell& cell : m_cells) {
    for (const auto& [body, own] : cell.areas) area += own;
    if (cell.isSolid) kept += cell.volume;
    int depth = 0;  // of what is the wrong way round
    for (const auto& winding : cell.windings) depth += isIn(winding) ? 0 : winding.second;
    if (cell.isSolid || depth >= 0) continue;
    lost += std::abs(cell.volume);
    for (const auto& winding : cell.windings) {
      if (isIn(winding) || winding.second > 0) continue;
      bodies.insert(winding.first);
      if (const auto own = cell.areas.find(winding.first); own != cell.areas.end())
        lostArea += own->second;
    }
  }
  const bool isMuch = lost > kMostVolume * std::abs(kept) || lostArea > kMostArea * area;
  return isMuch ? bodies : std::set<int>();
}

}  // namespace krGeom
