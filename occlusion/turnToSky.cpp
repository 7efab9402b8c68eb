// Eyes go round a scene, above its ground. So a side is seen as far as rays from it leave the scene
// upwards: its sky. Each piece shows one side, never some of its vertices the other: behind a
// cupboard a wall sees no sky, and just there its shadow would go.
#include "occlusion/turnToSky.h"

#include <cmath>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krLinear/operations.h"
#include "occlusion/TaskBatcher.h"

namespace krOcclusion {

using krGeom::CompactMesh;
using krGeom::MeshTriangle;
using krLinear::PointFlt;
using krLinear::VectorFlt;
using Patches = kr::vector<kr::Reference<CompactMesh>>;

namespace {

constexpr int kMostPoints = 16, kPointsATriangle = 2, kRays = 16;
constexpr float kNoSky = 0.02f;  // the noise of so many rays
// Walls without a ceiling see up to 1.5 times as much sky outside, coats, bins and cabinets at
// least 2.6 times.
constexpr float kMuchMore = 2;
constexpr float kLightRoom = 0.5f;       // rooms have 0.65 or more, and 0 if far walls count
constexpr int kFewestRoomTriangles = 4;  // fewer hold nothing
constexpr float kStandsIn = 0.004f;      // of a room's half diagonal, may reach into its floor
constexpr double kFlat = 1e-6;           // of the cube of the diagonal: what rounding makes of 0

// Along the normal, twice as long as the area.
VectorFlt areaOf(const CompactMesh& mesh, const MeshTriangle& t) {
  const auto corner = [&](int i) { return PointFlt(mesh.getVertices()[t[i]]); };
  return cross(corner(1) - corner(0), corner(2) - corner(0));
}

// What a piece's points see on one side.
struct View {
  float light = 0, sky = 0;
};

struct Piece {
  std::span<const int> triangles;
  bool isClosed;
  float ownSide = 1;  // that of its normals: -1 if they are against its winding
  int firstPoint = 0, numPoints = 0;
};

// Points on both sides, each followed by that on the other one.
struct Points {
  std::vector<krGeom::MeshVertex> places;
  std::vector<krGeom::MeshNormal> normals;
  std::vector<float> light, sky;

  void add(const PointFlt& place, const VectorFlt& normal) {
    for (const VectorFlt& n : {normal, -normal}) {
      places.push_back({place.x, place.y, place.z});
      normals.push_back({n.x, n.y, n.z});
    }
  }

  void look(Options options, const Octree& octree) {
    options.numSamples = kRays;
    options.adaptive = false;
    light.resize(places.size());
    sky.resize(places.size());
    SampleContext context(numBakeThreads(), options, octree);
    WorkItems items;
    items.push_back(std::make_unique<SampleArrayTaskObject>(
        context, SampleArray{int(places.size()), 0, places.data(), normals.data(), light.data(),
                             sky.data()}));
    runItems(std::move(items), kRays, nullptr);
  }

  View view(const Piece& piece, int side) const {
    View mean;
    for (int i = 0; i < piece.numPoints; ++i) {
      const int point = piece.firstPoint + 2 * i + side;
      mean.light += light[point] / piece.numPoints, mean.sky += sky[point] / piece.numPoints;
    }
    return mean;
  }
};

// All patches as one mesh, joined where their vertices are at one place, and its pieces.
class Part {
 public:
  explicit Part(const Patches& patches);

  void turn(const Options& options, const Octree& octree, std::span<const Body> bodies);
  // Whether normals at the triangle have to be turned (below 0), and how much it counts.
  float vote(int triangle) const { return m_along[triangle]; }

 private:
  void windByNormals(const Patches& patches);
  void findPieces();
  int neighbourAcross(int triangle, int corner) const;
  void spreadPoints(Piece& piece, Points& points) const;
  Body bodyOf(const Piece& piece) const;

  const kr::Reference<CompactMesh> m_mesh = new CompactMesh;
  krGeom::MeshAdjTris m_around;
  krGeom::BitVector m_closed;
  std::vector<VectorFlt> m_normals;  // of triangles, the sums of their corners'
  std::vector<float> m_along;        // of the triangles' areas along these
  std::vector<int> m_order;          // triangles, piece by piece
  std::vector<Piece> m_pieces;
};

Part::Part(const Patches& patches) {
  kr::list<krGeom::MeshPlacement> placements;
  for (const auto& patch : patches) placements.append({{}, patch.get()});
  const kr::set<krString::CString> onlyVertices = {CompactMesh::VerticesName};
  meshConcatenate(*m_mesh, placements, &onlyVertices, nullptr);
  krUtil::Progress progress;
  meshCompact(*m_mesh, progress);
  windByNormals(patches);
  meshAdjTris(*m_mesh, m_around);
  m_closed = meshTurnOutward(*m_mesh, m_around);
  for (int t = 0; t < m_mesh->getNumTriangles(); ++t)
    m_along.push_back(areaOf(*m_mesh, m_mesh->getTriangles()[t]) * m_normals[t]);
  findPieces();
}

void Part::windByNormals(const Patches& patches) {
  MeshTriangle* joined = m_mesh->getTriangles();  // in the same order
  for (const auto& patch : patches)
    for (const MeshTriangle& t : std::span(patch->getTriangles(), patch->getNumTriangles())) {
      VectorFlt& normal = m_normals.emplace_back(0, 0, 0);
      for (const int vertex : t.vertices) normal += VectorFlt(patch->getNormals()[vertex]);
      if (areaOf(*m_mesh, *joined) * normal < 0) std::swap((*joined)[1], (*joined)[2]);
      ++joined;
    }
}

// The triangle that is alone with this one at its edge, and wound alike; else -1.
int Part::neighbourAcross(int triangle, int corner) const {
  const MeshTriangle* const all = m_mesh->getTriangles();
  const int a = all[triangle][corner], b = all[triangle][krGeom::nextCorner(corner)];
  const int end = quietEnd(m_around, a, b);
  int found = -1;
  for (const int other : std::span(m_around.triIndices(end), m_around.numTris(end))) {
    if (other == triangle || repeatsVertex(all[other]) || findEdge(all[other], a, b) < 0) continue;
    if (found >= 0 || findDirectedEdge(all[other], b, a) < 0) return -1;
    found = other;
  }
  return found;
}

void Part::findPieces() {
  const int count = m_mesh->getNumTriangles();
  std::vector<bool> isFound(count);
  m_order.reserve(count);  // pieces refer to it
  const auto add = [&](int triangle) {
    if (triangle < 0 || isFound[triangle]) return;
    isFound[triangle] = true;
    m_order.push_back(triangle);
  };
  for (int first = 0; first < count; ++first) {
    const std::size_t start = m_order.size();
    add(first);
    float along = 0;
    for (std::size_t i = start; i < m_order.size(); ++i) {
      along += m_along[m_order[i]];
      if (repeatsVertex(m_mesh->getTriangles()[m_order[i]])) continue;
      for (const int corner : {0, 1, 2}) add(neighbourAcross(m_order[i], corner));
    }
    if (m_order.size() == start) continue;
    m_pieces.push_back({std::span(m_order).subspan(start), bool(m_closed.isBitSet(first)),
                        along < 0 ? -1.0f : 1.0f});
  }
}

// Evenly over the area, and inside the triangles: from a corner one sees past the neighbours.
void Part::spreadPoints(Piece& piece, Points& points) const {
  const int count = std::min(kMostPoints, kPointsATriangle * int(piece.triangles.size()));
  float total = 0, passed = 0;
  for (const int t : piece.triangles) total += areaOf(*m_mesh, m_mesh->getTriangles()[t]).length();
  piece.firstPoint = int(points.places.size());
  for (const int t : piece.triangles) {
    const MeshTriangle& triangle = m_mesh->getTriangles()[t];
    const VectorFlt area = areaOf(*m_mesh, triangle);
    passed += area.length();
    while (piece.numPoints < count && passed > total * (piece.numPoints + 0.5f) / count) {
      // Each time nearer to another corner.
      const auto corner = [&](int i) {
        return PointFlt(m_mesh->getVertices()[triangle[(i + piece.numPoints) % 3]]).asVector();
      };
      const VectorFlt place = corner(0) * 0.6f + corner(1) * 0.2f + corner(2) * 0.2f;
      points.add(PointFlt() + place, area * (piece.ownSide / area.length()));
      ++piece.numPoints;
    }
  }
}

Body Part::bodyOf(const Piece& piece) const {
  std::vector<MeshTriangle> triangles;
  for (const int t : piece.triangles) triangles.push_back(m_mesh->getTriangles()[t]);
  Body body = krOcclusion::bodyOf(*m_mesh, triangles);
  body.volume *= piece.ownSide;
  return body;
}

bool isOtherSideSeen(const View& own, const View& other) {
  const bool isInside = std::max(own.sky, other.sky) < kNoSky;  // of a closed room, say
  return isInside ? other.light > kMuchMore * own.light : other.sky > kMuchMore * own.sky;
}

// Whether what is wholly in it is wound outwards, all in all. What fills it is no content.
bool isRoom(krGeom::BoundingBox room, std::span<const Body> bodies) {
  const float tolerance = kStandsIn * room.halfDiagonal().length();
  krGeom::BoundingBox inner = room;
  inner.extend(-tolerance);
  room.extend(tolerance);
  double volume = 0;
  for (const Body& body : bodies)
    if (room.contains(body.box) && !body.box.contains(inner)) volume += body.volume;
  return volume > 0;
}

void Part::turn(const Options& options, const Octree& octree, std::span<const Body> bodies) {
  Points points;
  for (Piece& piece : m_pieces)
    if (!piece.isClosed || piece.ownSide < 0) spreadPoints(piece, points);
  points.look(options, octree);

  std::vector<Body> all;  // with the pieces of the part itself
  for (const Piece& piece : m_pieces) {
    const View own = points.view(piece, 0);
    bool isWrong = piece.isClosed ? piece.ownSide < 0 : isOtherSideSeen(own, points.view(piece, 1));
    if (isWrong && own.light > kLightRoom && piece.triangles.size() >= kFewestRoomTriangles) {
      if (all.empty()) {
        all.assign(bodies.begin(), bodies.end());
        for (const Piece& other : m_pieces) all.push_back(bodyOf(other));
      }
      isWrong = !isRoom(bodyOf(piece).box, all);
    }
    for (const int t : piece.triangles) m_along[t] *= isWrong ? -piece.ownSide : piece.ownSide;
  }
}

}  // namespace

Body bodyOf(const CompactMesh& mesh, std::span<const MeshTriangle> triangles) {
  Body body;
  for (const MeshTriangle& t : triangles)
    for (const int vertex : t.vertices) body.box.extend(PointFlt(mesh.getVertices()[vertex]));
  if (triangles.empty()) return body;
  const PointFlt middle = body.box.center();
  for (const MeshTriangle& t : triangles) {
    const auto corner = [&](int i) {
      return krLinear::Vector(PointFlt(mesh.getVertices()[t[i]]) - middle);
    };
    body.volume += cross(corner(0), corner(1)) * corner(2) / 6;
  }
  if (std::abs(body.volume) < kFlat * std::pow(2 * body.box.halfDiagonal().length(), 3))
    body.volume = 0;
  return body;
}

std::vector<bool> turnToSky(const Options& options, const Octree& octree, const Patches& patches,
                            std::span<const Body> bodies) {
  Part part(patches);
  part.turn(options, octree, bodies);
  std::vector<bool> areTurned;
  int next = 0;  // of the part's triangles, which are in the same order
  for (const auto& patch : patches) {
    std::vector<float> votes(patch->getNumVertices());
    for (const MeshTriangle& t : std::span(patch->getTriangles(), patch->getNumTriangles())) {
      for (const int vertex : t.vertices) votes[vertex] += part.vote(next);
      ++next;
    }
    int numTurned = 0;
    for (int i = 0; i < patch->getNumVertices(); ++i) {
      if (!(votes[i] < 0)) continue;
      krGeom::MeshNormal& normal = patch->getNormals()[i];
      normal = {-normal.x, -normal.y, -normal.z};
      ++numTurned;
    }
    areTurned.push_back(2 * numTurned > patch->getNumVertices());
  }
  return areTurned;
}

}  // namespace krOcclusion
