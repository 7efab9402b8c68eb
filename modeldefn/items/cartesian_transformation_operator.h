/*
 * Describes a transformation by shared points and directions that may change at any time. The
 * operator registers operatorModified() with its parts, which marks the cached matrix stale, and
 * the evaluating methods call updateMatrix() to renew it on demand. The base class handles origin,
 * two axes, scale and messages; the planar and spatial subclasses add the dimension and the way
 * the axes are completed.
 */
#pragma once

#include <optional>

#include "modelbase/product/transformation_operator.h"
#include "modeldefn/items/direction.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

// A frame, which may be mirrored, and a uniform scale. It needs an origin; its axes may be null. Of
// the changes of its parts only the first after each evaluation is told, as a transform change.
class cartesian_transformation_operator : public transformation_operator {
 public:
  cartesian_point* getOrigin() const { return m_origin.get(); }
  direction* getAxis1() const { return m_axis1.get(); }
  direction* getAxis2() const { return m_axis2.get(); }
  // The new origin must not be null, since evalOrigin() reads it without a test.
  void replaceOrigin(const kr::Reference<cartesian_point>& origin) {
    replacePart(m_origin, origin);
  }
  void replaceAxis1(const kr::Reference<direction>& axis) { replacePart(m_axis1, axis); }
  void replaceAxis2(const kr::Reference<direction>& axis) { replacePart(m_axis2, axis); }

  // A call makes the scale defined for good, even with a value of 1.
  void setScale(double scale);  // raised to at least 1e-5
  bool isScaleDefined() const { return m_scale.has_value(); }
  double evalScale() const { return m_scale.value_or(1); }

  // Read straight from the point, so it needs no evaluated matrix and doesn't re-arm the change
  // messages.
  krLinear::Point evalOrigin() const override { return m_origin->evalPoint(); }
  // Brings the cache up to date before the member is read. The reference leads to that member, so
  // its value may change with a later evaluation; copy it to keep it.
  const krLinear::Normal& evalXAxis() const { return updateMatrix(), m_x; }
  const krLinear::Normal& evalYAxis() const { return updateMatrix(), m_y; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  cartesian_transformation_operator(const kr::Reference<cartesian_point>& origin,
                                    const kr::Reference<direction>& axis1,
                                    const kr::Reference<direction>& axis2);

  void updateMatrix() const override;
  // Must set m_x and m_y, and m_z too unless the Z axis will do. It is called from updateMatrix()
  // while the cache is still stale, so it mustn't use evalXAxis() or the like, which would call it
  // again without end.
  virtual void computeAxes() const = 0;

  // For constructors, where there is no old part and no cached matrix to give up.
  template <class T>
  void setPart(part<T, forwarding::none>& member, const kr::Reference<T>& held) {
    member.set(*this, held, &cartesian_transformation_operator::operatorModified);
  }
  template <class T>
  void replacePart(part<T, forwarding::none>& member, const kr::Reference<T>& held) {
    // The cached matrix belongs to the old part, so it is given up before the new one comes in.
    m_upToDate = false;
    member.replace(*this, held, &cartesian_transformation_operator::operatorModified);
  }

  // Results of computeAxes(), mutable because evaluation is const. They are valid only while
  // m_upToDate is set.
  mutable krLinear::Normal m_x, m_y, m_z = krLinear::Normal::zAxis;

 private:
  void operatorModified(value_modification& change);

  part<direction, forwarding::none> m_axis1, m_axis2;
  part<cartesian_point, forwarding::none> m_origin;
  // Empty until setScale(), which keeps an undefined scale apart from one set to 1.
  std::optional<double> m_scale;
};

class cartesian_transformation_operator_2d : public cartesian_transformation_operator {
 public:
  explicit cartesian_transformation_operator_2d(const kr::Reference<cartesian_point>& origin,
                                                const kr::Reference<direction>& axis1 = {},
                                                const kr::Reference<direction>& axis2 = {})
      : cartesian_transformation_operator(origin, axis1, axis2) {}

  int dim() const override { return 2; }

 private:
  void computeAxes() const override;
};

class cartesian_transformation_operator_3d : public cartesian_transformation_operator {
 public:
  explicit cartesian_transformation_operator_3d(const kr::Reference<cartesian_point>& origin,
                                                const kr::Reference<direction>& axis1 = {},
                                                const kr::Reference<direction>& axis2 = {},
                                                const kr::Reference<direction>& axis3 = {});

  direction* getAxis3() const { return m_axis3.get(); }
  void replaceAxis3(const kr::Reference<direction>& axis) { replacePart(m_axis3, axis); }

  int dim() const override { return 3; }
  // Offered only here, as the planar operator has a fixed Z axis.
  const krLinear::Normal& evalZAxis() const { return updateMatrix(), m_z; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // Keeps the third axis as given and fits the first and then the second to it, so on conflict the
  // third wins.
  void computeAxes() const override;

  part<direction, forwarding::none> m_axis3;
};

}  // namespace krModelDefn
