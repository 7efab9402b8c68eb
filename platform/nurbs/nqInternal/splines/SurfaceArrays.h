#pragma once

#include "nqInternal/splines/SplineArrays.h"

namespace nqi {

// A surface as plain arrays, see SplineArrays.h. Direction 0 is u, 1 is v.
struct SurfaceArrays {
  int dim = 0, rat = 0;
  int deg[2] = {}, n[2] = {}, form[2] = {};
  std::vector<double> t[2];
  std::vector<double> P;  // point (i, j) at (i points(1) + j) stride(), homogeneous

  int stride() const { return dim + rat; }
  int points(int dir) const { return n[dir] + deg[dir]; }
  double knot(int dir, int i) const { return t[dir][i + deg[dir] - 1]; }
  double* point(int i, int j) { return P.data() + (size_t(i) * points(1) + j) * stride(); }
  const double* point(int i, int j) const {
    return P.data() + (size_t(i) * points(1) + j) * stride();
  }

  // The net as one spline in a direction. Its points are whole rows across, and it is polynomial,
  // since the rows are homogeneous already.
  SplineArrays along(int dir) const;
  void setAlong(int dir, const SplineArrays& b);  // b may have other knots and degree
};

SurfaceArrays load(const nq_surface* s);
// Replaces all contents but the tag and the pole words.
void store(nq_surface* s, const SurfaceArrays& b);
// Like load() and store(), but with weights as one coordinate more, see SplineArrays.h.
SurfaceArrays loadRaw(const nq_surface* s);
void storeRaw(nq_surface* s, const SurfaceArrays& b);
nq_surface* make(const SurfaceArrays& b);
void write(nq_surface* s,
           const SurfaceArrays& b);  // same layout: points and knots through the nodes
void makeRational(SurfaceArrays& b);

}  // namespace nqi
