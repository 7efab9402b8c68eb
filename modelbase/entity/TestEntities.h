#pragma once

#include <regex>
#include <string>
#include <vector>

#include "krOS/TestFolder.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/entity.h"

// For tests of entities.
namespace krModelDefn {

// An entity's dump without line numbers, and without what differs between equal entities: counts of
// references and addresses.
inline std::string listingOf(const entity& listed) {
  const krOS::TestFolder folder;
  dump_file file;
  file.open(folder.path(u"dump"));
  listed.dump(file, 0, nullptr);
  file.close();
  static const std::regex kIncidental(
      R"(\b\d{5}:| \(refs = [^)]*\)|0x[0-9A-F]+|class krModelDefn::)");
  return std::regex_replace(krOS::readFile(folder.path(u"dump")), kIncidental, "");
}

// Notes an entity's changes: "v" for a value or "a" for appearance, then the kinds along the chain,
// from the record that was sent to its root. "v008" is an assignment two levels further down.
class ChangeLog {
 public:
  explicit ChangeLog(const entity& watched) {
    watched.valueSignal.addCallback(
        new krRTB::MemberFunction(this, &ChangeLog::note<value_modification>), m_client);
    watched.appearanceSignal.addCallback(
        new krRTB::MemberFunction(this, &ChangeLog::note<appearance_modification>), m_client);
  }

  std::string take() { return std::exchange(m_text, {}); }  // since the last call
  const entity* lastOrigin() const { return m_origin; }

 private:
  template <class Change>
  void note(Change& change) {
    m_text += m_text.empty() ? "" : " ";
    m_text += change.isValue() ? 'v' : 'a';
    for (const Change* record = &change; record; record = record->causedBy())
      m_text += std::to_string(record->getType());
    m_origin = change.getRoot()->getEntity();
  }

  std::string m_text;
  const entity* m_origin = nullptr;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
