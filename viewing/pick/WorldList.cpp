#include "viewing/pick/WorldList.h"

#include <cmath>

#include "QVR/TileCamera.h"
#include "drawbridge/mirror/WorldManager.h"

namespace krViewing {

WorldList::WorldList(int mode, NativeRenderer& renderer) : m_renderer(&renderer) {
  using namespace krDrawBridge;
  using enum NativeRenderer::DrawElement;
  constexpr int kPickDynamic = 2;  // a world that is never drawn
  const kr::Reference<WorldManager> worlds = renderer.getWorldManager();
  if (!worlds) return;
  const int view = renderer.getWorldIndex();
  const auto add = [&](int element, WorldType type, int index) {
    IWorld* world = worlds->getWorld(type, index);
    if (world && (mode & element)) m_worlds.push_back({world, element});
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

// The overlay lies over all viewports, so each shows its own piece of that.
AutoPtr<ARenderCamera> WorldList::getOwnCamera(int element) const {
  if (element == NativeRenderer::kDrawBackplate) return m_renderer->getBackplateCamera();
  const ARenderCamera* const whole = m_renderer->getUiCamera();
  if (element != NativeRenderer::kDrawOverlay || !whole) return nullptr;
  int x, y, width, height;
  double left, bottom, shareX, shareY;
  m_renderer->getViewport(x, y, width, height);
  m_renderer->getViewportRegion(left, bottom, shareX, shareY);
  const auto pixels = [&](double share) { return int(std::lround(width / shareX * share)); };
  return NewTileCamera(*whole, {pixels(1), height}, {pixels(left), 0}, {width, height});
}

}  // namespace krViewing
