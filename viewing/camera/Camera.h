#pragma once

#include <vector>

#include "krLinear/Matrix.h"
#include "krLinear/Range.h"
#include "support/objects/Thing.h"

namespace QVR::Devices {
class ARenderCamera;
}

namespace krViewing {

class ViewState;

enum StereoActiveEye : int { kMonoEye, kLeftEye, kRightEye };

// Where the eye is, what it looks at and through which window. This class keeps the values and an
// orthonormal frame; QVRCamera turns them into matrices. A new camera stands at (0, -1, 0) and
// looks at the origin, Z up. Angles are radians. For the thread that draws.
//
// Pictures and picking count in floats, so keep scenes near the origin: at 5,000,000 units, as in
// national coordinates, things stand half a unit beside their place.
//
// A call that would leave the camera without a picture (a window, region, zoom or ratio of 0 or
// less, a far plane that is not behind the near one) changes nothing.
class Camera : public kr::Thing {
 public:
  using Point = krLinear::Point;
  using Vector = krLinear::Vector;
  using ProjMatrix = krLinear::ProjMatrix;

  // Copies take all values, but none of the view states.
  Camera() = default;
  Camera(const Camera& other) : Thing(other), m_values(other.m_values) {}
  Camera& operator=(const Camera& other);
  void assign(const Camera* other);

  // The view states that show this camera; it doesn't own them.
  void registerViewState(ViewState* state);
  void unregisterViewState(ViewState* state);
  virtual void synchronizeViewStates();

  // Points are row vectors; view space has x to the right, y up and z ahead; depths run from 0 to
  // 1. Here the matrices are the identity.
  virtual QVR::Devices::ARenderCamera* getNativeCamera() const { return nullptr; }
  virtual void update();
  virtual void updateViewMatrix() {}
  virtual void updateProjectionMatrix() {}
  virtual ProjMatrix getWorldMatrix() const { return {}; }
  virtual ProjMatrix getViewMatrix() const { return {}; }
  virtual ProjMatrix getProjectionMatrix() const { return {}; }
  virtual ProjMatrix getViewProjectionMatrix() const;
  Point pointInNDSpace(const Point& point) const;

  // The pose. An up or right vector along the line of sight leaves the roll as it was, and an eye
  // on the centre of interest goes on looking the way it did.
  virtual void setView(const Point& position, const Point& coi, const Vector& up);
  virtual void getView(Point& position, Point& coi, Vector& up) const;
  virtual void setCameraTransform(const Point& position, const Point& coi, double roll);
  virtual void setPosition(const Point& position);
  virtual Point getPosition() const { return m_values.position; }
  virtual void setCOI(const Point& coi);
  virtual Point getCOI() const { return m_values.coi; }
  virtual void setUpVector(const Vector& up);
  virtual Vector getUpVector() const { return m_values.up; }
  virtual void setRightVector(const Vector& right);
  virtual Vector getRightVector() const { return m_values.right; }
  virtual Vector getDirection() const;
  virtual Vector computeUpVector(double roll) const;  // rolled from the world's Z
  // These turn the camera about its right vector, its up vector and its line of sight. The eye
  // stays where it is.
  virtual void pitch(double angle);
  virtual void yaw(double angle);
  virtual void roll(double angle);

  // The window lies at distance 1, or is in world units, times the zoom, when orthographic. What
  // lies at a distance d keeps its size if the zoom factor is set to d, too.
  virtual void setOrthographic(bool on);
  virtual bool isOrthographic() const { return m_values.orthographic; }
  virtual double getWindowWidth() const { return m_values.windowWidth; }
  virtual double getWindowHeight() const { return m_values.windowHeight; }
  virtual void setVerticalFov(double angle);  // keeps the aspect ratio
  virtual double getVerticalFov() const;
  virtual double getHorizontalFov() const;
  virtual void setAspectRatio(double ratio, bool keepWidth);
  virtual double getAspectRatio() const { return m_values.windowWidth / m_values.windowHeight; }
  virtual void setAspectRatioScale(double scale);  // has no part in the matrices
  virtual double getAspectRatioScale() const { return m_values.aspectRatioScale; }
  virtual double getScaledAspectRatio() const { return getAspectRatioScale() * getAspectRatio(); }
  virtual void setZoomFactor(double zoom);
  virtual double getZoomFactor() const { return m_values.zoomFactor; }
  // With the near plane at a distance n, what lies at d is told apart from d * d / n / 10,000,000
  // on, so thin walls want it as far away as can be.
  virtual void setNearFarClip(double near, double far);
  virtual double getNearClip() const { return m_values.nearClip; }
  virtual double getFarClip() const { return m_values.farClip; }
  virtual void setFocusDistance(double distance) { m_values.focusDistance = distance; }
  virtual double getFocusDistance() const { return m_values.focusDistance; }
  // Looks down on that rectangle of the plane z = 0, Y up, from a height of 1. Over anything higher
  // call setPosition next. The projection stays of its kind.
  virtual void setOrthoWindow(double x, double y, double width, double height);
  virtual void setWindowOffset(double x, double y);
  virtual void getWindowOffset(double& x, double& y) const;
  // The part of the window that is shown, in fractions from its lower left corner. Each layout of
  // the display sets the aspect ratio to that of the viewport, so for a wall of displays call
  // setAspectRatio with that of the wall after each.
  virtual void setWindowRegion(const krLinear::Range2d& region);
  virtual void setWindowRegion(double x, double y, double width, double height);
  virtual krLinear::Range2d getWindowRegion() const { return m_values.windowRegion; }
  virtual void getWindowRegion(double& x, double& y, double& width, double& height) const;

  // Fixed matrices in place of the computed ones: one pair for the right eye, one for the others.
  // The second matrix of each call is not read.
  void setActiveEye(StereoActiveEye eye);
  StereoActiveEye getActiveEye() const { return m_values.activeEye; }
  virtual void setOverwriteCameraMatrices(bool worldToView, bool projection);
  virtual void setOverwriteCameraMatricesFromCurrent(float /*eyeDistance*/) {}
  virtual void setOverwriteCameraWorldToView(const ProjMatrix& matrix, const ProjMatrix&);
  virtual void setOverwriteCameraProjection(const ProjMatrix& matrix, const ProjMatrix&);
  virtual void setOverwriteCameraWorldToViewRightEye(const ProjMatrix& matrix, const ProjMatrix&);
  virtual void setOverwriteCameraProjectionRightEye(const ProjMatrix& matrix, const ProjMatrix&);

 protected:
  ~Camera() override = default;

  // For the active eye; null while the computed matrix counts.
  const ProjMatrix* fixedWorldToView() const { return m_values.worldToView.of(getActiveEye()); }
  const ProjMatrix* fixedProjection() const { return m_values.projection.of(getActiveEye()); }

 private:
  struct FixedMatrices {
    ProjMatrix monoOrLeft, right;
    bool enabled = false;

    const ProjMatrix* of(StereoActiveEye eye) const {
      return !enabled ? nullptr : eye == kRightEye ? &right : &monoOrLeft;
    }
  };
  struct Values {
    Point position{0, -1, 0}, coi;
    Vector up{0, 0, 1}, right{1, 0, 0};
    double windowWidth = 1, windowHeight = 1;
    krLinear::Point2 windowOffset;
    krLinear::Range2d windowRegion = krLinear::Range2d::unitSquare;
    double nearClip = 0.01, farClip = 100000;
    double focusDistance = 1, aspectRatioScale = 1, zoomFactor = 1;
    bool orthographic = false;
    FixedMatrices worldToView, projection;
    StereoActiveEye activeEye = kMonoEye;
  };

  void swingCOI(const Vector& axis, double angle);
  void setWindow(double width, double height);

  Values m_values;
  std::vector<ViewState*> m_viewStates;
};

}  // namespace krViewing
