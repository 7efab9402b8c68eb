/*
 * Fills curved holes and measures the patches along their edges: the outer ones against the
 * boundary curves and the surface's normals, the inner ones against the next patch. The first
 * result then serves as the templates of a second hole of the same shape.
 */
#include "modeldefn/surfalign/vertexblend/TestHole.h"

namespace surfalign::test {
namespace {

void expectSmooth(const Hole& hole) {
  double gap = 0, sine = 0, crease = 0;
  for (int i = 0; i < 6; ++i) {
    // Patch i has u = 1 on side i and v = 1 on side i + 1; its edge u = 0 is the next patch's edge
    // v = 0.
    const nq_surface *patch = hole.patches[i], *next = hole.patches[(i + 1) % 6];
    for (double t : Interval{}.divide(40)) {
      const Vec right = at(patch, 1, t), top = at(patch, t, 1);
      gap = std::max({gap, distanceTo(hole.blend.bndCrv[i], right),
                      distanceTo(hole.blend.bndCrv[(i + 1) % 6], top),
                      distance(at(patch, 0, t), at(next, t, 0))});
      sine = std::max({sine, sineOrUpright(normalAt(patch, 1, t), hole.normalAbove(right)),
                       sineOrUpright(normalAt(patch, t, 1), hole.normalAbove(top))});
      crease = std::max(crease, sineOrUpright(normalAt(patch, 0, t), normalAt(next, t, 0)));
    }
  }
  EXPECT_LT(gap, 1e-3);
  EXPECT_LT(sine, 0.002);
  // Far tighter than at the sides, since both patches follow the same polynomials along the line
  // they share.
  EXPECT_LT(crease, 1e-7);
}

TEST(VertexBlend, FillsDomesAndSaddlesSmoothly) {
  for (double ky : {-0.01, 0.006}) {
    Hole hole(-0.01, ky), again(-0.01, ky);
    ASSERT_EQ(hole.fill(), 0);
    EXPECT_EQ(std::pair(hole.patches[3]->degu, hole.patches[3]->nsv), std::pair(5, 1));
    expectSmooth(hole);
    // The dome's corners lie at least 0.01 · 30² = 9 below its top at the origin, so a flat fill
    // would fail.
    EXPECT_LT(at(hole.patches[0], 0, 0).length(), 2);

    for (int i = 0; i < 6; ++i) {
      nq_srf_add_knu(0.5, 1, hole.patches[i], NQ_tol_knot);
      nq_srf_add_knv(0.5, 1, hole.patches[i], NQ_tol_knot);
      again.blend.tmplSrf[i] = hole.patches[i];
    }
    ASSERT_EQ(again.fill(), 0);
    EXPECT_EQ(again.patches[3]->nsu, 2);
    expectSmooth(again);
    EXPECT_LT(distance(at(again.patches[0], 0, 0), at(hole.patches[0], 0, 0)), 0.5);
  }
}

TEST(VertexBlend, RefusesIncompleteHoles) {
  Hole hole(0, 0);
  hole.blend.tmplSrf[0] = hole.blend.adjSrf[0];
  EXPECT_EQ(hole.fill(), -1);
  // With no templates again, the missing neighbour alone has to cause the refusal.
  hole.blend.tmplSrf[0] = hole.blend.adjSrf[4] = nullptr;
  EXPECT_EQ(hole.fill(), -1);
  EXPECT_EQ(zs_srf_6Sided_vertex_blend(nullptr), -1);
}

}  // namespace
}  // namespace surfalign::test
