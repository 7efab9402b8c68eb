// The cube's frame, its parts, and which of them lies under a point.
#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/CubeDirections.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/cube/cubeShape.h"
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {
namespace {

constexpr const char* kPartNames[kFirstLetter] = {"Back",
                                                  "Front",
                                                  "Bottom",
                                                  "Top",
                                                  "Right",
                                                  "Left",
                                                  "Back Bottom",
                                                  "Back Top",
                                                  "Front Bottom",
                                                  "Front Top",
                                                  "Right Bottom",
                                                  "Left Bottom",
                                                  "Right Top",
                                                  "Left Top",
                                                  "Back Right",
                                                  "Front Right",
                                                  "Back Left",
                                                  "Front Left",
                                                  "Back Right Bottom",
                                                  "Back Left Bottom",
                                                  "Back Right Top",
                                                  "Back Left Top",
                                                  "Front Right Bottom",
                                                  "Front Left Bottom",
                                                  "Front Right Top",
                                                  "Front Left Top"};
constexpr const char* kOverlayPartNames[] = {
    "Rotate Counter-Clockwise", "Rotate Clockwise", "Home", "", "", ""};

// Where the observers' numbers for these begin.
constexpr int kObservedArrows = 26, kObservedButtons = 32, kObservedLetters = 37,
              kObservedRing = 41;

// The frame of these directions, with the up made square to the front.
WorldFrame squareFrame(const Vector3& front, const Vector3& up) {
  return {front, WorldFrame(front, up).side.Cross(front.Normalized())};
}

bool isAlong(const Vector3& a, const Vector3& b) { return 1 - std::abs(a.Dot(b)) <= kEpsilon; }

// One pass of picking among the ids from `first` to before `end`.
template <class AddPart>
int pickAmong(Renderer& renderer, const Vector2& point, const Box2& viewport,
              const CameraParameters& camera, Renderer::RenderMode mode, int first, int end,
              AddPart addPart) {
  if (!renderer.BeginSelection(point, viewport, camera, mode)) return -1;
  Quads quads;
  for (int id = first; id < end; ++id) {
    addPart(quads, id);
    quads.Pick(renderer, id);
  }
  renderer.EndSelection();
  return renderer.GetSelection();
}

void addSquare(Quads& quads, const Vector2& center, const Vector2& half) {
  const auto corner = [&](int x, int y) {
    return Vector3(center.x + x * half.x, center.y + y * half.y, 0);
  };
  quads.Add({corner(-1, -1), corner(-1, 1), corner(1, 1), corner(1, -1)},
            {{{0, 1}, {0, 0}, {1, 0}, {1, 1}}});
}

}  // namespace

Vector3 Gyrobox::ChangeBasis(const Vector3& front, const Vector3& up, const Vector3& v) {
  const WorldFrame frame = squareFrame(front, up);
  return {v.Dot(frame.front), v.Dot(frame.up), v.Dot(frame.side)};
}

Vector3 Gyrobox::ChangeInverseBasis(const Vector3& front, const Vector3& up, const Vector3& v) {
  const WorldFrame frame = squareFrame(front, up);
  return frame.front * v.x + frame.up * v.y + frame.side * v.z;
}

Vector3 Gyrobox::ChangeBasisWorldToStandard(const Vector3& v) const {
  if (!m_orbitor) return v;
  const ApplicationParameters& scene = m_orbitor->GetApplicationParameters();
  return ChangeBasis(scene.WorldFrontDirection, scene.WorldUpDirection, v);
}

Vector3 Gyrobox::ChangeBasisStandardToWorld(const Vector3& v) const {
  if (!m_orbitor) return v;
  const ApplicationParameters& scene = m_orbitor->GetApplicationParameters();
  return ChangeInverseBasis(scene.WorldFrontDirection, scene.WorldUpDirection, v);
}

void Gyrobox::ConvertVectorToWorldSpace(Vector3& v) const {
  if (!m_orbitor) return;
  const ApplicationParameters& scene = m_orbitor->GetApplicationParameters();
  v = ChangeBasisWorldToStandard(
      ChangeInverseBasis(scene.AlternateFrontDirection, scene.AlternateUpDirection, v));
}

void Gyrobox::ConvertVectorsToWorldSpace(Vector3& a, Vector3& b, Vector3& c) const {
  for (Vector3* v : {&a, &b, &c}) ConvertVectorToWorldSpace(*v);
}

Vector3 Gyrobox::GetGeometryPartDirection(int part) const {
  return isCubePart(part) ? partDirection(part) : Vector3::Zero;
}

int Gyrobox::GetGeometryPartIndex(const Vector3& direction) const {
  const auto found = std::ranges::find(kCubeDirections, direction);
  return found == kCubeDirections.end() ? -1 : found - kCubeDirections.begin();
}

void Gyrobox::FindClosestPart(const Vector3& view) {
  static const CubeDirections kDirections(WorldFrame({1, 0, 0}, {0, 1, 0}));
  const Vector3& side = kDirections.NearestSide(view, false);
  m_closestPart = GetGeometryPartIndex(side);
  m_closestCosine = -side.Normalized().Dot(view);
}

bool Gyrobox::ViewOnPrincipalAxis() const { return isFace(m_closestPart) && ViewOnPartAxis(); }

bool Gyrobox::ViewOnPartAxis() const {
  return (isFace(m_closestPart) || !m_parameters.facesOnly) && 1 - m_closestCosine <= kEpsilon;
}

bool Gyrobox::IsMouseOnGeometryPart() const {
  return isCubePart(m_hoveredPart) || isLetter(m_hoveredPart);
}

bool Gyrobox::IsMouseOnCompassPart() const { return m_hoveredPart >= kFirstLetter; }

bool Gyrobox::IsMouseOnViewableOverlayPart() const {
  return m_parameters.showOverlayParts && m_overlayPartUnderMouse >= 0;
}

int Gyrobox::GetActiveOverlayPart() const {
  return m_parameters.showOverlayParts ? m_activeOverlayPart : -1;
}

Vector3 Gyrobox::GetActivePartDirection() const {
  return IsMouseOnGeometryPart() ? partDirection(m_hoveredPart) : Vector3::Zero;
}

std::string Gyrobox::GetActivePartName() const {
  if (m_activeOverlayPart >= 0) return kOverlayPartNames[m_activeOverlayPart];
  return isCubePart(m_highlightedPart) ? kPartNames[m_highlightedPart] : "";
}

int Gyrobox::GetGyroboxPartForObserver() const {
  const int part = m_hoveredPart, button = GetActiveOverlayPart();
  if (isLetter(part)) return kObservedLetters + part - kFirstLetter;
  if (IsMouseOnCompassPart()) return kObservedRing;
  if (isFace(part) && m_faceArrowFlags[part]) return kObservedArrows + part;
  if (isCubePart(part)) return part;
  return button >= 0 && button != UCSMenu ? kObservedButtons + button : -1;
}

bool Gyrobox::AreArrowsShown(const Vector3& view) const {
  return (m_mouseInRegion || m_dragActive) &&
         (isAlong(view, {1, 0, 0}) || isAlong(view, {0, 1, 0}) || isAlong(view, {0, 0, 1}));
}

bool Gyrobox::HasArrow(int part, const Vector3& view) const {
  return isFace(part) && AreArrowsShown(view) && !isAlong(view, partDirection(part));
}

void Gyrobox::AddArrow(Quads& quads, int part, const Vector3& view, bool pick) const {
  if (HasArrow(part, view)) addFaceArrow(quads, m_parameters, partDirection(part), view, pick);
}

void Gyrobox::AddCubePart(Quads& quads, int part, const Vector3& view, bool pick) const {
  addPartBox(quads, m_parameters, partDirection(part), pick ? view : Vector3::Zero);
  AddArrow(quads, part, view, pick);
}

// Two quads on the ground, one seen from above and one from below.
void Gyrobox::AddCompassPart(Quads& quads, int part) const {
  constexpr double kLetterHalfSize = 0.05, kSegmentHalfSize = 0.0325;
  constexpr double kThickness = 0.001;  // keeps the two apart in the depth buffer
  const GyroboxParameters& p = m_parameters;
  const double half = isLetter(part) ? kLetterHalfSize : kSegmentHalfSize;
  const double radius =
      (half + cubeRadius(p) + p.compassLetterMargin) * (isLetter(part) ? 1 : p.ringRadiusScale);
  const Matrix3 north = Math::Rotation((p.compassNorthAngle + 90) * kRadiansPerDegree, {0, 1, 0});
  Vector3 center = Math::Rotate(north, partDirection(part)) * radius -
                   Vector3(0, cubeRadius(p) + p.groundOffset, 0);
  Vector3 underside = center - Vector3(0, kThickness, 0);
  Vector3 axis1 = north[0] * half, axis2 = north[2] * half;
  if (m_orbitor && !m_orbitor->GetApplicationParameters().UsePrimaryDirections) {
    ConvertVectorsToWorldSpace(center, axis1, axis2);
    ConvertVectorToWorldSpace(underside);
  }
  const Vector2 texMin(0, (kFirstRingSegment - 1 - part) / 4.0), texMax(1, texMin.y + 0.25);
  quads.Add(center, axis1, axis2, texMin, texMax);
  quads.Add(underside, axis1, -axis2, texMin, texMax);
}

void Gyrobox::AddOverlayPart(Quads& quads, int button, const Vector3& view, bool pick) const {
  constexpr float kLeastActivation = 0.0001f;  // below it the buttons have faded away
  const GyroboxParameters& p = m_parameters;
  if (!m_orbitor || !p.showOverlayParts || m_dragActive) return;
  if (!p.keepOverlayVisible && !m_mouseInRegion && m_activation < kLeastActivation) return;

  const auto at = [&](float x, float y) {
    const Vector2 point = FromCorner({x * p.rotateArrowsSize, y * p.rotateArrowsSize});
    return Vector3(point.x, point.y, 0);
  };
  const auto addButton = [&](const auto& place, const auto& placeWithCompass, float size) {
    addSquare(quads, FromCorner(p.showCompass ? placeWithCompass : place),
              Vector2(m_cubeSize * size / 2));
  };
  // The two turning arrows share a square in the corner, each with a triangle of it.
  if (button == RotateCounterClockwise && AreArrowsShown(view))
    quads.Add({at(0, 0), at(0.5, 0.5), at(1, 0), at(0, 0)}, {{{1, 0}, {0.5, 0.5}, {0, 0}, {1, 0}}});
  if (button == RotateClockwise && AreArrowsShown(view))
    quads.Add({at(0, 0), at(0, 1), at(0.5, 0.5), at(0, 0)}, {{{1, 0}, {1, 1}, {0.5, 0.5}, {1, 0}}});
  if (button == Home && p.showHome && !IsLocked())
    addButton(p.homePosition, p.homePositionWithCompass, p.homeSize);
  if (button == Home && p.showHome && IsLocked())
    addButton(p.homePositionLocked, p.homePositionLockedWithCompass, p.homeSize);
  if (button == LockToSelection && IsLocked())
    addButton(p.homePosition, p.homePositionWithCompass, p.lockSize);
  if (button == ContextMenu)
    addButton(p.menuPosition, p.menuPositionWithCompass, pick ? 2 * p.menuSize : p.menuSize);
}

bool Gyrobox::IsPointInBounds(int x, int y) {
  if (!m_orbitor) return false;
  const auto [view, up] = QueryDirections();
  return GetSelectionGeometry(view, up, Vector2(x, y)) >= 0 ||
         GetSelectionOverlay(view, up, Vector2(x, y)) >= 0;
}

int Gyrobox::GetSelectionGeometry(const Vector3& view, const Vector3& up, const Vector2& point) {
  if (!m_renderer) return -1;
  Box2 viewport;
  CameraParameters camera;
  GetPerspectiveCamera(viewport, camera, view, up);
  const auto pick = [&](int first, int end, auto addPart) {
    return pickAmong(*m_renderer, point, viewport, camera, Renderer::RenderMode::OwnCamera, first,
                     end, addPart);
  };
  const auto pickCompass = [&](int first, int end) {
    if (!m_parameters.showCompass || IsMouseOnOverlayPart()) return -1;
    return pick(first, end, [&](Quads& quads, int part) { AddCompassPart(quads, part); });
  };

  // The arrows come first, and alone: with their faces, a ray through an edge would hit the face
  // behind it from within.
  for (int face = 0; face < kFirstEdge; ++face) m_faceArrowFlags[face] = HasArrow(face, view);
  int hit = pick(0, kFirstEdge, [&](Quads& quads, int face) { AddArrow(quads, face, view, true); });
  if (hit >= 0) return hit;

  // From below, the letters stand before the cube.
  const bool lookingUp =
      m_orbitor && m_orbitor->GetCameraParameters().ToTarget().Dot(
                       m_orbitor->GetApplicationParameters().AlternateUpDirection) > 0;
  if (lookingUp && (hit = pickCompass(kFirstLetter, kFirstRingSegment)) >= 0) return hit;
  hit =
      pick(0, kFirstLetter, [&](Quads& quads, int part) { AddCubePart(quads, part, view, true); });
  if (m_parameters.facesOnly ? isFace(hit) : hit >= 0) return hit;
  if (!lookingUp && (hit = pickCompass(kFirstLetter, kFirstRingSegment)) >= 0) return hit;
  return pickCompass(kFirstRingSegment, kPartCount);
}

int Gyrobox::GetSelectionOverlay(const Vector3& view, const Vector3& up, const Vector2& point) {
  if (!m_renderer) return -1;
  Box2 viewport;
  CameraParameters camera;
  GetOverlayCamera(viewport, camera, view, up);
  const auto addButton = [&](Quads& quads, int button) {
    if (button != UCSMenu) return AddOverlayPart(quads, button, view, true);
    if (!m_parameters.showUCSMenu || !m_ucsLabel) return;
    const Box2 label = GetUCSMenuBounds(*m_ucsLabel);
    addSquare(quads, label.center, label.halfSize);
  };
  return pickAmong(*m_renderer, point, viewport, camera, Renderer::RenderMode::Overlay, 0,
                   UCSMenu + 1, addButton);
}

}  // namespace Orbitor
