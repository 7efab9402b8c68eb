#include "geometry/plane/Packing.h"

#include <algorithm>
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

// A region is free, holds an item or is cut in two. Each knows the greatest width and height of
// the free regions in it, so that full parts are passed over at once.
class PlacementTree {
 public:
  PlacementTree() { m_nodes.append(Node(Range2d::unitSquare, 0)); }

  // Takes the first free region that is large enough, and its lower left corner.
  bool insert(Range2d& item) {
    const Vector2 size = item.max - item.min;
    int i = 0;
    while (!m_nodes[i].canHold(size) || m_nodes[i].firstChild) {
      if (m_nodes[i].canHold(size)) {
        i = m_nodes[i].firstChild;
        continue;
      }
      while (i && isSecond(i)) i = m_nodes[i].parent;
      if (!i) return false;
      ++i;
    }
    item = place(i, size);
    return true;
  }

 private:
  struct Node {
    Range2d area;
    Vector2 free;  // none: below 0
    int parent;
    int firstChild = 0;  // the second one follows it

    Node(const Range2d& area, int parent) : area(area), free(area.max - area.min), parent(parent) {}
    bool canHold(const Vector2& size) const {
      return free.x - size.x >= -krLinear::epsilonTol && free.y - size.y >= -krLinear::epsilonTol;
    }
  };
  static bool isSecond(int i) { return i % 2 == 0; }

  Range2d place(int i, const Vector2& size) {
    for (;;) {
      const Range2d area = m_nodes[i].area;
      const Vector2 slack = area.max - area.min - size;
      if (equivalent(slack, Vector2::zero, krLinear::epsilonTol)) break;
      const int axis = slack.x > slack.y ? 0 : 1;
      Range2d first = area, second = area;
      first.max[axis] = second.min[axis] = area.min[axis] + size[axis];
      const int child = m_nodes.size();
      m_nodes.append(Node(first, i));
      m_nodes.append(Node(second, i));
      m_nodes[i].firstChild = child;
      i = child;
    }
    const Range2d place = m_nodes[i].area;
    m_nodes[i].free = {-1, -1};
    while (i) {
      i = m_nodes[i].parent;
      const Vector2& a = m_nodes[m_nodes[i].firstChild].free;
      const Vector2& b = m_nodes[m_nodes[i].firstChild + 1].free;
      const Vector2 free(std::max(a.x, b.x), std::max(a.y, b.y));
      if (free == m_nodes[i].free) break;
      m_nodes[i].free = free;
    }
    return place;
  }

  kr::vector<Node> m_nodes;
};

void printPlace(const Range2d& from, const Range2d& to) {
  debugChannel().print("Packed (%.4f,%.4f)-(%.4f,%.4f) to", from.min.x, from.min.y, from.max.x,
                       from.max.y);
  debugChannel().print(" (%.4f,%.4f)-(%.4f,%.4f)\n", to.min.x, to.min.y, to.max.x, to.max.y);
}

}  // namespace

bool pack(kr::vector<Range2d>& items) {
  if (!items.isEmpty() && longerSide(items.back()) > 1) return false;
  PlacementTree tree;
  for (Range2d& item : items) {
    if (!tree.insert(item)) return false;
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
    if (!(size.x >= 0 && size.y >= 0 && std::isfinite(size.x + size.y))) continue;
    order.append(i);
    longest = std::max(longest, longerSide(items[i]));
  }
  if (steps <= 0 || longest == 0) return;
  krUtil::smpSort(order.begin(), order.end(), [&](int a, int b) {
    const double sizeA = longerSide(items[a]), sizeB = longerSide(items[b]);
    return sizeA != sizeB ? sizeA > sizeB : a < b;
  });
  kr::vector<Range2d> work;
  for (const int i : order) work.append(items[i]);

  // Very many steps would round to a factor of 1 and no progress.
  const float factor = std::min(std::pow(0.499f, 1.f / steps), 0.9999f);
  float coverage = 1;
  int attempts = 1;
  for (; !pack(work); ++attempts) {
    coverage *= factor;
    for (Range2d& item : work) item.set({0, 0}, {item.size().x * factor, item.size().y * factor});
  }

  Range2d all;
  for (int k = 0; k < order.size(); ++k) {
    if (k < 6) printPlace(items[order[k]], work[k]);
    all.unite(work[k]);
  }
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
