#pragma once

#include "nq/nq_records.h"

// The wrap-around line of pedestrian protection. A points forwards and B up; they must be unit
// vectors at right angles. In `intervals` + 1 planes of A and B, from -halfWidth to halfWidth about
// the base point, a tape of the given length rises from the base's level to the foremost point of
// the objects (surfaces or faces) and is laid taut over them; the point of their section nearest to
// its end counts. Planes without a section, or whose tape is too short or too long for it, are
// skipped.
//
// *result, the caller's, holds the polyline through these points. *smallest is the least by which a
// point lies ahead of the first reference curve in its plane, or of the origin when `references` is
// null; planes that no reference crosses are skipped too.
// 1 when that is not negative, else 0. -1 and no result for unusable input or fewer than two
// points.
int zs_pedestrian_impact_curve(int count, const nq_ob* const* objects, const double* A,
                               const double* basePt, const double* B, double length,
                               double halfWidth, int intervals, const nq_crvl* references,
                               double tol, nq_crvl** result, double* smallest);
