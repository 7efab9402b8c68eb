#pragma once

#include <array>
#include <optional>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// Laws: values that change along a rail. A law is a spline whose whole domain stands for the
// rail's, and it goes on straight beyond its ends.

// The radius (or chord) at u and its derivative by u; -1 when the law cannot be evaluated.
int zs_msf_get_r(const zs_msf_header* header, double u, double* r, double* dr);

// The unit direction at u of the rail u0 to u1, from the law or else the constant `vec`: 1. Zero
// and -1 when there is none, zero and 0 unless `on`.
int zs_msf_eval_pullVec(int on, double u, double u0, double u1, const double* vec,
                        const nq_spline* law, double* out);

// A new law through n values v at rising t, level at each; only two samples at the ends of an
// open rail give a straight one. When `closed`, it ends as it starts. -1 and null on failure.
int zs_msf_bld_bs_fun(int closed, int n, const double* t, const double* v, nq_spline** law);

namespace msf {

Interval railDomain(const zs_msf_header* header);  // of the rail that drives it; else 0 to 1

// Of a law with one coordinate, x counts. The slope is by u; on an empty rail it is 0.
struct LawValue {
  Vector value, slope;
};
std::optional<LawValue> evalLaw(const nq_spline* law, double u, Interval rail);

std::array<double, 11> samplesOf(const nq_spline* law);  // its values in ten even steps

// The first coordinate of the law at u; `constant` without a law that can be evaluated.
double lawOr(double constant, const nq_spline* law, double u, Interval rail);

}  // namespace msf
