#pragma once

#include "krLinear/Point.h"
#include "modelbase/entity/parametric_domain.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

class surface_curve_projector;
class surface_fitter;
class surface_point_projector;

// The base of all surfaces. Angles as parameters are in degrees. Evaluation may fill caches, so
// even a const surface belongs to one thread at a time.
class surface : public geometric_representation_item {
 public:
  int dim() const override { return 3; }

  // False turns the normal, and nothing else, except under the boundaries of a
  // curve_bounded_surface.
  bool getOrientation() const { return m_orientation; }
  void setOrientation(bool orientation);

  virtual bool isUDomainClosed() const = 0;
  virtual bool isVDomainClosed() const = 0;
  virtual void getUDomain(parametric_domain& domain) const = 0;
  virtual void getVDomain(parametric_domain& domain) const = 0;
  parametric_domain uDomain() const;
  parametric_domain vDomain() const;
  bool isBounded() const { return uDomain().isBounded() && vDomain().isBounded(); }
  double getUParametricLength() const { return uDomain().size(); }  // -1 unless bounded
  double getVParametricLength() const { return vDomain().size(); }

  // If not, `message`, which may be null, receives the reason.
  virtual bool valid(krString::CString* /*message*/) const { return true; }

  // Unless overridden, the second derivatives are difference quotients of the first.
  virtual void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
                    krLinear::Vector& sv, krLinear::Vector& suu, krLinear::Vector& suv,
                    krLinear::Vector& svv) const;
  virtual void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const = 0;
  virtual void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
                    krLinear::Vector& sv) const = 0;
  virtual void eval(double u, double v, krLinear::Point& p) const = 0;
  krLinear::Point evalPoint(double u, double v) const;
  krLinear::Normal evalNormal(double u, double v) const;

  // The parameters of the nearest point; false if none was found. On cones, trimmed and ruled
  // surfaces it may be another one nearby: project_at_right_angles (point_projector.h) goes on from
  // there.
  virtual bool project(const krLinear::Point& p, double& u, double& v) const = 0;
  // 0 unless the parameters lie within the tolerance of a pole; each class has bits of its own.
  virtual int isSingular(double u, double v, double tolerance) const = 0;

  // Both hold a reference, so the surface must not live on the stack.
  virtual kr::Reference<surface_point_projector> createPointProjector() const;
  virtual kr::Reference<surface_curve_projector> createCurveProjector(
      const surface_fitter& fitter) const;

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  friend surface_fitter;

  // Adds new patches, with the surface's parameters, that cover the fitter's domains or the whole
  // surface. False if the fitter's degrees, domains or table don't allow that.
  virtual bool fitSurface(surface_fitter& fitter) const = 0;

  // The direction as a normal, turned if the orientation is false.
  krLinear::Normal oriented(const krLinear::Vector& outward) const {
    return krLinear::Normal(m_orientation ? outward : -outward);
  }
  // The point, and su x sv as an oriented normal.
  void evalByTangents(double u, double v, krLinear::Point& p, krLinear::Normal& n) const;

 private:
  bool m_orientation = true;
};

// A surface whose domains have both ends.
class bounded_surface : public surface {};

}  // namespace krModelDefn
