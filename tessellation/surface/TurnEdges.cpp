// Lawson's local search, with how well the worse of two triangles faces as the surface does as the
// measure. Each turn makes that better, or leaves it and takes away a triangle that the
// neighbouring face may have, too. So it ends. A face on which no triangle stands up costs one look
// at each.
#include "tessellation/surface/TurnEdges.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "krLinear/operations.h"

namespace krTess {

namespace {

using krLinear::Vector;
using Triangle = std::array<int, 3>;

class EdgeTurner {
 public:
  EdgeTurner(const FaceSurface& face, const kr::vector<int>& successors,
             const kr::vector<NeighbourFaces>& neighbours, compactMeshWorkSpace& mesh)
      : m_face(face), m_successors(successors), m_neighbours(neighbours), m_mesh(mesh) {}

  void run() {
    for (int i = 0; i < m_mesh.triangles.size(); i += 3) addIfStanding(i);
    if (m_open.empty()) return;
    for (int i = 0; i < m_mesh.triangles.size(); i += 3) link(i);
    while (!m_open.empty()) {
      const int i = m_open.back();
      m_open.pop_back();
      turnBestSide(i);
    }
  }

 private:
  struct Turn {
    int other = -1;  // where the triangle beyond the side begins; -1 for a side that stays
    Triangle first, second;
    double facing;
  };

  Triangle triangleAt(int i) const {
    return {m_mesh.triangles[i], m_mesh.triangles[i + 1], m_mesh.triangles[i + 2]};
  }
  static std::uint64_t keyOf(int from, int to) { return std::uint64_t(from) << 32 | unsigned(to); }
  bool isOnBorder(int vertex) const { return vertex < m_successors.size(); }
  bool isOnBorder(const Triangle& t) const {
    return std::ranges::all_of(t, [this](int corner) { return isOnBorder(corner); });
  }
  bool leadsTo(int a, int b) const { return isOnBorder(a) && m_successors[a] == b; }

  void addIfStanding(int i) {
    // Of two triangles back to back one stands up by at least half the angle between the faces. At
    // a blade that is next to nothing, but there all corners are on the border to one other face.
    constexpr double kLeastFacing = 0.94, kFlat = 1 - 1e-9;  // 20 and 0.003 degrees
    const Triangle t = triangleAt(i);
    if (!isOnBorder(t)) return;
    const double least = mayBeShared(t) ? kFlat : kLeastFacing;
    if (facing(t, sumOfNormals(t)) < least && facing(t) < least) m_open.push_back(i);
  }

  // Whether the same face is beyond the border at all corners, and so may have this triangle, too.
  bool mayBeShared(const Triangle& t) const {
    return isOnBorder(t) && std::ranges::any_of(m_neighbours[t[0]], [&](int face) {
             return face >= 0 && std::ranges::count(m_neighbours[t[1]], face) &&
                    std::ranges::count(m_neighbours[t[2]], face);
           });
  }

  Vector sumOfNormals(const Triangle& t) const {
    return m_mesh.normals[t[0]] + m_mesh.normals[t[1]] + m_mesh.normals[t[2]];
  }

  // The cosine of the angle to the surface, in the triangle's middle: on a crease the corners have
  // the normals of one side. 1 for a triangle without area.
  double facing(const Triangle& t) const {
    const auto& uvs = m_mesh.uvs;
    const krLinear::Point2 middle((uvs[t[0]].x + uvs[t[1]].x + uvs[t[2]].x) / 3,
                                  (uvs[t[0]].y + uvs[t[1]].y + uvs[t[2]].y) / 3);
    return facing(t, evaluateFace(m_face, middle).normal);
  }
  double facing(const Triangle& t, const Vector& normal) const {
    const auto& p = m_mesh.points;
    const Vector area = cross(p[t[1]] - p[t[0]], p[t[2]] - p[t[0]]);
    const double size = std::sqrt(area.length2() * normal.length2());
    return size > 0 ? (m_face.flipNormal ? -(area * normal) : area * normal) / size : 1;
  }

  // Where a border is folded, two triangles may pass a side the same way. It stays.
  void link(int i) {
    const Triangle t = triangleAt(i);
    for (int k = 0; k < 3; ++k) {
      const auto [entry, isNew] = m_triangleAt.emplace(keyOf(t[k], t[(k + 1) % 3]), i);
      if (!isNew) entry->second = -1;
    }
  }

  void turnBestSide(int i) {
    Turn best;
    for (int k = 0; k < 3; ++k) {
      const Turn turn = turnOf(i, k);
      if (turn.other >= 0 && (best.other < 0 || turn.facing > best.facing)) best = turn;
    }
    if (best.other < 0) return;
    const int a = best.first[1], b = best.second[2];
    m_triangleAt.erase(keyOf(a, b));
    m_triangleAt.erase(keyOf(b, a));
    replace(i, best.first);
    replace(best.other, best.second);
    for (const Triangle& t : {best.first, best.second}) {
      for (int k = 0; k < 3; ++k) {
        const auto beyond = m_triangleAt.find(keyOf(t[(k + 1) % 3], t[k]));
        if (beyond != m_triangleAt.end() && beyond->second >= 0) addIfStanding(beyond->second);
      }
    }
  }

  void replace(int i, const Triangle& t) {
    for (int k = 0; k < 3; ++k) {
      m_mesh.triangles[i + k] = t[k];
      int& at = m_triangleAt.try_emplace(keyOf(t[k], t[(k + 1) % 3])).first->second;
      if (at >= 0) at = i;
    }
  }

  // Of the side that begins at corner k.
  Turn turnOf(int i, int k) const {
    constexpr double kLeastGain = 1e-3, kSame = 1e-9;
    const Triangle t = triangleAt(i);
    const int a = t[k], b = t[(k + 1) % 3], apex = t[(k + 2) % 3];
    const auto beyond = m_triangleAt.find(keyOf(b, a));
    if (leadsTo(a, b) || leadsTo(b, a) || beyond == m_triangleAt.end() || beyond->second < 0)
      return {};
    const Triangle u = triangleAt(beyond->second);
    const int opposite = u[0] + u[1] + u[2] - a - b;
    const Turn turn{beyond->second, {apex, a, opposite}, {apex, opposite, b}, 0};
    if (m_triangleAt.contains(keyOf(apex, opposite)) ||
        m_triangleAt.contains(keyOf(opposite, apex)))
      return {};
    for (const Triangle& piece : {t, u, turn.first, turn.second})
      if (!m_mesh.hasWidth(piece)) return {};
    const double after = std::min(facing(turn.first), facing(turn.second));
    const bool separates = mayBeShared(t) && !mayBeShared(turn.first) && !mayBeShared(turn.second);
    if (after < std::min(facing(t), facing(u)) + (separates ? -kSame : kLeastGain)) return {};
    return {turn.other, turn.first, turn.second, after};
  }

  const FaceSurface& m_face;
  const kr::vector<int>& m_successors;
  const kr::vector<NeighbourFaces>& m_neighbours;
  compactMeshWorkSpace& m_mesh;
  std::vector<int> m_open;
  std::unordered_map<std::uint64_t, int> m_triangleAt;  // by side; -1 for one that must stay
};

}  // namespace

void turnEdgesAtBorder(const FaceSurface& face, const kr::vector<int>& successors,
                       const kr::vector<NeighbourFaces>& neighbours, compactMeshWorkSpace& mesh) {
  EdgeTurner(face, successors, neighbours, mesh).run();
}

}  // namespace krTess
