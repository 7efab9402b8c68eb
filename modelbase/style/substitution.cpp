/*
 * Carries out the rules that move nodes to another layer or give sides of surfaces another
 * material. A rule first resolves its names with initialize() and caches the results in mutable
 * members; perform() and performOnFace() then just compare with them and set overrides. For the
 * nodes of an external model, initializeForExternal() comes after that and replaces the cached
 * values that depend on the graph or materials of that model. In TPF data, each class puts its own
 * level after those of its base class, so reading has to follow the same order as writing.
 */
#include "modelbase/style/substitution.h"

#include <algorithm>
#include <cmath>

#include "modelbase/entity/dump_file.h"
#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

using krString::IString;

// Far below one step of an 8-bit colour, and above the rounding of colours that were once text.
constexpr float kColourTolerance = 0.0001f;

// A negative result stands for no model, no graph or no such layer. Callers must test for it
// before comparing, because nodes that lie on no layer have a negative index too.
int layerIndex(const model* owner, const IString& name) {
  const scene_graph* graph = owner ? owner->sceneGraph.getGraph() : nullptr;
  return graph ? graph->getLayerIndex(name) : -1;
}

surface_material* materialNamed(const model* owner, const IString& name) {
  return owner ? owner->style.getSurfaceMaterial(name) : nullptr;
}

// A class's level that consists of one name.
void writeNameLevel(tpf_write_interface& out, const IString& name) {
  // The group needs a name: it then lives until the function ends and spans the write below, while
  // an unnamed temporary would be gone before it.
  const sub_packet group(out);
  writeToTPF(out, name);
}

// A packet without data leaves the name as it was constructed. The result is true in either case,
// so that callers can chain this after the read of their base class with &&.
bool readNameLevel(tpf_read_interface& in, IString& name) {
  const sub_packet group(in);
  if (in.context().hasPacketData()) readFromTPF(in, name);
  return true;
}

}  // namespace

// ---- Layers

void layer_substitution::initialize(const model* owner) const {
  // The layer is one more override, not a change of the model.
  auto* graph = const_cast<scene_graph*>(owner ? owner->sceneGraph.getGraph() : nullptr);
  // In a new rule m_newIndex is still -1 at this point, so moveToNewLayer() will refuse every
  // node.
  if (!graph) return;
  // Rules are initialized repeatedly. A layer that already has this name is used again, so a
  // second call adds none.
  m_newIndex = graph->createLayer(new label(m_newName), new text(getRuleDescription()), true, 0);
  // Kept by value, because initializeForExternal() needs the layer later, when it works on the
  // graph of a different model.
  m_newLayer = *graph->getLayer(m_newIndex);
}

void layer_substitution::initializeForExternal(const model& shown) const {
  auto* const graph = const_cast<scene_graph*>(shown.sceneGraph.getGraph());
  // This overwrites the index that is valid in the rule's own model. Call initialize() again
  // before the rule is applied to nodes of that model.
  m_newIndex = graph->createGuestLayer(m_newLayer);
}

bool layer_substitution::moveToNewLayer(scene_node* node) const {
  if (m_newIndex < 0) return false;
  // getLayerIndex() reports the override from now on, so a rule that is performed later sees the
  // layer that this one chose.
  node->setLayerOverrideIndex(m_newIndex);
  return true;
}

bool layer_substitution::dump(dump_file& file, int level, const char* role) const {
  // When the base class answers false, the derived classes add no lines of their own either; each
  // level of the hierarchy passes the answer on.
  if (!entity::dump(file, level, role)) return false;
  file.printf("%s  new layer name = \"%s\"\n", file.spaces(level + 1), m_newName.asMultibyte());
  return true;
}

void layer_substitution::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  writeNameLevel(out, m_newName);
}

bool layer_substitution::readDataFromTPF(tpf_read_interface& in) {
  return entity::readDataFromTPF(in) && readNameLevel(in, m_newName);
}

bool layer_substitute_all::perform(scene_node* node) const {
  // With nodes on layer 0 and on no layer (-1), an unforced rule moves just the first, while a
  // forced one skips the test and moves both.
  return (m_forced || node->getLayerIndex() >= 0) && moveToNewLayer(node);
}

bool layer_substitute_all::dump(dump_file& file, int level, const char* role) const {
  if (!layer_substitution::dump(file, level, role)) return false;
  file.printf("%s  forced = \"%s\"\n", file.spaces(level + 1), file.dump_bool(m_forced));
  return true;
}

void layer_substitute_all::writeDataToTPF(tpf_write_interface& out) const {
  layer_substitution::writeDataToTPF(out);
  // The flag gets a level of its own, after that of the name, and readDataFromTPF() opens its
  // groups in the same order.
  const sub_packet group(out);
  out.context().writeBool(m_forced);
}

bool layer_substitute_all::readDataFromTPF(tpf_read_interface& in) {
  if (!layer_substitution::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_forced = in.context().readBool();
  return true;
}

void layer_substitute_all::readTPF(tpf_read_interface& in) {
  // The constructor arguments are placeholders, which readDataFromTPF() replaces with the stored
  // values.
  in.defineAndRead(new layer_substitute_all({}, false));
}

void layer_substitute_by_name::initialize(const model* owner) const {
  // The new layer is made even if the old name isn't found afterwards; perform() then moves
  // nothing.
  layer_substitution::initialize(owner);
  m_oldIndex = layerIndex(owner, m_oldName);
}

void layer_substitute_by_name::initializeForExternal(const model& shown) const {
  m_oldIndex = layerIndex(&shown, m_oldName);
  // Without the old layer no node of that model can match, so its graph is spared a guest layer
  // that would stay empty.
  if (m_oldIndex >= 0) layer_substitution::initializeForExternal(shown);
}

bool layer_substitute_by_name::perform(scene_node* node) const {
  // The first test matters when the old name is missing: m_oldIndex is then -1, and the comparison
  // alone could match nodes that lie on no layer.
  return m_oldIndex >= 0 && node->getLayerIndex() == m_oldIndex && moveToNewLayer(node);
}

void layer_substitute_by_name::writeDataToTPF(tpf_write_interface& out) const {
  layer_substitution::writeDataToTPF(out);
  writeNameLevel(out, m_oldName);
}

bool layer_substitute_by_name::readDataFromTPF(tpf_read_interface& in) {
  return layer_substitution::readDataFromTPF(in) && readNameLevel(in, m_oldName);
}

void layer_substitute_by_name::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new layer_substitute_by_name({}, {}));
}

// ---- Materials

void surface_material_substitution::initialize(const model* owner) const {
  surface_material* material = materialNamed(owner, m_newName);
  // A null shader switches the rule off, since perform() and performOnFace() both test it.
  // Otherwise all sides that are chosen share this one shader.
  m_shader = material ? new layered_shader({material}) : nullptr;
  // The cached styles hold the previous shader, and their keys are bare pointers to styles that
  // may have changed since, so they must not be carried over.
  m_faceStyles.clear();
}

void surface_material_substitution::removeUsedSurfaceMaterials(surface_materials_unused& unused) {
  // The first shader is the new material itself, as initialize() built the layered shader from
  // nothing else.
  if (m_shader) unused.materialUsed(m_shader->getFirstShader());
}

bool surface_material_substitution::perform(scene_node* node) const {
  bool applied = false;
  for (const bool front : {true, false}) {
    // The sides are decided separately, so one of them may be replaced while the other keeps its
    // look. The style passed on may be null, and isChosen() has to cope with that.
    if (!m_shader || !isChosen(node->getSurfaceStyle(front), *node)) continue;
    node->setLayeredShader(front, m_shader.get());
    applied = true;
  }
  return applied;
}

bool surface_material_substitution::performOnFace(scene_shell& shell, int face, bool front) const {
  const surface_side_style* const own = shell.getOwnFaceStyle(face, front);
  // A face without a style of its own is left to perform(), which treats the shell as a whole. The
  // test for null can't be left to isChosen(), because the rule by layer accepts sides without a
  // style, and own is dereferenced below.
  if (!m_shader || !own || !isChosen(own, shell)) return false;
  // The index operator inserts a null reference for a style seen for the first time, and the copy
  // is then stored through it. If 1000 faces share one style, they also share one copy. The
  // original stays unchanged.
  kr::Reference<surface_side_style>& style = m_faceStyles[own];
  if (!style) {
    style = own->copyWith(m_shader);
    style->setFillAreaStyle(nullptr);  // whose colour would hide that of the material
  }
  shell.overrideFaceStyle(face, front, style.get());
  return true;
}

bool surface_material_substitution::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  file.printf("%s  new material name = \"%s\"\n", file.spaces(level + 1), m_newName.asMultibyte());
  return true;
}

void surface_material_substitution::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  writeNameLevel(out, m_newName);
}

bool surface_material_substitution::readDataFromTPF(tpf_read_interface& in) {
  return entity::readDataFromTPF(in) && readNameLevel(in, m_newName);
}

bool surface_material_substitute_all::isChosen(const surface_side_style* style,
                                               const scene_node&) const {
  // The pointer converts to bool, so sides without a style are left alone.
  return style;
}

void surface_material_substitute_all::writeDataToTPF(tpf_write_interface& out) const {
  surface_material_substitution::writeDataToTPF(out);
  // This class has no data, but still writes its level, which the reader has to consume in turn.
  emptySubPacket(out);
}

bool surface_material_substitute_all::readDataFromTPF(tpf_read_interface& in) {
  if (!surface_material_substitution::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void surface_material_substitute_all::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new surface_material_substitute_all(IString()));
}

void surface_material_substitute_by_layer::initialize(const model* owner) const {
  surface_material_substitution::initialize(owner);
  m_layerIndex = layerIndex(owner, m_layerName);
}

void surface_material_substitute_by_layer::initializeForExternal(const model& shown) const {
  // Just the layer is looked up again. The shader from initialize() stays in use, so external
  // nodes get the material of the rule's own model.
  m_layerIndex = layerIndex(&shown, m_layerName);
}

bool surface_material_substitute_by_layer::isChosen(const surface_side_style*,
                                                    const scene_node& node) const {
  // The style plays no part, so sides without one get the material too. As with layers, a missing
  // name must not match nodes that lie on no layer.
  return m_layerIndex >= 0 && node.getLayerIndex() == m_layerIndex;
}

bool surface_material_substitute_by_layer::dump(dump_file& file, int level,
                                                const char* role) const {
  if (!surface_material_substitution::dump(file, level, role)) return false;
  file.printf("%s  layer name = \"%s\"\n", file.spaces(level + 1), m_layerName.asMultibyte());
  return true;
}

void surface_material_substitute_by_layer::writeDataToTPF(tpf_write_interface& out) const {
  surface_material_substitution::writeDataToTPF(out);
  writeNameLevel(out, m_layerName);
}

bool surface_material_substitute_by_layer::readDataFromTPF(tpf_read_interface& in) {
  return surface_material_substitution::readDataFromTPF(in) && readNameLevel(in, m_layerName);
}

void surface_material_substitute_by_layer::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new surface_material_substitute_by_layer({}, {}));
}

void surface_material_substitute_by_name::initialize(const model* owner) const {
  surface_material_substitution::initialize(owner);
  m_oldMaterial = materialNamed(owner, m_oldName);
}

void surface_material_substitute_by_name::initializeForExternal(const model& shown) const {
  // Materials are compared by address, and the external model has its own object under the same
  // name, hence the second lookup.
  m_oldMaterial = materialNamed(&shown, m_oldName);
}

bool surface_material_substitute_by_name::isChosen(const surface_side_style* style,
                                                   const scene_node&) const {
  const layered_shader* const shader = style ? style->getLayeredShader() : nullptr;
  // Just the first material counts: with "old" as the old name, a shader of "old" and "other" is
  // chosen, but one of "other" and "old" is not. A name that wasn't found leaves m_oldMaterial
  // null and chooses nothing.
  return m_oldMaterial && shader && shader->getFirstShader() == m_oldMaterial.get();
}

void surface_material_substitute_by_name::removeUsedSurfaceMaterials(
    surface_materials_unused& unused) {
  surface_material_substitution::removeUsedSurfaceMaterials(unused);
  // The old material counts as used as well, because the rule finds it by name. Call this before
  // initializeForExternal(), which would put the other model's material here.
  unused.materialUsed(m_oldMaterial.get());
}

bool surface_material_substitute_by_name::dump(dump_file& file, int level, const char* role) const {
  if (!surface_material_substitution::dump(file, level, role)) return false;
  file.printf("%s  old material name = %s\n", file.spaces(level + 1), m_oldName.asMultibyte());
  return true;
}

void surface_material_substitute_by_name::writeDataToTPF(tpf_write_interface& out) const {
  surface_material_substitution::writeDataToTPF(out);
  writeNameLevel(out, m_oldName);
}

bool surface_material_substitute_by_name::readDataFromTPF(tpf_read_interface& in) {
  return surface_material_substitution::readDataFromTPF(in) && readNameLevel(in, m_oldName);
}

void surface_material_substitute_by_name::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new surface_material_substitute_by_name({}, {}));
}

void surface_material_substitute_by_rgb_value::getRGB(float& red, float& green, float& blue) const {
  red = m_rgb[0];
  green = m_rgb[1];
  blue = m_rgb[2];
}

bool surface_material_substitute_by_rgb_value::isChosen(const surface_side_style* style,
                                                        const scene_node&) const {
  double rgb[3];
  // The style's double is rounded to float first, like the stored value. Against 0.5, a component
  // of 0.50009 is near enough, while 0.5001 is not, as its difference as a float is just above the
  // tolerance.
  const auto near = [](double a, float b) { return std::abs(float(a) - b) < kColourTolerance; };
  // The order protects the array, which has no initial values: it is read only after getRGB() has
  // succeeded. All three components have to be near.
  return style && style->getRGB(rgb[0], rgb[1], rgb[2]) && std::ranges::equal(rgb, m_rgb, near);
}

bool surface_material_substitute_by_rgb_value::dump(dump_file& file, int level,
                                                    const char* role) const {
  if (!surface_material_substitution::dump(file, level, role)) return false;
  // Five decimals, one more than the tolerance has, so that values on either side of it can be
  // told apart.
  file.printf("%s  rgb value = (%.5f %.5f %.5f)\n", file.spaces(level + 1), m_rgb[0], m_rgb[1],
              m_rgb[2]);
  return true;
}

void surface_material_substitute_by_rgb_value::writeDataToTPF(tpf_write_interface& out) const {
  surface_material_substitution::writeDataToTPF(out);
  const sub_packet group(out);
  // All three components share one level, as red, green and blue, and are read back in that order.
  for (float component : m_rgb) out.context().writeFloat(component);
}

bool surface_material_substitute_by_rgb_value::readDataFromTPF(tpf_read_interface& in) {
  if (!surface_material_substitution::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  for (float& component : m_rgb) in.context().readFloat(component);
  return true;
}

void surface_material_substitute_by_rgb_value::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new surface_material_substitute_by_rgb_value({}, 0, 0, 0));
}

}  // namespace krModelDefn
