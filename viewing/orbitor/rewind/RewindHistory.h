#pragma once

#include <vector>

#include "viewing/orbitor/common/ObserverSet.h"
#include "viewing/orbitor/common/ids.h"
#include "viewing/orbitor/timing/IntervalTimer.h"
#include "viewing/orbitor/values/Box2.h"
#include "viewing/orbitor/values/CameraParameters.h"

namespace Orbitor {

class CameraOperations;
class DynamicIcon2D;
class Renderer;
class RewindHistory;

class RewindHistoryObserver {
 public:
  // The owner registers it with AddObserver.
  explicit RewindHistoryObserver(RewindHistory* history) : m_history(history) {}
  virtual ~RewindHistoryObserver() = default;
  RewindHistory* GetHistory() const { return m_history; }

  virtual void OnCurrentElementChanged(int index) = 0;
  virtual void OnElementAdded(int index, const CameraParameters& camera) = 0;
  virtual void OnElementUpdated(int index, const CameraParameters& camera) = 0;
  // Just before it goes.
  virtual void OnElementRemoved(int index) = 0;
  virtual void OnHistoryCleared() = 0;
  virtual void OnTimelineClosed() = 0;
  virtual void OnTimelineOpened() = 0;
  // The element nearest to the bracket, and its share in the camera there.
  virtual void OnTimelineSlid(int index, double weight) = 0;

 private:
  RewindHistory* m_history;
};

// The cameras that the user has passed through, oldest first, and the timeline: a strip of their
// thumbnails along which a bracket slides. Whoever moves the camera for the user brackets the move
// with BeginElementRecord and EndElementRecord (see NavigationStep).
//
// The camera operations, the renderer and the observers are borrowed. The thumbnails are owned, but
// only ClearHistory gives them back to the renderer. Positions are viewport pixels with y running
// up. All on the thread of the view.
class RewindHistory {
 public:
  // What Draw uses; whoever calls it holds them.
  static constexpr TextureID kFrameTexture{89}, kLitFrameTexture{90}, kBracketTexture{91},
      kSnappedBracketTexture{92}, kPlaceholderTexture{100};

  void SetOrbitor(CameraOperations* orbitor) { m_cameraOperations = orbitor; }
  void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  void SetViewportSize(int width, int height) { m_viewportSize = Vector2(width, height); }
  void SetThumbnailSize(float pixels);
  void SetThumbnailGapSize(float pixels) { m_thumbnailGapSize = pixels; }
  // 0: no limit. The oldest elements go first.
  void SetMaxHistorySize(unsigned count);
  unsigned GetMaxHistorySize() const { return m_maxHistorySize; }
  void SetRecordEnabled(bool enabled) { m_recordEnabled = enabled; }
  bool GetRecordEnabled() const { return m_recordEnabled; }
  void SetSnappingEnabled(bool enabled) { m_snappingEnabled = enabled; }
  bool IsSnappingEnabled() const { return m_snappingEnabled; }
  bool AddObserver(RewindHistoryObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(RewindHistoryObserver* observer) { m_observers.Remove(observer); }

  // Elements. An index outside them gives false or null.
  bool IsTimelineEmpty() const { return m_elements.empty(); }
  int GetElementCount() const { return static_cast<int>(m_elements.size()); }
  // The one that the camera stands on; -1 without any.
  int GetCurrentElementIndex() const { return IsTimelineEmpty() ? -1 : m_currentElement; }
  bool SetCurrentElementIndex(int index);
  bool GetElementCamera(int index, CameraParameters& camera) const;
  DynamicIcon2D* GetElementThumbnail(int index) const;
  // Takes the icon over.
  bool SetElementThumbnail(int index, DynamicIcon2D* thumbnail);

  // Recording is refused while the timeline is open. The beginning gives the current element the
  // camera and drops all later ones; the end adds an element if the view has changed. A move that
  // is still open ends where the next one begins or the user rewinds, so its first view is kept.
  bool BeginElementRecord(const CameraParameters& camera);
  // Only the ends of a move are kept.
  bool AddElementSubrecord(const CameraParameters&) { return true; }
  bool EndElementRecord(const CameraParameters& camera);
  // For a move whose shot plays on after its owner has let go of it.
  void EndElementRecordAtRest();
  // Takes the thumbnail over; null has one made. Returns the new index.
  int AddHistoryElement(const CameraParameters& camera, DynamicIcon2D* thumbnail);
  // Both refuse a camera that shows nothing of the scene. The first drops all later elements, the
  // second wants the last element to be the current one.
  bool UpdateCurrentElement(const CameraParameters& camera);
  bool UpdateLastElement(const CameraParameters& camera);
  // Removes the oldest elements; returns how many went.
  int RemoveHistoryElements(int count);
  void ClearHistory();

  // After true the caller moves the camera to GetTransitionCamera. From between two elements the
  // step leads to the next one in its direction.
  bool ShiftBackOneElement() { return Shift(-1); }
  bool ShiftForwardOneElement() { return Shift(1); }
  bool GetTransitionCamera(CameraParameters& camera) const {
    return GetElementCamera(m_currentElement, camera);
  }

  // Renders the missing thumbnails now. Without this call that happens once the camera rests.
  void UpdateThumbnails();

  // The bracket opens at the mouse, over the place in the history where the camera stands.
  void OpenTimeline(const Vector2& mouse, const CameraParameters& camera);
  // Near the edges of the viewport the strip scrolls.
  void SlideTimeline(const Vector2& mouse);
  // The element nearest to the bracket becomes the current one.
  void CloseTimeline(const Vector2& mouse);
  bool IsTimelineOpen() const { return m_timelineOpen; }
  Vector2 GetBracketPosition() const { return m_bracketPosition; }
  // The camera under the bracket, without a projection blend. False without elements.
  bool GetInterpolatedCamera(CameraParameters& camera) const;
  void Draw(const CameraParameters& camera);

 protected:
  // Replaces the element's camera and drops all later elements.
  int UpdateHistoryElement(int index, const CameraParameters& camera);
  bool IsSceneOutsideView(const CameraParameters& camera);
  // Never without camera operations.
  bool CamerasAreEqual(CameraParameters a, CameraParameters b);
  void DestroyThumbnail(DynamicIcon2D*& thumbnail);

 private:
  struct HistoryElement {
    CameraParameters camera;
    DynamicIcon2D* thumbnail;
    bool sceneOutsideView;
  };

  enum class Record { Closed, Open, EndsAtRest };
  // Waits until the camera rests: a thumbnail is a picture of the whole scene, which shall not hold
  // up a move.
  class RestTimer : public IntervalTimer {
   public:
    explicit RestTimer(RewindHistory& history) : m_history(history) {}
    void OnTimer() override;

   private:
    RewindHistory& m_history;
  };

  // What lasts from the opening of the timeline to its closing; all along x.
  struct Strip {
    double firstCenter = 0;                // of the oldest thumbnail
    double leftLimit = 0, rightLimit = 0;  // beyond which the mouse scrolls it
    double scrolled = 0;
    double mouseCorrection = 0;  // how far the mouse has run on past an end
    double pendingSnapMove = 0;  // takes back a snap that was made while scrolling
  };

  bool HasElement(int index) const { return index >= 0 && index < GetElementCount(); }
  int LastIndex() const { return GetElementCount() - 1; }
  void MakeCurrent(int index);
  void EndOpenRecord();
  void RemoveElement(int index);
  void ReplaceCamera(HistoryElement& element, const CameraParameters& camera);
  void RequestThumbnails();
  void SizeThumbnail(DynamicIcon2D* thumbnail) const;
  bool Shift(int direction);

  double Pitch() const;
  double Margin() const { return 2 * Pitch(); }
  double CenterOf(int index) const { return m_strip.firstCenter + index * Pitch(); }
  // 2.25 is a quarter of the way from element 2 to element 3.
  double Place() const;
  double WeightOf(int index) const;
  bool StandsBetweenElements(const CameraParameters& camera);
  double Scroll(double mouseX);
  double PlaceBracket(double x, bool scrolling);

  std::vector<HistoryElement> m_elements;
  int m_currentElement = 0;
  unsigned m_maxHistorySize = 100;
  float m_thumbnailSize = 0, m_thumbnailGapSize = 0;
  RestTimer m_restTimer{*this};

  bool m_recordEnabled = true;
  bool m_recordArmed = true;  // the last beginning was accepted
  Record m_record = Record::Closed;
  CameraParameters m_recordStartCamera;

  bool m_timelineOpen = false;
  bool m_snappingEnabled = true, m_snapped = false;
  bool m_aligned = false;     // the camera stands on the current element, wherever the bracket was
  int m_bracketElement = 0;   // the nearest to the bracket
  double m_bracketShare = 0;  // of the way from there to the next element; below 0, to the previous
  Vector2 m_bracketPosition;
  Strip m_strip;

  Vector2 m_viewportSize;
  CameraOperations* m_cameraOperations = nullptr;
  Renderer* m_renderer = nullptr;
  ObserverSet<RewindHistoryObserver> m_observers;
};

}  // namespace Orbitor
