/*
 * Maps id texts to nodes and finds free ids for new copies. The main table is keyed by pointers to
 * the nodes' own texts, compared by content. Beside it, firstFree remembers for a stem such as
 * n::w which copy numbers it has found taken, and remove shortens or drops that run when one of
 * them comes free. A free id isn't reserved: until it is added, the next search can give it again.
 */
#include "scene/node/NodeRegistry.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <optional>

namespace krScene {

using krString::IString;
using krSupport::Id;

namespace {

IString numbered(const IString& stem, std::int64_t number) {
  // Room for a sign and the 19 digits of the largest 64-bit number; copy needs two more for the
  // brackets.
  char digits[20];
  char* const end = std::to_chars(digits, std::end(digits), number).ptr;
  char16_t copy[22] = u"[";
  char16_t* const close = std::copy(digits, end, copy + 1);
  *close = u']';
  return stem + krString::View<char16_t>(copy, close + 1 - copy);
}

struct NumberedId {
  IString stem;
  std::int64_t number;
};

std::optional<NumberedId> splitOffCopyNumber(const Id& id) {
  constexpr unsigned kMostDigits = 15;  // that a double holds exactly
  const IString copy = id.getCopyId();
  if (copy.isEmpty() || copy.length() > kMostDigits) return std::nullopt;
  const IString& text = id.getFullId();
  // The 2 stands for the brackets: n::w[12] gives n::w and 12.
  return NumberedId{text.substr(0, text.length() - copy.length() - 2),
                    static_cast<std::int64_t>(krString::toDouble(copy.asWChar()))};
}

}  // namespace

unsigned NodeRegistry::HashText::operator()(const IString* id) const {
  constexpr unsigned kEnough = 1'000'000'000;  // more digits would add nothing to an unsigned
  // w[12] hashes to the hash of "w[" plus 12, and w[13] to the next value. At most nine digits are
  // taken off, so number can't overflow.
  krString::View<char16_t> text = *id;
  unsigned number = 0;
  if (text.ends_with(u']')) {
    text.remove_suffix(1);
    for (unsigned unit = 1; unit < kEnough && !text.empty() && krString::isDigit(text.back());
         unit *= 10) {
      number += unit * (text.back() - u'0');
      text.remove_suffix(1);
    }
  }
  return krString::hashfunction(text) + number;
}

NodeRegistry& NodeRegistry::instance() {
  static NodeRegistry& registry = *new NodeRegistry;
  return registry;
}

Node* NodeRegistry::find(const IString& id) const {
  const auto entry = ourRefsById.find(&id);
  return entry == ourRefsById.end() ? nullptr : entry->second;
}

Node* NodeRegistry::add(const IString& id, Node* node) {
  const auto [entry, isNew] = ourRefsById.insert(&id, node);
  return isNew ? nullptr : entry->second;
}

void NodeRegistry::copyTo(kr::unordered_map<IString, Node*>& nodes) const {
  nodes.clear();
  nodes.rehash(ourRefsById.size());
  for (const auto& [id, node] : ourRefsById) nodes.insert(*id, node);
}

void NodeRegistry::remove(const IString& id) {
  ourRefsById.eraseMatching(&id);
  const auto freed = m_takenRuns.isEmpty() ? std::nullopt : splitOffCopyNumber(id);
  if (!freed) return;
  const auto entry = m_takenRuns.find(freed->stem);
  if (entry == m_takenRuns.end()) return;
  Run& run = entry->second;
  // Without its first number the run is dropped; a number further in becomes the new end. If 0 to
  // 4 are known and 2 is removed, the run ends at 2, and firstBehind tests 3 and 4 again later.
  if (freed->number == run.first)
    m_takenRuns.erase(entry);
  else if (freed->number > run.first && freed->number < run.end)
    run.end = freed->number;
}

Id NodeRegistry::firstFree(Id id) {
  if (!find(id)) return id;
  if (id.getBaseId().isEmpty()) id.setBaseId(u"Node");  // only an id with a base can be counted up
  if (id.getCopyId().isEmpty()) {  // usually the next copy of a node that has many
    const auto run = m_takenRuns.find(id);
    // A run that starts above 0 says nothing about the lower numbers, which a plain id has to try
    // first.
    if (run != m_takenRuns.end() && run->second.first == 0) return firstBehind(id, run->second);
  }
  id = Id::incrementCopyId(id);
  if (!find(id)) return id;

  const auto candidate = splitOffCopyNumber(id);
  if (!candidate) {
    while (find(id)) id = Id::incrementCopyId(id);
    return id;
  }
  Run& run = m_takenRuns[candidate->stem];
  // run.end itself is not known to be taken, but a candidate equal to it still continues the run
  // without a gap.
  if (candidate->number < run.first || candidate->number > run.end)
    run = {candidate->number, candidate->number};
  return firstBehind(candidate->stem, run);
}

Id NodeRegistry::firstBehind(const IString& stem, Run& run) {
  IString text = numbered(stem, run.end);
  while (find(text)) text = numbered(stem, ++run.end);
  return text;
}

}  // namespace krScene
