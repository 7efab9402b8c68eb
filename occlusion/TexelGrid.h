#pragma once

#include "image/Image.h"
#include "occlusion/SampleContext.h"
#include "occlusion/Surface.h"

namespace krOcclusion {

// One point to sample for each texel of a surface's texture, in the space of the occluders.
class TexelGrid {
 public:
  using Bitmap = krImage::TypedImage<unsigned char>;

  // The surface's texture domain must have an area.
  TexelGrid(const Surface& surface, int width, int height, const Options& options);

  SampleArray samples();  // those off the surface have no normal
  int countValidTexels() const;

  // From the sampled values: blurred, and carried on over the texels that are off the surface or
  // inside another body, so that neither darkens the rim of what is seen. Dark rooms stay dark.
  void writeTexture(Bitmap& texture, int filterSize);

 private:
  void spreadByChordLength(const Surface& surface, const krLinear::Range2d& domain);
  void sampleSurface(const Surface& surface, const krLinear::Range2d& domain);
  void sampleTriangles(const Surface& surface, const krLinear::Range2d& domain);
  void fitOntoMesh(const Surface& surface, const krLinear::Range2d& domain, const Options& options);

  krGeom::GridMesh m_points;
  Bitmap m_mask;  // 255 on the surface, else 0; once sampled, also 0 inside another body
};

}  // namespace krOcclusion
