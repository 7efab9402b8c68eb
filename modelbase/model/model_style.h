#pragma once

#include "krRTB/Signal.h"
#include "modelbase/material/own_materials.h"
#include "modelbase/material/shader_table.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class appearance_substitution;
class scene_graph;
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
  explicit model_style(model& owner);
  ~model_style();

  // Positions hold until a material is removed, with or without `refresh`.
  int getNumMaterials(bool /*refresh*/ = true) const { return m_materials.size(); }
  surface_material* getSurfaceMaterial(int i) const { return m_materials[i]; }
  surface_material* getSurfaceMaterial(const krString::IString& name) const {  // null for none
    return m_materials.find(name);
  }
  surface_material* getSurfaceMaterial(const label* name) const;
  surface_material* createSurfaceMaterial(const kr::Reference<label>& name);  // unless there is one
  // With `replace`, a material of the same name takes the other's content; without, it is false.
  bool importMaterial(const surface_material* material, bool replace);
  int importMaterials(model* other, bool replace);

  int getNumLayeredShaders() const { return m_shaders.size(); }
  layered_shader* getLayeredShader(int i) const { return m_shaders[i]; }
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
  // Applies them, and those of the external models that the graph shows (see appearance_rules.h).
  void setGraphAppearance(scene_graph* graph);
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
  void adoptMaterialsOf(const kr::vector<const layered_shader*>& shaders);
  void showCopiesIn(int shader);

  own_materials m_materials;
  kr::vector<kr::Reference<appearance_substitution>> m_substitutions;
  shader_table m_shaders;
};

}  // namespace krModelDefn
