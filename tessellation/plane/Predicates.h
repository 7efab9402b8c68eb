#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"

// Questions about points and segments in the parameter plane. Callers rely on the tolerances and
// on how ties are decided. Questions about boundary loops are in BoundaryUVPointGroup.h.
namespace krTess {

enum pointToLineRelationship { kOnLine, kLeftOfLine, kRightOfLine };

enum segmentIntersectionType {
  kSegmentsOverlap,  // along a stretch
  kSegmentsApart,
  kSegmentsTouchInLine,  // collinear, with one common point
  kLinesCrossOutside,    // beyond the end of a segment
  kSegmentsCross,
  kSegmentDegenerate,
};

// Positive for what runs counter-clockwise.
double area2d(const krLinear::Point2& a, const krLinear::Point2& b, const krLinear::Point2& c);
double polygonArea(const kr::vector<krLinear::Point2>& polygon);

// False, with the weights untouched, for a triangle without area.
bool barycentric2d(const krLinear::Point2& a, const krLinear::Point2& b, const krLinear::Point2& c,
                   const krLinear::Point2& p, double& wa, double& wb, double& wc);

// Is c nearer than tol to the line through a and b?
bool isCollinear(const krLinear::Point& a, const krLinear::Point& b, const krLinear::Point& c,
                 double tol);
bool isCollinear(const krLinear::Point2& a, const krLinear::Point2& b, const krLinear::Point2& c,
                 double tol);
// Do a, b, c turn the given way? Not when they lie on a line.
bool isReflexive(const krLinear::Point2& a, const krLinear::Point2& b, const krLinear::Point2& c,
                 bool counterClockwise);
// Exchanging a and b mirrors the answer exactly.
pointToLineRelationship pointInRelationToDirectedEdge(const krLinear::Point2& p,
                                                      const krLinear::Point2& a,
                                                      const krLinear::Point2& b);

// Maps [x0, x1] onto [y0, y1].
inline double reparametrize(double x, double x0, double x1, double y0, double y1) {
  return y0 + (x - x0) * (y1 - y0) / (x1 - x0);
}

// For both, points within tol of an end are not on the segment.
bool pointInsideCollinearSegment(const krLinear::Point2& p, const krLinear::Point2& a,
                                 const krLinear::Point2& b, double tol);
bool pointOnLineSegment(const krLinear::Point2& p, const krLinear::Point2& a,
                        const krLinear::Point2& b, double tol);
// An end within tol of p, or else the foot of p if it is so near.
bool snapPointOntoEdge(const krLinear::Point2& p, const krLinear::Point2& a,
                       const krLinear::Point2& b, krLinear::Point2& snapped, double tol);

// Does the segment enter the rectangle by more than tol?
bool isIntersection(const krLinear::Range2d& rectangle, const krLinear::Point2& a,
                    const krLinear::Point2& b, double tol);

// Crossing lines meet in i0, at t[0] on p and s[0] on q. Collinear segments share i0 to i1, which
// lie at t[0], t[1] and s[0], s[1].
void lineSegmentIntersection(const krLinear::Point2& p0, const krLinear::Point2& p1,
                             const krLinear::Point2& q0, const krLinear::Point2& q1,
                             krLinear::Point2& i0, krLinear::Point2& i1, double t[2], double s[2],
                             segmentIntersectionType& kind, double tol);

// Thins ascending values until none are closer than tol. The first and the last one stay.
void removeCloseParameters(kr::vector<double>& values, double tol);

}  // namespace krTess
