#pragma once

#include "modeldefn/topology/path.h"

namespace krModelDefn {

// What bounds a face.
class loop : public topological_representation_item {
 protected:
  loop() = default;
};

// A path that is meant to close. It has one local tolerance as a path and one as a loop.
class edge_loop : public path, public loop {
 public:
  explicit edge_loop(const reference_list<oriented_edge>& edges) : path(edges) {}

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;
};

// A polygon; the last point is joined to the first.
class poly_loop : public with_geometry<loop> {
 public:
  explicit poly_loop(const reference_list<cartesian_point>& points);
  explicit poly_loop(const kr::vector<krLinear::Point>& points);

  int getNumPoints() const { return m_points.size(); }
  cartesian_point* getPoint(int i) const { return m_points[i].get(); }
  krLinear::Point evalPoint(int i) const { return m_points[i]->evalPoint(); }
  void replacePoint(int i, const kr::Reference<cartesian_point>& corner) {
    m_points[i].replace(*this, corner);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  part_list<cartesian_point, forwarding::values> m_points;
};

// A loop that has shrunk to a point, as at the tip of a cone.
class vertex_loop : public loop {
 public:
  explicit vertex_loop(const kr::Reference<vertex>& only) : m_vertex(*this, only) {}

  vertex* getLoopVertex() const { return m_vertex.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  part<vertex, forwarding::values> m_vertex;
};

}  // namespace krModelDefn
