/*
 * Draw calls store copies of what they are given in `drawn`, and BeginRender and EndRender bracket
 * them through `inPass`, so that a draw outside a pass fails the running test. Dynamic icons are
 * made and owned here, in `icons`, until DestroyDynamicIcon takes them out, and textures are
 * tracked by ID in `loaded`. Whatever is left in those two at the end has not been given back,
 * which a test can check. Cursors, menus and the pointer are recorded too.
 */
#pragma once

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {

// For tests: notes what is drawn, and fails the test when it is misused. Its scene is a sphere, and
// its texts are 40 x 20 pixels. Override what else a test needs.
class TestRenderer : public Renderer {
 public:
  // Holds copies, so an entry shows the icon as it was at the draw call, even if the icon is
  // changed or destroyed later.
  struct Drawn {
    std::vector<ResourceIcon3D> models;
    std::vector<DynamicIcon2D> dynamicIcons;
    std::vector<ResourceIcon2D> resourceIcons;
    std::vector<MaterialParams> geometry;
  };

  Drawn drawn;  // clear it with `drawn = {}`
  // A set, so loading a texture twice counts once and one unload removes it.
  std::set<TextureID> loaded;
  std::map<DynamicIcon2D*, std::unique_ptr<DynamicIcon2D>> icons;  // made and not yet destroyed
  std::vector<CursorID> cursors;
  std::vector<MenuID> menus;
  Vector2 pointer;  // as last set
  bool inPass = false;
  Vector3 sceneCenter;
  double sceneRadius = 1;

  bool Create() override { return true; }
  bool Destroy() override { return true; }
  bool LoadTexture(TextureID texture) override {
    loaded.insert(texture);
    return true;
  }
  void UnloadTexture(TextureID texture) override { loaded.erase(texture); }

  bool BeginRender(const Box2&, const CameraParameters&, RenderMode) override {
    EXPECT_FALSE(inPass);
    return inPass = true;
  }
  bool EndRender() override {
    EXPECT_TRUE(inPass);
    inPass = false;
    return true;
  }
  bool RenderGeometry(unsigned, const float*, const float*,
                      const MaterialParams* material) override {
    return Note(drawn.geometry, material);
  }
  bool RenderIcon3D(ResourceIcon3D* icon) override { return Note(drawn.models, icon); }
  bool RenderDynamicIcon2D(DynamicIcon2D* icon) override { return Note(drawn.dynamicIcons, icon); }
  bool RenderResourceIcon2D(ResourceIcon2D* icon) override {
    return Note(drawn.resourceIcons, icon);
  }

  std::u16string GetString(StringID) override { return u"text"; }
  std::unique_ptr<PixelIcon2D> CreatePixelIcon(TextureID) override { return nullptr; }
  DynamicIcon2D* CreateThumbnail(int width, int height, const CameraParameters&) override {
    return MakeIcon(width, height);
  }
  DynamicIcon2D* CreateTextIcon(const char16_t*, float, int, int) override { return MakeIcon(); }
  DynamicIcon2D* CreateTooltip(const char16_t*) override { return MakeIcon(); }
  DynamicIcon2D* CreateTooltipHUD(const char16_t*) override { return MakeIcon(); }
  DynamicIcon2D* CreateMessageHUD(const char16_t*) override { return MakeIcon(); }
  DynamicIcon2D* CreatePivotLabel(const char16_t*) override { return MakeIcon(); }
  DynamicIcon2D* CreateMiniWheelLabel(const char16_t*) override { return MakeIcon(); }
  DynamicIcon2D* CreateUCSMenuLabel(const char16_t*, const char16_t*, bool, int) override {
    return MakeIcon();
  }
  // The pointer serves only as a key here, so an icon that was already destroyed or made elsewhere
  // fails the test without being dereferenced. Erasing the entry deletes the icon.
  bool DestroyDynamicIcon(DynamicIcon2D*& icon) override {
    if (!icon) return false;
    EXPECT_EQ(icons.erase(icon), 1u);
    icon = nullptr;
    return true;
  }

  bool QueryRaySceneIntersection(const Vector3& origin, const Vector3& direction,
                                 Vector3& hit) override {
    // From (0, 0, -5) along (0, 0, 2) with the unit sphere at the origin, `unit` is (0, 0, 1), the
    // half chord squared is 1, the distance is 5 - 1 = 4 and the hit is (0, 0, -1).
    const Vector3 unit = direction.Normalized(), toCenter = sceneCenter - origin;
    const double halfChordSquared =
        sceneRadius * sceneRadius - toCenter.Cross(unit).LengthSquared();
    // The negated comparison makes NaN a miss as well.
    if (!(halfChordSquared >= 0)) return false;
    const double distance = toCenter.Dot(unit) - std::sqrt(halfChordSquared);
    // A sphere behind the origin, or around it, gives no positive distance; `hit` then keeps its
    // old value.
    if (distance > 0) hit = origin + unit * distance;
    return distance > 0;
  }

  bool SetMousePosition(int x, int y) override {
    pointer = Vector2(x, y);
    return true;
  }
  bool ShowMenu(MenuID menu) override {
    menus.push_back(menu);
    return true;
  }
  bool ShowUCSMenu(int, int) override { return false; }
  bool ApplyCursorID(CursorID cursor) override {
    cursors.push_back(cursor);
    return true;
  }

 private:
  template <class Item>
  bool Note(std::vector<Item>& list, const Item* item) {
    EXPECT_TRUE(inPass);
    if (item) list.push_back(*item);
    return item != nullptr;
  }
  DynamicIcon2D* MakeIcon(int width = 40, int height = 20) {
    auto icon = std::make_unique<DynamicIcon2D>(++m_lastId);
    icon->SetSize(width, height);
    // Taken before the move, which leaves `icon` null.
    DynamicIcon2D* made = icon.get();
    icons[made] = std::move(icon);
    return made;
  }

  int m_lastId = 0;
};

}  // namespace Orbitor
