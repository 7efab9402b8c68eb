#pragma once

#include "viewing/orbitor/shots/Shot.h"

// Shots from one given camera to another. Their parameter records say what they do.
namespace Orbitor {

class TransitionShot : public EasedShot {
 public:
  explicit TransitionShot(const TransitionShotParameters& parameters)
      : EasedShot(parameters.duration, parameters.easeEnd), m_parameters(parameters) {}

 private:
  bool WriteFrame(double progress, CameraParameters& camera) override;

  TransitionShotParameters m_parameters;
};

class ProjectionTransitionShot : public EasedShot {
 public:
  explicit ProjectionTransitionShot(const ProjectionTransitionShotParameters& parameters)
      : EasedShot(parameters.duration, parameters.easeEnd), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  ProjectionTransitionShotParameters m_parameters;
  int m_endProjection = 0;
  double m_endBlend = 0;
};

class KeyframeShot : public Shot {
 public:
  explicit KeyframeShot(const KeyframeShotParameters& parameters) : m_parameters(parameters) {}

  void Begin(CameraOperations*) override {}
  bool Advance(double seconds, CameraParameters& camera) override;

 private:
  double PlaceAmongCameras(double progress) const;

  KeyframeShotParameters m_parameters;
};

}  // namespace Orbitor
