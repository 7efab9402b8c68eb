/*
 * Evaluates, measures and edits spline curves and surfaces, and exchanges results as krLinear
 * points, vectors and planes. Compact objects hold plain arrays of knots and control points, so
 * reversing, transforming and remapping knots write those arrays directly. Trimming and raising
 * the degree go through a kernel copy made by toNQ and come back by fromNQ. The curve overloads of
 * evaluate meet in evaluateCurve, which hides the differences in dimension and object type; the
 * tests for shape mostly look at control points instead. The two root functions work in sequence:
 * evalSplineProjectionDomain looks for an interval with a change of sign, which
 * evalSplineProjectionBrents needs to start.
 */
#include "krNQ/functions.h"

#include <algorithm>
#include <cmath>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/fitting/PrincipalAxes.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/splines/KnotBasis.h"

namespace krNQ {

using krLinear::AffineMatrix;
using krLinear::Line;
using krLinear::Normal;
using krLinear::ParamLine;
using krLinear::Plane;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Range1d;
using krLinear::Vector;

// ---- Evaluation

namespace {

int dimension(const nqCompactSpline& c) { return c.dim; }
int dimension(const nq_spline* c) { return c->dim; }
int dimension(const nq_curve* c) { return c->dim; }

// The two eval overloads give evaluateCurve one call for both kinds of curve. Only a compact
// spline uses the context.
int eval(const nqCompactSpline& c, nqCompactSplineEval* context, double t, double* P, double* D1,
         double* D2) {
  return c.eval(context, t, P, D1, D2);
}
template <class Raw>
int eval(const Raw* c, nqCompactSplineEval*, double t, double* P, double* D1, double* D2) {
  return nq_eval1_2(t, c, P, D1, D2);
}

// The curve's values, which may have any dimension, as points and vectors in space.
template <class Curve>
int evaluateCurve(const Curve& c, nqCompactSplineEval* context, double t, Point& P, Vector* D1,
                  Vector* D2) {
  const int dim = dimension(c);
  if (dim < 1) return -1;
  // Three blocks for position, first and second derivative, each at least 3 wide. For dim 2 they
  // start at 0, 3 and 6, and the third value of each stays 0; for dim 5 they start at 0, 5 and 10,
  // so the kernel has room for values that a point can't hold.
  nqi::Scratch<12> values(3 * std::max(dim, 3));
  double *const d1 = values + std::max(dim, 3), *const d2 = d1 + std::max(dim, 3);
  nq_V_zero(values, 3 * std::max(dim, 3));
  nq_V_copy(&P.x, values, std::min(dim, 3));  // what an empty curve leaves
  // A null pointer tells the evaluator that a derivative isn't wanted. The outputs are set below
  // whatever the status is, so a derivative that wasn't written comes back as 0.
  const int status = eval(c, context, t, values, D1 ? d1 : nullptr, D2 ? d2 : nullptr);
  P.set(values);
  if (D1) D1->set(d1);
  if (D2) D2->set(d2);
  return status;
}

// The null test has to come first, because evaluateCurve reads the dimension through the pointer.
template <class Raw>
int evaluateRaw(const Raw* c, double t, Point& P, Vector* D1, Vector* D2) {
  return c ? evaluateCurve(c, nullptr, t, P, D1, D2) : -1;
}

}  // namespace

int evaluate(const nqCompactSpline& c, double t, Point& P) {
  return evaluateCurve(c, nullptr, t, P, nullptr, nullptr);
}
int evaluate(const nqCompactSpline& c, double t, Point& P, Vector& D1) {
  return evaluateCurve(c, nullptr, t, P, &D1, nullptr);
}
int evaluate(const nqCompactSpline& c, double t, Point& P, Vector& D1, Vector& D2) {
  return evaluateCurve(c, nullptr, t, P, &D1, &D2);
}
int evaluate(const nqCompactSpline& c, nqCompactSplineEval* context, double t, Point& P) {
  return evaluateCurve(c, context, t, P, nullptr, nullptr);
}
int evaluate(const nqCompactSpline& c, nqCompactSplineEval* context, double t, Point& P,
             Vector& D1) {
  return evaluateCurve(c, context, t, P, &D1, nullptr);
}
int evaluate(const nq_spline* c, double t, Point& P) {
  return evaluateRaw(c, t, P, nullptr, nullptr);
}
int evaluate(const nq_spline* c, double t, Point& P, Vector& D1) {
  return evaluateRaw(c, t, P, &D1, nullptr);
}
int evaluate(const nq_spline* c, double t, Point& P, Vector& D1, Vector& D2) {
  return evaluateRaw(c, t, P, &D1, &D2);
}
int evaluate(const nq_curve* c, double t, Point& P) {
  return evaluateRaw(c, t, P, nullptr, nullptr);
}
int evaluate(const nq_curve* c, double t, Point& P, Vector& D1) {
  return evaluateRaw(c, t, P, &D1, nullptr);
}
int evaluate(const nq_curve* c, double t, Point& P, Vector& D1, Vector& D2) {
  return evaluateRaw(c, t, P, &D1, &D2);
}

// The result goes straight into the three coordinates of P without a buffer, hence the strict test
// for dim 3.
int evaluate(const nqCompactSurface& s, double u, double v, Point& P) {
  return s.dim == 3 ? s.eval(u, v, &P.x) : -1;
}
int evaluate(const nqCompactSurface& s, double u, double v, Point& P, Normal& N) {
  double normal[3];
  if (!s.nU || s.dim != 3) return -1;
  const int status = s.evalNormal(u, v, &P.x, normal);
  N.set(normal);
  return status;
}
int evaluate(const nq_surface* s, double u, double v, Point& P) {
  return s && s->dim == 3 ? nq_eval2_0(u, v, s, &P.x) : -1;
}

namespace {

// ob is the object evaluated and s the surface that is checked. They are the same for a surface;
// for a face, ob is the face itself, so that the normal is the face's and not its surface's.
int evaluateNormal(const nq_ob* ob, const nq_surface* s, double u, double v, Point& P, Normal& N) {
  if (!s || !s->first || s->dim != 3) return -1;
  double normal[3];
  const int status = nq_eval2_0normal(u, v, ob, 1, &P.x, normal);
  N.set(normal);
  return status;
}

}  // namespace

int evaluate(const nq_surface* s, double u, double v, Point& P, Normal& N) {
  return evaluateNormal(s, s, u, v, P, N);
}
int evaluate(const nq_face* face, double u, double v, Point& P, Normal& N) {
  return evaluateNormal(face, face ? face->srf : nullptr, u, v, P, N);
}
int evaluate(const nq_face* face, const Point2& uv, Point& P, Normal& N) {
  return evaluate(face, uv.x, uv.y, P, N);
}

int domain(const nqCompactSpline& c, Range1d& t) {
  if (!c.n) return -1;
  c.getDomain(t.min, t.max);
  return 0;
}
int domain(const nqCompactSurface& s, Range1d& u, Range1d& v) {
  if (!s.nU) return -1;
  s.getUDomain(u.min, u.max);
  s.getVDomain(v.min, v.max);
  return 0;
}

namespace {

int curveDomain(const nq_ob* c, Range1d& t) {
  double d[2];
  if (nq_domain(c, d) != 0) return -1;
  t.set(d);
  return 0;
}

}  // namespace

int domain(const nq_spline* c, Range1d& t) { return curveDomain(c, t); }
int domain(const nq_curve* c, Range1d& t) { return curveDomain(c, t); }
int domain(const nq_surface* s, Range1d& u, Range1d& v) {
  double d[4];
  if (nq_domain(s, d) != 0) return -1;
  // The kernel gives the two corners, u0 v0 u1 v1, so each range takes every other value.
  u.set(d[0], d[2]);
  v.set(d[1], d[3]);
  return 0;
}

// ---- Closest points

namespace {

// P supplies three coordinates, so a curve of higher dimension would read past them. The callers
// pass dim 0 for a null curve.
int closest(const nq_ob* c, int dim, const Point& P, double& t) {
  if (!c || dim < 1 || dim > 3) return -1;
  return rma_clspt_crv(c, &P.x, 0, &t);
}

}  // namespace

int closestPoint(const nq_spline* c, const Point& P, double& t) {
  return closest(c, c ? c->dim : 0, P, t);
}
int closestPoint(const nq_spline* c, const Point2& P, double& t) {
  return closestPoint(c, Point(P), t);
}
int closestPoint(const nq_curve* c, const Point& P, double& t) {
  return closest(c, c ? c->dim : 0, P, t);
}
int closestPoint(const nq_curve* c, const Point2& P, double& t) {
  return closestPoint(c, Point(P), t);
}
int closestPoint(const nqCompactSpline& c, const Point& P, double& t) {
  // The temporary handle lives until the whole return expression is done, so the kernel copy
  // outlasts the search.
  return closestPoint(NQSharedHandle<nq_spline>(c.toNQ()).get(), P, t);
}
int closestPoint(const nqCompactSpline& c, const Point2& P, double& t) {
  return closestPoint(c, Point(P), t);
}
int closestPoint(const nq_surface* s, const Point& P, Point2& uv) {
  return rma_clspt_srf(s, &P.x, 0, &uv.x);
}
int closestPoint(const nqCompactSurface& s, const Point& P, Point2& uv) {
  return closestPoint(NQSharedHandle<nq_surface>(s.toNQ()).get(), P, uv);
}

bool newtonIterationSrfProjection(const nqCompactSurface& s, nqCompactSurfaceEval* context,
                                  const double* P, double* uv) {
  if (!s.nU || s.dim != 3) return false;
  // The callbacks below capture nothing and get a single untyped pointer, so the surface and its
  // context travel together in this struct. It sits on the stack and must outlive the call of
  // searchNear.
  struct Surface {
    const nqCompactSurface& s;
    nqCompactSurfaceEval* context;
  } surface{s, context};
  const auto evaluate = [](const void* data, const double* x, double(*S)[3]) {
    const auto& [s, context] = *static_cast<const Surface*>(data);
    s.eval(context, x[0], x[1], S[0], S[1], S[2], S[3], S[4], S[5]);
  };
  const auto inward = [](const void* data, int dir, double x) {
    const nqCompactSurface& s = static_cast<const Surface*>(data)->s;
    return nqi::KnotBasis::inward(dir ? s.knotsV : s.knotsU, dir ? s.nV : s.nU, x, 1);
  };
  // The bounds are knots[0] and knots[n], because the deg knots before and after them lie outside
  // the domain.
  const nqi::Searched searched{{s.knotsU[0], s.knotsV[0]},
                               {s.knotsU[s.nU], s.knotsV[s.nV]},
                               {s.formU > 0, s.formV > 0},
                               evaluate,
                               inward,
                               &surface};
  double d2;
  return nqi::searchNear(searched, P, 50, uv, &d2);
}

// ---- Changes

bool trim(nqCompactSpline& c, double a, double b, bool& changed) {
  changed = false;
  if (!c.n) return false;
  double t0, t1;
  c.getDomain(t0, t1);
  // The request is cut back to the domain first: with domain [0, 10], a = -2 and b = 4 give [0,
  // 4].
  const double from = std::max(a, t0), to = std::min(b, t1);
  // Written as a negation so that NaN is refused along with reversed and too short intervals.
  if (!(to - from >= NQ_tol_knot)) return false;
  if (from - t0 <= NQ_tol_knot && t1 - to <= NQ_tol_knot) return true;
  // The handles release both kernel splines on every way out, and c is overwritten only once the
  // cut has succeeded.
  const NQSharedHandle<nq_spline> whole(c.toNQ()), part(nq_bs_trim(from, to, whole.get()));
  if (!part) return false;
  nq_set_form_bs(part.get());
  c.fromNQ(part.get());
  return changed = true;
}
bool trim(nqCompactSpline& c, double a, double b) {
  bool changed;
  return trim(c, a, b, changed);
}

void reverse(nqCompactSpline& c) {
  if (!c.n) return;
  // knots points at the start of the domain, so the array runs from -deg to n + deg. Reversing
  // alone would leave the knots descending; negating them as well restores the order. With degree
  // 1, 0 0 1 3 3 becomes 3 3 1 0 0 and then -3 -3 -1 0 0.
  std::reverse(c.knots - c.deg, c.knots + c.n + c.deg + 1);
  for (int i = -c.deg; i <= c.n + c.deg; ++i) c.knots[i] = -c.knots[i];
  // Swaps cvSize values, not dim, so that whatever is stored behind the coordinates moves with its
  // point.
  for (int i = 0, j = c.getNumCVs() - 1; i < j; ++i, --j)
    nq_V_swap(c.cvs + size_t(i) * c.cvSize, c.cvs + size_t(j) * c.cvSize, c.cvSize);
}

namespace {

void mapKnots(double* knots, int n, int deg, double a, double b) {
  const double t0 = knots[0], t1 = knots[n];
  // An empty or NaN target changes nothing, and a domain without width would divide by zero.
  if (!(a < b) || !(t0 < t1)) return;
  for (int i = -deg; i <= n + deg; ++i) {
    const double f = (knots[i] - t0) / (t1 - t0);
    // At f = 1, a + (b - a) can miss b by rounding, so b is taken as it is; f = 0 gives a exactly.
    // Repeated end knots therefore stay equal. Knots outside the domain have f below 0 or above 1
    // and keep their proportions: mapping [2, 6] to [0, 1] takes 3 to 0.25 and 8 to 1.5.
    knots[i] = f == 1 ? b : a + f * (b - a);
  }
}

}  // namespace

void reparameterise(nqCompactSpline& c, double a, double b) {
  if (c.n) mapKnots(c.knots, c.n, c.deg, a, b);
}
// The directions are independent: a range that mapKnots refuses in u doesn't keep v from being
// mapped.
void reparameterise(nqCompactSurface& s, double u0, double u1, double v0, double v1) {
  if (!s.nU) return;
  mapKnots(s.knotsU, s.nU, s.degU, u0, u1);
  mapKnots(s.knotsV, s.nV, s.degV, v0, v1);
}

void raiseDegree(nqCompactSpline& c, int deg) {
  if (deg <= c.deg) return;
  const NQSharedHandle<nq_spline> s(c.toNQ());
  // The degree is raised on the copy, so a failure leaves c as it was.
  if (s && nq_set_deg_bs(s.get(), deg) == 0) c.fromNQ(s.get());
}
void raiseDegree(nqCompactSurface& surface, int degU, int degV) {
  if (degU <= surface.degU && degV <= surface.degV) return;
  const NQSharedHandle<nq_surface> s(surface.toNQ());
  if (!s) return;
  // Each call raises the degree by one, so going from 2 to 4 takes two. A call that fails ends the
  // loop, which could otherwise run forever.
  while (s->degu < degU && nq_srf_deg_up_u(s.get()) == 0) {
  }
  while (s->degv < degV && nq_srf_deg_up_v(s.get()) == 0) {
  }
  surface.fromNQ(s.get());
}

namespace {

// Only the first min(dim, 3) values are written back: a plane curve loses the z that the matrix
// gives it, and values behind the coordinates stay untouched.
void transformPoint(double* P, int dim, const AffineMatrix& m) {
  Point p;
  nq_V_copy(P, &p.x, std::min(dim, 3));
  p = p * m;
  nq_V_copy(&p.x, P, std::min(dim, 3));
}

}  // namespace

void transform(nqCompactSpline& c, const AffineMatrix& m) {
  for (int i = 0; i < c.getNumCVs(); ++i) transformPoint(c.cvs + size_t(i) * c.cvSize, c.dim, m);
}
void transform(nqCompactSurface& s, const AffineMatrix& m) {
  // Takes the control points as one unbroken run of cvSize steps, since their order doesn't matter
  // here.
  const size_t count = size_t(s.getNumUCVs()) * s.getNumVCVs();
  for (size_t i = 0; i < count; ++i) transformPoint(s.cvs + i * s.cvSize, s.dim, m);
}
void transform(const AffineMatrix& m, nq_spline* c) {
  // Points multiply the matrix from the left, so columns[i] collects m(0, i) to m(3, i), the
  // factors that make up coordinate i.
  double columns[3][4];
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 4; ++j) columns[i][j] = m(j, i);
  nq_transform(c, columns);
}

NQSharedHandle<nq_spline> copySpline(const NQSharedHandle<nq_spline>& c) {
  return nq_copy(c.get());
}
NQSharedHandle<nq_spline> copySpline(const NQSharedHandle<nq_spline>& c, const AffineMatrix& m) {
  // Other holders may share the original, so the matrix is applied to the copy.
  NQSharedHandle<nq_spline> copy = copySpline(c);
  transform(m, copy.get());
  return copy;
}

bool adjustSrfEdgeAlmostPoles(nqCompactSurface& s, double tol) {
  bool changed = false;
  std::vector<double> mean(std::max(s.dim, 0));
  // Works on one row of control points, given by its first point, their number and the distance
  // between them. All points are checked before one is moved. With tol 0.01, two points at 0 and
  // 0.002 both move to 0.001. Only dim values are averaged and copied, so nothing behind the
  // coordinates changes.
  const auto collapse = [&](double* row, int count, int stride) {
    std::fill(mean.begin(), mean.end(), 0.0);
    for (int i = 0; i < count; ++i)
      nq_V_peq(1.0 / count, row + ptrdiff_t(i) * stride, mean.data(), s.dim);
    double farthest = 0;
    for (int i = 0; i < count; ++i) {
      const double d = nq_v_dist(row + ptrdiff_t(i) * stride, mean.data(), s.dim);
      if (!(d <= tol)) return;
      farthest = std::max(farthest, d);
    }
    // Differences of the size of rounding don't count, so a second call on the same edge reports
    // no change.
    if (farthest <= NQ_tol_mach * nq_v_len(mean.data(), s.dim)) return;  // it is one already
    for (int i = 0; i < count; ++i) nq_V_copy(mean.data(), row + ptrdiff_t(i) * stride, s.dim);
    changed = true;
  };
  if (!s.nU) return false;
  const int nu = s.getNumUCVs(), nv = s.getNumVCVs();
  // The first and last rows along v come first, then those along u. Neighbouring edges share a
  // corner, so the later ones see corners that the earlier ones may have moved.
  collapse(s.cvs, nv, s.strideV);
  collapse(s.cvs + ptrdiff_t(nu - 1) * s.strideU, nv, s.strideV);
  collapse(s.cvs, nu, s.strideU);
  collapse(s.cvs + ptrdiff_t(nv - 1) * s.strideV, nu, s.strideU);
  if (changed) s.modified();
  return changed;
}

// ---- Shapes

namespace {

// Pads missing coordinates with 0, because principalAxes gets one flat list of triples.
void addPoint(std::vector<double>& points, const double* P, int dim) {
  double in[3] = {};
  nq_V_copy(P, in, std::min(dim, 3));
  points.insert(points.end(), in, in + 3);
}

}  // namespace

int isPlanar(const nq_spline* c, Plane& plane, double tol) {
  if (!c || !c->first) return 0;
  std::vector<double> points;
  const nq_cnd* node = c->first;
  // A spline has n + deg control points. With positive weights the curve stays within their convex
  // hull, so points close to a plane or line keep the curve close to it too.
  for (int i = 0; i < c->n + c->deg && node; ++i, node = node->next)
    addPoint(points, node->crd, c->dim);
  const nqi::PrincipalAxes s = nqi::principalAxes(points);
  // The reaches are used from largest to smallest. With tol 0.01, reaches of 5, 2 and 0.001 give
  // 2, and 5, 0.001 and 0 give 1.
  if (!(s.reach[0] > tol)) return 0;
  plane.point.set(s.middle);
  if (s.reach[1] <= tol) {
    plane.normal.set(s.axes[0]);
    const double* last = &points[points.size() - 3];
    // A principal axis has no preferred sign, so it is turned to run from the first control point
    // to the last.
    if (nq_v_difdot(last, points.data(), s.axes[0], 3) < 0) plane.normal = -plane.normal;
    return 1;
  }
  // The plane is filled for result 3 as well, with the axis of least spread as its normal.
  plane.normal.set(s.axes[2]);
  return s.reach[2] <= tol ? 2 : 3;
}

bool isPlanar(const nq_face* face, Plane& plane, double tol) {
  const nq_surface* s = face ? face->srf : nullptr;
  if (!s || !s->first || s->dim != 3) return false;
  std::vector<double> points;
  // Covers the control points of the whole surface, not just the part within the face, so a flat
  // face on a curved surface isn't found planar.
  for (const nq_snd* row = s->first; row; row = row->nu)
    for (const nq_snd* node = row; node; node = node->nv) addPoint(points, node->crd, 3);
  const nqi::PrincipalAxes spread = nqi::principalAxes(points);
  double d[4];
  nq_domain(s, d);
  // Evaluated in the middle of the domain only to learn which side the face's normal points to.
  // The point and normal stored here are replaced below by the fitted ones, with the sign kept.
  evaluate(face, 0.5 * (d[0] + d[2]), 0.5 * (d[1] + d[3]), plane.point, plane.normal);
  const bool flipped = nq_v_dot(&plane.normal.x, spread.axes[2], 3) < 0;
  plane.normal.set(spread.axes[2]);
  if (flipped) plane.normal = -plane.normal;
  plane.point.set(spread.middle);
  return spread.reach[2] <= tol;
}

bool isStraight(const nqCompactSpline& c, ParamLine& line) {
  Point ends[2];
  if (!c.n) return false;
  evaluateEndPoints(c, ends[0], ends[1]);
  const Vector along = ends[1] - ends[0];
  // A closed curve has no direction from end to end and would divide by zero below.
  if (!(along.length() > NQ_tol_dist)) return false;
  for (int i = 0; i < c.getNumCVs(); ++i) {
    Point P;
    nq_V_copy(c.cvs + size_t(i) * c.cvSize, &P.x, std::min(c.dim, 3));
    const double t = (P - ends[0]) * along / along.length2();
    // Without the clamp, a curve that runs past its end and comes back would pass. With ends at x
    // = 0 and 10, a control point at x = 12 has its foot at 10, lies 2 away and fails.
    const Point foot = ends[0] + along * std::clamp(t, 0.0, 1.0);
    if (!((P - foot).length() <= NQ_tol_dist)) return false;
  }
  line = ParamLine(ends[0], ends[1]);
  return true;
}

// Compares with the first control point, so two others may differ by up to twice tol: 5, 5.008 and
// 4.993 pass with tol 0.01.
bool isSplineISO(const nqCompactSpline& c, int coordinate, double tol) {
  if (!c.n || coordinate < 0 || coordinate >= c.dim) return false;
  for (int i = 1; i < c.getNumCVs(); ++i)
    if (!(std::abs(c.cvs[size_t(i) * c.cvSize + coordinate] - c.cvs[coordinate]) <= tol))
      return false;
  return true;
}

int isSplineMonotonic(const nqCompactSpline& c, int coordinate) {
  if (!c.n || coordinate < 0 || coordinate >= c.dim) return 0;
  bool rises = false, falls = false;
  for (int i = 1; i < c.getNumCVs(); ++i) {
    const double* x = c.cvs + size_t(i) * c.cvSize + coordinate;
    // x[-cvSize] is the same coordinate of the previous control point. There is no tolerance: 1 2
    // 2 5 rises, while 1 3 2 sets both flags and gives 0, as a constant row does with neither.
    rises |= *x > x[-c.cvSize];
    falls |= *x < x[-c.cvSize];
  }
  return int(rises) - int(falls);
}

// Tests deg equal knots at each end, for degree 3 those at -2, -1 and 0. The outermost knots, at
// -deg and n + deg, aren't looked at.
bool hasMultipleEndKnots(const nqCompactSpline& c) {
  return c.n && c.knots[0] - c.knots[1 - c.deg] <= NQ_tol_knot &&
         c.knots[c.n + c.deg - 1] - c.knots[c.n] <= NQ_tol_knot;
}

int numNonTrivialSpans(const nqCompactSpline& c) {
  int spans = 0;
  for (int i = 0; i < c.n; ++i) spans += c.knots[i + 1] - c.knots[i] > NQ_tol_knot;
  return spans;
}
int numNonTrivialSpans(const nq_spline* c) { return nq_n_sp_in_bs(c); }

void evaluateEndPoints(const nqCompactSpline& c, Point& P0, Point& P1) {
  Vector T0, T1;
  evaluateEndPoints(c, P0, T0, P1, T1);
}
void evaluateEndPoints(const nqCompactSpline& c, Point& P0, Vector& T0, Point& P1, Vector& T1) {
  // For an empty curve the outputs stay as the caller left them. The tangents are plain first
  // derivatives, not unit vectors.
  if (!c.n) return;
  double t0, t1;
  c.getDomain(t0, t1);
  evaluate(c, t0, P0, T0);
  evaluate(c, t1, P1, T1);
}

void get_knot_array(const double* knots, int count, kr::vector<double>& values) {
  values.clear();
  for (int i = 0; i < count; ++i) values.append(knots[i]);
}
void get_knot_mult_array(const double* knots, int count, kr::vector<int>& mults,
                         kr::vector<double>& values) {
  mults.clear();
  values.clear();
  for (int i = 0; i < count; ++i) {
    // Compares with the first knot of the group, not the one before, so a chain of tiny steps
    // can't merge into one value. 0 0 0 1 2 2 gives values 0 1 2 and counts 3 1 2.
    if (i && knots[i] - values.back() <= NQ_tol_knot) {
      ++mults.back();
      continue;
    }
    values.append(knots[i]);
    mults.append(1);
  }
}
void getKnotMults(const nqCompactSpline& c, kr::vector<double>& values, kr::vector<int>& mults) {
  // Only knots 0 to n are counted, without the deg extra ones at each end. A clamped cubic with
  // one span, 0 0 0 0 1 1 1 1, gives 0 and 1 once each.
  get_knot_mult_array(c.knots, c.n ? c.n + 1 : 0, mults, values);
}

bool findApproximateSurfaceUVLength(const nqCompactSurface& s, double& lu, double& lv) {
  lu = lv = -1;
  if (!s.nU) return false;
  // Adds up the distances between neighbouring control points in each row and divides by the
  // number of rows. stride steps along a row, across leads to the next one.
  const auto mean = [&](int count, int stride, int rows, int across) {
    double sum = 0;
    for (int j = 0; j < rows; ++j) {
      const double* P = s.cvs + ptrdiff_t(j) * across;
      for (int i = 1; i < count; ++i, P += stride) sum += nq_v_dist(P, P + stride, s.dim);
    }
    return sum / rows;
  };
  lu = mean(s.getNumUCVs(), s.strideU, s.getNumVCVs(), s.strideV);
  lv = mean(s.getNumVCVs(), s.strideV, s.getNumUCVs(), s.strideU);
  return true;
}
void findGoodSurfaceUVParamScale(const nqCompactSurface& s, double& su, double& sv) {
  double lu, lv, u0, u1, v0, v1;
  findApproximateSurfaceUVLength(s, lu, lv);
  s.getUDomain(u0, u1);
  s.getVDomain(v0, v1);
  // A mean length of 20 over a domain of [0, 4] gives 5. The test of the domain's width prevents a
  // division by zero.
  su = lu > 0 && u1 > u0 ? lu / (u1 - u0) : 1;
  sv = lv > 0 && v1 > v0 ? lv / (v1 - v0) : 1;
}

// ---- Roots

void evalSplineProjectionDomain(nqCompactSplineProjectEvaluator& f, double& a, double& b) {
  double fa = f.eval(a), fb = f.eval(b);
  // Each round adds the present width at one end, evaluating only there. For t - 10 on [1, 2], b
  // moves to 3, 5, 9 and 17, where the sign differs. After 50 rounds the interval may still lack a
  // root, which evalSplineProjectionBrents then reports by its status.
  for (int i = 0; i < 50 && fa * fb > 0; ++i) {
    const double width = b - a;  // the end nearer to a root moves
    if (std::abs(fa) < std::abs(fb))
      fa = f.eval(a -= width);
    else
      fb = f.eval(b += width);
  }
}

double evalSplineProjectionBrents(nqCompactSplineProjectEvaluator& f, double a, double b,
                                  double tol, int& status) {
  double fa = f.eval(a), fb = f.eval(b);
  status = 0;
  // The negation also sends NaN here, while a root exactly at an end passes.
  if (!(fa * fb <= 0)) {
    status = 1;
    return std::abs(fa) < std::abs(fb) ? a : b;
  }
  // b is the best place so far, the root lies between b and c, a is the place before b.
  double c = a, fc = fa, step = b - a, before = step;
  for (int i = 0; i < 200; ++i) {
    // If b and c have the same sign, the root lies between b and the place before it, so a takes
    // the role of c and the step history starts afresh.
    if ((fb > 0) == (fc > 0)) c = a, fc = fa, before = step = b - a;
    // Keeps the smaller value at b. Afterwards a equals c, which makes the next interpolation a
    // secant.
    if (std::abs(fc) < std::abs(fb)) a = b, b = c, c = a, fa = fb, fb = fc, fc = fa;
    // The first term is about the rounding of b itself, so the search still ends when tol is 0 or
    // negative. half leads from b to the middle of the interval.
    const double least = 2.3e-16 * std::abs(b) + 0.5 * std::max(tol, 0.0), half = 0.5 * (c - b);
    if (std::abs(half) <= least || fb == 0) return b;
    if (std::abs(before) >= least && std::abs(fa) > std::abs(fb)) {
      // Through the last places: a secant, or a parabola over the function's values.
      const double s = fb / fa;
      double p = 2 * half * s, q = 1 - s;
      // Three different places allow inverse quadratic interpolation; with a equal to c only the
      // secant is possible.
      if (a != c) {
        const double r = fb / fc, t = fa / fc;
        p = s * (2 * half * t * (t - r) - (b - a) * (r - 1));
        q = (t - 1) * (r - 1) * (s - 1);
      }
      // So far p / q is the step with the wrong sign. Making p positive and moving the opposite
      // sign to q corrects it. With a = c = 0, fa = -3, b = 4 and fb = 1, p and q are both 4/3; q
      // turns negative, the step is -1 and b becomes 3.
      if (p > 0) q = -q;
      p = std::abs(p);
      // The step is taken only if it ends within about three quarters of the way from b to c and
      // is less than half the step before last. Otherwise the interval is halved, which keeps a
      // badly shaped function from stalling the search.
      if (2 * p < std::min(3 * half * q - std::abs(least * q), std::abs(before * q)))
        before = step, step = p / q;
      else
        before = step = half;
    } else {
      before = step = half;
    }
    a = b, fa = fb;
    // Moves by at least the tolerance and towards c, so that tiny steps can't creep along one side
    // of the root.
    b += std::abs(step) > least ? step : std::copysign(least, half);
    fb = f.eval(b);
  }
  return b;
}

}  // namespace krNQ
