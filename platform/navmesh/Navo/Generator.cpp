#include "Navo/Generator.h"

#include <Recast.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <numbers>

#include "Navo/ILogBridge.h"
#include "Navo/NavMesh.h"
#include "krUtil/ThreadPool.h"

// Triangles are sorted into square tiles as they arrive. Each tile then goes through Recast on its
// own: voxels, floors with head room, erosion by the walker's radius, watershed regions, outlines,
// convex polygons. The time is linear in the triangles and in the area that they cover.
namespace Navo {
namespace {

using krLinear::PointFlt;

constexpr int kMostTiles = 1 << 14;  // leaves room for 256 polygons in each
// In cells. Below one, so that a simplified outline can't cross the margin kept from a wall; above
// the 0.71 by which a slanting wall's cells stray from a straight line.
constexpr float kOutlineError = 0.9f;
constexpr int kSmallRegion = 400;  // cells; such regions are joined to a neighbour

// The configuration in cells.
struct Raster {
  explicit Raster(const PathData::Header& header)
      : height(std::max(3, roundUp(header.entityHeight / header.cellHeight))),
        climb(-roundUp(-header.stepMax / header.cellHeight)),
        radius(std::max(1, roundUp(header.entityRadius / header.cellSize))),
        border(radius + 3) {}

  static int roundUp(float cells) {
    return static_cast<int>(std::ceil(cells - 1e-3f));  // 1.7 / 0.1 is 17
  }

  int height, climb, radius;
  int border;  // around a tile, so that it sees what lies just beyond
};

struct TileInput {
  std::vector<PointFlt> corners;  // three for each triangle
  std::vector<unsigned char> areas;
  float bottom = kFarthest, top = -kFarthest;
};

class TileSorter : public ClientInputConsumer {
 public:
  TileSorter(const GeneratorConfig& config, const PathData::Header& header, CoordSystem coordinates)
      : m_coordinates(coordinates),
        m_tileSize(header.tileSize()),
        m_margin(Raster(header).border * header.cellSize),
        m_leastUp(std::cos(config.SlopeMax * std::numbers::pi_v<float> / 180)),
        m_backFaces(config.BackFaceTriangleWalkable) {}

  void pushTriangle(const PointFlt& a, const PointFlt& b, const PointFlt& c,
                    const krLinear::VectorFlt& normal) override {
    const PointFlt p[] = {toMesh(a), toMesh(b), toMesh(c)};
    if (!std::ranges::all_of(p, isNear)) {
      leftOut = true;
      return;
    }
    const float up = m_backFaces ? std::abs(normal.z) : normal.z;
    const auto [left, right] = tilesTouched(p[0].x, p[1].x, p[2].x);
    const auto [front, back] = tilesTouched(p[0].z, p[1].z, p[2].z);
    for (int z = front; z <= back && !isFull(); ++z)
      for (int x = left; x <= right; ++x) add(p, up >= m_leastUp, tiles[{x, z}]);
  }

  bool isFull() const { return tiles.size() > kMostTiles; }

  std::map<std::pair<int, int>, TileInput> tiles;
  bool leftOut = false;

 private:
  PointFlt toMesh(const PointFlt& p) const { return PointFlt(m_coordinates.toMesh(p)); }

  static bool isNear(const PointFlt& p) {
    return std::abs(p.x) <= kFarthest && std::abs(p.y) <= kFarthest && std::abs(p.z) <= kFarthest;
  }

  std::pair<int, int> tilesTouched(float a, float b, float c) const {
    return {static_cast<int>(std::floor((std::min({a, b, c}) - m_margin) / m_tileSize)),
            static_cast<int>(std::floor((std::max({a, b, c}) + m_margin) / m_tileSize))};
  }

  static void add(const PointFlt (&p)[3], bool walkable, TileInput& tile) {
    tile.corners.insert(tile.corners.end(), p, p + 3);
    tile.areas.push_back(walkable ? RC_WALKABLE_AREA : RC_NULL_AREA);
    tile.bottom = std::min({tile.bottom, p[0].y, p[1].y, p[2].y});
    tile.top = std::max({tile.top, p[0].y, p[1].y, p[2].y});
  }

  const CoordSystem m_coordinates;
  const float m_tileSize, m_margin, m_leastUp;
  const bool m_backFaces;
};

class LoggingContext : public rcContext {
  void doLog(rcLogCategory category, const char* text, int) override {
    if (category == RC_LOG_ERROR) logError(text);
    if (category == RC_LOG_WARNING) logWarning(text);
  }
};

template <class T, class Source>
std::vector<T> copyOf(const Source* source, int count) {
  std::vector<T> copy(count);
  if (count > 0) std::memcpy(static_cast<void*>(copy.data()), source, count * sizeof(T));
  return copy;
}

// Builds one tile. Recast fails only where one of its limits is passed.
class TileBuilder {
 public:
  TileBuilder(const GeneratorConfig& config, const PathData::Header& header, Tile& tile)
      : m_config(config), m_header(header), m_raster(header), m_tile(tile) {}

  bool build(const TileInput& input) { return findFloors(input) && makePolygons() && addHeights(); }

 private:
  bool findFloors(const TileInput& input) {
    // All tiles count heights from the same levels, or they would differ along their borders.
    const float step = m_header.cellHeight, size = m_header.tileSize();
    m_tile.bottom = (std::floor(input.bottom / step) - 1) * step;
    m_tile.top = input.top + step;
    if ((m_tile.top - m_tile.bottom) / step > RC_SPAN_MAX_HEIGHT) return false;
    const float margin = m_raster.border * m_header.cellSize;
    const float low[] = {m_tile.x * size - margin, m_tile.bottom, m_tile.z * size - margin};
    const float high[] = {(m_tile.x + 1) * size + margin, m_tile.top,
                          (m_tile.z + 1) * size + margin};
    const int cells = m_header.cellsPerTile + 2 * m_raster.border;

    rcHeightfield solid;
    if (!rcCreateHeightfield(&m_log, solid, cells, cells, low, high, m_header.cellSize, step) ||
        !rcRasterizeTriangles(&m_log, &input.corners[0].x, input.areas.data(),
                              static_cast<int>(input.areas.size()), solid, m_raster.climb))
      return false;
    rcFilterLowHangingWalkableObstacles(&m_log, m_raster.climb, solid);
    rcFilterLedgeSpans(&m_log, m_raster.height, m_raster.climb, solid);
    rcFilterWalkableLowHeightSpans(&m_log, m_raster.height, solid);
    return rcBuildCompactHeightfield(&m_log, m_raster.height, m_raster.climb, solid, m_floors) &&
           rcErodeWalkableArea(&m_log, m_raster.radius, m_floors);
  }

  bool makePolygons() {
    rcContourSet outlines;
    if (!rcBuildDistanceField(&m_log, m_floors) ||
        !rcBuildRegions(&m_log, m_floors, m_raster.border, 0, kSmallRegion) ||
        !rcBuildContours(&m_log, m_floors, kOutlineError, 0, outlines))
      return false;
    if (outlines.nconts == 0) return true;
    if (!rcBuildPolyMesh(&m_log, outlines, Tile::kMostCorners, m_mesh)) return false;
    m_tile.vertices = copyOf<std::array<std::uint16_t, 3>>(m_mesh.verts, m_mesh.nverts);
    m_tile.polygons = copyOf<Tile::Polygon>(m_mesh.polys, m_mesh.npolys);
    return m_mesh.npolys < Tile::kBorder;
  }

  bool addHeights() {
    if (m_tile.polygons.empty()) return true;
    const std::unique_ptr<rcPolyMeshDetail, decltype(&rcFreePolyMeshDetail)> detail(
        rcAllocPolyMeshDetail(), rcFreePolyMeshDetail);
    const float step = m_config.UseAltitudeTolerance ? m_config.AltitudeToleranceSamplingStep : 0;
    if (!rcBuildPolyMeshDetail(&m_log, m_mesh, m_floors, step, m_config.VerticalAccuracy, *detail))
      return false;
    m_tile.details = copyOf<Tile::Detail>(detail->meshes, detail->nmeshes);
    m_tile.detailVertices = copyOf<PointFlt>(detail->verts, detail->nverts);
    m_tile.detailTriangles = copyOf<std::array<std::uint8_t, 4>>(detail->tris, detail->ntris);
    return true;
  }

  const GeneratorConfig& m_config;
  const PathData::Header& m_header;
  const Raster m_raster;
  Tile& m_tile;
  LoggingContext m_log;
  rcCompactHeightfield m_floors;
  rcPolyMesh m_mesh;
};

class BuildTiles : public krUtil::ThreadedChunkAlg {
 public:
  BuildTiles(const GeneratorConfig& config, TileSorter& sorter, PathData& data)
      : m_config(config), m_data(data) {
    for (auto& [place, input] : sorter.tiles) {
      Tile& tile = data.tiles.emplace_back();
      std::tie(tile.x, tile.z) = place;
      m_inputs.push_back(std::move(input));
    }
    setNumChunks(static_cast<int>(m_inputs.size()));
  }

  void executeChunk(int chunk, int, int) override {
    const TileInput input = std::move(m_inputs[chunk]);
    if (!TileBuilder(m_config, m_data.header, m_data.tiles[chunk]).build(input)) failed = true;
  }

  std::atomic<bool> failed = false;

 private:
  const GeneratorConfig& m_config;
  PathData& m_data;
  std::vector<TileInput> m_inputs;
};

PathData::Header headerOf(const GeneratorConfig& config) {
  return {.cellSize = config.RasterPrecision,
          .cellHeight = config.RasterPrecision / 2,
          .cellsPerTile = static_cast<int>(std::lround(config.CellSize / config.RasterPrecision)),
          .entityHeight = config.EntityHeight,
          .entityRadius = config.EntityRadius,
          .stepMax = config.StepMax,
          .minConnectedSurface = config.MinConnectedSurface};
}

}  // namespace

Status generate(PdgInputProducer& producer, const GeneratorConfig& config, CoordSystem coordinates,
                PathData& result) {
  PathData data{headerOf(config), {}};
  if (!data.header.isSound()) return kBadConfig;

  TileSorter sorter(config, data.header, coordinates);
  if (producer.produce(sorter) != 0) return kInputFailed;
  if (sorter.leftOut) logWarning("Triangles that lie too far from the origin were left out.");
  if (sorter.isFull()) return kTooLarge;

  BuildTiles tiles(config, sorter, data);
  krUtil::ThreadPool::get()->execute(tiles);
  if (tiles.failed) return kTooLarge;
  std::erase_if(data.tiles, [](const Tile& tile) { return tile.polygons.empty(); });

  NavMesh mesh(coordinates);  // only the whole tells whether it fits and any island is large enough
  const Status status = mesh.build(data);
  if (status == kSuccess) result = std::move(data);
  return status;
}

}  // namespace Navo
