#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krRTB/Signal.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class tpf;
class unloadable_entity;

// Moves the model's bulky data (meshes, fits, shells, pictures) out of memory into a temporary
// file, and back. It sees all records of its own model, whether the scene graph shows them or not.
// One file serves a whole assembly, as a process may only have so many open. Models that have left
// the assembly go on using it, each on a thread of its own if need be.
// What works on many records goes on after a failure, and answers false in the end.
class model_unload : public model_aspect {
 public:
  model_unload();
  ~model_unload();

  void open();                               // unless it is
  void openWith(const model_unload& above);  // unless it is: with the file of that model
  void close();                              // the file stays until no record needs it
  bool opened() const { return bool(m_file); }
  tpf* getUnloadFile();  // ready for writing; null unless opened

  // True when the record's data is out of memory afterwards. The first needs the unload file for
  // what was changed or never written.
  bool unload(unloadable_entity* record);
  bool unload(unloadable_entity* record, tpf* file);

  bool loadEverything();    // also the external models, and all of theirs
  bool unloadEverything();  // loaded external models do the same

  bool areAnyLevelsOfDetailUnloaded() const;
  bool areAnySplineFitEntitiesUnloaded() const;
  bool areAnyFileTexturesUnloaded() const;
  bool areAnyAutoStitchShellsUnloaded() const;
  bool areAnyBitmapTexturesUnloaded() const;
  bool areAnyEntitiesUnloaded() const;

  // For a model file that is being written: copy the bytes as they are. The records don't change.
  bool copyUnloadedLevelsOfDetail(tpf* target) const;
  bool copyUnloadedSplineFitData(tpf* target) const;
  bool copyUnloadedFileTextureData(tpf* target) const;
  bool copyUnloadedBitmapTextureData(tpf* target) const;
  bool copyUnloadedAutoStitchData(tpf* target) const;  // no model file needs it

  void dump(dump_file& out, int level) const;

 private:
  using Records = kr::vector<unloadable_entity*>;

  Records meshDetails() const;
  Records splineFits() const;
  Records fileTextures() const;
  Records stitchShells() const;
  Records bitmapTextures() const;
  Records allRecords() const;
  void fileReopened(tpf* file);

  kr::Reference<tpf> m_file;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
