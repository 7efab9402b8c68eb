// Finds the side on which a part is baked whose normals may point to either: the one that eyes see.
// Eyes go round a scene, above its ground. So they see a side as far as rays from it leave the
// scene upwards. The share of these rays is called its sky:
//
//     #        \ #/  /
//     #         \#  /       Outside, most rays from the wall of a bin leave upwards.
//     #<---------#----->    Inside, the other walls stop them.
//     #          #
//     ############
//
// 1. The part is taken apart into pieces, whose triangles are wound alike. A piece shows one side,
//    never some of its vertices the other: behind a cupboard a wall sees no sky, and just there its
//    shadow would go.
// 2. A few rays from both sides of a piece find its sky there, and the light that a bake gives it.
// 3. A closed piece shows its outside. Any other shows the side of its normals, unless the other
//    side has much more sky. Where neither has any, as in a closed room, the light decides.
// 4. Rooms are looked into, though they have less sky inside: a piece keeps the side of its normals
//    if that is light and other bodies stand before it.
//
// The limits below come from rooms, houses, halls, cabinets and bins of known sides, with and
// without a distance from which walls no longer darken. They were tried on some 100 models, most of
// them furniture.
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
// How many times the sky or light of one side is "much more". The walls of a room without a ceiling
// see up to 1.5 times as much sky outside as inside, coats, bins and cabinets at least 2.6 times.
constexpr float kMuchMore = 2;
constexpr float kLightRoom = 0.5f;       // rooms have 0.65 or more, and 0 if far walls darken, too
constexpr int kFewestRoomTriangles = 4;  // fewer hold nothing
constexpr double kWide = 0.027;          // of the power 1.5 of its area: long corridors have 0.035,
                                         // solid walls around a hollow at most 0.021
constexpr float kFills = 0.75f;          // of a room's diagonal: a lining, not what stands in it
constexpr float kMostLost = 0.02f;       // of the rays in a closed room, through its cracks
constexpr int kMostAsked = 1000;         // bodies, for which way they are wound
constexpr double kGap = 0.01;            // of its area, may be missing in a closed body
constexpr double kMouth = 0.3;           // in a pot or bin
constexpr double kFlat = 1e-6;           // of the cube of the diagonal: what rounding makes of 0

struct View {
  float light = 0, sky = 0;  // shares of the rays
};

// Triangles that belong together: at each edge between them there are just two, wound alike.
struct Piece {
  std::vector<int> triangles;
  bool isClosed = false;  // then it is wound outwards
  float side = 1;         // that of its normals: -1 if it isn't wound by them
  View views[2];          // from that side and from the other one
};

struct Place {
  PointFlt point;
  VectorFlt normal;  // as the triangle is wound
};

// A vector along the triangle's normal, twice as long as its area.
VectorFlt areaOf(const CompactMesh& mesh, int triangle) {
  const auto corner = [&](int i) {
    return PointFlt(mesh.getVertices()[mesh.getTriangles()[triangle][i]]);
  };
  return cross(corner(1) - corner(0), corner(2) - corner(0));
}

// All patches in one, joined where their vertices are at one place, and wound by their normals.
kr::Reference<CompactMesh> join(const Patches& patches) {
  kr::list<krGeom::MeshPlacement> placements;
  for (const auto& patch : patches) placements.append({{}, patch.get()});
  const kr::Reference<CompactMesh> joined = new CompactMesh;
  const kr::set<krString::CString> onlyVertices = {CompactMesh::VerticesName};
  meshConcatenate(*joined, placements, &onlyVertices, nullptr);
  krUtil::Progress progress;
  meshCompact(*joined, progress);
  int next = 0;  // of its triangles, which are in the same order
  for (const auto& patch : patches)
    for (const MeshTriangle& t : std::span(patch->getTriangles(), patch->getNumTriangles())) {
      VectorFlt normal(0, 0, 0);
      for (const int vertex : t.vertices) normal += VectorFlt(patch->getNormals()[vertex]);
      MeshTriangle& same = joined->getTriangles()[next];
      if (areaOf(*joined, next++) * normal < 0) std::swap(same[1], same[2]);
    }
  return joined;
}

// The triangle beyond an edge; -1 unless there is just one there, which is wound alike.
int neighbourAcross(const CompactMesh& mesh, const krGeom::MeshAdjTris& around, int triangle,
                    int corner) {
  const MeshTriangle* const all = mesh.getTriangles();
  const int a = all[triangle][corner], b = all[triangle][krGeom::nextCorner(corner)];
  const int end = quietEnd(around, a, b);
  int found = -1;
  for (const int other : std::span(around.triIndices(end), around.numTris(end))) {
    if (other == triangle || repeatsVertex(all[other]) || findEdge(all[other], a, b) < 0) continue;
    if (found >= 0 || findDirectedEdge(all[other], b, a) < 0) return -1;
    found = other;
  }
  return found;
}

std::vector<Piece> findPieces(const CompactMesh& mesh, const krGeom::MeshAdjTris& around) {
  std::vector<Piece> pieces;
  std::vector<bool> isFound(mesh.getNumTriangles());
  for (int first = 0; first < mesh.getNumTriangles(); ++first) {
    if (isFound[first] || repeatsVertex(mesh.getTriangles()[first])) continue;
    isFound[first] = true;
    std::vector<int>& triangles = pieces.emplace_back().triangles = {first};
    for (std::size_t i = 0; i < triangles.size(); ++i)
      for (const int corner : {0, 1, 2}) {
        const int next = neighbourAcross(mesh, around, triangles[i], corner);
        if (next < 0 || isFound[next]) continue;
        isFound[next] = true;
        triangles.push_back(next);
      }
  }
  return pieces;
}

// Places all over the piece, for equal shares of its area. They lie inside the triangles: from a
// corner one sees past the neighbours.
std::vector<Place> placesOn(const CompactMesh& mesh, const Piece& piece) {
  const int count = std::min(kMostPoints, kPointsATriangle * int(piece.triangles.size()));
  float total = 0, passed = 0;
  for (const int t : piece.triangles) total += areaOf(mesh, t).length();
  std::vector<Place> places;
  for (const int t : piece.triangles) {
    const VectorFlt area = areaOf(mesh, t);
    passed += area.length();
    for (int k = int(places.size()); k < count && passed > total * (float(k) + 0.5f) / float(count);
         ++k) {
      VectorFlt point(0, 0, 0);  // each time nearer to another corner
      for (const int i : {0, 1, 2})
        point += PointFlt(mesh.getVertices()[mesh.getTriangles()[t][i]]).asVector() *
                 (i == k % 3 ? 0.6f : 0.2f);
      places.push_back({PointFlt(point.x, point.y, point.z), area / area.length()});
    }
  }
  return places;
}

// Fills the views from the pieces that may have to be turned.
void lookAround(const Options& options, const Octree& octree, const CompactMesh& mesh,
                std::vector<Piece>& pieces) {
  std::vector<krGeom::MeshVertex> points;
  std::vector<krGeom::MeshNormal> normals;
  std::vector<std::pair<View*, float>> takers;  // of the point's share in a view
  for (Piece& piece : pieces) {
    if (piece.isClosed && piece.side > 0) continue;
    const std::vector<Place> places = placesOn(mesh, piece);
    for (const Place& place : places)
      for (View& view : piece.views) {
        const VectorFlt normal = place.normal * (&view == piece.views ? piece.side : -piece.side);
        points.push_back({place.point.x, place.point.y, place.point.z});
        normals.push_back({normal.x, normal.y, normal.z});
        takers.emplace_back(&view, 1 / float(places.size()));
      }
  }

  std::vector<float> light(points.size()), sky(points.size());
  SampleContext context(numBakeThreads(), options, octree);
  WorkItems items;
  items.push_back(std::make_unique<SampleArrayTaskObject>(
      context,
      SampleArray{int(points.size()), 0, points.data(), normals.data(), light.data(), sky.data()}));
  runItems(std::move(items), kRays, nullptr);
  for (std::size_t i = 0; i < points.size(); ++i) {
    const auto& [view, share] = takers[i];
    view->light += light[i] * share, view->sky += sky[i] * share;
  }
}

// Turns the normals at whose triangles the votes for it have more area. The result tells of which
// patches that turned most normals.
std::vector<bool> turnNormals(const Patches& patches, const std::vector<float>& votes) {
  std::vector<bool> areTurned;
  for (int next = 0; const auto& patch : patches) {
    std::vector<float> sums(patch->getNumVertices());
    for (const MeshTriangle& t : std::span(patch->getTriangles(), patch->getNumTriangles())) {
      for (const int vertex : t.vertices) sums[vertex] += votes[next];
      ++next;
    }
    int numTurned = 0;
    for (int i = 0; i < patch->getNumVertices(); ++i) {
      if (!(sums[i] < 0)) continue;
      krGeom::MeshNormal& normal = patch->getNormals()[i];
      normal = {-normal.x, -normal.y, -normal.z};
      ++numTurned;
    }
    areTurned.push_back(2 * numTurned > patch->getNumVertices());
  }
  return areTurned;
}

bool isOtherSideSeen(const Piece& piece) {
  const auto& [own, other] = piece.views;
  const bool isInside = std::max(own.sky, other.sky) < kNoSky;  // of a closed room, say
  if (isInside) return other.light > kMuchMore * own.light;
  return piece.isClosed ? piece.side < 0 : other.sky > kMuchMore * own.sky;
}

Body bodyOf(const CompactMesh& mesh, const Piece& piece) {
  std::vector<MeshTriangle> triangles;
  for (const int t : piece.triangles) triangles.push_back(mesh.getTriangles()[t]);
  Body body = krOcclusion::bodyOf(mesh, triangles);
  body.volume *= piece.side;
  return body;
}

float sizeOf(const Body& body) { return body.box.halfDiagonal().length(); }

// Whether the other body stands in the room. One that is as large is the room's lining, or the room
// itself. In the solid walls of a house or cabinet nothing stands.
bool holds(const Body& room, const Body& other) {
  return room.isWide && other.volume != 0 && sizeOf(other) < kFills * sizeOf(room) &&
         room.box.contains(krGeom::BoundingBox(other.box.center()));
}

double heldVolume(const Body& room, std::span<const Body> bodies) {
  double volume = 0;
  for (const Body& body : bodies)
    if (holds(room, body)) volume += body.volume;
  return volume;
}

// The space that the piece closes off together with others, such as a room whose walls are sheets
// and parts of their own. It is empty if the side of the piece's normals sees the backs of others,
// or out.
Body spaceBefore(const Options& options, const Octree& octree, const CompactMesh& mesh,
                 const Piece& piece) {
  RaySampler sampler(options);
  krGeom::QuadRayTracer tracer = octree.makeTracer();
  const std::vector<Place> places = placesOn(mesh, piece);
  float canLose = kMostLost * float(kRays * places.size());
  Body space;
  space.isWide = true;
  for (int i = 0; const Place& place : places) {
    const VectorFlt normal = place.normal * piece.side;
    const PointFlt origin = place.point + normal * options.normalOffset;
    sampler.setPoint(i++, 0, krLinear::Normal(krLinear::Vector(normal)));
    const std::vector<VectorFlt>& directions = sampler.next(kRays);
    for (int first = 0; first < kRays; first += 4) {
      const VectorFlt* const four = &directions[first];
      krGeom::QuadRay rays(origin, four[0], four[1], four[2], four[3], true);
      tracer.intersect(rays);
      for (int ray = 0; ray < 4; ++ray)
        if (rays.triHit(ray) && !rays.hitsBack(ray))
          space.box.extend(origin + four[ray] * rays.triIntersectionRayParam(ray));
        else if (--canLose < 0)
          return {};
    }
  }
  return space;
}

// The part without what stands in its largest piece: of a furnished house only the house.
Body wallsOf(const CompactMesh& mesh, std::span<const Piece> pieces, std::span<const Body> bodies) {
  if (bodies.empty()) return {};
  const Body& largest = *std::ranges::max_element(bodies, {}, sizeOf);
  std::vector<MeshTriangle> triangles;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    if (holds(largest, bodies[i])) continue;
    for (const int t : pieces[i].triangles) {
      triangles.push_back(mesh.getTriangles()[t]);
      if (pieces[i].side < 0) std::swap(triangles.back()[1], triangles.back()[2]);
    }
  }
  return krOcclusion::bodyOf(mesh, triangles);
}

}  // namespace

Body bodyOf(const CompactMesh& mesh, std::span<const MeshTriangle> triangles) {
  Body body;
  for (const MeshTriangle& t : triangles)
    for (const int vertex : t.vertices) body.box.extend(PointFlt(mesh.getVertices()[vertex]));
  if (triangles.empty()) return body;
  const PointFlt middle = body.box.center();
  krLinear::Vector opening(0, 0, 0);
  double area = 0;
  for (const MeshTriangle& t : triangles) {
    const auto corner = [&](int i) {
      return krLinear::Vector(PointFlt(mesh.getVertices()[t[i]]) - middle);
    };
    body.volume += cross(corner(0), corner(1)) * corner(2) / 6;
    const krLinear::Vector own = cross(corner(1) - corner(0), corner(2) - corner(0));
    opening += own / 2, area += own.length() / 2;
  }
  if (area > 0) body.gap = opening.length() / area;
  body.isWide = std::abs(body.volume) > kWide * std::pow(area, 1.5);
  if (std::abs(body.volume) < kFlat * std::pow(2 * body.box.halfDiagonal().length(), 3))
    body.volume = 0;
  return body;
}

// Bodies that hold others tell nothing: rooms, bowls and trays are wound to be seen from inside. So
// may be open ones, unless they are wound outwards. Pots have to count then: else the leaves in
// them decide, whose two sides may enclose a bit less than nothing. The price: in a file that is all
// inside out, linings look outwards too, and may hide that.
bool areInsideOut(std::span<const Body> bodies) {
  int lead = 0;
  for (std::size_t i = 0; i < bodies.size(); i += 1 + bodies.size() / kMostAsked) {
    const Body& body = bodies[i];
    if (body.gap < (body.volume < 0 ? kGap : kMouth) && body.volume != 0 &&
        std::ranges::none_of(bodies, [&](const Body& other) { return holds(body, other); }))
      lead += (body.volume < 0) - (body.volume > 0);
  }
  return lead > 0;
}

std::vector<bool> turnToSky(const Options& options, const Octree& octree, const Patches& patches,
                            std::span<const Body> bodies, bool areInwards) {
  const kr::Reference<CompactMesh> part = join(patches);
  const std::vector<MeshTriangle> byNormals(part->getTriangles(),
                                            part->getTriangles() + part->getNumTriangles());
  krGeom::MeshAdjTris around;
  meshAdjTris(*part, around);
  const krGeom::BitVector closed = meshTurnOutward(*part, around);
  std::vector<float> votes(byNormals.size());  // areas, below 0 where normals have to be turned
  for (int t = 0; t < part->getNumTriangles(); ++t)
    votes[t] = areaOf(*part, t).length() * (part->getTriangles()[t][1] == byNormals[t][1] ? 1 : -1);

  std::vector<Piece> pieces = findPieces(*part, around);
  for (Piece& piece : pieces) {
    float sum = 0;
    for (const int t : piece.triangles) sum += votes[t];
    piece.side = sum < 0 ? -1 : 1;
    piece.isClosed = closed.isBitSet(piece.triangles[0]);
  }
  std::vector<Body> own;
  for (const Piece& piece : pieces) own.push_back(bodyOf(*part, piece));
  if (bodies.size() == 1) areInwards = false;  // its pieces can't tell: linings outvote their house

  // A part that is inside out is turned over first. Solid walls tell that of themselves, also those
  // of a house.
  const Body walls = wallsOf(*part, pieces, own);
  const bool areSolid = walls.gap < kGap && !walls.isWide && walls.volume != 0;
  if (areSolid ? walls.volume < 0 : areInwards)
    for (Piece& piece : pieces) piece.side *= -1;
  Options fewRays = options;
  fewRays.numSamples = kRays;
  fewRays.adaptive = false;
  lookAround(fewRays, octree, *part, pieces);

  // A room holds bodies that are wound outwards, all in all. A cavity of solid walls holds any.
  const auto isRoom = [&](const Body& room) {
    const double held = heldVolume(room, own) + heldVolume(room, bodies);
    return areSolid ? held != 0 : areInwards ? held < 0 : held > 0;
  };
  const auto isInRoom = [&](const Piece& piece, const Body& body) {
    return piece.views[0].light > kLightRoom &&
           ((piece.triangles.size() >= kFewestRoomTriangles && isRoom(body)) ||
            (!piece.isClosed && isRoom(spaceBefore(fewRays, octree, *part, piece))));
  };
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const Piece& piece = pieces[i];
    const bool isWrong = isOtherSideSeen(piece) && !isInRoom(piece, own[i]);
    for (const int t : piece.triangles) votes[t] *= isWrong ? -piece.side : piece.side;
  }
  return turnNormals(patches, votes);
}

}  // namespace krOcclusion
