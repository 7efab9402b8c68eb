#pragma once

#include "modeldefn/items/placement.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// The base of the analytic surfaces that stand in a placement, which must not be null.
class elementary_surface : public surface {
 public:
  axis2_placement_3d* getAxis() const { return m_position.get(); }
  void replaceAxis(const kr::Reference<axis2_placement_3d>& position);

  krLinear::Point evalLocation() const { return m_position->evalLocation(); }
  const krLinear::Normal& evalXAxis() const { return m_position->evalXAxis(); }
  const krLinear::Normal& evalYAxis() const { return m_position->evalYAxis(); }
  const krLinear::Normal& evalZAxis() const { return m_position->evalZAxis(); }
  const transformation_matrix& evalPlacement() const { return m_position->evalMatrix(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  explicit elementary_surface(const kr::Reference<axis2_placement_3d>& position);

  // For a class that keeps values of the placement: it sets this, and every change clears it.
  mutable bool m_upToDate = false;

 private:
  void elementarySurfaceModified(value_modification& change);

  part<axis2_placement_3d, forwarding::none> m_position;
};

}  // namespace krModelDefn
