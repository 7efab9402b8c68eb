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

}  // namespace

StoryPosition StoryPosition::StartOf(Story* story) { return settled({.story = story}); }

StoryPosition StoryPosition::StartOf(Sequence* sequence) { return settled({.sequence = sequence}); }

StoryPosition StoryPosition::Next(bool loop) const {
  if (!sequence) return loop ? *this : StoryPosition();
  const StoryPosition next = settled({story, sequenceIndex, sequence, shotIndex + 1});
  if (next.shot || !loop) return next;
  return story ? StartOf(story) : StartOf(sequence);
}

}  // namespace Orbitor
