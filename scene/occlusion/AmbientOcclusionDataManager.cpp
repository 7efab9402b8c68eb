#include "scene/occlusion/AmbientOcclusionDataManager.h"

#include <cstdio>

#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/plane/MeshScanConverter.h"
#include "krOS/Environment.h"
#include "scene/assets/NacreneParameterGroup.h"
#include "scene/lod/LodCollapse.h"
#include "scene/node/appearanceOwner.h"

namespace krScene {

using krGeom::CompactMesh;
using krLinear::AffineMatrixFlt;
using krSupport::GeometryData;
using krSupport::Parameter;
using krSupport::SurfaceData;

namespace {

using Mesh = kr::Reference<CompactMesh>;

constexpr int kOrientationSamples = 50;
constexpr float kFloorScale = 1.5f;     // of the casters' box
constexpr float kFloorGap = 0.004f;     // of its half diagonal, four times the offset of most rays
constexpr int kInvalidMeshPlace = 271;  // the number by which the warning is known

bool isClear(const assets::IAssetInstance& asset) {
  for (const char* kind : {"GlazingSchema", "SolidGlassSchema", "WaterSchema"})
    if (asset.description().schemaName == kind) return true;
  const assets::IProperty* const transparency = asset.findProperty(u"material_Transparency");
  if (!transparency) return false;
  const auto* const value = transparency->valueAs<assets::IScalarValue>();
  return transparency->hasConnection() || (value && value->count() > 0 && value->entries()[0] > 0);
}

// As it is drawn.
bool isTransparent(const krSupport::ParameterGroup& material) {
  if (const auto* const asset = dynamic_cast<const NacreneParameterGroup*>(&material))
    return asset->getAssetInstance() && isClear(*asset->getAssetInstance());
  const auto source = material.getParameterByName(u"transparencySource");
  const krString::IString kind =
      source && source->getType() == Parameter::kString ? source->getValueAsString() : u"color";
  if (kind != u"color") return kind == u"texture" || kind == u"alpha";
  const auto color = material.getParameterByName(u"transparencyColor");
  if (!color || color->getType() != Parameter::kDouble4) return false;
  for (int i = 0; i < 3; ++i)
    if (std::abs(color->getValueAsDoubleWithDefault(i, 0)) >= krLinear::epsilonTol) return true;
  return false;
}

bool isShown(const Node& node) { return node.isDisplayed() && !node.getIsDeleted(); }

bool areNormalsFlipped(const LodGroup* group) {
  const auto properties = group ? group->getAppearance()->getObjectProperties() : nullptr;
  return properties && properties->areNormalsFlipped();
}

bool hasVertices(const Mesh& mesh) { return mesh && mesh->getNumVertices() > 0; }

// As it is drawn: also what is there only as polygons, strips or fans, but no triangle that refers
// to vertices which the mesh lacks, or which are no numbers. Among the joined casters the former
// would take those of the next one, and the latter spoil the light of their neighbours.
Mesh asDrawn(const Mesh& mesh) {
  if (!mesh) return mesh;
  const auto isBroken = [&](int vertex) {
    const krGeom::MeshVertex& p = mesh->getVertices()[vertex];
    return !std::isfinite(p.x + p.y + p.z);
  };
  const auto isFaulty = [&](const krGeom::MeshTriangle& t) {
    return !hasCorners(*mesh, t) || std::ranges::any_of(t.vertices, isBroken);
  };
  if (!lacksTriangles(*mesh) &&
      std::none_of(mesh->getTriangles(), mesh->getTriangles() + mesh->getNumTriangles(), isFaulty))
    return mesh;
  const Mesh copy = new CompactMesh(*mesh);
  copy->fullyPopulateTriangleArray();
  krGeom::MeshTriangle* const first = copy->getTriangles();
  copy->resizeTriangleArray(
      int(std::remove_if(first, first + copy->getNumTriangles(), isFaulty) - first));
  return copy;
}

// Some loaders wind all triangles the other way round.
bool opposesItsNormals(const CompactMesh& mesh) {
  if (!mesh.getNormals()) return false;
  double lead = 0;
  for (const krGeom::MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    const auto corner = [&](int i) { return krLinear::PointFlt(mesh.getVertices()[t[i]]); };
    const auto normal = [&](int i) { return krLinear::VectorFlt(mesh.getNormals()[t[i]]); };
    lead +=
        cross(corner(1) - corner(0), corner(2) - corner(0)) * (normal(0) + normal(1) + normal(2));
  }
  return lead < 0;
}

GeometryData::Meshes patchesOf(const GeometryData& data) {
  GeometryData::Meshes patches;
  for (const Mesh& mesh : data.compactMeshes()) patches.append(asDrawn(mesh));
  return patches;
}

// Whether a texture can hold a value for each place of the mesh. It can't where uvs repeat a
// picture or lay it on from several sides. Counts the samples of a grid that triangles cover again;
// its odd numbers keep it off the diagonals of regular meshes.
bool hasUniqueUVs(const CompactMesh& mesh) {
  constexpr int kColumns = 251, kRows = 239;
  constexpr double kMostCoveredAgain = 0.02;
  if (!mesh.getUVs()) return false;
  struct Count {
    std::vector<bool> covered = std::vector<bool>(kColumns * kRows);
    int all = 0, again = 0;
  } count;
  krGeom::MeshScanConverter scanner(kColumns, kRows, 0.5f);
  scanner.setPointSampleCB(
      [](void* user, int x, int y, float, float) {
        Count& count = *static_cast<Count*>(user);
        const std::size_t sample = y * kColumns + x;
        ++count.all;
        count.again += count.covered[sample];
        count.covered[sample] = true;
      },
      &count);
  const krLinear::Range2d range = mesh.getUVRange();
  const auto place = [&](int vertex) {
    const krGeom::MeshUV uv = mesh.getUVs()[vertex];
    return krGeom::MeshVertex{float((uv.u - range.min.x) / range.size().x),
                              float((uv.v - range.min.y) / range.size().y), 0};
  };
  for (const krGeom::MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles()))
    scanner.scanTriangle(place(t[0]), place(t[1]), place(t[2]));
  return count.all > 0 && count.again <= kMostCoveredAgain * count.all;
}

// A vote among some vertices of the first patch that has any.
bool meshesOpposeSurfaces(const SurfaceData& surfaces, const GeometryData::Meshes& meshes) {
  const int patch = int(std::ranges::find_if(meshes, hasVertices) - meshes.begin());
  if (patch >= std::min(meshes.size(), surfaces.size()) || !surfaces[patch]) return false;
  const CompactMesh& mesh = *meshes[patch];
  const krNQ::nqCompactSurface* surface = surfaces[patch]->surface();
  if (!surface || !surface->nU || !mesh.getNormals() || !mesh.getUVs()) return false;

  const double side = surfaces[patch]->areNormalsFlipped() ? -1 : 1;
  const int step = std::max(1, mesh.getNumVertices() / kOrientationSamples);
  int lead = 0;
  for (int i = 0; i < mesh.getNumVertices(); i += step) {
    krLinear::Point point;
    krLinear::Vector normal;
    surface->evalNormal(mesh.getUVs()[i].u, mesh.getUVs()[i].v, &point.x, &normal.x);
    const krLinear::VectorFlt stored = mesh.getNormals()[i];
    lead += side * (normal * krLinear::Vector(stored)) < 0 ? 1 : -1;
  }
  return lead > 0;
}

Mesh withNormals(const Mesh& mesh) {
  if (!hasVertices(mesh) || mesh->getNormals()) return mesh;
  const Mesh copy = new CompactMesh(*mesh);
  meshComputeNormals(*copy);
  return copy;
}

Mesh placedCopy(const Mesh& mesh, const AffineMatrixFlt& place, bool flip) {
  if (!hasVertices(mesh)) return new CompactMesh;
  const Mesh copy = new CompactMesh(mesh->getNumVertices(), mesh->getVertices(),
                                    withNormals(mesh)->getNormals(), mesh->getUVs(), nullptr);
  copy->copyTriangles(mesh->getNumTriangles(), mesh->getTriangles());
  meshTransform(*copy, place);
  if (float* normals = copy->getNormalsRaw(); normals && flip)
    std::transform(normals, normals + 3 * copy->getNumVertices(), normals, std::negate());
  return copy;
}

}  // namespace

bool areNormalsAuto(const Node& receiver) {
  const auto properties = receiver.getAppearance()->getObjectProperties();
  return properties && properties->areNormalsAuto();
}

AmbientOcclusionDataManager::Record::Record(MeshGeometry& mesh, LodGroup* group)
    : mesh(&mesh),
      group(group),
      geometry(mesh.getGeometryData() ? mesh.getGeometryData() : new GeometryData),
      surfaces(group ? group->getSurfaceData() : nullptr) {
  mesh.getWorldTransform(world, true);
}

// A mirroring matrix turns normals over, too, which the flips undo.
bool AmbientOcclusionDataManager::Record::isTurnedOver(int patch) const {
  return areNormalsFlipped(group.get()) ^ (world.det3x3() < 0) ^
         (group && group->getPatchesReversed().testBit(patch));
}

bool AmbientOcclusionDataManager::Record::isDeleted(int patch) const {
  return group && group->getPatchesDeleted().testBit(patch);
}

AmbientOcclusionDataManager::AmbientOcclusionDataManager(int casterLevelPercent,
                                                         kr::Reference<Node> root,
                                                         const LodReceivers& lodReceivers,
                                                         const MeshReceivers& meshReceivers,
                                                         int visibilityMask)
    : m_root(root),
      m_lodReceivers(lodReceivers),
      m_meshReceivers(meshReceivers),
      m_casterLevelPercent(std::clamp(casterLevelPercent, 0, 99)),
      m_visibilityMask(visibilityMask),
      m_reverseTest(!krOS::GetEnvExists(u"OCCLUSION_NO_REVERSE_TEST")),
      m_useFace(krOS::GetEnvExists(u"OCCLUSION_USE_FACE")) {}

// Collecting

bool AmbientOcclusionDataManager::prepareData() {
  if (isDataReady() || !m_root || (m_lodReceivers.isEmpty() && m_meshReceivers.isEmpty()))
    return false;
  m_root->accept(*this);
  return isDataReady();
}

bool AmbientOcclusionDataManager::isDataReady() const {
  return !m_casters.empty() || !m_lodReceiverData.empty() || !m_polyReceiverData.empty();
}

bool AmbientOcclusionDataManager::isCaster(const Node& node) const {
  if (!isShown(node) || !(node.getVisibilityMask() & m_visibilityMask)) return false;
  for (kr::Reference<Node> above = node.getParent(0); above && above != m_root;
       above = above->getParent(0))
    if (!isShown(*above)) return false;
  const Node* const owner = appearanceOwner(node);
  return !owner || !isTransparent(*owner->getAppearance()->getMaterial());
}

void AmbientOcclusionDataManager::addCaster(const Record& record) {
  if (m_casterMeshes.insert(record.mesh.get()).second) m_casters.push_back(record);
}

void AmbientOcclusionDataManager::apply(MeshGeometry& mesh) {
  if (isCaster(mesh)) addCaster({mesh, nullptr});
  if (m_meshReceivers.contains(&mesh)) m_polyReceiverData.try_emplace(&mesh, mesh, nullptr);
}

void AmbientOcclusionDataManager::apply(LodCollapse& node) {
  if (node.isCollapsed())
    apply(static_cast<LodGroup&>(node));
  else
    node.traverse(*this);
}

void AmbientOcclusionDataManager::apply(LodGroup& group) {
  const bool casts = isCaster(group), receives = m_lodReceivers.contains(&group);
  if (!casts && !receives) return;
  const int level = m_casterLevelPercent * group.childCount() / 100;
  auto* mesh = dynamic_cast<MeshGeometry*>(group.getChild(level).get());
  if (!mesh) {
    std::fprintf(stderr, "WARNING: Invalid mesh at %d\n", kInvalidMeshPlace);
    return;
  }
  if (casts) addCaster({*mesh, &group});
  if (!receives) return;
  if (!m_forcePolys && group.getSurfaceData()->getLoadState() != SurfaceData::kNotPaged) {
    m_lodReceiverData.try_emplace(&group, *mesh, &group);
    return;
  }
  for (const auto& child : group.getChildren())
    if (auto* levelMesh = dynamic_cast<MeshGeometry*>(child.get()))
      m_polyReceiverData.try_emplace(levelMesh, *levelMesh, &group);
}

AffineMatrixFlt AmbientOcclusionDataManager::placeOf(const Record& record) const {
  return AffineMatrixFlt(record.world * m_transform);
}

// Casters

krSupport::BoundingBox AmbientOcclusionDataManager::getSceneBox() {
  krSupport::BoundingBox all;
  const krSupport::BoundingBox& ofRoot = m_root->updateBoundingBox(true);
  if (ofRoot != krSupport::BoundingBox({}, {})) all = ofRoot;  // that of a group without any
  for (const Record& caster : m_casters) {
    requestLoad(caster.geometry, nullptr, true);
    krSupport::BoundingBox box;
    caster.geometry->getBoundingBox(box);
    if (!box.isUnbounded()) all.unite(box *= caster.world);
  }
  return all;
}

Mesh AmbientOcclusionDataManager::getOccludingMesh(bool useEnvFloor, float floorZ,
                                                   krGeom::BoundingBox& box) {
  box.setInvalid();
  kr::list<krGeom::MeshPlacement> placements;
  kr::vector<bool> flips;                    // so that all are wound as their normals point
  std::vector<GeometryData::Meshes> placed;  // to outlive the placements
  std::vector<int> numTriangles;             // of each caster
  for (const Record& caster : m_casters) {
    numTriangles.push_back(0);
    requestLoad(caster.geometry, nullptr, true);
    const GeometryData::Meshes& patches = placed.emplace_back(patchesOf(*caster.geometry));
    for (int i = 0; i < patches.size(); ++i) {
      if (!patches[i] || patches[i]->getNumVertices() < 3) continue;
      if (caster.isDeleted(i)) continue;
      placements.append({placeOf(caster), patches[i].get()});
      flips.append(caster.isTurnedOver(i) != opposesItsNormals(*patches[i]));
      numTriangles.back() += patches[i]->getNumTriangles();
      krGeom::BoundingBox patchBox;
      meshBoundingBox(*patches[i], patchBox);
      patchBox.transform(placeOf(caster));
      box.extend(patchBox);
    }
  }
  if (!box.isValid()) box.zero();
  const Mesh floor = useEnvFloor ? makeFloor(floorZ, box) : nullptr;
  if (floor) placements.append({{}, floor.get()}), flips.append(false);

  const Mesh all = placements.isEmpty() ? nullptr : new CompactMesh;
  const kr::set<krString::CString> onlyVertices = {CompactMesh::VerticesName};
  if (all) meshConcatenate(*all, placements, &onlyVertices, &flips);
  m_bodies.clear();
  for (int first = 0; const int count : numTriangles) {
    if (count > 0)
      m_bodies.push_back(
          krOcclusion::bodyOf(*all, {all->getTriangles() + first, std::size_t(count)}));
    first += count;
  }
  m_isInsideOut = krOcclusion::areInsideOut(m_bodies);
  if (m_isInsideOut) krGeom::meshReverseWinding(*all, false);
  for (const Record& caster : m_casters) requestUnload(caster.geometry, nullptr, false);
  return all;
}

// In the space of the bake, like the box. It lies a little lower than it is said to: the rays from
// points that touch it would start in it or below, and miss it.
Mesh AmbientOcclusionDataManager::makeFloor(float floorZ, krGeom::BoundingBox box) const {
  const float z = float((krLinear::Point(0, 0, floorZ) * m_transform).z) -
                  kFloorGap * box.halfDiagonal().length();
  box.scale(kFloorScale);
  const krGeom::MeshVertex corners[] = {{box.min[0], box.min[1], z},
                                        {box.max[0], box.min[1], z},
                                        {box.max[0], box.max[1], z},
                                        {box.min[0], box.max[1], z}};
  const int triangles[] = {0, 1, 2, 2, 3, 0};
  const Mesh floor = new CompactMesh(4, corners, nullptr, nullptr, nullptr);
  floor->copyTriangles(2, triangles);
  return floor;
}

// Receivers

OcclusionSurfaces AmbientOcclusionDataManager::getSurfaces(LodGroup& group) {
  OcclusionSurfaces result;
  if (!isSurfaceReceiver(group)) return result;
  const Record& record = m_lodReceiverData.at(&group);
  requestLoad(record.surfaces, nullptr, true);
  requestLoad(record.geometry, nullptr, true);
  const GeometryData::Meshes meshes = patchesOf(*record.geometry);
  const bool opposed = m_reverseTest && meshesOpposeSurfaces(*record.surfaces, meshes);

  for (int i = 0; i < record.surfaces->size(); ++i) {
    result.surfaces.append(krOcclusion::Surface());
    const krSupport::SurfaceDatum* datum = (*record.surfaces)[i].get();
    if (!datum || i >= meshes.size() || !meshes[i] || meshes[i]->getNumTriangles() == 0) continue;
    krOcclusion::Surface& surface = result.surfaces.back();
    if (m_useFace) surface.face = datum->face();
    if (!surface.face && datum->surface()) {
      result.kernelSurfaces.emplace_back(datum->surface()->toNQ(),
                                         [](nq_surface* made) { nq_delete(&made); });
      surface.surface = result.kernelSurfaces.back().get();
    }
    surface.transform = placeOf(record);
    surface.reverseNormals = record.isTurnedOver(i) ^ opposed ^ datum->areNormalsFlipped();
    surface.mesh = meshes[i];
    auto& octree = result.octrees.emplace_back(std::make_unique<krOcclusion::Octree>());
    octree->initialize(meshes[i].get(), maxVertexPerVoxel(meshes[i]->getNumVertices()));
    surface.meshOctree = octree.get();
  }
  for (int i = 0; i < result.surfaces.size() && areNormalsAuto(group); ++i)
    result.shown.append(placedCopy(i < meshes.size() && !record.isDeleted(i) ? meshes[i] : nullptr,
                                   placeOf(record), record.isTurnedOver(i)));
  return result;
}

void AmbientOcclusionDataManager::getPolys(MeshGeometry& mesh, OcclusionPolys& polys,
                                           OcclusionSurfaces* surfaces) {
  if (!m_polyReceiverData.contains(&mesh)) return;
  const Record& record = m_polyReceiverData.at(&mesh);
  requestLoad(record.geometry, nullptr, true);
  const GeometryData::Meshes patches = patchesOf(*record.geometry);
  if (std::ranges::none_of(patches, hasVertices)) return;
  const bool asTextures = surfaces && std::ranges::all_of(patches, [](const Mesh& patch) {
                            return !hasVertices(patch) || hasUniqueUVs(*patch);
                          });
  for (int i = 0; i < patches.size(); ++i) {
    const Mesh copy = placedCopy(patches[i], placeOf(record), record.isTurnedOver(i));
    (asTextures ? surfaces->shown : polys.shown)
        .append(record.isDeleted(i) ? new CompactMesh : copy);
    if (asTextures) {
      surfaces->surfaces.append({.transform = {}, .mesh = copy});
      continue;
    }
    polys.meshes.append(copy);
    polys.attributes.append(
        hasVertices(copy) ? copy->allocAttributes(mesh.getUniqueId().asUTF8(), 1) : nullptr);
  }
}

void AmbientOcclusionDataManager::releaseReceiverData(LodGroup& group) {
  if (!isSurfaceReceiver(group)) return;
  requestUnload(m_lodReceiverData.at(&group).surfaces, nullptr, true);
  requestUnload(m_lodReceiverData.at(&group).geometry, nullptr, true);
}

void AmbientOcclusionDataManager::releasePolyReceiverData(MeshGeometry& mesh) {
  if (m_polyReceiverData.contains(&mesh))
    requestUnload(m_polyReceiverData.at(&mesh).geometry, nullptr, true);
}

}  // namespace krScene
