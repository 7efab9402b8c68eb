#pragma once

namespace Mensura {

// A value in the coherent SI unit of its dimensions. The type carries the exponents of meter,
// kilogram, second, ampere, kelvin, mole and candela, so that quantities of different dimensions
// cannot be mixed up.
template <int L, int M, int T, int I, int K, int N, int J>
class Quantity {
 public:
  constexpr Quantity() = default;
  constexpr explicit Quantity(double value) : m_value(value) {}

  constexpr double value() const { return m_value; }

  static constexpr int s_dimensions[7] = {L, M, T, I, K, N, J};
  // For callers that compare quantities; never used here. Callers with hidden symbols share it.
  [[gnu::visibility("default")]] static double s_tolerance;

 private:
  double m_value = 0;
};

template <int L, int M, int T, int I, int K, int N, int J>
double Quantity<L, M, T, I, K, N, J>::s_tolerance = 0;

extern template class Quantity<0, 0, 0, 0, 0, 0, 0>;

template <int... A>
constexpr auto operator*(double factor, Quantity<A...> a) {
  return Quantity<A...>{factor * a.value()};
}

template <int... A>
constexpr auto operator*(Quantity<A...> a, double factor) {
  return Quantity<A...>{a.value() * factor};
}

template <int... A>
constexpr auto operator/(Quantity<A...> a, double divisor) {
  return Quantity<A...>{a.value() / divisor};
}

template <int... A>
constexpr auto operator/(double dividend, Quantity<A...> a) {
  return Quantity<-A...>{dividend / a.value()};
}

template <int... A, int... B>
constexpr auto operator*(Quantity<A...> a, Quantity<B...> b) {
  return Quantity<(A + B)...>{a.value() * b.value()};
}

template <int... A, int... B>
constexpr auto operator/(Quantity<A...> a, Quantity<B...> b) {
  return Quantity<(A - B)...>{a.value() / b.value()};
}

}  // namespace Mensura
