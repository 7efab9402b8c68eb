#include "viewing/snapshot/Snapper.h"

#include <algorithm>
#include <climits>
#include <new>

#include "krOS/Filename.h"
#include "support/application/SystemInformation.h"
#include "support/images/BmpFile.h"
#include "support/images/HdrFile.h"
#include "support/images/JpegFile.h"
#include "support/images/PsdFile.h"
#include "support/images/TiffFile.h"

namespace krViewing {

using krSupport::SystemInformation;
using krSupport::TileSet;

namespace {

constexpr int kChannels = 4;
constexpr int kMaxTries = 3;  // a device that is lost more often during one picture stays lost

int channelBytes(HdrFormat format) { return format == kFloatChannels ? sizeof(float) : 1; }

// The system grants more memory than it has and ends the process once that is written to, so a
// picture that cannot fit is refused beforehand.
bool isFeasible(int width, int height, int layers, HdrFormat format) {
  const double megabytes =
      double(width) * height * layers * kChannels * channelBytes(format) / (1 << 20);
  return width > 0 && height > 0 &&
         megabytes < SystemInformation::instance().getSystemMemorySizeInMB();
}

HdrFormat pixelsOf(FileFormat format) {
  if (format == kFloatTiffFormat) return kFloatChannels;
  return format == kRadianceFormat ? kSharedExponent : kLowDynamicRange;
}

int pixelsPerMetre(DensityUnit unit, int density) {
  const double pixels = unit == kPerInch ? float(density) * 39.37008f : density * 100.0;
  return int(std::clamp<double>(pixels, 0, INT_MAX));
}

}  // namespace

void Snapper::setSplitSize(float x, float y, float width, float height) {
  if (width > 0 && height > 0) m_split = {x, y, width, height};
}

void Snapper::createTileSets(int width, int height, int count, HdrFormat format) {
  m_layers = {};
  m_layers.format = format;
  if (!isFeasible(width, height, count, format)) return;
  for (int i = 0; i < count; ++i)
    m_layers.tileSets.append(new TileSet(width, height, kChannels, channelBytes(format)));
}

TileSet* Snapper::findLayer(int index) const {
  const bool exists = index >= 0 && index < int(m_layers.tileSets.size());
  return exists ? m_layers.tileSets[index].get() : nullptr;
}

void Snapper::setLayerName(int layer, const IString& name) {
  if (TileSet* tiles = findLayer(layer)) tiles->setName(name);
}

bool Snapper::snap(int width, int height, int drawElements, ColorMask mask, int layer,
                   bool drawing) {
  if (!findLayer(layer) || !isFeasible(width, height, 1, m_layers.format)) return false;
  // Without an alpha a picture of colours would be clear.
  const bool addsAlpha = !(mask & kAlphaMask) && !m_layers.withAlpha.contains(layer);
  m_request = {width, height, drawElements, mask, drawing, addsAlpha};
  m_layers.current = layer;

  // The layers outlast a failed try, as the next one may fill them after all.
  Outcome outcome = Outcome::kFailed;
  for (int tries = 0; tries < kMaxTries; ++tries) {
    if (!beginSnap()) return false;
    m_redo = false;
    outcome = Outcome::kDone;
    for (int i = 0; i < m_viewports && outcome == Outcome::kDone; ++i) outcome = snapViewport(i);
    if (!endSnap() || outcome == Outcome::kCancelled) return false;
    if (!m_redo) break;
    outcome = Outcome::kFailed;
  }
  if (outcome == Outcome::kFailed) clearTileSets();
  if (outcome == Outcome::kDone && (mask & kColorMask)) notePage(*m_layers.tileSets[layer]);
  if (outcome == Outcome::kDone && (mask & kAlphaMask)) m_layers.withAlpha.insert(layer);
  return outcome == Outcome::kDone;
}

// In a picture of light the fourth byte is an exponent.
bool Snapper::isCutOut() const {
  double red, green, blue, alpha;
  m_settings.getBackgroundColor(&red, &green, &blue, &alpha);
  return alpha == 0 && m_layers.format != kSharedExponent;
}

void Snapper::notePage(TileSet& tiles) const {
  double red, green, blue, alpha;
  m_settings.getBackgroundColor(&red, &green, &blue, &alpha);
  const bool isBlueFirst = m_layers.format == kLowDynamicRange;
  if (!isCutOut())
    tiles.setPage(std::nullopt);
  else if (isBlueFirst)
    tiles.setPage({{blue, green, red}});
  else
    tiles.setPage({{red, green, blue}});
}

Snapper::Outcome Snapper::snapViewport(int index) {
  Outcome outcome = Outcome::kDone;
  try {
    beginViewport(index);
    while (outcome == Outcome::kDone && !tileDone()) {
      if (!snapTile())
        outcome = Outcome::kFailed;
      else if (m_progress && m_progress->isCancelled())
        outcome = Outcome::kCancelled;
    }
  } catch (const std::bad_alloc&) {
    outcome = Outcome::kFailed;
  }
  endViewport();
  return outcome;
}

bool Snapper::copyRenderedBuffer(unsigned char* buffer, int rowStride, bool flip) const {
  const TileSet* tiles = findLayer(m_layers.current);
  if (!buffer || !tiles || tiles->getTileCount() == 0) return false;
  if (rowStride < std::int64_t(tiles->getWidth()) * kChannels * tiles->getChannelByteWidth())
    return false;
  const int height = tiles->getHeight();
  for (int row = 0; row < height; ++row)
    tiles->fillScanline(flip ? height - 1 - row : row, buffer + std::size_t(row) * rowStride,
                        kChannels);
  return true;
}

// Files

bool Snapper::save(const IString& path) {
  if (m_layers.tileSets.isEmpty()) return false;
  const IString fullPath = getFullPath(path);
  const auto format = FileFormat(getFileType(fullPath));
  if (m_layers.format == kLowDynamicRange && m_settings.getSwizzle()) swizzleLayers();
  const bool written = m_layers.format == pixelsOf(format) && write(fullPath, format);
  clearTileSets();
  return written;
}

void Snapper::swizzleLayers() {
  for (const kr::Reference<TileSet>& tiles : m_layers.tileSets) {
    for (int i = 0; i < tiles->getTileCount(); ++i) (*tiles)[i]->swizzle(2, 1, 0, 3);
    if (const auto page = tiles->getPage())
      tiles->setPage({{page->at(2), page->at(1), page->at(0)}});
  }
}

bool Snapper::write(const IString& fullPath, FileFormat format) const {
  const TileSet& tiles = *m_layers.tileSets[0];
  const int width = tiles.getWidth(), height = tiles.getHeight();
  DensityUnit unit;
  int density;
  m_settings.getDensity(unit, density);

  switch (format) {
    case kJpegFormat: {
      krSupport::JpegFile file;
      file.setDensity(getDensityUnitIndex(format, unit), density, density);
      file.setRes(width, height, false);
      file.setQuality(100);
      return file.write(fullPath, tiles);
    }
    case kTiffFormat:
    case kFloatTiffFormat: {
      const bool isFloat = format == kFloatTiffFormat;
      const unsigned suffix = isFloat ? IString(u"_hdr").length() : 0;
      krSupport::TiffFile file;
      file.setDensity(getDensityUnitIndex(kTiffFormat, unit), density, density);
      file.setRes(width, height, kChannels, false);
      file.setFloatChannel(isFloat);
      return file.write(fullPath.substr(0, fullPath.length() - suffix), tiles);
    }
    case kBmpFormat: {
      krSupport::BmpFile file;
      file.setDensity(pixelsPerMetre(unit, density), pixelsPerMetre(unit, density));
      file.setRes(width, height);
      return file.write(fullPath, tiles);
    }
    case kPsdFormat: {
      krSupport::PsdFile file;
      file.setDensity(getDensityUnitIndex(format, unit), density, density);
      return file.write(fullPath, m_layers.tileSets);
    }
    case kRadianceFormat: {
      krSupport::HdrFile file;
      file.setRes(width, height, false);
      return file.write(fullPath, tiles);
    }
    case kUnknownFormat:
      break;
  }
  return false;
}

Snapper::IString Snapper::getFullPath(const IString& path) {
  const krOS::Filename name(path);
  if (name.isAbsolute()) return name.getPath();
  krOS::Filename folder;
  folder.getCwd();
  return krOS::Filename::join(folder.getPath(), name.getPath());
}

int Snapper::getFileType(const IString& path) {
  static constexpr std::pair<const char16_t*, FileFormat> kSuffixes[] = {
      {u"jpg", kJpegFormat},  {u"jpeg", kJpegFormat},         {u"tif", kTiffFormat},
      {u"tiff", kTiffFormat}, {u"tif_hdr", kFloatTiffFormat}, {u"tiff_hdr", kFloatTiffFormat},
      {u"bmp", kBmpFormat},   {u"psd", kPsdFormat},           {u"hdr", kRadianceFormat}};
  IString suffix = krOS::Filename(path).baseSuffix();
  suffix.toLowerCase();
  for (const auto& [known, format] : kSuffixes)
    if (suffix == known) return format;
  return kUnknownFormat;
}

int Snapper::getDensityUnitIndex(FileFormat format, DensityUnit unit) {
  using krSupport::JpegFile, krSupport::PsdFile, krSupport::TiffFile;
  if (unit != kPerInch && unit != kPerCentimetre) return 0;
  const bool inches = unit == kPerInch;
  if (format == kJpegFormat) return inches ? JpegFile::kPerInch : JpegFile::kPerCentimetre;
  if (format == kTiffFormat) return inches ? TiffFile::kPerInch : TiffFile::kPerCentimetre;
  if (format == kPsdFormat) return inches ? PsdFile::kPerInch : PsdFile::kPerCentimetre;
  return 0;
}

}  // namespace krViewing
