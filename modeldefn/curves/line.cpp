#include "modeldefn/curves/line.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/splines.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

line::line(const kr::Reference<point>& origin, const kr::Reference<vector>& along)
    : m_point(*this, origin, &line::isModified), m_direction(*this, along, &line::isModified) {}

void line::replacePoint(const kr::Reference<point>& origin) {
  m_upToDate = false;
  m_point.replace(*this, origin, &line::isModified);
}

void line::replaceDirection(const kr::Reference<vector>& along) {
  m_upToDate = false;
  m_direction.replace(*this, along, &line::isModified);
}

void line::isModified(value_modification& change) {
  if (std::exchange(m_upToDate, false)) resendMessage(change);
}

void line::update() const {
  if (m_upToDate) return;
  m_point->eval(m_origin);
  m_direction->eval(m_along);
  m_upToDate = true;
}

void line::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  eval(t, p, d1);
  d2 = {};
}

void line::eval(double t, Point& p, Vector& d1) const {
  eval(t, p);
  d1 = m_along;
}

void line::eval(double t, Point& p) const {
  update();
  p = m_origin + m_along * t;
}

double line::project(const Point& p) const {
  update();
  return projectParam(p - m_origin, m_along);
}

bool line::fitCurve(curve_fitter& fitter) const {
  if (!fitter.hasRange()) return false;
  const auto [from, to] = fitter.domain().getRange();
  nqCompactSpline spline;
  linear_interpolate(spline, {evalPoint(from), evalPoint(to)}, dim());
  krNQ::reparameterise(spline, from, to);
  return fitter.addSpline(spline, PolylineForm, true);
}

bool line::dump(dump_file& file, int level, const char* name) const {
  if (!curve::dump(file, level, name)) return false;
  file.dumpPart(getPoint(), level + 1);
  file.dumpPart(getDirection(), level + 1);
  if (!m_upToDate) return true;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  evaluated pnt = %f %f %f\n", indent, m_origin.x, m_origin.y, m_origin.z);
  file.printf("%s  evaluated dir = %f %f %f\n", indent, m_along.x, m_along.y, m_along.z);
  return true;
}

void line::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getPoint());
  traversal.traverse(getDirection());
}

}  // namespace krModelDefn
