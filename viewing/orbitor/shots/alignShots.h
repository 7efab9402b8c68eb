#pragma once

#include "viewing/orbitor/camera/CubeDirections.h"
#include "viewing/orbitor/shots/Shot.h"

// Shots to the 26 views of the world's cube. Their parameter records say what they do.
namespace Orbitor {

class ViewAlignShot : public EasedShot {
 public:
  explicit ViewAlignShot(const ViewAlignShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  ViewAlignShotParameters m_parameters;
  CameraParameters m_end;  // before roll and turn
  Quaternion m_startOrientation{}, m_endOrientation{};
};

class ClosestViewAlignShot : public Shot {
 public:
  explicit ClosestViewAlignShot(const ClosestViewAlignShotParameters& parameters)
      : m_parameters(parameters) {}

  void Begin(CameraOperations* owner) override;
  bool Advance(double seconds, CameraParameters& camera) override;

 private:
  double Pull(double cosine, double reach) const;

  ClosestViewAlignShotParameters m_parameters;
  Vector3 m_up;
  CubeDirections m_directions;
};

}  // namespace Orbitor
