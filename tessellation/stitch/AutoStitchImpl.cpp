/*
 * Measures how much of an edge a match covers, and how large an object is.
 */
#include "tessellation/stitch/AutoStitchImpl.h"

#include "nq/nq_vector.h"

namespace krTess {
namespace {

// A shortfall below the tolerance counts as full cover: with 0.01, a length of 0.995 out of 1
// gives 1, while 0.5 gives 0.5.
double cover(double length, double whole, double tolerance) {
  return length > whole || whole - length < tolerance ? 1 : length / whole;
}

}  // namespace

double AutoStitchProjection::firstFraction() const {
  return cover(length, first->length, distanceTolerance);
}

double AutoStitchProjection::secondFraction() const {
  return cover(length, second->length, distanceTolerance);
}

double boxDiagonal(const nq_ob* object) {
  const nq_mmbox* box = nq_box(object);
  return box ? nq_v_dist(box->min, box->max, 3) : 0;
}

}  // namespace krTess
