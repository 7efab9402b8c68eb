/*
 * Judges, compares and stores pull directions. In each of these a law outranks the vector.
 */
#include "modeldefn/fillet/wall/Pull.h"

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Settings.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

bool staysAbove(const nq_spline* function, double bound) {
  for (const nq_cnd* node = function->first; node; node = node->next)
    if (!(node->crd[0] > bound)) return false;
  return true;
}

// Whether the pull is nowhere 0: told by the control values of its squared length, which bound that
// from below.
bool zs_msf_bs_q_nonzero(const nq_spline* law) {
  const krNQ::OwnedSpline square(nq_bs_dot_bs(law, law));
  if (!square) return false;
  if (staysAbove(square, NQ_tol_dist2)) return true;
  // One refinement before giving up, as the control values can lie well below the function. A law
  // from (2, 0, 1) to (-1, 0, 1) has the values 5, -1, 2 though its square never falls under 1;
  // halved, they are 5, 2, 1.25, 0.5, 2. The middles are gathered first because adding knots
  // changes the list being walked.
  std::vector<double> middles;
  for (const nq_cnd* node = square->first; node != square->end; node = node->next)
    if (node->kn != node->next->kn) middles.push_back((*node->kn + *node->next->kn) / 2);
  for (double t : middles) nq_bs_add_knot(t, 1, square, NQ_tol_knot);
  nq_bs_Bez_spans(square);
  return staysAbove(square, NQ_tol_dist2);
}

}  // namespace

bool isUsable(const Pull& pull) {
  if (pull.law) return pull.law->dim == 3 && zs_msf_bs_q_nonzero(pull.law);
  const double length = pull.vec ? Vector(pull.vec).length() : 0;
  return length > NQ_tol_mach10 && std::isfinite(length);
}

bool zs_msf_pull_q_same(const Pull& a, const Pull& b) {
  // A law never equals a constant vector. Vectors are compared by direction, so length does not
  // matter but sense does.
  if (a.law || b.law) return a.law && b.law && nq_q_bs_same(a.law, b.law, NQ_tol_mach10) == 1;
  return a.vec && b.vec && distance(unit(Vector(a.vec)), unit(Vector(b.vec))) < 0.1 * kDegree;
}

void storePull(const Pull& pull, double* vec, nq_spline*& law) {
  store(pull.vec ? unit(Vector(pull.vec)) : Vector(), vec);
  replaceLaw(law, pull.law);
}

}  // namespace msf
