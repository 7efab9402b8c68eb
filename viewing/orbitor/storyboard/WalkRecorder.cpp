/*
 * Turns a press, drag and release into a walk and keeps the camera of each frame in m_steps. A
 * walk is a chain of stretches, of flying or of changing height, and each runs one camera
 * operation and one rewind step. The mouse and key handlers steer that operation, while the
 * orbitor reports its frames back through the observer methods. CurrentOperation follows
 * m_heightMode, so the flag may change only between two stretches.
 */
#include "viewing/orbitor/storyboard/WalkRecorder.h"

#include <algorithm>

#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/hud/heightGauge.h"
#include "viewing/orbitor/hud/icons.h"
#include "viewing/orbitor/operations/FlyOperation.h"
#include "viewing/orbitor/operations/moveOperations.h"
#include "viewing/orbitor/rewind/NavigationStep.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/tools/WalkTool.h"

namespace Orbitor {

WalkRecorder::WalkRecorder(const Context& context) : m_context(context) {
  for (TextureID id : {WalkTool::kMarkTexture, kHeightGauge, kHeightStartHandle, kHeightHandle})
    m_textures.emplace_back(&context.renderer, id);
  context.renderer.ApplyTextureUsage();
}

void WalkRecorder::OnPerformOperation(OperationType, double elapsedSeconds,
                                      const CameraParameters& camera) {
  m_steps.push_back({elapsedSeconds, camera});
  m_steps.back().camera.inShot = false;
}

void WalkRecorder::OnEndOperation(OperationType) {
  m_context.renderer.SetCursorID(CursorID::Arrow);
}

void WalkRecorder::BeginStretch(const Pixel& from) {
  // The operations take y running down: in a viewport 800 high, 160 becomes 639.
  m_context.orbitor.BeginOperation(CurrentOperation(), from.x, FlipY(from.y));
  NavigationStep(&m_context.orbitor, m_context.rewindHistory).Begin();
}

void WalkRecorder::EndStretch() {
  m_context.orbitor.EndOperation(CurrentOperation());
  NavigationStep(&m_context.orbitor, m_context.rewindHistory).End();
}

// Called by the release and again by the destructor, so the second call has to do nothing. The
// stretch ends while m_heightMode still names its operation and the observer is still registered,
// or OnEndOperation could not put the arrow cursor back.
void WalkRecorder::EndWalk() {
  if (!m_walking) return;
  EndStretch();
  m_walking = m_heightMode = false;
  m_context.orbitor.RemoveOperationObserver(this);
}

bool WalkRecorder::OnLeftMouseDown(int x, int y) {
  m_mouse = {x, y};
  if (m_walking) return false;
  m_walking = true;
  // Low in the view, with room above it for going fast.
  m_walkOrigin = m_mouse = {m_context.viewportWidth / 2, m_context.viewportHeight / 5};
  // Moves the pointer itself to the mark, (500, 160) in a viewport of 1000 x 800, wherever the
  // press was.
  m_context.renderer.SetMousePosition(m_mouse.x, m_mouse.y);
  BeginStretch(m_walkOrigin);
  m_context.orbitor.AddOperationObserver(this);
  m_startCamera = m_context.orbitor.QuerySettledCamera();
  return false;
}

bool WalkRecorder::OnMouseMove(int x, int y) {
  m_mouse = {x, y};
  if (m_walking) m_context.orbitor.UpdateOperationParams(x, FlipY(y), CurrentOperation());
  return false;
}

bool WalkRecorder::OnLeftMouseUp(int x, int y) {
  m_mouse = {x, y};
  if (!m_walking) return false;
  EndWalk();
  m_context.storyboard.WalkRecorded(this);  // deletes this
  return false;
}

bool WalkRecorder::OnKeyDown(KeyID key) {
  if (key == KeyID::Shift) SetHeightMode(true);
  // The walk is still under way at this point; the destructor ends it.
  if (key == KeyID::Cancel && m_walking) m_context.storyboard.CancelRecordWalk();  // deletes this
  return false;
}

bool WalkRecorder::OnKeyUp(KeyID key) {
  if (key == KeyID::Shift) SetHeightMode(false);
  return false;
}

// A held key may repeat, so an unchanged mode returns early. Otherwise the old stretch ends under
// the old flag and the next begins under the new one: rising starts from the pointer, walking from
// its first mark again. GetHeight comes last because it reads the operation just begun.
void WalkRecorder::SetHeightMode(bool on) {
  if (!m_walking || m_heightMode == on) return;
  EndStretch();
  m_heightMode = on;
  BeginStretch(on ? m_mouse : m_walkOrigin);
  m_heightAnchor = m_mouse;
  m_heightOrigin = GetHeight(0.5);
}

double WalkRecorder::GetHeight(double otherwise) const {
  // A null operation stays null through the cast, so `otherwise` covers that case as well as
  // another type.
  const auto* height = dynamic_cast<const HeightOperation*>(
      m_context.orbitor.GetActiveOperation(OperationType::Height));
  return height ? height->GetHeightFraction() : otherwise;
}

void WalkRecorder::Draw() {
  CameraOperations& orbitor = m_context.orbitor;
  Renderer& renderer = m_context.renderer;
  const Vector2 half = Vector2(m_context.viewportWidth, m_context.viewportHeight) * 0.5;
  if (const RenderPass pass{renderer, Box2(half, half), orbitor.GetCameraParameters(),
                            Renderer::RenderMode::Overlay}) {
    if (!m_walking) {
      DrawLabel(m_context.idleLabel);
    } else if (m_heightMode) {
      DrawHeightScale();
    } else {
      const Vector2 deadZone(orbitor.GetApplicationParameters().FlyDeadZoneRadius);
      drawTexture(renderer, WalkTool::kMarkTexture,
                  {Vector2(m_walkOrigin.x, m_walkOrigin.y), deadZone});
      DrawLabel(m_context.walkingLabel);
    }
  }
  const auto* fly =
      dynamic_cast<const FlyOperation*>(orbitor.GetActiveOperation(OperationType::Fly));
  if (m_heightMode)
    renderer.SetCursorID(CursorID::Hidden);
  else if (m_walking && fly)
    renderer.SetCursorID(fly->GetCursorID());
}

void WalkRecorder::DrawLabel(DynamicIcon2D* label) {
  if (!label) return;
  label->SetPosition({m_context.viewportWidth / 2.0, label->GetHeight()});
  m_context.renderer.RenderDynamicIcon2D(label);
}

void WalkRecorder::DrawHeightScale() {
  const Vector2 center(wrapIntoViewport(m_heightAnchor.x, std::max(m_context.viewportWidth, 1)),
                       wrapIntoViewport(m_heightAnchor.y, std::max(m_context.viewportHeight, 1)));
  // Without an active height operation both heights are equal, and the gauge shows no change.
  drawHeightGauge(m_context.renderer, center, m_heightOrigin, GetHeight(m_heightOrigin));
}

}  // namespace Orbitor
