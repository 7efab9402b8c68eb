#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// Splines and surfaces for tests, and comparing their shapes.

namespace shapes {

// Owns a kernel object for the length of a test.
template <class T>
class Owned {
 public:
  Owned(T* ob = nullptr) : m_ob(ob) {}
  Owned(Owned&& other) : m_ob(std::exchange(other.m_ob, nullptr)) {}
  Owned& operator=(Owned&& other) {
    std::swap(m_ob, other.m_ob);
    return *this;
  }
  ~Owned() { nq_delete(&m_ob); }
  operator T*() const { return m_ob; }
  T* operator->() const { return m_ob; }
  T* operator+() const { return m_ob; }
  T** address() { return &m_ob; }
  T* release() { return std::exchange(m_ob, nullptr); }

 private:
  T* m_ob;
};
using Spline = Owned<nq_spline>;
using Curve = Owned<nq_curve>;
using Surface = Owned<nq_surface>;

struct Layout {
  int deg, spans, mult;  // inner knots have multiplicities from 1 to mult
  int rat, form;
};
inline std::string name(const Layout& k) {
  return "degree " + std::to_string(k.deg) + ", spans " + std::to_string(k.spans) + ", mult " +
         std::to_string(k.mult) + (k.rat ? ", rational" : "") + ", form " + std::to_string(k.form);
}

inline std::vector<Layout> layouts() {
  std::vector<Layout> all;
  for (int deg : {1, 2, 3, 5, 7})
    for (int spans : {1, 2, 5})
      for (int rat : {0, 1}) {
        all.push_back({deg, spans, 1, rat, 0});
        if (deg > 1 && spans > 1) all.push_back({deg, spans, deg, rat, 0});
        if (deg > 1 && spans > deg) all.push_back({deg, spans, 1, rat, 2});
      }
  return all;
}

// Random knots and points; the interval starts at 1.
inline Spline spline(const Layout& k, int dim = 3, unsigned seed = 1) {
  std::mt19937 random(seed);
  const auto uniform = [&](double a, double b) { return a + (b - a) * (random() / 4294967296.0); };
  std::vector<double> inner{1};
  for (int i = 0; i < k.spans; ++i) {
    const double t = inner.back() + uniform(0.5, 2);
    const int copies = i + 1 < k.spans ? 1 + random() % k.mult : 1;
    inner.insert(inner.end(), copies, t);
  }
  const int n = int(inner.size()) - 1;
  std::vector<double> t(n + 2 * k.deg - 1);
  for (int i = 1 - k.deg; i < n + k.deg; ++i) {
    const double period = inner.back() - inner.front();
    t[i + k.deg - 1] = i >= 0 && i <= n ? inner[i]
                       : k.form != 2    ? (i < 0 ? inner.front() : inner.back())
                       : i < 0          ? inner[i + n] - period
                                        : inner[i - n] + period;
  }
  nq_spline* s = nq_bld_bs(dim, nullptr, nullptr, 0, k.deg, n, k.rat);
  Spline knots(nq_bs_array(k.deg, n, t.data(), dim + k.rat));
  nq_bs_transfer(knots, s);
  s->dim = dim;
  s->rat = k.rat;
  s->form = k.form;
  int i = 0;
  std::vector<double*> points;
  for (nq_cnd* node = s->first; node; node = node->next, ++i) {
    points.push_back(node->crd);
    for (int c = 0; c < dim; ++c) node->crd[c] = uniform(-10, 10);
    if (k.rat) node->crd[dim] = uniform(0.5, 2);
    if (k.form == 2 && i >= n) nq_V_copy(points[i - n], node->crd, dim + k.rat);
  }
  return s;
}

// One span over [0, 1]. The points have `dim` coordinates, and a weight when they have one more.
inline Spline bezier(int dim, const std::vector<std::vector<double>>& points) {
  const int rat = int(points[0].size()) > dim;
  Spline s(nq_bld_bs(dim, nullptr, nullptr, 0, int(points.size()) - 1, 1, rat));
  nq_cnd* node = s->first;
  for (const std::vector<double>& P : points) {
    nq_V_copy(P.data(), node->crd, dim + rat);
    node = node->next;
  }
  return s;
}

// Lines from corner to corner, of degree 1 or as pen tools draw them: cubics that stand still at
// both ends, since their handles lie there.
inline Spline linesAlong(const std::vector<std::array<double, 3>>& corners, int degree) {
  const int lines = int(corners.size()) - 1;
  std::vector<double> knots;
  for (int i = 0; i <= lines; ++i) knots.insert(knots.end(), degree, i);
  Spline s(nq_bs_array(degree, degree * (lines - 1) + 1, knots.data(), 3));
  nq_cnd* node = s->first;
  for (int i = 0; i <= lines; ++i)
    for (int copies = i % lines ? degree : (degree + 1) / 2; copies > 0;
         --copies, node = node->next)
      nq_V_copy(corners[i].data(), node->crd, 3);
  return s;
}
inline Spline penLines(const std::vector<std::array<double, 3>>& corners) {
  return linesAlong(corners, 3);
}

// A sphere of radius 1 whose north pole is one point only within the tolerance, as in CAD files.
inline Surface sphereWithNoisyPole() {
  const double O[3] = {};
  Surface s(nq_srf_sph(O, 1, nullptr));
  for (nq_snd* node = s->first->nv; node && node->nv; node = node->nv->nv) node->crd[2] += 1e-7;
  return s;
}

inline Surface surface(const Layout& u, const Layout& v, unsigned seed = 1) {
  Spline a = spline(u, 3, seed), b = spline(v, 3, seed + 1);
  Surface s(nq_bld_srf_uv_bs(3, a, b));
  std::mt19937 random(seed);
  const auto uniform = [&](double a, double b) { return a + (b - a) * (random() / 4294967296.0); };
  for (nq_snd* row = s->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv) {
      for (int c = 0; c < 3; ++c) node->crd[c] = uniform(-10, 10);
      if (s->ratu) node->crd[3] = uniform(0.5, 2);
    }
  return s;
}

// Largest distance at 60 parameters, the second object's interval mapped linearly onto the first's.
template <class T>
double distance(const T* a, const T* b) {
  double da[2], db[2], worst = 0;
  if (nq_domain(a, da) != 0 || nq_domain(b, db) != 0) return 1e300;
  for (int i = 0; i <= 60; ++i) {
    const double f = i / 60.0;
    double P[8] = {}, Q[8] = {};
    nq_eval1_0(da[0] + f * (da[1] - da[0]), a, P);
    nq_eval1_0(db[0] + f * (db[1] - db[0]), b, Q);
    worst = std::max(worst, nq_v_dist(P, Q, 8));
  }
  return worst;
}
inline double distance(const nq_surface* a, const nq_surface* b) {
  double da[4], db[4], worst = 0;
  if (nq_domain(a, da) != 0 || nq_domain(b, db) != 0) return 1e300;
  for (int i = 0; i <= 20; ++i)
    for (int j = 0; j <= 20; ++j) {
      const double f = i / 20.0, g = j / 20.0;
      double P[3] = {}, Q[3] = {};
      nq_eval2_0(da[0] + f * (da[2] - da[0]), da[1] + g * (da[3] - da[1]), a, P);
      nq_eval2_0(db[0] + f * (db[2] - db[0]), db[1] + g * (db[3] - db[1]), b, Q);
      worst = std::max(worst, nq_v_dist(P, Q, 3));
    }
  return worst;
}

// Every rule of the spline's record: number of nodes and points, shared knot cells, links.
inline void expectSound(const nq_spline* s) {
  const nq_cnd* node = s->first;
  int leading = 0, all = 0, points = 0;
  for (; node->prev; node = node->prev) ++leading;
  EXPECT_EQ(leading, s->deg - 1);
  for (const nq_cnd* at = node; at; at = at->next, ++all) {
    points += at->crd != nullptr;
    if (!at->next) break;
    EXPECT_EQ(at->next->prev, at);
    EXPECT_EQ(at->kn == at->next->kn, *at->next->kn - *at->kn <= NQ_tol_knot);
  }
  EXPECT_EQ(all + 1, s->n + 2 * s->deg - 1);
  EXPECT_EQ(points, s->n + s->deg);
  const nq_cnd* end = s->first;
  for (int i = 0; i < s->n; ++i) end = end->next;
  EXPECT_EQ(end, s->end);
}

}  // namespace shapes
