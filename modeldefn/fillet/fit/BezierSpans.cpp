#include "modeldefn/fillet/fit/BezierSpans.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/EndTangents.h"
#include "nq/nq_fit.h"

// Each row of the net, that is each control point of the sections, is a Bezier curve in space with
// chord lengths as its own parameters. Its ends and end derivatives come from the data, the other
// points from least squares; a second round corrects the parameters. Linear in the sections.

namespace msf {
namespace {

constexpr int kNewtonSteps = 3;
constexpr int kG2Rows = 3;  // the rows that make up a side's curvature

enum Outcome { kFitted, kNotSolved, kOutOfOrder };

class SpanFit {
 public:
  // With too few sections for the degree, a lower one is fitted and raised.
  SpanFit(const FitSections& sections, int first, int last, int degree)
      : m_sections(sections),
        m_first(first),
        m_range{sections.u[first], sections.u[last]},
        m_degree(std::min(degree, last - first)),
        m_rows(sections.nd / 3),
        m_data(last - first + 1),
        m_t(m_data.size()) {
    for (krNQ::OwnedSpline& row : m_rows) {
      row.reset(nq_Bez_get(m_degree, 0, 0, 3));
      nq_bs_chv_ln(row, m_range.t0, m_range.t1);
    }
  }

  bool run() {
    return zs_msf_fit_bez_span(false) == kFitted && zs_msf_fit_bez_span(true) != kNotSolved;
  }

  void storeAt(nq_cnd* start, int degree) {
    for (size_t k = 0; k < m_rows.size(); ++k) {
      while (m_rows[k]->deg < degree) nq_bs_Bez_up_deg(m_rows[k]);
      nq_cnd* node = start;
      for (const nq_cnd* own = m_rows[k]->first; own; own = own->next, node = node->next)
        nq_V_copy(own->crd, node->crd + 3 * k, 3);
    }
  }

 private:
  int count() const { return int(m_data.size()); }
  Vector given(int i, int k) const { return pointOf(m_sections.vectors[m_first + i], k); }

  Outcome zs_msf_fit_bez_span(bool correct) {
    const int rows = int(m_rows.size());
    int free[] = {0, rows - 1};  // the first and last row still to do
    for (int side : {0, 1}) {
      if (m_sections.curvatures[side].empty()) continue;
      std::vector<Vector> shifts;
      for (int j = 0; j < kG2Rows && free[0] <= free[1]; ++j) {
        const int k = side ? free[1]-- : free[0]++;
        if (const Outcome outcome = zs_msf_fit_bez_block(k, shifts, correct)) return outcome;
        if (j == 0) shifts = errorsOf(k);
      }
    }
    for (int k = free[0]; k <= free[1]; ++k)
      if (const Outcome outcome = zs_msf_fit_bez_block(k, {}, correct)) return outcome;
    return kFitted;
  }

  // What each section is off by in the row just fitted. The rows next to a G2 contact go along with
  // it, so that the sections keep their shape there.
  std::vector<Vector> errorsOf(int k) const {
    std::vector<Vector> errors;
    for (int i = 0; i < count(); ++i) {
      Triple P;
      nq_eval1_0(m_t[i], m_rows[k], P);
      errors.push_back(Vector(P.xyz) - given(i, k));
    }
    return errors;
  }

  Outcome zs_msf_fit_bez_block(int k, const std::vector<Vector>& shifts, bool correct) {
    for (int i = 0; i < count(); ++i)
      m_data[i] = Triple(shifts.empty() ? given(i, k) : given(i, k) + shifts[i]);
    spaceByChordLength();
    if (correct && !correctParameters(m_rows[k])) return kOutOfOrder;

    std::vector<double*> points;
    const Vector start(m_data.front().xyz), end(m_data.back().xyz);
    for (nq_cnd* node = m_rows[k]->first; node; node = node->next) {
      store(start + double(points.size()) / m_degree * (end - start), node->crd);
      points.push_back(node->crd);
    }
    store(end, points.back());
    std::vector<int> held{0, m_degree};
    for (int side : {0, 1})
      if (const auto arm = m_degree > 2 ? armAt(side, k) : std::nullopt) {
        held.push_back(side ? m_degree - 1 : 1);
        store(side ? end - *arm : start + *arm, points[held.back()]);
      }
    return int(held.size()) > m_degree || solve(m_rows[k], held) ? kFitted : kNotSolved;
  }

  // A row that stands still keeps the sections' own parameters.
  void spaceByChordLength() {
    m_t[0] = 0;
    for (int i = 1; i < count(); ++i) m_t[i] = m_t[i - 1] + nq_v_dist(m_data[i], m_data[i - 1], 3);
    const double length = m_t.back();
    for (int i = 0; i < count(); ++i)
      m_t[i] = length > NQ_tol_dist ? m_range.clamp(m_range.at(m_t[i] / length))
                                    : m_sections.u[m_first + i];
  }

  bool correctParameters(const nq_spline* row) {
    for (int i = 1; i + 1 < count(); ++i)
      for (int step = 0; step < kNewtonSteps; ++step) {
        Triple P, D;
        nq_eval1_1(m_t[i], row, P, D);
        if (const double speed2 = nq_v_dot(D, D, 3); speed2 > NQ_tol_mach10)
          m_t[i] += nq_v_difdot(m_data[i], P, D, 3) / speed2;
      }
    const auto tooClose = [](double a, double b) { return !(b - a > NQ_tol_knot); };
    return std::ranges::adjacent_find(m_t, tooClose) == m_t.end();
  }

  // The first or last leg of row k, in the direction of u.
  std::optional<Vector> armAt(int end, int k) const {
    const std::vector<const double*> data(m_data.begin(), m_data.end());
    const int i = end ? count() - 1 : 0;
    Triple D1, D2;
    if (zs_msf_fit_end_deriv(3, 0, count(), i, !end, 1, data.data(), m_t.data(), D1, D2) != 0)
      return std::nullopt;
    for (int side : {0, 1})
      if (m_sections.slidesOn(m_first + i, side, k))
        zs_msf_fit_tan_to_side_plane(0, D1, 0, 3, Triple(m_sections.normals[side][m_first + i]));
    return m_range.length() / m_degree * Vector(D1.xyz);
  }

  bool solve(nq_spline* row, const std::vector<int>& held) const {
    int status = 0;
    nq_mvls* system = nq_mvls_ob(row, 1, &status);
    for (int index : held) nq_mvls_con_mx(system, 0, &index, &status);
    nq_mvls_fix(system, &status);
    const int position = 0;
    for (int i = 1; i + 1 < count(); ++i)
      if (m_sections.side_flags[m_first + i] != kNoSide)
        nq_mvls_at_pt_s(system, 0, &m_t[i], &position, m_data[i], 1, &status);
    nq_mvls_solve(system, &status);
    nq_mvls_db(&system);
    return status <= 0;
  }

  const FitSections& m_sections;
  int m_first;
  Interval m_range;
  int m_degree;
  std::vector<krNQ::OwnedSpline> m_rows;
  std::vector<Triple> m_data;  // of the row at hand
  std::vector<double> m_t;
};

}  // namespace
}  // namespace msf

int zs_msf_fit_bez_spans(const msf::FitSections& sections, int first, int last, nq_spline* S) {
  const double* u = sections.u.data();
  bool failed = false;
  for (nq_cnd* node = S->first; node != S->end; node = node->next) {
    if (node->kn == node->next->kn) continue;
    const int end = int(std::lower_bound(u + first, u + last, *node->next->kn - NQ_tol_knot) - u);
    if (end == first) return 1;
    msf::SpanFit fit(sections, first, end, S->deg);
    if (fit.run())
      fit.storeAt(node, S->deg);
    else
      failed = true;
    first = end;
  }
  nq_boxdel(S);
  return failed;
}
