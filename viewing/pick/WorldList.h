#pragma once

#include <vector>

#include "QVR/Objects.h"
#include "support/objects/Thing.h"
#include "viewing/render/NativeRenderer.h"

namespace krViewing {

// The worlds that a pick searches, those drawn on top first.
class WorldList : public kr::Thing {
 public:
  struct Entry {
    AutoPtr<IWorld> world;
    int element;  // the DrawElement bit that it belongs to
  };

  // The worlds of the renderer's viewport that a sum of its DrawElement bits asks for; none while
  // it has no world manager.
  WorldList(int mode, NativeRenderer& renderer);

  auto begin() const { return m_worlds.begin(); }
  auto end() const { return m_worlds.end(); }

  // What shows such a world in the viewport, if that isn't the scene's camera.
  AutoPtr<ARenderCamera> getOwnCamera(int element) const;

 private:
  const AutoPtr<NativeRenderer> m_renderer;
  std::vector<Entry> m_worlds;
};

}  // namespace krViewing
