/*
 * Commands that add, delete or move a sequence or a shot, for an undo queue to run. Where Undo
 * needs an index or the neighbour that followed, the constructor notes it, so a command has to be
 * made before the story changes. These places stay right only if commands are undone in the
 * reverse of the order in which they were done.
 */
#pragma once

#include "viewing/orbitor/common/UndoQueue.h"
#include "viewing/orbitor/story/Story.h"

// The edits of a story that can be undone. While a command has its sequence or shot out of the
// story it is the owner, and deletes it with itself. No pointer may be null but `before`.
namespace Orbitor {

class Storyboard;

class StoryboardUndoCommand : public UndoCommand {
 public:
  // A copy would delete the same item a second time.
  StoryboardUndoCommand(const StoryboardUndoCommand&) = delete;
  void operator=(const StoryboardUndoCommand&) = delete;

 protected:
  explicit StoryboardUndoCommand(Storyboard* storyboard) : m_storyboard(storyboard) {}

  // The storyboard and its shot editor let go of the item first.
  void TakeOut(Story* story, Sequence* sequence);
  void TakeOut(Sequence* sequence, ShotSpecification* shot);
  // The sequence is opened.
  void PutIn(Story* story, std::size_t index, Sequence* sequence);
  void OpenShotEditor(ShotSpecification* shot);
  void UpdateStoryboard();

 private:
  Storyboard* m_storyboard;
};

// Undo and a later Do handle the same object instead of a new one, so pointers to it in other
// commands of the queue stay good.
class AddSequenceCommand : public StoryboardUndoCommand {
 public:
  AddSequenceCommand(Storyboard* storyboard, Story* story, Sequence* sequence)
      : StoryboardUndoCommand(storyboard), m_story(story), m_sequence(sequence) {}
  ~AddSequenceCommand() override;
  void Do() override;
  void Undo() override { TakeOut(m_story, m_sequence); }

 private:
  Story* m_story;
  Sequence* m_sequence;
};

class AddShotCommand : public StoryboardUndoCommand {
 public:
  AddShotCommand(Storyboard* storyboard, Sequence* sequence, ShotSpecification* shot)
      : StoryboardUndoCommand(storyboard), m_sequence(sequence), m_shot(shot) {}
  ~AddShotCommand() override;
  void Do() override;
  void Undo() override { TakeOut(m_sequence, m_shot); }

 private:
  Sequence* m_sequence;
  ShotSpecification* m_shot;
};

// Puts the very same object back at its old index: with A, B, C, deleting B notes 1, and Undo
// inserts it at 1, before C.
class DeleteSequenceCommand : public StoryboardUndoCommand {
 public:
  DeleteSequenceCommand(Storyboard* storyboard, Story* story, Sequence* sequence)
      : StoryboardUndoCommand(storyboard),
        m_story(story),
        m_sequence(sequence),
        m_index(story->GetIndexOfSequence(sequence)) {}
  ~DeleteSequenceCommand() override;
  void Do() override { TakeOut(m_story, m_sequence); }
  void Undo() override { PutIn(m_story, m_index, m_sequence); }

 private:
  Story* m_story;
  Sequence* m_sequence;
  std::size_t m_index;
};

class DeleteShotCommand : public StoryboardUndoCommand {
 public:
  DeleteShotCommand(Storyboard* storyboard, Sequence* sequence, ShotSpecification* shot)
      : StoryboardUndoCommand(storyboard),
        m_sequence(sequence),
        m_shot(shot),
        m_index(sequence->GetIndexOfShot(shot)) {}
  // Relies on IsUndone, which Do and Undo here don't set themselves. Calling them without keeping
  // it up to date would leak the shot or delete it while the sequence still holds it.
  ~DeleteShotCommand() override;
  void Do() override { TakeOut(m_sequence, m_shot); }
  void Undo() override;

 private:
  Sequence* m_sequence;
  ShotSpecification* m_shot;
  std::size_t m_index;
};

class MoveSequenceCommand : public StoryboardUndoCommand {
 public:
  // For A, B, C, D, moving B before D notes C as m_after. Do gives A, C, B, D, and Undo moves B
  // back before C.
  MoveSequenceCommand(Storyboard* storyboard, Story* story, Sequence* sequence, Sequence* before)
      : StoryboardUndoCommand(storyboard),
        m_story(story),
        m_sequence(sequence),
        m_before(before),
        m_after(story->GetSequence(story->GetIndexOfSequence(sequence) + 1)) {}
  void Do() override { MoveBefore(m_before); }
  void Undo() override { MoveBefore(m_after); }

 private:
  void MoveBefore(Sequence* other);

  Story* m_story;
  Sequence *m_sequence, *m_before;
  Sequence* m_after;  // the one that followed it
};

// Like a moved sequence, the shot stays in the story throughout, so no destructor has to free it.
class MoveShotCommand : public StoryboardUndoCommand {
 public:
  MoveShotCommand(Storyboard* storyboard, Sequence* sequence, ShotSpecification* shot,
                  ShotSpecification* before)
      : StoryboardUndoCommand(storyboard),
        m_sequence(sequence),
        m_shot(shot),
        m_before(before),
        m_after(sequence->GetShot(sequence->GetIndexOfShot(shot) + 1)) {}
  void Do() override { MoveBefore(m_before); }
  void Undo() override { MoveBefore(m_after); }

 private:
  void MoveBefore(ShotSpecification* other);

  Sequence* m_sequence;
  ShotSpecification *m_shot, *m_before;
  ShotSpecification* m_after;  // the one that followed it
};

}  // namespace Orbitor
