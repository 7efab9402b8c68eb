// Playing shots one after another. The camera operations play each; the storyboard looks in once a
// frame, works out the fade, and begins the next when one has ended.
#include <algorithm>
#include <utility>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/rewind/NavigationStep.h"
#include "viewing/orbitor/storyboard/ShotEditor.h"
#include "viewing/orbitor/storyboard/Storyboard.h"

namespace Orbitor {
namespace {

constexpr double kGoToSeconds = 0.25;

// Half of a shot's fade lies at its beginning, the other half at the end of the shot before it.
struct HalfFade {
  double seconds = 0;
  float grey = 0;

  explicit HalfFade(const ShotSpecification* shot) {
    using enum ShotSpecification::TransitionType;
    const ShotSpecification::TransitionType type = shot ? shot->GetTransitionType() : Cut;
    if (type != FadeThroughBlack && type != FadeThroughWhite) return;
    seconds = std::min(shot->GetTransitionDuration(), shot->GetDuration()) / 2;
    grey = type == FadeThroughWhite ? 1 : 0;
  }
  float OpacityAt(double secondsFromCut) const {
    return secondsFromCut < seconds ? 1 - secondsFromCut / seconds : 0;
  }
};

}  // namespace

bool Storyboard::PlaybackStory(Story* story) {
  const StoryPosition start = StoryPosition::StartOf(story);
  if (!m_orbitor || !start.shot) return false;
  LeavePreview();
  m_observers.Notify(&StoryboardObserver::OnPlaybackStory, story);
  return BeginPlayback(start);
}

bool Storyboard::PlaybackSequence(Sequence* sequence) {
  const StoryPosition start = StoryPosition::StartOf(sequence);
  if (!m_orbitor || !start.shot) return false;
  LeavePreview();
  m_observers.Notify(&StoryboardObserver::OnPlaybackSequence, sequence);
  return BeginPlayback(start);
}

bool Storyboard::PlaybackSingleShot(ShotSpecification* shot) {
  if (!m_orbitor || !shot) return false;
  LeavePreview();
  m_observers.Notify(&StoryboardObserver::OnPlaybackSingleShot, shot);
  return BeginPlayback({.shot = shot});
}

bool Storyboard::BeginPlayback(StoryPosition position) {
  m_played = position;
  m_paused = {};
  m_orbitor->EndShot();  // another's shot shall end where it is, not at our first camera
  BeginRewindRecord();
  return BeginShot(*position.shot);
}

bool Storyboard::BeginShot(ShotSpecification& shot) {
  m_orbitor->PlaceCamera(shot.GetStartCamera());
  m_orbitor->RequestApplicationUpdate();  // also if it fails: the next frame goes on
  return shot.BeginShot(m_orbitor);
}

bool Storyboard::PreviewShot(ShotSpecification* shot, bool loop) {
  if (!m_orbitor || !shot) return false;
  m_played = {.shot = shot};
  m_paused = {};
  const bool wasPreviewing = std::exchange(m_previewing, true);
  m_previewLoops = loop;
  m_observers.Notify(&StoryboardObserver::OnPreviewShot, shot, loop);
  if (m_shotEditor) m_shotEditor->SetPreviewing(true);
  m_orbitor->EndShot();
  if (!wasPreviewing) m_cameraBeforePreview = m_orbitor->QuerySettledCamera();
  return BeginShot(*shot);
}

void Storyboard::LeavePreview() {
  if (std::exchange(m_previewing, false) && m_shotEditor) m_shotEditor->SetPreviewing(false);
}

void Storyboard::EndPlayback() {
  m_orbitor->EndShot();
  m_played = {};
  m_observers.Notify(&StoryboardObserver::OnStopPlayback);
  if (m_previewing) m_orbitor->PlaceCamera(m_cameraBeforePreview);
  LeavePreview();
  RequestUpdate();
}

bool Storyboard::StopPlayback() {
  if (IsPaused()) {
    m_paused = {};
    RequestUpdate();
    return true;
  }
  if (!IsPlayingBack() || !m_orbitor) return false;
  EndPlayback();
  return true;
}

bool Storyboard::PausePlayback() {
  if (!IsPlayingBack() || !m_orbitor) return false;
  if (m_previewing) return StopPlayback();
  const Shot* active = m_orbitor->GetActiveShot();
  m_paused = m_played;
  m_pausedAfter = active ? active->GetElapsedTime() : 0;
  EndPlayback();
  return true;
}

bool Storyboard::ResumePlayback() {
  if (!IsPaused() || !m_orbitor) return false;
  m_played = std::exchange(m_paused, {});
  m_observers.Notify(&StoryboardObserver::OnResumePlayback);
  if (IsPlayingBack() && BeginPlayback(m_played) && m_pausedAfter > 0)
    m_orbitor->AdvanceActiveShot(m_pausedAfter);
  return true;
}

bool Storyboard::TargetShot(ShotSpecification* shot) {
  if (!m_orbitor || !shot) return false;
  StopPlayback();
  CancelRecordWalk();
  m_observers.Notify(&StoryboardObserver::OnTargetShot, shot);
  if (!m_orbitor->BeginShot(TransitionShotParameters{shot->GetCameraParameters(), 1, kGoToSeconds}))
    return false;
  BeginRewindRecord();
  return true;
}

bool Storyboard::TargetSequence(Sequence* sequence) {
  return sequence && TargetShot(sequence->GetFirstShot());
}

// One element spans a playback from its start to where the camera stops.
void Storyboard::BeginRewindRecord() {
  EndRewindRecord();
  NavigationStep(m_orbitor, m_rewindHistory).Begin();
  m_rewindRecordOpen = true;
}

void Storyboard::EndRewindRecord() {
  if (std::exchange(m_rewindRecordOpen, false)) NavigationStep(m_orbitor, m_rewindHistory).End();
}

Storyboard::Fade Storyboard::StepPlayback() {
  Fade fade;
  if (IsPlayingBack()) {
    const Shot* active = m_orbitor->GetActiveShot();
    fade = active ? GetFadeDuringShot(active->GetElapsedTime()) : AdvanceToNextShot();
  }
  if (!IsPlayingBack() && !m_orbitor->IsShotActive()) EndRewindRecord();
  return fade;
}

// A preview fades out as it fades in.
Storyboard::Fade Storyboard::GetFadeDuringShot(double elapsed) const {
  if (const HalfFade in(m_played.shot); elapsed < in.seconds)
    return {in.grey, in.OpacityAt(elapsed)};
  const HalfFade out(m_played.Next(m_loop || m_previewing).shot);
  return {out.grey, out.OpacityAt(std::max(m_played.shot->GetDuration() - elapsed, 0.0))};
}

Storyboard::Fade Storyboard::AdvanceToNextShot() {
  const StoryPosition next = m_played.Next(m_previewing ? m_previewLoops : m_loop);
  const HalfFade fade(m_previewing ? m_played.shot : next.shot);
  if (next.shot) {
    m_played = next;
    BeginShot(*next.shot);
  } else {
    EndPlayback();
  }
  return {fade.grey, fade.OpacityAt(0)};
}

}  // namespace Orbitor
