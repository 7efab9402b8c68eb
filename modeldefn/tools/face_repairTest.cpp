#include <gtest/gtest.h>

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
  EXPECT_EQ(numEdges, 16);

  nq_face* first = box->face;
  md_fixBadFaceInList(&first, &box->face, 10, count);
  EXPECT_EQ(first, nullptr);
  EXPECT_EQ(nqi::length(box->face), 5);
}

TEST(FaceRepair, SplitsAtMultipleKnots) {
  const krNQ::NQSharedHandle<nq_shell> shell = nq_sh_face(newFacetedFace(1));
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
    EXPECT_NE(!edge->crv, !edge->twin->crv);
  }
}

}  // namespace

}  // namespace krModelDefn
