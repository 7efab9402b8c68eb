#include "nqInternal/search/PatchTree.h"

#include <algorithm>
#include <cmath>

#include "nq/nq_vector.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/Box.h"
#include "nqInternal/splines/Creases.h"
#include "nqInternal/splines/SurfacePartials.h"

// A bounding volume hierarchy over the grid of spans, halved by index. Each span becomes a Bezier
// patch by one matrix per direction, so building is linear in the patches. Boxes hold their patches
// by the convex hull property, and get close with the square of the size as patches are halved.

namespace nqi {
namespace {

// The non-empty spans of one direction, each with the matrix that turns its B-spline points into
// Bezier points.
struct Spans {
  std::vector<int> at;
  std::vector<double> matrices;

  Spans(const SurfaceArrays& s, int dir) {
    const int m = s.deg[dir], width = m + 1;
    std::vector<double> rows(width * width);
    for (int k = 0; k < s.n[dir]; ++k) {
      if (!(s.knot(dir, k) < s.knot(dir, k + 1))) continue;
      at.push_back(k);
      const double* kn = &s.t[dir][k];   // 2 m knots around the span
      for (int j = 0; j < width; ++j) {  // the blossom of the span's start m - j times, its end j
        std::fill(rows.begin(), rows.end(), 0.0);
        for (int i = 0; i < width; ++i) rows[i * width + i] = 1;
        for (int r = 1; r <= m; ++r) {
          const double x = kn[r <= j ? m : m - 1];
          for (int i = 0; i <= m - r; ++i) {
            const double f = (x - kn[i + r - 1]) / (kn[i + m] - kn[i + r - 1]);
            double* row = &rows[i * width];
            for (int c = 0; c < width; ++c) row[c] = (1 - f) * row[c] + f * row[width + c];
          }
        }
        matrices.insert(matrices.end(), rows.begin(), rows.begin() + width);
      }
    }
  }
};

// A line of points of four values: every `step`-th one.
struct Line {
  double* first;
  int step;
};

// to (i) = sum of M (i, k) from (k).
void multiply(const double* M, int width, Line from, Line to) {
  for (int i = 0; i < width; ++i, to.first += 4 * to.step) {
    Four sum = {};
    for (int k = 0; k < width; ++k)
      sum = addProduct(sum, M[i * width + k], loadFour(from.first + 4 * k * from.step));
    __builtin_memcpy(to.first, &sum, sizeof sum);
  }
}

}  // namespace

double distance2(const nq_mmbox& box, const double* P) {
  double d2 = 0;
  for (int i = 0; i < 3; ++i) {
    const double d = std::max({box.min[i] - P[i], P[i] - box.max[i], 0.0});
    d2 += d * d;
  }
  return d2;
}

PatchTree::PatchTree(const nq_surface* surface, double offset) : m_offset(offset) {
  if (!surface || !surface->first || surface->dim != 3) return;
  const SurfaceArrays s = load(surface);
  if (!hasDigits(offset) || !std::ranges::all_of(s.P, hasDigits)) return;
  m_rational = s.rat;
  m_deg[0] = s.deg[0], m_deg[1] = s.deg[1];
  const Spans u(s, 0), v(s, 1);
  if (u.at.empty() || v.at.empty()) return;

  const int wu = m_deg[0] + 1, wv = m_deg[1] + 1, size = 4 * wu * wv, columns = s.points(1);
  std::vector<double> net(size_t(4) * s.points(0) * columns), strip(size_t(4) * wu * columns);
  for (size_t k = 0; k < net.size() / 4; ++k) {
    std::copy_n(&s.P[k * s.stride()], 3, &net[4 * k]);
    net[4 * k + 3] = s.rat ? s.P[k * s.stride() + 3] : 1;
  }
  std::vector<Node> patches(u.at.size() * v.at.size());
  m_points.resize(patches.size() * size);
  m_nodes.reserve(2 * patches.size());
  for (size_t i = 0; i < u.at.size(); ++i) {
    for (int c = 0; c < columns; ++c)
      multiply(&u.matrices[i * wu * wu], wu, {&net[4 * (size_t(u.at[i]) * columns + c)], columns},
               {&strip[4 * c], columns});
    for (size_t j = 0; j < v.at.size(); ++j) {
      Node& node = patches[i * v.at.size() + j];
      node.points = int(&node - patches.data()) * size;
      for (int r = 0; r < wu; ++r)
        multiply(&v.matrices[j * wv * wv], wv, {&strip[4 * (r * columns + v.at[j])], 1},
                 {&m_points[node.points + 4 * r * wv], 1});
      node.lo[0] = s.knot(0, u.at[i]), node.hi[0] = s.knot(0, u.at[i] + 1);
      node.lo[1] = s.knot(1, v.at[j]), node.hi[1] = s.knot(1, v.at[j] + 1);
      setBox(node);
    }
  }
  // What is a mere line has no normals, and so no offset.
  const auto hasNormals = [](const Node& node) { return nq_v_dot(node.axis, node.axis, 3) > 0; };
  if (offset != 0 && std::ranges::none_of(patches, hasNormals)) return;
  m_nodes.emplace_back();
  group(0, patches, int(v.at.size()), 0, int(u.at.size()), 0, int(v.at.size()));
}

void PatchTree::setBox(Node& node) const {
  if (m_offset == 0) {
    const double* P = points(node);
    Four low = loadFour(P) / P[3], high = low;
    for (int i = (m_deg[0] + 1) * (m_deg[1] + 1); --i > 0;) {
      P += 4;
      const Four x = m_rational ? loadFour(P) / P[3] : loadFour(P);
      low = x < low ? x : low;
      high = x > high ? x : high;
    }
    for (int c = 0; c < 3; ++c) node.box.min[c] = low[c], node.box.max[c] = high[c];
    return;
  }
  static constexpr double kAxes[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  findNormals(node);
  for (int c = 0; c < 3; ++c) reach(node, kAxes[c], node.box.min[c], node.box.max[c]);
}

void PatchTree::reach(const Node& node, const double* D, double& low, double& high) const {
  low = HUGE_VAL, high = -HUGE_VAL;
  const double* P = points(node);
  for (int i = 0; i < (m_deg[0] + 1) * (m_deg[1] + 1); ++i, P += 4) {
    const double x = nq_v_dot(P, D, 3) / P[3];
    low = std::min(low, x);
    high = std::max(high, x);
  }
  if (m_offset == 0) return;
  // The normals' part along D, from the angles that their cone makes with it. A little more, as the
  // cone is that of the control net.
  const double to = std::acos(std::clamp(nq_v_dot(node.axis, D, 3), -1.0, 1.0));
  const double turn = node.angle < 0 ? M_PI : 1.1 * node.angle + 1e-9;
  const double most = std::cos(std::max(0.0, to - turn)),
               least = std::cos(std::min(M_PI, to + turn));
  low += std::min(m_offset * least, m_offset * most);
  high += std::max(m_offset * least, m_offset * most);
}

void PatchTree::group(int i, const std::vector<Node>& patches, int across, int u0, int u1, int v0,
                      int v1) {
  if (u1 - u0 == 1 && v1 - v0 == 1) {
    m_nodes[i] = patches[u0 * across + v0];
    return;
  }
  const int first = int(m_nodes.size());
  m_nodes.resize(first + 2);
  if (u1 - u0 >= v1 - v0) {
    const int middle = (u0 + u1) / 2;
    group(first, patches, across, u0, middle, v0, v1);
    group(first + 1, patches, across, middle, u1, v0, v1);
  } else {
    const int middle = (v0 + v1) / 2;
    group(first, patches, across, u0, u1, v0, middle);
    group(first + 1, patches, across, u0, u1, middle, v1);
  }
  const Node &a = m_nodes[first], &b = m_nodes[first + 1];
  Node& node = m_nodes[i];
  node.child = first;
  for (int c : {0, 1}) node.lo[c] = a.lo[c], node.hi[c] = b.hi[c];
  for (int c = 0; c < 3; ++c) {
    node.box.min[c] = std::min(a.box.min[c], b.box.min[c]);
    node.box.max[c] = std::max(a.box.max[c], b.box.max[c]);
  }
}

// The direction with the longer sides of the control net. An offset lengthens or shortens them by
// what it moves their one end more than the other: around a thin rod, far out, they are the longer
// ones.
int PatchTree::longerDirection(const Node& node) const {
  const int wu = m_deg[0] + 1, wv = m_deg[1] + 1;
  const double* P = points(node);
  const auto leg = [&](int from, int step) {
    const Four A = loadFour(P + 4 * from), B = loadFour(P + 4 * (from + step));
    return m_rational ? B / B[3] - A / A[3] : B - A;
  };
  Four stretch[2] = {};
  for (int corner = 0; corner < 4 && m_offset != 0; ++corner) {
    const int atU = corner / 2, atV = corner % 2;
    const Four U = leg(atU * (wu - 2) * wv + atV * (wv - 1), wv),
               V = leg(atU * (wu - 1) * wv + atV * (wv - 2), 1);
    const double u[3] = {U[0], U[1], U[2]}, v[3] = {V[0], V[1], V[2]};
    double N[3];
    nq_V_AxB(u, v, N);
    if (!nq_V_unit(N, N, 3)) nq_V_copy(node.axis, N, 3);  // at a pole
    const Four half = m_offset / 2 * Four{N[0], N[1], N[2], 0};
    stretch[0] += atU ? half : -half;
    stretch[1] += atV ? half : -half;
  }
  double longest[2] = {};
  const auto measure = [&](int dir, const Four& side) {
    const Four D = m_deg[dir] * side + stretch[dir];
    longest[dir] = std::max(longest[dir], D[0] * D[0] + D[1] * D[1] + D[2] * D[2]);
  };
  for (int a = 0; a < wu; ++a)
    for (int b = 0; b < wv; ++b) {
      if (a + 1 < wu) measure(0, leg(a * wv + b, wv));
      if (b + 1 < wv) measure(1, leg(a * wv + b, 1));
    }
  return longest[0] >= longest[1] ? 0 : 1;
}

int PatchTree::children(int i) {
  if (m_nodes[i].child >= 0) return m_nodes[i].child;
  const int wu = m_deg[0] + 1, wv = m_deg[1] + 1, size = 4 * wu * wv;
  const int dir = longerDirection(m_nodes[i]);

  const int child = int(m_nodes.size());
  Node left = m_nodes[i];
  left.angle = -1;
  ++left.depth;
  Node right = left;
  left.points = int(m_points.size());
  right.points = left.points + size;
  m_points.resize(m_points.size() + 2 * size);
  double *L = &m_points[left.points], *R = &m_points[right.points];
  std::copy_n(points(m_nodes[i]), size, R);
  const int m = m_deg[dir], step = 4 * (dir == 0 ? wv : 1);
  const int lines = dir == 0 ? wv : wu, across = 4 * (dir == 0 ? 1 : wv);
  for (int line = 0; line < lines; ++line, L += across, R += across) {
    std::copy_n(R, 4, L);
    for (int r = 1; r <= m; ++r) {
      for (int k = 0; k <= m - r; ++k)
        for (int c = 0; c < 4; ++c)
          R[k * step + c] = 0.5 * (R[k * step + c] + R[(k + 1) * step + c]);
      std::copy_n(R, 4, L + r * step);
    }
  }
  left.hi[dir] = right.lo[dir] = 0.5 * (left.lo[dir] + left.hi[dir]);
  setBox(left);
  setBox(right);
  m_nodes.push_back(left);
  m_nodes.push_back(right);
  m_nodes[i].child = child;
  return child;
}

const std::array<std::vector<double>, 2>& PatchTree::creases(const nq_surface* s) {
  if (!m_creases) m_creases = {nqi::creases(s, 0), nqi::creases(s, 1)};
  return *m_creases;
}

const PatchTree::Node& PatchTree::normals(int i) {
  if (m_nodes[i].angle < 0) findNormals(m_nodes[i]);
  return m_nodes[i];
}

void PatchTree::findNormals(Node& node) const {
  node.angle = M_PI;
  std::fill_n(node.axis, 3, 0.0);
  if (node.points < 0) return;
  const int wu = m_deg[0] + 1, wv = m_deg[1] + 1;
  const double* P = points(node);
  Scratch<256> space(m_rational ? 4 * wu * wv : 1), N(12 * m_deg[0] * m_deg[1]);
  if (m_rational) {
    for (int k = 0; k < 4 * wu * wv; k += 4) nq_V_aA(1 / P[k + 3], P + k, space + k, 3);
    P = space;
  }

  // At a pole the points of the outermost row may lie NQ_tol_dist beside their first one.
  const auto noise = [](const double* leg, const double* other, bool outermost) {
    return outermost &&
           nq_v_dot(leg, leg, 3) < std::min(4 * NQ_tol_dist2, 1e-4 * nq_v_dot(other, other, 3));
  };
  // Each quad of the net has two legs in u and two in v: four normals, at its corners.
  int count = 0;
  for (int a = 0; a + 1 < wu; ++a)
    for (int b = 0; b + 1 < wv; ++b) {
      const double* Q = P + 4 * (a * wv + b);
      double U[2][3], V[2][3];
      for (int c = 0; c < 3; ++c) {
        U[0][c] = Q[4 * wv + c] - Q[c], U[1][c] = Q[4 * wv + 4 + c] - Q[4 + c];
        V[0][c] = Q[4 + c] - Q[c], V[1][c] = Q[4 * wv + 4 + c] - Q[4 * wv + c];
      }
      for (int corner : {0, 1, 2, 3}) {
        const double *u = U[corner / 2], *v = V[corner % 2];
        double* normal = N + 3 * count;
        nq_V_AxB(u, v, normal);
        // Legs of no length, as at a pole, leave a normal that means nothing.
        const double least = 1e-10 * std::max(nq_v_dot(u, u, 3), nq_v_dot(v, v, 3));
        if (noise(u, v, corner / 2 ? b + 2 == wv : b == 0) ||
            noise(v, u, corner % 2 ? a + 2 == wu : a == 0))
          continue;
        if (!nq_V_unit_eps(normal, normal, 3, std::max(least, 1e-300))) continue;
        nq_V_ApB(node.axis, normal, node.axis, 3);
        ++count;
      }
    }
  if (!nq_V_unit(node.axis, node.axis, 3)) return;
  double least = 1;
  for (int k = 0; k < count; ++k) least = std::min(least, nq_v_dot(N + 3 * k, node.axis, 3));
  node.angle = std::acos(std::clamp(least, -1.0, 1.0));
}

}  // namespace nqi
