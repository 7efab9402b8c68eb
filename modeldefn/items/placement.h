#pragma once

#include "modelbase/entity/transformation_matrix.h"
#include "modeldefn/items/direction.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

// A local frame. It needs a location; its directions may be null. The matrix is computed on demand,
// and of the changes of its parts only the first after that is told, as a transform change.
class placement : public geometric_representation_item {
 public:
  cartesian_point* getLocation() const { return m_location.get(); }
  void replaceLocation(const kr::Reference<cartesian_point>& location) {
    replacePart(m_location, location);
  }

  krLinear::Point evalLocation() const { return m_location->evalPoint(); }
  const transformation_matrix& evalMatrix() const {
    updateMatrix();
    return m_matrix;
  }
  void eval(transformation_matrix& result) const { result = evalMatrix(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  explicit placement(const kr::Reference<cartesian_point>& location) {
    setPart(m_location, location);
  }

  void updateMatrix() const {
    if (!m_upToDate) computeMatrix();
  }
  // Turns the frame about its location, and keeps the axes that the class hands out.
  virtual krLinear::AffineMatrix computeRotation() const = 0;

  template <class T>
  void setPart(part<T, forwarding::none>& member, const kr::Reference<T>& held) {
    member.set(*this, held, &placement::placementModified);
  }
  template <class T>
  void replacePart(part<T, forwarding::none>& member, const kr::Reference<T>& held) {
    m_upToDate = false;
    member.replace(*this, held, &placement::placementModified);
  }

 private:
  void computeMatrix() const;
  void placementModified(value_modification& change);

  part<cartesian_point, forwarding::none> m_location;
  mutable transformation_matrix m_matrix;
  mutable bool m_upToDate = false;
};

// A location and an axis, which is Z unless given.
class axis1_placement : public placement {
 public:
  explicit axis1_placement(const kr::Reference<cartesian_point>& location,
                           const kr::Reference<direction>& axis = {});

  direction* getAxis() const { return m_axis.get(); }
  void replaceAxis(const kr::Reference<direction>& axis) { replacePart(m_axis, axis); }

  int dim() const override { return 3; }
  krLinear::Normal evalAxis() const { return updateMatrix(), m_z; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  krLinear::AffineMatrix computeRotation() const override;

  part<direction, forwarding::none> m_axis;
  mutable krLinear::Normal m_z;
};

// A whole frame, whose x axis points toward the reference direction.
class axis2_placement : public placement {
 public:
  direction* getRefDirection() const { return m_refDirection.get(); }
  void replaceRefDirection(const kr::Reference<direction>& reference) {
    replacePart(m_refDirection, reference);
  }

  const krLinear::Normal& evalXAxis() const { return updateMatrix(), m_x; }
  const krLinear::Normal& evalYAxis() const { return updateMatrix(), m_y; }

 protected:
  axis2_placement(const kr::Reference<cartesian_point>& location,
                  const kr::Reference<direction>& reference);

  mutable krLinear::Normal m_x, m_y;

 private:
  part<direction, forwarding::none> m_refDirection;
};

class axis2_placement_2d : public axis2_placement {
 public:
  explicit axis2_placement_2d(const kr::Reference<cartesian_point>& location,
                              const kr::Reference<direction>& reference = {})
      : axis2_placement(location, reference) {}

  int dim() const override { return 2; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  krLinear::AffineMatrix computeRotation() const override;
};

// A reference direction that is parallel to the axis is ignored, with a warning.
class axis2_placement_3d : public axis2_placement {
 public:
  explicit axis2_placement_3d(const kr::Reference<cartesian_point>& location,
                              const kr::Reference<direction>& axis = {},
                              const kr::Reference<direction>& reference = {});

  direction* getAxis() const { return m_axis.get(); }
  void replaceAxis(const kr::Reference<direction>& axis) { replacePart(m_axis, axis); }

  int dim() const override { return 3; }
  const krLinear::Normal& evalZAxis() const { return updateMatrix(), m_z; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  krLinear::AffineMatrix computeRotation() const override;
  const direction* usableRefDirection() const;

  part<direction, forwarding::none> m_axis;
  mutable krLinear::Normal m_z;
};

// These take arrays of two or three numbers. Null without a location; without an axis the reference
// direction is not used.
kr::Reference<axis2_placement_2d> create_axis2_placement_2d(const double* location,
                                                            const double* reference);
kr::Reference<axis2_placement_3d> create_axis2_placement_3d(const double* location,
                                                            const double* axis,
                                                            const double* reference);
// Location, axis and reference direction.
kr::Reference<axis2_placement_3d> create_axis2_placement_3d(double x, double y, double z, double ax,
                                                            double ay, double az, double rx,
                                                            double ry, double rz);
kr::Reference<axis2_placement_2d> create_axis2_placement_2d_at_origin();
kr::Reference<axis2_placement_3d> create_axis2_placement_3d_at_origin();

}  // namespace krModelDefn
