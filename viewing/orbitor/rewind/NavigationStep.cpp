/*
 * Passes the start, the frames and the end of a move on to the history, with the camera that the
 * orbitor reports at that moment unless Begin is given one.
 */
#include "viewing/orbitor/rewind/NavigationStep.h"

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/rewind/RewindHistory.h"

namespace Orbitor {

void NavigationStep::Begin() const {
  if (m_history) Begin(m_orbitor->QuerySettledCamera());
}

void NavigationStep::Begin(const CameraParameters& from) const {
  if (m_history) m_history->BeginElementRecord(from);
}

void NavigationStep::Continue() const {
  if (m_history) m_history->AddElementSubrecord(m_orbitor->GetCameraParameters());
}

void NavigationStep::End() const {
  if (!m_history) return;
  // The history then ends the element itself, once the camera rests.
  if (m_orbitor->IsShotActive())
    m_history->EndElementRecordAtRest();
  else
    m_history->EndElementRecord(m_orbitor->QuerySettledCamera());
}

}  // namespace Orbitor
