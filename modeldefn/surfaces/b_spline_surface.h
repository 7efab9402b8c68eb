#pragma once

#include <memory>

#include "kr/vector.h"
#include "krNQ/nqCompactSurface.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "modelbase/entity/logical.h"
#include "modeldefn/curves/forms.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// The NURBS surface, and what every other surface is fitted into. Edges that are nearly a point are
// made one.
class b_spline_surface : public bounded_surface {
 public:
  // The bits of onDomainEdge and isSingular.
  enum side : int { kLeastU = 1, kGreatestU = 2, kLeastV = 4, kGreatestV = 8 };

  // An unspecified form or knot type is determined when it is asked for.
  b_spline_surface(const krNQ::nqCompactSurface& patch, b_spline_surface_form form, knot_type knots,
                   logical selfIntersect);

  const krNQ::nqCompactSurface& getSurface() const { return update(), m_patch; }
  // Listeners get a b_spline_surface_modification, with both surfaces.
  void replaceSurface(const krNQ::nqCompactSurface& patch);

  int getUDegree() const { return getSurface().degU; }
  int getVDegree() const { return getSurface().degV; }
  int getUSpans() const { return getSurface().nU; }
  int getVSpans() const { return getSurface().nV; }
  bool isRational() const { return getSurface().rational; }
  bool isUClosed() const { return getSurface().formU > 0; }
  bool isVClosed() const { return getSurface().formV > 0; }
  bool isUPeriodic() const { return getSurface().formU == 2; }
  bool isVPeriodic() const { return getSurface().formV == 2; }
  logical isSelfIntersect() const { return update(), m_selfIntersect; }
  b_spline_surface_form getSurfaceForm() const;
  knot_type getKnotType() const;
  void getUKnots(kr::vector<double>& knots) const;
  void getVKnots(kr::vector<double>& knots) const;
  void getUKnots(kr::vector<int>& multiplicities, kr::vector<double>& values) const;
  void getVKnots(kr::vector<int>& multiplicities, kr::vector<double>& values) const;
  // Which sides the place lies on, at most one for each direction.
  int onDomainEdge(double u, double v, double tolerance) const;

  bool isUDomainClosed() const override { return isUClosed(); }
  bool isVDomainClosed() const override { return isVClosed(); }
  void getUDomain(parametric_domain& domain) const override;
  void getVDomain(parametric_domain& domain) const override;
  bool valid(krString::CString* message) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  int isSingular(double u, double v, double tolerance) const override;

  // All projections share one search tree, which is kept until the surface is replaced.
  bool project(const krLinear::Point& p, double& u, double& v) const override {
    return projectWithin(-1, p, u, v);
  }
  // False, with u and v written, if the nearest point is farther away; negative: no limit.
  bool projectWithin(double maxDistance, const krLinear::Point& p, double& u, double& v) const;
  void releaseSearchTree() const { m_projector.reset(); }  // it is larger than the surface
  kr::Reference<surface_point_projector> createPointProjector() const override;

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  b_spline_surface() = default;

  // A copy of the whole; false if the fitter asks for a lower degree or forbids its weights.
  bool fitSurface(surface_fitter& fitter) const override;
  // Called before every read, for classes that compute their surface on demand.
  virtual void update() const {}

 private:
  void adjustClosePoles();

  krNQ::nqCompactSurface m_patch;
  mutable b_spline_surface_form m_form = UnspecifiedSurfaceForm;
  mutable knot_type m_knotType = UnspecifiedKnotType;
  logical m_selfIntersect;
  mutable std::unique_ptr<krNQ::nqCompactSurfacePointProjector> m_projector;
};

class b_spline_surface_modification : public value_modification {
 public:
  b_spline_surface_modification(const b_spline_surface* sender,
                                const krNQ::nqCompactSurface& before,
                                const krNQ::nqCompactSurface& after)
      : value_modification(sender, spline_changed), m_before(&before), m_after(&after) {}

  const krNQ::nqCompactSurface& getOrig() const { return *m_before; }
  const krNQ::nqCompactSurface& getNew() const { return *m_after; }

 private:
  const krNQ::nqCompactSurface *m_before, *m_after;
};

kr::Reference<b_spline_surface> create_b_spline_surface(const krNQ::nqCompactSurface& patch,
                                                        b_spline_surface_form form,
                                                        logical selfIntersect);

// Both change the surface itself. A degree that is not above the present one changes nothing.
void raise_degree(b_spline_surface* edited, int uDegree, int vDegree);
void reparameterise(b_spline_surface* edited, double u0, double u1, double v0, double v1);

// The diagonal of the box around the control points.
double box_diagonal(const krNQ::nqCompactSurface& patch);

}  // namespace krModelDefn
