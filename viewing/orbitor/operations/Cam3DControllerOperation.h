#pragma once

#include "viewing/orbitor/operations/CombinedOperation.h"

namespace Orbitor {

// Moves the camera by a 3D mouse as Cam3DControllerMode says: the model is turned, panned and
// pushed, or the user looks round and walks or flies. It goes on from its own last result, whatever
// the host does to its camera meanwhile.
class Cam3DControllerOperation : public CombinedOperation {
 public:
  Cam3DControllerOperation();

  void Begin(int x, int y, CameraOperations* owner) override;
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  virtual void RotateAboutPivot(double elapsedSeconds, CameraParameters& camera);
  // A walker keeps the height unless asked to rise or sink.
  virtual void Translate(double elapsedSeconds, CameraParameters& camera, bool walk);

 private:
  enum Member { kLook, kPan, kDolly };
  void ZoomWindow(CameraParameters& camera) const;

  CameraParameters m_currentCamera;
};

}  // namespace Orbitor
