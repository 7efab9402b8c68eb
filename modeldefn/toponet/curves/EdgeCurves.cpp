/*
 * Gives edges new curves that fit their vertices: a line, a projection, a moved copy or the image
 * of a parameter curve. The functions differ in how they choose the parameter range: the whole
 * domain, the range the edge had, or the places closest to its vertices. All of them hand the
 * result to Topology::setCurve with a range and a flag for an edge that runs against its curve.
 * Curves that are to be altered are copied or newly made first, since other edges may use the same
 * one.
 */
#include "modeldefn/toponet/curves/EdgeCurves.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {

using krLinear::AffineMatrix, krLinear::Point;
using krNQ::nqCompactSpline;

namespace {

// The parameter of the point closest to the vertex; on the seam of a closed curve the end that is
// asked for.
double parameterOf(const nqCompactSpline& curve, Vertex vertex, bool preferEnd) {
  const krLinear::Range1d domain = domainOf(curve);
  double t = domain.min;
  krNQ::closestPoint(curve, vertex.position(), t);
  const auto meets = [foot = pointAt(curve, t), &curve](double end) {
    return distance(foot, pointAt(curve, end)) <= NQ_tol_dist;
  };
  // Unless the point lies at both ends, the curve isn't closed there and the parameter found is
  // the right one. On a seam of a domain from 0 to 1, both 0 and 1 would do, and the caller says
  // which.
  if (!meets(domain.min) || !meets(domain.max)) return t;
  return preferEnd ? domain.max : domain.min;
}

// Scales the parts of the control points along the chord.
void stretch(nqCompactSpline& curve, const krLinear::ParamLine& chord, double factor) {
  for (int i = 0; i < curve.getNumCVs() && curve.dim == 3; ++i) {
    double* cv = curve.cvs + size_t(i) * curve.cvSize;
    const double along = projectParam(Point(cv), chord);
    // Adds just the change, so the parts across the chord stay. With an old chord of 2 and a new
    // one of 4, the old end lies 2 along and moves by (2 - 1) * 2 to 4.
    for (int k = 0; k < 3; ++k) cv[k] += (factor - 1) * along * chord.vector[k];
  }
  curve.modified();
}

}  // namespace

void setCurveWithEndPoints(Topology& topology, Edge edge, SplineRef curve, bool reversed) {
  if (curve) topology.setCurve(edge, curve, domainOf(*curve).min, domainOf(*curve).max, reversed);
}

void setCurveKeepParams(Topology& topology, Edge edge, SplineRef curve, bool reversed) {
  // The new curve has to have the old parameters in its domain, as nothing is searched for.
  if (edge && curve) topology.setCurve(edge, curve, edge.t0(), edge.t1(), reversed);
}

void setLineCurve(Topology& topology, Edge edge) {
  if (!edge) return;
  topology.setCurve(edge, bezierCurve({edge.v1().position(), edge.v2().position()}), 0, 1, false);
}

void setCurveProjectVertices(Topology& topology, Edge edge, SplineRef curve, bool reversed) {
  if (!edge || !curve) return;
  if (edge.periodic()) {
    // Equal parameters stand for the full round, starting at the vertex.
    const double t = parameterOf(*curve, edge.v1(), false);
    return topology.setCurve(edge, curve, t, t, reversed);
  }
  // An edge against the curve has its v1 at the curve's end, so the preference is opposite for the
  // two vertices.
  const double a = parameterOf(*curve, edge.v1(), reversed);
  const double b = parameterOf(*curve, edge.v2(), !reversed);
  // Parameters 0.8 at v1 and 0.2 at v2 give the range 0.2 to 0.8 and a reversed edge. What the
  // caller passed matters at a seam only.
  topology.setCurve(edge, curve, std::min(a, b), std::max(a, b), a > b);
}

void setCurveScaleRotate(const Tolerances& tolerances, Topology& topology, Edge edge,
                         bool stretchOnly) {
  Point c0, c1;
  // Without end points there is nothing to fit, and the edge stays as it is.
  if (!edge.computeEndPoints(c0, c1)) return;
  const Point p0 = edge.v1().position(), p1 = edge.v2().position();
  const SplineRef copy = new nqCompactSpline(*edge.curve());
  if (edge.periodic()) {
    // A single vertex gives no chord to turn or scale by, so the curve is just moved.
    krNQ::transform(*copy, AffineMatrix().translate(p0 - c0));
    return setCurveKeepParams(topology, edge, copy, edge.reversed());
  }
  if (edge.reversed()) std::swap(c0, c1);
  // Without an old chord there is no direction to turn, without a new one none to stretch along.
  if (tolerances.isG0(c0, c1) || c0 == c1 || p0 == p1) return setLineCurve(topology, edge);

  const double factor = distance(p0, p1) / distance(c0, c1);
  AffineMatrix map;  // the last step acts first
  map.translate(p0).rotate((c1 - c0).normalized(), (p1 - p0).normalized());
  // Brings c0 to the origin, scales and turns there, then moves it to p0. When only stretching,
  // the size stays and the step below makes up the length.
  map.scale(stretchOnly ? 1 : factor).translate(-c0.asVector());
  krNQ::transform(*copy, map);
  if (stretchOnly) stretch(*copy, {p0, p1}, factor);
  // Moving control points leaves the parameters alone, so the old range still holds.
  setCurveKeepParams(topology, edge, copy, edge.reversed());
}

void setCurveCopyAnotherEdge(Topology& topology, Edge target, Edge source,
                             const AffineMatrix& matrix, bool reversed) {
  if (!source || !source.curve()) return;
  // The source's range fits because the copy has the same parameters.
  topology.setCurve(target, transformedCopy(source.curve(), matrix), source.t0(), source.t1(),
                    reversed);
}

bool setCurveFromParamCurve(const Tolerances& tolerances, Topology& topology, Coedge coedge) {
  const Face face = faceOf(coedge);
  if (!face) return false;
  const SplineRef image = imageOnSurface(coedge.paramCurve(), face.surface(), tolerances.g0Tol());
  if (!image) return false;
  // The image follows the coedge. Turned to the direction of the old curve, it lets the edge keep
  // its flag.
  if (coedge.curveReversed()) krNQ::reverse(*image);
  // The image covers this coedge alone, so its whole domain is the range.
  setCurveWithEndPoints(topology, coedge.edge(), image, coedge.edge().reversed());
  return true;
}

void setPositionTolerance(const Tolerances& tolerances, Topology& topology, Vertex vertex,
                          const Point& point) {
  // A vertex that is already close enough keeps its exact position, so small differences don't
  // move it. One without a valid position is always set.
  if (vertex && vertex.positionValid() && tolerances.isG0(vertex.position(), point))
    topology.declareEntityConsistent(vertex);
  else
    topology.setPosition(vertex, point);
}

}  // namespace krModeling::CNetTopo
