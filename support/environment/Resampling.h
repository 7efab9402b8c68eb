#pragma once

#include "image/EnvironmentMap.h"
#include "krUtil/Progress.h"
#include "support/images/HdrFile.h"

// Resampling of environment images, whose bottom row comes first. Targets come with their size. The
// work is spread over the installed thread pool, which doesn't change the result.
namespace krSupport {

enum EnvironmentLayout { kLatLongLayout = 1, kCrossLayout, kSphereLayout };

// What tells the directions of such an image. The caller owns it; null for an unknown layout.
krImage::EnvironmentMap* newLayoutMap(int layout, const krImage::Image& image);

// Shows the source's light in another layout, as the mean of so many bilinear samples a pixel. What
// is off the target's map becomes black. False for an unknown layout or an empty source; when it is
// cancelled, some columns keep what they held.
bool reparameterizeImage(int sourceLayout, const HdrImage& source, int targetLayout,
                         HdrImage& target, int samplesU, int samplesV, krUtil::Progress& progress);

// Each target pixel becomes the mean of its share of the source. That ends before the source's last
// column and row, as does the span of the bilinear samples above.
void rescaleImage(const HdrImage& source, HdrImage& target);

// The sum of the pixels, each weighted by how much of it lies in the rectangle.
krImage::FloatPixel3<float> accumulateImageRegion(const HdrImage& image, float x0, float y0,
                                                  float x1, float y1);

}  // namespace krSupport
