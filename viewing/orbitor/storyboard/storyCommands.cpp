/*
 * Carries out the edits on the story and has the storyboard follow. Do and Undo go through the
 * helpers of the base class, which pair a change of the story with a call to the storyboard. The
 * destructors free an item only in the state in which it is out of the story.
 */
#include "viewing/orbitor/storyboard/storyCommands.h"

#include "viewing/orbitor/storyboard/Storyboard.h"

namespace Orbitor {

void StoryboardUndoCommand::TakeOut(Story* story, Sequence* sequence) {
  m_storyboard->Forget(sequence);
  story->RemoveSequence(sequence);
  UpdateStoryboard();
}

void StoryboardUndoCommand::TakeOut(Sequence* sequence, ShotSpecification* shot) {
  m_storyboard->Forget(shot);
  sequence->RemoveShot(shot);
  UpdateStoryboard();
}

void StoryboardUndoCommand::PutIn(Story* story, std::size_t index, Sequence* sequence) {
  story->InsertSequence(index, sequence);
  m_storyboard->OpenSequence(sequence);
}

void StoryboardUndoCommand::OpenShotEditor(ShotSpecification* shot) {
  m_storyboard->EditShot(shot);
}

void StoryboardUndoCommand::UpdateStoryboard() { m_storyboard->RebuildDisplayElements(); }

AddSequenceCommand::~AddSequenceCommand() {
  if (IsUndone()) delete m_sequence;
}

void AddSequenceCommand::Do() {
  PutIn(m_story, m_story->GetSequenceCount(), m_sequence);
  // A sequence that comes with exactly one shot goes straight to the editor; with none or several
  // it is just opened.
  if (m_sequence->GetShotCount() == 1) OpenShotEditor(m_sequence->GetFirstShot());
}

AddShotCommand::~AddShotCommand() {
  if (IsUndone()) delete m_shot;
}

void AddShotCommand::Do() {
  m_sequence->AddShot(m_shot);
  UpdateStoryboard();
  OpenShotEditor(m_shot);
}

DeleteSequenceCommand::~DeleteSequenceCommand() {
  // Not undone means that the sequence is out of the story, the reverse of an added one.
  if (!IsUndone()) delete m_sequence;
}

DeleteShotCommand::~DeleteShotCommand() {
  if (!IsUndone()) delete m_shot;
}

void DeleteShotCommand::Undo() {
  m_sequence->InsertShot(m_index, m_shot);
  UpdateStoryboard();
}

void MoveSequenceCommand::MoveBefore(Sequence* other) {
  m_story->MoveSequence(m_sequence, other);
  UpdateStoryboard();
}

void MoveShotCommand::MoveBefore(ShotSpecification* other) {
  m_sequence->MoveShot(m_shot, other);
  UpdateStoryboard();
}

}  // namespace Orbitor
