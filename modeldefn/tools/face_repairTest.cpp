/*
 * Runs the face repairs on small shells and checks the edges, faces and curves they leave.
 * Refitted curves are compared with their (u, v) curves at equal parameters, so one of the right
 * shape but the wrong pace fails too.
 */
#include <gtest/gtest.h>

#include "krNQ/functions.h"
#include "krNQ/shells.h"
#include "modelbase/nurbs/TestShells.h"
#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/tools/face_repair.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

namespace {

krNQ::NQSharedHandle<nq_shell> fitted(const face_list& faces) {
  const auto table = tableWithTolerance(1e-4);
  brep_fitter fitter(curve_fitter(table.get()), surface_fitter(table.get()), {});
  fitter.add(kr::Reference(new closed_shell(faces)).get(), true);
  return fitter.fitShell() ? fitter.getShell() : nullptr;
}

TEST(FaceRepair, ShortEdgesGoWithTheirTwinsAndEmptyFacesToo) {
  const auto box = fitted(SolidMaker().box());
  int count = 0, numEdges = 0;
  for (int i = 0; i < 6; ++i) {
    auto* repaired = static_cast<nq_face*>(nq_index(box.get(), i));
    md_fixBadFaceInList(&repaired, &box->face, 2.01, count);
    ASSERT_TRUE(repaired);
  }
  for (const nq_face* member : nqi::Ring(box->face)) numEdges += nqi::length(member->bnd->te);
  // A box has 12 edges, 24 with their twins. The four short ones are below the tolerance of 2.01
  // and go in pairs, 24 - 8 = 16, which leaves two edges on each of four faces.
  EXPECT_EQ(numEdges, 16);

  // A pointer apart from the list's head: it becomes null when its face goes, while the head stays
  // on a face that is left. If the head were passed for both, it would not become null.
  nq_face* first = box->face;
  md_fixBadFaceInList(&first, &box->face, 10, count);
  EXPECT_EQ(first, nullptr);
  EXPECT_EQ(nqi::length(box->face), 5);
}

TEST(FaceRepair, ASmallCurvedEdgeBecomesItsChord) {
  const krNQ::NQSharedHandle<nq_shell> shell = nq_sh_face(newFacetedFace(0));
  nq_tedge* const edge = shell->face->bnd->te;
  const auto wiggle = create_quasi_uniform_b_spline_curve(
      controlPointsOf({{0, 0, 0}, {0, 0.2, 0}, {0.1, 0.2, 0}, {0.2, 0.1, 0}, {0.15, 0, 0}}), 3,
      false, false);
  nq_delete(&edge->crv);
  edge->crv = nq_crv_bs(wiggle->getSpline().toNQ());
  int count = 0;
  nq_face* repaired = shell->face;
  // The control points span 0.2, less than three times the tolerance, so the edge is straightened.
  // Its ends are 0.15 apart, more than the tolerance, so it is not removed.
  md_fixBadFaceInList(&repaired, &shell->face, 0.1, count);
  EXPECT_EQ(count, 1);
  const nq_spline& chord = *edge->crv->first;
  EXPECT_EQ(chord.deg, 1);
  EXPECT_EQ(*chord.end->kn, wiggle->domain().max());
  EXPECT_EQ(chord.end->crd[0], 0.15);
}

// The first has no tangent at its end, and the second runs unevenly along a side.
TEST(FaceRepair, ARefittedEdgeKeepsPaceWithItsCurve) {
  // In the second curve, x is 0.1 at the second control point. Its knots have the mean 1/3 on a
  // domain of length 2, so an even pace over 3 would need 0.5, and the surface's own curve can't
  // be used.
  const std::vector<krLinear::Point> curves[] = {
      {{0, 0, 0}, {0, 0, 0}, {1, 0.5, 0}, {2, 0.5, 0}, {3, 0, 0}},
      {{0, 0, 0}, {0.1, 0, 0}, {0.4, 0, 0}, {1, 0, 0}, {3, 0, 0}}};
  for (const auto& points : curves) {
    const krNQ::NQSharedHandle<nq_shell> shell = nq_sh_face(newFacetedFace(0));
    nq_tedge* const edge = shell->face->bnd->te;
    const auto uv =
        create_quasi_uniform_b_spline_curve(controlPointsOf(points, 2), 3, false, false);
    nq_delete(&edge->pcrv);
    edge->pcrv = nq_crv_bs(uv->getSpline().toNQ());
    for (const double tolerance : {1e-4, 1.0}) {
      mo_trim_face_refit_edges(shell->face, tolerance);
      for (const double t : {0.0, 0.1, 0.7, 1.0, 2.0}) {
        const krLinear::Point at = uv->evalPoint(t);
        krLinear::Point there;
        krNQ::evaluate(edge->crv, t, there);
        const double gap = (there - krLinear::Point(at.x, at.y, std::min(at.x, 1.0))).length();
        EXPECT_LT(gap, 2 * tolerance) << t;
        EXPECT_LT(gap, edge->tol) << t;
      }
    }
  }
}

TEST(FaceRepair, SplitsAtMultipleKnots) {
  const krNQ::NQSharedHandle<nq_shell> shell = nq_sh_face(newFacetedFace(1));
  // The tolerance of 0 is raised to 1e-6. The result counts the added faces alone, so 5 and the
  // original make 6.
  EXPECT_EQ(mo_face_split_at_multi_knots(shell->face, 0), 5);
  EXPECT_EQ(nqi::length(shell->face), 6);
  EXPECT_EQ(krNQ::nq_check(shell.get(), nullptr), 0);
}

TEST(FaceRepair, RefitsTheCurveThatTwinsShare) {
  for (const face_list& faces : {SolidMaker().box(), SolidMaker().cylinder(30, true)}) {
    const auto shell = fitted(faces);
    for (const nq_face* member : nqi::Ring(shell->face))
      for (const nq_tedge* edge : nqi::Ring(member->bnd->te))
        if (edge->crv) edge->crv->first->first->crd[0] += 1;
    ASSERT_GT(krNQ::nq_check(shell.get(), nullptr), 0);
    mo_trim_face_refit_edges(shell->face, 1e-4);
    EXPECT_EQ(krNQ::nq_check(shell.get(), nullptr), 0);
    const nq_tedge* const edge = shell->face->bnd->te;
    // Exactly one twin holds the shared curve; a refit that gave each its own would fail here.
    EXPECT_NE(!edge->crv, !edge->twin->crv);
  }
}

}  // namespace

}  // namespace krModelDefn
