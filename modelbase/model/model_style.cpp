#include "modelbase/model/model_style.h"

#include <algorithm>

#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/material_copier.h"
#include "modelbase/material/material_home.h"
#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/material_assets.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/side_styles.h"
#include "modelbase/style/own_side_styles.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/texture/file_texture_externalize.h"
#include "modelbase/texture/file_texture_internalize.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

using krString::IString;

namespace {

using Substitutions = kr::vector<kr::Reference<appearance_substitution>>;
using MaterialSet = kr::unordered_set<const surface_material*>;

IString nameOf(const surface_material& material) {
  return material.getName() ? material.getName()->asIString() : IString();
}

unsigned addToHash(unsigned hash, const surface_material* material) {
  return kr::combineHashes(hash, kr::hash<const surface_material*>()(material));
}

unsigned hashOf(const layered_shader& shader) {
  unsigned hash = 0;
  for (int i = 0; i < shader.getNumShaders(); ++i) hash = addToHash(hash, shader.getShader(i));
  return hash;
}

std::shared_ptr<const model> homeOf(const surface_material* material) {
  const material_home* const home = material ? material->getHome() : nullptr;
  return home ? home->getModel() : nullptr;
}

void clearOverrides(scene_node& node) {
  node.setLayeredShader(true, nullptr);
  node.setLayeredShader(false, nullptr);
  node.setLayerOverrideIndex(-1);
  if (typeid(node) == typeid(scene_shell)) static_cast<scene_shell&>(node).dropFaceOverrides();
}

// At each face the first rule that fits wins, as at a node.
class FaceRules {
 public:
  explicit FaceRules(scene_node& node)
      : m_shell(typeid(node) == typeid(scene_shell) ? static_cast<scene_shell*>(&node) : nullptr) {}

  void apply(const surface_material_substitution& rule) {
    for (const bool front : {true, false})
      for (int face = 0; m_shell && face < m_shell->numFaceStyles(front); ++face)
        if (const int side = 2 * face + front;
            !m_done.contains(side) && rule.performOnFace(*m_shell, face, front))
          m_done.insert(side);
  }
  bool hasPainted() const { return !m_done.isEmpty(); }

 private:
  scene_shell* const m_shell;
  kr::unordered_set<int> m_done;
};

// Whether they have painted faces.
bool substitute(const Substitutions& substitutions, scene_node& node) {
  bool materialDone = false, layerDone = false;
  FaceRules faces(node);
  for (const kr::Reference<appearance_substitution>& rule : substitutions) {
    if (const auto* paint = dynamic_cast<const surface_material_substitution*>(rule.get())) {
      materialDone = materialDone || rule->perform(&node);
      faces.apply(*paint);
    } else if (dynamic_cast<const layer_substitute_all*>(rule.get()))
      layerDone |= rule->perform(&node);
    else if (dynamic_cast<const layer_substitution*>(rule.get()))
      layerDone = layerDone || rule->perform(&node);
  }
  return faces.hasPainted();
}

// Visits each graph of an external model together with one that shows it, and whose present rules
// have not been applied to it.
template <class Visit>
void forEachMissingGuest(scene_graph& top, Visit visit) {
  for (scene_graph* const guest : top.getShownGraphs()) {
    if (!guest->hasExternalModels()) continue;
    for (scene_graph* const shown : guest->getShownGraphs())
      if (shown != guest && !shown->hasRulesOf(*guest)) visit(*guest, *shown);
  }
}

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
class StyleShaders : public scene_graph_traversal {
 public:
  explicit StyleShaders(const scene_graph& graph) : scene_graph_traversal(&graph) {
    enableAllChoices(true);
    enableVisitOnce(true);
    traverse();
  }

  kr::vector<const layered_shader*> found;

 private:
  bool preNode(scene_node* node) override {
    clearOverrides(*node);
    for (const bool front : {true, false}) add(node->getSurfaceStyle(front));
    return true;
  }
  void visitShell(scene_shell* node) override {
    if (node->numFaceStyles(true) + node->numFaceStyles(false) > 0)
      forEachSideStyle(*node, [&](const surface_side_style* style) { add(style); });
  }
  bool preExternalModel(scene_external_model*) override { return false; }

  void add(const surface_side_style* style) {
    const layered_shader* const shader = style ? style->getLayeredShader() : nullptr;
    if (shader && m_met.insert(shader).second) found.append(shader);
  }

  kr::unordered_set<const layered_shader*> m_met;
};

template <class T>
void writeParts(tpf_write_interface& writer, const kr::vector<kr::Reference<T>>& parts) {
  writer.context().writeInt(parts.size());
  for (const kr::Reference<T>& part : parts) writer.writePart(part.get());
}

template <class T>
kr::vector<kr::Reference<T>> readParts(tpf_read_interface& reader) {
  kr::vector<kr::Reference<T>> parts;
  for (int n = reader.readCount(); n > 0; --n)
    if (T* const part = reader.readReference<T>()) parts.append(part);
  return parts;
}

}  // namespace

model_style::model_style() = default;
model_style::~model_style() = default;

surface_material* model_style::getSurfaceMaterial(const IString& name) const {
  return m_materials.find(name);
}

surface_material* model_style::getSurfaceMaterial(const label* name) const {
  return name ? getSurfaceMaterial(name->asIString()) : nullptr;
}

void model_style::addMaterial(surface_material* material) {
  m_copies.eraseMatching(material->getName());  // it stands for itself
  m_materials.put(nameOf(*material), material);
  m_owner->savedStates.follow(*material);  // the model hears only of those that are shown
}

void model_style::addOwnMaterial(surface_material* material) {
  if (!m_home) m_home = std::make_shared<material_home>(*m_owner);
  material->setHome(m_home);
  addMaterial(material);
}

surface_material* model_style::createSurfaceMaterial(const kr::Reference<label>& name) {
  if (!name) return nullptr;
  if (!getSurfaceMaterial(name.get())) addOwnMaterial(new surface_material(name));
  return getSurfaceMaterial(name.get());
}

bool model_style::importMaterial(const surface_material* material, bool replace) {
  const std::shared_ptr<const model> home = homeOf(material);
  material_copier copier(home.get(), *m_owner);
  if (!material || !takeOver(const_cast<surface_material&>(*material), copier, replace))
    return false;
  indexShaders();
  kr::vector<int> positions;
  for (auto [at, end] = m_shadersOfMaterial.equal_range(material->getName()); at != end; ++at)
    positions.append(at->second);
  for (const int i : positions) replaceOriginals(i);
  return true;
}

int model_style::importMaterials(model* other, bool replace) {
  material_copier copier(other, *m_owner);
  int count = 0;
  for (int i = 0; other && i < other->style.getNumMaterials(); ++i)
    count += takeOver(*other->style.getSurfaceMaterial(i), copier, replace);
  for (int i = 0; i < m_shaders.size(); ++i) replaceOriginals(i);
  return count;
}

bool model_style::takeOver(surface_material& original, material_copier& copier, bool replace) {
  surface_material* const own = getSurfaceMaterial(nameOf(original));
  if (own == &original || (own && !replace)) return replace;
  const kr::Reference<surface_material> copy = copier.copy(original);
  surface_material* const given = copy ? copy.get() : &original;
  // Shaders may still have an earlier copy that was removed as unused.
  const auto earlier = copy ? m_copies.find(original.getName()) : m_copies.end();
  kr::Reference<surface_material> taken = own ? own : given;
  if (!own && earlier != m_copies.end()) taken = earlier.value();
  if (taken != given) taken->copyContentFrom(given);
  if (!own) {
    taken->setAsset(original.getAsset());
    copy ? addOwnMaterial(taken.get()) : addMaterial(taken.get());
  }
  if (copy) m_copies[original.getName()] = taken;
  return true;
}

// In a shader that was there before the import.
void model_style::replaceOriginals(int position) {
  const kr::Reference<layered_shader> own = withCopies(*m_shaders[position]);
  if (!own) return;
  m_replacedShaders.append(m_shaders[position]);
  m_shaders[position] = own;
  follow(*own);
  if (position < m_numIndexed) addToIndex(position);
}

// Rules, assets, and pictures under names that lead to them, know only the materials of their
// model. Others come with a product of another model, or when something is painted with them.
void model_style::adoptMaterialsWithoutRules(const scene_graph& graph) {
  for (const layered_shader* const shader : StyleShaders(graph).found)
    for (int i = 0; i < shader->getNumShaders(); ++i)
      adopt(const_cast<surface_material&>(*shader->getShader(i)));
}

void model_style::adopt(surface_material& shown) {
  const label* const given = shown.getName();
  if (!given || getSurfaceMaterial(given) == &shown || m_copies.contains(given)) return;
  const IString name = freeNameLike(given->asIString());
  const std::shared_ptr<const model> home = homeOf(&shown);
  if (!home || home.get() == m_owner) {  // the host's own one, which he may go on editing
    if (name != given->asIString()) shown.rename(new label(name));
    return addOwnMaterial(&shown);
  }
  bool hasPictures = false;
  forEachFileChannel(shown, [&](auto&) { hasPictures = true; });
  if (!hasPictures && name == given->asIString()) return addMaterial(&shown);
  const kr::Reference own = material_copier(home.get(), *m_owner).copyUnder(new label(name), shown);
  addOwnMaterial(own.get());
  m_copies[given] = own;
}

IString model_style::freeNameLike(const IString& name) {
  if (!getSurfaceMaterial(name)) return name;
  int& number = m_lastNumbers.insert(name, 1).first.value();
  IString numbered;
  do numbered = label::append_(name, ++number);
  while (getSurfaceMaterial(numbered));
  return numbered;
}

void model_style::showCopies(scene_graph& graph) {
  if (m_copies.isEmpty()) return;
  own_side_styles styles(*this);
  const auto ownOf = [&](const surface_side_style* style) {
    return styles.get(const_cast<surface_side_style*>(style));
  };
  forEachNode(&graph, node_range::kOwn, [&](scene_node& node) {
    auto* const shell = dynamic_cast<scene_shell*>(&node);
    for (const bool front : {true, false}) {
      node.setSurfaceStyle(front, ownOf(node.getSurfaceStyle(front)).get());
      for (int face = 0; shell && face < shell->numFaceStyles(front); ++face)
        shell->setFaceStyle(face, front, ownOf(shell->getOwnFaceStyle(face, front)).get());
    }
  });
}

model_style::Materials model_style::withCopies(Materials materials) const {
  for (kr::Reference<surface_material>& material : materials) {
    const auto copy = m_copies.find(material ? material->getName() : nullptr);
    if (copy != m_copies.end()) material = copy.value();
  }
  return materials;
}

// Null for one that needs none.
kr::Reference<layered_shader> model_style::withCopies(const layered_shader& shader) const {
  Materials materials;
  for (int i = 0; i < shader.getNumShaders() && !m_copies.isEmpty(); ++i)
    materials.append(const_cast<surface_material*>(shader.getShader(i)));
  const Materials own = withCopies(materials);
  return own == materials ? nullptr : new layered_shader(own);
}

void model_style::indexShaders() const {
  for (; m_numIndexed < m_shaders.size(); ++m_numIndexed) addToIndex(m_numIndexed);
}

void model_style::addToIndex(int position) const {
  const layered_shader& shader = *m_shaders[position];
  m_shaderIndex.emplace(hashOf(shader), position);
  for (int i = 0; i < shader.getNumShaders(); ++i)
    m_shadersOfMaterial.emplace(shader.getShader(i)->getName(), position);
}

template <class Wanted>
layered_shader* model_style::findShader(unsigned hash, const Wanted& wanted) const {
  indexShaders();
  int first = m_shaders.size();
  for (auto [at, end] = m_shaderIndex.equal_range(hash); at != end; ++at)
    if (at->second < first && m_shaders[at->second]->isEqual(wanted)) first = at->second;
  return first < m_shaders.size() ? m_shaders[first].get() : nullptr;
}

// A change that starts at the shader is one of its list of materials.
template <class Change>
void model_style::shaderModified(Change& change) {
  if (!change.isRoot()) return;
  m_numIndexed = 0;
  m_shaderIndex.clear();
  m_shadersOfMaterial.clear();
}

layered_shader* model_style::addShader(const kr::Reference<layered_shader>& shader) {
  m_shaders.append(shader);
  follow(*shader);
  return shader.get();
}

void model_style::follow(layered_shader& shader) {
  using krRTB::MemberFunction;
  shader.valueSignal.addCallback(
      new MemberFunction(this, &model_style::shaderModified<value_modification>), m_client);
  shader.appearanceSignal.addCallback(
      new MemberFunction(this, &model_style::shaderModified<appearance_modification>), m_client);
}

layered_shader* model_style::getLayeredShader(const layered_shader* equal) const {
  if (!equal) return nullptr;
  const kr::Reference<layered_shader> copy = withCopies(*equal);
  const layered_shader* const wanted = copy ? copy.get() : equal;
  return findShader(hashOf(*wanted), wanted);
}

layered_shader* model_style::createLayeredShader(const Materials& materials) {
  const Materials own = withCopies(materials);
  unsigned hash = 0;
  for (const auto& material : own) hash = addToHash(hash, material.get());
  layered_shader* const known = findShader(hash, own);
  return known ? known : addShader(new layered_shader(own));
}

layered_shader* model_style::createLayeredShader(kr::Reference<surface_material> material) {
  return createLayeredShader(Materials{material});
}

layered_shader* model_style::getUniqueShader(kr::Reference<layered_shader> shader) {
  layered_shader* const known = getLayeredShader(shader.get());
  if (known || !shader) return known;
  const kr::Reference<layered_shader> copy = withCopies(*shader);
  return addShader(copy ? copy : shader);
}

layered_shader* model_style::getOwnShader(layered_shader* shader) {
  return shader && withCopies(*shader) ? getUniqueShader(shader) : shader;
}

// Equal shaders have the very same materials, so replacing has nothing to copy.
bool model_style::importShader(const layered_shader* shader, bool replace) {
  if (!shader) return false;
  if (getLayeredShader(shader)) return replace;
  getUniqueShader(const_cast<layered_shader*>(shader));
  return true;
}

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

// Each model's own rules come first, and then those of the models that show it, the outermost last.
void model_style::setGraphAppearance(scene_graph* graph) {
  if (!graph) return;
  for (scene_graph* const shown : graph->getShownGraphs())
    shown->getModel()->style.setOwnAppearance(*shown);
  applyMissingRules(*graph);
}

void model_style::updateExternalAppearance(scene_graph& graph) {
  kr::unordered_set<scene_graph*> incomplete;
  forEachMissingGuest(graph, [&](scene_graph&, scene_graph& shown) { incomplete.insert(&shown); });
  for (scene_graph* const shown : incomplete) shown->getModel()->style.setOwnAppearance(*shown);
  if (!incomplete.isEmpty()) applyMissingRules(graph);
}

void model_style::applyMissingRules(scene_graph& top) {
  forEachMissingGuest(top, [](scene_graph& guest, scene_graph& shown) {
    const model_style& style = guest.getModel()->style;
    style.applyToExternal(shown);
    shown.noteRulesOf(guest, style.getNumSubstitutions() > 0);
  });
}

void model_style::followRulesOf(const kr::vector<const scene_graph*>& above) {
  scene_graph& shown = *m_owner->sceneGraph.getGraph();
  if (shown.isRuledBy(above)) return;
  setOwnAppearance(shown);
  for (int i = above.size() - 1; i >= 0; --i) {
    const model_style& style = above[i]->getModel()->style;
    style.applyToExternal(shown);
    shown.noteRulesOf(*above[i], style.getNumSubstitutions() > 0);
  }
}

void model_style::dropAppearance(scene_graph& graph) {
  graph.dropGuests();
  forEachNode(&graph, node_range::kOwn, clearOverrides);
}

void model_style::setOwnAppearance(scene_graph& graph) {
  graph.dropGuests();
  adoptMaterialsWithoutRules(graph);
  showCopies(graph);
  for (const auto& rule : m_substitutions) rule->initialize(m_owner);
  bool hasPaintedFaces = false;
  if (!m_substitutions.isEmpty())
    forEachNode(&graph, node_range::kOwn,
                [&](scene_node& node) { hasPaintedFaces |= substitute(m_substitutions, node); });
  graph.notePaintedFaces(hasPaintedFaces);
}

void model_style::applyToExternal(scene_graph& shown) const {
  if (m_substitutions.isEmpty()) return;
  for (const auto& rule : m_substitutions) {
    rule->initialize(m_owner);
    rule->initializeForExternal(*shown.getModel());
  }
  forEachNode(&shown, node_range::kOwn,
              [&](scene_node& node) { substitute(m_substitutions, node); });
}

int model_style::removeUnusedMaterials() {
  if (m_materials.size() == 0) return 0;
  surface_materials_unused unused(m_owner);
  if (scene_graph* const graph = m_owner->sceneGraph.getGraph()) showCopies(*graph);
  const MaterialSet shown = materialsShownBy(m_owner->sceneGraph.getGraph());
  const auto used =
      std::ranges::remove_if(unused.materials, [&](const auto* m) { return shown.contains(m); });
  unused.materials.erase(used.begin(), used.end());
  for (const auto& rule : m_substitutions) {
    auto* const materialRule = dynamic_cast<surface_material_substitution*>(rule.get());
    if (!materialRule) continue;
    materialRule->initialize(m_owner);
    materialRule->removeUsedSurfaceMaterials(unused);
  }
  if (unused.materials.isEmpty()) return 0;

  removingUnusedMaterials.send(unused);
  for (const surface_material* const material : unused.materials) {
    const IString name = nameOf(*material);
    krOS::AppOutput::getInstance().info("Removing surface material %S\n", name);
    m_materials.erase(name);
  }
  return unused.materials.size();
}

bool model_style::internalizeFileTextures(int& missingCount, int& differentCount) {
  missingCount = differentCount = 0;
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

void model_style::modelEnds() {
  if (m_home) m_home->modelEnds();
}

void model_style::dump(dump_file& out, int level) const {
  out.printf("%s  number of surface_materials = %d\n", out.spaces(level + 1), m_materials.size());
  for (const auto& entry : m_materials) entry.record->dump(out, level + 1, nullptr);
  if (m_substitutions.isEmpty()) return;
  out.printf("%s  number of surface_material_substitutions = %d\n", out.spaces(level + 1),
             m_substitutions.size());
  for (const auto& rule : m_substitutions) rule->dump(out, level + 1, nullptr);
}

void model_style::writeDataToTPF(tpf_write_interface& writer) const {
  const sub_packet group(writer);
  writer.context().writeInt(m_materials.size());
  for (const auto& entry : m_materials) writer.writePart(entry.record.get());
  writeParts(writer, m_substitutions);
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
  for (const auto& material : readParts<surface_material>(reader)) addOwnMaterial(material.get());
  m_substitutions = readParts<appearance_substitution>(reader);
  if (enterChunk(reader)) {
    for (const auto& shader : readParts<layered_shader>(reader)) addShader(shader);
  }
  if (enterChunk(reader)) readMaterialAssets(reader, *this);
  return true;
}

}  // namespace krModelDefn
