#include "scene/occlusion/OcclusionFiles.h"

#include <fcntl.h>

#include <cerrno>

#include "krOS/File.h"
#include "krOS/descriptor.h"
#include "support/application/ApplicationSettings.h"
#include "support/images/TiffFile.h"

namespace krScene {

using krString::IString;

namespace {

bool exists(const IString& path) {
  krOS::FileStatus status;
  krOS::File::query(path, status);
  return status.exists();
}

// Makes the file, so that no other program that bakes there gets its name, too. False only if it is
// there already: what else is wrong with the folder is found by whoever writes.
bool reserve(const IString& path) {
  return krOS::Descriptor(path, O_WRONLY | O_CREAT | O_EXCL) || errno != EEXIST;
}

// A domain without extent has all its points at the start of the tile.
float inverseOf(double extent) { return float(extent) > 0 ? 1 / float(extent) : 0; }

}  // namespace

IString unusedOcclusionFile(const char* prefix, std::atomic<int>& counter, const char* suffix) {
  const auto& settings = krSupport::ApplicationSettings::instance();
  for (;;) {
    IString name;
    name.format("%s-%04d%s", prefix, counter++, suffix);
    const IString path = krOS::Filename::join(settings.getWorkingDirectory(), name);
    if (!exists(krOS::Filename::join(settings.getCompanionDirectory(), name)) && reserve(path))
      return path;
  }
}

bool writeTextureToFile(const krImage::Image& image, const IString& name) {
  const auto* grey = dynamic_cast<const krImage::TypedImage<unsigned char>*>(&image);
  if (!grey || name.isEmpty()) return false;
  krSupport::TiffFile file;
  file.setGreyscale(grey->pixels(), grey->xSize(), grey->ySize(), true);
  return file.write(name);
}

krUtil::Transform2d patchTransform(const krLinear::Range2d& domain, const krImage::Packing& packing,
                                   int tile) {
  const float scaleU = inverseOf(domain.size().x), scaleV = inverseOf(domain.size().y);
  const float offsetU = float(-scaleU * domain.min.x), offsetV = float(-scaleV * domain.min.y);
  const krUtil::Transform2d& place = packing.transforms()[tile];
  return {scaleU * place.scaleU, scaleV * place.scaleV, place.scaleU * offsetU + place.offsetU,
          place.scaleV * offsetV + place.offsetV, 0};
}

IString occlusionAttributesKey(int level) {
  IString key;
  key.format(u"occlusionAttributes[%d]", level);
  return key;
}

}  // namespace krScene
