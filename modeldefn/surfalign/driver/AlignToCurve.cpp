/*
 * Aligns a surface's edge to a curve by sweeping the curve into a master surface and using the
 * alignment between surfaces. The slave is turned so that the edge in question is edge 0, and all
 * steps work on that turned copy. After the optional refit, a second copy is aligned, gets the
 * slave's old cross shape back, then its arms, and is blended with the rows behind. The order
 * matters, since each of these steps starts from the rows that the one before it left.
 */
#include "modeldefn/surfalign/driver/AlignToCurve.h"

#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/driver/EdgeStage.h"
#include "modeldefn/surfalign/driver/SurfaceAlign.h"
#include "modeldefn/surfalign/rows/RowBlend.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

using namespace surfalign;

namespace {

constexpr int kScaleArmsByMode = 2;

// Outward is against the slave's cross derivative in the middle of edge 0, so the master ends
// where the slave begins. The result is empty when that derivative is zero.
OwnedSurface sweptOutward(const nq_spline* curve, const nq_surface* slave) {
  const Vec outward = -evaluate(slave, 0.5, 0, 1).Sv;
  if (unit(outward) == Vec()) return {};
  OwnedSurface sweep(nq_srf_extr_bs(curve, Triple(unit(outward)), outward.length(), 0, 1));
  if (sweep) setDomain(sweep, domainOf(curve), {0, outward.length()});
  return sweep;
}

// Each column of `aligned` becomes that of `before`, carried to its place on the edge.
void keepCrossShape(nq_surface* before, nq_surface* aligned, int continuity) {
  // The nets are paired column by column, so the knots must agree before either net is taken.
  insertKnotsOf(aligned, 0, before);
  const ControlNet old(before), net(aligned);
  for (int i = 0; i < std::min(net.count(0), old.count(0)); ++i) {
    Column column = columnOf(old, i);
    // The whole column moves by the shift of its edge point, so the differences between its rows
    // stay: if the edge point rises by 5, so do those behind it.
    column.translate(net.point(i, 0) - column[0]);
    setColumn(net, i, column, continuity);
  }
}

void shapeArms(nq_surface* surface, int continuity, zs_alignSlider& options) {
  // For continuity 1 only tangent arm mode 1 counts as a request. For 2, any tangent arm mode but
  // 0 does, and so does curvature arm mode 2.
  const bool asked =
      continuity == 1 ? options.tanArmMode == 1 : options.tanArmMode != 0 || options.kArmMode == 2;
  if (continuity == 0 || !asked) return;
  forgetRecordedArms(options);
  const ControlNet net(surface);
  const std::vector<double> places = columnPlaces(surface);
  const auto shape = [&](int i) {
    Column column = columnOf(net, i);
    zs_align_slider_adjust_end_CVs(options, places[i], factorsOf(surface, net, i), continuity,
                                   std::nullopt, column);
    setColumn(net, i, column, continuity);
  };
  // The last column goes first, then the others from 0 on, with the same options object passed to
  // every call.
  shape(net.count(0) - 1);
  for (int i = 0; i < net.count(0) - 1; ++i) shape(i);
}

// The refit has been done by the time this is asked, so that mode goes on by parameter.
int surfaceModeFor(int curveMode) {
  switch (curveMode) {
    case kCurveByCrossPlanes:
      return kToEdge;
    case kCurveByParameter:
    case kRefitThenToCurve:
      return kToEdgeByParameter;
    default:
      return kToNearest;
  }
}

}  // namespace

int zs_srf_align_crv(nq_surface* slave, int edgeNo, const nq_spline* crv, double t0, double t1,
                     int continuity, std::int64_t, int careful, int fitCount, double distTol,
                     double angleTol, int curveMode, zs_alignSlider* options, double fraction,
                     double* maxDist, double* maxAngle) {
  // The results are cleared ahead of the checks, so invalid input leaves zeros in them.
  if (maxDist) *maxDist = 0;
  if (maxAngle) *maxAngle = 0;
  if (!isSound(slave) || !isEdge(edgeNo) || !isSound(crv) || crv->dim != 3 || !isSound(options) ||
      continuity < 0 || continuity > 2)
    return kInvalidInput;
  TurnedSurface turned(slave, edgeNo);
  // A surface of degree 1 and one span across has only rows 0 and 1, so continuity 2 becomes 1
  // there.
  continuity = std::min(continuity, turned.get()->degv);
  const OwnedSurface master = sweptOutward(crv, turned);

  // The alignment runs without arm shaping, since keepCrossShape writes over those rows. shapeArms
  // applies the caller's own options afterwards.
  zs_alignSlider unshaped = *options;
  unshaped.tanArmMode = unshaped.kArmMode = 0;
  const auto align = [&](nq_surface* surface, int mode, int order) {
    int ends[2] = {kFreeEnd, kFreeEnd};
    return zs_srf_align_srf(master, surface, 0, order, -1, careful, fitCount, distTol, angleTol,
                            ends, mode, 0, nullptr, 0, kScaleArmsByMode, nullptr, t0, t1, &unshaped,
                            curveMode == kCurveByCrossPlanes ? fraction : 0, nullptr, maxDist,
                            maxAngle);
  };
  if (curveMode == kRefitThenToCurve || curveMode == kRefitToCurveOnly)
    if (const int failure = align(turned, kRefitOnly, 0)) return failure;
  if (curveMode != kRefitToCurveOnly) {
    // `turned` must stay as it is here: its columns give the cross shape, and the blend needs it
    // as the state before.
    const OwnedSurface aligned = copyOf(turned);
    if (const int failure = align(aligned, surfaceModeFor(curveMode), continuity)) return failure;
    keepCrossShape(turned, aligned, continuity);
    shapeArms(aligned, continuity, *options);
    blendInto(turned, aligned, continuity, *options);
  }
  turned.moveInto(slave);
  return kAligned;
}
