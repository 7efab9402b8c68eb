#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Where a curve on a face meets the face's edges, and which of its pieces lie inside.
namespace krModeling::CNetTopo {

// Curves on the face that come this near meet: the usual tolerance or the caller's if that is
// finer, less for a face that is smaller than 1,000 times this, and more for one larger than
// 10,000,000 times this or where its edges lie off its surface.
double crossingTolerance(Face face, const Tolerances& tolerances = Tolerances::defaultUnitLength());

struct EdgeSplineIntersectionPoint {
  enum Kind : int { Interior, Start, End };  // Start is the edge's v1, however its curve runs

  bool isInterior() const { return kind == Interior; }
  bool isStart() const { return kind == Start; }
  bool isEnd() const { return kind == End; }

  Loop loop;
  Coedge coedge;
  double edgeParam;  // at a vertex exactly the end of the edge's range
  double splineParam;
  Kind kind;
  krLinear::Point point;  // on the edge
  double gap = 0;         // between the edge and the spline
};
using Crossings = kr::vector<EdgeSplineIntersectionPoint>;

// Adds to the points, then sorts all of them along the spline and keeps one for each place; edges
// that only come near each other have one each. Where the spline runs along an edge, the ends of
// that stretch count.
void intersectSplineWithFaceBoundaries(Face face, const nq_spline* spline, Crossings& points);
void intersectSplineWithFaceBoundaries(Face face, const nq_spline* spline, Crossings& points,
                                       double tolerance);

// A curve in space and the same in the parameter plane of a face. Their parameters may differ.
struct CurveOnSurface {
  SplineRef curve, uv;
};

struct CurvePiece : CurveOnSurface {
  int from, to;  // the crossings at its ends
};

// The pieces between neighbouring crossings. A closed curve also has one from the last round to the
// first.
std::vector<CurvePiece> piecesBetween(const Crossings& crossings, const CurveOnSurface& whole,
                                      const krNQ::nqCompactSurface& surface, double tolerance);

// A vertex for each crossing at which a piece ends, for which edges are split. Null for the others,
// as the curve may only come near an edge, and where that fails.
kr::vector<Vertex> splitEdgesAt(Topology& topology, const Crossings& crossings,
                                const std::vector<CurvePiece>& pieces);

// For a curve that crosses no edge: whether it lies in the face, with its middle clear of the
// edges.
bool runsInside(Face face, const CurveOnSurface& piece, double tolerance);

}  // namespace krModeling::CNetTopo
