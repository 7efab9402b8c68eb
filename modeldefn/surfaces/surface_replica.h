#pragma once

#include "modeldefn/items/replica.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// A parent surface under a transformation, with the parent's parameters. The normal follows
// su x sv, so that of a mirrored sphere points inward.
class surface_replica : public replica<surface> {
 public:
  surface_replica(const kr::Reference<surface>& parent,
                  const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  surface* getParentSurface() const { return getParent(); }
  bool replaceParentSurface(const kr::Reference<surface>& parent) { return replaceParent(parent); }

  bool isUDomainClosed() const override { return getParent()->isUDomainClosed(); }
  bool isVDomainClosed() const override { return getParent()->isVDomainClosed(); }
  void getUDomain(parametric_domain& domain) const override { getParent()->getUDomain(domain); }
  void getVDomain(parametric_domain& domain) const override { getParent()->getVDomain(domain); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // Nearest as measured in the parent's space. A projector keeps the matrix that it was made with.
  bool project(const krLinear::Point& p, double& u, double& v) const override {
    return getParent()->project(p * inverse(), u, v);
  }
  kr::Reference<surface_point_projector> createPointProjector() const override;
  int isSingular(double u, double v, double tolerance) const override {
    return getParent()->isSingular(u, v, tolerance);
  }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  bool fitSurface(surface_fitter& fitter) const override;
};

inline bool acyclic_surface_replica(const surface_replica* child, const surface* parent) {
  return child->mayHaveParent(parent);
}

}  // namespace krModelDefn
