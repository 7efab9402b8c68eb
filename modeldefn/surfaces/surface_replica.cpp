/*
 * Evaluates a parent surface and carries the results through an affine matrix, and takes points
 * back through the inverse to project them. The parameters pass unchanged in both directions, so u
 * and v mean the same on parent and replica. Fitting follows the same path: the parent is fitted
 * first, then its patches are mapped.
 */
#include "modeldefn/surfaces/surface_replica.h"

#include "modelbase/entity/dump_file.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/fit/surface_fitter.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

class surface_replica_point_projector : public surface_point_projector {
 public:
  surface_replica_point_projector(const surface* parent, const krLinear::AffineMatrix& inverse)
      : surface_point_projector(parent),
        m_ofParent(createSurfacePointProjector(parent)),
        m_inverse(inverse) {}

  // Distance is measured before the mapping: if the matrix stretches x by 10, a miss of 10 along x
  // counts as 1, less than a miss of 2 along y.
  bool project(const Point& p, double& u, double& v) override {
    return m_ofParent->project(p * m_inverse, u, v);
  }

 private:
  const kr::Reference<surface_point_projector> m_ofParent;
  const krLinear::AffineMatrix m_inverse;
};

}  // namespace

void surface_replica::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                           Vector& suv, Vector& svv) const {
  getParent()->eval(u, v, p, su, sv, suu, suv, svv);
  const krLinear::AffineMatrix& m = matrix();
  p = p * m;
  // An affine map has no second-order terms, so the second derivatives go through the same matrix
  // as the first.
  for (Vector* derivative : {&su, &sv, &suu, &suv, &svv}) *derivative = *derivative * m;
}

void surface_replica::eval(double u, double v, Point& p, Normal& n) const {
  getParent()->eval(u, v, p, n);
  p = p * matrix();
  // Under unequal scaling a normal mapped like a tangent would no longer be perpendicular to the
  // surface, hence a matrix of its own.
  n = oriented(Vector(n) * getTransformation()->evalMatrix().getNormalMatrix());
}

void surface_replica::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  getParent()->eval(u, v, p, su, sv);
  const krLinear::AffineMatrix& m = matrix();
  p = p * m;
  su = su * m;
  sv = sv * m;
}

void surface_replica::eval(double u, double v, Point& p) const {
  p = getParent()->evalPoint(u, v) * matrix();
}

kr::Reference<surface_point_projector> surface_replica::createPointProjector() const {
  return new surface_replica_point_projector(getParent(), inverse());
}

bool surface_replica::fitSurface(surface_fitter& fitter) const {
  surface_fitter ofParent(fitter);
  ofParent.setDomain(fitter);
  // An error on the parent grows by up to the greatest stretch, so a stretch of 4 leaves a quarter
  // of the tolerance. A shrinking map gives the factor 1 and does not loosen it.
  ofParent.scaleTolerance(1 / std::max(1.0, greatestStretch()));
  if (!ofParent.fitSurface(getParent())) return false;
  for (int i = 0; i < ofParent.getNumSurfaces(); ++i) {
    krNQ::nqCompactSurface patch = ofParent.getSurface(i)->getSurface();
    krNQ::transform(patch, matrix());
    fitter.addSurface(create_b_spline_surface(patch, UnspecifiedSurfaceForm, false),
                      ofParent.isExact());
  }
  return true;
}

bool surface_replica::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getTransformation(), level + 1, "transformation");
  file.dumpPart(getParent(), level + 1, "parent_surface");
  return true;
}

}  // namespace krModelDefn
