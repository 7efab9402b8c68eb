/*
 * Holds the faces of shells, derives those of oriented shells from their element, and judges
 * whether faces enclose a region. Reads go through updateConnectedFaceSet, which does nothing in a
 * plain set; in an oriented shell it refills a stale list through replaceFaces, which tells
 * listeners. A change of the element or of the orientation marks the list stale. Edits of single
 * faces bring the list up to date before they touch it.
 */
#include "modeldefn/topology/shell.h"

#include <unordered_map>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/plane.h"
#include "modeldefn/topology/reversal.h"

namespace krModelDefn {

void connected_face_set::replaceFaces(const reference_list<face>& faces) {
  m_faces.assign(*this, faces);
  sendChange(value_changed);
}

void connected_face_set::replaceFace(int i, const kr::Reference<face>& replacement) {
  // Without this, the index could refer to a stale list, and the next read would derive the faces
  // again and drop the replacement.
  updateConnectedFaceSet();
  m_faces.replace(*this, i, replacement);
}

void connected_face_set::appendFace(const kr::Reference<face>& added) {
  updateConnectedFaceSet();
  m_faces.append(*this, added);
  // Sent once the face is in the list, so a listener that reads the set finds it there.
  sendMembership(added.get(), true);
}

void connected_face_set::eraseFace(int i) {
  // getFace also brings a derived list up to date before the erase. The reference keeps the face
  // alive for the message below, after the list has let go of it.
  const kr::Reference<face> erased = getFace(i);
  m_faces.erase(i);
  sendMembership(erased.get(), false);
}

// A face without a surface passes on its bounds alone, and a set without faces counts as faceted.
bool connected_face_set::isFaceted() const {
  for (const auto& member : getFaces()) {
    const surface* geometry = member->getFaceGeometry();
    if (geometry && !dynamic_cast<const plane*>(geometry)) return false;
    for (const auto& bound : member->getBoundaries())
      if (!dynamic_cast<const poly_loop*>(bound->getBoundary())) return false;
  }
  return true;
}

bool connected_face_set::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  for (const auto& member : getFaces()) file.dumpPart(member.get(), level + 1, "cfs faces");
  return true;
}

void connected_face_set::traverse_internal(traversal_base& traversal) {
  // The count is read anew at each step and the face is held during its visit, since the traversal
  // may change the set.
  for (int i = 0; i < getNumFaces(); ++i) traversal.traverse(kr::Reference(getFace(i)).get());
}

void connected_face_set::traverse_container(traversal_base& traversal) {
  // The qualified call runs the loop of this class even where a derived class overrides
  // traverse_internal.
  if (traversal.brep.isEnabled()) connected_face_set::traverse_internal(traversal);
}

// Derives nothing yet: the inherited face list stays empty until the first read.
template <class Shell>
oriented_shell<Shell>::oriented_shell(const kr::Reference<Shell>& element, bool orientation)
    : m_element(*this, element, &oriented_shell::valueModified), m_derived(orientation) {}

template <class Shell>
void oriented_shell<Shell>::orient(bool orientation) {
  // The list becomes stale even if the orientation stays the same, so a caller that wants no
  // message for that must compare first, as oriented_closed_shell does.
  m_derived.setOrientation(orientation);
  this->sendChange(value_changed);
}

template <class Shell>
void oriented_shell<Shell>::updateConnectedFaceSet() const {
  // A read is const but may have to fill the list, hence the const_cast. With orientation false,
  // the faces a, b, c of the element are stored as c, b, a, each reversed.
  m_derived.update(
      [this](bool keep) { return conditional_reverse(keep, m_element->getFaces()); },
      [this](const auto& faces) { const_cast<oriented_shell*>(this)->replaceFaces(faces); });
}

template <class Shell>
void oriented_shell<Shell>::valueModified(value_modification& change) {
  // Only the first change after a read is passed on; until the list is read again, listeners
  // already know that it is stale.
  if (m_derived.invalidate()) this->resendMessage(change);
}

template <class Shell>
bool oriented_shell<Shell>::dumpWithElement(dump_file& file, int level, const char* name,
                                            const char* role) const {
  if (!Shell::dump(file, level, name)) return false;
  file.dumpPart(element(), level + 1, role);
  file.printf("%s  orientation = %s\n", file.spaces(level + 1), file.dump_bool(getOrientation()));
  return true;
}

// The member templates are defined in this file only, so a further kind of shell needs a line here
// and its extern declaration in the header.
template class oriented_shell<open_shell>;
template class oriented_shell<closed_shell>;

bool oriented_open_shell::dump(dump_file& file, int level, const char* name) const {
  return dumpWithElement(file, level, name, "open shell elelment");
}

bool oriented_closed_shell::dump(dump_file& file, int level, const char* name) const {
  return dumpWithElement(file, level, name, "closed shell elelment");
}

bool vertex_shell::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  file.dumpPart(getVertexLoop(), level + 1, "vertex shell extent");
  return true;
}

bool wire_shell::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  file.printf("%s  num loops = %d\n", file.spaces(level + 1), getNumLoops());
  for (const auto& member : m_loops.items()) file.dumpPart(member.get(), level + 1);
  return true;
}

int is_closed_region(const reference_list<face>& faces) {
  constexpr int kClosed = 1, kOpen = 0, kUnusable = -1;
  // Counts uses by the underlying edge, whichever way each use runs. Both uses may come from the
  // same face.
  std::unordered_map<const edge*, int> uses;
  for (const auto& member : faces) {
    if (!member || member->getNumBoundaries() == 0) return kUnusable;
    for (const auto& bound : member->getBoundaries()) {
      if (!bound->getBoundary()) return kUnusable;
      // A polygon has no edges to count, so the answer is given at once and the remaining faces
      // are not looked at.
      if (dynamic_cast<const poly_loop*>(bound->getBoundary())) return kOpen;
      const auto* edges = dynamic_cast<const edge_loop*>(bound->getBoundary());
      // Other loops, such as a vertex_loop, add no edges.
      if (!edges) continue;
      if (edges->getNumEdges() == 0) return kUnusable;
      // A third use of an edge ends the count, because an edge of a closed region lies between
      // exactly two uses.
      for (const auto& use : edges->getEdgeList())
        if (!use->getEdgeElement() || ++uses[use->getEdgeElement()] > 2) return kUnusable;
    }
  }
  // Without edges, a single face can close on itself, but two or more have nothing that connects
  // them. An empty list ends here too, with -1.
  if (uses.empty()) return faces.size() == 1 ? kClosed : kUnusable;
  const auto isShared = [](const auto& entry) { return entry.second == 2; };
  // The counts are 1 or 2 by now; a single 1 is an edge with nothing on its other side.
  return std::ranges::all_of(uses, isShared) ? kClosed : kOpen;
}

}  // namespace krModelDefn
