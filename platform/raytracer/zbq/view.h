#pragma once

#include <functional>
#include <span>
#include <vector>

#include "zbq/tracer.h"

namespace zbq {

struct Filter {
  int type = 0;  // 0: all places in the pixel count alike, else the middle counts most
  float width = 1, height = 1;  // in pixels
  bool operator==(const Filter&) const = default;
};

struct ViewSettings {
  int width = 0, height = 0;  // in pixels
  // Inverse of view times projection for row vectors: x and y from -1 to 1, y upward, depth 0 near
  // and 1 far.
  double clipToWorld[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  int left = 0, top = 0;      // place in a larger picture that is made in pieces
  float backgroundAlpha = 0;  // of what the picture lies on, and shows where nothing covers it
  Filter filter = {};
  TraceSettings trace = {};
  bool operator==(const ViewSettings&) const = default;
};

// A picture that gets better pass by pass. A pass sends one ray through every pixel. What a pass
// adds to a pixel depends on nothing but the pixel and the pass, not on threads or pieces.
class View {
 public:
  using Stop = std::function<bool()>;  // asked before each tile, from several threads at once

  void start(const ViewSettings& settings);

  // The whole picture at once, each ray standing for a square of 1, 2, 4 or 8 pixels: the smallest
  // that should take no more than these seconds.
  void sketch(const Scene& scene, float seconds);

  // Goes on until every tile has had that many passes or is good enough: after 16 of them, when the
  // mean error of its brightness is below `noise` (in steps of 1/255; 0: never).
  void refine(const Scene& scene, int passes, float noise = 0, const Stop& stop = nullptr);

  // Red, green, blue and alpha, top row first: light values, none negative or infinite.
  std::span<const Vec4f> picture() const { return m_picture; }
  int passes() const;  // that every unfinished tile has had; the most of any when all are finished
  bool isFinished() const;

 private:
  struct Tile {
    int left, top;
    int passes = 0;
    bool finished = false;
  };

  Vec4f sample(Tracer& tracer, Random& random, double x, double y) const;
  void trace(const Scene& scene, Tile& tile, float noise);

  ViewSettings m_settings;
  std::vector<Tile> m_tiles;
  std::vector<Vec4f> m_picture;     // means so far
  std::vector<Vec2f> m_brightness;  // of each pixel: sums of the values and of their squares
  double m_samplesPerSecond = 0;
};

}  // namespace zbq
