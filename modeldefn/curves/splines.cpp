/*
 * Builds, joins, clamps, classifies and rotates compact splines, and holds a planarity test and a
 * dump helper. A spline has n spans and n + deg control points, and its form is 0 for open, 1 for
 * closed and 2 for periodic. Work that needs the kernel is done on a converted copy, and the
 * result is converted back. Rotation is built on joining: it trims two parts and chains them in
 * swapped order.
 */
#include "modeldefn/curves/splines.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modelbase/entity/dump_file.h"
#include "modeldefn/curves/knots.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krNQ::nqCompactSpline;

namespace {

Point controlPoint(const nqCompactSpline& spline, int i) {
  Point p;
  // cvSize is the step from one control point to the next, while at most three coordinates are
  // copied.
  std::copy_n(spline.cvs + size_t(i) * spline.cvSize, std::min(spline.dim, 3), &p.x);
  return p;
}

// The knots and control points at the end repeat those at the start.
bool isPeriodic(const nqCompactSpline& spline) {
  const int n = spline.n, degree = spline.deg;
  if (!are_knots_periodic(spline.knots, degree, n)) return false;

  Point low, high;
  spline.getBoundingBox(&low.x, &high.x);
  // The tolerance grows with the size of the spline: a box diagonal of 100 gives 1e-4, and below a
  // diagonal of 1e-4 the floor of 1e-10 takes over.
  const double tolerance = std::max(1e-6 * distance(low, high), 1e-10);  // digits lost in files
  for (int i = 0; i < degree; ++i)
    if (!equivalent(controlPoint(spline, i), controlPoint(spline, n + i), tolerance)) return false;
  return true;
}

}  // namespace

void linear_interpolate(nqCompactSpline& spline, const kr::vector<Point>& points, int dim) {
  spline.initialize(points.size() - 1, 1, 0, dim, false);
  create_knot_array(full_knot_vector(spline.knots, 1, spline.n), QuasiUniformKnots, 1);
  for (int i = 0; i < spline.getNumCVs(); ++i)
    std::copy_n(&points[i].x, std::min(dim, 3), spline.cvs + size_t(i) * dim);
}

nqCompactSpline join_splines(std::span<const nqCompactSpline> pieces) {
  if (pieces.empty()) return {};
  // A single piece comes back as it is, with its end knots and form untouched.
  if (pieces.size() == 1) return pieces.front();
  const int dim = std::ranges::max_element(pieces, {}, &nqCompactSpline::dim)->dim;
  const krNQ::OwnedCurve chain(nq_bld_crv(dim));
  Point end;
  for (const nqCompactSpline& piece : pieces) {
    nq_spline* spline = piece.toNQ();
    if (!spline) return {};
    // Pieces of lower dimension are raised one step at a time to the highest one, since a chain
    // has a single dimension.
    for (int d = piece.dim; d < dim; ++d) nq_bs_dim_up(spline, 0);
    nq_bs_mek(spline, 0);
    nq_set_form_bs_value(spline, 0);
    // A later piece has its first control point moved onto the end of the piece before, so the
    // earlier piece keeps its shape. This relies on the end knots having been made multiple above,
    // as only then are the outer control points the ends.
    if (chain->first) nq_V_copy(&end.x, spline->first->crd, dim);
    nq_V_copy(nq_cnd_bs_right(spline)->crd, &end.x, dim);
    nq_crv_app_bs(chain.get(), spline);
  }
  return nqCompactSpline(nq_bs_from_bsl(chain->first));
}

void clamp_end_knots(nqCompactSpline& spline) {
  if (krNQ::hasMultipleEndKnots(spline)) return;
  const krNQ::OwnedSpline copy(spline.toNQ());
  if (!copy || nq_bs_mek(copy.get(), 0) != 0) return;
  // A periodic spline drops to closed, because its end knots no longer repeat; open and closed
  // stay as they are.
  nq_set_form_bs_value(copy.get(), std::min(spline.form, 1));
  spline.fromNQ(copy.get());
}

void verify_b_spline_closed(nqCompactSpline& spline, bool) {
  spline.form = 0;
  if (!spline.n) return;
  Point start, end;
  krNQ::evaluateEndPoints(spline, start, end);
  // Periodicity is tested only once the ends meet within 1e-8.
  if (equivalent(start, end, 1e-8)) spline.form = isPeriodic(spline) ? 2 : 1;
}

void rotateStartPointToParam(nqCompactSpline& spline, double t, bool& rotated) {
  rotated = false;
  double start, end;
  spline.getDomain(start, end);
  if (spline.form < 1 || !(start < t && t < end)) return;
  // For a domain of [0, 4] and t = 1 the parts are [1, 4] and [0, 1]. Trimming copies leaves the
  // spline unchanged if either trim fails.
  nqCompactSpline parts[] = {spline, spline};
  if (!krNQ::trim(parts[0], t, end) || !krNQ::trim(parts[1], start, t)) return;
  spline = join_splines(parts);
  rotated = true;
}

int coplanar(const kr::vector<Point>& points, double tolerance) {
  if (points.size() < 2) return -2;
  for (int i = 0; i + 2 < points.size(); ++i) {
    int collinear = 1;
    nq_q_3pt_colin(&points[i].x, &points[i + 1].x, &points[i + 2].x, 3, &collinear);
    if (collinear) continue;
    // The first three consecutive points that are not collinear fix the plane, and all points are
    // then measured against it, so the loop ends here. Two points never get this far and yield -1.
    const krLinear::Plane plane(points[i], points[i + 1], points[i + 2]);
    return std::ranges::none_of(points,
                                [&](const Point& p) { return distance(p, plane) > tolerance; });
  }
  return -1;
}

void dump_kernel_text(dump_file& file, int level,
                      const std::function<void(void (*)(const char*))>& print) {
  // The callback has no argument for them.
  static thread_local dump_file* sFile;
  static thread_local int sLevel;
  sFile = &file;
  sLevel = level;
  // A lambda without captures is needed to convert to a plain function pointer, so it reads the
  // file and level from the statics; being thread_local, they keep dumps on different threads
  // apart.
  print([](const char* text) { sFile->printf("%s  %s\n", sFile->spaces(sLevel), text); });
  file.printf("\n");
}

}  // namespace krModelDefn
