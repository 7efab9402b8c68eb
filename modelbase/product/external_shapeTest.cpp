/*
 * Writes small assemblies into temporary folders, loads their parts through external_shape and
 * checks which model each shape shows, when it counts as edited or out of date, and what a saving
 * leaves on disk. Most tests build a top model that names its parts relative to its own file,
 * change a file or a model behind its back, and then save or refresh. Results are mostly read back
 * from disk, so that a model in memory cannot hide a file that was not written. Each test has
 * folders of its own.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <functional>

#include "modelbase/model/TestOutput.h"
#include "modelbase/model/model_registry.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/texture/file_channels.h"

namespace krModelDefn {
namespace {

using krString::IString;

// The first entry is the time of access, the second that of modification. With flags of 0 a link
// is followed to its target.
void setTime(const IString& path, int seconds, int nanoseconds = 0) {
  const timespec times[] = {{seconds, nanoseconds}, {seconds, nanoseconds}};
  utimensat(AT_FDCWD, path.asMultibyte(), times, 0);
}

// Plays somebody else: the file is written from a model that no shape shows, and the material
// makes its content differ from an empty part.
bool saveWithMaterial(const char* name, const IString& path) {
  const kr::Reference<model> m = modelShowing({});
  m->style.createSurfaceMaterial(new label(name));
  return save(*m, path);
}

// Returns what the writer reports, as several tests expect it to refuse.
bool saveWithParts(model& m, const IString& path) {
  tpf_write_model writer(&m, path);
  writer.setSaveExternalModels(true);
  return writer.perform();
}

TEST(external_shape, FollowsItsFile) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"part.tpf");
  ASSERT_TRUE(save(*modelShowing({}), path));
  const kr::Reference<model> owner = modelShowing({u"part.tpf"});
  // The part's name is relative, so the top model needs its own file name before anything is
  // loaded.
  owner->file.setFilename(folder.path(u"top.tpf"));
  const kr::Reference<external_shape> shape = owner->sceneGraph.getExternalShapes()[0];
  ASSERT_TRUE(shape->loadExternalModel());
  // Held beyond the refresh: a freed model's address could be used again, and the comparison below
  // would mean nothing.
  const kr::Reference<model> first = shape->getModel();
  EXPECT_EQ(first->getRootModel(), owner.get());
  EXPECT_FALSE(shape->isOutOfDate());

  ASSERT_TRUE(saveWithMaterial("theirs", path));
  ASSERT_TRUE(shape->isOutOfDate() && shape->refreshModel());
  EXPECT_NE(shape->getModel(), first.get());
  // The old model is still alive here, so its graph would show a connection that the shape had
  // left behind.
  EXPECT_FALSE(first->sceneGraph.getGraph()->graphModified.isConnected());

  model* const second = shape->getModel();
  // The file is newer and can be opened, but holds no model. The refresh fails after the reading
  // and before any place is changed.
  krOS::writeFile(path, "broken");
  EXPECT_FALSE(shape->refreshModel());
  // The model returned is the one shown before the call, which proves that the failed refresh kept
  // it.
  EXPECT_EQ(shape->associateNewModel(second), second);
  EXPECT_TRUE(shape->getModel()->sceneGraph.required(false));
}

// A colleague has saved the part meanwhile, or the name leads to another project's part now. That
// stays, and unless the part's own state is in that file, too, nothing is saved.
TEST(external_shape, OnlyTheFileThatWasLoadedIsWrittenOver) {
  // Four cases: the file was renewed or the name leads elsewhere, each with and without an edit of
  // the loaded part.
  for (const bool isRenewed : {true, false})
    for (const bool isEdited : {true, false}) {
      const krOS::TestFolder folder;
      krOS::Filename(folder.path(u"bus")).makeDir();
      for (const char16_t* const name : {u"wheel.tpf", u"bus/wheel.tpf"})
        ASSERT_TRUE(save(*modelShowing({}), folder.path(name)));
      const kr::Reference<model> top = modelShowing({u"wheel.tpf"});
      ASSERT_TRUE(save(*top, folder.path(u"top.tpf")));
      const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
      ASSERT_TRUE(shape->loadExternalModel());
      if (isRenewed) {
        ASSERT_TRUE(saveWithMaterial("theirs", folder.path(u"wheel.tpf")));
      } else {
        // Moving the top model into bus makes the same relative name mean bus/wheel.tpf, which
        // this part was not read from.
        top->file.setFilename(folder.path(u"bus/top.tpf"));
      }
      if (isEdited) shape->getModel()->style.createSurfaceMaterial(new label("ours"));

      const IString path = top->file.getModelLocation();
      // Both files in one string, so that one comparison shows whether either was touched.
      const auto wheels = [&] {
        return krOS::readFile(folder.path(u"wheel.tpf")) +
               krOS::readFile(folder.path(u"bus/wheel.tpf"));
      };
      const std::string before = wheels();
      const TestOutput output;
      // Only the renewed file with an unedited part lets the saving through. An edit would be
      // lost, and in the other folder lies a different part. The file's name is reported in all
      // four cases.
      EXPECT_EQ(saveWithParts(*top, path), isRenewed && !isEdited);
      EXPECT_TRUE(output.has("wheel.tpf"));
      EXPECT_EQ(wheels(), before);
      EXPECT_TRUE(shape->isOutOfDate() && save(*top, path));
      // The refresh takes over what is in the file and gives up our edit, after which nothing
      // stands against saving.
      EXPECT_TRUE(shape->refreshModel() && saveWithParts(*top, path));
      EXPECT_FALSE(shape->isOutOfDate());
    }
}

TEST(external_shape, WhatWasSavedByItselfOrPutBackFromABackupIsNoOthers) {
  // Either the part is saved on its own, outside its assembly, or its file gets an old date while
  // the content stays.
  for (const bool byItself : {true, false}) {
    const krOS::TestFolder folder;
    const IString path = folder.path(u"wheel.tpf");
    ASSERT_TRUE(save(*modelShowing({}), path) &&
                save(*modelShowing({u"wheel.tpf"}), folder.path(u"top.tpf")));
    const kr::Reference<model> top = readModel(folder.path(u"top.tpf"));
    const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
    ASSERT_TRUE(shape->loadExternalModel());
    model& wheel = *shape->getModel();
    wheel.style.createSurfaceMaterial(new label("first"));
    if (byItself)
      EXPECT_TRUE(save(wheel, path));
    else
      setTime(path, 1000);
    // Neither counts as a change by others, but only the saving puts the first material into the
    // file, so only then is the part no longer edited.
    EXPECT_FALSE(shape->isOutOfDate());
    EXPECT_EQ(shape->isEdited(), !byItself);
    wheel.style.createSurfaceMaterial(new label("second"));
    // As the shape is up to date, refreshModel() returns at once and keeps the edits. A real
    // reload would lose "second" and the count below would not be 2.
    EXPECT_TRUE(shape->refreshModel() && saveWithParts(*top, folder.path(u"top.tpf")));
    EXPECT_EQ(readModel(path)->style.getNumMaterials(), 2);
  }
}

template <class Kind>
Kind* firstOf(model& m) {
  // The walk has no early end, so later nodes of the kind are passed over. The result is null if
  // there is none, and the callers use it untested: the scene must contain each kind they ask for.
  Kind* first = nullptr;
  forEachNode(m.sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
    if (!first) first = dynamic_cast<Kind*>(&node);
  });
  return first;
}

TEST(external_shape, EachKindOfEditCounts) {
  // Each entry makes one kind of change to a freshly loaded part; `what` names it if the test
  // fails.
  const struct {
    const char* what;
    std::function<void(model&)> act;
  } cases[] = {
      {"a material", [](model& m) { m.style.createSurfaceMaterial(new label("new")); }},
      {"a level",
       [](model& m) { m.tessellationSettings.createTessellationSettings(new label("new")); }},
      {"a colour that nothing shows",
       [](model& m) {
         // The part was saved with this colour black, so red is a real change although no shape
         // uses the material.
         m.style.getSurfaceMaterial(u"unused")->getDiffuse(true)->setColour(
             new rgb_channel(1, 0, 0));
       }},
      {"a look",
       [](model& m) {
         // Material 0 exists because the part was saved with at least the one named "unused".
         const kr::Reference shader = m.style.createLayeredShader(m.style.getSurfaceMaterial(0));
         firstOf<scene_mesh>(m)->setSurfaceStyle(true, new surface_side_style(shader));
       }},
      {"a layer", [](model& m) { firstOf<scene_mesh>(m)->setLayerIndex(0); }},
      {"a move",
       [](model& m) {
         transformation_matrix turned = firstOf<scene_node_transform>(m)->getTransform();
         turned.setTransform(krLinear::AffineMatrix().rotateZ(1));
         firstOf<scene_node_transform>(m)->setTransform(turned);
       }},
      {"a variant", [](model& m) { firstOf<scene_node_switch>(m)->disableAll(); }},
      {"a hidden shape", [](model& m) { firstOf<scene_mesh>(m)->setVisible(false); }},
      {"a mesh", [](model& m) { addSquare(firstOf<scene_mesh>(m), "own", 7); }},
  };
  const krOS::TestFolder folder;
  TestScene part;
  // A square under a choice under a move: this gives firstOf() a mesh, a switch and a transform to
  // find.
  part.setRoot(part.part(1, part.moved({1, 0, 0}, part.choice({part.square(1)}))));
  part.owner->style.createSurfaceMaterial(new label("unused"))
      ->getDiffuse(true)
      ->setColour(new rgb_channel(0, 0, 0));
  ASSERT_TRUE(save(*part.owner, folder.path(u"part.tpf")));
  for (const auto& c : cases) {
    // A new assembly for each case, so that an edit from the case before cannot make this one
    // pass. The part's file is never written again.
    const kr::Reference<model> top = modelShowing({u"part.tpf"});
    top->file.setFilename(folder.path(u"top.tpf"));
    const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
    // Loading alone must not count as an edit, or every case would succeed without its change.
    ASSERT_TRUE(shape->loadExternalModel() && !shape->isEdited());
    c.act(*shape->getModel());
    EXPECT_TRUE(shape->isEdited()) << c.what;
  }
}

// A part that comes with parts of its own brings another model for a file. If both were edited,
// neither may be lost.
TEST(external_shape, OfTwoModelsForOneFileTheOneThatWasNotEditedGivesWay) {
  for (const int numEdited : {0, 1, 2}) {
    const krOS::TestFolder folder;
    // Saves an assembly, reads it back and loads only its first part. Called for the wheel and the
    // car, it gives each its own model of bolt.tpf.
    const auto open = [&](const char16_t* name, std::initializer_list<const char16_t*> parts) {
      EXPECT_TRUE(save(*modelShowing(parts), folder.path(name)));
      const kr::Reference<model> m = readModel(folder.path(name));
      m->sceneGraph.getExternalShapes()[0]->loadExternalModel();
      return m;
    };
    // The bolt has to be on disk before open() loads it.
    ASSERT_TRUE(save(*modelShowing({}), folder.path(u"bolt.tpf")));
    const kr::Reference<model> wheel = open(u"wheel.tpf", {u"bolt.tpf"}),
                               car = open(u"car.tpf", {u"bolt.tpf", u"wheel.tpf"});
    const kr::Reference<external_shape> bolts[] = {wheel->sceneGraph.getExternalShapes()[0],
                                                   car->sceneGraph.getExternalShapes()[0]};
    // With 1 only the wheel's bolt is edited, with 2 also the car's.
    for (int i = 0; i < numEdited; ++i)
      bolts[i]->getModel()->style.createSurfaceMaterial(new label("new"));
    // The car's second part is the wheel, which brings its bolt along. associateNewModel() then
    // joins the parts, and two models for one path meet.
    car->sceneGraph.getExternalShapes()[1]->associateNewModel(wheel.get());
    // With no more than one edit a single bolt remains. With two both stay, and the saving is
    // refused with a message.
    EXPECT_EQ(bolts[0]->getModel() == bolts[1]->getModel(), numEdited < 2);
    const TestOutput output;
    EXPECT_EQ(saveWithParts(*car, folder.path(u"car.tpf")), numEdited < 2);
    EXPECT_EQ(output.has("both were edited"), numEdited == 2);
    // The comparison gives 0 or 1, which is also the number of materials expected: none without an
    // edit, one with a single edit, and none with two, as the file was not written over.
    EXPECT_EQ(readModel(folder.path(u"bolt.tpf"))->style.getNumMaterials(), numEdited == 1);
  }
}

TEST(external_shape, APartWithoutAFileGetsOne) {
  // The shape is loaded from old.tpf and then renamed to new.tpf, which does not exist. Each case
  // adds its own step before the saving.
  const struct {
    const char* what;
    std::function<void(external_shape&, const IString&)> act;
  } cases[] = {{"a new part", [](auto& shape, auto&) { shape.associateNewModel(new model); }},
               {"a part under a new name", [](auto&, auto&) {}},
               {"a part that was deleted", [](auto& shape, auto& folder) {
                  // Goes back to the old name and deletes that file, so the loaded model is all
                  // that is left of the part.
                  shape.setFilename(new label("old.tpf"));
                  krOS::fileDelete(folder + u"/old.tpf");
                }}};
  for (const auto& c : cases) {
    const krOS::TestFolder folder;
    ASSERT_TRUE(save(*modelShowing({}), folder.path(u"old.tpf")));
    const kr::Reference<model> top = modelShowing({u"old.tpf"});
    top->file.setFilename(folder.path(u"top.tpf"));
    const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
    ASSERT_TRUE(shape->loadExternalModel());
    shape->setFilename(new label("new.tpf"));
    c.act(*shape, folder.path());
    tpf_write_model writer(top.get(), folder.path(u"top.tpf"));
    writer.setSaveExternalModels(true);
    EXPECT_TRUE(writer.perform()) << c.what;
    // The name is taken from the shape, since the third case ends with old.tpf and the others with
    // new.tpf.
    EXPECT_TRUE(readModel(folder.path(shape->name().asWChar()))) << c.what;
  }
}

TEST(external_shape, APartWithoutAFileIsUpToDateWhereverItsAssemblyGoes) {
  const krOS::TestFolder folder, elsewhere;
  const kr::Reference<model> top = modelShowing({u"new.tpf"});
  top->file.setFilename(folder.path(u"top.tpf"));
  const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
  // The part has never been in a file, neither beside the assembly's present name nor in the
  // folder it is saved to.
  shape->associateNewModel(new model);
  ASSERT_TRUE(save(*top, elsewhere.path(u"top.tpf")));
  // A file that is missing is no change made by others, even when the assembly was saved to
  // another folder.
  EXPECT_FALSE(shape->isOutOfDate());
}

// It is one model. What is edited is saved, and stays with the next savings, also into a device or
// after the file was lost.
TEST(external_shape, APartThatIsShownTwiceIsEditedInBothPlaces) {
  // Every way of placing the files, with the edit made through the first shape or the second.
  for (const tpf_location strategy : {kInPlace, kSingleDirectory, kPackage})
    for (const int edited : {0, 1}) {
      const krOS::TestFolder folder, target;
      TestScene wheel;
      scene_point* const tyre = wheel.point();
      // Used again on the loaded models, where it has to reach the material "rubber" that is there
      // already: its colour is changed in place below.
      const auto colourOf = [](model& m) {
        return m.style.createSurfaceMaterial(new label("rubber"))->getDiffuse(true);
      };
      colourOf(*wheel.owner)->setColour(new rgb_channel(0, 0, 0));
      tyre->setSurfaceStyle(
          true, new surface_side_style(kr::Reference(wheel.owner->style.createLayeredShader(
                    wheel.owner->style.getSurfaceMaterial(0)))));
      wheel.setRoot(wheel.part(1, tyre));
      ASSERT_TRUE(save(*wheel.owner, folder.path(u"wheel.tpf")));
      // Two shapes name one file and have to share one model, so that an edit through either
      // appears in both.
      const kr::Reference<model> top = modelShowing({u"wheel.tpf", u"wheel.tpf"});
      top->file.setFilename(folder.path(u"top.tpf"));
      const auto shapes = top->sceneGraph.getExternalShapes();
      for (const auto& shape : shapes) ASSERT_TRUE(shape->loadExternalModel());
      colourOf(*shapes[edited]->getModel())->getColour()->setRGB(1, 0, 0);

      // In place the files stay in the folder they were read from; the other strategies write to a
      // second one.
      const IString path = strategy == kInPlace ? folder.path(u"top.tpf") : target.path(u"top.tpf");
      // Four savings: an ordinary one, one into a device, another ordinary one, and one after the
      // part's file was deleted.
      for (int saving = 0; saving < 4; ++saving) {
        const bool toDevice = saving == 1, wasLost = saving == 3;
        if (wasLost) krOS::fileDelete((strategy == kInPlace ? folder : target).path(u"wheel.tpf"));
        tpf_write_model writer(top.get(), toDevice ? IString(u"/dev/null") : path);
        if (!toDevice || strategy == kPackage) writer.setLocationStrategy(strategy);
        writer.setSaveExternalModels(true);
        ASSERT_TRUE(writer.perform());
        EXPECT_EQ(shapes[0]->getModel(), shapes[1]->getModel());
        // After each saving the part must count as saved, also when the output went to a device
        // and left no file behind.
        for (const auto& shape : shapes) EXPECT_FALSE(shape->isEdited() || shape->isOutOfDate());
      }
      // Read into new models, so the red of 1, which was saved as 0 at first, can come only from
      // disk.
      const kr::Reference<model> read = readModel(path);
      for (const auto& shape : read->sceneGraph.getExternalShapes()) {
        ASSERT_TRUE(shape->loadExternalModel());
        float red, green, blue;
        colourOf(*shape->getModel())->getColour()->getRGB(red, green, blue);
        EXPECT_EQ(red, 1) << "strategy " << strategy << ", shape " << edited;
      }
    }
}

// Each file names the pictures and parts from where it lies itself, also at the next savings.
TEST(external_shape, OneModelInThePlaceOfTwoPartsShowsTheSameInBoth) {
  // The model that replaces both parts comes from the place of the first, of the second, or from a
  // third folder.
  for (const char16_t* const home : {u"front/wheel.tpf", u"rear/wheel.tpf", u"new/wheel.tpf"}) {
    const krOS::TestFolder folder;
    for (const char16_t* const place : {u"front", u"rear", u"new"}) {
      const auto in = [&](const char16_t* name) { return folder.path(place) + u'/' + name; };
      krOS::Filename(folder.path(place)).makeDir();
      // The picture has the same name in each folder but another text, such as "GIF8 front", which
      // shows later where it was taken from.
      krOS::writeFile(in(u"wood.png"), "GIF8 " + std::string(IString(place).asUTF8()));
      const kr::Reference<model> bolt = modelShowing({}), wheel = modelShowing({u"bolt.tpf"});
      // The bolt's material is named after its folder for the same reason.
      bolt->style.createSurfaceMaterial(new label(place));
      addTexturedMaterial(*wheel, u"wood.png");
      ASSERT_TRUE(save(*bolt, in(u"bolt.tpf")) && save(*wheel, in(u"wheel.tpf")));
    }
    const IString path = folder.path(u"top.tpf");
    ASSERT_TRUE(save(*modelShowing({u"front/wheel.tpf", u"rear/wheel.tpf"}), path));
    // The wheel is read separately from the assembly, and its names start in its own folder.
    const kr::Reference<model> top = readModel(path), wheel = readModel(folder.path(home));
    wheel->sceneGraph.getExternalShapes()[0]->loadExternalModel();
    for (const auto& shape : top->sceneGraph.getExternalShapes())
      shape->associateNewModel(wheel.get());

    // For front/wheel.tpf this is "front", the folder whose picture and bolt both places have to
    // show.
    const IString wanted = krOS::Filename(IString(home)).dirname().getPath();
    for (int saving = 0; saving < 2; ++saving) {
      // A new edit before each saving, so that the wheel has to be written again and its names are
      // worked out a second time.
      wheel->style.createSurfaceMaterial(new label(label::append_("edit", saving)));
      ASSERT_TRUE(saveWithParts(*top, path));
      const kr::Reference<model> read = readModel(path);
      // The assembly still names two files, and the content of each must lead to the picture and
      // the bolt of `wanted`, wherever that file lies.
      for (const auto& shape : read->sceneGraph.getExternalShapes()) {
        ASSERT_TRUE(shape->loadExternalModel());
        model& saved = *shape->getModel();
        forEachFileChannel(saved, [&](auto& channel) {
          EXPECT_EQ(pictureOf(saved, channel), std::string("GIF8 ") + wanted.asUTF8());
        });
        const kr::Reference<external_shape> bolt = saved.sceneGraph.getExternalShapes()[0];
        ASSERT_TRUE(bolt->loadExternalModel());
        EXPECT_TRUE(bolt->getModel()->style.getSurfaceMaterial(wanted));
      }
    }
  }
}

TEST(external_shape, AModelThatIsPutIntoAPackageBringsItsPictures) {
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"oak.png"), "GIF8 oak");
  const kr::Reference<model> wheel = new model, top = modelShowing({u"wheel.tpf"});
  addTexturedMaterial(*wheel, u"oak.png");
  top->file.setFilename(folder.path(u"top.tpf"));
  const IString package = folder.path(u"package");
  ASSERT_TRUE(save(*wheel, folder.path(u"wheel.tpf")) && save(*top, package, kPackage));
  // The package exists already when the part is replaced by a model that lies outside it, so its
  // picture has to be fetched by the second saving.
  top->sceneGraph.getExternalShapes()[0]->associateNewModel(wheel.get());
  ASSERT_TRUE(save(*top, package, kPackage));
  // Read from the package alone: the picture's text shows that the copy names a picture it can
  // reach.
  const kr::Reference<model> read = readModel(package);
  const kr::Reference<external_shape> shape = read->sceneGraph.getExternalShapes()[0];
  ASSERT_TRUE(shape->loadExternalModel());
  forEachFileChannel(*shape->getModel(), [&](auto& channel) {
    EXPECT_EQ(pictureOf(*shape->getModel(), channel), "GIF8 oak");
  });
}

TEST(external_shape, APartThatIsShownByItsNameAndByALinkIsOne) {
  // The edit is made through the file's own name first, and through the link in the second round.
  for (const int edited : {0, 1}) {
    const krOS::TestFolder folder;
    ASSERT_TRUE(save(*modelShowing({}), folder.path(u"wheel.tpf")));
    ASSERT_EQ(symlink("wheel.tpf", folder.path(u"latest.tpf").asUTF8()), 0);
    // Two names for one file on disk, which have to end up as one part.
    const kr::Reference<model> top = modelShowing({u"wheel.tpf", u"latest.tpf"});
    top->file.setFilename(folder.path(u"top.tpf"));
    const auto shapes = top->sceneGraph.getExternalShapes();
    for (const auto& shape : shapes) ASSERT_TRUE(shape->loadExternalModel());
    shapes[edited]->getModel()->style.createSurfaceMaterial(new label("new"));
    shapes[edited]->getModel()->announceAppearanceChange();
    for (int saving = 0; saving < 3; ++saving) {
      // Deleting the target leaves a link that leads nowhere. The third saving has to write the
      // part again from memory.
      if (saving == 2) krOS::fileDelete(folder.path(u"wheel.tpf"));  // it comes back
      tpf_write_model writer(top.get(), folder.path(u"top.tpf"));
      writer.setSaveExternalModels(true);
      ASSERT_TRUE(writer.perform());
    }
    // The shape keeps the link's name; the edit is looked for in the file behind it.
    EXPECT_EQ(shapes[1]->name(), u"latest.tpf");
    EXPECT_TRUE(readModel(folder.path(u"wheel.tpf"))->style.getSurfaceMaterial(u"new")) << edited;
  }
}

TEST(external_shape, TheLatestModelThatShowsAPartIsItsParent) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({}), folder.path(u"part.tpf")));
  kr::Reference<model> models[3];
  // The shapes are held apart from their models, so that either can be let go first.
  kr::vector<kr::Reference<external_shape>> shapes[3];
  for (int i = 0; i < 3; ++i) {
    models[i] = modelShowing({u"part.tpf", u"part.tpf"});
    models[i]->file.setFilename(folder.path(u"top.tpf"));
    shapes[i] = models[i]->sceneGraph.getExternalShapes();
  }
  ASSERT_TRUE(shapes[0][0]->loadExternalModel());
  const kr::Reference<model> part = shapes[0][0]->getModel();
  const auto parent = [&] { return part->getModelParent(); };
  EXPECT_EQ(parent(), models[0]);
  // The part is given to the second assembly and then twice to the third, which makes the third
  // the latest.
  for (external_shape* const shape : {shapes[1][0].get(), shapes[2][0].get(), shapes[2][1].get()})
    shape->associateNewModel(part.get());
  EXPECT_EQ(parent(), models[2]);
  // Just the third assembly and its part: the part counts once although two shapes show it, and
  // the earlier assemblies are not included.
  EXPECT_EQ(part->getAssemblySize(), 2);
  shapes[2][1]->releaseExternalModel();
  // One of its two shapes has let go, and the other still holds the place.
  EXPECT_EQ(parent(), models[2]);
  models[2].reset();  // though its shapes stay
  // With the latest assembly gone, the one before it becomes the parent.
  EXPECT_EQ(parent(), models[1]);
  // The file is still in the folder, but a shape whose owner is gone no longer gets there by a
  // relative name.
  EXPECT_FALSE(shapes[2][0]->fileExists());

  const kr::Reference<external_shape> back = new external_shape(part.get(), nullptr);
  back->associateNewModel(models[1].get());  // which closes a ring
  // The part now shows the assembly that shows it. The way up to the root has to end nevertheless,
  // and this assembly remains its own root.
  EXPECT_EQ(models[1]->getRootModel(), models[1]);
  shapes[1][0]->releaseExternalModel();
  EXPECT_EQ(parent(), models[0]);
  shapes[0].clear();
  models[0].reset();
  EXPECT_EQ(parent(), nullptr);
  // Nobody shows the part any more, and it is an assembly of one.
  EXPECT_EQ(part->getAssemblySize(), 1);
}

// As it was written before each one named its model.
TEST(external_shape, WithoutAnOwnerInItsPacketItBelongsToTheFilesModel) {
  const krOS::TestFolder folder;
  // An empty file is enough, as the test asks only whether it exists.
  krOS::writeFile(folder.path(u"part.tpf"), "");
  const kr::Reference<model> owner = new model;
  owner->file.setFilename(folder.path(u"top.tpf"));
  const kr::Reference<label> name = new label("part.tpf");
  const kr::Reference<external_shape> shape = new external_shape(nullptr);
  TestPackets packets;
  // The packet ends after the name: it has no chunk that states an owner.
  packets.write([&](tpf_write_interface& out) {
    emptySubPacket(out);
    const sub_packet group(out);
    out.writePart(name.get());
  });
  packets.read([&](tpf_read_interface& in) {
    // This model has to step in as the owner.
    in.setModel(owner);
    shape->readDataFromTPF(in);
  });
  // "part.tpf" is found only if it is resolved from the folder of top.tpf, that is, if the shape
  // took the reader's model.
  EXPECT_TRUE(shape->fileExists());
}

TEST(external_shape, SearchesForAMissingFile) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({}), folder.path(u"part.tpf")));
  // A full path from another system, with backslashes, of which only the last part can match here.
  const kr::Reference<model> owner = modelShowing({u"C:\\former\\part.tpf"});
  const kr::Reference<external_shape> shape = owner->sceneGraph.getExternalShapes()[0];
  // Without a search folder nothing is found, and the name stays as it was for the next try.
  EXPECT_FALSE(shape->loadExternalModel());
  owner->file.addSearchPath(folder.path());
  EXPECT_TRUE(shape->loadExternalModel());
  // The shape now carries the full path of the file that was found.
  EXPECT_EQ(shape->name(), folder.path(u"part.tpf"));
}

// Its files lie beside it, not beside the link, and it is saved over its own file.
TEST(external_shape, APartAboveALinkedFolderIsAtHomeWhereItLies) {
  const krOS::TestFolder folder, elsewhere;
  krOS::Filename(folder.path(u"sub")).makeDir();
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  const kr::Reference<model> part = new model;
  addTexturedMaterial(*part, u"wood.png");
  ASSERT_TRUE(save(*part, folder.path(u"part.tpf")));
  ASSERT_TRUE(save(*modelShowing({u"../part.tpf"}), folder.path(u"sub/top.tpf")));
  // elsewhere/link leads to folder/sub, so the part named "../part.tpf" lies in `folder`.
  // Shortening link/../part.tpf as text would lead to `elsewhere` instead.
  ASSERT_EQ(symlink(folder.path(u"sub").asUTF8(), elsewhere.path(u"link").asUTF8()), 0);

  const kr::Reference<model> top = readModel(elsewhere.path(u"link/top.tpf"));
  top->sceneGraph.required(false);
  const auto shapes = top->sceneGraph.getExternalShapes();
  ASSERT_TRUE(shapes.size() == 1 && shapes[0]->loadExternalModel());
  model& shown = *shapes[0]->getModel();
  // The picture lies beside the part's real file, and is found only if the part knows that folder
  // as its home.
  forEachFileChannel(shown, [&](auto& c) { EXPECT_EQ(pictureOf(shown, c), "GIF8 oak"); });

  tpf_write_model writer(top.get(), elsewhere.path(u"link/top.tpf"));
  writer.setSaveExternalModels(true);
  ASSERT_TRUE(writer.perform());
  // The part was not written next to the link, and its relative name is unchanged.
  EXPECT_FALSE(krOS::doesFileExist(elsewhere.path(u"part.tpf")));
  EXPECT_EQ(shapes[0]->name(), u"../part.tpf");
  // The same rule for a target: link is followed first, then "..", which leads to `folder`.
  ASSERT_TRUE(save(*top, elsewhere.path(u"link/../copy.tpf")));
  EXPECT_TRUE(krOS::doesFileExist(folder.path(u"copy.tpf")));
}

TEST(external_shape, AChainOfModelsIsLoadedAndWalkedOnlySoDeep) {
  const krOS::TestFolder folder;
  const auto nameOf = [](int i) { return label::append_("link", i); };
  // Link 0 names link 1 and so on, 103 files in a row, which is more than may be loaded below one
  // another.
  for (int i = 0; i < 103; ++i) {
    const kr::Reference<model> link = new model;
    FixedTree::giveTo(*link, [&](FixedTree& tree) {
      scene_node* node = tree->newExternalModel(
          tree.thing(), new external_shape(link.get(), new label(nameOf(i + 1))));
      // One node for the external model and 49 transforms above it make 50 nodes in each file.
      for (int level = 1; level < 50; ++level) node = tree->newNodeTransform(tree.thing(), node);
      return node;
    });
    ASSERT_TRUE(save(*link, folder.path(nameOf(i))));
  }
  const kr::Reference<model> top = readModel(folder.path(nameOf(0)));
  const TestOutput output;
  EXPECT_FALSE(top->unload.loadEverything());
  int numModels = 0, numNodes = 0;
  forEachLoadedModel(*top, [&](model&) { ++numModels; });
  forEachNode(top->sceneGraph.getGraph(), node_range::kWithExternalModels,
              [&](scene_node&) { ++numNodes; });
  // The top model and 100 levels below it.
  EXPECT_EQ(numModels, 101);
  // The walk over nodes ends much earlier than the loading: 1050 nodes at 50 a model are 21
  // models.
  EXPECT_EQ(numNodes, 1050);
}

TEST(external_shape, AnAssemblyLoadsOnlySoManyModels) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({}), folder.path(u"part.tpf")));
  kr::vector<kr::Reference<model>> models = {new model};
  // The root counts too, so this fills the assembly to 100,000 models without reading a file.
  while (models.size() < 100'000) {
    models.append(new model);
    models.back()->setModelParent(models[0].get());
  }
  const auto loadOneMore = [&] {
    // Asked for by a member and not by the root, so the limit has to be counted over the whole
    // assembly.
    return model_registry::getInstance().readModel(models[1].get(), folder.path(u"part.tpf"));
  };
  const TestOutput output;
  EXPECT_FALSE(loadOneMore());
  // Drops the last model, which makes room for exactly one.
  models.eraseBack();
  EXPECT_TRUE(loadOneMore());
}

TEST(external_shape, ModelsThatShowEachOtherAreLoadedOnce) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({u"b.tpf"}), folder.path(u"a.tpf")));
  // b shows a, which shows b, and also itself: a ring of two and one of one.
  ASSERT_TRUE(save(*modelShowing({u"a.tpf", u"b.tpf"}), folder.path(u"b.tpf")));
  const kr::Reference<model> a = readModel(folder.path(u"a.tpf"));
  const TestOutput output;
  EXPECT_TRUE(a->product.modelReferencesExternalModels());
  // b is loaded, but the shapes that lead back into the ring are refused, and so not everything
  // counts as loaded.
  EXPECT_FALSE(a->unload.loadEverything());
  EXPECT_TRUE(output.has("Loaded external model: b.tpf\n") && output.has("Failed to load model"));
  // A ring does not keep the assembly from being saved as a package, and it is still a ring when
  // read from there.
  EXPECT_TRUE(save(*a, folder.path(u"package"), kPackage));
  EXPECT_FALSE(readModel(folder.path(u"package"))->unload.loadEverything());
}

}  // namespace
}  // namespace krModelDefn
