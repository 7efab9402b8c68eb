#pragma once

#include <memory>
#include <vector>

#include "QVR/Frames.h"
#include "viewing/render/NativeRenderer.h"
#include "viewing/snapshot/Snapper.h"

namespace krViewing {

class Viewer;

// The viewer's snapper. It draws with a renderer of its own, so the window's picture stays as it
// is, and follows the viewer in viewports, style, tone mapping, bloom and ray tracing.
class QVRSnapper : public Snapper {
 public:
  explicit QVRSnapper(Viewer* viewer);  // borrowed until `detach`; without one nothing is snapped
  QVRSnapper(const QVRSnapper&) = delete;
  QVRSnapper& operator=(const QVRSnapper&) = delete;

  kr::Reference<Camera> getCamera() override;
  kr::Reference<ViewState> getViewState() override;
  void saveViewport(const IString& path) override;

  // For the viewer, which sets the renderer up, and detaches the snapper when it ends: the host may
  // hold it for longer.
  AutoPtr<NativeRenderer> getRenderer() const { return m_renderer; }
  void setViewportRenderer(AutoPtr<NativeRenderer> renderer) { m_viewportRenderer = renderer; }
  void detach();

  // Nothing is written unless the target has bytes and the file is a JPEG or a TIFF.
  static bool saveColorBuffer(ATarget* target, const IString& path);

 protected:
  ~QVRSnapper() override { detach(); }

  bool beginSnap() override;
  bool snapTile() override;
  bool endSnap() override;
  bool tileDone() override { return m_tilesDrawn >= m_tileCount; }
  void beginViewport(int index) override;
  void endViewport() override;

 private:
  using Pixels = vec2<int>;

  bool useToneMapping() const;
  vec2<float> getFullViewSize() const;
  void applySettings();
  bool waitingForDevice() const;
  void chooseLevelsOfDetail();
  void showPartOfWindow();
  void drawTile(const TileContext& tile, const Pixels& origin);
  void placeOverlay(const Pixels& origin);
  AutoPtr<ARenderCamera> getTileCamera(const ARenderCamera& source, const Pixels& origin,
                                       const Pixels& size) const;
  kr::Reference<krSupport::Tile> nextTile(const Pixels& origin, const Pixels& size);
  void reportProgress() const;

  Viewer* m_viewer;
  AutoPtr<NativeRenderer> m_renderer, m_viewportRenderer;
  int m_nextTile = 0;  // of the layer, through all viewports

  // The viewport that is being snapped, and its place in the picture.
  int m_viewport = 0, m_left = 0, m_width = 0;
  int m_overlayLeft = 0, m_overlayRight = 0;  // where the viewport's own overlay begins and ends
  kr::Reference<Camera> m_wholeView;          // the camera as it was, while it may show less
  int m_margin = 0;     // drawn around each tile for the screen effects, and thrown away
  Pixels m_targetSize;  // with the margins
  int m_tileCount = 0, m_tilesDrawn = 0;
  std::unique_ptr<UniformTileIterator> m_tiles;
};

}  // namespace krViewing
