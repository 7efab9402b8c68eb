#pragma once

#include <map>

#include "viewing/orbitor/hud/Renderer.h"
#include "viewing/orbitor/story/Story.h"

namespace Orbitor {

// The thumbnails and name labels of sequences and shots. A thumbnail costs a picture of the scene,
// so it is kept until its item is forgotten. The renderer makes and destroys them; without one
// there are none.
class TileIcons {
 public:
  struct Icons {
    DynamicIcon2D *thumbnail = nullptr, *label = nullptr;
  };

  void SetRenderer(Renderer* renderer) { m_renderer = renderer; }

  // Make what is missing. A sequence shows its first shot, and nothing while it has none.
  void Prepare(const Sequence& sequence);
  void Prepare(const ShotSpecification& shot);
  // Makes them anew; an old one stays if that fails. A sequence that shows it follows later.
  void Refresh(const ShotSpecification& shot);
  // For a sequence or a shot; null where there is none.
  Icons Find(const void* item) const;
  // With a shot goes the thumbnail of the sequence that shows it.
  void Forget(const void* item);
  void ForgetLabel(const void* item);
  void Clear();

 private:
  struct Entry {
    Icons icons;
    const ShotSpecification* pictured = nullptr;
  };
  struct Sizes;

  void Complete(Icons& icons, const ShotSpecification& pictured, const std::u16string& name,
                const Sizes& sizes);
  void ForgetPicturesOf(const void* shot);
  void Destroy(DynamicIcon2D*& icon);

  Renderer* m_renderer = nullptr;
  std::map<const void*, Entry> m_entries;
};

}  // namespace Orbitor
