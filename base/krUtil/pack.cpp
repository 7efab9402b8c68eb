#include "krUtil/pack.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

namespace krUtil {
namespace {

// The upper edge of what is packed: steps from left to right, the last one at the right border.
class Skyline {
 public:
  explicit Skyline(int width) : m_steps{{0, 0}, {width, 0}} {}

  // Puts the rectangle where its top comes lowest and returns that top.
  std::int64_t place(IntRange2d& r) {
    std::int64_t lowest = std::numeric_limits<std::int64_t>::max();
    int best = 0;
    for (int i = 0; i + 1 < m_steps.size(); ++i) {
      const std::int64_t right = m_steps[i].x + std::int64_t{r.width};
      if (right > m_steps.back().x) break;
      std::int64_t y = 0;
      for (int k = i; m_steps[k].x < right; ++k) y = std::max(y, m_steps[k].y);
      if (y < lowest) lowest = y, best = i;
    }
    r.x = m_steps[best].x;
    r.y = static_cast<int>(std::min<std::int64_t>(lowest, std::numeric_limits<int>::max()));
    raise(best, r.x + r.width, lowest + r.height);
    return lowest + r.height;
  }

 private:
  struct Step {
    int x;
    std::int64_t y;  // from here to the next step
  };

  void raise(int first, int right, std::int64_t y) {
    int last = first;  // the step in which the right edge lies
    while (m_steps[last + 1].x < right) ++last;
    const std::int64_t after = m_steps[last].y;
    const bool cut = right < m_steps[last + 1].x;
    m_steps.erase(m_steps.begin() + first + 1, m_steps.begin() + last + 1);
    m_steps[first].y = y;
    if (cut) m_steps.insert(m_steps.begin() + first + 1, Step{right, after});
  }

  kr::vector<Step> m_steps;
};

bool isEmpty(const IntRange2d& r) { return r.width <= 0 || r.height <= 0; }

struct Extent {
  std::int64_t width = 0, height = 0;

  double area() const { return double(width) * height; }
};

// Sets the corners in the given order and returns how much room that takes.
Extent placeAll(kr::vector<IntRange2d>& rectangles, const kr::vector<int>& order, int width,
                bool powerOfTwo) {
  Skyline skyline(width);
  Extent extent;
  for (int i : order) {
    IntRange2d& r = rectangles[i];
    extent.height = std::max(extent.height, skyline.place(r));
    extent.width = std::max<std::int64_t>(extent.width, r.x + r.width);
  }
  if (!powerOfTwo) return extent;
  auto raised = [](std::int64_t n) { return std::bit_ceil(static_cast<std::uint64_t>(n)); };
  return {static_cast<std::int64_t>(raised(extent.width)),
          static_cast<std::int64_t>(raised(extent.height))};
}

}  // namespace

int ceilPowerOfTwo(int n) {
  return n < 2 ? 1 : n > 1 << 30 ? 1 << 30 : static_cast<int>(std::bit_ceil<unsigned>(n));
}

// Highest first along a skyline, in several widths from the square root of the area upwards; the
// width with the smallest result counts.
IntRange2d pack(kr::vector<IntRange2d>& rectangles, bool powerOfTwo) {
  kr::vector<int> order;
  double area = 0;
  int widest = 0;
  for (int i = 0; i < rectangles.size(); ++i) {
    IntRange2d& r = rectangles[i];
    r.x = r.y = 0;
    if (isEmpty(r)) continue;
    order.append(i);
    area += double(r.width) * r.height;
    widest = std::max(widest, r.width);
  }
  std::stable_sort(order.begin(), order.end(), [&](int i, int k) {
    const IntRange2d &a = rectangles[i], &b = rectangles[k];
    return a.height != b.height ? a.height > b.height : a.width > b.width;
  });

  constexpr int kMost = std::numeric_limits<int>::max();
  double width = std::max<double>(widest, std::ceil(std::sqrt(area)));
  if (powerOfTwo) width = std::bit_ceil(static_cast<std::uint64_t>(width));
  int bestWidth = kMost;
  Extent best{kMost, kMost};
  for (int attempt = 0; attempt < 8 && width <= kMost; ++attempt) {
    const int tried = static_cast<int>(width);
    const Extent extent = placeAll(rectangles, order, tried, powerOfTwo);
    if (extent.area() < best.area()) best = extent, bestWidth = tried;
    width *= powerOfTwo ? 2 : 1.08;
  }
  best = placeAll(rectangles, order, bestWidth, powerOfTwo);
  if (best.width > kMost || best.height > kMost) throw std::bad_alloc();
  return {0, 0, static_cast<int>(best.width), static_cast<int>(best.height)};
}

}  // namespace krUtil
