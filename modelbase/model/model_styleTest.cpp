/*
 * Checks the style part of a model through small models built in memory: how materials, shaders
 * and pictures move from one model to another, and how substitutions change the look of scene
 * nodes. The import tests give files of one name different contents, so the text that comes back
 * tells which file was read. Several tests look at the live model and at the same model read back
 * from its file, as both have to agree. The rule tests change substitutions, bring the scene graph
 * up to date with `sceneGraph.required`, and only then read layers and materials off the nodes.
 * Assemblies are covered by three nested models whose files lie in one folder.
 */
#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/SampleModel.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {
namespace {

// Serves for making and for finding, since `createSurfaceMaterial` answers the material that
// already has the name. In an expectation it would therefore add a missing material, and the
// comparison would then fail on a different pointer.
surface_material* material(model& m, const char* name) {
  return m.style.createSurfaceMaterial(new label(name));
}

// The shader and its material belong to `m`, whichever model the node with this style is in. Tests
// use that to put another model's material on a node.
surface_side_style* styleWith(model& m, const char* name) {
  return new surface_side_style(kr::Reference(m.style.createLayeredShader(material(m, name))));
}

TEST(model_style, ImportsShareOrReplaceContent) {
  model m, other;
  surface_material* const own = material(m, "a");
  EXPECT_EQ(material(m, "a"), own);
  material(other, "a")->setShaderType("other");
  material(other, "b");
  // The name "a" is taken and replacing is off, so only "b" counts. It has no picture, and so both
  // models hold the same object afterwards.
  EXPECT_EQ(m.style.importMaterials(&other, false), 1);
  EXPECT_EQ(material(m, "b"), material(other, "b"));
  EXPECT_EQ(own->getShaderType(), "unknown");
  // Now both count, "b" too although it is the same object already. "a" takes over the content but
  // stays the object it was, so pointers that shaders hold to it remain good.
  EXPECT_EQ(m.style.importMaterials(&other, true), 2);
  EXPECT_EQ(material(m, "a"), own);
  EXPECT_EQ(own->getShaderType(), "other");
}

// The materials as text, for comparing two models whose objects differ. The dump is closed before
// the file is read back, so that its end is not still waiting to be written.
std::string materialsIn(const model& m) {
  const krOS::TestFolder folder;
  dump_file out;
  out.open(folder.path(u"dump"));
  m.style.dump(out, 0);
  out.close();
  return sample::lastingPartOf(krOS::readFile(folder.path(u"dump")));
}

TEST(model_style, CopiesMaterialsWithPicturesWhole) {
  model m, other;
  sample::addMaterials(other, true);
  // Importing materials brings no substitutions along, and the dumps compared below are of the
  // whole style.
  other.style.deleteSubstitutions();
  surface_material& paint = *other.style.getSurfaceMaterial(u"paint");
  paint.setShaderType("shiny");
  // File channels hang in several places of one material: as the bump map, as its alpha, and as
  // the texture of a term in its colour balance. A copy that stopped at the first level would
  // share the deeper ones with the original.
  paint.getBumpMap()->setAlpha(new file_texture_value_channel(u"alpha.png"));
  const kr::Reference term = new colour_assignment;
  term->setTexture(new file_texture_colour_channel(u"term.png"));
  paint.getBumpMap()->getColourBalance()->setRGBAmult(term);
  auto& decal = dynamic_cast<decal_file_texture_colour_channel&>(*paint.getBumpMap());
  decal.setExtension("gif");
  decal_info info;
  info.setWrapFace(true);
  decal.setDecalInfo(info);

  EXPECT_EQ(m.style.importMaterials(&other, false), 3);
  EXPECT_EQ(materialsIn(m), materialsIn(other));
  EXPECT_EQ(m.style.getSurfaceMaterial(u"paint")->getAsset(), paint.getAsset());
  // Addresses of the channels in both models. A channel that the copy shared with its original
  // would be inserted only once, and the set would stay below twice the first size. Both models
  // are alive throughout, so no address can be used again.
  kr::unordered_set<const entity*> channels;
  const auto count = [&](auto& channel) { channels.insert(&channel); };
  forEachFileChannel(other, count);
  const int numOriginals = channels.size();
  forEachFileChannel(m, count);
  EXPECT_EQ(channels.size(), 2 * numOriginals);
}

// A library of materials is a file or a package in a folder of its own.
TEST(model_style, ImportedPicturesAreFoundAndTheOriginalsKeepTheirNames) {
  for (const auto& [strategy, isAlone] :
       {std::pair(kInPlace, false), {kPackage, false}, {kInPlace, true}, {kPackage, true}}) {
    const krOS::TestFolder home, away;
    // Held in an optional so that the library's folder can end before the test does, while the
    // library's model lives on.
    std::optional<krOS::TestFolder> shelf(std::in_place);
    krOS::writeFile(shelf->path(u"wood.png"), "GIF8 oak");
    // The importing model's folder has a picture of the same name. If the import kept the bare
    // name and looked it up beside the new model, "beech" would come back.
    krOS::writeFile(home.path(u"wood.png"), "GIF8 beech");
    const kr::Reference<model> library = new model, m = new model;
    library->file.setFilename(shelf->path(u"library.tpf"));
    const auto* const original = addTexturedMaterial(*library, u"wood.png");
    library->style.createLayeredShader(library->style.getSurfaceMaterial(0));
    ASSERT_TRUE(save(*library, shelf->path(u"library.tpf"), strategy));
    // Taken after the library was saved, as saving may change the name. What is checked is that
    // importing and saving the other model leave it alone.
    const krString::IString name = original->getFilename();

    m->file.setFilename(home.path(u"m.tpf"));
    if (isAlone)
      EXPECT_TRUE(m->style.importMaterial(library->style.getSurfaceMaterial(0), false));
    else
      EXPECT_EQ(m->style.importMaterials(library.get(), false), 1);
    // The library's shader shows the original material. The model's one has to show the copy,
    // which the comparison with `getSurfaceMaterial(0)` checks below.
    EXPECT_EQ(m->style.importShaders(library.get(), false), 1);
    ASSERT_TRUE(save(*m, away.path(u"m.tpf"), kPackage));
    EXPECT_EQ(original->getFilename(), name);
    EXPECT_EQ(pictureOf(*library, *original), "GIF8 oak");

    // From here on the pictures have to come from what the model itself has. The look at the
    // original's picture stands before this for the same reason.
    shelf.reset();
    for (const auto& saved : {m, readModel(away.path(u"m.tpf"))}) {
      surface_material* const shown = saved->style.getLayeredShader(0)->getFirstShader();
      EXPECT_EQ(shown, saved->style.getSurfaceMaterial(0));
      EXPECT_EQ(pictureOf(*saved, *static_cast<file_texture_colour_channel*>(shown->getBumpMap())),
                "GIF8 oak");
    }
  }
}

// The model is new, or gets its file name between the import and the first saving.
TEST(model_style, SavedNearTheLibraryImportedPicturesMoveAlong) {
  // The model is saved in the folder above the library's, in the library's own, or in one beside
  // it, so that the way from its file to the picture goes down, nowhere, or up and down again.
  for (const char16_t* const place : {u"", u"materials/", u"models/"})
    for (const bool isNamed : {false, true}) {
      const krOS::TestFolder folder, elsewhere;
      for (const char16_t* const name : {u"car", u"car/materials", u"car/models", u"alone"})
        krOS::Filename(folder.path(name)).makeDir();
      krOS::writeFile(folder.path(u"car/materials/wood.png"), "GIF8 oak");
      // A wrong picture where the model is saved first and last; finding it there would give
      // "fir".
      krOS::writeFile(elsewhere.path(u"wood.png"), "GIF8 fir");
      model library;
      library.file.setFilename(folder.path(u"car/materials/library.tpf"));
      addTexturedMaterial(library, u"wood.png");
      const kr::Reference<model> m = new model;
      EXPECT_EQ(m->style.importMaterials(&library, false), 1);
      const auto expectOakIn = [](const krString::IString& path) {
        const kr::Reference<model> saved = readModel(path);
        forEachFileChannel(*saved, [&](auto& c) { EXPECT_EQ(pictureOf(*saved, c), "GIF8 oak"); });
      };
      if (isNamed) m->file.setFilename(elsewhere.path(u"m.tpf"));
      ASSERT_TRUE(save(*m, elsewhere.path(u"m.tpf")));
      expectOakIn(elsewhere.path(u"m.tpf"));
      const krString::IString name = krString::IString(place) + u"m.tpf";
      ASSERT_TRUE(save(*m, folder.path(u"car/" + name)));
      // In `alone`, a name relative to the model's file leads nowhere, as no picture lies there.
      // The copy has to be read before the folder is renamed, because the picture leaves its old
      // place then.
      krOS::fileCopy(folder.path(u"car/" + name), folder.path(u"alone/copy.tpf"), true);
      expectOakIn(folder.path(u"alone/copy.tpf"));
      // Now an absolute name leads nowhere, as `car` is gone, and only a name relative to the
      // model's file still finds the picture. With the copy above, this asks for both ways to be
      // kept.
      ASSERT_EQ(krOS::fileRename(folder.path(u"car"), folder.path(u"moved")).num(), 0);
      expectOakIn(folder.path(u"moved/" + name));
      // The model has been read from its new place, and saving it far from there has to carry the
      // picture's present place along, not the one from before the renaming.
      ASSERT_TRUE(save(*readModel(folder.path(u"moved/" + name)), elsewhere.path(u"m.tpf")));
      expectOakIn(elsewhere.path(u"m.tpf"));
    }
}

// Hosts have the library's materials at hand, and so build shaders of them.
void expectCopiesInShaders(bool isAlone) {
  // Puts the library's original material on three sides by three kinds of shader, and expects each
  // to show the model's copy, live and after reading. `isAlone` imports the single material in
  // place of the whole library.
  const krOS::TestFolder home, away;
  krOS::writeFile(home.path(u"wood.png"), "GIF8 oak");
  model library;
  library.file.setFilename(home.path(u"library.tpf"));
  const auto* const picture = addTexturedMaterial(library, u"wood.png");
  surface_material* const wood = library.style.getSurfaceMaterial(0);
  layered_shader* const oak = library.style.createLayeredShader(wood);

  TestScene scene;
  model_style& style = scene.owner->style;
  scene.owner->file.setFilename(home.path(u"m.tpf"));
  // Made before the import, so at this time the model's own shader shows the library's original.
  // The import has to turn it into the shader with the copy.
  layered_shader* const made = style.createLayeredShader(wood);
  EXPECT_TRUE(isAlone ? style.importMaterial(wood, false) : style.importMaterials(&library, false));
  // Asking with the original finds the shader with the copy. Without that, a host that goes on
  // using the library's material would add a second shader.
  EXPECT_EQ(style.createLayeredShader(wood), style.getLayeredShader(0));
  scene_shell* const shell = scene->newShell(scene.thing());
  shell->setNumFaces(1);
  scene.setRoot(scene.part(1, shell));
  // The three sides get the model's shader from before the import, the library's own shader, and
  // one that is in no model's table. All have to end as one shader, which the count of 1 at the
  // end checks.
  shell->setSurfaceStyle(true, new surface_side_style(kr::Reference(made)));
  shell->setSurfaceStyle(false, new surface_side_style(kr::Reference(oak)));
  shell->setFaceStyle(0, true, new surface_side_style(kr::Reference(new layered_shader({wood}))));

  // The copy counts as used although the host gave the nodes shaders of the original. Otherwise it
  // would be removed here and the sides would lose their picture.
  EXPECT_EQ(style.removeUnusedMaterials(), 0);
  ASSERT_TRUE(save(*scene.owner, away.path(u"m.tpf"), kPackage));
  EXPECT_EQ(pictureOf(library, *picture), "GIF8 oak");
  for (const auto& saved : {scene.owner, readModel(away.path(u"m.tpf"))}) {
    std::string pictures;
    const auto add = [&](const surface_side_style* side) {
      const surface_material* const shown = side->getLayeredShader()->getFirstShader();
      EXPECT_EQ(shown, saved->style.getSurfaceMaterial(0));
      pictures +=
          pictureOf(*saved, dynamic_cast<const file_texture_colour_channel&>(*shown->getBumpMap()));
    };
    saved->sceneGraph.required(false);
    forEachNode(saved->sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
      auto* const sheet = dynamic_cast<scene_shell*>(&node);
      if (!sheet) return;
      add(sheet->getSurfaceStyle(true));
      add(sheet->getSurfaceStyle(false));
      add(sheet->getFaceStyle(0, true));
    });
    EXPECT_EQ(pictures, "GIF8 oakGIF8 oakGIF8 oak");
    EXPECT_EQ(saved->style.getNumLayeredShaders(), 1);
  }
}

TEST(model_style, OriginalsOfCopiedMaterialsMayStandInShaders) {
  for (const bool isAlone : {false, true}) expectCopiesInShaders(isAlone);
}

// A host may move a product here with its looks, or paint with another model's materials. That
// model may have ended before these are shown, or imported.
TEST(model_style, MaterialsOfAnotherModelKeepTheirPictures) {
  enum { kShown, kClosed, kPackageClosed, kImported };
  for (const int way : {kShown, kClosed, kPackageClosed, kImported}) {
    const krOS::TestFolder home, away;
    krOS::writeFile(home.path(u"oak.png"), "GIF8 oak");
    krOS::writeFile(away.path(u"oak.png"), "GIF8 fir");
    TestScene scene;
    model& m = *scene.owner;
    kr::Reference<model> library = new model;
    library->file.setFilename(home.path(u"library.tpf"));
    m.file.setFilename(away.path(u"m.tpf"));
    // Both get a material of the same name with a picture of the same name, but the files lie in
    // different folders with different contents.
    for (model* const owner : {&m, library.get()}) addTexturedMaterial(*owner, u"oak.png");
    // Reading the package back gives a library that has its picture from the package, so closing
    // it must not take the picture away from the material.
    if (way == kPackageClosed) {
      ASSERT_TRUE(save(*library, home.path(u"packed.tpf"), kPackage));
      library = readModel(home.path(u"packed.tpf"));
    }
    scene_point *const first = scene.point(), *const second = scene.point();
    // The name has to be that of the textured material just added, as any other would quietly make
    // a new one without a picture.
    first->setSurfaceStyle(true, styleWith(*library, "material_0"));
    second->setSurfaceStyle(true, styleWith(m, "material_0"));
    // Keeps the material alive past its model, since it is imported only after the library has
    // ended.
    const kr::Reference<surface_material> original = library->style.getSurfaceMaterial(0);
    if (way != kShown) library.reset();
    if (way == kImported) {
      // The points are not in the graph yet, so the model's own "material_0" is unused and goes.
      // That frees the name; without it, an import that does not replace would be false.
      m.style.removeUnusedMaterials();
      EXPECT_TRUE(m.style.importMaterial(original.get(), false));
      second->setSurfaceStyle(true, first->getSurfaceStyle(true));
    }
    scene.setRoot(scene.part(1, scene.group({first, second})));
    // For `kShown` the library ends only here, after the graph has the nodes but before the model
    // is saved.
    library.reset();

    ASSERT_TRUE(save(m, away.path(u"m.tpf")));
    const kr::Reference<model> read = readModel(away.path(u"m.tpf"));
    std::string pictures;
    forEachNode(read->sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
      const layered_shader* const shader = node.getLayeredShader(true);
      if (!shader) return;
      const surface_material& shown = *shader->getFirstShader();
      // Names have to be unique in the file as well: each shown material is the one that its name
      // finds, though two of them began as "material_0".
      EXPECT_EQ(read->style.getSurfaceMaterial(shown.getName()), &shown);
      pictures +=
          pictureOf(*read, dynamic_cast<const file_texture_colour_channel&>(*shown.getBumpMap()));
    });
    // In the first three ways, the points keep different pictures under one original name. After
    // the import, both points share one style, and so show "oak" twice.
    EXPECT_EQ(pictures, way == kImported ? "GIF8 oakGIF8 oak" : "GIF8 oakGIF8 fir") << way;
  }
}

// Also on the seat of a supplier whose model was merged into this one, beside a leather of its own.
TEST(model_style, RulesReachPlainMaterialsOfOtherModels) {
  for (const bool isNameTaken : {false, true}) {
    TestScene scene;
    model supplier;
    scene_point* const seat = scene.point();
    seat->setSurfaceStyle(true, styleWith(supplier, "leather"));
    if (isNameTaken) material(*scene.owner, "leather");
    material(*scene.owner, "cloth");
    scene.setRoot(scene.part(1, seat));
    const krString::IString name = isNameTaken ? u"leather_2" : u"leather";
    // The first name is the material to show, the second the one it stands in for. "leather_2"
    // exists only once the supplier's leather was taken in beside the model's own, so that has to
    // happen before the rules are applied.
    scene.owner->style.addSubstitution(new surface_material_substitute_by_name(u"cloth", name));
    scene.owner->sceneGraph.required(false);
    EXPECT_EQ(seat->getLayeredShader(true)->getFirstShader(), material(*scene.owner, "cloth"));
  }
}

TEST(model_style, AMaterialOfNoModelIsShownAsItsHostGoesOnEditingIt) {
  TestScene scene;
  addTexturedMaterial(*scene.owner, u"oak.png");
  // Its name is that of the model's textured material, so taking it in means a name clash, but not
  // a copy: the node has to go on showing this very object.
  const kr::Reference own = new surface_material(new label("material_0"));
  own->setBumpMap(new file_texture_colour_channel(u"fir.png"));
  scene_point* const point = scene.point();
  point->setSurfaceStyle(true, new surface_side_style(kr::Reference(new layered_shader({own}))));
  scene.setRoot(scene.part(1, point));
  // Comes after the graph has the node. If the model had put a copy there, this edit would be
  // missing from the node and from the file.
  own->getBumpMap()->setColourBalance(new colour_balance);
  EXPECT_EQ(point->getSurfaceStyle(true)->getLayeredShader()->getFirstShader(), own.get());
  const kr::Reference<model> read = scene.reread();
  ASSERT_EQ(read->style.getNumMaterials(), 2);
  // Asks the object for its name, as taking it in beside the other "material_0" can have changed
  // it.
  EXPECT_TRUE(read->style.getSurfaceMaterial(own->getName())->getBumpMap()->getColourBalance());
}

// As in a new design: a host may repaint by this signal, and rules look at the colours.
TEST(model_style, AReadModelTellsOfAnEditedColour) {
  TestScene scene;
  scene_point* const point = scene.point();
  scene.setRoot(scene.part(1, point));
  point->setSurfaceStyle(true, styleWith(*scene.owner, "paint"));
  const kr::Reference<colour_assignment> diffuse =
      material(*scene.owner, "paint")->getDiffuse(true);
  diffuse->setColour(new rgb_channel(1, 0, 0));
  const kr::Reference<model> read = scene.reread();
  struct Listener {
    void hear(appearance_modification&) { ++numHeard; }
    int numHeard = 0;
    krRTB::SignalClient client = {};
  } listener;
  read->appearanceSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear),
                                     listener.client);
  // Exactly one call is expected. The diffuse colour was set before saving, so `getDiffuse(true)`
  // finds one and the only change is the new value, made deep below the material.
  material(*read, "paint")->getDiffuse(true)->getColour()->setRGB(0, 0, 1);
  EXPECT_EQ(listener.numHeard, 1);
}

// In a small file, each balance may have one texture for both terms: 2^60 ways lead up from the
// innermost.
TEST(model_style, PicturesInCopiedBalancesAreRenamedAtOnce) {
  model m, library;
  kr::Reference<texture_colour_channel> texture = new file_texture_colour_channel(u"wood.png");
  // Each round wraps the last texture in a new one, with the term used twice. After 60 rounds
  // there are 61 textures but 2^60 paths to the innermost. Copying and visiting have to treat a
  // shared object once; following each path would never come to an end.
  for (int i = 0; i < 60; ++i) {
    const kr::Reference term = new colour_assignment;
    const kr::Reference balance = new colour_balance;
    term->setTexture(texture);
    balance->setRGBAmult(term);
    balance->setRGBAoffset(term);
    texture = new file_texture_colour_channel(u"wood.png");
    texture->setColourBalance(balance);
  }
  material(library, "wood")->setBumpMap(texture);
  m.style.importMaterials(&library, false);
  int numRenamed = 0;
  forEachFileChannel(m, [&](auto& channel) {
    channel.setFilename(u"oak.png");
    ++numRenamed;
  });
  EXPECT_EQ(numRenamed, 61);
}

// The one shader goes from {a} to {a, b} to {b, b}, and is found by its materials of the moment
// each time. A table that kept the materials from when it was added would miss it. After the edits
// nothing matches {a}, so asking for that adds the second shader.
TEST(model_style, FindsAShaderByItsPresentMaterials) {
  model m;
  const kr::Reference<surface_material> a = material(m, "a"), b = material(m, "b");
  layered_shader* const shader = m.style.createLayeredShader(a);
  EXPECT_EQ(m.style.createLayeredShader(a), shader);
  shader->appendShader(b);
  EXPECT_EQ(m.style.createLayeredShader({a, b}), shader);
  shader->replaceShader(0, b);
  EXPECT_EQ(m.style.getUniqueShader(new layered_shader({b, b})), shader);
  EXPECT_NE(m.style.createLayeredShader(a), shader);
  EXPECT_EQ(m.style.getNumLayeredShaders(), 2);
}

TEST(model_style, FirstSubstitutionWinsButForThoseOfAllLayers) {
  model m;
  scene_node* node = nullptr;
  FixedTree::giveTo(m, [&](FixedTree& tree) {
    node = tree->newMesh(tree.thing());
    node->setSurfaceStyle(true, styleWith(m, "own"));
    node->setLayerIndex(m.sceneGraph.getGraph()->createLayer(new label("a"), nullptr, true, 0));
    return node;
  });
  // The layer is looked up by name on each call, because the rules name layers that the model did
  // not have when the node was made.
  const auto expect = [&](const char* shown, const char16_t* layer) {
    m.sceneGraph.required(false);
    EXPECT_EQ(node->getLayeredShader(true)->getFirstShader(), material(m, shown));
    EXPECT_EQ(node->getLayerIndex(), m.sceneGraph.getGraph()->getLayerIndex(layer));
  };
  for (const char* name : {"first", "second"})
    m.style.addSubstitution(
        new surface_material_substitute_all(material(m, name)->getName()->asIString()));
  // The node is on "a" and ends on "b", not on "c": the second rule looks for nodes that are on
  // "b" of their own, not for those that a rule has moved there.
  m.style.addSubstitution(new layer_substitute_by_name(u"a", u"b"));
  m.style.addSubstitution(new layer_substitute_by_name(u"b", u"c"));
  expect("first", u"b");
  // Added last, yet it wins over the rule for "a", unlike the material rules, where the first one
  // holds.
  m.style.addSubstitution(new layer_substitute_all(u"d", false));
  expect("first", u"d");
  // The node's own material and layer come back, so applying rules must not overwrite them for
  // good.
  m.style.deleteSubstitutions();
  expect("own", u"a");
}

// A white door has a red and a green face. These are saved as they are.
TEST(model_style, RulesReachFacesWithStylesOfTheirOwn) {
  TestScene scene;
  model& m = *scene.owner;
  scene_shell* const door = scene->newShell(scene.thing());
  door->setNumFaces(3);
  door->setSurfaceStyle(true, styleWith(m, "white"));
  door->setFaceStyle(1, true, styleWith(m, "red"));
  door->setFaceStyle(2, true, styleWith(m, "green"));
  scene.setRoot(scene.part(1, door));
  for (const char* const name : {"blue", "black"}) material(m, name);
  const auto looks = [](model& shown) {
    shown.sceneGraph.required(false);
    std::string names;
    forEachNode(shown.sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
      auto* const shell = dynamic_cast<scene_shell*>(&node);
      if (!shell) return;
      names = shell->getLayeredShader(true)->getFirstShader()->getName()->asUTF8();
      for (const int face : {1, 2})
        (names += ' ') += shell->getFaceStyle(face, true)
                              ->getLayeredShader()
                              ->getFirstShader()
                              ->getName()
                              ->asUTF8();
    });
    return names;
  };
  m.style.addSubstitution(new surface_material_substitute_by_name(u"blue", u"red"));
  EXPECT_EQ(looks(m), "white blue green");
  // Only "black" goes. "red" is covered by a rule but is still the face's own material, and "blue"
  // is needed by the rule.
  EXPECT_EQ(m.style.removeUnusedMaterials(), 1);
  material(m, "black");
  m.style.addSubstitution(new surface_material_substitute_all(u"black"));
  // Face 1 stays blue as the earlier rule has it already; the later one reaches the shell's own
  // style and face 2.
  EXPECT_EQ(looks(m), "black blue black");
  const kr::Reference<model> read = scene.reread();
  EXPECT_EQ(looks(*read), "black blue black");
  // The file has to hold the own styles beside the rules, else the read model could not return to
  // them.
  for (model* const shown : {&m, read.get()}) {
    shown->style.deleteSubstitutions();
    EXPECT_EQ(looks(*shown), "white red green");
  }
}

// Three models, of which each shows the next one, in files of one folder. Each has the same layers
// in an order of its own, and a plain node on each of them and on none.
class NestedModels {
 public:
  // Ordered from the outermost model to the innermost. The same numbers index `loaded()` and
  // `read()`.
  static constexpr const char16_t* kNames[] = {u"car.tpf", u"wheel.tpf", u"bolt.tpf"};

  NestedModels() {
    // From the inside out, so that a file exists before the model that shows it is saved.
    for (const int i : {2, 1, 0}) {
      const kr::Reference<model> m = new model;
      m->file.setFilename(m_folder.path(kNames[i]));
      FixedTree::giveTo(*m, [&](FixedTree& tree) {
        scene_node_group* const group = tree->newNodeGroup(tree.thing());
        // -1 puts the node on no layer. The layers themselves are made only after the tree, so the
        // nodes hold bare indices until then.
        for (int layer = -1; layer < 3; ++layer) {
          scene_node* const node = tree->newMesh(tree.thing());
          node->setLayerIndex(layer);
          node->setSurfaceStyle(true, styleWith(*m, "plain"));
          group->addItem(node);
        }
        if (i < 2)
          group->addItem(tree->newExternalModel(
              tree.thing(),
              new external_shape(m.get(), new label(krString::IString(kNames[i + 1])))));
        return group;
      });
      for (int layer = 0; layer < 3; ++layer) {
        // The names are rotated by the model's number: a b c for the car, b c a for the wheel, c a
        // b for the bolt. One index thus means another layer in each, and code that carried an
        // index from model to model would show.
        const char name[] = {char('a' + (layer + i) % 3), 0};
        m->sceneGraph.getGraph()->createLayer(new label(name), nullptr, true, 0);
      }
      for (const char* const name : {"red", "green"}) material(*m, name);
      EXPECT_TRUE(save(*m, m_folder.path(kNames[i])));
    }
    top = read(0);
  }

  kr::Reference<model> read(int i) const { return readModel(m_folder.path(kNames[i])); }
  bool saveAll() const {
    tpf_write_model writer(top.get(), m_folder.path(kNames[0]));
    writer.setSaveExternalModels(true);
    return writer.perform();
  }
  // The loaded models, outermost first. The pointers do not own the models, so ask again after an
  // external model was released.
  kr::vector<model*> loaded() const {
    EXPECT_TRUE(top->unload.loadEverything());
    kr::vector<model*> all;
    forEachLoadedModel(*top, [&](model& m) { all.append(&m); });
    return all;
  }

  kr::Reference<model> top;

 private:
  krOS::TestFolder m_folder;
};

// Layer and material of each leaf, also of those in loaded external models.
std::string looksOf(model& m) {
  m.sceneGraph.required(false);
  std::string looks;
  forEachNode(m.sceneGraph.getGraph(), node_range::kWithExternalModels, [&](scene_node& node) {
    const layered_shader* const shader = node.getLayeredShader(true);
    if (!shader) return;
    // A layer index counts in the graph of the node's own model, not in that of `m`, as the orders
    // differ.
    const scene_graph& graph = *node.getEntity()->getModel()->sceneGraph.getGraph();
    const scene_graph_layer* const layer = graph.getLayer(node.getLayerIndex());
    looks += layer ? layer->getName()->asUTF8() : "-";
    looks += shader->getFirstShader()->getName()->asUTF8()[0];
    looks += ' ';
  });
  return looks;
}

TEST(model_style, RulesOfAnAssemblyComeOverThoseOfItsPartsAndNotIntoTheirFiles) {
  const NestedModels models;
  const kr::vector<model*> loaded = models.loaded();
  loaded[0]->style.addSubstitution(new layer_substitute_by_name(u"a", u"new"));
  loaded[0]->style.addSubstitution(new surface_material_substitute_by_layer(u"red", u"b"));
  loaded[1]->style.addSubstitution(new surface_material_substitute_all(u"green"));
  // Four entries each for car, wheel and bolt. The wheel's rule makes it and the bolt green, but
  // the car's red for layer "b" comes over that, and nodes on "a" move to "new" in all three.
  const char* const expected = "-p newp br cp -g br cg newg -g cg newg br ";
  EXPECT_EQ(looksOf(*loaded[0]), expected);
  ASSERT_TRUE(models.saveAll());
  EXPECT_EQ(looksOf(*loaded[0]), expected);
  // Read by themselves, the wheel has its own green but neither "new" nor red, and the bolt is
  // plain. Its layers are still three, so "new" was not written into its file.
  EXPECT_EQ(looksOf(*models.read(1)), "-g bg cg ag ");
  EXPECT_EQ(looksOf(*models.read(2)), "-p cp ap bp ");
  EXPECT_EQ(models.read(2)->sceneGraph.getGraph()->getNumLayers(), 3);
}

TEST(model_style, AHiddenLayerOfAnAssemblyHidesWhatRulesMoveThereInItsParts) {
  const NestedModels models;
  model& top = *models.loaded()[0];
  // The layer exists and is invisible in the car alone, so a part's nodes can be hidden only by
  // looking it up there.
  top.sceneGraph.getGraph()->createLayer(new label("hidden"), nullptr, false, 0);
  top.style.addSubstitution(new layer_substitute_by_name(u"a", u"hidden"));
  const auto countShown = [](model& m) {
    struct Counter : scene_graph_traversal {
      explicit Counter(const scene_graph* graph) : scene_graph_traversal(graph) {}
      void visitMesh(scene_mesh*) override { ++count; }
      int count = 0;
    };
    m.sceneGraph.required(false);
    Counter counter(m.sceneGraph.getGraph());
    counter.enableInvisibleCulling(true);
    counter.traverse();
    return counter.count;
  };
  // Twelve leaves in the three models, of which one in each is on "a". The bolt read alone shows
  // its four.
  EXPECT_EQ(countShown(top), 9);
  EXPECT_EQ(countShown(*models.read(2)), 4);
  top.style.deleteSubstitutions();
  EXPECT_EQ(countShown(top), 12);
}

TEST(model_style, LooksDoNotDependOnWhenAModelWasLoadedRefreshedOrSaved) {
  using Rule = kr::Reference<appearance_substitution>;
  // Functions, so that each use has a rule object of its own. The rules are picked to meet: one
  // moves nodes onto a layer that others look for, and one moves everything.
  const std::vector<std::function<Rule()>> newRules{
      [] { return new layer_substitute_by_name(u"a", u"b"); },
      [] { return new layer_substitute_by_name(u"b", u"new"); },
      [] { return new layer_substitute_all(u"c", false); },
      [] { return new surface_material_substitute_by_layer(u"red", u"b"); },
      [] { return new surface_material_substitute_by_layer(u"green", u"new"); },
      [] { return new surface_material_substitute_by_name(u"red", u"plain"); },
  };
  for (int seed = 0; seed < 20; ++seed) {
    // The remainders are taken straight from the generator, whose sequence the C++ standard fixes,
    // so a failing seed gives the same steps on each platform.
    std::mt19937 random(seed);
    const NestedModels models, fresh;
    std::vector<int> rules[3];
    for (int step = 0; step < 12; ++step) {
      const int i = random() % 3;
      // Asked for in each step, as an earlier one may have released a model, which is then loaded
      // anew.
      model& m = *models.loaded()[i];
      if (const unsigned choice = random() % 10; choice < newRules.size()) {
        m.style.addSubstitution(newRules[choice]());
        rules[i].push_back(choice);
      } else if (choice == 6) {
        m.style.deleteSubstitutions();
        rules[i].clear();
      } else if (choice == 7) {
        m.sceneGraph.required(false);
      } else {
        // Saving comes before the release, so that the rules given to the released part are in its
        // file when it is loaded again.
        ASSERT_TRUE(models.saveAll());
        if (choice == 8 && i < 2) m.sceneGraph.getExternalShapes()[0]->releaseExternalModel();
      }
    }
    models.loaded();
    const kr::vector<model*> loaded = fresh.loaded();
    // The fresh models get what is left of each list at once and in order. Refreshing, saving and
    // loading in between must not have made a difference.
    for (const int i : {0, 1, 2})
      for (const int rule : rules[i]) loaded[i]->style.addSubstitution(newRules[rule]());
    EXPECT_EQ(looksOf(*models.top), looksOf(*fresh.top)) << "seed " << seed;
    ASSERT_TRUE(models.saveAll() && fresh.saveAll());
    for (const int i : {0, 1, 2})
      EXPECT_EQ(looksOf(*models.read(i)), looksOf(*fresh.read(i))) << "seed " << seed;
  }
}

// An overview shows a seat in two cars, of which one has rules for a market.
TEST(model_style, APartInTwoAssembliesFollowsTheRulesOfEach) {
  // Reads the material during the traversal itself, since one seat has to look different depending
  // on the assembly through which it is reached.
  class Looks : public scene_graph_traversal {
   public:
    explicit Looks(const scene_graph* graph) : scene_graph_traversal(graph) {}
    void visitMesh(scene_mesh* node) override {
      text += node->getLayeredShader(true)->getFirstShader()->getName()->asUTF8()[0];
    }
    std::string text;
  };
  const krOS::TestFolder folder;
  const kr::Reference<model> seat = new model;
  FixedTree::giveTo(*seat, [&](FixedTree& tree) {
    scene_node* const node = tree->newMesh(tree.thing());
    node->setSurfaceStyle(true, styleWith(*seat, "plain"));
    return node;
  });
  const kr::Reference<model> german = modelShowing({u"seat.tpf"});
  material(*german, "red");
  german->style.addSubstitution(new surface_material_substitute_all(u"red"));
  ASSERT_TRUE(save(*seat, folder.path(u"seat.tpf")) && save(*german, folder.path(u"german.tpf")) &&
              save(*modelShowing({u"seat.tpf"}), folder.path(u"plain.tpf")));
  const kr::Reference<model> overview = modelShowing({u"german.tpf", u"plain.tpf", u"german.tpf"});
  overview->file.setFilename(folder.path(u"overview.tpf"));
  ASSERT_TRUE(overview->unload.loadEverything());
  // The second round finds out whether the first has left the looks of one assembly on the shared
  // part.
  for (int time = 0; time < 2; ++time) {
    overview->sceneGraph.required(false);
    Looks looks(overview->sceneGraph.getGraph());
    looks.enableAllChoices(true);
    looks.traverse();
    EXPECT_EQ(looks.text, "rpr");
  }
}

// Five materials, of which one goes. The others are held by the back of a shell under a disabled
// switch choice, by a single face, by a rule whose layer no node is on, and by the listener.
TEST(model_style, RemovesOnlyMaterialsThatNothingUses) {
  model m;
  FixedTree::giveTo(m, [&](FixedTree& tree) {
    scene_shell* const shell = tree->newShell(tree.thing());
    shell->setSurfaceStyle(false, styleWith(m, "hidden"));
    shell->setNumFaces(2);
    shell->setFaceStyle(1, true, styleWith(m, "of a face"));
    scene_node_switch* const choice = tree->newNodeSwitch(tree.thing());
    choice->setEnabled(choice->addItem(shell), false);
    return choice;
  });
  for (const char* name : {"unused", "of a rule", "of a listener"}) material(m, name);
  m.style.addSubstitution(new surface_material_substitute_by_layer(u"of a rule", u"none"));
  // Takes the last material off the list. That is "of a listener", which was made last; "of a
  // rule" is not on the list, as the rule uses it.
  m.style.removingUnusedMaterials.addCallback(new krRTB::GlobalFunction(
      +[](surface_materials_unused& unused) { unused.materialUsed(unused.materials.back()); }));
  EXPECT_EQ(m.style.removeUnusedMaterials(), 1);
  EXPECT_EQ(m.style.getNumMaterials(), 4);
  EXPECT_FALSE(m.style.getSurfaceMaterial(u"unused"));
  EXPECT_TRUE(m.style.getSurfaceMaterial(u"of a listener"));
}

}  // namespace
}  // namespace krModelDefn
