#pragma once

#include "kr/unordered_map.h"
#include "modelbase/scene/scene_graph_layer.h"
#include "modelbase/style/surface_side_style.h"

// Rules that override how scene nodes look without touching their styles. The model's style aspect
// keeps them in a list, and applies them whenever the scene graph is refreshed.
namespace krModelDefn {

class model;
class scene_node;
class scene_shell;
class surface_materials_unused;

class appearance_substitution : public entity {
 public:
  using IString = krString::IString;

  // Looks the rule's names up in the model. A rule with a name that isn't found applies nowhere.
  virtual void initialize(const model* owner) const = 0;
  // After that, for the nodes of an external model: what the rule looks for has its name and number
  // there.
  virtual void initializeForExternal(const model& /*shown*/) const {}
  // Sets the node's overrides, and answers whether the rule applied.
  virtual bool perform(scene_node* node) const = 0;
  virtual const IString& getNewName() const = 0;
};

// Moves nodes to another layer, which is made if the graph lacks it. So one that the graph has, and
// hides, hides them, also those of external models.
class layer_substitution : public appearance_substitution {
 public:
  void initialize(const model* owner) const override;
  void initializeForExternal(const model& shown) const override;
  const IString& getNewName() const override { return m_newName; }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  explicit layer_substitution(const IString& newName) : m_newName(newName) {}

  virtual const char* getRuleDescription() const = 0;  // becomes that of a new layer
  bool moveToNewLayer(scene_node* node) const;

 private:
  IString m_newName;
  mutable int m_newIndex = -1;
  mutable scene_graph_layer m_newLayer;  // as the rule's model has it
};

// Moves the nodes of all layers; when forced, also those on none.
class layer_substitute_all : public layer_substitution {
 public:
  layer_substitute_all(const IString& newName, bool forced)
      : layer_substitution(newName), m_forced(forced) {}

  bool getForced() const { return m_forced; }
  bool perform(scene_node* node) const override;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  const char* getRuleDescription() const override { return "layer substitute all"; }

 private:
  bool m_forced;
};

// Moves the nodes of one layer. Unlike the rules for materials, it takes the old name first.
class layer_substitute_by_name : public layer_substitution {
 public:
  layer_substitute_by_name(const IString& oldName, const IString& newName)
      : layer_substitution(newName), m_oldName(oldName) {}

  const IString& getOldName() const { return m_oldName; }
  void initialize(const model* owner) const override;
  void initializeForExternal(const model& shown) const override;
  bool perform(scene_node* node) const override;

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  const char* getRuleDescription() const override { return "layer substitute by name"; }

 private:
  IString m_oldName;
  mutable int m_oldIndex = -1;
};

// Gives sides of nodes a shader that consists of one of the model's materials. Faces with styles of
// their own are asked one by one.
class surface_material_substitution : public appearance_substitution {
 public:
  void initialize(const model* owner) const override;
  bool perform(scene_node* node) const override;
  bool performOnFace(scene_shell& shell, int face, bool front) const;
  const IString& getNewName() const override { return m_newName; }
  // Strikes out the materials that the rule names. Call initialize() first.
  virtual void removeUsedSurfaceMaterials(surface_materials_unused& unused);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  explicit surface_material_substitution(const IString& newName) : m_newName(newName) {}

  // Whether the rule is for a side with this style, which may be null.
  virtual bool isChosen(const surface_side_style* style, const scene_node& node) const = 0;

 private:
  IString m_newName;
  mutable kr::Reference<layered_shader> m_shader;
  // With that shader, by the styles of faces that they stand for.
  mutable kr::unordered_map<const surface_side_style*, kr::Reference<surface_side_style>>
      m_faceStyles;
};

// Every side that has a style.
class surface_material_substitute_all : public surface_material_substitution {
 public:
  explicit surface_material_substitute_all(const IString& newName)
      : surface_material_substitution(newName) {}

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  bool isChosen(const surface_side_style* style, const scene_node& node) const override;
};

// Both sides of the nodes of one layer.
class surface_material_substitute_by_layer : public surface_material_substitution {
 public:
  surface_material_substitute_by_layer(const IString& newName, const IString& layerName)
      : surface_material_substitution(newName), m_layerName(layerName) {}

  const IString& getLayerName() const { return m_layerName; }
  void initialize(const model* owner) const override;
  void initializeForExternal(const model& shown) const override;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  bool isChosen(const surface_side_style* style, const scene_node& node) const override;

 private:
  IString m_layerName;
  mutable int m_layerIndex = -1;
};

// The sides whose style has the old material as its first.
class surface_material_substitute_by_name : public surface_material_substitution {
 public:
  surface_material_substitute_by_name(const IString& newName, const IString& oldName)
      : surface_material_substitution(newName), m_oldName(oldName) {}

  const IString& getOldName() const { return m_oldName; }
  void initialize(const model* owner) const override;
  void initializeForExternal(const model& shown) const override;
  void removeUsedSurfaceMaterials(surface_materials_unused& unused) override;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  bool isChosen(const surface_side_style* style, const scene_node& node) const override;

 private:
  IString m_oldName;
  mutable kr::Reference<const surface_material> m_oldMaterial;
};

// The sides whose style has this colour.
class surface_material_substitute_by_rgb_value : public surface_material_substitution {
 public:
  surface_material_substitute_by_rgb_value(const IString& newName, float red, float green,
                                           float blue)
      : surface_material_substitution(newName), m_rgb{red, green, blue} {}

  void getRGB(float& red, float& green, float& blue) const;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  bool isChosen(const surface_side_style* style, const scene_node& node) const override;

 private:
  float m_rgb[3];
};

}  // namespace krModelDefn
