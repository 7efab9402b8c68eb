// What the host tells the adapter of its scene, and the commands of its menus.
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/OrbitorOperations.h"
#include "viewing/adapter/conversions.h"
#include "viewing/hud/OrbitorRenderer.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/manager/ViewManager.h"

namespace krViewing {

using Orbitor::Vector3;

namespace {

struct Bounds {
  explicit Bounds(const krSupport::BoundingBox& range)
      : center(toOrbitor(range.mid())),
        box(center, toOrbitor(range.size()) * 0.5),
        radius(toOrbitor(range.size()).Length() / 2) {}

  Vector3 center;
  Orbitor::Box3 box;
  double radius;
};

}  // namespace

// The scene

void OrbitorInterface::setBoundingBox(const krSupport::BoundingBox& box) {
  guarded([&] {
    const Bounds bounds(box);
    parameters().SceneBoundingBox = bounds.box;
    parameters().SceneBoundingRadius = bounds.radius;
    parameters().SceneCenter = bounds.center;
  });
}

void OrbitorInterface::setGlobalBoundingBox(const krSupport::BoundingBox& box) {
  guarded([&] {
    const Bounds bounds(box);
    parameters().GlobalBoundingBox = bounds.box;
    parameters().GlobalBoundingRadius = bounds.radius;
    parameters().GlobalCenter = bounds.center;
    const double pace = bounds.radius / 4;
    parameters().SlideMultiplier = parameters().TranslationScale = pace;
    parameters().FlyUpDownSensitivity =
        pace * Orbitor::ApplicationParameters::defaultFlyUpDownSensitivity;
  });
}

void OrbitorInterface::SetBoundingBoxSelection(const krSupport::BoundingBox& box) {
  guarded([&] {
    const Bounds bounds(box);
    parameters().SelectionBoundingRadius = bounds.radius;
    m_operations->SetBoundingBoxSelection(bounds.box, bounds.center);
  });
}

void OrbitorInterface::setHomeView(Orbitor::CameraParameters camera) {
  guarded([&] { parameters().HomeCamera = camera; });
}

void OrbitorInterface::onSetViewHome() {
  guarded([&] { setHomeView(queryCamera()); });
}

void OrbitorInterface::setWorldDirections(const Vector3& front, const Vector3& up) {
  parameters().WorldFrontDirection = parameters().AlternateFrontDirection = front;
  parameters().WorldUpDirection = parameters().AlternateUpDirection = up;
}

void OrbitorInterface::onMakeFront() {
  guarded([&] {
    const Orbitor::ViewFrame view(queryCamera());
    if (view.up != Vector3::Zero) setWorldDirections(-view.forward, view.up);
  });
}

void OrbitorInterface::onResetFront() {
  guarded(
      [&] { setWorldDirections(OrbitorOperations::kDefaultFront, OrbitorOperations::kDefaultUp); });
}

void OrbitorInterface::setFlyPlanarMotion(bool planar) {
  guarded([&] { parameters().FlyPlanarMotion = planar; });
}

void OrbitorInterface::setToolSelectionSensitivity(bool sensitive) {
  guarded([&] { parameters().ToolSelectionSensitivity = sensitive; });
}

// Widgets

void OrbitorInterface::enableCube(bool on) {
  guarded([&] {
    getNavBarParameters()->gyroboxEnabled = getGyroboxParameters()->enabled = on;
    m_manager->Refresh();
    setActive(true);
  });
}

void OrbitorInterface::enablePivot(bool on) {
  if (pivotBall()) pivotBall()->SetVisibility(on);
}

void OrbitorInterface::setCoiVisibility(bool on) {
  if (!pivotBall()) return;
  if (on) pivotBall()->UpdateSize(queryCamera());
  pivotBall()->SetVisible(on);
}

void OrbitorInterface::enableNavBar(bool visible, bool resetTool) {
  guarded([&] {
    if (!visible && resetTool) {
      m_manager->SetActiveTool(0);
      m_renderer->ApplyCursorID(Orbitor::CursorID::Arrow);
    }
    if (Orbitor::Toolbar* toolbar = m_bar->GetToolbar(); toolbar && !toolbar->IsVisible()) {
      // It fades in where it belongs, and doesn't glide there from where nobody has seen it.
      const bool animated = toolbar->GetWantAnimation();
      toolbar->SetWantAnimation(false);
      toolbar->Refresh();
      toolbar->SetWantAnimation(animated);
    }
    m_bar->SetVisible(visible);
  });
}

void OrbitorInterface::updateNavBarSettings() {
  guarded([&] {
    const OrbitorNavBarParameters& choices = *getNavBarParameters();
    m_barObserver->OnItemsPopulated();
    getGyroboxParameters()->location = Orbitor::GyroboxParameters::Location(choices.placement);
    m_manager->Refresh();  // a linked bar goes along, and is let go beside the cube
    linkNavBarToGyrobox(choices.linkedToGyrobox);
    setActive(true);
  });
}

void OrbitorInterface::doClearRewindHistory() {
  guarded([&] { m_manager->GetRewindHistory()->ClearHistory(); });
}

// Tools and the bar

bool OrbitorInterface::isActiveTool(int tool) const {
  return m_manager && m_manager->GetActiveTool() == tool;
}

// A fit is done at once and leaves no tool active. With nothing to fit, its tool stays chosen. The
// way back to the previous view leaves the tool as it is.
void OrbitorInterface::onSetActiveTool(unsigned tool, bool toggle) {
  guarded([&] {
    if (tool == kPreviousViewTag) return goToPreviousView();
    const bool switchesOff = toggle && isActiveTool(tool);
    const bool fitsAll = tool == kFitAllTag || tool == kFitAllButtonTag;
    const bool fitsSelection =
        (tool == kFitSelectedTag || tool == kFitSelectedButtonTag) && m_somethingSelected;
    if (!switchesOff && !fitsAll && !fitsSelection) {
      m_manager->SetActiveTool(tool);
      return;
    }
    m_manager->SetActiveTool(0);
    if (!switchesOff) fitsAll ? m_manager->FitAllToView() : m_manager->FitSelectionToView();
    m_bar->ChooseFlyoutItem(tool);
  });
}

void OrbitorInterface::goToPreviousView() {
  constexpr double kSeconds = 0.5;
  Orbitor::RewindHistory& history = *m_manager->GetRewindHistory();
  if (Orbitor::CameraParameters camera;
      history.ShiftBackOneElement() && history.GetTransitionCamera(camera))
    m_operations->BeginShot(Orbitor::TransitionShotParameters{camera, 1, kSeconds});
}

void OrbitorInterface::onCustomizeNavBar(unsigned tag) {
  using enum Orbitor::NavigationBar::Tag;
  using enum Orbitor::GyroboxParameters::Location;
  constexpr unsigned kFirstItem = 200, kLink = 215, kFirstPlace = 216;
  constexpr int kItemOfHost = 14;
  constexpr int kItems[] = {GyroboxTag,
                            FullNavigationTag,
                            kPanTag,
                            kZoomTag,
                            kFitAllTag,
                            kFitSelectedTag,
                            kZoomWindowTag,
                            kFitAllButtonTag,
                            kFitSelectedButtonTag,
                            kZoomWindowButtonTag,
                            kPreviousViewTag,
                            kOrbitTag,
                            kLookTag,
                            kItemOfHost,
                            PlayreelTag};
  constexpr Orbitor::GyroboxParameters::Location kPlaces[] = {TopLeft, TopRight, BottomLeft,
                                                              BottomRight};
  guarded([&] {
    OrbitorNavBarParameters& choices = *getNavBarParameters();
    if (tag - kFirstItem < std::size(kItems)) {
      const int item = kItems[tag - kFirstItem];
      const bool excluded = choices.excludedTags.insert(item).second;
      if (!excluded) choices.excludedTags.erase(item);
      m_bar->SetItemExcluded(item, excluded);
    } else if (tag == kLink) {
      linkNavBarToGyrobox(!choices.linkedToGyrobox);
    } else if (tag - kFirstPlace < std::size(kPlaces)) {
      getGyroboxParameters()->location = kPlaces[tag - kFirstPlace];
      getNavBarParameters()->placement = kPlaces[tag - kFirstPlace];
      linkNavBarToGyrobox(true);
    }
  });
}

void OrbitorInterface::linkNavBarToGyrobox(bool linked) {
  m_manager->SetNavigationBarLinkedToGyrobox(linked);
  getNavBarParameters()->linkedToGyrobox = linked;
  m_manager->Refresh();
}

// Wheels

unsigned OrbitorInterface::activeWheel() const { return m_helmdial->GetActiveWheel(); }

void OrbitorInterface::setWheel(unsigned wheel) {
  m_helmdial->SetActiveWheel(Orbitor::Helmdial::WheelType(wheel));
  m_currentWheel = wheel;
}

void OrbitorInterface::openWheel(unsigned wheel) {
  guarded([&] {
    setWheel(kNoWheel);
    setWheel(wheel);
  });
}

void OrbitorInterface::onCloseWheel() {
  guarded([&] {
    m_previousWheel = activeWheel();
    setWheel(kNoWheel);
  });
}

bool OrbitorInterface::onShowHideHelmdial(bool hideIfOpen) {
  return guarded([&] {
    if (activeWheel() == kNoWheel && m_currentWheel != kNoWheel)  // choosing a tool has closed it
      m_previousWheel = std::exchange(m_currentWheel, kNoWheel);

    if (m_helmdial->GetEnabled() && m_previousWheel == kNoWheel) {
      onCloseWheel();
    } else if (hideIfOpen && m_currentWheel != kNoWheel) {
      m_previousWheel = m_currentWheel;
      setWheel(kNoWheel);
    } else if (m_previousWheel != kNoWheel) {
      setWheel(std::exchange(m_previousWheel, kNoWheel));
    } else {
      onFullNavigationWheel();
    }
    return m_currentWheel != kNoWheel;
  });
}

void OrbitorInterface::onIncreaseWalkSpeed() {
  guarded([&] { m_helmdial->IncrementWalkSpeed(); });
}

void OrbitorInterface::onDecreasWalkSpeed() {
  guarded([&] { m_helmdial->DecrementWalkSpeed(); });
}

// The camera

void OrbitorInterface::onGoHome() {
  guarded([&] { m_gyrobox->GoToHomeView(); });
}

void OrbitorInterface::onFitToWindow() {
  guarded([&] { m_manager->FitToView(); });
}

void OrbitorInterface::onLockSelection() {
  guarded([&] { m_gyrobox->LockToCurrentSelection(true); });
  onFitToWindow();
}

void OrbitorInterface::onLevelCamera() {
  guarded([&] { m_manager->LevelCamera(); });
}

void OrbitorInterface::onRestoreOriginalCenter() {
  guarded([&] { m_manager->RestoreCenter(Vector3::Zero); });
}

}  // namespace krViewing
