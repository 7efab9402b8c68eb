#include "modeldefn/surfaces/plane.h"

#include "modeldefn/fit/surface_curve_projector.h"
#include "modeldefn/surfaces/patches.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// The map into the plane is affine, so mapping the control points maps the curve.
class plane_curve_projector : public surface_curve_projector {
 public:
  plane_curve_projector(const plane* target, const surface_fitter& fitter,
                        const surface_frame& frame)
      : surface_curve_projector(target, fitter), m_frame(frame) {}

  kr::Reference<b_spline_curve> project(const b_spline_curve* edge, const double* startUV,
                                        const double* endUV, bool kernelFlag,
                                        bool& missed) override {
    if (!edge || !edge->getSpans() || edge->getDegree() > 3)
      return surface_curve_projector::project(edge, startUV, endUV, kernelFlag, missed);
    missed = false;
    krNQ::nqCompactSpline uv = flattened(edge->getSpline());
    if (!edge->isDomainClosed() && krNQ::hasMultipleEndKnots(uv)) {
      if (startUV) std::copy_n(startUV, 2, uv.cvs);
      if (endUV) std::copy_n(endUV, 2, uv.cvs + size_t(uv.getNumCVs() - 1) * uv.cvSize);
    }
    if (uv.rational && uv.deg == 2) krNQ::raiseDegree(uv, 3);
    return create_b_spline_curve(uv, UnspecifiedSplineForm, false);
  }

 private:
  krNQ::nqCompactSpline flattened(const krNQ::nqCompactSpline& edge) const {
    krNQ::nqCompactSpline uv(edge.n, edge.deg, edge.form, 2, edge.rational);
    std::copy_n(edge.knots - edge.deg, edge.getNumKnots(), uv.knots - uv.deg);
    for (size_t i = 0; i < size_t(edge.getNumCVs()); ++i) {
      const double* from = edge.cvs + i * edge.cvSize;
      double* to = uv.cvs + i * uv.cvSize;
      Point p;
      std::copy_n(from, std::min(edge.dim, 3), &p.x);
      const Vector local = m_frame.toLocal(p);
      to[0] = local.x, to[1] = local.y;
      if (edge.rational) to[2] = from[edge.dim];
    }
    return uv;
  }

  const surface_frame m_frame;
};

}  // namespace

void plane::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu, Vector& suv,
                 Vector& svv) const {
  eval(u, v, p, su, sv);
  suu = suv = svv = {};
}

void plane::eval(double u, double v, Point& p, Normal& n) const {
  eval(u, v, p);
  n = oriented(frame().z);
}

void plane::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  eval(u, v, p);
  su = frame().x;
  sv = frame().y;
}

void plane::eval(double u, double v, Point& p) const {
  const surface_frame& f = frame();
  p = f.origin + (f.x * u + f.y * v);
}

bool plane::project(const Point& p, double& u, double& v) const {
  const Vector local = frame().toLocal(p);
  u = local.x;
  v = local.y;
  return true;
}

kr::Reference<surface_curve_projector> plane::createCurveProjector(
    const surface_fitter& fitter) const {
  return new plane_curve_projector(this, fitter, frame());
}

bool plane::fitSurface(surface_fitter& fitter) const {
  if (!fitter.hasRanges()) return false;
  const parametric_domain &u = fitter.uDomain(), &v = fitter.vDomain();
  const Point corner = evalPoint(u.min(), v.min()), alongU = evalPoint(u.max(), v.min()),
              alongV = evalPoint(u.min(), v.max());
  const krNQ::OwnedSurface patch(nq_srf_pln(&corner.x, &alongU.x, &alongV.x));
  patch->formu = patch->formv = 0;
  return moveCorners(patch, {u.min(), v.min()}, {u.max(), v.max()}) &&
         addPatch(fitter, patch, true);
}

}  // namespace krModelDefn
