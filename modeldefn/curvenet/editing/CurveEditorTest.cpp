/*
 * Runs the curve editor through whole edits: constraints are pinned on a curve, one is dragged,
 * doExecute() solves, and the result is measured against the targets and often against the curve
 * as given. The tests expect 0 from doExecute() when the targets are met, 1 when constraints
 * contradict one another and 2 when an edit fails otherwise; after 1 or 2 the curve has to be
 * unchanged. The editor works on the caller's curve by reference, so tests that measure movement
 * keep a copy.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/editing/CurveEditor.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"

namespace krModeling::test {
namespace {

constexpr int kChain = CurveEditor::kPreProcess | CurveEditor::kStretch | CurveEditor::kFreeAllCVs;

Constraint* pin(CurveEditor& editor, double t, Constraint::Type type = Constraint::kPosition) {
  return editor.add_constraint(type, &t);
}
void drag(CurveEditor& editor, Constraint* constraint, const Vector& by) {
  const Vector target = Vector(constraint->pos) + by;
  editor.update_constraint_pos(constraint, &target.x);
}
// Reads each constraint's present parameter, so it still fits after chord spacing has slid some of
// them.
double worstMiss(const CurveEditor& editor, const nqCompactSpline& curve) {
  double worst = 0;
  for (const Constraint* c : editor.get_constraint_list())
    worst = std::max(worst, distance(pointOf(curve, c->param[0]), Vector(c->pos)));
  return worst;
}
double largestMove(const nqCompactSpline& before, const nqCompactSpline& after) {
  return shapes::distance(OwnedSpline(before.toNQ()).get(), OwnedSpline(after.toNQ()).get());
}

TEST(CurveEditor, ADragMeetsItsTargetsAndMovesOnlyTheCVsAllowed) {
  const nqCompactSpline given(curveLike(wave, 3, 10));
  nqCompactSpline curve = given;
  CurveEditor editor(curve, 0);
  Constraint* handle = pin(editor, 0.42, Constraint::kPositionAndTangent);
  ASSERT_EQ(editor.doExecute(), 0);
  EXPECT_LT(largestMove(given, curve), 1e-9);

  // The count of 1 is raised to 2, since the handle has a tangent too; at 0.42 the two are CVs 5
  // and 6.
  int counts[] = {1, 0}, first, last;
  editor.set_constraint_num_affected_cvs(handle, counts);
  editor.get_constraint_affected_cvs(handle, &first, &last);
  EXPECT_EQ(std::pair(first, last), std::pair(5, 6));
  // The drags add up to 6 in y, while the tangent is set anew each time. The direction isn't of
  // unit length, so the slope to expect is 90 * direction and not a speed of 90.
  for (int step = 1; step <= 3; ++step) {
    const Vector direction{1, 0, 0.1 * step};
    drag(editor, handle, {0, 2, 0});
    editor.update_constraint_dir(handle, &direction.x, 90);
    ASSERT_EQ(editor.doExecute(), 0);
    EXPECT_LT(worstMiss(editor, curve), 1e-9);
    EXPECT_LT(distance(slopeOf(curve, 0.42), 90 * direction), 1e-8);
  }
  // Works both ways: CVs 5 and 6 must have moved, the others must not.
  for (int i = 0; i < curve.getNumCVs(); ++i)
    EXPECT_EQ((controlPoint(curve, i) - controlPoint(given, i)).length() > 1e-9, i == 5 || i == 6)
        << i;
}

TEST(CurveEditor, ATangentAtACornerOrAnEndHasItsTwoCVs) {
  for (double t : {0.5, 1.0}) {
    const OwnedSpline cornered = curveLike(wave, 3, 2);
    nq_bs_Bez_spans(cornered);
    nqCompactSpline curve(cornered);
    CurveEditor editor(curve, 0);
    editor.initialize();
    Constraint* handle = pin(editor, t, Constraint::kPositionAndTangent);
    const int counts[] = {2, 0};
    editor.set_constraint_num_affected_cvs(handle, counts);
    for (double speed : {7., 1e7}) {  // also much longer than the curve
      editor.update_constraint_dir(handle, &Vector::zAxis.x, speed);
      ASSERT_EQ(editor.doExecute(), 0);
      EXPECT_LT(distance(pointOf(curve, t), at(cornered, t)), 1e-9);
      // Relative to the speed, as rounding grows with it: at 1e7 the limit is 0.01.
      EXPECT_LT(distance(slopeOf(curve, t), {0, 0, speed}), 1e-9 * speed);
    }
  }
}

// Fourteen vertices are more than the eight a stretch heeds. On the open curve some then lie
// outside the leaders' range, so the stretch is skipped and the solver does the work alone.
TEST(CurveEditor, ChainsFollowAVertexWithoutSwinging) {
  for (int closure : {0, 2})
    for (int vertices : {2, 3, 5, 8, 14})
      for (int flags : {0, kChain, kChain | CurveEditor::kQuintic}) {
        SCOPED_TRACE(testing::Message() << closure << " " << vertices << " " << flags);
        nqCompactSpline curve;
        interpolatePoints(3, 3, closure, samplesOf(closure ? saddleRing : wave, 17), curve);
        const nqCompactSpline given = curve;
        CurveEditor editor(curve, flags);
        editor.save_revertPositions();
        // An open curve has its last vertex on its end, while a periodic one leaves the end out,
        // being the start again. Five vertices stand at 0, 4, 8, 12, 16 or at 0, 3.2, 6.4, 9.6,
        // 12.8.
        for (int k = 0; k < vertices; ++k) pin(editor, 16.0 * k / (vertices - !closure));
        editor.initialize();
        for (int step = 0; step < 4; ++step) {
          drag(editor, *++editor.get_constraint_list().begin(), {0, 0, 0.25});
          ASSERT_EQ(editor.doExecute(), 0);
        }
        EXPECT_LT(worstMiss(editor, curve), 1e-9);
        // The vertex has gone 4 * 0.25 = 1 in all, so no part of the curve may go twice as far.
        EXPECT_LT(largestMove(given, curve), 2);
        EXPECT_EQ(nq_set_form_bs(OwnedSpline(curve.toNQ())), closure);
        EXPECT_EQ(curve.deg, flags & CurveEditor::kQuintic ? 5 : 3);
        EXPECT_LT(curve.n, 200);
        // The saved copy was taken after the constructor had raised the degree, so only the shape
        // is compared with the given curve.
        editor.revert_savedPositions();
        EXPECT_LT(largestMove(given, curve), 1e-9);
      }
}

// The first and the last constraint hold one point, where the ring is closed or periodic.
TEST(CurveEditor, AClosedCurveIsDraggedWhileBothItsEndsAreHeld) {
  const double centre[3] = {}, start[3] = {5, 0, 0};
  const OwnedSpline circle(
      nq_bs_carc_ang(centre, &Vector::zAxis.x, 5, start, 0, 2 * std::numbers::pi, 3));
  nqCompactSpline periodic;
  interpolatePoints(3, 3, 2, samplesOf(saddleRing, 17), periodic);
  for (const nqCompactSpline& given : {nqCompactSpline(circle), periodic})
    for (auto type : {Constraint::kPosition, Constraint::kPositionAndTangent}) {
      nqCompactSpline curve = given;
      CurveEditor editor(curve, CurveEditor::kFreeAllCVs);
      const double from = given.knots[0], to = given.knots[given.n];
      pin(editor, from, type);
      Constraint *middle = pin(editor, std::midpoint(from, to)), *last = pin(editor, to, type);
      editor.initialize();
      for (int step = 0; step < 2; ++step) {
        drag(editor, middle, {0, 0, 1});
        ASSERT_EQ(editor.doExecute(), 0);
        EXPECT_LT(worstMiss(editor, curve), 1e-9);
        // A position alone leaves the tangent free, so any finite difference passes then.
        EXPECT_LT(distance(slopeOf(curve, to), last->magn * Vector(last->dir)),
                  type == Constraint::kPosition ? HUGE_VAL : 1e-8);
      }
      const nqCompactSpline before = curve;
      // Across the seam of the periodic curve both ends share one tangent, so turning only the
      // last contradicts the first. The second run shows that the failure is reported again and
      // not just once.
      if (given.form == 2 && type == Constraint::kPositionAndTangent) {
        editor.update_constraint_dir(last, &Vector::zAxis.x, 1);
        for (int again = 0; again < 2; ++again) EXPECT_EQ(editor.doExecute(), 1);
      }
      drag(editor, last, {0, 0, 1});
      for (int again = 0; again < 2; ++again) EXPECT_EQ(editor.doExecute(), 1);
      EXPECT_EQ(largestMove(before, curve), 0);
    }
}

TEST(CurveEditor, AStretchGivesAShortCurveRoomForItsVertices) {
  for (double size : {1e-3, 1e3}) {
    nqCompactSpline curve = splineOnPoints({{{0, 0, 0}, {size, 0, 0}}}, 1);
    CurveEditor editor(curve, kChain | CurveEditor::kQuintic);
    // Raised to degree 5, the line is one span with six CVs, too few for eight independent points,
    // so knots have to be added.
    for (int k = 0; k < 8; ++k) pin(editor, k / 7.0);
    ASSERT_EQ(editor.doExecute(), 0);
    drag(editor, editor.get_constraint_list().front(), {0, size / 100, 0});
    ASSERT_EQ(editor.doExecute(), 0);
    EXPECT_LT(worstMiss(editor, curve), 1e-9 * size);
    EXPECT_LT(curve.n, 40);
  }
}

// One polynomial through such constraints would throw the rest of the curve hundreds of times as
// far.
TEST(CurveEditor, UnevenVerticesDontFlingTheCurve) {
  // The first row crowds three vertices beside a wide gap, the second leaves both ends of the
  // curve free.
  for (const auto& places : {std::array{0., 0.03, 0.06, 1.}, std::array{0.4, 0.45, 0.5, 0.55}})
    for (int spans : {1, 8}) {
      const nqCompactSpline given(curveLike(wave, 3, spans));
      nqCompactSpline curve = given;
      CurveEditor editor(curve, kChain | CurveEditor::kQuintic);
      for (double t : places) pin(editor, t);
      editor.initialize();
      for (int step = 0; step < 4; ++step) {
        drag(editor, *++editor.get_constraint_list().begin(), {0, 0, 0.25});
        ASSERT_EQ(editor.doExecute(), 0);
      }
      EXPECT_LT(worstMiss(editor, curve), 1e-9);
      EXPECT_LT(largestMove(given, curve), 2);
    }
}

TEST(CurveEditor, ChordSpacingSlidesTheInnerConstraints) {
  nqCompactSpline curve(curveLike(wave, 3, 4));
  CurveEditor editor(curve, kChain | CurveEditor::kChordSpacing);
  Constraint* pins[] = {pin(editor, 0), pin(editor, 0.5), pin(editor, 0.9), pin(editor, 1),
                        pin(editor, 0.5)};
  editor.initialize();
  // Targets at 0, 1, 3 and 4 have chords 1, 2 and 1 out of 4, which puts the inner parameters at
  // 0.25 and 0.75. The fifth pin goes with the second, as it shares its parameter and target. In
  // the second row all targets coincide, so spacing is skipped and the parameters stay.
  for (const auto& places : {std::array{0., 1., 3., 4., 1.}, std::array{2., 2., 2., 2., 2.}}) {
    for (int k = 0; k < 5; ++k)
      editor.update_constraint_pos(pins[k], std::array{places[k], 0., 0.}.data());
    ASSERT_EQ(editor.doExecute(), 0);
    EXPECT_EQ(pins[1]->param[0], 0.25);
    EXPECT_EQ(pins[2]->param[0], 0.75);
    EXPECT_EQ(pins[4]->param[0], 0.25);
    EXPECT_LT(worstMiss(editor, curve), 1e-9);
  }
}

TEST(CurveEditor, WhatCannotBeMetLeavesTheCurve) {
  const nqCompactSpline given(curveLike(wave, 3, 4));
  nqCompactSpline curve = given, empty;
  CurveEditor editor(curve, kChain);
  Constraint *one = pin(editor, 0.5), *other = pin(editor, 0.5);
  editor.initialize();
  drag(editor, one, {1, 0, 0});
  EXPECT_EQ(editor.doExecute(), 1);
  editor.remove_constraint(other);
  EXPECT_FALSE(other);
  drag(editor, one, {NAN, 0, 0});
  EXPECT_EQ(editor.doExecute(), 2);
  EXPECT_EQ(largestMove(given, curve), 0);

  // Moving one by 5 while the other holds, 1e-5 or 1e-3 away in the parameter, would take a slope
  // of some 5e5 or 5000 between them.
  for (double other : {0.49001, 0.491}) {
    CurveEditor crowded(curve, CurveEditor::kFreeAllCVs);
    Constraint* near = pin(crowded, 0.49, Constraint::kPositionAndTangent);
    pin(crowded, other, Constraint::kPositionAndTangent);
    crowded.initialize();
    drag(crowded, near, {0, 5, 0});
    EXPECT_EQ(crowded.doExecute(), 2) << other;
    EXPECT_EQ(largestMove(given, curve), 0);
  }

  // A constraint can be made without any curve; it is the run that reports the failure.
  CurveEditor ofNothing(empty, kChain);
  pin(ofNothing, 0);
  EXPECT_EQ(ofNothing.doExecute(), 2);
}

}  // namespace
}  // namespace krModeling::test
