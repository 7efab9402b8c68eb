/*
 * Turns the tile arrays into a Detour mesh that can be searched. Each tile's polygons and links
 * are checked and the tile is added; once all are in, a flood fill over the links measures the
 * islands and clears the flags of those that are too small. A polygon is switched off by flag 0
 * and stays in the mesh. The object takes over the new mesh only after all this has succeeded, so
 * a failed build leaves the former one in use.
 */
#include "Navo/NavMesh.h"

#include <DetourNavMeshBuilder.h>
#include <DetourNavMeshQuery.h>

#include <algorithm>
#include <bit>
#include <span>
#include <unordered_set>

#include "Navo/polygons.h"

// Detour trusts its tiles: a wrong index crashes it, and polygons that aren't convex or don't meet
// their neighbours can lead a ray in a circle for ever. So the tiles are built anew from the plain
// arrays, and what doesn't hold together is switched off.
namespace Navo {
namespace {

// Of Detour's 32-bit references this leaves 10 bits for the salt, the fewest that its init()
// accepts.
constexpr int kReferenceBits = 22;  // for the number of a tile and of a polygon in it
constexpr int kSearchNodes = 512;   // polygons that a search for the nearest wall may visit

using GridPoint = std::array<std::uint16_t, 3>;

// Wraps around, so that edge i can run from corner i to i + 1: in a polygon of five, corner 5 is
// corner 0.
const GridPoint& cornerOf(const Tile& tile, const Tile::Polygon& polygon, int i) {
  return tile.vertices[polygon.corners[i % polygon.size()]];
}

// With an area, and wound as Detour expects it.
bool isConvex(const Tile& tile, const Tile::Polygon& polygon) {
  bool hasArea = false;
  for (int edge = 0; edge < polygon.size(); ++edge) {
    const GridPoint &a = cornerOf(tile, polygon, edge), &b = cornerOf(tile, polygon, edge + 1);
    for (int i = 0; i < polygon.size(); ++i) {
      const GridPoint& c = cornerOf(tile, polygon, i);
      // Positive on the inner side. With a at (0, 0), b at x 0, z 10 and c at x 10, z 0 it is 10 *
      // 10 - 0 * 0 = 100.
      const int inside = (c[0] - a[0]) * (b[2] - a[2]) - (b[0] - a[0]) * (c[2] - a[2]);
      if (inside < 0) return false;
      // Corners in line with an edge give 0 and are allowed, but a polygon with nothing except
      // zeros is flat and fails.
      hasArea |= inside > 0;
    }
  }
  return hasArea;
}

// Detour answers for points beside a polygon from the outer edges of its triangles.
bool hasOuterEdge(const Tile& tile, const Tile::Detail& detail) {
  // The fourth byte of a triangle has two bits for each edge; the lower one marks an edge on the
  // polygon's outline.
  constexpr std::uint8_t kOuterEdges = 0b010101;
  return std::ranges::any_of(
      std::span(tile.detailTriangles).subspan(detail.firstTriangle, detail.triangleCount),
      [](const auto& triangle) { return triangle[3] & kOuterEdges; });
}

bool meetsNeighbour(const Tile& tile, const Tile::Polygon& polygon, int edge, int cellsPerTile) {
  const GridPoint &a = cornerOf(tile, polygon, edge), &b = cornerOf(tile, polygon, edge + 1);
  const std::size_t neighbour = polygon.neighbours[edge];
  if (neighbour >= Tile::kBorder) {
    // Sides 0 to 3 are x = 0, z = cellsPerTile, x = cellsPerTile and z = 0. In a tile of 100
    // cells, an edge on side 2 must have x = 100 at both ends.
    const int side = neighbour - Tile::kBorder, axis = side % 2 ? 2 : 0;
    const int border = side == 1 || side == 2 ? cellsPerTile : 0;
    return side < 4 && a[axis] == border && b[axis] == border;
  }
  if (neighbour >= tile.polygons.size()) return false;
  const Tile::Polygon& other = tile.polygons[neighbour];
  // Both polygons are wound the same way, so the neighbour runs through the shared edge backwards,
  // from b to a.
  for (int i = 0; i < other.size(); ++i)
    if (cornerOf(tile, other, i) == b && cornerOf(tile, other, i + 1) == a) return true;
  return false;
}

bool addTile(dtNavMesh& mesh, const Tile& tile, const PathData::Header& header) {
  // A copy, because links are cut below and the caller's data must stay as it is.
  std::vector<Tile::Polygon> polygons = tile.polygons;
  std::vector<std::uint16_t> flags;
  for (Tile::Polygon& polygon : polygons) {
    // Before the push, the size of flags is the index of this polygon, so details must hold one
    // entry for each polygon in the same order.
    flags.push_back(isConvex(tile, polygon) && hasOuterEdge(tile, tile.details[flags.size()]));
    for (int edge = 0; edge < polygon.size(); ++edge)
      if (!meetsNeighbour(tile, polygon, edge, header.cellsPerTile))
        polygon.neighbours[edge] = Tile::kNone;
  }
  // A tile with nothing usable is left out and is no error. Past this point there is at least one
  // polygon, corner and detail triangle, which the [0] below rely on.
  if (std::ranges::count(flags, 1) == 0) return true;
  const std::vector<unsigned char> areas(polygons.size());

  dtNavMeshCreateParams p{};
  p.verts = tile.vertices[0].data();
  p.vertCount = static_cast<int>(tile.vertices.size());
  // Detour reads 2 * nvp numbers for each polygon, corners and then neighbours, so Tile::Polygon
  // must contain just these in this order.
  p.polys = polygons[0].corners.data();
  p.polyFlags = flags.data();
  p.polyAreas = areas.data();
  p.polyCount = static_cast<int>(polygons.size());
  p.nvp = Tile::kMostCorners;
  p.detailMeshes = &tile.details[0].firstVertex;
  p.detailVerts = &tile.detailVertices[0].x;
  p.detailVertsCount = static_cast<int>(tile.detailVertices.size());
  p.detailTris = tile.detailTriangles[0].data();
  p.detailTriCount = static_cast<int>(tile.detailTriangles.size());
  p.tileX = tile.x;
  p.tileY = tile.z;
  const float size = header.tileSize();
  std::ranges::copy(std::array{tile.x * size, tile.bottom, tile.z * size}, p.bmin);
  std::ranges::copy(std::array{(tile.x + 1) * size, tile.top, (tile.z + 1) * size}, p.bmax);
  p.walkableHeight = header.entityHeight;
  p.walkableRadius = header.entityRadius;
  p.walkableClimb = header.stepMax;
  p.cs = header.cellSize;
  p.ch = header.cellHeight;

  unsigned char* bytes = nullptr;
  int count = 0;
  if (!dtCreateNavMeshData(&p, &bytes, &count)) return false;
  // On success the mesh owns the bytes and frees them with the tile; on failure they are still
  // ours to free.
  if (dtStatusSucceed(mesh.addTile(bytes, count, DT_TILE_FREE_DATA, 0, nullptr))) return true;
  dtFree(bytes);
  return false;
}

// A fan of triangles from corner 0, seen from above, so a slope counts by its footprint. For 2 by
// 3 metres the two cross products give 6 each, and half their sum is 6.
double groundArea(const Polygon& polygon) {
  const krLinear::PointFlt first = polygon.corner(0);
  double twice = 0;
  for (int i = 2; i < polygon.size(); ++i)
    twice += cross(polygon.corner(i - 1) - first, polygon.corner(i) - first).y;
  return twice / 2;
}

// Flood fill across the tiles. False if no island is left.
bool switchOffSmallIslands(dtNavMesh& mesh, double leastArea) {
  std::unordered_set<dtPolyRef> seen;
  bool anyLeft = false;
  forEachPolygon(mesh, [&](const Polygon& seed) {
    // Polygons are marked when they are queued, so each is counted once, and a seed that an
    // earlier island reached is skipped.
    if (!seen.insert(seed.ref).second) return;
    std::vector<Polygon> island = {seed};
    double area = 0;
    for (std::size_t i = 0; i < island.size(); ++i) {
      // Copied, since push_back below may move the vector's elements while this one is in use.
      const Polygon polygon = island[i];
      area += groundArea(polygon);
      forEachNeighbour(mesh, polygon, [&](const Polygon& neighbour, int) {
        if (seen.insert(neighbour.ref).second) island.push_back(neighbour);
      });
    }
    if (area >= leastArea)
      anyLeft = true;
    else
      for (const Polygon& polygon : island) mesh.setPolyFlags(polygon.ref, 0);
  });
  return anyLeft;
}

}  // namespace

NavMesh::NavMesh(CoordSystem coordinates) : m_coordinates(coordinates) {}
NavMesh::~NavMesh() = default;

Status NavMesh::build(const PathData& data) {
  if (data.tiles.empty()) return kNothingWalkable;
  std::size_t mostPolygons = 2;  // Detour wants at least one bit for each of the two numbers
  for (const Tile& tile : data.tiles) mostPolygons = std::max(mostPolygons, tile.polygons.size());
  const std::size_t tileCount = std::max<std::size_t>(data.tiles.size(), 2);
  // Each number takes whole bits: 300 tiles count as 512 and 5,000 polygons as 8,192, which
  // together just fill the 22 bits. With 513 tiles it would fail.
  if (std::bit_ceil(tileCount) * std::bit_ceil(mostPolygons) > 1 << kReferenceBits)
    return kTooLarge;

  dtNavMeshParams layout{};
  layout.tileWidth = layout.tileHeight = data.header.tileSize();
  layout.maxTiles = static_cast<int>(tileCount);
  layout.maxPolys = static_cast<int>(mostPolygons);
  auto mesh = std::make_unique<dtNavMesh>();
  auto query = std::make_unique<dtNavMeshQuery>();
  if (dtStatusFailed(mesh->init(&layout)) || dtStatusFailed(query->init(mesh.get(), kSearchNodes)))
    return kTooLarge;
  for (const Tile& tile : data.tiles)
    if (!addTile(*mesh, tile, data.header)) return kDamaged;
  // Has to wait for the last tile, as an island may be joined only through it.
  if (!switchOffSmallIslands(*mesh, data.header.minConnectedSurface)) return kNothingWalkable;

  m_header = data.header;
  m_mesh = std::move(mesh);
  // The query keeps a plain pointer to the mesh. It stays valid because moving the unique_ptr
  // doesn't move the mesh itself.
  m_query = std::move(query);
  return kSuccess;
}

}  // namespace Navo
