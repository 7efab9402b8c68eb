#pragma once

#include "image/Image.h"
#include "krLinear/Point.h"

namespace krImage {

// Gives an image the meaning of light from every direction: maps points (u, v) of the whole image,
// each from 0 to 1, to unit directions and back. All members are const and may run on any thread.
//
// Up, +Z, lies towards the image's last row. Pictures are read top row first, so turn them over
// by imageFlipVertical.
class EnvironmentMap : public kr::ReferenceCount {
 public:
  enum Type : int { kSphere, kLatLong, kCross };

  virtual bool isValidCoord(float u, float v) const = 0;  // whether the point lies on the map
  // The direction and, when wanted, the solid angle of a pixel there; false off the map.
  virtual bool coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                          bool wantOmega) const = 0;
  virtual bool coordToDir(float u, float v, krLinear::VectorFlt& direction) const;
  virtual void dirToCoord(const krLinear::VectorFlt& direction, float& u, float& v) const = 0;

  Type type() const { return m_type; }
  Image* image() const { return m_image.get(); }  // null until set
  void setImage(Image* image) { m_image = image; }

 protected:
  explicit EnvironmentMap(Type type) : m_type(type) {}

 private:
  Type m_type;
  kr::Reference<Image> m_image;
};

// The centre looks along -Y, the rim of the circle along +Y.
class SphereMap : public EnvironmentMap {
 public:
  explicit SphereMap(int size) : SphereMap(size, size) {}
  SphereMap(int width, int height);

  bool isValidCoord(float u, float v) const override;
  bool coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                  bool wantOmega) const override;
  using EnvironmentMap::coordToDir;
  void dirToCoord(const krLinear::VectorFlt& direction, float& u, float& v) const override;

 private:
  float m_omegaFactor;
};

// Latitude and longitude, +Z at v = 1; the centre column looks along -Y.
class LatLongMap : public EnvironmentMap {
 public:
  LatLongMap(int width, int height);

  bool isValidCoord(float u, float v) const override;
  bool coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                  bool wantOmega) const override;
  using EnvironmentMap::coordToDir;
  void dirToCoord(const krLinear::VectorFlt& direction, float& u, float& v) const override;

 private:
  float m_omegaFactor;
};

// The faces of a cube, 3 wide and 4 high or (horizontal) the reverse. Face order: -X, +X, -Z, +Z,
// -Y, +Y. Sizes are those of one face.
class CrossMap : public EnvironmentMap {
 public:
  CrossMap(int faceSize, bool horizontal) : CrossMap(faceSize, faceSize, horizontal) {}
  CrossMap(int faceWidth, int faceHeight, bool horizontal);

  bool isValidCoord(float u, float v) const override;
  bool coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                  bool wantOmega) const override;
  using EnvironmentMap::coordToDir;
  void dirToCoord(const krLinear::VectorFlt& direction, float& u, float& v) const override;

  int columns() const { return m_horizontal ? 4 : 3; }
  int rows() const { return m_horizontal ? 3 : 4; }
  // Between the cross and a point (s, t) on one face; false, and face -1, in an empty cell.
  bool crossToCube(float u, float v, int& face, float& s, float& t) const;
  void cubeToCross(float s, float t, int face, float& u, float& v) const;

  // Cut a face out of a cross image and put one into the map's own image. Nothing happens unless
  // the cross divides into whole faces.
  void copyFace(const Image& cross, Image& faceImage, int face) const;
  void pasteFace(const Image& faceImage, int face);

 private:
  int faceAt(int column, int row) const;
  bool faceSize(const Image& cross, int& width, int& height) const;

  bool m_horizontal;
  const int* m_faceColumn;
  const int* m_faceRow;
  float m_omegaFactor;
};

// Recognises the layout by the image's proportions and sets its wrapping: square (sphere), twice as
// wide as high, or a cross 3 faces wide and 4 high. Null for any other shape.
EnvironmentMap* newEnvironmentMap(Image& image);

}  // namespace krImage
