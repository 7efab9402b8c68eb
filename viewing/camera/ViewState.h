#pragma once

#include "viewing/camera/EyeCameras.h"

namespace krViewing {

// What a view needs besides its camera: the viewport, and the settings from which the renderer
// derives the camera of each eye. It holds its camera, which knows it in return; a copy shows the
// same camera without being known to it. For the thread that draws.
class ViewState : public kr::Thing {
 public:
  using Range2d = krLinear::Range2d;
  using Point2 = krLinear::Point2;
  using Tuple3 = krLinear::Tuple3;
  using Vector = krLinear::Vector;

  ViewState() = default;
  ViewState(const ViewState&) = default;
  ViewState& operator=(const ViewState& other);

  // Hooks for derived classes.
  virtual void update() { updateStereo(); }
  virtual void updateStereo() {}
  virtual void synchronizeCamera() {}
  virtual void* getNativeViewState() const { return nullptr; }

  virtual void setCamera(kr::Reference<Camera> camera);
  virtual kr::Reference<Camera> getCamera() const { return m_camera; }
  virtual QVR::Devices::ARenderCamera* getNativeCamera() const;  // null without a camera

  // In pixels, y from the bottom. The camera's width follows, unless the viewport is empty.
  virtual void setViewport(int x, int y, int width, int height);
  virtual void getViewport(int& x, int& y, int& width, int& height) const;

  virtual void enableStereo();
  virtual void disableStereo();
  virtual bool isStereo() const { return m_values.stereo; }
  virtual void setStereoEyeDistance(double distance);
  // While it is automatic and there is a camera, that one's focus distance times the factor.
  virtual double getStereoEyeDistance() const;
  virtual void setStereoAutomaticEyeDistanceAdjustment(bool on);
  virtual void setStereoAutomaticEyeDistanceFactor(double factor);
  virtual double getStereoAutomaticEyeDistanceFactor() const { return m_values.eyeDistanceFactor; }

  // See CameraAdjustment for the values, here and below.
  virtual void enableCameraAdjustment(const Range2d& region, const Point2& offset,
                                      const Tuple3& rotation, const Vector& move);
  virtual void getCameraAdjustment(Range2d& region, Point2& offset, Tuple3& rotation,
                                   Vector& move) const;
  virtual void disableCameraAdjustment();
  virtual bool isCameraAdjustmentEnabled() const { return m_values.adjusted; }
  const CameraAdjustment& getCameraAdjustment() const { return m_values.adjustment; }

  virtual void setManualStereoWindowRegion(const Range2d& left, const Range2d& right);
  virtual void getManualStereoWindowRegion(Range2d& left, Range2d& right) const;
  virtual void setManualStereoWindowOffset(const Point2& left, const Point2& right);
  virtual void getManualStereoWindowOffset(Point2& left, Point2& right) const;
  virtual void setManualStereoRotate(const Tuple3& left, const Tuple3& right);
  virtual void getManualStereoRotate(Tuple3& left, Tuple3& right) const;
  virtual void setManualStereoMove(const Vector& left, const Vector& right);
  virtual void getManualStereoMove(Vector& left, Vector& right) const;
  virtual void setManualStereo(bool on) { m_values.manualStereo = on; }
  virtual bool isManualStereo() const { return m_values.manualStereo; }
  const CameraAdjustment& getManualStereoEye(bool leftEye) const {
    return leftEye ? m_values.left : m_values.right;
  }

 protected:
  ~ViewState() override;

 private:
  struct Values {
    int x = 0, y = 0, width = 800, height = 600;
    bool stereo = false, automaticEyeDistance = true;
    double eyeDistance = 0, eyeDistanceFactor = 0.03;
    bool adjusted = false, manualStereo = false;
    CameraAdjustment adjustment, left, right;
  };

  Values m_values;
  kr::Reference<Camera> m_camera;
};

}  // namespace krViewing
