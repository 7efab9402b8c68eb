#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "krLinear/Range.h"

namespace krTess {

// Do boxes, which may be lines or points, come as near as tol?
inline bool boxesMeet(const krLinear::Range2d& a, const krLinear::Range2d& b, double tol) {
  return a.min.x - tol <= b.max.x && b.min.x - tol <= a.max.x && a.min.y - tol <= b.max.y &&
         b.min.y - tol <= a.max.y;
}

inline krLinear::Range2d boxAround(const krLinear::Point2& a, const krLinear::Point2& b) {
  return {{std::min(a.x, b.x), std::min(a.y, b.y)}, {std::max(a.x, b.x), std::max(a.y, b.y)}};
}

// Finds among many rectangles those that meet another. A bounding volume hierarchy, split at
// medians and kept in one array: the middle entry of a range is its node.
class BoxTree {
 public:
  struct Entry {
    krLinear::Range2d box;  // finite
    int id;
    krLinear::Range2d subtree = box;
  };

  BoxTree() = default;
  explicit BoxTree(std::vector<Entry> entries) : m_entries(std::move(entries)) { build(m_entries); }

  // Calls visit(id) for each.
  template <class Visit>
  void forEachMeeting(const krLinear::Range2d& box, const Visit& visit) const {
    search(m_entries, box, visit);
  }

 private:
  static void build(std::span<Entry> range) {
    if (range.empty()) return;
    krLinear::Range2d all;
    for (const Entry& entry : range) all.unite(entry.box);
    const int axis = all.size().y > all.size().x;
    const std::size_t middle = range.size() / 2;
    std::ranges::nth_element(range, range.begin() + middle, {},
                             [axis](const Entry& entry) { return entry.box.mid()[axis]; });
    range[middle].subtree = all;
    build(range.first(middle));
    build(range.subspan(middle + 1));
  }

  template <class Visit>
  static void search(std::span<const Entry> range, const krLinear::Range2d& box,
                     const Visit& visit) {
    const std::size_t middle = range.size() / 2;
    if (range.empty() || !boxesMeet(range[middle].subtree, box, 0)) return;
    if (boxesMeet(range[middle].box, box, 0)) visit(range[middle].id);
    search(range.first(middle), box, visit);
    search(range.subspan(middle + 1), box, visit);
  }

  std::vector<Entry> m_entries;
};

}  // namespace krTess
