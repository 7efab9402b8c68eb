#include "viewing/orbitor/shots/transitionShots.h"

#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {

bool TransitionShot::WriteFrame(double progress, CameraParameters& camera) {
  blendCameras(camera, progress, m_start, m_parameters.camera);
  camera.projection = m_parameters.camera.projection;
  camera.inShot = m_parameters.camera.inShot;
  return true;
}

void ProjectionTransitionShot::Prepare(CameraOperations& owner) {
  m_endProjection = m_start.projection;
  m_endBlend = m_start.projectionBlend;
  if (m_start.projection == m_parameters.projection ||
      unsigned(m_start.projection) > CameraParameters::Orthographic)
    return SkipToEnd();
  m_endProjection =
      m_start.IsOrthographic() ? CameraParameters::Perspective : CameraParameters::Orthographic;
  if (owner.GetApplicationParameters().UseProjectionTransitions) {
    m_start.projectionBlend = m_start.IsOrthographic() ? 1 - kEpsilon : kEpsilon;
  } else {
    SkipToEnd();
    if (m_start.projectionBlend < 0) return;  // a camera without a blend gets none
  }
  m_endBlend = m_endProjection;
}

bool ProjectionTransitionShot::WriteFrame(double progress, CameraParameters& camera) {
  camera = m_start;
  camera.projection = m_endProjection;
  camera.projectionBlend = std::lerp(m_start.projectionBlend, m_endBlend, progress);
  return true;
}

// 2.25 is a quarter of the way from camera 2 to camera 3.
double KeyframeShot::PlaceAmongCameras(double progress) const {
  const std::vector<double>& times = m_parameters.times;
  const std::size_t last = m_parameters.cameras.size() - 1;
  if (times.size() != last + 1 || !(times.back() > 0)) return last * progress;
  const std::size_t next = std::upper_bound(times.begin(), times.end(), progress) - times.begin();
  if (next == 0) return 0;
  if (next > last) return last;
  const double t = Math::LinearClamp(progress, times[next - 1], times[next]);
  return next - 1 + (t > 0 ? t : 0);  // 0 too when a time is no number
}

bool KeyframeShot::Advance(double seconds, CameraParameters& camera) {
  const std::vector<CameraParameters>& cameras = m_parameters.cameras;
  if (cameras.empty()) return false;
  const bool goesOn = m_elapsedTime < m_parameters.duration;
  m_progress = goesOn ? Math::LinearClamp(m_elapsedTime, 0, m_parameters.duration) : 1;
  m_elapsedTime += seconds;

  const double place = PlaceAmongCameras(m_progress);
  const auto index = static_cast<std::size_t>(place);
  const double t = place - index;
  if (t == 0) {
    camera = cameras[index];
    return goesOn;
  }
  const CameraParameters &a = cameras[index], &b = cameras[index + 1];
  camera.position = Math::LinearInterp(t, a.position, b.position);
  camera.target = Math::LinearInterp(t, a.target, b.target);
  camera.pivot = Math::LinearInterp(t, a.pivot, b.pivot);
  camera.up = Math::LinearInterp(t, a.up, b.up).Normalized();
  blendLens(camera, t, a, b);
  return goesOn;
}

}  // namespace Orbitor
