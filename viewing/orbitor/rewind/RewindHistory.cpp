// The elements and their recording. The timeline is in RewindHistoryTimeline.cpp.
#include "viewing/orbitor/rewind/RewindHistory.h"

#include <algorithm>
#include <utility>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {
namespace {

using Observer = RewindHistoryObserver;

// Long enough for the last frame of a move to be shown first.
constexpr double kRestSeconds = 0.2;

}  // namespace

void RewindHistory::SetMaxHistorySize(unsigned count) {
  // With 5 elements and a count of 3 the oldest 2 go. While the timeline is open none are removed,
  // and a later addition makes up for it.
  if (count != 0 && count < m_elements.size()) RemoveHistoryElements(GetElementCount() - count);
  m_maxHistorySize = count;
}

bool RewindHistory::GetElementCamera(int index, CameraParameters& camera) const {
  if (HasElement(index)) camera = m_elements[index].camera;
  return HasElement(index);
}

bool RewindHistory::SetCurrentElementIndex(int index) {
  if (!HasElement(index) || m_timelineOpen) return false;
  m_record = Record::Closed;  // ending it would shift what the index means
  if (index != m_currentElement) MakeCurrent(index);
  return true;
}

void RewindHistory::MakeCurrent(int index) {
  m_currentElement = m_bracketElement = index;
  // The old share stays behind. It has no effect while this is true and the timeline is closed,
  // and OpenTimeline then resets it.
  m_aligned = true;
  m_observers.Notify(&Observer::OnCurrentElementChanged, index);
}

bool RewindHistory::Shift(int direction) {
  // The view that an open move has reached becomes an element first, if it differs, so a step back
  // leads to the start of that move.
  EndOpenRecord();
  // A camera at 3.25 is nearest to element 3: a step back leads to 3 itself, so the index stays
  // and no observer is told, while a step forward leads to 4. From 2.75 forward leads to 3 and
  // back to 2.
  if (!m_aligned && m_bracketShare * direction < 0) return m_aligned = true;
  if (!HasElement(m_currentElement + direction)) return false;
  MakeCurrent(m_currentElement + direction);
  return true;
}

bool RewindHistory::IsSceneOutsideView(const CameraParameters& camera) {
  return m_cameraOperations && m_cameraOperations->IsSceneOutsideView(camera);
}

// The tolerance is an absolute one, so a view of less than one unit is compared as if it had one:
// small parts in metres have moves that count, too.
bool RewindHistory::CamerasAreEqual(CameraParameters a, CameraParameters b) {
  const double height = viewSize(a, a.ToTarget().Length()).y;
  // The height of the first camera scales both: a view 0.01 high gives a factor of 100, one 50
  // high gives 1. A height near zero gives 1, too, as its inverse would be boundless.
  const double scale = height > kEpsilon ? std::max(1 / height, 1.0) : 1;
  for (CameraParameters* camera : {&a, &b}) {
    // Only the up direction of the picture counts, not the length of the vector or its lean along
    // the view. Both cameras are copies.
    camera->up = ViewFrame(*camera).up;
    for (Vector3* point : {&camera->position, &camera->target, &camera->pivot})
      *point = *point * scale;
  }
  return m_cameraOperations && a.inShot == b.inShot && m_cameraOperations->CheckCamerasEqual(a, b);
}

bool RewindHistory::BeginElementRecord(const CameraParameters& camera) {
  if (m_record != Record::Closed) EndElementRecord(camera);
  // A refusal is remembered, so that the end which belongs to it is refused as well, even if
  // recording has been enabled in between.
  m_recordArmed = m_recordEnabled && !m_timelineOpen;
  if (!m_recordArmed) return false;
  m_record = Record::Open;
  m_recordStartCamera = camera;
  // Between two elements the earlier one is kept, and the later one takes this camera.
  if (m_bracketShare > 0 && !m_aligned && HasElement(m_currentElement + 1))
    MakeCurrent(m_currentElement + 1);
  // From a camera at 1.25 this is now element 2: it takes the start of the move, and those after
  // it go. An empty history gets the start as its first element.
  UpdateHistoryElement(m_currentElement, m_recordStartCamera);
  return true;
}

bool RewindHistory::EndElementRecord(const CameraParameters& camera) {
  m_record = Record::Closed;
  // The exchange arms the record again, so a refusal counts for one end. A further end without its
  // own beginning is compared with the last start camera.
  if (m_timelineOpen || !std::exchange(m_recordArmed, true) || !m_recordEnabled) return false;
  // Another pivot, or a target farther along the same line, is no other view.
  CameraParameters start = m_recordStartCamera;
  start.pivot = camera.pivot;
  start.target = start.position + start.ToTarget().Normalized() * camera.ToTarget().Length();
  if (CamerasAreEqual(start, camera)) return true;
  m_recordStartCamera = camera;  // moves that overlap may all end here
  if (!IsTimelineEmpty() && m_elements.back().sceneOutsideView) RemoveElement(LastIndex());
  AddHistoryElement(camera, nullptr);
  return true;
}

void RewindHistory::EndElementRecordAtRest() {
  m_record = Record::EndsAtRest;
  m_restTimer.Start(kRestSeconds, true);
}

void RewindHistory::EndOpenRecord() {
  if (m_record != Record::Closed && m_cameraOperations)
    EndElementRecord(m_cameraOperations->QuerySettledCamera());
}

int RewindHistory::AddHistoryElement(const CameraParameters& camera, DynamicIcon2D* thumbnail) {
  // One more than the excess goes, to make room: 5 elements under a limit of 3 lose 3, and the new
  // one is the third.
  if (m_maxHistorySize != 0 && m_elements.size() >= m_maxHistorySize)
    RemoveHistoryElements(GetElementCount() - m_maxHistorySize + 1);
  m_elements.push_back({camera, thumbnail, IsSceneOutsideView(camera)});
  const int index = m_currentElement = m_bracketElement = LastIndex();
  m_bracketShare = 0;
  thumbnail ? SizeThumbnail(thumbnail) : RequestThumbnails();
  m_observers.Notify(&Observer::OnElementAdded, index, camera);
  return index;
}

// The later elements go from the back, so that the index holds throughout. An index outside the
// history adds the camera instead.
int RewindHistory::UpdateHistoryElement(int index, const CameraParameters& camera) {
  m_aligned = true;
  while (index >= 0 && LastIndex() > index) RemoveElement(LastIndex());
  if (!HasElement(index)) return AddHistoryElement(camera, nullptr);
  HistoryElement& element = m_elements[index];
  if (CamerasAreEqual(element.camera, camera)) {
    element.camera = camera;  // the tolerance spares the thumbnail, but shall not blur the camera
    return index;
  }
  ReplaceCamera(element, camera);
  RequestThumbnails();
  // A camera that shows nothing of the scene is stored, but the observers are not told.
  if (!element.sceneOutsideView) m_observers.Notify(&Observer::OnElementUpdated, index, camera);
  return index;
}

void RewindHistory::ReplaceCamera(HistoryElement& element, const CameraParameters& camera) {
  DestroyThumbnail(element.thumbnail);
  element = {camera, nullptr, IsSceneOutsideView(camera)};
}

bool RewindHistory::UpdateCurrentElement(const CameraParameters& camera) {
  if (IsTimelineEmpty() || m_timelineOpen || IsSceneOutsideView(camera)) return false;
  UpdateHistoryElement(m_currentElement, camera);
  return true;
}

bool RewindHistory::UpdateLastElement(const CameraParameters& camera) {
  // Without elements the current index is 0 and the last one -1, so back() is not reached.
  if (m_currentElement != LastIndex() || IsSceneOutsideView(camera)) return false;
  if (CamerasAreEqual(m_elements.back().camera, camera)) return true;
  ReplaceCamera(m_elements.back(), camera);
  m_aligned = true;
  m_observers.Notify(&Observer::OnElementUpdated, m_currentElement, camera);
  return true;
}

// Leaves the current index and the bracket's as they are: the callers see to them.
void RewindHistory::RemoveElement(int index) {
  m_observers.Notify(&Observer::OnElementRemoved, index);
  if (!HasElement(index)) return;  // an observer has cleared the history
  DestroyThumbnail(m_elements[index].thumbnail);
  m_elements.erase(m_elements.begin() + index);
}

int RewindHistory::RemoveHistoryElements(int count) {
  const int before = GetElementCount();
  if (before == 0 || m_timelineOpen || count < 1) return 0;
  if (count >= before) {
    ClearHistory();
    return before;
  }
  for (int i = 0; i < count; ++i) {
    RemoveElement(0);
    // The elements move down by one, and the index follows its element. If the current one was
    // itself the oldest, 0 now means the next.
    if (m_currentElement > 0) MakeCurrent(m_currentElement - 1);
  }
  m_aligned = true;
  return count;
}

void RewindHistory::ClearHistory() {
  m_record = Record::Closed;
  m_restTimer.Stop();
  for (HistoryElement& element : m_elements) DestroyThumbnail(element.thumbnail);
  m_elements.clear();
  m_currentElement = m_bracketElement = 0;
  m_aligned = true;
  m_observers.Notify(&Observer::OnHistoryCleared);
}

void RewindHistory::SetThumbnailSize(float pixels) {
  m_thumbnailSize = pixels;
  for (const HistoryElement& element : m_elements) SizeThumbnail(element.thumbnail);
}

void RewindHistory::SizeThumbnail(DynamicIcon2D* thumbnail) const {
  if (thumbnail) thumbnail->SetSize(m_thumbnailSize, m_thumbnailSize);
}

DynamicIcon2D* RewindHistory::GetElementThumbnail(int index) const {
  return HasElement(index) ? m_elements[index].thumbnail : nullptr;
}

bool RewindHistory::SetElementThumbnail(int index, DynamicIcon2D* thumbnail) {
  if (!HasElement(index)) return false;
  DynamicIcon2D*& held = m_elements[index].thumbnail;
  // Setting the held icon again must not destroy it. Null gives up the picture, and
  // UpdateThumbnails then makes another.
  if (held != thumbnail) DestroyThumbnail(held);
  SizeThumbnail(held = thumbnail);
  return true;
}

void RewindHistory::DestroyThumbnail(DynamicIcon2D*& thumbnail) {
  if (thumbnail && m_renderer) m_renderer->DestroyDynamicIcon(thumbnail);
  thumbnail = nullptr;
}

void RewindHistory::UpdateThumbnails() {
  // A move that ends at rest still needs the timer. This comes before the check of the renderer,
  // as EndElementRecordAtRest starts the timer without one, too.
  if (m_record != Record::EndsAtRest) m_restTimer.Stop();
  if (!m_renderer) return;
  const int size = static_cast<int>(m_thumbnailSize);
  for (int i = 0; i < GetElementCount(); ++i)
    if (!m_elements[i].thumbnail)
      SetElementThumbnail(i, m_renderer->CreateThumbnail(size, size, m_elements[i].camera));
}

void RewindHistory::RequestThumbnails() {
  if (m_renderer) m_restTimer.Start(kRestSeconds, true);
}

void RewindHistory::RestTimer::OnTimer() {
  const CameraOperations* orbitor = m_history.m_cameraOperations;
  const bool moving = orbitor && (orbitor->IsShotActive() ||
                                  orbitor->IsOperationActive(OperationType::AllOperations));
  // The timer is left running, to look again at its next tick.
  if (moving) return;
  // This comes first: it may add an element that needs a thumbnail, and UpdateThumbnails stops the
  // timer only when the record no longer waits for rest.
  if (m_history.m_record == Record::EndsAtRest) m_history.EndOpenRecord();
  m_history.UpdateThumbnails();
}

}  // namespace Orbitor
