#include "nqInternal/faces/AreaAndVolume.h"

#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/faces/TrimLoops.h"
#include "nqInternal/fitting/GaussRule.h"
#include "nqInternal/splines/Bernstein.h"

// Gauss quadrature between all knots, nested by Green's theorem. Every point on a boundary costs a
// pass over the patches beside it, so a face takes at most its patches times the points in each.

namespace nqi {
namespace {

// Integrates over a face by Green's theorem: along its boundaries over an antiderivative in one of
// the parameters, which is integrated in turn.
class FaceIntegral {
 public:
  // Without O the surface area. `points` per span and direction; 0 for as many as it takes.
  FaceIntegral(const nq_face* face, const double* O, int points = 0)
      : m_s(face->srf), m_O(O), m_periods(face->srf) {
    nq_domain(m_s, m_domain);
    addKnots(m_knots[0], m_s->first, &nq_snd::nu, &nq_snd::ku, m_s->nsu);
    addKnots(m_knots[1], m_s->first, &nq_snd::nv, &nq_snd::kv, m_s->nsv);
    // The flux of a polynomial surface is integrated exactly. Roots and quotients take more points,
    // unless there are so many patches that each is nearly flat.
    const bool harder = (m_s->ratu || !O) && m_knots[0].size() * m_knots[1].size() < 10000;
    const int enough = 3 * std::max(m_s->degu, m_s->degv) / 2 + (harder ? 5 : 1);
    m_points = points ? points : std::min(enough, 30);
    m_inner = 0;
    for (const nq_boundary* bnd : Ring(face->bnd))
      if (const int wrap = wrapDirection(bnd, m_periods); wrap >= 0) m_inner = 1 - wrap;
  }

  double run(const nq_face* face) {
    double sum = 0;
    if (!face->bnd) {
      m_inner = 0;
      return side(m_domain[2]);
    }
    double around = 0;  // how often the loops run around the surface
    for (const nq_boundary* bnd : Ring(face->bnd)) {
      double turn = 0;
      for (const nq_tedge* edge : Ring(bnd->te)) {
        if (!edge->pcrv || edge->pcrv->dim != 2) continue;
        for (const nq_spline* s : Ring(edge->pcrv->first)) {
          double ends[2][2];
          for (int end : {0, 1}) nq_set_pt_soe_bs(s, end, ends[end]);
          turn += ends[1][1 - m_inner] - ends[0][1 - m_inner];
          sum += along(s);
        }
      }
      if (const int wrap = wrapDirection(bnd, m_periods); wrap == 1 - m_inner)
        around += std::round(turn / m_periods.of[wrap]);
    }
    if (m_inner == 1) sum = -sum;  // Green's theorem has another sign there
    // A single loop around the surface may leave its far end inside.
    const double farEnds = m_inner == 1 ? around : -around;
    return farEnds > 0 ? sum + farEnds * side(m_domain[2 + m_inner]) : sum;
  }

 private:
  void addKnots(std::vector<double>& knots, const nq_snd* node, nq_snd* nq_snd::*next,
                double* nq_snd::*kn, int n) {
    for (int i = 0; i <= n && node; ++i, node = node->*next)
      if (knots.empty() || *(node->*kn) > knots.back()) knots.push_back(*(node->*kn));
  }

  double integrand(const double* uv) const {
    double x[2] = {uv[0], uv[1]}, P[3], Su[3], Sv[3], N[3];
    m_periods.bringInside(x);
    nq_eval2_1(x[0], x[1], m_s, P, Su, Sv);
    nq_V_AxB(Su, Sv, N);
    return m_O ? nq_v_difdot(P, m_O, N, 3) / 3 : nq_v_len(N, 3);
  }

  // The sum of f over an interval that has no knot inside.
  template <class F>
  double gauss(double a, double b, F f, int more = 0) const {
    const GaussRule& rule = gaussRule(m_points + more);
    double sum = 0;
    for (size_t i = 0; i < rule.x.size(); ++i) sum += rule.w[i] * f(a + rule.x[i] * (b - a));
    return (b - a) * sum;
  }

  // A loop may run beyond a seam, though hardly farther than this.
  int turnsTo(double x, int dir) const {
    const double period = m_periods.of[dir];
    return period > 0 ? int(std::clamp(std::floor((x - m_knots[dir].front()) / period), -4.0, 4.0))
                      : 0;
  }

  // The integral from the start of the domain to x in the inner direction.
  double antiderivative(double x, double other) const {
    const std::vector<double>& knots = m_knots[m_inner];
    const auto f = [&](double at) {
      double uv[2];
      uv[m_inner] = at;
      uv[1 - m_inner] = other;
      return integrand(uv);
    };
    // Beyond a seam the knots repeat.
    const double period = m_periods.of[m_inner], low = knots.front();
    const int turns = turnsTo(x, m_inner);
    double sum = 0, whole = 0;
    if (turns != 0)
      for (size_t i = 0; i + 1 < knots.size(); ++i) whole += gauss(knots[i], knots[i + 1], f);
    x -= turns * period;
    if (x < low) return turns * whole - gauss(x, low, f);  // by rounding, or far outside
    for (size_t i = 0; i + 1 < knots.size() && knots[i] < x; ++i)
      sum += gauss(knots[i], std::min(x, knots[i + 1]), f);
    if (x > knots.back()) sum += gauss(knots.back(), x, f);
    return sum + turns * whole;
  }

  // The integral over the line where the inner parameter is x, in the other's rising direction.
  double side(double x) const {
    const std::vector<double>& knots = m_knots[1 - m_inner];
    double sum = 0;
    for (size_t i = 0; i + 1 < knots.size(); ++i)
      sum += gauss(knots[i], knots[i + 1], [&](double t) { return antiderivative(x, t); });
    return sum;
  }

  // The curve's own knots and where it passes from one patch to the next, rising.
  std::vector<double> cutsOf(const SplineArrays& b) const {
    std::vector<double> cuts;
    for (const KnotRun& run : knotRuns(b)) cuts.push_back(run.t);
    for (int c : {0, 1}) {
      double low = HUGE_VAL, high = -HUGE_VAL;
      for (int i = 0; i < b.points(); ++i) {
        const double x = b.point(i)[c] / (b.rat ? b.point(i)[2] : 1);
        low = std::min(low, x), high = std::max(high, x);
      }
      const double D[2] = {1.0 - c, double(c)};
      for (int k = turnsTo(low, c); k <= turnsTo(high, c); ++k)
        for (double knot : m_knots[c])
          if (const double at = knot + k * m_periods.of[c];
              at > low + NQ_tol_knot && at < high - NQ_tol_knot)
            std::ranges::copy(crossings(b, D, at), std::back_inserter(cuts));
    }
    std::ranges::sort(cuts);
    return cuts;
  }

  double along(const nq_spline* s) const {
    const int outer = 1 - m_inner;
    const auto f = [&](double t) {
      double uv[2], d[2];
      nq_eval1_1(t, s, uv, d);
      return d[outer] == 0 ? 0 : antiderivative(uv[m_inner], uv[outer]) * d[outer];
    };
    const int more = s->rat ? 10 : std::min(s->deg, 10) - 1;  // points, for the curve's own degree
    const std::vector<double> cuts = cutsOf(load(s));
    double sum = 0;
    for (size_t i = 1; i < cuts.size(); ++i)
      if (cuts[i - 1] < cuts[i]) sum += gauss(cuts[i - 1], cuts[i], f, more);
    return sum;
  }

  const nq_surface* m_s;
  const double* m_O;
  const Periods m_periods;
  double m_domain[4];
  std::vector<double> m_knots[2];
  int m_points, m_inner;
};

bool hasArea(const nq_face* face) { return face->srf && face->srf->first && face->srf->dim == 3; }
double flux(const nq_face* face, const double* O, int points) {
  if (!hasArea(face)) return 0;
  const double sum = FaceIntegral(face, O, points).run(face);
  return face->rev ? -sum : sum;
}

// Far from the origin the faces' parts would cancel badly.
void middleOf(const nq_shell* shell, double* O) {
  const nq_mmbox* box = nq_box(shell);
  nq_V_zero(O, 3);
  if (box) nq_V_mid(box->min, box->max, O, 3);
}

}  // namespace

double faceFlux(const nq_face* face, const double* O) { return flux(face, O, 0); }
double faceArea(const nq_face* face) {
  return hasArea(face) ? FaceIntegral(face, nullptr).run(face) : 0;
}

double volume(const nq_shell* shell) {
  double O[3], sum = 0;
  middleOf(shell, O);
  for (const nq_face* face : Ring(shell->face)) sum += faceFlux(face, O);
  return sum;
}

int volumeSign(const nq_shell* shell) {
  double O[3], sum = 0, size = 0;
  middleOf(shell, O);
  for (const nq_face* face : Ring(shell->face)) {
    const double part = flux(face, O, 2);
    sum += part;
    size += std::abs(part);
  }
  // Two points for a span are good to a few percent of the parts.
  if (!(std::abs(sum) > 0.05 * size)) sum = volume(shell);  // a thin body
  return sum > 0 ? 1 : sum < 0 ? -1 : 0;
}

}  // namespace nqi
