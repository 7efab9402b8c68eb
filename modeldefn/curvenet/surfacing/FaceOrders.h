#pragma once

#include "modeldefn/curvenet/surfacing/CurveGraph.h"

namespace krModeling::surfacing {

struct OrderMeasure {
  double turn = 0.5;  // what a radian of angle costs at a vertex
  double start = 0;   // where the search begins, as a share of the vertices
};

// The loops of the surface that a network means, with those that close it. All look the same way.
std::vector<GraphLoop> facesOf(const CurveGraph& graph, const OrderMeasure& measure);

double worthOf(const CurveGraph& graph,
               const std::vector<GraphLoop>& faces);  // more for small ones

}  // namespace krModeling::surfacing
