#pragma once

#include <memory>
#include <optional>

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krOS/ProtectedWrite.h"
#include "modelbase/model/model_saved_states.h"
#include "modelbase/tpf/new_names.h"
#include "modelbase/tpf/tpf_file_locator.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_reference_index.h"
#include "modelbase/tpf/unpacked_files.h"

namespace krModelDefn {

class external_shape;
class model;
class tpf;
class tpf_read_model;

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
  virtual ~tpf_write_model();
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
  struct SavedModel {
    kr::Reference<model> source;  // null if it is loaded only to be saved
    tpf_logical_file file;
    model_saved_states::state state{};
    new_names names{};  // in this file
  };

  enum class fate { kWritten, kStays, kLeftToOthers, kRefused };

  void forgetSaving();
  bool initializeOutput();
  bool saveMaster();
  bool writeModel(tpf& file, model& source);
  void noteWritten(const model& source);
  bool placeFilesOf(model& source, SavedModel& saved);
  bool replacesPackageOf(const tpf_original_file& file) const;
  unpacked_files* unpackedFiles() const;  // null if the model can't have any
  bool isUnpacked(const tpf_original_file& file) const;
  int numberOf(const tpf_original_file& file) const;
  IString earlierPlace(int number) const;
  void noteUnpacked(const IString& path, const unpacked_files::copy& copy, bool requested);
  bool goesAlong(const tpf_original_file& file, bool requested) const;
  tpf_logical_file place(const tpf_original_file& file, int number);

  bool saveExternalModels(model& source, SavedModel& saved);
  bool saveExternalModel(external_shape& shape, const tpf_original_file& original,
                         tpf_logical_file& saved);
  bool savePart(model& part, const tpf_original_file& file, SavedModel& saved);
  fate fateOf(const model& part, const tpf_original_file& file, SavedModel& saved);
  bool isAlreadyThere(SavedModel& saved, std::size_t content, int number);
  bool isBeingSaved(const model* m) const;
  IString folderOf(const tpf_logical_file& target, const model& source) const;
  IString nameOfSaved(const IString& oldName, const tpf_original_file& original,
                      const tpf_logical_file& file, const IString& folder) const;
  IString nameOfMissing(const IString& oldName, const tpf_original_file& file,
                        const IString& folder);

  bool copyExternalFileTextures(model& source, SavedModel& saved);
  bool copyFile(const tpf_original_file& original, tpf_logical_file& copy);
  IString openTexture(const tpf_original_file& original, ioBufferedStreamInput& input) const;

  bool refuseToReplace(const IString& part) const;
  bool refuseOneOfTwo(const IString& part) const;
  bool finalizeOutput();
  bool putFilesInPlace();
  void adoptNewFiles();
  void noteStates();

  const krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
  tpf_file_operations m_operations;
  model* const m_model;
  IString m_filename;
  bool m_isStream = false;  // a device or a pipe
  location m_strategy = kInPlace;
  bool m_saveExternalModels = false, m_copyTextures = false;

  std::optional<tpf_file_locator> m_locator;
  tpf_reference_index m_index;
  SavedModel m_master;
  kr::Reference<tpf> m_masterFile;
  kr::Reference<tpf_read_model> m_package;                          // that was written
  kr::unordered_map<IString, tpf_logical_file> m_copiedTextures;    // by source path
  kr::unordered_map<IString, SavedModel> m_savedParts;              // by source path
  kr::vector<std::pair<IString, unpacked_files::copy>> m_unpacked;  // of no file: needn't be
  kr::vector<SavedModel*> m_saved;        // those that stay in memory, as they were written
  kr::vector<const model*> m_openModels;  // whose files are being placed
  kr::vector<IString> m_openTargets;      // where those go

  kr::vector<std::unique_ptr<krOS::ProtectedWrite>> m_heldBackTextures;
  kr::vector<kr::Reference<tpf>> m_heldBackModels;  // the master last
  // What is written over, as it lay on the disk, and the parts' files as they lie there in the end:
  // what others have saved since then is noticed.
  kr::unordered_map<IString, krOS::FileVersion> m_replacedParts, m_versions;
  IString m_partlyWritten;  // the file during which the disk failed
  int m_numFitEntities = 0, m_numLODEntities = 0;
};

}  // namespace krModelDefn
