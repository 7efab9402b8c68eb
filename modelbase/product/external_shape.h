#pragma once

#include <memory>

#include "modelbase/entity/entity.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/tpf/tpf_file_locator.h"

namespace krModelDefn {

class model;

// The shape that another model file holds, loaded when asked for. The file's name may be relative
// to the owner's file or lie in its package; the owner must outlive any loading. Set the owner's
// file name before relative names are used.
//
// An assembly has one model in memory for each part's file: all shapes that name it, in whichever
// part, show the same one. So after several of them have let it go it still is one model, for one
// thread, and the parts in it may be shown elsewhere, too.
class external_shape : public entity {
 public:
  external_shape(const model* owner, const kr::Reference<label>& filename);
  explicit external_shape(const kr::Reference<label>& filename);
  ~external_shape() override;

  // For another model: a shape of its own, which shares what is loaded.
  kr::Reference<external_shape> copyFor(const model* owner) const;

  void belongsToModel(const model* owner);
  const label* getFilename() const { return m_filename.get(); }
  krString::IString name() const;     // its text; empty without one
  void setFilename(label* filename);  // sends nothing; what it showed stays until refreshModel()
  const model* getOwner() const { return m_owner; }
  tpf_original_file getFile() const;  // with an owner or a model only

  bool fileInPackage() const;
  bool fileExists() const;
  bool fileIsReadable() const;
  // Others have changed the file since the model was read from it or saved there, or the name leads
  // to another one now.
  bool isOutOfDate() const;
  // The model was changed in memory since then, or was never in that file.
  bool isEdited() const;

  model* getModel() { return m_model.get(); }  // null unless loaded
  const model* getModel() const { return m_model.get(); }
  // A missing file is looked for in the root model's search folders, and then named where it is.
  bool loadExternalModel();
  // Loads it anew if it is out of date, for all shapes that show it; on failure the old one stays.
  // The parts in it have to be loaded again.
  bool refreshModel();
  // For all shapes that show the model held before. Returns that one, which may be gone: only for
  // comparing.
  model* associateNewModel(model* external);
  void releaseExternalModel();                      // here only
  void show(const kr::Reference<model>& external);  // one that is loaded already

  bool dump(dump_file& out, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

  mutable krRTB::SignalArg<bool> loadUnloadSignal;    // always with true
  mutable krRTB::SignalArg<bool> graphUpdatedSignal;  // what the loaded model's graph sends

 private:
  friend class tpf_write_model;

  krString::IString path() const;
  tpf_original_file getFileOf(const model& shown) const;
  bool findFile();
  kr::Reference<model> readModel() const;
  void replaceModel(const kr::Reference<model>& external);
  void disconnectModel();
  template <class Change>
  void modelEdited(Change& change) {
    resendMessage(change);
  }
  void graphModified(bool kept) { graphUpdatedSignal.send(kept); }

  kr::Reference<label> m_filename;
  const model* m_owner;
  kr::Reference<model> m_model;
  std::unique_ptr<krRTB::SignalClient> m_connections;  // to the model
};

// An external shape, placed in the frame of the representation that holds it.
class external_shape_with_transform : public entity {
 public:
  explicit external_shape_with_transform(const kr::Reference<external_shape>& shape);

  external_shape* getExternalShape() { return m_shape.get(); }
  const external_shape* getExternalShape() const { return m_shape.get(); }
  const transformation_matrix& getTransform() const { return m_transform; }
  void setTransform(const transformation_matrix& transform);

  bool dump(dump_file& out, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;
  bool traverse_xform(traversal_base& traversal, bool entering) override;

 private:
  kr::Reference<external_shape> m_shape;
  transformation_matrix m_transform;
};

}  // namespace krModelDefn
