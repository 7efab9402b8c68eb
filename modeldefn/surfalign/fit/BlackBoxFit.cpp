#include "modeldefn/surfalign/fit/BlackBoxFit.h"

#include <array>

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/fit/EdgeStrip.h"
#include "modeldefn/surfalign/fit/InteriorFit.h"
#include "modeldefn/surfalign/fit/PointPulling.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/RowBlend.h"

// A Hermite patch takes the corners. Two copies of it, cubic across, are fitted to one pair of
// opposite edges each, and their Boolean sum (a bicubically blended Coons patch) has all four edges
// with their cross derivatives. Then the inside is fitted. The time is linear in the samples.

using namespace surfalign;

namespace {

constexpr int kCubic = 3;
constexpr int kLeastSamples = 101, kSamplesPerPoint = 10;  // along an edge
// The most spans that one edge adds. A tolerance that cannot be met would double the spans pass
// after pass.
constexpr int kMostAddedSpans = 250;

struct Request {
  OwnedSpline layout[2];  // the degree and knots of the result in u and in v, on [0, 1]
  int samplesPerSpan;     // along the edges; 0: by the number of control points
  int interiorMode, edgePasses;
  double distanceTolerance, angleTolerance;

  bool lowDegree() const {
    return layout[0]->deg < kCubic || layout[1]->deg < kCubic || interiorMode == kPullInterior;
  }
};

struct Fit {
  OwnedSurface surface;
  std::array<StripDeviation, 4> edges;
  double interiorDeviation = 0;
  bool interiorFailed = false;
};

OwnedSpline layoutOf(const nq_surface* like, int dir) {
  const OwnedSpline line(nq_bs_srf_u_v(1 - dir, domainOf(like, 1 - dir).t0, like, nullptr));
  zs_bs_drop_rational(line);
  return copyOnUnitInterval(line);
}

// Cubic in the directions that allow it, else linear.
OwnedSurface zs_black_box_start_patch(BlackBox& box, const Request& request) {
  const int p = request.layout[0]->deg < kCubic ? 1 : kCubic,
            q = request.layout[1]->deg < kCubic ? 1 : kCubic;
  OwnedSurface patch(nq_get_bi_Bez(p, q, false, false, 3));
  const ControlNet net(patch);
  for (int v : {0, 1})
    for (int u : {0, 1}) {
      const SurfacePoint corner = box.withTwist(u, v);
      for (int a = 0; a <= p / 2; ++a)
        for (int b = 0; b <= q / 2; ++b) {
          const int di = u ? -a : a, dj = v ? -b : b;
          store(corner.P + di / 3.0 * corner.Su + dj / 3.0 * corner.Sv + di * dj / 9.0 * corner.Suv,
                net.at(u * p + di, v * q + dj));
        }
    }
  nq_boxdel(patch);
  return patch;
}

// The patch with the degree and knots of the result in one direction, and cubic across.
OwnedSurface workingSurface(const nq_surface* patch, const Request& request, int dir) {
  OwnedSurface surface(nq_srf_copy(patch));
  for (int d : {0, 1})
    for (int degree = d == 0 ? patch->degu : patch->degv;
         degree < (d == dir ? request.layout[d]->deg : kCubic); ++degree)
      nq_srf_deg_up(surface, d);
  nq_srf_crv_knots(surface, request.layout[dir], dir);
  return surface;
}

std::vector<double> sampleParameters(const nq_surface* working, const Request& request, int edge) {
  const OwnedSpline row(zs_get_CV_row_from_srf(working, edge, 0));
  if (request.samplesPerSpan > 0) return divideSpans(breaksOf(row), request.samplesPerSpan);
  return Interval{}.divide(std::max(kLeastSamples, kSamplesPerPoint * pointCount(row)) - 1);
}

StripTarget zs_black_box_sample_edge(BlackBox& box, const Request& request, int edge,
                                     std::vector<double> parameters) {
  const int dir = directionOf(edge);
  const double level = edge == 1 || edge == 2 ? 1 : 0, arm = (level == 0 ? 1.0 : -1.0) / kCubic;
  StripTarget target{
      std::move(parameters), {{}, {}}, {}, request.distanceTolerance, request.angleTolerance};
  for (double t : target.parameters) {
    const SurfacePoint at = dir == 0 ? box.withSlopes(t, level) : box.withSlopes(level, t);
    target.rows[0].push_back(at.P);
    target.rows[1].push_back(at.P + arm * (dir == 0 ? at.Sv : at.Su));
    target.normals.push_back(dir == 0 ? stripNormal(at.Su, at.Sv) : stripNormal(at.Sv, at.Su));
  }
  return target;
}

StripDeviation fitEdge(BlackBox& box, const Request& request, int edge, nq_surface* working,
                       StripTarget& target) {
  const auto resample = [&](std::vector<double> parameters) {
    return zs_black_box_sample_edge(box, request, edge, std::move(parameters));
  };
  return zs_fit_srf_edge_strip(
      edge, working, target,
      {.passes = request.edgePasses,
       .spanLimit = (directionOf(edge) == 0 ? working->nsu : working->nsv) + kMostAddedSpans,
       .holdArms = true,
       .resample = resample,
       .samplesPerSpan = request.samplesPerSpan > 0 ? request.samplesPerSpan : kSamplesPerPoint});
}

// The small surfaces come first: what gets the knots of both directions is large.
OwnedSurface booleanSum(OwnedSurface alongU, OwnedSurface alongV, OwnedSurface patch) {
  nq_srf_compat(alongU.address(), patch.address(), nullptr);
  zs_srf_add_or_sub_srf(alongU, patch, -1);
  nq_srf_compat(alongV.address(), alongU.address(), nullptr);
  zs_srf_add_or_sub_srf(alongV, alongU, 1);
  return alongV;
}

// The bilinearly blended Coons surface of the edges. It is put together here, where each edge's
// place is known: corners tell nothing when the surface is closed or has a pole.
OwnedSurface coonsSurface(const nq_surface* alongU, const nq_surface* alongV) {
  OwnedSurface surface(nq_bld_srf_uv_bs(3, OwnedSpline(zs_get_CV_row_from_srf(alongU, 0, 0)),
                                        OwnedSpline(zs_get_CV_row_from_srf(alongV, 3, 0))));
  const ControlNet net(surface), U(alongU), V(alongV);
  const krNQ::SplineBasis basisU(surface, 0), basisV(surface, 1);
  const auto between = [&](int i, double v) {
    return mix(Vec(U.inRow(0, 0, i)), Vec(U.inRow(2, 0, i)), v);
  };
  for (int j = 0; j < net.count(1); ++j) {
    const double v = basisV.greville(j);
    const Vec left = Vec(V.inRow(3, 0, j)) - between(0, v);
    const Vec right = Vec(V.inRow(1, 0, j)) - between(net.count(0) - 1, v);
    for (int i = 0; i < net.count(0); ++i)
      store(between(i, v) + mix(left, right, basisU.greville(i)), net.at(i, j));
  }
  return surface;
}

Fit fitSurface(BlackBox& box, const Request& request) {
  OwnedSurface patch = zs_black_box_start_patch(box, request);
  OwnedSurface working[2] = {workingSurface(patch, request, 0), workingSurface(patch, request, 1)};
  std::array<StripTarget, 4> targets;
  for (int edge = 0; edge < 4; ++edge)
    targets[edge] = zs_black_box_sample_edge(
        box, request, edge, sampleParameters(working[directionOf(edge)], request, edge));

  Fit fit;
  const bool pulling = request.interiorMode == kPullInterior;
  for (int edge = 0; edge < 4 && !pulling; ++edge)
    fit.edges[edge] = fitEdge(box, request, edge, working[directionOf(edge)], targets[edge]);
  fit.surface = request.lowDegree()
                    ? coonsSurface(working[0], working[1])
                    : booleanSum(std::move(working[0]), std::move(working[1]), std::move(patch));
  reclassify(fit.surface);

  if (request.interiorMode == kFitInterior) {
    fit.interiorFailed = zs_black_box_fit_interior(request.lowDegree(), box, fit.surface,
                                                   &fit.interiorDeviation) < 0;
  } else if (pulling) {
    zs_black_box_pull_interior(box, fit.surface);
    fit.interiorDeviation = zs_black_box_max_deviation(box, fit.surface);
  }
  // Without the Boolean sum the rows behind the edges are not those that were measured.
  if (pulling || (request.lowDegree() && request.edgePasses > 0))
    for (int edge = 0; edge < 4; ++edge)
      fit.edges[edge] = measureStrip(edge, fit.surface, targets[edge]);
  reclassify(fit.surface);
  return fit;
}

}  // namespace

void surfalign::clearFitReport(int* status, double* deviation, double* normalDeviation,
                               nq_surface** result) {
  if (status) std::fill_n(status, 4, 0);
  if (deviation) std::fill_n(deviation, 5, 0);
  if (normalDeviation) std::fill_n(normalDeviation, 4, 0);
  if (result) *result = nullptr;
}

int zs_fit_black_box_srf(void* data, zs_black_box_eval_fn evaluator, const nq_surface* like,
                         int degreeU, int degreeV, int spansU, int spansV, int samplesPerSpan,
                         int interiorMode, int edgePasses, double distTol, double angleTol,
                         int status[5], double deviation[5], double normalDeviation[4],
                         nq_surface** result) {
  clearFitReport(status, deviation, normalDeviation, result);
  if (!evaluator || !result || std::isnan(distTol + angleTol)) return 0;
  const Request request{{like ? layoutOf(like, 0) : uniformSpline(degreeU, spansU),
                         like ? layoutOf(like, 1) : uniformSpline(degreeV, spansV)},
                        like ? samplesPerSpan : 0,
                        interiorMode,
                        edgePasses,
                        distTol,
                        angleTol};
  BlackBox box(data, evaluator);
  Fit fit = fitSurface(box, request);

  for (int edge = 0; edge < 4; ++edge) {
    if (status) status[edge] = fit.edges[edge].within && !box.failed();
    if (deviation) deviation[edge] = fit.edges[edge].distance;
    if (normalDeviation) normalDeviation[edge] = fit.edges[edge].angle;
  }
  if (deviation) deviation[4] = fit.interiorDeviation;
  if (status && !fit.interiorFailed) status[4] = distTol > fit.interiorDeviation && !box.failed();
  *result = fit.surface.release();
  return !fit.interiorFailed && !box.failed();
}
