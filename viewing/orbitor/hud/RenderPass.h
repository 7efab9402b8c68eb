#pragma once

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/hud/Renderer.h"

namespace Orbitor {

// A drawing pass that ends with its scope:  if (const RenderPass pass{renderer, orbitor}) ...
class RenderPass {
 public:
  RenderPass(Renderer& renderer, const Box2& viewport, const CameraParameters& camera,
             Renderer::RenderMode mode)
      : m_renderer(renderer), m_begun(renderer.BeginRender(viewport, camera, mode)) {}
  // The overlay over the whole viewport.
  RenderPass(Renderer& renderer, const CameraOperations& orbitor)
      : RenderPass(renderer, ViewportBox(orbitor.GetApplicationParameters()),
                   orbitor.GetCameraParameters(), Renderer::RenderMode::Overlay) {}
  RenderPass(const RenderPass&) = delete;
  ~RenderPass() {
    if (m_begun) m_renderer.EndRender();
  }

  explicit operator bool() const { return m_begun; }

  // The box of the viewport, with its lower left corner at `origin`.
  static Box2 ViewportBox(const ApplicationParameters& parameters, const Vector2& origin = {}) {
    const Vector2 half = parameters.GetViewportSize() * 0.5;
    return {origin + half, half};
  }

 private:
  Renderer& m_renderer;
  bool m_begun;
};

}  // namespace Orbitor
