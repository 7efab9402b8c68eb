#pragma once

#include <type_traits>

namespace Orbitor {

// The arithmetic of everything animated: a number is applied to the whole course of the animation,
// which goes on. `Derived` has `ForEachEnd(function)`, which visits its initial and final values.
template <class Derived>
class AnimatedArithmetic {
 public:
  Derived& operator+=(double n) {
    return Change([n](double& end) { end += n; });
  }
  Derived& operator-=(double n) { return *this += -n; }
  Derived& operator*=(double n) {
    return Change([n](double& end) { end *= n; });
  }
  Derived& operator/=(double n) {
    return Change([n](double& end) { end /= n; });
  }

  // Templates, so that an int or a float doesn't choose the conversion to double.
  template <class Number>
  requires std::is_arithmetic_v<Number>
  friend Derived operator+(Derived copy, Number n) { return copy += n; }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  friend Derived operator-(Derived copy, Number n) { return copy -= n; }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  friend Derived operator*(Derived copy, Number n) { return copy *= n; }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  friend Derived operator/(Derived copy, Number n) { return copy /= n; }

 private:
  Derived& Change(auto function) {
    Derived& self = static_cast<Derived&>(*this);
    self.ForEachEnd(function);
    return self;
  }
};

}  // namespace Orbitor
