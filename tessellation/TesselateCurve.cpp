/*
 * Samples the copied curve in the way its properties ask for and appends the result to a mesh that
 * exists from construction on. Records are made from that mesh on demand and then kept, so every
 * compute that should show in them has to run before the first getCurveData.
 */
#include "tessellation/TesselateCurve.h"

#include "tessellation/curve/SplineSampling.h"

namespace krTess {

TesselateCurve::TesselateCurve(const krNQ::nqCompactSpline& curve,
                               const TessellationProperties& properties)
    : Tesselator(properties), m_curve(curve), m_mesh(new krGeom::CompactMesh) {}

TesselateCurve::~TesselateCurve() {
  if (m_ownsData) delete m_data;
}

bool TesselateCurve::compute() {
  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters;
  return getTessellationType() == kTessellationOn && sample(points, parameters) &&
         appendCurveStrip(*m_mesh, points, parameters);
}

bool TesselateCurve::sample(kr::vector<krLinear::Point>& points,
                            kr::vector<double>& parameters) const {
  // An adaptive request overrides whatever sample type is set.
  switch (isAdaptive() ? kSampleAdaptiveMidPoints : getSampleType()) {
    case kSampleAdaptiveMidPoints: {
      kr::vector<double> knots;
      kr::vector<int> multiplicities;
      return tesselate_spline_adaptive(m_curve, *this, points, parameters, knots, multiplicities);
    }
    case kSampleG1Segments:
      return sample_spline_G1_breaks(m_curve, getNumSamples(), points, parameters);
    case kSamplePerSpan:
      return sample_spline_fixed_span(m_curve, getNumSamples(), points, parameters);
    case kSampleKnotValues:
      // Two samples for each span are its two ends, so the requested number plays no part here.
      return sample_spline_fixed_span(m_curve, 2, points, parameters);
    default:
      return sample_spline_fixed_domain(m_curve, getNumSamples(), points, parameters);
  }
}

const CurveData& TesselateCurve::getCurveData() {
  if (!m_data) m_data = createCurveData(m_mesh.get());
  return *m_data;
}

}  // namespace krTess
