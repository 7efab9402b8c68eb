#include <gmock/gmock.h>

#include <random>

#include "support/images/PackBits.h"
#include "support/images/PsdFile.h"
#include "support/images/TestFullDisk.h"

namespace krSupport {
namespace {

using krString::IString;
using Bytes = std::vector<std::uint8_t>;

std::string unpack(std::string_view code) {
  std::string row;
  for (std::size_t i = 0; i < code.size();) {
    const int n = static_cast<signed char>(code[i++]);
    if (n >= 0) row += code.substr(std::exchange(i, i + n + 1), n + 1);
    if (n < 0 && n > -128) row.append(1 - n, code.at(i++));
  }
  return row;
}

TEST(PackBits, KnownCodesAndRandomRows) {
  const std::pair<Bytes, Bytes> cases[] = {{{7}, {0, 7}},
                                           {Bytes(300, 7), {0x81, 7, 0x81, 7, 0xD5, 7}},
                                           {{1, 2, 2, 3}, {3, 1, 2, 2, 3, 0x80}}};
  for (const auto& [row, expected] : cases) {
    Bytes code;
    appendPackBits(row, code);
    EXPECT_EQ(code, expected);
  }
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    Bytes row, code;
    while (row.size() < 600)
      row.insert(row.end(), random() % (1 + i) ? 1 : 1 + random() % (i % 2 ? 3 : 260), random());
    appendPackBits(row, code);
    ASSERT_EQ(unpack(std::string(code.begin(), code.end())), std::string(row.begin(), row.end()));
  }
}

// Reads a file by the lengths in it, and tells what it holds.
class Reader {
 public:
  explicit Reader(std::string file) : m_file(std::move(file)) {}

  std::string describe() {
    take(14);
    const int height = number(4);
    take(12);
    take(number(4));
    const std::size_t sectionSize = number(4), sectionEnd = m_at + sectionSize;
    EXPECT_EQ(number(4), sectionSize - 8);
    std::vector<Layer> layers(number(2));
    for (Layer& layer : layers) layer = layerRecord();
    std::string text;
    for (const Layer& layer : layers) {
      text += layer.text;
      for (const std::size_t size : layer.sizes) {
        const std::size_t end = m_at + size;
        text += ' ' + rows(layer.height);
        EXPECT_EQ(m_at, end);
      }
      text += '\n';
    }
    EXPECT_EQ(m_at + 4, sectionEnd);
    take(4);
    text += rows(3 * height);
    EXPECT_EQ(m_at, m_file.size());
    return text;
  }

 private:
  struct Layer {
    std::string text;
    int height;
    std::vector<std::size_t> sizes;
  };

  std::string take(std::size_t count) {
    return m_file.substr(std::exchange(m_at, m_at + count), count);
  }
  unsigned number(int bytes) {
    unsigned value = 0;
    for (const unsigned char byte : take(bytes)) value = value << 8 | byte;
    return value;
  }

  Layer layerRecord() {
    const int top = number(4), left = number(4), bottom = number(4);
    Layer layer{"", bottom - top, {}};
    take(6);
    for (int i = 0; i < 4; ++i) {
      take(2);
      layer.sizes.push_back(number(4));
    }
    take(8);
    const unsigned opacity = number(1), flags = number(3) >> 8;
    const std::string extra = take(number(4));
    layer.text = '[' + extra.substr(49, extra[48]) + ']';
    for (const int value : {top, left, int(opacity), int(flags)})
      layer.text += ' ' + std::to_string(value);
    return layer;
  }

  std::string rows(int count) {
    EXPECT_EQ(number(2), 1u);
    std::vector<unsigned> sizes(count);
    for (unsigned& size : sizes) size = number(2);
    std::string text;
    for (const unsigned size : sizes) text += unpack(take(size));
    return text;
  }

  const std::string m_file;
  std::size_t m_at = 0;
};

const unsigned char* pixels(const char* text) {
  return reinterpret_cast<const unsigned char*>(text);
}

TEST(PsdFile, LayersKeepTheirWindowsAndStates) {
  const krOS::TestFolder folder;
  PsdFile file;
  file.create(2, 2, 2);
  file.setLayer(0, u"ab", pixels("rgbarrrrRGBA1234"));
  file.setLayer(1, u"", 1, -1, 2, 0, 0.5f, false, true, pixels("wxyz"));
  file.setLayer(2, u"not there", nullptr);
  file.setCompositeImage(pixels("abc.def.ghi.jkl."));
  file.setDensity(PsdFile::kPerCentimetre, 118, 100);  // 299.72 and 254 to the inch
  ASSERT_TRUE(file.write(folder.path(u"a")));
  const std::string bytes = krOS::readFile(folder.path(u"a"));
  EXPECT_EQ(Reader(bytes).describe(),
            "[ab ] 0 0 255 0 A4ar R1rr G2gr B3br\n[Layer 001  ] 1 -1 127 43 z w x y\ngjadhkbeilcf");
  EXPECT_EQ(bytes.substr(46, 6), std::string("\1\x2B\xB8\x52\0\2", 6));
  expectFailureOnAFullDisk([&](const IString& path) { return file.write(path); });
}

TEST(PsdFile, NamesInAllLanguagesAreReadByOtherPrograms) {
  const krOS::TestFolder folder;
  PsdFile file;
  file.create(1, 1, 1);
  file.setLayer(0, u"Fl\u00F6te 2\u2032", pixels("rgba"));
  file.setCompositeImage(pixels("rgb."));
  ASSERT_TRUE(file.write(folder.path(u"a")));
  const std::string bytes = krOS::readFile(folder.path(u"a"));
  EXPECT_EQ(Reader(bytes).describe(), "[Fl\u00F6te 2\u2032] 0 0 255 0 a r g b\nrgb");
  const std::string_view kName("8BIMluni\0\0\0\x14\0\0\0\x08\0F\0l\0\xF6\0t\0e\0 \0002\x20\x32",
                               32);
  EXPECT_NE(bytes.find(kName), bytes.npos);
}

kr::Reference<TileSet> tiles(const IString& name, std::string_view rgba) {
  const kr::Reference<TileSet> set(new TileSet(1, 2, 4, 1));
  set->setName(name);
  std::ranges::copy(rgba, set->createTile(0, 0, 1, 2)->getData());
  return set;
}

TEST(PsdFile, TileSetsBecomeLayersIfTheyFit) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a");
  EXPECT_FALSE(PsdFile().write(path, {}));
  EXPECT_FALSE(PsdFile().write(path, {new TileSet(30001, 1, 4, 1)}));
  for (TileSet* other : {new TileSet(1, 2, 3, 1), new TileSet(1, 2, 4, 4), new TileSet(2, 2, 4, 1)})
    EXPECT_FALSE(PsdFile().write(path, {tiles(u"", ""), other}));
  EXPECT_FALSE(krOS::doesFileExist(path));

  ASSERT_TRUE(PsdFile().write(path, {tiles(u"low", "12345678"), tiles(u"top", "RGBArgba")}));
  EXPECT_EQ(Reader(krOS::readFile(path)).describe(),
            "[low] 0 0 255 0 48 15 26 37\n[top] 0 0 255 0 Aa Rr Gg Bb\nRrGgBb");
}

struct Rows : PsdStreamHandler {
  bool provideRow(unsigned char* row, unsigned) override {
    row[0] = 'a' + m_layer;
    row[1] = '0' + m_channel;
    m_abort = aborts && rowsLeft == 1;
    return rowsLeft-- > 0;
  }

  int rowsLeft = 0;
  bool aborts = false;
};

TEST(PsdFile, AStreamMustGiveAllRows) {
  const krOS::TestFolder folder;
  PsdFile file;
  file.create(2, 1, 2);
  for (const int layer : {0, 1}) file.setLayer(layer, u"one", nullptr);
  EXPECT_FALSE(file.write(folder.path(u"a")));

  for (const auto& [count, aborts] : {std::pair{3, false}, {10, false}, {11, true}, {11, false}}) {
    Rows rows;
    rows.rowsLeft = count;
    rows.aborts = aborts;
    file.setStreamingMode(&rows);
    EXPECT_EQ(file.write(folder.path(u"a")), count == 11 && !aborts);
  }
  EXPECT_EQ(Reader(krOS::readFile(folder.path(u"a"))).describe(),
            "[one] 0 0 255 0 a0 a1 a2 a3\n[one] 0 0 255 0 b0 b1 b2 b3\nb0b1b2");
}

}  // namespace
}  // namespace krSupport
