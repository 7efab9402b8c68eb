#pragma once

#include <span>
#include <vector>

#include "nq/nq_records.h"

// The kernel's private work form of a spline: plain arrays. A public function that changes more
// than single values reads its spline with load(), works on the arrays and writes them back:
//
//   nqi::SplineArrays s = nqi::load(spline);
//   nqi::elevate(s, 5);
//   nqi::store(spline, s);        // or: return nqi::make(s);
//
// Rational points are homogeneous here (multiplied by their weight), so every function below is
// linear in the points and serves surfaces as well: nqi::SurfaceArrays::along (SurfaceArrays.h)
// gives a net as one spline whose points are whole rows.
//
// Beside it: Ring.h for anything linked by next and prev, Allocation.h for records and scratch
// arrays, BasisFunctions.h for basis functions, nq/TestShapes.h for tests. A record that gets a
// kind of its own joins the switches in nq/Objects.cpp (create, delete, copy) and nq/Boxes.cpp.

namespace nqi {

struct SplineArrays {
  int dim = 0, deg = 0, n = 0, rat = 0, form = 0;
  std::vector<double> t;  // n + 2 deg - 1 knots; the domain starts at t[deg - 1]
  std::vector<double> P;  // n + deg points of dim (+ 1) values

  int stride() const { return dim + rat; }
  int points() const { return n + deg; }
  // Knot i of -(deg - 1) ... n + deg - 1; 0 is the domain's start, n its end.
  double knot(int i) const { return t[i + deg - 1]; }
  double& knot(int i) { return t[i + deg - 1]; }
  double* point(int i) { return P.data() + size_t(i) * stride(); }
  const double* point(int i) const { return P.data() + size_t(i) * stride(); }
  double start() const { return knot(0); }
  double end() const { return knot(n); }
};

// A distinct knot and how often it occurs.
struct KnotRun {
  double t;
  int mult;
};

// ---- To and from records

SplineArrays load(const nq_spline* s);
// Replaces all contents but links and tag. Equal knots share one cell.
void store(nq_spline* s, const SplineArrays& b);
nq_spline* make(const SplineArrays& b);  // new, a ring of one
// Like load() and store(), but with weights as one coordinate more, for changes that keep every
// point as it is: dim, rat and tag of the record stay, and so do the points, bit for bit.
SplineArrays loadRaw(const nq_spline* s);
void storeRaw(nq_spline* s, const SplineArrays& b);
// Writes points and knots of a spline with the same layout through its nodes, which stay.
void write(nq_spline* s, const SplineArrays& b);
// One point from its stored to its homogeneous form and back.
void lift(const double* crd, int dim, int rat, double* out);
void lower(const double* in, int dim, int rat, double* crd);

// ---- Looking

// The non-empty span that holds t, the one behind it at a knot (side 1) or before it (side -1);
// outside the domain the nearest one, -1 when all are empty.
int span(const SplineArrays& b, double t, int side = 1);
// Homogeneous point and k derivatives, (k + 1) stride() values. t may lie outside.
void eval(const SplineArrays& b, double t, int side, int k, double* out);
// Turns homogeneous derivatives of dim + 1 values into those of the point: k + 1 rows of dim.
void dehomogenise(int dim, int k, const double* in, double* out);
// Distinct knots of the domain, ends included with all their copies.
std::vector<KnotRun> knotRuns(const SplineArrays& b, double eps = NQ_tol_knot);
bool clamped(const SplineArrays& b, bool atEnd);
// 0 open, 1 closed, 2 periodic, -1 without a span. A row of several points, as in a surface's net,
// is compared point by point; each has `dim` coordinates and, with `rat`, a weight.
int classify(const SplineArrays& b, int dim, int rat, double epsk, double eps);

// ---- Same shape, other layout

// The curve b over other knots (n + 2 deg - 1 of them). The new knots must have every break of the
// curve inside the new domain, so this inserts, clamps, cuts, extends and drops superfluous knots.
// Points whose knots stay are copied exactly.
SplineArrays reknot(const SplineArrays& b, int n, std::vector<double> t);
// Clamped knot vector of the given distinct knots, the ends deg times.
std::vector<double> clampedKnots(int deg, std::span<const KnotRun> runs);
SplineArrays reknot(const SplineArrays& b, std::span<const KnotRun> runs);
// Raises the multiplicity at t to at least mult (at most deg). Returns the copies added; `at`
// receives their place in b.t. Periodic splines stay periodic.
int insert(SplineArrays& b, double t, int mult, double eps = NQ_tol_knot, int* at = nullptr);
void clamp(SplineArrays& b, bool start = true, bool end = true);
// A closed curve becomes periodic (form 2), its start an inner knot of multiplicity `seam`. The
// curve must be smooth enough there.
void wrap(SplineArrays& b, int seam);
// The part [t0, t1], clamped, or a continuation of the end spans where it is longer than b.
SplineArrays part(const SplineArrays& b, double t0, double t1);
// Moves an end knot to t; the end polynomial goes on to there and the layout stays. False when t
// passes the next knot.
bool moveEnd(SplineArrays& b, double t, bool atEnd);
void bezier(SplineArrays& b);  // clamped, every inner knot with multiplicity deg
void elevate(SplineArrays& b, int deg);
void makeRational(SplineArrays& b);

void reverse(SplineArrays& b);                      // [a, b] becomes [-b, -a]
void mapTo(SplineArrays& b, double t0, double t1);  // linear; the ends are exact
void shift(SplineArrays& b, double by);
// b behind a: shifted there, degrees and weights made alike, joint with multiplicity deg at the
// middle of both ends. Dimensions must be equal.
void join(SplineArrays& a, SplineArrays b);
// Same degree, weights and knots; b is mapped onto a's interval, both are clamped. Knots nearer
// than eps count as one and take a's value.
void makeCompatible(SplineArrays& a, SplineArrays& b, double eps = NQ_tol_knot);

}  // namespace nqi
