/*
 * Tests loading, finding and unloading of material libraries, with the system library and with
 * small ones written to temporary folders. The tests share the process's one manager, so a library
 * left loaded could be found by the next test; each test therefore ends by unloading its libraries
 * or destroying its requests.
 */
#include <gtest/gtest.h>

#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "Components/NacreneExt/NacreneAssetLibraryRequest.h"
#include "krOS/TestFolder.h"

namespace NacreneExt {
namespace {

using assets::adopt;
using core::string::toWide;

TEST(NacreneAssetLibrary, TheSystemLibraryHasEveryKind) {
  NacreneAssetLibrary library;
  // Nothing is loaded yet, so there is no definition to find.
  EXPECT_FALSE(library.createAsset(u"Metal"));
  ASSERT_TRUE(library.loadSystemLibrary());
  for (const std::string kind :
       {"Hardwood",   "Metal",     "Ceramic",       "Concrete", "Generic",       "PlasticVinyl",
        "Stone",      "WallPaint", "MasonryCMU",    "Glazing",  "MetallicPaint", "Mirror",
        "SolidGlass", "Water",     "UnifiedBitmap", "Checker",  "Gradient",      "Marble",
        "Noise",      "Speckle",   "Tile",          "Wave",     "Wood"}) {
    const auto asset = adopt(library.createAsset({kind.c_str(), krString::kUTF8}));
    ASSERT_TRUE(asset) << kind;
    // For "Metal" that is the schema "MetalSchema" and the single UI definition "Metal".
    EXPECT_EQ(asset->description().schemaName, kind + "Schema");
    EXPECT_EQ(asset->description().uiDefinitions, std::vector{toWide(kind)});
  }
  EXPECT_TRUE(adopt(library.createAsset(u"NcrMaterial::Metal")));
  EXPECT_FALSE(library.createAsset(u"NcrMaterialMetal"));
  EXPECT_FALSE(library.createAsset(u"Other::Metal"));

  EXPECT_EQ(NacreneAssetLibrary::getAssetLibrary(library.libraryId()), library.library());
  EXPECT_TRUE(library.unloadLibrary());
  // The first call cleared the handle. The id stays, so the next line can still ask the manager
  // for it.
  EXPECT_FALSE(library.unloadLibrary());
  EXPECT_FALSE(NacreneAssetLibrary::getAssetLibrary(library.libraryId()));
}

TEST(NacreneAssetLibrary, FindsTheFoldersOfAnotherLibraryAndRequestsLoadItOnce) {
  const krOS::TestFolder folder;
  krOS::Filename(folder.path(u"B")).makeDir();
  // The suffix occurs twice and not at the end, to show which one is cut out. The folder B puts
  // the textures beside it, in the test folder itself.
  const auto path = folder.path(u"B/a.trvllib.trvllib.old");
  krOS::writeFile(path, "TremvaleAssets 1\n<library id='own'/>");

  auto* request = new NacreneAssetLibraryRequest;
  // The file's id is "own", so it is loaded, found not to match and unloaded; the next request has
  // to load it afresh.
  EXPECT_FALSE(request->RequestLibrary({toWide(path), u"another"}));
  const assets::IAssetLibrary* requested = request->RequestLibrary({toWide(path), u"own"});
  ASSERT_TRUE(requested);
  EXPECT_EQ(request->RequestLibrary({toWide(path), u"own"}), requested);
  request->Destroy();
  EXPECT_FALSE(NacreneAssetLibrary::getAssetLibrary(u"own"));

  NacreneAssetLibrary library;
  // An endless run of zero bytes: loading has to give up instead of reading on.
  EXPECT_FALSE(library.loadAlternativeLibrary(u"/dev/zero"));
  ASSERT_TRUE(library.loadAlternativeLibrary(path));
  EXPECT_EQ(library.libraryTexturePath(), folder.path(u"Textures/"));
  EXPECT_EQ(library.libraryDefinitionDir(), folder.path(u"B/a.trvllib.old.qmm"));

  request = new NacreneAssetLibraryRequest;
  // The empty location shows that the library is found by its id and not loaded from a file.
  EXPECT_EQ(request->RequestLibrary({u"", u"own"}), library.library());
  request->Destroy();
  // Still true after Destroy(), as the request hadn't loaded this library itself.
  EXPECT_TRUE(library.unloadLibrary());
}

// As when assets are read on two threads, and one is ready first.
TEST(NacreneAssetLibrary, ARequestKeepsWhatAnotherLoaded) {
  const krOS::TestFolder folder;
  const auto path = folder.path(u"own.trvllib");
  krOS::writeFile(path, "TremvaleAssets 1\n<library id='own'><definition id='Felt'/></library>");
  auto* const first = new NacreneAssetLibraryRequest;
  auto* const second = new NacreneAssetLibraryRequest;
  const assets::LibraryInfo info{toWide(path), u"own"};
  const assets::IAssetLibrary* const library = first->RequestLibrary(info);
  ASSERT_TRUE(library);
  // The second request gets the library from the manager, so the first stays the one to unload it.
  EXPECT_EQ(second->RequestLibrary(info), library);
  first->Destroy();
  // With the file gone it can't be loaded again, so the answer must come from what the second
  // request holds.
  krOS::fileDelete(path);
  ASSERT_EQ(second->RequestLibrary(info), library);
  EXPECT_TRUE(adopt(library->findDefinition(u"Felt")));
  second->Destroy();
}

}  // namespace
}  // namespace NacreneExt
