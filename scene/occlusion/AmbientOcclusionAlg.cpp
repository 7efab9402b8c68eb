#include "scene/occlusion/AmbientOcclusionAlg.h"

#include <cstdio>
#include <numbers>

#include "geometry/mesh/measuring/MeshMeasures.h"
#include "krOS/File.h"
#include "occlusion/computeAttributes.h"
#include "occlusion/computeTextures.h"
#include "occlusion/fitLongTriangles.h"
#include "scene/occlusion/OcclusionFiles.h"
#include "scene/occlusion/TextureSet.h"
#include "support/application/LocalizedStrings.h"
#include "support/images/OutputFile.h"
#include "support/paging/AttributeFile.h"

namespace krScene {

using krString::IString;

namespace {

enum Text { kIdleText, kTitleText, kPercentageText };

constexpr int kFinestLevelPercent = 100;
constexpr float kShortestSceneSide = 100;  // so that the tracer's fixed tolerances suit any unit
constexpr float kLowestCosine = 0.02f;     // flatter rays would graze the point's own surface
constexpr float kMostOffset = 20;          // times what a receiver would get that is alone
constexpr float kLeastOffset = 2e-6f;      // of the half diagonal, some steps of single precision
constexpr float kLongEdge = 0.05f;         // of the half diagonal: darkness along it is seen
constexpr float kTexelShare = 0.390625f;   // 640 by 640 out of 1024 by 1024

const IString& localized(Text text) {
  return krSupport::LocalizedStrings::instance().getString(text);
}

IString getOcclusionFilename(const char* suffix) {
  static std::atomic<int> sNext = 1;
  return unusedOcclusionFile("AO", sNext, suffix);
}

// Around the origin, where single precision tells the points of a far scene apart.
krLinear::AffineMatrix normalizingTransform(const krSupport::BoundingBox& box) {
  if (box.isUnbounded()) return {};
  const float shortest = float(std::min({box.size().x, box.size().y, box.size().z}));
  const bool isFlat = !(shortest > krLinear::epsilonTolFlt);
  return krLinear::AffineMatrix(isFlat ? 1.0 : kShortestSceneSide / shortest)
      .translate(-box.mid().asVector());
}

// 0 beyond the drop-off distance; else 1 minus the loss at that share of it.
template <class Loss>
double fallOff(double distance, Loss loss) {
  const double reach = AmbientOcclusionAlg::dropoffDistance;
  if (distance > reach || reach <= 0) return 0;
  return 1 - loss(distance / reach, double(AmbientOcclusionAlg::dropoffRate));
}

bool hasTriangles(const krOcclusion::Surface& surface) {
  return surface.mesh && surface.mesh->getNumTriangles() > 0;
}

void applyAmbientOcclusionSurfaces(LodGroup& group, const IString& file) {
  group.makeCurrentLevelPending();
  for (int i = 0; i < group.childCount(); ++i)
    if (auto* mesh = dynamic_cast<MeshGeometry*>(group.getChild(i).get())) mesh->requestRecompile();
  const kr::Reference<Appearance> appearance = group.getAppearance();
  appearance->forceDrawPropertyS(u"occlusionSource", u"texture");
  appearance->forceDrawPropertyS(u"occlusionTexture", file);
  for (int i = 0; i < group.childCount(); ++i)
    appearance->getObjectProperties()->removeParameterByName(occlusionAttributesKey(i));
}

// Meshes that are in memory get the values now, others when they are next needed.
void attachValues(MeshGeometry& mesh, const IString& file) {
  const kr::Reference<krSupport::GeometryData> data = mesh.getGeometryData();
  if (!data) return;
  const krString::CString name = mesh.getUniqueId().asUTF8();
  data->setAttributeFile(name, file);
  const bool guardedHere = data->addGuard(&mesh);
  if (data->getLoadState() == krSupport::GeometryData::kLoaded) data->reloadAttribute(name);
  if (guardedHere) data->removeGuard(&mesh);
}

void applyAmbientOcclusionPolys(MeshGeometry& mesh, const IString& file) {
  attachValues(mesh, file);
  mesh.requestRecompile();
  const kr::Reference group = dynamic_cast<LodGroup*>(mesh.getParent(0).get());
  // For a second level of the group it is pending already, which must not be forgotten.
  if (group && (group->getCurrentLevel() >= 0 || group->getPendingLevel() < 0))
    group->makeCurrentLevelPending();

  const kr::Reference<Appearance> appearance =
      group ? group->getAppearance() : mesh.getAppearance();
  const auto before = appearance->getObjectProperties();
  if (before && before->hasOcclusionTexture())
    appearance->forceDrawPropertyS(u"occlusionTexture", u"");
  appearance->forceDrawPropertyS(u"occlusionSource", u"color");
  appearance->forceDrawPropertyS(
      group ? occlusionAttributesKey(group->getChildIndex(&mesh)) : u"occlusionAttributes", file);
}

}  // namespace

float AmbientOcclusionAlg::dropoffDistance = FLT_MAX;
float AmbientOcclusionAlg::dropoffRate = 1;

double AmbientOcclusionAlg::falloffFunction1(double distance) {
  return fallOff(distance, [](double share, double rate) { return share * rate; });
}

double AmbientOcclusionAlg::falloffFunction2(double distance) {
  return fallOff(distance, [](double share, double rate) { return rate * share * share; });
}

double AmbientOcclusionAlg::falloffFunction3(double distance) {
  return fallOff(distance,
                 [](double share, double rate) { return std::pow(share, 1 / (rate + 0.01)); });
}

bool AmbientOcclusionAlg::addReceiver(kr::Reference<Node> node) {
  auto* group = dynamic_cast<LodGroup*>(node.get());
  auto* mesh = dynamic_cast<MeshGeometry*>(node.get());
  if (!group && !mesh) return false;
  if (group ? m_lodReceivers.insert(group).second : m_meshReceivers.insert(mesh).second)
    m_receivers.append(node);
  return true;
}

bool AmbientOcclusionAlg::prepareData() {
  if (m_receivers.isEmpty()) return false;
  m_progress = new krSupport::Progress;
  m_progress->setProgressDescription(localized(kIdleText), false);
  m_dataManager = new AmbientOcclusionDataManager(
      kFinestLevelPercent, m_occludersRoot, m_lodReceivers, m_meshReceivers, m_visibilityMask);
  m_dataManager->forcePolys(m_usePolyAttributes);
  return m_dataManager->prepareData();
}

bool AmbientOcclusionAlg::initializeAlgorithm() {
  if (!isDataReady() || !m_occludersRoot) return false;
  m_dataManager->setTransform(normalizingTransform(m_dataManager->getSceneBox()));
  m_occludingMesh =
      m_dataManager->getOccludingMesh(m_useEnvFloorPosition, m_envFloorZcoord, m_occluderBox);
  if (!m_occludingMesh || m_occludingMesh->getNumTriangles() == 0) return false;

  m_options.maxVerticesPerVoxel =
      AmbientOcclusionDataManager::maxVertexPerVoxel(m_occludingMesh->getNumVertices());
  m_options.normalOffset = offsetFor(m_occluderBox);
  m_options.backfaceCullDistance = 2 * krLinear::epsilonTolFlt;
  m_options.minCosine =
      std::max(float(std::cos(m_spreadAngle * std::numbers::pi / 360)), kLowestCosine);
  m_options.falloff = falloffFunction1;
  validateOptions(m_options);
  m_octree.initialize(m_occludingMesh.get(), m_options.maxVerticesPerVoxel);
  return true;
}

float AmbientOcclusionAlg::offsetFor(const krGeom::BoundingBox& box) const {
  return 0.1f * box.halfDiagonal().length() * m_selfShadowCorrection;
}

// Where parts lie far apart, the rays of a small one would start beyond all that covers it.
krOcclusion::Options AmbientOcclusionAlg::optionsFor(
    const kr::list<krGeom::MeshPlacement>& receiver) const {
  krGeom::BoundingBox box;
  arrangementBoundingBox(receiver, box);
  krOcclusion::Options options = m_options;
  options.normalOffset = std::min(
      options.normalOffset,
      std::max(kMostOffset * offsetFor(box), kLeastOffset * m_occluderBox.halfDiagonal().length()));
  return options;
}

std::vector<bool> AmbientOcclusionAlg::turnToSky(
    const kr::vector<kr::Reference<krGeom::CompactMesh>>& patches) const {
  kr::list<krGeom::MeshPlacement> placements;
  for (const auto& patch : patches) placements.append({{}, patch.get()});
  return krOcclusion::turnToSky(optionsFor(placements), m_octree, patches, m_dataManager->bodies(),
                                m_dataManager->isInsideOut());
}

void AmbientOcclusionAlg::compute() {
  if (!initializeAlgorithm()) return;
  m_computing = true;
  m_progress->set(0);
  krUtil::Progress phase;
  for (const kr::Reference<Node>& receiver : m_receivers) {
    if (cancelled()) return;
    m_progress->subPhase(1.0 / m_receivers.size(), phase);
    try {
      if (auto* group = dynamic_cast<LodGroup*>(receiver.get()))
        bakeGroup(*group, phase);
      else
        bakeMesh(static_cast<MeshGeometry&>(*receiver), nullptr, phase);
    } catch (...) {
      std::printf("Exception while computing occlusion on %s.\n", receiver->getId().asUTF8());
      std::fflush(stdout);
    }
  }
  if (!cancelled()) commitAmbientOcclusionChanges();
}

void AmbientOcclusionAlg::bakeGroup(LodGroup& group, krUtil::Progress& progress) {
  if (m_dataManager->isSurfaceReceiver(group)) {
    OcclusionSurfaces surfaces = m_dataManager->getSurfaces(group);
    if (areNormalsAuto(group))
      for (int i = 0; const bool isTurned : turnToSky(surfaces.shown))
        surfaces.surfaces[i++].reverseNormals ^= isTurned;
    computeTextures(group, surfaces, progress);
    return m_dataManager->releaseReceiverData(group);
  }
  krUtil::Progress phase;
  for (int i = 0; i < group.childCount() && !cancelled(); ++i) {
    progress.subPhase(1.0 / group.childCount(), phase);
    if (auto* mesh = dynamic_cast<MeshGeometry*>(group.getChild(i).get()))
      bakeMesh(*mesh, &group, phase);
  }
}

// A group has one texture for all levels, so that of the finest stays.
void AmbientOcclusionAlg::bakeMesh(MeshGeometry& mesh, LodGroup* group,
                                   krUtil::Progress& progress) {
  OcclusionPolys polys;
  OcclusionSurfaces surfaces;
  m_dataManager->getPolys(mesh, polys, group && !m_usePolyAttributes ? &surfaces : nullptr);
  if (areNormalsAuto(group ? static_cast<const Node&>(*group) : mesh))
    turnToSky(surfaces.shown.isEmpty() ? polys.shown : surfaces.shown);
  if (!surfaces.surfaces.isEmpty()) computeTextures(*group, surfaces, progress);
  if (!polys.meshes.isEmpty()) computeAttributes(mesh, polys, progress);
  m_dataManager->releasePolyReceiverData(mesh);
}

void AmbientOcclusionAlg::computeTextures(LodGroup& group, const OcclusionSurfaces& input,
                                          krUtil::Progress& progress) {
  kr::vector<krOcclusion::Surface> surfaces;
  kr::list<krGeom::MeshPlacement> meshes;
  for (const krOcclusion::Surface& surface : input.surfaces) {
    if (!hasTriangles(surface)) continue;
    surfaces.append(surface);
    meshes.append({surface.transform, surface.mesh.get()});
  }
  if (surfaces.isEmpty()) return;
  TextureSet textures(surfaces.size());
  textures.setMinTileWidth(m_minTileSize);
  textures.computeResolutions(surfaces, m_occluderBox, m_resolutionFactor * kTexelShare,
                              m_options.useMeshUvRange);
  krOcclusion::computeTextures(optionsFor(meshes), &m_octree, surfaces, textures, &progress);
  if (cancelled()) return;

  krImage::Packing packing(surfaces.size(), kAtlasFilterSize);
  imagePack(packing, textures.getBitmaps(), 0, true, true);
  BakedTexture baked{getOcclusionFilename(".tiff"), {}};
  if (!packing.image() || !writeTextureToFile(*packing.image(), baked.file)) return;
  int tile = 0;
  for (const krOcclusion::Surface& surface : input.surfaces)
    baked.transforms.append(
        hasTriangles(surface)
            ? patchTransform(surface.textureDomain(m_options.useMeshUvRange), packing, tile++)
            : krUtil::Transform2d());
  m_textureFiles[&group] = std::move(baked);
  for (const auto& level : group.getChildren())  // what an earlier bake left must not win
    m_attributeFiles.eraseMatching(dynamic_cast<MeshGeometry*>(level.get()));
}

void AmbientOcclusionAlg::computeAttributes(MeshGeometry& mesh, const OcclusionPolys& polys,
                                            krUtil::Progress& progress) {
  kr::list<krGeom::MeshPlacement> meshes;
  for (const auto& part : polys.meshes) meshes.append({{}, part.get()});
  const krOcclusion::Options options = optionsFor(meshes);
  krUtil::Progress phase;
  progress.subPhase(0.5, phase);
  krOcclusion::computeAttributes(options, &m_octree, polys.meshes, polys.attributes, &phase);
  if (cancelled()) return;
  progress.subPhase(0.5, phase);
  fitLongTriangles(options, m_octree, polys.meshes, polys.attributes,
                   kLongEdge * m_occluderBox.halfDiagonal().length(), phase);
  if (cancelled()) return;
  const IString file = getOcclusionFilename(".aov");
  if (krSupport::saveAttributeToFile(polys.meshes, mesh.getUniqueId().asUTF8(), file))
    m_attributeFiles[&mesh] = file;
}

void AmbientOcclusionAlg::commitAmbientOcclusionChanges() {
  for (const auto& [group, baked] : m_textureFiles) {
    group->setTextureTransforms(baked.transforms);
    group->setTextureTransformsNormalized(true);
    applyAmbientOcclusionSurfaces(*group, baked.file);
  }
  for (const auto& [mesh, file] : m_attributeFiles) applyAmbientOcclusionPolys(*mesh, file);
}

bool AmbientOcclusionAlg::writeAttributesToFile(const krGeom::MeshAttributes* values,
                                                const IString& name) {
  if (!values || values->getNumElements() <= 0 || name.isEmpty()) return false;
  const std::int32_t count = values->getNumElements();
  krSupport::OutputFile file;
  return file.open(name) && file.write(&count, sizeof count) &&
         file.write(values->asFloat(), count * sizeof(float)) && file.close();
}

// Progress

double AmbientOcclusionAlg::getProgress() const {
  return m_progress ? std::min(m_progress->getProgress() * 0.9999f, 1.0) : 0;
}

IString AmbientOcclusionAlg::getProgressDescription() const {
  if (!m_progress || !m_computing) return localized(kIdleText);
  static std::atomic<unsigned> sCalls = 0;
  const double fraction = getProgress();
  const int digits = (fraction > 0.99f) + (fraction > 0.999f);  // so that it never reads 100
  // The host's text ends in the middle of a conversion, with "%.".
  const IString caption = localized(kPercentageText).isEmpty() ? u"%." : localized(kPercentageText);
  IString format, text;
  format.format(u"%S%d%s", caption.asWChar(), digits, "f%%    %s");
  text.format(format, fraction * 100, std::string(1 + sCalls++ % 4, '.').c_str());
  return text;
}

IString AmbientOcclusionAlg::getTitle() const { return localized(kTitleText); }

void AmbientOcclusionAlg::cancel() {
  if (m_progress) m_progress->cancel();
}

}  // namespace krScene
