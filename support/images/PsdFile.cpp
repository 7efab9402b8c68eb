#include "support/images/PsdFile.h"

#include <algorithm>
#include <array>
#include <string>

#include "support/images/ByteWriter.h"
#include "support/images/OutputFile.h"
#include "support/images/PackBits.h"
#include "support/images/TileRows.h"

namespace krSupport {
namespace {

using Record = ByteWriter<std::endian::big>;

constexpr int kLongestSide = 30000;
constexpr std::size_t kMostLayers = 32767;
constexpr int kAlpha = 3;
constexpr int kLayerComponents[] = {kAlpha, 0, 1, 2};  // in the order of the file

void pickComponent(const unsigned char* pixels, int component, std::span<unsigned char> row,
                   int components = 4) {
  for (std::size_t x = 0; x < row.size(); ++x) row[x] = pixels[components * x + component];
}

Record resource(int id, const Record& data) {
  return Record().text("8BIM").u16(id).zeros(2).sized(data);  // with an empty name
}

// With its length in front it fills a multiple of four bytes.
std::string paddedName(krString::IString name, int index) {
  if (name.isEmpty()) name.format(u"Layer %03d", index);
  std::string bytes = name.asUTF8();
  bytes.resize(std::min<std::size_t>(bytes.size() | 3, 255), ' ');
  return bytes;
}

// Other programs read the padded name in an alphabet of their own, so one with more than ASCII
// letters comes once more.
Record unicodeName(const krString::IString& name) {
  if (name.isAscii()) return {};
  const std::u16string_view letters(name.asWChar());
  Record text;
  text.u32(letters.size());
  for (const char16_t letter : letters) text.u16(letter);
  return Record().text("8BIMluni").sized(text.zeros(letters.size() % 2 * 2));
}

}  // namespace

// Writes the file in one pass, a row at a time. Lengths stand before what they measure, so they are
// written as zeros and replaced once known.
class PsdFile::Writer {
 public:
  Writer(const PsdFile& picture, RowSource source)
      : m_picture(picture), m_source(std::move(source)), m_channelSizes(picture.m_layers.size()) {}

  bool write(const IString& path, bool withComposite) {
    if (!m_file.open(path)) return false;
    put(fileHeader().u32(0).sized(imageResources()));  // the 0: no colour table
    const bool complete = writeLayerInformation() &&
                          (!withComposite || writeChannels(kComposite, {0, 1, 2}, m_picture.m_width,
                                                           m_picture.m_height));
    return m_file.close(complete);
  }

 private:
  bool put(const Record& record) { return m_file.write(record.data(), record.size()); }

  Record fileHeader() const {
    constexpr int kVersion = 1, kChannels = 3, kBits = 8, kRGB = 3;
    Record header;
    header.text("8BPS").u16(kVersion).zeros(6).u16(kChannels);
    return header.u32(m_picture.m_height).u32(m_picture.m_width).u16(kBits).u16(kRGB);
  }

  Record imageResources() const {
    constexpr int kResolutionInfo = 1005, kTargetLayer = 1024;
    Record resolution;
    for (const std::uint32_t perInch : {m_picture.m_xPerInch, m_picture.m_yPerInch}) {
      resolution.u32(perInch);
      resolution.u16(m_picture.m_densityUnit).u16(m_picture.m_densityUnit);
    }
    return resource(kResolutionInfo, resolution).append(resource(kTargetLayer, Record().u16(0)));
  }

  Record layerRecord(int index) const {
    constexpr int kHiddenFlag = 0x02, kLockedFlags = 0x29;
    const Layer& layer = m_picture.m_layers[index];
    Record record;
    record.u32(layer.top).u32(layer.left).u32(layer.bottom).u32(layer.right).u16(4);
    for (int i = 0; i < 4; ++i) record.u16(i - 1).u32(m_channelSizes[index][i]);  // -1 is alpha
    record.text("8BIMnorm").u8(std::uint8_t(layer.opacity * 255)).u8(0);
    record.u8((layer.visible ? 0 : kHiddenFlag) | (layer.locked ? kLockedFlags : 0)).u8(0);

    Record fullBlendingRanges;
    for (int i = 0; i < 10; ++i) fullBlendingRanges.u32(0xFFFF);
    const std::string name = paddedName(layer.name, index);
    Record extra;
    extra.u32(0).sized(fullBlendingRanges).u8(name.size()).text(name);  // the 0: no mask
    extra.append(unicodeName(layer.name));
    if (layer.locked) extra.text("8BIMlspf").u32(4).u32(0x80000000);
    return record.sized(extra);
  }

  Record layerDirectory(std::uint32_t informationSize) const {
    Record directory;
    directory.u32(informationSize + 8).u32(informationSize).u16(m_picture.m_layers.size());
    for (int i = 0; i < std::ssize(m_picture.m_layers); ++i) directory.append(layerRecord(i));
    return directory;
  }

  bool writeLayerInformation() {
    const std::uint64_t start = m_file.size();
    put(layerDirectory(0));
    for (int i = 0; i < std::ssize(m_picture.m_layers); ++i)
      if (!writeLayerData(i)) return false;
    const std::uint64_t size = m_file.size() - start;
    if (size > UINT32_MAX) return false;
    const Record directory = layerDirectory(size - 8);
    return m_file.overwrite(start, directory.data(), directory.size()) &&
           put(Record().u32(0));  // no global mask
  }

  bool writeLayerData(int index) {
    const Layer& layer = m_picture.m_layers[index];
    for (int i = 0; i < 4; ++i) {
      const std::uint64_t start = m_file.size();
      if (!writeChannels(index, {kLayerComponents[i]}, layer.width(), layer.height())) return false;
      m_channelSizes[index][i] = m_file.size() - start;
    }
    return true;
  }

  // The kind of compression, the sizes of all rows, and the rows.
  bool writeChannels(int layer, std::initializer_list<int> components, int width, int height) {
    constexpr int kPackBits = 1;
    put(Record().u16(kPackBits));
    const std::uint64_t table = m_file.size();
    put(Record().zeros(2 * components.size() * height));

    Record rowSizes;
    std::vector<unsigned char> row(width), packed;
    for (const int component : components) {
      for (int y = 0; y < height; ++y) {
        if (!m_source({layer, component, y}, row)) return false;
        packed.clear();
        appendPackBits(row, packed);
        rowSizes.u16(packed.size());
        if (!m_file.write(packed.data(), packed.size())) return false;
      }
    }
    return m_file.overwrite(table, rowSizes.data(), rowSizes.size());
  }

  const PsdFile& m_picture;
  const RowSource m_source;
  std::vector<std::array<std::uint32_t, 4>> m_channelSizes;  // by layer
  OutputFile m_file;
};

void PsdFile::create(int width, int height, int layerCount) {
  m_width = width;
  m_height = height;
  m_layers.assign(std::max(layerCount, 0), Layer());
}

PsdFile::Layer* PsdFile::layer(int index) {
  return index >= 0 && index < std::ssize(m_layers) ? &m_layers[index] : nullptr;
}

void PsdFile::setLayer(int index, const IString& name, int top, int left, int bottom, int right,
                       float opacity, bool visible, bool locked, const unsigned char* pixels) {
  if (Layer* l = layer(index)) *l = {name, pixels, top, left, bottom, right, 1, visible, locked};
  setLayerOpacity(index, opacity);
}

void PsdFile::setLayer(int index, const IString& name, const unsigned char* pixels) {
  setLayer(index, name, 0, 0, m_height, m_width, 1, true, false, pixels);
}

void PsdFile::setLayerWindow(int index, int top, int left, int bottom, int right) {
  if (Layer* l = layer(index))
    std::tie(l->top, l->left, l->bottom, l->right) = std::tie(top, left, bottom, right);
}

void PsdFile::setLayerOpacity(int index, float opacity) {
  if (Layer* l = layer(index)) l->opacity = opacity > 0 ? std::min(opacity, 1.0f) : 0;
}

void PsdFile::setLayerVisibility(int index, bool visible) {
  if (Layer* l = layer(index)) l->visible = visible;
}

void PsdFile::setLayerLock(int index, bool locked) {
  if (Layer* l = layer(index)) l->locked = locked;
}

void PsdFile::setDensity(int unit, int x, int y) {
  const auto perInch = [unit](int density) {
    const double exact = unit == kPerCentimetre ? density * 2.54 : density;
    return std::uint32_t(std::lround(std::clamp<double>(exact, 0, INT16_MAX) * 0x10000));
  };
  m_densityUnit = unit;
  m_xPerInch = perInch(x);
  m_yPerInch = perInch(y);
}

bool PsdFile::hasValidSizes() const {
  const auto fits = [](std::int64_t side) { return side >= 0 && side <= kLongestSide; };
  const auto layerFits = [&](const Layer& l) { return fits(l.width()) && fits(l.height()); };
  return m_width > 0 && m_height > 0 && fits(m_width) && fits(m_height) &&
         m_layers.size() <= kMostLayers && std::ranges::all_of(m_layers, layerFits);
}

bool PsdFile::rowFromMemory(const RowId& id, std::span<unsigned char> row) const {
  const bool isComposite = id.layer == kComposite;
  const unsigned char* pixels = isComposite ? m_composite : m_layers[id.layer].pixels;
  const std::size_t height = isComposite ? m_height : m_layers[id.layer].height();
  pickComponent(pixels + 4 * row.size() * (height - 1 - id.y), id.component, row);
  return true;
}

bool PsdFile::rowFromHandler(const RowId& id, std::span<unsigned char> row) const {
  if (id.y == 0) {
    const bool isComposite = id.layer == kComposite;
    m_handler->setLayer(isComposite ? int(m_layers.size()) - 1 : id.layer);
    m_handler->setChannel(isComposite ? id.component : (id.component + 1) % 4);
  }
  return m_handler->provideRow(row.data(), row.size()) && !m_handler->isAborted();
}

bool PsdFile::write(const IString& path) {
  if (!hasValidSizes()) return false;
  if (m_handler)
    return Writer(*this, std::bind_front(&PsdFile::rowFromHandler, this)).write(path, true);

  const auto lacksPixels = [](const Layer& l) { return !l.pixels && l.width() * l.height() > 0; };
  if (std::ranges::any_of(m_layers, lacksPixels)) return false;
  return Writer(*this, std::bind_front(&PsdFile::rowFromMemory, this)).write(path, m_composite);
}

bool PsdFile::write(const IString& path, const kr::vector<kr::Reference<TileSet>>& layers) {
  if (layers.isEmpty() || !layers[0]) return false;
  create(layers[0]->getWidth(), layers[0]->getHeight(), layers.size());
  std::vector<TileRows> rows;
  for (int i = 0; i < layers.size(); ++i) {
    if (!layers[i]) return false;
    if (!rows.emplace_back(*layers[i], TileRows::Layout{m_width, m_height, 4}, false).fit())
      return false;
    setLayer(i, layers[i]->getName(), nullptr);
  }
  rows.emplace_back(*layers.back(), TileRows::Layout{m_width, m_height, 3}, false);  // composite
  const auto rowFromTiles = [&](const RowId& id, std::span<unsigned char> row) {
    TileRows& source = id.layer == kComposite ? rows.back() : rows[id.layer];
    pickComponent(source.row(id.y), id.component, row, source.channels());
    return true;
  };
  return hasValidSizes() && Writer(*this, rowFromTiles).write(path, true);
}

}  // namespace krSupport
