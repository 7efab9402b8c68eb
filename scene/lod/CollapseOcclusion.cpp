#include "scene/lod/CollapseOcclusion.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/occlusion/OcclusionFiles.h"
#include "support/images/TiffFile.h"
#include "support/paging/GeometryDataRequester.h"

namespace krScene {

using krLinear::Range2d;
using krString::CString;
using krString::IString;
using krSupport::GeometryData;

namespace {

using Bitmap = krImage::TypedImage<unsigned char>;
using Bitmaps = std::vector<kr::Reference<Bitmap>>;

constexpr int kAtlasSide = 2048;
constexpr float kShrinkFactor = 0.8f;
// A domain ends on the centres of its outer pixels, which makes one more; the half is for rounding.
constexpr double kCropMargin = 1.5;
constexpr double kLargestCrop = 4 * kAtlasSide;  // more can only come from a wrong transform

IString getOcclusionFilename(const char* extension) {
  static std::atomic<int> sNext = 1;
  return unusedOcclusionFile("AOC", sNext, extension);
}

bool readOcclusionTexture(const LodGroup& group, Bitmap& texture) {
  const auto properties = group.getAppearance()->getObjectProperties();
  IString name;
  krSupport::TiffFile file;
  if (!properties || !properties->getOcclusionTexture(name) || !file.read(name)) return false;
  texture.bind(file.getImageBuffer(), file.getWidth(), file.getHeight(), true);
  return file.isGreyScale();
}

bool appendSurfaceDomains(const LodGroup& group, std::vector<Range2d>& domains) {
  const auto surfaces = group.getSurfaceData();
  if (surfaces->isEmpty() || surfaces->size() != group.textureTransforms().size()) return false;
  for (const auto& datum : *surfaces) {
    if (!datum || !datum->surface()) return false;
    Range2d& domain = domains.emplace_back();
    datum->surface()->getUDomain(domain.min.x, domain.max.x);
    datum->surface()->getVDomain(domain.min.y, domain.max.y);
  }
  return true;
}

bool appendMeshDomains(const LodGroup& group, std::vector<Range2d>& domains) {
  const auto* finest = dynamic_cast<MeshGeometry*>(group.getChild(group.childCount() - 1).get());
  const kr::Reference<GeometryData> data = finest ? finest->getGeometryData() : nullptr;
  if (!data) return false;
  krSupport::GeometryDataRequester requester;
  requester.requestLoad(data, nullptr, true);
  // With other numbers the transforms of all later groups would land on the wrong patches.
  if (data->compactMeshes().size() != group.textureTransforms().size()) return false;
  for (const auto& mesh : data->compactMeshes())
    domains.push_back(mesh ? mesh->getUVRange() : Range2d());
  return true;
}

// Null if the transform makes no sense. Beyond the texture its last pixels are repeated.
kr::Reference<Bitmap> crop(const Bitmap& texture, const Range2d& domain,
                           const krUtil::Transform2d& transform) {
  if (transform == krUtil::Transform2d()) {  // a patch without triangles was never baked
    const kr::Reference open = new Bitmap(1, 1);
    fillWhite(*open);
    return open;
  }
  const double left = (transform.scaleU * domain.min.x + transform.offsetU) * texture.xSize();
  const double top = (transform.scaleV * domain.min.y + transform.offsetV) * texture.ySize();
  const double width = transform.scaleU * domain.size().x * texture.xSize() + kCropMargin;
  const double height = transform.scaleV * domain.size().y * texture.ySize() + kCropMargin;
  for (double value : {left, top, width, height})
    if (!(std::abs(value) <= kLargestCrop)) return nullptr;
  if (width < 1 || height < 1) return nullptr;

  const kr::Reference piece = new Bitmap(int(width), int(height));
  for (int y = 0; y < piece->ySize(); ++y)
    for (int x = 0; x < piece->xSize(); ++x) {
      int fromX = int(left) + x, fromY = int(top) + y;
      texture.frame(fromX, fromY);
      piece->pixel(x, y) = texture.pixel(fromX, fromY);
    }
  return piece;
}

bool collectBitmapsAndDomains(const LodGroup& group, bool useSurfaces, Bitmaps& bitmaps,
                              std::vector<Range2d>& domains) {
  Bitmap texture;
  if (!readOcclusionTexture(group, texture)) return false;
  if (!(useSurfaces ? appendSurfaceDomains : appendMeshDomains)(group, domains)) return false;
  for (const krUtil::Transform2d& transform : group.textureTransforms()) {
    bitmaps.push_back(crop(texture, domains[bitmaps.size()], transform));
    if (!bitmaps.back()) return false;
  }
  return true;
}

// Bilinear, and to no less than one pixel.
kr::Reference<Bitmap> scaleOcclusionTexture(const Bitmap& image, float factor) {
  const kr::Reference scaled = new Bitmap(std::max(1, int(image.xSize() * factor)),
                                          std::max(1, int(image.ySize() * factor)));
  const float inside = 1 - krLinear::epsilonTolFlt;
  for (int y = 0; y < scaled->ySize(); ++y)
    for (int x = 0; x < scaled->xSize(); ++x) {
      const float sx = (x + 0.5f) * scaled->xStep() * inside * image.xSize();
      const float sy = (y + 0.5f) * scaled->yStep() * inside * image.ySize();
      const int x0 = int(sx), y0 = int(sy);
      int x1 = x0 + 1, y1 = y0 + 1;
      image.frame(x1, y1);
      const auto mixRow = [&](int row) {
        return std::lerp(float(image.pixel(x0, row)), float(image.pixel(x1, row)), sx - x0);
      };
      scaled->pixel(x, y) = static_cast<unsigned char>(std::lerp(mixRow(y0), mixRow(y1), sy - y0));
    }
  return scaled;
}

// Those nearly as large as the first, or larger; small pieces keep their pixels. False if none can.
bool shrinkLargest(Bitmaps& bitmaps) {
  const auto threshold = std::max<std::int64_t>(2, kShrinkFactor * bitmaps[0]->area());
  bool shrunk = false;
  for (kr::Reference<Bitmap>& bitmap : bitmaps) {
    if (bitmap->area() < threshold) continue;
    bitmap = scaleOcclusionTexture(*bitmap, kShrinkFactor);
    shrunk = true;
  }
  return shrunk;
}

bool packWithinLimit(krImage::Packing& packing, Bitmaps& bitmaps) {
  do {
    kr::vector<krImage::Image*> images;
    std::int64_t area = 0;
    for (const auto& bitmap : bitmaps) {
      images.append(bitmap.get());
      area += bitmap->area();
    }
    if (area > kAtlasSide * kAtlasSide) continue;
    imagePack(packing, images, 0, true, true);
    if (packing.image() && std::max(packing.xSize(), packing.ySize()) <= kAtlasSide) return true;
  } while (shrinkLargest(bitmaps));
  return false;
}

// Onto the merged meshes from `first` on, up to a mesh that has no values. Whether any was copied.
bool copyValues(const GeometryData& original, const CString& originalName, GeometryData& merged,
                const CString& mergedName, int first) {
  bool copied = false;
  int index = first;
  for (const auto& mesh : original.compactMeshes()) {
    if (index >= merged.compactMeshes().size()) break;
    krGeom::CompactMesh& target = *merged.compactMeshes()[index++];
    if (!mesh || mesh->getNumVertices() == 0) continue;
    const krGeom::MeshAttributes* values = mesh->getAttributes(originalName);
    if (!values || values->getNumElements() != target.getNumVertices()) break;
    krGeom::MeshAttributes* copy = target.allocAttributes(mergedName, values->getNumComponents());
    if (!copy) break;
    std::copy_n(values->asFloat(), values->getNumElements() * values->getNumComponents(),
                copy->asFloat());
    copied = true;
  }
  return copied;
}

bool gatherValues(const MergedSubgraphLoader::OriginalGeometryDataInfo& info, GeometryData& merged,
                  const CString& name) {
  bool copied = false;
  int first = 0;
  for (const auto& [data, uniqueId, group] : info.originals) {
    if (data->reloadAttribute(uniqueId)) {
      copied |= copyValues(*data, uniqueId, merged, name, first);
      if (!copied) return false;
    }
    first += data->compactMeshes().size();
  }
  if (!copied) return false;
  for (const auto& mesh : merged.compactMeshes()) {  // a file has values for all of them
    if (mesh->getNumVertices() == 0 || mesh->getAttributes(name)) continue;
    std::fill_n(mesh->allocAttributes(name, 1)->asFloat(), mesh->getNumVertices(), 1.0f);
  }
  return true;
}

}  // namespace

bool retainAmbientOcclusionTextures(LodGroup& merged,
                                    const kr::vector<kr::Reference<LodGroup>>& groups,
                                    bool useSurfaces) {
  Bitmaps bitmaps;
  std::vector<Range2d> domains;
  for (const auto& group : groups)
    if (!collectBitmapsAndDomains(*group, useSurfaces, bitmaps, domains)) return false;
  const int patchCount = int(bitmaps.size());
  krImage::Packing packing(patchCount, kAtlasFilterSize);
  if (patchCount == 0 || !packWithinLimit(packing, bitmaps)) return false;
  const IString file = getOcclusionFilename(".tiff");
  if (!writeTextureToFile(*packing.image(), file)) return false;

  LodGroup::TextureTransforms transforms;
  for (int i = 0; i < patchCount; ++i) transforms.append(patchTransform(domains[i], packing, i));
  merged.setTextureTransforms(transforms);
  merged.setTextureTransformsNormalized(true);
  merged.getAppearance()->forceDrawPropertyS(u"occlusionSource", u"texture");
  merged.getAppearance()->forceDrawPropertyS(u"occlusionTexture", file);
  return true;
}

bool retainPolygonsAmbientOcclusionData(LodGroup& merged, const MergedSubgraphLoader& loader) {
  int level = 0;
  for (; level < merged.childCount(); ++level) {
    const kr::Reference mesh = dynamic_cast<MeshGeometry*>(merged.getChild(level).get());
    const kr::Reference<GeometryData> data = mesh ? mesh->getGeometryData() : nullptr;
    const auto info = loader.getOriginalGeometryDataInfo(data);
    if (!info) break;
    krSupport::GeometryDataManager::instance().requestLoad(data, nullptr, true);
    const CString name = mesh->getUniqueId().asUTF8();
    if (!gatherValues(*info, *data, name)) break;
    const IString file = getOcclusionFilename(".aov");
    if (!data->saveAttribute(name, file)) break;
    const kr::Reference<Appearance> appearance = merged.getAppearance();
    appearance->forceDrawPropertyS(u"occlusionSource", u"color");
    appearance->forceDrawPropertyS(u"occlusionTexture", u"");
    appearance->forceDrawPropertyS(occlusionAttributesKey(level), file);
  }
  return level > 0;
}

IString firstOcclusionFile(const LodGroup& group) {
  const auto properties = group.getAppearance()->getObjectProperties();
  if (!properties) return {};
  IString file;
  if (properties->hasOcclusionPerVertexData())
    properties->getOcclusionAttributesIndexed(0, file);
  else
    properties->getOcclusionTexture(file);
  return file;
}

void removeOcclusion(LodGroup& group) {
  group.setTextureTransforms({});
  const auto properties = group.getAppearance()->getObjectProperties();
  if (!properties) return;
  properties->removeParameterByName(u"occlusionSource");
  properties->removeParameterByName(u"occlusionTexture");
  for (int level = 0; properties->getParameterByName(occlusionAttributesKey(level)); ++level)
    properties->removeParameterByName(occlusionAttributesKey(level));
}

}  // namespace krScene
