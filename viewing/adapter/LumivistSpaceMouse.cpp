#include "viewing/adapter/LumivistSpaceMouse.h"

#include <cstdlib>

#include "krAbsent/SpaceMouse.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing {

using krAbsent::SpaceMouseDriver;
using Orbitor::Vector3;

namespace {

// The driver's numbers.
constexpr int kButtonEvent = 1, kMotionEvent = 2, kZeroEvent = 4, kSettingsEvent = 11;
constexpr int kSetOperation = 3, kFilterItem = 11, kAxesItem = 12;
constexpr int kTranslationFilter = 1, kRotationFilter = 2;
constexpr int kTranslationAxes = 7, kRotationAxes = 56;
constexpr int kNoButton = -1;

// A button of the device, and its Orbitor::Cam3DControllerKeyID.
constexpr std::pair<int, int> kKeys[] = {{1, 7},   {15, 1},  {16, 2},  {17, 3},  {18, 4},
                                         {19, 5},  {20, 6},  {21, 8},  {22, 9},  {23, 21},
                                         {24, 21}, {25, 11}, {26, 10}, {31, 15}, {32, 14}};

SpaceMouseDriver& driver() { return SpaceMouseDriver::instance(); }

bool isOn(int filterValue) { return filterValue == 1 || filterValue == 2; }

}  // namespace

bool LumivistSpaceMouse::isEnabled() {
  static const bool enabled = !std::getenv("LUMIVIST_DISABLE_SPACEMOUSE");
  return enabled;
}

std::uint32_t LumivistSpaceMouse::messageNumber() {
  static const std::uint32_t number =
      isEnabled() ? krWindow::messageNumber(u"SpaceWareMessage00") : 0;
  return number;
}

LumivistSpaceMouse::~LumivistSpaceMouse() {
  if (!m_device) return;
  driver().SiClose(m_device);
  driver().SiTerminate();
}

bool LumivistSpaceMouse::open(NativeWindow* window) {
  if (!window) return false;
  for (const auto& [button, key] : kKeys) MapKey(button, Orbitor::Cam3DControllerKeyID{key});
  if (driver().SiInitialize() != SpaceMouseDriver::kOk) return false;
  m_device = driver().SiOpen("Lumivist", window->getHandle());
  if (m_device)
    driver().SiSyncSendQuery(m_device);
  else
    driver().SiTerminate();
  return m_device;
}

void LumivistSpaceMouse::handle(const krWindow::Message& message) {
  krAbsent::SpaceMouseEvent event;
  if (driver().SiGetEvent(m_device, message, event) != SpaceMouseDriver::kIsEvent) return;
  if (event.type == kButtonEvent) {
    if (event.pressed != kNoButton) On3DControllerKeyDown(event.pressed);
    if (event.released != kNoButton) On3DControllerKeyUp(event.released);
  } else if (event.type == kMotionEvent || event.type == kZeroEvent) {
    Vector3 translation, rotation;
    if (event.type == kMotionEvent) {
      translation = Vector3(event.motion[0], event.motion[1], event.motion[2]);
      rotation = Vector3(event.motion[3], event.motion[4], event.motion[5]);
    }
    On3DControllerInput(translation, rotation);
  } else if (event.type == kSettingsEvent && event.operation == kSetOperation) {
    if (event.item == kFilterItem || event.item == kAxesItem) followFilters();
  }
}

void LumivistSpaceMouse::followFilters() {
  const int translation = driver().SiSyncGetFilter(m_device, kTranslationFilter);
  const int rotation = driver().SiSyncGetFilter(m_device, kRotationFilter);
  SetEnableTranslation(isOn(translation));
  SetEnableRotation(isOn(rotation));
  if (GetNavigationMode() != NavigationMode::Pan) return;
  if (translation == 0) {  // nothing would be left of the 2D mode
    driver().SiSyncSetAxesState(m_device, kTranslationAxes);
    SetEnableTranslation(true);
    SetEnableRotation(false);
  } else if (rotation != 0) {
    saveAxes();
    Toggle2DNavigationMode();
  }
}

void LumivistSpaceMouse::saveAxes() {
  if (int axes; driver().SiSyncGetAxesState(m_device, axes) == SpaceMouseDriver::kOk)
    m_savedAxes = axes;
}

void LumivistSpaceMouse::SetNavigationMode(NavigationMode mode) {
  if (mode == GetNavigationMode()) return;
  if (mode == NavigationMode::Pan) {
    saveAxes();
    driver().SiSyncSetFilter(m_device, kRotationFilter, 0);
    driver().SiSyncSetFilter(m_device, kTranslationFilter, 1);
  } else if (const std::optional<int> axes = std::exchange(m_savedAxes, std::nullopt)) {
    driver().SiSyncSetAxesState(m_device, *axes);
    SetEnableTranslation(*axes & kTranslationAxes);
    SetEnableRotation(*axes & kRotationAxes);
  }
  Cam3DController::SetNavigationMode(mode);
}

void Lumivist3dControllerObserver::OnNavigationModeChanged(Orbitor::Cam3DNavigationMode mode) {
  constexpr int kTags[] = {kObjectModeTag, kWalkModeTag, kFlyModeTag, k2DModeTag};
  if (!m_bar || m_bar->IsFlyoutItemChosen(kCenterTag) || unsigned(mode) >= std::size(kTags)) return;
  if (!m_bar->IsFlyoutItemChosen(kTags[int(mode)])) m_bar->ChooseFlyoutItem(kTags[int(mode)]);
}

}  // namespace krViewing
