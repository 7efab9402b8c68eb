#include "modeldefn/surfalign/curve/EndArms.h"

#include <optional>

#include "modeldefn/surfalign/rows/EndFactors.h"

using namespace surfalign;

namespace {

bool getPoints(const nq_spline* crv, int end, std::initializer_list<double**> points) {
  if (!crv || !crv->first || pointCount(crv) < std::max(int(points.size()), 2)) return false;
  const nq_cnd* node = end ? nq_cnd_bs_right(crv) : crv->first;
  for (double** point : points) {
    *point = node->crd;
    node = end ? node->prev : node->next;
  }
  return true;
}

// The column at an end, with the points up to a depth of 1 or 2.
std::optional<Column> endColumn(const nq_spline* crv, int end, int depth) {
  double *P0, *P1, *P2;
  if (!(depth == 1 ? getPoints(crv, end, {&P0, &P1}) : getPoints(crv, end, {&P0, &P1, &P2})) ||
      crv->dim < 3)
    return std::nullopt;
  return Column{{Vec(P0), Vec(P1), depth == 1 ? Vec() : Vec(P2)}};
}

void pull(const nq_spline* crv, int end, int depth, double armLen, const double* target,
          double* point, double* scaledArmLen) {
  *scaledArmLen = armLen;
  const std::optional<Column> column = endColumn(crv, end, depth);
  if (!column || !target) return;
  const Vec tangent = unit(column->arm(1));
  const double present = column->arm(depth) * tangent;
  const double reach = (Vec(target) - (*column)[0]) * tangent;
  store((*column)[depth] + (reach - present) * tangent, point);
  const double divisor = std::max(std::abs(present), NQ_tol_mach10);
  *scaledArmLen = armLen * reach / (present < 0 ? -divisor : divisor);
}

}  // namespace

int zs_crv_get_first_CV(const nq_spline* crv, int end, double** P0) {
  return getPoints(crv, end, {P0});
}

int zs_crv_get_first_two_CVs(const nq_spline* crv, int end, double** P0, double** P1) {
  return getPoints(crv, end, {P0, P1});
}

int zs_crv_get_first_three_CVs(const nq_spline* crv, int end, double** P0, double** P1,
                               double** P2) {
  return getPoints(crv, end, {P0, P1, P2});
}

double zs_crv_align_crv_get_tan_CV_armLen(const nq_spline* crv, int end) {
  return endColumn(crv, end, 1).value_or(Column()).tangentLength();
}

double zs_crv_align_crv_get_k_CV_armLen(const nq_spline* crv, int end) {
  return endColumn(crv, end, 2).value_or(Column()).curvatureLength();
}

void zs_crv_align_crv_pull_tan_CV(const nq_spline* crv, int end, double armLen,
                                  const double* target, double* point, double* scaledArmLen) {
  pull(crv, end, 1, armLen, target, point, scaledArmLen);
}

void zs_crv_align_crv_pull_k_CV(const nq_spline* crv, int end, double armLen, const double* target,
                                double* point, double* scaledArmLen) {
  pull(crv, end, 2, armLen, target, point, scaledArmLen);
}
