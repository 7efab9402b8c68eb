#include "image/ImageMask.h"

#include <vector>

#include "image/ImageConvert.h"

namespace krImage {
namespace {

using Bytes = TypedImage<unsigned char>;

// Calls set(i, value) for each place of a line of n between two covered ones: the line from one
// value to the other, or the one value beyond the outer ones, where `before` is -1 or `after` is n.
template <class Value, class Set>
void fillGap(int before, int after, int n, Value value, Set set) {
  if (before + 1 == after || (before < 0 && after == n)) return;
  const float from = value(before < 0 ? after : before), to = value(after == n ? before : after);
  const bool isBetween = before >= 0 && after < n;
  for (int i = before + 1; i < after; ++i)
    set(i, isBetween ? from + (to - from) * float(i - before) / float(after - before) + 0.4999f
                     : from);
}

void fillPass(const Bytes& mask, Bytes& values, Bytes& marks) {
  const int width = mask.xSize(), height = mask.ySize();
  for (int y = 0; y < height; ++y)
    for (int x = 0, last = -1; x <= width; ++x) {
      if (x < width && mask.pixel(x, y) == 0) continue;
      fillGap(
          last, x, width, [&](int i) { return values.pixel(i, y); },
          [&](int i, float value) { values.pixel(i, y) = toByte(value), marks.pixel(i, y) = 255; });
      last = x;
    }

  // Where the row has set a value, row and column share. All columns go down together, since each
  // for itself would wait for memory at every step.
  std::vector<int> last(width, -1);
  for (int y = 0; y <= height; ++y)
    for (int x = 0; x < width; ++x) {
      if (y < height && mask.pixel(x, y) == 0) continue;
      fillGap(
          last[x], y, height, [&](int i) { return values.pixel(x, i); },
          [&](int i, float value) {
            unsigned char &pixel = values.pixel(x, i), &mark = marks.pixel(x, i);
            const unsigned char own = toByte(value);
            pixel = mark ? toByte((float(own) + float(pixel)) * 0.5f + 0.4999f) : own;
            mark = 255;
          });
      last[x] = y;
    }
}

}  // namespace

void imageInterpolate(const Bytes& mask, Bytes& values) {
  if (mask.xSize() != values.xSize() || mask.ySize() != values.ySize() || mask.area() == 0) return;
  Bytes marks(mask.xSize(), mask.ySize());
  fillBlack(marks);
  fillPass(mask, values, marks);
  // Rows and columns without a covered pixel follow from those that now have values.
  imageMax(mask, marks, marks);
  Bytes unused(mask.xSize(), mask.ySize());
  fillBlack(unused);
  fillPass(marks, values, unused);
}

namespace {

enum Direction : unsigned char { kNone, kUp, kRight, kDown, kLeft, kUsed };

struct Corner {
  Direction leaves[4];  // for an outline that arrives going up, right, down, left
};

// By which of the four pixels around a corner lie outside: 1 upper left, 2 upper right, 4 lower
// left, 8 lower right. The region is kept on the right hand.
constexpr Corner kCorners[16] = {{{kNone, kNone, kNone, kNone}},  {{kNone, kUp, kNone, kNone}},
                                 {{kNone, kNone, kRight, kNone}}, {{kNone, kRight, kNone, kNone}},
                                 {{kLeft, kNone, kNone, kNone}},  {{kUp, kNone, kNone, kNone}},
                                 {{kRight, kNone, kLeft, kNone}}, {{kRight, kNone, kNone, kNone}},
                                 {{kNone, kNone, kNone, kDown}},  {{kNone, kDown, kNone, kUp}},
                                 {{kNone, kNone, kDown, kNone}},  {{kNone, kDown, kNone, kNone}},
                                 {{kNone, kNone, kNone, kLeft}},  {{kNone, kNone, kNone, kUp}},
                                 {{kNone, kNone, kLeft, kNone}},  {{kNone, kNone, kNone, kNone}}};

void addCorner(Boundary3d& boundary, int x, int y, int step) {
  for (const int value : {x, y, 0}) boundary.points.append(float(value));
  for (const int value : {step, 0}) boundary.parameters.append(float(value));
}

}  // namespace

void computeMaskBoundaries(const Bytes& mask, kr::list<Boundary3d>& boundaries) {
  boundaries.clear();
  if (mask.area() == 0) return;
  const int width = mask.xSize() + 1, height = mask.ySize() + 1;
  const auto isOutside = [&](int x, int y) {
    return !mask.contains(x, y) || mask.pixel(x, y) < 128;
  };
  std::vector<Corner> corners(std::size_t(width) * height);
  const auto at = [&](int x, int y) -> Corner& { return corners[x + std::size_t(y) * width]; };
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      at(x, y) = kCorners[isOutside(x - 1, y - 1) | isOutside(x, y - 1) << 1 |
                          isOutside(x - 1, y) << 2 | isOutside(x, y) << 3];

  for (int startY = 0; startY < height; ++startY)
    for (int startX = 0; startX < width; ++startX) {
      int x = startX, y = startY;
      Direction direction = kNone;
      for (Direction& leaves : at(x, y).leaves)
        if (leaves != kNone && leaves != kUsed) direction = std::exchange(leaves, kUsed);
      if (direction == kNone) continue;

      boundaries.append(Boundary3d());
      Boundary3d& boundary = boundaries.back();
      addCorner(boundary, x, y, 0);
      for (int step = 1; direction != kUsed; ++step) {
        x += (direction == kRight) - (direction == kLeft);
        y += (direction == kDown) - (direction == kUp);
        const Direction next = std::exchange(at(x, y).leaves[direction - 1], kUsed);
        if (next != direction) addCorner(boundary, x, y, step);
        direction = next;
      }
    }
}

}  // namespace krImage
