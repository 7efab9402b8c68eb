#pragma once

#include "krString/IString.h"
#include "modelbase/tpf/tpf_file_locator.h"

namespace krModelDefn {

class model;
class tpf;

// Saves a model, on request with its external models and the picture files of its materials. Set
// the strategy, then the options, then call perform() once.
//
// All files are written under temporary names and put in place last, the master as the very last.
// A saving that fails or is killed before that leaves the old files as they were, and one that
// fails leaves the model so too. After success the model names the new files, unless it went into a
// device or a pipe.
class tpf_write_model {
 public:
  using IString = krString::IString;
  // kInPlace: external models beside their originals. kSingleDirectory: all beside the output file.
  // kPackage: all in one archive. What lies in the model's old package goes along unasked, for a
  // plain file to its folder, and from there to the next one, until it is gathered on request.
  // Other files that aren't saved along stay where they lie, and the saved model finds them there;
  // references.h tells how it names them.
  //
  // An external model on the disk is written over only if others haven't edited it. What they have
  // edited stays, and a message names it. If it was edited otherwise here, too, nothing is saved.
  // Levels of detail are no edits: what others have added may have to be made again.
  using location = tpf_location;

  tpf_write_model(model* source, const IString& filename);
  virtual ~tpf_write_model() = default;
  tpf_write_model(const tpf_write_model&) = delete;
  tpf_write_model& operator=(const tpf_write_model&) = delete;

  void setLocationStrategy(location strategy) { m_strategy = strategy; }
  void setSaveExternalModels(bool save) { m_saveExternalModels = save; }
  void setCopyTextures(bool copy);  // refused, with a message, in place

  // Textures and external models that can't be found keep their names, and are no failure. But what
  // lies in a package whose place the output takes must be readable, or it would be lost.
  bool perform();
  void finalFilename(const IString& name);  // for the messages about the master's file

  // Of all models that were written.
  int getNumFitEntities() const { return m_numFitEntities; }
  int getNumLODEntities() const { return m_numLODEntities; }

 private:
  class saving;

  model* const m_model;
  IString m_filename;
  location m_strategy = kInPlace;
  bool m_saveExternalModels = false, m_copyTextures = false;
  tpf* m_masterFile = nullptr;  // while it is saved
  int m_numFitEntities = 0, m_numLODEntities = 0;
};

}  // namespace krModelDefn
