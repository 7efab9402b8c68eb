#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"
#include "tessellation/stitch/AutoStitchImpl.h"

// Orients the faces by region growing: a set starts at the face that fits its neighbours best and
// takes in ring after ring, turning faces over to agree with it. Where a face cannot agree with all
// its neighbours, the shortest joints are given up. Each ring is found from the one before.

namespace krTess {
namespace {

using Face = AutoStitchFace;
using Side = AutoStitchFaceTwinEdge;

// Costs far above any score, so that faces with a partly or wholly open edge come last.
constexpr double kPartlyOpenCost = 1000, kOpenCost = 100000;
constexpr double kFullCover = 0.95;

// ---- Joints

void makeSides(AutoStitchImpl& stitcher) {
  for (Face& face : stitcher.faces)
    forEachEdge(face.nqFace, [&](nq_tedge* edge) {
      if (!edge->twin) return;
      face.twinEdges.push_back({.tedge = edge,
                                .face = &face,
                                .ownsCurve = edge->crv != nullptr,
                                .againstEdge = edge->rev != 0});
    });
  for (AutoStitchEdge& edge : stitcher.edges)
    for (EdgeClaim& claim : edge.claims)
      edge.face->twinEdges.push_back({.claim = &claim, .face = edge.face});
}

void link(Side& a, Side& b) {
  a.partner = &b;
  b.partner = &a;
}

void unlink(Side& side) {
  side.partner->partner = nullptr;
  side.partner = nullptr;
}

std::vector<Side*> sidesOf(const AutoStitchEdge& edge, const AutoStitchProjection& match) {
  std::vector<Side*> sides;
  for (const EdgeClaim& claim : edge.claims)
    if (claim.projection == &match) sides.push_back(claim.side);
  return sides;
}

void linkSides(AutoStitchImpl& stitcher) {
  std::unordered_map<const nq_tedge*, Side*> sideOf;
  for (Face& face : stitcher.faces)
    for (Side& side : face.twinEdges) {
      if (side.claim)
        side.claim->side = &side;
      else if (const auto twin = sideOf.find(side.tedge->twin); twin != sideOf.end())
        link(side, *twin->second);
      else
        sideOf[side.tedge] = &side;
    }
  for (const AutoStitchProjection& match : stitcher.matches) {
    const std::vector<Side*> first = sidesOf(*match.first, match);
    std::vector<Side*> second = sidesOf(*match.second, match);  // as many
    if (match.reversed) std::ranges::reverse(second);
    for (size_t i = 0; i < first.size(); ++i) link(*first[i], *second[i]);
  }
}

bool runsSameWay(const EdgeClaim& a, const EdgeClaim& b) {
  constexpr int kSteps = 4;
  const auto pointOf = [](const EdgeClaim& claim, int step) {
    const double t = std::lerp(claim.range.min, claim.range.max, double(step) / kSteps);
    return claim.ownEdge().polyline.eval(t);
  };
  double along = 0, against = 0;
  for (int step = 0; step <= kSteps; ++step) {
    const krLinear::Point p = pointOf(a, step);
    along += distance2(p, pointOf(b, step));
    against += distance2(p, pointOf(b, kSteps - step));
  }
  return against > along;
}

// The earlier side of a new joint keeps its curve. Open edges all run with their own.
void chooseCurves(AutoStitchImpl& stitcher) {
  for (Face& face : stitcher.faces)
    for (Side& side : face.twinEdges) {
      if (!side.claim || side.partner->ownsCurve) continue;
      side.ownsCurve = true;
      side.partner->againstEdge = !runsSameWay(*side.claim, *side.partner->claim);
    }
}

// ---- Costs

void setCosts(AutoStitchImpl& stitcher) {
  std::vector<bool> hasOpenEdge(stitcher.faces.size());
  for (Face& face : stitcher.faces) {
    face.cost = 0;
    forEachEdge(face.nqFace, [&](const nq_tedge* edge) {
      if (!edge->twin && !edge->crv) hasOpenEdge[face.index] = true;
    });
  }
  for (const AutoStitchEdge& edge : stitcher.edges) {
    double score = 0, cover = 0;
    for (const EdgeClaim& claim : edge.claims) {
      score += claim.projection->score;
      cover += claim.projection->firstFraction();
    }
    if (edge.claims.empty()) {
      hasOpenEdge[edge.face->index] = true;
    } else if (cover < kFullCover) {
      edge.face->cost += kPartlyOpenCost;
      edge.face->incomplete = true;
    } else {
      edge.face->cost += score;
    }
  }
  for (Face& face : stitcher.faces) {
    if (!hasOpenEdge[face.index]) continue;
    face.cost += kOpenCost;
    face.incomplete = true;
  }
}

// ---- Sets

void turnOver(Face& face) {
  face.reversed = !face.reversed;
  face.flip = !face.flip;
}

bool sense(const Side& side) { return side.againstEdge != side.face->reversed; }

double claimLength(const EdgeClaim& claim) {
  return claim.ownEdge().polyline.getLength(claim.range.min, claim.range.max);
}

class GrowingSet {
 public:
  GrowingSet(AutoStitchImpl& stitcher, Face& seed)
      : m_stitcher(stitcher), m_number(stitcher.numConnectedSets++), m_ring{&seed} {
    assignRing(m_number);
  }

  void grow() {
    while (findNextRing()) {
      // First each face against the set, then against the set with the ring in it.
      for (int round = 0; round < 2; ++round) {
        for (Face* face : m_ring) settle(*face);
        assignRing(-1);
        std::erase_if(m_ring, [&](const Face* face) { return !bordersSet(*face); });
        assignRing(m_number);
      }
    }
  }

 private:
  bool leadsIntoSet(const Side& side) const {
    return side.partner && side.partner->face->setNumber == m_number;
  }
  bool bordersSet(const Face& face) const {
    return std::ranges::any_of(face.twinEdges, [&](const Side& s) { return leadsIntoSet(s); });
  }
  void assignRing(int number) {
    for (Face* face : m_ring) face->setNumber = number;
  }

  // Incomplete faces wait until no other is left; from then on they are taken as they come.
  bool findNextRing() {
    std::vector<Face*> next;
    for (const Face* face : m_ring)
      for (const Side& side : face->twinEdges) {
        Face* neighbour = side.partner ? side.partner->face : nullptr;
        if (!neighbour || neighbour->setNumber >= 0) continue;
        (neighbour->incomplete && !m_takesIncomplete ? m_waiting : next).push_back(neighbour);
      }
    if (next.empty()) {
      m_takesIncomplete = true;
      next.swap(m_waiting);
    }
    std::ranges::sort(next);  // by address, which is the order of the shell
    next.erase(std::unique(next.begin(), next.end()), next.end());
    m_ring = std::move(next);
    return !m_ring.empty();
  }

  // Until the face agrees with the set along all joints that are left.
  void settle(Face& face) {
    for (;;) {
      int consistentCount = 0, inconsistentCount = 0;
      for (const Side& side : face.twinEdges)
        if (leadsIntoSet(side))
          ++(sense(side) != sense(*side.partner) ? consistentCount : inconsistentCount);
      if (inconsistentCount == 0) return;
      if (m_stitcher.preserveSurfaceNormal) return untwinAll(face);
      if (consistentCount == 0) return turnOver(face);
      untwinShortest(face);
    }
  }

  void untwin(Side& side) {
    unlink(side);
    ++m_stitcher.numUntwinned;
  }

  void untwinAll(Face& face) {
    for (Side& side : face.twinEdges)
      if (leadsIntoSet(side)) untwin(side);
  }

  // Joints that the shell had before go last.
  void untwinShortest(Face& face) {
    Side* shortest = nullptr;
    double least = 0;
    for (Side& side : face.twinEdges) {
      if (!leadsIntoSet(side)) continue;
      const double length = side.claim ? claimLength(*side.claim) : HUGE_VAL;
      if (!shortest || length < least) shortest = &side, least = length;
    }
    untwin(*shortest);
  }

  AutoStitchImpl& m_stitcher;
  const int m_number;
  std::vector<Face*> m_ring, m_waiting;
  bool m_takesIncomplete = false;
};

void growSets(AutoStitchImpl& stitcher) {
  std::vector<Face*> seeds;
  for (Face& face : stitcher.faces) seeds.push_back(&face);
  std::ranges::stable_sort(seeds, {}, &Face::cost);
  for (Face* seed : seeds)
    if (seed->setNumber < 0) GrowingSet(stitcher, *seed).grow();
}

// Most faces of each set get the side that suits all faces around.
void followMajority(AutoStitchImpl& stitcher) {
  std::vector<int> flipSurplus(stitcher.numConnectedSets);
  for (const Face& face : stitcher.faces)
    flipSurplus[face.setNumber] += face.flip != face.isTurned ? 1 : -1;
  for (Face& face : stitcher.faces)
    if (flipSurplus[face.setNumber] > 0) turnOver(face);
}

}  // namespace

void orientFaces(AutoStitchImpl& stitcher) {
  makeSides(stitcher);
  linkSides(stitcher);
  chooseCurves(stitcher);
  setCosts(stitcher);
  growSets(stitcher);
  followMajority(stitcher);
}

std::vector<int> findTwinnedSets(const AutoStitchImpl& stitcher) {
  std::vector<int> sets(stitcher.faces.size(), -1);
  std::vector<int> pending;
  int numSets = 0;
  const auto reach = [&](int face) {
    if (sets[face] >= 0) return;
    sets[face] = numSets;
    pending.push_back(face);
  };
  for (int seed = 0; seed < int(sets.size()); ++seed) {
    if (sets[seed] >= 0) continue;
    reach(seed);
    while (!pending.empty()) {
      const int face = pending.back();
      pending.pop_back();
      forEachEdge(stitcher.faces[face].nqFace, [&](const nq_tedge* edge) {
        if (edge->twin) reach(stitcher.faceIndex.at(edge->twin->bnd->face));
      });
    }
    ++numSets;
  }
  return sets;
}

void assignSetsWithoutMatching(AutoStitchImpl& stitcher) {
  const std::vector<int> sets = findTwinnedSets(stitcher);
  for (AutoStitchFace& face : stitcher.faces) face.setNumber = sets[face.index];
  stitcher.numConnectedSets = sets.empty() ? 0 : *std::ranges::max_element(sets) + 1;
}

}  // namespace krTess
