#pragma once

#include "modeldefn/topology/shell.h"

// Topology in the opposite orientation. Nothing is changed and nothing unwrapped: the result is a
// new wrapper around the same element, or a new bound of the same kind around the same loop. Lists
// come back from last to first. Nothing may be null.
namespace krModelDefn {

kr::Reference<oriented_edge> edge_reversed(oriented_edge* original);
kr::Reference<edge> edge_reversed(edge* original);
kr::Reference<path> path_reversed(path* original);
kr::Reference<face_bound> face_bound_reversed(face_bound* original);
kr::Reference<face> face_reversed(face* original);
kr::Reference<open_shell> shell_reversed(open_shell* original);
kr::Reference<closed_shell> shell_reversed(closed_shell* original);

reference_list<oriented_edge> edge_list_reversed(const reference_list<oriented_edge>& edges);
reference_list<face_bound> face_bounds_reversed(const reference_list<face_bound>& bounds);
reference_list<face> face_list_reversed(const reference_list<face>& faces);

// The original itself if `keep`, else its reversal.
inline kr::Reference<oriented_edge> conditional_reverse(bool keep, oriented_edge* original) {
  return keep ? original : edge_reversed(original);
}
inline kr::Reference<edge> conditional_reverse(bool keep, edge* original) {
  return keep ? original : edge_reversed(original);
}
inline kr::Reference<path> conditional_reverse(bool keep, path* original) {
  return keep ? original : path_reversed(original);
}
inline kr::Reference<face_bound> conditional_reverse(bool keep, face_bound* original) {
  return keep ? original : face_bound_reversed(original);
}
inline kr::Reference<face> conditional_reverse(bool keep, face* original) {
  return keep ? original : face_reversed(original);
}
inline kr::Reference<open_shell> conditional_reverse(bool keep, open_shell* original) {
  return keep ? original : shell_reversed(original);
}
inline kr::Reference<closed_shell> conditional_reverse(bool keep, closed_shell* original) {
  return keep ? original : shell_reversed(original);
}
inline reference_list<oriented_edge> conditional_reverse(
    bool keep, const reference_list<oriented_edge>& edges) {
  return keep ? edges : edge_list_reversed(edges);
}
inline reference_list<face_bound> conditional_reverse(bool keep,
                                                      const reference_list<face_bound>& bounds) {
  return keep ? bounds : face_bounds_reversed(bounds);
}
inline reference_list<face> conditional_reverse(bool keep, const reference_list<face>& faces) {
  return keep ? faces : face_list_reversed(faces);
}

}  // namespace krModelDefn
