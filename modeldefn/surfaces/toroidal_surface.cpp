/*
 * Evaluates, projects onto and fits a torus given by a frame, two radii and two flags. The range
 * of v follows from the radii and flags; it is computed on first use, kept, and dropped when one
 * of them changes. Whether the range is closed also tells a whole torus from a spindle part, so
 * code that reads m_vDomain directly must first call isSpindle() or update(). Angles are in
 * degrees outside and in radians within the trigonometry, which puts a factor kRadiansPerDegree
 * into each derivative.
 */
#include "modeldefn/surfaces/toroidal_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/surfaces/patches.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

toroidal_surface::toroidal_surface(const kr::Reference<axis2_placement_3d>& position,
                                   const kr::Reference<positive_length_measure>& majorRadius,
                                   const kr::Reference<positive_length_measure>& minorRadius,
                                   bool degenerate, bool selectOuter)
    : elementary_surface(position),
      m_major(*this, majorRadius, &toroidal_surface::isModified),
      m_minor(*this, minorRadius, &toroidal_surface::isModified),
      m_degenerate(degenerate),
      m_selectOuter(selectOuter) {}

void toroidal_surface::replaceMajorRadius(const kr::Reference<positive_length_measure>& radius) {
  m_hasVDomain = false;
  m_major.replace(*this, radius, &toroidal_surface::isModified);
}

void toroidal_surface::replaceMinorRadius(const kr::Reference<positive_length_measure>& radius) {
  m_hasVDomain = false;
  m_minor.replace(*this, radius, &toroidal_surface::isModified);
}

void toroidal_surface::setFlag(bool& flag, bool value) {
  // Setting the value that a flag already has keeps the range and sends no message.
  if (std::exchange(flag, value) == value) return;
  m_hasVDomain = false;
  sendChange(value_changed);
}

void toroidal_surface::isModified(value_modification& change) {
  // Until the range is computed again, further changes are not passed on, so a run of changes
  // without a use between them gives one message.
  if (std::exchange(m_hasVDomain, false)) resendMessage(change);
}

void toroidal_surface::computeVDomain() const {
  m_hasVDomain = true;
  // Equal radii do not count as degenerate: the tube then only touches the axis, and v keeps the
  // full turn.
  if (!m_degenerate || !isDegenerate()) return m_vDomain.set(0, 360, true);
  // The poles are where major + minor * cos(v) is 0. Radii 1 and 2 give acos(-0.5), which is 120
  // degrees: the outer part runs from -120 to 120, the inner from 120 to 240. The test above keeps
  // the quotient below 1, within the domain of acos.
  const double pole = std::acos(-m_major->eval() / m_minor->eval()) / kRadiansPerDegree;
  m_vDomain.set(m_selectOuter ? -pole : pole, m_selectOuter ? pole : 360 - pole, false);
}

void toroidal_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                            Vector& suv, Vector& svv) const {
  constexpr double k = kRadiansPerDegree;
  eval(u, v, p, su, sv);
  // Turning about z carries su and sv along with u, so their derivatives by u are cross products
  // with z.
  suu = cross(frame().z, su) * k;
  suv = cross(frame().z, sv) * k;
  svv = cross(sv, frame().headingAt(u).onward) * k;
}

void toroidal_surface::eval(double u, double v, Point& p, Normal& n) const {
  Vector su, sv;
  eval(u, v, p, su, sv);
  // Built from the heading and not from su, which vanishes at a pole. It also keeps pointing out
  // of the tube on the inner part, where the radius is negative and su turns round.
  n = oriented(cross(frame().headingAt(u).onward, sv));
}

void toroidal_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  const surface_frame& f = frame();
  const double angle = clamp_if_needed(v) * kRadiansPerDegree;
  const double across = m_minor->eval() * std::cos(angle),
               height = m_minor->eval() * std::sin(angle);
  // Negative on the inner part: with radii 1 and 2, v = 180 gives -1, a point on the side opposite
  // to the heading of u.
  const double radius = m_major->eval() + across;
  const auto [outward, onward] = f.headingAt(u);
  p = f.origin + (outward * radius + f.z * height);
  su = onward * (radius * kRadiansPerDegree);
  sv = (f.z * across - outward * height) * kRadiansPerDegree;
}

void toroidal_surface::eval(double u, double v, Point& p) const {
  Vector su, sv;
  toroidal_surface::eval(u, v, p, su, sv);
}

// The foot lies in the half plane through p. A tube that crosses the axis reaches into it from the
// other side as well; that arc is the inner part of a spindle torus. Without the mark the nearer
// one counts.
bool toroidal_surface::project(const Point& p, double& u, double& v) const {
  const Vector local = frame().toLocal(p);
  const double major = m_major->eval(), radius = std::hypot(local.x, local.y);
  const auto gapAt = [&](double x) {
    return std::abs(std::hypot(x - major, local.z) - m_minor->eval());
  };
  // A spindle torus has only the part that its mark selects, so the distances are not compared
  // there. Otherwise the far side is considered only if the tube crosses the axis.
  const bool across =
      isSpindle() ? !m_selectOuter : isDegenerate() && gapAt(-radius) < gapAt(radius);
  u = degrees_of(local.x, local.y);
  // The foot is reached with a negative radius, so u must head away from p. With radii 1 and 2,
  // the inner part and p at x = 0.5 on the x axis, u becomes 180 and v, taken from -1.5, is 180
  // too.
  if (across) u += u < 180 ? 180 : -180;
  v = degrees_of((across ? -radius : radius) - major, local.z);
  // The outer range lies around 0, so 300 must become -60 before clamping, or it would end at the
  // wrong pole. The inner range lies around 180 and needs no shift.
  if (isSpindle()) v = m_vDomain.clamp(!across && v > 180 ? v - 360 : v);
  return true;
}

int toroidal_surface::isSingular(double, double v, double tolerance) const {
  if (!isSpindle()) return 0;
  // Safe to read m_vDomain here, since isSpindle() has just brought it up to date.
  if (std::abs(v - m_vDomain.max()) < tolerance) return 4;
  return std::abs(v - m_vDomain.min()) < tolerance ? 8 : 0;
}

bool toroidal_surface::fitSurface(surface_fitter& fitter) const {
  if (!fitter.hasRanges()) return false;
  surface_fitter clamped(fitter);
  // The caller's v range may reach beyond the poles of a spindle torus; both ends are pulled in,
  // as eval does with a single v.
  clamped.setUDomain(fitter.uDomain());
  clamped.setVDomain(clamp_if_needed(fitter.vDomain().min()),
                     clamp_if_needed(fitter.vDomain().max()));

  const surface_frame& f = frame();
  const Point centre = f.origin + f.x * m_major->eval();
  const Vector axis = -f.y;  // so that the circle runs from x toward z
  const kr::Reference tube =
      new circle(create_axis2_placement_3d(&centre.x, &axis.x, &f.x.x), m_minor->eval());
  const auto patch = revolve(clamped, tube.get(), f.origin, f.z);
  if (patch.shape && isSpindle() && !m_selectOuter) {
    const auto [low, high] = cornersOf(patch.shape);
    // Swapping the x of the two corners reverses u while v keeps its direction.
    moveCorners(patch.shape, {high.x, low.y}, {low.x, high.y});
  }
  return addPatch(fitter, patch.shape, patch.exact);
}

bool toroidal_surface::dump(dump_file& file, int level, const char* name) const {
  if (!elementary_surface::dump(file, level, name)) return false;
  file.dumpPart(getMajorRadius(), level + 1, "major radius");
  file.dumpPart(getMinorRadius(), level + 1, "minor radius");
  // The selection has an effect only together with the mark, so it is left out without it.
  if (!m_degenerate) return true;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  degenerate = %s\n", indent, file.dump_bool(m_degenerate));
  if (!isDegenerate())
    file.printf("%s  (according to the radii, the torus is not actuallydegenerate)\n", indent);
  file.printf("%s  select_outer = %s\n", indent, file.dump_bool(m_selectOuter));
  return true;
}

void toroidal_surface::traverse_internal(traversal_base& traversal) {
  elementary_surface::traverse_internal(traversal);
  traversal.traverse(getMajorRadius());
  traversal.traverse(getMinorRadius());
}

kr::Reference<rectangular_trimmed_surface> createTorus(
    const kr::Reference<axis2_placement_3d>& position, double majorRadius, double minorRadius,
    bool degenerate, bool selectOuter) {
  const kr::Reference torus =
      new toroidal_surface(position, majorRadius, minorRadius, degenerate, selectOuter);
  // Taken from the torus itself, so that a spindle part is trimmed at its poles: -120 to 120 for
  // the outer part with radii 1 and 2.
  const parametric_domain v = torus->vDomain();
  return new rectangular_trimmed_surface(torus, 0.0, 360.0, v.min(), v.max(), true, true);
}

}  // namespace krModelDefn
