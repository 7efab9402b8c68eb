// Tiled rendering: each tile is a frame of its own, seen through an off-centre part of the camera's
// projection. It costs the pixels with their margins, and one culling of the scene for each tile.
#include "viewing/snapshot/QVRSnapper.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "QVR/TileCamera.h"
#include "drawbridge/mirror/Refresh.h"
#include "krOS/SysInfo.h"
#include "qvr/Textures.h"
#include "support/images/JpegFile.h"
#include "support/images/TiffFile.h"
#include "viewing/agents/LodAgent.h"
#include "viewing/camera/QVRCamera.h"
#include "viewing/viewer/Viewer.h"
#include "viewing/viewer/ViewportColumns.h"

namespace krViewing {

using namespace QVR::Graphics;
using QVR::vec2;

namespace {

constexpr int kTileSide = 512;  // without margins; every device has targets of that size
constexpr int kDevicePollMilliseconds = 10, kDeviceWaitMilliseconds = 10'000;

// Pixels of floats begin with red, those of bytes with blue.
EColorWriteEnable channelsOf(ColorMask mask, HdrFormat format, bool addsAlpha) {
  constexpr ColorMask kKnown[] = {kRedMask,   kGreenMask, kBlueMask,
                                  kColorMask, kAlphaMask, kColorAndAlphaMask};
  if (!std::ranges::count(kKnown, mask)) return kWriteNone;
  if (format == kFloatChannels && (mask == kRedMask || mask == kBlueMask))
    mask = mask == kRedMask ? kBlueMask : kRedMask;
  return EColorWriteEnable(addsAlpha ? mask | kAlphaMask : mask);
}

// A layer is snapped at once, or its colours first and then its alpha.
double shareOfLayer(ColorMask mask, double shareOfPass) {
  if (mask == kColorMask) return shareOfPass / 2;
  if (mask == kAlphaMask) return shareOfPass / 2 + 0.5;
  return mask == kColorAndAlphaMask ? shareOfPass : 0;
}

// Three bytes for each pixel, or none when the target cannot be read.
std::vector<unsigned char> readRGB(ATarget& target) {
  const EFormat format = target.Format();
  const bool blueFirst = format == kFormatBGRA8 || format == kFormatBGRX8;
  if (!blueFirst && format != kFormatRGBA8 && format != kFormatRGBX8) return {};
  const std::size_t count = std::size_t(target.Width()) * target.Height();
  std::vector<unsigned char> pixels(4 * count), rgb(3 * count);
  if (!krQVR::CopyRaster(&target, pixels.data(), {0, 0}, {target.Width(), target.Height()},
                         kWriteAll, false))
    return {};
  for (std::size_t i = 0; i < count; ++i)
    for (int channel = 0; channel < 3; ++channel)
      rgb[3 * i + channel] = pixels[4 * i + (blueFirst ? 2 - channel : channel)];
  return rgb;
}

bool isSkyBehind() {
  const auto image = krDrawBridge::Refresh::instance().getBackplateImageNode();
  const auto material = image ? image->getBaseMaterial() : nullptr;
  const auto mapping = material ? material->getParameterByName(u"backplateMapping") : nullptr;
  krString::IString name = mapping ? mapping->getValueAsString() : krString::IString();
  name.toLowerCase();
  return name == u"latlong" || name == u"cube";
}

}  // namespace

QVRSnapper::QVRSnapper(Viewer* viewer)
    : m_viewer(viewer), m_renderer(new NativeRenderer(nullptr)) {}

void QVRSnapper::detach() {
  m_tiles.reset();
  if (m_renderer) m_renderer->cleanup();
  m_renderer = m_viewportRenderer = nullptr;
  m_viewer = nullptr;
}

kr::Reference<Camera> QVRSnapper::getCamera() {
  return m_renderer ? m_renderer->getCamera() : nullptr;
}

kr::Reference<ViewState> QVRSnapper::getViewState() {
  return m_renderer ? m_renderer->getViewState() : nullptr;
}

// The whole snapshot

bool QVRSnapper::beginSnap() {
  if (!m_viewer || !m_viewportRenderer || !m_renderer->isInitialized()) return false;
  if (!m_renderer->getDevice() || !waitingForDevice() || !m_viewer->claimBridge()) return false;
  if (!m_request.drawing) m_renderer->getDevice()->BeginFrame();
  applySettings();
  krDrawBridge::Refresh::instance().update();
  m_renderer->getBrixtelProxy()->enable(m_viewportRenderer->getBrixtelProxy()->isEnabled());
  m_nextTile = 0;
  return true;
}

void QVRSnapper::applySettings() {
  double color[4];
  m_settings.getBackgroundColor(&color[0], &color[1], &color[2], &color[3]);
  m_renderer->setClearColor(color, isCutOut());
  m_renderer->setMPAALevel(m_settings.getSoftAntiAlias());
  m_renderer->setEnableSelectionDraw(m_settings.getDrawSelectionHighlighting());
  m_renderer->updateToneMappingParams();
  m_viewer->ApplyBloomParameters(m_renderer);  // by the window's white, also for a picture of light
  m_renderer->setUseToneMapping(m_viewer->GetTonemapParameters().active && useToneMapping());
  m_renderer->setDrawElements(m_request.drawElements);
}

bool QVRSnapper::useToneMapping() const {
  return !m_settings.getDisableToneMapping() && m_layers.format == kLowDynamicRange;
}

vec2<float> QVRSnapper::getFullViewSize() const {
  int width = 0, height = 0;
  m_viewer->getWindowSize(width, height);
  return {width / m_split.width, height / m_split.height};
}

bool QVRSnapper::endSnap() {
  LodAgent::Enable(true);
  if (!m_request.drawing) m_renderer->getDevice()->EndFrame();
  m_renderer->setOverriddenSceneCamera(nullptr);
  m_renderer->setOverriddenUiCamera(nullptr);
  m_renderer->setOverriddenBackplateCamera(nullptr);
  m_renderer->setTargets(nullptr, nullptr, nullptr);
  m_viewer->clearTargetCache();
  return waitingForDevice();
}

bool QVRSnapper::waitingForDevice() const {
  for (int waited = 0; !m_renderer->getDevice()->IsReady(); waited += kDevicePollMilliseconds) {
    if (waited >= kDeviceWaitMilliseconds) return false;
    krOS::sleep(kDevicePollMilliseconds);
  }
  return true;
}

// One viewport

void QVRSnapper::beginViewport(int index) {
  const ViewportColumn column = viewportColumn(m_request.width, m_viewports, index);
  const int height = m_request.height;
  m_viewport = index;
  m_left = column.left;
  m_width = column.width;
  m_tilesDrawn = m_tileCount = 0;
  if (m_width == 0) return;

  m_renderer->setWorldIndex(index);
  m_renderer->setViewport(m_left, 0, m_width, height);
  showPartOfWindow();
  chooseLevelsOfDetail();

  // The margins are added to the tile, so that all passes over a layer cut it alike.
  const bool isOneTile = std::max(m_request.width, height) <= kTileSide;
  m_margin = isOneTile ? 0 : std::max(m_renderer->getTileMargin(), 0);
  m_targetSize = {std::min(kTileSide, m_width) + 2 * m_margin,
                  std::min(kTileSide, height) + 2 * m_margin};

  m_tiles = std::make_unique<UniformTileIterator>(m_renderer->getDevice());
  const EFormat format = m_layers.format == kLowDynamicRange ? kFormatBGRA8 : kFormatRGBA32F;
  const bool hasTargets =
      m_tiles->Initialize(m_renderer->getNativeCamera(), {m_width, height}, format,
                          m_viewer->getHWAALevel(), 0, m_margin, m_targetSize);
  // Without targets there is one tile, which fails.
  m_tileCount = hasTargets ? m_tiles->GetTileNumber().x * m_tiles->GetTileNumber().y : 1;
}

void QVRSnapper::endViewport() {
  m_tiles.reset();
  if (m_wholeView) m_renderer->getCamera()->assign(m_wholeView.get());
  m_wholeView = nullptr;
}

// All tiles show the same levels. What the window hasn't seen may have to be built first.
void QVRSnapper::chooseLevelsOfDetail() {
  LodAgent::Enable(true);
  m_renderer->chooseLevelsOfDetail(m_viewportRenderer->getColorBuffer());
  LodAgent::Enable(false);
  m_viewer->clearTargetCache();
  krDrawBridge::Refresh::instance().update();
}

// Product, overlay and backplate show the same part of the window, so that labels stay with their
// parts and the product in its photo. The camera sees the window's whole height, and so a picture
// of another shape gets more or less at the sides. A sky goes on there, but a photo ends, and of it
// the picture shows the largest part that has its shape. Of several viewports each has its own part
// of the overlay, which spans the window, and the middle of the backplate. That part ends with the
// viewport's column of the window, or a wider picture would show the neighbour's labels twice.
void QVRSnapper::showPartOfWindow() {
  const vec2<float> fullView = getFullViewSize();
  const double fullWidth = fullView.x, fullHeight = fullView.y;
  const double aspect = double(m_request.width) / m_request.height;
  const double backplateAspect = isSkyBehind() ? aspect : fullWidth / fullHeight;
  const double shown = m_renderer->hasBackplate() ? std::min(backplateAspect / aspect, 1.0) : 1;
  const double height = fullHeight * shown, width = height * m_width / m_request.height;
  const double bottom = (fullHeight - height) / 2 - fullHeight * m_split.y;
  const auto leftOf = [&](double middle, double part) {
    return fullWidth * (middle - m_split.x) - part / 2;
  };
  const double ownMiddle = (m_left + m_width / 2.0) / m_request.width;
  const double ofBackplate = width * fullWidth / fullHeight / backplateAspect;
  m_renderer->setUiWindow(leftOf(ownMiddle, width), bottom, width, height);
  m_renderer->setBackplateWindow(leftOf(0.5, ofBackplate), bottom, ofBackplate, height);
  const double column = fullWidth * m_width / m_request.width;
  const int beside = std::max(int(std::lround((1 - column / width) * m_width / 2)), 0);
  m_overlayLeft = m_viewport > 0 ? beside : INT_MIN;
  m_overlayRight = m_viewport < m_viewports - 1 ? m_width - beside : INT_MAX;

  Camera& camera = *m_renderer->getCamera();
  m_viewer->getShaderGlobals().setCamera(camera, backplateAspect);
  m_wholeView = new QVRCamera;
  m_wholeView->assign(&camera);
  const double ratio = camera.getAspectRatio();
  camera.setAspectRatio(ratio * shown, false);  // takes it from the width,
  camera.setAspectRatio(ratio, true);           // and this from the height
}

// One tile

bool QVRSnapper::snapTile() {
  const TileContext* context = m_tiles->Next();
  if (!context || !context->ColorTarget() || !context->DepthTarget()) return false;
  Pixels origin, end;
  context->Rect(origin.x, origin.y, end.x, end.y);
  const kr::Reference<krSupport::Tile> tile = nextTile({m_left + origin.x, origin.y}, end - origin);
  if (!tile) return false;

  drawTile(*context, origin - Pixels{m_margin, m_margin});
  const EColorWriteEnable channels =
      channelsOf(m_request.mask, m_layers.format, m_request.addsAlpha);
  if (!m_renderer->copyRenderedBuffer(tile->getData(), m_layers.format, {m_margin, m_margin},
                                      end - origin, channels))
    return false;
  ++m_tilesDrawn;
  reportProgress();
  return true;
}

// A later pass over the layer writes into the tiles of the first. Null if it has cut others.
kr::Reference<krSupport::Tile> QVRSnapper::nextTile(const Pixels& origin, const Pixels& size) {
  krSupport::TileSet& layer = *m_layers.tileSets[m_layers.current];
  const int index = m_nextTile++;
  if (index >= layer.getTileCount()) return layer.createTile(origin.x, origin.y, size.x, size.y);
  const kr::Reference<krSupport::Tile> tile = layer[index];
  const bool fits = Pixels{tile->getX(), tile->getY()} == origin &&
                    Pixels{tile->getWidth(), tile->getHeight()} == size;
  return fits ? tile : nullptr;
}

// `origin` is where the targets begin in the viewport.
void QVRSnapper::drawTile(const TileContext& tile, const Pixels& origin) {
  const float width = float(m_width), height = float(m_request.height);
  ADrawContext& context = *m_renderer->getScriptInterpreter()->DrawContext();
  context.TileScale({m_targetSize.x / width, m_targetSize.y / height});
  context.TileOffset({origin.x / width, origin.y / height});

  m_renderer->setOverriddenSceneCamera(tile.Camera());
  placeOverlay(origin);
  m_renderer->setOverriddenBackplateCamera(
      getTileCamera(*m_renderer->getBackplateCamera(), origin, m_targetSize));
  m_renderer->setTargets(tile.ColorTarget(), tile.DepthTarget(), tile.DepthTarget());
  m_renderer->renderScene();
}

// A tile without any of it gets it beside its target.
void QVRSnapper::placeOverlay(const Pixels& origin) {
  const int end = origin.x + m_targetSize.x;
  const int left = std::clamp(m_overlayLeft, origin.x, end);
  const int width = std::clamp(m_overlayRight, left, end) - left;
  const float start = width > 0 ? float(left - origin.x) / m_targetSize.x : 1;
  const Pixels size{width > 0 ? width : m_targetSize.x, m_targetSize.y};
  m_renderer->setOverriddenUiCamera(
      getTileCamera(*m_renderer->getUiCamera(), {left, origin.y}, size),
      {start, 0, float(size.x) / m_targetSize.x, 1});
}

AutoPtr<ARenderCamera> QVRSnapper::getTileCamera(const ARenderCamera& source, const Pixels& origin,
                                                 const Pixels& size) const {
  return NewTileCamera(source, {m_width, m_request.height}, origin, size);
}

void QVRSnapper::reportProgress() const {
  if (!m_progress) return;
  const double shareOfPass = (m_viewport + double(m_tilesDrawn) / m_tileCount) / m_viewports;
  m_progress->setProgress((m_layers.current + shareOfLayer(m_request.mask, shareOfPass)) /
                          m_layers.tileSets.size());
}

// The window's own picture

void QVRSnapper::saveViewport(const IString& path) {
  if (!m_viewportRenderer) return;
  m_viewportRenderer->setSaveViewportCB(
      [path](AVirtualDevice*, ATarget* target) { saveColorBuffer(target, path); });
}

bool QVRSnapper::saveColorBuffer(ATarget* target, const IString& path) {
  const int format = getFileType(path);
  if (!target || (format != kJpegFormat && format != kTiffFormat)) return false;
  const std::vector<unsigned char> rgb = readRGB(*target);
  if (rgb.empty()) return false;
  if (format == kJpegFormat) {
    krSupport::JpegFile file;
    file.setRGB(rgb.data(), target->Width(), target->Height(), false);
    return file.write(path, 100);
  }
  krSupport::TiffFile file;
  file.setRGB(rgb.data(), target->Width(), target->Height(), false);
  return file.write(path);
}

}  // namespace krViewing
