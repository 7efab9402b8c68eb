/*
 * Reads and rewrites the arms of a surface's control columns. The get and pull functions cut the
 * curve across an edge at one of its ends and hand it to the curve tools, so they leave the
 * surface as it is. The other two functions write into the slave's net at edge 0. One slides inner
 * points to the lengths given by laws, the other shifts whole columns and then lets the pull to
 * the master repair the contact.
 */
#include "modeldefn/surfalign/columns/ArmTools.h"

#include "modeldefn/surfalign/columns/MasterPull.h"
#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/curve/EndArms.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

using namespace surfalign;

namespace {

OwnedSpline crossCurve(const nq_surface* srf, int edgeNo, int end) {
  return OwnedSpline(zs_srf_align_srf_extract_outer_edge(srf, edgeNo, end));
}

std::vector<double> lengthsOfColumns(const nq_spline* law, const nq_surface* slave) {
  // Holds the columns' places at first. The loop replaces each by its length, reading the place
  // before it is overwritten.
  std::vector<double> lengths = columnPlaces(slave);
  const std::vector<Vec> values = controlPoints(law);
  for (size_t i = 0; i < lengths.size(); ++i)
    lengths[i] = values.size() == lengths.size() ? values[i].x : lawAt(law, lengths[i]);
  return lengths;
}

// Slides the inner points of a row along their tangent arms.
void setReach(nq_surface* slave, int depth, const nq_spline* law) {
  const std::vector<double> lengths = lengthsOfColumns(law, slave);
  const ControlNet net(slave);
  // The first and last columns keep their arms, and a slave without a row at this depth is left
  // alone.
  for (int i = 1; depth < net.count(1) && i < net.count(0) - 1; ++i) {
    const Column column = columnOf(net, i);
    const Vec tangent = unit(column.arm(1));
    // Only the component along the tangent changes. A point 3 along it and 1 beside it, with
    // length 5, moves by 5 - 3 = 2 and stays 1 beside it.
    store(column[depth] + (lengths[i] - column.arm(depth) * tangent) * tangent, net.at(i, depth));
  }
  nq_boxdel(slave);
}

}  // namespace

nq_spline* zs_srf_align_srf_extract_outer_edge(const nq_surface* srf, int edgeNo, int end) {
  if (!srf || !isEdge(edgeNo)) return nullptr;
  const int along = directionOf(edgeNo);
  nq_spline* curve = nq_bs_srf_u_v(along, domainOf(srf, along).at(end ? 1.0 : 0.0), srf, nullptr);
  // These edges lie at the upper end of the parameter, where the curve would end. Reversed, it
  // starts on the edge, which is why the functions below can pass end 0 for any edge.
  if (edgeNo == 1 || edgeNo == 2) nq_bs_rev_dir(curve);
  return curve;
}

double zs_srf_align_srf_get_tan_CV_armLen(const nq_surface* srf, int edgeNo, int end) {
  return zs_crv_align_crv_get_tan_CV_armLen(crossCurve(srf, edgeNo, end), 0);
}

double zs_srf_align_srf_get_k_CV_armLen(const nq_surface* srf, int edgeNo, int end) {
  return zs_crv_align_crv_get_k_CV_armLen(crossCurve(srf, edgeNo, end), 0);
}

void zs_srf_align_srf_pull_tan_CV(const nq_surface* srf, int edgeNo, int end, double armLen,
                                  const double* target, double* point, double* scaledArmLen) {
  zs_crv_align_crv_pull_tan_CV(crossCurve(srf, edgeNo, end), 0, armLen, target, point,
                               scaledArmLen);
}

void zs_srf_align_srf_pull_k_CV(const nq_surface* srf, int edgeNo, int end, double armLen, int mode,
                                const double* target, double* point, double* scaledArmLen) {
  const OwnedSpline curve = crossCurve(srf, edgeNo, end);
  if (mode != 0 && mode != 1)
    return zs_crv_align_crv_pull_k_CV(curve, 0, armLen, target, point, scaledArmLen);
  *scaledArmLen = armLen;
  // With fewer than three points there is no curvature point, and `point` keeps what the caller
  // had in it.
  if (curve && pointCount(curve) > 2) store(controlPoints(curve)[2], point);
}

int zs_align_correct_srf_CV_armLens(nq_surface* slave, int continuity,
                                    const zs_alignSlider* options) {
  if (!isSound(slave) || !isSound(options) || continuity < 1 || continuity > 2) return 0;
  const bool tangents = options->tanArmMode == 2;
  // The curvature law also needs continuity 2. With continuity 1 and only kArmMode set to 3,
  // nothing is moved and the result is 0.
  const bool curvatures = continuity == 2 && options->kArmMode == 3;
  if (curvatures) setReach(slave, 2, options->kArmLens);  // while the tangents point forward
  if (tangents) setReach(slave, 1, options->tanArmLens);
  return tangents || curvatures;
}

int zs_align_restore_POS_to_preAlign(int continuity, const nq_ob* master, nq_surface* slave,
                                     const zs_alignSlider* options, double* maxMove) {
  // Cleared before the checks, so that a failed call reports 0 and not an old value.
  if (maxMove) *maxMove = 0;
  if (!isSound(slave) || !options || !isSound(options->fitSrfCopy)) return -1;
  const ControlNet net(slave), fit(options->fitSrfCopy);
  // Columns are paired by index, so both rows need the same count. Nothing has been written to the
  // slave yet.
  if (net.count(0) != fit.count(0)) return -1;
  for (int i = 0; i < net.count(0); ++i) {
    Column column = columnOf(net, i);
    // The whole column takes the edge point's move, which keeps its arms: if the edge point rises
    // by 2, the points behind it rise by 2 as well.
    const Vec move = fit.point(i, 0) - column[0];
    column.translate(move);
    setColumn(net, i, column, std::min(continuity, 2));
    if (maxMove) *maxMove = std::max(*maxMove, move.length());
  }
  nq_boxdel(slave);
  // The edge now meets the master elsewhere, so the carried arms may leave its tangent planes.
  // With continuity 0 this call returns at once.
  zs_align_pull_CVs_to_masterSrf(slave, master, continuity, kThoroughRounds, options);
  return 0;
}
