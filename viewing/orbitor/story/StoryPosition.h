#pragma once

#include "viewing/orbitor/story/Story.h"

namespace Orbitor {

// Where a playback stands: in a story, in a sequence that is played alone (no story), or on a
// single shot (no sequence). Without a shot it stands nowhere. Empty sequences are passed by.
struct StoryPosition {
  Story* story = nullptr;
  std::size_t sequenceIndex = 0;
  Sequence* sequence = nullptr;
  std::size_t shotIndex = 0;
  ShotSpecification* shot = nullptr;

  static StoryPosition StartOf(Story* story);
  static StoryPosition StartOf(Sequence* sequence);
  // After the last shot comes the first again, or nowhere.
  StoryPosition Next(bool loop) const;
};

}  // namespace Orbitor
