/*
 * Builds a model for tests and turns a model into text, so that two models can be compared as
 * strings. sampleModel puts pictures and two smaller models into a folder, then fills the top
 * model: materials first, since the meshes of the tree take one from the model's style. describe
 * loads the data, dumps each model it visits to a file, drops passing details with lastingPartOf
 * and lets describeBulk add raw numbers. describeBulk relies on sizes that the builders chose, so
 * both must be changed together.
 */
#pragma once

#include <sstream>

#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "image/Image.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/light/light_replica.h"
#include "modelbase/material/decal_texture_channel.h"
#include "modelbase/material/thread_texture_channel.h"
#include "modelbase/measure/unit.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/style/point_style.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/texture/bitmap_texture.h"
#include "modelbase/texture/file_channels.h"
#include "nq/TestShapes.h"
#include "nq/nq_topo.h"

// For tests: a model with something of every kind that files hold, and a text that tells all of it.
namespace krModelDefn {
namespace sample {

// Must run before newTree: newMeshNode takes the material with the highest index, which would be
// -1 in a model that has none.
inline void addMaterials(model& m, bool withAsset) {
  addTexturedMaterial(m, u"wood.png");
  addTexturedMaterial(m, u"inner.png")->setFileTexture(newFileTexture(std::string(4200, 'i')));

  surface_material* const paint = m.style.createSurfaceMaterial(new label("paint"));
  // The slots get channels of different classes. Thread and decal textures come twice, because
  // value and colour channels are separate classes.
  paint->getDiffuse(true)->setColour(new rgb_channel(0.5f, 0.25f, 1));
  paint->getSpecularExponent(true)->setValue(new constant_value_channel(30));
  paint->getReflectivity(true)->setTexture(new file_texture_value_channel(u"wood.png"));
  paint->getEccentricity(true)->setTexture(new thread_file_texture_value_channel(u"wood.png"));
  paint->getSpecularRolloff(true)->setTexture(new decal_file_texture_value_channel(u"wood.png"));
  paint->setDisplacementMap(new thread_file_texture_colour_channel(u"wood.png"));
  paint->setBumpMap(new decal_file_texture_colour_channel(u"wood.png"));
  paint->getBumpMap()->setColourBalance(new colour_balance);
  if (withAsset) {
    // The library is destroyed at the end of this block, while the paint keeps the instance made
    // from it. With withAsset false the system library isn't needed.
    NacreneExt::NacreneAssetLibrary library;
    library.loadSystemLibrary();
    paint->setAsset(new NacreneExt::NacreneAssetInstance(library.createAsset(u"Metal")));
  }

  m.style.addSubstitution(new layer_substitute_by_name(u"body", u"shell"));
  m.style.addSubstitution(new layer_substitute_all(u"rest", false));
  m.style.addSubstitution(new surface_material_substitute_by_name(u"paint", u"material_1"));
  m.style.addSubstitution(new surface_material_substitute_by_layer(u"paint", u"none"));
  m.style.addSubstitution(new surface_material_substitute_by_rgb_value(u"paint", 0, 1, 0));
  m.style.addSubstitution(new surface_material_substitute_all(u"none"));
}

inline void addLights(FixedTree& tree, scene_node_group* group) {
  struct Unmoved : transformation_operator {
    int dim() const override { return 3; }
    void updateMatrix() const override {}
  };
  light* const spot = new spot_light;
  // The replica refers to the spot light that is in the list itself, so one light is reached from
  // two places.
  light* const lights[] = {spot,
                           new light_replica(spot, new Unmoved),
                           new ambient_light,
                           new area_light,
                           new point_light,
                           new linear_light,
                           new directional_light,
                           new volume_light};
  for (light* const source : lights) {
    scene_light* const node = tree->newLight(tree.thing());
    node->set(source);
    group->addItem(node);
  }
}

inline void addFits(FixedTree& tree, scene_node_group* group) {
  // The fit is filed under the entity that the node holds, so the node must have one already. The
  // caller fills the returned record with update.
  const auto fitOf = [&](scene_node* node) {
    group->addItem(node);
    return tree.getModel()->splineFit.createEntitySplineFit(node->getEntity()->getEntity());
  };
  const shapes::Layout layout = shapes::layouts().front();
  const shapes::Surface sheet = shapes::surface(layout, layout);
  const auto newSurface = [&] { return new krNQ::nqCompactSurface(sheet); };
  const auto newFace = [&] { return nq_face_srf(krNQ::nqCompactSurface(sheet).toNQ()); };

  scene_curve* const curve = tree->newCurve(tree.thing());
  // The first argument of update differs from fit to fit, 0.1 to 0.4, so that the records can be
  // told apart.
  fitOf(curve)->update(0.1, new krNQ::nqCompactSpline(shapes::spline(layout)));
  auto* const dashes = new curve_style;
  dashes->setCurveColour(new pre_defined_colour(pre_defined_colour::cyan));
  curve->setCurveStyle(dashes);
  fitOf(tree->newSurface(tree.thing()))->update(0.2, newSurface(), false);
  fitOf(tree->newSurface(tree.thing()))->update(0.3, newSurface(), newFace(), true);

  scene_shell* const shell = tree->newShell(tree.thing());
  fitOf(shell)->update(0.4, nq_sh_face(newFace()), {0}, true, true);
  const kr::Reference<fill_area_style> red =
      new fill_area_style(new fill_area_style_colour(new colour_rgb(1, 0, 0)));
  shell->setNumFaces(1);
  shell->setFaceStyle(0, true, new surface_side_style(red));
  scene_brep* const solid = tree->newBrep(tree.thing());
  // fitOf has already put the shell into the group, so it now has two parents, the group and the
  // solid.
  solid->addShell(shell);
  group->addItem(solid);
}

// Each call makes a mesh with two details and a bitmap texture. describeBulk reads 12 numbers from
// the first mesh of each detail and two floats from the bitmap without asking for their sizes, so
// smaller ones won't do.
inline scene_node* newMeshNode(FixedTree& tree) {
  scene_mesh* const node = tree->newMesh(tree.thing());
  addSquare(node, "coarse", 1);
  addSquare(node, "fine", 2);
  model_style& style = tree.getModel()->style;
  node->setSurfaceStyle(true, new surface_side_style(kr::Reference(style.createLayeredShader(
                                  style.getSurfaceMaterial(style.getNumMaterials() - 1)))));

  auto* const image = new krImage::TypedImage<float>;
  image->setSize(2, 1);
  std::fill_n(static_cast<float*>(image->data()), 2, 0.75f);
  const kr::Reference<bitmap_texture> bitmaps = new bitmap_texture;
  bitmaps->setBitmapData(new bitmap_texture_data);
  bitmaps->getBitmapData()->pushBitmap(image);
  node->getEntity()->createEntityTexture()->setBitmapTexture(bitmaps);
  return node;
}

inline scene_node* newPart(FixedTree& tree, product_origin* origin, scene_node* content) {
  const kr::Reference<label> name = new label("part");
  auto* const context =
      new geometric_representation_context(new identifier("id"), new text("3D"), 3);
  context->getToleranceTable()->setLengthUnit(create_length_unit("inch"));
  context->getToleranceTable()->setPlaneAngleUnitToDegree();
  const kr::Reference<shape_definition_representation> shape = new shape_definition_representation(
      new product_definition(origin, name), new shape_representation(name, context));
  tree.getModel()->product.addProductShape(shape);
  // 0.0254 is an inch in metres, the unit set for the tolerance table above; change the two
  // together.
  return tree->newNodePart(shape.get(), content, 0.0254, context->getToleranceTable());
}

inline scene_node* newTree(FixedTree& tree) {
  scene_graph& graph = *tree.getModel()->sceneGraph.getGraph();
  // Made before the nodes: the category lists layer 0, and the moved node below is put on it.
  graph.createLayer(new label("body"), new text("outside"), true, 4);
  graph.createCategories(1)->initialize(new label("all"), nullptr, {0});

  scene_node_group* const group = tree->newNodeGroup(tree.thing());
  auto* const translated =
      new product_origin_file(new label("a.step"), new identifier("in"), nullptr);
  translated->setCoordinateSystem(product_origin::kYUp);
  // Used twice below, by a reference and by a transform, so the tree has a subtree with more than
  // one parent.
  scene_node* const shared = newPart(
      tree, new product_origin_modification(new identifier("cut"), translated), newMeshNode(tree));
  group->addItem(tree->newNodeReference(tree.thing(), shared));
  scene_node_transform* const moved = tree->newNodeTransform(tree.thing(), shared);
  transformation_matrix twice = moved->getTransform();
  twice.setTransform(krLinear::AffineMatrix(2.0));
  moved->setTransform(twice);
  moved->setLayerIndex(0);
  group->addItem(moved);

  scene_node_switch* const variants = tree->newNodeSwitch(tree.thing());
  variants->addItem(newMeshNode(tree));
  variants->addItem(newPart(tree, new product_origin_system(new identifier("system")),
                            tree->newNull(tree.thing())));
  variants->setEnabled(0, false);
  group->addItem(variants);

  scene_point* const point = tree->newPoint(tree.thing());
  point->setPoint({1, 2, 3});
  point->setPointStyle(new point_style);
  group->addItem(point);
  addLights(tree, group);
  addFits(tree, group);
  // The same file with either separator, so both forms of the path have to lead to wheel.tpf.
  group->addItem(hiddenExternalModels(tree, {u"parts/wheel.tpf", u"parts\\wheel.tpf"}));
  return newPart(tree, new product_origin_top, group);
}

// Without what differs between equal models: numbers of lines and references, addresses, names of
// files, where data has been unloaded to, and the class that gave a light its matrix.
inline std::string lastingPartOf(const std::string& dump) {
  // A line is dropped if one of these stands anywhere in it, so a name in the sample that
  // contained one would vanish from the text as well. The spaces are part of the pattern.
  constexpr const char* kPassing[] = {
      "delegate",  " tpf = ", " offset = ",  "  size = ", " modified = ",      "filename = ",
      "timestamp", "UUID: ",  "  version: ", "owned by",  "\"transformation\""};
  std::istringstream lines(dump);
  std::string text;
  for (std::string line; std::getline(lines, line);) {
    if (std::ranges::any_of(kPassing,
                            [&](const char* part) { return line.find(part) != line.npos; }))
      continue;
    // A find without a match gives npos, so the smaller end is the first cut that applies, or
    // none. Of "12: entity label (refs 3)" only " entity label " is left. Without a colon, npos +
    // 1 is 0 and the front of the line stays.
    const std::size_t end = std::min(line.find("(refs"), line.find("0x"));
    text += line.substr(0, end).substr(line.find(':') + 1) + '\n';
  }
  return text;
}

inline void describeBulk(model& m, std::ostream& out) {
  const auto list = [&](const auto* values, int count) {
    for (int i = 0; i < count; ++i) out << values[i] << ' ';
    out << '\n';
  };
  const auto listSurface = [&](const krNQ::nqCompactSurface& s) {
    list(s.cvs, s.getNumUCVs() * s.getNumVCVs() * s.cvSize);
  };
  for (const mesh_detail* const detail : m.lod.getAllDetails())
    list(detail->getMeshData()->getMesh(0)->getMesh()->getVerticesRaw(), 12);
  for (const auto& [handle, fit] : m.splineFit.getRecords()) {
    if (const auto* const s = fit->getSpline()) list(s->cvs, s->getNumCVs() * s->cvSize);
    if (fit->getSurface()) listSurface(*fit->getSurface());
    // Only the first face is listed, which is all that the sample's shell has.
    if (fit->getShell()) listSurface(krNQ::nqCompactSurface(fit->getShell()->face->srf));
  }
  // The cast fits only bitmaps of floats, and each record must have one with at least two of them.
  for (const auto& [handle, record] : m.texture.getRecords())
    list(static_cast<float*>(record->getBitmaptextures()->getBitmapData()->getBitmap(0)->data()),
         2);
  forEachFileChannel(m, [&](auto& channel) { out << pictureOf(m, channel) << '\n'; });
  for (int i = 0; i < m.style.getNumMaterials(); ++i) {
    const auto held = m.style.getSurfaceMaterial(i)->getAsset();
    auto* const asset = static_cast<NacreneExt::NacreneAssetInstance*>(held.get());
    if (asset && asset->getAssetInstance())
      out << krString::IString(asset->getAssetInstance()->name(u"").c_str()).asUTF8() << '\n';
  }
}

}  // namespace sample

// Its picture files and two levels of external models are put into the folder.
inline kr::Reference<model> sampleModel(const krOS::TestFolder& folder, bool withAsset = true) {
  krOS::Filename(folder.path(u"parts")).makeDir();
  // The two pictures have one name but different contents, so the text tells whether wood.png was
  // looked for beside the top model or beside the wheel.
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  krOS::writeFile(folder.path(u"parts/wood.png"), "GIF8 beech");
  // The nut is saved first, since the wheel refers to it by name. Sizes 7 and 5 keep their squares
  // apart in the text.
  for (const bool isWheel : {false, true}) {
    const kr::Reference<model> part = new model;
    FixedTree::giveTo(*part, [&](FixedTree& tree) {
      scene_node_group* const group = tree->newNodeGroup(tree.thing());
      group->addItem(tree->newMesh(tree.thing()));
      addSquare(group->getItem(0), "fine", isWheel ? 5 : 7);
      if (isWheel) group->addItem(hiddenExternalModels(tree, {u"nut.tpf"}));
      return group;
    });
    if (isWheel) addTexturedMaterial(*part, u"wood.png");
    part->unload.unloadEverything();
    save(*part, folder.path(isWheel ? u"parts/wheel.tpf" : u"parts/nut.tpf"));
  }

  const kr::Reference<model> m = new model;
  // Gives the model a place in the folder where the pictures and parts lie, as its materials and
  // external models have relative names. Nothing is written to sample.tpf here.
  m->file.setFilename(folder.path(u"sample.tpf"));
  sample::addMaterials(*m, withAsset);
  FixedTree::giveTo(*m, sample::newTree);
  return m;
}

// Loads everything.
inline std::string describe(model& top) {
  if (!top.unload.loadEverything()) return "not all could be loaded";
  std::ostringstream text;
  // 17 digits tell any two doubles apart, so a difference in the last bit shows.
  text.precision(17);
  forEachLoadedModel(top, [&](model& m) {
    const krOS::TestFolder folder;
    dump_file out;
    out.open(folder.path(u"dump"));
    // Marked as written before the first dump, as forEachLoadedModel gives loaded models a turn of
    // their own.
    for (const auto& shape : m.sceneGraph.getExternalShapes()) out.writtenEntity(shape->getModel());
    m.style.dump(out, 0);
    m.splineFit.dump(out, 0);
    m.tessellationSettings.dump(out, 0);
    m.lod.dump(out, 0);
    m.sceneGraph.dump(out, 0);
    m.texture.dump(out, 0);
    // Closed before it is read, or the end of the text might still be in a buffer.
    out.close();
    text << sample::lastingPartOf(krOS::readFile(folder.path(u"dump")));
    sample::describeBulk(m, text);
  });
  return text.str();
}

}  // namespace krModelDefn
