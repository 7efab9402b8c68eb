#pragma once

#include <array>
#include <optional>
#include <vector>

#include "nqInternal/splines/SurfaceArrays.h"

namespace nqi {

// A surface as Bezier patches in a hierarchy of boxes, for searches. Patches are halved when a
// search asks for it and stay halved, so one tree serves one thread at a time. It holds copies and
// knows nothing of later changes of the surface.
class PatchTree {
 public:
  struct Node {
    double lo[2], hi[2];  // (u, v)
    nq_mmbox box;         // of the control points
    int child = -1;       // first of two neighbours, -1 when there are none yet
    int points = -1;      // of a patch: where its control points begin; -1 for a group of patches
    int depth = 0;        // how often the patch was halved
    double axis[3] = {};  // see normals()
    double angle = -1;
  };

  // With an offset the boxes hold the surface at that distance along the normals, while the points
  // stay those of s. Empty for a surface without spans, without normals for its offset, or with
  // points that fail hasDigits().
  explicit PatchTree(const nq_surface* s, double offset = 0);

  bool empty() const { return m_nodes.empty(); }
  int size() const { return int(m_nodes.size()); }
  // Node 0 holds everything. References last until the next call of children().
  const Node& operator[](int i) const { return m_nodes[i]; }
  int degree(int dir) const { return m_deg[dir]; }
  bool rational() const { return m_rational; }
  // Control points (i, j) of a patch, four values each at 4 (i (degree(1) + 1) + j): homogeneous,
  // the weight 1 when the surface is polynomial.
  const double* points(const Node& node) const { return m_points.data() + node.points; }
  // The first of a node's two children; the other one follows it.
  int children(int i);
  // A cone around the directions of the normals of the control net, an angle above pi / 2 when
  // they do not fit in a half space. It contains the patch's own normals as a rule.
  const Node& normals(int i);
  // Inner lines of u and of v where s, the tree's surface, has a crease; found when first asked
  // for.
  const std::array<std::vector<double>, 2>& creases(const nq_surface* s);
  // Range of the patch's points, offset included, along the unit vector D.
  void reach(const Node& node, const double* D, double& low, double& high) const;

 private:
  void setBox(Node& node) const;
  void findNormals(Node& node) const;
  int longerDirection(const Node& node) const;
  void group(int i, const std::vector<Node>& patches, int across, int u0, int u1, int v0, int v1);

  int m_deg[2];
  bool m_rational;
  double m_offset;
  std::vector<Node> m_nodes;
  std::optional<std::array<std::vector<double>, 2>> m_creases;
  std::vector<double> m_points;
};

// Squared distance of P from a box.
double distance2(const nq_mmbox& box, const double* P);

// The closest point of the surface of which `tree` was made, and its squared distance. *d2 comes in
// infinite, or uv and *d2 are a local minimum, which saves most of the search when it is the best.
bool closestPoint(const PatchTree& tree, const nq_surface* s, const double* P, double* uv,
                  double* d2);

}  // namespace nqi
