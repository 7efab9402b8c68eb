#pragma once

#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// The base of vertices, edges, loops, faces and shells. Their constructors take no null parts.
// Reading may fill caches, so even a const one belongs to one thread at a time.
class topological_representation_item : public virtual representation_item {
 public:
  void setLocalFitTolerance(double tolerance) {  // a negative one unsets
    m_localFitTolerance = tolerance;
    sendChange(tolerance_changed);
  }
  double getLocalFitTolerance() const { return m_localFitTolerance; }
  bool isLocalFitToleranceSet() const { return m_localFitTolerance >= 0; }

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  topological_representation_item() = default;

 private:
  double m_localFitTolerance = -1.0;
};

// A topological item that has coordinates too. Its local tolerance is the topological one.
template <class Topology>
class with_geometry : public Topology, public geometric_representation_item {
 public:
  using Topology::getLocalFitTolerance;
  using Topology::isLocalFitToleranceSet;
  using Topology::setLocalFitTolerance;

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override {
    return Topology::dump(file, level, name);
  }

 protected:
  template <class... Arguments>
  explicit with_geometry(const Arguments&... arguments) : Topology(arguments...) {}
};

}  // namespace krModelDefn
