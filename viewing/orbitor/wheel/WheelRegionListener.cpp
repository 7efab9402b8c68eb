/*
 * Gives the listeners of a wheel's wedges what they have in common: textures and texts held while
 * the menu is active, control over the menu's visibility, and the pivot ball and messages. Camera
 * operations and renderer are asked of the menu at each call rather than kept, so a replaced one
 * is picked up at once. Buttons build on this by pinning the menu during a press and acting at the
 * release.
 */
#include "viewing/orbitor/wheel/WheelRegionListener.h"

#include "viewing/orbitor/tools/Tool.h"
#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {

void WheelRegionListener::OnTrackMenuActivate(bool active) {
  // Releasing first means that a repeated activation takes everything afresh instead of adding a
  // second set. An icon pointer got from Hold must not be used after this until HoldResources has
  // set it again.
  m_heldTextures.clear();
  m_heldTexts.clear();
  if (active) HoldResources();
}

void WheelRegionListener::Hold(std::initializer_list<TextureID> textures) {
  for (TextureID texture : textures) m_heldTextures.emplace_back(m_menu->GetRenderer(), texture);
}

DynamicIcon2D* WheelRegionListener::Hold(StringID text) {
  return m_heldTexts.emplace_back(m_menu->GetRenderer(), text).Get();
}

CameraOperations& WheelRegionListener::GetOrbitor() const { return *m_menu->GetOrbitor(); }

Renderer& WheelRegionListener::GetRenderer() const { return *m_menu->GetRenderer(); }

HelmdialParameters& WheelRegionListener::Parameters() const { return m_wheel->GetParameters(); }

NavigationStep WheelRegionListener::Step() const {
  return {m_menu->GetOrbitor(), m_wheel->GetHistory()};
}

bool WheelRegionListener::IsOnBasicWheel() const {
  return Helmdial::IsBasicWheel(m_wheel->GetActiveWheel());
}

bool WheelRegionListener::WantMessages() const {
  return Parameters().showMessages || IsOnBasicWheel();
}

void WheelRegionListener::SetUp(Tool& tool) const {
  tool.SetOrbitor(m_menu->GetOrbitor());
  tool.SetRenderer(m_menu->GetRenderer());
  tool.SetRewindHistory(m_wheel->GetHistory());
  tool.SetPivotBall(m_wheel->GetPivotBall());
}

void WheelRegionListener::HideMenu() const { m_menu->SetVisible(false); }

void WheelRegionListener::ShowMenu() const { m_menu->SetVisible(true); }

void WheelRegionListener::SuspendMenu() const {
  HideMenu();
  m_menu->SetSuspendUpdateActiveRegion(true);
}

void WheelRegionListener::ResumeMenu() const {
  m_menu->SetSuspendUpdateActiveRegion(false);
  ShowMenu();
}

void WheelRegionListener::ShowPivotBall() const {
  if (PivotBall* ball = m_wheel->GetPivotBall())
    ball->ShowAtPivot(GetOrbitor().GetCameraParameters());
}

void WheelRegionListener::HidePivotBall() const {
  if (PivotBall* ball = m_wheel->GetPivotBall()) ball->SetVisible(false);
}

void WheelRegionListener::DrawMessage(DynamicIcon2D* message) const {
  if (!message) return;
  message->SetPosition({m_menu->GetViewportWidth() / 2.0, message->GetHeight()});
  GetRenderer().RenderDynamicIcon2D(message);
}

void ButtonRegionListener::OnLeftMouseDown(int x, int y) {
  RegionListener::OnLeftMouseDown(x, y);
  // TrackMenu::OnMouseMove now returns at once and the active region can't change, so the release
  // comes back to this button.
  m_menu->SetIgnoreMouseMovement(true);
}

void ButtonRegionListener::OnLeftMouseUp(int x, int y) {
  RegionListener::OnLeftMouseUp(x, y);
  // Without this the menu would go on ignoring the pointer after the click.
  m_menu->SetIgnoreMouseMovement(false);
  Act();
}

void CloseRegionListener::Act() { m_wheel->SetActiveWheel(Helmdial::NO_WHEEL); }

void MenuRegionListener::Act() { m_menu->OpenMenu(); }

}  // namespace Orbitor
