#pragma once

#include "image/Image.h"
#include "kr/vector.h"

namespace krImage {

// Images side by side in one atlas, each with a border, so that filtered lookups near its edge
// don't meet the neighbour. Tiles are numbered like the images.
class Packing {
 public:
  Packing(int numTiles, int filterSize);  // the border is (filterSize - 1) / 2 wide

  int getNumTiles() const { return m_tiles.size(); }
  int getFilterSize() const { return m_filterSize; }
  int border() const { return m_border; }

  // A tile's place in the atlas, with its border and without.
  kr::vector<krUtil::IntRange2d>& getPaddedTiles() { return m_tiles; }
  void getPaddedTile(int i, krUtil::IntRange2d& tile) const { tile = m_tiles[i]; }
  void getTileInterior(int i, krUtil::IntRange2d& tile) const;
  void setTileInterior(int i, const krUtil::IntRange2d& tile);  // its extent only

  // From an image's own texture coordinates to the atlas's.
  const kr::vector<krUtil::Transform2d>& transforms() const { return m_transforms; }
  void setTransform(int i, const krUtil::Transform2d& transform) { m_transforms[i] = transform; }
  void getTransform(int i, krUtil::Transform2d& transform) const { transform = m_transforms[i]; }

  Image* image() const { return m_image.get(); }  // null until `imagePack` makes it
  void setImage(Image* image) { m_image = image; }
  void describeImage(PixelTypeId type, int xSize, int ySize, int bytesPerPixel) {
    m_type = type, m_xSize = xSize, m_ySize = ySize, m_bytesPerPixel = bytesPerPixel;
  }
  // Of the atlas, or of what was described in its place.
  PixelTypeId pixelTypeId() const { return m_image ? m_image->pixelTypeId() : m_type; }
  int xSize() const { return m_image ? m_image->xSize() : m_xSize; }
  int ySize() const { return m_image ? m_image->ySize() : m_ySize; }
  int sizeofPixel() const { return m_image ? m_image->sizeofPixel() : m_bytesPerPixel; }

 private:
  kr::Reference<Image> m_image;
  kr::vector<krUtil::IntRange2d> m_tiles;
  kr::vector<krUtil::Transform2d> m_transforms;
  int m_filterSize, m_border;
  PixelTypeId m_type = kPixelByte4;
  int m_xSize = -1, m_ySize = -1, m_bytesPerPixel = 0;
};

// Lays the images out in the packing, which has a tile for each, and makes the atlas or just
// describes it. An image's coordinates 0 and 1 land `inset` pixels short of 0.5 within its outer
// pixels: with 0 on their centres, with 0.5 on their outer edges. Images of several pixel types, or
// another number of them than of tiles, are not packed.
void imagePack(Packing& packing, const kr::vector<Image*>& images, float inset, bool powerOfTwo,
               bool createImage);

}  // namespace krImage
