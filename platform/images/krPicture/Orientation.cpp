/*
 * Turns stored pictures upright and finds in a camera's note how they were held. Pixels move one
 * by one into a new buffer of the same size. The sides are swapped last, because the turning of
 * both bytes and floats counts with the stored ones.
 */
#include "krPicture/Orientation.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <utility>

namespace krPicture {
namespace {

template <class T>
std::vector<T> turned(const std::vector<T>& stored, int width, int height, int orientation) {
  const auto has = [=](std::initializer_list<int> some) {
    return std::ranges::find(some, orientation) != some.end();
  };
  const bool liesOnSide = orientation > 4;
  const bool rowsReversed = has({3, 4, 6, 7});
  const bool columnsReversed = has({2, 3, 7, 8});
  std::vector<T> upright(stored.size());
  const T* from = stored.data();
  for (int row = 0; row < height; ++row)
    for (int column = 0; column < width; ++column, from += 4) {
      // Orientation 6 of a stored 9 x 5 picture: its first pixel gets x = 0, y = 4, and after the
      // swap x = 4, y = 0, which is the upper right corner of the upright 5 x 9.
      int x = columnsReversed ? width - 1 - column : column,
          y = rowsReversed ? height - 1 - row : row;
      if (liesOnSide) std::swap(x, y);
      std::copy_n(from, 4, &upright[4 * (std::size_t(liesOnSide ? height : width) * y + x)]);
    }
  return upright;
}

}  // namespace

void putUpright(Picture& picture, int orientation) {
  if (orientation < 2 || orientation > 8) return;
  if (!picture.bytes.empty())
    picture.bytes = turned(picture.bytes, picture.width, picture.height, orientation);
  if (!picture.floats.empty())
    picture.floats = turned(picture.floats, picture.width, picture.height, orientation);
  if (orientation > 4) std::swap(picture.width, picture.height);
}

int orientationOf(Bytes note) {
  constexpr std::array<std::uint8_t, 6> kMark = {'E', 'x', 'i', 'f', 0, 0};
  constexpr int kOrientation = 0x112, kEntry = 12;
  if (note.size() < kMark.size() || !std::ranges::equal(note.first(kMark.size()), kMark)) return 1;
  const Bytes tiff = note.subspan(kMark.size());
  const bool bigEndian = !tiff.empty() && tiff[0] == 'M';
  const auto number = [&](std::size_t at, int size) {  // 0 behind the end
    std::size_t value = 0;
    for (int i = 0; i < size && at + size <= tiff.size(); ++i)
      value = value << 8 | tiff[at + (bigEndian ? i : size - 1 - i)];
    return value;
  };
  // A note that ends before the count gives 0 entries, and so an upright picture.
  const std::size_t directory = number(4, 4), count = number(directory, 2);
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t entry = directory + 2 + kEntry * i;
    // Tag, type and count fill the first 8 bytes of an entry; the value follows.
    if (number(entry, 2) == kOrientation) return int(number(entry + 8, 2));
  }
  return 1;
}

}  // namespace krPicture
