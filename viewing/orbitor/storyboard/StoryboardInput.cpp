// The pointer and the keys on the storyboard. The title bar acts on the press, tiles on the
// release; a drag scrolls a row, or with Ctrl carries a tile.
#include <algorithm>
#include <utility>

#include "viewing/orbitor/storyboard/ShotEditor.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/storyboard/WalkRecorder.h"

namespace Orbitor {
namespace {

// Pixels
constexpr double kDragThreshold = 3;
constexpr double kSequenceRowTop = 143;  // above the corner of the panel
constexpr int kKeyScroll = 5;

}  // namespace

void Storyboard::NotifyUserAction(UserAction action) {
  m_observers.Notify(&StoryboardObserver::OnUserAction, int(action));
}

bool Storyboard::OnLeftMouseDown(int x, int y) {
  if (m_walkRecorder) return m_walkRecorder->OnLeftMouseDown(x, y);
  if (!m_visible || IsPresenting() || !m_mouseInRegion) return false;
  m_pointer = Vector2(x, y);
  if (m_press.down) return false;
  m_press = {.down = true, .inSequenceRow = y < m_panel.y + kSequenceRowTop, .at = m_pointer};
  if (!m_ctrlHeld)
    PressTitleButton();
  else if (const DisplayElement* tile = m_shotRow.GetHighlighted())
    m_press.shot = tile->shot;
  else if (const DisplayElement* tile = m_sequenceRow.GetHighlighted())
    m_press.sequence = tile->sequence;
  RequestUpdate();
  return true;
}

void Storyboard::PressTitleButton() {
  switch (m_titleButton) {
    case TitleButton::Play:
      NotifyUserAction(IsPlayingBack() ? StoryPaused : IsPaused() ? StoryResumed : StoryPlayed);
      TogglePlayback();
      break;
    case TitleButton::Stop:
      NotifyUserAction(StoryStopped);
      StopPlayback();
      break;
    case TitleButton::Loop:
      NotifyUserAction(m_loop ? LoopSwitchedOff : LoopSwitchedOn);
      m_loop = !m_loop;
      break;
    case TitleButton::Close:
      NotifyUserAction(PanelClosed);
      StopPlayback();
      SetVisible(false);
      break;
    case TitleButton::None:
      break;
  }
}

void Storyboard::TogglePlayback() {
  if (!PausePlayback() && !ResumePlayback()) PlaybackStory(m_story.get());
}

bool Storyboard::OnMouseMove(int x, int y) {
  if (m_walkRecorder) return m_walkRecorder->OnMouseMove(x, y);
  if (!m_visible) return false;
  const int dx = x - int(m_pointer.x);
  m_pointer = Vector2(x, y);
  if (m_press.down && (m_pointer - m_press.at).Length() > kDragThreshold) m_press.dragging = true;
  if (m_press.dragging && !m_ctrlHeld) ScrollByDrag(dx);
  Update();
  if (m_press.shot || m_press.sequence) RequestUpdate();
  return m_press.dragging && m_ctrlHeld;
}

void Storyboard::ScrollByDrag(int dx) {
  if (m_press.inSequenceRow) {
    m_sequenceScroll += dx;
    if (dx < 0) m_shotScroll -= dx;
  } else if (m_shotRow.HasStack(dx < 0 ? DisplayElement::StackedRight
                                       : DisplayElement::StackedLeft)) {
    m_shotScroll += dx;
  }
  m_shotScroll = std::min(m_shotScroll, 0);
  m_laidOut = false;
}

bool Storyboard::OnLeftMouseUp(int x, int y) {
  if (m_walkRecorder) return m_walkRecorder->OnLeftMouseUp(x, y);
  if (!m_visible) return false;
  m_pointer = Vector2(x, y);
  if (!m_press.down) return false;
  const Press press = std::exchange(m_press, {});
  if (press.shot || press.sequence)
    DropDraggedTile(press);
  else if (!m_ctrlHeld && !press.dragging)
    UpdateSelection();
  UpdateOffset();
  return true;
}

void Storyboard::DropDraggedTile(const Press& press) {
  const TileRow& row = press.shot ? m_shotRow : m_sequenceRow;
  if (!row.GetDrop()) return;
  const DisplayElement target = row.GetTiles()[row.GetDrop()->before];
  if (press.shot)
    MoveShot(press.shot, target.shot);
  else
    MoveSequence(press.sequence, target.sequence);
}

void Storyboard::UpdateOffset() {
  m_sequenceScroll = TileRow::ClampSequenceScroll(
      m_sequenceScroll, m_story ? m_story->GetSequenceCount() : 0, m_viewportWidth);
  RebuildDisplayElements();
}

// The arguments are copied out of the tile, since acting lays the tiles out anew.
void Storyboard::UpdateSelection() {
  if (const DisplayElement* tile = m_sequenceRow.GetHighlighted())
    ClickSequence(tile->sequence, m_sequenceRow.GetHighlightedButton());
  else if (const DisplayElement* tile = m_shotRow.GetHighlighted())
    ClickShot(tile->sequence, tile->shot, m_shotRow.GetHighlightedButton());
}

void Storyboard::ClickSequence(Sequence* sequence, TileRow::Button button) {
  if (!sequence) {
    NotifyUserAction(SequenceCreated);
    CreateSequence();
  } else if (button == TileRow::GoTo) {
    NotifyUserAction(SequenceTargeted);
    TargetSequence(sequence);
  } else if (button == TileRow::Body) {
    const bool closing = sequence == m_openSequence;
    NotifyUserAction(closing ? SequenceClosed : SequenceOpened);
    OpenSequence(closing ? nullptr : sequence);
    if (ShotSpecification* selected = GetSelectedShot(sequence); selected && m_shotEditor)
      m_shotEditor->SetShot(sequence, selected);
  } else if (sequence == m_played.sequence) {
    NotifyUserAction(SequencePaused);
    PausePlayback();
  } else if (sequence == m_paused.sequence) {
    NotifyUserAction(SequenceResumed);
    ResumePlayback();
  } else {
    NotifyUserAction(SequencePlayed);
    PlaybackSequence(sequence);
  }
}

void Storyboard::ClickShot(Sequence* sequence, ShotSpecification* shot, TileRow::Button button) {
  if (!shot) {
    NotifyUserAction(ShotCreated);
    CreateShot(sequence);
  } else if (button == TileRow::GoTo) {
    NotifyUserAction(ShotTargeted);
    TargetShot(shot);
  } else if (button == TileRow::Body) {
    if (shot == GetSelectedShot(sequence)) return;
    NotifyUserAction(ShotSelected);
    m_selectedShots[sequence] = shot;
    if (m_shotEditor) m_shotEditor->SetShot(sequence, shot);
  } else if (shot == m_played.shot) {
    NotifyUserAction(ShotPaused);
    PausePlayback();
  } else if (shot == m_paused.shot) {
    NotifyUserAction(ShotResumed);
    ResumePlayback();
  } else {
    NotifyUserAction(ShotPlayed);
    PlaybackSingleShot(shot);
  }
}

bool Storyboard::OnKeyDown(KeyID key) {
  if (m_walkRecorder) return m_walkRecorder->OnKeyDown(key);
  if (!m_visible) return false;
  if (key == KeyID::Ctrl) m_ctrlHeld = true;
  if (key == kDeleteKey) DeleteShot(GetSelectedShot(m_openSequence));
  if (key == kStopKey) StopPlayback();
  if (key == kPlayKey) TogglePlayback();
  if (key == kScrollRightKey || key == kScrollLeftKey) {
    m_sequenceScroll += key == kScrollRightKey ? kKeyScroll : -kKeyScroll;
    UpdateOffset();
  }
  Update();
  return false;
}

bool Storyboard::OnKeyUp(KeyID key) {
  if (key == KeyID::Ctrl) m_ctrlHeld = false;
  return m_walkRecorder && m_walkRecorder->OnKeyUp(key);
}

bool Storyboard::OpenMenu() {
  if (m_mode != Editing || !m_mouseInRegion || m_press.down || !m_renderer) return false;
  const DisplayElement* tile = m_shotRow.GetHighlighted();
  m_menuShot = tile ? tile->shot : nullptr;
  if (!m_menuShot) return false;
  m_renderer->ShowMenu(MenuID::Storyboard);
  return true;
}

}  // namespace Orbitor
