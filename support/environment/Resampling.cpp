#include "support/environment/Resampling.h"

#include <cmath>
#include <vector>

#include "support/environment/ColumnStrips.h"

namespace krSupport {
namespace {

using Pixel = krImage::FloatPixel3<float>;

void addWeighted(Pixel& sum, const Pixel& pixel, float weight) {
  sum = {sum.r + pixel.r * weight, sum.g + pixel.g * weight, sum.b + pixel.b * weight};
}

// Calls add(i, overlap) for each of the `count` cells [i, i + 1) that the span reaches into.
template <class Add>
void forEachOverlap(double from, double to, int count, Add add) {
  from = std::max(from, 0.0);
  to = std::min(to, double(count));
  if (!(from < to)) return;
  for (int i = int(from); i < to; ++i)
    add(i, float(std::min(i + 1.0, to) - std::max(double(i), from)));
}

// The two pixels around a coordinate from 0 to 1 along one axis.
struct Neighbours {
  Neighbours(float coordinate, int size) {
    const float position = coordinate > 0 ? std::min(coordinate, 1.0f) * float(size - 1) : 0;
    first = std::min(int(position), size - 1);
    second = std::min(first + 1, size - 1);
    weight = position - float(first);
  }

  int first, second;
  float weight;  // of the second
};

// For each pixel whether it lies on the map. Beside that, as in a cross's empty cells, is no light.
// Empty if all do.
std::vector<char> pixelsOnMap(const HdrImage& image, const krImage::EnvironmentMap& map) {
  if (map.type() == krImage::EnvironmentMap::kLatLong) return {};
  std::vector<char> all;
  all.reserve(image.area());
  for (int y = 0; y < image.ySize(); ++y)
    for (int x = 0; x < image.xSize(); ++x) {
      float u, v;
      image.pixelToCoord(x, y, u, v);
      all.push_back(map.isValidCoord(u, v));
    }
  return all;
}

// Returns the weight of the pixels that were added.
float addBilinear(Pixel& sum, const HdrImage& image, const std::vector<char>& onMap, float u,
                  float v) {
  const Neighbours x(u, image.xSize()), y(v, image.ySize());
  float total = 0;
  const auto add = [&](int column, int row, float weight) {
    if (!onMap.empty() && !onMap[std::size_t(row) * image.xSize() + column]) return;
    addWeighted(sum, image.pixel(column, row), weight);
    total += weight;
  };
  add(x.first, y.first, (1 - x.weight) * (1 - y.weight));
  add(x.second, y.first, x.weight * (1 - y.weight));
  add(x.first, y.second, (1 - x.weight) * y.weight);
  add(x.second, y.second, x.weight * y.weight);
  return total;
}

// Turns a point of one map into the point of the other that looks the same way; false off the
// first.
bool carryOver(const krImage::EnvironmentMap& from, const krImage::EnvironmentMap& to, float& u,
               float& v) {
  if (from.type() == to.type()) return from.isValidCoord(u, v);  // spares all trigonometry
  krLinear::VectorFlt direction;
  if (!from.coordToDir(u, v, direction)) return false;
  to.dirToCoord(direction, u, v);
  return true;
}

// Where the samples of all pixels along one axis lie, pixel after pixel.
std::vector<float> sampleCoordinates(int size, int samples) {
  std::vector<float> coordinates;
  for (int i = 0; i < size; ++i)
    for (int k = 1; k <= samples; ++k)
      coordinates.push_back(float((i + k / (samples + 1.0)) / size));
  return coordinates;
}

struct WeightedRow {
  const float* values;
  float weight;
};

// Memory delivers several rows side by side faster than one after the other.
void sumRows(std::span<const WeightedRow> rows, std::span<float> sums) {
  std::ranges::fill(sums, 0.0f);
  for (; rows.size() >= 4; rows = rows.subspan(4)) {
    const WeightedRow a = rows[0], b = rows[1], c = rows[2], d = rows[3];
    for (std::size_t i = 0; i < sums.size(); ++i)
      sums[i] += a.values[i] * a.weight + b.values[i] * b.weight + c.values[i] * c.weight +
                 d.values[i] * d.weight;
  }
  for (const WeightedRow row : rows)
    for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += row.values[i] * row.weight;
}

}  // namespace

krImage::EnvironmentMap* newLayoutMap(int layout, const krImage::Image& image) {
  switch (layout) {
    case kLatLongLayout:
      return new krImage::LatLongMap(image.xSize(), image.ySize());
    case kCrossLayout:
      return new krImage::CrossMap(image.xSize(), image.ySize(), false);
    case kSphereLayout:
      return new krImage::SphereMap(image.xSize(), image.ySize());
    default:
      return nullptr;
  }
}

bool reparameterizeImage(int sourceLayout, const HdrImage& source, int targetLayout,
                         HdrImage& target, int samplesU, int samplesV, krUtil::Progress& progress) {
  const kr::Reference<krImage::EnvironmentMap> sourceMap(newLayoutMap(sourceLayout, source));
  const kr::Reference<krImage::EnvironmentMap> targetMap(newLayoutMap(targetLayout, target));
  if (!sourceMap || !targetMap || source.area() == 0) return false;

  const std::vector<char> onMap = pixelsOnMap(source, *sourceMap);
  const std::vector<float> us = sampleCoordinates(target.xSize(), samplesU);
  const std::vector<float> vs = sampleCoordinates(target.ySize(), samplesV);
  const auto meanAt = [&](std::size_t x, std::size_t y) {
    Pixel sum(0.0f);
    float weight = 0;
    for (int k = 0; k < samplesU; ++k) {
      for (int l = 0; l < samplesV; ++l) {
        float u = us[x * samplesU + k], v = vs[y * samplesV + l];
        if (!carryOver(*targetMap, *sourceMap, u, v)) continue;
        weight += addBilinear(sum, source, onMap, u, v);
      }
    }
    const float share = weight > 0 ? 1 / weight : 0;
    return Pixel(sum.r * share, sum.g * share, sum.b * share);
  };

  constexpr int kStripWidth = 32;  // several cache lines
  forEachColumnStrip(target.xSize(), kStripWidth, progress, [&](int begin, int end) {
    for (int y = 0; y < target.ySize(); ++y)
      for (int x = begin; x < end; ++x) target.pixel(x, y) = meanAt(x, y);
  });
  return true;
}

// A box filter in two steps: the source rows of a target row are summed as plain arrays of floats,
// then that sum along its length. Each source pixel is read about once.
void rescaleImage(const HdrImage& source, HdrImage& target) {
  if (source.area() == 0 || target.area() == 0) return;
  const int width = std::max(source.xSize() - 1, 1), height = std::max(source.ySize() - 1, 1);
  const double xStep = double(width) / target.xSize(), yStep = double(height) / target.ySize();
  const float norm = float(1 / (xStep * yStep));

  constexpr int kRowsPerBlock = 8;
  krUtil::forEachBlock(target.ySize(), kRowsPerBlock, [&](int, int begin, int end) {
    std::vector<WeightedRow> rows;
    std::vector<float> sums(3 * std::size_t(width));
    for (int y = begin; y < end; ++y) {
      rows.clear();
      forEachOverlap(y * yStep, (y + 1) * yStep, height, [&](int row, float overlap) {
        rows.push_back({reinterpret_cast<const float*>(&source.pixel(0, row)), overlap});
      });
      sumRows(rows, sums);
      for (int x = 0; x < target.xSize(); ++x) {
        Pixel mean(0.0f);
        forEachOverlap(x * xStep, (x + 1) * xStep, width, [&](std::size_t column, float overlap) {
          const float* sum = &sums[3 * column];
          addWeighted(mean, {sum[0], sum[1], sum[2]}, overlap * norm);
        });
        target.pixel(x, y) = mean;
      }
    }
  });
}

Pixel accumulateImageRegion(const HdrImage& image, float x0, float y0, float x1, float y1) {
  Pixel sum(0.0f);
  forEachOverlap(y0, y1, image.ySize(), [&](int y, float height) {
    forEachOverlap(x0, x1, image.xSize(), [&](int x, float width) {
      addWeighted(sum, image.pixel(x, y), width * height);
    });
  });
  return sum;
}

}  // namespace krSupport
