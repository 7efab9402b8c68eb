#pragma once

#include "QVR/Scene.h"

namespace QVR::Text {

using namespace Graphics;

// Fonts are found when they are first used, so a device needs no preparation.
struct TextSystem {
  static bool Initialize(AVirtualDevice* device) { return device; }
  static void Release() {}
};

struct TextGlobalSetting {
  static unsigned& GetFontSubstitutionSetting();  // only stored: missing letters are always found
};

class TextStyle {
 public:
  const KString& FontName() const { return mFontName; }
  void FontName(const KString& name) { mFontName = name; }
  float CharacterHeight() const { return mHeight; }
  void CharacterHeight(float height) { mHeight = height; }
  vec4<float> Color() const { return mColor; }
  void Color(const vec4<float>& color) { mColor = color; }

 private:
  KString mFontName;
  float mHeight = 1;
  vec4<float> mColor{1, 1, 1, 1};
};

class BlockStyle {
 public:
  int Alignment() const { return mAlignment; }  // 1 left, 2 right, 3 centred
  void Alignment(int alignment) { mAlignment = alignment; }

 private:
  int mAlignment = 1;
};

using Box2 = QVR::Box2<double>;

// The extents of a text, in the units of its character height. The first line hangs below y = 0.
class TextMetrics {
 public:
  int LineCount() const { return int(mLines.size()); }
  // Widen the box by a line, or by the text, which is one block; false when there is none.
  bool LineExtent(int line, Box2& box) const;
  bool BlockBox(int block, Box2& box) const;
  void Release() { delete this; }

 private:
  friend class ATextNode;
  std::vector<Box2> mLines;
};

// A text in the plane z = 0, with its upper left corner at the origin.
class ATextNode : public ASurfaceNode {
 public:
  QVR_INTERFACE(ATextNode, ASurfaceNode, u"QVR.Text.ATextNode")

  const TextStyle& DefaultTextStyle() const { return mTextStyle; }
  void DefaultTextStyle(const TextStyle& style);
  const BlockStyle& DefaultBlockStyle() const { return mBlockStyle; }
  void DefaultBlockStyle(const BlockStyle& style);
  // Braces and backslashes have a backslash before them, which is not shown.
  const KString& TextData() const { return mText; }
  void TextData(const KString& text);
  // The room for the text: lines break at the width and are aligned in it. 0: as wide as the text.
  void Envelop(double width, double height);
  void InternalRepresentation(void*) { Changed(); }  // drops what was made of the text
  TextMetrics* Metrics() const;                      // to be released; null for an empty text

  using APrimitiveNode::WorldBox;
  SBox3 WorldBox() override;

 protected:
  IRenderGeom* MakeGeometry(AVirtualDevice* device) override;

 private:
  void Changed();
  std::vector<std::u16string> Lines() const;

  TextStyle mTextStyle;
  BlockStyle mBlockStyle;
  KString mText;
  double mWidth = 0;
  bool mBoxKnown = false;
};

class SimpleTextNode : public ATextNode {
 public:
  QVR_INTERFACE(SimpleTextNode, ATextNode, u"QVR.Text.SimpleTextNode")
};

}  // namespace QVR::Text
