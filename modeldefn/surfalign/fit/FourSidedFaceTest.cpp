/*
 * Tests the conversion of four-sided faces from end to end, and the reparametrisation of curves in
 * the parameter plane beneath it. Faces are cut out of one hill by Bezier polygons, converted, and
 * compared with the old surface and with the curves they were cut by.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/fit/FourSidedFace.h"
#include "modeldefn/surfalign/fit/UvFlow.h"
#include "nq/nq_topo.h"

namespace surfalign::test {
namespace {

using Polygon = std::vector<std::vector<double>>;

// A face of the hill inside Bezier curves, whose loop begins with the given one.
krNQ::Owned<nq_face> faceInside(const std::vector<Polygon>& sides, size_t first) {
  std::vector<nq_tedge*> edges;
  for (size_t k = 0; k < sides.size(); ++k) {
    // The 2 is the dimension; the degree follows from the polygon, which has two, three or four
    // points here.
    nq_curve* uv = nq_crv_bs(shapes::bezier(2, sides[(first + k) % sides.size()]).release());
    edges.push_back(nq_bld_te(nullptr, nullptr, nullptr, nullptr, 0, 0, -1, 0, uv, 0, nullptr));
  }
  for (size_t k = 0; k < edges.size(); ++k) {
    // The ring has to be closed, as the conversion follows `next` until it is back at the first
    // edge.
    edges[k]->next = edges[(k + 1) % edges.size()];
    edges[k]->next->prev = edges[k];
  }
  nq_boundary* loop = nq_bld_bnd(nullptr, nullptr, nullptr, 0, edges[0]);
  return krNQ::Owned(
      nq_bld_face(nullptr, nullptr, nullptr, surfaceLike(hill, 5, 1, 1).release(), 0, 1, loop));
}

int convert(const nq_face* face, int* rotation, OwnedSurface& result) {
  return zs_4sided_face_to_srf(face, 5, 5, 2, 2, 5, 0.005, kTenthOfADegree, nullptr, nullptr,
                               nullptr, rotation, result.address());
}

const Polygon kRight = {{0.9, 0.1}, {0.7, 0.4}, {0.8, 0.9}};
const Polygon kLeft = {{0.2, 0.9}, {0.3, 0.6}, {0.1, 0.1}};

TEST(FourSidedFace, CoversTheFaceWhereverItsLoopBegins) {
  for (double bulge : {0.0, 0.08})
    for (int first = 0; first < 4; ++first) {
      SCOPED_TRACE(testing::Message() << bulge << " " << first);
      const std::vector<Polygon> sides = {
          {{0.1, 0.1}, {0.3, 0.1 + bulge}, {0.9, 0.1}}, kRight, {{0.8, 0.9}, {0.2, 0.9}}, kLeft};
      const auto face = faceInside(sides, first);
      OwnedSurface result;
      int rotation;
      ASSERT_EQ(convert(face, &rotation, result), 1);
      // Beginning with the right side, for instance, the loop's first edge goes up, and one turn
      // of the map puts the bottom first again: 90.
      EXPECT_EQ(rotation, 90 * first);
      EXPECT_LT(gap(result, face->srf), 0.005);
      for (int edge = 0; edge < 4; ++edge) {
        // Not shifted by `first`: after the turn, edge 0 is the bottom wherever the loop begins.
        // Directions do not matter to a distance, so the left side may run down.
        const shapes::Spline side = shapes::bezier(2, sides[edge]);
        const OwnedSpline border = asOneSpline(OwnedCurve(nq_crv_srf_e(result, edge)));
        EXPECT_LT(largestAlong([&](double t) {
                    const Vec uv = at(side, t);
                    return distanceTo(border, pointAt(face->srf, uv.x, uv.y));
                  }),
                  0.0055);
      }
      if (bulge == 0) {  // between two lines of constant v, those lines are kept
        // Here v advances evenly from 0.1 to 0.9, so 0.3 gives v = 0.34 and a y of 27.2, for any
        // u.
        EXPECT_NEAR(at(result, 0.8, 0.3).y, 80 * (0.1 + 0.8 * 0.3), 0.005);
      } else {  // else the edges are run through by length
        // The bottom's own speed in u rises from 0.4 to 1.2, as its middle point lies near the
        // start. Equal lengths at 0.1 and 0.8 show that this is gone.
        EXPECT_NEAR(evaluate(result, 0.1, 0, 1).Su.length(),
                    evaluate(result, 0.8, 0, 1).Su.length(), 1);
      }
    }
}

// All along the straight edges the parameter lines run in one direction, so that there is no
// normal.
TEST(FourSidedFace, RoundEndsNeedNoMoreSpans) {
  // The second side leaves (0.7, 0.2) towards (0.9, 0.2), just as the first one arrives, and the
  // other corners are alike.
  const auto face = faceInside({{{0.3, 0.2}, {0.7, 0.2}},
                                {{0.7, 0.2}, {0.9, 0.2}, {0.9, 0.8}, {0.7, 0.8}},
                                {{0.7, 0.8}, {0.3, 0.8}},
                                {{0.3, 0.8}, {0.1, 0.8}, {0.1, 0.2}, {0.3, 0.2}}},
                               0);
  int status[5];
  double angles[4];
  OwnedSurface result;
  ASSERT_EQ(zs_4sided_face_to_srf(face, 3, 3, 4, 4, 5, 0.01, 0.01, status, nullptr, angles, nullptr,
                                  result.address()),
            1);
  for (int edge = 0; edge < 4; ++edge) {
    EXPECT_EQ(status[edge], 1) << edge;
    EXPECT_LT(angles[edge], 0.01) << edge;
  }
  EXPECT_LE(result->nsu, 16);
}

TEST(FourSidedFace, RefusesOtherFaces) {
  const Polygon bottom = {{0.1, 0.1}, {0.9, 0.1}};
  OwnedSurface result;
  EXPECT_EQ(convert(nullptr, nullptr, result), -1);
  // Three sides, the last of them going straight back to the start.
  EXPECT_EQ(convert(faceInside({bottom, kRight, {{0.8, 0.9}, {0.1, 0.1}}}, 0), nullptr, result),
            -1);
  const std::vector<Polygon> five = {
      bottom, kRight, {{0.8, 0.9}, {0.5, 1}}, {{0.5, 1}, {0.2, 0.9}}, kLeft};
  EXPECT_EQ(convert(faceInside(five, 0), nullptr, result), -1);
}

TEST(UvFlow, TheParameterFollowsAFallingCoordinate) {
  // u falls from 1 to 0 throughout, while v climbs and comes down again. The speed in u grows from
  // 0.1 to 1.9, so the parameter is far from following it at first: u = 0.97 is reached only at
  // about 0.135.
  const Polygon polygon = {{1, 0}, {0.95, 0.5}, {0, 0.1}};
  shapes::Spline uv = shapes::bezier(2, polygon);
  int uClass, vClass;
  zs_classify_bsuv_monouv(uv, &uClass, &vClass);
  EXPECT_EQ(std::pair(uClass, vClass), (std::pair<int, int>(kMonotone, kNotMonotone)));
  EXPECT_NEAR(pointAt(uv, parameterOfCoordinate(uv, 0, 0.97)).x, 0.97, 1e-12);
  zs_bsuv_to_u_or_v_flow(uv.address(), 0, false);
  EXPECT_LT(largestAlong([&](double t) { return std::abs(pointAt(uv, t).x - (1 - t)); }), 5e-5);
  // Only the parameter may change, not the curve's shape.
  EXPECT_LT(gap(uv, shapes::bezier(2, polygon)), 1e-9);
}

}  // namespace
}  // namespace surfalign::test
