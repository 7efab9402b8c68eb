#pragma once

#include <optional>
#include <vector>

#include "support/navigation/NavigatorBase.h"
#include "support/navigation/SceneNavigationInfo.h"
#include "viewing/smartnav/NavCubeMaps.h"

namespace krViewing {

// Steers a navigator towards a destination, step by step: slower at the end, and during a sequence
// at eye height above the floor, where there is one within reach. Z is up. For the thread that
// draws.
//
// The environment variable SMARTNAV_USE_AVOIDANCE makes obstacles bend the way;
// SMARTNAV_USE_BBOXES takes the boxes of all leaves in place of the triangles of level-of-detail
// groups.
class NavPrototype : public krSupport::SceneNavigationInfo {
 public:
  using Point = krLinear::Point;
  using Vector = krLinear::Vector;

  // A copy begins as a new one does. Assigning takes the values, and ends this one's sequence.
  NavPrototype() = default;
  NavPrototype(const NavPrototype&) : SceneNavigationInfo() {}
  NavPrototype& operator=(const NavPrototype& other);

  void setUnitsMultiplier(double unitsPerMetre) { m_units = unitsPerMetre; }

  // The scene is taken as it is at the first start, until the sequence ends.
  void startNavSequence(kr::Reference<krScene::Node> root);
  void endNavSequence();

  using SceneNavigationInfo::adjustDirection;
  using SceneNavigationInfo::smartAdvance;
  // Moves the navigator's eye and look-at point by one step.
  virtual void smartAdvance(const Point& position, const Point& destination,
                            krSupport::NavigatorBase& navigator);
  // The step that smartAdvance would take; none from one metre beyond the near clip on.
  virtual Vector adjustDirection(const Point& position, const Point& destination,
                                 krSupport::NavigatorBase& navigator);

 private:
  Vector idealDirection() const { return m_destination - m_position; }
  double distanceToDestination() const { return idealDirection().length() - m_nearClip - m_units; }
  double determineCollisionBoundary() const;
  double determineAutoSpeed(const krSupport::NavigatorBase& navigator) const;
  void cacheSceneObjects();
  void stripSceneObjects(double reach);

  std::optional<NavCubeMaps> m_cubeMaps;  // during a sequence
  kr::Reference<krScene::Node> m_root;
  std::vector<NavSceneObject> m_objects;
  Point m_position, m_destination;
  double m_nearClip = 0, m_units = 1;
};

}  // namespace krViewing
