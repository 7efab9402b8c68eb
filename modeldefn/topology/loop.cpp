/*
 * Prints loops and passes their parts on to a traversal, such as the edges of an edge_loop or the
 * corners of a poly_loop. Loops with two bases print through both, and the first one alone decides
 * whether to go on.
 */
#include "modeldefn/topology/loop.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

bool edge_loop::dump(dump_file& file, int level, const char* name) const {
  if (!path::dump(file, level, name)) return false;
  loop::dump(file, level, name);  // a line that points back to the heading
  return true;
}

void edge_loop::traverse_internal(traversal_base& traversal) {
  // The reference keeps the edge alive during its visit, even if the visit takes it out of the
  // loop.
  for (int i = 0; i < getNumEdges(); ++i) traversal.traverse(kr::Reference(getEdge(i)).get());
}

poly_loop::poly_loop(const reference_list<cartesian_point>& points) {
  for (const auto& corner : points) m_points.append(*this, corner);
}

// Makes a new point for each corner, even where positions repeat, while the constructor above
// takes points that exist already.
poly_loop::poly_loop(const kr::vector<krLinear::Point>& points) {
  for (const krLinear::Point& corner : points) m_points.append(*this, new cartesian_point(corner));
}

bool poly_loop::dump(dump_file& file, int level, const char* name) const {
  if (!loop::dump(file, level, name)) return false;
  geometric_representation_item::dump(file, level, name);
  file.printf("%s  polygon with %d vertices\n", file.spaces(level + 1), getNumPoints());
  for (const auto& corner : m_points) file.dumpPart(corner.get(), level + 1);
  return true;
}

void poly_loop::traverse_internal(traversal_base& traversal) {
  for (const auto& corner : m_points) traversal.traverse(corner.get());
}

bool vertex_loop::dump(dump_file& file, int level, const char* name) const {
  if (!loop::dump(file, level, name)) return false;
  file.dumpPart(getLoopVertex(), level + 1, "loop_vertex");
  return true;
}

}  // namespace krModelDefn
