/*
 * Strings the samples of a loop's edges into one closed (u, v) polygon, classifies points and
 * boxes against it and inserts samples into it. The samples, their (u, v) and the grouped runs are
 * cached behind separate flags; a change in an edge drops them all, and the getters rebuild what
 * is asked for. An insertion patches the sample list in place, and is mirrored first into the
 * neighbouring face's loop where the edge has a twin, so that both keep sharing vertices.
 */
#include "tessellation/boundary/ShellBoundaryTesselation.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"
#include "tessellation/boundary/ShellFaceTesselation.h"
#include "tessellation/mesh/tessMeshRegion.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

using krLinear::epsilonTol;
using krLinear::Point2;
using krLinear::Range2d;

namespace {

bool isSameUV(const Point2& a, const Point2& b) { return krLinear::equivalent(a, b, kSameUVTol); }

bool hasSamples(const kr::Reference<ShellEdgeTesselation>& edge) {
  return edge->isActive() && !edge->getSamples().isEmpty();
}

tessMeshEdge* meshEdgeBetween(const BoundaryUVPoint& from, const BoundaryUVPoint& to) {
  return from.getVertex()->edgeTo(to.getVertex().get(), to.getVertexUV().get());
}

}  // namespace

void ShellBoundaryTesselation::addEdge(const kr::Reference<ShellEdgeTesselation>& edge) {
  m_edges.append(edge);
  edge->changed.addCallback(new krRTB::FunctionVoidMember<ShellBoundaryTesselation>(
                                this, &ShellBoundaryTesselation::invalidate),
                            m_client);
}

void ShellBoundaryTesselation::tessellateEdges() {
  for (const auto& edge : m_edges) edge->createShellEdge();
  // This also holds for a loop without edges, which becomes invalid too.
  if (std::ranges::none_of(m_edges, [](const auto& edge) { return edge->isActive(); }))
    markInvalid();
}

void ShellBoundaryTesselation::sampleEdges() {
  for (const auto& edge : m_edges) edge->tesselate();
}

void ShellBoundaryTesselation::clear() {
  m_points.clear();
  invalidate();
  for (const auto& edge : m_edges) edge->clearSamples();
}

void ShellBoundaryTesselation::invalidate() {
  // The group borrows the sample list, so it can't outlast a change of the edges' samples.
  m_pointsCurrent = m_uvsCurrent = m_groupCurrent = false;
}

bool ShellBoundaryTesselation::checkArea() {
  constexpr double kNoArea = 1e-6;  // in (u, v): a thousandth of the usual domain, squared
  const bool hasArea = std::abs(polygonArea(getUVs())) >= kNoArea;
  if (!hasArea) markInvalid();
  return hasArea;
}

bool ShellBoundaryTesselation::runsBackwards() {
  const double area = polygonArea(getUVs());
  // Boundary 0 has to have a positive area and the others a negative one; an area of zero counts
  // as backwards for neither.
  return this == &m_face.getBoundary(0) ? area < 0 : area > 0;
}

const kr::vector<BoundarySample>& ShellBoundaryTesselation::getPoints() {
  if (!std::exchange(m_pointsCurrent, true)) rebuildPoints();
  return m_points;
}

void ShellBoundaryTesselation::rebuildPoints() {
  m_points.clear();
  for (int k = 0; k < m_edges.size(); ++k) {
    if (!hasSamples(m_edges[k])) continue;
    const kr::vector<BoundarySample>& samples = m_edges[k]->getSamples();
    // The first sample also stands for the last one of the edge before.
    if (const auto& before = m_edges[(k ? k : m_edges.size()) - 1]; hasSamples(before))
      samples.front()->combineFlags(*before->getLastSample(), *before->getLastSample());
    // Leaves out each edge's last sample: two edges with 4 and 3 samples give 3 + 2 points, and
    // the closing one makes 6.
    for (int i = 0; i < samples.size() - 1; ++i) {
      const bool inner = i > 0 && i < samples.size() - 2;
      samples[i]->setPartner(inner ? samples[i]->getTwin() : nullptr);
      m_points.append(samples[i]);
    }
  }
  if (!m_points.isEmpty()) m_points.append(m_points.front());
}

// The first sample stands at both ends of the list. With `wrap` the search skips position 0, so
// what it finds has a predecessor; without it, the first place is found, which has a successor. In
// A B C A, A is at 3 or at 0.
int ShellBoundaryTesselation::indexOfSample(const BoundaryUVPoint* sample, bool wrap) {
  if (getPoints().isEmpty()) return -1;
  const auto found = std::find(m_points.begin() + wrap, m_points.end(), sample);
  return found == m_points.end() ? -1 : int(found - m_points.begin());
}

const kr::vector<Point2>& ShellBoundaryTesselation::getUVs() {
  if (!std::exchange(m_uvsCurrent, true)) {
    m_uvs.clear();
    for (const BoundarySample& sample : getPoints()) m_uvs.append(sample->uv());
  }
  return m_uvs;
}

const Range2d& ShellBoundaryTesselation::getUVBox() {
  getPointGroup();
  return m_uvBox;
}

const BoundaryUVPointGroup& ShellBoundaryTesselation::getPointGroup() {
  if (!std::exchange(m_groupCurrent, true)) {
    m_pointGroup.build(getPoints());
    m_uvBox.setUnbounded();
    for (int run = 0; run < m_pointGroup.getNumRuns(); ++run)
      m_uvBox.unite(m_pointGroup.getRunBox(run));
  }
  return m_pointGroup;
}

boxBoundaryClassifyType ShellBoundaryTesselation::classifyBox(const Range2d& box) {
  // getUVBox also brings the group up to date, which the steps below use directly.
  if (box.contains(getUVBox(), epsilonTol)) return kBoxContainsLoop;
  if (!boxesMeet(box, m_uvBox, epsilonTol)) return kBoxOutside;
  const auto entersBox = [&box](const Point2& a, const Point2& b) {
    return isIntersection(box, a, b, 0);
  };
  if (m_pointGroup.anyRun([&](const Range2d& run) { return boxesMeet(box, run, epsilonTol); },
                          [&](int run) { return m_pointGroup.anySegment(run, entersBox); }))
    return kBoxCrossesLoop;
  // No segment enters the box, so it lies wholly on one side of the loop and its middle speaks for
  // all of it.
  return isPointInButNotOnPolygon(box.mid(), m_pointGroup, kSameUVTol) == krGeom::kOutsidePolygon
             ? kBoxOutside
             : kBoxInside;
}

krGeom::pointPolygonRelation ShellBoundaryTesselation::classifyPoint(const Point2& uv) {
  if (!getUVBox().contains(uv, epsilonTol)) return krGeom::kOutsidePolygon;
  return isPointInPolygon(uv, m_pointGroup, kSameUVTol);
}

// Puts a sample on the segment that ends at `next`, or moves an end of the segment there if it is
// near enough. Returns null if `next` isn't in the loop, the edge takes no imprints or the twin's
// loop refuses.
BoundaryUVPoint* ShellBoundaryTesselation::insertSampleAtUV(Point2 uv, BoundaryUVPoint* next) {
  m_face.clampToDomain(uv);
  const int index = indexOfSample(next, true);
  if (index < 0) return nullptr;
  BoundaryUVPoint* previous = m_points[index - 1].get();
  ShellEdgeTesselation& edge = *previous->getOwner();
  if (!edge.isImprintable()) return nullptr;
  const double toNext = distance(uv, next->uv());
  if (isSameUV(uv, next->uv())) return moveOnto(next, uv);
  if (isSameUV(uv, previous->uv())) return moveOnto(previous, uv);
  // Besides avoiding a needless sample, this keeps the division below from meeting a zero length.
  if (isSameUV(previous->uv(), next->uv()))
    return moveOnto(distance(uv, previous->uv()) < toNext ? previous : next, uv);

  // At the end of an edge `next` is the following edge's sample, with that edge's parameter.
  const BoundaryUVPoint* far = edge.sampleAfter(previous);
  // The weight of `previous`, capped because uv may lie off the segment. With three quarters of
  // the way left to `next`, s is 0.75, and parameters 6 at `previous` and 10 at `far` give 7.
  const double s = std::min(toNext / distance(previous->uv(), next->uv()), 1.0);
  const BoundarySample sample = edge.createImprintSample(
      std::lerp(far->getParameter(), previous->getParameter(), s),
      new tessMeshVertex(0, interpolate(far->point(), previous->point(), s), kImprintVertex), uv);
  // The twin's loop goes first: if it refuses, this loop's list is still untouched. On an opposite
  // twin the segment starts at the twin of `far`, whose weight is 1 - s. A missing twin there
  // isn't found in the list and counts as a refusal.
  if (previous->getTwin()) {
    const bool opposite = edge.isOppositeToTwin();
    if (!edge.getTwin()->getBoundary().insertTwinSample(
            *sample, (opposite ? far : previous)->getTwin(), opposite ? 1 - s : s))
      return nullptr;
  }
  insertAfter(previous, sample.get());
  return sample.get();
}

BoundaryUVPoint* ShellBoundaryTesselation::moveOnto(BoundaryUVPoint* sample, const Point2& uv) {
  sample->getVertexUV()->setUV(uv);
  // The order of the samples stays, but the boxes of the runs may no longer fit. The vertex in
  // space isn't moved, so the neighbour notices nothing.
  m_uvsCurrent = m_groupCurrent = false;
  return sample;
}

bool ShellBoundaryTesselation::insertTwinSample(BoundaryUVPoint& source, BoundaryUVPoint* start,
                                                double startWeight) {
  const int index = indexOfSample(start, false);
  if (index < 0) return false;
  const Point2& end = m_points[index + 1]->uv();
  // Taken from this face's own (u, v), since the two faces share only the place in space and the
  // weight along the segment.
  const Point2 uv = interpolate(end, start->uv(), startWeight);
  if (isSameUV(uv, start->uv()) || isSameUV(uv, end)) return false;
  const BoundarySample mirror =
      start->getOwner()->createImprintSample(source.getParameter(), source.getVertex().get(), uv);
  mirror->setTwin(&source);
  mirror->setPartner(&source);
  // Has to be found before the insertion, after which the next position holds the mirror sample.
  tessMeshEdge* meshEdge = meshEdgeBetween(*start, *m_points[index + 1]);
  insertAfter(start, mirror.get());
  // A mesh that already has this edge must get the shared vertex too, or a crack would open
  // towards the neighbour.
  if (meshEdge && m_face.getRegion()) {
    m_face.getRegion()->splitEdge(meshEdge, mirror->getVertex(), mirror->getVertexUV(),
                                  mirror->getVertexNormal());
    mirror->markEdge();
  }
  return true;
}

void ShellBoundaryTesselation::markBoundaryEdges() {
  for (int i = 1; i < getPoints().size(); ++i)
    if (tessMeshEdge* edge = meshEdgeBetween(*m_points[i - 1], *m_points[i]))
      edge->setIsOnBoundary(true);
}

// The edge gets the sample too, or it would be lost when the polygon is built again, while the
// neighbour's mesh keeps it. The sample lies on a segment, so the boxes stay as they are.
void ShellBoundaryTesselation::insertAfter(BoundaryUVPoint* previous, BoundaryUVPoint* sample) {
  const int index = indexOfSample(previous, false) + 1;
  // The position still holds the old successor here, so the flags come from both ends of the
  // segment.
  sample->combineFlags(*previous, *m_points[index]);
  m_points.insert(m_points.begin() + index, sample);
  previous->getOwner()->insertAfter(previous, sample);
  // The group stays current, because its runs find their ends again by pointer.
  m_uvsCurrent = false;
}

}  // namespace krTess
