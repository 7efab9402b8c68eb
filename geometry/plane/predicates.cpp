#include "geometry/plane/predicates.h"

#include <cmath>

// After Shewchuk, "Adaptive precision floating-point arithmetic and fast robust geometric
// predicates". A determinant is computed in plain doubles first, with a bound for its error. Where
// that leaves the sign open it is computed exactly. Zeros are left out of exact numbers, so that
// this is quick for coordinates with few digits, as degenerate input mostly has them.
namespace {

constexpr double kEpsilon = 0x1p-53;

// A double, and what it would be if all terms it is made of had one sign.
struct Rough {
  double value, size;
};
Rough operator+(Rough a, Rough b) { return {a.value + b.value, a.size + b.size}; }
Rough operator-(Rough a, Rough b) { return {a.value - b.value, a.size + b.size}; }
Rough operator*(Rough a, Rough b) { return {a.value * b.value, a.size * b.size}; }

// A number as the exact sum of at most N doubles that do not overlap, the smallest first.
template <int N>
struct Expansion {
  double parts[N];
  int size = 0;

  void add(double part) {
    if (part != 0 && size < N) parts[size++] = part;  // only overflow could make it longer
  }
  double estimate() const {
    double sum = 0;
    for (int i = 0; i < size; ++i) sum += parts[i];
    return sum;
  }
};

// Adds a and returns what that rounds off.
double addTo(double& sum, double a) {
  const double old = sum;
  sum += a;
  const double added = sum - old;
  return (old - (sum - added)) + (a - added);
}

template <int N, int M>
Expansion<N + M> operator+(const Expansion<N>& a, const Expansion<M>& b) {
  Expansion<N + M> result;
  double sum = 0;
  for (int i = 0, j = 0; i < a.size || j < b.size;) {
    const bool fromA = j == b.size || (i < a.size && std::abs(a.parts[i]) < std::abs(b.parts[j]));
    result.add(addTo(sum, fromA ? a.parts[i++] : b.parts[j++]));
  }
  result.add(sum);
  return result;
}

template <int N, int M>
Expansion<N + M> operator-(const Expansion<N>& a, Expansion<M> b) {
  for (int i = 0; i < b.size; ++i) b.parts[i] = -b.parts[i];
  return a + b;
}

template <int N>
Expansion<2 * N> operator*(const Expansion<N>& a, double b) {
  Expansion<2 * N> result;
  double sum = 0;
  for (int i = 0; i < a.size; ++i) {
    const double product = a.parts[i] * b;
    result.add(addTo(sum, std::fma(a.parts[i], b, -product)));
    result.add(addTo(sum, product));
  }
  result.add(sum);
  return result;
}

// Splits b in the middle, so that the sums are of numbers about equally long.
template <int M, int N>
Expansion<2 * N * M> times(const Expansion<N>& a, const double* b, int size) {
  if constexpr (M == 1) {
    return size > 0 ? a * *b : Expansion<2 * N>();
  } else {
    constexpr int half = M / 2;
    return times<half>(a, b, size < half ? size : half) + times<M - half>(a, b + half, size - half);
  }
}
template <int N, int M>
Expansion<2 * N * M> operator*(const Expansion<N>& a, const Expansion<M>& b) {
  return times<M>(a, b.parts, b.size);
}

// The difference of two points.
struct RoughVector {
  Rough x, y, z;

  RoughVector(const double* p, const double* origin, int axes)
      : x(difference(p[0], origin[0])), y(difference(p[1], origin[1])), z{0, 0} {
    if (axes == 3) z = difference(p[2], origin[2]);
  }
  static Rough difference(double a, double b) { return {a - b, std::abs(a - b)}; }
};

struct ExactVector {
  Expansion<2> x, y, z;

  ExactVector(const double* p, const double* origin, int axes)
      : x(difference(p[0], origin[0])), y(difference(p[1], origin[1])) {
    if (axes == 3) z = difference(p[2], origin[2]);
  }
  static Expansion<2> difference(double a, double b) {
    Expansion<2> result;
    double high = a;
    result.add(addTo(high, -b));
    result.add(high);
    return result;
  }
};

template <class V>
auto square(const V& a) {
  return a.x * a.x + a.y * a.y + a.z * a.z;
}
template <class V>
auto cross(const V& a, const V& b) {
  return a.x * b.y - b.x * a.y;
}
template <class V>
auto determinant(const V& a, const V& b, const V& c) {
  return cross(b, c) * a.z + cross(c, a) * b.z + cross(a, b) * c.z;
}

// The determinant of points, seen from the last one, to which `of` applies. The error of the plain
// result is at most a multiple of its size.
template <class Of, class... P>
double evaluate(double maxError, int axes, const double* last, Of of, const P*... points) {
  const Rough rough = of(RoughVector(points, last, axes)...);
  if (!(std::abs(rough.value) < maxError * rough.size)) return rough.value;  // also if not a number
  return of(ExactVector(points, last, axes)...).estimate();
}

bool haveTwoValues(double a, double b, double c, double d) {
  const double other = b != a ? b : c != a ? c : d;
  return (c == a || c == other) && (d == a || d == other);
}

}  // namespace

double krGeomOrient2d(const double* a, const double* b, const double* c) {
  const auto area = [](const auto& a, const auto& b) { return cross(a, b); };
  return evaluate((3 + 16 * kEpsilon) * kEpsilon, 2, c, area, a, b);
}

double krGeomOrient3d(const double* a, const double* b, const double* c, const double* d) {
  const auto volume = [](const auto& a, const auto& b, const auto& c) {
    return determinant(a, b, c);
  };
  return evaluate((7 + 56 * kEpsilon) * kEpsilon, 3, d, volume, a, b, c);
}

double krGeomInCircle(const double* a, const double* b, const double* c, const double* d) {
  // Samples on a grid are often the corners of a rectangle, which only exact numbers would tell.
  if (haveTwoValues(a[0], b[0], c[0], d[0]) && haveTwoValues(a[1], b[1], c[1], d[1])) return 0;
  const auto lifted = [](const auto& a, const auto& b, const auto& c) {
    return cross(b, c) * square(a) + cross(c, a) * square(b) + cross(a, b) * square(c);
  };
  return evaluate((10 + 96 * kEpsilon) * kEpsilon, 2, d, lifted, a, b, c);
}

double krGeomInSphere(const double* a, const double* b, const double* c, const double* d,
                      const double* e) {
  const auto lifted = [](const auto& a, const auto& b, const auto& c, const auto& d) {
    return (determinant(a, b, c) * square(d) - determinant(d, a, b) * square(c)) +
           (determinant(c, d, a) * square(b) - determinant(b, c, d) * square(a));
  };
  return evaluate((16 + 224 * kEpsilon) * kEpsilon, 3, e, lifted, a, b, c, d);
}

int krGeomLineIntersection(const double* a0, const double* a1, const double* b0, const double* b1,
                           double* point, double* t, double* error) {
  const ExactVector a(a1, a0, 2), b(b0, b1, 2), gap(a1, b1, 2);
  const double numerator = cross(gap, b).estimate(), denominator = cross(a, b).estimate();
  if (denominator == 0) return 0;
  const double param = numerator / denominator;
  if (t) *t = param;
  if (error) {
    constexpr double up = 1 + kEpsilon, down = 1 - kEpsilon;
    const double product = std::abs(param * denominator * up * up);
    const double difference = product - std::abs(down * numerator);
    *error = std::abs(difference * up * up / (down * denominator));
  }
  if (point) {
    point[0] = a1[0] - a.x.estimate() * param;
    point[1] = a1[1] - a.y.estimate() * param;
  }
  return 1;
}
