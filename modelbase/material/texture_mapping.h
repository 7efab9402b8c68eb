#pragma once

#include "krLinear/Matrix.h"
#include "modelbase/entity/entity.h"

// How pictures lie on surfaces. Models only store these numbers; renderers give them a meaning.
namespace krModelDefn {

// What lies beyond the edges of a picture.
enum texture_wrap : int { wrap_repeat, wrap_clamp, wrap_none };

void dump_texture_wrap(dump_file& file, int level, texture_wrap wrap);
// Whatever is unknown becomes wrap_repeat.
void writeToTPF(tpf_write_interface& out, const texture_wrap& wrap);
void readFromTPF(tpf_read_interface& in, texture_wrap& wrap);

// Places one texture within the texture coordinates. A plain value.
class texture_transform {
 public:
  using Vector = krLinear::Vector2Flt;

  void reset() { *this = {}; }

  void getCenter(Vector& center) const { center = m_center; }
  void getOffset(Vector& offset) const { offset = m_offset; }
  void getScale(Vector& scale) const { scale = m_scale; }
  float getRotate() const { return m_rotate; }
  void getWrap(texture_wrap& u, texture_wrap& v) const;
  void setCenter(const Vector& center) { m_center = center; }
  void setOffset(const Vector& offset) { m_offset = offset; }
  void setScale(const Vector& scale) { m_scale = scale; }
  void setRotate(float rotate) { m_rotate = rotate; }
  void setWrap(texture_wrap u, texture_wrap v);

  void dump(dump_file& file, int level) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);

 private:
  Vector m_center{0, 0}, m_offset{0, 0}, m_scale{1, 1};
  float m_rotate = 0;
  texture_wrap m_wrapU = wrap_repeat, m_wrapV = wrap_repeat;
};

// The host defines the values of these two.
enum texture_transform_mode : int {};
enum texture_projection : int {};

// Projects textures onto a surface. It has no packet of its own: a style stores it in place.
class texture_mapping : public entity {
 public:
  texture_mapping() = default;
  texture_mapping(const texture_mapping& other);  // without its listeners

  const krLinear::AffineMatrix& getTransform() const { return m_transform; }
  krLinear::AffineMatrix& getTransform() { return m_transform; }
  void setTransform(const krLinear::AffineMatrix& transform);

  texture_transform_mode getTransformMode() const { return m_mode; }
  texture_projection getProjection() const { return m_projection; }
  texture_wrap getWrapU() const { return m_wrapU; }
  texture_wrap getWrapV() const { return m_wrapV; }
  // These three announce only what is a change.
  void setTransformMode(texture_transform_mode mode);
  void setProjection(texture_projection projection);
  void setWrap(texture_wrap u, texture_wrap v);

  bool operator==(const texture_mapping& other) const;  // the matrices up to rounding

  void writeFields(tpf_write_interface& out) const;
  void readFields(tpf_read_interface& in);

 private:
  krLinear::AffineMatrix m_transform;
  texture_transform_mode m_mode{};
  texture_projection m_projection{};
  texture_wrap m_wrapU = wrap_repeat, m_wrapV = wrap_repeat;
};

}  // namespace krModelDefn
