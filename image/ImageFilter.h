#pragma once

#include "image/EnvironmentMap.h"
#include "image/Image.h"

namespace krImage {

// Blurs src into dst, which gets its size. The kernel is four nested boxes, about `radius` wide
// together; its cost doesn't depend on the radius. An axis that doesn't wrap keeps its brightness
// up to the ends. Images of 8 bits, Byte4, half, float and three floats; others, such as those of
// four floats, are only sized.
void imageBlur(const Image& src, Image& dst, int radius, bool wrapX, bool wrapY);

// The blur that an image wants before it is shrunk to a size; 0 when it isn't shrunk.
int suggestFilterDiamater(const Image& image, int width, int height);

// A new image of another size, for Byte4, half, float and float colours, else null.
Image* resize(const Image& src, int width, int height, bool bilinear);

// Fills the image of dst, which has its size, with the light of src. Both images are of one type:
// half, float or float colours.
void remap(const EnvironmentMap& src, EnvironmentMap& dst);

}  // namespace krImage
