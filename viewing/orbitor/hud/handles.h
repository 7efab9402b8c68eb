#pragma once

#include <memory>

#include "viewing/orbitor/hud/Renderer.h"

// Handles that count one user of a picture or a text in for as long as they live. They can be moved
// but not copied; assign `{}` to let go. With a null renderer they hold nothing. The renderer must
// outlive them, and loads and frees at its next ApplyTextureUsage.
namespace Orbitor {

class TextureHandle {
 public:
  TextureHandle() = default;
  TextureHandle(Renderer* renderer, TextureID texture) : m_use(renderer, {texture}) {
    if (renderer) renderer->IncrementTextureUsage(texture);
  }

 private:
  struct Release {
    TextureID texture;
    void operator()(Renderer* renderer) const { renderer->DecrementTextureUsage(texture); }
  };
  std::unique_ptr<Renderer, Release> m_use{nullptr, {}};
};

class TextHandle {
 public:
  TextHandle() = default;
  TextHandle(Renderer* renderer, StringID text)
      : m_icon(renderer ? renderer->GetStringTexture(text) : nullptr, {renderer, text}) {}

  // Shared with all who hold that text; null for a text without an icon.
  DynamicIcon2D* Get() const { return m_icon.get(); }

 private:
  struct Release {
    Renderer* renderer;
    StringID text;
    void operator()(DynamicIcon2D*) const { renderer->ReleaseStringTexture(text); }
  };
  std::unique_ptr<DynamicIcon2D, Release> m_icon{nullptr, {}};
};

}  // namespace Orbitor
