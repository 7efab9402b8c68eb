#pragma once

#include "modeldefn/items/point.h"
#include "modeldefn/topology/topological_representation_item.h"

namespace krModelDefn {

class vertex : public topological_representation_item {
 public:
  virtual krLinear::Point eval() const = 0;

 protected:
  vertex() = default;
};

class vertex_point : public with_geometry<vertex> {
 public:
  explicit vertex_point(const kr::Reference<point>& position) : m_point(*this, position) {}

  point* getVertexGeometry() const { return m_point.get(); }
  void replaceVertexGeometry(const kr::Reference<point>& position) {
    m_point.replace(*this, position);
  }

  krLinear::Point eval() const override { return m_point->evalPoint(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  part<point, forwarding::values> m_point;
};

kr::Reference<vertex> createVertex(const double* xyz);

}  // namespace krModelDefn
