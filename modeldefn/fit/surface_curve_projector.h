#pragma once

#include <optional>
#include <vector>

#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/fit/surface_fitter.h"

namespace krModelDefn {

// Turns the edges of one face into curves in the parameter plane of a B-spline patch of its
// surface. First show it all edges and vertices with the preProject calls, so that it can place the
// patch around them and its seam away from them; then project. For one thread at a time.
class surface_curve_projector : public kr::ReferenceCount {
 public:
  surface_curve_projector(const surface* target, const surface_fitter& fitter);

  // The table's trim fit unless set.
  double getFitTolerance() const;
  void setFitTolerance(double tolerance) { m_fitTolerance = tolerance; }

  // Sides of the patch that keep within this of a point become poles, not only the very shortest.
  void widenPoles(double radius) { m_poleRadius = radius; }
  void doNotNeedPreProject() { m_needsPreProjection = false; }  // the patch is the whole surface
  void preProject(const bounded_curve* edge);
  // An edge that the face has on both sides. If the face goes all round, the patch's seam is put
  // there.
  void preProjectSeam(const bounded_curve* edge);
  void preProject2d(const bounded_curve* uvCurve);
  void preProjectVertexLoop(const krLinear::Point& vertex);
  // What the patch is to cover. Later pre-projections don't change it.
  void getSurfaceDomain(parametric_domain& u, parametric_domain& v);

  void createNQSurface();  // fits the patch, once
  // The patch, which belongs to the projector; null if the surface can't be fitted.
  virtual b_spline_surface* getSurface();
  const nq_surface* getKernelSurface() const { return m_kernelPatch.get(); }  // once it is fitted
  nq_surface* releaseKernelSurface() { return m_kernelPatch.release(); }      // after the last edge
  // How far from the patch a point may lie and still belong to it; negative: no limit.
  double calcMaxDistance();

  // The curve in (u, v), on its own interval and within half the fit tolerance, or null. The ends
  // are fixed by startUV and endUV, which may be null. `missed` tells that the tolerance was not
  // held.
  virtual kr::Reference<b_spline_curve> project(const b_spline_curve* edge, const double* startUV,
                                                const double* endUV, bool kernelFlag, bool& missed);

 protected:
  void prepareProjection();

  const kr::Reference<const surface> m_surface;
  const surface_fitter m_fitter;
  kr::Reference<b_spline_surface> m_patch;
  kr::Reference<surface_point_projector> m_pointProjector;

 private:
  using preimage = std::vector<krLinear::Point2>;  // where the samples of one curve landed

  void land(const krLinear::Point& p, preimage& landed);
  void landFarthestKnots(const b_spline_curve& edge, const krLinear::Point2& foot);
  parametric_domain domainAround(const parametric_domain& whole, int coordinate) const;
  double leastReach(int coordinate) const;
  void snapToKnots(double* uv) const;

  const parametric_domain m_uDomain, m_vDomain;
  bool m_needsPreProjection;
  std::vector<preimage> m_preimages;
  preimage m_vertices;               // and other single points that the patch must reach
  std::optional<double> m_seams[2];  // the u and the v at which a seam edge lies
  bool m_hasPatchDomains = false, m_triedFit = false;
  parametric_domain m_patchU, m_patchV;
  double m_poleRadius = 0;
  std::optional<double> m_fitTolerance, m_maxDistance;
  krNQ::NQSharedHandle<nq_surface> m_kernelPatch;
};

inline kr::Reference<surface_curve_projector> createSurfaceCurveProjector(
    const surface* target, const surface_fitter& fitter) {
  return target->createCurveProjector(fitter);
}

}  // namespace krModelDefn
