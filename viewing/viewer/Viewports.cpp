// The viewer's window, the viewports in it, and picking.
#include "support/application/PerformanceMonitor.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/pick/QVRIntersector.h"
#include "viewing/snapshot/QVRSnapper.h"
#include "viewing/viewer/Viewer.h"
#include "viewing/viewer/ViewportColumns.h"
#include "viewing/window/KREventTranslator.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing {
namespace {

constexpr int kLargestSide = 16384;  // of the targets that every device of OpenGL 4.5 has

}  // namespace

// The window

void Viewer::setPositionAndSize(int x, int y, int width, int height) {
  if (std::min(width, height) < 1 || std::max(width, height) > kLargestSide) return;
  if (m_window) {
    m_window->setArea(x, y, width, height);
    m_window->getArea(x, y, width, height);  // the window system has the last word
  }
  layOutViewports(x, y, width, height);
}

void Viewer::getPositionAndSize(int& x, int& y, int& width, int& height) const {
  if (m_window) m_window->getArea(x, y, width, height);
}

void Viewer::getWindowSize(int& width, int& height) const {
  if (!m_window) return;
  width = m_window->getWidth();
  height = m_window->getHeight();
}

void Viewer::setMouseMode(MouseMode mode) {
  if (m_translator)
    m_translator->setMouseMode(KREventTranslator::MouseMode(mode == kRelativeMouse ? 2 : 0));
}

void Viewer::clearButtonState() {
  if (m_translator) m_translator->clearButtonState();
}

// Viewports

NativeRenderer* Viewer::findRenderer(int viewport) const {
  return viewport >= 0 && viewport < numActiveViewports() ? m_renderers[viewport].Get() : nullptr;
}

kr::Reference<ViewState> Viewer::getViewState(int viewport) const {
  const NativeRenderer* renderer = findRenderer(viewport);
  return renderer ? renderer->getViewState() : nullptr;
}

kr::Reference<Snapper> Viewer::getSnapper() { return m_snapper; }

void Viewer::setNumActiveViewports(int count) {
  if (m_cleanedUp || count == numActiveViewports() || count < 1 || count > kMaxViewports) return;
  if (m_realized) QVR::Brixtel::BrixtelToolkit::Device()->Stop();
  for (; numActiveViewports() > count; m_renderers.pop_back()) m_renderers.back()->cleanup();
  while (numActiveViewports() < count) addViewport();
  onDrawElementsChanged(getDrawElements());
  m_snapper->setNumActiveViewports(count);
  layOutViewports();
}

void Viewer::addViewport() {
  const int index = numActiveViewports();
  NativeRenderer& added = *m_renderers.emplace_back(new NativeRenderer(m_camera));
  const NativeRenderer& first = *m_renderers[0];
  added.copyViewSettings(first);
  if (!m_realized) return;
  added.setWorldManager(first.getWorldManager());
  added.setWorldIndex(index);
  setUpViewport(index);
}

void Viewer::layOutViewports() {
  int x, y, width, height;
  if (!m_window) return;
  m_window->getArea(x, y, width, height);
  layOutViewports(x, y, width, height);
}

void Viewer::layOutViewports(int x, int y, int width, int height) {
  if (m_cleanedUp) return;
  for (int i = 0; i < numActiveViewports(); ++i) {
    const ViewportColumn column = viewportColumn(width, numActiveViewports(), i);
    NativeRenderer& renderer = *m_renderers[i];
    renderer.setUiWindow(0, 0, width, height);
    renderer.setBackplateWindow((width - column.width) / 2, 0, column.width, height);
    renderer.setViewport(x + column.left, y, column.width, height);
    renderer.setViewportRegion(double(column.left) / width, 0, double(column.width) / width, 1);
  }
  m_snapper->getRenderer()->setViewport(x, y, width, height);
  if (m_orbitor) m_orbitor->setViewportSize(width, height);
  krSupport::PerformanceMonitor::instance().setScreenSize(width, height);
  setDirtyCamera(true);
}

void Viewer::getViewportRegion(double& x, double& y, double& width, double& height,
                               int viewport) const {
  if (const NativeRenderer* renderer = findRenderer(viewport))
    renderer->getViewportRegion(x, y, width, height);
}

void Viewer::getViewportRegion(double& x, double& y, double& width, double& height, double px,
                               double py) const {
  getViewportRegion(x, y, width, height, getViewportIndex(px, py));
}

// Each viewport is as high as the window, and its left edge belongs to it.
int Viewer::getViewportIndex(double px, double) const {
  for (int i = numActiveViewports() - 1; i > 0; --i) {
    double left, bottom, width, height;
    m_renderers[i]->getViewportRegion(left, bottom, width, height);
    if ((px + 1) / 2 >= left) return i;
  }
  return 0;
}

// Picking

template <class Picker>
kr::Reference<Picker> Viewer::createPicker(int mode, int viewport) {
  AutoPtr<NativeRenderer> renderer = findRenderer(viewport);
  if (!renderer) renderer = new NativeRenderer(m_camera);  // without worlds: nothing is found
  const kr::Reference<WorldList> worlds = new WorldList(mode, *renderer);
  return new Picker(*renderer->getNativeCamera(), renderer, *worlds);
}

kr::Reference<Intersector> Viewer::createIntersector(int mode, double px, double py) {
  return createPicker<QVRIntersector>(mode, getViewportIndex(px, py));
}

kr::Reference<Intersector> Viewer::createIntersector(int mode) {
  return createPicker<QVRIntersector>(mode, 0);
}

kr::Reference<BoxIntersector> Viewer::createBoxIntersector(int mode, double px, double py) {
  return createPicker<QVRBoxIntersector>(mode, getViewportIndex(px, py));
}

kr::Reference<BoxIntersector> Viewer::createBoxIntersector(int mode) {
  return createPicker<QVRBoxIntersector>(mode, 0);
}

}  // namespace krViewing
