#include "geometry/mesh/repair/BodyCells.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace krGeom {
namespace {

constexpr double kHardly = 1e-3;  // of a volume

std::int64_t keyOf(int cell, int body) { return (std::int64_t(cell) << 32) | std::uint32_t(body); }

void addTo(BodyCells::Windings& windings, int body, int step) {
  const auto at = std::ranges::lower_bound(windings, body, {}, &std::pair<int, int>::first);
  if (at == windings.end() || at->first != body)
    windings.insert(at, {body, step});
  else if ((at->second += step) == 0)
    windings.erase(at);
}

}  // namespace

BodyCells::BodyCells(std::span<const double> volumes) : m_volumes(volumes), m_cells(1) {
  m_numbers[{}] = 0;
}

int BodyCells::beside(int cell, int body, int step) {
  const auto [way, isNew] = m_ways.try_emplace(keyOf(cell, step * (body + 1)), 0);
  if (!isNew) return way->second;
  Windings windings = m_cells[cell].windings;
  addTo(windings, body, step);
  const auto [known, isFirst] = m_numbers.try_emplace(windings, int(m_cells.size()));
  if (isFirst) m_cells.push_back({windings, m_cells[cell].depth + step});
  return way->second = known->second;
}

void BodyCells::addPart(int body, int cell, double area, double volume) {
  m_areas[keyOf(cell, body)] += area;
  m_cells[cell].volume -= volume;
  m_cells[beside(cell, body, 1)].volume += volume;
}

void BodyCells::placeFirst(const Windings& windings, int numAround) {
  for (Cell& cell : m_cells) {
    cell.depth += numAround;
    for (const auto& [body, winding] : windings) {
      addTo(cell.windings, body, winding);
      cell.depth += winding;
    }
  }
}

bool BodyCells::liesIn(int cell, int body) const {
  const Windings& windings = m_cells[cell].windings;
  return std::ranges::binary_search(windings, body, {}, &std::pair<int, int>::first);
}

// Where there is less than nothing without a socket.
std::set<int> BodyCells::findLost() const {
  if (!m_woundWrongly.empty()) return {};
  double kept = 0, lost = 0;
  std::set<int> bodies;
  for (const Cell& cell : m_cells) {
    const auto isIn = [this](const auto& winding) { return isSocket(winding.first); };
    if (cell.isSolid) kept += cell.volume;
    if (cell.depth >= 0 || std::ranges::any_of(cell.windings, isIn)) continue;
    lost += std::abs(cell.volume);
    for (const auto& [body, winding] : cell.windings)
      if (winding < 0) bodies.insert(body);
  }
  return lost > kHardly * std::abs(kept) ? bodies : std::set<int>();
}

void BodyCells::findSolid(const std::function<int(int, int)>& countRests,
                          const std::function<bool(int)>& comesOut) {
  for (Cell& cell : m_cells) cell.isSolid = cell.depth > 0;
  measureSockets(comesOut);
  if (!m_woundWrongly.empty()) return;
  std::vector<int> sockets;
  for (const auto& [socket, cells] : m_cellsIn) sockets.push_back(socket);
  std::ranges::stable_sort(sockets, {}, [this](int i) { return m_volumes[i]; });  // largest first
  for (const int socket : sockets) {
    if (const int owner = findOwner(socket, countRests); owner >= 0) findInserts(socket, owner);
  }
  keepInserts();
}

// If that is more than rounding leaves between sides that are flush.
void BodyCells::keepInserts() {
  std::vector<Cell*> found;
  double gained = 0, sockets = 0;
  for (Cell& cell : m_cells) {
    const auto isWhole = [&](const auto& winding) {
      return !isSocket(winding.first) && winding.second > 0 && !isTaken(cell, winding.first, 0);
    };
    if (cell.isSolid || std::ranges::none_of(cell.windings, isWhole)) continue;
    found.push_back(&cell);
    gained += cell.volume;
  }
  for (const auto& [socket, cells] : m_cellsIn) sockets -= m_volumes[socket];
  if (gained <= kHardly * sockets) return;
  for (Cell* cell : found) cell->isSolid = true;
}

// A socket takes away from what it lies in. That is nothing that stands in it: else a thin hollow
// part that is inside out would be a socket in its own cavity. A hole may go on through other
// sockets if it comes out at an end; a rib across a cavity doesn't.
void BodyCells::measureSockets(const std::function<bool(int)>& comesOut) {
  constexpr double kMostOutside = 0.49;  // what is half sunk in was wound wrongly
  for (int i = 0; i < int(m_cells.size()); ++i) {
    for (const auto& [socket, times] : m_cells[i].windings) {
      if (!isSocket(socket)) continue;
      m_cellsIn[socket].push_back(i);
      for (const auto& [body, winding] : m_cells[i].windings)
        m_common[{socket, body}] += m_cells[i].volume;
    }
  }
  if (m_cellsIn.empty()) return;
  const std::set<std::pair<int, int>> standing = findStanding();
  for (const auto& [socket, cells] : m_cellsIn) {
    double outside = 0, beyond = 0;
    for (const int i : cells) {
      int depth = m_cells[i].depth, others = 0;
      for (const auto& [body, winding] : m_cells[i].windings) {
        if (standing.contains({socket, body}))
          depth -= winding;
        else if (isSocket(body) && body != socket)
          others += winding;
      }
      if (depth < 0) outside += m_cells[i].volume;
      if (depth < others) beyond += m_cells[i].volume;
    }
    const double most = kMostOutside * -m_volumes[socket];
    if (outside > most && (beyond > most || !comesOut(socket))) m_woundWrongly.insert(socket);
  }
}

// Sockets and smaller bodies that have nearly all of their surface in them. Of what is cut off,
// some is left outside.
std::set<std::pair<int, int>> BodyCells::findStanding() const {
  constexpr double kLeastWithin = 0.9;  // of the surface
  std::map<int, double> areas;
  std::map<std::pair<int, int>, double> within;
  for (const auto& [place, area] : m_areas) {
    const int cell = int(place >> 32), body = int(place);
    areas[body] += area;
    for (const auto& [socket, winding] : m_cells[cell].windings) {
      if (isSocket(socket) && std::abs(m_volumes[body]) < -m_volumes[socket])
        within[{socket, body}] += area;
    }
  }
  std::set<std::pair<int, int>> standing;
  for (const auto& [pair, area] : within)
    if (area > kLeastWithin * areas[pair.second]) standing.insert(pair);
  return standing;
}

// Whether a socket takes the body away there. Only those with less than the given volume count, so
// the larger ones.
bool BodyCells::isTaken(const Cell& cell, int body, double volume) const {
  return std::ranges::any_of(cell.windings, [&](const auto& winding) {
    const int socket = winding.first;
    return isSocket(socket) && m_volumes[socket] < volume && !m_inserts.contains({socket, body});
  });
}

// The body that it was drawn for: the one that is left in the fewest pieces, as holes go through
// wheels, but cut their axles in two; then the largest.
int BodyCells::findOwner(int socket, const std::function<int(int, int)>& countRests) const {
  std::map<int, double> volumes;  // in the socket
  for (const int i : m_cellsIn.at(socket)) {
    for (const auto& [body, winding] : m_cells[i].windings) {
      if (!isSocket(body) && !isTaken(m_cells[i], body, m_volumes[socket]))
        volumes[body] += m_cells[i].volume;
    }
  }
  std::erase_if(volumes, [&](const auto& v) { return v.second < kHardly * -m_volumes[socket]; });
  if (volumes.size() < 2) return volumes.empty() ? -1 : volumes.begin()->first;
  int owner = -1;
  std::pair<int, double> least;
  for (const auto& [body, volume] : volumes) {
    const std::pair<int, double> rank(countRests(body, socket), -m_volumes[body]);
    if (owner < 0 || rank < least) owner = body, least = rank;
  }
  return owner;
}

// Bodies of which the socket would take away mostly what lies in the owner, too.
void BodyCells::findInserts(int socket, int owner) {
  std::map<int, double> volumes;
  for (const int i : m_cellsIn.at(socket)) {
    if (!liesIn(i, owner)) continue;
    for (const auto& [body, winding] : m_cells[i].windings) {
      if (!isSocket(body) && body != owner) volumes[body] += m_cells[i].volume;
    }
  }
  for (const auto& [body, volume] : volumes) {
    if (volume > m_common[{socket, body}] / 2) m_inserts.insert({socket, body});
  }
}

}  // namespace krGeom
