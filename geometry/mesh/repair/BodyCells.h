#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

namespace krGeom {

// Bodies that cross divide space into cells. Each is told by the bodies that it lies in, wherever
// that is.
//
// A cell is solid if it lies in more bodies than sockets. What stands in a socket, as a bolt does
// in its hole, stays whole, also where the hole is drawn beyond the surface.
class BodyCells {
 public:
  using Windings = std::vector<std::pair<int, int>>;  // of bodies in their order, without zeros

  // The volumes of all bodies; sockets have less than 0.
  explicit BodyCells(std::span<const double> volumes);

  // All cells are found on ways from the first one, whose number is 0. This gives the one that lies
  // in a body once more, or with -1 once less.
  int beside(int cell, int body, int step);
  // Each part of a body's surface: the cell before it, its area, and what lies behind it, up to
  // some point.
  void addPart(int body, int cell, double area, double volume);
  int depthOf(int cell) const { return m_cells[cell].depth; }
  const Windings& windingsOf(int cell) const { return m_cells[cell].windings; }
  bool liesIn(int cell, int body) const;

  // Once all are found: in which bodies the first one lies, and how many others are around them
  // all.
  void placeFirst(const Windings& windings, int numAround);
  // Needs to know how many pieces of a body are left outside a socket, and whether a socket has an
  // end where there is no body.
  void findSolid(const std::function<int(int body, int socket)>& countRests,
                 const std::function<bool(int socket)>& comesOut);
  bool isSolid(int cell) const { return m_cells[cell].isSolid; }
  // Bodies that are inside out, but no sockets, as they lie mostly outside others. While there are
  // any, nothing else is right.
  const std::set<int>& woundWrongly() const { return m_woundWrongly; }
  // Bodies that cross themselves and are inside out behind that, if much of them would be lost.
  std::set<int> findLost() const;

 private:
  struct Cell {
    Windings windings;
    int depth = 0;
    double volume = 0;
    bool isSolid = false;
  };

  bool isSocket(int body) const { return m_volumes[body] < 0; }
  void measureSockets(const std::function<bool(int)>& comesOut);
  std::set<std::pair<int, int>> findStanding() const;
  int findOwner(int socket, const std::function<int(int, int)>& countRests) const;
  void findInserts(int socket, int owner);
  void keepInserts();
  bool isTaken(const Cell& cell, int body, double volume) const;

  std::span<const double> m_volumes;
  std::vector<Cell> m_cells;
  std::map<Windings, int> m_numbers;
  std::unordered_map<std::int64_t, int> m_ways;      // from cells into bodies, or out of them
  std::unordered_map<std::int64_t, double> m_areas;  // of bodies, by the cells before them
  std::map<int, std::vector<int>> m_cellsIn;         // sockets
  std::map<std::pair<int, int>, double> m_common;    // volumes of sockets and bodies
  std::set<std::pair<int, int>> m_inserts;           // sockets and what stands in them
  std::set<int> m_woundWrongly;
};

}  // namespace krGeom
