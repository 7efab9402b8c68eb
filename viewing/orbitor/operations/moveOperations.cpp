#include "viewing/orbitor/operations/moveOperations.h"

#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

// A 3D-mouse translation of 1 acts like a drag over this much of the viewport.
constexpr double kControllerDrag = 0.5;
// A 3D mouse slows down near the pivot, but not so far that it never gets through.
constexpr double kSlowestDolly = 0.2;
// The share of the range of heights for a squared step of one viewport height.
constexpr double kHeightShare = 0.01;

void shift(CameraParameters& camera, const Vector3& by) {
  camera.position += by;
  camera.target += by;
}

}  // namespace

void PanOperation::GetPanInput(double& fx, double& fy) const {
  const Vector2 input = IsControllerDriven()
                            ? Vector2(m_lastTranslation.x, -m_lastTranslation.y) * kControllerDrag
                            : MotionSinceLastFrame();
  fx = input.x;
  fy = input.y;
}

void PanOperation::Perform(double, CameraParameters& camera) {
  const Vector2 viewport = ViewportSize();
  double fx, fy;
  GetPanInput(fx, fy);
  AdjustForAspectRatio(m_owner->GetCameraParameters(), int(viewport.x), int(viewport.y), fx, fy);
  const ViewFrame frame(camera);
  const Vector2 size = viewSize(camera, camera.ToPivot().Dot(frame.forward));
  shift(camera, frame.ToWorld({-std::abs(size.x) * fx, std::abs(size.y) * fy, 0}) *
                    Parameters().PanMultiplier);
}

double DollyOperation::GetDollyInput() const {
  if (IsControllerDriven()) return -m_lastTranslation.z * kControllerDrag;
  const Vector2 motion = MotionSinceLastFrame();
  return std::abs(motion.x) > std::abs(motion.y) ? motion.x : motion.y;
}

void DollyOperation::Perform(double, CameraParameters& camera) {
  const Vector3 forward = camera.ToTarget().Normalized();
  double amount = GetDollyInput() * Parameters().TranslationScale * Parameters().DollyMultiplier;
  if (IsControllerDriven())
    amount *= std::max(std::abs(camera.ToPivot().Dot(forward)) / camera.ToTarget().Length(),
                       kSlowestDolly);
  shift(camera, forward * amount);
}

void SlideOperation::Perform(double elapsedSeconds, CameraParameters& camera) {
  const Vector2 way = MotionSincePress() * (elapsedSeconds * Parameters().SlideMultiplier);
  const Vector3 move = ViewFrame(camera).ToWorld({way.x, 0, way.y});
  shift(camera, move);
  camera.pivot += move;
}

void HeightOperation::Begin(int x, int y, CameraOperations* owner) {
  Operation::Begin(x, y, owner);
  owner->RecalculateSceneBounds();
  const Vector3 up = GetUpDirection();
  const double middle = up.Dot(Parameters().SceneCenter), radius = Parameters().SceneBoundingRadius;
  m_height = m_startHeight = up.Dot(m_startCamera.position);
  m_lowerBound = std::min(middle - radius, m_height);
  m_upperBound = std::max(middle + radius, m_height);
}

// A slow frame holds the way of several quick ones, whose squares are added.
void HeightOperation::Perform(double elapsedSeconds, CameraParameters& camera) {
  m_height -= GetHeightStep(m_currentY - m_previousY) / QuickFrames(elapsedSeconds);
  ApplyHeight(camera);
}

double HeightOperation::GetHeightFraction() const {
  return Math::LinearClamp(GetUpDirection().Dot(m_owner->GetCameraParameters().position),
                           m_lowerBound, m_upperBound);
}

double HeightOperation::GetHeightStep(int dy) const {
  const double motion = dy * std::abs(double(dy)) / Parameters().GetViewportSize().y;
  return LimitHeightStep(
      motion * (m_upperBound - m_lowerBound) * kHeightShare * Parameters().HeightMultiplier, dy);
}

double HeightOperation::LimitHeightStep(double step, int dy) const {
  const bool outwards = dy > 0 ? m_height <= m_lowerBound : m_height >= m_upperBound;
  return outwards ? 0 : step;
}

void HeightOperation::ApplyHeight(CameraParameters& camera) {
  m_height = Math::Clamp(m_height, m_lowerBound, m_upperBound);
  const Vector3 rise = GetUpDirection() * (m_height - m_startHeight);
  camera.position = m_startCamera.position + rise;
  camera.target = m_startCamera.target + rise;
}

}  // namespace Orbitor
