/*
 * Prepares surfaces for work on one edge and answers questions about their rows of control points.
 * An edge is turned into place as edge 0 and the surface clamped on the unit square; after the
 * work the steps are undone and the contents handed back. The other functions compare layouts and
 * weights between rows, or give the places of points and columns as fractions that can be compared
 * between surfaces.
 */
#include "modeldefn/surfalign/rows/TurnedSurface.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"

namespace surfalign {
namespace {

constexpr double kWeightNoise = 1e-10;  // what cutting and inserting knots leave in a ratio

// Dividing by the row's first weight removes a common factor: weights 2, 4, 2 and 1, 2, 1 count as
// the same.
double relativeWeight(const ControlNet& net, int i, int j) {
  return net.weight(i, j) / net.weight(0, j);
}

// Rows that the net does not have are passed over. The negated comparison makes a NaN ratio count
// as a difference.
template <class Expected>
bool hasWeights(const ControlNet& net, int lastDepth, Expected expected) {
  for (int j = 0; j <= lastDepth && j < net.count(1); ++j)
    for (int i = 0; i < net.count(0); ++i)
      if (!(std::abs(relativeWeight(net, i, j) - expected(i)) <= kWeightNoise)) return false;
  return true;
}

}  // namespace

TurnedSurface::TurnedSurface(const nq_surface* surface, int edge)
    : m_surface(copyOf(surface)), m_edge(edge) {
  zs_srf_map_edgeNo_to_edge0(edge, m_surface);
  // Read after the turn, so these are the domains in the turned directions, and before setDomain
  // replaces them.
  m_u = domainOf(m_surface, 0);
  m_v = domainOf(m_surface, 1);
  clampKnots(m_surface);
  setDomain(m_surface, {}, {});
}

// Undoes the constructor in reverse: the domains go back while the surface is still turned, and
// only then is the turn undone. It can be called only once, as the copy is given up.
void TurnedSurface::moveInto(nq_surface* original) {
  setDomain(m_surface, m_u, m_v);
  zs_srf_undo_map_edgeNo_to_edge0(m_edge, m_surface);
  reclassify(m_surface);
  nq_srf_transfer(m_surface, original);
  m_surface.reset();
}

void clampKnots(nq_surface* surface, int dir) {
  if (dir == 0 ? nq_q_srf_mek_u(surface) : nq_q_srf_mek_v(surface)) return;
  const Interval domain = domainOf(surface, dir);
  // The kernel call clamps in u, so for v the surface is transposed before and after it.
  if (dir == 1) nq_srf_trns(surface);
  nq_srf_knmeu(domain.t0, domain.t1, surface);
  if (dir == 1) nq_srf_trns(surface);
}

void clampKnots(nq_surface* surface) {
  for (int dir : {0, 1}) clampKnots(surface, dir);
}

OwnedSurface masterStrip(const nq_surface* master, int edge, const Interval& stretch,
                         const nq_surface* slave) {
  // An infinite or NaN stretch has no finite length and ends here.
  if (!isEdge(edge) || !std::isfinite(stretch.length())) return {};
  OwnedSurface strip(zs_srf_edge_interval_to_edge_0(master, slave, edge, stretch.t0, stretch.t1));
  if (!strip) return {};
  clampKnots(strip);
  // A linear strip of one span next to a cubic slave is raised twice. With several spans the
  // degree stays as it is.
  for (int degree = strip->degu; strip->nsu == 1 && degree < slave->degu; ++degree)
    nq_srf_deg_up(strip, 0);
  return strip;
}

bool sameLayout(const nq_surface* a, const nq_surface* b, int lastDepth) {
  if (a->degu != b->degu || !zs_srf_u_knots_equal(a, b)) return false;
  const ControlNet first(a), second(b);
  // Both surfaces are measured against the edge row of the first, so equal weights within each are
  // not enough: the two must agree with each other as well.
  const auto ofEdge = [&](int i) { return relativeWeight(first, i, 0); };
  return hasWeights(first, lastDepth, ofEdge) && hasWeights(second, lastDepth, ofEdge);
}

bool weightsVary(const nq_surface* surface, int lastDepth) {
  // Relative to the first weight of its row, a constant weight is 1 whatever its size.
  return surface->ratu && !hasWeights(ControlNet(surface), lastDepth, [](int) { return 1; });
}

OwnedSpline weightedRow(const nq_surface* surface, int edge, int depth) {
  OwnedSpline row(zs_get_CV_row_from_srf(surface, edge, depth));
  if (!row || !row->rat) return row;
  const ControlNet net(surface);
  int k = 0;
  // The nodes of the row are in the order of the net's points, so `k` counts along with them. Only
  // the weight is replaced.
  for (nq_cnd* node = row->first; node; node = node->next)
    node->crd[3] = net.inRow(edge, depth, k++)[3];
  return row;
}

std::vector<Vec> rowPoints(const nq_surface* surface, int depth) {
  const ControlNet net(surface);
  std::vector<Vec> points;
  for (int i = 0; i < net.count(0); ++i) points.push_back(net.point(i, depth));
  return points;
}

// Sides of length 3 and 1 add up to 0, 3, 4 and give 0, 0.75, 1. An empty polygon or a single
// point has length 0 and gives an empty result, so callers must check before indexing.
std::vector<double> chordFractions(std::span<const Vec> polygon) {
  std::vector<double> fractions{0};
  for (size_t i = 1; i < polygon.size(); ++i)
    fractions.push_back(fractions.back() + (polygon[i] - polygon[i - 1]).length());
  const double length = fractions.back();
  if (!(length > NQ_tol_mach10)) return {};
  for (double& fraction : fractions) fraction /= length;
  return fractions;
}

std::vector<double> columnPlaces(const nq_surface* surface) {
  const krNQ::SplineBasis basis(surface, 0);
  std::vector<double> places;
  for (int i = 0; i < basis.count(); ++i)
    places.push_back(domainOf(surface, 0).fractionOf(basis.greville(i)));
  return places;
}

}  // namespace surfalign
