/*
 * Keeps a model's materials, layered shaders and substitutions, and dresses scene graphs with
 * them. Materials of other models can have copies here, and shaders and styles are led to these
 * copies before they are looked up, stored or shown. Materials are compared by their address, so a
 * foreign original and its copy are two different ones, and many steps depend on the copies being
 * put in first. Saving writes materials, substitutions, shaders and assets in this order, and
 * reading must follow it.
 */
#include "modelbase/model/model_style.h"

#include <algorithm>

#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/material_assets.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/side_styles.h"
#include "modelbase/style/appearance_rules.h"
#include "modelbase/style/own_side_styles.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/texture/file_texture_externalize.h"
#include "modelbase/texture/file_texture_internalize.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

using krString::IString;

namespace {

using MaterialSet = kr::unordered_set<const surface_material*>;

// Gathers the materials of the nodes' shaders and of their side styles, for front and back. It
// goes into external models as well, so that a material that shows only there doesn't count as
// unused.
MaterialSet materialsShownBy(const scene_graph* graph) {
  MaterialSet used;
  const auto addShader = [&](const layered_shader* shader) {
    for (int i = 0; shader && i < shader->getNumShaders(); ++i) used.insert(shader->getShader(i));
  };
  forEachNode(graph, node_range::kWithExternalModels, [&](scene_node& node) {
    for (const bool front : {true, false}) addShader(node.getLayeredShader(front));
    forEachSideStyle(node, [&](const surface_side_style* style) {
      if (style) addShader(style->getLayeredShader());
    });
  });
  return used;
}

// Takes the overrides from a graph's own nodes, and finds the shaders that the styles of nodes and
// faces have. In one walk, as the way to a node of a large graph takes longer than all that.
class DropOverridesAndFindShaders : public scene_graph_traversal {
 public:
  // The walk runs within the constructor, when the members are ready. Virtual calls reach the
  // methods below then, but wouldn't reach those of a derived class.
  explicit DropOverridesAndFindShaders(const scene_graph& graph) : scene_graph_traversal(&graph) {
    enableAllChoices(true);
    enableVisitOnce(true);
    traverse();
  }

  kr::vector<const layered_shader*> shaders;

 private:
  bool preNode(scene_node* node) override {
    // Comes first, so that the styles are read as they are without overrides.
    dropOverrides(*node);
    for (const bool front : {true, false}) add(node->getSurfaceStyle(front));
    return true;
  }
  void visitShell(scene_shell* node) override {
    // The styles of the shell's two sides were already added by preNode(), so a shell without face
    // styles has nothing more to tell.
    if (node->numFaceStyles(true) + node->numFaceStyles(false) > 0)
      forEachSideStyle(*node, [&](const surface_side_style* style) { add(style); });
  }
  bool preExternalModel(scene_external_model*) override { return false; }

  void add(const surface_side_style* style) {
    const layered_shader* const shader = style ? style->getLayeredShader() : nullptr;
    if (shader && m_met.insert(shader).second) shaders.append(shader);
  }

  kr::unordered_set<const layered_shader*> m_met;
};

template <class Parts>
void writeParts(tpf_write_interface& writer, const Parts& parts) {
  writer.context().writeInt(parts.size());
  // This gives a plain pointer whether the container yields references or pointers.
  for (int i = 0; i < parts.size(); ++i) writer.writePart(&*parts[i]);
}

template <class T>
kr::vector<kr::Reference<T>> readParts(tpf_read_interface& reader) {
  kr::vector<kr::Reference<T>> parts;
  // What can't be read as a T is left out, so there may be fewer parts than were counted. All n
  // entries are still read, since what follows them would otherwise be read from the wrong place.
  for (int n = reader.readCount(); n > 0; --n)
    if (T* const part = reader.readReference<T>()) parts.append(part);
  return parts;
}

}  // namespace

model_style::model_style(model& owner) : m_materials(owner) {}
model_style::~model_style() = default;

surface_material* model_style::getSurfaceMaterial(const label* name) const {
  return name ? getSurfaceMaterial(name->asIString()) : nullptr;
}

surface_material* model_style::createSurfaceMaterial(const kr::Reference<label>& name) {
  if (!name) return nullptr;
  if (!getSurfaceMaterial(name.get())) m_materials.add(new surface_material(name));
  return getSurfaceMaterial(name.get());
}

bool model_style::importMaterial(const surface_material* material, bool replace) {
  if (!material || !m_materials.takeOver(const_cast<surface_material&>(*material), replace))
    return false;
  // Only shaders with a material of this name can be affected, so the others are left alone.
  for (const int i : m_shaders.findUsersOf(material->getName())) showCopiesIn(i);
  return true;
}

int model_style::importMaterials(model* other, bool replace) {
  const int count = other ? m_materials.takeOverAll(*other, replace) : 0;
  for (int i = 0; i < m_shaders.size(); ++i) showCopiesIn(i);
  return count;
}

// In a shader that was there before the import.
void model_style::showCopiesIn(int shader) {
  // Null means that none of the shader's materials has a copy, and the shader stays as it is.
  if (const kr::Reference own = m_materials.withCopies(*m_shaders[shader]))
    m_shaders.replace(shader, own);
}

// Rules, assets, and pictures under names that lead to them, know only the materials of their
// model. Others come with a product of another model, or when something is painted with them.
void model_style::adoptMaterialsOf(const kr::vector<const layered_shader*>& shaders) {
  for (const layered_shader* const shader : shaders)
    for (int i = 0; i < shader->getNumShaders(); ++i)
      m_materials.adopt(const_cast<surface_material&>(*shader->getShader(i)));
}

void model_style::showCopies(scene_graph& graph) {
  // Without copies no style can need another one, which spares the walk.
  if (!m_materials.hasCopies()) return;
  own_side_styles styles(*this);
  const auto ownOf = [&](const surface_side_style* style) {
    return styles.get(const_cast<surface_side_style*>(style));
  };
  forEachNode(&graph, node_range::kOwn, [&](scene_node& node) {
    auto* const shell = dynamic_cast<scene_shell*>(&node);
    for (const bool front : {true, false}) {
      node.setSurfaceStyle(front, ownOf(node.getSurfaceStyle(front)).get());
      // For a node that is no shell, the null pointer ends the loop before its first face.
      for (int face = 0; shell && face < shell->numFaceStyles(front); ++face)
        shell->setFaceStyle(face, front, ownOf(shell->getOwnFaceStyle(face, front)).get());
    }
  });
}

// Only looks, and adds nothing. If A is foreign and has the copy A2 here, a shader of A and B is
// searched for as one of A2 and B.
layered_shader* model_style::getLayeredShader(const layered_shader* equal) const {
  if (!equal) return nullptr;
  const kr::Reference<layered_shader> copy = m_materials.withCopies(*equal);
  return m_shaders.find(copy ? *copy : *equal);
}

layered_shader* model_style::createLayeredShader(
    const kr::vector<kr::Reference<surface_material>>& materials) {
  // Done before the search, so that a call with foreign materials and one with their copies end at
  // the same shader.
  const auto own = m_materials.withCopies(materials);
  layered_shader* const known = m_shaders.find(own);
  return known ? known : m_shaders.add(new layered_shader(own));
}

layered_shader* model_style::createLayeredShader(kr::Reference<surface_material> material) {
  return createLayeredShader(kr::vector<kr::Reference<surface_material>>{material});
}

layered_shader* model_style::getUniqueShader(kr::Reference<layered_shader> shader) {
  layered_shader* const known = getLayeredShader(shader.get());
  if (known || !shader) return known;
  // Made again, as getLayeredShader() tells only that nothing equal is known. If nothing has to be
  // copied, the caller's own shader object is stored.
  const kr::Reference<layered_shader> copy = m_materials.withCopies(*shader);
  return m_shaders.add(copy ? copy : shader);
}

// A shader in which nothing has to be copied comes back as it is, even if this model doesn't list
// it. Null stays null.
layered_shader* model_style::getOwnShader(layered_shader* shader) {
  return shader && m_materials.withCopies(*shader) ? getUniqueShader(shader) : shader;
}

// Equal shaders have the very same materials, so replacing has nothing to copy.
bool model_style::importShader(const layered_shader* shader, bool replace) {
  if (!shader) return false;
  // A known shader counts as imported when replace is set, although nothing changes.
  if (getLayeredShader(shader)) return replace;
  getUniqueShader(const_cast<layered_shader*>(shader));
  return true;
}

// Two new, different shaders and a known one give 2, or 3 with replace. Without another model it
// is 0.
int model_style::importShaders(model* other, bool replace) {
  int count = 0;
  for (int i = 0; other && i < other->style.getNumLayeredShaders(); ++i)
    count += importShader(other->style.getLayeredShader(i), replace);
  return count;
}

void model_style::addSubstitution(kr::Reference<appearance_substitution> substitution) {
  if (!substitution) return;
  m_substitutions.append(std::move(substitution));
  m_owner->announceAppearanceChange();
}

void model_style::deleteSubstitutions() {
  m_substitutions.clear();
  m_owner->announceAppearanceChange();
}

void model_style::setGraphAppearance(scene_graph* graph) {
  if (graph) renewAppearance(*graph);
}

// Leaves the graph bare, without applying any rules. setOwnAppearance() doesn't call this, since
// it drops the overrides in the walk that finds the shaders.
void model_style::dropAppearance(scene_graph& graph) {
  graph.dropGuests();
  forEachNode(&graph, node_range::kOwn, dropOverrides);
}

void model_style::setOwnAppearance(scene_graph& graph) {
  graph.dropGuests();
  // The order matters: showCopies() does nothing before there are copies, and the rules know only
  // the materials of this model. The temporary object lives until the call ends, so its list can
  // be passed by reference.
  adoptMaterialsOf(DropOverridesAndFindShaders(graph).shaders);
  showCopies(graph);
  graph.notePaintedFaces(applyRules(*m_owner, graph));
}

// Starts with a list of candidates and takes off what the graph shows and what the rules use.
// Whatever is left is announced and erased, and its number returned.
int model_style::removeUnusedMaterials() {
  if (m_materials.size() == 0) return 0;
  surface_materials_unused unused(m_owner);
  // Else the graph might still show foreign originals, and the copies that stand for them would
  // seem unused.
  if (scene_graph* const graph = m_owner->sceneGraph.getGraph()) showCopies(*graph);
  const MaterialSet shown = materialsShownBy(m_owner->sceneGraph.getGraph());
  const auto used =
      std::ranges::remove_if(unused.materials, [&](const auto* m) { return shown.contains(m); });
  // remove_if() only moves the entries to keep to the front and returns the rest, which is cut off
  // here.
  unused.materials.erase(used.begin(), used.end());
  for (const auto& rule : m_substitutions) {
    auto* const materialRule = dynamic_cast<surface_material_substitution*>(rule.get());
    if (!materialRule) continue;
    materialRule->initialize(m_owner);
    // The rule takes its materials off the list, so they stay even if no node shows them at the
    // moment.
    materialRule->removeUsedSurfaceMaterials(unused);
  }
  if (unused.materials.isEmpty()) return 0;

  // Sent before anything is erased, so that receivers still find the materials in the model.
  removingUnusedMaterials.send(unused);
  for (const surface_material* const material : unused.materials) {
    // A copy of the name, since the material it comes from may vanish while it is being erased by
    // that name.
    const IString name = own_materials::nameOf(*material);
    krOS::AppOutput::getInstance().info("Removing surface material %S\n", name);
    m_materials.erase(name);
  }
  // Only the length of the list counts here. Its pointers must not be followed any more.
  return unused.materials.size();
}

bool model_style::internalizeFileTextures(int& missingCount, int& differentCount) {
  missingCount = differentCount = 0;
  // Adds up the counts of this model and of the external ones that are loaded. With 2 pictures
  // missing here and 1 in a lamp, missingCount is 3, however often that lamp is shown.
  forEachLoadedModel(*m_owner, [&](model& m) {
    int missing, different;
    file_texture_internalize(&m, missing, different).internalizeAllFileTextures();
    missingCount += missing;
    differentCount += different;
  });
  return true;
}

bool model_style::externalizeFileTextures(const IString& folder, int& reusedCount,
                                          int& dupNameCount) {
  return file_texture_externalize(m_owner, folder, reusedCount, dupNameCount)
      .externalizeAllFileTextures();
}

void model_style::modelEnds() { m_materials.modelEnds(); }

void model_style::dump(dump_file& out, int level) const {
  out.printf("%s  number of surface_materials = %d\n", out.spaces(level + 1), m_materials.size());
  for (int i = 0; i < m_materials.size(); ++i) m_materials[i]->dump(out, level + 1, nullptr);
  if (m_substitutions.isEmpty()) return;
  out.printf("%s  number of surface_material_substitutions = %d\n", out.spaces(level + 1),
             m_substitutions.size());
  for (const auto& rule : m_substitutions) rule->dump(out, level + 1, nullptr);
}

void model_style::writeDataToTPF(tpf_write_interface& writer) const {
  const sub_packet group(writer);
  writeParts(writer, m_materials);
  writeParts(writer, m_substitutions);
  // Shaders and assets each begin a chunk, as readDataFromTPF() asks for each of them whether it
  // is there.
  writer.context().startChunk();
  {
    const no_edit list(writer);  // those that only styles name get into it when they are read
    writeParts(writer, m_shaders);
  }
  writer.context().startChunk();
  writeMaterialAssets(writer, *this);
}

bool model_style::readDataFromTPF(tpf_read_interface& reader) {
  const sub_packet group(reader);
  for (const auto& material : readParts<surface_material>(reader)) m_materials.add(material.get());
  // Replaces the substitutions, while materials and shaders are added to those that the model
  // already has.
  m_substitutions = readParts<appearance_substitution>(reader);
  // Without this chunk no shaders are added, and the reading still succeeds.
  if (enterChunk(reader)) {
    for (const auto& shader : readParts<layered_shader>(reader)) m_shaders.add(shader);
  }
  if (enterChunk(reader)) readMaterialAssets(reader, *this);
  return true;
}

}  // namespace krModelDefn
