#pragma once

#include "modeldefn/presentation/model_presentation.h"

namespace krModelDefn {

class model;
class surface_materials_unused;

// The groups of a definition, in order; one may be there twice, and none is null.
class model_group {
 public:
  int getNumGroups() const { return m_groups.size(); }
  applied_group_assignment* getGroup(int i) const { return m_groups[i].get(); }
  int findGroup(const applied_group_assignment* group) const { return m_groups.find(group); }
  void addGroup(const kr::Reference<applied_group_assignment>& group);
  void removeGroup(int i);

  void dump(dump_file& file, int level) const;

 private:
  friend model_definition;

  explicit model_group(model_definition& owner) : m_owner(owner) {}

  model_definition& m_owner;
  part_list<applied_group_assignment> m_groups;
};

// The presentations of a definition; the scene graph shows the first. Their materials count as
// used.
class model_style_layer {
 public:
  int getNumPresentations() const { return m_presentations.size(); }
  model_presentation* getPresentation(int i) const { return m_presentations[i].get(); }
  int findPresentation(const model_presentation* wanted) const {
    return m_presentations.find(wanted);
  }
  kr::Reference<model_presentation> createPresentation();  // with all sets but that of textures
  void addPresentation(const kr::Reference<model_presentation>& presentation);
  void removePresentation(int i);

  void dump(dump_file& file, int level) const;

 private:
  friend model_definition;

  model_style_layer(model_definition& owner, model& base);
  ~model_style_layer();

  void release(model_presentation& presentation) const;
  void removeUsedSurfaceMaterials(surface_materials_unused& unused);

  model_definition& m_owner;
  part_list<model_presentation> m_presentations;
  krRTB::SignalClient m_client;
};

// Makes a model editable: from now on the model fits its products and builds its scene graph from
// them, as the first presentation says.
//
//   auto* definition = new model_definition(m);  // the model holds it
//   m->product.addProductShape(...);
//   definition->styleLayer.createPresentation()->getStyleSet()->addItem(...);
//   m->splineFit.required();
//   m->sceneGraph.required(true);
//
// It passes on the changes of its groups and presentations, to the model too. It must not be used
// after the model's end, and belongs to the model's thread.
class model_definition : public entity {
 public:
  explicit model_definition(model* owner);

  model& base() const { return *m_model; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;

  model_group modelGroup;
  model_style_layer styleLayer;

 private:
  void modelAppearanceModified(appearance_modification& change);

  model* const m_model;
};

}  // namespace krModelDefn
