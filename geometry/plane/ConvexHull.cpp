// Points surely inside are dropped in one pass, the rest is sorted and walked around (Andrew's
// monotone chain). For most sets next to nothing is left to sort. The smallest rectangle has a side
// on an edge of the hull, and one turn around the hull tries them all.

#include "geometry/plane/ConvexHull.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>

#include "geometry/plane/predicates.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector2;
using Points = kr::vector<Point2>;

struct Item {
  Point2 point;
  int index;

  // From the lowest point up, from right to left where they are level.
  friend bool operator<(const Item& a, const Item& b) {
    const Point2 &p = a.point, &q = b.point;
    return p.y != q.y ? p.y < q.y : p.x != q.x ? p.x > q.x : a.index < b.index;
  }
};

// What may lie on the hull: everything but the points surely inside the octagon of the outermost
// points in eight directions.
kr::vector<Item> findCandidates(const Points& points) {
  constexpr int kCorners = 8;
  constexpr int kDirections[kCorners][2] = {{0, -1}, {1, -1}, {1, 0},  {1, 1},
                                            {0, 1},  {-1, 1}, {-1, 0}, {-1, -1}};
  double reach[kCorners];
  Point2 corners[kCorners + 1];
  std::fill(reach, reach + kCorners, -HUGE_VAL);
  for (const Point2& p : points) {
    for (int k = 0; k < kCorners; ++k) {
      const double value = p.x * kDirections[k][0] + p.y * kDirections[k][1];
      if (value > reach[k]) reach[k] = value, corners[k] = p;
    }
  }
  corners[kCorners] = corners[0];
  Vector2 sides[kCorners];
  int numSides = 0;
  Point2 starts[kCorners];
  for (int k = 0; k < kCorners; ++k) {
    if (corners[k] == corners[k + 1]) continue;
    starts[numSides] = corners[k];
    sides[numSides++] = corners[k + 1] - corners[k];
  }
  const auto isInside = [&](const Point2& p) {
    for (int k = 0; k < numSides; ++k) {
      const double left = sides[k].x * (p.y - starts[k].y),
                   right = sides[k].y * (p.x - starts[k].x);
      if (!(left - right > 1e-15 * (std::abs(left) + std::abs(right)))) return false;
    }
    return numSides > 2;
  };
  kr::vector<Item> candidates;
  for (int i = 0; i < points.size(); ++i) {
    const Point2& p = points[i];
    if (std::isfinite(p.x + p.y) && !isInside(p)) candidates.append({p, i});
  }
  return candidates;
}

// Deals the items out to as many levels first, which leaves little to sort for most sets.
void sortItems(kr::vector<Item>& items) {
  const int n = items.size();
  double low = HUGE_VAL, high = -HUGE_VAL;
  for (const Item& item : items) {
    low = std::min(low, item.point.y);
    high = std::max(high, item.point.y);
  }
  const double scale = (n - 1) / (high - low);
  if (n < 1000 || !std::isfinite(scale)) return std::sort(items.begin(), items.end());
  const auto levelOf = [&](const Item& item) { return int((item.point.y - low) * scale); };
  kr::vector<int> ends(n + 1);
  for (const Item& item : items) ++ends[levelOf(item) + 1];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  kr::vector<Item> sorted(n);
  for (const Item& item : items) sorted[ends[levelOf(item)]++] = item;
  for (int level = 0, begin = 0; level < n; begin = ends[level++]) {
    if (ends[level] - begin > 1) std::sort(sorted.begin() + begin, sorted.begin() + ends[level]);
  }
  items.swap(sorted);
}

template <class Line>
Points collectVertices(const kr::vector<const Line*>& lines) {
  Points points;
  for (const Line* line : lines) {
    for (int i = 0; i < line->getNumVertices(); ++i) {
      const auto& p = line->getVertex(i).point;
      points.append({p.x, p.y});
    }
  }
  return points;
}

template <class Line>
bool hullOf(const kr::vector<const Line*>& lines, kr::vector<Point>& hull) {
  Points corners;
  if (!convexHull2d(collectVertices(lines), corners)) return false;
  hull.clear();
  for (const Point2& p : corners) hull.append(Point(p));
  return true;
}

// A rectangle with its lower side on an edge of the hull.
struct Bound {
  Point2 origin;
  Vector2 along, up;  // the sides

  double area() const { return std::abs(cross(along, up)); }
};

// Rotating calipers: while the edge turns once around, so do the points farthest along it, across
// it and back.
void findBounds(const Points& hull, Bound& smallest, Bound& largest) {
  const int n = hull.size();
  int ends[3] = {0, 0, 0};  // farthest along, across and against the edge
  for (int i = 0; i < n; ++i) {
    const Vector2 u = (hull[(i + 1) % n] - hull[i]) / distance(hull[(i + 1) % n], hull[i]);
    const Vector2 directions[3] = {u, {-u.y, u.x}, -u};
    double reach[3];
    for (int k = 0; k < 3; ++k) {
      // Each starts no sooner than the one before.
      if (i == 0) ends[k] = k == 0 ? 1 : ends[k - 1];
      for (int step = 0; step < n; ++step) {
        const int next = (ends[k] + 1) % n;
        if (!((hull[next] - hull[ends[k]]) * directions[k] > 0)) break;
        ends[k] = next;
      }
      reach[k] = (hull[ends[k]] - hull[i]) * directions[k];
    }
    const Bound bound{hull[i] - u * reach[2], u * (reach[0] + reach[2]), directions[1] * reach[1]};
    if (i == 0) smallest = largest = bound;
    if (bound.area() > largest.area())
      largest = bound;
    else if (bound.area() < smallest.area())
      smallest = bound;
  }
}

// Begins with the side that runs most to the right; at 45 degrees with the lower one.
Rect2 toRectangle(const Bound& b) {
  const Point2 p[] = {b.origin, b.origin + b.along, b.origin + b.along + b.up, b.origin + b.up};
  const auto slope = [&](int i) {
    const Vector2 side = p[(i + 1) % 4] - p[i];
    return side.x / side.length();
  };
  int k = 0;
  for (int i = 1; i < 4; ++i) {
    const double gain = slope(i) - slope(k);
    if (gain > 1e-9 || (gain > -1e-9 && p[i].y < p[k].y)) k = i;
  }
  return {{p[k], p[(k + 1) % 4], p[(k + 3) % 4], p[(k + 2) % 4]}};
}

constexpr int kAround[] = {0, 1, 3, 2};  // the corners, counterclockwise
constexpr int kSigns[][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};

void setSquareUpright(Rect2& rectangle) {
  Point2(&corners)[4] = rectangle.corners;
  double sides[4], mean = 0;
  Vector2 centre;
  for (int i = 0; i < 4; ++i) {
    sides[i] = distance(corners[kAround[i]], corners[kAround[(i + 1) % 4]]);
    mean += sides[i] / 4;
    centre += corners[i].asVector() / 4;
  }
  for (const double side : sides) {
    if (std::abs(side - mean) > 1e-6) return;
  }
  for (int i = 0; i < 4; ++i) {
    corners[kAround[i]].set(centre.x + kSigns[i][0] * mean / 2, centre.y + kSigns[i][1] * mean / 2);
  }
}

void grow(Rect2& rectangle, double margin) {
  Point2(&corners)[4] = rectangle.corners;
  const auto same = [&](int i, int k) {
    return equivalent(corners[i], corners[k], krLinear::epsilonTol);
  };
  Vector2 x(1, 0);
  if (!same(0, 1)) {
    x = corners[1] - corners[0];
  } else if (!same(0, 2)) {
    const Vector2 y = corners[2] - corners[0];
    x = {y.y, -y.x};
  }
  x /= x.length();
  for (int i = 0; i < 4; ++i) {
    corners[kAround[i]] += (x * kSigns[i][0] + x.orthogonalVector() * kSigns[i][1]) * margin;
  }
}

template <class Line>
void boundOf(const kr::vector<const Line*>& lines, double margin, Rect2& rectangle, float& ratio) {
  Points hull;
  ratio = 0;
  if (!convexHull2d(collectVertices(lines), hull) || hull.isEmpty()) return;
  if (hull.size() < 3) {
    const Point2 &a = hull.front(), &b = hull.back();
    rectangle = {{a, b, a, b}};
    ratio = hull.size() == 1 ? 1 : FLT_MAX;
  } else {
    Bound smallest, largest;
    findBounds(hull, smallest, largest);
    rectangle = toRectangle(smallest);
    ratio = float(largest.area()) / float(smallest.area());
  }
  setSquareUpright(rectangle);
  if (margin != 0) grow(rectangle, margin);
}

}  // namespace

// Andrew's way: up along the right side of the sorted points and down along the left one.
bool convexHull2d(const Points& points, kr::vector<int>& hull) {
  hull.clear();
  if (points.size() < 3) {
    hull.setSize(points.size());
    std::iota(hull.begin(), hull.end(), 0);
    return true;
  }
  kr::vector<Item> items = findCandidates(points);
  sortItems(items);
  const auto isSame = [](const Item& a, const Item& b) { return a.point == b.point; };
  items.erase(std::unique(items.begin(), items.end(), isSame), items.end());
  if (items.size() < 2) {  // all in one place
    hull = {0, points.size() - 1};
    return true;
  }

  kr::vector<Item> corners;
  const auto add = [&](const Item& item, int keep) {
    while (corners.size() > keep &&
           !(orient2d(corners[corners.size() - 2].point, corners.back().point, item.point) > 0)) {
      corners.eraseBack();
    }
    corners.append(item);
  };
  for (int i = 0; i < items.size(); ++i) add(items[i], 1);
  const int top = corners.size();
  for (int i = items.size() - 2; i >= 0; --i) add(items[i], top);
  corners.eraseBack();  // the first again
  for (const Item& corner : corners) hull.append(corner.index);
  return true;
}

bool convexHull2d(const Points& points, Points& hull) {
  kr::vector<int> indices;
  if (!convexHull2d(points, indices)) return false;
  Points corners;
  for (const int i : indices) corners.append(points[i]);
  hull.swap(corners);
  return true;
}

bool convexHull2d(const kr::vector<const Polyline*>& lines, kr::vector<Point>& hull) {
  return hullOf(lines, hull);
}
bool convexHull2d(const kr::vector<const Polyline2d*>& lines, kr::vector<Point>& hull) {
  return hullOf(lines, hull);
}

void minAreaBound(const kr::vector<const Polyline*>& lines, double margin, Rect2& rectangle,
                  float& ratio) {
  boundOf(lines, margin, rectangle, ratio);
}
void minAreaBound(const kr::vector<const Polyline2d*>& lines, double margin, Rect2& rectangle,
                  float& ratio) {
  boundOf(lines, margin, rectangle, ratio);
}

}  // namespace krGeom
