#include "nqInternal/intersection/Sheet.h"

#include <algorithm>
#include <cmath>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/splines/Creases.h"

namespace nqi {
namespace {

const nq_surface* baseOf(const nq_ob* ob) {
  const nq_surface* s = nullptr;
  if (nq_id_object(ob) == NQ_K_SRF) s = static_cast<const nq_surface*>(ob);
  if (nq_id_object(ob) == NQ_K_FACE) s = static_cast<const nq_face*>(ob)->srf;
  if (nq_id_object(ob) == NQ_K_OSRF) s = static_cast<const nq_osrf*>(ob)->base;
  return s && s->first && s->end && s->dim == 3 ? s : nullptr;
}
double offsetOf(const nq_ob* ob) {
  return nq_id_object(ob) == NQ_K_OSRF ? static_cast<const nq_osrf*>(ob)->d : 0;
}

}  // namespace

Sheet::Sheet(const nq_ob* ob, double tol)
    : tree(baseOf(ob), offsetOf(ob)),
      m_ob(ob),
      m_base(baseOf(ob)),
      m_tol(tol),
      m_offset(offsetOf(ob)) {
  if (!valid()) return;
  if (ob->kind == NQ_K_FACE && static_cast<const nq_face*>(ob)->rev) m_sign = -1;
  double d[4];
  nq_domain(m_base, d);
  for (int dir : {0, 1}) {
    m_cuts[dir] = {d[dir], d[2 + dir]};
    m_span[dir] = (d[2 + dir] - d[dir]) / std::max(1, dir ? m_base->nsv : m_base->nsu);
  }
  m_closed[0] = nq_q_srf_clsd_u(m_base) != 0;
  m_closed[1] = nq_q_srf_clsd_v(m_base) != 0;
  m_pole[0][0] = nq_q_srf_sing(m_base, 3) != 0, m_pole[0][1] = nq_q_srf_sing(m_base, 1) != 0;
  m_pole[1][0] = nq_q_srf_sing(m_base, 0) != 0, m_pole[1][1] = nq_q_srf_sing(m_base, 2) != 0;
  m_size = nq_v_dist(tree[0].box.min, tree[0].box.max, 3);
  for (int dir : {0, 1}) {
    m_joints[dir] = joints(m_base, dir);
    const std::vector<double> inner = creases(m_base, dir);
    m_cuts[dir].insert(m_cuts[dir].begin() + 1, inner.begin(), inner.end());
    m_smooth[dir] = m_closed[dir] && inner.empty() && !kinked(m_base, dir, high(dir), low(dir));
  }
}

Sheet::Cell Sheet::cellAt(const double* uv) const {
  Cell cell;
  for (int dir : {0, 1}) {
    const std::vector<double>& cuts = m_cuts[dir];
    size_t i = 1;
    while (i + 1 < cuts.size() && uv[dir] >= cuts[i]) ++i;
    cell.lo[dir] = cuts[i - 1], cell.hi[dir] = cuts[i];
  }
  return cell;
}

bool Sheet::nextCell(Cell& cell, int dir, int way) const {
  const std::vector<double>& cuts = m_cuts[dir];
  const size_t i = std::ranges::find(cuts, way > 0 ? cell.hi[dir] : cell.lo[dir]) - cuts.begin();
  if (i == 0 || i + 1 >= cuts.size()) return false;
  cell.lo[dir] = way > 0 ? cuts[i] : cuts[i - 1];
  cell.hi[dir] = way > 0 ? cuts[i + 1] : cuts[i];
  return true;
}

std::optional<double> Sheet::jointBetween(int dir, double from, double to) const {
  const std::vector<double>& joints = m_joints[dir];
  const auto low = std::ranges::upper_bound(joints, std::min(from, to));
  if (low == joints.end() || *low >= std::max(from, to)) return std::nullopt;
  return from < to ? *low : *(std::ranges::lower_bound(joints, from) - 1);
}

void Sheet::wrap(double* uv) const {
  for (int dir : {0, 1}) {
    if (m_smooth[dir] && uv[dir] < low(dir)) uv[dir] += high(dir) - low(dir);
    if (m_smooth[dir] && uv[dir] > high(dir)) uv[dir] -= high(dir) - low(dir);
  }
}

void Sheet::frame(const double* uv, const Cell& cell, Frame& f) const {
  double at[2] = {uv[0], uv[1]}, in[2], beyond[2];
  wrap(at);
  for (int dir : {0, 1}) {
    in[dir] = std::clamp(at[dir], cell.lo[dir], cell.hi[dir]);
    beyond[dir] = at[dir] - in[dir];
  }
  // Evaluation takes a parameter within NQ_tol_knot of a knot for that knot.
  const auto side = [&](int dir) {
    return in[dir] >= cell.hi[dir] - NQ_tol_knot && cell.hi[dir] < high(dir) ? -1 : 1;
  };
  evalSidesNormal(m_ob, in[0], in[1], side(0), side(1), m_tol, f.P, f.S[0], f.S[1], f.N);
  for (int dir : {0, 1})  // along a pole the partial is noise
    if ((pole(dir, -1) && in[dir] == low(dir)) || (pole(dir, 1) && in[dir] == high(dir)))
      nq_V_zero(f.S[1 - dir], 3);
  for (int dir : {0, 1})
    if (beyond[dir] != 0) nq_V_peq(beyond[dir], f.S[dir], f.P, 3);
}

// An offset has the feet of its base.
void Sheet::foot(const double* P, double* uv, Frame& f) const {
  double d2;
  searchNear(m_base, P, 40, uv, &d2);
  frame(uv, whole(), f);
}

void Sheet::point(const double* uv, const Cell& cell, double* P) const {
  if (uv[0] >= cell.lo[0] && uv[0] <= cell.hi[0] && uv[1] >= cell.lo[1] && uv[1] <= cell.hi[1]) {
    nq_eval2_0(uv[0], uv[1], m_ob, P);
    return;
  }
  Frame f;
  frame(uv, cell, f);
  nq_V_copy(f.P, P, 3);
}

}  // namespace nqi
