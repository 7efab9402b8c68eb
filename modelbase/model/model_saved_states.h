#pragma once

#include <cstdint>
#include <set>

#include "kr/unordered_map.h"
#include "krOS/File.h"
#include "krRTB/Signal.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class appearance_modification;
class entity;
class tpf_read_interface;
class tpf_write_interface;
class value_modification;
struct tpf_original_file;

// Meshes that are made of an entity's shape are no edits, but a host's own ones are, and so is what
// it changes in a mesh, such as colours.
bool isEdit(const value_modification& change);

// What a model and its files know of its edits.
//
// Each file tells a number, its edits: a hash of what the model writes, without what comes when
// somebody only looks at it (see no_edit). Equal numbers mean the same edits, also of two people. A
// file without one, as of an earlier version, gets it when it is read.
//
// The model remembers the number that it was read or saved with, for each file that holds a state
// of it. So it is known whether others have edited one of them since.
class model_saved_states : public model_aspect {
 public:
  struct state {
    krOS::FileVersion version;  // of the file; that of a missing one if there was none
    std::uint64_t edits = 0;    // the file's number; 0 if it isn't known
    int edit = -1;              // the model's last edit that it holds; -1 for another model's file
    int level = -1;             // the same for changes of levels of detail
    // namesTellingBoth(), since new ones must be written, be they an edit or not.
    std::set<krString::IString> names{};
    // Where these led when it was noted: a drive that has gone since then may have left a namesake.
    std::set<krString::IString> places{};
    bool operator==(const state&) const = default;
  };

  void countEdits();       // of a model that is prepared for a file
  state getState() const;  // of a file that is written now

  void noteEdit() { ++m_lastEdit; }  // for those of which no change is sent
  void follow(const entity& part);   // the same, and notes its changes from now on

  void note(const tpf_original_file& file, const state& left);
  void noteRead(const tpf_original_file& file, const krOS::FileVersion& versionBefore);

  // Another time, other boxes or levels of detail alone are no change.
  bool isChangedByOthers(const tpf_original_file& file) const;
  bool isInFile(const tpf_original_file& file, const state& known) const;  // as it lies there now
  // Whether what is found now, in the file or the model, is what was noted of that file.
  static bool isSame(const tpf_original_file& file, const state& found, const state& known);
  bool isEdited(const tpf_original_file& file) const;  // since then, or it was never in that file
  state find(const tpf_original_file& file) const;

  void writeDataToTPF(tpf_write_interface& writer) const;
  void readDataFromTPF(tpf_read_interface& reader);

 private:
  std::uint64_t editsAsRead(const krString::IString& path);
  state readState(const tpf_original_file& file) const;  // without edits if that fails
  void valueChanged(value_modification& change);
  void appearanceChanged(appearance_modification&) { noteEdit(); }

  std::uint64_t m_edits = 0;
  int m_lastEdit = 0;
  bool m_isListening = false;
  // By their sourcePath().
  mutable kr::unordered_map<krString::IString, state> m_states;
  mutable kr::unordered_map<krString::IString, state> m_found;  // in files that have changed
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
