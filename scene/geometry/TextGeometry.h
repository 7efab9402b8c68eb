#pragma once

#include <tuple>

#include "scene/geometry/Geometry.h"

namespace krScene {

// A label that the renderer draws into a texture; traced pictures lack it. Height and width are in
// units of the scene; only in the overlay are these pixels.
class TextGeometry : public Geometry {
 public:
  enum { kDirtyText = 10, kDirtyFont, kDirtyFormat };
  enum Alignment : int { kLeft, kCenter, kRight };

  TextGeometry() { setFlagsUpTo(kDirtyFormat, true); }
  TextGeometry(const TextGeometry& other) : Geometry(other), m_settings(other.m_settings) {
    setFlagsUpTo(kDirtyFormat, true);
  }
  TextGeometry& operator=(const TextGeometry& other) {
    if (this == &other) return *this;
    m_settings = other.m_settings;
    Geometry::operator=(other);
    return *this;
  }

  const krString::IString& getText() const { return m_settings.text; }
  void setText(const krString::IString& text) { set(m_settings.text, text, kDirtyText); }
  const krString::IString& getFont() const { return m_settings.font; }
  void setFont(const krString::IString& font) { set(m_settings.font, font, kDirtyFont); }

  void getColor(float& r, float& g, float& b, float& a) const {
    std::tie(r, g, b, a) = m_settings.color;
  }
  void setColor(float r, float g, float b, float a) {
    set(m_settings.color, {r, g, b, a}, kDirtyFormat);
  }
  float getHeight() const { return m_settings.height; }
  void setHeight(float height) { set(m_settings.height, height, kDirtyFormat); }
  float getWidth() const { return m_settings.width; }
  // With a width above 0 only as much of the first line is shown as fits, and then "...".
  void setWidth(float width) { set(m_settings.width, width, kDirtyFormat); }
  // Only with a width is there anything to align the text in.
  Alignment getAlignment() const { return m_settings.alignment; }
  void setAlignment(Alignment alignment) { set(m_settings.alignment, alignment, kDirtyFormat); }

  // Scale and offset of the texture's quad. The renderer writes it, so it sets no flag.
  const krLinear::AffineMatrix& getTextTransform() const { return m_settings.transform; }
  void setTextTransform(const krLinear::AffineMatrix& matrix) { m_settings.transform = matrix; }

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  void setAllDirty(bool on) override { setFlagsUpTo(kDirtyFormat, on); }

 private:
  struct Settings {
    krString::IString text;
    krString::IString font = u"Arial Bold";
    std::tuple<float, float, float, float> color{1, 1, 0.4f, 1};
    float height = 16;
    float width = 0;
    Alignment alignment = kLeft;
    krLinear::AffineMatrix transform;
  };

  template <class T>
  void set(T& field, const T& value, int flag) {
    field = value;
    setDirty(flag);
  }

  Settings m_settings;
};

}  // namespace krScene
