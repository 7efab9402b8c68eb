#include "modeldefn/curvenet/utilities/ValueSpline.h"

#include "krNQ/Owned.h"
#include "modeldefn/curvenet/utilities/CurveSystem.h"

// A quintic with triple knots has a value, a slope and a curvature of its own at each pair. Where
// the values turn or stay, all three are set (harmonic-mean slopes after Fritsch and Butland,
// minmod curvatures); elsewhere the smoothest law takes them. Where that overshoots, they are set
// too, which takes another round or two. Each is linear in the number of pairs.

namespace krModeling {
namespace {

using Numbers = std::vector<double>;

constexpr int kDegree = 5;
constexpr double kSameValue = 1e-9;
constexpr double kSmoothWeight = 1e-9;  // the only soft term, so its size changes nothing

double valueOf(const ValuePair& pair, int component) {
  return component < pair.values().size() ? pair[component] : 0;
}

double harmonicSlope(double before, double after) {
  return before * after > 1e-16 ? 2 * before * after / (before + after) : 0;
}

Numbers slopesOf(const Numbers& t, const Numbers& v) {
  const auto secant = [&](size_t k) { return (v[k + 1] - v[k]) / (t[k + 1] - t[k]); };
  const size_t last = t.size() - 1;
  if (last == 1) return {secant(0), secant(0)};
  Numbers slopes(t.size());
  for (size_t k = 1; k < last; ++k) slopes[k] = harmonicSlope(secant(k - 1), secant(k));
  slopes[0] = (secant(0) - 0.4 * slopes[1]) / 0.6;
  slopes[last] = (secant(last - 1) - 0.4 * slopes[last - 1]) / 0.6;
  return slopes;
}

// The lesser of what the two spans beside an inner point give; 0 when they bend different ways.
double minmodSecondDerivative(const Numbers& t, const Numbers& v, const Numbers& slopes, size_t k) {
  const auto towards = [&](size_t other) {  // of the Bezier span with evenly spaced inner points
    const double h = t[other] - t[k];
    const double b1 = v[k] + h * slopes[k] / 5, b4 = v[other] - h * slopes[other] / 5;
    return 20 * ((b4 - b1) / 3 - (b1 - v[k])) / (h * h);
  };
  const double after = towards(k + 1), before = towards(k - 1);
  if (!(after * before > 0)) return 0;
  return std::abs(before) > std::abs(after) ? after : before;
}

bool isLevelAt(const Numbers& v, size_t k) {
  if (k == 0) return std::abs(v[0] - v[1]) <= kSameValue;
  if (k + 1 == v.size()) return std::abs(v[k] - v[k - 1]) <= kSameValue;
  return v[k] <= std::min(v[k - 1], v[k + 1]) || v[k] >= std::max(v[k - 1], v[k + 1]);
}

// Sets the marks of pairs between which the law leaves their values; false if there are none.
bool markOvershoots(const nq_spline* law, const Numbers& t, const Numbers& v,
                    std::vector<bool>& isSet) {
  constexpr int kSamples = 16;
  constexpr double kSlack = 1e-6;  // of the step between the values
  bool marked = false;
  for (size_t k = 0; k + 1 < t.size(); ++k) {
    if (isSet[k] && isSet[k + 1]) continue;
    const double slack = kSameValue + kSlack * std::abs(v[k + 1] - v[k]);
    const auto [low, high] = std::minmax(v[k], v[k + 1]);
    for (int i = 1; i < kSamples; ++i) {
      double value;
      nq_eval1_0(std::lerp(t[k], t[k + 1], double(i) / kSamples), law, &value);
      if (value < low - slack || value > high + slack) marked = isSet[k] = isSet[k + 1] = true;
    }
  }
  return marked;
}

krNQ::OwnedSpline CreateQuinticSpline(const Numbers& params, int dim) {
  Numbers knots;
  for (size_t k = 0; k < params.size(); ++k)
    knots.insert(knots.end(), k == 0 || k + 1 == params.size() ? kDegree : 3, params[k]);
  return krNQ::OwnedSpline(nq_bs_array(kDegree, 3 * int(params.size()) - 5, knots.data(), dim));
}

}  // namespace

// Rising parameters from one end of the range to the other, each with the pair that holds there.
struct ValueSpline::Row {
  Numbers params;
  std::vector<const ValuePair*> pairs;
  const ValuePair* atSeam = nullptr;  // the pair at the start, or else at the end
};

ValueSpline::ValueSpline(nq_spline* curve, int numValues) : ValueSpline(numValues) {
  double domain[2];
  if (nq_domain(curve, domain) != 0) return;
  ParameterRange(domain[0], domain[1]);
  m_closed = nq_get_form_bs(curve) == 2;
}

void ValueSpline::ParameterRange(double a, double b) {
  m_rangeStart = std::min(a, b);
  m_rangeEnd = std::max(a, b);
}

void ValueSpline::AddValuePair(const ValuePair& pair) {
  m_pairs.append(pair);
  m_modified = true;
}

void ValueSpline::AddValuePairs(const kr::list<ValuePair>& pairs) {
  for (const ValuePair& pair : pairs) AddValuePair(pair);
}

void ValueSpline::RemoveValuePair(double param) {
  const auto gone = std::ranges::remove_if(m_pairs, [&](const ValuePair& pair) {
    return std::abs(pair.param() - param) < krLinear::epsilonTol;
  });
  if (!gone.empty()) m_modified = true;
  m_pairs.erase(gone.begin(), gone.end());
}

void ValueSpline::clear() {
  m_pairs.clear();
  m_valueSpline = nullptr;
  m_modified = true;
}

double ValueSpline::getPosition(int i) const {
  return i >= 0 && i < m_pairs.size() ? m_pairs[i].param() : 0;
}

double ValueSpline::getValue(int i) const {
  return i >= 0 && i < m_pairs.size() ? valueOf(m_pairs[i], 0) : 0;
}

// Parameters that the kernel would take for one knot are one.
ValueSpline::Row ValueSpline::dataRow() const {
  Row row{{m_rangeStart}, {&m_pairs.front()}};
  for (const ValuePair& pair : m_pairs) {
    if (pair.param() - row.params.back() > NQ_tol_knot) {
      row.params.push_back(pair.param());
      row.pairs.push_back(&pair);
    }
    row.pairs.back() = &pair;
    if (row.pairs.size() == 1) row.atSeam = &pair;
  }
  if (!row.atSeam) row.pairs[0] = row.pairs[1];
  if (m_rangeEnd - row.params.back() > NQ_tol_knot || row.params.size() == 1) {
    row.params.push_back(m_rangeEnd);
    row.pairs.push_back(row.pairs.back());
  } else {
    row.params.back() = m_rangeEnd;
    if (!row.atSeam) row.atSeam = row.pairs.back();
  }
  return row;
}

bool ValueSpline::FitSpline(nq_spline* workSpline, const Row& row, int component) const {
  const Numbers& t = row.params;
  Numbers values;
  for (const ValuePair* pair : row.pairs) values.push_back(valueOf(*pair, component));
  const Numbers slopes = slopesOf(t, values);
  std::vector<bool> isSet;
  for (size_t k = 0; k < t.size(); ++k) isSet.push_back(isLevelAt(values, k));
  if (m_closed) isSet.front() = isSet.back() = true;  // by the seam

  const auto solve = [&] {
    CurveSystem system(workSpline);
    const auto require = [&](double at, int order, double x) {
      system.require(at, order, {x, 0, 0});
    };
    system.wishSmooth(kSmoothWeight);
    for (size_t k = 0; k < t.size(); ++k) {
      const bool atEnd = k == 0 || k + 1 == t.size();
      if (atEnd && m_closed) {
        if (row.atSeam) require(t[k], 0, valueOf(*row.atSeam, component));
        continue;
      }
      require(t[k], 0, values[k]);
      if (!isSet[k]) continue;
      require(t[k], 1, slopes[k]);
      require(t[k], 2, atEnd ? 0 : minmodSecondDerivative(t, values, slopes, k));
    }
    if (m_closed) {
      if (!row.atSeam) system.requireEqual(m_rangeStart, m_rangeEnd, 0);
      system.requireEqual(m_rangeStart, m_rangeEnd, 1);
    }
    return system.solve();
  };
  do {
    if (!solve()) return false;
  } while (markOvershoots(workSpline, t, values, isSet));
  return true;
}

krNQ::NQSharedHandle<nq_spline> ValueSpline::Spline() {
  if (m_pairs.isEmpty()) return m_valueSpline;
  m_valueSpline = nullptr;
  const auto inRange = [&](const ValuePair& pair) {
    return pair.param() >= m_rangeStart - NQ_tol_knot && pair.param() <= m_rangeEnd + NQ_tol_knot;
  };
  if (!(m_rangeEnd - m_rangeStart > NQ_tol_knot) || !std::ranges::all_of(m_pairs, inRange))
    return nullptr;
  std::stable_sort(m_pairs.begin(), m_pairs.end());

  const Row row = dataRow();
  krNQ::OwnedSpline law = CreateQuinticSpline(row.params, m_numValues);
  for (int component = 0; component < m_numValues; ++component) {
    const krNQ::OwnedSpline work = CreateQuinticSpline(row.params, 1);
    if (!FitSpline(work, row, component)) return nullptr;
    for (nq_cnd *from = work->first, *to = law->first; from; from = from->next, to = to->next)
      to->crd[component] = from->crd[0];
  }
  return m_valueSpline = law.release();
}

}  // namespace krModeling
