#pragma once

#include "QVR/Counting.h"
#include "viewing/camera/Camera.h"

namespace krViewing {

// A camera that writes each change at once into the matrices of its own render camera. It needs no
// device.
class QVRCamera : public Camera {
 public:
  QVRCamera();
  QVRCamera(const QVRCamera& other);
  QVRCamera& operator=(const QVRCamera& other);

  QVR::Devices::ARenderCamera* getNativeCamera() const override { return m_renderCamera; }
  void updateViewMatrix() override;
  void updateProjectionMatrix() override;
  ProjMatrix getWorldMatrix() const override;
  ProjMatrix getViewMatrix() const override;
  ProjMatrix getProjectionMatrix() const override;
  // Fixes the present matrices for the left eye, and those of a stereo camera for the right.
  void setOverwriteCameraMatricesFromCurrent(float eyeDistance) override;

 protected:
  ~QVRCamera() override;

 private:
  QVR::Objects::AutoPtr<QVR::Devices::ARenderCamera> m_renderCamera;
};

}  // namespace krViewing
