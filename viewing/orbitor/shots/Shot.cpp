/*
 * Begin takes the start camera, and Advance turns the time played into an eased progress for
 * WriteFrame.
 */
#include "viewing/orbitor/shots/Shot.h"

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {

void EasedShot::Begin(CameraOperations* owner) {
  if (!owner) return;
  m_start = owner->GetCameraParameters();
  Prepare(*owner);
}

bool EasedShot::Advance(double seconds, CameraParameters& camera) {
  const bool goesOn = m_elapsedTime < m_duration;
  // With a duration of zero the first frame is already the last.
  m_progress = goesOn ? Math::EaseClamp(m_elapsedTime / m_duration, 0, m_easeEnd) : 1;
  if (!WriteFrame(m_progress, camera)) return false;
  m_elapsedTime += seconds;
  return goesOn;
}

}  // namespace Orbitor
