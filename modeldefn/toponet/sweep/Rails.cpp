#include "modeldefn/toponet/sweep/Rails.h"

#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"

namespace krModeling::CNetTopo {

kr::Reference<Monorail> Rail::asMonorail() { return dynamic_cast<Monorail*>(this); }
kr::Reference<Birail> Rail::asBirail() { return dynamic_cast<Birail*>(this); }

Monorail::Monorail(Edge rail, Vertex start) : m_rail(rail), m_reversed(rail && start != rail.v1()) {
  computeCurve();
}

void Monorail::computeCurve() {
  m_curve = m_rail.computeTrimmedCurve();
  if (m_curve && m_reversed != m_rail.reversed()) krNQ::reverse(*m_curve);
}

Vertex Monorail::end() const {
  if (!m_rail) return {};
  return m_reversed ? m_rail.v1() : m_rail.v2();
}

double Monorail::getParam(double t) const {
  return m_curve ? std::lerp(domainOf(*m_curve).min, domainOf(*m_curve).max, t) : 0;
}

krLinear::Point Monorail::evaluate(double t) const {
  return m_curve ? pointAt(*m_curve, getParam(t)) : krLinear::Point::origin;
}

Rail::PointLocation Monorail::classifyPoint(const Tolerances& tolerances, double t) {
  if (!m_curve) return Inside;
  if (t < 0.5 && tolerances.isG0(start().position(), evaluate(t))) return AtStart;
  if (t > 0.5 && tolerances.isG0(end().position(), evaluate(t))) return AtEnd;
  return Inside;
}

kr::Reference<Rail> Monorail::split(Topology& topology, const Tolerances& tolerances, double t) {
  const kr::Reference<Monorail> part = new Monorail(m_rail, start());
  if (classifyPoint(tolerances, t) == Inside) part->performSplit(topology, t);
  part->m_splitPiece = part->m_rail;
  return part;
}

void Monorail::performSplit(Topology& topology, double t) {
  Edge beyond;
  if (!CNetTopo::splitEdge(topology, m_rail, beyond, evaluate(t))) return;
  if (m_reversed) m_rail = beyond;
  computeCurve();
}

bool Birail::contains(kr::Reference<Monorail> rail) const {
  return rail && std::ranges::any_of(m_rails, [&](const kr::Reference<Monorail>& own) {
           return own->start() == rail->start() && own->end() == rail->end();
         });
}

Rail::PointLocation Birail::classifyPoint(const Tolerances& tolerances, double t) {
  return m_rails[0]->classifyPoint(tolerances, t);
}

kr::Reference<Rail> Birail::split(Topology& topology, const Tolerances& tolerances, double t) {
  const kr::Reference<Rail> first = m_rails[0]->split(topology, tolerances, t);
  const kr::Reference<Rail> second = m_rails[1]->split(topology, tolerances, t);
  return new Birail(first->asMonorail(), second->asMonorail());
}

}  // namespace krModeling::CNetTopo
