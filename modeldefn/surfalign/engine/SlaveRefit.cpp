#include "modeldefn/surfalign/engine/SlaveRefit.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/fit/InteriorFit.h"
#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// Across the edge nothing changes, so all rows are fitted as one curve along it, by least squares.
// It is that of the weighted points and the weights, which keeps what is round.

namespace surfalign {
namespace {

constexpr int kSamplesPerPoint = 3;      // a span needs degree + 1 of its own to be determined
constexpr int kMeasuringSteps = 5;       // to a span
constexpr double kSameParameter = 1e-3;  // of the whole edge

// The slave by the parameter of the master's edge.
struct Reparametrised {
  const nq_surface* slave;
  const nq_spline *ownEdge, *masterEdge;
  ArcLengthMap ownLengths{ownEdge}, masterLengths{masterEdge};

  double parameterAt(double u) const { return ownLengths.parameterAt(masterLengths.fractionAt(u)); }
};

Vec zs_align_refit_eval(const Reparametrised& box, double u, double v) {
  return pointAt(box.slave, box.parameterAt(u), v);
}

// Weighted points with their weights, those of a column side by side.
std::vector<double> homogeneous(const ControlNet& net) {
  std::vector<double> numbers;
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 0; j < net.count(1); ++j) {
      const double w = net.weight(i, j);
      const Vec P = w * net.point(i, j);
      numbers.insert(numbers.end(), {P.x, P.y, P.z, w});
    }
  return numbers;
}

std::vector<double> weightsOf(const nq_spline* curve, std::span<const double> parameters) {
  std::vector<double> weights, values(parameters.size());
  for (const nq_cnd* node = curve->first; node; node = node->next)
    weights.push_back(curve->rat ? node->crd[3] : 1);
  krNQ::BasisTable(krNQ::SplineBasis(curve), parameters).blend(weights.data(), 1, values.data());
  return values;
}

OwnedSurface surfaceOn(const nq_spline* alongU, const nq_spline* alongV, bool rational,
                       const std::vector<double>& points) {
  const OwnedSpline u(nq_bs_copy(alongU)), v(nq_bs_copy(alongV));
  for (nq_spline* line : {u.get(), v.get()}) {
    zs_bs_drop_rational(line);
    if (rational) nq_bs_make_rat(line);
  }
  OwnedSurface surface(nq_bld_srf_uv_bs(3, u, v));
  const ControlNet net(surface);
  const double* point = points.data();
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 0; j < net.count(1); ++j, point += 4) {
      const double w = rational ? point[3] : 1;
      if (!(w > 0)) return {};
      store(Vec(point) / w, net.at(i, j));
      if (rational) net.at(i, j)[3] = w;
    }
  reclassify(surface);
  return surface;
}

// Builds the surface with the slave's own weights, or else with the edge's as the weights of row 0:
// that is exact for an arc which is cut into other spans than the edge.
OwnedSurface rebuild(const Reparametrised& box, bool withEdgeWeights) {
  const krNQ::SplineBasis basis(box.masterEdge);
  const std::vector<double> parameters =
      divideSpans(breaksOf(box.masterEdge), kSamplesPerPoint * (basis.degree() + 1));
  std::vector<double> own;
  for (double u : parameters) own.push_back(box.parameterAt(u));

  const ControlNet net(box.slave);
  const int width = 4 * net.count(1);
  std::vector<double> samples(own.size() * width), points(size_t(basis.count()) * width);
  krNQ::BasisTable(krNQ::SplineBasis(box.slave, 0), own)
      .blend(homogeneous(net).data(), width, samples.data());
  if (withEdgeWeights) {
    const std::vector<double> weights = weightsOf(box.masterEdge, parameters);
    for (size_t k = 0; k < own.size(); ++k) {
      double* sample = &samples[k * width];
      const double scale = weights[k] / sample[3];
      std::transform(sample, sample + width, sample, [&](double x) { return scale * x; });
    }
  }
  std::copy_n(samples.begin(), width, points.begin());
  std::copy_n(samples.end() - width, width, points.end() - width);
  const krNQ::BandedFit fit(basis, parameters, {.heldAtStart = 1, .heldAtEnd = 1});
  if (basis.count() > 2 && !fit.solve(samples.data(), width, points.data())) return {};
  const bool rational = box.slave->ratu || box.slave->ratv || withEdgeWeights;
  return surfaceOn(box.masterEdge, weightedRow(box.slave, 3, 0), rational, points);
}

double deviationOf(const nq_surface* rebuilt, const Reparametrised& box) {
  if (!rebuilt) return HUGE_VAL;
  std::vector<double> breaks = breaksOf(box.masterEdge);
  if (breaks.size() < breaksOf(box.ownEdge).size()) breaks = breaksOf(box.ownEdge);
  double largest = 0;
  for (double u : divideSpans(breaks, kMeasuringSteps))
    for (double v : divideSpans(breaksOf(weightedRow(box.slave, 3, 0)), kMeasuringSteps))
      largest =
          std::max(largest, distanceNear(rebuilt, zs_align_refit_eval(box, u, v), u, v, largest));
  return largest;
}

// What a refit would still slide adds up when it is repeated.
bool hasMastersParameter(const Reparametrised& box) {
  return std::ranges::all_of(divideSpans(breaksOf(box.masterEdge), kMeasuringSteps), [&](double u) {
    return std::abs(box.parameterAt(u) - u) < kSameParameter;
  });
}

}  // namespace

bool zs_align_refit_to_master_edge(nq_surface* slave, const nq_surface* master, int masterEdge,
                                   const Interval& stretch, double tolerance) {
  const OwnedSurface strip(
      zs_srf_edge_interval_to_edge_0(master, slave, masterEdge, stretch.t0, stretch.t1));
  if (!strip) return false;
  clampKnots(strip);
  const OwnedSpline ownEdge = weightedRow(slave, 0, 0), edge = weightedRow(strip, 0, 0);
  const Reparametrised box{slave, ownEdge, edge};
  const bool hasKnots = slave->degu == strip->degu && zs_srf_u_knots_equal(slave, strip);
  if (hasKnots && hasMastersParameter(box)) return true;

  OwnedSurface rebuilt = rebuild(box, false);
  double deviation = deviationOf(rebuilt, box);
  if (edge->rat && deviation > NQ_tol_dist) {
    OwnedSurface other = rebuild(box, true);
    if (const double its = deviationOf(other, box); its < deviation) {
      rebuilt = std::move(other);
      deviation = its;
    }
  }
  // A slave that has the knots already has nothing to gain from another shape.
  if (!(deviation <= (hasKnots ? NQ_tol_dist : tolerance))) return hasKnots;
  nq_srf_transfer(rebuilt, slave);
  return true;
}

}  // namespace surfalign
