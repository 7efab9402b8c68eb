// The life of the storyboard, its layout and its hover state. The other Storyboard*.cpp hold the
// rest.
#include "viewing/orbitor/storyboard/Storyboard.h"

#include <utility>

#include "viewing/orbitor/common/UndoQueue.h"
#include "viewing/orbitor/storyboard/ShotEditor.h"
#include "viewing/orbitor/storyboard/WalkRecorder.h"

namespace Orbitor {
namespace {

constexpr int kFirstTexture = 102, kLastTexture = 146;
constexpr int kIdleWalkMessage = 9, kWalkingMessage = 34;

// Their texts follow one another from kFirstTooltip.
constexpr int kFirstTooltip = 75;
enum Tooltip {
  PlayShotTip,
  PlaySequenceTip,
  PlayStoryTip,
  PauseTip,
  StopTip,
  LoopIsOffTip,
  LoopIsOnTip,
  CloseTip,
  GoToTip,
  NewSequenceTip,
  NewShotTip,
};

// The title bar, from the corner of the panel.
constexpr Box2 kTitleBar({100, 243}, {93, 16});
constexpr double kTitleButtonX[] = {100, 121, 142, 175};

}  // namespace

Storyboard::Storyboard() = default;

Storyboard::~Storyboard() = default;

void Storyboard::SetRenderer(Renderer* renderer) {
  m_renderer = renderer;
  m_icons.SetRenderer(renderer);
}

bool Storyboard::Create() {
  ResetToEmptyStory();
  if (!m_renderer) return true;
  DestroyWalkMessages();
  m_idleWalkMessage = m_renderer->CreateMessageHUDByID(kIdleWalkMessage);
  m_walkingMessage = m_renderer->CreateMessageHUDByID(kWalkingMessage);
  for (std::size_t i = 0; i < m_tooltips.size(); ++i)
    m_tooltips[i] = m_renderer->GetString(StringID(kFirstTooltip + i));
  UpdateTextures();  // it may have been shown before it had a renderer
  return true;
}

bool Storyboard::Destroy() {
  ClearAll();
  SetShotEditor(nullptr);
  DestroyWalkMessages();
  SetVisible(false);
  if (m_renderer) m_renderer->ApplyTextureUsage();  // frees the pictures of a walk
  return true;
}

void Storyboard::DestroyWalkMessages() {
  for (DynamicIcon2D** message : {&m_idleWalkMessage, &m_walkingMessage})
    if (*message && m_renderer) m_renderer->DestroyDynamicIcon(*message);
}

void Storyboard::UpdateTextures() {
  if (!m_renderer || std::exchange(m_holdsTextures, m_visible) == m_visible) return;
  for (int id = kFirstTexture; id <= kLastTexture; ++id)
    m_renderer->WantTexture(TextureID{id}, m_visible);
  m_renderer->ApplyTextureUsage();
}

void Storyboard::SetStory(Story* story) {
  if (!story || story == m_story.get()) return;
  ClearAll();
  m_story.reset(story);
  RebuildDisplayElements();
}

void Storyboard::ClearAll() {
  StopPlayback();
  EndRewindRecord();
  CancelRecordWalk();
  CloseShotEditor();
  if (m_undoQueue) m_undoQueue->Clear();
  m_sequenceScroll = m_shotScroll = 0;
  m_openSequence = m_press.sequence = nullptr;
  m_menuShot = m_press.shot = nullptr;
  m_selectedShots.clear();
  m_icons.Clear();
  m_story.reset();
  RebuildDisplayElements();
}

void Storyboard::SetVisible(bool visible) {
  if (std::exchange(m_visible, visible) == visible) return;
  Update();
  RequestUpdate();
  if (visible) {
    m_observers.Notify(&StoryboardObserver::OnShow, m_mode);
  } else {
    // No further event will come to end these.
    m_mouseInRegion = m_ctrlHeld = false;
    m_press = {};
    CloseShotEditor();
    m_observers.Notify(&StoryboardObserver::OnHide);
  }
  UpdateTextures();
}

void Storyboard::SetMode(Mode mode) {
  if (std::exchange(m_mode, mode) == mode) return;
  RebuildDisplayElements();
  RequestUpdate();
  if (mode == Presentation) CloseShotEditor();
  if (m_visible) m_observers.Notify(&StoryboardObserver::OnModeChanged, mode);
}

void Storyboard::SetPosition(int x, int y) {
  const Vector2 panel(x + kPanelMargin, y + kPanelMargin);
  if (std::exchange(m_panel, panel) != panel) RebuildDisplayElements();
}

void Storyboard::SetViewportSize(int width, int height) {
  m_viewportWidth = width;
  m_viewportHeight = height;
  m_laidOut = false;
  if (m_visible) RequestUpdate();
}

void Storyboard::RequestUpdate() {
  if (m_orbitor) m_orbitor->RequestApplicationUpdate();
}

void Storyboard::RebuildDisplayElements() {
  m_sequenceRow.Clear();  // at once: they may show what has just left the story
  m_shotRow.Clear();
  m_laidOut = false;
  Update();
}

void Storyboard::Update() {
  if (!m_visible) return;
  const bool layingOut = !std::exchange(m_laidOut, true);
  if (layingOut) LayOut();
  if (UpdatePosition() || layingOut) RequestUpdate();
}

void Storyboard::LayOut() {
  if (!m_story) return;
  TileRow::Frame frame{m_panel, m_viewportWidth, m_sequenceScroll, m_mode == Editing};
  m_sequenceRow.LayOutSequences(*m_story, m_openSequence, frame);
  frame.scroll = m_shotScroll;
  if (const DisplayElement* open = m_sequenceRow.GetSelected())
    m_shotRow.LayOutShots(*open, GetSelectedShot(m_openSequence), frame);
  for (const DisplayElement& tile : m_sequenceRow.GetTiles())
    if (tile.sequence) m_icons.Prepare(*tile.sequence);
  for (const DisplayElement& tile : m_shotRow.GetTiles())
    if (tile.shot) m_icons.Prepare(*tile.shot);
}

bool Storyboard::UpdatePosition() {
  const auto before = std::pair(m_titleButton, m_mouseInRegion);
  m_titleButton = TitleButton::None;
  for (TitleButton button :
       {TitleButton::Play, TitleButton::Stop, TitleButton::Loop, TitleButton::Close})
    if (GetTitleButtonBounds(button).IsPointInside(m_pointer)) m_titleButton = button;
  m_mouseInRegion = kTitleBar.IsPointInside(m_pointer - m_panel);
  bool changed = false;
  for (TileRow* row : {&m_sequenceRow, &m_shotRow}) {
    changed |= row->UpdateHover(m_pointer, GetDraggedItem(*row));
    m_mouseInRegion |= row->IsNear(m_pointer) || GetDraggedItem(*row);
  }
  return changed || before != std::pair(m_titleButton, m_mouseInRegion);
}

Box2 Storyboard::GetTitleButtonBounds(TitleButton button) const {
  return {m_panel + Vector2(kTitleButtonX[int(button)], kTitleBar.center.y), Vector2(8)};
}

const void* Storyboard::GetDraggedItem(const TileRow& row) const {
  return row.ItemOf({.sequence = m_press.sequence, .shot = m_press.shot, .bounds = {}});
}

ShotSpecification* Storyboard::GetSelectedShot(const Sequence* sequence) const {
  const auto found = m_selectedShots.find(sequence);
  return found == m_selectedShots.end() ? nullptr : found->second;
}

const std::u16string& Storyboard::GetTooltip() const {
  static const std::u16string kNone;
  if (!m_visible || IsPresenting() || m_tooltips[PlayShotTip].empty() || m_press.shot ||
      m_press.sequence)
    return kNone;
  if (m_titleButton == TitleButton::Play)
    return m_tooltips[IsPlayingBack() ? PauseTip : PlayStoryTip];
  if (m_titleButton == TitleButton::Stop) return m_tooltips[StopTip];
  if (m_titleButton == TitleButton::Loop) return m_tooltips[m_loop ? LoopIsOnTip : LoopIsOffTip];
  if (m_titleButton == TitleButton::Close) return m_tooltips[CloseTip];

  const bool ofShot = !m_sequenceRow.GetHighlighted();
  const TileRow& row = ofShot ? m_shotRow : m_sequenceRow;
  const DisplayElement* tile = row.GetHighlighted();
  if (!tile) return kNone;
  if (!row.ItemOf(*tile)) return m_tooltips[ofShot ? NewShotTip : NewSequenceTip];
  if (row.GetHighlightedButton() == TileRow::GoTo) return m_tooltips[GoToTip];
  if (row.GetHighlightedButton() == TileRow::Body)
    return ofShot ? tile->shot->GetName() : tile->sequence->GetName();
  return m_tooltips[IsPlayed(row, *tile) ? PauseTip : ofShot ? PlayShotTip : PlaySequenceTip];
}

}  // namespace Orbitor
