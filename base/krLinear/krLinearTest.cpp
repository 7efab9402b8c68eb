/*
 * Checks the geometry library against known values, or against a second way to compute the same
 * result. Random inputs come from helpers that share one generator with a fixed seed, so the tests
 * together consume a single sequence of numbers. Special cases such as parallel lines, singular
 * matrices and unbounded boxes are built by hand, some of them in tables whose case name is
 * printed on failure. Comparisons are exact where the result must be, and use a tolerance where
 * rounding enters.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "krLinear/operations.h"

namespace krLinear {
namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// The state runs on from test to test, so an added draw changes the inputs of later tests, and a
// test run alone may see other numbers than in a full run.
std::mt19937 sRandom(1);
double number() { return std::uniform_real_distribution<double>(-10, 10)(sRandom); }
Vector vector() { return {number(), number(), number()}; }
Point point() { return {number(), number(), number()}; }
AffineMatrix matrix() {
  AffineMatrix m;
  // The order in which the arguments draw their numbers is unspecified in C++, so compilers may
  // build different matrices from one seed. The axes are independent, which in general gives scale
  // and shear, and sometimes a mirrored frame.
  m.setFrame(point(), vector(), vector(), vector());
  return m;
}

TEST(KrLinear, NormalsAreUnitOrInvalid) {
  Normal n(0, 3, 4);
  EXPECT_TRUE(n.isValid());
  EXPECT_DOUBLE_EQ(n.z, 0.8);
  // A zero vector, one too short and one with a NaN must each leave n equal to the default,
  // invalid normal, whatever it held before.
  for (const Vector& bad : {Vector(), Vector(1e-13, 0, 0), Vector(kNaN, 1, 0)}) {
    n = bad;
    EXPECT_FALSE(n.isValid());
    EXPECT_EQ(n, Normal());
  }
  EXPECT_FALSE(isParallel(n, n));
  Vector2 shortVector(1e-13, 0);
  EXPECT_FALSE(shortVector.normalize());
  EXPECT_EQ(shortVector.x, 1e-13);
  for (int i = 0; i < 100; ++i) {
    const Vector v = vector();
    EXPECT_NEAR(v.orthogonalVector() * v, 0, 1e-12);
    EXPECT_GT(v.orthogonalVector().length2(), 0);
  }
  EXPECT_GT(Vector(1, 0, 0).orthogonalVector().length2(), 0);
}

TEST(KrLinear, WeightedSumsOfNormalsAreVectors) {
  EXPECT_EQ(combine(0.5, Normal::xAxis, 2, Normal::yAxis), Vector(0.5, 2, 0));
  const Normal axes[] = {Normal::xAxis, Normal::yAxis, Normal::zAxis};
  const double weights[] = {1, 2, 3};
  EXPECT_EQ(combine(3, axes), Vector(1, 1, 1) / 3);
  EXPECT_EQ(combine(3, weights, axes), Vector(1, 2, 3));
}

// Holds if V can be the target of any one of three writes: preMult, getFrame or a subscript. Since
// they are joined by ||, a single one opened to Normal breaks the assertion below at compile time;
// such a write could leave a normal without unit length.
template <class V>
constexpr bool kWritable = requires(V v, Point p, const AffineMatrix m) {
  m.preMult(v, v);
}
|| requires(V v, Point p, const AffineMatrix m) { m.getFrame(p, v, v, v); }
|| requires(V v) { v[0] = 1; };
static_assert(kWritable<Vector> && !kWritable<Normal>);

TEST(KrLinear, MidpointsAreTheSameInEitherOrder) {
  for (int i = 0; i < 100; ++i) {
    const Point p = point(), q = point();
    // Equality is exact: the midpoint adds both points before it halves, and floating-point
    // addition gives the same sum in either order.
    EXPECT_EQ(combine(p, q), combine(q, p));
    EXPECT_EQ(combine(p, q).x, (p.x + q.x) * 0.5);
  }
}

// An edit of a matrix must act on a point before the matrix does, so p times the edited m equals
// the edited p times m. The right-hand sides compute the edited point without the member under
// test.
TEST(AffineMatrix, EditsWorkBeforeTheMatrix) {
  for (int i = 0; i < 50; ++i) {
    const AffineMatrix m = matrix(), other = matrix();
    const Point p = point();
    const Vector v = vector();
    const Normal axis(vector());
    const double angle = number();
    const auto near = [](const Point& a, const Point& b) { return equivalent(a, b, 1e-8); };
    auto edited = [&](auto edit) {
      AffineMatrix copy = m;
      edit(copy);
      return p * copy;
    };
    EXPECT_TRUE(near(edited([&](auto& c) { c.translate(v); }), (p + v) * m));
    EXPECT_TRUE(
        near(edited([&](auto& c) { c.scale(2, 3, 4); }), Point(2 * p.x, 3 * p.y, 4 * p.z) * m));
    EXPECT_TRUE(near(edited([&](auto& c) { c.rotate(angle, axis); }),
                     (Point::origin + rotate(p.asVector(), axis, angle)) * m));
    EXPECT_TRUE(near(edited([&](auto& c) { c.rotateY(angle); }),
                     (Point::origin + rotate(p.asVector(), Normal::yAxis, angle)) * m));
    EXPECT_TRUE(near(edited([&](auto& c) { c.preMult(other); }), p * other * m));
    EXPECT_TRUE(near(p * (m * other), p * m * other));
    EXPECT_TRUE(near(p * m * m.inverse(), p));
    EXPECT_TRUE(near(Point(HPoint(p) * (ProjMatrix(m) * ProjMatrix(m).inverse())), p));

    const Plane plane(point(), axis);
    EXPECT_TRUE(near(edited([&](auto& c) { c.mirror(plane); }),
                     (p - 2 * plane.eval(p) * plane.normal) * m));
    // The foot of p lies in the plane, so after the transformation it must lie in the transformed
    // plane, whose normal is then perpendicular to the difference.
    EXPECT_NEAR((project(p, plane) * m - (plane * m).point) * (plane * m).normal, 0, 1e-8);
    const Line line(point(), axis);
    AffineMatrix turned;
    EXPECT_TRUE(near(line.eval(3) * turned.rotate(angle, line), line.eval(3)));
    AffineMatrix quaternion, plain;
    Quaternion(angle, axis).getMatrix(quaternion);
    EXPECT_TRUE(equivalent(quaternion, plain.rotate(angle, axis), 1e-12));
  }
}

TEST(AffineMatrix, TurnsOneDirectionOntoAnother) {
  const Normal x = Normal::xAxis, tilted(1, 2, 3);
  // Besides a general pair these are opposite, equal and nearly equal directions, whose cross
  // product is zero or tiny and so hardly gives an axis to turn about.
  const struct {
    Normal from, to;
  } cases[] = {{x, tilted}, {tilted, -tilted}, {x, -x}, {x, x}, {Normal(1, 1e-9, 0), x}};
  for (const auto& c : cases) {
    AffineMatrix m;
    EXPECT_TRUE(equivalent(c.from * m.rotate(c.from, c.to), c.to, 1e-9));
    EXPECT_NEAR(m.det3x3(), 1, 1e-12);
  }
}

TEST(AffineMatrix, SingularityHasNoUnit) {
  EXPECT_TRUE(AffineMatrix(1e-6).isInvertible());
  AffineMatrix flat;
  flat.scale(1, 1, 0);
  const AffineMatrix before = flat;
  EXPECT_FALSE(flat.invert());
  EXPECT_EQ(flat, before);
  EXPECT_FALSE(AffineMatrix(kNaN).isInvertible());
  bool ok;
  AffineMatrix mirror;
  mirror.scale(-1, 1, 1).normalMatrix(ok);
  // The inverse transpose alone would turn this into (-1, 0, 0); the expected (1, 0, 0) includes
  // the negative sign of the determinant.
  EXPECT_EQ(Vector(1, 0, 0) * mirror.normalMatrix(ok), Vector(1, 0, 0));
  EXPECT_TRUE(ok);
}

TEST(KrLinear, DecomposedMatricesCompose) {
  // Edits act before the matrix, so the parts apply in the reverse of the order written: a point
  // is scaled, sheared, turned about x, y and z, then translated.
  const auto check = [](const AffineMatrix& m) {
    Point t;
    Vector scale, rotation, shear;
    ASSERT_TRUE(kanvasDecompose(m, t, scale, rotation, shear));
    AffineMatrix result, sheared;
    result.translate(t);
    result.rotateZ(toRadians(rotation.z))
        .rotateY(toRadians(rotation.y))
        .rotateX(toRadians(rotation.x));
    sheared.setFrame({}, {1, 0, 0}, {shear.x, 1, 0}, {shear.y, shear.z, 1});
    result.preMult(sheared).scale(scale.x, scale.y, scale.z);
    EXPECT_TRUE(equivalent(m, result, 1e-9));
  };
  for (int i = 0; i < 50; ++i) check(matrix());
  AffineMatrix locked;
  // At 90 degrees about y the turns about x and z share an axis, so the three angles are not
  // unique and only the composed matrix can be compared.
  check(locked.rotateZ(0.3).rotateY(kPi / 2).rotateX(0.4));
  check(AffineMatrix().scale(-1, 1, 1));
  Point t;
  // Rotation starts nonzero to show that the failing call clears it.
  Vector scale, rotation(1, 1, 1), shear;
  EXPECT_FALSE(kanvasDecompose(AffineMatrix(0.0), t, scale, rotation, shear));
  EXPECT_EQ(rotation, Vector::zero);
}

TEST(Range, UnboundedOnes) {
  Range3d box;
  EXPECT_TRUE(box.isUnbounded());
  box.include(1, 2, 3);
  EXPECT_TRUE(box.isUnbounded());
  EXPECT_EQ(box.size(), Point(-1, -1, -1));
  EXPECT_TRUE(box.contains(Point(1e9, 0, 0)));
  // The first unite replaces the unbounded box, the second adds nothing, and the point then widens
  // x to 3 and lowers y to 0.
  box.unite(Range3d(Point(1, 1, 1)));
  box.unite(Range3d());
  box.include(3, 0, 1);
  EXPECT_EQ(box, Range3d(Point(1, 0, 1), Point(3, 1, 1)));
  EXPECT_FALSE(box.intersects(Range3d(Point(3, 0, 1), Point(4, 1, 1)), 0));
  EXPECT_TRUE(box.intersects(Range3d(Point(3, 0, 1), Point(4, 1, 1)), 0.1));
  box.include(Range3d());
  EXPECT_TRUE(box.isUnbounded());

  // The gap is 0.5 wide: with a tolerance of 1 it is returned itself, with 0.1 the result is [0,
  // 0].
  EXPECT_EQ(intersect(Range1d(0, 1), Range1d(1.5, 2), 1), Range1d(1, 1.5));
  EXPECT_EQ(intersect(Range1d(0, 1), Range1d(1.5, 2), 0.1), Range1d(0, 0));
  EXPECT_EQ(intersect(Range1d(), Range1d(1.5, 2), 0.1), Range1d(1.5, 2));
}

TEST(Range, TransformedBoxHoldsAllCorners) {
  for (int i = 0; i < 50; ++i) {
    Range3d box(point()), expected;
    box.include(point());
    const AffineMatrix m = matrix();
    for (int corner = 0; corner < 8; ++corner) {
      const Point p = Point(corner & 1 ? box.max.x : box.min.x, corner & 2 ? box.max.y : box.min.y,
                            corner & 4 ? box.max.z : box.min.z) *
                      m;
      // The expected box begins unbounded, where include would have no effect.
      expected.unite(Range3d(p));
    }
    const Range3d result = box * m;
    EXPECT_TRUE(equivalent(result.min, expected.min, 1e-9));
    EXPECT_TRUE(equivalent(result.max, expected.max, 1e-9));
  }
}

TEST(Intersect, LinesAndPlanes) {
  for (int i = 0; i < 50; ++i) {
    const Line a(point(), vector()), b(point(), vector());
    const Plane p(point(), Normal(vector())), q(point(), Normal(vector()));
    bool ok;
    EXPECT_NEAR(p.eval(intersect(a, p, ok)), 0, 1e-7);
    EXPECT_TRUE(ok);
    const Point onB = intersect(a, b, ok);
    EXPECT_NEAR(distance(onB, b), 0, 1e-8);
    // The shortest link between two lines is perpendicular to both; the projection sees to a, and
    // this checks b.
    EXPECT_NEAR((onB - project(onB, a)) * b.direction, 0, 1e-8);
    const Line common = intersect(p, q, ok);
    EXPECT_NEAR(p.eval(common.eval(5)), 0, 1e-7);
    EXPECT_NEAR(q.eval(common.eval(-5)), 0, 1e-7);
  }
  bool ok;
  const Line x(Point(0, 0, 1), Normal::xAxis);
  EXPECT_EQ(intersect(x, Plane(Point(), Normal::zAxis), ok), x.origin);
  EXPECT_FALSE(ok);
  intersect(x, x, ok);
  EXPECT_FALSE(ok);
  intersect(Plane(Point(), Normal::zAxis), Plane(Point(1, 1, 1), Normal::zAxis), ok);
  EXPECT_FALSE(ok);

  const Point far(1e5, 2e5, -3e5);  // of two planes that hardly differ
  const Line common = intersect(Plane(far, Normal(1, 2, 3)), Plane(far, Normal(1, 2, 3.001)), ok);
  EXPECT_NEAR(distance(far, common), 0, 1e-9);
}

TEST(Intersect, Cylinder) {
  const Line axis(Point(5, 0, 0), Normal::zAxis);
  double roots[2];
  // Here x is 2t and the cylinder spans x from 4 to 6, hence 2 and 3: parameters in units of the
  // vector, not distances.
  ASSERT_EQ(intersectCylinder(ParamLine(Point(0, 0, 1), Vector(2, 0, 1)), axis, 1, roots), 2);
  EXPECT_DOUBLE_EQ(roots[0], 2);
  EXPECT_DOUBLE_EQ(roots[1], 3);
  EXPECT_EQ(intersectCylinder(ParamLine(Point(4, 3, 0), Vector(0, 1, 0)), axis, 1, roots), 1);
  EXPECT_DOUBLE_EQ(roots[0], -3);
  const Normal tilted(1, 2, 3);
  EXPECT_EQ(
      intersectCylinder(ParamLine(Point(), tilted * 7.0), Line(Point(1, 0, 0), tilted), 2, roots),
      0);
  EXPECT_EQ(intersectCylinder(ParamLine(Point(), Vector(0, 1, 0)), axis, 1, roots), 0);
}

TEST(Intersect, Segments) {
  // The single flag tells that the lines cross, not that the segments do: the second case sets it
  // though t is 1.5. In the third, 2.0005 / 2 is 1.00025, an overshoot of 0.0005 in length that
  // the tolerance of 1e-3 accepts. In the overlap b runs backwards, from parameter 1.5 to 0.5, and
  // t is the lower.
  const struct {
    const char* name;
    Point2 a0, a1, b0, b1;
    bool meet, single;
    double t;
  } cases[] = {
      {"cross", {0, 0}, {2, 0}, {1, -1}, {1, 1}, true, true, 0.5},
      {"lines cross outside", {0, 0}, {2, 0}, {3, -1}, {3, 1}, false, true, 1.5},
      {"touch just outside", {0, 0}, {2, 0}, {2.0005, -1}, {2.0005, 1}, true, true, 1.00025},
      {"parallel", {0, 0}, {2, 0}, {0, 1}, {2, 1}, false, false, 0},
      {"overlap", {0, 0}, {2, 0}, {3, 0}, {1, 0}, true, false, 0.5},
      {"end to end", {0, 0}, {2, 0}, {2, 0}, {3, 0}, true, true, 1},
      {"on one line, apart", {0, 0}, {2, 0}, {3, 0}, {4, 0}, false, false, 0},
  };
  for (const auto& c : cases) {
    double t;
    Point2 p;
    bool single;
    EXPECT_EQ(doLineSegmentsIntersect(c.a0, c.a1, c.b0, c.b1, t, p, single, 1e-3), c.meet)
        << c.name;
    EXPECT_EQ(single, c.single) << c.name;
    EXPECT_NEAR(t, c.t, 1e-12) << c.name;
  }
}

TEST(Intersect, RayAndSegment) {
  // The ray runs from the origin along x. It crosses the first segment one unit up its length of
  // 4, so s is 0.25. A miss still sets single; the segment along the ray clears it.
  const struct {
    const char* name;
    Point2 a, b;
    bool meet, single;
    double t, s;
  } cases[] = {
      {"ahead", {2, -1}, {2, 3}, true, true, 2, 0.25},
      {"behind", {-2, -1}, {-2, 3}, false, true, -2, 0.25},
      {"parallel", {0, 1}, {2, 1}, false, true, 0, 0},
      {"along the ray", {1, 0}, {2, 0}, true, false, 0, 0},
      {"behind on its line", {-1, 0}, {-2, 0}, false, true, 0, 0},
      {"ends at the origin", {-1, 0}, {0, 0}, true, true, 0, 1},
  };
  for (const auto& c : cases) {
    double t, s;
    bool single;
    EXPECT_EQ(doesRayIntersectLineSegment({0, 0}, {1, 0}, c.a, c.b, t, s, single, 1e-6), c.meet)
        << c.name;
    EXPECT_EQ(single, c.single) << c.name;
    EXPECT_EQ(t, c.t) << c.name;
    EXPECT_EQ(s, c.s) << c.name;
  }
}

TEST(Intersect, SegmentsAndRectangles) {
  const Range2d box = Range2d::unitSquare;
  EXPECT_EQ(classifySegmentRangeIntersection(box, {2, 0}, {3, 5}), 0);
  EXPECT_EQ(classifySegmentRangeIntersection(box, {0, 0}, {1, 1}), 1);
  EXPECT_EQ(classifySegmentRangeIntersection(box, {0, 0}, {2, 1}), 2);
  EXPECT_EQ(classifySegmentRangeIntersection(box, {-1, 0.5}, {2, 0.7}), 3);
  // Code 4 leaves the answer open: this segment passes (0, 1.5) and misses the square.
  EXPECT_EQ(classifySegmentRangeIntersection(box, {-1, 0.5}, {0.5, 2}), 4);

  EXPECT_TRUE(doesRayIntersectRange2d({-1, 0.5}, {1, 0}, box, {0, 1}));
  EXPECT_FALSE(doesRayIntersectRange2d({-1, 0.5}, {1, 0}, box, {0, 0.9}));
  EXPECT_FALSE(doesRayIntersectRange2d({-1, 1.5}, {1, 0}, box, {0, 9}));

  const Point2Flt centre(0, 0), half(1, 1);
  EXPECT_TRUE(triangleBoxOverlap(centre, half, {1, 0}, {2, 0}, {2, 1}));
  EXPECT_TRUE(triangleBoxOverlap(centre, half, {-9, -9}, {9, -9}, {0, 9}));
  // Neither box axis separates these; only the side x + y = 2.1 parts the triangle from the corner
  // (1, 1), whose sum is 2.
  EXPECT_FALSE(triangleBoxOverlap(centre, half, {2.1f, 0}, {0, 2.1f}, {3, 3}));
}

TEST(Solve, Quadratics) {
  double roots[2];
  // The textbook formula would lose the small root, as it subtracts two nearly equal numbers close
  // to 1e8.
  ASSERT_EQ(solveQuadratic(1, -1e8, 1, roots), 2);
  EXPECT_DOUBLE_EQ(roots[0], 1e-8);
  EXPECT_DOUBLE_EQ(roots[1], 1e8);
  ASSERT_EQ(solveQuadratic(2, 0, -8, roots), 2);
  EXPECT_EQ(roots[0], -2);
  EXPECT_EQ(solveQuadratic(0, 2, -8, roots), 1);
  EXPECT_EQ(solveQuadratic(0, 0, 1, roots), 0);
  EXPECT_EQ(solveQuadratic(1, 0, 1, roots), 0);
}

TEST(Solve, BrentFindsBracketedRoots) {
  struct : evalFunction {
    double (*f)(double);
    double eval(double x) override { return f(x); }
  } function;
  // The second bracket is given from high to low, the third function jumps across zero without
  // taking that value, and the last has no sign change, which gives status 1 and the first end.
  const struct {
    double (*f)(double);
    double a, b, root;
    int status;
  } cases[] = {
      {[](double x) { return std::cos(x) - x; }, 0, 1, 0.7390851332151607, 0},
      {[](double x) { return x * x * x - 2; }, 3, 0, std::cbrt(2), 0},
      {[](double x) { return x < 0.3 ? -1.0 : 1.0; }, 0, 1, 0.3, 0},
      {[](double x) { return x * x + 1; }, -1, 1, -1, 1},
  };
  for (const auto& c : cases) {
    function.f = c.f;
    int status;
    EXPECT_NEAR(brentsIteration(function, c.a, c.b, 1e-12, status), c.root, 1e-11);
    EXPECT_EQ(status, c.status);
  }
}

}  // namespace
}  // namespace krLinear
