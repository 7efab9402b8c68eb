#include "Navo/Generator.h"

#include <Recast.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <numbers>

#include "Navo/ILogBridge.h"
#include "Navo/NavMesh.h"
#include "krUtil/ThreadPool.h"

// Triangles are sorted into square tiles and turned into voxels as they arrive. Each tile then goes
// through Recast on its own: floors with head room, erosion by the walker's radius, watershed
// regions, outlines, convex polygons. The time is linear in the triangles and in the area that they
// cover.
namespace Navo {
namespace {

using krLinear::PointFlt;

constexpr int kMostTiles = 1 << 14;  // leaves room for 256 polygons in each
// In cells. Below one, so that a simplified outline can't cross the margin kept from a wall; above
// the 0.71 by which a slanting wall's cells stray from a straight line.
constexpr float kOutlineError = 0.9f;
constexpr int kSmallRegion = 400;       // cells; such regions are joined to a neighbour
constexpr double kMostFineCells = 6e6;  // of those that are smaller than the precision; 1 or 2 s
// How far the cells are raised, in their height. So floors, which most often lie at round heights,
// are just below the top of a cell and not at its bottom, and take hardly any room from the walker.
constexpr float kLift = 0.02f;

// The configuration in cells, whose sides may be halved.
struct Raster {
  Raster(const GeneratorConfig& config, int halvings)
      : halvings(halvings),
        header{
            .cellSize = config.RasterPrecision / (1 << halvings),
            .cellHeight = config.RasterPrecision / 4,
            .cellsPerTile = static_cast<int>(std::lround(config.CellSize / config.RasterPrecision))
                            << halvings,
            .entityHeight = config.EntityHeight,
            .entityRadius = config.EntityRadius,
            .stepMax = config.StepMax,
            .minConnectedSurface = config.MinConnectedSurface},
        height(std::max(3, roundUp(config.EntityHeight / header.cellHeight))),
        climb(-roundUp(-config.StepMax / header.cellHeight)),
        radius(std::max(1, roundUp(config.EntityRadius / header.cellSize))),
        border((std::max(1, roundUp(config.EntityRadius / config.RasterPrecision)) + 3)
               << halvings),
        gap((3 << halvings) / 2 - 1) {}

  static int roundUp(float cells) {
    return static_cast<int>(std::ceil(cells - 1e-3f));  // 1.7 / 0.1 is 17
  }

  float margin() const { return border * header.cellSize; }

  int halvings;
  PathData::Header header;
  int height, climb, radius;
  int border;  // around a tile, so that it sees what lies just beyond; as wide for all cells
  int gap;     // wholly in one that is as wide as one and a half cells of full size
};

class LoggingContext : public rcContext {
  void doLog(rcLogCategory category, const char* text, int) override {
    if (category == RC_LOG_ERROR) logError(text);
    if (category == RC_LOG_WARNING) logWarning(text);
  }
};

struct Triangle {
  PointFlt corners[3];
  PointFlt low, high;
  bool walkable;
};

// The solid cells of one tile and its border. Triangles wait until there is a batch of them, so
// the scene is never held as a whole, and a tile with few takes little memory until it is built.
class Voxels {
 public:
  Voxels(const Raster& raster, int x, int z) : m_raster(raster), m_x(x), m_z(z) {}

  void add(const Triangle& triangle) {
    m_waiting.push_back({triangle.corners[0], triangle.corners[1], triangle.corners[2]});
    m_areas.push_back(triangle.walkable ? RC_WALKABLE_AREA : RC_NULL_AREA);
    m_bottom = std::min(m_bottom, triangle.low.y);
    m_top = std::max(m_top, triangle.high.y);
    if (m_areas.size() == kBatch) rasterize();
  }

  // Follows the raster to cells of twice the side: each takes what four of them held.
  void coarsen() {
    if (m_solid) remakeGrid(2);
  }

  // Null if the heights don't fit.
  std::unique_ptr<rcHeightfield> finish() {
    rasterize();
    if (m_failed) m_solid.reset();
    return std::move(m_solid);
  }

 private:
  static constexpr std::size_t kBatch = 1024;  // stays in the processor's cache

  void rasterize() {
    if (!m_failed && !holdsHeights()) {
      m_level = std::floor((m_bottom + m_top) / 2 / m_raster.header.cellHeight);
      remakeGrid(1);
      m_failed = m_failed || !holdsHeights();
    }
    if (!m_failed && !m_areas.empty())
      m_failed = !rcRasterizeTriangles(&m_log, &m_waiting[0][0].x, m_areas.data(),
                                       static_cast<int>(m_areas.size()), *m_solid, m_raster.climb);
    m_waiting.clear();
    m_areas.clear();
  }

  bool holdsHeights() const {
    return m_solid && m_bottom >= m_solid->bmin[1] && m_top <= m_solid->bmax[1];
  }

  // Each new cell takes what that many by that many old ones held.
  void remakeGrid(int cellsAlongSide) {
    const std::unique_ptr<rcHeightfield> old = std::move(m_solid);
    makeGrid();
    if (!old) return;
    const int rise = std::lround((old->bmin[1] - m_solid->bmin[1]) / m_raster.header.cellHeight);
    for (int i = 0; i < old->width * old->height; ++i)
      for (const rcSpan* span = old->spans[i]; span && !m_failed; span = span->next)
        m_failed = !rcAddSpan(&m_log, *m_solid, i % old->width / cellsAlongSide,
                              i / old->width / cellsAlongSide, span->smin + rise, span->smax + rise,
                              span->area, m_raster.climb);
  }

  // As high as Recast can count, around what has come so far. All tiles count from the same levels,
  // or they would differ along their borders.
  void makeGrid() {
    const PathData::Header& header = m_raster.header;
    const int cells = header.cellsPerTile + 2 * m_raster.border;
    const float step = header.cellHeight, size = header.tileSize();
    const float margin = m_raster.margin();
    const float bottom = (m_level - RC_SPAN_MAX_HEIGHT / 2 + kLift) * step;
    const float low[] = {m_x * size - margin, bottom, m_z * size - margin};
    const float high[] = {(m_x + 1) * size + margin, bottom + RC_SPAN_MAX_HEIGHT * step,
                          (m_z + 1) * size + margin};
    m_solid = std::make_unique<rcHeightfield>();
    m_failed =
        !rcCreateHeightfield(&m_log, *m_solid, cells, cells, low, high, header.cellSize, step);
  }

  const Raster& m_raster;
  const int m_x, m_z;
  std::vector<std::array<PointFlt, 3>> m_waiting;
  std::vector<unsigned char> m_areas;
  float m_bottom = kFarthest, m_top = -kFarthest;
  float m_level = 0;  // the middle one of the grid
  std::unique_ptr<rcHeightfield> m_solid;
  bool m_failed = false;
  LoggingContext m_log;
};

class TileSorter : public ClientInputConsumer {
 public:
  TileSorter(const GeneratorConfig& config, CoordSystem coordinates)
      : raster(config, finestHalvings(config)),
        m_config(config),
        m_coordinates(coordinates),
        m_tilesPerMeter(1 / raster.header.tileSize()),
        m_margin(raster.margin()),
        m_leastUp(std::cos(config.SlopeMax * std::numbers::pi_v<float> / 180)),
        m_backFaces(config.BackFaceTriangleWalkable) {}

  void pushTriangle(const PointFlt& a, const PointFlt& b, const PointFlt& c,
                    const krLinear::VectorFlt& normal) override {
    const PointFlt p = m_coordinates.toMesh(a), q = m_coordinates.toMesh(b),
                   r = m_coordinates.toMesh(c);
    if (!isNear(p) || !isNear(q) || !isNear(r)) {
      leftOut = true;
      return;
    }
    const Triangle triangle{{p, q, r},
                            {least(p.x, q.x, r.x), least(p.y, q.y, r.y), least(p.z, q.z, r.z)},
                            {most(p.x, q.x, r.x), most(p.y, q.y, r.y), most(p.z, q.z, r.z)},
                            (m_backFaces ? std::abs(normal.z) : normal.z) >= m_leastUp};
    const int left = tileAt(triangle.low.x - m_margin), right = tileAt(triangle.high.x + m_margin);
    const int front = tileAt(triangle.low.z - m_margin), back = tileAt(triangle.high.z + m_margin);
    for (int z = front; z <= back && !isFull(); ++z)
      for (int x = left; x <= right; ++x) voxelsOf(x, z).add(triangle);
    if (triangle.walkable) m_walkableArea += std::abs(cross(q - p, r - p).y) / 2;
    while (raster.halvings > 0 && cellCount() > kMostFineCells) coarsen();
  }

  bool isFull() const { return tiles.size() > kMostTiles; }

  Raster raster;
  std::map<std::pair<int, int>, Voxels> tiles;
  bool leftOut = false;

 private:
  static float least(float a, float b, float c) { return std::min(std::min(a, b), c); }
  static float most(float a, float b, float c) { return std::max(std::max(a, b), c); }

  static bool isNear(const PointFlt& p) {
    return std::abs(p.x) <= kFarthest && std::abs(p.y) <= kFarthest && std::abs(p.z) <= kFarthest;
  }

  // A file can't hold the cells of a very wide walker if they are small.
  static int finestHalvings(const GeneratorConfig& config) {
    int halvings = config.MostHalvings;
    while (halvings > 0 && !Raster(config, halvings).header.isSound()) --halvings;
    return halvings;
  }

  // Of the ground and of all floors, which mostly have a lower side too: what the time goes by.
  double cellCount() const {
    const double tileArea = raster.header.tileSize() * raster.header.tileSize();
    return (tiles.size() * tileArea + m_walkableArea / 2) /
           (raster.header.cellSize * raster.header.cellSize);
  }

  void coarsen() {
    raster = Raster(m_config, raster.halvings - 1);
    for (auto& [place, voxels] : tiles) voxels.coarsen();
  }

  int tileAt(float coordinate) const {
    return static_cast<int>(std::floor(coordinate * m_tilesPerMeter));
  }

  Voxels& voxelsOf(int x, int z) {  // mostly the same as for the triangle before
    if (m_last == tiles.end() || m_last->first != std::pair(x, z))
      m_last = tiles.try_emplace({x, z}, raster, x, z).first;
    return m_last->second;
  }

  const GeneratorConfig& m_config;
  const CoordSystem m_coordinates;
  const float m_tilesPerMeter, m_margin, m_leastUp;
  const bool m_backFaces;
  double m_walkableArea = 0;
  decltype(tiles)::iterator m_last = tiles.end();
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
  TileBuilder(const GeneratorConfig& config, const Raster& raster, Tile& tile)
      : m_config(config), m_raster(raster), m_tile(tile) {}

  bool build(Voxels& voxels) {
    const std::unique_ptr<rcHeightfield> solid = voxels.finish();
    return solid && findFloors(*solid) && makePolygons() && addHeights();
  }

 private:
  bool findFloors(rcHeightfield& solid) {
    m_tile.bottom = solid.bmin[1];
    m_tile.top = solid.bmax[1];
    if (m_raster.gap > 0) bridgeGaps(solid);
    rcFilterLowHangingWalkableObstacles(&m_log, m_raster.climb, solid);
    dropCellsBesideFalls(solid);
    dropLowCells(solid);
    return rcBuildCompactHeightfield(&m_log, m_raster.height, m_raster.climb, solid, m_floors) &&
           rcErodeWalkableArea(&m_log, m_raster.radius, m_floors);
  }

  // Floors are often drawn up to the walls only, which leaves a gap in each door, and a sill may
  // have a steep side. Cells of full size mostly reach across; smaller ones get a strip of floor.
  void bridgeGaps(rcHeightfield& solid) {
    std::vector<std::pair<int, int>> strips;  // column, level
    for (int z = 0; z + m_raster.gap + 1 < solid.height; ++z)
      for (int x = 0; x + m_raster.gap + 1 < solid.width; ++x)
        for (const rcSpan* span = solid.spans[x + z * solid.width]; span; span = span->next)
          for (const int step : {1, solid.width}) {
            const int column = x + z * solid.width;
            for (int i = gapBeside(*span, &solid.spans[column], step); i > 0; --i)
              strips.emplace_back(column + i * step, span->smax);
          }
    for (const auto& [column, level] : strips)
      rcAddSpan(&m_log, solid, column % solid.width, column / solid.width, level - 1, level,
                RC_WALKABLE_AREA, m_raster.climb);
  }

  // The number of columns between the floor and the next one within a step of it; 0 if a wall comes
  // first or there are too many.
  int gapBeside(const rcSpan& floor, const rcSpan* const* column, int step) const {
    const int level = floor.smax;
    if (floor.area == RC_NULL_AREA) return 0;
    for (int gap = 0; gap <= m_raster.gap; ++gap)
      for (const rcSpan* span = *(column += step); span; span = span->next) {
        const int rise = int(span->smax) - level;
        if (rise > m_raster.climb && int(span->smin) <= level) return 0;
        if (std::abs(rise) <= m_raster.climb && span->area != RC_NULL_AREA) return gap;
      }
    return 0;
  }

  // Their floor ends somewhere in them. rcFilterLedgeSpans would also drop those between two steps
  // that are together too high, which closes winding stairs.
  void dropCellsBesideFalls(rcHeightfield& solid) const {
    for (int z = 1; z + 1 < solid.height; ++z)
      for (int x = 1; x + 1 < solid.width; ++x)
        for (rcSpan* span = solid.spans[x + z * solid.width]; span; span = span->next)
          for (int side = 0; side < 4 && span->area != RC_NULL_AREA; ++side) {
            const int beside =
                x + rcGetDirOffsetX(side) + (z + rcGetDirOffsetY(side)) * solid.width;
            if (canFall(*span, solid.spans[beside])) span->area = RC_NULL_AREA;
          }
  }

  // Some versions of rcFilterWalkableLowHeightSpans want a cell more than the walker's height.
  void dropLowCells(rcHeightfield& solid) const {
    for (int i = 0; i < solid.width * solid.height; ++i)
      for (rcSpan* span = solid.spans[i]; span; span = span->next)
        if (ceiling(span->next) - int(span->smax) < m_raster.height) span->area = RC_NULL_AREA;
  }

  static int ceiling(const rcSpan* above) { return above ? int(above->smin) : INT_MAX; }

  // Whether there is room for a walker to step off the floor into the neighbouring column, over a
  // ground too far below.
  bool canFall(const rcSpan& floor, const rcSpan* column) const {
    const int level = floor.smax, room = ceiling(floor.next);
    for (int ground = INT_MIN; ground < level - m_raster.climb;
         ground = column->smax, column = column->next) {
      if (std::min(room, ceiling(column)) - level >= m_raster.height) return true;
      if (!column) return false;
    }
    return false;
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
  const Raster& m_raster;
  Tile& m_tile;
  LoggingContext m_log;
  rcCompactHeightfield m_floors;
  rcPolyMesh m_mesh;
};

class BuildTiles : public krUtil::ThreadedChunkAlg {
 public:
  BuildTiles(const GeneratorConfig& config, TileSorter& sorter, PathData& data)
      : m_config(config), m_raster(sorter.raster), m_data(data) {
    for (auto& [place, voxels] : sorter.tiles) {
      Tile& tile = data.tiles.emplace_back();
      std::tie(tile.x, tile.z) = place;
      m_voxels.push_back(&voxels);
    }
    setNumChunks(static_cast<int>(m_voxels.size()));
  }

  void executeChunk(int chunk, int, int) override {
    if (!TileBuilder(m_config, m_raster, m_data.tiles[chunk]).build(*m_voxels[chunk]))
      failed = true;
  }

  std::atomic<bool> failed = false;

 private:
  const GeneratorConfig& m_config;
  const Raster& m_raster;
  PathData& m_data;
  std::vector<Voxels*> m_voxels;
};

}  // namespace

Status generate(PdgInputProducer& producer, const GeneratorConfig& config, CoordSystem coordinates,
                PathData& result) {
  if (!Raster(config, 0).header.isSound()) return kBadConfig;
  TileSorter sorter(config, coordinates);
  if (producer.produce(sorter) != 0) return kInputFailed;
  if (sorter.leftOut) logWarning("Triangles that lie too far from the origin were left out.");
  if (sorter.isFull()) return kTooLarge;

  PathData data{sorter.raster.header, {}};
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
