/*
 * Arranges images of one pixel type in a common atlas and computes for each the transform that
 * takes its texture coordinates there. imagePack() enters the image sizes into the Packing, lets
 * krUtil::pack() lay out the padded tiles, then derives the transforms and, if wanted, copies the
 * pixels. The border around a tile is filled from the tile's own image, so that a filter at the
 * edge doesn't pick up a neighbour.
 */
#include "image/ImagePacking.h"

#include <cmath>
#include <cstring>

#include "image/ImageConvert.h"
#include "krLinear/tolerances.h"
#include "krUtil/pack.h"

namespace krImage {

// A filter of 5 pixels reaches 2 beyond its centre, so the border is 2; a size of 1 needs none.
Packing::Packing(int numTiles, int filterSize)
    : m_tiles(numTiles),
      m_transforms(numTiles),
      m_filterSize(filterSize),
      m_border((filterSize - 1) / 2) {}

void Packing::getTileInterior(int i, krUtil::IntRange2d& tile) const {
  const krUtil::IntRange2d& padded = m_tiles[i];
  tile = {padded.x + m_border, padded.y + m_border, padded.width - 2 * m_border,
          padded.height - 2 * m_border};
}

void Packing::setTileInterior(int i, const krUtil::IntRange2d& tile) {
  m_tiles[i].width = tile.width + 2 * m_border;
  m_tiles[i].height = tile.height + 2 * m_border;
}

namespace {

// Where 0 ... 1 along one axis of an image lands: scale and offset.
void place(int start, int size, int atlasSize, float inset, float& scale, float& offset) {
  // With inset 0 the ends land on the centres of the outer pixels: start 10 and size 4 in an atlas
  // of 64 give offset 10.5 / 64 and scale 3 / 64. An inset of 0.5 keeps the full extent.
  const float step = 1 / float(atlasSize), s = 0.5f - inset;
  scale = float(size) * step;
  offset = float(start) * step;
  if (size == 0 || std::abs(s) < krLinear::epsilonTolFlt) return;
  const float share = 1 / float(size);
  offset += s * share * scale;
  scale *= (float(size) - 2 * s) * share;
}

// Continues an image into its border, by its own rule for coordinates outside.
void fillBorder(const Image& image, Image& atlas, const krUtil::IntRange2d& padded,
                const krUtil::IntRange2d& interior) {
  const int bytes = atlas.sizeofPixel();
  char* pixels = static_cast<char*>(atlas.data());
  for (int y = padded.y; y < padded.y + padded.height; ++y)
    for (int x = padded.x; x < padded.x + padded.width; ++x) {
      if (interior.contains(0, x) && interior.contains(1, y)) continue;
      // For an interior from 10 to 13, x = 9 takes column 13 when wrapping and column 10 when
      // clamping.
      const int fromX = image.wrapX() ? interior.wrap(0, x) : interior.clamp(0, x);
      const int fromY = image.wrapY() ? interior.wrap(1, y) : interior.clamp(1, y);
      std::memcpy(pixels + atlas.index(x, y) * bytes, pixels + atlas.index(fromX, fromY) * bytes,
                  bytes);
    }
}

}  // namespace

void imagePack(Packing& packing, const kr::vector<Image*>& images, float inset, bool powerOfTwo,
               bool createImage) {
  if (images.isEmpty() || images.size() != packing.getNumTiles()) return;
  const Image& first = *images[0];
  for (const Image* image : images)
    if (image->pixelTypeId() != first.pixelTypeId()) return;

  krUtil::IntRange2d range;
  for (int i = 0; i < images.size(); ++i) {
    images[i]->range(range);
    packing.setTileInterior(i, range);
  }
  const krUtil::IntRange2d all = krUtil::pack(packing.getPaddedTiles(), powerOfTwo);
  // 64 is itself a power of two, so the minimum doesn't spoil a powerOfTwo result. The transforms
  // divide by this final size.
  const int width = std::max(all.width, 64), height = std::max(all.height, 64);
  if (createImage) {
    packing.setImage(first.createEmpty());
    packing.image()->setSize(width, height);
    fillWhite(*packing.image());
  } else {
    packing.describeImage(first.pixelTypeId(), width, height, first.sizeofPixel());
  }

  for (int i = 0; i < images.size(); ++i) {
    krUtil::IntRange2d padded, interior;
    packing.getPaddedTile(i, padded);
    packing.getTileInterior(i, interior);
    krUtil::Transform2d transform;
    place(interior.x, interior.width, width, inset, transform.scaleU, transform.offsetU);
    place(interior.y, interior.height, height, inset, transform.scaleV, transform.offsetV);
    transform.offsetFirst = 0;
    packing.setTransform(i, transform);
    if (!createImage || images[i]->area() == 0) continue;
    // Comes before the border, which is copied from the interior in the atlas.
    imageCopyIn(*images[i], *packing.image(), interior.x, interior.y);
    fillBorder(*images[i], *packing.image(), padded, interior);
  }
}

}  // namespace krImage
