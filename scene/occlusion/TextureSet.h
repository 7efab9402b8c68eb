#pragma once

#include <vector>

#include "occlusion/TextureSet.h"

namespace krScene {

// Keeps the textures of a bake in memory.
class TextureSet : public krOcclusion::TextureSet {
 public:
  using Bitmap = krImage::TypedImage<unsigned char>;

  explicit TextureSet(int count) : m_images(count) { m_resolutions.setSize(count); }

  void setTile(int i, const krUtil::IntRange2d& tile) { m_resolutions[i] = tile; }
  void initialize(bool, unsigned char value) override {
    for (int i = 0; i < size(); ++i) {
      m_images[i].setSize(m_resolutions[i].width, m_resolutions[i].height);
      std::fill_n(m_images[i].pixels(), m_images[i].area(), value);
    }
  }
  Bitmap& getTexture(int i) override { return m_images[i]; }
  kr::vector<krImage::Image*> getBitmaps() {  // they stay the set's
    kr::vector<krImage::Image*> bitmaps;
    for (Bitmap& image : m_images) bitmaps.append(&image);
    return bitmaps;
  }

 private:
  std::vector<Bitmap> m_images;
};

}  // namespace krScene
