/*
 * Stores the edges of a path and, for an oriented path, derives them from its element on demand.
 * Reads through getEdgeList call updatePathEdges first, which refills a stale list by way of
 * replaceEdgeList and so tells listeners. A change of the element or of the orientation only marks
 * the list stale.
 */
#include "modeldefn/topology/path.h"

#include "modelbase/entity/dump_file.h"
#include "modeldefn/topology/reversal.h"

namespace krModelDefn {

void path::replaceEdgeList(const reference_list<oriented_edge>& edges) {
  m_edges.assign(*this, edges);
  sendChange(value_changed);
}

void path::replaceEdge(int i, const kr::Reference<oriented_edge>& replacement) {
  // The list is derived first, or the next read would overwrite the replacement.
  updatePathEdges();
  m_edges.replace(*this, i, replacement);
}

bool path::verifyEdgeList() const {
  // Vertices are compared by identity, not by position. The step from the last edge back to the
  // first is not checked, and a path of one edge or none passes.
  for (int i = 1; i < getNumEdges(); ++i)
    if (getEdgeEnd(i - 1) != getEdgeStart(i)) return false;
  return true;
}

bool path::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  file.printf("%s  number of edges = %d\n", file.spaces(level + 1), m_edges.items().size());
  for (const auto& member : m_edges.items()) file.dumpPart(member.get(), level + 2);
  return true;
}

void oriented_path::setOrientation(bool orientation) {
  m_derived.setOrientation(orientation);
  sendChange(value_changed);
}

void oriented_path::updatePathEdges() const {
  m_derived.update(
      [this](bool keep) { return conditional_reverse(keep, m_element->getEdgeList()); },
      [this](const auto& edges) { const_cast<oriented_path*>(this)->replaceEdgeList(edges); });
}

void oriented_path::isModified(value_modification& change) {
  // A stale list passes nothing on, so several changes of the element between two reads are told
  // once.
  if (m_derived.invalidate()) resendMessage(change);
}

bool oriented_path::dump(dump_file& file, int level, const char* name) const {
  if (!path::dump(file, level, name)) return false;
  file.printf("%s  orientation = %s\n", file.spaces(level + 1), file.dump_bool(getOrientation()));
  file.dumpPart(getPathElement(), level + 1, "path_element");
  return true;
}

}  // namespace krModelDefn
