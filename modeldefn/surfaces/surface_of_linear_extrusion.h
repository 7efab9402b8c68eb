/*
 * Declares a surface made of a swept curve and an extrusion vector, both shared by reference.
 * Questions about u go to the curve, while v is a straight, endless direction. Two mutable members
 * carry state across const calls: a projector built on demand, and a flag that says whether anyone
 * has relied on the geometry since the last change was passed on.
 */
#pragma once

#include "modeldefn/fit/point_projector.h"
#include "modeldefn/items/direction.h"
#include "modeldefn/surfaces/swept_surface.h"

namespace krModelDefn {

// curve(u) + v axis. Of the changes of its parts it passes on the first after each use.
class surface_of_linear_extrusion : public swept_surface {
 public:
  surface_of_linear_extrusion(const kr::Reference<curve>& swept, const kr::Reference<vector>& axis)
      : swept_surface(swept),
        m_axis(*this, axis, &surface_of_linear_extrusion::sweptSurfaceModified) {}

  vector* getExtrusionAxis() const { return m_axis.get(); }
  void replaceExtrusionAxis(const kr::Reference<vector>& axis);

  bool isUDomainClosed() const override { return getSweptCurve()->isDomainClosed(); }
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override { getSweptCurve()->getDomain(domain); }
  // Nothing here limits v, so code that needs a finite piece has to bring its own range.
  void getVDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  // False if the curve runs along the axis at both of two samples.
  bool valid(krString::CString* message) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // Keeps a projector until a part changes.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double, double, double) const override { return 0; }
  // The new projector holds this surface, so it belongs to the caller and must not be stored in
  // m_projector, where the two would keep each other alive.
  kr::Reference<surface_point_projector> createPointProjector() const override {
    return new procedural_surface_point_projector(this);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitSurface(surface_fitter& fitter) const override;
  // Only drops the projector; the next call of project builds it again from the current parts.
  void forgetDerived() override { m_projector.reset(); }
  void sweptSurfaceModified(value_modification& change) override;
  // Evaluations should read the axis through here: reading m_axis directly leaves the flag down,
  // and the next change might not be passed on.
  const krLinear::Vector& evalAxis() const { return m_used = true, m_axis->evalVector(); }

  part<vector, forwarding::none> m_axis;
  mutable kr::Reference<surface_point_projector> m_projector;
  mutable bool m_used = false;
};

}  // namespace krModelDefn
