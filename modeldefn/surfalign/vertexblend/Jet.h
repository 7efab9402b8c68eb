#pragma once

namespace surfalign {

// A number or vector that depends on (u, v), with its derivatives by u, by v and by both.
// Arithmetic carries them along (forward differentiation).
template <class T>
struct Jet {
  T value{}, u{}, v{}, uv{};

  friend Jet operator+(const Jet& a, const Jet& b) {
    return {a.value + b.value, a.u + b.u, a.v + b.v, a.uv + b.uv};
  }
  friend Jet operator-(const Jet& a, const Jet& b) {
    return {a.value - b.value, a.u - b.u, a.v - b.v, a.uv - b.uv};
  }
  friend Jet operator*(const Jet<double>& a, const Jet& b) {
    return {a.value * b.value, a.u * b.value + a.value * b.u, a.v * b.value + a.value * b.v,
            a.uv * b.value + a.u * b.v + a.v * b.u + a.value * b.uv};
  }
};

template <class T>
Jet<T> constant(const T& value) {
  return {value};
}

// f(x), from the value and the first two derivatives of f at x.
template <class T>
Jet<T> compose(const T& f, const T& f1, const T& f2, const Jet<double>& x) {
  return {f, x.u * f1, x.v * f1, x.uv * f1 + x.u * x.v * f2};
}

inline Jet<double> inverse(const Jet<double>& x) {
  const double r = 1 / x.value;
  return compose(r, -r * r, 2 * r * r * r, x);
}

}  // namespace surfalign
