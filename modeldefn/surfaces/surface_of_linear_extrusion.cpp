/*
 * Computes the surface swept by moving a curve along a vector: u runs along the curve and v counts
 * multiples of the vector. The evaluations raise m_used on their way through evalAxis, and
 * sweptSurfaceModified passes a change on only if that flag is up. Projection goes through a
 * cached projector over a second surface with the same parts, while fitting builds one patch over
 * the ranges given by the fitter.
 */
#include "modeldefn/surfaces/surface_of_linear_extrusion.h"

#include "krLinear/operations.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/patches.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

void surface_of_linear_extrusion::replaceExtrusionAxis(const kr::Reference<vector>& axis) {
  // The cached projector was built around the old axis, so it must not outlive it.
  forgetDerived();
  m_axis.replace(*this, axis, &surface_of_linear_extrusion::sweptSurfaceModified);
}

void surface_of_linear_extrusion::sweptSurfaceModified(value_modification& change) {
  forgetDerived();
  // The flag is lowered before the message goes out, so an evaluation made by a receiver raises it
  // anew.
  if (std::exchange(m_used, false)) resendMessage(change);
}

bool surface_of_linear_extrusion::valid(krString::CString* message) const {
  if (message) *message = "";
  const parametric_domain domain = uDomain();
  // A range of 0 to 10 is sampled at 0 and 5. The far end would repeat the start on a closed
  // curve.
  const double t1 = domain.isBounded() ? domain.min() : 0,
               t2 = domain.isBounded() ? domain.mid() : 1;
  const Normal axis(m_axis->evalVector()), first(getSweptCurve()->evalTangent(t1)),
      second(getSweptCurve()->evalTangent(t2));
  // One sample off the axis direction is enough to pass.
  if (!isParallel(axis, first) || !isParallel(axis, second)) return true;
  if (message)
    message->format(
        "Invalid surface_of_linear_extrusion named: %s\n"
        "  The linear axis the surface is being extruded along is parallel to the\n"
        "  base curve in two of the tested area.  This would lead to a surface with\n"
        "  self intersections which is not allowed in the ISO-10303 model.\n"
        "  The linear axis is: %.5f %.5f %.5f\n"
        "  The first  sampled location is: param %.5f tangent: %.5f %.5f %.5f\n"
        "  The second sampled location is: param %.5f tangent: %.5f %.5f %.5f\n",
        getName() && *getName()->asMultibyte() ? getName()->asMultibyte() : "(unknown)", axis.x,
        axis.y, axis.z, t1, first.x, first.y, first.z, t2, second.x, second.y, second.z);
  return false;
}

void surface_of_linear_extrusion::eval(double u, double v, Point& p, Vector& su, Vector& sv,
                                       Vector& suu, Vector& suv, Vector& svv) const {
  getSweptCurve()->eval(u, p, su, suu);
  sv = evalAxis();
  // v is no length: with an axis of (0, 0, 2), v = 3 lifts the point by 6.
  p += sv * v;
  // The axis term is linear in v and free of u, so su and suu are the curve's own.
  suv = svv = {};
}

void surface_of_linear_extrusion::eval(double u, double v, Point& p, Normal& n) const {
  evalByTangents(u, v, p, n);
}

void surface_of_linear_extrusion::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  getSweptCurve()->eval(u, p, su);
  sv = evalAxis();
  p += sv * v;
}

void surface_of_linear_extrusion::eval(double u, double v, Point& p) const {
  p = getSweptCurve()->evalPoint(u) + evalAxis() * v;
}

bool surface_of_linear_extrusion::project(const Point& p, double& u, double& v) const {
  // Projecting evaluates the inner surface, not this one, so the flag has to be raised here for
  // later changes to be passed on.
  m_used = true;
  // A projector holds its surface, so one of our own would keep us alive.
  if (!m_projector)
    m_projector = new procedural_surface_point_projector(
        new surface_of_linear_extrusion(getSweptCurve(), getExtrusionAxis()));
  return m_projector->project(p, u, v);
}

bool surface_of_linear_extrusion::fitSurface(surface_fitter& fitter) const {
  const Vector axis = evalAxis();
  // v is unbounded by itself, so the ranges must come from the fitter. A zero axis would give no
  // surface.
  if (!fitter.hasRanges() || !axis.normalized().isValid()) return false;
  const auto [profile, exact] =
      fitProfile(curveFitterFor(fitter), getSweptCurve(), fitter.uDomain());
  const parametric_domain& v = fitter.vDomain();
  // The profile is moved to the start of the v range: for v from 2 to 5 it shifts by twice the
  // axis, and the extrusion gets the size 3.
  const Vector toStart = axis * v.min();
  const bool closed = profile && profile->form > 0;
  if (!profile || nq_translate(profile, &toStart.x) != 0) return false;
  const krNQ::OwnedSurface patch(nq_srf_extr_bs(profile, &axis.x, v.size(), v.min(), v.max()));
  if (!patch) return false;
  patch->formu = closed;
  patch->formv = 0;
  return addPatchAsAllowed(fitter, patch, exact);
}

bool surface_of_linear_extrusion::dump(dump_file& file, int level, const char* name) const {
  if (!swept_surface::dump(file, level, name)) return false;
  file.dumpPart(getExtrusionAxis(), level + 1, "extrusion axis");
  return true;
}

void surface_of_linear_extrusion::traverse_internal(traversal_base& traversal) {
  swept_surface::traverse_internal(traversal);
  traversal.traverse(getExtrusionAxis());
}

}  // namespace krModelDefn
