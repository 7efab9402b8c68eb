#pragma once

#include <functional>

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "nq/TestShapes.h"

// Small shapes for the tests of the fillet engine.

namespace msf::test {

using shapes::Curve;
using shapes::Spline;
using shapes::Surface;

inline OwnedHeader newHeader(int rail_mode = kFreeRails, int xsectType = 0) {
  return OwnedHeader(zs_msf_header_bld(rail_mode, 1e-3, 0.5 * kDegree, xsectType, nullptr, 0));
}

// The point origin + u U + v V for u and v from -size to size.
inline Surface plane(Vector origin = {}, Vector U = {1, 0, 0}, Vector V = {0, 1, 0},
                     double size = 100) {
  const Vector corner = origin - size * (U + V);
  Surface s(
      nq_srf_pln(Triple(corner), Triple(corner + 2 * size * U), Triple(corner + 2 * size * V)));
  nq_srf_chv_lnu(s, -size, size);
  nq_srf_chv_lnv(s, -size, size);
  return s;
}

// One bicubic span over [0, 1] x [0, 1], about 30 by 30, curved and twisted unevenly.
inline Surface hill() {
  Surface s(nq_bld_srf(3, 1, 1, 3, 3, 0));
  int i = 0;
  for (nq_snd* row = s->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j)
      store({10.0 * i + j * j, 10.0 * j + i * (3 - i) * 2, 6 * std::sin(1.1 * i + 0.7 * i * j + j)},
            node->crd);
  }
  return s;
}

// Over [0, its length].
inline nq_curve* uvLine(double u0, double v0, double u1, double v1) {
  const double a[] = {u0, v0}, b[] = {u1, v1};
  return nq_crv_line_2pt(a, b, 2);
}

inline Vector curvePoint(const nq_ob* curve, double t) {
  double P[3] = {};
  EXPECT_EQ(nq_eval1_0(t, curve, P), 0);
  return Vector(P);
}

inline double distanceTo(const nq_surface* s, const Vector& P) {
  double uv[2] = {};
  EXPECT_EQ(rma_clspt_srf(s, Triple(P), 0, uv), 0);
  return distance(evalSurface(s, uv, 0)->P, P);
}

inline testing::AssertionResult near(const Vector& a, const Vector& b, double tol = 1e-9) {
  if (distance(a, b) <= tol) return testing::AssertionSuccess();
  return testing::AssertionFailure()
         << a.x << " " << a.y << " " << a.z << " is not " << b.x << " " << b.y << " " << b.z;
}

}  // namespace msf::test
