/*
 * Turns the recorded references into indented text. asText writes the head line and owns the
 * visited set, which list hands down its recursion so that models naming each other come to an
 * end.
 */
#include "modelbase/tpf/tpf_reference_index.h"

namespace krModelDefn {

using krString::CString;

CString tpf_reference_index::asText(const IString& master) const {
  CString text;
  text.format("master \"%S\"\n", master);
  kr::unordered_set<IString> visited;
  list(master, 0, visited, text);
  return text;
}

void tpf_reference_index::list(const IString& model, int level, kr::unordered_set<IString>& visited,
                               CString& text) const {
  const auto references = m_references.find(model);
  // If a names b and b names a, b's line about a is still written, indented by two spaces, but a
  // isn't listed again.
  if (references == m_references.end() || visited.contains(model)) return;
  visited.insert(model);

  const auto addLine = [&](const char* kind, const IString& name) {
    CString line;
    line.format("%smodel \"%S\" references %s \"%S\"\n", CString(2 * level, ' '), model, kind,
                name);
    text += line;
  };
  for (const IString& texture : references.value().textures) addLine("texture", texture);
  for (const IString& external : references.value().models) {
    addLine("model", external);
    list(external, level + 1, visited, text);
  }
}

}  // namespace krModelDefn
