/*
 * Sends materials through the writer and the reader and checks what comes out: pictures as files,
 * linked and whole assets, handles, and the printed list of addresses. The fixture makes materials
 * from the system library, packs them into bytes, stores these as the reader's library file and
 * reads them again. m_source holds what goes in, m_target receives what comes out, and the one
 * reader is often used several times in a test.
 */
#include <gmock/gmock.h>

#include "Components/NacreneExt/NacreneAssetIO.h"
#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "Components/NacreneExt/NacreneAssetReader.h"
#include "Components/NacreneExt/NacreneAssetWriter.h"
#include "krOS/TestFolder.h"

namespace NacreneExt {
namespace {

using assets::adopt;
using core::string::toIString;
using core::string::toWide;
using krString::IString;
using Asset = kr::Reference<assets::IAssetInstance>;

// The first six bytes of the PNG signature. Files that begin so are packed as pictures, unlike
// plain text.
const std::string kPng = "\x89PNG\r\n";

// Needs a material with a bitmap connected to its color. The local count of the map ends here, but
// the material keeps the map, so the reference lasts as long as the material.
assets::IUriValue& addressesOf(const Asset& material) {
  const Asset map = adopt(material->findProperty(u"material_Color")->connectedInstance());
  return *map->findProperty(u"unifiedbitmap_Bitmap")->valueAs<assets::IUriValue>();
}

IString pictureOf(const Asset& material) { return toIString(addressesOf(material).entries()[0]); }

class NacreneAssetReaderTest : public testing::Test {
 protected:
  NacreneAssetReaderTest() { m_library.loadSystemLibrary(); }
  // A test may have unloaded the library already; this call then just returns false.
  ~NacreneAssetReaderTest() override { m_library.unloadLibrary(); }

  Asset painted(const IString& picture) const {
    const Asset material = adopt(m_library.createAsset(u"Generic"));
    material->findProperty(u"material_Color")
        ->connect(adopt(m_library.createAsset(u"UnifiedBitmap")).get());
    // Comes after connect(), because addressesOf() reaches the bitmap through the connection.
    addressesOf(material).set(toWide(picture), 0);
    return material;
  }

  // Their ids are "1", "2", ...
  static std::string pack(const std::vector<Asset>& materials, bool linked = false) {
    NacreneAssetWriter writer(linked);
    writer.initialize();
    IString id;
    for (const Asset& material : materials) EXPECT_TRUE(writer.registerAsset(*material, id));
    void* data;
    std::int64_t size;
    EXPECT_TRUE(writer.write(data, size));
    // The bytes are copied by size, as they may contain zeros. The writer's buffer is the caller's
    // to free.
    const std::string bytes(static_cast<const char*>(data), size);
    std::free(data);
    return bytes;
  }

  // The same bytes serve twice: from the file for the pictures, from memory for the assets. A
  // failed ASSERT leaves only this helper, and the test goes on.
  void unpack(const std::string& bytes, const IString& textureFolder) {
    ASSERT_TRUE(NacreneAssetIO::createEmbeddedLibrary(m_source.path(), u"blob", bytes.data(),
                                                      bytes.size()));
    ASSERT_TRUE(m_reader.initialize(m_source.path(u"blob"), textureFolder));
    ASSERT_TRUE(m_reader.read(bytes.data(), bytes.size()));
  }
  Asset extract(const IString& id) { return adopt(m_reader.extractAsset(id)); }

  const krOS::TestFolder m_source, m_target;
  NacreneAssetLibrary m_library;
  NacreneAssetReader m_reader;
};

TEST_F(NacreneAssetReaderTest, PicturesTravelAndBecomeFilesOnce) {
  const krOS::TestFolder elsewhere;
  krOS::writeFile(m_source.path(u"wood.png"), kPng + "oak");
  krOS::writeFile(elsewhere.path(u"wood.png"), kPng + "ash");
  krOS::writeFile(m_source.path(u"secret.png"), "no picture");
  // The first two share a picture, the third has another of the same name, and the fourth names a
  // file that isn't a picture.
  const std::string bytes =
      pack({painted(m_source.path(u"wood.png")), painted(m_source.path(u"wood.png")),
            painted(elsewhere.path(u"wood.png")), painted(m_source.path(u"secret.png"))});
  EXPECT_EQ(bytes.find("no picture"), bytes.npos);
  // First and last place are the same, so the shared picture is packed once. If it were missing
  // this would hold too, but reading the file below would fail.
  EXPECT_EQ(bytes.find("oak"), bytes.rfind("oak"));

  // A file kept in mind from the first round would lie in the wrong folder in the second. That
  // folder also has a wood.png already, which must not pass for the oak.
  for (const krOS::TestFolder* const folder : {&m_target, &elsewhere}) {  // the reader goes on
    unpack(bytes, folder->path());
    const IString oak = pictureOf(extract(u"1"));
    EXPECT_EQ(oak.find(folder->path()), 0u);
    EXPECT_EQ(krOS::readFile(oak), kPng + "oak");
    EXPECT_EQ(pictureOf(extract(u"2")), oak);
    EXPECT_EQ(krOS::readFile(pictureOf(extract(u"3"))), kPng + "ash");
    // What wasn't packed keeps its original address.
    EXPECT_EQ(pictureOf(extract(u"4")), m_source.path(u"secret.png"));
    kr::vector<IString> files;
    m_reader.extractedTextureFiles(files);
    // One file for the oak that two materials share, and one for the ash.
    EXPECT_EQ(files.size(), 2);
  }
  // Without a folder nothing is extracted, and the address stays an embedded one.
  unpack(bytes, u"");
  EXPECT_TRUE(NacreneAssetIO::isEmbedded(toWide(pictureOf(extract(u"1")))));
}

TEST_F(NacreneAssetReaderTest, APictureThatCantBeExtractedIsWrittenAgain) {
  krOS::writeFile(m_source.path(u"wood.png"), kPng + "oak");
  const std::string bytes = pack({painted(m_source.path(u"wood.png"))});
  // From here on the picture exists only inside the packed bytes.
  krOS::fileDelete(m_source.path(u"wood.png"));
  unpack(bytes, m_target.path(u"missing"));
  const Asset material = extract(u"1");
  // The reader lets go of its library, and yet the material must still be able to supply its
  // picture for packing.
  m_reader.cleanup();
  EXPECT_TRUE(NacreneAssetIO::isEmbedded(toWide(pictureOf(material))));
  EXPECT_EQ(pack({material}), bytes);
}

TEST_F(NacreneAssetReaderTest, OnlyLinkedAssetsNeedTheirLibrary) {
  const IString path = m_source.path(u"own.trvllib");
  krOS::writeFile(path, "TremvaleAssets 1\n<library id='own'><definition id='Felt'/></library>");
  NacreneAssetLibrary own;
  ASSERT_TRUE(own.loadAlternativeLibrary(path));
  const std::vector<Asset> materials = {painted(u"1/a.png"), adopt(own.createAsset(u"Felt"))};
  // The whole form is larger and can be read without the libraries; the linked one needs them.
  const std::string whole = pack(materials), linked = pack(materials, true);
  EXPECT_LT(linked.size(), whole.size());
  // With both libraries unloaded, the reader's request has to load them again from their
  // locations.
  own.unloadLibrary();
  m_library.unloadLibrary();

  unpack(linked, m_target.path());
  // Once resolved, linked assets pack into the very bytes of the whole form.
  EXPECT_EQ(pack({extract(u"1"), extract(u"2")}), whole);
  m_reader.cleanup();
  EXPECT_FALSE(NacreneAssetLibrary::getAssetLibrary(u"own"));

  // Now the request can't load "own": the Felt asset is lost in the linked form, while the Generic
  // one needs only the system library.
  krOS::fileDelete(path);
  unpack(linked, m_target.path());
  EXPECT_TRUE(extract(u"1"));
  EXPECT_FALSE(extract(u"2"));
  // The file is still gone, but the whole form doesn't need it.
  unpack(whole, m_target.path());
  EXPECT_TRUE(extract(u"2"));
}

TEST_F(NacreneAssetReaderTest, HandlesPassThroughAFile) {
  NacreneAssetWriter writer(false);
  IString id = u"old";
  void* data;
  std::int64_t size;
  // Fails before initialize(), but must set both results, which hold no values yet.
  EXPECT_FALSE(writer.write(data, size));
  EXPECT_TRUE(!data && size == 0);
  ASSERT_TRUE(writer.initialize());
  // The reader isn't initialised, so the handle has no asset. Registering it is refused and leaves
  // the id alone.
  EXPECT_FALSE(writer.registerAssetH(m_reader.extractAssetH(u"unknown"), id));
  EXPECT_EQ(id, u"old");
  ASSERT_TRUE(writer.registerAssetH(new NacreneAssetInstance(m_library.createAsset(u"Water")), id));
  krOS::writeFile(m_target.path(u"assets"), "old");
  // The temporary lives to the end of the expression, so the limit covers this write and not the
  // one below.
  EXPECT_FALSE((krOS::SizeLimit(5), writer.write(m_target.path(u"assets"))));
  // The failed write must leave the earlier contents in place.
  EXPECT_EQ(krOS::readFile(m_target.path(u"assets")), "old");
  ASSERT_TRUE(writer.write(m_target.path(u"assets")));

  // Neither library file nor folder: reading and extracting work all the same.
  m_reader.initialize(u"", u"");
  EXPECT_FALSE(m_reader.read(m_target.path(u"missing")));
  ASSERT_TRUE(m_reader.read(m_target.path(u"assets")));
  const auto handle = m_reader.extractAssetH(id);
  // The cast to a reference throws if the handle is of another type, which fails the test.
  EXPECT_EQ(dynamic_cast<NacreneAssetInstance&>(*handle).getAssetInstance()->name(u"DEU"),
            u"Water");

  // Each write to this device fails for lack of space, so the function must notice it.
  EXPECT_FALSE(NacreneAssetIO::writeBlobToFile(u"/dev/full", "a", 1));
  EXPECT_TRUE(NacreneAssetIO::removeBlobFile(m_target.path(u"assets")));
  EXPECT_FALSE(krOS::doesFileExist(m_target.path(u"assets")));
}

TEST_F(NacreneAssetReaderTest, AddressesAreListed) {
  testing::internal::CaptureStdout();
  // The bitmap lies one level down, so its line starts with 1 + 4 spaces and the 2 of the format,
  // 7 in all. The embedded prefix isn't at the start of the address, so it counts as skipped.
  NacreneAssetIO::dbgDumpURIs(painted(u"x/vqc:?asset=/a").get(), 1);
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              testing::EndsWith("\n       URI found x/vqc:?asset=/a\n"
                                "       URI would be skipped (not vqc:?asset format)\n"));
}

}  // namespace
}  // namespace NacreneExt
