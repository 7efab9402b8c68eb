#include "viewing/pick/QVRIntersector.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/RenderNode.h"
#include "platform/graphics/scene/Markers.h"

namespace krViewing {

using namespace QVR::Graphics;

namespace {

constexpr float kLineTolerancePixels = 3;

struct Region {
  explicit Region(NativeRenderer& renderer) { renderer.getViewportRegion(x, y, width, height); }
  double x, y, width, height;
};

QVR::vec2<int> viewportSize(NativeRenderer& renderer) {
  int x, y, width, height;
  renderer.getViewport(x, y, width, height);
  return {width, height};
}

// A viewport is narrower than a pixel when the window has fewer columns than viewports.
bool showsAnything(NativeRenderer& renderer) {
  return renderer.getViewState() && Region(renderer).width > 0;
}

}  // namespace

QVRIntersector::QVRIntersector(ARenderCamera& camera, AutoPtr<NativeRenderer> renderer,
                               WorldList& worlds)
    : QVRSelector(worlds), m_renderer(renderer) {
  m_region.Tolerance(kLineTolerancePixels);
  const auto [width, height] = viewportSize(*renderer);
  initialize(camera, width, height);
}

bool QVRIntersector::intersect(double x, double y) {
  m_hits.clear();
  if (!showsAnything(*m_renderer) || !std::isfinite(x + y)) return false;
  const Region region(*m_renderer);
  const double across = ((x + 1) / 2 - region.x) / region.width;
  const double up = ((y + 1) / 2 - region.y) / region.height;
  const auto [width, height] = m_region.WindowSize();
  m_region.Point({float(width * across), float(height * (1 - up))});
  doSelect();
  sortHits();
  return !m_hits.empty();
}

// The overlay lies before everything, and the backplate behind. In the overlay the node whose
// origin has the smallest z is on top. Then, as in the backplate, what has the greatest z itself,
// and of several such the last. Their cameras see so far that z comes back with an error of some
// thousandths. A billboard's lift only counts where depths are drawn, which the overlay has none
// of. The scene counts by depth: the near plane of a parallel view may lie behind the eye, and
// fixed matrices have an eye of their own.
void QVRIntersector::sortHits() {
  const Camera& camera = *m_renderer->getCamera();
  const krLinear::Point eye = camera.getPosition();
  const krLinear::ProjMatrix view = camera.getViewMatrix();
  const auto isOf = [&](int element, int index) { return getHitElement(index) == element; };
  for (int i = 0; i < intersectionCount(); ++i) {
    float x, y, z;
    getIntersectionPointOnRenderNode(i, x, y, z);
    const krLinear::Point point(x, y, z);
    double distance = (point - eye).length();
    if (isOf(NativeRenderer::kDrawOverlay, i)) distance = 0;
    if (isOf(NativeRenderer::kDrawBackplate, i)) distance = std::numeric_limits<double>::infinity();
    m_hits.push_back({point, distance, i});
  }
  const auto originZ = [&](int index) -> double {
    const SharedMatrix* const place = getHitRenderNode(index)->WorldMatrix();
    return place ? place->mMatrix.mMatrix.m[14] : 0;
  };
  std::ranges::stable_sort(m_hits, {}, [&](const HitRecord& hit) {
    const int i = hit.intersectionIndex;
    const bool isOverlay = isOf(NativeRenderer::kDrawOverlay, i);
    const float lift = isOverlay ? liftOf(*getHitRenderNode(i)) : 0;  // in pixels, as all there
    const double up = std::round((hit.point.z - lift) * 100);
    if (isOverlay) return std::tuple(0, originZ(i), -up, -i);
    if (isOf(NativeRenderer::kDrawBackplate, i)) return std::tuple(2, 0., -up, -i);
    return std::tuple(1, (hit.point * view).z, 0., 0);
  });
}

QVRIntersector::HitRecord QVRIntersector::hit(int index) const {
  return index >= 0 && index < int(m_hits.size()) ? m_hits[index] : HitRecord();
}

kr::Reference<krScene::Node> QVRIntersector::getHit(int index) {
  return getHitSceneNode(hit(index).intersectionIndex);
}

krLinear::Normal QVRIntersector::getNormalAtIntersection(int index) {
  double x, y, z;
  if (!getNormalAtIntersectionPoint(hit(index).intersectionIndex, x, y, z)) return {};
  return {x, y, z};
}

krLinear::Point2 QVRIntersector::getUVAtIntersection(int index) {
  double s = 0, t = 0;
  getTexCoordAtIntersectionPoint(hit(index).intersectionIndex, s, t);
  return {s, t};
}

krLinear::Point2 QVRIntersector::getBarycentricAtIntersection(int index) {
  int primitive;
  float u = 0, v = 0;
  getHitIRendertem(hit(index).intersectionIndex, primitive, u, v);
  return {u, v};
}

int QVRIntersector::getPatchIndexAtIntersection(kr::Reference<krScene::Node> node, int index) {
  using namespace krDrawBridge;
  int primitive;
  float u, v;
  IRenderItem* item = getHitIRendertem(hit(index).intersectionIndex, primitive, u, v);
  const QVRBridge* bridge = item && node ? QVRBridge::of(*node) : nullptr;
  RenderNode* renderNode = bridge ? queryAs<RenderNode>(bridge->getRenderNode()) : nullptr;
  const int itemIndex = renderNode ? renderNode->GetRenderItemIndex(item) : -1;
  return itemIndex < 0 ? -1 : node->convertOptimizedPatchIndex(itemIndex, primitive);
}

QVRBoxIntersector::QVRBoxIntersector(ARenderCamera& camera, AutoPtr<NativeRenderer> renderer,
                                     WorldList& worlds)
    : QVRSelector(worlds), m_renderer(renderer) {
  const auto [width, height] = viewportSize(*renderer);
  initialize(camera, width, height);
}

int QVRBoxIntersector::intersect(kr::Reference<krScene::Group>, int x0, int y0, int x1, int y1) {
  clearIntersections();
  if (!showsAnything(*m_renderer)) return 0;
  const Region region(*m_renderer);
  const QVR::vec2<int> size = viewportSize(*m_renderer);
  const double left = std::round(size.x * region.x / region.width);
  const double bottom = std::round(size.y * region.y / region.height);
  const auto column = [&](int x) { return float(std::clamp<double>(x - left, 0, size.x)); };
  const auto row = [&](int y) {
    return m_region.WindowSize().y - float(std::clamp<double>(y - bottom, 0, size.y));
  };
  m_region.Minimum({column(std::min(x0, x1)), row(std::max(y0, y1))});
  m_region.Maximum({column(std::max(x0, x1)), row(std::min(y0, y1))});
  return doSelect();
}

}  // namespace krViewing
