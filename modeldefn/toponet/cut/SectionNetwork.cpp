#include "modeldefn/toponet/cut/SectionNetwork.h"

#include <utility>

#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point2;

Point2 startOf(const CurveOnSurface& curve) { return uvAt(*curve.uv, domainOf(*curve.uv).min); }
Point2 endOf(const CurveOnSurface& curve) { return uvAt(*curve.uv, domainOf(*curve.uv).max); }

bool isSame(const Point2& a, const Point2& b, const Point2& domainSize) {
  constexpr double kGap = 1e-6;  // of the domain: more than rounding
  return std::abs(a.x - b.x) < kGap * domainSize.x && std::abs(a.y - b.y) < kGap * domainSize.y;
}

// Searches in depth. A surface has few saddles at one height, so nothing is sorted.
class Network {
 public:
  Network(const std::vector<CurveOnSurface>& sections, const Point2& domainSize) {
    for (const CurveOnSurface& section : sections)
      m_arms.push_back({section,
                        {nodeAt(startOf(section), m_arms.size(), domainSize),
                         nodeAt(endOf(section), m_arms.size(), domainSize)}});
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

  size_t nodeAt(const Point2& uv, size_t arm, const Point2& domainSize) {
    const auto node =
        std::ranges::find_if(m_nodes, [&](const Node& n) { return isSame(n.uv, uv, domainSize); });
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

bool goesOn(const CurveOnSurface& curve, const CurveOnSurface& next, const Point2& domainSize) {
  return isSame(endOf(curve), startOf(next), domainSize);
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
                                        const Point2& domainSize) {
  return Network(sections, domainSize).ways();
}

}  // namespace krModeling::CNetTopo
