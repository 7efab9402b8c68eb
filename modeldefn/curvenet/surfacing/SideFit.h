#pragma once

#include "modeldefn/curvenet/surfacing/SideTargets.h"

namespace krModeling::surfacing {

// Makes a surface follow one side of a face, in position and tangent plane. The face must have its
// quintic patch and outlive the fit.
class SideFit {
 public:
  SideFit(CNetFace& face, int side);  // samples the targets; may raise the edge's alert

  // Fits the side's first two rows of control points, but for two at each end, and adds knots along
  // the side until the tolerances hold or its attempts are used up.
  void fitRows(nq_surface* surface);
  // Writes the surface's deviations into the edge; true when they are within the tolerances.
  bool judge(const nq_surface* surface);

 private:
  struct Deviations {
    double toEdge = 0, toTwin = 0, sine = 0;
    std::vector<double> failures;  // parameters of the samples that are out of tolerance
  };

  double sample(std::vector<double> edgeParameters);
  void sampleSpansOf(const nq_spline* rows);
  bool refit(nq_spline* rows, double spacing);
  Deviations measure(const nq_spline* rows, double spacing);
  void measureAt(const nq_spline* rows, double spacing, const SideTarget& target, double t,
                 Deviations& found) const;
  double evened(double t) const;
  double edgeParameter(double t) const;
  bool refine(nq_spline* rows, std::span<const double> failures) const;

  const CNetFace* m_face;
  CNetEdge* m_edge;
  int m_side;
  std::vector<double> m_jumps;           // of the edge's speed
  std::vector<double> m_edgeParameters;  // of the samples
  std::vector<double> m_parameters;      // of the samples, along the rows
  std::vector<SideTarget> m_targets;
  std::vector<SideTarget> m_between;  // not fitted, only checked; sampled when they are needed
  bool m_checksNormals;
  bool m_samplesSpans = false;  // each span of the rows, and not only the side
  int m_attempts;
};

}  // namespace krModeling::surfacing
