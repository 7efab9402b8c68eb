/*
 * Checks the navigators through their public interface: a pose and input are set, time is
 * advanced, and the resulting eye, look-at point or angles are compared with values worked out by
 * hand. Most motion goes through step, which drives one navigator directly, while the constraint
 * test also uses the clock common to all of them. Where kinds of navigator should agree, one test
 * body runs over pointers to their base class.
 */
#include <gmock/gmock.h>

#include <functional>

#include "krLinear/operations.h"
#include "support/navigation/EgocentricNavigator.h"
#include "support/navigation/GroundPlaneNavigator.h"

namespace krSupport {
namespace {

using krLinear::Point;
using krLinear::Vector;
using std::numbers::pi;

// Compares by distance instead of exactly, because the poses pass through sines and cosines. The
// point is printed so that a failure shows where the eye really was.
MATCHER_P3(IsAt, x, y, z, "") {
  *result_listener << arg.x << " " << arg.y << " " << arg.z;
  return distance(arg, Point(x, y, z)) < 1e-9;
}

// Those of these tests are made while the clock runs.
void step(NavigatorBase& navigator, double dt) {
  // The first call only gives the navigator a time to count from; the expected poses reflect dt
  // alone.
  navigator.advanceToTime(1000);
  navigator.advanceToTime(1000 + dt);
}

TEST(Navigators, TimeStepsMoveAnOrbit) {
  // The share of the way that a dolly towards the center leaves after one unit of time at speed 1.
  // From 10 away about 1.83 remains; with a near clip of 2 only the other 8 shrink, to about 1.46.
  const double left = std::exp(-1.7);
  // The input is in the order around, dolly, over. In the orthographic case the eye first tracks
  // from (5, -10, 0) to (3, -10, -3), and then dollies towards the center projected onto its line
  // of sight, (3, 0, -3).
  const struct {
    const char* name;
    std::function<void(OrbitNavigator&)> prepare;
    Vector input;
    double dt;
    Point eye;
  } cases[] = {
      {"inactive", [](auto& n) { n.setIsActive(false); }, {1, 1, 1}, 1, {5, -10, 0}},
      {"quarter turn", [](auto&) {}, {1, 0, 0}, 2.5, {15, 0, 0}},
      {"over",
       [](auto& n) { n.setRotationRate(12); },
       {0, 0, 1},
       1,
       {5, -10 * std::cos(pi / 6), 5}},
      {"not over the top", [](auto&) {}, {0, 0, 1}, 3, {5, -10, 0}},
      {"along the view", [](auto& n) { n.setSceneScale(2); }, {0, 1, 0}, 0.1, {5, 30, 0}},
      {"fitted rate",
       [](auto& n) { n.initializeForwardBackwardNavigation(); },
       {0, -1, 0},
       1,
       {5, -20, 0}},
      {"to the center", [](auto& n) { n.setCOIVisible(true); }, {0, 1, 0}, 1, {5, -10 * left, 0}},
      {"to the near plane",
       [](auto& n) { n.setCOIVisible(true), n.setNearClip(2); },
       {0, 1, 0},
       1,
       {5, -2 - 8 * left, 0}},
      {"ortho",
       [](auto& n) { n.setOrtho(), n.setOrthoDisplacementRates(2, 3); },
       {1, 1, 1},
       1,
       {3, -10 * left, -3}},
  };
  for (const auto& c : cases) {
    OrbitNavigator navigator;
    navigator.setView({5, -10, 0}, {5, 0, 0});
    navigator.setCenterOfInterest({5, 0, 0});
    navigator.setIsActive(true);
    // This comes after the view and the activation, so that a case can switch the navigator off
    // again or fit the dolly rate to the distance of 10.
    c.prepare(navigator);
    // The vector passes through the orbit's own setMoveDirection, which reorders it; writing the
    // stored form here would swap dolly and over.
    navigator.setMoveDirectionVec(c.input);
    step(navigator, c.dt);
    EXPECT_THAT(navigator.getViewPosition(), IsAt(c.eye.x, c.eye.y, c.eye.z)) << c.name;
  }
}

TEST(Navigators, AnOrbitKeepsItsViews) {
  OrbitNavigator navigator;
  EXPECT_THAT(navigator.getViewPosition(), IsAt(0, -1, 0));
  navigator.setView({3, 4, 5}, {-1, 2, 0});
  EXPECT_THAT(navigator.getViewPosition(), IsAt(3, 4, 5));
  // The azimuth is beyond pi and still has to come back as 5, not as 5 - 2 * pi.
  navigator.lookAbsoluteAE(5, 0.3);
  EXPECT_NEAR(navigator.getAzimuth(), 5, 1e-9);
  EXPECT_NEAR(navigator.getElevation(), 0.3, 1e-9);

  // Looking straight down, the roll of 1 stands for the heading. Tilting up by 0.5 has to turn it
  // into the azimuth and clear it.
  navigator.setView({0, 0, 10}, {0, 0, 0});
  navigator.setRoll(1);
  navigator.lookRelativeAE(0, -0.5);
  EXPECT_NEAR(navigator.getAzimuth(), 1, 1e-9);
  EXPECT_EQ(navigator.getRoll(), 0);

  navigator.setView({1, 1, 1}, {1, 1, 1});
  EXPECT_THAT(navigator.getViewPosition(), IsAt(1, -9, 1));
  // The eye is only 0.01 away, so the minimum distance takes over.
  navigator.setView({0, -0.01, 0}, {0, 0, 0});
  EXPECT_DOUBLE_EQ(navigator.distance(), 0.1);

  // With the hint the eye moves but the view keeps its heading along +Y; turning to the origin
  // would have given an azimuth of pi / 2.
  navigator.setWalkingHint(true);
  navigator.setView({7, 0, 0}, {0, 0, 0});
  EXPECT_THAT(navigator.getViewPosition(), IsAt(7, 0, 0));
  EXPECT_EQ(navigator.getAzimuth(), 0);
}

TEST(Navigators, HeightsAreKeptByRefusingOrSliding) {
  OrbitNavigator orbit;
  GroundPlaneNavigator ground;
  for (NavigatorBase* navigator : std::initializer_list<NavigatorBase*>{&orbit, &ground}) {
    navigator->setHeightMin(1);
    navigator->setHeightMax(3);
    navigator->setCollisionStateCollisionSlide();
    navigator->setView({4, 0, -5}, {});
    EXPECT_THAT(navigator->getViewPosition(), IsAt(4, 0, 1));
    navigator->setView({4, 0, 5}, {});
    EXPECT_THAT(navigator->getViewPosition(), IsAt(4, 0, 3));

    // From here a view at height 0 is refused without touching the transform, which the flag
    // reveals. A move is still brought into the range: from (4, 0, 3) it aims at a height of -47
    // and ends at 1.
    navigator->setCollisionStateCollisionStop();
    navigator->setDirtyNavigatorTransform(false);
    navigator->setView({9, 0, 0}, {});
    EXPECT_FALSE(navigator->getDirtyNavigatorTransform());
    navigator->moveRelativeXYZ(1, 1, -50);
    EXPECT_THAT(navigator->getViewPosition(), IsAt(5, 1, 1));
    EXPECT_TRUE(navigator->getDirtyNavigatorTransform());
  }
}

TEST(Navigators, AWalkerStaysLevelAndObeysTheConstraint) {
  struct Fence : NavigationConstraint {
    void apply(NavigationStep& step) override { step.end.x = std::max(step.end.x, -3.0); }
  };
  GroundPlaneNavigator navigator;
  // The view faces -X and 45 degrees down, so ahead is -X and right is +Y. The height must change
  // through the upward input alone.
  navigator.setView({0, 0, 1}, {-1, 0, 0});
  navigator.setNavigationConstraint(new Fence);
  navigator.setIsActive(true);
  navigator.setMoveDirection(1, 1, 1);
  for (const double time : {1000.0, 1000.01}) TimeDriven::advanceAllToTime(time, true);
  // In 0.01 of time the walker goes 2 ahead, 1 to the right and 0.4 up, and the look-at point
  // shifts by the same amounts.
  EXPECT_THAT(navigator.getViewPosition(), IsAt(-2, 1, 1.4));
  EXPECT_THAT(navigator.getLAPoint(), IsAt(-3, 1, 0.4));
  navigator.setOrtho();
  TimeDriven::advanceAllToTime(1000.02, true);
  // Another 2 ahead would reach x = -4, but the fence holds the eye at -3 while the sideways part
  // goes on. The upward input has no effect in the orthographic view.
  EXPECT_THAT(navigator.getViewPosition(), IsAt(-3, 2, 1.4));

  navigator.setPerspective();
  navigator.setMove2Direction(0, 0, 0, 1, 0, 9);
  GroundPlaneNavigator copy = navigator;  // whose time starts anew
  step(copy, 1);
  EXPECT_NEAR(copy.getAzimuth(), pi / 2 + 0.75, 1e-9);
  // The downward input is far too large, and the elevation stops just short of the vertical.
  EXPECT_EQ(copy.getElevation(), -pi / 2 + 1e-6);
}

TEST(Navigators, AViewStraightDownHasAHeadingToWalkIn) {
  GroundPlaneNavigator ground;
  EgocentricNavigator egocentric;
  for (NavigatorBase* navigator : std::initializer_list<NavigatorBase*>{&ground, &egocentric}) {
    navigator->setView({0, 0, 100}, {0, 0, 0});
    // A vertical line of sight has no heading of its own, so this supplies one, towards -X.
    navigator->lookAbsoluteAE(pi / 2, -pi / 2);
    navigator->setIsActive(true);
    navigator == &ground ? navigator->setMoveDirection(1, 1, 0)
                         : navigator->setMove2Direction(0, 0, 0, 1, 1, 0);
    // The time steps differ by a factor of 100 so that both walkers cover the same 20 ahead and 10
    // to the right.
    step(*navigator, navigator == &ground ? 0.1 : 10);
    EXPECT_THAT(navigator->getViewPosition(), IsAt(-20, 10, 100));
  }
}

TEST(Navigators, AnEgocentricOneTakesOverAndTurnsAboutTheEye) {
  GroundPlaneNavigator ground;
  ground.setView({1, 2, 3}, {1, 7, 3});
  EgocentricNavigator navigator;
  navigator.setBaseClassData(ground);
  EXPECT_EQ(navigator.distance(), 5);
  // The look speed of 3 turns pi / 6 into a quarter turn, which swings the look-at point 5 to the
  // left of the eye.
  navigator.lookRelativeAE(pi / 6, 0);
  EXPECT_THAT(navigator.getViewPosition(), IsAt(1, 2, 3));
  EXPECT_THAT(navigator.getLAPoint(), IsAt(-4, 2, 3));

  navigator.setOrthoDistance(10);
  navigator.setIsActive(true);
  navigator.setMove2Direction(0, 0, 3, 4, 1, 6);
  step(navigator, 1);
  EXPECT_THAT(navigator.getViewPosition(), IsAt(-1, 6, 4.2));
  // The fixed point was 10 ahead and the eye has gone 2 towards it.
  EXPECT_NEAR(navigator.getOrthoDistance(), 8, 1e-9);
}

TEST(Navigators, PlacesOfThePictureFollowTheRoll) {
  GroundPlaneNavigator navigator;
  // At depth 4 a field of view of 90 degrees reaches 4 to each side, so (1, 0.5) lies 4 right and
  // 2 up of the axis. The eye starts at y = -1, hence y = 3.
  EXPECT_THAT(navigator.mapToWorld(1, 0.5, 4, pi / 2, pi / 2), IsAt(4, 3, 2));
  navigator.setRoll(pi / 2);
  EXPECT_THAT(navigator.mapToWorld(1, 0, 4, pi / 2, 1), IsAt(0, 3, -4));
}

}  // namespace
}  // namespace krSupport
