#include "modeldefn/curves/curve_replica.h"

#include "krNQ/Owned.h"
#include "modelbase/entity/dump_file.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/fit/point_projector.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::AffineMatrix;
using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

class curve_replica_point_projector : public curve_point_projector {
 public:
  curve_replica_point_projector(const curve* parent, const AffineMatrix& inverse)
      : curve_point_projector(parent),
        m_ofParent(createCurvePointProjector(parent)),
        m_inverse(inverse) {}

  double project(const Point& p) override { return m_ofParent->project(p * m_inverse); }

 private:
  const kr::Reference<curve_point_projector> m_ofParent;
  const AffineMatrix m_inverse;
};

bool leavesPlane(const AffineMatrix& m) { return m(0, 2) != 0 || m(1, 2) != 0 || m(3, 2) != 0; }

nqCompactSpline inSpace(const nqCompactSpline& flat) {
  const krNQ::OwnedSpline spline(flat.toNQ());
  nq_bs_dim_up(spline, 0);
  return nqCompactSpline(spline);
}

}  // namespace

void curve_replica::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  getParent()->eval(t, p, d1, d2);
  p = p * matrix();
  d1 = d1 * matrix();
  d2 = d2 * matrix();
}

void curve_replica::eval(double t, Point& p, Vector& d1) const {
  getParent()->eval(t, p, d1);
  p = p * matrix();
  d1 = d1 * matrix();
}

void curve_replica::eval(double t, Point& p) const { p = getParent()->evalPoint(t) * matrix(); }

kr::Reference<curve_point_projector> curve_replica::createPointProjector() const {
  return new curve_replica_point_projector(getParent(), inverse());
}

bool curve_replica::fitCurve(curve_fitter& fitter) const {
  curve_fitter ofParent(fitter);
  ofParent.setDomain(fitter);
  ofParent.scaleTolerance(1 / std::max(1.0, greatestStretch()));
  if (!ofParent.fitCurve(getParent())) return false;
  for (int i = 0; i < ofParent.getNumCurves(); ++i) {
    nqCompactSpline spline = ofParent.getCurve(i)->getSpline();
    if (spline.dim == 2 && leavesPlane(matrix())) spline = inSpace(spline);
    krNQ::transform(spline, matrix());
    fitter.addSpline(spline, UnspecifiedSplineForm, ofParent.isExact());
  }
  return true;
}

bool curve_replica::dump(dump_file& file, int level, const char* name) const {
  if (!curve::dump(file, level, name)) return false;
  file.dumpPart(getTransformation(), level + 1, "transform");
  file.dumpPart(getParent(), level + 1, "parent curve");
  return true;
}

}  // namespace krModelDefn
