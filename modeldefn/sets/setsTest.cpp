/*
 * Checks sets, meshes, solids and fitted splines through what a reader of them sees after changes.
 * The expected numbers are small enough to work out by hand, and several cases read a value,
 * change something upstream and read again, so that a result kept too long would show. The solid
 * tests go on to the scene graph, where shells, face styles and signed volumes can be examined.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/TestOutput.h"
#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/items/derived_points.h"
#include "modeldefn/items/item_transform.h"
#include "modeldefn/model/TestDefinition.h"
#include "modeldefn/sets/fitted_b_spline.h"
#include "modeldefn/sets/geometric_set.h"
#include "modeldefn/sets/solid_model.h"
#include "modeldefn/surfaces/TestSurfaces.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestShells.h"

namespace krModelDefn {

namespace {

using krLinear::AffineMatrix;
using krLinear::Point;

kr::Reference<transformation_operator> by(const AffineMatrix& matrix) {
  return new affine_transformation_operator_3d(matrix);
}

const AffineMatrix kDouble = AffineMatrix().scale(2, 2, 2);

std::vector<double> xOfPoints(const geometric_set& set) {
  std::vector<double> found;
  // Called for its side effect: iterators walk the slots as they stand, and a replica that was
  // never read has none yet.
  set.getNumItems();
  for (geometric_set_iterator_const at(&set); at.valid(); at.next())
    found.push_back(dynamic_cast<const point&>(*at.getItem()).evalPoint().x);
  return found;
}

TEST(GeometricSet, ReplicasOfReplicasFollowTheirParent) {
  const kr::Reference set = new geometric_set;
  const kr::Reference first = new cartesian_point(1, 0, 0);
  set->addPoint(first);
  set->addPoint(new cartesian_point(2, 0, 0));
  // The repeated point must not show up twice in the replicas.
  set->addPoint(first);
  const kr::Reference outer =
      new geometric_set_replica(new geometric_set_replica(set, by(shift(10))), by(kDouble));
  // A replica ignores additions, so the result below still has two values.
  outer->addPoint(first);
  // The inner shift comes before the outer doubling: (1 + 10) * 2 = 22 and (2 + 10) * 2 = 24.
  EXPECT_EQ(xOfPoints(*outer), (std::vector<double>{22, 24}));
  EXPECT_TRUE(set->removeItem(first.get()));
  EXPECT_FALSE(set->removeItem(first.get()));
  // The removal reaches the outer replica through the middle one, which is stale itself until it
  // is asked for its items.
  EXPECT_EQ(xOfPoints(*outer), std::vector<double>{24});
  outer->replaceTransformation(by(shift(1)));
  // Only the outer step was exchanged: 2 + 10 + 1 = 13.
  EXPECT_EQ(xOfPoints(*outer), std::vector<double>{13});

  TestDefinition d;
  d.product({outer});
  EXPECT_EQ(visiblePoints(*d.owner), Lines{" 13 0 0"});
}

TEST(GeometricSet, RefusesRings) {
  const kr::Reference inner = new geometric_set, outer = new geometric_set;
  const kr::Reference copy = new geometric_set_replica(inner, by({}));
  outer->addSet(copy);
  // Each is refused for another reason: inner is the set itself, outer holds a copy of it, and
  // copy has it as its parent.
  for (const auto& refused : std::vector<kr::Reference<geometric_set>>{inner, outer, copy})
    inner->addSet(refused);
  EXPECT_EQ(inner->getNumItems(), 0);
  // The ring would close through an item here, since outer holds copy, and through the replica
  // itself in the next line.
  EXPECT_FALSE(copy->replaceParentSet(outer));
  EXPECT_FALSE(copy->replaceParentSet(copy));
}

TEST(GeometricMesh, TheInnerReplicaActsFirst) {
  const kr::Reference mesh = new geometric_mesh(new mesh_detail(new mesh_data, nullptr));
  const kr::Reference inner = new geometric_mesh_replica(mesh, by(shift(10)));
  const kr::Reference outer = new geometric_mesh_replica(inner, by(kDouble));
  // The matrix is fetched at each call, so a change further down must show without any call on
  // outer.
  const auto x = [&] { return (Point(1, 0, 0) * outer->getTransformationMatrix()->getMatrix()).x; };
  // (1 + 10) * 2, shift first. The other order would give 1 * 2 + 10 = 12.
  EXPECT_EQ(x(), 22);
  inner->replaceTransformation(by(shift(3)));
  // (1 + 3) * 2, so the product wasn't kept from the first call.
  EXPECT_EQ(x(), 8);
  EXPECT_EQ(outer->addMeshDetail(mesh->getMeshDetail(0)), -1);
  // The count passes through both replicas to the one level of the mesh.
  EXPECT_EQ(outer->getNumMeshDetails(), 1);
}

TEST(SolidModel, VoidsBecomeInnerShells) {
  const kr::Reference solid = new manifold_solid_brep(new closed_shell(SolidMaker(3).box()));
  const kr::Reference hollow =
      new oriented_closed_shell(new closed_shell(SolidMaker().box()), false);
  solid->addVoid(hollow);
  // Adding the same void again must not make another shell: two are expected below, the outer one
  // and this.
  solid->addVoid(hollow);
  TestDefinition d;
  d.product({new solid_replica(solid, by(shift(1)))});
  d.owner->splineFit.required();
  d.owner->sceneGraph.required(false);
  const auto shells = nodesOf<scene_shell>(*d.owner);
  ASSERT_EQ(shells.size(), 2u);
  // The outer shell comes first and the void after it, which the index 1 in the next test relies
  // on too.
  EXPECT_TRUE(shells[0]->getOuter());
  EXPECT_FALSE(shells[1]->getOuter());
  EXPECT_EQ(shells[1]->numFaces(), 6);
  EXPECT_EQ(nodesOf<scene_brep>(*d.owner).at(0)->numShells(), 2);
}

TEST(SolidModel, TheOrientationOfAVoidTurnsItsFaces) {
  for (const bool orientation : {true, false}) {
    const kr::Reference solid = new manifold_solid_brep(new closed_shell(SolidMaker(3).box()));
    const face_list faces = SolidMaker().box();
    solid->addVoid(new oriented_closed_shell(new closed_shell(faces), orientation));
    TestDefinition d;
    d.product({solid});
    d.style(faces[1].get(), painted(0.5));
    d.owner->splineFit.required();
    d.owner->sceneGraph.required(false);
    const scene_shell& hollow = *nodesOf<scene_shell>(*d.owner).at(1);
    const auto skin = hollow.getEntity()->getEntitySplineFit()->getShell();
    krTess::TesselateShell tessellator(skin.get(), krTess::test::adaptive(0.1, 10));
    tessellator.compute();
    // The sign tells which way the faces point: the same box measures 24 as it is and -24 when the
    // orientation is false.
    EXPECT_NEAR(krTess::test::measure(krTess::test::faceMeshes(tessellator)).volume,
                orientation ? 24 : -24, 1e-4);
    // The style given to faces[1] must stay with its face. In the turned shell it is expected at
    // 4, which is index 1 of six faces counted from the end: 5 - 1.
    EXPECT_EQ(redOf(hollow.getFaceStyle(orientation ? 1 : 4, true)), 0.5);

    const TestOutput summary(1);
    // The shells exist from the first run, so asking once more must create none.
    d.owner->splineFit.create(true, true, true, true);
    EXPECT_TRUE(summary.has("Created 0 shells"));
  }
}

TEST(FittedBSpline, FollowsItsParent) {
  const kr::Reference frame = create_axis2_placement_3d_at_origin();
  const auto table = tableWithTolerance(1e-4);
  const kr::Reference rim =
      new fitted_b_spline_curve(new circle(frame, 2), new curve_fitter(table.get()));
  const kr::Reference ball =
      new fitted_b_spline_surface(new spherical_surface(frame, 2), new surface_fitter(table.get()));
  // The second round moves the shared frame after both fits were read, so it passes only if they
  // are made anew.
  for (const double x : {0, 5}) {
    frame->getLocation()->set(x, 0, 0);
    // Whatever the parameter, a point of the fit lies at the radius 2 from the centre, within the
    // tolerance set in the table.
    EXPECT_NEAR((rim->evalPoint(100) - Point(x, 0, 0)).length(), 2, 1e-4);
    EXPECT_NEAR((ball->evalPoint(100, 20) - Point(x, 0, 0)).length(), 2, 1e-4);
  }
  ChangeLog log(*rim);
  // The fit is current after the loop, so this read must replace nothing and send no message.
  rim->getSpline();
  EXPECT_EQ(log.take(), "");
}

TEST(FittedBSpline, WhatAListenerReadsBeforeTheParentChangesIsNotKept) {
  const auto wire = openSpline();
  const auto patch = hillyPatch();
  const auto table = tableWithTolerance(1e-4);
  const kr::Reference rim = new fitted_b_spline_curve(wire, new curve_fitter(table.get()));
  const kr::Reference skin = new fitted_b_spline_surface(patch, new surface_fitter(table.get()));
  struct Listener {
    // Reads both splines whenever either sends a message, and so can trigger a fit in the middle
    // of a parent's change.
    void hear(value_modification&) { rim.getSpline(), skin.getSurface(); }
    const b_spline_curve& rim;
    const b_spline_surface& skin;
    krRTB::SignalClient client = {};
  } listener{*rim, *skin};
  // Makes the first fits before anyone listens, so the replacements below start from splines that
  // are up to date.
  rim->getSpline(), skin->getSurface();
  for (const entity* heard :
       {static_cast<const entity*>(rim.get()), static_cast<const entity*>(skin.get())})
    heard->valueSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear),
                                   listener.client);
  wire->replaceSpline(periodicSpline()->getSpline());
  patch->replaceSurface(conePatch(3, 4)->getSurface());
  // The final values must match the new parents. A fit to the old shape, made while the listener
  // was reading, would differ.
  EXPECT_EQ(rim->evalPoint(0), wire->evalPoint(0));
  EXPECT_EQ(skin->evalPoint(0, 0), patch->evalPoint(0, 0));
}

TEST(ItemTransform, CarriesOneFrameOntoTheOther) {
  const auto frame = slantedPlacement();
  const auto scaled = by(kDouble * shift(1));
  transformation_matrix result;
  ASSERT_TRUE(eval_item_defined_transform(scaled.get(), frame.get(), result));
  // Doubling and then shifting by 1 takes the origin to (1, 0, 0), so the result must carry that
  // point to the location of the frame.
  EXPECT_LT((Point(1, 0, 0) * result.getMatrix() - frame->evalLocation()).length(), 1e-12);
  // Undoes the doubling: 1 / 2.
  EXPECT_EQ(result.getUniformScale(), 0.5);
  // The result still holds the matrix from above, so the check also shows that a pair of a 3D and
  // a 2D placement overwrites it with the identity.
  eval_item_defined_transform_defn(frame.get(), create_axis2_placement_2d_at_origin().get(),
                                   result);
  EXPECT_TRUE(result.isIdentity() && !result.isPlacement());
}

}  // namespace

}  // namespace krModelDefn
