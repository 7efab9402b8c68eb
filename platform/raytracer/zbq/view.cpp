/*
 * Renders a picture progressively on several threads. start() cuts it into tiles and clears the
 * sums; refine() works in rounds, each handing the unfinished tiles with the fewest passes to
 * trace(), which folds one sample() per pixel into a running mean. sketch() can fill the picture
 * with coarse squares beforehand without counting a pass. Tiles do not overlap and a round holds
 * each tile once, so pixels need no lock.
 */
#include "zbq/view.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>

#include "zbq/parallel.h"

namespace zbq {
namespace {

constexpr int kTileSize = 16;
constexpr int kLeastPasses = 16;            // before a tile may be good enough
constexpr std::uint32_t kSketchPass = ~0u;  // random numbers that no pass uses
constexpr double kNearDepth = -1e-6;  // so that rounding hides nothing that lies in the near plane

using Clock = std::chrono::steady_clock;

double secondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// From the middle of the pixel.
float filtered(float random, int type, float width) {
  if (type == 0) return (random - 0.5f) * width;
  // Inverts the distribution of a tent that peaks in the middle: random 0.125 gives sqrt(0.25) - 1
  // = -0.5, so at width 1 the offset is -0.25.
  const float half = random < 0.5f ? std::sqrt(2 * random) - 1 : 1 - std::sqrt(2 - 2 * random);
  return half * width / 2;
}

// A bad hit must not stay in the picture for ever, so it counts like the mean so far.
bool isUsable(const Vec4f& c) { return std::isfinite(c.x + c.y + c.z + c.w); }

Vec4f positive(const Vec4f& c) { return {max(c.x, 0), max(c.y, 0), max(c.z, 0), max(c.w, 0)}; }

// Shadows and glass on a clear background show only when it is laid over another one, so a white
// one counts too.
float brightness(const Vec4f& c) {
  // A fully clear pixel counts as at least 1, which the next line maps to 0.5. That mapping stays
  // below 1, so a few very bright hits cannot dominate the error.
  const float l = max(0.2125f * c.x + 0.7154f * c.y + 0.0721f * c.z, 1 - c.w);
  return l / (1 + l);
}

struct Point4 {
  double x, y, z, w;
};

Point4 unproject(const double* m, double x, double y, double depth) {
  const auto row = [&](int i) { return x * m[i] + y * m[4 + i] + depth * m[8 + i] + m[12 + i]; };
  return {row(0), row(1), row(2), row(3)};
}

}  // namespace

void View::start(const ViewSettings& settings) {
  m_settings = settings;
  m_tiles.clear();
  for (int top = 0; top < settings.height; top += kTileSize)
    for (int left = 0; left < settings.width; left += kTileSize) m_tiles.push_back({left, top});
  const std::size_t pixels = std::size_t(settings.width) * settings.height;
  m_picture.assign(pixels, {});
  m_brightness.assign(pixels, {});
}

// Looks along the ray that goes through this place of the picture, from the near plane on.
Vec4f View::sample(Tracer& tracer, Random& random, double x, double y) const {
  const double clipX = 2 * x / m_settings.width - 1, clipY = 1 - 2 * y / m_settings.height;
  const Point4 near = unproject(m_settings.clipToWorld, clipX, clipY, kNearDepth);
  const Point4 far = unproject(m_settings.clipToWorld, clipX, clipY, 1);
  // The direction is far / far.w - near / near.w times near.w * far.w, which avoids dividing by a
  // far.w of 0. A negative product would turn it round, hence the sign.
  const double side = near.w * far.w < 0 ? -1 : 1;  // the far plane may lie at infinity, w = 0
  const double dx = side * (far.x * near.w - near.x * far.w);
  const double dy = side * (far.y * near.w - near.y * far.w);
  const double dz = side * (far.z * near.w - near.z * far.w);
  const double length = std::sqrt(dx * dx + dy * dy + dz * dz);
  Vec4f color =
      tracer.look({static_cast<float>(near.x / near.w), static_cast<float>(near.y / near.w),
                   static_cast<float>(near.z / near.w)},
                  {static_cast<float>(dx / length), static_cast<float>(dy / length),
                   static_cast<float>(dz / length)},
                  {static_cast<float>(x), static_cast<float>(y)}, random);
  color.w = lerp(color.w, 1, m_settings.backgroundAlpha);
  return color;
}

void View::sketch(const Scene& scene, float seconds) {
  const double rays = m_samplesPerSecond * seconds;
  // With 640 x 480 pixels and 20000 rays, 307200 exceeds 20000 and 80000 but not 320000, so side
  // becomes 4. Until a speed has been measured rays is 0 and side goes up to 8.
  int side = 1;
  while (side < 8 && double(m_settings.width) * m_settings.height > rays * side * side) side *= 2;
  if (side == 1) return refine(scene, 1);

  const auto start = Clock::now();
  inParallel(m_tiles.size(), [&](std::size_t i) {
    const Tile& tile = m_tiles[i];
    const int right = std::min(tile.left + kTileSize, m_settings.width);
    const int bottom = std::min(tile.top + kTileSize, m_settings.height);
    Tracer tracer(scene, m_settings.trace, m_settings.width, m_settings.height);
    for (int y = tile.top; y < bottom; y += side)
      for (int x = tile.left; x < right; x += side) {
        // Squares are cut at the edge: at width 37 and side 8 the last one spans 32 to 37, and its
        // ray goes through 34.5.
        const int endX = std::min(x + side, right), endY = std::min(y + side, bottom);
        Random random(m_settings.left + x, m_settings.top + y, kSketchPass);
        const Vec4f color = sample(tracer, random, (x + endX) * 0.5, (y + endY) * 0.5);
        for (int row = y; row < endY; ++row)
          std::fill_n(&m_picture[std::size_t(row) * m_settings.width + x], endX - x,
                      isUsable(color) ? positive(color) : Vec4f());
      }
  });
  m_samplesPerSecond = m_picture.size() / double(side * side) / std::max(secondsSince(start), 1e-6);
}

void View::refine(const Scene& scene, int passes, float noise, const Stop& stop) {
  std::atomic<bool> stopped = false;
  std::vector<Tile*> next;
  while (!stopped) {
    // Stays at `passes` when no tile needs more, or there are none, which ends the loop. Tiles
    // left behind by a stop have the fewest passes and so go first next time.
    int fewest = passes;
    for (const Tile& tile : m_tiles)
      if (!tile.finished) fewest = std::min(fewest, tile.passes);
    if (fewest >= passes) return;
    next.clear();
    for (Tile& tile : m_tiles)
      if (!tile.finished && tile.passes == fewest) next.push_back(&tile);

    const auto start = Clock::now();
    inParallel(next.size(), [&](std::size_t i) {
      // A tile under way is completed, so its pass count and its means stay in step.
      if (stopped || (stop && stop()))
        stopped = true;
      else
        trace(scene, *next[i], noise);
    });
    // Only a full round counts, since the time for some of the tiles says little about the whole
    // picture.
    if (!stopped && next.size() == m_tiles.size())
      m_samplesPerSecond = m_picture.size() / std::max(secondsSince(start), 1e-6);
  }
}

void View::trace(const Scene& scene, Tile& tile, float noise) {
  const int right = std::min(tile.left + kTileSize, m_settings.width);
  const int bottom = std::min(tile.top + kTileSize, m_settings.height);
  const Filter& filter = m_settings.filter;
  Tracer tracer(scene, m_settings.trace, m_settings.width, m_settings.height);
  const std::uint32_t pass = tile.passes++;
  const int count = tile.passes;
  const bool judged = noise > 0 && count >= kLeastPasses;
  double errors = 0;
  for (int y = tile.top; y < bottom; ++y)
    for (int x = tile.left; x < right; ++x) {
      Random random(m_settings.left + x, m_settings.top + y, pass);
      const Vec2f place = random.next2D();
      const Vec4f color =
          sample(tracer, random, x + 0.5 + filtered(place.x, filter.type, filter.width),
                 y + 0.5 + filtered(place.y, filter.type, filter.height));
      const std::size_t i = std::size_t(y) * m_settings.width + x;
      // Pass 0 ignores what is stored, so a sketch leaves no trace in the mean.
      const Vec4f before = pass ? m_picture[i] : Vec4f();
      const Vec4f now = isUsable(color) ? positive(color) : before;
      m_picture[i] = before + (now + before * -1) * (1.f / count);

      Vec2f& sums = m_brightness[i];
      const float value = brightness(now);
      sums = sums + Vec2f(value, value * value);
      if (!judged) continue;
      const float mean = sums.x / count;
      // Standard error of the mean: 16 values, half 0.4 and half 0.6, have variance 0.26 - 0.25 =
      // 0.01, so the error is 0.1 / 4 = 0.025. Rounding can push the variance below 0, where the
      // root would be NaN.
      errors += std::sqrt(max(0, sums.y / count - mean * mean) / count);
    }
  // Compares the tile's mean error with the limit, without dividing. refine() skips a finished
  // tile from then on, even for a smaller noise, until start() makes new ones.
  tile.finished =
      judged && errors < double(noise) / 255 * (right - tile.left) * (bottom - tile.top);
}

int View::passes() const {
  int fewest = INT32_MAX, most = 0;
  for (const Tile& tile : m_tiles) {
    if (!tile.finished) fewest = std::min(fewest, tile.passes);
    most = std::max(most, tile.passes);
  }
  // When all tiles are finished, fewest is still INT32_MAX and most wins; without tiles the result
  // is 0.
  return std::min(fewest, most);
}

bool View::isFinished() const {
  return std::ranges::all_of(m_tiles, [](const Tile& tile) { return tile.finished; });
}

}  // namespace zbq
