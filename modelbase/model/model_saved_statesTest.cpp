/*
 * Checks how a model's edit number decides whether its file may be overwritten. Several readers
 * open the same room, each with a loaded lamp of its own, edit that lamp and save it along with
 * the room. The result of the save, and whether the lamp's shape says that it is out of date, show
 * if an edit by somebody else was noticed. Each test makes its own Room, so that none sees the
 * files of another. The last test holds the number of a fixed model against a constant.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <functional>

#include "modelbase/model/SampleModel.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/stitch/TestFits.h"

namespace krModelDefn {
namespace {

using krOS::TestFolder;
using krString::IString;

// Two hosts have a room open, with a lamp that lies in a file of its own.
class Room {
 public:
  explicit Room(bool isUnloaded = false) {
    krOS::writeFile(m_folder.path(u"wood.png"), "GIF8 oak");
    const kr::Reference<model> lamp = new model;
    sample::addMaterials(*lamp, true);
    FixedTree::giveTo(*lamp, [](FixedTree& tree) {
      // kEdits looks up a light, a mesh and a surface by type, and nodeOf() dereferences what it
      // finds, so the group has to hold one of each.
      auto* const group = tree->newNodeGroup(tree.thing());
      for (scene_node* const node :
           {static_cast<scene_node*>(squareAt(tree, 0)), sample::newMeshNode(tree)})
        group->addItem(node);
      sample::addLights(tree, group);
      tree.getModel()->sceneGraph.getGraph()->createLayer(new label("body"), nullptr, true, 1);
      return static_cast<scene_node*>(group);
    });
    if (isUnloaded) {
      lamp->unload.open();
      EXPECT_TRUE(lamp->lod.createLevel(levelNamed(*lamp, "view")));
    }
    EXPECT_TRUE(save(*lamp, lampFile()));
    EXPECT_TRUE(save(*modelShowing({u"lamp.tpf"}), m_folder.path(u"room.tpf")));
  }

  IString lampFile() const { return m_folder.path(u"lamp.tpf"); }
  // Each call reads the room anew and loads its lamp at once. So lampIn() has a model to
  // dereference, and what a test does to the lamp's file comes after the loading.
  kr::Reference<model> open() const {
    const kr::Reference<model> room = readModel(m_folder.path(u"room.tpf"));
    EXPECT_TRUE(shapeOf(*room).loadExternalModel());
    return room;
  }
  bool saveWithLamp(model& room) const {
    tpf_write_model writer(&room, m_folder.path(u"room.tpf"));
    writer.setSaveExternalModels(true);
    return writer.perform();
  }

  static external_shape& shapeOf(model& room) { return *room.sceneGraph.getExternalShapes()[0]; }
  static model& lampIn(model& room) { return *shapeOf(room).getModel(); }

 private:
  const TestFolder m_folder;
};

// A visit can't end the walk, so the first match is kept while the rest goes by. The model must
// have a T, as the result is dereferenced unasked.
template <class T>
T& nodeOf(model& m) {
  T* found = nullptr;
  forEachNode(m.sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
    if (!found) found = dynamic_cast<T*>(&node);
  });
  return *found;
}

surface_material& paintOf(model& m) { return *m.style.getSurfaceMaterial(u"paint"); }

// The caller gets the mesh itself, not a copy. Writing to its raw vertices changes the model, so
// the number has to tell what no signal does.
krGeom::CompactMesh& meshOf(scene_node& node) {
  return *node.getEntity()
              ->getEntityLOD()
              ->getMeshLevels()
              ->getDetail(0)
              ->getMeshData()
              ->getMesh(0)
              ->getMesh();
}

// Sets the times of access and modification to whole seconds since 1970 and leaves the contents
// alone. A failed assertion ends only this function, not the test that calls it.
void setTime(const IString& path, int seconds) {
  const timespec times[] = {{seconds, 0}, {seconds, 0}};
  ASSERT_EQ(utimensat(AT_FDCWD, path.asUTF8(), times, 0), 0);
}

// Most of them send no change.
const struct {
  const char* what;
  // Runs on lamps of two different rooms, so it must keep nothing from one call to the next.
  std::function<void(model&)> make;
} kEdits[] = {
    {"a dimmed light", [](model& m) { nodeOf<scene_light>(m).get()->setIntensity(0.3); }},
    {"another asset", [](model& m) { paintOf(m).setAsset(nullptr); }},
    {"a value of an asset",
     [](model& m) {
       // The cast below is unchecked: the sample's paint has to hold a Nacrene asset.
       const auto held = paintOf(m).getAsset();
       auto& asset =
           *static_cast<NacreneExt::NacreneAssetInstance*>(held.get())->getAssetInstance();
       for (const auto& property : asset.properties()) {
         // Null for a property that is no scalar, which is passed over. All scalar ones get the
         // same value.
         auto* const value = property->valueAs<NacreneExt::assets::IScalarValue>();
         if (value) value->set(0.123, 0);
       }
     }},
    {"a first transparency", [](model& m) { paintOf(m).getTransparency(true); }},
    {"an embedded picture",
     [](model& m) {
       auto& bumps = static_cast<file_texture_colour_channel&>(
           *m.style.getSurfaceMaterial(u"material_0")->getBumpMap());
       bumps.setFileTexture(newFileTexture("GIF8 new"));
     }},
    {"a layer",
     [](model& m) { m.sceneGraph.getGraph()->createLayer(new label("new"), nullptr, true, 2); }},
    {"a moved vertex", [](model& m) { meshOf(nodeOf<scene_mesh>(m)).getVerticesRaw()[0] = 9; }},
    {"settings of a level to come", [](model& m) { levelNamed(m, "new"); }},
    {"a mesh in place of the one of a fit",
     [](model& m) { addSquare(&nodeOf<scene_surface>(m), "own", 3); }},
};

// Each edit is tried on both sides: saved first, it must make the file look changed to others, and
// made last, it must be enough to have the save refused.
TEST(model_saved_states, NoEditOfAPartIsLostWhenOthersSaveItToo) {
  for (const auto& edit : kEdits) {
    SCOPED_TRACE(edit.what);
    const Room files;
    const auto ours = files.open(), theirs = files.open(), viewed = files.open();

    // This rewrites the lamp with one more level of detail, which is no edit. So ours must neither
    // seem out of date nor be kept from saving.
    ASSERT_TRUE(viewed->lod.createLevel(levelNamed(*viewed, "view")) &&
                files.saveWithLamp(*viewed));
    EXPECT_FALSE(Room::shapeOf(*ours).isOutOfDate());
    edit.make(Room::lampIn(*ours));
    ASSERT_TRUE(files.saveWithLamp(*ours));
    EXPECT_TRUE(Room::shapeOf(*theirs).isOutOfDate());

    Room::lampIn(*theirs).style.createSurfaceMaterial(new label("theirs"));
    // Taken after ours was saved, so that the comparison shows that a refused save leaves every
    // byte of it.
    const std::string saved = krOS::readFile(files.lampFile());
    EXPECT_FALSE(files.saveWithLamp(*theirs));
    EXPECT_EQ(krOS::readFile(files.lampFile()), saved);

    // The other way round.
    const Room others;
    const auto late = others.open(), early = others.open();
    Room::lampIn(*early).style.createSurfaceMaterial(new label("theirs"));
    ASSERT_TRUE(others.saveWithLamp(*early));
    edit.make(Room::lampIn(*late));
    // True would mean that the edit went unnoticed and was silently left out, since the file
    // already holds the other one.
    EXPECT_FALSE(others.saveWithLamp(*late));
  }
}

TEST(model_saved_states, WhoeverMakesTheSameEditIsNotInTheWay) {
  const Room files;
  const auto ours = files.open(), theirs = files.open();
  // The second room meets a file that has changed since it was opened. The number there equals
  // that of its own edit, though, so it may save.
  for (model* const room : {ours.get(), theirs.get()}) {
    paintOf(Room::lampIn(*room)).getDiffuse(true)->getColour()->setRGB(0, 0, 1);
    EXPECT_TRUE(files.saveWithLamp(*room));
    EXPECT_FALSE(Room::shapeOf(*room).isOutOfDate());
  }
}

TEST(model_saved_states, AnotherTimeIsNoChangeAlsoOfUnloadedData) {
  const Room files(true);
  const auto room = files.open();
  setTime(files.lampFile(), 1'000'000'000);
  EXPECT_FALSE(Room::shapeOf(*room).isOutOfDate());
  Room::lampIn(*room).style.createSurfaceMaterial(new label("ours"));
  EXPECT_TRUE(files.saveWithLamp(*room));
  // Reading the room again shows that the edit got into the file, and not only that the save
  // reported success.
  EXPECT_TRUE(Room::lampIn(*files.open()).style.getSurfaceMaterial(u"ours"));
}

TEST(model_saved_states, APartThatCannotBeReadForAMomentCanBeSavedAfterIt) {
  const Room files;
  const auto room = files.open();
  Room::lampIn(*room).style.createSurfaceMaterial(new label("ours"));
  // With the old time the version would equal the noted one, and the lamp would pass as unchanged
  // without being read.
  setTime(files.lampFile(), 1'000'000'000);
  {
    // The lamp can't be opened now, so its number is unknown and it counts as changed. That answer
    // must not be kept, as the same question gets another one after this block.
    const krOS::OpenFileLimit noFreeDescriptor(0);
    EXPECT_TRUE(Room::shapeOf(*room).isOutOfDate());
  }
  EXPECT_FALSE(Room::shapeOf(*room).isOutOfDate());
  EXPECT_TRUE(files.saveWithLamp(*room));
}

// As those of earlier versions, or of later ones that count otherwise.
TEST(model_saved_states, AFileThatDoesNotTellItsEditsGetsThemCounted) {
  const Room files;
  // Saves the lamp as text and turns the way of counting, which stands before the number, into 0,
  // so that the reader takes the number as unknown. With 57 edits, " 2 57 " becomes " 0 57 ".
  const auto forgetEdits = [&] {
    const TestVariable asText("TOVRA_TPF_ASCII", "1");
    const kr::Reference<model> lamp = readModel(files.lampFile());
    ASSERT_TRUE(save(*lamp, files.lampFile()));
    std::string text = krOS::readFile(files.lampFile());
    // Signed, as in writeDataToTPF(): a number with its highest bit set stands in the text with a
    // minus.
    const auto edits = static_cast<std::int64_t>(lamp->savedStates.getState().edits);
    const std::size_t number = text.find(" 2 " + std::to_string(edits) + ' ');
    ASSERT_NE(number, text.npos);
    text[number + 1] = '0';
    krOS::writeFile(files.lampFile(), text);
  };
  forgetEdits();
  const auto ours = files.open(), theirs = files.open();
  // The file is written and dated anew without an edit. Its number has to be counted again, and
  // must come out as it did when ours was read.
  forgetEdits();
  setTime(files.lampFile(), 1'000'000'000);
  EXPECT_FALSE(Room::shapeOf(*ours).isOutOfDate());
  const std::string before = krOS::readFile(files.lampFile());
  // There is nothing of ours to save, so this succeeds and leaves the lamp's file as it is.
  EXPECT_TRUE(files.saveWithLamp(*ours));
  EXPECT_EQ(krOS::readFile(files.lampFile()), before);

  paintOf(Room::lampIn(*theirs)).setAsset(nullptr);
  EXPECT_TRUE(files.saveWithLamp(*theirs));
  // Even without a stored number, the edit of theirs has to be found by counting.
  forgetEdits();
  EXPECT_TRUE(Room::shapeOf(*ours).isOutOfDate());
  nodeOf<scene_light>(Room::lampIn(*ours)).get()->setIntensity(0.3);
  EXPECT_FALSE(files.saveWithLamp(*ours));
}

// If this fails, the files of others would all seem to be edited. Where more is written than
// before, raise kWayOfCounting, and then put the new number here. What comes by looking stands in a
// no_edit.
TEST(model_saved_states, AModelHasTheSameNumberInAllVersions) {
  const kr::Reference<model> m = new model;
  sample::addMaterials(*m, false);
  FixedTree::giveTo(*m, [](FixedTree& tree) {
    scene_node_group* const group = tree->newNodeGroup(tree.thing());
    sample::addLights(tree, group);
    sample::addFits(tree, group);
    group->addItem(sample::newMeshNode(tree));
    return group;
  });
  // Ids that differ from run to run would change the hash, so each entity gets a fixed one. They
  // are numbered in the order of the walk, so the order in which nodes are added counts, too.
  unsigned number = 0;
  forEachNode(m->sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
    const unsigned words[] = {1, 2, 3, ++number};
    EXPECT_TRUE(node.getEntity()->setUUID(words, 0));
  });
  m->prepareFile();
  m->savedStates.countEdits();
  EXPECT_EQ(m->savedStates.getState().edits, 0x190ce1ca5850f3f4u);
}

}  // namespace
}  // namespace krModelDefn
