// A map that keeps angles only scales each place, by a factor e^u, and u has the curvature of the
// surface as its Laplacian, here that of the cotangents. The outline keeps its length, so no part
// shrinks but by its own curvature. Holes are filled with flat plates, or the picture wouldn't
// close around them. With that each triangle knows its scale, and from its neighbour its direction,
// and the vertices go where this fits best. Two sparse systems are factored, each in about n to the
// power of 1.5.

#include "geometry/mesh/flattening/SurfaceUnrolling.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/solve/SparseFactor.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;
using std::numbers::pi;
using Complex = std::complex<double>;
constexpr Complex kLeft(0, 1);  // turns by a right angle

// A triangle in the plane, wound to the left.
struct Shape {
  Complex edges[3];
  double weights[3];  // of the edges: half the cotangent of the angle that faces them
  double area2;       // twice the area

  double angle(int corner) const { return std::atan2(1, 2 * weights[nextCorner(corner)]); }
};

// Floats round at 6e-8 of their size, so triangles thinner than that are lines. With a height of
// 1e-8 they keep their points in line, and their weights remain finite. Those at a single point
// are as good as any others of no size.
Shape shapeOf(const Point& a, const Point& b, const Point& c) {
  constexpr double kLeastHeight = 1e-8, kNoSize = 1e-30;
  const Vector edges[] = {b - a, c - b, a - c};
  const double lengths2[] = {edges[0].length2(), edges[1].length2(), edges[2].length2()};
  const int longest = int(std::max_element(lengths2, lengths2 + 3) - lengths2);
  const int next = nextCorner(longest), last = previousCorner(longest);
  Shape shape;
  double length = std::sqrt(lengths2[longest]), foot = -(edges[longest] * edges[last]) / length;
  shape.area2 = std::max(cross(edges[0], edges[1]).length(), kLeastHeight * lengths2[longest]);
  if (length == 0) {
    length = kNoSize, foot = kNoSize / 2;
    shape.area2 = std::sqrt(0.75) * kNoSize * kNoSize;
  }
  const Complex top(foot, shape.area2 / length);
  shape.edges[longest] = length;
  shape.edges[next] = top - length;
  shape.edges[last] = -top;
  for (int i = 0; i < 3; ++i) {
    const Complex &from = shape.edges[previousCorner(i)], &to = shape.edges[nextCorner(i)];
    shape.weights[i] = -(from * std::conj(to)).real() / shape.area2 / 2;
  }
  return shape;
}
Shape shapeOf(const CompactMesh& mesh, int triangle) {
  const auto [a, b, c] = mesh.getTriangles()[triangle].vertices;
  const MeshVertex* const vertices = mesh.getVertices();
  return shapeOf(vertices[a].asPoint(), vertices[b].asPoint(), vertices[c].asPoint());
}

// Loops that have a vertex in common are one rim, named by its lowest loop.
struct Rims {
  Array<int> ofVertex;   // -1 inside
  Array<double> angles;  // around each vertex, 0 without triangles
  // By how much each rim turns to the left in all, in radians, as it runs within the surface: 2 pi
  // around a flat sheet and -2 pi around its holes.
  Array<double> turns;
  Array<bool> touches;  // whether it passes a vertex twice
};

Rims findRims(const CompactMesh& mesh, const MeshBoundaries& loops) {
  Rims rims{Array<int>(mesh.getNumVertices()), Array<double>(mesh.getNumVertices()),
            Array<double>(loops.size()), Array<bool>(loops.size())};
  std::fill(rims.ofVertex.begin(), rims.ofVertex.end(), -1);
  JoinedSets joined;
  Array<int> touching;
  for (int i = 0; i < loops.size(); ++i) {
    for (const int v : std::span(loops.getStart(i), loops.getLength(i))) {
      int& rim = rims.ofVertex[v];
      if (rim >= 0) {
        touching.append(i);
      } else {
        rim = i;
      }
      joined.join(rim, i);
    }
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const Shape shape = shapeOf(mesh, t);
    for (int i = 0; i < 3; ++i) rims.angles[mesh.getTriangles()[t][i]] += shape.angle(i);
  }
  for (const int i : touching) rims.touches[joined.find(i)] = true;
  for (int i = 0; i < loops.size(); ++i) rims.turns[joined.find(i)] += pi * loops.getLength(i);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    int& rim = rims.ofVertex[v];
    if (rim < 0) continue;
    rim = joined.find(rim);
    rims.turns[rim] -= rims.angles[v];
  }
  return rims;
}

// A flat plate that fills a hole, as a fan around its middle. Its scale changes ten times less
// readily than the surface's, which spares bodies with holes stretch, and lets narrow frames bend
// at their corners.
struct Plate {
  static constexpr double kStiffness = 10;
  std::span<const int> rim;
  int middle;  // the unknown there
};

// The sum of w (x_i - x_j) over the neighbours j of each unknown i. Vertices may share an unknown;
// those with -1 have the value 0.
SparseMatrix findLaplacian(const CompactMesh& mesh, const Array<int>& unknowns, int numUnknowns,
                           std::span<const Plate> plates = {}) {
  SparseMatrix a(numUnknowns);
  NVector diagonal(numUnknowns);  // added last, where it is found at once in long rows
  const auto add = [&](const Shape& shape, const std::array<int, 3>& corners, double stiffness) {
    for (int e = 0; e < 3; ++e) {
      const int i = corners[e], j = corners[nextCorner(e)];
      if (i == j) continue;
      const double weight = stiffness * shape.weights[e];
      if (i >= 0) diagonal[i] += weight;
      if (j >= 0) diagonal[j] += weight;
      if (i < 0 || j < 0) continue;
      a.addToElement(i, j, -weight);
      a.addToElement(j, i, -weight);
    }
  };
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [i, j, k] = mesh.getTriangles()[t].vertices;
    add(shapeOf(mesh, t), {unknowns[i], unknowns[j], unknowns[k]}, 1);
  }
  for (const auto& [rim, middle] : plates) {
    const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
    Vector sum;
    for (const int v : rim) sum += at(v) - at(rim[0]);
    const Point center = at(rim[0]) + sum / double(rim.size());
    int before = rim.back();
    for (const int v : rim) {
      add(shapeOf(at(before), at(v), center), {unknowns[before], unknowns[v], middle},
          Plate::kStiffness);
      before = v;
    }
  }
  for (int i = 0; i < numUnknowns; ++i) a.addToElement(i, i, diagonal[i]);
  return a;
}

// The scale changes evenly from corner to corner, also where all triangles have the same mean.
double findStretch(const CompactMesh& mesh, const Array<double>& logs) {
  double area = 0, sum = 0, squares = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    const double weight = shapeOf(mesh, t).area2, log = (logs[a] + logs[b] + logs[c]) / 3;
    const double corners = logs[a] * logs[a] + logs[b] * logs[b] + logs[c] * logs[c];
    area += weight;
    sum += weight * log;
    squares += weight * (9 * log * log + corners) / 12;
  }
  return std::sqrt(std::max(0.0, squares / area - sum / area * (sum / area)));
}

// How each triangle is turned and scaled. From one to the next, breadth first, over the edge
// between them, which bends where the scale changes along it.
Array<Complex> findTurns(const CompactMesh& mesh, const MeshTriAdjTris& neighbours,
                         const Array<double>& logs) {
  const MeshTriangle* const triangles = mesh.getTriangles();
  Array<Complex> turns(mesh.getNumTriangles());  // 0 for those not reached yet
  Array<int> queue;
  queue.reserve(turns.size());
  queue.append(0);
  turns[0] = 1;
  for (int next = 0; next < queue.size(); ++next) {
    const int t = queue[next];
    const Shape shape = shapeOf(mesh, t);
    for (const int u : std::span(neighbours.triIndices(t), neighbours.numTris(t))) {
      if (turns[u] != 0.0) continue;
      int e = 0;
      while (findEdge(triangles[u], triangles[t][e], triangles[t][nextCorner(e)]) < 0) ++e;
      const int from = triangles[t][e], to = triangles[t][nextCorner(e)];
      const Shape other = shapeOf(mesh, u);
      const int f = findEdge(triangles[u], from, to);
      const Complex along = triangles[u][f] == from ? other.edges[f] : -other.edges[f];
      const Complex turn = turns[t] * shape.edges[e] / along;
      const double bend = (shape.weights[e] + other.weights[f]) * (logs[from] - logs[to]);
      turns[u] = turn / std::abs(turn) * std::polar(1.0, bend);
      queue.append(u);
    }
  }
  for (int t = 0; t < turns.size(); ++t) {
    const auto [a, b, c] = triangles[t].vertices;
    turns[t] *= std::exp((logs[a] + logs[b] + logs[c]) / 3);
  }
  return turns;
}

// What each triangle, so turned, adds to the equations of its corners: it pushes them away from the
// opposite edge, by half of that edge.
kr::vector<Complex> findPushes(const CompactMesh& mesh, const Array<Complex>& turns) {
  kr::vector<Complex> pushes(mesh.getNumVertices());
  for (int t = 0; t < turns.size(); ++t) {
    const Shape shape = shapeOf(mesh, t);
    for (int i = 0; i < 3; ++i)
      pushes[mesh.getTriangles()[t][i]] += turns[t] * shape.edges[nextCorner(i)] * kLeft / 2.0;
  }
  return pushes;
}

// The same for triangles that have their places: inside the pushes cancel each other.
kr::vector<Complex> findPushes(const MeshBoundaries& loops, const kr::vector<Complex>& places) {
  kr::vector<Complex> pushes(places.size());
  for (int i = 0; i < loops.size(); ++i) {
    int before = loops.getEnd(i)[-1];
    for (const int v : std::span(loops.getStart(i), loops.getLength(i))) {
      const Complex push = (places[before] - places[v]) * kLeft / 2.0;
      pushes[before] += push;
      pushes[v] += push;
      before = v;
    }
  }
  return pushes;
}

// Turns the sides of a polygon as little as possible, by least squares, so that it closes. Those
// that all lie in a line stay, as they can't help each other.
void closePolygon(const Array<double>& lengths, Array<double>& directions) {
  constexpr int kSteps = 10;
  constexpr double kMostTurn = 0.5, kInLine = 1e-12;
  for (int step = 0; step < kSteps; ++step) {
    double length = 0;
    Complex gap, squares;
    for (int i = 0; i < lengths.size(); ++i) {
      const Complex along = std::polar(1.0, directions[i]);
      length += lengths[i];
      gap += lengths[i] * along;
      squares -= lengths[i] * along * along;
    }
    const double determinant = length * length - std::norm(squares);
    if (!(determinant > kInLine * length * length)) return;
    Complex way = 2.0 * (squares * std::conj(gap) - length * gap) / determinant;
    way /= std::max(1.0, std::abs(way) / kMostTurn);
    for (double& d : directions) d += (std::conj(way) * kLeft * std::polar(1.0, d)).real();
  }
}

// What the angles around a hole have too much beside a flat plate that fits in. Its sides are as
// long as the rim's and turn like these. What they turn too little to go around once is added where
// the rim bends in space more than within the surface, as at the corners of a box.
Array<double> findExcess(const CompactMesh& mesh, std::span<const int> rim,
                         const Array<double>& angles) {
  const int n = int(rim.size());
  const auto at = [&](int i) { return mesh.getVertices()[rim[i]].asPoint(); };
  Array<double> lengths(n), directions(n), excess(n);
  double missing = 2 * pi, bends = 0;
  Vector before = at(0) - at(n - 1);
  for (int i = 0; i < n; ++i) {
    const Vector side = at((i + 1) % n) - at(i);
    const double turn = pi - angles[rim[i]],
                 bend = std::atan2(cross(before, side).length(), before * side);
    lengths[i] = side.length();
    excess[i] = std::max(bend - std::abs(turn), 1e-9);  // evenly, where it bends nowhere
    bends += excess[i];
    missing += turn;
    before = side;
  }
  double direction = 0;
  for (int i = 0; i < n; ++i) {
    direction += pi - angles[rim[i]] - missing * excess[i] / bends;
    directions[i] = direction;
  }
  closePolygon(lengths, directions);
  double last = directions[n - 1] + 2 * pi;
  for (int i = 0; i < n; ++i) {
    excess[i] = directions[i] - last - (pi - angles[rim[i]]);
    last = directions[i];
  }
  return excess;
}

}  // namespace

SurfaceOutline findOutline(const CompactMesh& mesh, const MeshBoundaries& loops) {
  constexpr double kFlat = 1.5;  // less than the corner of a box makes
  const Rims rims = findRims(mesh, loops);
  const auto turnsOnce = [](double turn) { return std::abs(turn - 2 * pi) < kFlat; };
  const bool isSheet = std::ranges::count_if(rims.turns, turnsOnce) == 1;
  SurfaceOutline outline;
  double longest = 0;
  for (int i = 0; i < loops.size(); ++i) {
    const std::span loop(loops.getStart(i), loops.getLength(i));
    if (isSheet && !turnsOnce(rims.turns[rims.ofVertex[loop[0]]])) continue;
    for (int axis = 0; axis < 3; ++axis) {
      const auto at = [&](int v) { return double((&mesh.getVertices()[v].x)[axis]); };
      const int low = *std::ranges::min_element(loop, {}, at),
                high = *std::ranges::max_element(loop, {}, at);
      if (!(at(high) - at(low) > longest)) continue;
      longest = at(high) - at(low);
      outline = {i, low, high};
    }
  }
  return outline;
}

std::optional<SurfaceScales> findScales(const CompactMesh& mesh, const MeshBoundaries& loops,
                                        const SurfaceOutline& outline) {
  const Rims rims = findRims(mesh, loops);
  const int outer = rims.ofVertex[outline.low];
  Array<int> unknowns(mesh.getNumVertices()), unknownOfRim(loops.size());
  std::fill(unknownOfRim.begin(), unknownOfRim.end(), -1);
  NVector b(mesh.getNumVertices() + loops.size());
  int numUnknowns = 0;
  for (int v = 0; v < unknowns.size(); ++v) {
    const int rim = rims.ofVertex[v];
    const bool isShared = rim >= 0 && rims.touches[rim];
    unknowns[v] = isShared ? unknownOfRim[rim] : -1;
    if (unknowns[v] >= 0 || rim == outer || rims.angles[v] == 0) continue;
    // What the angles here have too much. Holes that touch count as a single vertex.
    b[numUnknowns] = (isShared ? -rims.turns[rim] : rims.angles[v]) - 2 * pi;
    unknowns[v] = numUnknowns++;
    if (isShared) unknownOfRim[rim] = unknowns[v];
  }
  std::vector<Plate> plates;
  for (int i = 0; i < loops.size(); ++i) {
    const std::span loop(loops.getStart(i), loops.getLength(i));
    const int rim = rims.ofVertex[loop[0]];
    if (rim == outer || rims.touches[rim]) continue;
    plates.push_back({loop, numUnknowns++});
    const Array<double> excess = findExcess(mesh, loop, rims.angles);
    for (int k = 0; k < excess.size(); ++k) b[unknowns[loop[k]]] = excess[k];
  }
  SparseFactor factor;
  if (!factor.factorize(findLaplacian(mesh, unknowns, numUnknowns, plates))) return std::nullopt;
  factor.solve(b);
  SurfaceScales scales{Array<double>(unknowns.size())};
  for (int v = 0; v < unknowns.size(); ++v) {
    if (unknowns[v] >= 0) scales.logs[v] = b[unknowns[v]];
  }
  scales.stretch = findStretch(mesh, scales.logs);
  if (!std::isfinite(scales.stretch)) return std::nullopt;
  return scales;
}

// Turns and scales don't quite fit together, above all around holes. So each triangle then takes
// its own from what has become of it. That comes to the mean of the places there are and those to
// which pushes at the rims alone lead. The last ones are of this kind only: each place inside is
// the mean of those around it, which keeps triangles from folding where the scale changes much from
// one to the next.
kr::vector<Complex> findPlaces(const CompactMesh& mesh, const MeshTriAdjTris& neighbours,
                               const MeshBoundaries& loops, const Array<double>& logs) {
  constexpr int kRounds = 2;
  const int origin = *loops.getStart(0);
  Array<int> unknowns(mesh.getNumVertices());
  std::fill(unknowns.begin(), unknowns.end(), -1);
  int numUnknowns = 0;
  for (const int v : std::span(mesh.getTrianglesRaw(), 3 * mesh.getNumTriangles())) {
    if (v != origin && unknowns[v] < 0) unknowns[v] = numUnknowns++;
  }
  SparseFactor factor;
  if (!factor.factorize(findLaplacian(mesh, unknowns, numUnknowns))) return {};
  const auto solve = [&](kr::vector<Complex> pushes) {
    Array<Vector> b(numUnknowns);
    for (int v = 0; v < unknowns.size(); ++v) {
      if (unknowns[v] >= 0) b[unknowns[v]].set(pushes[v].real(), pushes[v].imag(), 0);
    }
    factor.solve(b);
    for (int v = 0; v < unknowns.size(); ++v) {
      const int i = unknowns[v];
      pushes[v] = i < 0 ? Complex() : Complex(b[i].x, b[i].y);
    }
    return pushes;
  };
  kr::vector<Complex> places = solve(findPushes(mesh, findTurns(mesh, neighbours, logs)));
  for (int round = 0; round < kRounds; ++round) {
    const kr::vector<Complex> others = solve(findPushes(loops, places));
    for (int v = 0; v < places.size(); ++v) places[v] = (places[v] + others[v]) / 2.0;
  }
  return solve(findPushes(loops, places));
}

}  // namespace krGeom
