#pragma once

#include "shaders/shared/Parameters.h"

// Texture nodes of asset materials. Each is a parameter block; a material's graph is the
// expression that combines them.
namespace zbq::shading {

struct UnifiedBitmapNode {
  Mat4f xform;
  Texture2D texture;
  float amount = 0;
  bool isCube = false;  // without effect
  ZBQ_PARAMETERS(xform, texture, amount, isCube)

  Vec4f operator()(Vec2f uv) const;
};

// Mixes two colours by noise at a point of the mesh.
struct NoiseNode {
  Mat4f xform;
  int type = 0;  // 0 plain, 1 fractal, 2 turbulence
  float size = 0;
  float thresholdLow = 0, thresholdHigh = 0;
  float levels = 0;  // octaves
  float phase = 0;
  ZBQ_PARAMETERS(xform, type, size, thresholdLow, thresholdHigh, levels, phase)

  // The share of the second colour. It doesn't depend on texture coordinates.
  float share(ShadingServices& services, const Vec3f& point) const;
};

// The same with colours of its own.
struct TwoColorNoiseNode {
  NoiseNode noise;
  Vec4f color1, color2;
  ZBQ_PARAMETERS(noise.xform, noise.type, color1, color2, noise.size, noise.thresholdLow,
                 noise.thresholdHigh, noise.levels, noise.phase)

  Vec4f operator()(ShadingServices& services, const Vec3f& point) const {
    return lerp(color1, color2, noise.share(services, point));
  }
};

// Bricks and mortar.
struct TileNode {
  Mat4f xform;
  float verticalCount = 0, horizontalCount = 0;  // bricks in a unit
  float colorVariance = 0, fadeVariance = 0;     // between bricks
  float horizontalGap = 0, verticalGap = 0;      // on each side of a brick
  float edgeRoughness = 0;                       // in thousandths
  int randomSeed = 0;
  float lineShift = 0;    // of every second row, in bricks, beyond one half
  float randomShift = 0;  // of each row
  float changeRow = 0;    // factor on the width in every perRow-th row
  int perRow = 0;
  bool useColumnEdit = false, useRowEdit = false;
  float changeColumn = 0;  // factor on the height in every perColumn-th column
  int perColumn = 0;
  int holes = 0;                          // 100 leaves no brick, 0 all of them
  float brickHeight = 0, brickWidth = 0;  // without effect
  bool repeatX = false, repeatY = false;
  ZBQ_PARAMETERS(xform, verticalCount, horizontalCount, colorVariance, fadeVariance, horizontalGap,
                 verticalGap, edgeRoughness, randomSeed, lineShift, randomShift, changeRow, perRow,
                 useColumnEdit, useRowEdit, changeColumn, perColumn, holes, brickHeight, brickWidth,
                 repeatX, repeatY)

  Vec4f operator()(ShadingServices& services, Vec2f uv, const Vec4f& brickColor,
                   const Vec4f& mortarColor) const;

 private:
  struct Brick {
    float coverage;  // 0 in the mortar and in holes
    float random;    // in [-1, 1], the brick's own
  };
  Brick tilePattern(ShadingServices& services, Vec2f at) const;
};

}  // namespace zbq::shading
