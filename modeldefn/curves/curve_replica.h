#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/items/replica.h"

namespace krModelDefn {

// A parent curve under a transformation, with the parent's parameters.
class curve_replica : public replica<curve> {
 public:
  curve_replica(const kr::Reference<curve>& parent,
                const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  curve* getParentCurve() const { return getParent(); }
  bool replaceParentCurve(const kr::Reference<curve>& parent) { return replaceParent(parent); }

  int dim() const override { return getParent()->dim(); }
  bool isDomainClosed() const override { return getParent()->isDomainClosed(); }
  void getDomain(parametric_domain& domain) const override { getParent()->getDomain(domain); }
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  // Nearest as measured in the parent's space. A projector keeps the matrix that it was made with.
  double project(const krLinear::Point& p) const override {
    return getParent()->project(p * inverse());
  }
  kr::Reference<curve_point_projector> createPointProjector() const override;

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;
};

inline bool acyclic_curve_replica(const curve_replica* child, const curve* parent) {
  return child->mayHaveParent(parent);
}

}  // namespace krModelDefn
