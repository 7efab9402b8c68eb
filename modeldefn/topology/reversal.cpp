/*
 * Builds the opposite of a topological item by making a new wrapper or bound with the orientation
 * flag flipped. An item that is already a wrapper gives its element to the new one, so repeated
 * reversal does not nest wrappers. The list functions reverse the order as well as each member,
 * and the oriented paths and shells use them, through conditional_reverse, to derive their
 * contents.
 */
#include "modeldefn/topology/reversal.h"

namespace krModelDefn {
namespace {

// Both steps are needed for a chain to stay connected: the edges ab, bc, ca become ac, cb, ba,
// each starting where the one before it ends. An empty list starts at -1 and gives an empty
// result.
template <class T>
reference_list<T> eachReversed(const reference_list<T>& list, kr::Reference<T> (*reversed)(T*)) {
  reference_list<T> result;
  result.reserve(list.size());
  for (int i = list.size() - 1; i >= 0; --i) result.append(reversed(list[i].get()));
  return result;
}

}  // namespace

kr::Reference<oriented_edge> edge_reversed(oriented_edge* original) {
  return new oriented_edge(original->getEdgeElement(), !original->getOrientation());
}

kr::Reference<edge> edge_reversed(edge* original) {
  // The static type of the pointer picks the overload, so an oriented edge that arrives as a plain
  // edge has to be found here, or it would be wrapped a second time.
  if (auto* oriented = dynamic_cast<oriented_edge*>(original)) return edge_reversed(oriented);
  return new oriented_edge(original, false);
}

kr::Reference<path> path_reversed(path* original) {
  if (const auto* oriented = dynamic_cast<oriented_path*>(original))
    return new oriented_path(oriented->getPathElement(), !oriented->getOrientation());
  return new oriented_path(original, false);
}

kr::Reference<face_bound> face_bound_reversed(face_bound* original) {
  // Asked first because the kind would otherwise be lost: an outer bound would come back as a
  // plain one. The loop itself is shared, not reversed.
  if (dynamic_cast<face_outer_bound*>(original))
    return new face_outer_bound(original->getBoundary(), !original->getOrientation());
  return new face_bound(original->getBoundary(), !original->getOrientation());
}

kr::Reference<face> face_reversed(face* original) {
  if (const auto* oriented = dynamic_cast<oriented_face*>(original))
    return new oriented_face(oriented->getFaceElement(), !oriented->getElementOrientation());
  return new oriented_face(original, false);
}

kr::Reference<open_shell> shell_reversed(open_shell* original) {
  if (const auto* oriented = dynamic_cast<oriented_open_shell*>(original))
    return new oriented_open_shell(oriented->getOpenShellElement(), !oriented->getOrientation());
  return new oriented_open_shell(original, false);
}

// A separate overload, so that the reversal of a closed shell is still a closed shell by type.
kr::Reference<closed_shell> shell_reversed(closed_shell* original) {
  if (const auto* oriented = dynamic_cast<oriented_closed_shell*>(original))
    return new oriented_closed_shell(oriented->getClosedShellElement(),
                                     !oriented->getOrientation());
  return new oriented_closed_shell(original, false);
}

reference_list<oriented_edge> edge_list_reversed(const reference_list<oriented_edge>& edges) {
  // The type of the list selects which overload of edge_reversed is passed.
  return eachReversed(edges, edge_reversed);
}

reference_list<face_bound> face_bounds_reversed(const reference_list<face_bound>& bounds) {
  return eachReversed(bounds, face_bound_reversed);
}

reference_list<face> face_list_reversed(const reference_list<face>& faces) {
  return eachReversed(faces, face_reversed);
}

}  // namespace krModelDefn
