/*
 * Defines points that are built from other entities and hold no coordinates of their own beyond a
 * cached result. The curve and surface points own their parts and listen to them through
 * isModified(). The replica leaves parent and transformation to its base class and adds a cache,
 * with forgetDerived() to empty it. Evaluation is const but writes that cache, so reading a point
 * affects whether its next change is reported.
 */
#pragma once

#include <optional>

#include "modelbase/measure/measure_value.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/items/point.h"
#include "modeldefn/items/replica.h"
#include "modeldefn/surfaces/surface.h"

// Points that follow other entities, none of which may be null. Each keeps its position until a
// part changes, and passes on the first change after each evaluation.
namespace krModelDefn {

class point_on_curve : public point {
 public:
  point_on_curve(const kr::Reference<curve>& basis, double t);
  point_on_curve(const kr::Reference<curve>& basis, const kr::Reference<parameter_value>& t);

  curve* getCurve() const { return m_curve.get(); }
  parameter_value* getParameter() const { return m_parameter.get(); }
  void replaceCurve(const kr::Reference<curve>& basis);
  void replaceParam(const kr::Reference<parameter_value>& t);

  // Taken from the curve without evaluating anything: a point on a 2-D curve is 2-D.
  int dim() const override { return m_curve->dim(); }
  void eval(krLinear::Point& position) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  void isModified(value_modification& change);

  part<curve, forwarding::none> m_curve;
  part<parameter_value, forwarding::none> m_parameter;
  // Empty until the first eval(), and again after a part changes or is replaced. It is mutable
  // because eval() is const.
  mutable std::optional<krLinear::Point> m_position;
};

class point_on_surface : public point {
 public:
  point_on_surface(const kr::Reference<surface>& basis, double u, double v);
  point_on_surface(const kr::Reference<surface>& basis, const kr::Reference<parameter_value>& u,
                   const kr::Reference<parameter_value>& v);

  surface* getSurface() const { return m_surface.get(); }
  parameter_value* getU() const { return m_u.get(); }
  parameter_value* getV() const { return m_v.get(); }
  void replaceSurface(const kr::Reference<surface>& basis);
  void replaceU(const kr::Reference<parameter_value>& u);
  void replaceV(const kr::Reference<parameter_value>& v);

  int dim() const override { return m_surface->dim(); }
  void eval(krLinear::Point& position) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  void isModified(value_modification& change);

  part<surface, forwarding::none> m_surface;
  part<parameter_value, forwarding::none> m_u, m_v;
  mutable std::optional<krLinear::Point> m_position;
};

class point_replica : public replica<point> {
 public:
  point_replica(const kr::Reference<point>& parent,
                const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  point* getParentPoint() const { return getParent(); }
  // Hands back the answer of replaceParent(), while the replace methods of the two classes above
  // return nothing.
  bool replacePoint(const kr::Reference<point>& parent) { return replaceParent(parent); }

  int dim() const override { return getParent()->dim(); }
  void eval(krLinear::Point& position) const override;

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  // Tells whether there was a position to forget, the same test by which isModified() decides to
  // resend in the classes above. A second call returns false until eval() has run again.
  bool forgetDerived() override { return std::exchange(m_position, {}).has_value(); }

  mutable std::optional<krLinear::Point> m_position;
};

// Asks the child without changing it, so the question can be put before replacePoint(). The child
// must not be null.
inline bool acyclic_point_replica(const point_replica* child, const point* parent) {
  return child->mayHaveParent(parent);
}

}  // namespace krModelDefn
