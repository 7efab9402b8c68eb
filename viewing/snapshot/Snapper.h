#pragma once

#include <set>
#include <utility>

#include "support/application/Progress.h"
#include "support/images/TileSet.h"
#include "viewing/camera/Camera.h"
#include "viewing/camera/ViewState.h"
#include "viewing/render/HdrFormat.h"
#include "viewing/snapshot/SnapperSettings.h"

namespace krViewing {

// The channels that a snapshot fills; any other sum of them fills none. Without an alpha of its own
// a layer gets that of its colours.
enum ColorMask : int {
  kRedMask = 1,
  kGreenMask = 2,
  kBlueMask = 4,
  kColorMask = 7,
  kAlphaMask = 8,
  kColorAndAlphaMask = 15,
};

// The format of a picture file follows from the suffix of its name, in any case of letters.
enum FileFormat : int {
  kUnknownFormat,
  kJpegFormat,       // jpg, jpeg
  kTiffFormat,       // tif, tiff
  kFloatTiffFormat,  // tif_hdr, tiff_hdr, of kFloatChannels; the file's name loses the "_hdr"
  kBmpFormat,        // bmp
  kPsdFormat,        // psd, with all layers
  kRadianceFormat,   // hdr, of kSharedExponent
};

// Takes pictures of any size, tile by tile, in one or more layers. It has a camera of its own:
//
//   snapper->getCamera()->assign(viewer.getCamera(0).get());
//   snapper->createTileSets(4000, 3000, 1, kLowDynamicRange);
//   if (snapper->snap(4000, 3000, elements, kColorAndAlphaMask, 0, false)) snapper->save(path);
//
// A picture of another shape than the window shows as much in height, and more or less at its
// sides. But a photo behind the product ends with the window, so the picture shows the largest part
// of the window that has its shape.
//
// Lines, hatching and the glow of bloom are measured in pixels, so they get finer in a larger
// picture. Outlines grow with it once its shorter side has more than 1000 pixels.
//
// Derived classes draw the tiles. For the thread that draws; any thread may cancel the progress.
class Snapper : public kr::Thing {
 public:
  using IString = krString::IString;

  // What has been snapped and not saved yet.
  struct Layers {
    HdrFormat format = kLowDynamicRange;
    kr::vector<kr::Reference<krSupport::TileSet>> tileSets;
    int current = 0;          // the one snapped last
    std::set<int> withAlpha;  // layers that were snapped with a mask that has it
  };

  virtual kr::Reference<Camera> getCamera() { return nullptr; }
  virtual kr::Reference<ViewState> getViewState() { return nullptr; }
  // Writes the next frame of the window, without the navigation widgets, to a JPEG or TIFF file.
  // That has no alpha, so the MovieWriter doesn't take it: films are made of `snap` and `save`.
  virtual void saveViewport(const IString& path) = 0;

  void setSettings(const SnapperSettings& settings) { m_settings = settings; }
  const SnapperSettings& getSettings() const { return m_settings; }
  // Where the window lies in a view that is spread over several, as fractions of that view.
  void setSplitSize(float x, float y, float width, float height);
  void setNumActiveViewports(int count) { m_viewports = count; }
  int getNumActiveViewports() const { return m_viewports; }
  void setProgress(krSupport::Progress& progress) { m_progress = &progress; }  // borrowed
  void cleanProgress() { m_progress = nullptr; }
  void setNeedRedo() { m_redo = true; }  // the snapshot under way is drawn once more

  // Replaces the layers. There are none if they would be empty or exceed the machine's memory.
  void createTileSets(int width, int height, int count, HdrFormat format);
  void clearTileSets() { m_layers.tileSets.clear(); }
  void setLayerName(int layer, const IString& name);
  // For whoever takes a picture of his own in between, and puts the host's layers back.
  Layers exchangeLayers(Layers layers) { return std::exchange(m_layers, std::move(layers)); }

  // Draws a sum of NativeRenderer::DrawElement into a layer; `drawing` tells that the caller is
  // inside a frame. False when it is cancelled or fails. A tile that fails drops all layers.
  // Traced, a layer of the surroundings alone holds no shadows, as nothing is there to throw them.
  bool snap(int width, int height, int drawElements, ColorMask mask, int layer, bool drawing);

  // The layer snapped last, four channels a pixel in the device's order, the top row first unless
  // flipped; a cut-out's colours are multiplied by their alpha. False when there is none or nothing
  // in it, or its rows are longer than the stride.
  bool copyRenderedBuffer(unsigned char* buffer, int rowStride, bool flip) const;
  // Writes the layers as JPEG, TIFF, BMP, PSD or Radiance file, by the path's ending. False also
  // when such a file doesn't take the layers' kind of pixels. The layers are gone afterwards in any
  // case.
  bool save(const IString& path);

 protected:
  struct Request {
    int width = 0, height = 0;
    int drawElements = 0;
    ColorMask mask = kColorAndAlphaMask;
    bool drawing = true;
    bool addsAlpha = false;  // to the channels of the mask
  };
  struct Split {
    float x = 0, y = 0, width = 1, height = 1;
  };

  // beginSnap; for each viewport beginViewport, snapTile until tileDone, endViewport; endSnap.
  virtual bool beginSnap() = 0;
  virtual bool snapTile() = 0;
  virtual bool endSnap() = 0;
  virtual bool tileDone() = 0;
  virtual void beginViewport(int index) = 0;
  virtual void endViewport() = 0;

  bool isCutOut() const;

  static IString getFullPath(const IString& path);
  static int getFileType(const IString& path);  // a FileFormat
  static int getDensityUnitIndex(FileFormat format, DensityUnit unit);

  Request m_request;
  Layers m_layers;
  Split m_split;
  int m_viewports = 1;
  krSupport::Progress* m_progress = nullptr;
  SnapperSettings m_settings;

 private:
  enum class Outcome { kDone, kCancelled, kFailed };

  krSupport::TileSet* findLayer(int index) const;
  void notePage(krSupport::TileSet& tiles) const;
  Outcome snapViewport(int index);
  void swizzleLayers();
  bool write(const IString& fullPath, FileFormat format) const;

  bool m_redo = true;
};

}  // namespace krViewing
