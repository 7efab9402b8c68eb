#pragma once

#include "modeldefn/curves/parameters.h"
#include "modeldefn/items/placement.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// A placement's values.
struct surface_frame {
  // Unit vectors at an angle about z: away from the axis, and the way the angle grows.
  struct heading {
    krLinear::Vector outward, onward;
  };

  heading headingAt(double degrees) const {
    const double c = std::cos(degrees * kRadiansPerDegree),
                 s = std::sin(degrees * kRadiansPerDegree);
    return {x * c + y * s, y * c - x * s};
  }
  krLinear::Vector toLocal(const krLinear::Point& p) const {
    const krLinear::Vector way = p - origin;
    return {way * x, way * y, way * z};
  }

  krLinear::Point origin;
  krLinear::Vector x, y, z;
};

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

  const surface_frame& frame() const {  // kept until the placement changes
    if (!m_upToDate) computeFrame();
    return m_frame;
  }

 private:
  void computeFrame() const;
  void elementarySurfaceModified(value_modification& change);

  part<axis2_placement_3d, forwarding::none> m_position;
  mutable surface_frame m_frame;
  mutable bool m_upToDate = false;
};

}  // namespace krModelDefn
