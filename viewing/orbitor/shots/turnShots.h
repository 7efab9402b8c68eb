#pragma once

#include "viewing/orbitor/camera/frames.h"
#include "viewing/orbitor/shots/Shot.h"
#include "viewing/orbitor/values/Vector2.h"

// Shots that turn the view. Their parameter records say what they do.
namespace Orbitor {

class OrbitShot : public EasedShot {
 public:
  explicit OrbitShot(const OrbitShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  OrbitShotParameters m_parameters;
  Vector3 m_axis;
};

class SpinShot : public EasedShot {
 public:
  explicit SpinShot(const SpinShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  SpinShotParameters m_parameters;
  Vector3 m_worldUp;
};

class LookShot : public EasedShot {
 public:
  explicit LookShot(const LookShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  LookShotParameters m_parameters;
  WorldFrame m_world;
};

class LookAtShot : public EasedShot {
 public:
  explicit LookAtShot(const LookAtShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  LookAtShotParameters m_parameters;
  Vector3 m_worldUp, m_translation;
  double m_yawAngle = 0, m_pitchAngle = 0;  // radians
  bool m_startVertical = false;
  Vector2 m_endWindow;
};

}  // namespace Orbitor
