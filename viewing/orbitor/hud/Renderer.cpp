/*
 * Keeps the books that hosts share: users of textures and texts, the nearest picked quad and the
 * cursor. Counting in or out only changes numbers, and ApplyTextureUsage then does the loading and
 * freeing. Picking runs from BeginSelection, which sets the ray and clears the result, through the
 * quads to GetSelection. Cursor requests go straight to the host or wait for the end of a batch.
 */
#include "viewing/orbitor/hud/Renderer.h"

#include <optional>
#include <utility>

#include "viewing/orbitor/camera/frames.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

// The Moeller-Trumbore test, from both sides and with the edges. Gives the ray parameter.
std::optional<double> hitTriangle(const Vector3& origin, const Vector3& direction, const Vector3& a,
                                  const Vector3& b, const Vector3& c) {
  const Vector3 edge1 = b - a, edge2 = c - a, p = direction.Cross(edge2);
  // Near zero when the ray runs parallel to the triangle or the triangle has no area. It must be
  // ruled out before the divisions.
  const double determinant = edge1.Dot(p);
  if (std::abs(determinant) < kEpsilon) return std::nullopt;
  const Vector3 s = origin - a, q = s.Cross(edge1);
  const double t = edge2.Dot(q) / determinant;
  const double u = s.Dot(p) / determinant, v = direction.Dot(q) / determinant;
  // Drops hits behind the origin; u and v are the shares along the two edges from a.
  if (t > 0 && u >= 0 && v >= 0 && u + v <= 1) return t;
  return std::nullopt;
}

}  // namespace

void Renderer::IncrementTextureUsage(TextureID texture) {
  if (texture != TextureID::None) ++m_textures[texture].users;
}

void Renderer::DecrementTextureUsage(TextureID texture) {
  const auto found = m_textures.find(texture);
  // Stopping at zero keeps a surplus release from cancelling a later user.
  if (found != m_textures.end() && found->second.users > 0) --found->second.users;
}

void Renderer::WantTexture(TextureID texture, bool want) {
  want ? IncrementTextureUsage(texture) : DecrementTextureUsage(texture);
}

void Renderer::ApplyTextureUsage() {
  // Unloading goes before loading, so that old and new textures needn't be held together.
  for (auto& [texture, use] : m_textures)
    if (use.users == 0 && std::exchange(use.loaded, false)) UnloadTexture(texture);
  for (auto& [id, use] : m_texts)
    if (use.users == 0 && use.icon) {
      DestroyDynamicIcon(use.icon);
      use.icon = nullptr;
    }
  // A failed load leaves the flag false and is tried again at the next call.
  for (auto& [texture, use] : m_textures)
    if (use.users > 0 && !use.loaded) use.loaded = LoadTexture(texture);
}

DynamicIcon2D* Renderer::CreateIconFor(int id) {
  // Both ends are included. Ids between the ranges, such as 43 to 46, have no icon.
  const auto within = [id](int first, int last) { return first <= id && id <= last; };
  if (within(0, 27)) return CreateTooltipByID(id);
  if (within(28, 38) || within(99, 100)) return CreateMessageHUDByID(id);
  if (within(39, 42)) return CreatePivotLabelByID(id);
  if (within(47, 57)) return CreateTooltipHUDByID(id);
  if (within(58, 66)) return CreateMiniWheelLabelByID(id);
  return nullptr;
}

DynamicIcon2D* Renderer::GetStringTexture(StringID id) {
  TextUse& use = m_texts[id];
  if (!use.icon) use.icon = CreateIconFor(int(id));
  // Counted only with an icon, so a failed creation leaves no user behind and is tried again next
  // time.
  if (use.icon) ++use.users;
  return use.icon;
}

DynamicIcon2D* Renderer::ReleaseStringTexture(StringID id) {
  const auto found = m_texts.find(id);
  if (found != m_texts.end() && found->second.users > 0) --found->second.users;
  return nullptr;
}

DynamicIcon2D* Renderer::WantStringTexture(StringID id, bool want) {
  return want ? GetStringTexture(id) : ReleaseStringTexture(id);
}

bool Renderer::BeginSelection(const Vector2& mouse, const Box2& viewport,
                              const CameraParameters& camera, RenderMode mode) {
  m_selectionDistance = std::numeric_limits<double>::max();
  m_selection = -1;
  if (mode == RenderMode::Overlay) {
    // Starting at -1 and running along z, the ray meets a quad at z = 0 with parameter 1; a
    // smaller z is nearer.
    m_rayOrigin = {mouse.x, mouse.y, -1};
    m_rayDirection = {0, 0, 1};
    return true;
  }
  if (mode != RenderMode::OwnCamera) return false;
  Vector2 local;
  viewport.GetLocalCoords(mouse, local);
  m_rayOrigin = camera.position;
  // In a box centred on 50 with half size 50, mouse x 65 gives local x 0.3, which the tangent
  // scales to the view at depth 1. Normalizing makes the hit parameter a distance.
  m_rayDirection = ViewFrame(camera)
                       .ToWorld({local.x * tanDegrees(camera.GetHorizontalFOV()),
                                 local.y * tanDegrees(camera.GetVerticalFOV()), 1})
                       .Normalized();
  return true;
}

bool Renderer::RenderSelectionGeometry(unsigned vertexCount, const float* positions, int id) {
  // Each quad takes 12 floats and is tested as two triangles sharing the edge p0 to p2. Left-over
  // vertices are ignored, and null positions test nothing.
  for (unsigned quad = 0; positions && quad < vertexCount / 4; ++quad, positions += 12) {
    const Vector3 p0(positions), p1(positions + 3), p2(positions + 6), p3(positions + 9);
    std::optional<double> hit = hitTriangle(m_rayOrigin, m_rayDirection, p0, p1, p2);
    if (!hit) hit = hitTriangle(m_rayOrigin, m_rayDirection, p2, p3, p0);
    if (hit && *hit < m_selectionDistance) {
      m_selectionDistance = *hit;
      m_selection = id;
    }
  }
  return true;
}

bool Renderer::SetCursorID(CursorID cursor) {
  (m_queueing ? m_queuedCursor : m_cursor) = cursor;
  return !m_queueing && ApplyCursorID(cursor);
}

void Renderer::QueueSetCursorID(bool queue) {
  // Calls don't nest: a second true keeps the batch as it is, and the first false ends it.
  if (std::exchange(m_queueing, queue) == queue) return;
  if (queue)
    m_queuedCursor = CursorID::NoRequest;
  else if (m_queuedCursor != m_cursor)
    ApplyCursorID(m_cursor = m_queuedCursor);
}

}  // namespace Orbitor
