#pragma once

#include "modelbase/entity/entity.h"
#include "modelbase/fit/model_spline_fit.h"
#include "modelbase/model/model_assembly.h"
#include "modelbase/model/model_file.h"
#include "modelbase/model/model_filter.h"
#include "modelbase/model/model_lod.h"
#include "modelbase/model/model_parameterize.h"
#include "modelbase/model/model_persistent_entity.h"
#include "modelbase/model/model_product.h"
#include "modelbase/model/model_saved_states.h"
#include "modelbase/model/model_scene_graph.h"
#include "modelbase/model/model_style.h"
#include "modelbase/model/model_tessellation_settings.h"
#include "modelbase/model/model_texture.h"
#include "modelbase/model/model_unload.h"
#include "modelbase/model/model_uuid.h"
#include "modelbase/stitch/model_stitch.h"

namespace krModelDefn {

class model_definition;
class tpf;

// One CAD model. Each side of it is an aspect: a plain member that knows its model and reaches the
// other aspects through it. A model and all it holds belong to one thread at a time.
//
// tpf_read_model reads one from a file and tpf_write_model saves it.
class model : public entity {
 public:
  model();
  ~model() override;

  model_assembly assembly;  // first, as the shapes in the others leave it
  model_file file;
  model_filter filter;
  model_product product;  // before the handles, which needn't hear of each entity's end then
  model_persistent_entity persistent;
  model_uuid uuid;
  model_spline_fit splineFit;
  model_tessellation_settings tessellationSettings;
  model_lod lod;
  model_scene_graph sceneGraph;
  model_unload unload;
  model_style style{*this};
  model_stitch stitch;
  model_parameterize parameterize;
  model_texture texture;
  model_saved_states savedStates;

  // What presents this model for editing. The model holds it through `asEntity`.
  model_definition* getModelDefn() const { return m_definition; }
  void setModelDefn(model_definition* definition, entity* asEntity);

  // The model that shows this one as an external model: of several the latest, but none that is
  // itself below this one. Each may go first.
  const model* getModelParent() const { return assembly.getParent(); }
  void setModelParent(const model* parent) { assembly.addPlace(parent, nullptr); }
  const model* getRootModel() const { return assembly.getRoot(); }
  // How many models are in memory under the same root, with that root.
  int getAssemblySize() const { return assembly.getSize(); }

  // From now on the model passes the entity's changes on as its own.
  void listenToValueModifications(const entity* e);
  void listenToAppearanceModifications(const entity* e);
  void stopListening(const entity* e) { disconnectSignals(e); }
  // For the aspects: tells the model's listeners that one of them has changed.
  void announceValueChange();
  void announceAppearanceChange();

  // For the end of a process: the bulky records will never be freed, which saves the time.
  void fastDestruction();

  // For saving: makes what files hold of the shapes, where it is out of date.
  void prepareFile();
  // Writes the prepared model into an open file, with a copy of all that is unloaded. Nothing is
  // loaded for it, and what is unloaded stays where it is.
  bool writeFile(tpf* target);

  bool dump(dump_file& out, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;

  void writeTPF(tpf_write_interface& writer, bool withReference) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  virtual void writeDataToTPF2(tpf_write_interface& writer) const;
  virtual bool readDataFromTPF2(tpf_read_interface& reader);
  static void readTPF(tpf_read_interface& reader);
  static void readTPF2(tpf_read_interface& reader);

 private:
  bool writeWithUnloadedData(tpf& target);

  model_definition* m_definition = nullptr;
  kr::Reference<entity> m_definitionEntity;
};

}  // namespace krModelDefn
