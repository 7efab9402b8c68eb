#pragma once

#include <map>
#include <optional>
#include <vector>

#include "QVR/Devices.h"
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {

// Draws the widgets into the targets of a device. A derived class tells where pictures and texts
// come from. Textures lie in memory until they are drawn, so widgets may be made before there is a
// device, and outlast it. For the thread that draws.
class QVRRenderer : public Renderer {
 public:
  using AVirtualDevice = QVR::Devices::AVirtualDevice;
  using TextureInstance = QVR::Devices::TextureInstance;

  // `premultiplied` tells that the colours of the textures are multiplied by their alpha.
  QVRRenderer(AVirtualDevice* device, bool premultiplied);

  // Borrowed, or null: then nothing is drawn, and nothing of the former device is held.
  void SetDevice(AVirtualDevice* device);
  // The camera of RenderMode::SceneCamera; borrowed, or null.
  virtual void SetView(QVR::Devices::IRenderCamera* view) { m_view = view; }

  bool Create() override { return true; }
  bool Destroy() override;  // drops all textures; tells whether there is a device
  // A picture that has failed is not tried again until it is unloaded.
  bool LoadTexture(TextureID texture) override;
  void UnloadTexture(TextureID texture) override { m_textures.erase(texture); }

  // False within a pass, and for a viewport below 2 pixels or larger than the target. It may
  // overhang the target's edge. In the overlay what comes later lies on top, whatever its depth.
  bool BeginRender(const Box2& viewport, const CameraParameters& camera, RenderMode mode) override;
  bool EndRender() override;
  // Of wire quads only those are outlined that don't face away.
  bool RenderGeometry(unsigned vertexCount, const float* positions, const float* texCoords,
                      const MaterialParams* material) override;
  bool RenderIcon3D(ResourceIcon3D* icon) override;
  bool RenderDynamicIcon2D(DynamicIcon2D* icon) override;
  bool RenderResourceIcon2D(ResourceIcon2D* icon) override;

  // Null for a texture without a picture. The caller gives it back through DestroyDynamicIcon.
  DynamicIcon2D* CreateDynamicIcon(TextureInstance* texture, bool rowsFlipped);
  bool DestroyDynamicIcon(DynamicIcon2D*& icon) override;

 protected:
  template <class T>
  using AutoPtr = QVR::Objects::AutoPtr<T>;

  virtual AutoPtr<TextureInstance> CreateTextureInstance(TextureID texture) = 0;  // or null
  AVirtualDevice* GetDevice() const { return m_device; }
  bool IsDrawing() const { return m_pass.has_value(); }

 private:
  using Area = QVR::vec4<float>;  // left, top, right and bottom, in pixels of the target

  // What is made on the device.
  struct Equipment {
    explicit Equipment(AVirtualDevice& device);

    AutoPtr<QVR::Devices::ADrawContext> context;
    AutoPtr<QVR::Objects::SharedMatrix> world, view, projection;
    AutoPtr<QVR::Devices::SolidEffectInstance> plain, textured;
    AutoPtr<QVR::Devices::SimpleMesh> sphere, rings;
  };
  struct Pass {
    RenderMode mode;
    Vector3 eye;
    Area areaBefore;  // of the draw manager
    bool areaWasSet;
  };

  void SetPassCamera(const CameraParameters& camera, const Vector2& offset);
  void ClearDepth(const Area& area);
  TextureInstance* FindTexture(TextureID texture) const;
  // Also sets the device's states for it.
  QVR::Devices::EffectInstance* PrepareEffect(const MaterialParams& material,
                                              TextureInstance* texture);
  void ApplyStates(RenderState state, bool transparent, bool textured);
  bool DrawPrimitives(unsigned vertexCount, const float* positions, const float* texCoords,
                      const MaterialParams& material, TextureInstance* texture);
  bool DrawIcon(Icon2D& icon, TextureInstance* texture, bool rowsFlipped);

  AVirtualDevice* m_device = nullptr;
  const bool m_premultiplied;
  QVR::Devices::IRenderCamera* m_view = nullptr;
  std::optional<Equipment> m_equipment;  // while there is a device
  std::optional<Pass> m_pass;
  std::vector<unsigned> m_indices;  // kept between draws for its memory

  std::map<TextureID, AutoPtr<TextureInstance>> m_textures;
  std::map<int, AutoPtr<TextureInstance>> m_dynamicTextures;
  int m_nextDynamicId = 1;
};

}  // namespace Orbitor
