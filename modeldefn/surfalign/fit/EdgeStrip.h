#pragma once

#include <functional>

#include "modeldefn/surfalign/Values.h"

// Fits the two or three rows of control points at an edge, which decide its position, tangent plane
// and curvature.

namespace surfalign {

// What the rows should be at samples along the edge.
struct StripTarget {
  std::vector<double> parameters;      // rising; a fit may move them towards their foot points
  std::vector<std::vector<Vec>> rows;  // for each row, from the edge inwards, a point per sample
  std::vector<Vec> normals;            // unit, either way round; 0 where there is none
  double distanceTolerance = 0;
  double angleTolerance = 0;  // a sine
};

// The normal from the directions along and across an edge: 0 where they are the same or one is
// missing, as at the end of a side that leaves the edge smoothly.
Vec stripNormal(const Vec& along, const Vec& across);

struct StripOptions {
  int passes = 1;
  int spanLimit = 0;  // 0: none
  // From degree 3 on: the two points at each end of a row stay, or else the ends go onto the first
  // and last sample. Below it the ends always stay.
  bool holdArms = false;
  // For a target that can be had anywhere: makes it anew at `samplesPerSpan` parameters to a span.
  // It is called once a span has less than half as many, between which the rows could stray unseen.
  std::function<StripTarget(std::vector<double> parameters)> resample = nullptr;
  int samplesPerSpan = 0;
};

struct StripDeviation {
  bool within = false;
  double distance = -1, angle = -1;  // the largest; -1 when nothing was measured
};

// Fits the rows in place and, between the passes, halves the spans whose samples are off.
StripDeviation zs_fit_srf_edge_strip(int edge, nq_surface* surface, StripTarget& target,
                                     const StripOptions& options);
StripDeviation measureStrip(int edge, const nq_surface* surface, const StripTarget& target);

}  // namespace surfalign
