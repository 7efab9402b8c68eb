#pragma once

#include <functional>
#include <span>
#include <vector>

#include "support/images/TileSet.h"

namespace krSupport {

// Supplies the rows of a PsdFile as they are written, so that the picture is never held as a whole.
// First come all layers, each with the channels 0 to 3: alpha, red, green, blue. Then comes the
// composite, as the last layer again, with the channels 0 to 2: red, green, blue.
class PsdStreamHandler {
 public:
  virtual ~PsdStreamHandler() = default;

  // The next row of the current channel, from the top down. False ends the writing.
  virtual bool provideRow(unsigned char* row, unsigned rowBytes) = 0;

  void setChannel(int channel) { m_channel = channel; }
  void setLayer(int layer) { m_layer = layer; }
  bool isAborted() const { return m_abort; }

 protected:
  int m_channel = 0;
  int m_layer = 0;
  bool m_abort = false;  // ends the writing too
};

// Writes layered PSD files of 8-bit RGB, up to 30000 pixels a side; layer 0 is the lowest. Pixels
// are RGBA, the bottom row first, and stay the caller's. Indices of layers that aren't there are
// ignored. Input that is refused makes no file. One thread at a time.
class PsdFile {
 public:
  using IString = krString::IString;

  enum DensityUnit { kPerInch = 1, kPerCentimetre };

  void create(int width, int height, int layerCount);

  // The pixels fill the layer's window, which in the second form is the whole picture.
  void setLayer(int index, const IString& name, int top, int left, int bottom, int right,
                float opacity, bool visible, bool locked, const unsigned char* pixels);
  void setLayer(int index, const IString& name, const unsigned char* pixels);
  void setLayerWindow(int index, int top, int left, int bottom, int right);
  void setLayerOpacity(int index, float opacity);  // 0 to 1
  void setLayerVisibility(int index, bool visible);
  void setLayerLock(int index, bool locked);

  void setCompositeImage(const unsigned char* pixels) {
    m_composite = pixels;
  }  // all layers in one
  void setDensity(int unit, int x, int y);
  void setStreamingMode(PsdStreamHandler* handler) { m_handler = handler; }  // in place of pixels

  bool write(const IString& path);
  // A layer for each set, named after it; the last is the composite too. All are RGBA bytes of one
  // size.
  bool write(const IString& path, const kr::vector<kr::Reference<TileSet>>& layers);

 private:
  class Writer;

  struct Layer {
    std::int64_t width() const { return std::int64_t(right) - left; }
    std::int64_t height() const { return std::int64_t(bottom) - top; }

    IString name;
    const unsigned char* pixels = nullptr;
    int top = 0, left = 0, bottom = 0, right = 0;
    float opacity = 1;
    bool visible = true, locked = false;
  };

  struct RowId {
    int layer;      // kComposite for that
    int component;  // of a pixel: 0 to 3 for red, green, blue, alpha
    int y;          // from the top
  };
  using RowSource = std::function<bool(const RowId&, std::span<unsigned char>)>;
  static constexpr int kComposite = -1;

  Layer* layer(int index);
  bool hasValidSizes() const;
  bool rowFromMemory(const RowId& id, std::span<unsigned char> row) const;
  bool rowFromHandler(const RowId& id, std::span<unsigned char> row) const;

  int m_width = 0, m_height = 0;
  std::vector<Layer> m_layers;
  int m_densityUnit = kPerInch;
  std::uint32_t m_xPerInch = 72 << 16, m_yPerInch = 72 << 16;  // 16.16 fixed point
  const unsigned char* m_composite = nullptr;
  PsdStreamHandler* m_handler = nullptr;
};

}  // namespace krSupport
