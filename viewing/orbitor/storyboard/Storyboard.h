#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>

#include "viewing/orbitor/common/ObserverSet.h"
#include "viewing/orbitor/story/StoryPosition.h"
#include "viewing/orbitor/storyboard/TileIcons.h"
#include "viewing/orbitor/storyboard/TileRow.h"

namespace Orbitor {

class CameraOperations;
class RewindHistory;
class ShotEditor;
class StoryboardObserver;
class UndoQueue;
class WalkRecorder;

// The panel in a corner of the view in which a story is written and played: a row of sequences,
// and above the open one the row of its shots.
//
// It owns the story. Everything else is borrowed and may be null; a call that needs what is missing
// does nothing and answers false. Call Destroy while the collaborators live. Positions are viewport
// pixels with y running up. All on the viewer's thread.
class Storyboard {
 public:
  enum Mode : int { Editing, Presentation };
  // What StoryboardObserver::OnUserAction hears.
  enum UserAction : int {
    StoryPlayed,
    StoryPaused,
    StoryResumed,
    StoryStopped,
    LoopSwitchedOn,
    LoopSwitchedOff,
    PanelClosed,
    SequenceCreated,
    SequencePlayed,
    SequencePaused,
    SequenceResumed,
    SequenceTargeted,
    SequenceOpened,
    SequenceClosed,
    ShotCreated,
    ShotPlayed,
    ShotPaused,
    ShotResumed,
    ShotTargeted,
    ShotSelected,
  };
  // The keys that it knows besides Ctrl, which picks tiles up.
  static constexpr KeyID kScrollRightKey{5}, kScrollLeftKey{6}, kDeleteKey{7}, kStopKey{8},
      kPlayKey{12};

  Storyboard();
  Storyboard(const Storyboard&) = delete;
  void operator=(const Storyboard&) = delete;
  virtual ~Storyboard();

  virtual void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  virtual void SetRenderer(Renderer* renderer);
  virtual void SetRewindHistory(RewindHistory* history) { m_rewindHistory = history; }
  virtual void SetShotEditor(ShotEditor* editor) { m_shotEditor = editor; }
  // Without one, edits can't be undone. It is cleared when the story goes.
  virtual void SetUndoQueue(UndoQueue* queue) { m_undoQueue = queue; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  bool AddObserver(StoryboardObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(StoryboardObserver* observer) { m_observers.Remove(observer); }

  // The new panel has an empty story.
  virtual bool Create();
  virtual bool Destroy();
  // Call it for each frame, also while hidden: it carries the playback on from shot to shot.
  virtual void Draw();

  // True when the event was the panel's; never for a key.
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnLeftMouseDown(int x, int y);
  virtual bool OnLeftMouseUp(int x, int y);
  virtual bool OnKeyDown(KeyID key);
  virtual bool OnKeyUp(KeyID key);
  // The host's menu for the shot under the pointer.
  virtual bool OpenMenu();
  ShotSpecification* GetShotForOpenMenu() const { return m_menuShot; }

  void SetVisible(bool visible);
  bool IsVisible() const { return m_visible; }
  void SetMode(Mode mode);
  Mode GetMode() const { return m_mode; }
  void SetPosition(int x, int y);
  void SetViewportSize(int width, int height);
  bool IsMouseInRegion() const { return m_mouseInRegion; }
  bool DraggingStoryBoardItem() const { return m_press.dragging; }
  const std::u16string& GetTooltip() const;

  // Takes the story over and deletes the one before; null is ignored.
  void SetStory(Story* story);
  void ResetToEmptyStory() { SetStory(new Story); }
  const Story* GetStory() const { return m_story.get(); }

  // Playback. False when there is nothing to play, stop, pause or resume. Each shot takes two
  // frames longer than its duration.
  bool PlaybackStory(Story* story);
  bool PlaybackSequence(Sequence* sequence);
  bool PlaybackSingleShot(ShotSpecification* shot);
  // Afterwards the camera is put back. It can't be paused, only stopped.
  bool PreviewShot(ShotSpecification* shot, bool loop);
  bool StopPlayback();
  bool PausePlayback();
  bool ResumePlayback();
  // Flies to the key camera.
  bool TargetShot(ShotSpecification* shot);
  bool TargetSequence(Sequence* sequence);
  bool IsPlayingBack() const { return m_played.shot != nullptr; }
  bool IsPreviewing() const { return m_previewing; }

  // Editing, in mode Editing only. Shots must be those of the open sequence. A null target is the
  // end of the row.
  // From the present view, for a sequence of the story; it needs a shot editor.
  ShotSpecification* CreateShot(Sequence* sequence) { return CreateShot(sequence, false); }
  void EditShot(ShotSpecification* shot);
  // Its sequence goes with the last one.
  void DeleteShot(ShotSpecification* shot);
  void MoveShot(ShotSpecification* shot, ShotSpecification* target);
  void MoveSequence(Sequence* sequence, Sequence* target);
  // Null unless it is in the open sequence.
  Sequence* GetSequenceForShot(ShotSpecification* shot) const;

  // For the shot editor
  ShotSpecification* GetShotInShotEditor() const;
  void CloseShotEditor();
  // Gives the shot the measures that suit its type and its view; false for an unknown type.
  bool ResetShotToDefaults(ShotSpecification* shot);
  const DynamicIcon2D* GetThumbnail(ShotSpecification* shot) const;
  void RefreshThumbnail(Sequence* sequence, ShotSpecification* shot);

  // While a walk is recorded, the recorder takes all events and draws in place of the panel.
  bool CanRecordWalk() const;
  bool BeginRecordWalk();
  bool CancelRecordWalk();
  bool IsRecordingWalk() const { return m_walkRecorder != nullptr; }
  // The recorder's last call: it is deleted here.
  void WalkRecorded(WalkRecorder* recorder);

 protected:
  // Deletes the story, and lets go of all that belonged to it.
  void ClearAll();
  // Brings layout and hover up to date; the second one lays out anew.
  void Update();
  void RebuildDisplayElements();

 private:
  friend class StoryboardUndoCommand;

  enum class TitleButton { Play, Stop, Loop, Close, None };
  struct Press {
    bool down = false, dragging = false, inSequenceRow = false;
    Vector2 at;
    // Picked up with Ctrl
    Sequence* sequence = nullptr;
    ShotSpecification* shot = nullptr;
  };
  // A sheet of one grey over the whole view.
  struct Fade {
    float grey = 0, opacity = 0;
  };

  // Storyboard.cpp
  void RequestUpdate();
  void UpdateTextures();
  void DestroyWalkMessages();
  void LayOut();
  bool UpdatePosition();
  Box2 GetTitleButtonBounds(TitleButton button) const;
  const void* GetDraggedItem(const TileRow& row) const;
  ShotSpecification* GetSelectedShot(const Sequence* sequence) const;

  // StoryboardPlayback.cpp
  bool IsPaused() const { return m_paused.shot != nullptr; }
  // The audience sees no panel then, and the pointer finds none.
  bool IsPresenting() const { return m_mode == Presentation && IsPlayingBack(); }
  void LeavePreview();
  bool BeginPlayback(StoryPosition position);
  void EndPlayback();
  bool BeginShot(ShotSpecification& shot);
  void BeginRewindRecord();
  void EndRewindRecord();
  Fade StepPlayback();
  Fade GetFadeDuringShot(double elapsed) const;
  Fade AdvanceToNextShot();

  // StoryboardInput.cpp
  void NotifyUserAction(UserAction action);
  void PressTitleButton();
  void TogglePlayback();
  void ScrollByDrag(int dx);
  void UpdateOffset();
  void DropDraggedTile(const Press& press);
  void UpdateSelection();
  void ClickSequence(Sequence* sequence, TileRow::Button button);
  void ClickShot(Sequence* sequence, ShotSpecification* shot, TileRow::Button button);

  // StoryboardEditing.cpp
  void CreateSequence();
  ShotSpecification* CreateShot(Sequence* sequence, bool sequenceIsNew);
  void OpenSequence(Sequence* sequence);
  void GenerateSequenceName(const Story& story, Sequence& sequence);
  void GenerateShotName(const Sequence& sequence, ShotSpecification& shot);
  template <class Command, class... Arguments>
  void Perform(Arguments... arguments);
  // Call it before an item leaves the story: nothing may point to it afterwards.
  void Forget(Sequence* sequence);
  void Forget(ShotSpecification* shot);

  // StoryboardDraw.cpp
  void DrawFade(const Fade& fade);
  void DrawTitleBar();
  void DrawRow(const TileRow& row);
  void DrawTile(const TileRow& row, const DisplayElement& tile, bool highlighted);
  void DrawDraggedTile(const TileRow& row);
  int GetFrameTexture(const TileRow& row, const DisplayElement& tile, bool highlighted) const;
  bool IsPlayed(const TileRow& row, const DisplayElement& tile) const;
  bool IsAnythingDragged(const TileRow& row) const;

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  RewindHistory* m_rewindHistory = nullptr;
  ShotEditor* m_shotEditor = nullptr;
  UndoQueue* m_undoQueue = nullptr;
  ObserverSet<StoryboardObserver> m_observers;

  std::unique_ptr<Story> m_story;
  Sequence* m_openSequence = nullptr;
  std::map<const Sequence*, ShotSpecification*> m_selectedShots;
  ShotSpecification* m_menuShot = nullptr;

  Mode m_mode = Editing;
  bool m_visible = false, m_holdsTextures = false;
  int m_viewportWidth = 0, m_viewportHeight = 0;
  static constexpr int kPanelMargin = 15;
  Vector2 m_panel{kPanelMargin, kPanelMargin};  // its lower left corner
  int m_sequenceScroll = 0, m_shotScroll = 0;
  TileRow m_sequenceRow{DisplayElement::SequenceTile}, m_shotRow{DisplayElement::ShotTile};
  bool m_laidOut = false;
  TileIcons m_icons;
  std::array<std::u16string, 11> m_tooltips;
  DynamicIcon2D *m_idleWalkMessage = nullptr, *m_walkingMessage = nullptr;

  Vector2 m_pointer;
  bool m_mouseInRegion = false, m_ctrlHeld = false;
  TitleButton m_titleButton = TitleButton::None;  // under the pointer
  Press m_press;

  StoryPosition m_played, m_paused;  // at most one of them has a shot
  double m_pausedAfter = 0;          // seconds of the shot
  bool m_loop = false;
  bool m_previewing = false, m_previewLoops = false;
  CameraParameters m_cameraBeforePreview;
  bool m_rewindRecordOpen = false;
  std::unique_ptr<WalkRecorder> m_walkRecorder;
};

class StoryboardObserver {
 public:
  virtual ~StoryboardObserver() = default;
  virtual void OnShow(Storyboard::Mode mode) = 0;
  virtual void OnHide() = 0;
  // Called only while the storyboard is visible.
  virtual void OnModeChanged(Storyboard::Mode mode) = 0;
  // A Storyboard::UserAction, before it is carried out.
  virtual void OnUserAction(int action) = 0;
  virtual void OnShotCreated() = 0;
  // These four come before the first shot begins.
  virtual void OnPlaybackStory(Story* story) = 0;
  virtual void OnPlaybackSequence(Sequence* sequence) = 0;
  virtual void OnPlaybackSingleShot(ShotSpecification* shot) = 0;
  virtual void OnPreviewShot(ShotSpecification* shot, bool loop) = 0;
  // Stopped, paused or played to the end.
  virtual void OnStopPlayback() = 0;
  virtual void OnResumePlayback() = 0;
  virtual void OnTargetShot(ShotSpecification* shot) = 0;

 protected:
  explicit StoryboardObserver(Storyboard* storyboard) : m_storyboard(storyboard) {}
  Storyboard* GetStoryboard() const { return m_storyboard; }

 private:
  Storyboard* m_storyboard;
};

}  // namespace Orbitor
