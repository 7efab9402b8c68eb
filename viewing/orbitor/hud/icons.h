#pragma once

#include <algorithm>
#include <vector>

#include "viewing/orbitor/hud/Renderer.h"
#include "viewing/orbitor/timing/ChangingInTimeValueChain.h"

// What the Renderer draws: values that know where they are, how large and how opaque.
namespace Orbitor {

// A picture in viewport pixels, y up. Its position is its centre.
class Icon2D {
 public:
  virtual ~Icon2D() = default;

  bool flag = false;  // free for the owner's use

  const Box2& GetBounds() const { return m_bounds; }
  void SetBounds(const Box2& bounds) { m_bounds = bounds; }
  double GetWidth() const { return 2 * m_bounds.halfSize.x; }
  double GetHeight() const { return 2 * m_bounds.halfSize.y; }
  void SetSize(double width, double height) { m_bounds.halfSize = {width / 2, height / 2}; }
  const Vector2& GetPosition() const { return m_bounds.center; }
  void SetPosition(const Vector2& position) { m_bounds.center = position; }
  void Move(const Vector2& delta) { m_bounds.center += delta; }
  // -1 to 1 across the icon.
  void GetIcon2DCoords(const Vector2& point, Vector2& local) const {
    m_bounds.GetLocalCoords(point, local);
  }

  // At least 0; it may exceed 1.
  double GetOpacity() { return std::max(m_opacity.GetValue(), 0.0); }
  void SetOpacity(double opacity) { m_opacity.SetValue(opacity); }
  ChangingInTimeValueChain& GetChangingInTimeOpacity() { return m_opacity; }
  void SetChangingInTimeOpacity(ChangingInTimeValueChain opacity) {
    m_opacity = std::move(opacity);
  }

 protected:
  Icon2D() = default;

 private:
  Box2 m_bounds;
  ChangingInTimeValueChain m_opacity = 1.0;
};

// One of the widgets' pictures.
class ResourceIcon2D : public Icon2D {
 public:
  explicit ResourceIcon2D(TextureID texture) : m_texture(texture) {}
  TextureID GetTextureResourceID() const { return m_texture; }

 private:
  TextureID m_texture;
};

// Call it inside an overlay pass.
void drawTexture(Renderer& renderer, TextureID texture, const Box2& bounds, double opacity = 1);

// A text or thumbnail that the renderer has made and keeps under an id.
class DynamicIcon2D : public Icon2D {
 public:
  explicit DynamicIcon2D(int id) : m_id(id) {}
  int GetID() const { return m_id; }

  bool flipped = false;  // the picture's rows are stored bottom first

 private:
  int m_id;
};

// A picture in memory, to look colours up in: four bytes a pixel, top row first.
class PixelIcon2D : public Icon2D {
 public:
  enum PixelFormat : int { RGBA = 0, BGRA = 1 };
  // Sizes come from files; a larger or an empty picture gets no pixels.
  static constexpr int kLargestSide = 4096;

  // Clear, for the caller to fill.
  PixelIcon2D(int width, int height, PixelFormat format);
  PixelIcon2D(int width, int height, const unsigned char* pixels, PixelFormat format);

  int GetImageWidth() const { return m_width; }
  int GetImageHeight() const { return m_height; }
  PixelFormat GetPixelFormat() const { return m_format; }
  // Null without pixels.
  const unsigned char* GetImagePixels() const {
    return m_pixels.empty() ? nullptr : m_pixels.data();
  }
  unsigned char* GetImagePixelsRawData() { return m_pixels.empty() ? nullptr : m_pixels.data(); }

  // The colour, 0 to 1, under a viewport point; false outside and where the picture is clear.
  // The column is rounded up, the row down.
  bool GetColor(const Vector2& point, Vector3& rgb) const;

 private:
  int m_width, m_height;
  PixelFormat m_format;
  std::vector<unsigned char> m_pixels;
};

// A model in the scene's coordinates.
class Icon3D {
 public:
  virtual ~Icon3D() = default;

  bool visible = true;

  double GetSize() const { return m_size; }
  void SetSize(double size) { m_size = size; }
  const Vector3& GetPosition() const { return m_position; }
  void SetPosition(const Vector3& position) { m_position = position; }
  void Move(const Vector3& delta) { m_position += delta; }
  Renderer::MaterialParams& GetMaterial() { return m_material; }
  const Renderer::MaterialParams& GetMaterial() const { return m_material; }

 protected:
  Icon3D() = default;

 private:
  Vector3 m_position;
  double m_size = 0;
  Renderer::MaterialParams m_material;
};

// One of the renderer's built-in models.
class ResourceIcon3D : public Icon3D {
 public:
  explicit ResourceIcon3D(ModelID model) : m_model(model) {}
  ModelID GetModelResourceID() const { return m_model; }

 private:
  ModelID m_model;
};

}  // namespace Orbitor
