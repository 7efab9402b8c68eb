#include "krText/Text.h"

#include <cairo-ft.h>
#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <mutex>
#include <numbers>
#include <tuple>

namespace krText {
namespace {

template <auto release>
struct Release {
  template <class T>
  void operator()(T* object) const {
    release(object);
  }
};
template <class T, auto release>
using Owner = std::unique_ptr<T, Release<release>>;

using Context = Owner<cairo_t, cairo_destroy>;
using Face = Owner<cairo_font_face_t, cairo_font_face_destroy>;
using ScaledFont = Owner<cairo_scaled_font_t, cairo_scaled_font_destroy>;
using Characters = Owner<FcCharSet, FcCharSetDestroy>;
using Pattern = Owner<FcPattern, FcPatternDestroy>;

std::u32string decode(std::u16string_view text) {
  std::u32string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    const bool pair = c >= 0xD800 && c < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 &&
                      text[i + 1] < 0xE000;
    if (pair) c = 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00);
    if (c >= 0xD800 && c < 0xE000) c = 0xFFFD;
    if (c == '\t') c = ' ';
    if (c != '\r') result += c;
  }
  return result;
}

struct Known {
  Face face;
  Characters characters;  // those it is the answer for
};

// The face for a family that has all the characters, or most of them.
Known match(const std::u32string& family, bool bold, Characters needed) {
  Pattern wanted(FcPatternCreate());
  if (!family.empty()) {
    std::string name;
    for (const char32_t c : family) {
      FcChar8 bytes[FC_UTF8_MAX_LEN];
      name.append(reinterpret_cast<char*>(bytes), FcUcs4ToUtf8(c, bytes));
    }
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(name.c_str()));
  }
  FcPatternAddInteger(wanted.get(), FC_WEIGHT, bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
  FcPatternAddCharSet(wanted.get(), FC_CHARSET, needed.get());
  FcPatternAddBool(wanted.get(), FC_SCALABLE, FcTrue);
  FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
  FcDefaultSubstitute(wanted.get());
  FcResult result;
  const Pattern found(FcFontMatch(nullptr, wanted.get(), &result));
  FcCharSet* has = nullptr;
  if (found && FcPatternGetCharSet(found.get(), FC_CHARSET, 0, &has) == FcResultMatch)
    needed.reset(FcCharSetUnion(needed.get(), has));
  return {Face(cairo_ft_font_face_create_for_pattern(found ? found.get() : wanted.get())),
          std::move(needed)};
}

// A match takes milliseconds, so faces are kept: apart for whole texts and for single characters
// that a text's face lacks. The family's own comes first, so that no earlier text changes the looks
// of one that it has whole.
cairo_font_face_t* findFace(const Font& font, const std::u32string& text, bool isWholeText) {
  static std::mutex sMutex;
  static auto& sKnown = *new std::map<std::tuple<std::u32string, bool, bool>, std::vector<Known>>;

  Characters needed(FcCharSetCreate());
  for (const char32_t c : text)
    if (c > ' ') FcCharSetAddChar(needed.get(), c);

  const std::u32string family = decode(font.family ? font.family : u"");
  std::lock_guard lock(sMutex);
  auto& faces = sKnown[{family, font.bold, isWholeText}];
  if (faces.empty()) faces.push_back(match(family, font.bold, Characters(FcCharSetCreate())));
  for (const Known& known : faces)
    if (FcCharSetIsSubset(needed.get(), known.characters.get())) return known.face.get();
  faces.push_back(match(family, font.bold, std::move(needed)));
  return faces.back().face.get();
}

struct Glyph {
  unsigned long index = 0;
  cairo_scaled_font_t* font = nullptr;
  double x = 0;
};

struct Line {
  std::vector<Glyph> glyphs;  // from x = 0 on
  double width = 0;
};

// A text broken into lines of glyphs.
class Layout {
 public:
  Layout(std::u16string_view utf16, const Font& font, int wrap) {
    const std::u32string text = decode(utf16);
    cairo_scaled_font_t* const main = scaled(findFace(font, text, true), font.size);
    std::vector<Glyph> glyphs(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
      glyphs[i] = {indexIn(main, text[i]), main};
      if (glyphs[i].index || text[i] == '\n') continue;
      cairo_scaled_font_t* const other =
          scaled(findFace(font, std::u32string(1, text[i]), false), font.size);
      if (const unsigned long index = indexIn(other, text[i])) glyphs[i] = {index, other};
    }

    std::size_t start = 0;
    for (std::size_t i = 0; i <= text.size(); ++i) {
      if (i < text.size() && text[i] != '\n') continue;
      breakLine(text, glyphs, start, i, wrap);
      start = i + 1;
    }
  }

  Size size() const {
    double width = 0;
    for (const Line& line : m_lines) width = std::max(width, line.width);
    return {int(std::ceil(width)), int(std::ceil((m_ascent + m_below) * double(m_lines.size())))};
  }

  void draw(cairo_t* context, double x, double y, int align) {
    const double width = size().width;
    double baseline = y + m_ascent;
    std::vector<cairo_glyph_t> placed;
    for (const Line& line : m_lines) {
      const double left = x + (width - line.width) * align / 2;
      for (const ScaledFont& font : m_fonts) {
        placed.clear();
        for (const Glyph& glyph : line.glyphs)
          if (glyph.font == font.get()) placed.push_back({glyph.index, left + glyph.x, baseline});
        cairo_set_scaled_font(context, font.get());
        cairo_show_glyphs(context, placed.data(), int(placed.size()));
      }
      baseline += m_ascent + m_below;
    }
  }

 private:
  // The face at that size.
  cairo_scaled_font_t* scaled(cairo_font_face_t* face, float fontSize) {
    for (const ScaledFont& font : m_fonts)
      if (cairo_scaled_font_get_font_face(font.get()) == face) return font.get();
    cairo_matrix_t size, identity;
    // A size that the font can't have would spoil the face for all later texts.
    const double pixels = fontSize > 0 ? std::min(fontSize, 10000.0f) : 0;
    cairo_matrix_init_scale(&size, pixels, pixels);
    cairo_matrix_init_identity(&identity);
    const Owner<cairo_font_options_t, cairo_font_options_destroy> options(
        cairo_font_options_create());
    cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
    cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
    m_fonts.emplace_back(cairo_scaled_font_create(face, &size, &identity, options.get()));
    cairo_font_extents_t extents;
    cairo_scaled_font_extents(m_fonts.back().get(), &extents);
    m_ascent = std::max(m_ascent, extents.ascent);
    m_below = std::max(m_below, extents.height - extents.ascent);
    return m_fonts.back().get();
  }

  static unsigned long indexIn(cairo_scaled_font_t* font, char32_t c) {
    const FT_Face face = cairo_ft_scaled_font_lock_face(font);
    const unsigned long index = face ? FT_Get_Char_Index(face, c) : 0;
    if (face) cairo_ft_scaled_font_unlock_face(font);
    return index;
  }

  void breakLine(const std::u32string& text, std::vector<Glyph>& glyphs, std::size_t start,
                 std::size_t end, int wrap) {
    double x = 0, widthAtBlank = 0;
    std::size_t blank = start;  // the last one that the line may end at
    for (std::size_t i = start; i < end; ++i) {
      if (text[i] == ' ' && i > start && text[i - 1] != ' ') blank = i, widthAtBlank = x;
      cairo_text_extents_t extents;
      const cairo_glyph_t glyph{glyphs[i].index, 0, 0};
      cairo_scaled_font_glyph_extents(glyphs[i].font, &glyph, 1, &extents);
      glyphs[i].x = x;
      x += extents.x_advance;
      if (wrap <= 0 || x <= wrap || blank == start || text[i] == ' ') continue;

      m_lines.push_back({{glyphs.begin() + start, glyphs.begin() + blank}, widthAtBlank});
      while (blank < end && text[blank] == ' ') ++blank;
      start = blank;
      i = start - 1;
      x = 0;
    }
    m_lines.push_back({{glyphs.begin() + start, glyphs.begin() + end}, x});
  }

  std::vector<ScaledFont> m_fonts;
  double m_ascent = 0, m_below = 0;  // of a line, from its baseline
  std::vector<Line> m_lines;
};

Owner<cairo_surface_t, cairo_surface_destroy> surfaceOf(const Image& image) {
  return Owner<cairo_surface_t, cairo_surface_destroy>(cairo_image_surface_create_for_data(
      reinterpret_cast<unsigned char*>(const_cast<std::uint32_t*>(image.pixels.data())),
      CAIRO_FORMAT_ARGB32, image.width, image.height, image.width * 4));
}

Context contextOn(Image& image, std::uint32_t argb) {
  Context context(cairo_create(surfaceOf(image).get()));
  const auto channel = [&](int shift) { return (argb >> shift & 255) / 255.0; };
  cairo_set_source_rgba(context.get(), channel(16), channel(8), channel(0), channel(24));
  return context;
}

void roundedBox(cairo_t* context, double inset, double width, double height, double radius) {
  const double right = width - inset, bottom = height - inset, quarter = std::numbers::pi / 2;
  const double r = std::clamp(radius, 0.0, std::min(right - inset, bottom - inset) / 2);
  cairo_arc(context, inset + r, inset + r, r, 2 * quarter, 3 * quarter);
  cairo_arc(context, right - r, inset + r, r, 3 * quarter, 4 * quarter);
  cairo_arc(context, right - r, bottom - r, r, 0, quarter);
  cairo_arc(context, inset + r, bottom - r, r, quarter, 2 * quarter);
  cairo_close_path(context);
}

}  // namespace

Image::Image(int w, int h) {
  if (w > 0 && h > 0) width = w, height = h, pixels.resize(std::size_t(w) * h);
}

Size measure(std::u16string_view text, const Font& font, int wrap) {
  return Layout(text, font, wrap).size();
}

void draw(Image& image, std::u16string_view text, const Font& font, std::uint32_t argb, float x,
          float y, int wrap, int align) {
  if (image.pixels.empty()) return;
  Layout(text, font, wrap).draw(contextOn(image, argb).get(), x, y, align);
}

std::u16string shorten(std::u16string_view text, const Font& font, int width) {
  const auto fits = [&](const std::u16string& t) { return measure(t, font).width <= width; };
  std::u16string whole(text);
  if (fits(whole)) return whole;
  for (const bool atWords : {true, false}) {
    for (std::size_t end = text.size(); end-- > 1;) {
      const bool wordEnds = text[end] == u' ' && text[end - 1] != u' ';
      const bool splitsPair = text[end] >= 0xDC00 && text[end] < 0xE000;
      if (atWords ? !wordEnds : splitsPair) continue;
      std::u16string candidate = whole.substr(0, end) + u"...";
      if (fits(candidate)) return candidate;
    }
  }
  return u"...";
}

void fillBox(Image& image, float radius, std::uint32_t argb) {
  if (image.pixels.empty()) return;
  const Context context = contextOn(image, argb);
  roundedBox(context.get(), 0, image.width, image.height, radius);
  cairo_fill(context.get());
}

void drawBox(Image& image, float radius, std::uint32_t argb) {
  if (image.pixels.empty()) return;
  const Context context = contextOn(image, argb);
  roundedBox(context.get(), 0.5, image.width, image.height, radius);
  cairo_set_line_width(context.get(), 1);
  cairo_stroke(context.get());
}

void put(Image& onto, const Image& image, int x, int y, bool replace) {
  if (onto.pixels.empty() || image.pixels.empty()) return;
  const Context context = contextOn(onto, 0);
  cairo_set_source_surface(context.get(), surfaceOf(image).get(), x, y);
  cairo_rectangle(context.get(), x, y, image.width, image.height);
  cairo_set_operator(context.get(), replace ? CAIRO_OPERATOR_SOURCE : CAIRO_OPERATOR_OVER);
  cairo_fill(context.get());
}

std::vector<unsigned char> bytes(const Image& image, bool redFirst) {
  std::vector<unsigned char> result;
  result.reserve(image.pixels.size() * 4);
  for (const std::uint32_t pixel : image.pixels) {
    const unsigned alpha = pixel >> 24;
    const auto channel = [&](int shift) {
      const unsigned value = pixel >> shift & 255;
      return static_cast<unsigned char>(alpha ? std::min(255u, (value * 255 + alpha / 2) / alpha)
                                              : 0);
    };
    const int first = redFirst ? 16 : 0;
    result.insert(result.end(), {channel(first), channel(8), channel(16 - first),
                                 static_cast<unsigned char>(alpha)});
  }
  return result;
}

}  // namespace krText
