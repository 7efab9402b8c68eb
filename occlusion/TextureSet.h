#pragma once

#include "image/Image.h"
#include "occlusion/Surface.h"

namespace krOcclusion {

// Chooses the size of each surface's texture. The derived class keeps the pixels.
class TextureSet {
 public:
  virtual ~TextureSet() = default;

  // Gives each texture its resolution and fills it.
  virtual void initialize(bool useChordLength, unsigned char value) = 0;
  virtual krImage::TypedImage<unsigned char>& getTexture(int i) = 0;

  void setMinTileWidth(int texels) { m_minTileWidth = texels; }
  // Texels are about square and all of one size: the walls of the occluders' box would take
  // `factor` times 1024 by 1024. No side is below 6 or above 2048.
  void computeResolutions(const kr::vector<Surface>& surfaces, const krGeom::BoundingBox& occluders,
                          float factor, bool useMeshUvRange);
  int size() const { return m_resolutions.size(); }
  double relativeSize(int i) const;  // its share of all texels

 protected:
  kr::vector<krUtil::IntRange2d> m_resolutions;

 private:
  std::int64_t m_totalTexels = 0;
  int m_minTileWidth = 6;
};

}  // namespace krOcclusion
