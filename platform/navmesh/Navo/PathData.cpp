/*
 * Stores a mesh's tiles in a file and brings them back, refusing bytes that do not hold together.
 * One list of a tile's fields, in transfer, serves both directions: Output appends what it is
 * given, Input fills it and fails when the bytes run out, so the order written and the order read
 * cannot drift apart. Reading tests the checksum, then the header, then each tile, because a
 * tile's bounds are judged by the header's sizes. The caller's object changes after the last tile
 * has passed, not before.
 */
#include "Navo/PathData.h"

#include <fcntl.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string>

#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"
#include "krOS/bytes.h"

// The file: its first line, the CRC-32 of the rest, the header, the number of tiles and the tiles.
// Numbers are as they lie in memory, and each array follows its length.
namespace Navo {
namespace {

// Values are copied byte by byte with no swapping, so the file's byte order is the machine's.
static_assert(krOS::getBytesex() == krOS::kLittleEndian);

constexpr std::string_view kFirstLine = "NavoPathData 1\n";
constexpr std::int64_t kLargestFile = 1 << 30;  // all the polygons that a mesh can hold take less

std::uint32_t checksum(std::string_view bytes) {
  return crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
}

// Its calls return true so that it fits the same chain of && in transfer as Input does.
struct Output {
  std::string bytes;

  template <class T>
  bool operator()(const T& value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    return true;
  }
  template <class T>
  bool operator()(const std::vector<T>& values) {
    (*this)(static_cast<std::uint32_t>(values.size()));
    // all_of takes its predicate by value; without std::ref a copy would collect the bytes and
    // they would be lost.
    return std::ranges::all_of(values, std::ref(*this));
  }
};

struct Input {
  std::string_view bytes;

  template <class T>
  bool operator()(T& value) {
    if (bytes.size() < sizeof value) return false;
    std::memcpy(&value, bytes.data(), sizeof value);
    bytes.remove_prefix(sizeof value);
    return true;
  }
  template <class T>
  bool operator()(std::vector<T>& values) {
    std::uint32_t count;
    // The count is held against the bytes that are left before anything is allocated. With 100
    // bytes left, vertices of 6 bytes each may number 16 at most. Dividing avoids a product that
    // could overflow.
    if (!(*this)(count) || count > bytes.size() / sizeof(T)) return false;
    values.resize(count);
    return std::ranges::all_of(values, std::ref(*this));
  }
};

// The order here is the file's format; a change makes older files unreadable.
bool transfer(auto& stream, auto& tile) {
  return stream(tile.x) && stream(tile.z) && stream(tile.bottom) && stream(tile.top) &&
         stream(tile.vertices) && stream(tile.polygons) && stream(tile.details) &&
         stream(tile.detailVertices) && stream(tile.detailTriangles);
}

// Not-a-number fails both comparisons and so counts as outside.
bool within(float value, float low, float high) { return value >= low && value <= high; }

// A tile may begin a little beyond the farthest triangle.
bool isNear(float coordinate) { return within(coordinate, -2 * kFarthest, 2 * kFarthest); }

bool isSound(const Tile::Polygon& polygon, const Tile& tile) {
  return polygon.size() >= 3 &&
         std::all_of(polygon.corners.begin(), polygon.corners.begin() + polygon.size(),
                     [&](std::size_t corner) { return corner < tile.vertices.size(); });
}

// Triangles name their vertices by one byte, hence the limit of 255. The sums are made in size_t
// so that a large first index does not wrap round in 32 bits.
bool isSound(const Tile::Detail& detail, int cornerCount, const Tile& tile) {
  if (!within(detail.vertexCount, cornerCount, UINT8_MAX) || detail.triangleCount > UINT8_MAX ||
      std::size_t{detail.firstVertex} + detail.vertexCount > tile.detailVertices.size() ||
      std::size_t{detail.firstTriangle} + detail.triangleCount > tile.detailTriangles.size())
    return false;
  return std::ranges::all_of(
      std::span(tile.detailTriangles).subspan(detail.firstTriangle, detail.triangleCount),
      [&](const auto& t) {
        return std::max({t[0], t[1], t[2]}) < detail.vertexCount;
      });
}

// Counts stay below kBorder and kNone so that an index cannot be mistaken for one of these marks.
// With cells of 0.25 and 64 to a tile, a tile is 16 m wide and x may run from -1000 to 1000.
bool isSound(const Tile& tile, const PathData::Header& header) {
  if (!isNear(tile.x * header.tileSize()) || !isNear(tile.z * header.tileSize()) ||
      !isNear(tile.bottom) || !isNear(tile.top) || tile.polygons.empty() ||
      tile.polygons.size() >= Tile::kBorder || tile.vertices.size() >= Tile::kNone ||
      tile.details.size() != tile.polygons.size())
    return false;
  // A corner may lie on the tile's far side, so cellsPerTile itself is allowed.
  for (const auto& [x, y, z] : tile.vertices)
    if (std::max(x, z) > header.cellsPerTile) return false;
  for (const krLinear::PointFlt& p : tile.detailVertices)
    if (!isNear(p.x) || !isNear(p.y) || !isNear(p.z)) return false;
  std::size_t vertexCount = 0;  // no two polygons share theirs
  for (std::size_t i = 0; i < tile.polygons.size(); ++i) {
    if (!isSound(tile.polygons[i], tile) ||
        !isSound(tile.details[i], tile.polygons[i].size(), tile))
      return false;
    vertexCount += tile.details[i].vertexCount;
  }
  // Each range fitted on its own, but two that both claim the same 5 of 5 vertices add up to 10
  // and are refused here.
  return vertexCount <= tile.detailVertices.size();
}

}  // namespace

// Without any kNone the search ends behind the array, which gives 6.
int Tile::Polygon::size() const { return std::ranges::find(corners, kNone) - corners.begin(); }

bool PathData::Header::isSound() const {
  return within(cellSize, 0.01f, 10) && within(cellHeight, 0.0025f, 10) &&
         within(cellsPerTile, 8, 1024) && within(entityHeight, 0.001f, 100) &&
         within(entityRadius, 0, 100 * cellSize) && within(stepMax, 0, 100) &&
         minConnectedSurface >= 0;
}

Status PathData::write(const krString::IString& path) const {
  Output body;
  body(header);
  body(static_cast<std::uint32_t>(tiles.size()));
  for (const Tile& tile : tiles) transfer(body, tile);
  Output all{std::string(kFirstLine)};
  all(checksum(body.bytes));
  all.bytes += body.bytes;

  return krOS::ProtectedWrite(path).write(all.bytes.data(), all.bytes.size()) ? kSuccess
                                                                              : kCannotWrite;
}

Status PathData::read(const krString::IString& path) {
  krOS::FileStatus status;
  krOS::File::query(path, status);
  if (!status.isFile()) return kCannotRead;
  if (status.getSize() > kLargestFile) return kDamaged;
  std::string bytes(status.getSize(), 0);
  if (krOS::Descriptor(path, O_RDONLY).read(bytes.data(), bytes.size()) != status.getSize())
    return kCannotRead;
  if (!bytes.starts_with(kFirstLine)) return kDamaged;

  Input input{std::string_view(bytes).substr(kFirstLine.size())};
  PathData data;
  std::uint32_t sum, tileCount;
  // Taking the sum moves the input past it, so the checksum covers exactly what follows.
  if (!input(sum) || sum != checksum(input.bytes) || !input(data.header) ||
      !data.header.isSound() || !input(tileCount))
    return kDamaged;
  // Memory grows with the tiles really read; a count that is too high ends in kDamaged when the
  // bytes run out.
  while (data.tiles.size() < tileCount) {
    Tile& tile = data.tiles.emplace_back();
    if (!transfer(input, tile) || !isSound(tile, data.header)) return kDamaged;
  }
  *this = std::move(data);
  return kSuccess;
}

}  // namespace Navo
