#include "viewing/orbitor/storyboard/ShotEditor.h"

#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/storyboard/WalkRecorder.h"

namespace Orbitor {

bool ShotEditor::SetShot(Sequence* sequence, ShotSpecification* shot) {
  CancelRecordWalk();
  if (m_shot) SaveChanges();
  m_sequence = sequence;
  m_shot = shot;
  if (sequence && shot)
    TransferParameters(false);
  else
    SetShown(false);
  return true;
}

bool ShotEditor::Show() {
  if (!m_sequence || !m_shot) return false;
  SetShown(true);
  return true;
}

void ShotEditor::SaveChanges() {
  CancelRecordWalk();
  TransferParameters(true);
  if (!m_storyboard) return;
  m_storyboard->StopPlayback();
  m_storyboard->RefreshThumbnail(m_sequence, m_shot);
}

bool ShotEditor::ResetParameters() {
  if (!m_storyboard) return false;
  TransferParameters(true);
  if (!m_storyboard->ResetShotToDefaults(m_shot)) return false;
  TransferParameters(false);
  return true;
}

void ShotEditor::ResetCamera() {
  TransferParameters(true);
  if (m_shot && m_storyboard && m_storyboard->GetOrbitor())
    m_shot->SetCameraParameters(m_storyboard->GetOrbitor()->QuerySettledCamera());
  SaveChanges();
}

void ShotEditor::PreviewShot(bool loop) {
  if (!m_storyboard) return;
  if (m_storyboard->IsPreviewing()) {
    m_storyboard->StopPlayback();
    return;
  }
  SaveChanges();
  m_storyboard->PreviewShot(m_shot, loop);
}

const DynamicIcon2D* ShotEditor::GetThumbnail() const {
  return m_storyboard ? m_storyboard->GetThumbnail(m_shot) : nullptr;
}

bool ShotEditor::CanRecordWalk() const { return m_storyboard && m_storyboard->CanRecordWalk(); }

void ShotEditor::RecordWalk() {
  if (m_storyboard) m_storyboard->BeginRecordWalk();
}

bool ShotEditor::IsRecordingWalk() const { return m_storyboard && m_storyboard->IsRecordingWalk(); }

void ShotEditor::CancelRecordWalk() {
  if (m_storyboard) m_storyboard->CancelRecordWalk();
}

void ShotEditor::WalkRecorded(WalkRecorder* recorder) {
  if (!recorder) return;
  if (m_sequence && m_shot) {
    m_shot->SetShotType(ShotSpecification::RecordedWalk);
    m_shot->SetCameraParameters(recorder->GetStartCamera());
    m_shot->SetCameraPosition(TargetCamPos::Start);
    m_shot->ClearRecordedElements();
    double time = 0;
    m_shot->AddRecordedElement(recorder->GetStartCamera(), time);
    for (const WalkRecorder::Step& step : recorder->GetSteps())
      m_shot->AddRecordedElement(step.camera, time += step.seconds);
    m_shot->SetDuration(std::ceil(time * 10) / 10);  // the panel shows tenths
    if (m_storyboard) m_storyboard->RefreshThumbnail(m_sequence, m_shot);
  }
  TransferParameters(false);
}

}  // namespace Orbitor
