// The cube is drawn in 3D with a camera of its own, one call for each material; then come its flat
// buttons.
#include <algorithm>

#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/cube/cubeShape.h"
#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {
namespace {

using enum Renderer::RenderState;
using Color = GyroboxParameters::Color;

constexpr TextureID kFaceMap{0}, kFaceText{1}, kEdges{2}, kShadow{3}, kRing{4}, kLitRing{5},
    kLetters{6};
// The lit picture of a button follows the plain one; the arrows have one for each.
constexpr int kHomeButton = 7, kLockButton = 9, kMenuButton = 11, kRotateArrows = 13;
constexpr Color kBlack{0, 0, 0}, kWhite{1, 1, 1};

Renderer::MaterialParams material(const Color& color, float opacity, TextureID texture,
                                  Renderer::RenderState state, float visibility = 1) {
  return {color[0], color[1], color[2], opacity, texture, state, visibility};
}

float visibilityAt(int cubeSize) { return cubeSize * 0.01f; }

}  // namespace

void Gyrobox::Draw() {
  if (!m_orbitor) return;
  Update(false);
  if (!m_renderer || !m_parameters.enabled) return;
  const Directions directions = QueryDirections();
  DrawGeometry(directions);
  DrawOverlay(directions);
}

void Gyrobox::DrawGeometry(const Directions& directions) {
  const GyroboxParameters& p = m_parameters;
  Box2 viewport;
  CameraParameters camera;
  GetPerspectiveCamera(viewport, camera, directions.view, directions.up);
  const RenderPass pass{*m_renderer, viewport, camera, Renderer::RenderMode::OwnCamera};
  if (!pass) return;

  const bool hovering = p.highlightHoveredPart && !m_dragActive && !p.displayOnly;
  const int hovered = hovering && isCubePart(m_highlightedPart) ? m_highlightedPart : -1;
  const int closest = p.highlightClosestPart && m_closestPart != hovered ? m_closestPart : -1;
  DrawParts(directions.view, hovered, closest);
  DrawGround();
  if (p.showCompass) DrawCompassLetters();
  DrawOutlines(directions.view, hovered, closest);
  if (!p.showFaceText || m_cubeSize == p.tinySize) return;
  Quads quads;
  for (int part = 0; part < kFirstLetter; ++part) AddCubePart(quads, part, directions.view, false);
  quads.Draw(*m_renderer, material(p.faceTextColor, p.faceTextOpacity * m_opacity, kFaceText,
                                   SolidOnTop, visibilityAt(m_cubeSize)));
}

void Gyrobox::DrawParts(const Vector3& view, int hovered, int closest) {
  const GyroboxParameters& p = m_parameters;
  Quads quads;
  const auto drawIn = [&](const Color& color) {
    quads.Draw(*m_renderer, material(color, m_opacity, kFaceMap, Solid, visibilityAt(m_cubeSize)));
  };
  for (int part = 0; part < kFirstLetter; ++part)
    if (part != hovered && part != closest) AddCubePart(quads, part, view, false);
  drawIn(p.cubeColor);

  if (hovered >= 0) AddCubePart(quads, hovered, view, false);
  drawIn(p.hoverColor);

  if (closest >= 0) AddCubePart(quads, closest, view, false);
  const float tint = std::clamp(m_activation * m_opacity, 0.5f, 1.0f);
  Color tinted;
  for (int i = 0; i < 3; ++i) tinted[i] = std::lerp(p.cubeColor[i], p.closestColor[i], tint);
  drawIn(tinted);
}

// The shadow and the ring of the compass.
void Gyrobox::DrawGround() {
  constexpr double kRingDrop = 0.0005;  // between the two sides of the letters
  const GyroboxParameters& p = m_parameters;
  const double ground = -(cubeRadius(p) + p.groundOffset), shadow = cubeRadius(p) + p.shadowMargin;
  Quads quads;
  quads.Add({0, ground, 0}, {shadow, 0, 0}, {0, 0, shadow});
  quads.Draw(*m_renderer,
             material(kBlack, p.shadowOpacity * m_opacity, kShadow, SolidNoDepthWrite));
  if (!p.showCompass) return;

  const double ring = cubeRadius(p) + p.compassRingMargin;
  Vector3 center(0, ground - kRingDrop, 0), axis1(ring, 0, 0), axis2(0, 0, ring);
  if (!m_orbitor->GetApplicationParameters().UsePrimaryDirections)
    ConvertVectorsToWorldSpace(center, axis1, axis2);
  quads.Add(center, axis1, axis2);
  quads.Add(center, -axis1, axis2);  // for the view from below
  const bool lit = IsMouseOnCompassPart() && !IsMouseOnPart();
  quads.Draw(*m_renderer,
             material(kWhite, p.compassOpacity * m_opacity, lit ? kLitRing : kRing, Solid));
}

void Gyrobox::DrawCompassLetters() {
  const GyroboxParameters& p = m_parameters;
  const int lit = isLetter(m_highlightedPart) && !p.displayOnly ? m_highlightedPart : -1;
  Quads quads;
  for (int letter = kFirstLetter; letter < kFirstRingSegment; ++letter)
    if (letter != lit) AddCompassPart(quads, letter);
  quads.Draw(*m_renderer, material(p.compassColor, m_opacity, kLetters, Solid));
  if (lit >= 0) AddCompassPart(quads, lit);
  quads.Draw(*m_renderer, material(p.compassHoverColor, m_opacity, kLetters, Solid));
}

void Gyrobox::DrawOutlines(const Vector3& view, int hovered, int closest) {
  const GyroboxParameters& p = m_parameters;
  // Plain lines show that the view lies exactly along a part.
  const TextureID texture = ViewOnPartAxis() ? TextureID::None : kEdges;
  const float visibility = visibilityAt(m_cubeSize);
  Quads quads;
  addOutlineBox(quads, p);
  quads.Draw(*m_renderer, material(p.edgeColor, m_opacity, texture, WireOnTop, visibility));
  for (int face = 0; face < kFirstEdge; ++face)
    if (face != hovered && face != closest) AddArrow(quads, face, view, false);
  quads.Draw(*m_renderer, material(p.edgeColor, m_opacity, texture, WireOnTop));
  if (hovered >= 0) AddCubePart(quads, hovered, view, false);
  quads.Draw(*m_renderer,
             material(p.hoverOutlineColor, m_opacity, TextureID::None, WireOnTop, visibility));
}

void Gyrobox::DrawOverlay(const Directions& directions) {
  Box2 viewport;
  CameraParameters camera;
  GetOverlayCamera(viewport, camera, directions.view, directions.up);
  const RenderPass pass{*m_renderer, viewport, camera, Renderer::RenderMode::Overlay};
  if (!pass) return;

  Quads quads;
  const auto drawButton = [&](int button, int texture, float opacity) {
    AddOverlayPart(quads, button, directions.view, false);
    quads.Draw(*m_renderer, material(kWhite, opacity, TextureID{texture}, TwoSidedOnTop));
  };
  const int active = m_activeOverlayPart;
  const float opacity = (m_parameters.keepOverlayVisible ? 1 : m_activation) * m_opacity;
  drawButton(Home, kHomeButton + (active == Home), opacity);
  drawButton(LockToSelection, kLockButton + (active == LockToSelection), opacity);
  drawButton(ContextMenu, kMenuButton + (active == ContextMenu),
             active == ContextMenu ? 1 : opacity);
  const int arrows = kRotateArrows + (active == RotateCounterClockwise ? 1
                                      : active == RotateClockwise      ? 2
                                                                       : 0);
  drawButton(RotateCounterClockwise, arrows, opacity);
  drawButton(RotateClockwise, arrows, opacity);

  DynamicIcon2D* label = active == UCSMenu ? m_ucsLabelHighlighted : m_ucsLabel;
  if (!m_parameters.showUCSMenu || !label) return;
  label->SetBounds(GetUCSMenuBounds(*label));
  label->SetOpacity(m_opacity);
  m_renderer->RenderDynamicIcon2D(label);
}

}  // namespace Orbitor
