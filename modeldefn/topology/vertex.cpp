#include "modeldefn/topology/vertex.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

bool vertex_point::dump(dump_file& file, int level, const char* name) const {
  if (!vertex::dump(file, level, name)) return false;
  file.dumpPart(getVertexGeometry(), level + 1);
  return true;
}

kr::Reference<vertex> createVertex(const double* xyz) {
  return new vertex_point(new cartesian_point(krLinear::Point(xyz)));
}

}  // namespace krModelDefn
