#pragma once

#include <random>
#include <vector>

#include "geometry/mesh/repair/MeshPieces.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"

namespace krGeom {

// The pieces of a mesh, which grow by a few steps of a float, so that nothing just touches.
class GrownPieces {
 public:
  struct Piece {
    std::vector<int> triangles;
    krLinear::Range3d box;        // of the places
    double reach = 0;             // of all that touches it, one after the other (FloatLengths)
    double area = 0, volume = 0;  // before it grew; inside out, the volume is below 0
    bool isBody = true;           // or a sheet
    bool isTooThin = false;       // a sheet, but a body if it were nearer to the origin
    bool isScrap = false;         // a sheet that shows nothing, if they were looked for
    std::vector<krLinear::Range3d> runs;  // around the next kRun triangles each, askew

    bool isTool() const { return isBody && volume < 0; }
  };

  GrownPieces(const CompactMesh& mesh, const MeshPieces& pieces);

  // The mesh with one vertex for all corners that hang together there, so that no two pieces share
  // any.
  const CompactMesh& surface() const { return m_surface; }
  int size() const { return int(m_pieces.size()); }
  const Piece& operator[](int piece) const { return m_pieces[piece]; }
  Piece& operator[](int piece) { return m_pieces[piece]; }
  int pieceOf(int triangle) const { return m_pieceOf[triangle]; }
  // The sides 3 t + i at which not just one neighbour goes on, wound alike.
  const std::vector<int>& openSides() const { return m_openSides; }

  void sort(const std::vector<int>& order);  // the piece order[i] gets the number i

  // Leaves that are but lines, or narrow ones along an edge of others. They are left where an edge
  // has a corner in its middle, and the faces on both sides of it are fans from its end.
  void findScraps(const MeshPieces& pieces);

  // Moves the faces of each piece outwards by the given share of a step; what is inside out becomes
  // larger, too, if its share is below 0. So faces that touch pass through each other, also if they
  // lie apart by rounding. Borders draw back by the largest share: sheets stay as they are, so
  // those that only meet there, or end on a body, need no cut. Where all shares differ, no two
  // faces lie in one plane, no corner on an edge, and no four vertices in one plane. Each vertex
  // also moves by chance, by a ten-thousandth of that times the noise, and each time elsewhere.
  void grow(const std::vector<double>& shares, double noise = 1);
  const std::vector<krLinear::Point>& places() const { return m_places; }  // of the vertices

  // How often the piece encloses a point. One that lies on a triangle may be just before that.
  int windingOf(int piece, const krLinear::Point& p, int before = -1) const;

 private:
  void addToPiece(int t);
  void findBoxes();
  void findRuns(Piece& piece);
  void findReaches();
  int passesOut(int t, const krLinear::Point& p, bool isBefore) const;
  bool isClosedAt(int side) const;

  static constexpr std::size_t kRun = 32;

  CompactMesh m_surface;
  MeshTriAdjTris m_neighbours;
  Array<int> m_pieceOf;
  std::vector<int> m_openSides;
  std::vector<Piece> m_pieces;
  std::vector<krLinear::Point> m_places;
  std::mt19937 m_random;
};

}  // namespace krGeom
