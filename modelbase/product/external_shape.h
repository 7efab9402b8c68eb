#pragma once

#include "krOS/File.h"
#include "modelbase/entity/entity.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/entity/transformation_matrix.h"

namespace krModelDefn {

class model;

// The shape that another model file holds, loaded when asked for. The file's name may be relative
// to the owner's file or lie in its package; the owner must outlive any loading.
class external_shape : public entity {
 public:
  external_shape(const model* owner, const kr::Reference<label>& filename);
  explicit external_shape(const kr::Reference<label>& filename);
  ~external_shape() override;

  // For another model: a shape of its own, which shares what is loaded.
  kr::Reference<external_shape> copyFor(const model* owner) const;

  void belongsToModel(const model* owner);
  const label* getFilename() const { return m_filename.get(); }
  krString::IString name() const;                               // its text; empty without one
  void setFilename(label* filename) { m_filename = filename; }  // loads and sends nothing

  bool fileInPackage() const;
  bool fileExists() const;
  bool fileIsReadable() const;
  // The file has changed since the model was loaded, or the name leads to another one now.
  bool isOutOfDate() const;
  // The model was changed in memory since then, or was never in that file.
  bool isEdited() const { return m_isEdited; }

  model* getModel() { return m_model.get(); }  // null unless loaded
  const model* getModel() const { return m_model.get(); }
  // A missing file is looked for in the root model's search folders, and then named where it is.
  bool loadExternalModel();
  bool refreshModel();  // loads it anew if it is out of date; on failure the old one stays
  // Returns the model held before, which may be gone: only for comparing.
  model* associateNewModel(model* external);
  void releaseExternalModel();

  bool dump(dump_file& out, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

  mutable krRTB::SignalArg<bool> loadUnloadSignal;    // always with true
  mutable krRTB::SignalArg<bool> graphUpdatedSignal;  // what the loaded model's graph sends

 private:
  friend class tpf_write_model;

  // In place of a version: the file holds a newer state than the model, or did before it was lost.
  static constexpr krOS::FileVersion kOlder{-1, -1, 0};

  krString::IString path() const;
  krOS::FileVersion fileVersion() const;
  // Of two shapes with one file.
  bool showsSameAs(const external_shape& other) const;
  bool isNewerThan(const external_shape& other) const;
  bool findFile();
  bool readModel();
  void adopt(const kr::Reference<model>& external, const krOS::FileVersion& version);
  void disconnectModel();
  void recordFile(const krOS::FileVersion& version);
  void graphModified(bool kept) { graphUpdatedSignal.send(kept); }
  void valueEdited(value_modification& change);
  void appearanceEdited(appearance_modification&) { m_isEdited = true; }

  kr::Reference<label> m_filename;
  const model* m_owner;
  krOS::FileVersion m_version;  // of the file when it was loaded
  krString::IString m_loadedFrom;
  bool m_isEdited = false;
  kr::Reference<model> m_model;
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
