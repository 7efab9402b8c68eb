#include "modeldefn/fillet/stages/SelfCrossing.h"

#include <span>
#include <vector>

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"

namespace msf {
namespace {

constexpr int kCellsAlong = 60, kCellsAcross = 20;

struct Cell {
  int i, j;           // along and across
  Vector A, B, C, D;  // its corner (i, j), then round
  Vector centre = (A + B + C + D) / 4;
  double radius = std::max(
      {distance(centre, A), distance(centre, B), distance(centre, C), distance(centre, D)});
};

std::vector<Vector> pointsAcross(const nq_srfl* surfaces, int i) {
  const double u = uRangeOf(surfaces).at(double(i) / kCellsAlong);
  const nq_surface* srf = surfaceNearU(u, surfaces);
  const SurfaceDomain domain = surfaceDomainOf(srf);
  std::vector<Vector> points;
  for (int j = 0; j <= kCellsAcross; ++j) {
    const double uv[] = {domain.u.clamp(u), domain.v.at(double(j) / kCellsAcross)};
    points.push_back(evalSurface(srf, uv, 0).value_or(SurfacePoint{}).P);
  }
  return points;
}

std::vector<Cell> cellsOf(const nq_srfl* surfaces) {
  std::vector<Cell> cells;
  cells.reserve(kCellsAlong * kCellsAcross);
  std::vector<Vector> row = pointsAcross(surfaces, 0);
  for (int i = 0; i < kCellsAlong; ++i) {
    const std::vector<Vector> next = pointsAcross(surfaces, i + 1);
    for (int j = 0; j < kCellsAcross; ++j)
      cells.push_back({i, j, row[j], next[j], next[j + 1], row[j + 1]});
    row = next;
  }
  return cells;
}

// Whether a way passes through the triangle ABC, but not near its border, where cells touch, too,
// that lie round a point or at a ring's joint.
bool passes(const Vector& from, const Vector& to, const Vector& A, const Vector& B,
            const Vector& C) {
  constexpr double kInside = 1e-3;
  const Vector N = cross(B - A, C - A);
  const double before = (from - A) * N, behind = (to - A) * N;
  if (!(before * behind < 0)) return false;
  const Vector P = from + before / (before - behind) * (to - from);
  const double least =
      std::min({cross(B - A, P - A) * N, cross(C - B, P - B) * N, cross(A - C, P - C) * N});
  return least > kInside * N.length2();
}

// Whether two edges of cell a pass through cell b. The other two are its neighbours'.
bool edgesPass(const Cell& a, const Cell& b) {
  for (const Vector& end : {a.B, a.D})
    if (passes(a.A, end, b.A, b.B, b.C) || passes(a.A, end, b.A, b.C, b.D)) return true;
  return false;
}

// The direction from the first cell to the one farthest from it.
Vector directionOf(const std::vector<Cell>& cells) {
  Vector longest;
  for (const Cell& cell : cells)
    if (const Vector way = cell.centre - cells[0].centre; way.length2() > longest.length2())
      longest = way;
  return unit(longest);
}

}  // namespace

// Cells are compared in their order along one direction: a cell meets only those that begin before
// it ends.
bool crossThemselves(const nq_srfl* surfaces) {
  if (!surfaces) return false;
  std::vector<Cell> cells = cellsOf(surfaces);
  const Vector direction = directionOf(cells);
  const auto start = [&](const Cell& cell) { return cell.centre * direction - cell.radius; };
  std::ranges::sort(cells, {}, start);
  for (size_t k = 0; k < cells.size(); ++k)
    for (const Cell& b : std::span(cells).subspan(k + 1)) {
      const Cell& a = cells[k];
      if (start(b) > start(a) + 2 * a.radius) break;
      const int along = std::abs(b.i - a.i);
      const int steps = std::min(along, kCellsAlong - along);  // it may be a ring
      const double reach = a.radius + b.radius;
      if ((steps > 1 || std::abs(b.j - a.j) > 1) &&
          (a.centre - b.centre).length2() < reach * reach && (edgesPass(a, b) || edgesPass(b, a)))
        return true;
    }
  return false;
}

}  // namespace msf
