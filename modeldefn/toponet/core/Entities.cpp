/*
 * Answers questions about single entities: attributes, counts, curves, end points and parameter
 * boxes. The handles may be null, and the geometric methods then return an empty or default
 * result, or false. Coedge builds on Edge and adds its own direction, and curves are handed out as
 * copies, so callers can change them without touching the topology.
 */
#include "modeldefn/toponet/core/Entities.h"

#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/core/Navigation.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {

using krLinear::Point;

// Entities without attributes share one empty map, so callers can walk the result without a check.
const Attributes::Map& Attributes::attributes() const {
  static const Map none;
  return m_map ? *m_map : none;
}

krOS::Uuid Attributes::findAttribute(const krString::CString& name) const {
  const auto place = attributes().find(name);
  return place == attributes().end() ? krOS::Uuid() : place.value();
}

// A null id removes the name. As findAttribute returns null for an absent name, AttributeBulletin
// can undo an addition by storing what it found before.
void Attributes::store(const krString::CString& name, const krOS::Uuid& value) {
  if (!m_map) m_map = std::make_unique<Map>();
  if (value.valid())
    (*m_map)[name] = value;
  else
    m_map->eraseMatching(name);
}

const char* Entity::getTypeName() const {
  static constexpr const char* kNames[] = {"Vertex", "Edge", "Coedge", "Loop", "Face"};
  return m_type >= kVertexType && m_type <= kFaceType ? kNames[m_type] : "Unknown";
}

int Vertex::degree() const {
  int edges = 0;
  // An edge with two coedges is met at both, but counted only at its first.
  for (VertexCoedgeIterator it(*this); it.valid(); it.next())
    edges += it.coedge() == it.coedge().edge().firstCoedge();
  return edges;
}

int Edge::numCoedges() const {
  int count = 0;
  for (EdgeCoedgeIterator it(*this); it.valid(); it.next()) ++count;
  return count;
}

int Loop::size() const {
  int count = 0;
  for (LoopCoedgeIterator it(*this); it.valid(); it.next()) ++count;
  return count;
}

SplineRef Edge::computeTrimmedCurve() const {
  if (!m_data || !m_data->curve) return {};
  const SplineRef copy = new krNQ::nqCompactSpline(*m_data->curve);
  // A periodic curve is left whole.
  if (!periodic()) krNQ::trim(*copy, t0(), t1());
  return copy;
}

SplineRef Edge::computeTrimmedCurveWithEdgeSense() const {
  const SplineRef trimmed = computeTrimmedCurve();
  if (trimmed && reversed()) {
    krNQ::reverse(*trimmed);
    // Sets the range to t0 to t1, whatever the reversal made of it.
    krNQ::reparameterise(*trimmed, t0(), t1());
  }
  return trimmed;
}

// The points follow the curve from t0 to t1, whether or not the edge is reversed. On failure they
// are left untouched.
bool Edge::computeEndPoints(Point& p0, Point& p1) const {
  krLinear::Range1d domain;
  if (!m_data || !m_data->curve || krNQ::domain(*m_data->curve, domain) != 0) return false;
  if (!domain.contains(t0(), krLinear::epsilonTol) || !domain.contains(t1(), krLinear::epsilonTol))
    return false;
  krNQ::evaluate(*m_data->curve, t0(), p0);
  krNQ::evaluate(*m_data->curve, t1(), p1);
  return true;
}

Point Edge::evaluate(double t) const {
  Point p;
  if (!m_data || !m_data->curve) return p;
  // std::clamp needs its bounds in order, hence the comparison. With t0 = 2 and t1 = 5, t = 7 is
  // evaluated at 5.
  const bool isTrimmed = !periodic() && t0() < t1();
  krNQ::evaluate(*m_data->curve, isTrimmed ? std::clamp(t, t0(), t1()) : t, p);
  return p;
}

SplineRef Coedge::computeTrimmedCurve() const {
  const SplineRef trimmed = m_data ? edge().computeTrimmedCurve() : nullptr;
  if (trimmed && curveReversed()) krNQ::reverse(*trimmed);
  return trimmed;
}

bool Coedge::computeEndPoints(Point& p0, Point& p1) const {
  if (!m_data || !edge().computeEndPoints(p0, p1)) return false;
  // Makes p0 the point where the coedge starts.
  if (!periodic() && curveReversed()) std::swap(p0, p1);
  return true;
}

krNQ::NQSharedHandle<nq_face> Face::computeTrimmedSurface() const { return convertToNQFace(*this); }

bool Face::isPlanar(double tolerance) const {
  if (!m_data || !m_data->surface) return false;
  // Built from the surface without this face's loops, so the answer is about the surface as a
  // whole.
  const krNQ::Owned<nq_face> whole(
      nq_bld_face(nullptr, nullptr, nullptr, m_data->surface->toNQ(), 0, 0, nullptr));
  krLinear::Plane plane;
  return krNQ::isPlanar(whole.get(), plane, tolerance);
}

krLinear::Range2d Face::paramBBox() const {
  krLinear::Range2d box;
  // Without loops nothing bounds the face, so the surface's whole domain counts.
  if (m_data && !firstLoop() && m_data->surface) {
    m_data->surface->getUDomain(box.min.x, box.max.x);
    m_data->surface->getVDomain(box.min.y, box.max.y);
  }
  for (Coedge coedge : coedgesOf(*this)) box.unite(paramBBoxOf(coedge));
  return box;
}

void Face::evaluate(const krLinear::Point2& uv, Point& p, krLinear::Normal& n) const {
  if (!m_data || !m_data->surface) return;
  krNQ::evaluate(*m_data->surface, uv.x, uv.y, p, n);
  // The normal is that of the face, not of the surface.
  if (reversed()) n.reverse();
}

krLinear::Range2d paramBBoxOf(Coedge coedge) {
  if (!coedge || !coedge.paramCurve()) return {};
  double low[3], high[3];
  coedge.paramCurve()->getBoundingBox(low, high);
  return {krLinear::Point2(low), krLinear::Point2(high)};
}

}  // namespace krModeling::CNetTopo
