#include "geometry/mesh/repair/GrownPieces.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/space/TouchingBoxes.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Range3d;
using krLinear::Vector;

// The place at given distances from several planes through the origin, by least squares.
class PlaceBesidePlanes {
 public:
  void add(const Vector& normal, double distance) {
    for (int i = 0; i < 3; ++i) m_columns[i] += normal * normal[i];
    m_sum += normal * distance;
    m_farthest = std::max(m_farthest, std::abs(distance));
    ++m_numPlanes;
  }
  Vector find() const {
    constexpr double kPull = 1e-4;  // towards the origin, where the planes leave it free
    constexpr double kMost = 4;     // times the largest distance, at sharp corners
    Vector c[3];
    for (int i = 0; i < 3; ++i) c[i] = m_columns[i], c[i][i] += kPull * m_numPlanes;
    const double determinant = c[0] * cross(c[1], c[2]);
    if (!(determinant > 0)) return {};
    const Vector way =
        Vector(m_sum * cross(c[1], c[2]), c[0] * cross(m_sum, c[2]), c[0] * cross(c[1], m_sum)) /
        determinant;
    const double length = way.length(), most = kMost * m_farthest;
    return length > most ? way * (most / length) : way;
  }

 private:
  Vector m_columns[3], m_sum;
  double m_farthest = 0;
  int m_numPlanes = 0;
};

// As seen along a line that is askew to the sides that usual shapes have, so that it runs along z.
Vector askew(const Vector& v) {
  constexpr double kSkewX = 0.313, kSkewY = 0.219;  // for each step along z
  return {v.x - kSkewX * v.z, v.y - kSkewY * v.z, v.z};
}

CompactMesh makeSurface(const CompactMesh& mesh, const MeshPieces& pieces) {
  std::vector<int> numbers(3 * mesh.getNumTriangles(), -1), vertices;
  CompactMesh surface;
  surface.resizeTriangleArray(mesh.getNumTriangles());
  for (int corner = 0; corner < int(numbers.size()); ++corner) {
    int& number = numbers[pieces.fanOf(corner)];
    if (number < 0)
      number = int(vertices.size()), vertices.push_back(mesh.getTrianglesRaw()[corner]);
    surface.getTrianglesRaw()[corner] = number;
  }
  surface.resizeVertexArray(int(vertices.size()));
  for (std::size_t i = 0; i < vertices.size(); ++i)
    surface.getVertices()[i] = mesh.getVertices()[vertices[i]];
  return surface;
}

}  // namespace

GrownPieces::GrownPieces(const CompactMesh& mesh, const MeshPieces& pieces)
    : m_surface(makeSurface(mesh, pieces)), m_pieces(pieces.size()) {
  meshTriAdjTris(m_surface, m_neighbours);
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
    m_pieceOf.append(pieces(t));
    addToPiece(t);
  }
  for (int v = 0; v < m_surface.getNumVertices(); ++v)
    m_places.push_back(m_surface.getVertices()[v].asPoint());
  findBoxes();
  findReaches();
  for (int side = 0; side < 3 * m_surface.getNumTriangles(); ++side) {
    if (isClosedAt(side)) continue;
    m_openSides.push_back(side);
    m_pieces[m_pieceOf[side / 3]].isBody = false;
  }
  Range3d all;
  for (const Piece& piece : m_pieces) all.unite(piece.box);
  // Slits that stay in joints are smaller than both: they have no side to cut, and don't show.
  constexpr double kLeastSteps = 1000 * lengths::kStep, kLeastShare = 5e-4;
  for (Piece& piece : m_pieces) {
    const double thickness = piece.isBody ? std::abs(piece.volume) / piece.area / piece.reach : 0;
    const double width = std::sqrt(piece.area);
    piece.isBody = thickness > lengths::kThinBody;
    piece.isTooThin =
        !piece.isBody && thickness > lengths::kStep &&
        (width > kLeastSteps * piece.reach || width > kLeastShare * (all.max - all.min).length());
  }
}

// What touches has to grow by the same steps.
void GrownPieces::findReaches() {
  std::vector<Range3d> boxes;
  for (const Piece& piece : m_pieces) boxes.push_back(piece.box);
  const std::vector<double> reaches = findTouchingReaches(boxes);
  for (int i = 0; i < size(); ++i) m_pieces[i].reach = reaches[i];
}

void GrownPieces::findBoxes() {
  for (Piece& piece : m_pieces) {
    piece.box.set(m_places[m_surface.getTriangles()[piece.triangles[0]][0]]);
    for (const int t : piece.triangles) {
      for (const int v : m_surface.getTriangles()[t].vertices) piece.box.include(m_places[v]);
    }
    findRuns(piece);
  }
}

// Triangles that follow each other mostly lie together, so few runs are on a line.
void GrownPieces::findRuns(Piece& piece) {
  const double rounding = 1e-9 * reachOf(piece.box);
  piece.runs.clear();
  for (std::size_t i = 0; i < piece.triangles.size(); ++i) {
    if (i % kRun == 0) piece.runs.emplace_back();
    for (const int v : m_surface.getTriangles()[piece.triangles[i]].vertices)
      piece.runs.back().unite(Range3d(Point() + askew(m_places[v] - Point())));
  }
  for (Range3d& run : piece.runs) run = grown(run, rounding);
}

void GrownPieces::addToPiece(int t) {
  Piece& piece = m_pieces[m_pieceOf[t]];
  piece.triangles.push_back(t);
  const auto corner = [&](int t, int i) {
    return m_surface.getVertices()[m_surface.getTriangles()[t][i]].asPoint();
  };
  const Point first = corner(piece.triangles[0], 0);
  const Vector twiceArea = cross(corner(t, 1) - corner(t, 0), corner(t, 2) - corner(t, 0));
  piece.area += twiceArea.length() / 2;
  piece.volume += (corner(t, 0) - first) * twiceArea / 6;
}

// Whether just one neighbour goes on there, wound alike.
bool GrownPieces::isClosedAt(int side) const {
  const int t = side / 3;
  const int from = m_surface.getTriangles()[t][side % 3];
  const int to = m_surface.getTriangles()[t][nextCorner(side % 3)];
  int numAlike = 0, numOthers = 0;
  for (const int other : std::span(m_neighbours.triIndices(t), m_neighbours.numTris(t))) {
    const MeshTriangle& corners = m_surface.getTriangles()[other];
    numAlike += findDirectedEdge(corners, to, from) >= 0;
    numOthers += findDirectedEdge(corners, from, to) >= 0;
  }
  return numAlike == 1 && numOthers == 0;
}

void GrownPieces::findScraps(const MeshPieces& pieces) {
  constexpr double kNarrow = 1e-3;  // for the length of the edge; corners in files are rounded
  const auto length2Of = [this](int side) {
    const MeshTriangle& corners = m_surface.getTriangles()[side / 3];
    return distance2(m_places[corners[side % 3]], m_places[corners[nextCorner(side % 3)]]);
  };
  std::vector<double> most(size());  // of their areas
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
    const double longest2 =
        std::max({length2Of(3 * t), length2Of(3 * t + 1), length2Of(3 * t + 2)});
    most[m_pieceOf[t]] += lengths::kSame * m_pieces[m_pieceOf[t]].reach * std::sqrt(longest2);
  }
  std::vector<bool> isLeaf(size(), true);
  for (int edge = 0; edge < pieces.numEdges(); ++edge) {
    const std::span<const int> sides = pieces.sidesAt(edge);
    const auto isOpen = [&](int side) { return pieces.isOpen(side); };
    if (sides.size() == 1) isLeaf[m_pieceOf[sides[0] / 3]] = false;
    if (std::ranges::all_of(sides, isOpen)) continue;
    for (const int side : sides)
      if (isOpen(side)) most[m_pieceOf[side / 3]] += kNarrow * length2Of(side);
  }
  for (int i = 0; i < size(); ++i)
    m_pieces[i].isScrap = isLeaf[i] && !m_pieces[i].isBody && m_pieces[i].area <= most[i];
}

void GrownPieces::sort(const std::vector<int>& order) {
  std::vector<Piece> pieces;
  for (const int i : order) {
    for (const int t : m_pieces[i].triangles) m_pieceOf[t] = int(pieces.size());
    pieces.push_back(std::move(m_pieces[i]));
  }
  m_pieces.swap(pieces);
}

// Each vertex also moves a little by itself, lest the triangles of one flat side seem to cross.
void GrownPieces::grow(const std::vector<double>& shares, double noise) {
  constexpr double kOwnShare = 1e-4;  // far above what doubles tell
  double farthest = 1;
  for (const double share : shares) farthest = std::max(farthest, std::abs(share));
  const BitVector border = meshBorderEdges(m_surface, m_neighbours);
  std::vector<PlaceBesidePlanes> planes(m_surface.getNumVertices());
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = m_surface.getTriangles()[t];
    const auto corner = [&](int i) { return m_surface.getVertices()[triangle[i]].asPoint(); };
    const Normal normal = triNormal(corner(0), corner(1), corner(2), false);
    if (!normal.isValid()) continue;
    for (int i = 0; i < 3; ++i) {
      planes[triangle[i]].add(normal, shares[m_pieceOf[t]]);
      if (!border.isBitSet(3 * t + i)) continue;
      const Normal inwards(cross(normal, corner(nextCorner(i)) - corner(i)));
      for (const int v : {triangle[i], triangle[nextCorner(i)]}) planes[v].add(inwards, farthest);
    }
  }
  std::vector<double> steps(planes.size());
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
    for (const int v : m_surface.getTriangles()[t].vertices)
      steps[v] = lengths::kGrowth * m_pieces[m_pieceOf[t]].reach;
  }
  const auto next = [this] { return m_random() / 2147483648.0 - 1; };
  m_places.clear();
  for (std::size_t v = 0; v < planes.size(); ++v) {
    const double x = next(), y = next();
    m_places.push_back(m_surface.getVertices()[v].asPoint() +
                       (planes[v].find() + Vector(x, y, next()) * (kOwnShare * noise)) * steps[v]);
  }
  findBoxes();
}

// A line from there leaves the piece that much more often than it enters it.
int GrownPieces::windingOf(int piece, const Point& p, int before) const {
  const std::span<const int> triangles = m_pieces[piece].triangles;
  const std::vector<Range3d>& runs = m_pieces[piece].runs;
  const Vector from = askew(p - Point());
  int winding = 0;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    if (from.x < runs[i].min.x || from.x > runs[i].max.x || from.y < runs[i].min.y ||
        from.y > runs[i].max.y || from.z > runs[i].max.z)
      continue;
    for (const int t : triangles.subspan(i * kRun, std::min(kRun, triangles.size() - i * kRun)))
      winding += passesOut(t, p, t == before);
  }
  return winding;
}

// 1 if the line from there leaves the piece in that triangle, -1 if it enters it, else 0.
int GrownPieces::passesOut(int t, const Point& p, bool isBefore) const {
  const auto at = [&](int i) { return askew(m_places[m_surface.getTriangles()[t][i]] - p); };
  const Vector a = at(0), b = at(1), c = at(2);
  const double first = b.x * c.y - b.y * c.x, second = c.x * a.y - c.y * a.x,
               third = a.x * b.y - a.y * b.x, sum = first + second + third;
  if (isBefore) return sum < 0 ? -1 : 0;  // the line begins behind it
  const bool isPassed = (first > 0) == (second > 0) && (second > 0) == (third > 0) &&
                        (first * a.z + second * b.z + third * c.z) * sum > 0;
  return !isPassed ? 0 : sum > 0 ? 1 : -1;
}

}  // namespace krGeom
