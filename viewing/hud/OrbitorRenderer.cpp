#include "viewing/hud/OrbitorRenderer.h"

#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/conversions.h"
#include "viewing/camera/QVRCamera.h"
#include "viewing/hud/TextImages.h"
#include "viewing/hud/WidgetResources.h"
#include "viewing/render/NativeRenderer.h"
#include "viewing/snapshot/Snapper.h"

namespace krViewing {

using Orbitor::CameraParameters;
using Orbitor::DynamicIcon2D;
using Orbitor::PixelIcon2D;

namespace {

// The words on the cube and the letters of its compass. At a slant the usual level is one that fits
// their shorter side, and a blur along the longer one.
bool isSlantedText(Orbitor::TextureID texture) {
  return texture == Orbitor::TextureID{1} || texture == Orbitor::TextureID{6};
}

AutoPtr<TextureInstance> instanceOf(ASimpleTexture* texture, int filter = kFilterTrilinear) {
  const AutoPtr<TextureInstance> instance = new TextureInstance(texture);
  instance->Sampler(new ASamplerState(nullptr, ETextureFilter(filter), kAddressRepeat));
  return instance;
}

// While it lives the snapper is free for a picture of our own, of the first viewport alone.
class BorrowedSnapper {
 public:
  BorrowedSnapper(Snapper& snapper, AVirtualDevice& device)
      : m_snapper(snapper),
        m_viewports(snapper.getNumActiveViewports()),
        m_settings(snapper.getSettings()),
        m_layers(snapper.exchangeLayers({})),
        m_device(device),
        m_color(device.Target(0)),
        m_depth(device.DepthTarget()) {
    m_camera->assign(snapper.getCamera().get());
    m_snapper.setNumActiveViewports(1);
  }
  BorrowedSnapper(const BorrowedSnapper&) = delete;
  ~BorrowedSnapper() {
    m_snapper.setNumActiveViewports(m_viewports);
    m_snapper.setSettings(m_settings);
    m_snapper.exchangeLayers(std::move(m_layers));
    m_snapper.getCamera()->assign(m_camera.get());
    ATarget* const color = m_color;
    m_device.SetTargets(color ? 1 : 0, &color, m_depth);
  }

 private:
  Snapper& m_snapper;
  const int m_viewports;
  SnapperSettings m_settings;
  Snapper::Layers m_layers;
  kr::Reference<Camera> m_camera = new QVRCamera;
  AVirtualDevice& m_device;
  AutoPtr<ATarget> m_color, m_depth;
};

// The window has one size for both projections, so a parallel view is sized by its zoom.
void aim(Camera& camera, const CameraParameters& view, const Camera& shown) {
  camera.setNearFarClip(shown.getNearClip(), shown.getFarClip());
  camera.setZoomFactor(shown.getZoomFactor());
  camera.setView(toPoint(view.position), toPoint(view.target), toVector(view.up));
  camera.setVerticalFov(2 * view.GetVerticalFOV() * Orbitor::kRadiansPerDegree);
  camera.setOrthographic(view.IsOrthographic());
  if (view.IsOrthographic()) camera.setZoomFactor(view.orthoHeight / camera.getWindowHeight());
}

}  // namespace

OrbitorRenderer::OrbitorRenderer(OrbitorInterface* adapter)
    : QVRRenderer(adapter->getDevice(), false), m_adapter(adapter) {
  if (const Camera* camera = adapter->getCamera()) QVRRenderer::SetView(camera->getNativeCamera());
}

bool OrbitorRenderer::Create() {
  m_texts = loadWidgetTexts();
  return QVRRenderer::Create();
}

bool OrbitorRenderer::Destroy() {
  m_texts.clear();
  return QVRRenderer::Destroy();
}

// Pictures

AutoPtr<TextureInstance> OrbitorRenderer::CreateTextureInstance(Orbitor::TextureID id) {
  const std::vector<krPicture::Picture> levels = loadWidgetLevels(id);
  if (levels.empty()) return nullptr;
  auto* texture = new ASimpleTexture({.width = levels[0].width,
                                      .height = levels[0].height,
                                      .format = kFormatRGBA8,
                                      .levels = int(levels.size())});
  for (int i = 0; i < int(levels.size()); ++i)
    std::ranges::copy(levels[i].bytes, texture->Pixels(i));
  return instanceOf(texture,
                    isSlantedText(id) ? kFilterTrilinear | kFilterSharper : kFilterTrilinear);
}

std::unique_ptr<PixelIcon2D> OrbitorRenderer::CreatePixelIcon(Orbitor::TextureID texture) {
  const std::optional<krPicture::Picture> picture = loadWidgetPicture(texture);
  if (!picture) return nullptr;
  return std::make_unique<PixelIcon2D>(picture->width, picture->height, picture->bytes.data(),
                                       PixelIcon2D::RGBA);
}

DynamicIcon2D* OrbitorRenderer::CreateIconOf(int width, int height,
                                             const std::vector<unsigned char>& blueFirst) {
  if (blueFirst.empty()) return nullptr;
  auto* texture = new ASimpleTexture({.width = width, .height = height, .format = kFormatBGRA8});
  std::ranges::copy(blueFirst, texture->Pixels(0));
  return CreateDynamicIcon(instanceOf(texture), false);
}

DynamicIcon2D* OrbitorRenderer::CreateThumbnail(int width, int height,
                                                const CameraParameters& camera) {
  Snapper* const snapper = m_adapter->getSnapper();
  if (!GetDevice() || IsDrawing() || !snapper || !m_adapter->getCamera()) return nullptr;
  if (std::min(width, height) < 1 || std::max(width, height) > PixelIcon2D::kLargestSide)
    return nullptr;

  const BorrowedSnapper borrowed(*snapper, *GetDevice());
  SnapperSettings settings;
  settings.setBackgroundColor(1, 1, 1, 1);
  settings.setSwizzle(false);
  snapper->setSettings(settings);
  aim(*snapper->getCamera(), camera, *m_adapter->getCamera());
  snapper->createTileSets(width, height, 1, kLowDynamicRange);

  constexpr int kElements = NativeRenderer::kDrawScene | NativeRenderer::kDrawBackplate;
  std::vector<unsigned char> pixels(std::size_t{4} * width * height);
  if (!snapper->snap(width, height, kElements, kColorAndAlphaMask, 0, m_adapter->isDrawing()) ||
      !snapper->copyRenderedBuffer(pixels.data(), 4 * width, false))
    return nullptr;
  return CreateIconOf(width, height, pixels);
}

// Texts

std::u16string OrbitorRenderer::GetString(Orbitor::StringID id) {
  const auto found = m_texts.find(id);
  return found == m_texts.end() ? std::u16string() : found->second;
}

DynamicIcon2D* OrbitorRenderer::CreateIconOf(const krText::Image& image) {
  return CreateIconOf(image.width, image.height, krText::bytes(image, false));
}

DynamicIcon2D* OrbitorRenderer::CreateTextIcon(const char16_t* text, float fontSize, int width,
                                               int height) {
  return text ? CreateIconOf(labelImage(text, fontSize, {width, height})) : nullptr;
}

DynamicIcon2D* OrbitorRenderer::CreateTooltip(const char16_t* text) {
  return text ? CreateIconOf(tooltipImage(text)) : nullptr;
}

DynamicIcon2D* OrbitorRenderer::CreateTooltipHUD(const char16_t* text) {
  return text ? CreateIconOf(pointerLabelImage(text)) : nullptr;
}

DynamicIcon2D* OrbitorRenderer::CreateMessageHUD(const char16_t* text) {
  return text ? CreateIconOf(messageImage(text)) : nullptr;
}

DynamicIcon2D* OrbitorRenderer::CreatePivotLabel(const char16_t* text) {
  return text ? CreateIconOf(pivotLabelImage(text)) : nullptr;
}

DynamicIcon2D* OrbitorRenderer::CreateMiniWheelLabel(const char16_t* text) {
  return text ? CreateIconOf(miniWheelLabelImage(text)) : nullptr;
}

// The host

bool OrbitorRenderer::QueryMouseRaySceneIntersection(int x, int y, const Vector3&, const Vector3&,
                                                     Vector3& hit) {
  krLinear::Point point;
  if (!m_adapter->doIntersect(x, y, point)) return false;
  hit = toOrbitor(point);
  return true;
}

bool OrbitorRenderer::QueryScreenRectRaySceneIntersection(int x0, int y0, int x1, int y1,
                                                          Vector3& hit) {
  krLinear::Point point;
  if (!m_adapter->doIntersect((x0 + x1) / 2, (y0 + y1) / 2, point) &&
      !m_adapter->doIntersectBox(x0, y0, x1, y1, point))
    return false;
  hit = toOrbitor(point);
  return true;
}

bool OrbitorRenderer::SetMousePosition(int x, int y) {
  int width, height;
  m_adapter->getViewportSize(width, height);
  return m_adapter->movePointer(x - 1, height - y);
}

bool OrbitorRenderer::ApplyCursorID(Orbitor::CursorID cursor) {
  if (std::exchange(m_appliedCursor, cursor) != cursor) m_adapter->doSetCursor(unsigned(cursor));
  return true;
}

bool OrbitorRenderer::ShowMenu(Orbitor::MenuID menu) {
  m_menu = menu;
  return true;
}

}  // namespace krViewing
