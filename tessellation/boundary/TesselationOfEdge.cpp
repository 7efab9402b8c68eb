/*
 * Samples one edge according to its kind and hands the result to the edge, and to its twin if both
 * sides are sampled together. Each visit fills the shell's shared sample buffer with parameters
 * and points, adds the data of the faces, and then calls fillSamples, side 0 before side 1.
 */
#include "tessellation/boundary/TesselationOfEdge.h"

#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/curve/SplineSampling.h"

namespace krTess {

namespace {

const TessellationProperties& finerProperties(const ShellEdgeTesselation& edge) {
  const TessellationProperties& own = edge.getFace().getProperties();
  if (!edge.getTwin()) return own;
  const TessellationProperties& other = edge.getTwin()->getFace().getProperties();
  // The smaller deviation wins: with 0.01 here and 0.001 beyond, the neighbour's whole set of
  // properties is used. On a tie the edge keeps its own.
  return other.getChordalDeviation() < own.getChordalDeviation() ? other : own;
}

bool isRing(const ShellEdge& edge, const EdgeSamples& samples) {
  constexpr double kGapShare =
      0.01;  // far above any model's tolerance, far below an open arc's gap
  krLinear::Point middle;
  edge.evaluate((samples.parameters.front() + samples.parameters.back()) / 2, middle);
  const krLinear::Point &start = samples.points.front(), &end = samples.points.back();
  // On a full circle of radius 1 the middle is 2 away from the start, so the ends must be less
  // than 0.02 apart.
  return (end - start).length() < kGapShare * (middle - start).length();
}

}  // namespace

TesselationOfEdge::TesselationOfEdge(ShellEdgeTesselation& target)
    : m_target(target),
      m_samples(target.getFace().getShell().getEdgeSamples(true)),
      m_properties(finerProperties(target)) {}

void TesselationOfEdge::visitPoleEdge(const ShellEdgePoleEdge& edge) {
  m_samples.parameters.setSize(2);
  edge.getDomain(m_samples.parameters[0], m_samples.parameters[1]);
  // Both samples share one point and normal; they differ in parameter and uv.
  m_samples.points.setSize(2, edge.getStart().point);
  m_samples.normals[0].setSize(2, edge.getStart().normal);
  m_samples.uvs[0] = {edge.getStart().uv, edge.getEndUV()};
  m_target.fillSamples(m_samples, 0);
}

void TesselationOfEdge::visitExternalEdge(const ShellEdgeExternalEdge& edge) {
  visitNonPoleEdge(edge);
  m_target.fillSamples(m_samples, 0);
}

void TesselationOfEdge::visitInternalEdge(const ShellEdgeInternalEdge& edge) {
  visitNonPoleEdge(edge);
  m_target.fillSamples(m_samples, 0);
  m_target.getTwin()->fillSamples(m_samples, 1);
}

void TesselationOfEdge::visitNonPoleEdge(const ShellEdgeNonPoleEdge& edge) {
  using P = TessellationProperties;
  const ShellEdgeSplineWrapper curve(edge);
  EdgeSamples& s = m_samples;
  const P::sampleType type = m_properties.getSampleType();
  const int count = m_properties.getNumSamples();
  // The adaptive flag outranks the sample type. Among the rest, the set number counts for the
  // entire domain or per span; other types get 2.
  if (m_properties.isAdaptive() || type == P::kSampleAdaptiveMidPoints)
    tesselate_spline_adaptive(curve, m_properties, s.points, s.parameters, s.knots,
                              s.multiplicities);
  else if (type == P::kSampleEntireDomain)
    sample_spline_fixed_domain(curve, count, s.points, s.parameters);
  else
    sample_spline_fixed_span(curve, type == P::kSamplePerSpan ? count : 2, s.points, s.parameters);
  // The ends of a ring coincide, so four points give three distinct corners; three would only run
  // there and back.
  constexpr int kTrianglePoints = 4;  // with fewer a tube would have no wall
  if (s.points.size() < kTrianglePoints && isRing(edge, s))
    sample_spline_fixed_domain(curve, kTrianglePoints, s.points, s.parameters);
  // Comes last, since resampling a ring replaces the points and parameters it works from.
  edge.collectFaceData(s);
}

}  // namespace krTess
