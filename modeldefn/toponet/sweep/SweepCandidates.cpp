#include "modeldefn/toponet/sweep/SweepCandidates.h"

#include <optional>

#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/sweep/Rails.h"

namespace krModeling::CNetTopo {
namespace {

using Coedges = kr::vector<Coedge>;

Coedges rotated(Coedges coedges, int first) {
  std::ranges::rotate(coedges, coedges.begin() + first);
  return coedges;
}

// The edge that could be a rail from the corner where the coedge starts.
Edge railAt(Coedge coedge) {
  for (Coedge other : coedgesOf(coedge.v1()))
    if (other.loop() != coedge.loop() && other.edge().numCoedges() == 1) return other.edge();
  return {};
}

Edge otherEdgeAt(Coedge coedge) {
  for (Coedge other : coedgesOf(coedge.v1()))
    if (other.edge() != coedge.edge() && other.edge() != coedge.prevLoopCoedge().edge())
      return other.edge();
  return {};
}

// The four coedges, turned so that their corners have the degrees d, d, 2, 2. Beside a seam the
// first two would be one.
std::optional<Coedges> withDegrees(const Coedges& coedges, int d) {
  for (int first = 0; first < 4; ++first) {
    const Coedges turned = rotated(coedges, first);
    if (!turned[0].periodic() && std::ranges::equal(turned, std::array{d, d, 2, 2}, {},
                                                    [](Coedge c) { return c.v1().degree(); }))
      return turned;
  }
  return {};
}

void addMonorails(const Coedges& coedges, std::vector<SweepInfo>& sweeps) {
  const auto hasRail = [](Coedge coedge) { return bool(railAt(coedge)); };
  if (std::ranges::count_if(coedges, hasRail) != 1) return;
  const int corner = std::ranges::find_if(coedges, hasRail) - coedges.begin();
  const SweepInfo sweep{rotated(coedges, corner), {railAt(coedges[corner])}};
  // A closed edge is offered in its own right, and as a loop with one railed corner.
  if (coedges.size() == 1 && coedges[0].periodic()) sweeps.push_back(sweep);
  sweeps.push_back(sweep);
}

krLinear::Normal directionAway(Edge edge, Vertex from) {
  const SplineRef curve = Monorail(edge, from).curve();
  return curve ? derivativeAt(*curve, domainOf(*curve).min).normalized() : krLinear::Normal();
}

void addBirailsOfNeighbours(const Coedges& coedges, std::vector<SweepInfo>& sweeps) {
  const Vertex corner = coedges[0].v1();
  Coedges others = coedgesOf(coedges[0].edge());
  others.erase(std::ranges::find(others, coedges[0]));
  if (others.size() < 2 || faceOf(others[0]) == faceOf(others[1])) return;
  SweepInfo found[2];
  double scores[2];
  for (int i : {0, 1}) {
    if (others[i].loop().size() != 4) return;
    Edge first = others[i].prevLoopCoedge().edge(), second = others[i].nextLoopCoedge().edge();
    if (!adjacent(first, corner)) std::swap(first, second);
    found[i] = {coedges, {first, second}};
    scores[i] = directionAway(coedges[3].edge(), corner) * directionAway(first, corner);
  }
  const int best = scores[1] > scores[0];
  sweeps.push_back(found[best]);
  sweeps.push_back(found[1 - best]);
}

}  // namespace

std::vector<SweepInfo> findSweeps(Face face) {
  const Coedges coedges = coedgesOf(face ? face.firstLoop() : Loop());
  std::vector<SweepInfo> sweeps;
  addMonorails(coedges, sweeps);
  if (coedges.size() != 4) return sweeps;
  if (const std::optional<Coedges> turned = withDegrees(coedges, 3))
    sweeps.push_back({*turned, {otherEdgeAt((*turned)[0]), otherEdgeAt((*turned)[1])}});
  if (const std::optional<Coedges> turned = withDegrees(coedges, 4))
    addBirailsOfNeighbours(*turned, sweeps);
  return sweeps;
}

}  // namespace krModeling::CNetTopo
