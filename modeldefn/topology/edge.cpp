/*
 * Finds which stretch of a curve an edge covers, and prints and traverses edges. An edge_curve
 * computes its two parameters and its sense in update(), when one of them is asked for, and keeps
 * them until a vertex or the curve changes. Each vertex is projected onto the curve and snapped to
 * the ends of the domain; if both give the same parameter, the whole curve is used. An
 * oriented_edge takes its vertices from its element, swapped if its orientation is false.
 */
#include "modeldefn/topology/edge.h"

#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/parameters.h"
#include "modeldefn/items/derived_points.h"

namespace krModelDefn {
namespace {

constexpr double kSameParameter = 1e-8;  // what a projection leaves uncertain

// Offers only the ends which the domain has; without any the parameter stays as it is.
// chooseEndsOfRing() compares with == and so relies on exact end values.
double snappedToEnds(double t, const parametric_domain& domain) {
  double ends[2];
  int count = 0;
  if (domain.hasLowerBound()) ends[count++] = domain.min();
  if (domain.hasUpperBound()) ends[count++] = domain.max();
  return count ? adjust_param_if_close_to_knot(ends, count, t, kSameParameter) : t;
}

// update() calls this before it marks its results as valid, so nothing here may ask for the
// parameters or the sense: that would enter update() again without end.
void warnOfSameFoot(const edge& warned) {
  const krOS::AppOutputStream& output = krOS::AppOutput::getInstance().channel(1);
  output(1,
         "Warning: An edge curve has two vertices which project to the same point on\n"
         "    the edge.  The distance between the two vertices is %.6f\n"
         "    Using the entire curve.  This may produce incorrect results.\n",
         distance(warned.getEdgeStart()->eval(), warned.getEdgeEnd()->eval()));
  if (warned.getStepID()) output(1, "    The edge STEP id is: #%d\n", warned.getStepID());
}

}  // namespace

edge::edge(const kr::Reference<vertex>& start, const kr::Reference<vertex>& end)
    : m_start(*this, start, &edge::edgeModified), m_end(*this, end, &edge::edgeModified) {}

bool edge::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  const auto dumpVertex = [&](const vertex* end, const char* role) {
    if (end)
      end->dump(file, level + 1, role);
    else
      file.printf("%s  %s = 0\n", file.spaces(level + 1), role);
  };
  // An oriented_edge leaves these members empty, so it prints 0 for both here and shows the
  // vertices through its element.
  dumpVertex(m_start.get(), "edge start");
  dumpVertex(m_end.get(), "edge end");
  return true;
}

edge_curve::edge_curve(const kr::Reference<vertex>& start, const kr::Reference<vertex>& end,
                       const kr::Reference<curve>& geometry, bool sameSense)
    : with_geometry(start, end),
      m_curve(*this, geometry, &edge_curve::isModified),
      m_givenSense(sameSense) {}

void edge_curve::replaceEdgeGeometry(const kr::Reference<curve>& geometry, bool sameSense) {
  m_givenSense = sameSense;
  m_upToDate = false;
  m_curve.replace(*this, geometry, &edge_curve::isModified);
}

void edge_curve::edgeModified(value_modification& change) {
  m_upToDate = false;
  resendMessage(change);
}

// Passes a change on only if the parameters were computed since the last one, so a series of
// changes to the curve sends one message.
void edge_curve::isModified(value_modification& change) {
  if (std::exchange(m_upToDate, false)) resendMessage(change);
}

// An offset outline is torn if it has a corner where it closes. There a search for the foot may
// lead to the other side, and an edge that began a hair beyond the tear would run on over it.
double edge_curve::evalParam(const vertex* end, const parametric_domain& domain) const {
  constexpr double kRounding = 0.001;  // of a vertex from a file, at most
  const krLinear::Point p = end->eval();
  if (domain.isClosed()) {
    const krLinear::Point first = m_curve->evalPoint(domain.min()),
                          last = m_curve->evalPoint(domain.max());
    // Half the gap keeps the two regions apart: with ends 0.0004 apart, each reaches 0.0002.
    // Without a gap the reach is 0, and all but an exact hit goes on to the projection.
    const double reach = std::min(kRounding, distance(first, last) / 2);
    if (distance(p, first) <= reach) return domain.min();
    if (distance(p, last) <= reach) return domain.max();
  }
  return snappedToEnds(m_curve->project(p), domain);
}

void edge_curve::update_useWholeCurve(const parametric_domain& domain) const {
  if (domain.isClosed()) {
    m_first = evalParam(getEdgeStart(), domain);
    // One full turn from the vertex, which may leave the domain: from 0.25 in a domain of 0 to 1
    // it leads to 1.25, or to -0.75 against the curve.
    m_second = snappedToEnds(m_first + (m_givenSense ? 1 : -1) * domain.size(), domain);
  } else if (domain.isBounded()) {
    m_first = m_givenSense ? domain.min() : domain.max();
    m_second = m_givenSense ? domain.max() : domain.min();
  } else {  // a curve without ends has no whole: the edge is a point
    m_first = m_second = evalParam(getEdgeStart(), domain);
  }
}

// An open domain may still hold a ring, as that of a trimmed circle does. A vertex where its ends
// meet projects to either; the sense tells which is meant.
void edge_curve::chooseEndsOfRing(const parametric_domain& domain) const {
  const auto atEnd = [&](double t) { return t == domain.min() || t == domain.max(); };
  // Goes on only if exactly one of the two is at an end. In a ring from 0 to 6 with feet 6 and 2,
  // a true sense turns the 6 into 0, and the edge runs from 0 to 2; a false one keeps it, and the
  // edge runs from 6 down to 2.
  if (domain.isClosed() || !domain.isBounded() || atEnd(m_first) == atEnd(m_second)) return;
  if (!equivalent(m_curve->evalPoint(domain.min()), m_curve->evalPoint(domain.max()),
                  krLinear::epsilonTol))
    return;
  if (atEnd(m_first))
    m_first = m_givenSense ? domain.min() : domain.max();
  else
    m_second = m_givenSense ? domain.max() : domain.min();
}

void edge_curve::update() const {
  // Without a curve the flag stays false, so one that is set later is picked up at the next
  // question.
  if (m_upToDate || !m_curve) return;
  const parametric_domain domain = m_curve->domain();
  // Asks for the same vertex object. Two vertices at one place are found by their parameters
  // below, with a warning.
  bool whole = getEdgeStart() == getEdgeEnd();
  if (!whole) {
    m_first = evalParam(getEdgeStart(), domain);
    m_second = evalParam(getEdgeEnd(), domain);
    chooseEndsOfRing(domain);
    whole = std::abs(m_first - m_second) < kSameParameter;
    if (whole) warnOfSameFoot(*this);
  }
  if (whole) update_useWholeCurve(domain);
  // Starts anew from the given sense, not from one settled for an earlier state of the curve.
  m_sense = m_givenSense;
  if (m_first != m_second) adjust_trim_parameters(m_first, m_second, m_sense, domain, true);
  m_upToDate = true;
}

void edge_curve::getDomain(parametric_domain& domain) const {
  domain.set(0, std::abs(evalParam2() - evalParam1()), false);
}

bool edge_curve::consistent_edge_vertex_geometry(const kr::Reference<vertex>& end) const {
  const auto* located = dynamic_cast<const vertex_point*>(end.get());
  const auto* onCurve =
      located ? dynamic_cast<const point_on_curve*>(located->getVertexGeometry()) : nullptr;
  // Compares the curve objects, so an equal copy counts as another curve. A null vertex or a point
  // not defined on a curve passes.
  return !onCurve || onCurve->getCurve() == getEdgeGeometry();
}

bool edge_curve::dump(dump_file& file, int level, const char* name) const {
  if (!edge::dump(file, level, name)) return false;
  file.printf("%s  edge sense same as curve geometry = %s\n", file.spaces(level + 1),
              file.dump_bool(getSameSense()));
  parametric_domain own;
  getDomain(own);
  own.dump(file, level + 1, nullptr);
  file.dumpPart(getEdgeGeometry(), level + 1);
  return true;
}

void edge_curve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getEdgeGeometry());
}

void oriented_edge::replaceEdgeElement(const kr::Reference<edge>& element, bool orientation) {
  m_orientation = orientation;
  m_element.replace(*this, element);
}

bool oriented_edge::valid_edge_element(const kr::Reference<edge>& element) {
  // Null passes as well.
  return !dynamic_cast<const oriented_edge*>(element.get());
}

vertex* oriented_edge::getEdgeStart() const {
  if (!m_element) return nullptr;
  return m_orientation ? m_element->getEdgeStart() : m_element->getEdgeEnd();
}

vertex* oriented_edge::getEdgeEnd() const {
  if (!m_element) return nullptr;
  return m_orientation ? m_element->getEdgeEnd() : m_element->getEdgeStart();
}

bool oriented_edge::dump(dump_file& file, int level, const char* name) const {
  if (!edge::dump(file, level, name)) return false;
  file.printf("%s  orientation = %s\n", file.spaces(level + 1), file.dump_bool(m_orientation));
  file.dumpPart(getEdgeElement(), level + 1, "edge element");
  return true;
}

void oriented_edge::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getEdgeElement());
}

}  // namespace krModelDefn
