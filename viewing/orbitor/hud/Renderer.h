#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <string>

#include "viewing/orbitor/common/ids.h"
#include "viewing/orbitor/values/Box2.h"
#include "viewing/orbitor/values/CameraParameters.h"

namespace Orbitor {

class DynamicIcon2D;
class PixelIcon2D;
class ResourceIcon2D;
class ResourceIcon3D;

// All that tools and widgets use of the graphics and the window system: drawing, picking, texts,
// the cursor, menus. The host derives from it; this class counts who wants which texture and text,
// picks among widget geometry and batches cursor changes. Screen positions are viewport pixels with
// y running up. Used on one thread only.
class Renderer {
 public:
  enum class RenderMode : int {
    Overlay = 0,      // in pixels
    OwnCamera = 1,    // in 3D with the caller's camera
    SceneCamera = 2,  // in the scene
  };

  // Counter-clockwise faces are culled in all but the last.
  enum class RenderState : int {
    Solid = 0,
    Wire = 1,
    SolidOnTop = 2,  // the depth test always passes
    WireOnTop = 3,
    SolidNoDepthWrite = 4,
    SolidNoDepth = 5,
    TwoSidedOnTop = 6,
  };

  struct MaterialParams {
    float red = 1, green = 1, blue = 1, alpha = 1;
    TextureID texture = TextureID::None;
    RenderState renderState = RenderState::Solid;
    float visibilityFactor = 1;  // callers draw nothing at 0 or less
  };

  // Text icons that are still held are not destroyed here.
  virtual ~Renderer() = default;

  virtual bool Create() = 0;
  virtual bool Destroy() = 0;

  // Frees the textures and texts that nobody wants, then loads the wanted textures that are
  // missing.
  virtual void ApplyTextureUsage();
  virtual bool LoadTexture(TextureID texture) = 0;
  virtual void UnloadTexture(TextureID texture) = 0;

  // After false nothing is drawn and EndRender is not called; RenderPass sees to that.
  virtual bool BeginRender(const Box2& viewport, const CameraParameters& camera,
                           RenderMode mode) = 0;
  virtual bool EndRender() = 0;
  // A line of 2 vertices, or any number of quads. x, y, z for each vertex; u, v or null.
  virtual bool RenderGeometry(unsigned vertexCount, const float* positions, const float* texCoords,
                              const MaterialParams* material) = 0;

  // Picks among the quads that follow; not in mode SceneCamera.
  virtual bool BeginSelection(const Vector2& mouse, const Box2& viewport,
                              const CameraParameters& camera, RenderMode mode);
  virtual bool EndSelection() { return true; }
  virtual bool RenderSelectionGeometry(unsigned vertexCount, const float* positions, int id);
  // The id of the nearest hit, the first of equally near ones, or -1.
  virtual int GetSelection() const { return m_selection; }

  // An opacity above 1 draws a 2D icon several times.
  virtual bool RenderIcon3D(ResourceIcon3D* icon) = 0;
  virtual bool RenderDynamicIcon2D(DynamicIcon2D* icon) = 0;
  virtual bool RenderResourceIcon2D(ResourceIcon2D* icon) = 0;

  virtual std::u16string GetString(StringID id) = 0;
  // Null when the picture can't be read.
  virtual std::unique_ptr<PixelIcon2D> CreatePixelIcon(TextureID texture) = 0;
  // The caller gives these back through DestroyDynamicIcon. Each may be null.
  virtual DynamicIcon2D* CreateThumbnail(int width, int height, const CameraParameters& camera) = 0;
  virtual DynamicIcon2D* CreateTextIcon(const char16_t* text, float fontSize, int width,
                                        int height) = 0;
  virtual DynamicIcon2D* CreateTooltip(const char16_t* text) = 0;
  virtual DynamicIcon2D* CreateTooltipHUD(const char16_t* text) = 0;
  virtual DynamicIcon2D* CreateMessageHUD(const char16_t* text) = 0;
  virtual DynamicIcon2D* CreatePivotLabel(const char16_t* text) = 0;
  virtual DynamicIcon2D* CreateMiniWheelLabel(const char16_t* text) = 0;
  virtual DynamicIcon2D* CreateUCSMenuLabel(const char16_t* text, const char16_t* text2,
                                            bool highlighted, int height) = 0;
  // Sets the pointer to null. False for an icon that this renderer didn't make.
  virtual bool DestroyDynamicIcon(DynamicIcon2D*& icon) = 0;

  // The nearest point of the scene.
  virtual bool QueryRaySceneIntersection(const Vector3& origin, const Vector3& direction,
                                         Vector3& hit) = 0;
  virtual bool QueryMouseRaySceneIntersection(int /*x*/, int /*y*/, const Vector3& origin,
                                              const Vector3& direction, Vector3& hit) {
    return QueryRaySceneIntersection(origin, direction, hit);
  }
  virtual bool QueryScreenRectRaySceneIntersection(int /*x0*/, int /*y0*/, int /*x1*/, int /*y1*/,
                                                   Vector3& /*hit*/) {
    return false;
  }
  // The face under the pointer, for a host that can tell.
  virtual bool BeginMouseoverComponent(bool /*highlight*/) { return false; }
  virtual bool GetMouseoverComponent(const Vector2& /*mouse*/, Vector3& /*point*/,
                                     Vector3& /*normal*/) {
    return false;
  }
  virtual bool EndMouseoverComponent() { return false; }

  // False while it is only queued.
  virtual bool SetCursorID(CursorID cursor);
  virtual bool SetMousePosition(int x, int y) = 0;
  virtual bool ShowMenu(MenuID menu) = 0;
  // Here y runs down.
  virtual bool ShowUCSMenu(int x, int y) = 0;
  virtual bool ProjectToScreen(const Vector3& /*point*/, Vector2& /*screen*/) { return false; }
  virtual bool ApplyCursorID(CursorID cursor) = 0;

  // Count a user in or out; it takes effect at the next ApplyTextureUsage.
  void IncrementTextureUsage(TextureID texture);
  void DecrementTextureUsage(TextureID texture);
  void WantTexture(TextureID texture, bool want);

  // The icon of a text, shared by all who hold it; null for a text that has no icon.
  DynamicIcon2D* GetStringTexture(StringID id);
  // Always null, for the caller's pointer. The icon lives until the next ApplyTextureUsage.
  DynamicIcon2D* ReleaseStringTexture(StringID id);
  DynamicIcon2D* WantStringTexture(StringID id, bool want);

  // While queueing only the last request counts. Without one the host gets NoRequest at the end.
  void QueueSetCursorID(bool queue);
  CursorID GetCursorID() const { return m_cursor; }

  DynamicIcon2D* CreateTooltipByID(int id) { return CreateTooltip(Text(id).c_str()); }
  DynamicIcon2D* CreateTooltipHUDByID(int id) { return CreateTooltipHUD(Text(id).c_str()); }
  DynamicIcon2D* CreateMessageHUDByID(int id) { return CreateMessageHUD(Text(id).c_str()); }
  DynamicIcon2D* CreatePivotLabelByID(int id) { return CreatePivotLabel(Text(id).c_str()); }
  DynamicIcon2D* CreateMiniWheelLabelByID(int id) { return CreateMiniWheelLabel(Text(id).c_str()); }

 private:
  struct TextureUse {
    std::int64_t users = 0;
    bool loaded = false;
  };
  struct TextUse {
    std::int64_t users = 0;
    DynamicIcon2D* icon = nullptr;
  };

  std::u16string Text(int id) { return GetString(StringID{id}); }
  DynamicIcon2D* CreateIconFor(int id);

  std::map<TextureID, TextureUse> m_textures;
  std::map<StringID, TextUse> m_texts;

  Vector3 m_rayOrigin, m_rayDirection;
  double m_selectionDistance = std::numeric_limits<double>::max();
  int m_selection = -1;

  CursorID m_cursor = CursorID::Arrow, m_queuedCursor = CursorID::NoRequest;
  bool m_queueing = false;
};

}  // namespace Orbitor
