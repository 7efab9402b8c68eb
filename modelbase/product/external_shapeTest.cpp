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

void setTime(const IString& path, int seconds, int nanoseconds = 0) {
  const timespec times[] = {{seconds, nanoseconds}, {seconds, nanoseconds}};
  utimensat(AT_FDCWD, path.asMultibyte(), times, 0);
}

TEST(external_shape, FollowsItsFile) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"part.tpf");
  ASSERT_TRUE(save(*modelShowing({}), path));
  const kr::Reference<model> owner = modelShowing({u"part.tpf"});
  owner->file.setFilename(folder.path(u"top.tpf"));
  const kr::Reference<external_shape> shape = owner->sceneGraph.getExternalShapes()[0];
  ASSERT_TRUE(shape->loadExternalModel());
  const kr::Reference<model> first = shape->getModel();
  EXPECT_EQ(first->getRootModel(), owner.get());
  EXPECT_FALSE(shape->isOutOfDate());

  setTime(path, 1000);
  ASSERT_TRUE(shape->isOutOfDate() && shape->refreshModel());
  EXPECT_NE(shape->getModel(), first.get());
  EXPECT_FALSE(first->sceneGraph.getGraph()->graphModified.isConnected());

  model* const second = shape->getModel();
  krOS::writeFile(path, "broken");
  EXPECT_FALSE(shape->refreshModel());
  EXPECT_EQ(shape->associateNewModel(second), second);
  EXPECT_TRUE(shape->getModel()->sceneGraph.required(false));
}

// A colleague has saved the part meanwhile, or the name leads to another project's part now.
TEST(external_shape, OnlyTheFileThatWasLoadedIsWrittenOver) {
  for (const bool isRenewed : {true, false}) {
    const krOS::TestFolder folder;
    krOS::Filename(folder.path(u"bus")).makeDir();
    for (const char16_t* const name : {u"wheel.tpf", u"bus/wheel.tpf"}) {
      ASSERT_TRUE(save(*modelShowing({}), folder.path(name)));
      setTime(folder.path(name), 1000);
    }
    const kr::Reference<model> top = modelShowing({u"wheel.tpf"});
    ASSERT_TRUE(save(*top, folder.path(u"top.tpf")));
    const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
    ASSERT_TRUE(shape->loadExternalModel());
    if (isRenewed)
      setTime(folder.path(u"wheel.tpf"), 1000, 1);
    else
      top->file.setFilename(folder.path(u"bus/top.tpf"));
    const IString path = top->file.getModelLocation();
    const std::string before = krOS::readFile(path);

    const auto saveWithParts = [&] {
      tpf_write_model writer(top.get(), path);
      writer.setSaveExternalModels(true);
      return writer.perform();
    };
    const TestOutput output;
    EXPECT_FALSE(saveWithParts());
    EXPECT_TRUE(output.has("wheel.tpf"));
    EXPECT_EQ(krOS::readFile(path), before);
    for (const char16_t* const name : {u"wheel.tpf", u"bus/wheel.tpf"}) {
      krOS::FileStatus status;
      krOS::File::query(folder.path(name), status);
      EXPECT_EQ(status.getLastModifiedDate(), 1000);
    }
    EXPECT_TRUE(save(*top, path));
    EXPECT_TRUE(shape->refreshModel() && saveWithParts());
  }
}

TEST(external_shape, APartWithoutAFileGetsOne) {
  const struct {
    const char* what;
    std::function<void(external_shape&, const IString&)> act;
  } cases[] = {{"a new part", [](auto& shape, auto&) { shape.associateNewModel(new model); }},
               {"a part under a new name", [](auto&, auto&) {}},
               {"a part that was deleted", [](auto& shape, auto& folder) {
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
    EXPECT_TRUE(readModel(folder.path(shape->name().asWChar()))) << c.what;
  }
}

TEST(external_shape, APartWithoutAFileIsUpToDateWhereverItsAssemblyGoes) {
  const krOS::TestFolder folder, elsewhere;
  const kr::Reference<model> top = modelShowing({u"new.tpf"});
  top->file.setFilename(folder.path(u"top.tpf"));
  const kr::Reference<external_shape> shape = top->sceneGraph.getExternalShapes()[0];
  shape->associateNewModel(new model);
  ASSERT_TRUE(save(*top, elsewhere.path(u"top.tpf")));
  EXPECT_FALSE(shape->isOutOfDate());
}

// Each shape loads a model of its own. The file gets the edited one, here or elsewhere, and keeps
// it with the next savings, also into a device or after it was lost. The other one is out of date
// then.
TEST(external_shape, OfAPartThatIsShownTwiceTheEditedOneIsSaved) {
  for (const tpf_location strategy : {kInPlace, kSingleDirectory, kPackage})
    for (const int edited : {0, 1}) {
      const krOS::TestFolder folder, target;
      TestScene wheel;
      scene_point* const tyre = wheel.point();
      const auto colourOf = [](model& m) {
        return m.style.createSurfaceMaterial(new label("rubber"))->getDiffuse(true);
      };
      colourOf(*wheel.owner)->setColour(new rgb_channel(0, 0, 0));
      tyre->setSurfaceStyle(
          true, new surface_side_style(kr::Reference(wheel.owner->style.createLayeredShader(
                    wheel.owner->style.getSurfaceMaterial(0)))));
      wheel.setRoot(wheel.part(1, tyre));
      ASSERT_TRUE(save(*wheel.owner, folder.path(u"wheel.tpf")));
      const kr::Reference<model> top = modelShowing({u"wheel.tpf", u"wheel.tpf"});
      top->file.setFilename(folder.path(u"top.tpf"));
      const auto shapes = top->sceneGraph.getExternalShapes();
      for (const auto& shape : shapes) ASSERT_TRUE(shape->loadExternalModel());
      colourOf(*shapes[edited]->getModel())->getColour()->setRGB(1, 0, 0);

      const IString path = strategy == kInPlace ? folder.path(u"top.tpf") : target.path(u"top.tpf");
      for (int saving = 0; saving < 4; ++saving) {
        const bool toDevice = saving == 1, wasLost = saving == 3;
        if (wasLost) krOS::fileDelete((strategy == kInPlace ? folder : target).path(u"wheel.tpf"));
        tpf_write_model writer(top.get(), toDevice ? IString(u"/dev/null") : path);
        if (!toDevice || strategy == kPackage) writer.setLocationStrategy(strategy);
        writer.setSaveExternalModels(true);
        ASSERT_TRUE(writer.perform());
        for (int i = 0; i < 2; ++i) {
          EXPECT_FALSE(shapes[i]->isEdited());
          EXPECT_EQ(shapes[i]->isOutOfDate(), i != edited);
        }
      }
      const kr::Reference<model> read = readModel(path);
      for (const auto& shape : read->sceneGraph.getExternalShapes()) {
        ASSERT_TRUE(shape->loadExternalModel());
        float red, green, blue;
        colourOf(*shape->getModel())->getColour()->getRGB(red, green, blue);
        EXPECT_EQ(red, 1) << "strategy " << strategy << ", shape " << edited;
      }
    }
}

TEST(external_shape, APartThatIsShownByItsNameAndByALinkIsOne) {
  for (const int edited : {0, 1}) {
    const krOS::TestFolder folder;
    ASSERT_TRUE(save(*modelShowing({}), folder.path(u"wheel.tpf")));
    ASSERT_EQ(symlink("wheel.tpf", folder.path(u"latest.tpf").asUTF8()), 0);
    const kr::Reference<model> top = modelShowing({u"wheel.tpf", u"latest.tpf"});
    top->file.setFilename(folder.path(u"top.tpf"));
    const auto shapes = top->sceneGraph.getExternalShapes();
    for (const auto& shape : shapes) ASSERT_TRUE(shape->loadExternalModel());
    shapes[edited]->getModel()->style.createSurfaceMaterial(new label("new"));
    shapes[edited]->getModel()->announceAppearanceChange();
    for (int saving = 0; saving < 3; ++saving) {
      if (saving == 2) krOS::fileDelete(folder.path(u"wheel.tpf"));  // it comes back
      tpf_write_model writer(top.get(), folder.path(u"top.tpf"));
      writer.setSaveExternalModels(true);
      ASSERT_TRUE(writer.perform());
    }
    EXPECT_EQ(shapes[1]->name(), u"latest.tpf");
    EXPECT_TRUE(readModel(folder.path(u"wheel.tpf"))->style.getSurfaceMaterial(u"new")) << edited;
  }
}

TEST(external_shape, TheLatestModelThatShowsAPartIsItsParent) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({}), folder.path(u"part.tpf")));
  kr::Reference<model> models[3];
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
  for (external_shape* const shape : {shapes[1][0].get(), shapes[2][0].get(), shapes[2][1].get()})
    shape->associateNewModel(part.get());
  EXPECT_EQ(parent(), models[2]);
  EXPECT_EQ(part->getAssemblySize(), 2);
  shapes[2][1]->releaseExternalModel();
  EXPECT_EQ(parent(), models[2]);
  models[2].reset();  // though its shapes stay
  EXPECT_EQ(parent(), models[1]);
  EXPECT_FALSE(shapes[2][0]->fileExists());

  const kr::Reference<external_shape> back = new external_shape(part.get(), nullptr);
  back->associateNewModel(models[1].get());  // which closes a ring
  EXPECT_EQ(models[1]->getRootModel(), models[1]);
  shapes[1][0]->releaseExternalModel();
  EXPECT_EQ(parent(), models[0]);
  shapes[0].clear();
  models[0].reset();
  EXPECT_EQ(parent(), nullptr);
  EXPECT_EQ(part->getAssemblySize(), 1);
}

// As it was written before each one named its model.
TEST(external_shape, WithoutAnOwnerInItsPacketItBelongsToTheFilesModel) {
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"part.tpf"), "");
  const kr::Reference<model> owner = new model;
  owner->file.setFilename(folder.path(u"top.tpf"));
  const kr::Reference<label> name = new label("part.tpf");
  const kr::Reference<external_shape> shape = new external_shape(nullptr);
  TestPackets packets;
  packets.write([&](tpf_write_interface& out) {
    emptySubPacket(out);
    const sub_packet group(out);
    out.writePart(name.get());
  });
  packets.read([&](tpf_read_interface& in) {
    in.setModel(owner);
    shape->readDataFromTPF(in);
  });
  EXPECT_TRUE(shape->fileExists());
}

TEST(external_shape, SearchesForAMissingFile) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({}), folder.path(u"part.tpf")));
  const kr::Reference<model> owner = modelShowing({u"C:\\former\\part.tpf"});
  const kr::Reference<external_shape> shape = owner->sceneGraph.getExternalShapes()[0];
  EXPECT_FALSE(shape->loadExternalModel());
  owner->file.addSearchPath(folder.path());
  EXPECT_TRUE(shape->loadExternalModel());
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
  ASSERT_EQ(symlink(folder.path(u"sub").asUTF8(), elsewhere.path(u"link").asUTF8()), 0);

  const kr::Reference<model> top = readModel(elsewhere.path(u"link/top.tpf"));
  top->sceneGraph.required(false);
  const auto shapes = top->sceneGraph.getExternalShapes();
  ASSERT_TRUE(shapes.size() == 1 && shapes[0]->loadExternalModel());
  model& shown = *shapes[0]->getModel();
  forEachFileChannel(shown, [&](auto& c) { EXPECT_EQ(pictureOf(shown, c), "GIF8 oak"); });

  tpf_write_model writer(top.get(), elsewhere.path(u"link/top.tpf"));
  writer.setSaveExternalModels(true);
  ASSERT_TRUE(writer.perform());
  EXPECT_FALSE(krOS::doesFileExist(elsewhere.path(u"part.tpf")));
  EXPECT_EQ(shapes[0]->name(), u"../part.tpf");
  ASSERT_TRUE(save(*top, elsewhere.path(u"link/../copy.tpf")));
  EXPECT_TRUE(krOS::doesFileExist(folder.path(u"copy.tpf")));
}

TEST(external_shape, AChainOfModelsIsLoadedAndWalkedOnlySoDeep) {
  const krOS::TestFolder folder;
  const auto nameOf = [](int i) { return label::append_("link", i); };
  for (int i = 0; i < 103; ++i) {
    const kr::Reference<model> link = new model;
    FixedTree::giveTo(*link, [&](FixedTree& tree) {
      scene_node* node = tree->newExternalModel(
          tree.thing(), new external_shape(link.get(), new label(nameOf(i + 1))));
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
  EXPECT_EQ(numModels, 101);
  EXPECT_EQ(numNodes, 1050);
}

TEST(external_shape, AnAssemblyLoadsOnlySoManyModels) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({}), folder.path(u"part.tpf")));
  kr::vector<kr::Reference<model>> models = {new model};
  while (models.size() < 100'000) {
    models.append(new model);
    models.back()->setModelParent(models[0].get());
  }
  const auto loadOneMore = [&] {
    return model_registry::getInstance().readModel(models[1].get(), folder.path(u"part.tpf"));
  };
  const TestOutput output;
  EXPECT_FALSE(loadOneMore());
  models.eraseBack();
  EXPECT_TRUE(loadOneMore());
}

TEST(external_shape, ModelsThatShowEachOtherAreLoadedOnce) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*modelShowing({u"b.tpf"}), folder.path(u"a.tpf")));
  ASSERT_TRUE(save(*modelShowing({u"a.tpf", u"b.tpf"}), folder.path(u"b.tpf")));
  const kr::Reference<model> a = readModel(folder.path(u"a.tpf"));
  const TestOutput output;
  EXPECT_TRUE(a->product.modelReferencesExternalModels());
  EXPECT_FALSE(a->unload.loadEverything());
  EXPECT_TRUE(output.has("Loaded external model: b.tpf\n") && output.has("Failed to load model"));
  EXPECT_TRUE(save(*a, folder.path(u"package"), kPackage));
  EXPECT_FALSE(readModel(folder.path(u"package"))->unload.loadEverything());
}

}  // namespace
}  // namespace krModelDefn
