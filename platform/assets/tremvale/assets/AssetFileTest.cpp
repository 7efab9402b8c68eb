/*
 * Checks that asset files survive writing and reading, that damaged ones do no harm, and that
 * pictures unpack into the right place. The file tests stay in memory: write() gathers what
 * AssetFile::write() sends to its sink in a string, and read() feeds such a string back piece by
 * piece. Two of them start from fileWithEveryKind(), the third builds a chain of maps as long as a
 * reader accepts. The picture tests call extractInto() on a krOS::TestFolder and look at the files
 * that result.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>

#include "krOS/TestFolder.h"
#include "tremvale/assets.h"
#include "tremvale/assets/AssetFile.h"

namespace tremvale::platform::assets {
namespace {

using Asset = kr::Reference<IAssetInstance>;

const std::string kPng = "\x89PNG\r\n";
// The length is given because the text holds a NUL, at which the constructor would otherwise stop.
// "%00" looks like an escape of the file format, and 0xD800 is half a surrogate pair, which is no
// valid text by itself.
const WideString kOddText(u"a<\"%00\n\0\xD800 \xE4", 11);

std::string write(const AssetFile& file) {
  std::string bytes;
  // The comma makes the sink return true, which lets the writing go on.
  file.write([&](std::string_view piece) { return bytes += piece, true; }, false);
  return bytes;
}

std::optional<AssetFile> read(std::string_view bytes) {
  return AssetFile::read([&](void* buffer, std::size_t size) {
    // Near the end this hands over fewer bytes than were asked for, and 0 once they are used up.
    const std::size_t count = bytes.copy(static_cast<char*>(buffer), size);
    bytes.remove_prefix(count);
    return count;
  });
}

template <class Kind, class Entry>
Kind& add(const Asset& asset, const WideString& name, IProperty::Type type, const Entry& entry) {
  Kind& value = *asset->addProperty(name, type).template valueAs<Kind>();
  // Entry 0 stays as resize() leaves it, so each list holds an untouched entry before the one that
  // was set.
  value.resize(2);
  value.set(entry, 1);
  return value;
}

AssetFile fileWithEveryKind() {
  IAssetDescription about;
  about.identifier = kOddText;
  about.names.texts = {{u"eng", u"Felt"}, {u"DEU", u"Filz"}};
  const Asset asset = new IAssetInstance(about), map = new IAssetInstance(about);
  add<IStringValue>(asset, u"s", IProperty::kString, kOddText);
  add<IBooleanValue>(asset, u"b", IProperty::kBoolean, true);
  add<IIntegerValue>(asset, u"i", IProperty::kInteger, -1234567890);
  add<IChoiceListValue>(asset, u"l", IProperty::kChoiceList, 3);
  add<IScalarValue>(asset, u"x", IProperty::kScalar, 0.1 + 0.2).setUnit(kInch);
  add<IColorValue>(asset, u"c", IProperty::kColor, Color{1, 2, 3, 1e-300}).setHasAlpha(true);
  IProperty& slot = asset->addProperty(u"r", IProperty::kReference);
  // The connection takes its own count, so the map lives on when this function's reference goes.
  slot.connect(map.get());
  slot.setConnected(true);

  AssetFile file;
  file.assets[u"1"] = asset;
  const WideString address = u"vqc:?asset=/0/a.png";
  file.pictures[address] = std::make_shared<Picture>(Picture{address, kPng + '\0' + "pixels"});
  add<IUriValue>(map, u"u", IProperty::kUri, address);
  return file;
}

TEST(AssetFile, EveryKindComesBack) {
  const std::string bytes = write(fileWithEveryKind());
  const auto file = read(bytes);
  ASSERT_TRUE(file);
  // Equal bytes can't reveal something that write() itself leaves out, hence the checks of single
  // values below.
  EXPECT_EQ(write(*file), bytes);

  const IAssetInstance& asset = *file->assets.at(u"1");
  EXPECT_EQ(asset.name(u"DEU"), u"Filz");
  EXPECT_EQ(asset.findProperty(u"s")->valueAs<IStringValue>()->entries()[1], kOddText);
  EXPECT_TRUE(asset.findProperty(u"b")->valueAs<IBooleanValue>()->entries()[1]);
  EXPECT_EQ(asset.findProperty(u"i")->valueAs<IIntegerValue>()->entries()[1], -1234567890);
  // The sum is 0.30000000000000004, not 0.3, so a number written with too few digits would fail
  // here.
  EXPECT_EQ(asset.findProperty(u"x")->valueAs<IScalarValue>()->entries()[1], 0.1 + 0.2);
  EXPECT_EQ(asset.findProperty(u"x")->valueAs<IScalarValue>()->unit(), kInch);
  EXPECT_EQ(asset.findProperty(u"c")->valueAs<IColorValue>()->entries()[1][3], 1e-300);
  EXPECT_TRUE(asset.findProperty(u"r")->hasConnection());
  // connectedInstance() hands over a count, which adopt() gives back.
  const Asset map = adopt(asset.findProperty(u"r")->connectedInstance());
  EXPECT_TRUE(map->findProperty(u"u")->valueAs<IUriValue>()->embedded(1));
}

TEST(AssetFile, DamageIsRefusedOrHarmless) {
  const std::string bytes = write(fileWithEveryKind());
  for (std::size_t size = 0; size < bytes.size(); ++size)
    EXPECT_FALSE(read(bytes.substr(0, size))) << size;
  // The file ends with the picture's bytes, so this turns "pixels" into "pixel!". The size still
  // fits; only the checksum can tell.
  EXPECT_FALSE(read(bytes.substr(0, bytes.size() - 1) + "!"));
  EXPECT_FALSE(read("TremvaleAssets 1\n<!DOCTYPE library><library/>"));

  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    std::string changed = bytes;
    // Odd rounds put in a random byte, even rounds one from elsewhere in the file, which is
    // likelier to leave it readable. The fixed seed makes each run the same.
    changed[random() % bytes.size()] = i % 2 ? random() : bytes[random() % bytes.size()];
    // A changed file may still be read, but then what was read must survive another round.
    if (const auto file = read(changed)) {
      EXPECT_TRUE(read(write(*file))) << changed;
    }
  }
}

TEST(AssetFile, MapsFormNoRingAndNoChainTooLongToRead) {
  const Asset first = new IAssetInstance({});
  Asset last = first;
  const auto lengthen = [&] {
    const Asset next = new IAssetInstance({});
    last->addProperty(u"r", IProperty::kReference).connect(next.get());
    last = next;
  };
  for (int i = 0; i < AssetFile::kDeepestMap; ++i) lengthen();
  // The first asset reaches the last through the chain, so this connection would close a ring.
  EXPECT_FALSE(last->addProperty(u"back", IProperty::kColor).connect(first.get()));

  AssetFile file;
  // The file shares the chain instead of copying it, so the later lengthen() makes this entry
  // deeper too.
  file.assets[u"1"] = first;
  WideString id;
  ISerializer serializer({});
  EXPECT_TRUE(serializer.registerAsset(*first, id) && read(write(file)));
  lengthen();
  // With one map more than kDeepestMap, both the serializer and the reader have to refuse.
  EXPECT_FALSE(serializer.registerAsset(*first, id) || read(write(file)));
}

TEST(Picture, StaysInItsFolderAndOverwritesNothing) {
  const krOS::TestFolder folder;
  // The cases share one folder and depend on their order: the fourth finds the name a.png taken by
  // the third, whose content has been changed by then.
  const struct {
    WideString address;
    std::string bytes;
    const char16_t* name;
  } cases[] = {{u"vqc:?asset=/../../a.png", kPng + "1", u"a.png"},
               {u"vqc:?asset=/x\\..\\..\\a.png", kPng + "2", u"a.png"},
               {u"vqc:?asset=/a.png", kPng + "edited", u"a.png"},
               {u"vqc:?asset=/a.png", kPng + "edited", u"a_1.png"},
               {u"vqc:?asset=/..", kPng, u"picture"},
               {u"vqc:?asset=/run.sh", "#!/bin/sh", nullptr}};
  for (const auto& c : cases) {
    const auto path = Picture{c.address, c.bytes}.extractInto(core::string::toWide(folder.path()));
    ASSERT_EQ(path.has_value(), c.name != nullptr);
    if (!path) continue;
    const krOS::Filename file(core::string::toIString(*path));
    EXPECT_EQ(file.basename(), c.name);
    // Each picture lies exactly one folder below the given one, whatever steps its address holds.
    EXPECT_EQ(file.dirname().dirname().getPath(), folder.path());
    EXPECT_EQ(krOS::readFile(file.getPath()), c.bytes);
    if (c.bytes == kPng + "edited") krOS::writeFile(file.getPath(), "GIF8 anew");
  }
}

// Whoever uses a path must never find another picture there.
TEST(Picture, GetsNoPathThatAnotherHadBeforeTheFolderWasTidied) {
  const krOS::TestFolder folder;
  std::set<WideString> paths;
  for (const char* const bytes : {"1", "2", "1"}) {
    const auto path = Picture{u"vqc:?asset=/a.png", kPng + bytes}.extractInto(
        core::string::toWide(folder.path()));
    paths.insert(path.value());
    krOS::fileDelete(core::string::toIString(*path));
  }
  // Pictures "1" and "2" share the name a.png but have different checksums and so different
  // folders. The second "1" gets the path of the first again.
  EXPECT_EQ(paths.size(), 2u);
}

TEST(Picture, IsUnpackedOnceByAllWhoDoSoAtATime) {
  const krOS::TestFolder folder;
  // Writing 3 MB takes long enough for the threads to overlap.
  const Picture picture{u"vqc:?asset=/a.png", kPng + std::string(3'000'000, 'x')};
  std::vector<std::jthread> others;
  for (int i = 0; i < 8; ++i)
    others.emplace_back([&] { picture.extractInto(core::string::toWide(folder.path())); });
  // Destroying a jthread joins it, so all have finished before the files are counted.
  others.clear();
  int numFiles = 0;
  for (krOS::DirectoryIterator at(folder.path()); at.valid(); at.next()) numFiles += at.onFile();
  // A second file would be either a numbered namesake or a temporary file left behind.
  EXPECT_EQ(numFiles, 1);
}

}  // namespace
}  // namespace tremvale::platform::assets
