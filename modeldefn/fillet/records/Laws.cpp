#include "modeldefn/fillet/records/Laws.h"

#include <array>
#include <vector>

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_fit.h"

using nqv::Vector;

namespace {

struct Slot {
  double t, value, slope = 0;
};

// The samples, with slots added so that the first is at 0 and the last at 1.
std::vector<Slot> slotsFor(bool closed, int n, const double* t, const double* v) {
  const bool atStart = t[0]<NQ_tol_knot, atEnd = t[n - 1]> 1 - NQ_tol_knot;
  std::vector<Slot> slots;
  if (!atStart) slots.push_back({0, v[0]});
  for (int i = 0; i < n; ++i) slots.push_back({t[i], v[i]});
  if (!atEnd) slots.push_back({1, v[n - 1]});
  Slot start{0, v[0]}, end{1, v[n - 1]};
  if (closed) {
    if (atStart && atEnd) {
      start.value = (v[0] + v[n - 1]) / 2;
    } else if (atEnd) {
      start.value = v[n - 1];
    } else if (!atStart) {  // a smooth step from the last sample over the seam to the first
      const double gap = t[0] + 1 - t[n - 1], s = (1 - t[n - 1]) / gap, rise = v[0] - v[n - 1];
      start = {0, v[n - 1] + rise * s * s * (3 - 2 * s), rise * 6 * s * (1 - s) / gap};
    }
    end = {1, start.value, start.slope};
  }
  slots.front() = start;
  slots.back() = end;
  return slots;
}

nq_spline* hermiteThrough(std::vector<Slot> slots) {
  std::vector<double> t;
  std::vector<std::array<double*, 2>> data;
  for (Slot& slot : slots) {
    t.push_back(slot.t);
    data.push_back({&slot.value, &slot.slope});
  }
  std::vector<double**> rows;
  for (auto& row : data) rows.push_back(row.data());
  return nq_bs_hrm_intp(int(slots.size()), 1, 1, t.data(), rows.data());
}

}  // namespace

namespace msf {

Interval railDomain(const zs_msf_header* h) {
  if (h->fillet_kind == kPanelGap && h->panelGap_data)
    return {h->panelGap_data->primary_u0, h->panelGap_data->primary_u1};
  if (h->freeRail && (h->fillet_kind != kPlain || !h->cenRail))
    return {h->freeRail->u0, h->freeRail->u1};
  return h->cenRail ? Interval{h->cenRail->u0, h->cenRail->u1} : Interval{0, 1};
}

std::optional<LawValue> evalLaw(const nq_spline* law, double u, Interval rail) {
  constexpr int kMostCoordinates = 4;
  if (!law || law->dim > kMostCoordinates) return std::nullopt;
  const double rate = std::abs(rail.length()) > NQ_tol_mach10 ? 1 / rail.length() : 0;
  const double s = (u - rail.t0) * rate, inside = std::clamp(s, 0.0, 1.0);
  const Interval domain = domainOf(law);
  double P[kMostCoordinates] = {}, D[kMostCoordinates] = {};
  if (nq_eval1_1(domain.at(inside), law, P, D) != 0) return std::nullopt;
  const Vector slope = domain.length() * Vector(D);
  return LawValue{Vector(P) + (s - inside) * slope, rate * slope};
}

std::array<double, 11> samplesOf(const nq_spline* law) {
  std::array<double, 11> values;
  for (int i = 0; i <= 10; ++i) values[i] = lawOr(0, law, i, {0, 10});
  return values;
}

double lawOr(double constant, const nq_spline* law, double u, Interval rail) {
  const auto at = evalLaw(law, u, rail);
  return at ? at->value.x : constant;
}

}  // namespace msf

int zs_msf_get_r(const zs_msf_header* header, double u, double* r, double* dr) {
  const auto at = msf::evalLaw(header->radius_law, u, msf::railDomain(header));
  *r = at ? at->value.x : header->radius;
  if (dr) *dr = at ? at->slope.x : 0;
  return at || !header->radius_law ? 0 : -1;
}

int zs_msf_eval_pullVec(int on, double u, double u0, double u1, const double* vec,
                        const nq_spline* law, double* out) {
  Vector pull;
  if (on && law)
    pull = msf::evalLaw(law, u, {u0, u1}).value_or(msf::LawValue{}).value;
  else if (on && vec)
    pull = Vector(vec);
  const bool found = nqv::makeUnit(pull);
  nqv::store(pull, out);
  return !on ? 0 : found ? 1 : -1;
}

int zs_msf_bld_bs_fun(int closed, int n, const double* t, const double* v, nq_spline** law) {
  *law = nullptr;
  if (n < 1 || !t || !v) return -1;
  if (n == 1 || (n == 2 && !closed && t[0] < NQ_tol_knot && t[1] > 1 - NQ_tol_knot))
    *law = nq_bs_line_t2pt(0, 1, &v[0], &v[n - 1], 1);
  else
    *law = hermiteThrough(slotsFor(closed, n, t, v));
  return *law ? 0 : -1;
}
