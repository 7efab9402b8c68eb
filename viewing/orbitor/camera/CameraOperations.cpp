// The frame step, operations and shots. Bounds and fitting are in CameraOperationsView.cpp.
#include "viewing/orbitor/camera/CameraOperations.h"

#include <algorithm>
#include <utility>

#include "krUtil/Finally.h"
#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/shots/alignShots.h"
#include "viewing/orbitor/shots/moveShots.h"
#include "viewing/orbitor/shots/transitionShots.h"
#include "viewing/orbitor/shots/turnShots.h"

namespace Orbitor {
namespace {

// A change of projection takes a seventh of a second.
constexpr double kBlendPerSecond = 7;

// The unsigned comparison rejects negative values too, so a type that passes can index
// m_activeOperations.
bool isSingleType(OperationType type) { return unsigned(type) < kOperationTypeCount; }

// Each type goes through the virtual function again, so that a host sees them one by one.
template <class Call>
bool forEachType(Call call) {
  for (int type = 0; type < kOperationTypeCount; ++type) call(OperationType{type});
  return true;
}

template <class... Kinds>
bool isOneOf(const Shot* shot) {
  // A null shot matches no kind, so callers need not check for an active shot first.
  return (dynamic_cast<const Kinds*>(shot) || ...);
}

}  // namespace

// One frame: the host's camera is read, live operations and then the shot change it, the
// projection follows, and the result goes back to the host once. Returns whether anything was
// running, which includes the step in which a shot ends.
bool CameraOperations::PerformOperations() {
  // This has to be a copy, since the returned reference is to m_camera, which the steps below
  // change.
  const CameraParameters before = RefreshCamera();
  const double seconds = m_frameTimer.Lap();  // 0 in the first step after a rest
  const bool operating = PerformLiveOperations(seconds);
  const bool shooting = m_activeShot != nullptr;
  const bool shotGoesOn = shooting && AdvanceShot(seconds);
  if (m_camera.inShot) ProposeProjection();
  const bool blending = BlendProjection(seconds, operating || shotGoesOn);
  ApplyIfChanged(before);
  // The shot ends only after its last frame has been applied. Its observer may begin another shot
  // from in here.
  if (shooting && !shotGoesOn) EndShot();

  // Without the reset, the idle time would count as part of the next movement.
  if (!operating && !shotGoesOn && !blending) m_frameTimer.Reset();
  if (!operating && !shooting && !blending) return false;
  RequestApplicationUpdate();
  return true;
}

bool CameraOperations::PerformLiveOperations(double seconds) {
  bool any = false;
  for (int type = 0; type < kOperationTypeCount; ++type) {
    Operation* operation = m_activeOperations[type].get();
    if (!operation) continue;
    any = true;
    // Operations work in turn on the same camera. If one makes it unusable, only that one's change
    // is undone and those before it stay.
    const CameraParameters before = m_camera;
    operation->Perform(seconds, m_camera);
    operation->StorePreviousPosition();
    if (!isUsable(m_camera)) m_camera = before;
    // An observer may end the operation and so destroy it, which is why the pointer is not used
    // after this call.
    NotifyOperationObservers([&](OperationObserver& observer) {
      observer.OnPerformOperation(OperationType{type}, seconds, m_camera);
    });
  }
  return any;
}

bool CameraOperations::AdvanceShot(double seconds) {
  CameraParameters frame = m_camera;
  const bool goesOn = m_activeShot->Advance(seconds, frame);
  // An unusable frame is skipped and the camera keeps the last good one, but the shot itself goes
  // on.
  if (isUsable(frame)) m_camera = frame;
  return goesOn;
}

// Orthographic for a view along a world axis, unless it is only passing by.
void CameraOperations::ProposeProjection() {
  const bool rotating = IsOperationActive(OperationType::Orbit) ||
                        IsOperationActive(OperationType::Look) ||
                        isOneOf<CraneShot, LookShot, OrbitShot>(m_activeShot.get());
  const bool aligning = m_applicationParameters.UseProjectionTransitions &&
                        isOneOf<ViewAlignShot>(m_activeShot.get());
  const bool alongAxis = aligning ? IsInOrthoRange(m_camera.ToTarget(), kOrthoRangeTolerance)
                                  : !rotating && IsInOrthoRange(m_camera.ToTarget(), kEpsilon);
  // This is a provisional choice during a shot. m_settledProjection is left alone, so the earlier
  // projection can still be given back at the end.
  m_camera.projection = alongAxis ? CameraParameters::Orthographic : CameraParameters::Perspective;
}

bool CameraOperations::BlendProjection(double seconds, bool active) {
  if (!m_applicationParameters.UseProjectionTransitions ||
      isOneOf<ProjectionTransitionShot>(m_activeShot.get()))
    return false;
  // In the first step after a rest no time has passed, so with nothing moving the blend jumps to
  // its end instead of running.
  const bool atOnce = !active && seconds < kEpsilon;
  double& blend = m_camera.projectionBlend;
  // The blend heads for 1 in orthographic and for 0 in perspective. Steps of 0.02 seconds add 0.14
  // each, so the eighth arrives and is cut off at 1.
  if (m_camera.IsOrthographic() && blend < 1)
    blend = atOnce ? 1 : std::min(1.0, blend + kBlendPerSecond * seconds);
  else if (m_camera.projection == CameraParameters::Perspective && blend > 0)
    blend = atOnce ? 0 : std::max(0.0, blend - kBlendPerSecond * seconds);
  else
    return false;
  return true;
}

// Compared exactly: the tolerance of CheckCamerasEqual would swallow slow moves over small models.
void CameraOperations::ApplyIfChanged(const CameraParameters& before) {
  CameraParameters unchanged = before;
  // A difference in inShot alone is no reason to send the camera to the host.
  unchanged.inShot = m_camera.inShot;
  if (m_camera != unchanged && isUsable(m_camera)) Apply();
}

void CameraOperations::Apply() {
  if (!m_camera.inShot) m_settledProjection = m_camera.projection;
  ApplyCameraParameters(m_camera);
}

CameraParameters CameraOperations::QueryHost() const {
  CameraParameters camera;
  QueryCameraParameters(camera);
  return camera;
}

// The host's camera replaces m_camera, so changes not yet applied are lost. The result is a
// reference, and a caller that needs the state for later has to copy it.
const CameraParameters& CameraOperations::RefreshCamera() {
  QueryCameraParameters(m_camera);
  if (!m_camera.inShot) m_settledProjection = m_camera.projection;
  return m_camera;
}

// A host that has not yet taken the last record over answers with that record as it is.
CameraParameters CameraOperations::QuerySettledCamera() {
  CameraParameters camera = RefreshCamera();
  camera.projection = m_settledProjection;
  camera.inShot = false;
  return camera;
}

bool CameraOperations::PlaceCamera(const CameraParameters& camera) {
  // Refused before m_camera is touched, so a bad record leaves the current camera in place.
  if (!isUsable(camera)) return false;
  m_camera = camera;
  Apply();
  return true;
}

bool CameraOperations::PlacePivot(const Vector3& pivot) {
  CameraParameters camera = RefreshCamera();
  camera.pivot = pivot;
  return PlaceCamera(camera);
}

bool CameraOperations::BeginOperation(OperationType type, int x, int y) {
  if (!isSingleType(type)) return false;
  // Not virtually: a host that overrides both has already seen this operation begin.
  CameraOperations::EndOperation(type);
  RecalculateSelectionBounds();
  // The camera has to be fresh before Begin, because the operation is handed this object to work
  // with.
  RefreshCamera();
  std::unique_ptr<Operation>& operation = m_activeOperations[int(type)];
  operation = CreateOperation(type);
  operation->Begin(x, y, this);
  NotifyOperationObservers(
      [&](OperationObserver& observer) { observer.OnBeginOperation(type, m_camera); });
  RequestApplicationUpdate();
  return true;
}

bool CameraOperations::EndOperation(OperationType type) {
  if (type == OperationType::AllOperations)
    return forEachType([&](OperationType each) { EndOperation(each); });
  if (!isSingleType(type)) return false;
  // The slot is emptied before the observers hear of it, so they already find the operation
  // inactive, and a nested call returns here. Ending an inactive type counts as success but
  // notifies nobody.
  if (!std::exchange(m_activeOperations[int(type)], nullptr)) return true;
  NotifyOperationObservers([&](OperationObserver& observer) { observer.OnEndOperation(type); });
  RequestApplicationUpdate();
  return true;
}

bool CameraOperations::UpdateOperationParams(const Vector3& translation, const Vector3& rotation,
                                             OperationType type) {
  if (type == OperationType::AllOperations)
    return forEachType(
        [&](OperationType each) { UpdateOperationParams(translation, rotation, each); });
  if (GetActiveOperation(type)) m_activeOperations[int(type)]->UpdateParams(translation, rotation);
  // The result tells whether the type is valid, not whether such an operation was running.
  return isSingleType(type);
}

bool CameraOperations::UpdateOperationParams(KeyID key, bool down, OperationType type) {
  if (type == OperationType::AllOperations)
    return forEachType([&](OperationType each) { UpdateOperationParams(key, down, each); });
  if (GetActiveOperation(type)) m_activeOperations[int(type)]->SetKey(key, down);
  return isSingleType(type);
}

bool CameraOperations::UpdateOperationParams(int x, int y, OperationType type) {
  if (type == OperationType::AllOperations)
    return forEachType([&](OperationType each) { UpdateOperationParams(x, y, each); });
  if (GetActiveOperation(type)) m_activeOperations[int(type)]->SetPosition(x, y);
  return isSingleType(type);
}

bool CameraOperations::IsOperationActive(OperationType type) const {
  if (type != OperationType::AllOperations) return GetActiveOperation(type) != nullptr;
  return std::ranges::any_of(m_activeOperations, [](const auto& live) { return live != nullptr; });
}

const Operation* CameraOperations::GetActiveOperation(OperationType type) const {
  return isSingleType(type) ? m_activeOperations[int(type)].get() : nullptr;
}

void CameraOperations::AddOperationObserver(OperationObserver* observer) {
  // The pointer is not owned and must be removed before the observer dies. Null is refused because
  // it marks a removed entry; an observer added twice is told twice.
  if (observer) m_operationObservers.push_back(observer);
}

void CameraOperations::RemoveOperationObserver(OperationObserver* observer) {
  // During a notification the entry is only set to null, as erasing it would shift the others
  // under the running loop.
  std::ranges::replace(m_operationObservers, observer, nullptr);
  if (m_notificationDepth == 0) std::erase(m_operationObservers, nullptr);
}

template <class Notify>
void CameraOperations::NotifyOperationObservers(Notify notify) {
  ++m_notificationDepth;
  const krUtil::Finally end([&] {
    // Observers may set off further notifications, so only the outermost one clears the removed
    // entries.
    if (--m_notificationDepth == 0) std::erase(m_operationObservers, nullptr);
  });
  // The count is taken once, so observers added meanwhile wait for the next notification. An index
  // stays valid when such an addition makes the vector grow, where an iterator would not.
  for (std::size_t i = 0, count = m_operationObservers.size(); i < count; ++i)
    if (m_operationObservers[i]) notify(*m_operationObservers[i]);
}

bool CameraOperations::BeginShot(std::unique_ptr<Shot> shot) {
  if (!shot) return false;
  EndShot();
  if (m_activeShot) {  // begun by the observer; told again, it might go on for ever
    m_shotObserver = nullptr;
    EndShot();
  }
  // The camera is read again here because the callbacks of EndShot may have moved it.
  RefreshCamera();
  shot->Begin(this);
  m_activeShot = std::move(shot);
  OnBeginShot(m_activeShot.get());
  RequestApplicationUpdate();
  return true;
}

bool CameraOperations::EndShot() {
  // The members are emptied before any callback. A nested EndShot then finds nothing to end, and a
  // shot begun by the observer is not overwritten. The old shot lives until this method returns.
  const std::unique_ptr<Shot> shot = std::move(m_activeShot);
  if (!shot) return true;
  ShotObserver* observer = std::exchange(m_shotObserver, nullptr);
  OnEndShot(shot.get());  // first, so that the host hears of this end before the next beginning
  if (observer) observer->OnShotEnd(shot.get(), QuerySettledCamera());
  RequestApplicationUpdate();
  return true;
}

void CameraOperations::EndShotForDrag() {
  // A ClosestViewAlignShot is left running; with no shot at all, EndShot does nothing.
  if (!isOneOf<ClosestViewAlignShot>(m_activeShot.get())) EndShot();
}

bool CameraOperations::AdvanceActiveShot(double seconds) {
  if (!m_activeShot) return false;
  const CameraParameters before = RefreshCamera();
  // Moves the shot alone, without operations, projection or blending. If the shot reports its end
  // here, nothing is applied and it stays active.
  if (AdvanceShot(seconds) && m_camera != before) {
    ApplyIfChanged(before);
    RequestApplicationUpdate();
  }
  return true;
}

bool CameraOperations::SetActiveShotObserver(ShotObserver* observer) {
  // There is one observer for each shot, and a later one replaces it. EndShot clears it, so it has
  // to be set anew after every BeginShot.
  if (!m_activeShot || !observer) return false;
  m_shotObserver = observer;
  return true;
}

bool CameraOperations::BeginShot(const LookAtShotParameters& parameters) {
  // Like the overloads below, this wraps the parameters in their shot and hands it to the overload
  // that ends the running shot first.
  return BeginShot(std::make_unique<LookAtShot>(parameters));
}

bool CameraOperations::BeginShot(const ZoomRectShotParameters& parameters) {
  return BeginShot(std::make_unique<ZoomRectShot>(parameters));
}

bool CameraOperations::BeginShot(const ProjectionTransitionShotParameters& parameters) {
  // While this kind runs, BlendProjection leaves the blend alone.
  return BeginShot(std::make_unique<ProjectionTransitionShot>(parameters));
}

bool CameraOperations::BeginShot(const PanZoomShotParameters& parameters) {
  return BeginShot(std::make_unique<PanZoomShot>(parameters));
}

bool CameraOperations::BeginShot(const CenterShotParameters& parameters) {
  return BeginShot(std::make_unique<CenterShot>(parameters));
}

bool CameraOperations::BeginShot(const KeyframeShotParameters& parameters) {
  return BeginShot(std::make_unique<KeyframeShot>(parameters));
}

bool CameraOperations::BeginShot(const TransitionShotParameters& parameters) {
  return BeginShot(std::make_unique<TransitionShot>(parameters));
}

bool CameraOperations::BeginShot(const ClosestViewAlignShotParameters& parameters) {
  return BeginShot(std::make_unique<ClosestViewAlignShot>(parameters));
}

bool CameraOperations::BeginShot(const ViewAlignShotParameters& parameters) {
  // With projection transitions on, ProposeProjection tests this kind with kOrthoRangeTolerance
  // instead of kEpsilon.
  return BeginShot(std::make_unique<ViewAlignShot>(parameters));
}

bool CameraOperations::BeginShot(const LookShotParameters& parameters) {
  return BeginShot(std::make_unique<LookShot>(parameters));
}

bool CameraOperations::BeginShot(const SpinShotParameters& parameters) {
  return BeginShot(std::make_unique<SpinShot>(parameters));
}

bool CameraOperations::BeginShot(const CraneShotParameters& parameters) {
  return BeginShot(std::make_unique<CraneShot>(parameters));
}

bool CameraOperations::BeginShot(const OrbitShotParameters& parameters) {
  // Counts as rotating in ProposeProjection, as do CraneShot and LookShot, so passing an axis does
  // not switch to orthographic.
  return BeginShot(std::make_unique<OrbitShot>(parameters));
}

bool CameraOperations::BeginShot(const ZoomShotParameters& parameters) {
  return BeginShot(std::make_unique<ZoomShot>(parameters));
}

bool CameraOperations::BeginShot(const TrackShotParameters& parameters) {
  return BeginShot(std::make_unique<TrackShot>(parameters));
}

}  // namespace Orbitor
