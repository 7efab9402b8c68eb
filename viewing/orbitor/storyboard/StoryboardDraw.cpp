// Frames and buttons are pictures of the size of their tile. The lit form of a picture has the next
// number.
#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/hud/icons.h"
#include "viewing/orbitor/storyboard/ShotEditor.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/storyboard/WalkRecorder.h"

namespace Orbitor {
namespace {

constexpr int kPanel = 114, kOpenSequenceBackdrop = 116, kSelectedShotFrame = 110;
constexpr int kCloseButton = 129, kPauseButton = 132, kHeldPauseButton = 134, kPlayButton = 135,
              kLoopButton = 138, kNoLoopButton = 140, kStopButton = 142;

struct TilePictures {
  int frame, newFrame, play, pause, goTo, dropBar;
};
const TilePictures& picturesOf(const TileRow& row) {
  static constexpr TilePictures kSequence{102, 106, 127, 125, 123, 146};
  static constexpr TilePictures kShot{108, 112, 121, 119, 117, 145};
  return row.GetType() == DisplayElement::ShotTile ? kShot : kSequence;
}

// The opacity of what is being dragged, and of the tiles that are not there yet.
constexpr double kGhostOpacity = 0.4;

// The thumbnail leaves the foot of the tile to the label.
Box2 thumbnailBounds(const Box2& tile) {
  return {tile.center + Vector2(0, 9.5), tile.halfSize - Vector2(2, 9.5)};
}

Box2 labelBounds(const Box2& tile) {
  return {{tile.center.x, tile.Min().y + 8}, {tile.halfSize.x, 8}};
}

void drawIcon(Renderer& renderer, const DynamicIcon2D* icon, const Box2& bounds, double opacity) {
  if (!icon) return;
  DynamicIcon2D copy = *icon;  // a dragged tile shows the same icon twice
  copy.SetBounds(bounds);
  copy.SetOpacity(opacity);
  renderer.RenderDynamicIcon2D(&copy);
}

}  // namespace

void Storyboard::Draw() {
  if (m_walkRecorder) return m_walkRecorder->Draw();
  if (!m_orbitor || !m_renderer) return;
  DrawFade(StepPlayback());
  if (m_mode == Presentation || m_mouseInRegion)
    m_renderer->SetCursorID(IsPresenting() ? CursorID::Hidden : CursorID::Arrow);
  if (!m_visible || IsPresenting()) return;

  Update();
  const Vector2 half = Vector2(m_viewportWidth, m_viewportHeight) * 0.5;
  const RenderPass pass{*m_renderer, Box2(half, half), m_orbitor->GetCameraParameters(),
                        Renderer::RenderMode::Overlay};
  if (!pass) return;
  constexpr Vector2 kPanelHalfSize(256, 128);
  drawTexture(*m_renderer, TextureID{kPanel}, {m_panel + kPanelHalfSize, kPanelHalfSize});
  DrawTitleBar();
  for (const TileRow* row : {&m_sequenceRow, &m_shotRow}) DrawRow(*row);
  for (const TileRow* row : {&m_sequenceRow, &m_shotRow}) DrawDraggedTile(*row);
}

// Over the whole view, of which the panel may have only the room beside the cube.
void Storyboard::DrawFade(const Fade& fade) {
  if (fade.opacity <= 0) return;
  const Vector2 half = m_orbitor->GetApplicationParameters().GetViewportSize() * 0.5;
  const Box2 view(half, half);
  const RenderPass pass{*m_renderer, view, m_orbitor->GetCameraParameters(),
                        Renderer::RenderMode::Overlay};
  if (!pass) return;
  float corners[12];
  view.ToArray(corners, 0);
  const Renderer::MaterialParams material{fade.grey, fade.grey, fade.grey, fade.opacity};
  m_renderer->RenderGeometry(4, corners, nullptr, &material);
}

void Storyboard::DrawTitleBar() {
  const auto draw = [&](TitleButton button, int picture) {
    drawTexture(*m_renderer, TextureID{picture + (m_titleButton == button)},
                GetTitleButtonBounds(button));
  };
  if (IsPaused() && m_titleButton != TitleButton::Play)
    draw(TitleButton::Play, kHeldPauseButton);
  else
    draw(TitleButton::Play, IsPlayingBack() || IsPaused() ? kPauseButton : kPlayButton);
  draw(TitleButton::Stop, kStopButton);
  draw(TitleButton::Loop, m_loop ? kLoopButton : kNoLoopButton);
  draw(TitleButton::Close, kCloseButton);
}

void Storyboard::DrawRow(const TileRow& row) {
  for (std::size_t index : row.GetDrawingOrder()) {
    const DisplayElement& tile = row.GetTiles()[index];
    if (tile.selected && row.GetType() == DisplayElement::SequenceTile)
      drawTexture(*m_renderer, TextureID{kOpenSequenceBackdrop},
                  {{tile.bounds.center.x + 60, m_panel.y + 137}, Vector2(128)});
    DrawTile(row, tile, &tile == row.GetHighlighted());
    if (const auto& drop = row.GetDrop(); drop && drop->barTile == index) {
      const Vector2 toGap(drop->before == index ? -row.GetHalfPitch() : row.GetHalfPitch(), 0);
      drawTexture(*m_renderer, TextureID{picturesOf(row).dropBar},
                  {tile.bounds.center + toGap, {4, 2 * tile.bounds.halfSize.y}});
    }
  }
}

void Storyboard::DrawDraggedTile(const TileRow& row) {
  for (DisplayElement tile : row.GetTiles()) {
    if (!GetDraggedItem(row) || row.ItemOf(tile) != GetDraggedItem(row)) continue;
    tile.bounds.center = m_pointer;
    DrawTile(row, tile, false);
  }
}

void Storyboard::DrawTile(const TileRow& row, const DisplayElement& tile, bool highlighted) {
  const TileIcons::Icons icons = m_icons.Find(row.ItemOf(tile));
  // Both are null for the tile that makes a new item, while nothing is dragged.
  const double opacity = row.ItemOf(tile) == GetDraggedItem(row) ? kGhostOpacity : 1;
  drawIcon(*m_renderer, icons.thumbnail, thumbnailBounds(tile.bounds), opacity);
  drawTexture(*m_renderer, TextureID{GetFrameTexture(row, tile, highlighted)}, tile.bounds,
              opacity);
  if (highlighted && icons.thumbnail && !IsAnythingDragged(row)) {
    const auto draw = [&](TileRow::Button button, int picture) {
      drawTexture(*m_renderer, TextureID{picture + (row.GetHighlightedButton() == button)},
                  tile.bounds);
    };
    draw(TileRow::Play, IsPlayed(row, tile) ? picturesOf(row).pause : picturesOf(row).play);
    draw(TileRow::GoTo, picturesOf(row).goTo);
  }
  drawIcon(*m_renderer, icons.label, labelBounds(tile.bounds), tile.shot ? opacity : 1);
}

int Storyboard::GetFrameTexture(const TileRow& row, const DisplayElement& tile,
                                bool highlighted) const {
  const bool ofShot = row.GetType() == DisplayElement::ShotTile;
  const bool edited = ofShot && tile.selected && m_shotEditor && m_shotEditor->IsShown();
  if (edited || (ofShot && IsPlayed(row, tile))) return kSelectedShotFrame + highlighted;
  const bool hot = highlighted && !IsAnythingDragged(row);
  if (m_icons.Find(row.ItemOf(tile)).thumbnail) return picturesOf(row).frame + hot;
  return picturesOf(row).newFrame + (ofShot ? hot : highlighted);
}

bool Storyboard::IsPlayed(const TileRow& row, const DisplayElement& tile) const {
  if (row.GetType() == DisplayElement::ShotTile) return tile.shot && tile.shot == m_played.shot;
  return tile.sequence && tile.sequence == m_played.sequence;
}

bool Storyboard::IsAnythingDragged(const TileRow& row) const {
  return m_press.dragging || GetDraggedItem(row);
}

}  // namespace Orbitor
