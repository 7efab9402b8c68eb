#pragma once

#include <cstddef>

#include "kr/unordered_map.h"
#include "krOS/File.h"
#include "krRTB/Signal.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class appearance_modification;
class entity;
class value_modification;
struct tpf_original_file;

// Meshes that are made of an entity's shape are no edits, but a host's own ones are, and so is what
// it changes in a mesh, such as colours.
bool isEdit(const value_modification& change);

// Which files hold a state of the model, as reading and saving left them. So it is known whether
// others have changed one of them since, and whether the model was edited.
class model_saved_states : public model_aspect {
 public:
  struct state {
    krOS::FileVersion version;  // of the file; that of a missing one if there was none
    std::size_t content = 0;    // its contentHash; 0 if it isn't known
    int edit = -1;  // the model's last edit that it holds; -1 for a file of another model
    std::size_t equalContent = 0;  // of a file that would differ only in boxes and level settings
  };

  int getLastEdit() const { return m_lastEdit; }
  void noteEdit() { ++m_lastEdit; }  // for those of which no change is sent
  void follow(const entity& part);   // the same, and notes its changes from now on

  // Files go by their sourcePath().
  void note(const krString::IString& file, const state& left);
  void noteRead(const tpf_original_file& file, const krOS::FileVersion& versionBefore);

  // Another time alone is no change.
  bool isChangedByOthers(const tpf_original_file& file) const;
  bool isEdited(const tpf_original_file& file) const;  // since then, or it was never in that file
  state find(const tpf_original_file& file) const;

 private:
  void valueChanged(value_modification& change);
  void appearanceChanged(appearance_modification&) { noteEdit(); }

  int m_lastEdit = 0;
  bool m_isListening = false;
  mutable kr::unordered_map<krString::IString, state> m_states;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
