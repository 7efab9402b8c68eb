#pragma once

#include <numbers>
#include <optional>

#include "krLinear/Matrix.h"
#include "support/application/TimeDriven.h"
#include "support/navigation/NavigationConstraint.h"

namespace krSupport {

// A camera pose that the host changes at once, or over time by setting move directions while the
// navigator is active. Z is up. Angles are radians: azimuth 0 looks along +Y and grows to the left,
// a positive elevation looks up.
//
// There is no lock. Time steps come on the thread of TimeDriven::advanceAllToTime, and nobody else
// may call a navigator meanwhile.
class NavigatorBase : public TimeDriven {
 public:
  using Point = krLinear::Point;
  using Vector = krLinear::Vector;

  // What happens to a view whose eye is outside the range of heights: it is taken, refused, or
  // brought into the range. Moves are brought into the range in both of the latter cases.
  enum CollisionState { NoCollision, CollisionStop, CollisionSlide };

  NavigatorBase() = default;
  NavigatorBase(const NavigatorBase& other);  // its time starts at 0
  NavigatorBase& operator=(const NavigatorBase&) = default;
  void setBaseClassData(NavigatorBase& other);  // takes over from a navigator of any kind

  void advanceToTime(double time) override;
  virtual void reset();  // at rest, one unit in front of the origin

  // Changing the pose. Moves pass through the constraint and leave the look-at point where it is.
  virtual void setView(const Point& eye, const Point& lookAt) = 0;
  void setLookAtPoint(const Point& lookAt) { setView(getViewPosition(), lookAt); }
  virtual void moveRelativeXYZ(double dx, double dy, double dz);
  virtual void moveAbsoluteXYZ(double x, double y, double z);
  virtual void lookRelativeAE(double left, double down);  // times the look speed
  virtual void lookAbsoluteAE(double azimuth, double elevation) = 0;

  // The input that time steps turn into motion. Each kind of navigator has its own axes.
  virtual const Vector& dollyDirection() const = 0;
  virtual void setMoveDirection(double x, double y, double z) { m_move = {x, y, z}; }
  virtual void setMove2Direction(double x, double y, double z, double x2, double y2, double z2);
  void setMoveDirectionVec(const Vector& v) { setMoveDirection(v.x, v.y, v.z); }
  void getMoveDirection(double& x, double& y, double& z) const { split(m_move, x, y, z); }
  const Vector& getMoveDirectionVec() const { return m_move; }
  // Not pure: a time step may come while the derived part is being built.
  virtual void advance(double /*dt*/, const Vector& /*move*/) {}
  virtual void advance2(double /*dt*/, const Vector& /*move2*/) {}
  virtual void initializeForwardBackwardNavigation() {}
  void setIsActive(bool active) { m_active = active; }
  bool isActive() const { return m_active; }

  // The pose. The rows of the transform are the side, up and back axes and the eye.
  const krLinear::ProjMatrix& getNavigatorTransform() const { return m_transform; }
  krLinear::ProjMatrix getInverseNavigatorTransform() const { return m_transform.inverse(); }
  bool getDirtyNavigatorTransform() const { return m_dirty; }  // only the host clears it
  void setDirtyNavigatorTransform(bool dirty) { m_dirty = dirty; }
  Point getViewPosition() const { return Point::origin + row(kEye); }
  void getPosition(Point& eye) const { eye = getViewPosition(); }
  void getPosition(double& x, double& y, double& z) const { split(row(kEye), x, y, z); }
  Vector getViewVector() const { return -row(kBack); }
  void getLookAtDirection(Vector& direction) const { direction = getViewVector(); }
  void getLookAtDirection(double& x, double& y, double& z) const { split(-row(kBack), x, y, z); }
  Vector getSideVector() const { return row(kSide); }
  Vector getUpVector() const { return row(kUp); }
  const Point& getLAPoint() const { return m_lookAt; }
  void getLookAtPoint(Point& lookAt) const { lookAt = m_lookAt; }
  double getAzimuth() const { return m_azimuth; }
  double getElevation() const { return m_elevation; }
  double getElevationMin() const { return kElevationMin; }
  double getElevationMax() const { return kElevationMax; }
  void setRoll(double roll) { m_roll = roll; }  // is no part of the transform
  double getRoll() const { return m_roll; }

  // The point at a depth behind a place of the picture, whose edges are at -1 and 1.
  Point mapToWorld(double x, double y, double depth, double fovH, double fovV) const;

  // The pivot of orbiting and the target of dollying.
  void setCenterOfInterest(const Point& center) { m_center = center; }
  void getCenterOfInterest(Point& center) const { center = m_center; }
  const Point& getCOIPoint() const { return m_center; }
  void setCOIVisible(bool visible) { m_centerVisible = visible; }
  bool isCOIVisible() const { return m_centerVisible; }

  // The projection.
  void setOrtho() { m_ortho = m_dirty = true; }
  void setPerspective() { m_ortho = false, m_dirty = true; }
  bool isOrtho() const { return m_ortho; }
  void setOrthoProjectedCOI(const Point& center) { m_orthoCenter = center; }
  void getOrthoProjectedCOI(Point& center) const { center = m_orthoCenter; }
  const Point& getOrthoProjectedCOIPoint() const { return m_orthoCenter; }
  void setOrthoDistance(double distance);  // fixes a point that far ahead
  double getOrthoDistance() const;         // how far ahead, or behind, it is now
  void setNearClip(double distance) { m_nearClip = distance; }
  double getNearClip() const { return m_nearClip; }
  void setFarClip(double distance) { m_farClip = distance; }
  double getFarClip() const { return m_farClip; }

  // Speeds.
  double getSpeed() const { return m_baseSpeed * m_speedMultiplier; }
  void setBaseSpeed(double speed) { m_baseSpeed = speed; }
  double getBaseSpeed() const { return m_baseSpeed; }
  void setSpeedMultiplier(double factor) { m_speedMultiplier = factor; }
  double getSpeedMultiplier() const { return m_speedMultiplier; }
  void setLookSpeed(double speed) { m_lookSpeed = speed; }
  double getLookSpeed() const { return m_lookSpeed; }
  void setSceneScale(double scale);  // ignored unless positive
  double sceneScale() const { return m_sceneScale; }

  // Where the eye may go.
  void setHeightMin(double z) { m_heightMin = z; }
  double getHeightMin() const { return m_heightMin; }
  void setHeightMax(double z) { m_heightMax = z; }
  double getHeightMax() const { return m_heightMax; }
  void setCollisionState(CollisionState state) { m_collision = state; }
  void setCollisionStateNoCollision() { m_collision = NoCollision; }
  void setCollisionStateCollisionStop() { m_collision = CollisionStop; }
  void setCollisionStateCollisionSlide() { m_collision = CollisionSlide; }
  CollisionState getCollisionDetectionState() const { return m_collision; }
  bool isCollisionDetectionOn() const { return m_collision != NoCollision; }
  bool isNavigatorCollided(const Point& eye) const;
  bool isNavigatorCollided() const { return isNavigatorCollided(getViewPosition()); }
  bool isValidNavigatorPosition(const Point&) const { return true; }  // none is ruled out
  void setNavigationConstraint(kr::Reference<NavigationConstraint> constraint) {
    m_constraint = std::move(constraint);
  }
  kr::Reference<NavigationConstraint> getNavigationConstraint() const { return m_constraint; }
  void setWalkingHint(bool walking) { m_walkingHint = walking; }  // an orbit's setView only moves
  bool getWalkingHint() const { return m_walkingHint; }

 protected:
  static constexpr double kElevationMax = std::numbers::pi / 2, kElevationMin = -kElevationMax;

  // The line from an eye to what it looks at. Without a length it is level and along +Y.
  struct Sight {
    Sight(const Point& eye, const Point& lookAt);

    double length, azimuth = 0, elevation = 0;
    bool hasDirection, isVertical;
  };

  virtual void calculateMatrix() { calculateMatrixRotations(); }
  virtual double getOrthoSpeed() const { return getSpeed(); }

  void setAzimElev(double azimuth, double elevation);
  void calculateMatrixRotations();
  void lookAround(double azimuth, double elevation);  // about the eye
  void updateLookAt();
  void setEye(const Point& eye) { setRow(kEye, eye.asVector()); }

  std::optional<Point> admit(const Point& eye) const;  // the eye of a new view; none if refused
  bool isMoving(double dt, const Vector& move) const;
  // Level with the ground: x to the right, y ahead, z up. `reach` is the way for a y of 1.
  void walk(double dt, Vector move, double reach, double heightScale);

  Point m_lookAt;
  double m_lookDistance = 1;
  Vector m_move, m_move2;

 private:
  enum Row { kSide, kUp, kBack, kEye };

  Vector row(Row i) const { return Vector(m_transform.data() + 4 * i); }
  void setRow(Row i, const Vector& v) {
    split(v, m_transform(i, 0), m_transform(i, 1), m_transform(i, 2));
  }
  static void split(const Vector& v, double& x, double& y, double& z) { x = v.x, y = v.y, z = v.z; }
  Point withinHeights(Point eye) const;

  krLinear::ProjMatrix m_transform;
  double m_azimuth = 0, m_elevation = 0, m_roll = 0;
  Point m_center, m_orthoCenter, m_orthoReference;
  double m_nearClip = 0, m_farClip = 0;
  double m_baseSpeed = 1, m_speedMultiplier = 1, m_lookSpeed = 3, m_sceneScale = 1;
  double m_heightMin = 0.01, m_heightMax = 1e6;
  CollisionState m_collision = NoCollision;
  kr::Reference<NavigationConstraint> m_constraint;
  bool m_active = false, m_dirty = true, m_ortho = false;
  bool m_centerVisible = false, m_walkingHint = false;
};

}  // namespace krSupport
