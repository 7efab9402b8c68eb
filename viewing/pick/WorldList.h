#pragma once

#include <vector>

#include "QVR/Objects.h"
#include "support/objects/Thing.h"

namespace krViewing {

class NativeRenderer;

// The worlds that a pick searches, those drawn on top first.
class WorldList : public kr::Thing {
 public:
  // The worlds of the renderer's viewport that a sum of its DrawElement bits asks for; none while
  // it has no world manager.
  WorldList(int mode, NativeRenderer& renderer);

  auto begin() const { return m_worlds.begin(); }
  auto end() const { return m_worlds.end(); }

 private:
  std::vector<QVR::Objects::AutoPtr<QVR::Objects::IWorld>> m_worlds;
};

}  // namespace krViewing
