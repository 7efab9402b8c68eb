/*
 * Evaluates the edges of a shell on the surfaces of their faces. An edge with a length stores what
 * it finds under the parameter, and the later questions about face data, deviation and equal (u,
 * v) start from those records, so a parameter must go through evaluate or evaluateDerivative
 * first. The two views of an edge between faces share one set of records, kept in the order of the
 * sides and turned to own face first on the way out.
 */
#include "tessellation/boundary/ShellEdge.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "nq/nq_curve.h"
#include "tessellation/boundary/BoundaryUVPoint.h"

namespace krTess {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

namespace {

bool haveSameUV(const FacePoint& a, const FacePoint& b) {
  return krLinear::equivalent(a.uv, b.uv, kSameUVTol);
}

}  // namespace

void EdgeSamples::clear() {
  points.clear();
  parameters.clear();
  for (int side : {0, 1}) uvs[side].clear(), normals[side].clear();
}

void EdgeSamples::addFaceData(int side, const FacePoint& p) {
  uvs[side].append(p.uv);
  normals[side].append(p.normal);
}

ShellEdgePoleEdge::ShellEdgePoleEdge(const nq_curve* uvCurve, const FaceSurface& face) {
  double start[3] = {}, end[3] = {}, low[3] = {}, high[3] = {};
  nq_domain(uvCurve, m_domain);
  nq_eval1_0(m_domain[0], uvCurve, start);
  nq_eval1_0(m_domain[1], uvCurve, end);
  nq_box_get(uvCurve, low, high);
  m_start = evaluateFace(face, Point2(start));
  // The end needs only its (u, v), because point and normal are taken from the start.
  m_endUV = clampedTo(face.domain, Point2(end));
  m_box.set(low, high);
}

void ShellEdgeNonPoleEdge::getKnotsAndMultiplicities(kr::vector<double>& knots,
                                                     kr::vector<int>& multiplicities) const {
  krNQ::getKnotMults(getCurve(), knots, multiplicities);
}

void ShellEdgeExternalEdge::evaluate(double t, Point& point) const {
  point = m_records.insert(t, m_side.evaluate(t)).first.value().point;
}

void ShellEdgeExternalEdge::evaluateDerivative(double t, Point& point, Vector& derivative) const {
  point = m_records.insert(t, m_side.evaluate(t, &derivative)).first.value().point;
}

void ShellEdgeExternalEdge::collectFaceData(EdgeSamples& samples) const {
  // The key is the exact double, so the parameters must be the very values that were evaluated,
  // not ones worked out again with another rounding.
  for (double t : samples.parameters) samples.addFaceData(0, m_records[t]);
}

bool ShellEdgeExternalEdge::exceedsSurfaceDeviation(double tolerance, double t0, double t1) const {
  return m_side.midpointDeviation(m_records[t0], m_records[t1]) > tolerance;
}

bool ShellEdgeExternalEdge::isSameUV(double t0, double t1) const {
  return haveSameUV(m_records[t0], m_records[t1]);
}

krLinear::Range2d ShellEdgeInternalEdge::getUVBoundingBox() const {
  return m_impl->sides[m_side].getUVBoundingBox();
}

Point ShellEdgeInternalEdge::record(double t, Vector* derivativeA, Vector* derivativeB) const {
  const FacePoint a = m_impl->sides[0].evaluate(t, derivativeA);
  // t belongs to side 0, so side 1 is evaluated at its matching parameter. The record is still
  // filed under t, which lets both views find it.
  const FacePoint b = m_impl->sides[1].evaluate(m_impl->matching(t), derivativeB);
  m_impl->records.insert(t, {a, b});
  return combine(a.point, b.point);
}

void ShellEdgeInternalEdge::evaluate(double t, Point& point) const {
  point = record(t, nullptr, nullptr);
}

void ShellEdgeInternalEdge::evaluateDerivative(double t, Point& point, Vector& derivative) const {
  Vector onA, onB;
  point = record(t, &onA, &onB);
  derivative = combine(onA, onB);
}

void ShellEdgeInternalEdge::collectFaceData(EdgeSamples& samples) const {
  for (double t : samples.parameters) {
    const auto& record = m_impl->records[t];
    // For the view with m_side 1, record[1] goes to list 0 and record[0] to list 1.
    samples.addFaceData(0, record[m_side]);
    samples.addFaceData(1, record[1 - m_side]);
  }
}

bool ShellEdgeInternalEdge::exceedsSurfaceDeviation(double tolerance, double t0, double t1) const {
  const auto &start = m_impl->records[t0], &end = m_impl->records[t1];
  return m_impl->sides[0].midpointDeviation(start[0], end[0]) > tolerance ||
         m_impl->sides[1].midpointDeviation(start[1], end[1]) > tolerance;
}

bool ShellEdgeInternalEdge::isSameUV(double t0, double t1) const {
  const auto &start = m_impl->records[t0], &end = m_impl->records[t1];
  // One face is enough: samples that differ on one side but coincide on the other would still give
  // that other face a doubled point.
  return haveSameUV(start[0], end[0]) || haveSameUV(start[1], end[1]);
}

std::array<FacePoint, 2> ShellEdgeInternalEdge::evaluateOnFace(double t) const {
  const FacePoint both[] = {m_impl->sides[0].evaluate(t),
                            m_impl->sides[1].evaluate(m_impl->matching(t))};
  // Evaluated in the order of the sides, since only side 0 takes t directly, and swapped
  // afterwards for the view of side 1.
  return {both[m_side], both[1 - m_side]};
}

}  // namespace krTess
