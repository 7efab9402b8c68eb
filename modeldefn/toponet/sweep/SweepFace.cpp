// Each side of the profile is swept along the path of its start, which gives the path of its end
// and so of the next side's start. The last side closes the ring between two known paths. All
// curves are computed before the first edit.
#include "modeldefn/toponet/sweep/SweepFace.h"

#include <optional>

#include "modeldefn/curvenet/editing/Rail.h"
#include "modeldefn/toponet/curves/EdgeChain.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/cut/FaceCut.h"
#include "modeldefn/toponet/cut/SplitFace.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"
#include "modeldefn/toponet/sweep/Rails.h"

namespace krModeling::CNetTopo {
namespace {

using KernelCurve = krNQ::NQSharedHandle<nq_spline>;
using Rails = kr::vector<kr::Reference<Monorail>>;

KernelCurve shared(const SplineRef& curve) { return kernelSpline(curve).release(); }

// For each coedge the path of its start, and its own curve at the far end.
struct SweptCurves {
  kr::vector<SplineRef> paths, profiles;
};

std::optional<SweptCurves> computeCurves(const Tolerances& tolerances,
                                         const kr::vector<Coedge>& coedges,
                                         const kr::vector<SplineRef>& rails) {
  SweptCurves curves{rails, {}};
  const int n = coedges.size();
  for (int k = 0; k < n; ++k) {
    const SplineRef side = curveFromVertex(tolerances, coedges[k].edge());
    const KernelCurve rib = shared(coedges[k].curveReversed() ? reversedCopy(side) : side);
    const KernelCurve path = shared(curves.paths[k]);
    const int next = (k + 1) % n;
    const bool knowsBoth = next != k && next < curves.paths.size();
    krModeling::Rail builder;
    if (!rib || !path) return {};
    if (knowsBoth ? !builder.computeBiRail(rib, path, shared(curves.paths[next]))
                  : !builder.computeMonoRail(rib, path))
      return {};
    if (!knowsBoth) curves.paths.append(compactSpline(builder.getRail2().get()));
    curves.profiles.append(compactSpline(builder.getRib2().get()));
    if (!curves.profiles.back()) return {};
  }
  return curves;
}

// The curve runs the way of the link; a reversed link gets an edge and a curve that run back.
EdgeLink addLink(Topology& topology, Vertex from, Vertex to, const SplineRef& curve,
                 bool reversed) {
  const Edge edge = reversed ? topology.allocEdge(to, from) : topology.allocEdge(from, to);
  setCurveWithEndPoints(topology, edge, reversed ? reversedCopy(curve) : curve, false);
  return {edge, reversed};
}

// Cuts the face between two split rails from the end of the first to that of the second. Null when
// there is none.
Edge crossSplit(const Tolerances& tolerances, Topology& topology, const Rails& rails,
                const SplineRef& profile) {
  for (Coedge coedge : coedgesOf(rails[0]->rail())) {
    const Face face = faceOf(coedge);
    if (!adjacent(face, rails[1]->rail())) continue;
    const Vertex from = rails[0]->end(), to = rails[1]->end();
    Face newFace;
    return face.surface() ? SplitFace(tolerances, topology)(face, from, to, newFace)
                          : cutFace(topology, face, {from, to, profile, nullptr}, newFace);
  }
  return {};
}

void buildSweep(const Tolerances& tolerances, Topology& topology, const kr::vector<Coedge>& coedges,
                const Rails& rails, const SweptCurves& curves, Edge crossEdge) {
  const int n = coedges.size();
  kr::vector<EdgeLink> sides;  // from each corner to its swept vertex
  for (const auto& rail : rails) sides.append({rail->rail(), rail->reversed()});
  for (int k = rails.size(); k < n; ++k) {
    const SplineRef& path = curves.paths[k];
    const Vertex swept = topology.allocVertex(pointAt(*path, domainOf(*path).max));
    sides.append(addLink(topology, coedges[k].v1(), swept, path, rails[0]->reversed()));
  }

  kr::vector<Edge> capEdges;
  kr::vector<bool> capReversed;
  for (int k = 0; k < n; ++k) {
    const EdgeLink &near = sides[k], &far = sides[(k + 1) % n];
    EdgeLink swept{crossEdge, false};
    if (k > 0 || !crossEdge) {
      swept = addLink(topology, near.v2(), far.v2(), curves.profiles[k], coedges[k].reversed());
      const Face wall = topology.allocFace(nullptr);
      topology.allocLoop(wall, near.edge, near.reversed, swept.edge, swept.reversed, far.edge,
                         !far.reversed, coedges[k].edge(), !coedges[k].reversed());
      setBoundarySurface(topology, wall);
    }
    capEdges.append(swept.edge);
    capReversed.append(swept.reversed);
  }
  const Face cap = topology.allocFace(nullptr);
  topology.allocLoop(cap, capEdges, capReversed);
  setCapSurface(tolerances, topology, cap);
}

}  // namespace

const SweepInfo* SweepFace::select(int index) const {
  if (index < 0 || index >= numValidSweeps()) return nullptr;
  const SweepInfo& sweep = m_sweeps[index];
  for (int k = 0; k < sweep.rails.size(); ++k)
    if (!adjacent(sweep.rails[k], sweep.coedges[k].v1())) return nullptr;
  return &sweep;
}

void SweepFace::getRails(int index, kr::vector<Entity>& rails) const {
  if (const SweepInfo* sweep = select(index))
    for (Edge rail : sweep->rails) rails.append(rail);
}

KernelCurve SweepFace::sweepOrigin(int index) const {
  const SweepInfo* sweep = select(index);
  return sweep ? shared(Monorail(sweep->rails[0], sweep->coedges[0].v1()).curve()) : nullptr;
}

KernelCurve SweepFace::sweepPoint(int index, const krLinear::Point& point) const {
  const KernelCurve rail = sweepOrigin(index);
  if (!rail) return {};
  krLinear::Point start;
  nq_set_pt_soe_bs(rail.get(), 0, coordinates(start));
  krModeling::Rail builder;
  return builder.computeMonoRail(shared(lineCurve(start, point)), rail) ? builder.getRail2()
                                                                        : nullptr;
}

void SweepFace::sweep(int index, double t) {
  const SweepInfo* sweep = select(index);
  if (!sweep) return;
  Rails rails;
  bool splits = true;
  for (int k = 0; k < sweep->rails.size(); ++k) {
    rails.append(new Monorail(sweep->rails[k], sweep->coedges[k].v1()));
    const krLinear::Point stop = rails[k]->evaluate(t);
    if (!rails[k]->curve() || m_tolerances.isG0(stop, rails[k]->start().position())) return;
    splits = splits && !m_tolerances.isG0(stop, rails[k]->end().position());
  }
  kr::vector<SplineRef> paths;
  for (const auto& rail : rails)
    paths.append(trimmedCopy(rail->curve(), rail->getParam(0), rail->getParam(splits ? t : 1)));
  const std::optional<SweptCurves> curves = computeCurves(m_tolerances, sweep->coedges, paths);
  if (!curves) return;

  for (Coedge coedge : sweep->coedges) restartAtVertex(m_tolerances, m_topology, coedge.edge());
  Edge crossEdge;
  if (splits) {
    for (auto& rail : rails) rail = rail->split(m_topology, m_tolerances, t)->asMonorail();
    if (rails.size() == 2)
      crossEdge = crossSplit(m_tolerances, m_topology, rails, curves->profiles[0]);
  }
  buildSweep(m_tolerances, m_topology, sweep->coedges, rails, *curves, crossEdge);
}

}  // namespace krModeling::CNetTopo
