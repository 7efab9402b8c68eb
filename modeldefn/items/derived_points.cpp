/*
 * Computes points on a curve, on a surface and as the transformed image of another point. eval()
 * pulls values from the parts, stores the result in m_position and answers from there until it is
 * cleared. Changes run the other way: isModified(), registered with the parts, drops the position
 * and resends the message if there was one to drop. A filled m_position therefore also means that
 * the next change has still to be reported.
 */
#include "modeldefn/items/derived_points.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

using krLinear::Point;

namespace {

// Prints what the last evaluation left and computes nothing, so listing a point alters neither its
// cache nor its messages. Without a kept position there is no line.
void dumpPosition(dump_file& file, int level, const std::optional<Point>& p) {
  if (p) file.printf("%s  evaluated point: %f %f %f\n", file.spaces(level + 1), p->x, p->y, p->z);
}

}  // namespace

point_on_curve::point_on_curve(const kr::Reference<curve>& basis, double t)
    : point_on_curve(basis, new parameter_value(t)) {}

point_on_curve::point_on_curve(const kr::Reference<curve>& basis,
                               const kr::Reference<parameter_value>& t)
    : m_curve(*this, basis, &point_on_curve::isModified),
      m_parameter(*this, t, &point_on_curve::isModified) {}

void point_on_curve::replaceCurve(const kr::Reference<curve>& basis) {
  // The kept point belongs to the old curve. With the cache cleared before the swap, an
  // isModified() call during replace() would find nothing to drop and resend nothing.
  m_position.reset();
  m_curve.replace(*this, basis, &point_on_curve::isModified);
}

void point_on_curve::replaceParam(const kr::Reference<parameter_value>& t) {
  m_position.reset();
  m_parameter.replace(*this, t, &point_on_curve::isModified);
}

void point_on_curve::eval(Point& position) const {
  if (!m_position) m_position = m_curve->evalPoint(m_parameter->eval());
  position = *m_position;
}

void point_on_curve::isModified(value_modification& change) {
  // exchange() empties the cache before the message goes out, so an observer that evaluates this
  // point while handling it gets a fresh position. That evaluation also arms the next message.
  if (std::exchange(m_position, {})) resendMessage(change);
}

bool point_on_curve::dump(dump_file& file, int level, const char* name) const {
  if (!point::dump(file, level, name)) return false;
  file.dumpPart(getParameter(), level + 1);
  file.dumpPart(getCurve(), level + 1);
  dumpPosition(file, level, m_position);
  return true;
}

void point_on_curve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getCurve());
  traversal.traverse(getParameter());
}

point_on_surface::point_on_surface(const kr::Reference<surface>& basis, double u, double v)
    : point_on_surface(basis, new parameter_value(u), new parameter_value(v)) {}

point_on_surface::point_on_surface(const kr::Reference<surface>& basis,
                                   const kr::Reference<parameter_value>& u,
                                   const kr::Reference<parameter_value>& v)
    : m_surface(*this, basis, &point_on_surface::isModified),
      m_u(*this, u, &point_on_surface::isModified),
      m_v(*this, v, &point_on_surface::isModified) {}

void point_on_surface::replaceSurface(const kr::Reference<surface>& basis) {
  m_position.reset();
  m_surface.replace(*this, basis, &point_on_surface::isModified);
}

void point_on_surface::replaceU(const kr::Reference<parameter_value>& u) {
  m_position.reset();
  m_u.replace(*this, u, &point_on_surface::isModified);
}

void point_on_surface::replaceV(const kr::Reference<parameter_value>& v) {
  m_position.reset();
  m_v.replace(*this, v, &point_on_surface::isModified);
}

void point_on_surface::eval(Point& position) const {
  // Both parameters are evaluated anew here, even if just one of them has changed.
  if (!m_position) m_position = m_surface->evalPoint(m_u->eval(), m_v->eval());
  position = *m_position;
}

void point_on_surface::isModified(value_modification& change) {
  if (std::exchange(m_position, {})) resendMessage(change);
}

bool point_on_surface::dump(dump_file& file, int level, const char* name) const {
  if (!point::dump(file, level, name)) return false;
  file.dumpPart(getU(), level + 1, "u");
  file.dumpPart(getV(), level + 1, "v");
  file.dumpPart(getSurface(), level + 1);
  dumpPosition(file, level, m_position);
  return true;
}

void point_on_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getSurface());
  traversal.traverse(getU());
  traversal.traverse(getV());
}

void point_replica::eval(Point& position) const {
  // The point stands left of the matrix, as a row vector. The result is kept here, apart from
  // whatever the parent keeps for itself.
  if (!m_position) m_position = getParent()->evalPoint() * matrix();
  position = *m_position;
}

bool point_replica::dump(dump_file& file, int level, const char* name) const {
  if (!point::dump(file, level, name)) return false;
  file.dumpPart(getParent(), level + 1, "parent pt");
  file.dumpPart(getTransformation(), level + 1, "transformation");
  dumpPosition(file, level, m_position);
  return true;
}

}  // namespace krModelDefn
