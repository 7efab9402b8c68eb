#include "viewing/orbitor/camera/ParameterOverrides.h"

#include <algorithm>
#include <cstring>

namespace Orbitor {

void ParameterOverrides::Remember(const void* user, void* parameter, std::size_t size) {
  m_entries.push_back({user, parameter, size, {}});
  std::memcpy(m_entries.back().before.data(), parameter, size);
}

void ParameterOverrides::Restore(const void* user) {
  for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry) {
    if (entry->user != user) continue;
    // A later override of the same parameter stays in force and takes over what is to come back.
    const auto later =
        std::ranges::find(entry + 1, m_entries.end(), entry->parameter, &Entry::parameter);
    if (later != m_entries.end())
      later->before = entry->before;
    else
      std::memcpy(entry->parameter, entry->before.data(), entry->size);
  }
  std::erase_if(m_entries, [&](const Entry& entry) { return entry.user == user; });
}

}  // namespace Orbitor
