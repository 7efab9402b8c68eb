#pragma once

#include <memory>
#include <unordered_map>

#include "krRTB/Signal.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"
#include "modelbase/model/record_table.h"

namespace krModelDefn {

class appearance_substitution;
class label;
class layered_shader;
class material_copier;
class material_home;
class scene_graph;
class surface_material;
class surface_materials_unused;

// The model's surface materials, which have unique names, its layered shaders, and the rules that
// override the appearance of scene nodes.
//
// What is imported is shared with the other model. Only materials with pictures are copied, since
// each model names its own files. Shaders with the originals then stand for shaders with the
// copies, also those that the scene graph's nodes have got from a host. If these show materials
// that were never imported, the model takes them in by itself, under free names: a second "red"
// becomes "red_2".
class model_style : public model_aspect {
 public:
  model_style();
  ~model_style();

  // Positions hold until a material is removed, with or without `refresh`.
  int getNumMaterials(bool /*refresh*/ = true) const { return m_materials.size(); }
  surface_material* getSurfaceMaterial(int i) const { return m_materials[i].record.get(); }
  surface_material* getSurfaceMaterial(const krString::IString& name) const;  // null for none
  surface_material* getSurfaceMaterial(const label* name) const;
  surface_material* createSurfaceMaterial(const kr::Reference<label>& name);  // unless there is one
  // With `replace`, a material of the same name takes the other's content; without, it is false.
  bool importMaterial(const surface_material* material, bool replace);
  int importMaterials(model* other, bool replace);

  int getNumLayeredShaders() const { return m_shaders.size(); }
  layered_shader* getLayeredShader(int i) const { return m_shaders[i].get(); }
  layered_shader* getLayeredShader(const layered_shader* equal) const;  // null for none
  // These three answer an equal shader if the model has one, and add one otherwise.
  layered_shader* createLayeredShader(const kr::vector<kr::Reference<surface_material>>& materials);
  layered_shader* createLayeredShader(kr::Reference<surface_material> material);
  layered_shader* getUniqueShader(kr::Reference<layered_shader> shader);
  // The shader itself, or the model's one with copies of its materials.
  layered_shader* getOwnShader(layered_shader* shader);
  bool importShader(const layered_shader* shader, bool replace);
  int importShaders(model* other, bool replace);

  void addSubstitution(kr::Reference<appearance_substitution> substitution);
  void deleteSubstitutions();
  int getNumSubstitutions() const { return m_substitutions.size(); }
  appearance_substitution* getSubstitution(int i) const { return m_substitutions[i].get(); }
  // Applies them. At a node the first rule for materials that fits wins, and so does the first for
  // layers, but for later rules that take all layers. In external models their own rules stay in
  // force where none of these fits.
  void setGraphAppearance(scene_graph* graph);
  // The same only for external models that were loaded, or have got their own looks, since then.
  void updateExternalAppearance(scene_graph& graph);
  // In one place, where these graphs lie above, the outermost first. Walks call it, as a part may
  // stand in several assemblies with rules of their own.
  void followRulesOf(const kr::vector<const scene_graph*>& above);
  void setOwnAppearance(scene_graph& graph);  // without external models, and rules of theirs
  void dropAppearance(scene_graph& graph);    // the same without any rules
  // Gives nodes that show originals of copied materials the copies.
  void showCopies(scene_graph& graph);

  int removeUnusedMaterials();  // returns their number
  // Sent before that: listeners take out of the list what they still use.
  krRTB::SignalArg<surface_materials_unused&> removingUnusedMaterials;

  // Reads the materials' picture files into the model; loaded external models do the same.
  bool internalizeFileTextures(int& missingCount, int& differentCount);
  // Writes the pictures that the model holds into a folder, and lets the materials name them there.
  bool externalizeFileTextures(const krString::IString& folder, int& reusedCount,
                               int& dupNameCount);

  void modelEnds();  // its materials may go on

  void dump(dump_file& out, int level) const;
  void writeDataToTPF(tpf_write_interface& writer) const;
  bool readDataFromTPF(tpf_read_interface& reader);

 private:
  using Materials = kr::vector<kr::Reference<surface_material>>;

  static void applyMissingRules(scene_graph& top);
  void applyToExternal(scene_graph& shown) const;
  void addMaterial(surface_material* material);
  void addOwnMaterial(surface_material* material);  // not shared with another model
  bool takeOver(surface_material& original, material_copier& copier, bool replace);
  void adoptMaterialsWithoutRules(const scene_graph& graph);
  void adopt(surface_material& shown);
  krString::IString freeNameLike(const krString::IString& name);
  void replaceOriginals(int position);
  Materials withCopies(Materials materials) const;
  kr::Reference<layered_shader> withCopies(const layered_shader& shader) const;
  layered_shader* addShader(const kr::Reference<layered_shader>& shader);
  void follow(layered_shader& shader);
  void indexShaders() const;
  void addToIndex(int position) const;
  template <class Wanted>
  layered_shader* findShader(unsigned hash, const Wanted& wanted) const;
  template <class Change>
  void shaderModified(Change& change);

  std::shared_ptr<material_home> m_home;  // of its own materials
  record_table<krString::IString, surface_material> m_materials;
  // By the label of the original, which stands for it without keeping its pictures in memory.
  kr::unordered_map<kr::Reference<const label>, kr::Reference<surface_material>> m_copies;
  kr::unordered_map<krString::IString, int> m_lastNumbers;  // after the names of adopted materials
  kr::vector<kr::Reference<appearance_substitution>> m_substitutions;
  kr::vector<kr::Reference<layered_shader>> m_shaders;
  kr::vector<kr::Reference<layered_shader>> m_replacedShaders;  // which hosts may still use
  // Positions of the first shaders by the hash of their materials, and by the name of each. Lookups
  // add the rest, and pass over shaders that no longer fit.
  mutable int m_numIndexed = 0;
  mutable std::unordered_multimap<unsigned, int> m_shaderIndex;
  mutable std::unordered_multimap<const label*, int> m_shadersOfMaterial;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
