// The patches of a geometry become plain triangles, are turned to face their normals, get their
// baked occlusion, and are merged into as few buffers as 16-bit indices allow. Linear in the
// triangles.
#include "drawbridge/geometry/KrToQVRGeometryConverter.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>
#include <vector>

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "krLinear/operations.h"
#include "support/paging/AttributeFile.h"

namespace krDrawBridge {

using krGeom::CompactMesh;
using krSupport::CompactMeshes;

namespace {

// A full buffer has 65534 as its highest index.
constexpr int kMaxMergedVertices = 65535;
constexpr char kOcclusionColors[] = "occlusion_colors";
constexpr char kOcclusionUvs[] = "occlusion_uvs";

bool areVertices(const CompactMesh& mesh, std::span<const int> indices) {
  // As unsigned numbers, negative indices become huge, so one comparison catches both ends: -1
  // turns into 4294967295.
  const auto isVertex = [count = unsigned(mesh.getNumVertices())](unsigned i) { return i < count; };
  if (std::ranges::all_of(indices, isVertex)) return true;
  reportErrorOnce(u"A mesh refers to vertices that it doesn't have.");
  return false;
}

// One point that is no number, or whose distances overflow, would spoil the whole scene's box.
bool arePlaces(const float* points, int count) {
  // Two points within this range differ by at most 2e18 along an axis. The squares of three such
  // differences add up to 1.2e37, which a float still holds. A NaN fails the comparison too.
  constexpr float kFarthest = 1e18f;
  return std::all_of(points, points + std::size_t(3) * count,
                     [](float x) { return std::abs(x) < kFarthest; });
}

bool arePlaces(const CompactMesh& mesh) {
  return arePlaces(mesh.getVerticesRaw(), mesh.getNumVertices());
}

// The indices must have passed areVertices, since the points are read without another check.
bool arePlaces(const CompactMesh& mesh, std::span<const int> indices) {
  return std::ranges::all_of(indices,
                             [&](int i) { return arePlaces(mesh.getVerticesRaw() + 3 * i, 1); });
}

// A mesh that passes can be used as it is; any other is copied and rebuilt by makePlainTriangles.
bool isPlainTriangles(const CompactMesh& mesh) {
  return mesh.getNumTriStrips() + mesh.getNumTriFans() + mesh.getNumPolys() == 0 &&
         areVertices(mesh, {mesh.getTrianglesRaw(), std::size_t(3) * mesh.getNumTriangles()}) &&
         arePlaces(mesh);
}

// Moves points that are nowhere to one that is somewhere.
void gatherLostPoints(CompactMesh& mesh) {
  reportErrorOnce(u"A mesh has points that are nowhere.");
  const std::span points(mesh.getVertices(), mesh.getNumVertices());
  const auto isSomewhere = [](const auto& point) { return arePlaces(&point.x, 1); };
  const auto known = std::ranges::find_if(points, isSomewhere);
  // If no point at all is usable, they go to a default vertex.
  const auto place = known == points.end() ? krGeom::MeshVertex{} : *known;
  std::ranges::replace_if(points, std::not_fn(isSomewhere), place);
}

// A faulty triangle keeps its place, without an area, so that picks find the right patch.
void makePlainTriangles(CompactMesh& mesh) {
  // Has to come before the strips, fans and polygons are deleted, since the triangles are made
  // from them.
  mesh.fullyPopulateTriangleArray();
  mesh.deleteTriStrips();
  mesh.deleteTriFans();
  mesh.deletePolys();
  // Without vertices even index 0, to which faulty triangles are set below, would be out of range.
  if (mesh.getNumVertices() == 0) mesh.deleteTriangles();
  int* corners = mesh.getTrianglesRaw();
  for (int i = 0; i < mesh.getNumTriangles(); ++i, corners += 3)
    if (!areVertices(mesh, {corners, 3}) || !arePlaces(mesh, {corners, 3}))
      std::fill_n(corners, 3, 0);
  // Triangles with a lost corner have collapsed by now, but the points themselves would still go
  // into the vertex buffer and count in its box.
  if (!arePlaces(mesh)) gatherLostPoints(mesh);
}

// Whether at least half of the triangles run counter-clockwise about their normals.
bool isVerticesWindingValid(const CompactMesh& mesh) {
  // With nothing to compare against, the winding is taken as right, so orient turns such a mesh
  // only if it is reversed.
  if (!mesh.getNormals()) return true;
  const auto at = [](const float* values, int i) {
    return vec3<double>{values[3 * i], values[3 * i + 1], values[3 * i + 2]};
  };
  const float* points = mesh.getVerticesRaw();
  const int* corners = mesh.getTrianglesRaw();
  int votes = 0, left = mesh.getNumTriangles();
  // Stops when the triangles that are left can't change the result: of 10, six that agree leave 4
  // against 6 votes. At equality it must go on, as -5 votes with 5 left can still reach 0, which
  // counts as valid.
  for (; left >= std::abs(votes) && left > 0; --left, corners += 3) {
    const vec3<double> b = at(points, corners[1]);
    // Points to the side from which the corners run counter-clockwise: (0,0), (1,0), (0,1) give
    // +z. In doubles, as the squared length of the product could overflow a float for distant
    // points.
    const vec3<double> face = cross(at(points, corners[2]) - b, at(points, corners[0]) - b);
    // Triangles without an area have no direction and don't vote. The normal of the first corner
    // speaks for the whole triangle.
    if (dot(face, face) > 0) votes += dot(face, at(mesh.getNormalsRaw(), corners[0])) >= 0 ? 1 : -1;
  }
  return votes >= 0;
}

void flipNormal(CompactMesh& mesh) {
  if (!mesh.getNormals()) return;
  for (float& value : std::span(mesh.getNormalsRaw(), std::size_t(3) * mesh.getNumVertices()))
    value = -value;
}

// Null unless the mesh has the channel with so many numbers for each vertex.
const float* channel(const CompactMesh& mesh, const krString::CString& name, int components) {
  const krGeom::MeshAttributes* values = mesh.getAttributes(name);
  // Callers read the values by vertex number, so a channel with another count would be read out of
  // step or past its end.
  const bool fits = values && values->getNumComponents() == components &&
                    values->getNumElements() == mesh.getNumVertices();
  return fits ? values->asFloat() : nullptr;
}

void addOcclusionUvs(CompactMesh& mesh, const krUtil::Transform2d& transform) {
  // UVs come first here but STs in convertCoordinateArrays, so a mesh that has both takes its
  // occlusion by the UVs and its main coordinates from the STs.
  const float* source = channel(mesh, CompactMesh::UVsName, 2);
  if (!source) source = channel(mesh, CompactMesh::STsName, 2);
  if (!source || (mesh.getAttributes(kOcclusionUvs) && !channel(mesh, kOcclusionUvs, 2))) return;
  float* uvs = mesh.allocAttributes(kOcclusionUvs, 2)->asFloat();
  std::copy_n(source, 2 * mesh.getNumVertices(), uvs);
  krGeom::meshTransform2d(uvs, mesh.getNumVertices(), transform);
}

std::vector<float> convertValueToRGBA(const float* values, int count) {
  std::vector<float> colors(std::size_t(4) * count);
  // Each value fills all four components, alpha too: 0.5 and 1 become 0.5 four times, then 1 four
  // times.
  for (std::size_t i = 0; i < colors.size(); ++i) colors[i] = values[i / 4];
  return colors;
}

AVertexBuffer* convertCoordinateArrays(const CompactMesh& mesh, AVirtualDevice& device) {
  const float* normals = channel(mesh, CompactMesh::NormalsName, 3);
  const float* colors = channel(mesh, CompactMesh::ColoursName, 4);
  const float* coordinates = channel(mesh, CompactMesh::STsName, 2);
  if (!coordinates) coordinates = channel(mesh, CompactMesh::UVsName, 2);
  const float* occlusionUvs = channel(mesh, kOcclusionUvs, 2);
  // Declared outside the branch because `colors` may point into it until the builder has read the
  // vertices. Values for the vertices take the place of the mesh's own colors, and are used only
  // if there are no occlusion coordinates.
  std::vector<float> occlusionColors;
  if (const float* values = occlusionUvs ? nullptr : channel(mesh, kOcclusionColors, 1)) {
    occlusionColors = convertValueToRGBA(values, mesh.getNumVertices());
    colors = occlusionColors.data();
  }

  // A bit is set exactly when its pointer below is not null; the two must stay in step.
  unsigned format = kVertexPosition;
  if (normals) format |= kVertexNormal;
  if (colors) format |= kVertexColor;
  if (coordinates) format |= kVertexCoordinates;
  if (occlusionUvs) format |= kVertexCoordinates2;
  VertexBufferBuilder builder(&device);
  builder.VertexFormat(device.Caches()->Formats()->Acquire(format));
  builder.SetVertices(mesh.getNumVertices(), mesh.getVerticesRaw(), normals, colors, coordinates,
                      occlusionUvs);
  return builder.ToVertexBuffer(0, 1, 4);
}

template <class Visit>
void forEachStripSegment(const CompactMesh& mesh, Visit visit) {
  const int* points = mesh.getLineStripPoints();
  int left = mesh.getNumLineStripPoints();
  for (int strip = 0; strip < mesh.getNumLineStrips(); ++strip) {
    // Lengths that claim too much are cut to the points that remain, and negative ones count as 0.
    // With 10 points, lengths of 6 and 8 are read as 6 and 4, which makes 5 and 3 segments.
    const int length = std::clamp(mesh.getLineStripLengths()[strip], 0, left);
    for (int k = 0; k + 1 < length; ++k) visit(std::span(points + k, 2));
    points += length;
    left -= length;
  }
}

EPrimitiveType convertPrimitives(const CompactMesh& mesh, IndexBufferBuilder& builder) {
  // A mesh with triangles shows no lines. The indices go in unchecked, since orient has already
  // gone over every patch that isn't deleted.
  if (const int count = 3 * mesh.getNumTriangles()) {
    builder.Add({mesh.getTrianglesRaw(), std::size_t(count)});
    return kTriangleList;
  }
  if (mesh.getNumLineStrips() == 0) return kNoPrimitives;
  const auto addLine = [&](std::span<const int> ends) {
    const bool valid = areVertices(mesh, ends);
    // A faulty line shrinks to vertex 0 instead of being dropped, so those after it keep their
    // numbers. Vertex 0 exists, as convertGeometry skips meshes with fewer than three vertices.
    for (const int end : ends) builder.Add(valid ? end : 0);
  };
  for (int i = 0; i < mesh.getNumLines(); ++i) addLine({mesh.getLinesRaw() + 2 * i, 2});
  if (mesh.getNumLines() == 0) forEachStripSegment(mesh, addLine);
  return kLineList;
}

SimpleMesh* convertMesh(const CompactMesh& mesh, AVirtualDevice& device) {
  AutoPtr<AVertexBuffer> vertices = convertCoordinateArrays(mesh, device);
  IndexBufferBuilder builder(0);
  const EPrimitiveType type = convertPrimitives(mesh, builder);
  const AutoPtr<AIndexBuffer> indices = builder.ToIndexBuffer(true, 0, 1, 4);

  const int normalKey = AVertexFormat::Key(kUsageNormal);
  if (vertices->Format()->Find(normalKey) < 0) {
    // The format came from the device's cache, where others may use it, so the normal is added to
    // a clone.
    const AutoPtr<AVertexFormat> format = vertices->Format()->Clone();
    format->Add({normalKey, 2, 0});
    vertices = MeshSupplement::ComputeMissingData(vertices, indices, type,
                                                  device.Caches()->Formats()->Acquire(format));
  }
  return new SimpleMesh(type, vertices, indices, nullptr);
}

CompactMeshes meshesOf(const krSupport::GeometryData& data) {
  CompactMeshes meshes = data.compactMeshes();
  // An empty mesh stands in for a null one, so that positions still match the patch numbers of the
  // deleted and reversed bits and of the texture transforms.
  for (kr::Reference<CompactMesh>& mesh : meshes)
    if (!mesh) mesh = new CompactMesh;
  return meshes;
}

// The transform from the surface's own domain, by way of the unit square, into the texture.
krUtil::Transform2d normalized(const krUtil::Transform2d& t,
                               const krNQ::nqCompactSurface& surface) {
  double u0, u1, v0, v1;
  surface.getUDomain(u0, u1);
  surface.getVDomain(v0, v1);
  // A domain without extent is left unscaled rather than divided by zero. For a domain from 2 to 6
  // with a scale of 1 and an offset of 0, the new scale is 0.25 and the offset -0.5, so 2 maps to
  // 0 and 6 to 1.
  const auto reciprocal = [](double d) { return std::abs(d) < krLinear::epsilonTol ? 1 : 1 / d; };
  const float scaleU = float(reciprocal(u1 - u0)) * t.scaleU;
  const float scaleV = float(reciprocal(v1 - v0)) * t.scaleV;
  return {scaleU, scaleV, float(t.offsetU - scaleU * u0), float(t.offsetV - scaleV * v0), 0};
}

}  // namespace

// The meshes of one conversion. They are the scene's own until they are first edited.
class KrToQVRGeometryConverter::Patches {
 public:
  explicit Patches(CompactMeshes meshes) : m_meshes(std::move(meshes)), m_copied(m_meshes.size()) {}

  int size() const { return m_meshes.size(); }
  const CompactMeshes& all() const { return m_meshes; }
  const CompactMesh& operator[](int i) const { return *m_meshes[i]; }

  // The first call puts a copy in the mesh's place. A reference taken through operator[] before
  // that doesn't see the edits, so fetch it anew.
  CompactMesh& edit(int i) {
    if (!m_copied[i]) m_meshes[i] = new CompactMesh(*m_meshes[i]);
    m_copied[i] = true;
    return *m_meshes[i];
  }
  CompactMeshes& editAll() {
    for (int i = 0; i < size(); ++i) edit(i);
    return m_meshes;
  }

  void orient(int i, bool reversed) {
    if (!isPlainTriangles((*this)[i])) makePlainTriangles(edit(i));
    // Turns the triangles if they disagree with the normals or are to be reversed, but not if both
    // hold: then flipping the normals alone makes them agree. The mesh must be plain triangles by
    // now, as only those are counted. One that is already right is never copied.
    if (isVerticesWindingValid((*this)[i]) == reversed) krGeom::meshReverseWinding(edit(i), false);
    if (reversed) flipNormal(edit(i));
  }

  // Merging gives STs to the meshes that lack them, if others have some.
  void prepareForMerging() {
    if (std::ranges::none_of(m_meshes, [](const auto& mesh) { return mesh->getSTs(); })) return;
    // These get copies beforehand, so that the STs aren't written into the scene's own meshes.
    for (int i = 0; i < size(); ++i)
      if (!(*this)[i].getSTs()) edit(i);
  }

 private:
  // Must stay ahead of m_copied, which takes its size from it during construction.
  CompactMeshes m_meshes;
  std::vector<bool> m_copied;
};

kr::Reference<SharedGeomList> KrToQVRGeometryConverter::getGeometry(
    DrawGeometryConversionData& conversion, krScene::MeshGeometry::PatchMap& patchMap,
    bool reconvert) {
  IString key;
  // Made before the conversion, which may normalize the very transforms that the key contains.
  // Without a cache the key stays empty and unused.
  const bool persistent = m_cache && conversion.getCacheKey(key);
  kr::Reference<SharedGeomList> list = m_cache && !reconvert ? m_cache->find(key) : nullptr;
  if (!list) {
    list = convertGeometry(conversion);
    // Replaces the old entry when reconverting. A null list, from data that didn't load, is not
    // stored, so the next call tries again.
    if (m_cache) m_cache->add(key, persistent, list);
  }
  if (list) patchMap = list->getPatchMap();
  return list;
}

// The meshes outlive the unloading of their data, as long as they are held. A request tells all
// nodes that share the data, of which some may wait for it. For data that stays loaded that is all
// it does. As thousands may share it, only the first request in a walk tells them, and tellSharers
// for all others.
std::optional<CompactMeshes> KrToQVRGeometryConverter::loadMeshes(
    kr::Reference<krSupport::GeometryData> data) {
  if (!data) return std::nullopt;
  if (data->isLoadedForGood()) {
    if (data->getOwnerCount() <= 1) return meshesOf(*data);
    // The first request leaves a null entry and goes on to requestLoad, which tells the sharers.
    // Later ones fill in the data and return at once. If three nodes ask in turn, the second and
    // third cost one dirtyOwners call between them, made in tellSharers.
    const auto [request, isFirst] = m_requests.try_emplace(data->getSerial());
    if (!isFirst) {
      request->second = data;
      return meshesOf(*data);
    }
  }
  std::optional<CompactMeshes> meshes;
  requestLoad(data, nullptr, true);
  if (data->getLoadState() == krSupport::GeometryData::kLoaded) meshes = meshesOf(*data);
  // Balances the request above whether or not the data was loaded; the meshes have been taken by
  // then.
  requestUnload(data, nullptr, true);
  return meshes;
}

void KrToQVRGeometryConverter::tellSharers() {
  // The map is emptied before any owner is told, so requests that come in meanwhile start a new
  // one and don't disturb this loop.
  for (const auto& [serial, data] : std::exchange(m_requests, {}))
    if (data) data->dirtyOwners();
}

kr::Reference<SharedGeomList> KrToQVRGeometryConverter::convertGeometry(
    const DrawGeometryConversionData& conversion) {
  std::optional<CompactMeshes> loaded = loadMeshes(conversion.getGeometryData());
  if (!loaded) return nullptr;
  Patches patches(std::move(*loaded));
  const krUtil::BitFieldAuto& deleted = conversion.getDeleted();

  // Deleted patches keep their place, untouched, so that the numbers of the others don't shift.
  for (int i = 0; i < patches.size(); ++i)
    if (!deleted.testBit(i)) patches.orient(i, conversion.getReversed().testBit(i));
  if (!conversion.getOcclusionPath().isEmpty()) addOcclusion(patches, conversion);
  // An identity is skipped because editAll would copy every mesh for nothing.
  if (!krLinear::equivalent(conversion.getTransform(), krLinear::AffineMatrix::Identity,
                            krLinear::epsilonTol))
    for (const kr::Reference<CompactMesh>& mesh : patches.editAll())
      krGeom::meshTransform(*mesh, krLinear::AffineMatrixFlt(conversion.getTransform()));

  CompactMeshes merged;
  SharedGeomList::PatchMap mergedMap, patchMap;
  if (conversion.shouldMerge()) patches.prepareForMerging();
  const bool isMerged = conversion.shouldMerge() &&
                        krSupport::optimizeForRender(patches.all(), deleted, kMaxMergedVertices,
                                                     merged, mergedMap, false);
  // If merging is off or fails, the patches are drawn one by one.
  const CompactMeshes& meshes = isMerged ? merged : patches.all();
  const kr::Reference<SharedGeomList> list = new SharedGeomList;
  for (int i = 0; i < meshes.size(); ++i) {
    // The deleted bits count patches, so they say nothing about merged meshes; there
    // optimizeForRender has already been given them.
    if ((!isMerged && deleted.testBit(i)) || meshes[i]->getNumVertices() < 3) continue;
    list->Add(convertMesh(*meshes[i], m_device));
    // Added only along with a mesh, to keep map and list parallel: if the second of three merged
    // meshes is skipped, the third one's map becomes number 1. Without merging the map stays
    // empty.
    if (isMerged) patchMap.append(std::move(mergedMap[i]));
  }
  list->setPatchMap(std::move(patchMap));
  return list;
}

void KrToQVRGeometryConverter::addOcclusion(Patches& patches,
                                            const DrawGeometryConversionData& conversion) {
  const auto& transforms = conversion.getOcclusionTextureTransforms();
  // The transforms are used only if there is one for each patch.
  if (!conversion.isOcclusionTexture() || transforms.size() != patches.size()) {
    krSupport::readAttributeFromFile(patches.editAll(), kOcclusionColors,
                                     conversion.getOcclusionPath());
    return;
  }
  // `transforms` refers to the group's own list, so the loop below reads the normalized values.
  // This has to happen first.
  if (const auto group = conversion.getLodGroup()) normalizeTextureTransforms(*group);
  for (int i = 0; i < patches.size(); ++i) addOcclusionUvs(patches.edit(i), transforms[i]);
}

void KrToQVRGeometryConverter::normalizeTextureTransforms(krScene::LodGroup& group) {
  const kr::Reference<krSupport::SurfaceData> surfaces = group.getSurfaceData();
  requestLoad(surfaces, nullptr, true);
  // Collected apart, as the group's list is being read meanwhile. Each transform yields one,
  // unchanged if its surface is missing, so count and order stay the same.
  krScene::LodGroup::TextureTransforms transforms;
  for (const krUtil::Transform2d& raw : group.textureTransforms()) {
    const int i = transforms.size();
    const auto* surface =
        i < surfaces->size() && (*surfaces)[i] ? (*surfaces)[i]->surface() : nullptr;
    transforms.append(surface ? normalized(raw, *surface) : raw);
  }
  requestUnload(surfaces, nullptr, true);
  group.setTextureTransforms(transforms);
  // Set together with the new values: normalizing them again would apply the domains twice.
  group.setTextureTransformsNormalized(true);
}

SimpleMesh* KrToQVRGeometryConverter::getLineGeometry(krScene::MeshGeometry& geometry) {
  std::vector<float> positions;
  // Data that isn't loaded gives a mesh without vertices, not null.
  const CompactMeshes meshes = loadMeshes(geometry.getGeometryData()).value_or(CompactMeshes());
  for (const kr::Reference<CompactMesh>& mesh : meshes)
    forEachStripSegment(*mesh, [&](std::span<const int> ends) {
      // The indices are checked first, as arePlaces reads through them. Segments that fail are
      // left out. The others write out both ends, so there is no index buffer: a strip of 4 points
      // becomes 3 segments with 6 vertices.
      if (!areVertices(*mesh, ends) || !arePlaces(*mesh, ends)) return;
      for (const int end : ends)
        std::copy_n(mesh->getVerticesRaw() + 3 * end, 3, std::back_inserter(positions));
    });
  VertexBufferBuilder builder(&m_device);
  builder.VertexFormat(m_device.Caches()->Formats()->Acquire(kVertexPosition));
  builder.SetVertices(int(positions.size() / 3), positions.data());
  return new SimpleMesh(kLineList, builder.ToVertexBuffer(0, 0, 2), nullptr, nullptr);
}

SimpleMesh* KrToQVRGeometryConverter::getQuad() {
  // Built at the first call and shared by all later ones, so callers must not change it.
  if (m_quad) return m_quad;
  constexpr float kPositions[] = {-1, 1, 0, -1, -1, 0, 1, -1, 0, 1, 1, 0};
  constexpr float kNormals[] = {0, 0, -1, 0, 0, -1, 0, 0, -1, 0, 0, -1};
  // Follows the positions, with u = (x + 1) / 2 and v = (y + 1) / 2: the first corner, (-1, 1),
  // gets (0, 1).
  constexpr float kCoordinates[] = {0, 1, 0, 0, 1, 0, 1, 1};
  constexpr float kTangents[] = {0, 0, -1, 1, 0, 0, -1, 1, 0, 0, -1, 1, 0, 0, -1, 1};
  constexpr unsigned kStaysOnDevice = 0x1000000;

  VertexBufferBuilder vertices(&m_device);
  vertices.VertexFormat(m_device.Caches()->Formats()->Acquire(
      kVertexPosition | kVertexNormal | kVertexFourFloats | kVertexCoordinates));
  vertices.SetVertices(4, kPositions, kNormals, nullptr, kCoordinates, nullptr, kTangents);
  IndexBufferBuilder indices(6);
  // Both triangles share the diagonal from corner 0 to corner 2.
  for (const unsigned index : {0, 1, 2, 0, 2, 3}) indices.Add(index);
  m_quad = new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 0, 2),
                          indices.ToIndexBuffer(true, 0, 0, 2), nullptr);
  // The flag is added to those that the builders have set, for both buffers.
  for (ABuffer* buffer : std::array<ABuffer*, 2>{m_quad->VertexBuffer(), m_quad->IndexBuffer()})
    buffer->Flags(buffer->Flags() | kStaysOnDevice);
  return m_quad;
}

}  // namespace krDrawBridge
