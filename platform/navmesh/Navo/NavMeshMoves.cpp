#include <DetourNavMeshQuery.h>

#include <algorithm>
#include <cmath>

#include "Navo/NavMesh.h"

// A straight move is a ray along the surface, from polygon to polygon, cast in pieces. Its cost is
// that of the polygons crossed, and of those of one tile for finding the start.
namespace Navo {
namespace {

using krLinear::Point;
using krLinear::PointFlt;
using krLinear::Vector;

// All in metres.
constexpr double kSidewaysSlack = 0.01;  // the last move may have ended a little beyond an edge
constexpr double kBesideWalls = 0.3;  // what the raster keeps free there beyond the walker's radius
constexpr double kPastCorners = 0.035;  // of slanting edges, where the raster leaves steps
constexpr double kHair = 0.001;         // more than floats are off within kFarthest
constexpr double kShortPiece = 0.02;    // longer than the slack, shorter than any gap
constexpr double kLongPiece = 1;        // crosses far fewer polygons than the next line allows
constexpr int kMostCrossed = 128;

// Who comes nearer to an edge by less than this share of his way walks alongside it.
constexpr double kAlongside = 0.005;

double groundLength(const Vector& v) { return std::hypot(v.x, v.z); }

struct Spot {
  dtPolyRef polygon;
  PointFlt point;
};

// Of the spots that lie at most `slack` to the side of a point, and as the tolerance allows above
// or below it, the nearest one.
class SpotFinder : public dtPolyQuery {
 public:
  // Where a walker stands. Only who is on no surface may be beside one.
  static std::optional<Spot> findStart(const dtNavMeshQuery& query, const Point& point,
                                       double tolerance) {
    const auto spot = find(query, point, kSidewaysSlack, tolerance);
    return spot ? spot : find(query, point, kBesideWalls, tolerance);
  }

  static std::optional<Spot> find(const dtNavMeshQuery& query, const Point& point, double slack,
                                  double tolerance) {
    if (!(point.asVector().length() < 2 * kFarthest)) return std::nullopt;
    SpotFinder finder(query, PointFlt(point), slack, tolerance);
    // Detour compares heights with the polygons' corners only, so it isn't asked about them.
    const PointFlt reach(slack + kHair, 4 * kFarthest, slack + kHair);
    const dtQueryFilter filter;
    query.queryPolygons(&finder.m_point.x, &reach.x, &filter, &finder);
    return finder.m_best;
  }

 private:
  SpotFinder(const dtNavMeshQuery& query, const PointFlt& point, double slack, double tolerance)
      : m_query(query), m_point(point), m_slack(slack), m_tolerance(tolerance) {}

  void process(const dtMeshTile*, dtPoly**, dtPolyRef* polygons, int count) override {
    for (int i = 0; i < count; ++i) {
      PointFlt nearest;
      bool isAbove = false;
      m_query.closestPointOnPoly(polygons[i], &m_point.x, &nearest.x, &isAbove);
      const double gap = std::abs(nearest.y - m_point.y);
      const double aside = isAbove ? 0 : groundLength(nearest - m_point);
      if (gap > m_tolerance || aside > m_slack || gap + aside > m_distance) continue;
      m_distance = gap + aside;
      m_best = {polygons[i], nearest};
    }
  }

  const dtNavMeshQuery& m_query;
  const PointFlt m_point;
  const double m_slack, m_tolerance;
  double m_distance = HUGE_VAL;
  std::optional<Spot> m_best;
};

// Distances along the segment are measured on the ground.
class StraightMove {
 public:
  // `margin`: how much further the walker must stay from the edges than the mesh provides for.
  StraightMove(const dtNavMeshQuery& query, const Point& from, const Vector& direction,
               const Spot& start, double margin)
      : m_query(query),
        m_start(from),
        m_from(start.point),
        m_direction(direction),
        m_aside(std::max(groundLength(start.point - from), kPastCorners)),
        m_spot(start),
        m_margin(margin) {}

  double advance(double length) {
    while (m_done < length) {
      const double before = m_done;
      const double room = roomAround();
      const double piece = std::clamp(room - m_margin, kShortPiece, kLongPiece);
      const bool passed = castTo(std::min(length, m_done + piece)) || walkBeside(length);
      const double leastRoom = std::min(m_margin, room - kAlongside * (m_done - before));
      if (m_margin > 0 && roomAround() < leastRoom) return before;
      if (!passed) return std::max(0.0, m_done - kHair);
    }
    return length;
  }

 private:
  double roomAround() const {
    float distance = m_margin + kLongPiece;
    if (m_margin <= 0) return distance;
    float wall[3] = {}, normal[3];
    m_query.findDistanceToWall(m_spot.polygon, &m_spot.point.x, distance, &m_filter, &distance,
                               wall, normal);
    return distance;
  }

  // Moves there, or up to the edge in the way.
  bool castTo(double distance) {
    const PointFlt target(m_from + m_direction * distance);
    dtPolyRef crossed[kMostCrossed];
    int count = 0;
    float share = 0, normal[3];
    m_query.raycast(m_spot.polygon, &m_spot.point.x, &target.x, &m_filter, &share, normal, crossed,
                    &count, kMostCrossed);
    const bool passed = share > 1;
    if (count > 0) m_spot.polygon = crossed[count - 1];
    m_spot.point = passed ? target : m_spot.point + (target - m_spot.point) * share;
    m_done = passed ? distance : m_done + (distance - m_done) * share;
    // The ray is level, but the surface may rise.
    PointFlt onSurface = m_spot.point;
    m_query.closestPointOnPoly(m_spot.polygon, &m_spot.point.x, &onSurface.x, nullptr);
    m_spot.point.y = onSurface.y;
    return passed;
  }

  // A ray along an edge, or through a corner, can stop where he would hardly leave the surface. Who
  // is beside it may go on as long as he comes no farther from it than he was.
  bool walkBeside(double length) {
    const double done = std::min(length, m_done + kShortPiece);
    Point at = m_start + m_direction * done;
    at.y = m_spot.point.y;
    const auto spot = SpotFinder::find(m_query, at, m_aside, kSameFloor);
    if (!spot) return false;
    m_spot = *spot;
    m_done = done;
    m_from = Point(spot->point) - m_direction * done;
    return true;
  }

  static constexpr double kSameFloor = 0.5;  // the heights of neighbouring polygons differ by less

  const dtNavMeshQuery& m_query;
  const dtQueryFilter m_filter;
  const Point m_start;       // of the walker
  Point m_from;              // of the line on the surface that he follows, perhaps a little aside
  const Vector m_direction;  // level, of length 1
  const double m_aside;      // how far from the surface he may be
  Spot m_spot;
  const double m_margin;
  double m_done = 0;
};

}  // namespace

std::optional<double> NavMesh::distanceToSurface(const Point& point, double tolerance) const {
  if (!m_query) return std::nullopt;
  const Point at = m_coordinates.toMesh(point);
  const auto spot = SpotFinder::findStart(*m_query, at, tolerance);
  return spot ? std::optional(std::abs(spot->point.y - at.y)) : std::nullopt;
}

Point NavMesh::moveStraight(const Point& from, const Point& to, double radius,
                            double tolerance) const {
  const Point start = m_coordinates.toMesh(from);
  const Vector way = m_coordinates.toMesh(to) - start;
  const double length = groundLength(way);
  const auto spot = m_query ? SpotFinder::findStart(*m_query, start, tolerance) : std::nullopt;
  if (!spot || length == 0) return to;
  if (!std::isfinite(length)) return from;

  const double margin = std::max(0.0, radius - m_header.entityRadius);
  const double reached =
      StraightMove(*m_query, start, Vector(way.x, 0, way.z) / length, *spot, margin)
          .advance(length);
  return reached == length ? to : from + (to - from) * (reached / length);
}

}  // namespace Navo
