#pragma once

#include "modelbase/entity/logical.h"
#include "modelbase/measure/measure_value.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// A surface at a distance from its basis, along the basis's own normal and with its parameters.
// Where the basis has no normal it lies on the basis. No part may be null.
class offset_surface : public surface {
 public:
  offset_surface(const kr::Reference<surface>& basis, const kr::Reference<length_measure>& distance,
                 logical selfIntersect)
      : m_basis(*this, basis), m_distance(*this, distance), m_selfIntersect(selfIntersect) {}
  offset_surface(const kr::Reference<surface>& basis, double distance, logical selfIntersect)
      : offset_surface(basis, new length_measure(distance), selfIntersect) {}

  surface* getBasisSurface() const { return m_basis.get(); }
  length_measure* getDistance() const { return m_distance.get(); }
  void replaceBasisSurface(const kr::Reference<surface>& basis) { m_basis.replace(*this, basis); }
  void replaceDirection(const kr::Reference<length_measure>& distance) {
    m_distance.replace(*this, distance);
  }
  logical isSelfIntersect() const { return m_selfIntersect; }
  void setSelfIntersect(logical selfIntersect);

  bool isUDomainClosed() const override { return m_basis->isUDomainClosed(); }
  bool isVDomainClosed() const override { return m_basis->isVDomainClosed(); }
  void getUDomain(parametric_domain& domain) const override { m_basis->getUDomain(domain); }
  void getVDomain(parametric_domain& domain) const override { m_basis->getVDomain(domain); }
  using surface::eval;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // The foot on the basis, or the offset's own where it is wider than a fold of that.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double u, double v, double tolerance) const override {
    return m_basis->isSingular(u, v, tolerance);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // Never exact. False where the offset is torn, as at a crease or the apex of a cone.
  bool fitSurface(surface_fitter& fitter) const override;
  void projectBeyondFold(const krLinear::Point& p, double& u, double& v) const;

  part<surface, forwarding::values> m_basis;
  part<length_measure, forwarding::values> m_distance;
  logical m_selfIntersect;
};

}  // namespace krModelDefn
