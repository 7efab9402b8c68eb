#pragma once

#include "kr/vector.h"
#include "krLinear/Line.h"
#include "krLinear/Matrix.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"
#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"

// The kernel's work in terms of krLinear. "Curve" stands for compact splines and for kernel splines
// and curves, "surface" for compact and kernel surfaces. Functions without a result that changes
// the object leave it alone when they can't do their work.

namespace krNQ {

// ---- Evaluation: 0, or -1 outside the domain; for a null object -1 with all outputs unchanged.
// Coordinates that a curve lacks are 0.

int evaluate(const nqCompactSpline& c, double t, krLinear::Point& P);
int evaluate(const nqCompactSpline& c, double t, krLinear::Point& P, krLinear::Vector& D1);
int evaluate(const nqCompactSpline& c, double t, krLinear::Point& P, krLinear::Vector& D1,
             krLinear::Vector& D2);
int evaluate(const nqCompactSpline& c, nqCompactSplineEval* context, double t, krLinear::Point& P);
int evaluate(const nqCompactSpline& c, nqCompactSplineEval* context, double t, krLinear::Point& P,
             krLinear::Vector& D1);
int evaluate(const nq_spline* c, double t, krLinear::Point& P);
int evaluate(const nq_spline* c, double t, krLinear::Point& P, krLinear::Vector& D1);
int evaluate(const nq_spline* c, double t, krLinear::Point& P, krLinear::Vector& D1,
             krLinear::Vector& D2);
int evaluate(const nq_curve* c, double t, krLinear::Point& P);
int evaluate(const nq_curve* c, double t, krLinear::Point& P, krLinear::Vector& D1);
int evaluate(const nq_curve* c, double t, krLinear::Point& P, krLinear::Vector& D1,
             krLinear::Vector& D2);

int evaluate(const nqCompactSurface& s, double u, double v, krLinear::Point& P);
int evaluate(const nqCompactSurface& s, double u, double v, krLinear::Point& P,
             krLinear::Normal& N);
int evaluate(const nq_surface* s, double u, double v, krLinear::Point& P);
int evaluate(const nq_surface* s, double u, double v, krLinear::Point& P, krLinear::Normal& N);
// The face's own normal.
int evaluate(const nq_face* face, double u, double v, krLinear::Point& P, krLinear::Normal& N);
int evaluate(const nq_face* face, const krLinear::Point2& uv, krLinear::Point& P,
             krLinear::Normal& N);

int domain(const nqCompactSpline& c, krLinear::Range1d& t);
int domain(const nq_spline* c, krLinear::Range1d& t);
int domain(const nq_curve* c, krLinear::Range1d& t);
int domain(const nqCompactSurface& s, krLinear::Range1d& u, krLinear::Range1d& v);
int domain(const nq_surface* s, krLinear::Range1d& u, krLinear::Range1d& v);

// ---- Closest points of the whole object; negative on failure

int closestPoint(const nqCompactSpline& c, const krLinear::Point& P, double& t);
int closestPoint(const nqCompactSpline& c, const krLinear::Point2& P, double& t);
int closestPoint(const nq_spline* c, const krLinear::Point& P, double& t);
int closestPoint(const nq_spline* c, const krLinear::Point2& P, double& t);
int closestPoint(const nq_curve* c, const krLinear::Point& P, double& t);
int closestPoint(const nq_curve* c, const krLinear::Point2& P, double& t);
int closestPoint(const nqCompactSurface& s, const krLinear::Point& P, krLinear::Point2& uv);
int closestPoint(const nq_surface* s, const krLinear::Point& P, krLinear::Point2& uv);

// Newton's method for the closest point, from uv; closed directions wrap. False when the search
// ends in no minimum.
bool newtonIterationSrfProjection(const nqCompactSurface& s, nqCompactSurfaceEval* context,
                                  const double* P, double* uv);

// ---- Changes in place

// Cuts the curve to [a, b] and keeps its parameters. True without a change when [a, b] covers the
// domain; false when less than NQ_tol_knot would remain or a > b.
bool trim(nqCompactSpline& c, double a, double b, bool& changed);
bool trim(nqCompactSpline& c, double a, double b);
void reverse(nqCompactSpline& c);  // [a, b] becomes [-b, -a]
void reparameterise(nqCompactSpline& c, double a, double b);
void reparameterise(nqCompactSurface& s, double u0, double u1, double v0, double v1);
// A degree that is not above the present one changes nothing.
void raiseDegree(nqCompactSpline& c, int deg);
void raiseDegree(nqCompactSurface& s, int degU, int degV);
void transform(nqCompactSpline& c, const krLinear::AffineMatrix& m);
void transform(nqCompactSurface& s, const krLinear::AffineMatrix& m);
void transform(const krLinear::AffineMatrix& m, nq_spline* c);
NQSharedHandle<nq_spline> copySpline(const NQSharedHandle<nq_spline>& c);
NQSharedHandle<nq_spline> copySpline(const NQSharedHandle<nq_spline>& c,
                                     const krLinear::AffineMatrix& m);
// An edge whose control points lie within tol of their mean becomes that point; true for a change.
bool adjustSrfEdgeAlmostPoles(nqCompactSurface& s, double tol);

// ---- Shapes

// 1 straight: the plane holds a point of the line and its direction; 2 planar; 3 neither; 0 for a
// single point.
int isPlanar(const nq_spline* c, krLinear::Plane& plane, double tol);
bool isPlanar(const nq_face* face, krLinear::Plane& plane, double tol);  // the face's own normal
// The line's parameters 0 and 1 are the curve's ends.
bool isStraight(const nqCompactSpline& c, krLinear::ParamLine& line);
bool isSplineISO(const nqCompactSpline& c, int coordinate, double tol);  // it is constant
// 1 rising, -1 falling, 0 neither, by the control points.
int isSplineMonotonic(const nqCompactSpline& c, int coordinate);
bool hasMultipleEndKnots(const nqCompactSpline& c);  // both ends are clamped
int numNonTrivialSpans(const nqCompactSpline& c);
int numNonTrivialSpans(const nq_spline* c);
void evaluateEndPoints(const nqCompactSpline& c, krLinear::Point& P0, krLinear::Point& P1);
void evaluateEndPoints(const nqCompactSpline& c, krLinear::Point& P0, krLinear::Vector& T0,
                       krLinear::Point& P1, krLinear::Vector& T1);

void get_knot_array(const double* knots, int count, kr::vector<double>& values);
// Distinct values (by NQ_tol_knot) and how often each occurs.
void get_knot_mult_array(const double* knots, int count, kr::vector<int>& mults,
                         kr::vector<double>& values);
void getKnotMults(const nqCompactSpline& c, kr::vector<double>& values, kr::vector<int>& mults);

// Mean lengths of the rows of control points that run in u and in v; -1 and false without any.
bool findApproximateSurfaceUVLength(const nqCompactSurface& s, double& lu, double& lv);
// Length per unit of the parameters, 1 where it would be 0.
void findGoodSurfaceUVParamScale(const nqCompactSurface& s, double& su, double& sv);

// ---- Roots

struct nqCompactSplineProjectEvaluator {
  virtual ~nqCompactSplineProjectEvaluator() = default;
  virtual double eval(double t) = 0;
};
// Widens [a, b] by doubling until the function changes its sign between a and b.
void evalSplineProjectionDomain(nqCompactSplineProjectEvaluator& f, double& a, double& b);
// Brent's method. Without a change of sign the status is 1 and the better end is returned.
double evalSplineProjectionBrents(nqCompactSplineProjectEvaluator& f, double a, double b,
                                  double tol, int& status);

}  // namespace krNQ
