/*
 * Holds the name, description and four sets of a presentation by reference, next to a plain
 * pointer to the definition that shows it. The style set in turn points back to its presentation,
 * so it is exchanged through a function of its own, while the other sets are simply replaced.
 */
#pragma once

#include "modeldefn/presentation/presentation_sets.h"

namespace krModelDefn {

class model_definition;

// One way of showing a definition. It passes on all changes of its sets. Every part may be null.
class model_presentation : public entity {
 public:
  // The style set may be held elsewhere and must not keep a pointer to a dead presentation.
  ~model_presentation() override { releaseStyleSet(); }

  const label* getName() const override { return m_name.get(); }
  const text* getDescription() const { return m_description.get(); }
  void setName(const kr::Reference<label>& name);
  void setDescription(const kr::Reference<text>& description);

  const model_definition* getModelDefn() const { return m_owner; }  // while one holds it

  category_set* getCategorySet() const { return m_categories.get(); }
  layer_set* getLayerSet() const { return m_layers.get(); }
  style_set* getStyleSet() const { return m_styles.get(); }
  textured_set* getTextureSet() const { return m_textures.get(); }
  void setCategorySet(const kr::Reference<category_set>& set) { m_categories.replace(*this, set); }
  void setLayerSet(const kr::Reference<layer_set>& set) { m_layers.replace(*this, set); }
  void setStyleSet(const kr::Reference<style_set>& set);
  void setTextureSet(const kr::Reference<textured_set>& set) { m_textures.replace(*this, set); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  friend class model_style_layer;

  void releaseStyleSet();

  appearance_part<label> m_name;
  appearance_part<text> m_description;
  // Doesn't keep the definition alive. model_style_layer sets it on adding, and clears it on
  // removal or at its own end.
  const model_definition* m_owner = nullptr;
  part<category_set> m_categories;
  part<layer_set> m_layers;
  part<style_set> m_styles;
  part<textured_set> m_textures;
};

}  // namespace krModelDefn
