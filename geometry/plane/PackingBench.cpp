/*
 * Times one packing attempt against stb_rect_pack on equal rectangles, in fractions of the square
 * for pack and in whole units for stb. Both overwrite their input, so each run starts from a copy.
 * A failure on either side is remembered and reported at the end.
 */
#define STB_RECT_PACK_IMPLEMENTATION
#include <stb/stb_rect_pack.h>

#include <random>
#include <vector>

#include "geometry/plane/Packing.h"
#include "tools/Compare.h"

// One attempt at 10,000 items that just fit, the largest first.
int main() {
  std::mt19937 random(1);
  std::vector<int> sides;
  for (int i = 0; i < 20000; ++i) sides.push_back(20 + int(random() % 130));
  std::sort(sides.rbegin(), sides.rend());
  constexpr int kSize = 10240;
  kr::vector<krLinear::Range2d> items;
  std::vector<stbrp_rect> rectangles;
  for (int i = 0; i < 10000; ++i) {
    // Neighbours in the falling order form a rectangle, so w is at least h and the longest come
    // first.
    const int w = sides[2 * i], h = sides[2 * i + 1];
    items.append({krLinear::Point2(0, 0), krLinear::Point2(w / double(kSize), h / double(kSize))});
    rectangles.push_back({i, w, h, 0, 0, 0});
  }
  bool fits = true;
  bench::compare(
      "10,000 rectangles", 3,
      [&] {
        kr::vector<krLinear::Range2d> work = items;
        fits = krGeom::pack(work);
        bench::keep(work);
      },
      [&] {
        std::vector<stbrp_rect> work = rectangles;
        std::vector<stbrp_node> nodes(kSize);
        stbrp_context context;
        // As many nodes as units of width, so that stb need not round the widths.
        stbrp_init_target(&context, kSize, kSize, nodes.data(), kSize);
        fits &= stbrp_pack_rects(&context, work.data(), int(work.size()));
        bench::keep(work);
      });
  if (!fits) std::puts("Not all fitted.");
}
