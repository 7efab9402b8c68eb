/*
 * Each class copies its parameter record and hands the duration to EasedShot, which holds the
 * start camera and the clock. WriteFrame places the eye from these for one progress value, so a
 * frame does not build on the one before. CenterShot and ZoomRectShot first work out their end or
 * move in Prepare.
 */
#pragma once

#include "viewing/orbitor/shots/Shot.h"

// Shots that move the eye. Their parameter records say what they do.
namespace Orbitor {

class TrackShot : public EasedShot {
 public:
  explicit TrackShot(const TrackShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  bool WriteFrame(double progress, CameraParameters& camera) override;

  TrackShotParameters m_parameters;
};

class ZoomShot : public EasedShot {
 public:
  explicit ZoomShot(const ZoomShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  bool WriteFrame(double progress, CameraParameters& camera) override;

  ZoomShotParameters m_parameters;
};

class CraneShot : public EasedShot {
 public:
  explicit CraneShot(const CraneShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  bool WriteFrame(double progress, CameraParameters& camera) override;

  CraneShotParameters m_parameters;
};

class PanZoomShot : public EasedShot {
 public:
  explicit PanZoomShot(const PanZoomShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

 private:
  bool WriteFrame(double progress, CameraParameters& camera) override;

  PanZoomShotParameters m_parameters;
};

class CenterShot : public EasedShot {
 public:
  explicit CenterShot(const CenterShotParameters& parameters)
      : EasedShot(parameters.duration, parameters.easeEnd), m_parameters(parameters) {}

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  CenterShotParameters m_parameters;
  // In perspective the eye slides only across the view and keeps its depth; in an orthographic
  // view it keeps its offset from the target.
  Vector3 m_endPosition;
};

class ZoomRectShot : public EasedShot {
 public:
  explicit ZoomRectShot(const ZoomRectShotParameters& parameters)
      : EasedShot(parameters.duration), m_parameters(parameters) {}

  // By how much the window has shrunk so far.
  virtual double GetZoomFactor() const { return m_zoomFactor; }

 private:
  void Prepare(CameraOperations& owner) override;
  bool WriteFrame(double progress, CameraParameters& camera) override;

  ZoomRectShotParameters m_parameters;
  Vector3 m_translation;
  // False when an orthographic window is no larger than m_smallest at the start; WriteFrame then
  // refuses.
  bool m_valid = true;
  // The pivot's depth at the start over its depth now: from 10 to 4 gives 2.5, so a window of 20
  // shrinks to 8.
  double m_zoomFactor = 1;
  double m_smallest = 0;  // window, and distance of the target
};

}  // namespace Orbitor
