#pragma once

#include <array>

#include "QVR/AssetValues.h"
#include "QVR/ShaderGraph.h"
#include "krPicture/Picture.h"

namespace QVR::QMX {

// From texture coordinates (u, v, 1) to those of a map, in which one repeat is the unit square.
struct Placement {
  vec3<float> u{1, 0, 0}, v{0, 1, 0};

  Placement inverse() const;
  Placement after(const Placement& first) const;
};

// A solid map never repeats: the square that stands for it holds eight by eight of its features.
Placement placementOf(const AssetValues& map);
bool isFlat(const AssetValues& map);  // laid by texture coordinates, not in the object's space

// The two colours between which a pattern lies; either may be a map of its own.
std::array<Channel, 2> colorsOf(const AssetValues& map, bool isLight);

struct NoiseSettings {
  explicit NoiseSettings(const AssetValues& map);
  float type, levels, low, high, phase;
};

struct TileSettings {
  explicit TileSettings(const AssetValues& map);
  float columns, rows, gap, rowShift, variance, seed;
};

// Adds the fragments of maps, with the maps that feed those, to a graph.
class MapGraph {
 public:
  // Without coordinates and point, those of the surface are taken. The point has the lengths of the
  // scene.
  explicit MapGraph(ShaderGraph& graph, Operand coordinates = {}, Operand point = {})
      : mGraph(graph), mCoordinates(coordinates), mPoint(point) {}
  // On the surface, so many pixels beside the one that is drawn.
  MapGraph(ShaderGraph& graph, const vec3<float>& beside) : mGraph(graph), mBeside(beside) {}

  // The channel's own value serves where it has no map, or one that can't be read, and beyond the
  // edge of one that doesn't repeat.
  Operand valueOf(const Channel& channel);
  // How much each of a pattern's two colours counts, as red and green; of an unknown one blue.
  Operand sharesOf(const AssetValues& map);
  Operand repeatsOf(const AssetValues& map);  // the place in the map, counted in repeats
  // Whether the maps that were added have steps narrower than a pixel, and no pictures: the device
  // may not take these several times.
  bool hasSteps() const { return mHasSteps && mPictureCount == 0; }

 private:
  Operand placeIn(const AssetValues& map);
  Operand placeOfPixel(const AssetValues& map);
  AFragment* solidPlace(const AssetValues& map, float size);
  AFragment* picture(const AssetValues& map, Operand at, bool isLight);
  AFragment* pattern(const AssetValues& map, Operand at, Operand first, Operand second);

  ShaderGraph& mGraph;
  Operand mCoordinates, mPoint;
  vec3<float> mBeside;
  int mMapCount = 0, mPictureCount = 0;
  bool mHasSteps = false;
};

// So many repeats of the channel's map, along either side, as a picture of floats, drawn by the
// same fragments; for a solid map a cut along the object's x and z axes. The channel must have a
// map; of a pattern `asShares` gives how much each of its two colours counts, as red and green.
krPicture::Picture bake(AVirtualDevice& device, const Channel& channel, float repeats = 1,
                        bool asShares = false);

}  // namespace QVR::QMX
