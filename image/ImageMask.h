#pragma once

#include "image/Image.h"
#include "kr/list.h"
#include "kr/vector.h"

namespace krImage {

// Gives the pixels where the mask is 0 plausible values: along rows and columns, between and beyond
// the covered ones. Nothing happens when the images differ in size.
void imageInterpolate(const TypedImage<unsigned char>& mask, TypedImage<unsigned char>& values);

// An outline of the covered region, along the edges of pixels: x, y, 0 for each corner where it
// turns, and beside it the number of unit steps from its start, and 0. It ends where it starts.
struct Boundary3d {
  kr::vector<float> points;
  kr::vector<float> parameters;
};

// Traces around all pixels of at least 128.
void computeMaskBoundaries(const TypedImage<unsigned char>& mask, kr::list<Boundary3d>& boundaries);

}  // namespace krImage

template <>
inline constexpr bool kr::relocatable<krImage::Boundary3d> = true;
