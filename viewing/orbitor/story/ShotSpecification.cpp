#include "viewing/orbitor/story/ShotSpecification.h"

#include <stdexcept>

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {

const ShotSpecification::RecordedElement& ShotSpecification::GetRecordedElement(
    std::size_t index) const {
  if (index >= m_recordedElements.size()) throw std::out_of_range("invalid vector<T> subscript");
  return m_recordedElements[index];
}

CameraParameters ShotSpecification::GetStartCamera() const {
  CameraParameters camera = m_camera;
  if (m_shotType == ZoomIn || m_shotType == ZoomOut) camera.pivot = camera.target;
  return camera;
}

KeyframeShotParameters ShotSpecification::GetKeyframes() const {
  KeyframeShotParameters keyframes;
  keyframes.duration = m_duration;
  const double total = m_recordedElements.back().time;
  for (const RecordedElement& element : m_recordedElements) {
    keyframes.cameras.push_back(element.camera);
    if (total > 0) keyframes.times.push_back(element.time / total);
  }
  return keyframes;
}

bool ShotSpecification::BeginShot(CameraOperations* orbitor) {
  if (!orbitor) return false;
  m_camera = GetStartCamera();
  const double distance = m_camera.ToTarget().Length();
  switch (m_shotType) {
    case TrackLeft:
    case TrackRight:
      return orbitor->BeginShot(TrackShotParameters{
          m_shotType == TrackLeft ? TrackShotParameters::Left : TrackShotParameters::Right,
          m_cameraPosition, m_duration, m_leftRightDistance, m_lookAtCenterOfInterest});
    case ZoomIn:
    case ZoomOut:
      return orbitor->BeginShot(ZoomShotParameters{
          m_shotType == ZoomIn ? ZoomShotParameters::In : ZoomShotParameters::Out, m_cameraPosition,
          m_duration, distance < kEpsilon ? 0 : m_inOutDistance / distance});
    case CraneUp:
    case CraneDown:
      return orbitor->BeginShot(CraneShotParameters{
          m_shotType == CraneUp ? CraneShotParameters::Up : CraneShotParameters::Down,
          m_cameraPosition, m_duration, m_upDownDistance, m_leftRightDistance,
          m_upDownDistance < kEpsilon ? 1 : m_inOutDistance / m_upDownDistance,
          m_lookAtCenterOfInterest});
    case Look:
      return orbitor->BeginShot(
          LookShotParameters{m_cameraPosition, m_duration, -m_leftRightAngle, -m_upDownAngle});
    case Orbit:
      return orbitor->BeginShot(
          OrbitShotParameters{m_cameraPosition, m_duration, m_leftRightAngle, m_upDownAngle});
    case PanZoom:
      return orbitor->BeginShot(PanZoomShotParameters{m_cameraPosition, m_duration,
                                                      m_leftRightDistance, m_upDownDistance,
                                                      distance * m_inOutDistance});
    case RecordedWalk:
      if (!m_recordedElements.empty()) return orbitor->BeginShot(GetKeyframes());
      [[fallthrough]];
    case Still:
      return orbitor->BeginShot(TransitionShotParameters{m_camera, 1, m_duration});
  }
  return false;
}

}  // namespace Orbitor
