#include "viewing/orbitor/operations/zoomOperations.h"

#include <cstdlib>

#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {

void ZoomOperation::Perform(double, CameraParameters& camera) {
  double outwards = double(m_startX - m_currentX) + (m_currentY - m_startY);
  if (Parameters().ZoomSenseReversed) outwards = -outwards;
  if (!std::isfinite(std::pow(Parameters().ZoomSensitivity, outwards))) return;
  if (outwards > 0)
    ZoomOut(outwards, camera);
  else
    ZoomIn(-outwards, camera);
}

void ZoomOperation::ZoomOut(double pixels, CameraParameters& camera) {
  const ApplicationParameters& parameters = Parameters();
  m_limitProgress = 0;
  if (pixels < parameters.ZoomOutSnapSize) return Place(camera, 1, 0);
  const double start = m_startCamera.ToPivot().Length(), limit = parameters.ZoomBackDistance;
  double factor = std::pow(parameters.ZoomSensitivity, pixels - parameters.ZoomOutSnapSize);
  const double back = (factor - 1) * start;
  if (back > limit) factor = 1 + limit / start;
  if (limit > 0) m_limitProgress = -std::min(back / limit, 1.0);
  Place(camera, factor, 0);
}

void ZoomOperation::ZoomIn(double pixels, CameraParameters& camera) {
  const ApplicationParameters& parameters = Parameters();
  const double factor = std::pow(parameters.ZoomSensitivity, -pixels);
  const double limit = parameters.ZoomMinLimit;
  m_limitProgress = 1 - Math::LinearClamp(factor, limit, 1);
  if (factor >= limit) return Place(camera, factor, 0);
  if (camera.IsOrthographic() || !parameters.ZoomMinLimitMotion) return Place(camera, limit, 0);

  const double pixelsToLimit = std::abs(std::log(limit) / std::log(parameters.ZoomSensitivity));
  const double excess = pixels - pixelsToLimit - parameters.ZoomInSnapSize;
  if (excess <= 0) return Place(camera, limit, 0);
  const double viewports = std::trunc(excess) / parameters.GetViewportSize().y;
  m_limitProgress = 1 + viewports;
  Place(camera, limit, viewports * parameters.ZoomMinLimitMultiplier);
}

// The distance to the pivot becomes `factor` times that at the press; then the camera moves on by
// `beyond` times that.
void ZoomOperation::Place(CameraParameters& camera, double factor, double beyond) const {
  const Vector3 toPivot = m_startCamera.ToPivot(), forward = m_startCamera.ToTarget().Normalized();
  const double distance =
      factor * (camera.IsOrthographic() ? toPivot.Length() : std::abs(toPivot.Dot(forward)));
  if (!(distance > kEpsilon && std::isfinite(distance))) return;
  camera.position = m_startCamera.position + toPivot * (1 - factor + beyond);
  camera.target = camera.position + forward * distance;
  scaleWindow(camera, m_startCamera, factor);
}

void Zoom2DOperation::Perform(double, CameraParameters& camera) {
  constexpr int kUndecidedPixels = 10;  // a hand trembles that much
  constexpr double kFactorPerPixel = 1.005f;
  if (m_axis == Axis::Undecided) {
    const int dx = std::abs(m_currentX - m_startX), dy = std::abs(m_currentY - m_startY);
    if (dx + dy <= kUndecidedPixels) return;
    m_axis = dx > dy ? Axis::Horizontal : Axis::Vertical;
    m_anchor = Coordinate();
  }
  scaleWindow(camera, m_startCamera, std::pow(kFactorPerPixel, Coordinate() - m_anchor));
}

}  // namespace Orbitor
