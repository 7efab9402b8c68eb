#include "support/environment/PreviewCreator.h"

#include <cstdio>

#include "image/ImageConvert.h"
#include "krOS/File.h"
#include "support/environment/Resampling.h"
#include "support/images/TiffFile.h"

namespace krSupport {

using krString::IString;

bool hasHdrSuffix(const IString& path) {
  return krOS::Filename(path).baseSuffix().compareNoCase(u"hdr") == 0;
}

bool loadHDR(const IString& path, HdrImage& image) {
  HdrFile file;
  if (!file.load(path)) return false;
  file.bindTo(image);
  krImage::imageFlipVertical(image);
  return true;
}

bool saveHDRIasTiff(const HdrImage& image, const IString& path) {
  std::vector<unsigned char> bytes;
  bytes.reserve(3 * image.area());
  for (const auto& pixel : std::span(image.pixels(), image.area()))
    for (const float value : {pixel.r, pixel.g, pixel.b})
      bytes.push_back(value > 0 ? static_cast<unsigned char>(std::min(value, 1.0f) * 255) : 0);
  TiffFile file;
  file.setRGB(bytes.data(), image.xSize(), image.ySize(), true);
  return file.write(path);
}

bool PreviewCreator::createPreview(const IString& source, const IString& target,
                                   unsigned maximumWidth, unsigned maximumHeight) const {
  if (!krOS::doesFileExist(source)) {
    std::fprintf(stderr, "Warning: %s file does not exist\n", source.asUTF8());
    return false;
  }
  HdrImage picture;
  if (maximumWidth == 0 || maximumHeight == 0 || !hasHdrSuffix(source) || !loadHDR(source, picture))
    return false;

  const std::uint64_t w = picture.xSize(), h = picture.ySize();
  const std::uint64_t width = std::clamp<std::uint64_t>(maximumHeight * w / h, 1, maximumWidth);
  const std::uint64_t height = std::clamp<std::uint64_t>(maximumWidth * h / w, 1, maximumHeight);
  constexpr std::uint64_t kMostPixels = 1 << 28;  // 3 GB of floats
  if (width * height > kMostPixels) return false;
  HdrImage preview{int(width), int(height)};
  rescaleImage(picture, preview);
  return saveHDRIasTiff(preview, target);
}

}  // namespace krSupport
