#include "modeldefn/toponet/cut/SectionNetwork.h"

#include <utility>

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point2;

Point2 startOf(const CurveOnSurface& curve) { return uvAt(*curve.uv, domainOf(*curve.uv).min); }
Point2 endOf(const CurveOnSurface& curve) { return uvAt(*curve.uv, domainOf(*curve.uv).max); }

// Ends that meet lie farther apart where the surface hardly moves, as at the start of a wall whose
// profile has no handle there. At a pole such ends belong to different sections.
bool isSame(const Point2& a, const Point2& b, const krNQ::nqCompactSurface& surface) {
  constexpr double kGap = 1e-6;   // of the domain: more than rounding
  constexpr double kNear = 0.01;  // the other side of a seam is farther
  const Point2 size = domainOf(surface).size();
  const auto isWithin = [&](double share) {
    return std::abs(a.x - b.x) < share * size.x && std::abs(a.y - b.y) < share * size.y;
  };
  return isWithin(kGap) ||
         (isWithin(kNear) && distance(pointAt(surface, a), pointAt(surface, b)) < NQ_tol_dist &&
          !nq_q_srf_at_pole(coordinates(a), krNQ::OwnedSurface(surface.toNQ())));
}

// Searches in depth. A surface has few saddles at one height, so nothing is sorted.
class Network {
 public:
  Network(const std::vector<CurveOnSurface>& sections, const krNQ::nqCompactSurface& surface) {
    for (const CurveOnSurface& section : sections)
      m_arms.push_back({section,
                        {nodeAt(startOf(section), m_arms.size(), surface),
                         nodeAt(endOf(section), m_arms.size(), surface)}});
  }

  std::vector<CurveOnSurface> ways() {
    std::vector<CurveOnSurface> all;
    findWays(all);
    for (Node& node : m_nodes)  // of a figure that hangs on no edge
      if (!std::exchange(node.reached, true)) findWays(all);
    return all;
  }

 private:
  struct Node {
    Point2 uv;
    size_t arm;  // the first that ends here
    bool reached = true;
  };
  struct Arm {
    CurveOnSurface section;
    size_t nodes[2];
    bool used = false;
  };

  size_t nodeAt(const Point2& uv, size_t arm, const krNQ::nqCompactSurface& surface) {
    const auto node =
        std::ranges::find_if(m_nodes, [&](const Node& n) { return isSame(n.uv, uv, surface); });
    if (node == m_nodes.end()) {
      m_nodes.push_back({uv, arm});
      return m_nodes.size() - 1;
    }
    if (node->arm != arm) node->reached = false;
    return node - m_nodes.begin();
  }

  void findWays(std::vector<CurveOnSurface>& ways) {
    for (size_t before = ways.size() + 1; before != ways.size();) {
      before = ways.size();
      for (size_t i = 0; i < m_arms.size(); ++i)
        for (int end : {0, 1}) {
          if (m_arms[i].used || !m_nodes[m_arms[i].nodes[end]].reached) continue;
          std::vector<CurveOnSurface> way;
          std::vector<bool> seen(m_nodes.size());
          if (leadsOn(i, end, way, seen)) ways.push_back(way.size() == 1 ? way[0] : joined(way));
        }
    }
  }

  // Whether the way can go along the arm from that end of it, and on to a node that was reached
  // before. Then it does, and its nodes are reached.
  bool leadsOn(size_t i, int end, std::vector<CurveOnSurface>& way, std::vector<bool>& seen) {
    const CurveOnSurface& section = m_arms[i].section;
    const size_t next = m_arms[i].nodes[!end];
    m_arms[i].used = true;
    way.push_back(end ? CurveOnSurface{reversedCopy(section.curve), reversedCopy(section.uv)}
                      : section);
    if (m_nodes[next].reached) return true;
    if (!seen[next]) {
      seen[next] = true;
      for (size_t k = 0; k < m_arms.size(); ++k)
        for (int from : {0, 1})
          if (!m_arms[k].used && m_arms[k].nodes[from] == next && leadsOn(k, from, way, seen)) {
            m_nodes[next].reached = true;
            return true;
          }
    }
    m_arms[i].used = false;
    way.pop_back();
    return false;
  }

  std::vector<Node> m_nodes;
  std::vector<Arm> m_arms;
};

}  // namespace

bool goesOn(const CurveOnSurface& curve, const CurveOnSurface& next,
            const krNQ::nqCompactSurface& surface) {
  return isSame(endOf(curve), startOf(next), surface);
}

CurveOnSurface joined(const std::vector<CurveOnSurface>& pieces) {
  kr::vector<SplineRef> curves, uvs;
  for (const CurveOnSurface& piece : pieces) {
    curves.append(piece.curve);
    uvs.append(piece.uv);
  }
  return {compactSpline(kernelCurve(curves).get()), compactSpline(kernelCurve(uvs).get())};
}

std::vector<CurveOnSurface> waysThrough(const std::vector<CurveOnSurface>& sections,
                                        const krNQ::nqCompactSurface& surface) {
  return Network(sections, surface).ways();
}

}  // namespace krModeling::CNetTopo
