/*
 * Evaluates and fits the surface that a rolling ball sweeps. For a given u, ballAt finds the
 * centre on the spine and the nearest point of each side, ball_arc turns these into an arc, and v
 * picks the place on it. evalSection, guessV and the fit all start from ballAt, so they share the
 * same contacts.
 */
#include "modeldefn/surfaces/blended_edge_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/ball_blend.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;

ball_position blended_edge_surface::ballAt(double u) const {
  Point centre;
  Vector tangent;
  m_spine->eval(u, centre, tangent);
  const auto contact = [&](int i) {
    // A side without a surface has a curve, whose nearest point serves as the contact.
    return m_surfaces[i] ? footOn(*m_surfaces[i], centre)
                         : m_curves[i]->evalPoint(m_curves[i]->project(centre));
  };
  return {centre, tangent.normalized(), contact(0) - centre, contact(1) - centre};
}

spine_surface::section_point blended_edge_surface::evalSection(double u, double v) const {
  const ball_arc arc(ballAt(u));
  const double radius = m_radius->eval(), angle = std::clamp(v, 0.0, 1.0) * arc.angle;
  const Vector outward = arc.directionAt(angle) * radius;
  // The angle grows by arc.angle per unit of v: the first derivative is a quarter turn onward and
  // scaled by it, the second points back to the centre, scaled by its square.
  return {arc.centre + outward,
          arc.directionAt(angle + std::numbers::pi / 2) * (radius * arc.angle),
          outward * -(arc.angle * arc.angle)};
}

double blended_edge_surface::guessV(const Point& p, double u) const {
  const ball_arc arc(ballAt(u));
  // An arc without length would make the division below fail.
  if (arc.angle == 0) return 0;
  const Vector way = p - arc.centre;
  // Counted from the middle of the arc, so that a point outside goes to the nearer end.
  const double fromMiddle =
      std::remainder(std::atan2(way * arc.y, way * arc.x) - arc.angle / 2, 2 * std::numbers::pi);
  // On an arc of 90 degrees, a point at 200 is 155 past the middle and gets 1; one at 250 is 205
  // past it, wrapped to -155, and gets 0.
  return std::clamp(0.5 + fromMiddle / arc.angle, 0.0, 1.0);
}

bool blended_edge_surface::fitSurface(surface_fitter& fitter) const {
  constexpr int kHighestDegree = 32;
  constexpr double kNoRadius = 1e-6;  // what the measure makes of 0
  if (!fitter.allows(3, 2, false) || m_radius->eval() <= kNoRadius ||
      std::max(fitter.getUDegree(), fitter.getVDegree()) > kHighestDegree)
    return false;
  const krNQ::OwnedSurface patch =
      fitBallBlend(fitter, m_spine.get(), m_radius->eval(), [this](double u) { return ballAt(u); });
  return addPatch(fitter, patch, false);
}

bool blended_edge_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getAdjacentCurve0(), level + 1, "adjacentCurve0");
  file.dumpPart(getAdjacentCurve1(), level + 1, "adjacentCurve1");
  file.dumpPart(getAdjacentSurface0(), level + 1, "adjacentSurface0");
  file.dumpPart(getAdjacentSurface1(), level + 1, "adjacentSurface1");
  file.dumpPart(getSpine(), level + 1, "spine");
  file.dumpPart(getRadius(), level + 1, "radius");
  return true;
}

void blended_edge_surface::traverse_internal(traversal_base& traversal) {
  // Each side fills one of the two arrays, so its place in the other is null.
  for (const auto& side : m_curves)
    if (side) traversal.traverse(side.get());
  for (const auto& side : m_surfaces)
    if (side) traversal.traverse(side.get());
  traversal.traverse(m_spine.get());
  traversal.traverse(m_radius.get());
}

}  // namespace krModelDefn
