// Each vertex looks for the place of its copy by itself, asking only where the surface is closest
// to a place. First the copy goes on the shortest way that keeps the distance from the planes of
// all triangles around the vertex, so that sharp edges stay sharp (a). If something else is too
// close there, its plane joins the others, and the shortest way to all of them is looked for anew,
// until nothing is too close (m). In a wall that is too thin for any such place, the copy goes to
// its middle on the first way (w).
//
//    _______________________________
//   |                               |
//   |  a . . . . . m w . . . . . . w|
//   |  .           .  ______________|
//   |  .           . |
//
// There are three more rules. No copy that moves outwards goes through its own body, as there may
// be room again beyond the other side of a bore; only parts that touch or overlap let it pass. The
// copy of a sheet may come close to the back of the next one, and stops there. And between sides
// that face each other a copy goes to the middle at most, also beyond their ends, where nothing is
// too close.

#include "geometry/mesh/editing/OffsetPlaces.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "geometry/mesh/editing/OffsetWay.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// In distances.
constexpr double kExact = 0.002;  // planes are reached nearly so
constexpr double kLeadsFar = 3;   // sides that lead so far need the distance along their length

// Finds the place for the copy of one vertex.
class PlaceFinder {
 public:
  PlaceFinder(const OffsetSurface& surface, RayTracer& tracer, int vertex)
      : PlaceFinder(surface, tracer, vertex, surface.adjacency().triIndices(vertex),
                    surface.adjacency().numTris(vertex)) {}
  // For one of two copies, which keeps the distance from some of the triangles there.
  PlaceFinder(const OffsetSurface& surface, RayTracer& tracer, int vertex, const int* around,
              int numAround)
      : m_surface(surface),
        m_tracer(tracer),
        m_start(surface.point(vertex)),
        m_around(around),
        m_numAround(numAround),
        m_vertex(vertex) {}

  OffsetPlace find() {
    if (m_numAround == 0) return {};
    OffsetPlace place = findFirst();
    place.way *= std::min(1.0, longestTip() / place.way.length());
    const Foot foot = m_surface.footOf(at(place.way));
    if (isBeyondSides(place.way, foot))
      place = {OffsetPlace::kMoved, place.normal, shorten(place.way, foot, &Foot::height)};
    else if (isFree(foot, place.way))
      stayBetweenSides(place, foot.gap);
    else if (!stayBehindNext(place) && !settle(place))
      drawBack(place);
    if (place.state == OffsetPlace::kApart && isBehindSide(place.normal))
      place.normal = Normal(place.way);
    return place;
  }

 private:
  using Foot = OffsetSurface::Foot;

  Point at(const Vector& way) const { return m_start - way * m_surface.distance(); }

  // Whether nothing is too close to a place. What faces the copy is the other side of its wall: if
  // that is just twice as thick as the distance, the copies of both sides must not pass each other.
  bool keepsDistance(const Foot& foot, const Vector& way) const {
    constexpr double kExactInWall = 1e-4;
    const bool isFacing = foot.triangle >= 0 && m_surface.normal(foot.triangle) * way < 0;
    return foot.gap > 1 - (isFacing ? kExactInWall : kExact);
  }

  // Whether a copy may stay at a place: at the distance from all, and inside. Where bodies touch,
  // the other one's side may be found, which faces away.
  bool isFree(const Foot& foot, const Vector& way) const {
    return keepsDistance(foot, way) &&
           (foot.isInside || (foot.gap < 1 + kExact && isOwn(foot.point, at(way))));
  }

  // Whether a foot lies on a triangle around the vertex, too, on whose inner side the place is.
  bool isOwn(const Point& foot, const Point& place) const {
    const double distance = m_surface.distance();
    return std::any_of(m_around, m_around + m_numAround, [&](int t) {
      if (m_surface.normal(t) * (foot - place) / distance <= 0) return false;
      const std::optional<Point> closest = closestOn(t, foot);
      return closest && krLinear::distance(*closest, foot) < kExact * std::abs(distance);
    });
  }

  std::optional<Point> closestOn(int triangle, const Point& place) const {
    const CompactMesh& mesh = m_surface.mesh();
    MeshCoord foot;
    if (!foot.project(triangle, mesh.getVerticesRaw(), mesh.getTrianglesRaw(), place)) return {};
    return foot.evaluate(mesh.getVertices(), mesh.getTriangles());
  }

  // On the shortest way that keeps the distance from all triangles around the vertex, or along
  // their normal where there is no such way.
  OffsetPlace findFirst() const {
    const auto isValid = [&](int t) { return m_surface.normal(t).isValid(); };
    const int* const end = m_around + m_numAround;
    const int* const first = std::find_if(m_around, end, isValid);
    const Normal normal = first == end ? Normal::zAxis : normalAround(m_surface.normal(*first));
    const Vector way = findWayFrom(m_surface, m_around, m_numAround).value_or(normal);
    return {OffsetPlace::kApart, normal, way};
  }

  // Whether a normal leads away from a triangle around the vertex, as the mean at the rim of a flat
  // cone does from the bottom. The copy of that triangle would be taken for a fold.
  bool isBehindSide(const Normal& normal) const {
    return isAnyAround([&](int t) { return m_surface.normal(t) * normal <= 0; });
  }

  // Whether any triangle around the vertex is so, of those with an area.
  template <class Is>
  bool isAnyAround(const Is& is) const {
    return std::any_of(m_around, m_around + m_numAround,
                       [&](int t) { return m_surface.normal(t).isValid() && is(t); });
  }

  // The mean of the normals around the vertex, in which those at sharp edges weigh more: so it
  // doesn't depend on how sides are divided into triangles, and leads outwards from sides that lie
  // on each other. The other one where they cancel each other out.
  Normal normalAround(const Normal& other) const {
    Vector sum;
    for (int i = 0; i < m_numAround; ++i) {
      const int t = m_around[i];
      const MeshTriangle& corners = m_surface.mesh().getTriangles()[t];
      const int next = corners[nextCorner(cornerOf(corners, m_vertex))];
      const int beside = m_surface.across(t, m_vertex, next);
      if (std::find(m_around, m_around + m_numAround, beside) == m_around + m_numAround) continue;
      const Normal &a = m_surface.normal(t), &b = m_surface.normal(beside);
      if (a.isValid() && b.isValid()) sum += (a + b) * angle(a, b);
    }
    return sum.length() > krLinear::epsilonTol ? Normal(sum) : other;
  }

  // How long the first way may be. Where sides meet at a sharp edge, theirs meet far off. They need
  // to only as far as the triangles reach: else each tip of a rough scan would stand out, and
  // copies in its hollows would lead through the body to another side.
  double longestTip() const {
    constexpr double kLeast = 1.75;   // the corner of a cube is at the root of 3
    constexpr double kOutwards = 12;  // an edge of 10 degrees
    double reach = 0;
    for (int i = 0; i < m_numAround; ++i) reach = std::max(reach, reachOf(m_around[i]));
    const double longest = std::max(kLeast, 1 + reach);
    return m_surface.distance() < 0 ? std::min(longest, kOutwards) : longest;
  }

  // Whether a copy is too far off, as the sides of its groove end before it. Above an edge that
  // stays sharp it is only as far from the sides there as it should be, though farther from the
  // edge. Between long triangles it stays: the edges to the next copies would come too close.
  bool isBeyondSides(const Vector& way, const Foot& foot) const {
    constexpr double kMost = 1.1;  // with less there are more folds in valleys
    constexpr double kLong = 2;
    return foot.isInside && foot.height > kMost && foot.gap < way.length() - kExact &&
           std::all_of(m_around, m_around + m_numAround, [&](int t) { return reachOf(t) < kLong; });
  }

  // Goes back towards the start, each time by as much as the place is too far from the surface, so
  // that none is too close. Over the sides of a groove it is the height that counts: with the gap,
  // copies of wide ones would sink below those of the surface beside them.
  Vector shorten(Vector way, Foot foot, double Foot::*far) const {
    constexpr int kMostSteps = 20;
    constexpr double kExact = 1.02;
    for (int step = 0; step < kMostSteps && foot.*far > kExact; ++step) {
      way = way * (1 - (foot.*far - 1) / way.length());
      foot = m_surface.footOf(at(way));
    }
    return way;
  }

  // The copy of a corner can lie beyond the ends of a slot, or of a thin wall, where nothing is too
  // close. But the copies of sides that face each other there would pass each other. So it goes no
  // farther from any side than to the middle before it.
  void stayBetweenSides(OffsetPlace& copy, double gap) const {
    constexpr double kCorner = 1.3;  // sides that meet in 80 degrees
    constexpr double kLeast = 0.05;
    const double length = copy.way.length();
    if (length < kCorner || length < gap + kLeast) return;  // or nothing is closer than the vertex
    const Point place = at(copy.way);
    const double farthest = (1 + kLeast) * std::abs(m_surface.distance());
    kr::vector<OffsetPlane> planes;
    bool isBetween = false;
    for (int i = 0; i < m_numAround; ++i) {
      const int t = m_around[i];
      if (!m_surface.normal(t).isValid()) continue;
      const std::optional<Point> closest = closestOn(t, place);
      const bool isBeyond = closest && distance(*closest, place) > farthest;
      const std::optional<OffsetPlane> middle = isBeyond ? middleBefore(t) : std::nullopt;
      const bool isPast = middle && middle->miss(copy.way) < -kExact;  // not where they meet
      planes.append(isPast ? *middle : OffsetPlane{m_surface.normal(t)});
      isBetween |= isPast;
    }
    if (!isBetween) return;
    const std::optional<Vector> way = findOffsetWay(planes);
    if (!way || way->length() > length) return;
    copy.way = *way;
    copy.state = OffsetPlace::kMoved;
  }

  // The middle between a triangle around the vertex and what faces it, if that is closer than two
  // distances. Looked for from a point away from the vertex, where other sides may be closer.
  std::optional<OffsetPlane> middleBefore(int triangle) const {
    constexpr int kMostSteps = 6;  // more than one where the distance leads through what faces it
    constexpr double kAway = 4, kOwn = 0.99;
    const Normal& normal = m_surface.normal(triangle);
    const double distance = m_surface.distance();
    Vector median;
    for (const int v : m_surface.mesh().getTriangles()[triangle].vertices)
      median += (m_surface.point(v) - m_start) / 2;
    const double most = kAway * std::abs(distance) / median.length();
    const Point start = m_start + median * std::min(0.5, most);
    std::optional<OffsetPlane> middle;
    double way = 1;
    for (int step = 0; step < kMostSteps; ++step) {
      const Foot foot = m_surface.footOf(start - normal * (way * distance));
      if (foot.triangle < 0 || foot.gap > kOwn * way) break;
      const double width = (start - foot.point) * normal / distance;
      const bool isFacing = width > 0 && m_surface.normal(foot.triangle) * normal < kFacing;
      way = isFacing ? width / 2 : way / 2;
      if (isFacing) middle = middleTo(foot.triangle, normal);
    }
    return middle || distance > 0 ? middle : middleOfBore(start, normal);
  }

  static constexpr double kFacing = -0.8;  // up to 37 degrees

  // Near the axis of a bore any of its sides may be the closest, so there the one straight ahead is
  // looked for.
  std::optional<OffsetPlane> middleOfBore(const Point& start, const Normal& normal) const {
    const Vector way = (m_start - start) / m_surface.distance();
    const int side = findSideBetween(way, way + normal * 2);
    if (side < 0 || m_surface.normal(side) * normal >= kFacing) return {};
    return middleTo(side, normal);
  }

  // As far from the plane of a triangle as from that of a side which it faces.
  OffsetPlane middleTo(int triangle, const Normal& normal) const {
    const Normal& facing = m_surface.normal(triangle);
    const Point corner = m_surface.point(m_surface.mesh().getTriangles()[triangle][0]);
    const Vector across = normal - facing;
    return {Normal(across), (corner - m_start) * facing / (m_surface.distance() * across.length())};
  }

  // Sheets lie one behind the other, also the turns of a wound one. Nothing grows from the back of
  // the next: a copy may come close to it, and stops there. False if there is none, or a side that
  // faces the copy comes first. No step is as long as the surface is away, so none passes it.
  bool stayBehindNext(OffsetPlace& copy) const {
    if (!m_surface.isSheet(m_vertex)) return false;
    constexpr int kMostSteps = 30;
    constexpr double kStart = 1. / 64, kStep = 0.9;
    constexpr double kNear = 0.015;  // less than at the start
    constexpr double kCorner = 1.3;  // from there ways lead aslant, into bodies that overlap
    const double length = copy.way.length();
    if (length > kCorner) return false;
    double share = kStart;
    Foot foot = m_surface.footOf(at(copy.way * share));
    if (!foot.isInside) return false;  // they touch
    for (int step = 0; step < kMostSteps && share < 1 && foot.gap > kNear; ++step) {
      share = std::min(1.0, share + kStep * foot.gap / length);
      foot = m_surface.footOf(at(copy.way * share));
    }
    const bool isBack = !foot.isInside && m_surface.normal(foot.triangle) * copy.normal > 0;
    if (!isBack) return false;  // or past the end of a side that faces the copy
    if (share < 1) copy.state = OffsetPlace::kMoved;
    copy.way *= share;
    return true;
  }

  // Moves a copy that is too close to the nearest place that isn't: the one that keeps the distance
  // from the triangles around the vertex and from all that is found to be too close on the way
  // there. So what is left of a round edge whose radius is smaller than the distance lies on a
  // sharp one, and where a thin wall begins, the copy goes into the thick part beside it. False in
  // thin walls.
  bool settle(OffsetPlace& copy) {
    constexpr int kMostSteps = 12;   // few need more than four
    constexpr double kBeside = 1.1;  // a far place that is farther from all is past the sides
    // Out of grooves the way may be long, and below flat slopes the place is far from the rim.
    // Without a limit tight places of scans have more folds.
    const bool isOutwards = m_surface.distance() < 0;
    const double near = 4 * copy.way.length();
    const double farthest = isOutwards ? 10 : std::max(near, longestTip());
    for (int i = 0; i < m_numAround; ++i) addPlane(m_around[i]);
    m_numOwn = m_planes.size();
    Vector way = copy.way;
    std::optional<Vector> inner;  // the last way that ended inside: the search starts from there
    bool isSettled = false;
    for (int step = 0; step < kMostSteps; ++step) {
      Foot foot = m_surface.footOf(at(way));
      if (foot.triangle < 0) return false;
      if (isOutwards && passesPiece(way)) foot.isInside = false;
      if (foot.isInside) inner = way;
      const bool isNear = isOutwards || way.length() <= near;
      if (!isNear && foot.isInside && foot.gap > kBeside) return isSettled;
      if (foot.isInside && keepsDistance(foot, way) && (isNear || isBetweenSides(way))) {
        copy = {OffsetPlace::kMoved, normalAt(way), shorten(way, foot, &Foot::gap)};
        if (isSettled) return true;
        isSettled = true;  // turned to this place, the planes may lead to a nearer one
      } else if (isSettled) {
        return true;
      }
      if (!inner) {  // beyond a thin wall
        inner = way = copy.way * middleOfWall(copy).taken;
        continue;
      }
      addPlane(foot.triangle);
      for (int i = 0; i < m_planes.size() && (way == *inner || !isOutwards); ++i)
        if (!staysStraight(i)) turnPlane(i, at(*inner));
      const std::optional<Vector> next = findOffsetWay(m_planes);
      if (!next || next->length() > farthest) return isSettled;
      way = *next;
    }
    return false;
  }

  // Whether a way leads out through another side of the piece from which it comes, as out of a
  // bore. Out of a groove it may, if it also gets there along that side and over its edge. Not for
  // ways inwards: parts of furniture overlap within one piece, and there the way goes on in the
  // next part.
  bool passesPiece(const Vector& way) const {
    const int side = findSideBetween({}, way);
    if (side < 0 || belongsBeyond(side, way)) return false;
    const Normal& normal = m_surface.normal(side);
    return !isFreeBy(way - normal * (way * normal), way) && !cutsOwnEdge(way);
  }

  // Whether no side of the vertex's piece lies on the straight ways to a place and on to the next.
  bool isFreeBy(const Vector& first, const Vector& next) const {
    return findSideBetween({}, first) < 0 && findSideBetween(first, next) < 0;
  }

  // Whether a way out of a narrow groove only cuts the edge of the side on which the vertex lies,
  // and also gets there just above that side and over its edge.
  bool cutsOwnEdge(const Vector& way) const {
    constexpr double kSteepest = 0.7;  // from 45 degrees on, ways lead through thin panels
    const auto riseOver = [&](int t) { return m_surface.normal(t) * way; };
    const int side = *std::ranges::min_element(m_around, m_around + m_numAround, {}, riseOver);
    const double rise = riseOver(side);
    return rise < -kExact && rise > -kSteepest * way.length() &&
           isFreeBy(way - m_surface.normal(side) * (rise - kExact), way);
  }

  // A side of the vertex's piece between two ways, -1 if there is none. They may go through other
  // bodies, like that of a leg which ends at a thin top.
  int findSideBetween(const Vector& from, const Vector& to) const {
    constexpr double kPast = 1e-3;  // what has been hit isn't hit again
    double share = 0;
    const auto place = [&] { return at(from + (to - from) * share); };
    while (share < 1 && isSurfaceBetween(m_tracer, place(), at(to))) {
      share += (1 - share) * m_tracer.intersectionDist();
      const int hit = m_surface.footOf(place()).triangle;
      const int corner = m_surface.mesh().getTriangles()[hit][0];
      if (m_surface.pieceOf(corner) == m_surface.pieceOf(m_vertex)) return hit;
      share += kPast;
    }
    return -1;
  }

  // Whether a copy belongs beyond a side of its piece, as parts of one piece can touch or overlap.
  // A wall that leads past a thin panel before its corner has its copy beyond that. Seen from the
  // back, the side is one of a part in which the corner lies. There long triangles with nothing
  // before them need the distance, too, but no copy goes behind them.
  bool belongsBeyond(int side, const Vector& way) const {
    constexpr double kPast = 0.1;
    const Normal& normal = m_surface.normal(side);
    const Point corner = m_surface.point(m_surface.mesh().getTriangles()[side][0]);
    const double past = kPast * std::abs(m_surface.distance());
    if (normal * way < -kExact) {
      return isAnyAround([&](int t) {
        return std::ranges::any_of(m_surface.mesh().getTriangles()[t].vertices, [&](int v) {
          return (corner - m_surface.point(v)) * normal > past;
        });
      });
    }
    return !isAnyAround([&](int t) { return m_surface.normal(t) * way < -kExact; }) &&
           isAnyAround([&](int t) { return reachOf(t) > kLeadsFar && !middleBefore(t); });
  }

  // Whether the surface is at all planes on which the way ends. The sides of a thin wall,
  // continued, can have the distance from each other in a thick part that is far away.
  bool isBetweenSides(const Vector& way) const {
    constexpr double kHalf = 0.5, kMost = 0.6;
    return std::ranges::none_of(m_planes, [&](const OffsetPlane& plane) {
      return plane.miss(way) > -1e-3 &&
             m_surface.footOf(at(way - plane.normal * kHalf)).gap > kMost;
    });
  }

  // How far a triangle around the vertex leads from it, in distances.
  double reachOf(int triangle) const {
    double longest2 = 0;
    for (const int v : m_surface.mesh().getTriangles()[triangle].vertices) {
      longest2 = std::max(longest2, distance2(m_start, m_surface.point(v)));
    }
    return std::sqrt(longest2) / std::abs(m_surface.distance());
  }

  // Whether a triangle around the vertex leads far from it, and nothing beyond a wall faces it:
  // then it needs the distance along all of its length.
  bool staysStraight(int i) const {
    constexpr double kBeyondWall = -0.5;
    if (i >= m_numOwn || reachOf(m_triangles[i]) < kLeadsFar) return false;
    return std::none_of(m_triangles.begin() + m_numOwn, m_triangles.end(), [&](int t) {
      return m_surface.normal(t) * m_surface.normal(m_triangles[i]) < kBeyondWall;
    });
  }

  void addPlane(int triangle) {
    const Normal& normal = m_surface.normal(triangle);
    if (!normal.isValid() || std::ranges::count(m_triangles, triangle) > 0) return;
    const Point corner = m_surface.point(m_surface.mesh().getTriangles()[triangle][0]);
    m_triangles.append(triangle);
    m_planes.append({normal, 1 + (m_start - corner) * normal / m_surface.distance()});
  }

  // Turns a triangle's plane towards the place where its edge or corner is closest. So a copy need
  // only go around those of hollows, not beyond the planes of their sides.
  void turnPlane(int i, const Point& place) {
    const std::optional<Point> closest = closestOn(m_triangles[i], place);
    if (!closest) return;
    const Vector gap = (*closest - place) / m_surface.distance();
    constexpr double kOnSurface = 1e-3;  // as where walls only touch
    if (gap.length() < kOnSurface) return;
    const Normal normal(gap);
    constexpr double kBehind = -0.99;  // the search may start there, where bodies lie on each other
    if (normal * m_surface.normal(m_triangles[i]) < kBehind) return;
    m_planes[i] = {normal, 1 + (m_start - *closest) * normal / m_surface.distance()};
  }

  // The normal of the surface that consists of the planes on which the way ends: their mean or, if
  // that faces away from one, the direction of the shortest way to them.
  Normal normalAt(const Vector& way) const {
    kr::vector<OffsetPlane> reached;
    Vector sum;
    for (const OffsetPlane& plane : m_planes) {
      if (plane.miss(way) <= -1e-3) continue;
      reached.append({plane.normal});
      sum += plane.normal;
    }
    const auto isBehind = [&](const OffsetPlane& plane) { return plane.normal * sum <= 0; };
    if (std::ranges::none_of(reached, isBehind)) return Normal(sum);
    return Normal(findOffsetWay(reached).value_or(sum));
  }

  // The middle of a wall lies between these shares of a copy's way: up to the first nothing is
  // closer than the triangles around the vertex, or what is faces the same way; at the other one
  // something is. Found from the vertex on, as beyond the wall the next one may face the same way,
  // too.
  struct Middle {
    double free = 0, taken = 1. / 64;
  };
  const Middle& middleOfWall(const OffsetPlace& copy) {
    if (!m_middle) m_middle = findMiddle(copy);
    return *m_middle;
  }
  Middle findMiddle(const OffsetPlace& copy) const {
    constexpr int kSteps = 5, kMost = 16;
    const auto isFree = [&](double share) {
      const Foot foot = m_surface.footOf(at(copy.way * share));
      const bool isAlike = foot.triangle >= 0 && m_surface.normal(foot.triangle) * copy.normal > 0;
      return isAlike || foot.gap > 0.999 * share;
    };
    Middle wall;
    while (wall.taken < 1 && isFree(wall.taken)) {
      wall.free = wall.taken;
      wall.taken *= 2;
    }
    for (int step = 0; step < (wall.free > 0 ? kSteps : kMost); ++step) {
      const double middle = (wall.free + wall.taken) / 2;
      (isFree(middle) ? wall.free : wall.taken) = middle;
    }
    return wall;
  }

  // Puts a copy into the middle of the wall. Next to a thin edge that is not far, but never
  // nothing.
  void drawBack(OffsetPlace& copy) {
    constexpr double kLeast = 0.01;  // where the vertex touches another body
    const double free = middleOfWall(copy).free;
    copy.state = OffsetPlace::kInWall;
    copy.way *= free > 0 ? free : kLeast;
  }

  const OffsetSurface& m_surface;
  RayTracer& m_tracer;
  const Point m_start;
  const int* const m_around;  // the triangles there
  const int m_numAround, m_vertex;
  kr::vector<int> m_triangles;  // that a copy which moves is to keep the distance from
  kr::vector<OffsetPlane> m_planes;
  int m_numOwn = 0;  // of them those around the vertex, which come first
  std::optional<Middle> m_middle;
};

}  // namespace

Array<OffsetPlace> findOffsetPlaces(const OffsetSurface& surface,
                                    const kr::vector<OffsetCorner>& corners) {
  const int numVertices = surface.mesh().getNumVertices();
  Array<OffsetPlace> places(numVertices + corners.size());
  krUtil::forEachBlock(numVertices, 1000, [&](int, int begin, int end) {
    RayTracer tracer = surface.tracer();
    for (int v = begin; v < end; ++v) places[v] = PlaceFinder(surface, tracer, v).find();
  });
  RayTracer tracer = surface.tracer();
  for (int i = 0; i < corners.size(); ++i) {
    const int v = corners[i].vertex;
    const auto find = [&](const kr::vector<int>& around) {
      return PlaceFinder(surface, tracer, v, around.data(), around.size()).find();
    };
    places[v] = find(corners[i].around[0]);
    places[numVertices + i] = find(corners[i].around[1]);
  }
  return places;
}

}  // namespace krGeom
