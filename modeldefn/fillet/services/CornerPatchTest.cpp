/*
 * Checks the patch that closes a corner between three fillets, on shapes whose right answer is
 * known. Ends builds three strips that touch an ellipsoid along the sides of a triangle on it, so
 * a good patch nearly coincides with that ellipsoid. The first test varies degree, size, position
 * and exactness and compares the reported gap with sampled distances. The other two move one end
 * away and break the order in which the ends follow each other.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/sections/ArcSections.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/services/CornerPatch.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

// Unit vectors. The octant's sides are arcs of 90 degrees; those of the wide triangle are about
// 127, 90 and 106 degrees, as the dot products of its corners are -0.6, 0 and -0.28.
const Vector kOctant[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
const Vector kWideCorners[] = {{1, 0, 0}, {-0.6, 0.8, 0}, {-0.28, -0.21, std::sqrt(0.8775)}};

// Three fillets that end round a triangle of the ellipsoid with these half axes, the first `exact`
// ones as rational cylinders.
struct Ends {
  Surface owned[3];
  nq_surface* srf[3];
  double u[3] = {};
  int rev[3] = {};

  Ends(int degree, const Vector& size, const Vector& centre, const Vector (&corners)[3],
       int exact = 0) {
    const double place[3][4] = {
        {size.x, 0, 0, centre.x}, {0, size.y, 0, centre.y}, {0, 0, size.z, centre.z}};
    for (int i = 0; i < 3; ++i) {
      double cvs[3 * kMostSectionPoints];
      const Vector &from = corners[i], &to = corners[(i + 1) % 3], ahead = unit(across(to, from));
      zs_msf_bez_arc(newHeader().get(), degree, Triple(), Triple(from), Triple(ahead), 1, cvs,
                     radiansBetween(from, to));
      Spline arc(nq_Bez_get(degree, 0, 0, 3));
      loadPoints(arc, cvs);
      if (i < exact)
        arc = nq_bs_carc_ang(Triple(), Triple(cross(from, ahead)), 1, Triple(from), 0,
                             radiansBetween(from, to), 3);
      // Extruded away from the third corner: for the side from x to y the direction is y cross x =
      // -z. The strip touches the unit sphere along the arc, and the affine map below keeps that
      // contact on the ellipsoid.
      owned[i] = srf[i] = nq_srf_extr_bs(arc, Triple(cross(ahead, from)), 3, 0, 1);
      nq_srf_trns(srf[i]);
      nq_transform(srf[i], place);
    }
    // One end runs the other way, so that rev has something to undo.
    nq_srf_rev_dir_v(srf[1]);
    rev[1] = 1;
  }
};

TEST(CornerPatch, ClosesTheCornerAndTellsHowWell) {
  const LeakWatch watch;
  const struct {
    int degree;
    Vector size, centre;
    double gap;
    const Vector (&corners)[3] = kOctant;
    int exact = 0;
  } cases[] = {{5, {2, 2, 2}, {}, kTol},
               {7, {2, 2, 2}, {}, 2 * kTol, kWideCorners},
               {3, {2, 2, 2}, {1e4, -3e4, 50}, 2 * kTol},
               {7, {2, 2, 2}, {3e7, -2e7, 1e7}, kTol},
               {7, {2, 2.3, 2.5}, {}, kTol},
               {5, {2, 3, 4}, {-8e6, 3e6, 5e6}, kTol},
               {5, {1, 2, 4}, {}, 2 * kTol, kWideCorners},
               {5, {2, 2, 2}, {}, kTol, kOctant, 1},
               {5, {2, 2, 2}, {}, kTol, kOctant, 2},
               {5, {2, 2.3, 2.5}, {1e4, -3e4, 50}, kTol, kOctant, 3},
               {5, {2, 2, 2}, {}, 2 * kTol, kWideCorners, 3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const Ends corner(c.degree, c.size, c.centre, c.corners, c.exact);
    double gap, sine;
    int fillets[3], status;
    const shapes::Owned<nq_face> face(zs_msf_sph_tri(corner.u, corner.srf, corner.rev, kTol,
                                                     kAngleTol, &gap, &sine, fillets, &status));
    ASSERT_TRUE(face);
    EXPECT_LT(gap, c.gap);
    EXPECT_EQ(nq_get_bnd_dir(face->bnd), 1);
    // Steps along with the boundary's edges, so that an edge is measured against the fillet named
    // for it.
    const int* fillet = fillets;
    for (const nq_tedge* edge : nqi::Ring(face->bnd->te)) {
      for (int i = 0; i <= 17; ++i) {
        const Vector uv = curvePoint(edge->pcrv, domainOf(edge->pcrv).at(i / 17.0));
        EXPECT_LT(distanceTo(corner.srf[*fillet], pointOn(face->srf, uv.x, uv.y).P),
                  1.1 * gap + 1e-5);
      }
      ++fillet;
    }
    EXPECT_EQ(fillet, fillets + 3);
    EXPECT_LT(sine, kAngleTol);
    // The cases left are spheres of radius 2, so the patch's middle has a known distance from the
    // centre.
    if (c.size.x != c.size.z) continue;
    EXPECT_NEAR(distance(pointOn(face->srf, 0.4, 0.5).P, c.centre), 2, c.gap);
  }
}

TEST(CornerPatch, StaysRoundBetweenEndsThatLieApart) {
  Ends corner(7, {2, 2, 2}, {}, kOctant);
  // End 0 now lies 0.2 from its neighbours, well under half its chord of 2.83, so there is still a
  // patch. The gap of 0.1 is half the shift.
  nq_translate(corner.srf[0], Triple({0, 0, 0.2}));
  double gap, sine;
  int fillets[3], status;
  const shapes::Owned<nq_face> face(zs_msf_sph_tri(corner.u, corner.srf, corner.rev, kTol,
                                                   kAngleTol, &gap, &sine, fillets, &status));
  ASSERT_TRUE(face);
  EXPECT_NEAR(gap, 0.1, 0.02);
  for (double u : {0.1, 0.3, 0.5, 0.7})
    EXPECT_NEAR(pointOn(face->srf, u, 0.5).P.length(), 2, 0.1) << u;
}

TEST(CornerPatch, ThereIsNoneForEndsThatDoNotFollowEachOther) {
  const LeakWatch watch;
  Ends corner(3, {2, 2, 2}, {}, kOctant);
  // End 1 now runs from (0, 0, 2) to (0, 2, 0), so it starts 2.83 from where end 0 stops, while
  // half its chord is 1.41.
  corner.rev[1] = 0;
  double gap, sine;
  int fillets[3], status;
  EXPECT_FALSE(zs_msf_sph_tri(corner.u, corner.srf, corner.rev, kTol, kAngleTol, &gap, &sine,
                              fillets, &status));
  EXPECT_EQ(fillets[0], -1);
}

}  // namespace
}  // namespace msf::test
