#include "viewing/orbitor/story/StoryPosition.h"

namespace Orbitor {
namespace {

// The first shot at or after the indices.
StoryPosition settled(StoryPosition at) {
  const std::size_t sequences = at.story ? at.story->GetSequenceCount() : 1;
  for (; at.sequenceIndex < sequences; ++at.sequenceIndex, at.shotIndex = 0) {
    if (at.story) at.sequence = at.story->GetSequence(at.sequenceIndex);
    for (; at.sequence && at.shotIndex < at.sequence->GetShotCount(); ++at.shotIndex)
      if ((at.shot = at.sequence->GetShot(at.shotIndex))) return at;
  }
  return {};
}

// The user may have sorted the story since the indices were taken. What is no longer in it keeps
// its place.
StoryPosition foundAgain(StoryPosition at) {
  const auto update = [](std::size_t& index, std::size_t found) {
    if (found != OwningList<Sequence>::kAbsent) index = found;
  };
  if (at.story && at.story->GetSequence(at.sequenceIndex) != at.sequence)
    update(at.sequenceIndex, at.story->GetIndexOfSequence(at.sequence));
  if (at.sequence->GetShot(at.shotIndex) != at.shot)
    update(at.shotIndex, at.sequence->GetIndexOfShot(at.shot));
  return at;
}

}  // namespace

StoryPosition StoryPosition::StartOf(Story* story) { return settled({.story = story}); }

StoryPosition StoryPosition::StartOf(Sequence* sequence) { return settled({.sequence = sequence}); }

StoryPosition StoryPosition::Next(bool loop) const {
  if (!sequence) return loop ? *this : StoryPosition();
  const StoryPosition now = foundAgain(*this);
  const StoryPosition next = settled({story, now.sequenceIndex, sequence, now.shotIndex + 1});
  if (next.shot || !loop) return next;
  return story ? StartOf(story) : StartOf(sequence);
}

}  // namespace Orbitor
