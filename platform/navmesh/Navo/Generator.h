#pragma once

#include "Navo/PathData.h"

namespace Navo {

// Lengths in metres. The edge of the surface is right to about one cell: at the end of a wall it
// may come nearer than the radius.
struct GeneratorConfig {
  float EntityHeight = 1.7f;
  float EntityRadius = 0.2f;  // rounded up to whole cells of the raster, at least one
  float StepMax = 0.4f;
  float SlopeMax = 46;  // degrees
  bool BackFaceTriangleWalkable = true;
  float RasterPrecision = 0.2f;  // side of a cell; heights are kept to a quarter of it
  // How often that side may be halved: as long as the ground and the floors have no more than six
  // million cells. The walker needs passages that are three cells wider than he is.
  int MostHalvings = 0;
  float CellSize = 20;  // side of a tile
  // Inside a polygon the height is looked at every sampling step and kept to the accuracy.
  bool UseAltitudeTolerance = true;
  float AltitudeToleranceSamplingStep = 0.3f;
  float VerticalAccuracy = 0.5f;
  float MinConnectedSurface = 10;  // square metres; smaller islands don't count
};

struct ClientInputConsumer {
  virtual ~ClientInputConsumer() = default;
  // `normal` has length 1, or 0 where there is no area. Triangles that aren't finite, or reach
  // further than kFarthest, are left out.
  virtual void pushTriangle(const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                            const krLinear::PointFlt& c, const krLinear::VectorFlt& normal) = 0;
};

struct PdgInputProducer {
  virtual ~PdgInputProducer() = default;
  virtual int produce(ClientInputConsumer& consumer) = 0;  // 0 for success
};

// Finds the walkable surface of the producer's triangles. The producer and most of the rasterizing
// run on the calling thread, the rest on the installed thread pool. kTooLarge: the triangles cover
// over 16,384 tiles, or their heights in one are over 2,000 times the raster precision apart.
Status generate(PdgInputProducer& producer, const GeneratorConfig& config, CoordSystem coordinates,
                PathData& result);

}  // namespace Navo
