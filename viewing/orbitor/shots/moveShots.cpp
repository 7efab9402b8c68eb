#include "viewing/orbitor/shots/moveShots.h"

#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/frames.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

// Lets an orthographic view grow and shrink as a perspective one would.
void letWindowFollowDistance(CameraParameters& camera, const CameraParameters& start) {
  scaleWindow(camera, start, camera.ToTarget().Length() / start.ToTarget().Length());
}

}  // namespace

bool TrackShot::WriteFrame(double progress, CameraParameters& camera) {
  const ViewFrame frame(m_start);
  const std::array directions{frame.right, -frame.right, frame.forward, -frame.forward};
  if (!IsValid(m_parameters.anchor) || unsigned(m_parameters.direction) >= directions.size())
    return false;
  const Vector3 move = directions[m_parameters.direction] *
                       ((progress - ProgressAt(m_parameters.anchor)) * m_parameters.distance);
  camera = m_start;
  camera.position += move;
  if (!m_parameters.keepTarget) camera.target += move;
  return true;
}

bool ZoomShot::WriteFrame(double progress, CameraParameters& camera) {
  const TargetCamPos anchor = m_parameters.anchor;
  if (!IsValid(anchor) || unsigned(m_parameters.direction) > ZoomShotParameters::Out) return false;
  const double amount =
      m_parameters.direction == ZoomShotParameters::In ? m_parameters.amount : -m_parameters.amount;
  // Shares of the way to the pivot, short of which an orthographic view stops with a window left.
  double first = -amount * ProgressAt(anchor), last = first + amount;
  if (const double farthest = std::max(first, last); m_start.IsOrthographic() && farthest >= 1) {
    first *= (1 - kEpsilon) / farthest;
    last *= (1 - kEpsilon) / farthest;
  }
  const Vector3 forward = m_start.ToTarget().Normalized();
  camera = m_start;
  camera.position += m_start.ToPivot() * Math::LinearInterp(progress, first, last);
  camera.target = camera.position + forward * std::abs(camera.ToPivot().Dot(forward));
  scaleWindow(camera, m_start, camera.ToPivot().Length() / m_start.ToPivot().Length());
  return true;
}

bool CraneShot::WriteFrame(double progress, CameraParameters& camera) {
  if (!IsValid(m_parameters.anchor) || unsigned(m_parameters.direction) > CraneShotParameters::Up)
    return false;
  const ViewFrame frame(m_start);
  const double height = std::abs(m_parameters.height);
  // The arc is measured from its upper end. With an anchor in the middle it is the middle of the
  // chord, not of the arc, that lies on the start camera.
  const bool down = m_parameters.direction == CraneShotParameters::Down;
  const double anchored = ProgressAt(m_parameters.anchor);
  const double angle = (down ? progress : 1 - progress) * kPi / 2;
  const double chord = down ? anchored : 1 - anchored;
  camera = m_start;
  camera.position +=
      frame.forward * ((1 - std::cos(angle) - chord) * height * m_parameters.forwardRatio) +
      m_start.up.Normalized() * ((chord - std::sin(angle)) * height) +
      frame.right * ((progress - anchored) * m_parameters.sideways);
  if (!m_parameters.keepTarget)
    camera.pivot = camera.target = camera.position + frame.forward * camera.ToTarget().Length();
  letWindowFollowDistance(camera, m_start);
  return true;
}

bool PanZoomShot::WriteFrame(double progress, CameraParameters& camera) {
  const double distance = m_start.ToTarget().Length();
  if (!IsValid(m_parameters.anchor) || distance < kEpsilon) return false;
  const ViewFrame frame(m_start);
  const double share = progress - ProgressAt(m_parameters.anchor);
  double zoom = share * m_parameters.zoom;
  // Twice the tolerance: a nearer target would give no view direction.
  if (m_start.IsOrthographic()) zoom = std::min(zoom, distance - 2 * kEpsilon);
  const Vector3 pan =
      (frame.right * m_parameters.panRight + m_start.up.Normalized() * m_parameters.panUp) * share;
  camera = m_start;
  camera.position += pan + frame.forward * zoom;
  camera.target += pan;
  letWindowFollowDistance(camera, m_start);
  return true;
}

void CenterShot::Prepare(CameraOperations&) {
  const ViewFrame frame(m_start);
  const Vector3 local = frame.ToLocal(m_parameters.point - m_start.position);
  m_endPosition = m_start.IsOrthographic()
                      ? m_parameters.point - m_start.ToTarget()
                      : m_start.position + frame.ToWorld({local.x, local.y, 0});
}

bool CenterShot::WriteFrame(double progress, CameraParameters& camera) {
  camera = m_start;
  camera.position = Math::LinearInterp(progress, m_start.position, m_endPosition);
  camera.target = Math::LinearInterp(progress, m_start.target, m_parameters.point);
  camera.pivot = Math::LinearInterp(progress, m_start.pivot, m_parameters.point);
  letWindowFollowDistance(camera, m_start);
  return true;
}

// What is left at the end may be as small a share of a watch in metres as of a scene of one unit. A
// target nearer than twice the tolerance would give no view direction.
void ZoomRectShot::Prepare(CameraOperations& owner) {
  const double radius = owner.GetApplicationParameters().GlobalBoundingRadius;
  m_smallest = std::clamp(radius * kRootEpsilon, 2 * kEpsilon, kRootEpsilon);
  m_translation = ViewFrame(m_start).ToWorld(
      {m_parameters.moveRight, m_parameters.moveUp, m_parameters.moveForward});
  m_valid =
      !m_start.IsOrthographic() || std::min(m_start.orthoWidth, m_start.orthoHeight) > m_smallest;
  if (!m_valid) SkipToEnd();
}

bool ZoomRectShot::WriteFrame(double progress, CameraParameters& camera) {
  if (!m_valid) return false;
  const Vector3 forward = m_start.ToTarget().Normalized();
  camera = m_start;
  camera.position += m_translation * progress;
  const double depth = camera.ToPivot().Dot(forward), distance = std::abs(depth);
  camera.target =
      camera.position + forward * (progress == 1 && distance > m_smallest ? distance : 1);
  m_zoomFactor = m_start.ToPivot().Dot(forward) / depth;
  camera.orthoWidth = std::max(m_start.orthoWidth / m_zoomFactor, m_smallest);
  camera.orthoHeight = std::max(m_start.orthoHeight / m_zoomFactor, m_smallest);
  return true;
}

}  // namespace Orbitor
