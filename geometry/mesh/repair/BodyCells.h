#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "geometry/mesh/repair/FoundBodies.h"
#include "geometry/mesh/repair/GrownPieces.h"

namespace krGeom {

// Bodies that cross divide space into cells. Each is told by the bodies that it lies in, wherever
// that is. Of these the last one counts: a cell is solid if that is no tool. What was found in a
// file has no order, and a cell is solid there if it lies in more bodies than cavities. Of these,
// several that cross in one body count once.
class BodyCells {
 public:
  using Windings = std::vector<std::pair<int, int>>;  // of bodies in their order, without zeros

  // Without those found, bodies have an order.
  BodyCells(const GrownPieces& pieces, const FoundBodies* found)
      : m_pieces(pieces), m_found(found), m_cells(1) {
    m_numbers[{}] = 0;
  }

  // All cells are found on ways from the first one, whose number is 0. This gives the one that lies
  // in a body once more, or with -1 once less.
  int beside(int cell, int body, int step);
  const Windings& windingsOf(int cell) const { return m_cells[cell].windings; }
  // Each part of a body's surface: the cell before it, its area, and what lies behind it, up to
  // some point.
  void addPart(int body, int cell, double area, double volume);

  // Once all are found: in which bodies the first one lies.
  void placeFirst(const Windings& windings);
  bool isSolid(int cell) const { return m_cells[cell].isSolid; }
  // Bodies that cross themselves and are the wrong way round behind that, if much would be lost.
  std::set<int> findLost() const;

 private:
  struct Cell {
    Windings windings;
    double volume = 0;
    std::map<int, double> areas;  // of the bodies whose surface it lies before
    bool isSolid = false;
  };
  bool isIn(const std::pair<int, int>& winding) const {
    return (winding.second < 0) == m_pieces[winding.first].isTool();
  }

  bool isSolid(const Windings& windings) const;
  int countHollow(const std::vector<int>& bodies, const std::vector<int>& cavities) const;

  const GrownPieces& m_pieces;
  const FoundBodies* const m_found;
  std::vector<Cell> m_cells;
  std::map<Windings, int> m_numbers;
  std::unordered_map<std::int64_t, int> m_ways;  // from cells into bodies, or out of them
};

}  // namespace krGeom
