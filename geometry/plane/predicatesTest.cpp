/*
 * Checks the signs of the predicates against determinants in whole numbers, which have no
 * rounding. The fixture keeps points twice, as integers and as doubles on the matching grid, so
 * place() or placeAll() has to run before either is used. Fixed cases cover directions, far apart
 * points, input that is not a number, and line intersections.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/plane/predicates.h"

namespace {

int sign(double value) { return (value > 0) - (value < 0); }

// Points on a fine grid far from the origin, where plain doubles lose everything. Whole numbers
// give the right sign.
class Predicates : public testing::Test {
 protected:
  using Integer = __int128;

  // Doubles between 8 and 16 are 2^-49 apart, so steps of 2^-48 from 12 are stored exactly. Moving
  // and scaling the grid leaves the signs as they are.
  void place(int i, long x, long y, long z) {
    m_whole[i][0] = x, m_whole[i][1] = y, m_whole[i][2] = z;
    for (int k = 0; k < 3; ++k) m_p[i][k] = 12 + double(m_whole[i][k]) * 0x1p-48;
  }
  void placeAll(long range) {
    for (int i = 0; i < 5; ++i) {
      const auto number = [&] { return long(m_random() % (2 * range + 1)) - range; };
      place(i, number(), number(), number());
    }
  }
  // The determinant of the first n points, with the squares of as many axes, seen from the last.
  Integer determinant(int n, int axes, bool lifted) const {
    Integer rows[4][4];
    for (int i = 0; i < n; ++i) {
      Integer square = 0;
      for (int k = 0; k < axes; ++k) {
        rows[i][k] = m_whole[i][k] - m_whole[n][k];
        square += rows[i][k] * rows[i][k];
      }
      if (lifted) rows[i][axes] = square;
    }
    return expand(rows, n, 0, 0);
  }
  // Expands along one column after the other; the bits of `used` are the rows already taken. The
  // sign alternates over the free rows only: for n = 2 this gives r00 * r11 - r10 * r01.
  static Integer expand(const Integer (&rows)[4][4], int n, int column, int used) {
    if (column == n) return 1;
    Integer sum = 0;
    int sign = 1;
    for (int i = 0; i < n; ++i) {
      if (used >> i & 1) continue;
      sum += sign * rows[i][column] * expand(rows, n, column + 1, used | 1 << i);
      sign = -sign;
    }
    return sum;
  }
  static int signOf(Integer value) { return (value > 0) - (value < 0); }

  std::mt19937 m_random{1};
  long m_whole[5][3];
  double m_p[5][3];
};

TEST_F(Predicates, SignsAgreeWithWholeNumbers) {
  int zeros = 0;
  for (int i = 0; i < 20000; ++i) {
    // A range of 2 leaves five values per axis, so that many points are degenerate; the count of
    // zeros below makes sure of it.
    placeAll(i % 2 ? 2 : 1000);
    const auto& p = m_p;
    EXPECT_EQ(sign(krGeomOrient2d(p[0], p[1], p[2])), signOf(determinant(2, 2, false)));
    EXPECT_EQ(sign(krGeomOrient3d(p[0], p[1], p[2], p[3])), signOf(determinant(3, 3, false)));
    EXPECT_EQ(sign(krGeomInCircle(p[0], p[1], p[2], p[3])), signOf(determinant(3, 2, true)));
    EXPECT_EQ(sign(krGeomInSphere(p[0], p[1], p[2], p[3], p[4])), signOf(determinant(4, 3, true)));
    zeros += krGeomInCircle(p[0], p[1], p[2], p[3]) == 0;
  }
  EXPECT_GT(zeros, 1000);
}

// Differences that are not exact themselves.
TEST_F(Predicates, FarApart) {
  // The last y is the next double above 0.3. Seen from there, 1e17 - 0.3 rounds to 1e17, so only
  // the rounded off part can tell the two points apart.
  const double a[] = {0.1, 0.1}, c[] = {1e17, 1e17}, above[] = {0.3, 0.3 + 0x1p-54};
  const double on[] = {0.3, 0.3};
  EXPECT_EQ(krGeomOrient2d(a, c, on), 0);
  EXPECT_GT(krGeomOrient2d(a, c, above), 0);
  EXPECT_LT(krGeomOrient2d(c, a, above), 0);
}

TEST_F(Predicates, Directions) {
  const double a[] = {0, 0, 0}, b[] = {1, 0, 0}, c[] = {0, 1, 0}, below[] = {0, 0, -1};
  const double inside[] = {.25, .25, -.25};
  EXPECT_EQ(krGeomOrient2d(a, b, c), 1);
  EXPECT_EQ(krGeomOrient3d(a, b, c, below), 1);
  EXPECT_GT(krGeomInCircle(a, b, c, inside), 0);
  EXPECT_GT(krGeomInSphere(a, b, c, below, inside), 0);
  const double bad[] = {NAN, INFINITY, 0};
  // A result that is not a number must come through, not turn into a zero that looks like a
  // degenerate case.
  EXPECT_FALSE(krGeomInSphere(a, b, c, below, bad) == 0);
}

TEST(LineIntersection, PointParameterAndError) {
  const struct {
    double a0[2], a1[2], b0[2], b1[2];
    double x, y, t;
  } cases[] = {
      {{0, 0}, {2, 0}, {1, -1}, {1, 1}, 1, 0, .5},
      {{0, 0}, {4, 0}, {5, -1}, {5, 1}, 5, 0, -.25},
      {{0, 0}, {4, 0}, {1, 1}, {3, 3}, 0, 0, 1},
  };
  // In the second case the lines meet beyond a1, at x = 5: t = (4 - 5) / 4 = -0.25.
  for (const auto& c : cases) {
    double point[2], t, error;
    EXPECT_EQ(krGeomLineIntersection(c.a0, c.a1, c.b0, c.b1, point, &t, &error), 1);
    EXPECT_EQ(point[0], c.x);
    EXPECT_EQ(point[1], c.y);
    EXPECT_EQ(t, c.t);
    EXPECT_LT(error, 1e-15);
    EXPECT_EQ(krGeomLineIntersection(c.a0, c.a1, c.b0, c.b1, nullptr, nullptr, nullptr), 1);
  }
  const double a0[] = {0, 0}, a1[] = {1, 0}, b0[] = {0, 1}, b1[] = {1, 1};
  double t = 7;
  EXPECT_EQ(krGeomLineIntersection(a0, a1, b0, b1, nullptr, &t, nullptr), 0);
  EXPECT_EQ(t, 7);
}

}  // namespace
