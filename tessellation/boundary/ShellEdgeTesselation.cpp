/*
 * Turns the kernel's trimming edges into shell edges and keeps their samples in the order of the
 * loop. createShellEdge comes first and decides whether an edge is active; tesselate then lets a
 * sampler visit the geometry, and refinement or imprinting adds single samples later. Twinned
 * edges are built as a pair and share mesh vertices, which keeps neighbouring faces joined. Most
 * changes to the samples are announced through the changed signal.
 */
#include "tessellation/boundary/ShellEdgeTesselation.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "tessellation/boundary/ShellEdgeRefiner.h"
#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/boundary/TesselationOfEdge.h"

namespace krTess {

using krLinear::Point;
using krNQ::nqCompactSpline;

namespace {

// Refinement stops at this distance, in parameter, in (u, v) and in space: the halves must still
// be told apart.
constexpr double kShortestRefinement = 3 * kSameUVTol;

// An edge without a curve in space counts as a pole at once. One that has a curve must be a single
// simple piece in (u, v) with both ends on the same pole: results 1 and 2 for the ends fail, and
// so do 0 and 0.
bool isPoleTrimEdge(const nq_tedge* edge) {
  if (edge->twin || !edge->pcrv) return false;
  if (!edge->crv) return true;
  const nq_surface* surface = nq_srf_of_face(nq_face_of_te(edge));
  const nq_spline* piece = edge->pcrv->first;
  if (!(surface->poleu || surface->polev) || edge->pcrv->n != 1) return false;
  if (piece->n >= 2 && piece->deg >= 2) return false;
  const int pole = nq_q_srf_at_pole(piece->first->crd, surface);
  return pole && pole == nq_q_srf_at_pole(NQI_getLastNode(piece)->crd, surface);
}

// Null for a curve whose pieces do not meet, or whose numbers are unusable.
std::unique_ptr<nqCompactSpline> curveToCompactSpline(const nq_curve* curve) {
  double domain[2];
  // The negated comparison also refuses a domain that is not a number.
  if (!curve || !curve->first || curve->form == -1 || curve->dim < 2 || curve->dim > 3 ||
      nq_domain(curve, domain) != 0 || !(domain[1] - domain[0] > NQ_tol_knot))
    return nullptr;
  auto compact = std::make_unique<nqCompactSpline>();
  if (curve->n == 1) {
    compact->fromNQ(curve->first);
  } else {
    // The pieces are merged from a copy, so the model's own curve stays as it is. The result is
    // then set to the curve's domain, because parameters are exchanged on that.
    nq_spline* merged = nq_bs_from_bsl(nq_bsl_copy(curve->first));
    nq_bs_chv_ln(merged, domain[0], domain[1]);
    compact->fromNQ(merged);
    nq_delete(&merged);
  }
  const bool usable =
      compact->n > 0 && std::isfinite(domain[1] - domain[0]) &&
      areFinite({compact->cvs, std::size_t(compact->getNumCVs()) * compact->cvSize});
  return usable ? std::move(compact) : nullptr;
}

std::optional<EdgeFaceSide> loadSide(const ShellEdgeTesselation& edge) {
  std::unique_ptr<nqCompactSpline> uvCurve = curveToCompactSpline(edge.getEdge()->pcrv);
  if (!uvCurve) return std::nullopt;
  return EdgeFaceSide(std::move(uvCurve), edge.getFace().getFaceSurface(), edge.isReversed());
}

double extentInSpace(const ShellEdge& edge) {
  double t0, t1;
  edge.getDomain(t0, t1);
  Point start, middle, end;
  edge.evaluate(t0, start);
  edge.evaluate((t0 + t1) / 2, middle);
  edge.evaluate(t1, end);
  // Measured by way of the middle, since a closed edge has no distance between its ends. A full
  // circle of radius 1, evenly parametrised, gives 2 + 2 = 4 instead of 0.
  return distance(start, middle) + distance(middle, end);
}

}  // namespace

ShellVertexJoin& ShellVertexJoin::representative() {
  ShellVertexJoin* root = this;
  while (root->m_mergedInto) root = root->m_mergedInto;
  // Shortens the path for later calls: after A to B to C, both A and B point straight at C.
  for (ShellVertexJoin* at = this; at != root;) at = std::exchange(at->m_mergedInto, root);
  return *root;
}

void ShellVertexJoin::unite(ShellVertexJoin& other) {
  ShellVertexJoin &first = representative(), &second = other.representative();
  // Sums and counts are not carried over, so joins must be united before points are added to them.
  if (&first != &second) second.m_mergedInto = &first;
}

void ShellVertexJoin::add(const Point& point) {
  ShellVertexJoin& root = representative();
  root.m_sum += point.asVector();
  ++root.m_count;
}

Point ShellVertexJoin::mean() {
  const ShellVertexJoin& root = representative();
  // Needs at least one added point, as it divides by the count.
  return Point::origin + root.m_sum / root.m_count;
}

ShellFaceTesselation& ShellEdgeTesselation::getFace() const { return m_boundary.getFace(); }

void ShellEdgeTesselation::createShellEdge() {
  if (!getFace().hasSurface()) {
    m_active = false;
    return;
  }
  m_onPole = isPoleTrimEdge(m_edge);
  if (m_onPole) {
    m_shellEdge = new ShellEdgePoleEdge(m_edge->pcrv, getFace().getFaceSurface());
  } else if (m_twin) {
    // The first edge of a pair to arrive builds both views; the second finds its own already
    // there.
    if (!m_shellEdge) createTwinnedEdges();
  } else {
    std::unique_ptr<nqCompactSpline> curve = curveToCompactSpline(nq_edge_of_te(m_edge));
    if (std::optional<EdgeFaceSide> side = loadSide(*this); side && curve)
      m_shellEdge = new ShellEdgeExternalEdge(std::move(curve), std::move(*side));
  }
  m_active = bool(m_shellEdge);
  if (m_active) ignoreIfTiny();
}

void ShellEdgeTesselation::createTwinnedEdges() {
  std::unique_ptr<nqCompactSpline> curve = curveToCompactSpline(nq_edge_of_te(m_edge));
  std::optional<EdgeFaceSide> own = loadSide(*this), other = loadSide(*m_twin);
  // Without its own side this edge stays inactive but keeps the link. When the twin's turn comes,
  // it finds this side missing, cuts the link and goes on as an external edge.
  if (!curve || !own) return;
  if (!other) {  // the neighbour's fault need not spoil this face
    m_twin->m_twin = nullptr;
    m_twin = nullptr;
    m_shellEdge = new ShellEdgeExternalEdge(std::move(curve), std::move(*own));
    return;
  }
  const kr::Reference<ShellEdgeInternalEdgeImpl> impl =
      new ShellEdgeInternalEdgeImpl(std::move(curve), std::move(*own), std::move(*other));
  // Whichever edge comes first becomes side 0 and so sets the parameter for both.
  m_shellEdge = new ShellEdgeInternalEdge(impl, 0);
  m_twin->m_shellEdge = new ShellEdgeInternalEdge(impl, 1);
}

// An edge that is tiny only in its parameters is still needed to close the shell.
void ShellEdgeTesselation::ignoreIfTiny() {
  const krLinear::Range2d box = m_shellEdge->getUVBoundingBox();
  const double size = distance(box.min, box.max);
  // The kernel's tolerance is the lower limit, so a chordal deviation of zero does not make every
  // length count.
  const double negligible = std::max(getFace().getShell().getChordalDeviation(), NQ_tol_dist);
  if (size >= kSameUVTol || extentInSpace(*m_shellEdge) > negligible) return;
  krOS::AppOutput::getInstance().info(
      1, "Warning: Tiny edge found in shell, size = %f.  Ignoring it.\n", size);
  m_tiny = true;
  m_active = false;
}

void ShellEdgeTesselation::tesselate() {
  // Existing samples are kept, so sampling anew needs clearSamples first.
  if (!m_active || !m_samples.isEmpty()) return;
  TesselationOfEdge sampler(*this);
  m_shellEdge->accept(sampler);
}

// With side 1 the samples come from the twin's sampling, and the twin must have been filled
// already, since its samples are looked up here.
void ShellEdgeTesselation::fillSamples(const EdgeSamples& samples, int side) {
  const int n = samples.parameters.size();
  m_samples.clear();
  m_samples.reserve(n);
  for (int k = 0; k < n; ++k) {
    // Samples follow the loop, not the parameter: with n = 4 a reversed edge takes 3, 2, 1, 0. The
    // twin is matched separately, by whether the two edges run against each other.
    const int i = m_reversed && !m_onPole ? n - 1 - k : k;
    BoundaryUVPoint* twin = side ? m_twin->getSample(isOppositeToTwin() ? n - 1 - k : k) : nullptr;
    // On a pole every later sample reuses the first one's vertex, so the whole edge is one vertex
    // in the mesh with several (u, v).
    const BoundaryUVPoint* sameVertex = m_onPole && k > 0 ? getFirstSample() : twin;
    m_samples.append(
        new BoundaryUVPoint(this, samples.parameters[i],
                            sameVertex ? sameVertex->getVertex()
                                       : new tessMeshVertex(0, samples.points[i], kEdgeVertex),
                            samples.uvs[side][i], samples.normals[side][i]));
    m_samples.back()->setTwin(twin);
    m_samples.back()->setSeam(isSeam());
    m_samples.back()->setPole(m_onPole);
  }
  changed.send();
}

void ShellEdgeTesselation::clearSamples() {
  m_samples.clear();
  changed.send();
}

void ShellEdgeTesselation::refineBetween(const BoundaryUVPoint& a, const BoundaryUVPoint& b) {
  // Parameter and space are checked here, (u, v) by the refiner, which knows both faces.
  if (std::abs(a.getParameter() - b.getParameter()) < kShortestRefinement) return;
  const double t = (a.getParameter() + b.getParameter()) / 2;
  Point point;
  m_shellEdge->evaluate(t, point);
  if (std::min(distance(point, a.point()), distance(point, b.point())) < kShortestRefinement)
    return;
  ShellEdgeRefiner refiner(*this, a, b, t, point, kShortestRefinement);
  m_shellEdge->accept(refiner);
  BoundaryUVPoint* sample = refiner.getSample().get();
  if (!sample) return;
  insertSample(sample);
  // Both samples must be inserted while the refiner lives, as it holds the twin until then.
  if (sample->getTwin()) m_twin->insertSample(sample->getTwin());
}

void ShellEdgeTesselation::insertSample(BoundaryUVPoint* sample) {
  const double t = sample->getParameter();
  const auto before = std::ranges::adjacent_find(m_samples, [t](const auto& a, const auto& b) {
    // True where t lies between two neighbours, whichever way the parameters run. For 0.9, 0.5,
    // 0.1 and t = 0.3 it first holds at 0.5 and 0.1. A t outside the samples inserts nothing.
    return (t > a->getParameter()) != (t > b->getParameter());
  });
  if (before == m_samples.end()) return;
  m_samples.insert(before + 1, sample);
  changed.send();
}

BoundarySample ShellEdgeTesselation::createImprintSample(double parameter, tessMeshVertex* vertex,
                                                         const krLinear::Point2& uv) {
  // The normal comes from the surface at uv, while the position is that of the vertex passed in.
  // The sample is not yet part of the edge.
  const FacePoint p = evaluateFace(getFace().getFaceSurface(), uv);
  BoundarySample sample = new BoundaryUVPoint(this, parameter, vertex, p.uv, p.normal);
  sample->markImprint();
  return sample;
}

void ShellEdgeTesselation::insertAfter(const BoundaryUVPoint* previous, BoundaryUVPoint* sample) {
  // The previous sample must belong to this edge: a stranger has index -1, which would put the new
  // one at the front. No signal is sent here, unlike in insertSample.
  m_samples.insert(m_samples.begin() + indexOfSample(previous) + 1, sample);
}

void ShellEdgeTesselation::moveFirstSample(const Point& point) {
  getFirstSample()->setPoint(point);
  changed.send();
}

void ShellEdgeTesselation::moveLastSample(const Point& point) {
  getLastSample()->setPoint(point);
  changed.send();
}

int ShellEdgeTesselation::indexOfSample(const BoundaryUVPoint* sample) const {
  // Compares identity, not parameter or position.
  const auto found = std::find(m_samples.begin(), m_samples.end(), sample);
  return found == m_samples.end() ? -1 : int(found - m_samples.begin());
}

}  // namespace krTess
