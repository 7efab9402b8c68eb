// The view manager's life, its tools and its commands.
#include "viewing/orbitor/manager/ViewManager.h"

#include <utility>

#include "viewing/orbitor/bar/NavigationBar.h"
#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/controller/Cam3DController.h"
#include "viewing/orbitor/manager/ViewManagerObservers.h"
#include "viewing/orbitor/rewind/NavigationStep.h"
#include "viewing/orbitor/tools/dragTools.h"
#include "viewing/orbitor/tools/zoomTools.h"

namespace Orbitor {
namespace {

template <class Observer, class Widget>
void observe(std::unique_ptr<Observer>& observer, Widget* widget, ViewManager* manager) {
  observer = widget ? std::make_unique<Observer>(widget, manager) : nullptr;
}

template <class Widget>
bool destroy(Widget* widget) {
  return !widget || widget->Destroy();
}

}  // namespace

ViewManager::ViewManager() = default;

ViewManager::~ViewManager() {
  if (m_pivotBall) StopMoving();  // no shot or widget may keep what ends here
  ViewManager::RemoveAllTools();
}

// Wiring

void ViewManager::SetHelmdial(Helmdial* helmdial) {
  if (m_helmdial) {
    ViewManager::EndMiddleMouseNavigation();
    if (m_helmdial->GetPivotBall() == GetPivotBall()) m_helmdial->SetPivotBall(nullptr);
  }
  m_helmdial = helmdial;
  m_orbitTool = helmdial ? std::make_unique<OrbitTool>() : nullptr;
  m_panTool = helmdial ? std::make_unique<PanTool>() : nullptr;
  m_zoomTool = helmdial ? std::make_unique<MouseWheelZoomTool>() : nullptr;
  observe(m_helmdialObserver, helmdial, this);
}

void ViewManager::SetStoryboard(Storyboard* storyboard) {
  observe(m_storyboardObserver, m_storyboard = storyboard, this);
  if (m_bar) m_bar->SetItemEnabled(NavigationBar::PlayreelTag, storyboard);
  SetPlayreelPlaying(storyboard && storyboard->IsPlayingBack());  // the one before may have played
  if (storyboard) Refresh();                                      // it may be shown already
}

void ViewManager::SetGyrobox(Gyrobox* gyrobox) {
  observe(m_gyroboxObserver, m_gyrobox = gyrobox, this);
}

bool ViewManager::AddToolbar(Toolbar* toolbar) {
  if (!RemoveToolbar(toolbar)) return false;
  m_toolbars.push_back(toolbar);
  return true;
}

bool ViewManager::RemoveToolbar(Toolbar* toolbar) {
  std::erase(m_toolbars, toolbar);
  return toolbar;
}

RewindHistory* ViewManager::GetRewindHistory() const {
  return m_helmdial ? m_helmdial->GetHistory() : nullptr;
}

void ViewManager::Wire(Tool& tool, PivotBall* ball) const {
  tool.SetOrbitor(m_orbitor);
  tool.SetRenderer(m_renderer);
  tool.SetRewindHistory(GetRewindHistory());
  tool.SetPivotBall(ball);
}

void ViewManager::RequestUpdate() const {
  if (m_orbitor) m_orbitor->RequestApplicationUpdate();
}

// Creating and destroying

std::unique_ptr<PivotBall> ViewManager::InstantiatePivotBall() {
  auto ball = std::make_unique<PivotBall>();
  ball->SetOrbitor(m_orbitor);
  ball->SetRenderer(m_renderer);
  return ball;
}

template <class Widget>
bool ViewManager::CreateWidget(Widget* widget) {
  if (!widget) return true;
  widget->SetOrbitor(m_orbitor);
  widget->SetRenderer(m_renderer);
  if constexpr (requires { widget->SetRewindHistory(nullptr); })
    widget->SetRewindHistory(GetRewindHistory());
  if constexpr (requires { widget->SetPivotBall(nullptr); })
    if (m_pivotBall) widget->SetPivotBall(GetPivotBall());
  return widget->Create();
}

bool ViewManager::CreateHelmdial() {
  if (!m_helmdial) return true;
  if (m_bar) m_helmdial->GetParameters().suppressWelcome = true;  // the bar offers the wheels
  if (!CreateWidget(m_helmdial)) return false;
  Wire(*m_orbitTool, GetPivotBall());
  Wire(*m_panTool, nullptr);
  Wire(*m_zoomTool, GetPivotBall());
  return true;
}

bool ViewManager::Create() {
  if (!m_orbitor || !m_renderer || !m_renderer->Create()) return false;
  if (!m_pivotBall) m_pivotBall = InstantiatePivotBall();
  bool ok = !m_pivotBall || m_pivotBall->Create();
  ok &= CreateHelmdial();
  ok &= CreateWidget(m_gyrobox);
  ok &= CreateWidget(m_storyboard);
  ok &= CreateWidget(m_bar);
  if (!CreateWidget(m_controller) || !ok) return false;

  if (!m_shotObserver)
    m_shotObserver = std::make_unique<ViewManagerRewindShotObserver>(GetRewindHistory());
  for (Toolbar* toolbar : m_toolbars) ok &= CreateWidget(toolbar);
  if (!ok) return false;
  for (const auto& [id, tool] : m_tools) Wire(*tool, GetPivotBall());
  return true;
}

std::vector<Tool*> ViewManager::AllTools() const {
  std::vector<Tool*> tools;
  for (const auto& [id, tool] : m_tools) tools.push_back(tool.get());
  if (m_helmdial) tools.insert(tools.end(), {m_orbitTool.get(), m_panTool.get(), m_zoomTool.get()});
  return tools;
}

// Afterwards nobody else holds the pivot ball or the shot observer.
void ViewManager::StopMoving() {
  ViewManager::EndMiddleMouseNavigation();
  for (Tool* tool : AllTools()) {
    tool->Abort();
    tool->SetPivotBall(nullptr);
  }
  if (m_orbitor) {
    m_orbitor->EndOperation(OperationType::AllOperations);
    m_orbitor->EndShot();
  }
  if (m_controller) m_controller->SetPivotBall(nullptr);
  if (m_helmdial && m_helmdial->GetPivotBall() == GetPivotBall()) m_helmdial->SetPivotBall(nullptr);
}

bool ViewManager::Destroy() {
  StopMoving();
  if (m_activeTool) std::exchange(m_activeTool, nullptr)->Deactivate();
  m_shotObserver.reset();

  bool ok = true;
  for (Toolbar* toolbar : m_toolbars) ok &= toolbar->Destroy();
  ok &= destroy(m_bar);
  ok &= destroy(m_storyboard);
  ok &= destroy(m_gyrobox);
  ok &= destroy(m_helmdial);
  ok &= destroy(m_controller);
  destroy(GetPivotBall());  // last, as the wedges of the wheels have it too
  m_pivotBall.reset();
  return ok;
}

// Tools

bool ViewManager::AddTool(int id, std::unique_ptr<Tool>&& tool) {
  if (id == 0 || !tool || m_tools.contains(id)) return false;
  Wire(*tool, GetPivotBall());
  m_tools[id] = std::move(tool);
  return true;
}

std::unique_ptr<Tool> ViewManager::RemoveTool(int id) {
  if (id == m_activeToolId || !m_tools.contains(id)) return nullptr;
  std::unique_ptr<Tool> tool = std::move(m_tools.extract(id).mapped());
  tool->Abort();
  tool->SetPivotBall(nullptr);
  return tool;
}

void ViewManager::RemoveAllTools() {
  for (const auto& [id, tool] : m_tools) tool->Abort();
  if (m_activeTool) std::exchange(m_activeTool, nullptr)->Deactivate();
  m_activeToolId = 0;
  m_tools.clear();
}

bool ViewManager::SetActiveTool(int id) {
  if (id == m_activeToolId) return true;
  if (id != 0 && !m_tools.contains(id)) return false;
  if (m_activeTool) {
    if (m_activeTool->IsOperating()) return false;
    m_activeTool->Deactivate();
    if (m_bar) m_bar->SetItemSelected(m_activeToolId, false);
  } else if (m_helmdial && m_helmdial->GetActiveWheel() != Helmdial::NO_WHEEL) {
    m_helmdial->SetActiveWheel(Helmdial::NO_WHEEL);
  }

  m_activeToolId = id;
  m_activeTool = id == 0 ? nullptr : m_tools[id].get();
  if (m_activeTool) {
    m_activeTool->Activate();
    // It has missed the keys that changed meanwhile.
    m_shiftDown ? m_activeTool->OnKeyDown(KeyID::Shift) : m_activeTool->OnKeyUp(KeyID::Shift);
    m_ctrlDown ? m_activeTool->OnKeyDown(KeyID::Ctrl) : m_activeTool->OnKeyUp(KeyID::Ctrl);
    if (m_bar) m_bar->SetItemSelected(id, true);
  }
  RequestUpdate();
  return true;
}

// Commands

// `beginShot` is given the camera as it is now.
template <class BeginShot>
bool ViewManager::RecordShot(BeginShot beginShot) {
  if (!m_orbitor) return false;
  m_orbitor->EndShot();  // that closes its own element first
  const CameraParameters before = m_orbitor->QuerySettledCamera();
  NavigationStep(m_orbitor, GetRewindHistory()).Begin(before);
  const bool result = beginShot(before);
  if (GetRewindHistory()) m_orbitor->SetActiveShotObserver(m_shotObserver.get());
  return result;
}

template <class BeginShot>
bool ViewManager::Fit(BeginShot beginShot) {
  return RecordShot([&](const CameraParameters& before) {
    if (m_pivotBall) {
      m_pivotBall->SetPosition(before.pivot);
      m_pivotBall->UpdateSize(before);
    }
    return beginShot();
  });
}

bool ViewManager::FitBoundsToView(const Vector3& center, double radius) {
  return Fit([&] { return m_orbitor->TransitionCameraToFitBoundingSphere(center, radius); });
}

bool ViewManager::FitAllToView() {
  return Fit([&] { return m_orbitor->FitAllToView(); });
}

bool ViewManager::FitBoundBoxToView(const Vector3& center, const Box3& box) {
  return Fit([&] { return m_orbitor->TransitionCameraToFitBoundingBox(center, box); });
}

bool ViewManager::FitSelectionToView() {
  return Fit([&] { return m_orbitor->FitSelectionToView(); });
}

bool ViewManager::LevelCamera() {
  return RecordShot([&](CameraParameters camera) {
    const Vector3 up = m_orbitor->GetWorldUpDirection().Normalized();
    const Vector3 view = camera.ToTarget().Normalized();
    const bool isVertical = 1 - std::abs(view.Dot(up)) <= kEpsilon;
    const Vector3 level = (isVertical ? camera.up : up.Cross(view.Cross(up))).Normalized();
    camera.pivot = camera.target = camera.position + level * camera.ToTarget().Length();
    camera.up = up;
    m_orbitor->BeginShot(TransitionShotParameters{.camera = camera, .duration = 0.5});
    return true;
  });
}

bool ViewManager::RestoreCenter(const Vector3& point) {
  return RecordShot([&](const CameraParameters&) {
    m_orbitor->BeginShot(CenterShotParameters{.point = point, .duration = 1});
    return true;
  });
}

}  // namespace Orbitor
