#include "modeldefn/toponet/shape/EdgeChainEditor.h"

#include "modeldefn/curvenet/editing/CurveEditor.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {

EdgeChainShaperBase::EdgeChainShaperBase(const Tolerances& tolerances, Topology& topology,
                                         const EdgeChain& chain)
    : m_tolerances(tolerances), m_topology(topology), m_chain(chain) {
  if (!sharingSingleCurve(chain)) return;
  bool shifted;
  PeriodShift shift{};
  const SplineRef piece = computeTrimmedCurve(chain, shifted, shift.start, shift.period);
  if (!piece) return;
  if (shifted) m_periodShift = shift;
  m_spline = *piece;
  const int flags = CurveEditor::kPreProcess | CurveEditor::kStretch | CurveEditor::kFreeAllCVs |
                    (piece->form == kPeriodic ? 0 : CurveEditor::kQuintic);
  m_editor = std::make_unique<CurveEditor>(m_spline, flags);
}

EdgeChainShaperBase::~EdgeChainShaperBase() = default;

double EdgeChainShaperBase::shiftOf(double t) const {
  return m_periodShift && t < m_periodShift->start ? m_periodShift->period : 0;
}

Constraint* EdgeChainShaperBase::addConstraint(double t) {
  t += shiftOf(t);
  return m_editor ? m_editor->add_constraint(Constraint::kPosition, &t) : nullptr;
}

void EdgeChainShaperBase::removeConstraint(Constraint* constraint) {
  if (m_editor && constraint) m_editor->remove_constraint(constraint);
}

bool EdgeChainShaperBase::initialize() {
  if (m_initialized || !m_editor) return m_initialized;
  m_initialized = initializeConstraints();
  if (m_initialized)
    m_editor->initialize();
  else
    m_editor.reset();
  return m_initialized;
}

bool EdgeChainShaperBase::update() {
  if (!initialize()) return false;
  updateConstraints();
  if (m_editor->doExecute() != CurveEditor::kSolved) return false;
  const SplineRef curve = new krNQ::nqCompactSpline(m_spline);
  for (const EdgeLink& link : m_chain.edges()) {
    const Edge edge = link.edge;
    const double shift = shiftOf(edge.t1());
    m_topology.setCurve(edge, curve, edge.t0() + shift, edge.t1() + shift, edge.reversed());
  }
  postUpdate();
  return true;
}

bool EdgeChainEditor::initializeConstraints() {
  const krLinear::Range1d domain = domainOf(spline());
  for (const EdgeLink& link : ec().edges()) {
    const double t = startParam(link);
    const bool atSeam = ec().isClosed() && std::abs(t - domain.max) < krLinear::epsilonTol;
    m_vertexConstraints.emplace_back(link.v1(), addConstraint(atSeam ? domain.min : t));
  }
  if (!ec().isClosed())
    m_vertexConstraints.emplace_back(ec().back().v2(), addConstraint(endParam(ec().back())));
  return true;
}

void EdgeChainEditor::updateConstraints() {
  for (const auto& [vertex, constraint] : m_vertexConstraints)
    editor().update_constraint_pos(constraint, coordinates(vertex.position()));
}

}  // namespace krModeling::CNetTopo
