/*
 * Packs rectangles by cutting up the free part of the unit square. The first pack makes one
 * attempt at the given sizes: it works out from the back what is still to come, then lets
 * FreeRegions place the items in order. The second sorts a copy by longer side, enlarges small
 * items, and repeats that attempt with ever smaller sizes until it succeeds. Only then are the
 * places scaled up and written back, so the caller's items keep their order and are untouched by
 * failed attempts.
 */
#include "geometry/plane/Packing.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "krGeom/Entity.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"
#include "krUtil/Ordering.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Range2d;
using krLinear::Vector2;

double longerSide(const Range2d& item) { return std::max(item.size().x, item.size().y); }

// What is free of the unit square. An item takes the lower left corner of the first region that can
// hold it, and leaves up to two others in its place: the one above or beside it, then the rest.
class FreeRegions {
 public:
  // Regions too small for what is still to come are forgotten.
  bool take(Range2d& item, const Vector2& smallestToCome) {
    const Vector2 size = item.max - item.min;
    const auto canHold = [&](const Range2d& region) { return fits(size, region.max - region.min); };
    Range2d* region = std::find_if(m_regions.begin(), m_regions.end(), canHold);
    // A negative size would fit into any region, so it is refused here.
    if (region == m_regions.end() || !(size.x >= 0 && size.y >= 0)) return false;
    Range2d place = *region, rests[2];
    int numRests = 0, numCuts = 0;
    while (numCuts++ < 2) {
      // For an item of 0.6 by 0.3 in the whole square the slack is (0.4, 0.7). The first cut runs
      // across y and leaves 1 by 0.7 above, the second across x and leaves 0.4 by 0.3 beside it.
      const Vector2 slack = place.max - place.min - size;
      // A region that matches within the tolerance is taken whole instead of leaving a sliver, so
      // the item's size may change by that little.
      if (equivalent(slack, Vector2::zero, krLinear::epsilonTol)) break;
      const int axis = slack.x > slack.y ? 0 : 1;
      Range2d rest = place;
      place.max[axis] = rest.min[axis] = place.min[axis] + size[axis];
      if (fits(smallestToCome, rest.max - rest.min)) rests[numRests++] = rest;
    }
    if (numRests == 0) {
      m_regions.erase(region);
    } else {
      *region = rests[0];
      if (numRests == 2) m_regions.insert(region, rests[1]);
    }
    item = place;
    return true;
  }

 private:
  static bool fits(const Vector2& size, const Vector2& room) {
    return room.x - size.x >= -krLinear::epsilonTol && room.y - size.y >= -krLinear::epsilonTol;
  }

  kr::vector<Range2d> m_regions{Range2d::unitSquare};
};

void printPlace(const Range2d& from, const Range2d& to) {
  debugChannel().print("Packed (%.4f,%.4f)-(%.4f,%.4f) to", from.min.x, from.min.y, from.max.x,
                       from.max.y);
  debugChannel().print(" (%.4f,%.4f)-(%.4f,%.4f)\n", to.min.x, to.min.y, to.max.x, to.max.y);
}

}  // namespace

bool pack(kr::vector<Range2d>& items) {
  // The last item is the smallest when sorted by longer side; if even that is too long, the
  // attempt ends before anything is moved.
  if (!items.isEmpty() && longerSide(items.back()) > 1) return false;
  kr::vector<Vector2> smallestToCome(items.size());
  Vector2 smallest(HUGE_VAL, HUGE_VAL);
  for (int i = items.size() - 1; i >= 0; --i) {
    // Width and height are least separately, among the items after i. For (0.6, 0.5), (0.5, 0.2),
    // (0.3, 0.4) the first entry is (0.3, 0.2). The last is infinite, so nothing is kept after the
    // last item.
    smallestToCome[i] = smallest;
    const Vector2 size = items[i].max - items[i].min;
    smallest = {std::min(smallest.x, size.x), std::min(smallest.y, size.y)};
  }
  FreeRegions regions;
  for (int i = 0; i < items.size(); ++i) {
    if (!regions.take(items[i], smallestToCome[i])) return false;
  }
  return true;
}

void pack(kr::vector<Range2d>& items, int steps) {
  krOS::StopWatch watch;
  watch.start();
  kr::vector<int> order;
  double longest = 0;
  for (int i = 0; i < items.size(); ++i) {
    const Point2 size = items[i].size();
    // Negated so that NaN is skipped as well; an infinite side makes the sum infinite.
    if (!(size.x >= 0 && size.y >= 0 && std::isfinite(size.x + size.y))) continue;
    order.append(i);
    longest = std::max(longest, longerSide(items[i]));
  }
  // Also keeps 1 / longest below from becoming infinite.
  if (steps <= 0 || longest < DBL_MIN) return;
  krUtil::smpSort(order.begin(), order.end(), [&](int a, int b) {
    const double sizeA = longerSide(items[a]), sizeB = longerSide(items[b]);
    // Equal sides fall back to the index, which makes the order, and with it the packing, unique.
    return sizeA != sizeB ? sizeA > sizeB : a < b;
  });
  // Small ones are enlarged first: they would fit at once and leave the square nearly empty.
  const double enlarging = std::max(1.0, 1 / longest);
  kr::vector<Range2d> work;
  for (const int i : order) {
    const Point2 size = items[i].size();
    work.append({{0, 0}, {size.x * enlarging, size.y * enlarging}});
  }

  // Very many steps would round to a factor of 1 and no progress.
  const float factor = std::min(std::pow(0.499f, 1.f / steps), 0.9999f);
  // The factor applied to the sides so far, counted from the enlarged sizes; the area shrinks by
  // its square.
  float coverage = 1;
  int attempts = 1;
  for (; !pack(work); ++attempts) {
    coverage *= factor;
    // A failed attempt has already moved some items, so each goes back to the origin with its
    // smaller size.
    for (Range2d& item : work) item.set({0, 0}, {item.size().x * factor, item.size().y * factor});
  }

  Range2d all;
  for (int k = 0; k < order.size(); ++k) {
    if (k < 6) printPlace(items[order[k]], work[k]);
    all.unite(work[k]);
  }
  // If the packed items reach only 0.8, they are scaled by 1.25. One factor for both axes keeps
  // their proportions.
  double scale = 1 / longerSide(all);
  if (scale > 1.01)
    debugChannel().print("Scaling packing by %.2f\n", scale);
  else
    scale = 1;
  for (int k = 0; k < order.size(); ++k) {
    const auto& [low, high] = work[k];
    items[order[k]].set({low.x * scale, low.y * scale}, {high.x * scale, high.y * scale});
  }
  debugChannel().print("Packed %d items with %.2f coverage in %d iterations in %.2f seconds.\n",
                       items.size(), coverage, attempts, watch.clear());
}

}  // namespace krGeom
