#include "scene/node/NodeRegistry.h"

#include <optional>

namespace krScene {

using krString::IString;
using krSupport::Id;

namespace {

struct NumberedId {
  IString stem;
  std::int64_t number;

  IString text() const {
    IString text;
    text.format(u"%S[%d]", stem.asWChar(), number);
    return text;
  }
};

std::optional<NumberedId> splitOffCopyNumber(const Id& id) {
  constexpr unsigned kMostDigits = 15;  // that a double holds exactly
  const IString copy = id.getCopyId();
  if (copy.isEmpty() || copy.length() > kMostDigits) return std::nullopt;
  const IString& text = id.getFullId();
  return NumberedId{text.substr(0, text.length() - copy.length() - 2),
                    static_cast<std::int64_t>(krString::toDouble(copy.asWChar()))};
}

}  // namespace

NodeRegistry& NodeRegistry::instance() {
  static NodeRegistry& registry = *new NodeRegistry;
  return registry;
}

Node* NodeRegistry::find(const IString& id) const {
  const auto entry = ourRefsById.find(id);
  return entry == ourRefsById.end() ? nullptr : entry->second;
}

void NodeRegistry::remove(const IString& id) {
  ourRefsById.eraseMatching(id);
  const auto freed = m_takenRuns.isEmpty() ? std::nullopt : splitOffCopyNumber(id);
  if (!freed) return;
  const auto entry = m_takenRuns.find(freed->stem);
  if (entry == m_takenRuns.end()) return;
  Run& run = entry->second;
  if (freed->number == run.first)
    m_takenRuns.erase(entry);
  else if (freed->number > run.first && freed->number < run.end)
    run.end = freed->number;
}

Id NodeRegistry::firstFree(Id id) {
  if (!find(id)) return id;
  if (id.getBaseId().isEmpty()) id.setBaseId(u"Node");  // only an id with a base can be counted up
  id = Id::incrementCopyId(id);
  if (!find(id)) return id;

  auto candidate = splitOffCopyNumber(id);
  if (!candidate) {
    while (find(id)) id = Id::incrementCopyId(id);
    return id;
  }
  Run& run = m_takenRuns[candidate->stem];
  if (candidate->number >= run.first && candidate->number <= run.end)
    candidate->number = run.end;
  else
    run.first = candidate->number;
  IString text = candidate->text();
  for (; find(text); text = candidate->text()) ++candidate->number;
  run.end = candidate->number;
  return text;
}

}  // namespace krScene
