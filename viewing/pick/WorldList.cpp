#include "viewing/pick/WorldList.h"

#include "drawbridge/mirror/WorldManager.h"
#include "viewing/render/NativeRenderer.h"

namespace krViewing {

WorldList::WorldList(int mode, NativeRenderer& renderer) {
  using namespace krDrawBridge;
  using enum NativeRenderer::DrawElement;
  constexpr int kPickDynamic = 2;  // a world that is never drawn
  const kr::Reference<WorldManager> worlds = renderer.getWorldManager();
  if (!worlds) return;
  const int view = renderer.getWorldIndex();
  const auto add = [&](int element, WorldType type, int index) {
    IWorld* world = worlds->getWorld(type, index);
    if (world && (mode & element)) m_worlds.emplace_back(world);
  };
  const auto isOn = [](const auto& proxy) { return proxy && proxy->isEnabled(); };

  add(kDrawLocators, kManipulatorWorld, 0);
  add(kDrawLocators, kLocatorWorld, view);
  add(kDrawOverlay, kOverlayWorld, 0);
  add(kPickDynamic, kDynamicWorld, 0);
  add(kDrawBackplate, kUnderlayWorld, 0);
  add(kDrawEnvironment, kEnvironmentWorld, view);
  add(kDrawScene, kDefaultWorld, view);
  if (isOn(renderer.getBrixtelProxy())) return;  // traced frames have no cross-sections
  if (!isOn(renderer.getStyleProxy())) add(kDrawScene, kCrossSectionOutlineWorld, view);
  add(kDrawScene, kCrossSectionWorld, view);
}

}  // namespace krViewing
