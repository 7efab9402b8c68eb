#pragma once

#include "viewing/orbitor/shots/ShotParameters.h"

namespace Orbitor {

class CameraOperations;

// A camera move that runs by itself. CameraOperations makes, owns and advances it.
class Shot {
 public:
  virtual ~Shot() = default;

  // Takes what it needs from the owner and keeps no pointer to it.
  virtual void Begin(CameraOperations* owner) = 0;
  // Writes the frame for the time played so far, then adds `seconds`. False for the last frame.
  virtual bool Advance(double seconds, CameraParameters& camera) = 0;

  virtual double GetElapsedTime() const { return m_elapsedTime; }
  // How far the last frame has come, eased, from 0 to 1.
  virtual double GetProgress() const { return m_progress; }

 protected:
  double m_elapsedTime = 0;
  double m_progress = 0;
};

class ShotObserver {
 public:
  virtual ~ShotObserver() = default;
  // The shot is no longer the active one, so the observer may begin the next.
  virtual void OnShotEnd(Shot* shot, const CameraParameters& camera) = 0;
};

// A shot whose frame is a function of its eased progress. A new kind overrides WriteFrame.
class EasedShot : public Shot {
 public:
  void Begin(CameraOperations* owner) final;
  bool Advance(double seconds, CameraParameters& camera) final;

 protected:
  explicit EasedShot(double duration, double easeEnd = 1)
      : m_duration(duration), m_easeEnd(easeEnd) {}

  // Works out what depends only on m_start and the owner.
  virtual void Prepare(CameraOperations&) {}
  // False, with the camera untouched, when the parameters make no sense.
  virtual bool WriteFrame(double progress, CameraParameters& camera) = 0;

  // The next frame is the last.
  void SkipToEnd() { m_elapsedTime = m_duration; }

  static bool IsValid(TargetCamPos anchor) { return unsigned(anchor) <= 2; }
  // The progress at which the shot passes the start camera.
  static double ProgressAt(TargetCamPos anchor) { return int(anchor) / 2.0; }

  CameraParameters m_start;

 private:
  double m_duration, m_easeEnd;
};

}  // namespace Orbitor
