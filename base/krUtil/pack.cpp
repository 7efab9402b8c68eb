#include "krUtil/pack.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

#include "krUtil/Ordering.h"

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

}  // namespace

int ceilPowerOfTwo(int n) {
  return n < 2 ? 1 : n > 1 << 30 ? 1 << 30 : static_cast<int>(std::bit_ceil<unsigned>(n));
}

// Highest first along a skyline, in widths from the square root of the area upwards; the smallest
// result counts, the squarer one among equals.
IntRange2d pack(kr::vector<IntRange2d>& rectangles, bool powerOfTwo) {
  Ordering order;
  order.resize(rectangles.size());
  auto higher = [](const IntRange2d& a, const IntRange2d& b) {
    return a.height != b.height ? a.height > b.height : a.width > b.width;
  };
  std::stable_sort(
      order.data(), order.data() + order.size(),
      Ordering::IndexedBinaryPredicate<IntRange2d, decltype(higher)>(rectangles.data(), higher));

  double area = 0;
  int widest = 0;
  for (IntRange2d& r : rectangles) {
    r.x = r.y = 0;
    if (r.width <= 0 || r.height <= 0) continue;
    area += double(r.width) * r.height;
    widest = std::max(widest, r.width);
  }
  if (!widest) return powerOfTwo ? IntRange2d{0, 0, 1, 1} : IntRange2d();

  constexpr int kMost = std::numeric_limits<int>::max();
  kr::vector<IntRange2d> best;
  IntRange2d bestCover;
  double bestScore = std::numeric_limits<double>::infinity();
  double width = std::max<double>(widest, std::ceil(std::sqrt(area)));
  for (int attempt = 0; attempt < 8; ++attempt, width *= powerOfTwo ? 2 : 1.08) {
    IntRange2d cover{0, 0, static_cast<int>(std::min<double>(width, kMost)), 0};
    if (powerOfTwo) cover.width = ceilPowerOfTwo(cover.width);
    kr::vector<IntRange2d> placed = rectangles;
    Skyline skyline(std::max(cover.width, widest));
    std::int64_t top = 0;
    int right = 0;
    for (int i = 0; i < order.size(); ++i) {
      IntRange2d& r = placed[order[i]];
      if (r.width <= 0 || r.height <= 0) continue;
      top = std::max(top, skyline.place(r));
      right = std::max(right, r.x + r.width);
    }
    cover = {0, 0, right, static_cast<int>(std::min<std::int64_t>(top, kMost))};
    if (powerOfTwo) cover = {0, 0, ceilPowerOfTwo(cover.width), ceilPowerOfTwo(cover.height)};
    const double score =
        double(cover.width) * cover.height + std::abs(double(cover.width) - cover.height) / kMost;
    if (top <= kMost && score < bestScore) bestScore = score, bestCover = cover, best.swap(placed);
  }
  if (best.isEmpty()) throw std::bad_alloc();
  rectangles.swap(best);
  return bestCover;
}

}  // namespace krUtil
