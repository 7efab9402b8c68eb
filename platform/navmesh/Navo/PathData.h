#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "krLinear/Point.h"
#include "krString/IString.h"

namespace Navo {

enum Status {
  kSuccess = 0,
  kBadConfig = 1,
  kInputFailed = 2,
  kNothingWalkable = 3,
  kTooLarge = 4,
  kCannotWrite = 5,
  kCannotRead = 6,
  kDamaged = 7
};

// Between the scene and the mesh, which is in metres with y up.
struct CoordSystem {
  double unitsPerMeter = 1;

  template <class T>
  krLinear::BasicPoint<T> toMesh(const krLinear::BasicPoint<T>& p) const {
    const T scale = 1 / static_cast<T>(unitsPerMeter);
    return {p.x * scale, p.z * scale, -p.y * scale};
  }
  template <class T>
  krLinear::BasicPoint<T> toScene(const krLinear::BasicPoint<T>& p) const {
    const T scale = static_cast<T>(unitsPerMeter);
    return {p.x * scale, -p.z * scale, p.y * scale};
  }
};

// In metres from the origin. Floats still resolve half a millimetre there.
inline constexpr float kFarthest = 8000;

// The walkable surface above one square of the ground, in the arrays of rcPolyMesh and
// rcPolyMeshDetail: convex polygons on a grid, each with triangles that tell its height.
struct Tile {
  static constexpr int kMostCorners = 6;
  static constexpr std::uint16_t kNone = 0xFFFF;
  static constexpr std::uint16_t kBorder = 0x8000;  // plus the side: -x, +z, +x, -z

  struct Polygon {
    std::array<std::uint16_t, kMostCorners> corners;     // filled up with kNone
    std::array<std::uint16_t, kMostCorners> neighbours;  // beyond the edge after each corner

    int size() const;
  };
  struct Detail {
    std::uint32_t firstVertex, vertexCount, firstTriangle, triangleCount;
  };

  std::int32_t x = 0, z = 0;  // in tiles from the origin
  float bottom = 0, top = 0;
  std::vector<std::array<std::uint16_t, 3>> vertices;  // in cells from the tile's lowest corner
  std::vector<Polygon> polygons;
  std::vector<Detail> details;  // one for each polygon; its vertices begin with the corners
  std::vector<krLinear::PointFlt> detailVertices;
  std::vector<std::array<std::uint8_t, 4>> detailTriangles;  // corners; which edges are outer ones
};

// What a path-data file holds.
struct PathData {
  struct Header {  // in metres
    float cellSize, cellHeight;
    std::int32_t cellsPerTile;  // along one side
    float entityHeight, entityRadius, stepMax;
    float minConnectedSurface;

    float tileSize() const { return cellSize * cellsPerTile; }
    bool isSound() const;
  };

  Header header{};
  std::vector<Tile> tiles;

  Status write(const krString::IString& path) const;  // replaces the file whole or not at all
  Status read(const krString::IString& path);         // checks every count, index and coordinate
};

}  // namespace Navo
