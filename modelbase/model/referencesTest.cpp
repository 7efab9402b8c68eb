/*
 * Builds small projects in a temporary folder, moves, copies or removes parts of them, and checks
 * which picture a model then shows. The picture files share one name and differ in their text, so
 * "GIF8 oak" tells which of them a name has led to. Office does the work on disk. Car keeps an
 * assembly and its part open in memory, so two Cars on one folder act like two users. The order of
 * steps matters: what is there when a model is opened, looked at or saved decides where its names
 * lead later.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <vector>

#include "modelbase/model/TestModels.h"
#include "modelbase/texture/file_channels.h"

namespace krModelDefn {
namespace {

using krString::IString;
namespace fs = std::filesystem;

// Projects and libraries as an office keeps them. Each folder with a picture has it as wood.png.
class Office {
 public:
  IString path(const char* name) const { return m_folder.path(IString(name, krString::kUTF8)); }
  void paint(const char* folder, const std::string& picture) const {
    fs::create_directories(on(folder));
    krOS::writeFile(path(folder) + u"/wood.png", "GIF8 " + picture);
  }
  void copy(const char* from, const char* to) const {
    fs::copy(on(from), on(to), fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  }
  void move(const char* from, const char* to) const {
    fs::create_directories(on(to).parent_path());
    fs::rename(on(from), on(to));
  }
  void link(const char* to, const char* name) const {
    fs::create_directory_symlink(on(to), on(name));
  }
  void remove(const char* name) const { fs::remove_all(on(name)); }

  // With the material of a library that lies beside the picture.
  void make(const char* name, const char* library) const {
    const kr::Reference<model> m = new model;
    choose(*m, library);
    fs::create_directories(on(name).parent_path());
    ASSERT_TRUE(save(*m, path(name)));
  }
  void choose(model& m, const char* library) const {
    const kr::Reference<model> from = new model;
    // No library.tpf is ever written. The name only gives the folder from which wood.png is looked
    // up, so that the import can work out a name for the other model.
    from->file.setFilename(path(library) + u"/library.tpf");
    addTexturedMaterial(*from, u"wood.png");
    m.style.importMaterials(from.get(), true);
  }
  // Reads the file anew, so nothing that an open model remembers counts. With several pictures the
  // last one wins, and without any the result stays "no model".
  std::string shownBy(const char* name) const {
    const kr::Reference<model> m = readModel(path(name));
    std::string picture = "no model";
    if (m) forEachFileChannel(*m, [&](auto& channel) { picture = pictureOf(*m, channel); });
    return picture;
  }

 private:
  fs::path on(const char* name) const { return path(name).asUTF8(); }

  const krOS::TestFolder m_folder;
};

std::string picturesOf(model& m) {
  std::string pictures;
  forEachFileChannel(m, [&](auto& channel) { pictures += pictureOf(m, channel); });
  return pictures;
}

// The way counts only if the folders it goes up through have kept their names. Below the office's
// folder, one case has /a/variants/././../car/wood.png: when a becomes b, variants is still
// variants, so the way leads to b/car and the oak. Another has /a/car/././../lib/wood.png: car has
// become boat, so the full path to a/lib counts and not the other library in b.
TEST(references, WhatMovesWithTheModelIsTakenFromItsNewPlaceAndAllElseFromWhereItLay) {
  const struct {
    const char *what, *library, *model;
    std::function<void(const Office&)> act;
    const char *opened, *shown;
  } cases[] = {
      {"a copied project is painted anew", "car/mat", "car/top.tpf",
       [](auto& o) { o.copy("car", "copy"), o.paint("copy/mat", "new"); }, "copy/top.tpf", "new"},
      {"so for its parts", "car/mat", "car/parts/wheel.tpf",
       [](auto& o) { o.copy("car", "copy"), o.paint("copy/mat", "new"); }, "copy/parts/wheel.tpf",
       "new"},
      {"a project is renamed, and a new one begun", "car/mat", "car/top.tpf",
       [](auto& o) { o.move("car", "old"), o.paint("car/mat", "new"); }, "old/top.tpf", "oak"},
      {"a project is moved beside another library", "a/lib", "a/car/top.tpf",
       [](auto& o) { o.paint("b/lib", "other"), o.move("a/car", "b/boat"); }, "b/boat/top.tpf",
       "oak"},
      {"the folder above a variant is renamed", "a/car", "a/variants/top.tpf",
       [](auto& o) { o.move("a", "b"), o.paint("a/car", "new"); }, "b/variants/top.tpf", "oak"},
      {"a model is saved beside a namesake", "car", "other/top.tpf",
       [](auto& o) { o.paint("other", "other"); }, "other/top.tpf", "oak"},
      {"a file is copied beside a namesake", "car", "car/top.tpf",
       [](auto& o) { o.paint("b", "other"), o.copy("car/top.tpf", "b/top.tpf"); }, "b/top.tpf",
       "other"},
      {"a project is opened by a link", "lib", "a/car/top.tpf",
       [](auto& o) { o.link("a/car", "link"), o.paint("x/lib", "other"); }, "link/top.tpf", "oak"},
      {"model and picture are brought by hand", "lib/pics", "car/top.tpf",
       [](auto& o) { o.move("lib/pics", "car/pics"), o.move("car", "b"); }, "b/top.tpf", "oak"},
  };
  for (const auto& c : cases) {
    const Office office;
    office.paint(c.library, "oak");
    office.make(c.model, c.library);
    c.act(office);
    EXPECT_EQ(office.shownBy(c.opened), std::string("GIF8 ") + c.shown) << c.what;
    // So it stays when it is saved again.
    ASSERT_TRUE(save(*readModel(office.path(c.opened)), office.path(c.opened)));
    EXPECT_EQ(office.shownBy(c.opened), std::string("GIF8 ") + c.shown) << c.what;
  }
}

TEST(references, ABroughtPictureIsTakenUnlessItIsAnothersAndMayThenBeChosenElsewhere) {
  const struct {
    const char* what;
    bool isSeen, isChosen;
    const char *first, *second;
  } cases[] = {
      {"brought by hand", true, false, "GIF8 fir", ""},
      {"and then chosen for another material", true, true, "GIF8 fir", "GIF8 fir"},
      {"another material's picture", false, true, "missing", "GIF8 fir"},
  };
  for (const auto& c : cases) {
    const Office office;
    office.paint("library", "oak");
    office.make("car/top.tpf", "library");
    office.remove("library");
    office.paint("car", "fir");
    const kr::Reference<model> m = readModel(office.path("car/top.tpf"));
    // Looking already settles whose the file beside the model is. So a case that is not to have
    // looked must not even ask here, and the || skips the call.
    EXPECT_TRUE(!c.isSeen || picturesOf(*m) == c.first) << c.what;
    // By its plain name the new material owns car/wood.png. If the lost picture was looked at
    // before, it keeps that file as well; otherwise it stays missing.
    if (c.isChosen) addTexturedMaterial(*m, u"wood.png");
    const std::string both = std::string(c.first) + c.second;
    EXPECT_EQ(picturesOf(*m), both) << c.what;
    ASSERT_TRUE(save(*m, office.path("car/top.tpf")) && save(*m, office.path("sent"), kPackage));
    EXPECT_EQ(picturesOf(*m), both) << c.what;
    office.paint("library", "oak");  // as when a drive is back
    // Saving gave the found fir a name of its own, so the returning library changes nothing. A
    // picture that was still missing kept its old name, which now leads to the oak again.
    const std::string first = c.isSeen ? c.first : "GIF8 oak";
    EXPECT_EQ(picturesOf(*m), first + c.second) << c.what;
  }
}

// Else it can't be told which one was brought, and a wrong one would be saved as the right one.
TEST(references, ABroughtFileStandsForSeveralNamesOnlyIfTheirFoldersAreCalledAlike) {
  const struct {
    const char* what;
    std::vector<const char16_t*> names;
    const char *shown, *shownWithAsh;
  } cases[] = {
      {"two pictures, until one is brought with its folder",
       {u"a/wood.png", u"b/wood.png"},
       "missingmissing",
       "GIF8 ashGIF8 fir"},
      {"one of a library that has moved",
       {u"x/lib/wood.png", u"y/Lib/wood.png"},
       "GIF8 firGIF8 fir",
       "GIF8 firGIF8 fir"},
      {"the project's own, though its folder is called alike",
       {u"lib/pics/wood.png", u"car/pics/wood.png"},
       "missingGIF8 elm",
       "missingGIF8 elm"},
  };
  for (const auto& c : cases) {
    const Office office;
    office.paint("car", "fir");
    office.paint("car/pics", "elm");
    const kr::Reference<model> m = new model;
    m->file.setFilename(office.path("car/top.tpf"));
    for (const char16_t* const name : c.names)
      addTexturedMaterial(*m, (office.path("car/././../") + name).asWChar());
    // In the first case car/wood.png may stand for a/wood.png or b/wood.png, so both stay missing.
    // In the second both names end in lib/wood.png once they are in lower case, and both get the
    // fir.
    EXPECT_EQ(picturesOf(*m), c.shown) << c.what;
    office.paint("car/a", "ash");
    // Now the name in a has a file that came with its folder. Only the name in b is left for
    // car/wood.png, so the first case turns from two missing pictures into ash and fir.
    EXPECT_EQ(picturesOf(*m), c.shownWithAsh) << c.what;
  }
}

TEST(references, APartIsNotTakenForALostOneOfTheSameName) {
  const Office office;
  office.paint("car", "fir");
  ASSERT_TRUE(save(*modelShowing({}), office.path("car/wheel.tpf")));
  const IString lost = office.path("car/././../a/wheel.tpf");
  const kr::Reference<model> m = modelShowing({lost.asWChar(), u"wheel.tpf"});
  m->file.setFilename(office.path("car/top.tpf"));
  const auto parts = m->sceneGraph.getExternalShapes();
  // The lost part is asked for first, though the wheel.tpf beside the model belongs to the second.
  // So the answer must rest on all names of the model, not on the order of loading.
  EXPECT_FALSE(parts[0]->loadExternalModel());
  EXPECT_TRUE(parts[1]->loadExternalModel());
}

// An assembly with one part, which has its picture from a library.
class Car {
 public:
  // Needs wheel.tpf in the folder, as the part is loaded at once.
  Car(const Office& office, const char* folder) : m_file(office.path(folder) + u"/car.tpf") {
    // An assembly that is there is read and not written again, so a second Car opens what the
    // first one left.
    if (!krOS::doesFileExist(m_file)) {
      EXPECT_TRUE(save(*modelShowing({u"wheel.tpf"}), m_file));
    }
    m_car = readModel(m_file);
    EXPECT_TRUE(m_car->sceneGraph.getExternalShapes()[0]->loadExternalModel());
  }
  model& wheel() const { return *m_car->sceneGraph.getExternalShapes()[0]->getModel(); }
  bool isWheelOutOfDate() const { return m_car->sceneGraph.getExternalShapes()[0]->isOutOfDate(); }
  // Saves the assembly with its part. In these tests false means that the part's file holds a
  // change which this Car has not taken in.
  bool saveAll() const {
    tpf_write_model writer(m_car.get(), m_file);
    writer.setSaveExternalModels(true);
    return writer.perform();
  }

 private:
  const IString m_file;
  kr::Reference<model> m_car;
};

TEST(references, WhoHasTheProjectInAnotherFolderIsNotInTheWayOfWhoEditsIt) {
  const Office office;
  office.paint("one/library", "oak");
  office.make("one/car/wheel.tpf", "one/library");
  const Car ours(office, "one/car");
  office.copy("one", "two");
  const Car theirs(office, "two/car");
  ours.wheel().style.createSurfaceMaterial(new label("red"));
  ASSERT_TRUE(theirs.saveAll());
  office.copy("two", "one");  // as programs do that synchronise folders
  // Their save changed only where the way starts. /one/car/././../library/wood.png and
  // /two/car/././../library/wood.png both count as /././../library/wood.png, so no foreign edit is
  // seen and the red may be written.
  EXPECT_TRUE(ours.saveAll());
  EXPECT_TRUE(readModel(office.path("one/car/wheel.tpf"))->style.getSurfaceMaterial(u"red"));
}

// The project "b/boat" was made beside "a/library", whose oak it shows. Now it lies beside the
// namesake of this library, which has elm.
void moveBoatBesideNamesake(const Office& office) {
  office.paint("a/library", "oak");
  office.paint("b/library", "elm");
  office.make("a/car/wheel.tpf", "a/library");
  // Writes car.tpf and is gone at once, so the project moves as a whole and the Cars opened later
  // read the same assembly.
  Car(office, "a/car");
  office.move("a/car", "b/boat");
}

// Though the name of the picture differs only by the folder where the way starts.
TEST(references, WhoChoosesTheNamesakeOfALibraryMakesAnEditThatIsNotLost) {
  for (const bool isChosenHere : {false, true}) {
    const Office office;
    moveBoatBesideNamesake(office);
    const Car ours(office, "b/boat"), theirs(office, "b/boat");
    // The part calls its picture /a/car/././../library/wood.png, and after the choice
    // /b/boat/././../library/wood.png. Cut to what counts as an edit the two are equal, so the
    // change shows only in where they lead: to a/library or b/library.
    office.choose((isChosenHere ? ours : theirs).wheel(), "b/library");
    (isChosenHere ? theirs : ours).wheel().style.createSurfaceMaterial(new label("red"));
    EXPECT_TRUE(theirs.saveAll());
    EXPECT_FALSE(ours.saveAll());
    EXPECT_EQ(office.shownBy("b/boat/wheel.tpf"), isChosenHere ? "GIF8 oak" : "GIF8 elm");
  }
}

// While the library is away, its namesake seems to be what the part has always shown.
TEST(references, AChosenNamesakeIsNotLostIfTheLibraryWasAwayForAWhile) {
  for (const bool isSavedMeanwhile : {false, true}) {
    const Office office;
    moveBoatBesideNamesake(office);
    const Car ours(office, "b/boat"), theirs(office, "b/boat");
    office.choose(theirs.wheel(), "b/library");
    ASSERT_TRUE(theirs.saveAll());
    // Now the full path in our copy leads nowhere, and the way from b/boat leads to b/library.
    // Both copies show elm, yet ours must still count as out of date.
    office.move("a/library", "away");
    EXPECT_TRUE(ours.isWheelOutOfDate());
    // With nothing edited here the save succeeds, but it must not make our copy pass for the newer
    // one: the later save has to fail in both rounds.
    EXPECT_TRUE(!isSavedMeanwhile || ours.saveAll());
    office.move("away", "a/library");
    ours.wheel().style.createSurfaceMaterial(new label("red"));
    EXPECT_FALSE(ours.saveAll());
    EXPECT_EQ(office.shownBy("b/boat/wheel.tpf"), "GIF8 elm");
  }
}

// Either the library alone was away then, or its namesake as well.
TEST(references, AChosenNamesakeIsNotLostIfLibrariesWereAwayWhenTheProjectWasOpened) {
  for (const bool isNamesakeAway : {false, true})
    for (const bool isChosenHere : {false, true}) {
      SCOPED_TRACE(testing::Message() << isNamesakeAway << isChosenHere);
      const Office office;
      moveBoatBesideNamesake(office);
      const Car theirs(office, "b/boat");
      office.move("a/library", "away/a");
      if (isNamesakeAway) office.move("b/library", "away/b");
      // Opened while the full path leads nowhere, so our copy begins with the namesake's picture
      // or, if that is away as well, with none.
      const Car ours(office, "b/boat");
      if (isNamesakeAway) office.move("away/b", "b/library");

      if (isChosenHere) {
        office.move("away/a", "a/library");
        ASSERT_TRUE(theirs.saveAll());
        office.choose(ours.wheel(), "b/library");
      } else {
        office.choose(theirs.wheel(), "b/library");
        ASSERT_TRUE(theirs.saveAll());
        EXPECT_FALSE(ours.isWheelOutOfDate());  // as long as the namesake is seen here, too
        office.move("away/a", "a/library");
        ours.wheel().style.createSurfaceMaterial(new label("red"));
      }
      EXPECT_TRUE(ours.isWheelOutOfDate());
      EXPECT_FALSE(ours.saveAll());
      EXPECT_EQ(office.shownBy("b/boat/wheel.tpf"), isChosenHere ? "GIF8 oak" : "GIF8 elm");
    }
}

// While the library is away, that file seems to show the namesake, as the newer one did.
TEST(references, AnEarlierFileIsNotLostIfItIsPutBackWhileTheLibraryIsAway) {
  const Office office;
  moveBoatBesideNamesake(office);
  office.copy("b/boat/wheel.tpf", "earlier.tpf");
  const Car ours(office, "b/boat");
  office.choose(ours.wheel(), "b/library");
  ASSERT_TRUE(ours.saveAll());
  office.move("a/library", "away");
  // With the library away, the earlier name leads along the way to b/library, just as the newer
  // file's does, so the two can't be told apart yet.
  office.copy("earlier.tpf", "b/boat/wheel.tpf");
  EXPECT_FALSE(ours.isWheelOutOfDate());  // as long as only the namesake is seen
  office.move("away", "a/library");
  EXPECT_TRUE(ours.isWheelOutOfDate());
  ours.wheel().style.createSurfaceMaterial(new label("red"));
  EXPECT_FALSE(ours.saveAll());
  EXPECT_EQ(office.shownBy("b/boat/wheel.tpf"), "GIF8 oak");
}

// Else a part would show what comes to where its pictures lay, or lose those that were chosen anew.
TEST(references, NewNamesAreWrittenThoughTheyAreNoEdit) {
  const struct {
    const char* what;
    std::function<void(const Office&)> move;
    bool isChosenAnew;
    const char* shown;
  } cases[] = {
      {"the library moves along", [](auto& o) { o.move("a", "b"); }, false, "GIF8 oak"},
      {"another library lies there, and is chosen",
       [](auto& o) { o.paint("b/library", "elm"), o.move("a/car", "b/car"); }, true, "GIF8 elm"}};
  for (const auto& c : cases) {
    const Office office;
    office.paint("a/library", "oak");
    office.make("a/car/wheel.tpf", "a/library");
    Car(office, "a/car");
    c.move(office);
    // Were the folder still called car, the old name would count as moved along and lead to
    // b/library anyway. As boat, it shows whether new names were written.
    office.move("b/car", "b/boat");
    const Car moved(office, "b/boat");
    if (c.isChosenAnew) office.choose(moved.wheel(), "b/library");
    ASSERT_TRUE(moved.saveAll());
    // An unchanged name would lead by its full path to this picture and show "GIF8 new".
    office.paint("a/library", "new");
    EXPECT_EQ(office.shownBy("b/boat/wheel.tpf"), c.shown) << c.what;
  }
}

// As file dialogs give them, or as hosts join them.
TEST(references, FullPathsOfHostsLeadWhereTheySayAndMoveAlongWithinTheProject) {
  const Office office;
  office.paint("car", "car");
  office.paint("pictures", "pictures");
  const kr::Reference<model> m = new model;
  m->file.setFilename(office.path("car/top.tpf"));
  const IString outside = office.path("pictures/wood.png");
  const auto* const own = addTexturedMaterial(*m, office.path("car/wood.png").asWChar());
  const auto* const other = addTexturedMaterial(*m, outside.asWChar());
  // A single dot is read as part of a full path. Taken as a way from the model's folder, wood.png
  // would lead to the picture in car.
  const auto* const joined = addTexturedMaterial(*m, office.path("pictures/./wood.png").asWChar());
  for (int time : {0, 1}) {
    EXPECT_EQ(pictureOf(*m, *own) + pictureOf(*m, *other), "GIF8 carGIF8 pictures") << time;
    EXPECT_EQ(pictureOf(*m, *joined), "GIF8 pictures");
    ASSERT_TRUE(save(*m, office.path("car/top.tpf")));
  }
  // A full path outside the project stays letter by letter, whereas the one below car gets a way,
  // as it has to move along.
  EXPECT_EQ(other->getFilename(), outside);

  office.move("car", "moved");
  office.paint("car", "new");
  const kr::Reference<model> moved = readModel(office.path("moved/top.tpf"));
  EXPECT_EQ(picturesOf(*moved), "GIF8 carGIF8 picturesGIF8 pictures");
}

// A way up from there starts where the folder lies.
TEST(references, PicturesAboveALinkedFolderAreFoundWhenImportedAndSavedElsewhere) {
  const Office office;
  office.paint("a", "oak");
  office.paint("car", "car");
  office.paint("a/sub", "fir");
  office.link("a/sub", "link");
  const kr::Reference<model> library = new model, m = new model;
  // By its text link/.. is the office's folder, which has no picture. But the link leads to a/sub,
  // so the way up from there ends in a, with the oak.
  addTexturedMaterial(*library, u"../wood.png");
  library->file.setFilename(office.path("link/library.tpf"));
  m->file.setFilename(office.path("car/top.tpf"));
  m->style.importMaterials(library.get(), false);
  ASSERT_TRUE(save(*m, office.path("car/top.tpf")));
  ASSERT_TRUE(save(*library, office.path("car/library.tpf")));
  EXPECT_EQ(office.shownBy("car/top.tpf"), "GIF8 oak");
  EXPECT_EQ(office.shownBy("car/library.tpf"), "GIF8 oak");
}

}  // namespace
}  // namespace krModelDefn
