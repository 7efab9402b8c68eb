#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>

#include "viewing/orbitor/common/ObserverSet.h"
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/wheel/HelmdialParameters.h"
#include "viewing/orbitor/wheel/TrackMenu.h"

namespace Orbitor {

class Helmdial;
class HelmdialObserver;

// Takes the message away that follows the closing of a wheel.
class HelmdialCloseHUDTimer : public IntervalTimer {
 public:
  explicit HelmdialCloseHUDTimer(Helmdial* owner) : m_owner(owner) {}
  void OnTimer() override;

 private:
  Helmdial* m_owner;
};

// Lets a tooltip come and go while the pointer rests.
class HelmdialTooltipTimer : public IntervalTimer {
 public:
  explicit HelmdialTooltipTimer(Helmdial* owner) : m_owner(owner) {}
  void OnTimer() override;

 private:
  Helmdial* m_owner;
};

// The navigation wheel: a round menu at the pointer whose wedges orbit, zoom, pan, walk, rewind and
// more. It owns seven wheels, of which at most one is shown, the welcome menu that introduces them,
// and the rewind history of the view. What a wedge does is up to its RegionListener; which wheel
// has which wedges stands in HelmdialLayouts.cpp.
//
// The camera operations and the renderer are borrowed from before Create until after Destroy, and
// so are the observers. Positions are viewport pixels with y running up. All on the view's thread.
class Helmdial {
 public:
  enum WheelType : int {
    VIEW_OBJECT = 0,
    TOUR_BUILDING = 1,
    FULL_NAVIGATION = 2,
    TWO_D = 3,
    MINI_VIEW_OBJECT = 4,
    MINI_TOUR_BUILDING = 5,
    MINI_FULL_NAVIGATION = 6,
    NO_WHEEL = 8,
  };
  static constexpr unsigned kWheelCount = 7;
  static bool IsLargeWheel(WheelType type) { return unsigned(type) <= TWO_D; }
  static bool IsBasicWheel(WheelType type) { return unsigned(type) <= TOUR_BUILDING; }

  // What the observers are told of a wedge.
  enum RegionId : int {
    Center,
    Close,
    Forward,
    Look,
    Menu,
    Orbit,
    Pan,
    Rewind,
    Walk,
    UpDown,
    Zoom
  };

  Helmdial();
  virtual ~Helmdial() = default;

  virtual void SetOrbitor(CameraOperations* orbitor);
  virtual CameraOperations* GetOrbitor() { return m_orbitor; }
  virtual void SetRenderer(Renderer* renderer);
  // A wheel whose region map the renderer lacks stays without wedges.
  virtual bool Create();
  // Ends what the wedges are doing and empties the history.
  virtual bool Destroy();
  void SetViewportSize(int width, int height);

  HelmdialParameters& GetParameters() { return m_parameters; }
  const HelmdialParameters& GetParameters() const { return m_parameters; }
  void UpdateSettings();
  void SetLargeWheelSize(int pixels);
  void SetMiniWheelSize(int pixels);
  void SetLargeWheelOpacity(float opacity);
  void SetMiniWheelOpacity(float opacity);
  void IncrementWalkSpeed();
  void DecrementWalkSpeed();

  RewindHistory* GetHistory() { return &m_history; }
  // Borrowed. Without one Create makes its own, which Destroy deletes.
  void SetPivotBall(PivotBall* ball) { m_pivotBall = ball; }
  PivotBall* GetPivotBall() const { return m_pivotBall; }
  bool AddObserver(HelmdialObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(HelmdialObserver* observer) { m_observers.Remove(observer); }

  // NO_WHEEL closes the shown one. A drag on the wheel that goes is ended.
  virtual void SetActiveWheel(WheelType type);
  virtual WheelType GetActiveWheel() const { return m_activeWheel; }
  // Null while none is shown.
  TrackMenu* GetActiveTrackMenu() {
    return m_activeWheel == NO_WHEEL ? nullptr : &m_wheels[m_activeWheel];
  }
  // The one that the wheel key opens: the last one shown. Ignored while one is shown.
  void SetDefaultWheelType(WheelType type);
  WheelType GetDefaultWheelType() const { return m_defaultWheel; }
  void SetVisible(bool visible);
  bool IsVisible() const { return m_visible; }
  // A wheel that is being pressed stays as it is.
  void SetEnabled(bool enabled);
  // False while no wheel is shown.
  bool GetEnabled() const;
  CursorID GetCurrentCursor() const;
  bool WantCursorWrapping();
  bool IsMousePressed() const { return m_mousePressed; }
  bool IsDragActive() const { return m_dragActive; }

  // Null when Create has decided against it.
  TrackMenu* GetWelcomeTrackMenu() const { return m_welcomeMenu.get(); }
  // The position is that of the menu's lower left corner.
  void SetWelcomeMenuPosition(int x, int y);
  bool IsOverWelcome() const { return IsWelcomeVisible() && m_overWelcome; }

  virtual void Draw();
  virtual void DrawPivotBall();
  virtual void DrawOverlay();
  // These answer whether they have taken the input.
  virtual bool OpenMenu();
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnLeftMouseDown(int x, int y);
  virtual bool OnLeftMouseUp(int x, int y);
  virtual bool OnKeyDown(KeyID key);
  virtual bool OnKeyUp(KeyID key);

 protected:
  virtual std::unique_ptr<PivotBall> InstantiatePivotBall();
  virtual bool InitRegions(WheelType type);
  virtual bool InitWelcome();
  void ChangeWelcomeIcon(TextureID picture);
  void UpdateWelcome();
  bool ClickWelcome();

 private:
  template <class Visit>
  void ForEachMenu(Visit visit);
  std::span<TrackMenu> LargeWheels() { return std::span(m_wheels).first(MINI_VIEW_OBJECT); }
  std::span<TrackMenu> MiniWheels() { return std::span(m_wheels).subspan(MINI_VIEW_OBJECT); }
  void ShowWheel(TrackMenu& wheel);
  void ShowNoWheel();
  void SetWalkSpeed(double speed);
  void ApplyWalkSpeed() const;
  void OnKey(KeyID key, bool down);
  // Swaps the wedges that Shift and Ctrl turn into others.
  void SwapAlternates(KeyID key, bool down);
  void DrawClosedMessage();
  bool IsWelcomeVisible() const { return m_welcomeMenu && m_welcomeMenu->GetVisible(); }
  void UseWelcomeForm(bool familiar);
  void RequestUpdate() const;

  HelmdialParameters m_parameters;
  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  RewindHistory m_history;
  PivotBall* m_pivotBall = nullptr;
  std::unique_ptr<PivotBall> m_ownPivotBall;
  ObserverSet<HelmdialObserver> m_observers;

  std::array<TrackMenu, kWheelCount> m_wheels;
  WheelType m_activeWheel = NO_WHEEL, m_defaultWheel = FULL_NAVIGATION;
  bool m_visible = true;
  TextHandle m_closedMessage;
  HelmdialCloseHUDTimer m_closeTimer{this};
  HelmdialTooltipTimer m_tooltipTimer{this};

  std::unique_ptr<TrackMenu> m_welcomeMenu = std::make_unique<TrackMenu>();
  ResourceIcon2D m_welcomeImage{TextureID::None};
  Vector2 m_welcomePosition;
  bool m_welcomeFamiliar = false, m_overWelcome = false;
  bool m_welcomeClickTaken = false;  // the press that opened a wheel from there

  std::optional<Vector2> m_mouse;
  bool m_mousePressed = false, m_dragActive = false;
  bool m_pressCaptured = false;
  bool m_pressedOnWheel = false;  // the wheel key then closes nothing, until another key goes down
  int m_pressedRegionId = -1;
  bool m_modifierAHeld = false, m_modifierBHeld = false;
  bool m_modifierAAtPress = false, m_modifierBAtPress = false;
};

class HelmdialObserver {
 public:
  virtual ~HelmdialObserver() = default;

  virtual void OnWheelActivated(Helmdial::WheelType type) = 0;
  virtual void OnWheelClosed() = 0;
  // The id is a Helmdial::RegionId.
  virtual void OnRegionClicked(int id) = 0;
  virtual void OnRegionDragBegin(int id) = 0;
  virtual void OnRegionDragEnd() = 0;
  // Keys are told while a wheel is shown; the wheel key never is.
  virtual void OnKeyDown(KeyID key) = 0;
  virtual void OnKeyUp(KeyID key) = 0;
  // The choices are listed in HelmdialWelcome.cpp.
  virtual void OnWelcomeClicked(int choice) = 0;
  virtual void OnWelcomeDismissed() = 0;
  virtual void OnWelcomeEnter() = 0;
  virtual void OnWelcomeLeave() = 0;

 protected:
  // The owner registers it with AddObserver.
  explicit HelmdialObserver(Helmdial* helmdial) : m_helmdial(helmdial) {}
  Helmdial* GetHelmdial() const { return m_helmdial; }

 private:
  Helmdial* m_helmdial;
};

}  // namespace Orbitor
