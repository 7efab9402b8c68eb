#pragma once

#include "modelbase/entity/logical.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/items/direction.h"

namespace krModelDefn {

// A curve at a distance from its basis, along V x tangent, with the parameters of the basis. Where
// that product vanishes it lies on the basis. A basis with corners can't be fitted.
class offset_curve : public curve {
 public:
  curve* getBasisCurve() const { return m_basis.get(); }
  length_measure* getDistance() const { return m_distance.get(); }
  void replaceBasisCurve(const kr::Reference<curve>& basis) { m_basis.replace(*this, basis); }
  void replaceDistance(const kr::Reference<length_measure>& distance) {
    m_distance.replace(*this, distance);
  }
  logical isSelfIntersect() const { return m_selfIntersect; }

  bool isDomainClosed() const override { return m_basis->isDomainClosed(); }
  void getDomain(parametric_domain& domain) const override { m_basis->getDomain(domain); }
  using curve::eval;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  // The foot on the basis, which is right as long as p is nearest to the same stretch of both.
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  offset_curve(const kr::Reference<curve>& basis, const kr::Reference<length_measure>& distance,
               logical selfIntersect)
      : m_basis(*this, basis), m_distance(*this, distance), m_selfIntersect(selfIntersect) {}

  virtual direction* getRefDirection() const { return nullptr; }  // V; Z if null

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  krLinear::Vector evalReference() const;

  part<curve, forwarding::values> m_basis;
  part<length_measure, forwarding::values> m_distance;
  logical m_selfIntersect;
};

// A positive distance is to the left.
class offset_curve_2d : public offset_curve {
 public:
  offset_curve_2d(const kr::Reference<curve>& basis, const kr::Reference<length_measure>& distance,
                  logical selfIntersect)
      : offset_curve(basis, distance, selfIntersect) {}
  offset_curve_2d(const kr::Reference<curve>& basis, double distance, logical selfIntersect)
      : offset_curve(basis, new length_measure(distance), selfIntersect) {}

  int dim() const override { return 2; }
};

class offset_curve_3d : public offset_curve {
 public:
  offset_curve_3d(const kr::Reference<curve>& basis, const kr::Reference<length_measure>& distance,
                  const kr::Reference<direction>& reference, logical selfIntersect)
      : offset_curve(basis, distance, selfIntersect), m_reference(*this, reference) {}
  offset_curve_3d(const kr::Reference<curve>& basis, double distance,
                  const krLinear::Vector& reference, logical selfIntersect)
      : offset_curve_3d(basis, new length_measure(distance), new direction(reference),
                        selfIntersect) {}

  direction* getRefDirection() const override { return m_reference.get(); }
  void replaceRefDirection(const kr::Reference<direction>& reference) {
    m_reference.replace(*this, reference);
  }

  int dim() const override { return 3; }

 private:
  part<direction, forwarding::values> m_reference;
};

}  // namespace krModelDefn
