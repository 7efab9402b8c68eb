/*
 * Works out a walk one step at a time and moves a navigator by each step. Starting a sequence
 * collects the visible leaves with their boxes and makes the ray fans. Each step then picks the
 * leaves near the position, casts the fans at them, and blends the straight way to the goal with
 * the avoidance and the floor height. Outside a sequence a step is the straight way alone.
 */
#include "viewing/smartnav/NavPrototype.h"

#include <algorithm>
#include <numbers>

#include "krOS/Environment.h"
#include "scene/visitors/LeafNodeCollector.h"

namespace krViewing {
namespace {

// In metres.
constexpr double kEyeHeight = 1.7;
constexpr double kFloorTolerance = 0.3;  // a step of a stair is still the same floor

}  // namespace

NavPrototype& NavPrototype::operator=(const NavPrototype& other) {
  // Assigning to itself keeps the sequence going. Otherwise the objects go, as they were collected
  // from the old root.
  if (this != &other) endNavSequence();
  m_root = other.m_root;
  m_position = other.m_position;
  m_destination = other.m_destination;
  m_nearClip = other.m_nearClip;
  m_units = other.m_units;
  return *this;
}

void NavPrototype::startNavSequence(kr::Reference<krScene::Node> root) {
  m_root = std::move(root);
  if (m_objects.empty() && m_root) cacheSceneObjects();
  m_cubeMaps.emplace();
}

void NavPrototype::endNavSequence() {
  m_cubeMaps.reset();
  m_objects = {};
}

void NavPrototype::cacheSceneObjects() {
  krScene::LeafNodeCollector collector;
  m_root->accept(collector);
  for (const kr::Reference<krScene::Node>& node : collector.leafNodes()) {
    if (!node->isWorldVisible() || node->getIsDemo()) continue;
    NavSceneObject& object = m_objects.emplace_back();
    object.node = node;
    // Brought up to date first, as the box taken next serves for the whole sequence.
    node->updateBoundingBox(true);
    node->getBoundingBox(object.box);
  }
}

// The active objects come first, so that the rays need not look at the others.
void NavPrototype::stripSceneObjects(double reach) {
  for (NavSceneObject& object : m_objects) {
    object.active =
        !object.box.isUnbounded() && object.box.intersects(krLinear::Range3d(m_position), reach);
    object.trimmed = false;
    object.trimmedTriangles = nullptr;
  }
  std::ranges::partition(m_objects, &NavSceneObject::active);
}

// A metre more than the way to the floor when looking down by 45 degrees.
double NavPrototype::determineCollisionBoundary() const {
  // 1 + 1.414 x 1.7 makes about 3.4 metres, or 3400 units at 1000 units to the metre.
  return m_units * (1 + std::numbers::sqrt2 * kEyeHeight);
}

// Within one step of the destination the step shrinks, so that it never passes it.
double NavPrototype::determineAutoSpeed(const krSupport::NavigatorBase& navigator) const {
  const double left = distanceToDestination(), speed = navigator.getSpeed() * m_units;
  // With 1 left and a speed of 2 the step is 0.5; the next one, with 0.5 left, is 0.125.
  return std::abs(speed) < krLinear::epsilonTol || speed <= left ? speed : left * left / speed;
}

void NavPrototype::smartAdvance(const Point& position, const Point& destination,
                                krSupport::NavigatorBase& navigator) {
  // Has to come before adjustDirection, which takes the near clip off the distance to the
  // destination.
  m_nearClip = navigator.getNearClip();
  const Point eye = navigator.getViewPosition(), lookAt = navigator.getLAPoint();
  const Vector step = adjustDirection(position, destination, navigator);
  // Both points move by the same step, so the direction of view stays.
  navigator.setView(eye + step, lookAt + step);
}

NavPrototype::Vector NavPrototype::adjustDirection(const Point& position, const Point& destination,
                                                   krSupport::NavigatorBase& navigator) {
  m_position = position;
  m_destination = destination;
  if (!(distanceToDestination() > 0)) return {};
  const Vector ideal = idealDirection(), heading = ideal.normalized();
  const double speed = determineAutoSpeed(navigator);
  if (!m_cubeMaps) return heading * speed;

  const double boundary = determineCollisionBoundary();
  stripSceneObjects(boundary);
  // Relies on the partition that stripSceneObjects has just made.
  const auto inactive = std::ranges::partition_point(m_objects, &NavSceneObject::active);
  const NavSurroundings around{position,
                               boundary,
                               {m_objects.begin(), inactive},
                               krOS::GetEnvExists(u"SMARTNAV_USE_BBOXES")};
  Vector away;
  if (krOS::GetEnvExists(u"SMARTNAV_USE_AVOIDANCE"))
    away = m_cubeMaps->findAvoidance(around, heading, m_nearClip);
  // The vertical push is held back until the floor is known.
  Vector step = heading * speed + Vector(away.x * speed, away.y * speed, 0);

  // As far as the floor is certain, it decides the height alone.
  const auto floor = m_cubeMaps->findFloor(around, heading, kFloorTolerance * m_units);
  if (!floor) return step + Vector(0, 0, away.z);
  // Fades the climb as the goal comes near in the plane: at 1.7 metres, half the boundary, half of
  // it is left.
  step.z *= std::min(std::hypot(ideal.x, ideal.y) / boundary, 1.0);
  const double lift = floor->height + kEyeHeight * m_units - navigator.getViewPosition().z;
  // A climb of 0.4, a lift of 0.7 and a weight of 0.75 give 0.625; with a weight of 1 the lift is
  // all that counts.
  step.z = std::lerp(step.z + away.z, lift, floor->weight);
  return step;
}

}  // namespace krViewing
