#include "viewing/orbitor/rewind/NavigationStep.h"

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/rewind/RewindHistory.h"

namespace Orbitor {

void NavigationStep::Begin() const {
  if (m_history) Begin(cameraToRecord(*m_orbitor));
}

void NavigationStep::Begin(const CameraParameters& from) const {
  if (m_history) m_history->BeginElementRecord(from);
}

void NavigationStep::Continue() const {
  if (m_history) m_history->AddElementSubrecord(m_orbitor->GetCameraParameters());
}

void NavigationStep::End() const {
  if (m_history) m_history->EndElementRecord(cameraToRecord(*m_orbitor));
}

CameraParameters cameraToRecord(CameraOperations& orbitor) {
  CameraParameters camera = orbitor.RefreshCamera();
  camera.inShot = false;
  return camera;
}

}  // namespace Orbitor
