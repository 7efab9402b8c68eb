#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/items/direction.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

// point + t vector, without ends. When its parts change, it tells only of the first change after
// each evaluation.
class line : public curve {
 public:
  line(const kr::Reference<point>& origin, const kr::Reference<vector>& along);

  point* getPoint() const { return m_point.get(); }
  vector* getDirection() const { return m_direction.get(); }
  void replacePoint(const kr::Reference<point>& origin);
  void replaceDirection(const kr::Reference<vector>& along);

  int dim() const override { return m_point->dim(); }
  bool isDomainClosed() const override { return false; }
  void getDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  void update() const;
  void isModified(value_modification& change);

  part<point, forwarding::none> m_point;
  part<vector, forwarding::none> m_direction;
  mutable krLinear::Point m_origin;
  mutable krLinear::Vector m_along;
  mutable bool m_upToDate = false;
};

}  // namespace krModelDefn
