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
};

Rims findRims(const CompactMesh& mesh, const MeshBoundaries& loops) {
  Rims rims{Array<int>(mesh.getNumVertices()), Array<double>(mesh.getNumVertices()),
            Array<double>(loops.size())};
  std::fill(rims.ofVertex.begin(), rims.ofVertex.end(), -1);
  JoinedSets joined;
  for (int i = 0; i < loops.size(); ++i) {
    for (const int v : std::span(loops.getStart(i), loops.getLength(i))) {
      int& rim = rims.ofVertex[v];
      if (rim < 0) rim = i;
      joined.join(rim, i);
    }
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const Shape shape = shapeOf(mesh, t);
    for (int i = 0; i < 3; ++i) rims.angles[mesh.getTriangles()[t][i]] += shape.angle(i);
  }
  for (int i = 0; i < loops.size(); ++i) rims.turns[joined.find(i)] += pi * loops.getLength(i);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    int& rim = rims.ofVertex[v];
    if (rim < 0) continue;
    rim = joined.find(rim);
    rims.turns[rim] -= rims.angles[v];
  }
  return rims;
}

// A flat plate that fills a hole, as a fan around its middle. Its scale changes twenty times less
// readily than the surface's, which spares bodies with holes stretch, and lets narrow frames bend
// at their corners.
struct Plate {
  static constexpr double kStiffness = 20;
  int loop;
  std::span<const int> rim;
  std::vector<bool> isHinge;  // whether it touches another rim there, for each vertex of its own
  int middle = -1;            // the unknown there

  bool hasHinge() const { return std::ranges::find(isHinge, true) != isHinge.end(); }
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
  for (const auto& [loop, rim, isHinge, middle] : plates) {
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

// The angles around each vertex in a picture with these scales.
Array<double> findAnglesAround(const CompactMesh& mesh, const Rims& rims,
                               const Array<double>& logs) {
  Array<double> angles = rims.angles;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const Shape shape = shapeOf(mesh, t);
    for (int e = 0; e < 3; ++e) {
      const int i = mesh.getTriangles()[t][e], j = mesh.getTriangles()[t][nextCorner(e)];
      const double bend = shape.weights[e] * (logs[i] - logs[j]);
      angles[i] -= bend;
      angles[j] += bend;
    }
  }
  return angles;
}

// The angles of a plate that fits into its hole in that picture. Its sides are as long as the rim's
// and turn like these; at hinges, where the surface doesn't tell how, as the rim bends in space, or
// less if that is needed to go around once. What is missing then is added where the rim bends in
// space more than within the surface, as at the corners of a box.
Array<double> findAngles(const CompactMesh& mesh, const Plate& plate, const Array<double>& around,
                         const Array<double>& logs) {
  const int n = int(plate.rim.size());
  const auto at = [&](int i) { return mesh.getVertices()[plate.rim[i]].asPoint(); };
  Vector normal;
  for (int i = 2; i < n; ++i) normal += cross(at(i - 1) - at(0), at(i) - at(0));
  Array<double> lengths(n), bends(n), directions(n), angles(n);
  double missing = 2 * pi, hinged[2] = {};  // to the right and to the left
  Vector before = at(0) - at(n - 1);
  for (int i = 0; i < n; ++i) {
    const int next = (i + 1) % n;
    const Vector side = at(next) - at(i);
    lengths[i] = side.length() * std::exp((logs[plate.rim[i]] + logs[plate.rim[next]]) / 2);
    bends[i] = std::atan2(cross(before, side).length(), before * side);
    const double turn = cross(before, side) * normal < 0 ? -bends[i] : bends[i];
    angles[i] = plate.isHinge[i] ? pi - turn : 2 * pi - around[plate.rim[i]];
    if (plate.isHinge[i])
      hinged[turn > 0] += turn;
    else
      missing -= pi - angles[i];
    before = side;
  }
  // Hinges that turn too far to one side do so less, at most until they turn as far to the other.
  missing -= hinged[0] + hinged[1];
  const bool isLeft = missing < 0;
  const double change = hinged[isLeft] == 0 ? 0 : std::clamp(missing / hinged[isLeft], -2.0, 0.0);
  missing -= change * hinged[isLeft];
  double free = 0;
  for (int i = 0; i < n; ++i) {
    const double turn = pi - angles[i];
    if (plate.isHinge[i] && (turn > 0) == isLeft) angles[i] -= change * turn;
    bends[i] = std::max(bends[i] - std::abs(pi - angles[i]), 1e-9);  // evenly, if it never does
    free += bends[i];
  }
  double direction = 0;
  for (int i = 0; i < n; ++i) {
    direction += angles[i] - pi - missing * bends[i] / free;
    directions[i] = direction;
  }
  closePolygon(lengths, directions);
  double last = directions[n - 1] + 2 * pi;
  for (int i = 0; i < n; ++i) angles[i] = pi + directions[i] - std::exchange(last, directions[i]);
  return angles;
}

std::vector<Plate> findPlates(const MeshBoundaries& loops, int outline, int numVertices) {
  Array<int> numPasses(numVertices);
  for (int i = 0; i < loops.size(); ++i) {
    for (const int v : std::span(loops.getStart(i), loops.getLength(i))) ++numPasses[v];
  }
  std::vector<Plate> plates;
  for (int i = 0; i < loops.size(); ++i) {
    if (i == outline) continue;
    Plate& plate = plates.emplace_back(i, std::span(loops.getStart(i), loops.getLength(i)));
    for (const int v : plate.rim) plate.isHinge.push_back(numPasses[v] > 1);
  }
  return plates;
}

// Holes without a plate have one scale all around, or that of the outline if they touch it.
std::optional<SurfaceScales> findScales(const CompactMesh& mesh, const MeshBoundaries& loops,
                                        const Rims& rims, int outer, std::vector<Plate>& plates) {
  constexpr int kRounds = 3;
  Array<bool> hasPlate(loops.size());
  for (const Plate& plate : plates) hasPlate[plate.loop] = true;
  Array<int> rimOf(mesh.getNumVertices()), unknownOfRim(loops.size());
  std::fill(rimOf.begin(), rimOf.end(), -1);
  std::fill(unknownOfRim.begin(), unknownOfRim.end(), -1);
  for (int i = 0; i < loops.size(); ++i) {
    if (hasPlate[i]) continue;
    for (const int v : std::span(loops.getStart(i), loops.getLength(i)))
      rimOf[v] = rims.ofVertex[v];
  }
  // Between the outline and a plate the angle is open. So the scale there is the mean around.
  Array<int> between;
  for (const Plate& plate : plates) {
    for (int i = 0; i < int(plate.rim.size()); ++i) {
      int& rim = rimOf[plate.rim[i]];
      if (!plate.isHinge[i] || rim != outer) continue;
      between.append(plate.rim[i]);
      rim = -1;
    }
  }
  Array<int> unknowns(mesh.getNumVertices());
  std::fill(unknowns.begin(), unknowns.end(), -1);
  NVector b(mesh.getNumVertices() + loops.size());  // what the angles around have too much
  int numUnknowns = 0;
  for (int v = 0; v < unknowns.size(); ++v) {
    const int rim = rimOf[v];
    if (rim == outer || rims.angles[v] == 0) continue;
    int& unknown = rim < 0 ? unknowns[v] : unknownOfRim[rim];
    if (unknown < 0) unknown = numUnknowns++;
    unknowns[v] = unknown;
    b[unknown] += rims.angles[v] - 2 * pi;
  }
  const auto add = [&](int v, double angle) {
    if (unknowns[v] >= 0) b[unknowns[v]] += angle;
  };
  for (int i = 0; i < loops.size(); ++i) {
    if (!hasPlate[i]) add(*loops.getStart(i), pi * (loops.getLength(i) - 2));
  }
  SurfaceScales scales{Array<double>(unknowns.size())};
  for (Plate& plate : plates) {
    plate.middle = numUnknowns++;
    const Array<double> angles = findAngles(mesh, plate, rims.angles, scales.logs);
    for (int i = 0; i < angles.size(); ++i) add(plate.rim[i], angles[i]);
  }
  for (const int v : between) b[unknowns[v]] = 0;
  SparseFactor factor;
  if (!factor.factorize(findLaplacian(mesh, unknowns, numUnknowns, plates))) return std::nullopt;
  for (int round = 1;; ++round) {
    NVector x = b;
    factor.solve(x);
    for (int v = 0; v < unknowns.size(); ++v) {
      if (unknowns[v] >= 0) scales.logs[v] = x[unknowns[v]];
    }
    if (round == kRounds || plates.empty()) break;
    // Stiff plates also keep rims from closing, so these are bent by as much more.
    const Array<double> around = findAnglesAround(mesh, rims, scales.logs);
    for (const Plate& plate : plates) {
      if (plate.hasHinge()) continue;
      const Array<double> angles = findAngles(mesh, plate, around, scales.logs);
      for (int i = 0; i < angles.size(); ++i)
        add(plate.rim[i], angles[i] + around[plate.rim[i]] - 2 * pi);
    }
  }
  scales.stretch = findStretch(mesh, scales.logs);
  if (!std::isfinite(scales.stretch)) return std::nullopt;
  return scales;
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
  constexpr double kMostStretch = 0.5;
  const Rims rims = findRims(mesh, loops);
  const int outer = rims.ofVertex[outline.low];
  std::vector<Plate> plates = findPlates(loops, outline.loop, mesh.getNumVertices());
  std::optional<SurfaceScales> scales = findScales(mesh, loops, rims, outer, plates);
  // Where a hole touches the outline, the rest is a ring that lacks a triangle, or a tube that is
  // slit up to there. A long tube would shrink towards its end: it is better unrolled as if the
  // slit went through.
  const auto numHinged = std::erase_if(plates, [](const Plate& plate) { return plate.hasHinge(); });
  if (numHinged == 0 || (scales && scales->stretch < kMostStretch)) return scales;
  return findScales(mesh, loops, rims, outer, plates);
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
