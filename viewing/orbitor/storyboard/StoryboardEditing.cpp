// Creating, deleting and moving shots and sequences, and recording walks.
#include <utility>

#include "viewing/orbitor/storyboard/ShotEditor.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/storyboard/WalkRecorder.h"
#include "viewing/orbitor/storyboard/storyCommands.h"

namespace Orbitor {
namespace {

constexpr StringID kSequenceNamePattern{73}, kShotNamePattern{74};

// The pattern with the first number that makes a free name. It comes from a file, so it is no
// format: its first "%d" is replaced as text, and without one the number is appended.
template <class IsTaken>
std::u16string freeName(Renderer* renderer, StringID id, const char16_t* fallback,
                        IsTaken isTaken) {
  std::u16string pattern = renderer ? renderer->GetString(id) : u"";
  if (pattern.empty()) pattern = fallback;
  if (pattern.find(u"%d") == pattern.npos) pattern += u" %d";
  for (std::size_t number = 1;; ++number) {
    const std::string digits = std::to_string(number);
    std::u16string name = pattern;
    name.replace(name.find(u"%d"), 2, std::u16string(digits.begin(), digits.end()));
    if (!isTaken(name)) return name;
  }
}

// A distance for the user to read: rounded up to whole units or, where that would add more than a
// quarter, to tenths, hundredths and so on. So a zoom over a small part stays short of its target.
double roundedUp(double distance) {
  if (!(distance > kEpsilon)) return 0;
  for (double perUnit = 1;; perUnit *= 10)
    if (const double rounded = std::ceil(distance * perUnit) / perUnit; rounded <= 1.25 * distance)
      return rounded;
}

}  // namespace

void Storyboard::GenerateSequenceName(const Story& story, Sequence& sequence) {
  sequence.SetName(freeName(m_renderer, kSequenceNamePattern, u"Sequence #%d",
                            [&](const std::u16string& name) { return story.FindSequence(name); }));
}

void Storyboard::GenerateShotName(const Sequence& sequence, ShotSpecification& shot) {
  shot.SetName(freeName(m_renderer, kShotNamePattern, u"Shot #%d",
                        [&](const std::u16string& name) { return sequence.FindShot(name); }));
}

// Without a queue the command goes at once, and with it whatever it has taken out of the story.
template <class Command, class... Arguments>
void Storyboard::Perform(Arguments... arguments) {
  auto command = std::make_unique<Command>(this, arguments...);
  if (m_undoQueue)
    m_undoQueue->Add(std::move(command), true);
  else
    command->Do();
}

void Storyboard::OpenSequence(Sequence* sequence) {
  m_openSequence = sequence;
  m_shotScroll = 0;
  m_press.shot = nullptr;  // its row has gone
  RebuildDisplayElements();
}

void Storyboard::CreateSequence() {
  auto* sequence = new Sequence;
  GenerateSequenceName(*m_story, *sequence);
  m_story->AddSequence(sequence);
  OpenSequence(sequence);
  CreateShot(sequence, true);
}

ShotSpecification* Storyboard::CreateShot(Sequence* sequence, bool sequenceIsNew) {
  if (m_mode != Editing || !sequence || !m_story || !m_story->ContainsSequence(sequence) ||
      !m_orbitor || !m_shotEditor)
    return nullptr;
  auto* shot = new ShotSpecification(m_orbitor->QuerySettledCamera());
  shot->SetShotType(shot->GetCameraParameters().IsOrthographic() ? ShotSpecification::PanZoom
                                                                 : ShotSpecification::ZoomIn);
  ResetShotToDefaults(shot);
  GenerateShotName(*sequence, *shot);
  m_icons.Prepare(*shot);
  sequence->AddShot(shot);
  m_selectedShots[sequence] = shot;
  m_shotEditor->SetShot(sequence, shot);
  m_shotEditor->Show();
  // A new sequence and its first shot are one edit. An empty one that was there before stays when
  // that is undone, as earlier edits may concern it.
  if (m_undoQueue && sequenceIsNew)
    m_undoQueue->Add(std::make_unique<AddSequenceCommand>(this, m_story.get(), sequence), false);
  else if (m_undoQueue)
    m_undoQueue->Add(std::make_unique<AddShotCommand>(this, sequence, shot), false);
  RebuildDisplayElements();
  m_observers.Notify(&StoryboardObserver::OnShotCreated);
  return shot;
}

Sequence* Storyboard::GetSequenceForShot(ShotSpecification* shot) const {
  return shot && m_openSequence && m_openSequence->ContainsShot(shot) ? m_openSequence : nullptr;
}

void Storyboard::EditShot(ShotSpecification* shot) {
  if (m_mode != Editing) return;
  StopPlayback();
  CancelRecordWalk();
  Sequence* sequence = GetSequenceForShot(shot);
  if (!sequence || !m_shotEditor) return;
  m_shotEditor->SetShot(sequence, shot);
  m_shotEditor->Show();
  m_selectedShots[sequence] = shot;
  RebuildDisplayElements();
}

void Storyboard::DeleteShot(ShotSpecification* shot) {
  if (m_mode != Editing || !shot) return;
  StopPlayback();
  CancelRecordWalk();
  Sequence* sequence = GetSequenceForShot(shot);
  if (!sequence) return;
  if (sequence->GetShotCount() == 1)
    Perform<DeleteSequenceCommand>(m_story.get(), sequence);
  else
    Perform<DeleteShotCommand>(sequence, shot);
}

void Storyboard::MoveShot(ShotSpecification* shot, ShotSpecification* target) {
  if (Sequence* sequence = GetSequenceForShot(shot); sequence && m_mode == Editing)
    Perform<MoveShotCommand>(sequence, shot, target);
}

void Storyboard::MoveSequence(Sequence* sequence, Sequence* target) {
  if (m_mode == Editing && sequence && m_story && m_story->ContainsSequence(sequence))
    Perform<MoveSequenceCommand>(m_story.get(), sequence, target);
}

void Storyboard::Forget(ShotSpecification* shot) {
  if (!shot) return;
  StopPlayback();
  if (GetShotInShotEditor() == shot) CloseShotEditor();  // first: saving it renews its icons
  if (m_press.shot == shot) m_press.shot = nullptr;
  if (m_menuShot == shot) m_menuShot = nullptr;
  std::erase_if(m_selectedShots, [&](const auto& entry) { return entry.second == shot; });
  m_icons.Forget(shot);
}

void Storyboard::Forget(Sequence* sequence) {
  // Closed first, or a layout in between would make the icons of its shots again.
  if (m_openSequence == sequence) OpenSequence(nullptr);
  for (std::size_t i = 0; i < sequence->GetShotCount(); ++i) Forget(sequence->GetShot(i));
  if (m_press.sequence == sequence) m_press.sequence = nullptr;
  m_icons.Forget(sequence);
}

ShotSpecification* Storyboard::GetShotInShotEditor() const {
  return m_shotEditor ? m_shotEditor->GetShot() : nullptr;
}

void Storyboard::CloseShotEditor() {
  if (m_shotEditor) m_shotEditor->SetShot(nullptr, nullptr);
}

const DynamicIcon2D* Storyboard::GetThumbnail(ShotSpecification* shot) const {
  return m_icons.Find(shot).thumbnail;
}

void Storyboard::RefreshThumbnail(Sequence* sequence, ShotSpecification* shot) {
  if (!shot) return;
  m_icons.Refresh(*shot);
  m_icons.ForgetLabel(sequence);  // the editor may have renamed it
  RebuildDisplayElements();
}

bool Storyboard::ResetShotToDefaults(ShotSpecification* shot) {
  using enum ShotSpecification::ShotType;
  if (!shot || unsigned(shot->GetShotType()) > RecordedWalk) return false;
  const ShotSpecification::ShotType type = shot->GetShotType();
  if (type == Still) return true;
  const CameraParameters& camera = shot->GetCameraParameters();
  shot->SetCameraPosition(type == ZoomIn || type == CraneDown ? TargetCamPos::End
                                                              : TargetCamPos::Start);
  if (type == TrackLeft || type == TrackRight) {
    shot->SetCameraPosition(TargetCamPos::Middle);
    shot->SetLeftRightDistance(roundedUp(camera.orthoWidth));
    shot->SetLookAtCenterOfInterest(false);
  } else if (type == ZoomIn || type == ZoomOut) {
    shot->SetInOutDistance(roundedUp(0.75 * camera.ToTarget().Length()));
  } else if (type == CraneUp || type == CraneDown) {
    shot->SetLeftRightDistance(0);
    shot->SetLookAtCenterOfInterest(true);
    shot->SetUpDownDistance(roundedUp(camera.orthoHeight));
    shot->SetInOutDistance(shot->GetUpDownDistance() / 2);
  } else if (type == Look || type == Orbit) {
    shot->SetLeftRightAngle(45);
    shot->SetUpDownAngle(0);
  } else if (type == PanZoom) {
    shot->SetLeftRightDistance(0);
    shot->SetUpDownDistance(0);
    shot->SetInOutDistance(0.5);
  }
  return true;
}

bool Storyboard::CanRecordWalk() const {
  if (m_mode != Editing || !m_orbitor || !m_renderer || m_walkRecorder) return false;
  return !m_orbitor->RefreshCamera().IsOrthographic() ||
         m_orbitor->GetApplicationParameters().AutoSwitchProjection;
}

bool Storyboard::BeginRecordWalk() {
  if (!CanRecordWalk() || !m_orbitor->AutoSwitchToPerspectiveProjection()) return false;
  m_press = {};  // its release would go to the recorder
  const Vector2 view = m_orbitor->GetApplicationParameters().GetViewportSize();
  m_walkRecorder = std::make_unique<WalkRecorder>(
      WalkRecorder::Context{*this, *m_orbitor, *m_renderer, m_rewindHistory, m_idleWalkMessage,
                            m_walkingMessage, int(view.x), int(view.y)});
  RequestUpdate();
  if (m_shotEditor) m_shotEditor->SetRecordingWalk(true);
  return true;
}

bool Storyboard::CancelRecordWalk() {
  if (!m_walkRecorder) return false;
  m_walkRecorder.reset();
  RequestUpdate();
  if (m_shotEditor) m_shotEditor->SetRecordingWalk(false);
  return true;
}

void Storyboard::WalkRecorded(WalkRecorder* recorder) {
  if (!recorder || recorder != m_walkRecorder.get()) return;
  const std::unique_ptr<WalkRecorder> finished = std::move(m_walkRecorder);
  RequestUpdate();
  if (!m_shotEditor) return;
  m_shotEditor->SetRecordingWalk(false);
  m_shotEditor->WalkRecorded(recorder);
}

}  // namespace Orbitor
