#include "modelbase/translate/tovra_options.h"

#include <algorithm>

namespace krModelDefn {

const char* tovra_command::getJournalCommand() {
  if (m_journalCommand.isEmpty()) createJournalCommand();
  return m_journalCommand.asChar();
}

const krString::IString& tovra_options::getOptionArg(int i) const {
  return krOS::GetOpt::getResultArg(m_options.getCurrentResult(), i);
}

void tovra_options::usage() const {
  if (m_options.getNumOptions() == 0) return;
  m_output->printf("\nOptions:\n");
  kr::vector<int> sorted;
  m_options.getSortedOptions(sorted);
  for (const int i : sorted) {
    const krOS::GetOpt::Option& option = m_options.getOption(i);
    if (!krOS::GetOpt::isOptionDeprecated(option))
      m_output->printf("%S", krOS::GetOpt::getOptionUsage(option, true));
  }
  m_output->printf("\n");
}

tovra_option_manager& tovra_option_manager::getInstance() {
  static tovra_option_manager manager;
  return manager;
}

void tovra_option_manager::addOptions(krPlugin::Plugin* plugin, tovra_options* set) {
  m_entries.append({set, plugin});
  if (!plugin) return;
  plugin->getDestroySignal().addCallback(
      new krRTB::MemberFunction(this, &tovra_option_manager::pluginUnloaded), m_client);
}

tovra_options* tovra_option_manager::getOptions(const char* name) const {
  for (const Entry& entry : m_entries)
    if (krString::equal(entry.set->getOptionsName(), name)) return entry.set.get();
  return nullptr;
}

tovra_options* tovra_option_manager::getOptionsMasterIndex(int index) const {
  for (const Entry& entry : m_entries)
    if (entry.set->getMasterIndex() == index) return entry.set.get();
  return nullptr;
}

void tovra_option_manager::pluginUnloaded(krPlugin::Plugin* plugin) {
  const auto gone = std::ranges::remove(m_entries, plugin, &Entry::plugin);
  m_entries.erase(gone.begin(), gone.end());
}

}  // namespace krModelDefn
