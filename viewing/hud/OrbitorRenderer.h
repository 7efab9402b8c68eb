#pragma once

#include "viewing/hud/QVRRenderer.h"

namespace krText {
struct Image;
}

namespace krViewing {

class OrbitorInterface;

// The viewer's renderer for the widgets: pictures and texts come from files (WidgetResources.h),
// thumbnails from the viewer's snapper; the cursor, menus and picks are left to the adapter, which
// owns it.
class OrbitorRenderer : public Orbitor::QVRRenderer {
 public:
  using DynamicIcon2D = Orbitor::DynamicIcon2D;
  using Vector3 = Orbitor::Vector3;

  explicit OrbitorRenderer(OrbitorInterface* adapter);

  bool Create() override;  // reads the texts; without them each is empty
  bool Destroy() override;

  std::u16string GetString(Orbitor::StringID id) override;
  std::unique_ptr<Orbitor::PixelIcon2D> CreatePixelIcon(Orbitor::TextureID texture) override;
  // Null within a pass. The host's snapshot, its settings and the device's targets stay as they
  // are.
  DynamicIcon2D* CreateThumbnail(int width, int height,
                                 const Orbitor::CameraParameters& camera) override;
  DynamicIcon2D* CreateTextIcon(const char16_t* text, float fontSize, int width,
                                int height) override;
  DynamicIcon2D* CreateTooltip(const char16_t* text) override;
  DynamicIcon2D* CreateTooltipHUD(const char16_t* text) override;
  DynamicIcon2D* CreateMessageHUD(const char16_t* text) override;
  DynamicIcon2D* CreatePivotLabel(const char16_t* text) override;
  DynamicIcon2D* CreateMiniWheelLabel(const char16_t* text) override;

  bool QueryMouseRaySceneIntersection(int x, int y, const Vector3&, const Vector3&,
                                      Vector3& hit) override;
  bool QueryScreenRectRaySceneIntersection(int x0, int y0, int x1, int y1, Vector3& hit) override;
  bool SetMousePosition(int x, int y) override;
  bool ApplyCursorID(Orbitor::CursorID cursor) override;
  Orbitor::CursorID GetAppliedCursorID() const { return m_appliedCursor; }
  bool ShowMenu(Orbitor::MenuID menu) override;
  Orbitor::MenuID TakeMenuID() { return std::exchange(m_menu, Orbitor::MenuID::None); }

  // The viewer has no user coordinate systems, and picks only at places of the window.
  DynamicIcon2D* CreateUCSMenuLabel(const char16_t*, const char16_t*, bool, int) override {
    return nullptr;
  }
  bool ShowUCSMenu(int, int) override { return false; }
  bool QueryRaySceneIntersection(const Vector3&, const Vector3&, Vector3&) override {
    return false;
  }

 protected:
  AutoPtr<TextureInstance> CreateTextureInstance(Orbitor::TextureID texture) override;

 private:
  DynamicIcon2D* CreateIconOf(const krText::Image& image);
  DynamicIcon2D* CreateIconOf(int width, int height, const std::vector<unsigned char>& blueFirst);

  OrbitorInterface* const m_adapter;
  std::map<Orbitor::StringID, std::u16string> m_texts;
  Orbitor::MenuID m_menu{185};  // no menu either; it tells that none has been asked for or taken
  Orbitor::CursorID m_appliedCursor = Orbitor::CursorID::Arrow;
};

}  // namespace krViewing
