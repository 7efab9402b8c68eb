/*
 * Packs small images into an atlas and compares transforms, border pixels and sizes with expected
 * numbers. Every test hands its images to `imagePack` and then reads the `Packing`, which keeps
 * the tiles, the transforms and, if asked for, the atlas. Pixels are read through a cast to the
 * type that went in.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "image/ImagePacking.h"

namespace krImage {
namespace {

TEST(ImagePack, OneImage) {
  TypedImage<Byte4> image(30, 30);
  fillBlack(image);
  Packing packing(1, 3);
  imagePack(packing, {&image}, 0, true, true);
  EXPECT_EQ(packing.xSize(), 64);
  krUtil::Transform2d transform;
  packing.getTransform(0, transform);
  // The centres of the outer pixels are 29 pixels apart; the first is half a pixel past the border
  // of 1, so at 1.5.
  EXPECT_FLOAT_EQ(transform.scaleU, 29 / 64.0f);
  EXPECT_FLOAT_EQ(transform.offsetU, 1.5f / 64);
  EXPECT_EQ(transform.offsetFirst, 0);
  // Pixel 40 lies past the 32 pixels of the padded tile, where the atlas is white.
  EXPECT_EQ(static_cast<TypedImage<Byte4>*>(packing.image())->pixel(40, 40),
            Byte4(255, 255, 255, 255));
}

TEST(ImagePack, BordersContinueTheImage) {
  TypedImage<unsigned char> clamped(2, 2), wrapped(2, 2);
  for (int i = 0; i < 4; ++i)
    clamped.pixels()[i] = wrapped.pixels()[i] = static_cast<unsigned char>(i);
  wrapped.setWrap(true, true);
  Packing packing(2, 3);
  imagePack(packing, {&clamped, &wrapped}, 0, false, true);
  // The pixels are 0 1 over 2 3. Clamping repeats the edge, while wrapping takes the corner (-1,
  // -1) from (1, 1), which is 3.
  const std::vector<int> expected[2] = {{0, 0, 1, 1, 0, 0, 1, 1, 2, 2, 3, 3, 2, 2, 3, 3},
                                        {3, 2, 3, 2, 1, 0, 1, 0, 3, 2, 3, 2, 1, 0, 1, 0}};
  for (int i = 0; i < 2; ++i) {
    krUtil::IntRange2d tile;
    packing.getPaddedTile(i, tile);
    for (int k = 0; k < 16; ++k)
      EXPECT_EQ(static_cast<TypedImage<unsigned char>*>(packing.image())
                    ->pixel(tile.x + k % 4, tile.y + k / 4),
                expected[i][k]);
  }
}

TEST(ImagePack, OddInput) {
  TypedImage<unsigned char> gray(4, 4), tiny(1, 1), empty;
  TypedImage<Byte4> colour(4, 4);
  Packing packing(2, 3);
  imagePack(packing, {&gray, &colour}, 0, false, true);
  imagePack(packing, {&gray}, 0, false, true);
  EXPECT_EQ(packing.image(), nullptr);

  Packing wide(3, 9);  // the border is wider than two of the images
  tiny.pixel(0, 0) = 5;
  tiny.setWrap(true, true);
  fillBlack(gray);
  imagePack(wide, {&gray, &tiny, &empty}, 0, false, true);
  krUtil::IntRange2d tile;
  wide.getPaddedTile(1, tile);
  const auto& atlas = static_cast<TypedImage<unsigned char>&>(*wide.image());
  // With a border of 4 the single pixel's tile is 9 wide, so + 8 is its far corner.
  EXPECT_EQ(atlas.pixel(tile.x, tile.y), 5);
  EXPECT_EQ(atlas.pixel(tile.x + 8, tile.y + 8), 5);

  Packing described(1, 3);
  imagePack(described, {&colour}, 0, false, false);
  EXPECT_EQ(described.image(), nullptr);
  EXPECT_EQ(described.xSize(), 64);
  EXPECT_EQ(described.sizeofPixel(), 4);
}

}  // namespace
}  // namespace krImage
