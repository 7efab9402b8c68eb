#include "modeldefn/surfalign/rows/ArcLengthMap.h"

#include "modeldefn/surfalign/rows/RootSearch.h"

// A table of lengths by three-point Gauss quadrature; inside a piece the same rule is used again.

namespace surfalign {
namespace {

constexpr int kLeastPieces = 64;      // a bend of 90 degrees is then measured to ten digits
constexpr double kPrecision = 1e-11;  // share of the length to which a parameter is searched

// The last piece that begins at or before a value.
size_t pieceOf(const std::vector<double>& ends, double value) {
  return std::upper_bound(ends.begin() + 1, ends.end() - 1, value) - ends.begin() - 1;
}

}  // namespace

ArcLengthMap::ArcLengthMap(const zs_crvEntity& curve, const std::vector<double>& breaks)
    : m_curve(curve),
      m_parameters(divideSpans(breaks, 2 + kLeastPieces / int(breaks.size() - 1))),
      m_lengths{0} {
  for (size_t i = 1; i < m_parameters.size(); ++i)
    m_lengths.push_back(length() + lengthBetween(m_parameters[i - 1], m_parameters[i]));
}

double ArcLengthMap::lengthBetween(double t0, double t1) const {
  const double middle = (t0 + t1) / 2, reach = std::sqrt(0.15) * (t1 - t0);
  const auto speed = [&](double t) { return evaluate(m_curve, t).derivative.length(); };
  return (t1 - t0) / 18 *
         (5 * speed(middle - reach) + 8 * speed(middle) + 5 * speed(middle + reach));
}

double ArcLengthMap::fractionAt(double t) const {
  t = domain().clamp(t);
  if (isPoint()) return domain().fractionOf(t);
  const size_t i = pieceOf(m_parameters, t);
  return (m_lengths[i] + lengthBetween(m_parameters[i], t)) / length();
}

double ArcLengthMap::parameterAt(double fraction) const {
  if (fraction <= 0 || fraction >= 1 || isPoint())
    return domain().at(std::clamp(fraction, 0.0, 1.0));
  const double wanted = fraction * length();
  const size_t i = pieceOf(m_lengths, wanted);
  const Interval piece{m_parameters[i], m_parameters[i + 1]};
  const auto miss = [&](double t) {
    return std::pair(m_lengths[i] + lengthBetween(piece.t0, t) - wanted,
                     evaluate(m_curve, t).derivative.length());
  };
  const double guess = piece.at(Interval{m_lengths[i], m_lengths[i + 1]}.fractionOf(wanted));
  return findRoot(miss, piece, guess, kPrecision * length());
}

}  // namespace surfalign
