// The text nodes of QVR/Text.h.
#include "QVR/Text.h"

#include <algorithm>

#include "krText/Text.h"

namespace QVR::Text {
namespace {

constexpr float kPixels = 64;  // of the character height

krText::Font fontOf(const TextStyle& style, float size = kPixels) {
  return {style.FontName().IsEmpty() ? nullptr : style.FontName().String(), size};
}

std::u16string resolve(const KString& text) {
  std::u16string result;
  for (const char16_t* c = text.String(); *c; ++c) {
    if (c[0] == u'\\' && (c[1] == u'{' || c[1] == u'}' || c[1] == u'\\')) ++c;
    result += *c;
  }
  return result;
}

}  // namespace

unsigned& TextGlobalSetting::GetFontSubstitutionSetting() {
  static unsigned sSetting = 0;
  return sSetting;
}

namespace {
void widen(Box2& box, const Box2& by) {
  box.mMin = {std::min(box.mMin.x, by.mMin.x), std::min(box.mMin.y, by.mMin.y)};
  box.mMax = {std::max(box.mMax.x, by.mMax.x), std::max(box.mMax.y, by.mMax.y)};
}
}  // namespace

bool TextMetrics::LineExtent(int line, Box2& box) const {
  if (line < 0 || line >= LineCount()) return false;
  widen(box, mLines[line]);
  return true;
}

bool TextMetrics::BlockBox(int block, Box2& box) const {
  if (block != 0) return false;
  for (const Box2& line : mLines) widen(box, line);
  return true;
}

void ATextNode::DefaultTextStyle(const TextStyle& style) {
  mTextStyle = style;
  Changed();
}

void ATextNode::DefaultBlockStyle(const BlockStyle& style) {
  mBlockStyle = style;
  Changed();
}

void ATextNode::TextData(const KString& text) {
  mText = text;
  Changed();
}

void ATextNode::Envelop(double width, double) {
  mWidth = std::max(width, 0.0);
  Changed();
}

void ATextNode::Changed() {
  mBoxKnown = false;
  ModelChanged();
}

// Lines end at line ends, and at blanks where the next word doesn't fit.
std::vector<std::u16string> ATextNode::Lines() const {
  const std::u16string text = resolve(mText);
  const krText::Font font = fontOf(mTextStyle);
  const double limit = mWidth > 0 ? mWidth * kPixels / mTextStyle.CharacterHeight() : 2e30;
  std::vector<std::u16string> lines;
  for (std::size_t begin = 0; begin <= text.size();) {
    const std::size_t end = std::min(text.find(u'\n', begin), text.size());
    std::u16string line;
    for (std::size_t at = begin; at < end;) {
      const std::size_t blank = std::min(text.find(u' ', at + 1), end);
      const std::u16string longer = line + text.substr(at, blank - at);
      if (!line.empty() && krText::measure(longer, font).width > limit) {
        lines.push_back(line);
        line = text.substr(at + (text[at] == u' '), blank - at - (text[at] == u' '));
      } else {
        line = longer;
      }
      at = blank;
    }
    lines.push_back(line);
    begin = end + 1;
  }
  return lines;
}

TextMetrics* ATextNode::Metrics() const {
  if (mText.IsEmpty() || !(mTextStyle.CharacterHeight() > 0)) return nullptr;
  const krText::Font font = fontOf(mTextStyle);
  const double scale = mTextStyle.CharacterHeight() / kPixels;
  const std::vector<std::u16string> lines = Lines();
  int pixels = krText::measure(u"x", font).height;
  for (const std::u16string& line : lines)  // other scripts may need higher fonts
    pixels = std::max(pixels, krText::measure(line, font).height);
  const double height = pixels * scale;
  auto* metrics = new TextMetrics;
  double room = mWidth;
  for (const std::u16string& line : lines) {
    const double width = krText::measure(line, font).width * scale;
    const double top = -height * metrics->LineCount();
    metrics->mLines.push_back({{0, top - height}, {width, top}});
    if (mWidth == 0) room = std::max(room, width);
  }
  for (Box2& line : metrics->mLines) {
    const double rest = room - line.mMax.x;
    const double left = mBlockStyle.Alignment() == 2   ? rest
                        : mBlockStyle.Alignment() == 3 ? rest / 2
                                                       : 0;
    line.mMin.x += left;
    line.mMax.x += left;
  }
  return metrics;
}

SBox3 ATextNode::WorldBox() {
  if (!std::exchange(mBoxKnown, true)) {
    mModelBox = {};
    Box2 box;
    if (TextMetrics* metrics = Metrics()) {
      metrics->BlockBox(0, box);
      metrics->Release();
      mModelBox.IncludePoint(box.mMin.x, box.mMin.y, 0);
      mModelBox.IncludePoint(box.mMax.x, box.mMax.y, 0);
    }
  }
  return APrimitiveNode::WorldBox();
}

// One rectangle with a picture of the text, white on nothing.
IRenderGeom* ATextNode::MakeGeometry(AVirtualDevice* device) {
  constexpr int kLargestSide = 8192;
  const std::unique_ptr<TextMetrics> metrics(device && device->IsOpen() ? Metrics() : nullptr);
  if (!metrics) return nullptr;
  Box2 box;
  metrics->BlockBox(0, box);
  const double perUnit = kPixels / mTextStyle.CharacterHeight();
  const double size = std::max(box.mMax.x - box.mMin.x, box.mMax.y - box.mMin.y) * perUnit;
  const double shrink = size > kLargestSide ? kLargestSide / size : 1;
  const auto pixels = [&](double length) { return length * perUnit * shrink; };
  krText::Image image(int(std::ceil(pixels(box.mMax.x - box.mMin.x))),
                      int(std::ceil(pixels(box.mMax.y - box.mMin.y))));
  const std::vector<std::u16string> lines = Lines();
  for (int i = 0; i < int(lines.size()); ++i) {
    Box2 line;
    metrics->LineExtent(i, line);
    krText::draw(image, lines[i], fontOf(mTextStyle, float(kPixels * shrink)), 0xFFFFFFFF,
                 float(pixels(line.mMin.x - box.mMin.x)), float(pixels(box.mMax.y - line.mMax.y)));
  }
  if (image.pixels.empty()) return nullptr;

  const AutoPtr<ASimpleTexture> texture(new ASimpleTexture(
      {.width = image.width, .height = image.height, .format = kFormatBGRA8, .makeLevels = true}));
  unsigned char* texel = texture->Pixels(0);
  for (const std::uint32_t pixel : image.pixels) {
    texel[0] = texel[1] = texel[2] = 255;  // also where nothing is, or the edges would be dark
    texel[3] = static_cast<unsigned char>(pixel >> 24);
    texel += 4;
  }
  const AutoPtr<TextureInstance> picture(new TextureInstance(texture));
  picture->Sampler(AcquireSamplerState(device, kFilterOnParts, kAddressClamp));
  auto* look = static_cast<SolidEffectInstance*>(
      AcquireEffect(device, Intern(u"Stock_SolidT"))->NewInstance());
  const vec4<float> color = mTextStyle.Color();
  look->Color(color.x, color.y, color.z);
  look->Opacity(color.w);
  look->Texture(picture);
  look->TextureAlphaFlag(true);
  mEffectInst = look;

  const float left = float(box.mMin.x), right = float(box.mMax.x);
  const float bottom = float(box.mMin.y), top = float(box.mMax.y);
  const float corners[] = {left, bottom, 0, right, bottom, 0, left, top, 0, right, top, 0};
  const float coordinates[] = {0, 1, 1, 1, 0, 0, 1, 0};
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(device->Caches()->Formats()->Acquire(kVertexPosition | kVertexCoordinates));
  vertices.SetVertices(4, corners, nullptr, nullptr, coordinates);
  return new SimpleMesh(kTriangleStrip, vertices.ToVertexBuffer(0, 0, 0), nullptr, nullptr);
}

}  // namespace QVR::Text
