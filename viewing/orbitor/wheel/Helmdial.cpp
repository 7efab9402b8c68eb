/*
 * Passes pointer, key and draw calls on to the wheel that is shown and to the welcome menu, and
 * reports to the observers. Input comes in through the On methods; a wheel opens, closes or
 * changes in SetActiveWheel, which leaves the details to ShowWheel and ShowNoWheel. m_activeWheel
 * picks the wheel out of m_wheels, and since NO_WHEEL lies past the end of that array it has to be
 * tested before it serves as an index. SetOrbitor and SetRenderer come before Create, because the
 * pivot ball that Create makes gets both pointers there.
 */
#include "viewing/orbitor/wheel/Helmdial.h"

#include <utility>

namespace Orbitor {
namespace {

using Observer = HelmdialObserver;

constexpr StringID kClosedMessage{32};
constexpr double kClosedMessageSeconds = 3, kTooltipTickSeconds = 0.5;
constexpr float kThumbnailPixels = 64, kThumbnailGapPixels = 4;

}  // namespace

// DrawOverlay shows the closing message while this timer runs, so another frame is all it takes to
// remove it.
void HelmdialCloseHUDTimer::OnTimer() {
  if (CameraOperations* orbitor = m_owner->GetOrbitor()) orbitor->RequestApplicationUpdate();
}

// Stopping here is not final: DrawOverlay starts the timer again once it finds a tooltip pending.
void HelmdialTooltipTimer::OnTimer() {
  TrackMenu* wheel = m_owner->GetActiveTrackMenu();
  if (wheel && wheel->UpdateTooltip() && wheel->GetOrbitor())
    wheel->GetOrbitor()->RequestApplicationUpdate();
  if (!wheel || !wheel->IsTooltipPending()) Stop();  // or the viewer would never come to rest
}

Helmdial::Helmdial() {
  m_history.SetThumbnailSize(kThumbnailPixels);
  m_history.SetThumbnailGapSize(kThumbnailGapPixels);
}

template <class Visit>
void Helmdial::ForEachMenu(Visit visit) {
  for (TrackMenu& wheel : m_wheels) visit(wheel);
  if (m_welcomeMenu) visit(*m_welcomeMenu);
}

void Helmdial::RequestUpdate() const {
  if (m_orbitor) m_orbitor->RequestApplicationUpdate();
}

void Helmdial::SetOrbitor(CameraOperations* orbitor) {
  m_orbitor = orbitor;
  m_history.SetOrbitor(orbitor);
  ForEachMenu([&](TrackMenu& menu) { menu.SetOrbitor(orbitor); });
}

void Helmdial::SetRenderer(Renderer* renderer) {
  m_renderer = renderer;
  m_history.SetRenderer(renderer);
  ForEachMenu([&](TrackMenu& menu) { menu.SetRenderer(renderer); });
}

void Helmdial::SetViewportSize(int width, int height) {
  m_history.SetViewportSize(width, height);
  ForEachMenu([&](TrackMenu& menu) { menu.SetViewportSize(width, height); });
}

std::unique_ptr<PivotBall> Helmdial::InstantiatePivotBall() {
  auto ball = std::make_unique<PivotBall>();
  ball->SetOrbitor(m_orbitor);
  ball->SetRenderer(m_renderer);
  return ball;
}

bool Helmdial::Create() {
  bool ok = true;
  m_closedMessage = {m_renderer, kClosedMessage};
  if (!m_pivotBall) {
    m_ownPivotBall = InstantiatePivotBall();
    m_pivotBall = m_ownPivotBall.get();
    // An override of InstantiatePivotBall may return null; that counts as success, and
    // DrawPivotBall tests for it.
    ok = !m_pivotBall || m_pivotBall->Create();
  }
  for (unsigned i = 0; i < kWheelCount && ok; ++i)
    ok = m_wheels[i].Create() && InitRegions(WheelType(i));
  // Suppressing wins: a welcome that has been seen comes back with alwaysShowWelcome, but not if
  // suppressWelcome is set too.
  const bool welcome = !m_parameters.suppressWelcome &&
                       (!m_parameters.welcomeSeen || m_parameters.alwaysShowWelcome);
  if (!welcome) m_welcomeMenu = nullptr;
  if (m_welcomeMenu) ok = ok && m_welcomeMenu->Create() && InitWelcome();
  UpdateSettings();
  return ok;
}

bool Helmdial::Destroy() {
  m_tooltipTimer.Stop();
  m_closeTimer.Stop();
  // Set directly and not through SetActiveWheel, so this starts no closing message and sends no
  // OnWheelClosed.
  m_activeWheel = NO_WHEEL;
  bool ok = true;
  // The call stands before ok, so that a menu that fails does not keep the later ones from being
  // destroyed.
  ForEachMenu([&](TrackMenu& menu) { ok = menu.Destroy() && ok; });
  m_history.ClearHistory();  // after the menus, which may end a move
  if (m_ownPivotBall) m_ownPivotBall->Destroy();
  m_ownPivotBall = nullptr;
  // A borrowed ball is forgotten but not destroyed; unless it is set again, the next Create makes
  // its own.
  m_pivotBall = nullptr;
  m_closedMessage = {};
  m_welcomeImage = ResourceIcon2D(TextureID::None);
  if (m_renderer) m_renderer->ApplyTextureUsage();
  return ok;
}

void Helmdial::UpdateSettings() {
  SetLargeWheelSize(m_parameters.largeWheelSize);
  SetMiniWheelSize(m_parameters.miniWheelSize);
  SetLargeWheelOpacity(m_parameters.largeWheelOpacity);
  SetMiniWheelOpacity(m_parameters.miniWheelOpacity);
  ApplyWalkSpeed();
}

void Helmdial::SetLargeWheelSize(int pixels) {
  m_parameters.largeWheelSize = pixels;
  for (TrackMenu& wheel : LargeWheels()) wheel.SetSize(pixels, pixels);
}

// A small wheel is itself the cursor.
void Helmdial::SetMiniWheelSize(int pixels) {
  m_parameters.miniWheelSize = pixels;
  for (TrackMenu& wheel : MiniWheels()) {
    wheel.SetSize(pixels, pixels);
    // At 64 pixels the pointer is hidden; from 128 on the arrow shows together with the wheel.
    wheel.visibleCursor =
        pixels >= HelmdialParameters::SIZE_MINI_LARGE ? CursorID::Arrow : CursorID::Hidden;
  }
}

void Helmdial::SetLargeWheelOpacity(float opacity) {
  m_parameters.largeWheelOpacity = opacity;
  for (TrackMenu& wheel : LargeWheels()) wheel.SetOpacity(opacity);
}

void Helmdial::SetMiniWheelOpacity(float opacity) {
  m_parameters.miniWheelOpacity = opacity;
  for (TrackMenu& wheel : MiniWheels()) wheel.SetOpacity(opacity);
}

// Both step by a tenth at low speeds and by a factor of 1.25 above, and round to tenths.
void Helmdial::IncrementWalkSpeed() {
  // From 0.5 the step gives 0.6. From 0.8 it gives ceil(10 - 0.1) = 10, that is 1.0; without the
  // 0.1 taken off, a tiny rounding error above 10 would make it 1.1.
  const double speed = m_parameters.walkSpeed;
  SetWalkSpeed(0.1 *
               (speed < 0.6 ? std::floor((speed + 0.1) * 10) : std::ceil(speed * 1.25 * 10 - 0.1)));
}

void Helmdial::DecrementWalkSpeed() {
  // From 1.3 the step gives floor(10.4 + 0.1) = 10, that is 1.0, which undoes an increment. From
  // 0.1 it gives 0, which SetWalkSpeed lifts back to 0.1.
  const double speed = m_parameters.walkSpeed;
  SetWalkSpeed(0.1 * std::floor(speed < 0.8 ? (speed - 0.1) * 10 : speed * 0.8 * 10 + 0.1));
}

void Helmdial::SetWalkSpeed(double speed) {
  m_parameters.walkSpeed = Math::Clamp(speed, HelmdialParameters::minimumSpeedFactor,
                                       HelmdialParameters::maximumSpeedFactor);
  ApplyWalkSpeed();
}

void Helmdial::ApplyWalkSpeed() const {
  if (m_orbitor)
    m_orbitor->GetApplicationParameters().SetFlyMoveMultiplier(
        ApplicationParameters::defaultFlyMoveMultiplier * m_parameters.walkSpeed);
}

void Helmdial::SetActiveWheel(WheelType type) {
  // As unsigned, a negative type becomes a large number, so this catches it as well as the unused
  // 7.
  if (unsigned(type) >= kWheelCount) type = NO_WHEEL;
  const bool changed = type != m_activeWheel;
  // Has to run while m_activeWheel still names the old wheel.
  if (TrackMenu* previous = GetActiveTrackMenu(); previous && changed) {
    previous->SetVisible(false);
    previous->SetActive(false);
  }
  m_activeWheel = type;
  // ShowWheel reads m_activeWheel for the default wheel and the size, so it must be set by now.
  type == NO_WHEEL ? ShowNoWheel() : ShowWheel(m_wheels[type]);
  if (m_renderer) m_renderer->ApplyTextureUsage();
  RequestUpdate();
  // The observers are told last, when the new state is in place. Showing the same wheel again runs
  // ShowWheel but reports no activation.
  if (type != NO_WHEEL && m_welcomeMenu) m_observers.Notify(&Observer::OnWelcomeDismissed);
  if (changed && type == NO_WHEEL) m_observers.Notify(&Observer::OnWheelClosed);
  if (changed && type != NO_WHEEL) m_observers.Notify(&Observer::OnWheelActivated, type);
}

void Helmdial::ShowNoWheel() {
  // A press on the wheel, such as the one that closed it, would otherwise keep the wheel key from
  // opening it again.
  m_pressedOnWheel = false;
  m_tooltipTimer.Stop();
  if (m_parameters.showMessages) m_closeTimer.Start(kClosedMessageSeconds, false);
}

void Helmdial::ShowWheel(TrackMenu& wheel) {
  m_defaultWheel = m_activeWheel;
  if (m_welcomeMenu) {
    m_welcomeMenu->SetVisible(false);
    m_welcomeMenu->SetActive(false);
    m_welcomeMenu->SetEnabled(false);
  }
  // While it was closed it has missed the keys, and unless it was the default wheel the pointer.
  if (wheel.IsModifierADown() != m_modifierAHeld)
    m_modifierAHeld ? wheel.OnKeyDown(KeyID::Shift) : wheel.OnKeyUp(KeyID::Shift);
  if (wheel.IsModifierBDown() != m_modifierBHeld)
    m_modifierBHeld ? wheel.OnKeyDown(KeyID::Ctrl) : wheel.OnKeyUp(KeyID::Ctrl);
  if (m_mouse && !wheel.GetActive()) wheel.OnMouseMove(int(m_mouse->x), int(m_mouse->y));

  wheel.SetVisible(true);
  // Setting the size anew picks up one that was written to the parameters since the last
  // UpdateSettings.
  const int pixels =
      IsLargeWheel(m_activeWheel) ? m_parameters.largeWheelSize : m_parameters.miniWheelSize;
  wheel.SetSize(pixels, pixels);
}

void Helmdial::SetDefaultWheelType(WheelType type) {
  if (m_activeWheel == NO_WHEEL && unsigned(type) < kWheelCount) m_defaultWheel = type;
}

void Helmdial::SetVisible(bool visible) {
  if (std::exchange(m_visible, visible) != visible) RequestUpdate();
}

void Helmdial::SetEnabled(bool enabled) {
  for (TrackMenu& wheel : m_wheels)
    if (!wheel.IsLeftButtonDown()) wheel.SetEnabled(enabled);
}

bool Helmdial::GetEnabled() const {
  return m_activeWheel != NO_WHEEL && m_wheels[m_activeWheel].GetEnabled();
}

CursorID Helmdial::GetCurrentCursor() const {
  return m_activeWheel == NO_WHEEL ? CursorID::Arrow : m_wheels[m_activeWheel].visibleCursor;
}

bool Helmdial::WantCursorWrapping() {
  // Relies on GetActiveRegion giving a region even for a wheel without wedges, as OnLeftMouseDown
  // does too.
  return GetActiveTrackMenu() && GetActiveTrackMenu()->GetActiveRegion()->wrapCursor;
}

bool Helmdial::OpenMenu() {
  return m_visible && GetActiveTrackMenu() && GetActiveTrackMenu()->OpenMenu();
}

bool Helmdial::OnLeftMouseDown(int x, int y) {
  m_mousePressed = true;
  m_dragActive = m_welcomeClickTaken = false;
  m_pressedRegionId = -1;
  if (IsWelcomeVisible()) {
    m_welcomeMenu->OnLeftMouseDown(x, y);
    if (ClickWelcome()) return true;
  }
  // The region id is still -1 here, so a press that is not taken leads to no click or drag report.
  if (!GetEnabled() || !m_orbitor) return false;
  TrackMenu& wheel = *GetActiveTrackMenu();
  // Noted at the press, so that the reports name the wedge where it began, wherever the pointer
  // goes.
  m_pressedRegionId = wheel.GetActiveRegion()->id;
  m_modifierAAtPress = wheel.IsModifierADown();
  m_modifierBAtPress = wheel.IsModifierBDown();
  wheel.OnLeftMouseDown(x, y);
  // The two flags differ in how long they last: m_pressCaptured ends with the release,
  // m_pressedOnWheel with another key or with the closing of the wheel.
  return m_pressedOnWheel = m_pressCaptured = true;
}

bool Helmdial::OnMouseMove(int x, int y) {
  m_mouse = Vector2(x, y);
  // There is no minimum distance: the first move after the press begins the drag, and m_dragActive
  // keeps it from being reported twice.
  if (m_mousePressed && !m_dragActive && m_pressedRegionId >= 0) {
    m_dragActive = true;
    m_observers.Notify(&Observer::OnRegionDragBegin, m_pressedRegionId);
  }
  // While none is shown the default wheel follows the pointer, so that it is in place when the key
  // opens it.
  m_wheels[m_activeWheel != NO_WHEEL ? m_activeWheel : m_defaultWheel].OnMouseMove(x, y);
  if (IsWelcomeVisible()) {
    m_welcomeMenu->OnMouseMove(x, y);
    UpdateWelcome();
  }
  return m_dragActive && GetEnabled();
}

bool Helmdial::OnLeftMouseUp(int x, int y) {
  // Read and cleared first, because the answer is about the press, whatever the release does to
  // the wheel.
  const bool captured = std::exchange(m_pressCaptured, false);
  if (m_mousePressed && m_pressedRegionId >= 0)
    m_dragActive ? m_observers.Notify(&Observer::OnRegionDragEnd)
                 : m_observers.Notify(&Observer::OnRegionClicked, m_pressedRegionId);
  m_mousePressed = m_dragActive = false;
  // The wheel that this click opened has not had the press, so it must not get the release.
  if (std::exchange(m_welcomeClickTaken, false)) return captured;

  if (TrackMenu* wheel = GetActiveTrackMenu()) {
    wheel->OnLeftMouseUp(x, y);
    // A wedge that took over during the drag has not heard that the key went up.
    if (m_modifierAAtPress && !wheel->IsModifierADown()) OnKeyUp(KeyID::Shift);
    if (m_modifierBAtPress && !wheel->IsModifierBDown()) OnKeyUp(KeyID::Ctrl);
  }
  m_modifierAAtPress = m_modifierBAtPress = false;
  // Asked for anew, since the release may have closed the wheel.
  if (GetActiveTrackMenu() && m_orbitor) m_orbitor->ConstrainPivotToViewport();
  if (m_welcomeMenu) m_welcomeMenu->OnLeftMouseUp(x, y);
  return captured;
}

bool Helmdial::OnKeyDown(KeyID key) {
  if (key == KeyID::Wheel) return true;
  OnKey(key, true);
  if (GetActiveTrackMenu() && !GetActiveTrackMenu()->IsLeftButtonDown()) m_pressedOnWheel = false;
  return m_pressCaptured;
}

bool Helmdial::OnKeyUp(KeyID key) {
  if (key != KeyID::Wheel) {
    OnKey(key, false);
    return m_pressCaptured;
  }
  const TrackMenu* wheel = GetActiveTrackMenu();
  // The key toggles at its release. After a click on a wedge it does nothing until another key has
  // gone down.
  if (!m_pressedOnWheel && !(wheel && wheel->IsLeftButtonDown()))
    SetActiveWheel(wheel ? NO_WHEEL : m_defaultWheel);
  return true;
}

void Helmdial::OnKey(KeyID key, bool down) {
  // Recorded even while no wheel is shown; ShowWheel brings the wheel that opens up to date from
  // these.
  if (key == KeyID::Shift) m_modifierAHeld = down;
  if (key == KeyID::Ctrl) m_modifierBHeld = down;
  // The regions are swapped before the wheel gets the key, so that it finds the right one enabled.
  SwapAlternates(key, down);
  if (m_visible && GetActiveTrackMenu())
    m_observers.Notify(down ? &Observer::OnKeyDown : &Observer::OnKeyUp, key);
  if (TrackMenu* wheel = GetActiveTrackMenu()) down ? wheel->OnKeyDown(key) : wheel->OnKeyUp(key);
}

void Helmdial::Draw() {
  DrawPivotBall();
  DrawOverlay();
}

void Helmdial::DrawPivotBall() {
  if (m_visible && GetActiveTrackMenu() && m_pivotBall) m_pivotBall->Draw();
}

void Helmdial::DrawOverlay() {
  if (!m_visible) return;
  if (TrackMenu* wheel = GetActiveTrackMenu()) {
    wheel->Draw();
    if (wheel->IsTooltipPending() && !m_tooltipTimer.IsRunning())
      m_tooltipTimer.Start(kTooltipTickSeconds, true);
  } else if (m_closeTimer.IsRunning() && m_parameters.showMessages) {
    DrawClosedMessage();
  }
  if (IsWelcomeVisible()) m_welcomeMenu->Draw();
}

void Helmdial::DrawClosedMessage() {
  DynamicIcon2D* message = m_closedMessage.Get();
  if (!message || !m_orbitor) return;
  // This wheel need not be shown: it lends its viewport size, which SetViewportSize gives to all
  // of them, and its overlay pass.
  const TrackMenu& wheel = m_wheels[VIEW_OBJECT];
  message->SetPosition({wheel.GetViewportWidth() / 2.0, message->GetHeight()});
  if (const RenderPass pass = wheel.BeginOverlay()) m_renderer->RenderDynamicIcon2D(message);
}

}  // namespace Orbitor
