#pragma once

#include <memory>

#include "viewing/orbitor/camera/ApplicationParameters.h"
#include "viewing/orbitor/common/ids.h"

namespace Orbitor {

class CameraOperations;

enum class OperationType : int {
  Pan,
  Orbit,
  Look,
  Fly,
  Dolly,
  Zoom,
  Zoom2D,
  Height,
  Slide,
  Roll,
  Cam3DController,
  AllOperations = 12,  // for ending, updating and asking
};
inline constexpr int kOperationTypeCount = 11;

// Turns pointer, key or 3D-mouse input into camera motion while a tool is held. CameraOperations
// makes and owns it. Positions are viewport pixels with y running down. Perform allocates nothing.
class Operation {
 public:
  virtual ~Operation() = default;

  // The owner's camera is the start camera.
  virtual void Begin(int x, int y, CameraOperations* owner);
  // Once for each frame.
  virtual void Perform(double elapsedSeconds, CameraParameters& camera) = 0;
  // A report of the 3D mouse. It acts in every frame until the next one comes.
  virtual void UpdateParams(const Vector3& translation, const Vector3& rotation);
  virtual void SetControllerDriven(bool driven) { m_controllerDriven = driven; }
  // Of length 1: the world's up, or the camera's without FlyPlanarMotion.
  virtual Vector3 GetUpDirection() const;

  void SetPosition(int x, int y);
  void SetKey(KeyID key, bool down);
  void StorePreviousPosition();

  bool IsControllerDriven() const { return m_controllerDriven; }
  // Orbit and roll then go on from their last result, not from the start camera.
  void SetIncremental(bool incremental) { m_incremental = incremental; }
  bool IsIncremental() const { return m_incremental; }

  void GetViewportFractions(int dx, int dy, double& fx, double& fy) const;
  // The camera as it was at Begin; orbit and look may have levelled it.
  const CameraParameters& GetStartCamera() const { return m_startCamera; }

 protected:
  ApplicationParameters& Parameters() const;
  Vector2 ViewportSize() const;  // of the viewport under the press
  // How far the pointer has moved, in viewport sizes.
  Vector2 MotionSincePress() const;
  Vector2 MotionSinceLastFrame() const;
  // The latter, or the 3D mouse's turn about the vertical and the horizontal axis.
  Vector2 TurnInput() const;
  // How many quick frames this one stands for, at least 1. Operations that depend on the pace of
  // the hand need it to go as far in slow frames.
  double QuickFrames(double elapsedSeconds) const;

  int m_currentX = 0, m_currentY = 0;
  int m_startX = 0, m_startY = 0;
  int m_previousX = 0, m_previousY = 0;
  bool m_keyUp = false, m_keyDown = false;
  Vector3 m_lastTranslation, m_lastRotation;  // the latest report
  Vector3 m_rotation;                         // the sum of all
  CameraOperations* m_owner = nullptr;
  CameraParameters m_startCamera;

 private:
  bool m_incremental = false;
  bool m_controllerDriven = false;
};

// Null for a value that is no single type.
std::unique_ptr<Operation> CreateOperation(OperationType type);

}  // namespace Orbitor
