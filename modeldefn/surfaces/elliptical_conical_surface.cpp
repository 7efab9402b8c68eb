/*
 * Evaluates, projects onto and fits a cone over an ellipse. A point is the ellipse's point moved
 * along its ruling, worked out in the space of the placement and then taken to world space.
 * Projection first finds the ruling, by a guess from the point's direction and a root search if
 * that isn't good enough, then the place along it. Fitting makes a circular cone by revolution,
 * stretches it along the ellipse's second axis and exchanges its parameters.
 */
#include "modeldefn/surfaces/elliptical_conical_surface.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/line.h"
#include "modeldefn/curves/reparametrised_curve.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/surfaces/patches.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "nq/nq_surface.h"
#include "nq/nq_vector.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// How far a point lies from the plane that stands on the surface along the ruling at v. It is 0 for
// the ruling that holds the point's foot.
class ProjectionPlaneEvaluator : public krNQ::nqCompactSplineProjectEvaluator {
 public:
  // Keeps a reference to the cone, which must outlive the evaluator, but a copy of the point.
  ProjectionPlaneEvaluator(const surface& cone, const Point& p) : m_cone(cone), m_point(p) {}

  double eval(double v) override {
    Point at;
    Vector su, sv;
    // Any point of the ruling would do for the plane; at u = 0 the ellipse has its full size, so
    // sv can't vanish as it does at the apex.
    m_cone.eval(0, v, at, su, sv);
    const Normal ruling(su);
    // The double cross product is the part of sv square to the ruling, reversed. So the value is
    // negative while the foot lies further on in v, and positive once it is passed.
    return (m_point - at) * Normal(cross(ruling, cross(ruling, sv)));
  }

 private:
  const surface& m_cone;
  const Point m_point;
};

}  // namespace

double elliptical_conical_surface::majorRadius() const {
  return std::max(m_ellipse->evalSemiAxis1(), m_ellipse->evalSemiAxis2());
}

Normal elliptical_conical_surface::zAxis() const {
  // An ellipse may have a placement in the plane, which has no z axis of its own; it then lies in
  // the xy plane.
  const auto* inSpace = dynamic_cast<const axis2_placement_3d*>(m_ellipse->getAxis());
  return inSpace ? inSpace->evalZAxis() : Normal::zAxis;
}

void elliptical_conical_surface::evalEllipse(double v, Vector& e, Vector& d1) const {
  Vector d2;
  evalEllipse(v, e, d1, d2);
}

void elliptical_conical_surface::evalEllipse(double v, Vector& e, Vector& d1, Vector& d2) const {
  Point p;
  m_ellipse->eval(v, p, d1, d2);
  e = p - center();
}

Normal elliptical_conical_surface::toWorldSpace(const Normal& n) const {
  return Normal(toWorldSpace(Vector(n)));
}

Vector elliptical_conical_surface::toObjectSpace(const Vector& v) const {
  // Products with the axes undo the rotation but no translation, so the caller must subtract the
  // centre first.
  return {v * toWorldSpace(xAxis()), v * toWorldSpace(yAxis()), v * toWorldSpace(zAxis())};
}

void elliptical_conical_surface::getUDomain(parametric_domain& domain) const {
  domain.setUnbounded();
  // Without this return the apex would be a division by a sine of 0. With a canonical sine of 0.5
  // the apex is at -1 / 0.5 = -2 and bounds u from below; with -0.5 it is at 2 and bounds u from
  // above.
  if (isCylindrical()) return;
  const double apex = apexParameter();
  apex < 0 ? domain.setLowerBound(apex) : domain.setUpperBound(apex);
}

void elliptical_conical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv,
                                      Vector& suu, Vector& suv, Vector& svv) const {
  Vector e, d1, d2;
  evalEllipse(v, e, d1, d2);
  // Per unit of u the section grows by the sine times e, while the height grows by the major
  // radius times the cosine. So the half angle is exact on the rulings through the ends of the
  // major axis, where su is as long as the major radius.
  su = toWorldSpace(e * canonicalSine() + zAxis() * axialConstant());
  // With a sine of 0.5, u = -2 cancels e altogether: the ellipse's scale is 1 - 1 = 0 and the
  // point is the apex.
  p = toWorldSpace(center() + e) + su * u;
  sv = toWorldSpace(d1 * ellipseScale(u));
  suu = {};
  suv = toWorldSpace(d1 * canonicalSine());
  svv = toWorldSpace(d2 * ellipseScale(u));
}

void elliptical_conical_surface::eval(double u, double v, Point& p, Normal& n) const {
  evalByTangents(u, v, p, n);
}

void elliptical_conical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  Vector suu, suv, svv;
  eval(u, v, p, su, sv, suu, suv, svv);
}

void elliptical_conical_surface::eval(double u, double v, Point& p) const {
  Vector su, sv;
  eval(u, v, p, su, sv);
}

// Projects by the eccentric anomaly of the point's direction, by Brent's method within its
// quadrant.
bool elliptical_conical_surface::project(const Point& p, double& u, double& v) const {
  const Vector local = toObjectSpace(p - toWorldSpace(center()));
  // A point on the axis has no direction, so it gets the end of the shorter semi-axis, where the
  // ellipse is nearest its centre. Otherwise y is unstretched first: with semi-axes 4 and 2, local
  // (2, 1) becomes (2, 2) and v = 45, whose ellipse point lies in the same direction.
  if (std::abs(local.x) < krLinear::epsilonTol && std::abs(local.y) < krLinear::epsilonTol)
    v = stretch() < 1 ? 90 : 0;
  else
    v = degrees_of(local.x, local.y / stretch());

  ProjectionPlaneEvaluator aside(*this, p);
  // The limit grows with the coordinates, as their rounding errors do.
  const double rounding =
      krLinear::epsilonTol * std::max({1.0, p.asVector().length(), majorRadius()});
  if (!(std::abs(aside.eval(v)) < rounding)) {
    // By symmetry the foot is in the point's own quadrant, such as 90 to 180 for v = 100. At its
    // two ends the values are the distances from the two axes, with opposite signs, so a root lies
    // between.
    const double start = 90 * std::floor(v / 90);
    int error = 0;
    v = krNQ::evalSplineProjectionBrents(aside, start, start + 90, 1e-16, error);
    // By now v has been overwritten, while u is untouched.
    if (error) return false;
  }
  u = projectU(v, p);
  return true;
}

double elliptical_conical_surface::projectU(double v, const Point& p) const {
  Point start;
  Vector su, sv;
  eval(0, v, start, su, sv);
  // The clamp keeps a point beyond the apex from landing on the other half of the cone; it goes to
  // the apex itself.
  return uDomain().clamp(krLinear::projectParam(p - start, su));
}

int elliptical_conical_surface::isSingular(double u, double, double tolerance) const {
  // The cylinder must be ruled out first, as it has no apex parameter. v doesn't matter, since all
  // rulings meet at the apex.
  if (isCylindrical() || !(std::abs(u - apexParameter()) < tolerance)) return 0;
  return canonicalSine() < 0 ? 2 : 1;
}

kr::Reference<curve> elliptical_conical_surface::getGeneratrix(double from, double to) const {
  const Point start = evalPoint(from, 0), end = evalPoint(to, 0);
  const kr::Reference ruling = new reparametrised_curve(new trimmed_curve(
      new line(new cartesian_point(start), new vector(end - start)), 0.0, 1.0, true));
  // The line runs from 0 to 1, and this makes its parameter u again: from 2 to 6, the middle is at
  // 4. The two ends must differ, or the line has no direction.
  ruling->mapDomain(0, 1, from, to);
  return ruling;
}

void elliptical_conical_surface::fitSurfaceOfRevolution(const surface_fitter& request,
                                                        surface_fitter& work) const {
  // The cone is endless on at least one side, so without ranges there is no ruling of finite
  // length to revolve. No surface is added then, and fitSurface() gives up.
  if (!request.hasRanges()) return;
  const parametric_domain own = uDomain();
  const double from = own.clamp(request.uDomain().min()), to = own.clamp(request.uDomain().max());
  const surface_of_revolution circular(
      getGeneratrix(from, to), new axis1_placement(new cartesian_point(toWorldSpace(center())),
                                                   new direction(toWorldSpace(zAxis()))));
  // In a surface of revolution u is the angle and v runs along the curve, the reverse of this
  // surface, so the ranges change places.
  work.setUDomain(request.vDomain());
  work.setVDomain(from, to);
  work.fitSurface(&circular);
}

void elliptical_conical_surface::scaleSecondaryAxis(krNQ::nqCompactSurface& patch) const {
  const Point centre = toWorldSpace(center());
  const Normal y = toWorldSpace(yAxis());
  const size_t count = size_t(patch.getNumUCVs()) * patch.getNumVCVs();
  for (size_t i = 0; i < count; ++i) {
    double* cv = patch.cvs + i * patch.cvSize;
    // Moves the control point along y until its distance from the centre plane is multiplied by
    // the stretch: at 0.5, a distance of 4 changes by 4 * -0.5 to 2. Values after the first three
    // stay as they are.
    nq_V_peq((Point(cv) - centre) * y * (stretch() - 1), &y.x, cv, 3);
  }
}

void elliptical_conical_surface::transposeSurface(krNQ::nqCompactSurface& patch) const {
  const krNQ::OwnedSurface copy(patch.toNQ());
  if (copy && nq_srf_trns(copy) == 0) patch.fromNQ(copy);
}

bool elliptical_conical_surface::fitSurface(surface_fitter& fitter) const {
  surface_fitter work(fitter);
  work.setUDegree(fitter.getVDegree());
  work.setVDegree(fitter.getUDegree());
  // Stretching by more than 1 enlarges the errors of the circular fit as well, so a stretch of 2
  // halves the tolerance. A smaller stretch leaves it alone.
  work.scaleTolerance(1 / std::max(1.0, stretch()));
  fitSurfaceOfRevolution(fitter, work);
  if (work.getNumSurfaces() != 1) return false;

  b_spline_surface* patch = work.getSurface(0);
  krNQ::nqCompactSurface compact = patch->getSurface();
  scaleSecondaryAxis(compact);
  transposeSurface(compact);
  patch->replaceSurface(compact);
  // The surface of revolution was made without regard to this cone's orientation, so the patch
  // gets it here.
  patch->setOrientation(getOrientation());
  fitter.addSurface(work);
  return true;
}

bool elliptical_conical_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getAxis(), level + 1, "placement");
  file.dumpPart(getEllipse(), level + 1, "ellipse");
  // These are the values as given, not the canonical ones that evaluation uses.
  file.printf("%s  sineAngle: %f\n", file.spaces(level + 1), m_sine);
  file.printf("%s  cosineAngle: %f\n", file.spaces(level + 1), m_cosine);
  return true;
}

void elliptical_conical_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_position.get());
  traversal.traverse(m_ellipse.get());
}

}  // namespace krModelDefn
