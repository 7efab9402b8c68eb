/*
 * Drags points of test surfaces and checks that they arrive while the held edges stay. The tests
 * build an editor on a surface, add constraints at parameter pairs and run doExecute(), which
 * returns 0 on success. Where a target is relative, initialize() comes first and the constraint's
 * pos is read after it. The outcome is read from the surface itself, since the editor works on it
 * in place.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/editing/SurfaceEditor.h"

namespace krModeling::test {
namespace {

using krNQ::nqCompactSurface;

TEST(SurfaceEditor, TiltsAndLiftsAPointWhileTheEdgesStay) {
  const OwnedSurface given = surfaceLike(hill);
  nqCompactSurface surface(given);
  SurfaceEditor editor(surface, SurfaceEditor::kQuintic);
  editor.update_edge_constraint_type(3, kEdgeKeepsTangent);
  editor.save_revertPositions();
  const double uv[] = {0.2, 0.3};
  Constraint* handle = editor.add_constraint(Constraint::kPositionAndTangent, uv);
  // Nothing has been moved yet, so solving must reproduce the given surface, also after its degree
  // was raised.
  ASSERT_EQ(editor.doExecute(), 0);
  EXPECT_LT(shapes::distance(OwnedSurface(surface.toNQ()), given), 1e-9);

  const Vector target{20, 25, 15}, normal{1, 1, 4};
  editor.update_constraint_pos(handle, &target.x);
  editor.update_constraint_dir(handle, &normal.x, 0.5);
  ASSERT_EQ(editor.doExecute(), 0);
  const OwnedSurface edited(surface.toNQ());
  const auto now = nqv::evaluate(edited, 0.2, 0.3, 1);
  EXPECT_EQ(edited->degv, 5);
  EXPECT_LT(distance(now.P, target), 1e-9);
  EXPECT_LT(degreesBetween(cross(now.Su, now.Sv), normal), 1e-7);
  // The scale of 0.5 halves the length of the derivative, while the direction passed with it need
  // not be a unit vector.
  EXPECT_NEAR(now.Su.length(), nqv::evaluate(given, 0.2, 0.3, 1).Su.length() / 2, 1e-8);
  // Edge 0 keeps its position by default; edge 3 was set to keep its tangent, so Su is what is
  // compared there.
  EXPECT_LT(largestAlong([&](double f) {
              return distance(at(edited, f, 0), at(given, f, 0)) +
                     distance(nqv::evaluate(edited, 0, f, 1).Su, nqv::evaluate(given, 0, f, 1).Su);
            }),
            1e-9);
  editor.revert_savedPositions();
  EXPECT_LT(shapes::distance(OwnedSurface(surface.toNQ()), given), 1e-9);
}

TEST(SurfaceEditor, ATangentNeedsTwoFreeRows) {
  nqCompactSurface surface(surfaceLike(hill));
  SurfaceEditor editor(surface, 0);
  const double uv[] = {0.1, 0.5};
  Constraint* handle = editor.add_constraint(Constraint::kPositionAndTangent, uv);
  editor.update_edge_constraint_type(3, kEdgeKeepsCurvature);
  // Three rows are held at u = umin, which leaves fewer than two free ones beside u = 0.1; a
  // position alone passes this check.
  EXPECT_EQ(editor.doExecute(), 1);
  editor.update_constraint_type(handle, Constraint::kPosition);
  EXPECT_EQ(editor.doExecute(), 0);
}

TEST(SurfaceEditor, APlaceThatMustStayCantBeDragged) {
  nqCompactSurface surface(surfaceLike(hill));
  SurfaceEditor editor(surface, 0);
  const double onEdge[] = {0, 0.5}, inside[] = {0.5, 0.5};
  Constraint* held = editor.add_constraint(Constraint::kPosition, onEdge);
  Constraint* free = editor.add_constraint(Constraint::kPosition, inside);
  editor.initialize();
  const Vector up(0, 0, 1), target = Vector(free->pos) + up, beyond = Vector(held->pos) + up;
  editor.update_constraint_pos(free, &target.x);
  ASSERT_EQ(editor.doExecute(), 0);
  EXPECT_LT(distance(nqv::pointAt(OwnedSurface(surface.toNQ()), 0.5, 0.5), target), 1e-9);
  const OwnedSurface before(surface.toNQ());
  editor.update_constraint_pos(held, &beyond.x);
  // On the clamped edge u = 0 only the held row counts, so no solution can lift the point; the
  // failed run must leave the surface exactly as it was.
  EXPECT_EQ(editor.doExecute(), 2);
  EXPECT_EQ(shapes::distance(OwnedSurface(surface.toNQ()), before), 0);
}

TEST(SurfaceEditor, APoleThatIsHeldTwiceLetsTheRestBeDragged) {
  const OwnedSurface ball(nq_srf_sph(&Vector::zero.x, 3, nullptr));
  nq_set_formuv(ball);
  nq_set_poleuv(ball);
  nqCompactSurface surface(ball);
  SurfaceEditor editor(surface, 0);
  const double pole[] = {0, 0}, again[] = {0, 4.2}, beside[] = {1.2, 3.6};
  // Both constraints at u = 0 hold the pole, so their position equations repeat each other. The
  // solver must accept the surplus, because the two agree.
  editor.add_constraint(Constraint::kPosition, pole);
  editor.add_constraint(Constraint::kPositionAndTangent, again);
  Constraint* handle = editor.add_constraint(Constraint::kPosition, beside);
  editor.initialize();
  const Vector target = Vector(handle->pos) + Vector(0.4, -0.6, 0.6);
  editor.update_constraint_pos(handle, &target.x);
  ASSERT_EQ(editor.doExecute(), 0);
  EXPECT_LT(distance(nqv::pointAt(OwnedSurface(surface.toNQ()), 1.2, 3.6), target), 1e-9);
}

TEST(SurfaceEditor, EdgesStayThoughTheKnotsRunOnBeyondThem) {
  nqCompactSurface surface(surfaceLike(hill, 3, 1, 4));
  // These knots are all single: u has its domain from 0 to 1 but knots from -3 to 4, so a point on
  // an edge depends on three rows instead of one until the editor clamps them.
  for (int i = -3; i <= 4; ++i) surface.knotsU[i] = i;
  for (int i = -3; i <= 7; ++i) surface.knotsV[i] = i;
  // Taken before the editor exists, because its constructor already rewrites knots and control
  // points.
  const OwnedSurface given(surface.toNQ());
  SurfaceEditor editor(surface, 0);
  const double uv[] = {0.4, 1.5};
  Constraint* handle = editor.add_constraint(Constraint::kPosition, uv);
  editor.initialize();
  const Vector target = Vector(handle->pos) + Vector(1, 2, 9);
  editor.update_constraint_pos(handle, &target.x);
  ASSERT_EQ(editor.doExecute(), 0);
  const OwnedSurface edited(surface.toNQ());
  EXPECT_LT(distance(nqv::pointAt(edited, uv[0], uv[1]), target), 1e-9);
  EXPECT_LT(largestAlong([&](double f) {
              return distance(at(edited, f, 0), at(given, f, 0)) +
                     distance(at(edited, 1, f), at(given, 1, f));
            }),
            1e-9);
}

TEST(SurfaceEditor, APeriodicSurfaceIsDraggedAtItsSeam) {
  const OwnedSurface tube(
      nq_srf_sum(shapes::spline({3, 5, 1, 0, 2}), shapes::bezier(3, {{0, 0, 0}, {0, 0, 9}})));
  nq_set_formuv(tube);
  nqCompactSurface surface(tube);
  SurfaceEditor editor(surface, SurfaceEditor::kQuintic);
  const double behind[] = {1, 0.5}, before[] = {surface.knotsU[surface.nU], 0.5};
  Constraint* const handles[] = {editor.add_constraint(Constraint::kPosition, behind),
                                 editor.add_constraint(Constraint::kPositionAndTangent, before)};
  editor.initialize();
  const Vector target = Vector(handles[0]->pos) + Vector(1, 2, 3);
  // Both handles name the same point from the two sides of the seam, so they need the same target;
  // different ones would contradict each other.
  for (Constraint* handle : handles) editor.update_constraint_pos(handle, &target.x);
  ASSERT_EQ(editor.doExecute(), 0);
  const OwnedSurface edited(surface.toNQ());
  nq_set_formuv(edited);
  EXPECT_EQ(edited->formu, 2);
  EXPECT_LT(distance(at(edited, 1, 0.5), target), 1e-9);
}

}  // namespace
}  // namespace krModeling::test
