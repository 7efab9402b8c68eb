#pragma once

#include <initializer_list>
#include <vector>

#include "viewing/orbitor/hud/handles.h"
#include "viewing/orbitor/rewind/NavigationStep.h"
#include "viewing/orbitor/wheel/RegionListener.h"

namespace Orbitor {

class Helmdial;
class Tool;
struct HelmdialParameters;

// What the listeners of a Helmdial's wedges share. Their menu has camera operations and a renderer
// whenever it is pressed or drawn.
class WheelRegionListener : public RegionListener {
 public:
  WheelRegionListener(TrackMenu* menu, Helmdial* wheel) : RegionListener(menu), m_wheel(wheel) {}

  // Lets go of what HoldResources has taken.
  void OnTrackMenuActivate(bool active) override;

 protected:
  // Takes with Hold what the listener draws, for as long as the menu is active.
  virtual void HoldResources() {}
  void Hold(std::initializer_list<TextureID> textures);
  DynamicIcon2D* Hold(StringID text);

  CameraOperations& GetOrbitor() const;
  Renderer& GetRenderer() const;
  HelmdialParameters& Parameters() const;
  NavigationStep Step() const;
  bool IsOnBasicWheel() const;
  bool WantMessages() const;
  // Gives it the present camera operations, renderer, history and pivot ball.
  void SetUp(Tool& tool) const;

  void HideMenu() const;
  void ShowMenu() const;
  // The active region doesn't change until the menu is resumed, which also shows it.
  void SuspendMenu() const;
  void ResumeMenu() const;

  void ShowPivotBall() const;
  void HidePivotBall() const;
  // Draws the message at the foot of the view, inside an overlay pass; nothing for null.
  void DrawMessage(DynamicIcon2D* message) const;

  Helmdial* m_wheel;

 private:
  std::vector<TextureHandle> m_heldTextures;
  std::vector<TextHandle> m_heldTexts;
};

// A button: it acts at the release, wherever the pointer has gone by then.
class ButtonRegionListener : public WheelRegionListener {
 public:
  using WheelRegionListener::WheelRegionListener;
  void OnLeftMouseDown(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;

 private:
  virtual void Act() = 0;
};

class CloseRegionListener : public ButtonRegionListener {
 public:
  using ButtonRegionListener::ButtonRegionListener;

 private:
  void Act() override;
};

class MenuRegionListener : public ButtonRegionListener {
 public:
  using ButtonRegionListener::ButtonRegionListener;

 private:
  void Act() override;
};

}  // namespace Orbitor
