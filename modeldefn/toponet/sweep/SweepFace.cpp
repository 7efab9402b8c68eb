// The outline is swept as one rib, of whose surface each wall is a part; inner loops go with it.
// All curves and surfaces are computed before the first edit.
#include "modeldefn/toponet/sweep/SweepFace.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/EdgeChain.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/cut/FaceCut.h"
#include "modeldefn/toponet/cut/SplitFace.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"
#include "modeldefn/toponet/surfaces/PullBack.h"
#include "modeldefn/toponet/sweep/Rails.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {
namespace {

using KernelCurve = krNQ::NQSharedHandle<nq_spline>;
using Rails = kr::vector<kr::Reference<Monorail>>;
using krLinear::AffineMatrix, krLinear::Point, krLinear::Vector;

KernelCurve shared(const SplineRef& curve) { return kernelSpline(curve).release(); }

// The coedge's curve from corner to corner, over [0, 1].
SplineRef sideOf(const Tolerances& tolerances, Coedge coedge) {
  const SplineRef curve = curveFromVertex(tolerances, coedge.edge());
  const SplineRef side = withEndsAt(coedge.curveReversed() ? reversedCopy(curve) : curve,
                                    coedge.v1().position(), coedge.v2().position());
  if (side) krNQ::reparameterise(*side, 0, 1);
  return side;
}

// Those that sweep a wall. At a pole a loop goes on elsewhere in the same place, across an edge
// without a curve or none at all.
kr::vector<Coedge> withoutPoles(const Tolerances& tolerances, const kr::vector<Coedge>& coedges) {
  kr::vector<Coedge> sides;
  for (Coedge coedge : coedges)
    if (coedge.edge().curve() || !tolerances.isG0(coedge.v1().position(), coedge.v2().position()))
      sides.append(coedge);
  return sides;
}

struct SweptSide {
  SurfaceRef wall;  // u runs along the rail, v along the side
  SplineRef path;   // of the side's start
  SplineRef farSide;
};
using SweptSides = kr::vector<SweptSide>;

// Sweeps sides that follow each other over [0, 1] each, from the rail on or, if they lead back,
// from the second rail to the first. Either way they go by the first one: where the second leans
// another way, what follows that would cross the rest. Nothing on failure.
SweptSides sweepSides(const kr::vector<SplineRef>& sides, const SplineRef& rail,
                      const SplineRef& secondRail = nullptr, bool leadBack = false) {
  krNQ::OwnedCurve rib = kernelCurve(sides);
  if (leadBack) nq_crv_rev_dir(rib);
  const krNQ::Owned<nq_shell> shell(
      nq_sh_ribs_2rail(kernelCurve(rail), kernelCurve(secondRail), 1, rib.address(), nullptr));
  if (!shell || !shell->face) return {};
  if (leadBack) nq_srf_rev_dir_v(shell->face->srf);
  krLinear::Range1d u, v;
  if (krNQ::domain(shell->face->srf, u, v) != 0) return {};
  SweptSides swept;
  for (int k = 0; k < sides.size(); ++k) {
    const double low[] = {u.min, v.min + k}, high[] = {u.max, v.min + k + 1};
    const krNQ::OwnedSurface part(nq_srf_sub_uvbox(low, high, shell->face->srf));
    if (!part) return {};
    nq_set_formuv(part);
    nq_set_poleuv(part);
    const SurfaceRef wall = compactSurface(part);
    SplineRef farSide = isoCurve(wall, 0, u.max);
    // Beside an arc it would have weights.
    if (krLinear::ParamLine line; krNQ::isStraight(*sides[k], line) && farSide)
      farSide = bezierCurve({pointAt(*farSide, low[1]), pointAt(*farSide, high[1])});
    swept.append({wall, isoCurve(wall, 1, low[1]), farSide});
    if (!swept.back().path || !farSide) return {};
  }
  return swept;
}

// Between two rails lies the first side. The others are one rib from the second rail back to the
// first.
SweptSides sweepOutline(const kr::vector<SplineRef>& sides, const kr::vector<SplineRef>& rails) {
  if (rails.size() == 1) return sweepSides(sides, rails[0]);
  kr::vector<SplineRef> others = sides;
  others.erase(others.begin());
  SweptSides swept = sweepSides({sides[0]}, rails[0], rails[1]);
  const SweptSides next = sweepSides(others, rails[0], rails[1], true);
  if (swept.isEmpty() || next.isEmpty()) return {};
  swept.append(next);
  return swept;
}

// Lines from and to the rails go along, so that the hole moves as the outline does.
SweptSides sweepHole(const kr::vector<SplineRef>& sides, const kr::vector<SplineRef>& rails) {
  if (sides.isEmpty() || !sides[0]) return {};
  const bool isBetween = rails.size() == 2;
  const Point start = pointAt(*sides[0], domainOf(*sides[0]).min);
  kr::vector<SplineRef> rib{
      bezierCurve({pointAt(*rails.back(), domainOf(*rails.back()).min), start})};
  rib.append(sides);
  if (isBetween) rib.append(bezierCurve({start, pointAt(*rails[0], domainOf(*rails[0]).min)}));
  SweptSides swept = sweepSides(rib, rails[0], isBetween ? rails[1] : nullptr, isBetween);
  if (swept.isEmpty()) return {};
  swept.erase(swept.begin());
  if (isBetween) swept.erase(swept.end() - 1);
  return swept;
}

// The motion that takes what stands at the start of the rail to its end.
AffineMatrix motionAlong(const SplineRef& rail) {
  const Point start = pointAt(*rail, domainOf(*rail).min), aside = start + Vector::xAxis;
  const SweptSides swept =
      sweepSides({bezierCurve({start, aside}), bezierCurve({aside, aside + Vector::yAxis})}, rail);
  AffineMatrix motion;
  if (swept.isEmpty()) return motion;
  Point corners[3];
  krNQ::evaluateEndPoints(*swept[0].farSide, corners[0], corners[1]);
  krNQ::evaluateEndPoints(*swept[1].farSide, corners[1], corners[2]);
  const Vector x = corners[1] - corners[0], y = corners[2] - corners[1];
  motion.setFrame(corners[0], x, y, cross(x, y));
  return motion.translate(-start.asVector());
}

// Along one rail a curved face ends in itself, moved.
void setCap(const Tolerances& tolerances, Topology& topology, Face cap, Face face,
            const kr::vector<SplineRef>& rails) {
  if (krLinear::Plane plane;
      rails.size() == 1 && !isFaceBoundaryPlanar(tolerances, cap, plane) &&
      setSurfaceAndPullBack(topology, tolerances, cap,
                            transformedSurface(face, motionAlong(rails[0])), kModReplaced))
    topology.setFaceOrientation(cap, face.reversed());
  else
    setCapSurface(tolerances, topology, cap);
}

// The curve runs the way of the link; a reversed link gets an edge and a curve that run back.
EdgeLink addLink(Topology& topology, Vertex from, Vertex to, const SplineRef& curve,
                 bool reversed) {
  const Edge edge = reversed ? topology.allocEdge(to, from) : topology.allocEdge(from, to);
  setCurveWithEndPoints(topology, edge, reversed ? reversedCopy(curve) : curve, false);
  return {edge, reversed};
}

// The one of the first rail's faces that has the second, too. Null when there is none.
Face faceBetween(const Rails& rails) {
  for (Coedge coedge : coedgesOf(rails[0]->rail()))
    if (adjacent(faceOf(coedge), rails[1]->rail())) return faceOf(coedge);
  return {};
}

// Cuts that face between the ends of the rails.
Edge crossSplit(const Tolerances& tolerances, Topology& topology, const Rails& rails,
                const SplineRef& profile) {
  const Face face = faceBetween(rails);
  if (!face) return {};
  const Vertex from = rails[0]->end(), to = rails[1]->end();
  Face newFace;
  return face.surface() ? SplitFace(tolerances, topology)(face, from, to, newFace)
                        : cutFace(topology, face, {from, to, profile, nullptr}, newFace);
}

// The edge of the face between the rails that leads from end to end, where the rails are followed
// as far as it reaches.
Edge farSideBetween(const Rails& rails) {
  for (Coedge coedge : coedgesOf(faceBetween(rails)))
    if (adjacent(coedge.edge(), rails[0]->end()) && adjacent(coedge.edge(), rails[1]->end()))
      return coedge.edge();
  return {};
}

bool runsAlong(const Tolerances& tolerances, Coedge coedge, const SplineRef& farSide) {
  const SplineRef side = sideOf(tolerances, coedge);
  const krLinear::Range1d domain = domainOf(*farSide);
  return side && std::ranges::all_of(std::array{0.0, 0.3, 0.7, 1.0}, [&](double share) {
           return tolerances.isG0(pointAt(*side, share),
                                  pointAt(*farSide, std::lerp(domain.min, domain.max, share)));
         });
}

// The loop from the first far side on, or nothing if it runs elsewhere.
kr::vector<Coedge> inStep(const Tolerances& tolerances, Loop loop, const SweptSides& swept) {
  kr::vector<Coedge> coedges = withoutPoles(tolerances, coedgesOf(loop));
  for (int turn = 0; turn < coedges.size(); ++turn) {
    if (std::ranges::equal(coedges, swept, [&](Coedge coedge, const SweptSide& side) {
          return runsAlong(tolerances, coedge, side.farSide);
        }))
      return coedges;
    std::ranges::rotate(coedges, coedges.begin() + 1);
  }
  return {};
}

// The loops of a face that lies where the cap would, as the first one does at the end of a closed
// rail. Nothing if there is none.
kr::vector<kr::vector<Coedge>> loopsAtEnd(const Tolerances& tolerances, Vertex end,
                                          const kr::vector<SweptSides>& swept) {
  for (Coedge atEnd : coedgesOf(end)) {
    const kr::vector<Loop> loops = loopsOf(faceOf(atEnd));
    if (loops.size() != swept.size()) continue;
    kr::vector<kr::vector<Coedge>> found;
    for (int i = 0; i < loops.size(); ++i) found.append(inStep(tolerances, loops[i], swept[i]));
    if (std::ranges::none_of(found, &kr::vector<Coedge>::isEmpty)) return found;
  }
  return {};
}

// Builds the walls on one loop; the result is the loop at the far end. The first corners have their
// paths already, and the first far side may be there with its wall, or the whole far loop without
// walls. Where the loop runs back along an edge, as in a slit, so does the far one, and nothing
// stands between.
kr::vector<EdgeLink> buildWalls(Topology& topology, const kr::vector<Coedge>& coedges,
                                const SweptSides& swept, const kr::vector<EdgeLink>& rails,
                                Edge farSide, const kr::vector<Coedge>& loopThere) {
  const int n = coedges.size();
  const bool runsBack = !rails.isEmpty() && rails[0].reversed;
  const auto endOf = [&](int k) { return coedges[(k + 1) % n].v1(); };  // also across a pole
  kr::map<Edge, int> uses;
  for (Coedge coedge : coedges) ++uses[coedge.edge()];
  kr::set<Vertex> feet;  // of walls
  for (int k = 0; k < n; ++k)
    if (uses[coedges[k].edge()] == 1) feet.insert(coedges[k].v1()), feet.insert(endOf(k));

  kr::map<Vertex, EdgeLink> paths;
  kr::map<Vertex, Vertex> ends;
  for (int k = 0; k < n; ++k) {
    const Vertex corner = coedges[k].v1();
    if (ends.contains(corner)) continue;
    if (k < rails.size()) {
      paths[corner] = rails[k], ends[corner] = rails[k].v2();
      continue;
    }
    const SplineRef& path = swept[k].path;
    const Vertex end = ends[corner] =
        loopThere.isEmpty() ? topology.allocVertex(pointAt(*path, domainOf(*path).max))
                            : loopThere[k].v1();
    if (feet.contains(corner)) paths[corner] = addLink(topology, corner, end, path, runsBack);
  }

  kr::map<Edge, EdgeLink> farSides;
  kr::vector<EdgeLink> farLoop;
  for (int k = 0; k < n; ++k) {
    const Coedge coedge = coedges[k];
    const Vertex from = ends[coedge.v1()], to = ends[endOf(k)];
    if (farSides.contains(coedge.edge())) {
      const EdgeLink there = farSides[coedge.edge()];
      farLoop.append({there.edge, !there.reversed});
      continue;
    }
    const bool isThere = k == 0 && farSide;
    const EdgeLink side = isThere ? EdgeLink{farSide, farSide.v1() != from}
                          : loopThere.isEmpty()
                              ? addLink(topology, from, to, swept[k].farSide, coedge.reversed())
                              : EdgeLink{loopThere[k].edge(), loopThere[k].reversed()};
    farSides[coedge.edge()] = side;
    farLoop.append(side);
    if (isThere || uses[coedge.edge()] > 1) continue;
    const EdgeLink near = paths[coedge.v1()], next = paths[endOf(k)];
    const Loop wall = topology.allocLoop(topology.allocFace(nullptr), near.edge, near.reversed,
                                         side.edge, side.reversed, next.edge, !next.reversed,
                                         coedge.edge(), !coedge.reversed());
    setSurfaceOnRim(topology, wall.firstCoedge(), swept[k].wall);
  }
  return farLoop;
}

void addLoop(Topology& topology, Face face, const kr::vector<EdgeLink>& links) {
  kr::vector<Edge> edges;
  kr::vector<bool> reversed;
  for (const EdgeLink& link : links) edges.append(link.edge), reversed.append(link.reversed);
  topology.allocLoop(face, edges, reversed);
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

KernelCurve SweepFace::sweepPoint(int index, const Point& point) const {
  const SweepInfo* sweep = select(index);
  const SplineRef rail =
      sweep ? Monorail(sweep->rails[0], sweep->coedges[0].v1()).curve() : nullptr;
  if (!rail) return {};
  const SplineRef rib = bezierCurve({pointAt(*rail, domainOf(*rail).min), point});
  const SweptSides swept = sweepSides({rib}, rail);
  return swept.isEmpty() ? nullptr : shared(isoCurve(swept[0].wall, 1, 1));
}

void SweepFace::sweep(int index, double t) {
  const SweepInfo* sweep = select(index);
  if (!sweep) return;
  Rails rails;
  bool splits = true;
  for (int k = 0; k < sweep->rails.size(); ++k) {
    rails.append(new Monorail(sweep->rails[k], sweep->coedges[k].v1()));
    const Point stop = rails[k]->evaluate(t);
    if (!rails[k]->curve() || m_tolerances.isG0(stop, rails[k]->start().position())) return;
    splits = splits && !m_tolerances.isG0(stop, rails[k]->end().position());
  }
  kr::vector<SplineRef> paths;
  for (const auto& rail : rails)
    paths.append(trimmedCopy(rail->curve(), rail->getParam(0), rail->getParam(splits ? t : 1)));

  const Loop outline = sweep->coedges[0].loop();
  kr::vector<kr::vector<Coedge>> loops{
      rails.size() == 1 ? withoutPoles(m_tolerances, sweep->coedges) : sweep->coedges};
  for (Loop loop : loopsOf(outline.face()))
    if (loop != outline) loops.append(withoutPoles(m_tolerances, coedgesOf(loop)));
  kr::vector<SweptSides> swept;
  for (const kr::vector<Coedge>& loop : loops) {
    kr::vector<SplineRef> sides;
    for (Coedge coedge : loop) sides.append(sideOf(m_tolerances, coedge));
    swept.append(swept.isEmpty() ? sweepOutline(sides, paths) : sweepHole(sides, paths));
    if (swept.back().isEmpty()) return;
  }

  kr::vector<kr::vector<Coedge>> loopsThere;
  if (!splits) loopsThere = loopsAtEnd(m_tolerances, rails[0]->end(), swept);
  for (const auto* some : {&loops, &loopsThere})
    for (const kr::vector<Coedge>& loop : *some)
      for (Coedge coedge : loop) restartAtVertex(m_tolerances, m_topology, coedge.edge());
  if (splits)
    for (auto& rail : rails) rail = rail->split(m_topology, m_tolerances, t)->asMonorail();
  Edge farSide;
  if (rails.size() == 2)
    farSide = splits ? crossSplit(m_tolerances, m_topology, rails, swept[0][0].farSide)
                     : farSideBetween(rails);
  kr::vector<EdgeLink> railLinks;
  for (const auto& rail : rails) railLinks.append({rail->rail(), rail->reversed()});
  loopsThere.setSize(loops.size());
  kr::vector<kr::vector<EdgeLink>> farLoops{
      buildWalls(m_topology, loops[0], swept[0], railLinks, farSide, loopsThere[0])};
  for (int i = 1; i < loops.size(); ++i)
    farLoops.append(buildWalls(m_topology, loops[i], swept[i], {}, {}, loopsThere[i]));
  if (!loopsThere[0].isEmpty()) return;
  const Face cap = m_topology.allocFace(nullptr);
  for (const kr::vector<EdgeLink>& loop : farLoops) addLoop(m_topology, cap, loop);
  setCap(m_tolerances, m_topology, cap, outline.face(), paths);
}

}  // namespace krModeling::CNetTopo
