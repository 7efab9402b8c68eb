/*
 * Saves models with the three location strategies and checks, by their descriptions and by file
 * contents, that nothing is lost or left half done when the disk is full, an exception or a kill
 * comes in between, or others save meanwhile. It defines fsync, getrandom, rename and unlinkat
 * itself, so that calls by these names first run a hook and then go on to the kernel. A test arms
 * one of the four hooks with a lambda, starts a saving and looks at the result. The hooks are
 * shared by all tests, so one that may be left over has to be cleared while the locals it refers
 * to still exist.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <functional>
#include <map>
#include <optional>

#include "io/PackageFile.h"
#include "modelbase/model/SampleModel.h"
#include "modelbase/model/TestOutput.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/stitch/TestFits.h"

// Counts the calls of fsync in the whole process and is not reset between tests, so a test has to
// take the difference of two readings.
static int sNumDiskWaits = 0;

// What others do meanwhile, once: when a file waits for the disk, gets a temporary name, takes its
// place, or goes with its folder.
static std::function<void()> sWhileWaiting, sWhileNaming, sWhileReplacing, sWhileDeleting;

// The hook is emptied before it runs. So a saving inside the hook, which comes through the same
// system calls, doesn't start it again, and the hook may arm itself or a successor by assigning to
// the variable. The function that runs lives in `now`, so such an assignment doesn't destroy it
// under way.
static void letOthers(std::function<void()>& act) {
  if (const auto now = std::exchange(act, nullptr)) now();
}

// These take the place of the system's own.
extern "C" int fsync(int file) {
  // Counted before the hook runs, so the waits of a saving that a hook makes are added to those of
  // the outer one.
  ++sNumDiskWaits;
  letOthers(sWhileWaiting);
  // The bare system call, since calling fsync here would lead back into this function. Like the
  // library's function, syscall returns -1 and sets errno on failure.
  return syscall(SYS_fsync, file);
}
// Without noexcept, unlike the two functions below: a hook may throw here, and the exception goes
// on through the saving to the caller of perform().
// ExceptionInTheMiddleLeavesFilesAndNamesAsTheyWere depends on that.
extern "C" ssize_t getrandom(void* bytes, size_t count, unsigned flags) {
  letOthers(sWhileNaming);
  return syscall(SYS_getrandom, bytes, count, flags);
}
// A hook that throws here would end the program, because the function is noexcept.
extern "C" int rename(const char* from, const char* to) noexcept {
  letOthers(sWhileReplacing);
  // Another function of the library does the same work without coming back here. AT_FDCWD makes
  // relative paths start in the working directory, as they do for rename itself.
  return renameat(AT_FDCWD, from, AT_FDCWD, to);
}
// The hook runs while the entry still exists, so it sees the state just before the first deletion.
// The flags are passed on, since the same call removes files and, with AT_REMOVEDIR, folders.
extern "C" int unlinkat(int folder, const char* name, int flags) noexcept {
  letOthers(sWhileDeleting);
  return syscall(SYS_unlinkat, folder, name, flags);
}

namespace krModelDefn {
namespace {

using krOS::TestFolder;
using krString::IString;

// The keys are full paths, as they can be opened and compared with folder.path(). Files in
// subfolders count, too, while folders themselves don't: a folder with nothing but out/master in
// it gives one entry.
std::map<IString, std::string> filesIn(const TestFolder& folder) {
  std::map<IString, std::string> files;
  for (krOS::DirectoryIterator at(folder.path()); at.valid(); at.next())
    if (at.onFile()) files[at.getName()] = krOS::readFile(at.getName());
  return files;
}

// The name is resolved by the model's own file, so relative names start where the model lies and
// package names lead into its package. What can't be read gives the text "missing", which the
// tables below use as an expected content; no test may therefore write a picture with just this
// text.
std::string contentOf(const model& m, const IString& name) {
  kr::vector<char> bytes;
  return m.file.readFile(name, bytes) ? std::string(bytes.begin(), bytes.end()) : "missing";
}

// One combination for RoundTrip. With `unloaded` the model's entities are unloaded before each
// saving, so the saving has to get their data from the files.
struct Way {
  tpf_location strategy;
  bool unloaded;
  const char* setting;  // an environment variable, if any
};

// GoogleTest finds this overload by the type of its argument and makes the test's name from it,
// for example "package_unloaded_TOVRA_TPF_ASCII". Such names may contain only letters, digits and
// underscores, and two equal rows in kWays would give the same name twice, which GoogleTest
// refuses.
void PrintTo(const Way& way, std::ostream* out) {
  // Indexed by the value of the strategy, so the order has to follow tpf_location. The empty text
  // holds the place of 0, which none of the strategies here has.
  const char* const strategies[] = {"", "inPlace", "folder", "package"};
  *out << strategies[way.strategy] << (way.unloaded ? "_unloaded" : "");
  if (way.setting) *out << '_' << way.setting;
}

// Needs no state of its own; it only ties the parameter type to the tests, which kWays then
// supplies with values.
class RoundTrip : public testing::TestWithParam<Way> {};

// Saves to one path three times and goes on each time with the model as it was read back. So the
// first saving writes a new file, and the other two write over the very file from which the model
// was read and from which unloaded data may still have to come.
TEST_P(RoundTrip, NothingIsLost) {
  const Way way = GetParam();
  const TestVariable setting(way.setting ? way.setting : "NONE", way.setting);
  // Optional, so that the folder can be deleted in the middle of the test.
  std::optional<TestFolder> source(std::in_place);
  const TestFolder target;
  const IString path = (way.strategy == kInPlace ? *source : target).path(u"top.tpf");
  kr::Reference<model> m = sampleModel(*source);
  const std::string expected = describe(*m);

  for (const char* const step : {"first saving", "over itself", "over itself again"}) {
    SCOPED_TRACE(step);
    // Needed in each step, since the describe() of the step before may have loaded something
    // again.
    if (way.unloaded) {
      ASSERT_TRUE(m->unload.unloadEverything());
    }
    ASSERT_TRUE(save(*m, path, way.strategy));
    EXPECT_EQ(m->unload.areAnyEntitiesUnloaded(), way.unloaded);
    // From here on a name that still leads into the source folder finds nothing, and the
    // descriptions below would differ. In place the output itself lies in that folder, so there it
    // has to stay.
    if (way.strategy != kInPlace) source.reset();  // all has come along
    ASSERT_EQ(describe(*m), expected);

    m = readModel(path);
    ASSERT_TRUE(m);
    // Whether the entities were loaded when they were saved is seen in the file, too: a model that
    // was saved unloaded comes back unloaded.
    EXPECT_EQ(m->unload.areAnyEntitiesUnloaded(), way.unloaded);
    ASSERT_EQ(describe(*readModel(path)), expected);  // a second one, so that `m` stays unloaded
  }
}

// Each strategy comes with loaded and with unloaded entities. The copying variant is tried with
// unloaded ones, where the old file is still a source of data while the new one is written.
const Way kWays[] = {
    {kInPlace, false, nullptr},
    {kInPlace, true, "TOVRA_TPF_ASCII"},
    {kSingleDirectory, false, "TOVRA_TPF_ASCII"},
    {kSingleDirectory, true, nullptr},
    {kSingleDirectory, true, "VINDO_PROTECTED_WRITE_USE_COPY"},
    {kPackage, false, nullptr},
    {kPackage, true, nullptr},
    {kPackage, true, "TOVRA_TPF_ASCII"},
    {kPackage, true, "VINDO_PROTECTED_WRITE_USE_COPY"},
};

// Runs RoundTrip once for each row and names the runs by PrintTo above.
INSTANTIATE_TEST_SUITE_P(tpf_write_model, RoundTrip, testing::ValuesIn(kWays),
                         testing::PrintToStringParamName());

// Gives the saving a little more room each time until it succeeds. Each failure on the way has to
// leave both folders byte for byte as they were, with no temporary file in them. The model is the
// same in all attempts, so a failure that spoiled it would show in the attempts after it or in the
// final description.
TEST(tpf_write_model, FullDiskLeavesFilesAndModelAsTheyWere) {
  for (const tpf_location strategy : {kInPlace, kSingleDirectory, kPackage}) {
    const TestFolder source, target;
    const IString path = (strategy == kInPlace ? source : target).path(u"top.tpf");
    const kr::Reference<model> m = sampleModel(source);
    const std::string expected = describe(*m);
    // The output and, in the target folder, a file with the name of a picture exist already. So a
    // failed saving has something that it could destroy.
    krOS::writeFile(path, "old");
    krOS::writeFile(target.path(u"wood.png"), "old");
    ASSERT_TRUE(m->unload.unloadEverything());
    // Taken after the two old files were written, so that they belong to what must not change.
    const auto sources = filesIn(source), targets = filesIn(target);

    // The room goes 0, 7, 17, 32, 55 and so on: small steps at first, where each byte may hit
    // another stage, then about half as much again each time.
    int room = 0;
    for (;; room += 7 + room / 2) {
      // The limit is declared in the if statement, so it ends with it. The comparisons below run
      // with the full disk space again.
      if (const FullDisk limit(room); save(*m, path, strategy)) break;
      ASSERT_EQ(filesIn(source), sources) << room;
      ASSERT_EQ(filesIn(target), targets) << room;
      // Ends the test with a failure if the saving doesn't succeed with a megabyte either, as the
      // loop has no other limit.
      ASSERT_LT(room, 1 << 20);
    }
    // The first step above 5000 is 5891, the sixteenth value. So at least fifteen savings have
    // failed before, and the checks in the loop were not passed by for want of failures.
    EXPECT_GT(room, 5000);
    EXPECT_EQ(describe(*m), expected);
    EXPECT_EQ(describe(*readModel(path)), expected);
  }
}

// Of all that is loaded.
std::string namesIn(model& top) {
  // One line for each file location, picture and external shape, in the order of the walk. Two
  // results are equal only if the same names come in the same order. Of a part that isn't loaded
  // just the shape's name is included, which is why the test below loads the parts first.
  IString names;
  forEachLoadedModel(top, [&](model& m) {
    names += m.file.getModelLocation() + u"\n";
    forEachFileChannel(m, [&](auto& channel) { names += channel.getFilename() + u"\n"; });
    for (const auto& shape : m.sceneGraph.getExternalShapes()) names += shape->name() + u"\n";
  });
  return names.asUTF8();
}

// Throws at the first request for random bytes, then in a new attempt at the second, and so on,
// until a saving needs fewer requests than the attempt lets pass. After each exception the names
// in the model and the files in both folders have to be the old ones.
TEST(tpf_write_model, ExceptionInTheMiddleLeavesFilesAndNamesAsTheyWere) {
  for (const tpf_location strategy : {kInPlace, kSingleDirectory, kPackage}) {
    const TestFolder source, target;
    const kr::Reference<model> m = sampleModel(source);
    forEachLoadedModel(*m, [](model& each) {
      for (const auto& shape : each.sceneGraph.getExternalShapes()) shape->loadExternalModel();
    });
    const std::string expected = describe(*m), names = namesIn(*m);
    const auto sources = filesIn(source);
    // The number of requests to let pass in this attempt. The loop ends with the first attempt in
    // which perform() returns true.
    int numFiles = 0;
    for (bool isSaved = false; !isSaved; ++numFiles) {
      int numBefore = numFiles;
      // For numFiles 2 the first two calls count numBefore down to 0 and arm the hook again, and
      // the third one throws 2. The copies in sWhileNaming share the counter, since it is captured
      // by reference.
      const std::function<void()> stop = [&] {
        if (numBefore-- == 0) throw numFiles;
        sWhileNaming = stop;
      };
      sWhileNaming = stop;
      // Made anew for each attempt, since perform() is to be called once for each writer.
      tpf_write_model writer(m.get(), target.path(u"top.tpf"));
      writer.setLocationStrategy(strategy);
      writer.setSaveExternalModels(true);
      try {
        isSaved = writer.perform();
      } catch (int) {
        ASSERT_EQ(namesIn(*m), names) << numFiles;
        ASSERT_EQ(filesIn(source), sources) << numFiles;
        // The target was empty before, so a temporary file that is left behind would be found
        // here.
        ASSERT_TRUE(filesIn(target).empty()) << numFiles;
      }
      // After a saving that succeeded the hook is still armed, and it refers to variables of this
      // round of the loop.
      sWhileNaming = nullptr;
    }
    // The counter is raised once more after the attempt that succeeded. So more than 3 means that
    // at least the first three requests were each interrupted once.
    EXPECT_GT(numFiles, 3);
    // A saving that succeeds does change names. Otherwise the comparison after each exception
    // would prove nothing.
    EXPECT_NE(namesIn(*m), names);
    EXPECT_EQ(describe(*m), expected);
  }
}

// A device keeps nothing of what is written, so a model that took over the new names would find
// its parts and pictures nowhere. This is tried with a model made of plain files, then with one in
// a package, then with one that was unpacked.
TEST(tpf_write_model, WrittenToADeviceTheModelKeepsItsFiles) {
  const TestFolder source;
  const kr::Reference<model> m = sampleModel(source);
  const std::string expected = describe(*m);
  for (const tpf_location strategy : {kInPlace, kPackage}) {
    ASSERT_TRUE(m->unload.unloadEverything());
    EXPECT_TRUE(save(*m, u"/dev/null", strategy));
    EXPECT_EQ(describe(*m), expected);
  }
  // From now on the model's parts and pictures lie in car.zip. In the loop below the first round
  // uses it like this, and the second one saves it as a plain file first, so that its content lies
  // beside unpacked.tpf.
  ASSERT_TRUE(save(*m, source.path(u"car.zip"), kPackage));
  for (const bool isUnpacked : {false, true}) {
    ASSERT_TRUE(!isUnpacked || save(*m, source.path(u"unpacked.tpf")));
    for (const bool withParts : {false, true}) {
      tpf_write_model writer(m.get(), u"/dev/null");
      writer.setSaveExternalModels(withParts);
      // What lies in a package goes along to the folder of a plain file, and for /dev/null that
      // folder would be /dev. The two names below are those of a picture and a part of the sample
      // model.
      EXPECT_TRUE(writer.perform());  // and puts nothing beside it
      for (const char16_t* const name : {u"/dev/wood.png", u"/dev/wheel.tpf"})
        EXPECT_FALSE(krOS::doesFileExist(IString(name)));
      EXPECT_EQ(describe(*m), expected);
    }
  }
}

// GoogleTest runs suites whose names end in DeathTest before the others. The saving is killed in a
// child process, so the file limit and the signal handler don't touch the process that does the
// checking.
TEST(tpf_write_modelDeathTest, KilledSavingLeavesTheOldFilesWhole) {
  const TestFolder source, target;
  const IString path = target.path(u"top.tpf");
  const kr::Reference<model> m = sampleModel(source);
  const std::string expected = describe(*m);
  ASSERT_TRUE(save(*m, path, kSingleDirectory));
  // Half the size of the master that was just written, so the same saving can't get to the end of
  // that file within the limit.
  const int room = static_cast<int>(krOS::readFile(path).size() / 2);
  const auto saveUntilKilled = [&] {
    const FullDisk limit(room);
    // Writing beyond the file size limit raises SIGXFSZ. The handler turns it into SIGKILL, which
    // can't be caught, so no destructor gets a chance to tidy up. It is set after the limit, so
    // that it is the one in force while the model is saved.
    std::signal(SIGXFSZ, [](int) { std::raise(SIGKILL); });
    save(*m, path, kSingleDirectory);
  };
  EXPECT_EXIT(saveUntilKilled(), testing::KilledBySignal(SIGKILL), "");
  // Only the path is read here. Temporary files of the killed process may stay in the folder.
  EXPECT_EQ(describe(*readModel(path)), expected);
}

// Puts part.tpf and the picture wood.png, which it shows, into the folder and writes over what is
// there under these names. Many tests use these two names, so that pictures of different origin
// compete for one. A failed ASSERT in here leaves only this function, and the calling test goes
// on.
void addPart(const TestFolder& folder, const std::string& picture) {
  krOS::writeFile(folder.path(u"wood.png"), picture);
  const kr::Reference<model> part = new model;
  addTexturedMaterial(*part, u"wood.png");
  ASSERT_TRUE(save(*part, folder.path(u"part.tpf")));
}

// Gathers twelve textures and a part into the folder `out`, with names that collide with each
// other, with files that are there and with the output. It checks the name that each texture gets
// and that the new name leads to the right content.
TEST(tpf_write_model, TexturesOfOneNameStayApartAndInTheFolder) {
  const TestFolder folder;
  for (const char16_t* name : {u"a", u"b", u"out"}) krOS::Filename(folder.path(name)).makeDir();
  // Old name, expected new name and expected content. The first and the fourth row name the same
  // file in two ways and share one copy. b/wood,dup_2.png finds its name taken by the copy of the
  // first row and becomes wood,dup_3.png. a/top.tpf has to give way to the output, and .profile
  // loses its dot, so that no hidden file comes into being.
  const struct {
    const char16_t *name, *newName;
    const char* content;
  } cases[] = {
      {u"a/wood.png", u"wood,dup_2.png", "GIF8 1"},
      {u"out/wood.png", u"wood.png", "GIF8 2"},  // stays where it is
      {u"b/wood,dup_2.png", u"wood,dup_3.png", "GIF8 3"},
      {u"b\\..\\a\\wood.png", u"wood,dup_2.png", "GIF8 1"},
      {u"a/top.tpf", u"top,dup_2.tpf", "GIF8 4"},
      {u"a/oak.png", u"oak.png", "GIF8 5"},  // is there already
      {u"a/.profile", u"profile", "GIF8 6"},
      {u"a/b.TGA", u"b.TGA", "unmarked"},
      {u"a/none.png", u"a/none.png", "missing"},
      {u"package://../../x", u"package://../../x", "missing"},
      {u"a/key", u"a/key", "missing"},  // no picture
      {u"a/key.tga", u"a/key.tga", "missing"},
  };
  krOS::writeFile(folder.path(u"out/oak.png"), "GIF8 5");
  // This file exists but has neither the content nor the name of a picture, and the link below has
  // just the name. Neither may be copied, or saving a model would carry foreign files into the
  // target folder.
  krOS::writeFile(folder.path(u"a/key"), "secret");
  ASSERT_EQ(symlink("key", folder.path(u"a/key.tga").asUTF8()), 0);
  addPart(folder, "GIF8 7");
  const kr::Reference<model> m = modelShowing({u"part.tpf"});
  // The old names start in this file's folder. The file itself doesn't exist; the name is enough
  // to resolve them.
  m->file.setFilename(folder.path(u"old.tpf"));
  kr::vector<file_texture_colour_channel*> channels;
  for (const auto& c : cases) {
    // Rows with the content "missing" get no file here. Three of them have none that the name
    // leads to as a picture, and a/key was written above with a content that must not turn up.
    if (c.content[0] != 'm') krOS::writeFile(folder.path(c.name), c.content);
    channels.append(addTexturedMaterial(*m, c.name));
  }
  const TestOutput output;
  ASSERT_TRUE(save(*m, folder.path(u"out/top.tpf"), kSingleDirectory));
  // The four rows whose content is "missing". They are counted and reported, but the saving
  // succeeds.
  EXPECT_TRUE(output.has("There were 4 errors in copying file textures.\n"));
  EXPECT_TRUE(output.has("part.tpf: Found 1 file textures"));
  EXPECT_FALSE(output.has("part.tpf: There were"));
  // The channels were appended in the order of the table, so one index serves both.
  for (int i = 0; i < channels.size(); ++i) {
    EXPECT_EQ(channels[i]->getFilename(), cases[i].newName) << i;
    EXPECT_EQ(contentOf(*m, channels[i]->getFilename()), cases[i].content) << i;
  }
}

// Both models have a picture called color.png, and both are gathered into the same folder. Which
// of them keeps the name is left open; each model has to find its own content under the name that
// it has afterwards.
TEST(tpf_write_model, TwoWhoSaveIntoOneFolderAtATimeKeepTheirPictures) {
  const TestFolder folder;
  for (const char16_t* name : {u"a", u"b", u"out"}) krOS::Filename(folder.path(name)).makeDir();
  krOS::writeFile(folder.path(u"a/color.png"), "GIF8 a");
  krOS::writeFile(folder.path(u"b/color.png"), "GIF8 b");
  const kr::Reference<model> ours = new model, theirs = new model;
  const auto* const picture = addTexturedMaterial(*ours, u"color.png");
  const auto* const theirPicture = addTexturedMaterial(*theirs, u"color.png");
  ours->file.setFilename(folder.path(u"a/top.tpf"));
  theirs->file.setFilename(folder.path(u"b/top.tpf"));

  // The whole saving of the other model takes place inside the first fsync of ours, when at least
  // one of our files is written but still waits for the disk.
  sWhileWaiting = [&] { EXPECT_TRUE(save(*theirs, folder.path(u"out/b.tpf"), kSingleDirectory)); };
  EXPECT_TRUE(save(*ours, folder.path(u"out/a.tpf"), kSingleDirectory));
  EXPECT_EQ(contentOf(*ours, picture->getFilename()), "GIF8 a");
  EXPECT_EQ(contentOf(*theirs, theirPicture->getFilename()), "GIF8 b");
}

// A colleague saves part.tpf at five different moments of our saving, while we have edited it,
// too. At each of them the colleague's file has to survive, whether or not our assembly can still
// be saved.
TEST(tpf_write_model, WhatAColleagueSavesMeanwhileStays) {
  // `others` refers to the hook variable itself, so that the loop can arm a different one for each
  // row. `numBefore` is the number of calls to let pass: with 2 for the renaming, the two parts
  // get into their places, and the colleague comes before the assembly is put into its own.
  const struct {
    const char* moment;
    std::function<void()>& others;
    int numBefore;
  } cases[] = {{"while the part is written", sWhileNaming, 0},
               {"while the disk takes the part", sWhileWaiting, 0},
               {"while the disk takes the assembly", sWhileWaiting, 1},
               {"while another part gets into its place", sWhileReplacing, 0},
               {"when the part is in its place, but the assembly isn't", sWhileReplacing, 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.moment);
    const TestFolder folder;
    const IString path = folder.path(u"part.tpf");
    addPart(folder, "GIF8 oak");
    ASSERT_TRUE(save(*modelShowing({}), folder.path(u"another.tpf")));
    // another.tpf is shown first, so that it is written before part.tpf and the hooks can fall
    // between the two.
    const kr::Reference<model> m = modelShowing({u"another.tpf", u"part.tpf"});
    m->file.setFilename(folder.path(u"top.tpf"));
    const kr::Reference<external_shape> another = m->sceneGraph.getExternalShapes()[0],
                                        part = m->sceneGraph.getExternalShapes()[1];
    ASSERT_TRUE(another->loadExternalModel() && part->loadExternalModel());
    another->getModel()->style.createSurfaceMaterial(new label("ours"));  // so it is written, too
    const auto saveWithParts = [&] {
      tpf_write_model writer(m.get(), folder.path(u"top.tpf"));
      writer.setSaveExternalModels(true);
      return writer.perform();
    };
    std::string theirs;
    int numBefore = c.numBefore;
    const std::function<void()> colleague = [&] {
      // Arms the hook again and returns without a value; the void() makes the type of the comma
      // expression fit. The counter is captured by reference, so the copy that is armed goes on
      // counting.
      if (numBefore-- > 0) return c.others = colleague, void();
      const kr::Reference<model> other = new model;
      for (const char16_t* const picture : {u"a.png", u"b.png"})
        addTexturedMaterial(*other, picture);
      EXPECT_TRUE(save(*other, path));
      // Kept for the comparison at the end, which asks for the very bytes that the colleague
      // wrote.
      theirs = krOS::readFile(path);
    };
    // Armed before the part is edited, but nothing calls the hooked functions until the saving
    // starts.
    c.others = colleague;
    const TestOutput output;
    part->getModel()->style.createSurfaceMaterial(new label("ours"));
    const bool wasSaved = saveWithParts();
    // Either result is allowed here, but it has to be true: the assembly didn't exist before, so
    // it is there exactly if perform() said so.
    EXPECT_EQ(krOS::doesFileExist(folder.path(u"top.tpf")), wasSaved);
    EXPECT_TRUE(part->isOutOfDate());
    // With one more edit of ours the part has now surely changed on both sides. That is a conflict
    // that can't be solved by leaving the part out, so the whole saving is refused.
    part->getModel()->style.createSurfaceMaterial(new label("ours too"));
    EXPECT_FALSE(saveWithParts());
    EXPECT_TRUE(output.has("Nothing was saved."));
    EXPECT_EQ(krOS::readFile(path), theirs);
    // Taking over the colleague's part gives up our edits and ends the conflict, and the next
    // saving goes through.
    EXPECT_TRUE(part->refreshModel() && saveWithParts());
  }
}

// Two people have a new assembly open, and each saves it with its parts.
TEST(tpf_write_model, OnlyEditsOfOnePartCanBeInEachOthersWay) {
  // Three copies of one car are open at the same time. What counts as an edit is decided for each
  // part on its own: changes in another part, or in a level of detail, must neither make a part
  // out of date nor write an old state over a newer one.
  const TestFolder folder;
  // Saves one square with the given external models beside it. The calls below go from the bolt up
  // to the car, so that each file exists before another one shows it.
  const auto make = [&](const char16_t* name, std::initializer_list<const char16_t*> shown) {
    TestScene made;
    scene_node_group* const group = made.group({made.square(5)});
    for (const char16_t* const part : shown)
      group->addItem(made->newExternalModel(
          made.thing(), new external_shape(made.owner.get(), new label(IString(part)))));
    made.setRoot(made.part(1, group));
    ASSERT_TRUE(save(*made.owner, folder.path(name)));
  };
  make(u"bolt.tpf", {});
  make(u"seat.tpf", {});
  make(u"wheel.tpf", {u"bolt.tpf"});
  make(u"car.tpf", {u"wheel.tpf", u"seat.tpf"});
  const auto open = [&] {
    const kr::Reference<model> car = readModel(folder.path(u"car.tpf"));
    // The walk has to reach the models that it loads on the way, too: the bolt, which is used
    // below, is loaded through the wheel.
    forEachLoadedModel(*car, [](model& m) {
      for (const auto& shape : m.sceneGraph.getExternalShapes()) shape->loadExternalModel();
    });
    return car;
  };
  const auto partsOf = [](const model& m) { return m.sceneGraph.getExternalShapes(); };
  const auto saveAll = [&](model& car) {
    tpf_write_model writer(&car, folder.path(u"car.tpf"));
    writer.setSaveExternalModels(true);
    return writer.perform();
  };
  const auto paint = [](external_shape& part, const char* colour) {
    part.getModel()->style.createSurfaceMaterial(new label(colour));
  };
  const kr::Reference<model> ours = open(), theirs = open();
  // The indexes follow the order in which make() listed the parts of the car: the wheel first,
  // then the seat.
  external_shape &wheel = *partsOf(*ours)[0], &theirWheel = *partsOf(*theirs)[0],
                 &theirSeat = *partsOf(*theirs)[1], &bolt = *partsOf(*theirWheel.getModel())[0];

  // They edit the seat and the bolt. The wheel itself isn't edited, but its box grows with the
  // bolt in it.
  paint(theirSeat, "red");
  mesh_detail* const small = bolt.getModel()->lod.getAllDetails()[0];
  small->getMeshData()->appendMesh(squareMesh(50)->getMesh(0));  // so the wheel has a larger box
  ASSERT_TRUE(saveAll(*theirs));
  // A larger box alone doesn't make the wheel another one for us. So our paint can be saved in the
  // next step, though the others have saved in between.
  EXPECT_FALSE(wheel.isOutOfDate());
  paint(wheel, "blue");
  EXPECT_TRUE(saveAll(*ours));

  // Who only looks at a part leaves it as others have saved it.
  const kr::Reference<model> viewed = open();
  // Making a level for the whole car is all that this user does. He still holds the wheel in blue
  // when it gets green on the disk, and his second saving below must not bring the blue one back.
  viewed->lod.createLevel(
      viewed->tessellationSettings.createTessellationSettings(new label("view")));
  ASSERT_TRUE(saveAll(*viewed));
  EXPECT_FALSE(wheel.isOutOfDate());  // nothing was made of its meshes
  paint(wheel, "green");
  ASSERT_TRUE(saveAll(*ours));
  EXPECT_TRUE(saveAll(*viewed));
  const kr::Reference<model> read = open();
  // Green is our edit and red is that of the others, who saved long before us. We had opened the
  // seat before it was red and didn't touch it, so our savings have left it alone.
  EXPECT_TRUE(partsOf(*read)[0]->getModel()->style.getSurfaceMaterial(u"green"));
  EXPECT_TRUE(partsOf(*read)[1]->getModel()->style.getSurfaceMaterial(u"red"));
}

// The first half shows that added levels of detail don't block another user's edit. The second
// half shows three changes to meshes and settings that do block it, because they can't be computed
// again.
TEST(tpf_write_model, WhoLooksAtAPartIsNotInTheWayOfWhoEditsIt) {
  const TestFolder folder;
  const kr::Reference<model> square = new model;
  FixedTree::giveTo(*square, [](FixedTree& tree) { return squareAt(tree, 0); });
  ASSERT_TRUE(save(*square, folder.path(u"part.tpf")));
  TestScene made;
  made.setRoot(made->newExternalModel(made.thing(),
                                      new external_shape(made.owner.get(), new label("part.tpf"))));
  ASSERT_TRUE(save(*made.owner, folder.path(u"top.tpf")));
  const auto open = [&] {
    const kr::Reference<model> top = readModel(folder.path(u"top.tpf"));
    EXPECT_TRUE(top->sceneGraph.getExternalShapes()[0]->loadExternalModel());
    return top;
  };
  const auto partOf = [](model& top) { return top.sceneGraph.getExternalShapes()[0]->getModel(); };
  const auto saveAll = [&](model& top) {
    tpf_write_model writer(&top, folder.path(u"top.tpf"));
    writer.setSaveExternalModels(true);
    return writer.perform();
  };
  // Both are opened before anything is saved, so each of them starts from the same state of the
  // part.
  const kr::Reference<model> viewed = open(), edited = open();

  for (const char* const level : {"coarse", "fine"})
    ASSERT_TRUE(viewed->lod.createLevel(levelNamed(*viewed, level)));
  partOf(*edited)->style.createSurfaceMaterial(new label("red"));
  ASSERT_TRUE(saveAll(*viewed));
  // The levels really got into the part's file. So the saving of the edited model below meets a
  // file that has changed since it was opened.
  EXPECT_EQ(partOf(*open())->lod.getAllDetails().size(), 2);
  EXPECT_TRUE(saveAll(*edited));
  EXPECT_TRUE(partOf(*open())->style.getSurfaceMaterial(u"red"));

  // A host's own settings, meshes and colours can't be made again.
  const std::function<void(model&)> edits[] = {
      [](model& part) {
        // Gives a mesh of the level "view" colours of its own. The level has to exist by then; the
        // loop below makes it before it calls the edit.
        scene_node* const node = part.sceneGraph.getGraph()->getRootNode();
        mesh_levels& levels = *node->getEntity()->getEntityLOD()->getMeshLevels();
        const int view =
            levels.findDetail(part.tessellationSettings.getTessellationSettings(u"view"));
        krGeom::CompactMesh& mesh = *levels.getDetail(view)->getMeshData()->getMesh(0)->getMesh();
        mesh.allocColourArray();
        // The mesh has to be told of the change. Writing to its arrays alone wouldn't announce
        // that its attributes are different.
        krGeom::MeshModification change(&mesh, krGeom::MeshModification::kAttributesChanged,
                                        nullptr);
        mesh.modified(change);
      },
      [](model& part) { levelNamed(part, "own"); },
      [](model& part) {
        // Puts a square made by hand in the place of a level, so the mesh no longer comes from the
        // part's shape.
        scene_node* const node = part.sceneGraph.getGraph()->getRootNode();
        node->getEntity()->getEntityLOD()->getMeshLevels()->removeDetail(0);
        addSquare(node, "coarse", 1);
      }};
  // Each round opens what the round before has left on the disk, including the edits that were
  // saved there.
  for (const auto& edit : edits) {
    const kr::Reference<model> ours = open(), theirs = open();
    ASSERT_TRUE(theirs->lod.createLevel(levelNamed(*theirs, "view")));
    edit(*partOf(*theirs));
    partOf(*ours)->style.createSurfaceMaterial(new label("green"));
    // They save first, with an edit that counts. Ours has edited the same part since the same
    // state, so now it has to be refused.
    ASSERT_TRUE(saveAll(*theirs));
    EXPECT_FALSE(saveAll(*ours));
  }
}

// Its names there start in different folders.
TEST(tpf_write_model, AModelInThePlacesOfTwoPartsKeepsItsPicture) {
  // One model takes the places of two parts in different folders, and both folders hold a wood.png
  // with different content. The name "wood.png" would be right for the one file and lead to the
  // wrong picture from the other.
  const TestFolder folder;
  krOS::Filename(folder.path(u"a")).makeDir();
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  krOS::writeFile(folder.path(u"a/wood.png"), "GIF8 another");
  const kr::Reference<model> top = modelShowing({u"wheel.tpf", u"a/wheel.tpf"}), wheel = new model;
  top->file.setFilename(folder.path(u"top.tpf"));
  wheel->file.setFilename(folder.path(u"new.tpf"));
  const auto* const picture = addTexturedMaterial(*wheel, u"wood.png");
  for (const auto& shape : top->sceneGraph.getExternalShapes())
    shape->associateNewModel(wheel.get());
  // The second round starts from the names that the first one has left in the model, which must
  // still lead to the same picture.
  for (int time : {0, 1}) {
    tpf_write_model writer(top.get(), folder.path(u"top.tpf"));
    writer.setSaveExternalModels(true);
    ASSERT_TRUE(writer.perform());
    EXPECT_EQ(pictureOf(*wheel, *picture), "GIF8 oak") << time;
  }
}

// There its file will get other names for its pictures.
TEST(tpf_write_model, WhoLooksAtAPartInAMovedProjectCanSaveAsOftenAsHeLikes) {
  // The part's material comes from a library, so its picture was named from another file. After
  // the whole folder is renamed, saving the part would write different names for it. That
  // difference must not count as an edit by the one who only looks, or he would be in conflict
  // with the colleague who did edit the part.
  const TestFolder folder;
  krOS::Filename(folder.path(u"old")).makeDir();
  krOS::writeFile(folder.path(u"old/wood.png"), "GIF8 oak");
  const kr::Reference<model> library = new model, part = new model;
  library->file.setFilename(folder.path(u"old/library.tpf"));
  addTexturedMaterial(*library, u"wood.png");
  part->style.importMaterials(library.get(), false);
  ASSERT_TRUE(save(*part, folder.path(u"old/part.tpf")));
  ASSERT_TRUE(save(*modelShowing({u"part.tpf"}), folder.path(u"old/top.tpf")));
  // After this the old folder is gone, and a full path that was stored in one of the files leads
  // nowhere.
  ASSERT_EQ(krOS::fileRename(folder.path(u"old"), folder.path(u"new")).num(), 0);

  const kr::Reference<model> viewed = readModel(folder.path(u"new/top.tpf"));
  const kr::Reference<external_shape> shape = viewed->sceneGraph.getExternalShapes()[0];
  ASSERT_TRUE(shape->loadExternalModel());
  // Read and saved as a model of its own while `viewed` has the older state open. From here on the
  // part on the disk is newer than the one in memory.
  const kr::Reference<model> theirs = readModel(folder.path(u"new/part.tpf"));
  theirs->style.createSurfaceMaterial(new label("red"));
  ASSERT_TRUE(save(*theirs, folder.path(u"new/part.tpf")));
  for (int time : {0, 1}) {
    tpf_write_model writer(viewed.get(), folder.path(u"new/top.tpf"));
    writer.setSaveExternalModels(true);
    // The second time counts as well: the first saving must not leave the part in a state that
    // looks edited.
    EXPECT_TRUE(writer.perform()) << time;
    EXPECT_TRUE(readModel(folder.path(u"new/part.tpf"))->style.getSurfaceMaterial(u"red"));
  }
}

// Its boxes depend on the parts in it.
TEST(tpf_write_model, WhoLooksAtASubassemblyIsNotInTheWayOfWhoEditsIt) {
  // Like the test of the single part, but here the wheel shows a bolt, and its box takes in what
  // is in the bolt's file.
  const TestFolder folder;
  const auto make = [&](const char16_t* name, double x, const char* shown) {
    const kr::Reference<model> made = new model;
    FixedTree::giveTo(*made, [=](FixedTree& tree) {
      scene_node* const square = squareAt(tree, x);
      // The cast gives both return statements the same type, without which the lambda's return
      // type couldn't be deduced.
      if (!shown) return static_cast<scene_node*>(square);
      const kr::Reference shape = new external_shape(tree.getModel(), new label(shown));
      return groupOf(tree, {square, tree->newExternalModel(tree.thing(), shape.get())});
    });
    ASSERT_TRUE(save(*made, folder.path(name)));
  };
  // The squares stand at 8, 4 and 0, so the box of each assembly is larger than that of its own
  // square and depends on the parts below it.
  make(u"bolt.tpf", 8, nullptr);
  make(u"wheel.tpf", 4, "bolt.tpf");
  make(u"car.tpf", 0, "wheel.tpf");
  const auto open = [&] {
    const kr::Reference<model> car = readModel(folder.path(u"car.tpf"));
    forEachLoadedModel(*car, [](model& m) {
      for (const auto& shape : m.sceneGraph.getExternalShapes()) shape->loadExternalModel();
    });
    return car;
  };
  const auto saveAll = [&](model& car) {
    tpf_write_model writer(&car, folder.path(u"car.tpf"));
    writer.setSaveExternalModels(true);
    return writer.perform();
  };
  for (const char* const level : {"coarse", "fine"}) {
    // The second round starts from the files of the first one, which already have the material
    // "coarse" in the wheel. So the level "fine" is made in parts that were edited before.
    const kr::Reference<model> viewed = open(), edited = open();
    ASSERT_TRUE(viewed->lod.createLevel(levelNamed(*viewed, level)));
    ASSERT_TRUE(saveAll(*viewed));
    external_shape& wheel = *edited->sceneGraph.getExternalShapes()[0];
    EXPECT_FALSE(wheel.isOutOfDate());
    wheel.getModel()->style.createSurfaceMaterial(new label(level));
    EXPECT_TRUE(saveAll(*edited)) << level;

    // To make a level of a file anew is no edit, either.
    const kr::Reference<model> again = open();
    // Another setting makes the new meshes differ from those in the file. Still the part must not
    // count as edited, since the level can be made again from its setting.
    levelNamed(*again, "coarse")->setNumSamples(7);
    ASSERT_TRUE(again->lod.createLevel(levelNamed(*again, "coarse")));
    EXPECT_FALSE(again->sceneGraph.getExternalShapes()[0]->isEdited());
  }
}

TEST(tpf_write_model, APartThatIsUsedWhereItLiesAndSavedByAColleagueMeanwhileIsOutOfDate) {
  const TestFolder folder, target;
  addPart(folder, "GIF8 oak");
  for (const char16_t* const name : {u"first.tpf", u"second.tpf"}) {
    const kr::Reference<model> m = modelShowing({u"part.tpf"});
    m->file.setFilename(folder.path(name));
    const kr::Reference<external_shape> part = m->sceneGraph.getExternalShapes()[0];
    ASSERT_TRUE(part->loadExternalModel());
    // False in the first round and true in the second, so it decides both whether the colleague
    // acts and what is expected at the end.
    const bool isThere = krOS::doesFileExist(target.path(u"part.tpf"));
    if (isThere) {
      sWhileReplacing = [&] { EXPECT_TRUE(save(*modelShowing({}), target.path(u"part.tpf"))); };
    }
    ASSERT_TRUE(save(*m, target.path(name), kSingleDirectory));
    EXPECT_EQ(part->name(), u"part.tpf");
    EXPECT_EQ(part->isOutOfDate(), isThere);
  }
}

// The first saving gets as far as the part but doesn't lead to a new assembly in its place. The
// part's edit must not be taken as done then in a way that keeps a later saving from writing it
// where it belongs.
TEST(tpf_write_model, PartsAreSavedAgainAfterASavingThatWroteOnlyThem) {
  const struct {
    const char* what;
    bool copies, toDevice;
  } cases[] = {{"the assembly can't be replaced", false, false},
               {"the disk fails while the part is written over", true, false},
               {"the assembly goes to a device", false, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const TestFolder folder;
    const IString path = folder.path(u"top.tpf");
    addPart(folder, "GIF8 oak");
    const kr::Reference<model> m = modelShowing({u"part.tpf"});
    m->file.setFilename(path);
    const kr::Reference<external_shape> part = m->sceneGraph.getExternalShapes()[0];
    ASSERT_TRUE(part->loadExternalModel());
    part->getModel()->style.createSurfaceMaterial(new label("new"));
    const auto saveWithParts = [&](const IString& target) {
      tpf_write_model writer(m.get(), target);
      writer.setSaveExternalModels(true);
      return writer.perform();
    };
    {
      const TestVariable copying("VINDO_PROTECTED_WRITE_USE_COPY", c.copies);
      // Declared in this block, so that the limit and the setting are gone before the saving is
      // tried again.
      std::optional<FullDisk> fullDisk;
      if (c.copies) {
        // The file limit comes only when the new content waits for the disk under its temporary
        // name. Copying it over the old part then fails after 100 bytes.
        sWhileWaiting = [&] { fullDisk.emplace(100); };
      } else if (!c.toDevice) {
        sWhileReplacing = [&] {  // the part first
          // The first renaming puts the part into its place and arms this second hook. It makes a
          // folder where the assembly should go, and a file can't be renamed onto a folder, so the
          // last step fails while the part is already new.
          sWhileReplacing = [&] { krOS::Filename(path).makeDir(); };
        };
      }
      EXPECT_EQ(saveWithParts(c.toDevice ? IString(u"/dev/null") : path), c.toDevice);
    }
    // Removes the folder that the first case has put there. In the other cases there may be
    // nothing to delete, and the result is not looked at.
    krOS::File(path).deleteSelf(krOS::File::kWithContents);
    EXPECT_TRUE(saveWithParts(path));
    const kr::Reference<model> read = readModel(folder.path(u"part.tpf"));
    EXPECT_TRUE(read && read->style.getSurfaceMaterial(u"new"));
  }
}

// The picture is exchanged for a link to another file after the saving has looked at it. The copy
// must have the content that was looked at, so opening the path a second time to copy it would
// break this test.
TEST(tpf_write_model, PictureIsCopiedAsItWasLookedAt) {
  const TestFolder folder, target;
  const IString path = folder.path(u"wood.png");
  krOS::writeFile(path, "GIF8 oak");
  krOS::writeFile(folder.path(u"key"), "secret");
  const kr::Reference<model> m = new model;
  const auto* const picture = addTexturedMaterial(*m, u"wood.png");
  m->file.setFilename(folder.path(u"top.tpf"));
  // Runs when the first temporary name is made. By then the old content can be reached only
  // through an open file or through bytes that were already read.
  sWhileNaming = [&] {
    krOS::fileDelete(path);
    ASSERT_EQ(symlink("key", path.asUTF8()), 0);
  };
  EXPECT_TRUE(save(*m, target.path(u"top.tpf"), kSingleDirectory));
  EXPECT_EQ(contentOf(*m, picture->getFilename()), "GIF8 oak");
}

// After a saving in place all names have to work from the project's own folder, without any full
// path to where it lay.
TEST(tpf_write_model, ProjectSavedInPlaceCanBeMoved) {
  for (const tpf_location before : {kInPlace, kPackage}) {
    const TestFolder folder, elsewhere;
    const kr::Reference<model> original = sampleModel(folder);
    const std::string expected = describe(*original);
    ASSERT_TRUE(save(*original, folder.path(u"top.tpf"), before));

    const kr::Reference<model> m = readModel(folder.path(u"top.tpf"));
    // The backup makes the model's names lead from `elsewhere` back to the project. Saving in the
    // project again has to turn them round.
    if (before == kInPlace) {  // meanwhile it was saved elsewhere, as a backup
      ASSERT_TRUE(save(*m, elsewhere.path(u"backup.tpf")));
    }
    tpf_write_model writer(m.get(), folder.path(u"top.tpf"));
    writer.setSaveExternalModels(true);
    ASSERT_TRUE(writer.perform());
    // The whole folder goes, and the old place is gone with it. A name that still led there would
    // be missed in the description below.
    ASSERT_EQ(krOS::fileRename(folder.path(), elsewhere.path(u"moved")).num(), 0);
    EXPECT_EQ(describe(*readModel(elsewhere.path(u"moved/top.tpf"))), expected);
  }
}

// Nothing is asked to be saved along. With each strategy the model in memory and the one that is
// read from the new file have to find the parts and pictures where they have stayed.
TEST(tpf_write_model, SavedElsewhereTheModelFindsWhatStays) {
  for (const tpf_location strategy : {kInPlace, kSingleDirectory, kPackage}) {
    const TestFolder folder, elsewhere;
    const kr::Reference<model> m = sampleModel(folder);
    const std::string expected = describe(*m);
    tpf_write_model writer(m.get(), elsewhere.path(u"top.tpf"));
    writer.setLocationStrategy(strategy);
    ASSERT_TRUE(writer.perform());
    EXPECT_EQ(describe(*m), expected);
    EXPECT_EQ(describe(*readModel(elsewhere.path(u"top.tpf"))), expected);
  }
}

// A saved model looks beside itself, too, and not just in the place where the picture lay when it
// was saved.
TEST(tpf_write_model, SavedElsewhereTheModelTakesWhatIsBroughtThereLater) {
  const TestFolder folder, elsewhere;
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 old");
  const kr::Reference<model> m = new model;
  addTexturedMaterial(*m, u"wood.png");
  m->file.setFilename(folder.path(u"top.tpf"));
  ASSERT_TRUE(save(*m, elsewhere.path(u"top.tpf")));
  // The file isn't saved again between the rounds. The first round finds the picture in its old
  // folder. Then a new one is put beside the model and the old one is deleted, and the second
  // round has to take the new one by the same stored names.
  for (const char* const picture : {"GIF8 old", "GIF8 new"}) {
    const kr::Reference<model> saved = readModel(elsewhere.path(u"top.tpf"));
    forEachFileChannel(*saved, [&](auto& c) { EXPECT_EQ(pictureOf(*saved, c), picture); });
    krOS::writeFile(elsewhere.path(u"wood.png"), "GIF8 new");
    krOS::fileDelete(folder.path(u"wood.png"));
  }
}

// The model goes up one folder and its picture stays in `sub` at first. When the picture is moved
// after it, the stored names have to find it beside the model.
TEST(tpf_write_model, SavedAboveItsPicturesTheModelTakesThemWhenTheyFollow) {
  const TestFolder folder;
  krOS::Filename(folder.path(u"sub")).makeDir();
  krOS::writeFile(folder.path(u"sub/wood.png"), "GIF8 oak");
  const kr::Reference<model> m = new model;
  addTexturedMaterial(*m, u"wood.png");
  m->file.setFilename(folder.path(u"sub/top.tpf"));
  ASSERT_TRUE(save(*m, folder.path(u"top.tpf")));
  ASSERT_EQ(krOS::fileRename(folder.path(u"sub/wood.png"), folder.path(u"wood.png")).num(), 0);
  const kr::Reference<model> saved = readModel(folder.path(u"top.tpf"));
  forEachFileChannel(*saved, [&](auto& c) { EXPECT_EQ(pictureOf(*saved, c), "GIF8 oak"); });
}

// As part.tpf, with its picture as wood.png.
TEST(tpf_write_model, PartsThatAreGatheredKeepTheirOwnPictures) {
  // Only the models are gathered, not their pictures. A different wood.png lies beside the
  // gathered part, which must not take it for its own.
  const TestFolder folder, elsewhere;
  addPart(folder, "GIF8 oak");
  krOS::writeFile(elsewhere.path(u"wood.png"), "GIF8 fir");
  const kr::Reference<model> m = modelShowing({u"part.tpf"});
  m->file.setFilename(folder.path(u"top.tpf"));
  tpf_write_model writer(m.get(), elsewhere.path(u"top.tpf"));
  writer.setLocationStrategy(kSingleDirectory);
  writer.setSaveExternalModels(true);
  ASSERT_TRUE(writer.perform());
  const kr::Reference<model> gathered = readModel(elsewhere.path(u"part.tpf"));
  forEachFileChannel(*gathered, [&](auto& c) { EXPECT_EQ(pictureOf(*gathered, c), "GIF8 oak"); });
}

// The assembly's own wood.png doesn't exist, but the part brings one of that name into the target
// folder. The assembly has to go on showing nothing rather than the part's picture.
TEST(tpf_write_model, AMissingPictureIsNotReplacedByOneOfItsNameThatIsGathered) {
  const TestFolder folder, parts, elsewhere;
  addPart(parts, "GIF8 fir");
  // The second target is the folder in which the assembly looks for its picture already, so there
  // the name wouldn't even change.
  for (const TestFolder* const target : {&elsewhere, &folder}) {
    const kr::Reference<model> m = modelShowing({parts.path(u"part.tpf").asWChar()});
    // A full path with needless steps in it to a picture that doesn't exist either. It has the
    // same last name, so it could be confused with the gathered one as well.
    const IString ofLibrary = folder.path(u"././library/wood.png");
    const auto* const missing = addTexturedMaterial(*m, u"wood.png");
    const auto* const alsoMissing = addTexturedMaterial(*m, ofLibrary.asWChar());
    m->file.setFilename(folder.path(u"top.tpf"));
    ASSERT_TRUE(save(*m, target->path(u"top.tpf"), kSingleDirectory));
    EXPECT_EQ(pictureOf(*m, *missing), "missing");
    EXPECT_EQ(pictureOf(*m, *alsoMissing), "missing");
    const kr::Reference<model> part = readModel(target->path(u"part.tpf"));
    forEachFileChannel(*part, [&](auto& c) { EXPECT_EQ(pictureOf(*part, c), "GIF8 fir"); });
  }
}

// Here the missing picture belongs to second.tpf, which lies in the target folder already. The
// other part is shown first, so its picture may be put just where second.tpf looks for its own.
TEST(tpf_write_model, AMissingPictureIsNotReplacedByOneThatWasGatheredInItsPlaceBefore) {
  const TestFolder folder, parts;
  addPart(parts, "GIF8 fir");
  const kr::Reference<model> second = new model;
  addTexturedMaterial(*second, u"wood.png");
  ASSERT_TRUE(save(*second, folder.path(u"second.tpf")));
  const kr::Reference<model> m = modelShowing({parts.path(u"part.tpf").asWChar(), u"second.tpf"});
  m->file.setFilename(folder.path(u"top.tpf"));
  ASSERT_TRUE(save(*m, folder.path(u"top.tpf"), kSingleDirectory));
  for (const auto& [part, picture] :
       {std::pair(u"part.tpf", "GIF8 fir"), {u"second.tpf", "missing"}}) {
    const kr::Reference<model> saved = readModel(folder.path(part));
    forEachFileChannel(*saved, [&](auto& c) { EXPECT_EQ(pictureOf(*saved, c), picture); });
  }
}

// The picture and the part are missing when the model is saved from one/car to two/sent, and
// namesakes lie where their old relative names lead from the new place. They must stay missing
// until files turn up in one/shared, and then they have to be found.
TEST(tpf_write_model, WhatIsMissingIsFoundWhenItComesBackAndNotReplacedByANamesakeUntilThen) {
  for (const tpf_location strategy : {kInPlace, kSingleDirectory, kPackage})
    for (const char16_t* const way : {u"", u"one/car/././"}) {
      const TestFolder folder;
      for (const char16_t* const name : {u"one", u"one/car", u"two", u"two/sent"})
        krOS::Filename(folder.path(name)).makeDir();
      // The model lies behind a link. For the system link/.. is the folder `one`, but striking the
      // two steps out of the text would give the test folder itself and lead to a wrong place.
      ASSERT_EQ(symlink("one/car", folder.path(u"link").asUTF8()), 0);
      // Either a relative name or a full one with needless steps in it. Both mean the folder
      // one/shared.
      const IString start = *way ? folder.path(way) : IString(),
                    picture = start + u"../shared/wood.png", part = start + u"../shared/part.tpf";
      const kr::Reference<model> m = modelShowing({part.asWChar()});
      const auto* const channel = addTexturedMaterial(*m, picture.asWChar());
      m->file.setFilename(folder.path(u"link/top.tpf"));
      const auto bring = [&](const char16_t* to, const char* content) {
        krOS::Filename(folder.path(to)).makeDir();
        krOS::writeFile(folder.path(to) + u"/wood.png", content);
        ASSERT_TRUE(save(*modelShowing({}), folder.path(to) + u"/part.tpf"));
      };
      // While there is no namesake in two/shared, the name can stay as the user wrote it. Then the
      // model is put back to its old place, so that the main part of the test starts from there.
      if (strategy == kInPlace) {
        ASSERT_TRUE(save(*m, folder.path(u"two/sent/top.tpf")));
        EXPECT_EQ(channel->getFilename(), picture);
        m->file.setFilename(folder.path(u"link/top.tpf"));
      }
      // From two/sent the name ../shared/wood.png now leads to this file, so leaving the name
      // unchanged would show a foreign picture.
      bring(u"two/shared", "GIF8 namesake");
      tpf_write_model writer(m.get(), folder.path(u"two/sent/top.tpf"));
      writer.setLocationStrategy(strategy);
      writer.setSaveExternalModels(true);
      if (strategy != kInPlace) writer.setCopyTextures(true);
      ASSERT_TRUE(writer.perform());
      external_shape& shape = *m->sceneGraph.getExternalShapes()[0];
      EXPECT_EQ(pictureOf(*m, *channel), "missing") << strategy;
      EXPECT_FALSE(shape.loadExternalModel()) << strategy;
      // Now the files come back to where the names led at the beginning, and the model has to find
      // them without being saved or read again.
      bring(u"one/shared", "GIF8 oak");
      EXPECT_EQ(pictureOf(*m, *channel), "GIF8 oak") << strategy;
      EXPECT_TRUE(shape.loadExternalModel()) << strategy;
    }
}

// First without the pictures, of which two have one name.
TEST(tpf_write_model, PicturesThatFollowTheirPartsLaterStayApart) {
  // The first saving gathers only the models, so their pictures stay in two folders. The second
  // one goes to the same place and brings both pictures, each called wood.png. The files that
  // exist there already have to be written with names that tell the two apart.
  const TestFolder folder, parts, elsewhere;
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  addPart(parts, "GIF8 fir");
  const kr::Reference<model> m = modelShowing({parts.path(u"part.tpf").asWChar()});
  addTexturedMaterial(*m, u"wood.png");
  m->file.setFilename(folder.path(u"top.tpf"));
  for (const bool copiesPictures : {false, true}) {
    tpf_write_model writer(m.get(), elsewhere.path(u"top.tpf"));
    writer.setLocationStrategy(kSingleDirectory);
    writer.setSaveExternalModels(true);
    writer.setCopyTextures(copiesPictures);
    ASSERT_TRUE(writer.perform());
    for (const auto& [file, picture] :
         {std::pair(u"top.tpf", "GIF8 oak"), {u"part.tpf", "GIF8 fir"}}) {
      const kr::Reference<model> saved = readModel(elsewhere.path(file));
      forEachFileChannel(*saved, [&](auto& c) { EXPECT_EQ(pictureOf(*saved, c), picture); });
    }
  }
}

// The first line of /proc/self/io is the label rchar and the number of bytes that the process has
// got from read calls so far, whether they came from the disk or from the cache. So only the
// difference of two calls tells something.
long numBytesRead() {
  std::string name;
  long count = 0;
  std::ifstream("/proc/self/io") >> name >> count;
  return count;
}

TEST(tpf_write_model, PicturesThatStayInTheirPlaceAreNotRead) {
  const TestFolder folder;
  // The picture has 16 MiB, far more than the rest of the files here. Reading it once would by
  // itself reach the limit that is tested below.
  const int size = 1 << 24;
  addPart(folder, "GIF8" + std::string(size, 'x'));
  const kr::Reference<model> m = modelShowing({u"part.tpf"});
  m->file.setFilename(folder.path(u"top.tpf"));
  tpf_write_model writer(m.get(), folder.path(u"top.tpf"));
  writer.setSaveExternalModels(true);
  const long before = numBytesRead();
  EXPECT_TRUE(writer.perform());
  EXPECT_LT(numBytesRead() - before, size);
}

// The material was imported, so its picture is known by a place outside the copy as well. The
// copied project has to use its own picture without reading the 16 MiB to compare them.
TEST(tpf_write_model, ACopiedProjectIsSavedWithoutReadingItsPicturesAndKeepsThem) {
  const TestFolder folder, copy;
  const std::string picture = "GIF8" + std::string(1 << 24, 'x');
  addPart(folder, picture);
  const kr::Reference<model> m = new model;
  ASSERT_EQ(m->style.importMaterials(readModel(folder.path(u"part.tpf")).get(), false), 1);
  ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  for (const char16_t* const name : {u"m.tpf", u"wood.png"})
    krOS::fileCopy(folder.path(name), copy.path(name), true);

  const kr::Reference<model> copied = readModel(copy.path(u"m.tpf"));
  const long before = numBytesRead();
  ASSERT_TRUE(save(*copied, copy.path(u"m.tpf")));
  EXPECT_LT(numBytesRead() - before, long(picture.size()));
  // With the original gone, only the picture in the copy is left to be found.
  krOS::fileDelete(folder.path(u"wood.png"));
  const kr::Reference<model> saved = readModel(copy.path(u"m.tpf"));
  // A plain comparison in EXPECT_TRUE, since EXPECT_EQ would print both pictures when they differ.
  forEachFileChannel(*saved, [&](auto& c) { EXPECT_TRUE(pictureOf(*saved, c) == picture); });
}

// The model is read unloaded, and then its file is written over in three ways. A saving may
// succeed only if the data that it fetches is still that of the model.
TEST(tpf_write_model, UnloadedDataIsTestedIfOthersHaveWrittenOverItsFile) {
  const TestFolder folder;
  const IString path = folder.path(u"top.tpf"), copy = folder.path(u"copy.tpf");
  const std::string picture(1 << 19, 'i');  // more than is read ahead
  kr::Reference<model> m = new model;
  addTexturedMaterial(*m, u"a.png")->setFileTexture(newFileTexture(picture));
  ASSERT_TRUE(m->unload.unloadEverything() && save(*m, path));
  m = readModel(path);

  const std::string bytes = krOS::readFile(path);
  std::string damaged = bytes;
  // Changes one byte near the end of the picture. The length and the places of everything stay the
  // same, so only a test of the content can find it.
  damaged[bytes.rfind("iiii")] = 'j';
  const kr::Reference<model> other = new model;
  // A whole and valid file, but with a picture twice as long, so the old positions lead to data of
  // another model.
  addTexturedMaterial(*other, u"a.png")->setFileTexture(newFileTexture(picture + picture));
  ASSERT_TRUE(other->unload.unloadEverything() && save(*other, folder.path(u"other.tpf")));
  const std::string longer = krOS::readFile(folder.path(u"other.tpf"));
  // The unchanged bytes come last. The copy therefore must not exist after the first two rounds,
  // and after the third one it does.
  for (const std::string& written : {damaged, longer, bytes}) {
    // An fstream opened like this doesn't cut the file off or put a new one in its place, but
    // writes into the one that the model may still have open. The text at the end makes the file
    // differ even when the bytes before it are the old ones, so a changed length or time alone is
    // no reason to fail.
    std::fstream(path.asUTF8()) << written << "more";
    EXPECT_EQ(save(*m, copy), written == bytes);
    EXPECT_EQ(krOS::doesFileExist(copy), written == bytes);
  }
  m = readModel(copy);
  forEachFileChannel(*m, [&](auto& channel) { EXPECT_EQ(pictureOf(*m, channel), picture); });
}

// The writer isn't told to save external models, yet what lies in the model's old package has to
// be in the new one. The expected index shows its form: two spaces more for each level of parts,
// and a second wood.png under another name.
TEST(tpf_write_model, PackageListsItsContentAndKeepsItWithoutBeingAsked) {
  const TestFolder source, target;
  const IString path = target.path(u"car.zip");
  const kr::Reference<model> original = sampleModel(source);
  const std::string expected = describe(*original);
  ASSERT_TRUE(save(*original, path, kPackage));

  const kr::Reference<model> m = readModel(path);
  tpf_write_model writer(m.get(), path);
  writer.setLocationStrategy(kPackage);
  ASSERT_TRUE(writer.perform());
  EXPECT_EQ(describe(*readModel(path)), expected);
  EXPECT_EQ(contentOf(*m, u"package://master"), "package://sample.tpf\n");
  EXPECT_EQ(
      contentOf(*m, u"package://index.txt"),
      "master \"package://sample.tpf\"\n"
      "model \"package://sample.tpf\" references texture \"package://textures/wood.png\"\n"
      "model \"package://sample.tpf\" references model \"package://models/wheel.tpf\"\n"
      "  model \"package://models/wheel.tpf\" references texture "
      "\"package://textures/wood,dup_2.png\"\n"
      "  model \"package://models/wheel.tpf\" references model \"package://models/nut.tpf\"\n");

  // A plain file, elsewhere or in the package's place, has all beside it, and once only.
  ASSERT_TRUE(save(*readModel(path), target.path(u"plain.tpf")));
  // Counted after the first unpacking. Saving the same content as a plain file in the package's
  // place must find its parts and pictures beside it and use them, not put second copies there.
  const std::size_t numFiles = filesIn(target).size();
  ASSERT_TRUE(save(*readModel(path), path));
  EXPECT_EQ(filesIn(target).size(), numFiles);
  for (const char16_t* const name : {u"plain.tpf", u"car.zip"})
    EXPECT_EQ(describe(*readModel(target.path(name))), expected);
}

// Their folder doesn't stay. Meanwhile the host edits the part, for which there is one file.
TEST(tpf_write_model, WhatCameInAPackageIsSavedWholeAfterAutosavesAsPlainFiles) {
  // The model goes from the package to a folder that is soon deleted and from there to its home.
  // Its parts have to follow at each step, with the edits that were made in between.
  for (const tpf_location strategy : {kPackage, kInPlace}) {
    const TestFolder source, target, home;
    addPart(source, "GIF8 fir");
    const kr::Reference<model> m = modelShowing({u"part.tpf"});
    m->file.setFilename(source.path(u"top.tpf"));
    ASSERT_TRUE(save(*m, target.path(u"car.zip"), kPackage));
    const auto shapes = m->sceneGraph.getExternalShapes();
    ASSERT_TRUE(shapes[0]->loadExternalModel());
    // The part has one material from addPart(), and each round adds one. So 2 and 3 are the
    // numbers that have to be in the saved file.
    for (const int numMaterials : {2, 3}) {
      shapes[0]->getModel()->style.createSurfaceMaterial(
          new label(label::append_("", numMaterials)));
      std::optional<TestFolder> autosaves(std::in_place);
      ASSERT_TRUE(save(*m, autosaves->path(u"top.tpf")));
      tpf_write_model writer(m.get(), home.path(u"top.tpf"));
      writer.setLocationStrategy(strategy);
      ASSERT_TRUE(writer.perform());
      // Deleted before the result is read, so a name in the home folder that leads back to the
      // autosave would find nothing.
      autosaves.reset();

      const kr::Reference<model> read = readModel(home.path(u"top.tpf"));
      const auto saved = read->sceneGraph.getExternalShapes();
      ASSERT_TRUE(saved[0]->loadExternalModel());
      model& part = *saved[0]->getModel();
      EXPECT_EQ(part.style.getNumMaterials(), numMaterials);
      forEachFileChannel(part, [&](auto& c) { EXPECT_EQ(pictureOf(part, c), "GIF8 fir"); });
      // A package is a single file. In place there are three: the assembly, the part and its
      // picture. The second round writes over them and adds none.
      EXPECT_EQ(filesIn(home).size(), strategy == kPackage ? 1u : 3u);
    }
  }
}

// The model comes back from an autosave, with copies of what lies there. Only a part that was also
// changed here has to stay beside the colleague's.
TEST(tpf_write_model, WhatOthersChangeWhereAPackageWasUnpackedCounts) {
  // The model was unpacked at home, then into an autosave, and a colleague changes the files at
  // home meanwhile. When the model comes back, its copies from the autosave are older and must not
  // replace them.
  for (const bool isEdited : {false, true}) {
    const TestFolder source, home, autosaves;
    addPart(source, "GIF8 fir");
    const kr::Reference<model> m = modelShowing({u"part.tpf"});
    m->file.setFilename(source.path(u"top.tpf"));
    ASSERT_TRUE(save(*m, source.path(u"car.zip"), kPackage));
    const kr::Reference<external_shape> shape = m->sceneGraph.getExternalShapes()[0];
    ASSERT_TRUE(shape->loadExternalModel());
    const auto addMaterial = [](model& part, const char* name) {
      part.style.createSurfaceMaterial(new label(name));
    };
    // The order matters: after the second saving the model's names lead to the autosave, no longer
    // to its home.
    ASSERT_TRUE(save(*m, home.path(u"top.tpf")) && save(*m, autosaves.path(u"top.tpf")));
    krOS::writeFile(home.path(u"wood.png"), "GIF8 painted anew");
    const kr::Reference<model> theirs = readModel(home.path(u"part.tpf"));
    addMaterial(*theirs, "theirs");
    ASSERT_TRUE(save(*theirs, home.path(u"part.tpf")));
    if (isEdited) addMaterial(*shape->getModel(), "ours");
    ASSERT_TRUE(save(*m, home.path(u"top.tpf")));

    // Without an edit of ours the colleague's part is taken as it is, so the one in memory is old.
    // With an edit ours is written under a new name as a fourth file, and the shape refers to that
    // one.
    EXPECT_EQ(shape->isOutOfDate(), !isEdited);
    EXPECT_EQ(filesIn(home).size(), isEdited ? 4u : 3u);
    const kr::Reference<model> read = readModel(home.path(u"top.tpf"));
    const auto saved = read->sceneGraph.getExternalShapes();
    ASSERT_TRUE(saved[0]->loadExternalModel());
    model& part = *saved[0]->getModel();
    EXPECT_TRUE(part.style.getSurfaceMaterial(isEdited ? u"ours" : u"theirs"));
    // The picture was changed by the others alone, so their version is shown in both cases.
    forEachFileChannel(part, [&](auto& c) { EXPECT_EQ(pictureOf(part, c), "GIF8 painted anew"); });
  }
}

// Only what had to be unpacked follows the model, not what a host has put or gathered in its
// folder.
TEST(tpf_write_model, WhatIsAtHomeInAFolderStaysThereThoughTheModelCameInAPackage) {
  // Saving in place, wood.png goes on to the next folder, because it was unpacked unasked. Once it
  // is gathered on request it belongs to `home` and stays there.
  for (const tpf_location strategy : {kInPlace, kSingleDirectory}) {
    const TestFolder source, home, variants;
    krOS::writeFile(source.path(u"wood.png"), "GIF8 fir");
    krOS::writeFile(home.path(u"new.png"), "GIF8 new");
    kr::Reference<model> m = new model;
    m->file.setFilename(source.path(u"top.tpf"));
    addTexturedMaterial(*m, u"wood.png");
    ASSERT_TRUE(save(*m, source.path(u"car.zip"), kPackage));
    m = readModel(source.path(u"car.zip"));
    ASSERT_TRUE(save(*m, home.path(u"top.tpf"), strategy));
    // The model's file now lies in `home`, so this relative name leads to new.png there. It didn't
    // come out of the package and therefore doesn't go along with either strategy.
    addTexturedMaterial(*m, u"new.png");
    ASSERT_TRUE(save(*m, variants.path(u"top.tpf")));

    EXPECT_FALSE(krOS::doesFileExist(variants.path(u"new.png")));
    EXPECT_EQ(krOS::doesFileExist(variants.path(u"wood.png")), strategy == kInPlace);
    std::string pictures;
    forEachFileChannel(*m, [&](auto& c) { pictures += pictureOf(*m, c); });
    // Whether copied or left behind, both pictures have to be found, in the order in which their
    // materials were added.
    EXPECT_EQ(pictures, "GIF8 firGIF8 new");
  }
}

// The external model is itself a package with parts and pictures in it. Saving it along in place
// writes over the file that holds them all, so they have to be carried over.
TEST(tpf_write_model, ExternalPackageSavedInPlaceKeepsItsContent) {
  const TestFolder source, target;
  const IString part = target.path(u"part.tpf");
  const kr::Reference<model> original = sampleModel(source);
  const std::string expected = describe(*original);
  ASSERT_TRUE(save(*original, part, kPackage));

  const kr::Reference<model> top = modelShowing({u"part.tpf"});
  top->file.setFilename(target.path(u"top.tpf"));
  tpf_write_model writer(top.get(), target.path(u"top.tpf"));
  writer.setSaveExternalModels(true);
  ASSERT_TRUE(writer.perform());
  EXPECT_EQ(describe(*readModel(part)), expected);
}

// The limit leaves the process no free file descriptor for a while, so the old or the new package
// can't be opened. A picture that can't be read at that moment must not be taken for one that is
// missing and dropped.
TEST(tpf_write_model, WhenNothingCanBeOpenedForAMomentAPackageKeepsItsPicture) {
  for (const bool isReplaced : {false, true}) {
    const TestFolder folder;
    const IString path = folder.path(u"car.zip");
    krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
    const kr::Reference<model> m = new model;
    const auto* const picture = addTexturedMaterial(*m, u"wood.png");
    m->file.setFilename(folder.path(u"car.tpf"));
    ASSERT_TRUE(save(*m, path, kPackage));
    // From the naming of the new package until that of the next file, or once it takes its place
    // after the picture and the model.
    std::optional<krOS::OpenFileLimit> noFreeDescriptor;
    // With 2 the first two renamings pass and the limit starts at the third. With 0 it starts at
    // the first naming.
    int numBefore = isReplaced ? 2 : 0;
    std::function<void()>& others = isReplaced ? sWhileReplacing : sWhileNaming;
    const std::function<void()> takeAll = [&] {
      if (numBefore-- > 0) return others = takeAll, void();
      noFreeDescriptor.emplace(0);
      // The next file that gets a temporary name ends the shortage. If none follows, the reset
      // after the saving does it.
      sWhileNaming = [&] { noFreeDescriptor.reset(); };
    };
    others = takeAll;
    // Before the old package is replaced the saving has to give up. Once the new one takes its
    // place, the content is complete and the saving counts as done.
    EXPECT_EQ(save(*m, path, kPackage), isReplaced);
    noFreeDescriptor.reset();
    // The hook may still be armed, and it refers to locals of this round.
    sWhileNaming = nullptr;
    EXPECT_EQ(contentOf(*m, picture->getFilename()), "GIF8 oak");
    EXPECT_TRUE(save(*m, path, kPackage));
    const kr::Reference<model> read = readModel(path);
    forEachFileChannel(*read, [&](auto& c) { EXPECT_EQ(pictureOf(*read, c), "GIF8 oak"); });
  }
}

// The empty model and the sample with its parts and pictures have to cause the same number of
// waits. Waiting for each entry would make packages with many parts slow, while one saving must
// wait at least once to be on the disk before it takes its place.
TEST(tpf_write_model, PackageWaitsForTheDiskAsAWholeOnly) {
  const TestFolder source, target;
  const auto countFor = [&](model& m) {
    const int before = sNumDiskWaits;
    EXPECT_TRUE(save(m, target.path(u"package"), kPackage));
    return sNumDiskWaits - before;
  };
  const int once = countFor(*kr::Reference(new model));
  EXPECT_GT(once, 0);
  EXPECT_EQ(countFor(*sampleModel(source)), once);
}

// Only registers the file under the given name; the callers have to call update() and close()
// afterwards. A failed ASSERT leaves this function but not the calling test.
void addTo(ioPackageFile& package, const krOS::Filename& file, const IString& name) {
  ASSERT_EQ(package.addEntry(file, name, false).num(), 0);
}

// The entry models/wheel.tpf holds a line of text and is no model. Writing over the package would
// destroy the last copy of it, so that is refused. Saving to other.zip leaves the package where it
// is, and in the third row the named part isn't in the package at all, so nothing can be lost.
TEST(tpf_write_model, APackageWithADamagedPartIsNotReplaced) {
  const TestFolder folder;
  krOS::writeFile(folder.path(u"master"), "package://car.tpf\n");
  const struct {
    const char16_t *part, *target;
    bool isSaved;
  } cases[] = {
      {u"package://models/wheel.tpf", u"car.zip", false},
      {u"package://models/wheel.tpf", u"other.zip", true},
      {u"package://models/none.tpf", u"car.zip", true},
  };
  for (const auto& c : cases)
    for (const tpf_location strategy : {kInPlace, kPackage}) {
      ASSERT_TRUE(save(*modelShowing({c.part}), folder.path(u"car.tpf")));
      // Built anew for each round, since the third row may have replaced it.
      krOS::fileDelete(folder.path(u"car.zip"));
      ioPackageFile package;
      package.open(folder.path(u"car.zip"));
      // All three entries get the same file as their content. For the entry master this is the
      // name of the main model, and for the wheel it is the damage.
      for (const char16_t* const name : {u"master", u"TovraPacketFile", u"models/wheel.tpf"})
        addTo(package, folder.path(u"master"), name);
      addTo(package, folder.path(u"car.tpf"), u"car.tpf");
      ASSERT_TRUE(package.update().num() == 0 && package.close().num() == 0);
      const std::string before = krOS::readFile(folder.path(u"car.zip"));
      EXPECT_EQ(save(*readModel(folder.path(u"car.zip")), folder.path(c.target), strategy),
                c.isSaved);
      if (!c.isSaved) {
        EXPECT_EQ(krOS::readFile(folder.path(u"car.zip")), before);
      }
    }
}

// The names in a package come from whoever made it. When it is unpacked beside the user's files,
// an entry of the same name has to give way, and a hidden name must not be made.
TEST(tpf_write_model, PackageOfAStrangerChangesNoFileBesideIt) {
  const TestFolder source;
  const kr::Reference<model> m = modelShowing({u"package://models/wheel.tpf"}), wheel = new model;
  // Saved with references that lead nowhere yet. They fit only once car.tpf lies in the package
  // with the two entries below.
  addTexturedMaterial(*m, u"package://textures/.profile");
  krOS::writeFile(source.path(u"master"), "package://car.tpf\n");
  krOS::writeFile(source.path(u"picture"), "GIF8 theirs");
  ASSERT_TRUE(save(*wheel, source.path(u"wheel.tpf")) && save(*m, source.path(u"car.tpf")));

  for (const tpf_location strategy : {kInPlace, kSingleDirectory}) {
    const TestFolder home;
    ioPackageFile package;
    package.open(home.path(u"car.tpf"));
    addTo(package, source.path(u"master"), u"master");
    addTo(package, source.path(u"master"), u"TovraPacketFile");
    addTo(package, source.path(u"car.tpf"), u"car.tpf");
    addTo(package, source.path(u"wheel.tpf"), u"models/wheel.tpf");
    addTo(package, source.path(u"picture"), u"textures/.profile");
    ASSERT_TRUE(package.update().num() == 0 && package.close().num() == 0);
    // All three exist before the unpacking: the hidden name itself, the name without its dot, and
    // the name of the part.
    for (const char16_t* const name : {u".profile", u"profile", u"wheel.tpf"})
      krOS::writeFile(home.path(name), "mine");

    const kr::Reference<model> received = readModel(home.path(u"car.tpf"));
    ASSERT_TRUE(received && save(*received, home.path(u"car.tpf"), strategy));
    for (const char16_t* const name : {u".profile", u"profile", u"wheel.tpf"})
      EXPECT_EQ(krOS::readFile(home.path(name)), "mine");
    // The dot is dropped first, which gives "profile", and as that is taken, the suffix is added.
    EXPECT_EQ(krOS::readFile(home.path(u"profile,dup_2")), "GIF8 theirs");
    EXPECT_TRUE(readModel(home.path(u"wheel,dup_2.tpf")));
    // The three files of the user, the model in the place of its package, the picture and the
    // part.
    EXPECT_EQ(filesIn(home).size(), 6u);
  }
}

// Gathers the same assembly twice. The second time the parts in the folder have another date in
// them but are equal otherwise, and they have to be used as they are, not written again or
// doubled.
TEST(tpf_write_model, UnchangedAssemblySavedIntoAFolderAgainAddsNothing) {
  const TestFolder source, target;
  ASSERT_TRUE(save(*sampleModel(source), source.path(u"top.tpf")));
  std::map<IString, std::string> files;
  for (int time : {0, 1}) {
    const kr::Reference<model> m = readModel(source.path(u"top.tpf"));
    ASSERT_TRUE(save(*m, target.path(u"top.tpf"), kSingleDirectory));
    EXPECT_EQ(describe(*readModel(target.path(u"top.tpf"))), describe(*m));
    if (time == 0) {
      files = filesIn(target);
      for (auto& [name, bytes] : files) {  // written at another time
        const std::size_t date = bytes.find("written 1");
        // Without a date find() returns npos, which is larger than any size. Otherwise three
        // digits are replaced from the 1 on, which is 8 characters after the start: "written 1712"
        // becomes "written 1002". The text in the map is changed as well, so it equals what is on
        // the disk.
        if (date < bytes.size()) krOS::writeFile(name, bytes.replace(date + 8, 3, "100"));
      }
    }
  }
  EXPECT_EQ(filesIn(target).size(), files.size());
  const IString part = target.path(u"nut.tpf");
  // Still the altered date, so the file wasn't written again.
  EXPECT_EQ(krOS::readFile(part), files[part]);
}

// A folder in the output's place is replaced only if it has the mark of an unpacked package, the
// file TovraPacketFile. A file called master alone could be anyone's work, and the saving is
// refused.
TEST(tpf_write_model, ReplacesAFolderOnlyIfItIsAnUnpackedPackage) {
  const TestFolder folder;
  const IString path = folder.path(u"out");
  krOS::Filename(path).makeDir();
  krOS::writeFile(folder.path(u"out/master"), "work");
  const kr::Reference<model> m = new model;
  EXPECT_FALSE(save(*m, path, kPackage));
  EXPECT_EQ(filesIn(folder).size(), 1u);
  EXPECT_EQ(krOS::readFile(folder.path(u"out/master")), "work");

  krOS::writeFile(folder.path(u"out/TovraPacketFile"), "");
  // Rights that only the owner has. The new file has to take them over without the right to enter,
  // which makes 0600 of 0700, or others could read what was closed to them before.
  chmod(krOS::systemPath(path).asChar(), 0700);
  bool wasThere = false;
  // Runs just before the first entry of the old folder is deleted. The new package has to be
  // readable at the path by then, so that there is a whole one at each moment.
  sWhileDeleting = [&] { wasThere = bool(readModel(path)); };
  EXPECT_TRUE(save(*m, path, kPackage));
  EXPECT_TRUE(wasThere);  // before the folder went
  struct stat info {};
  stat(krOS::systemPath(path).asChar(), &info);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  // The package alone; nothing of the old folder is left under another name.
  EXPECT_EQ(filesIn(folder).size(), 1u);
  EXPECT_EQ(contentOf(*readModel(path), u"package://master"), "package://master.tpf\n");
}

// The entry master names the main model in one line that ends with a line break. Such a character
// in the model's name would cut it short, and the reader wouldn't find the model.
TEST(tpf_write_model, PackageOfAModelWithALineEndInItsNameCanBeRead) {
  const TestFolder folder;
  const kr::Reference<model> m = new model;
  m->file.setFilename(u"two\nlines.tpf");
  EXPECT_TRUE(save(*m, folder.path(u"package"), kPackage));
  EXPECT_TRUE(readModel(folder.path(u"package")));
}

// A part that isn't there can't be gathered. Its name stays as it is and the output is the only
// file that is written.
TEST(tpf_write_model, ExternalModelThatIsMissingKeepsItsName) {
  const TestFolder folder;
  const kr::Reference<model> m = modelShowing({u"away/part.step"});
  ASSERT_TRUE(save(*m, folder.path(u"top.tpf"), kSingleDirectory));
  EXPECT_EQ(m->sceneGraph.getExternalShapes()[0]->name(), u"away/part.step");
  EXPECT_EQ(filesIn(folder).size(), 1u);
}

// After the removal the material is no longer in the model's list, but the layered shader still
// refers to it. A saving that fetched unloaded pictures only for the materials in the list would
// lose this one.
TEST(tpf_write_model, UnloadedPictureOfARemovedMaterialIsSavedToo) {
  const TestFolder folder;
  const kr::Reference<model> m = new model;
  addTexturedMaterial(*m, u"a.png")->setFileTexture(newFileTexture("picture"));
  m->style.createLayeredShader(m->style.getSurfaceMaterial(0));
  // Unloaded while the material is still in the list, so that the picture's data is outside the
  // memory when the material is removed.
  ASSERT_TRUE(m->unload.unloadEverything());
  ASSERT_EQ(m->style.removeUnusedMaterials(), 1);  // the shader still holds it
  ASSERT_TRUE(save(*m, folder.path(u"top.tpf")));

  const kr::Reference<model> read = readModel(folder.path(u"top.tpf"));
  surface_material* const material = read->style.getLayeredShader(0)->getFirstShader();
  EXPECT_EQ(pictureOf(*read, *static_cast<file_texture_colour_channel*>(material->getBumpMap())),
            "picture");
}

}  // namespace
}  // namespace krModelDefn
