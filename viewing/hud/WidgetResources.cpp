/*
 * Finds the widgets' pictures and texts on the resource search path and brings them into memory. A
 * picture goes from its id to a file name, to a found path, and to pixels; a chain of levels
 * starts from it and takes each further level from a fitting file or by halving the one before.
 * Failures end as an empty result at each stage.
 */
#include "viewing/hud/WidgetResources.h"

#include <charconv>
#include <fstream>

#include "krPicture/Text.h"
#include "support/application/ApplicationSettings.h"
#include "viewing/hud/TextureNames.h"
#include "viewing/orbitor/hud/icons.h"

namespace krViewing {

using krPicture::Picture;

namespace {

constexpr int kLastTextId = 100;

krString::IString findResource(const std::u16string& name) {
  if (name.empty()) return {};
  return krSupport::ApplicationSettings::instance().findFileInSearchPath(
      krSupport::kResourceSearchPath, name.c_str());
}

// A box filter that weighs colours by their alpha, so that clear pixels don't darken the edges.
Picture halved(const Picture& above) {
  // An odd last column or row is left out: a width of 5 gives 2, from columns 0 to 3. A side of 1
  // stays 1 and its pixel counts twice, so there are four samples in any case.
  Picture half;
  half.width = std::max(above.width / 2, 1);
  half.height = std::max(above.height / 2, 1);
  half.bytes.reserve(std::size_t{4} * half.width * half.height);
  for (int y = 0; y < half.height; ++y)
    for (int x = 0; x < half.width; ++x) {
      int color[3] = {}, alpha = 0;
      for (const int row : {2 * y, std::min(2 * y + 1, above.height - 1)})
        for (const int column : {2 * x, std::min(2 * x + 1, above.width - 1)}) {
          const std::uint8_t* pixel = &above.bytes[4 * (std::size_t(row) * above.width + column)];
          for (int i = 0; i < 3; ++i) color[i] += pixel[i] * pixel[3];
          alpha += pixel[3];
        }
      // One pixel of colour 200 and alpha 255 among three clear ones gives (51000 + 127) / 255 =
      // 200, and an alpha of 257 / 4 = 64. Four clear pixels would divide by zero, hence the 0.
      for (const int sum : color) half.bytes.push_back(alpha ? (sum + alpha / 2) / alpha : 0);
      half.bytes.push_back((alpha + 2) / 4);
    }
  return half;
}

std::u16string unescaped(std::string text) {
  if (text.ends_with('\r')) text.pop_back();
  for (std::size_t at = 0; (at = text.find("\\n", at)) != std::string::npos;)
    text.replace(at, 2, 1, '\n');
  // The line breaks are put in while the text is still bytes; the conversion comes last.
  return krPicture::toUtf16(text);
}

}  // namespace

std::optional<Picture> loadWidgetPicture(Orbitor::TextureID texture, int levelWidth) {
  const krString::IString file = findResource(textureFileName(texture, levelWidth));
  Picture picture;
  if (file.isEmpty() || !krPicture::describe(file.asWChar(), picture)) return std::nullopt;
  // Kind and size are checked on the description, so a picture that is refused never gets to load.
  if (picture.isFloat ||
      std::max(picture.width, picture.height) > Orbitor::PixelIcon2D::kLargestSide ||
      !krPicture::load(file.asWChar(), picture))
    return std::nullopt;
  return picture;
}

std::vector<Picture> loadWidgetLevels(Orbitor::TextureID texture) {
  std::vector<Picture> levels;
  if (std::optional<Picture> first = loadWidgetPicture(texture))
    levels.push_back(std::move(*first));
  // The larger side halves each time until both are 1: 8 x 2 is followed by 4 x 1, 2 x 1 and 1 x
  // 1.
  while (!levels.empty() && std::max(levels.back().width, levels.back().height) > 1) {
    Picture level = halved(levels.back());
    std::optional<Picture> own = loadWidgetPicture(texture, level.width);
    // The file name tells only the width, so the height has to be compared as well.
    const bool fits = own && own->width == level.width && own->height == level.height;
    levels.push_back(std::move(fits ? *own : level));
  }
  return levels;
}

std::map<Orbitor::StringID, std::u16string> loadWidgetTexts() {
  std::map<Orbitor::StringID, std::u16string> texts;
  std::ifstream file(krPicture::systemPath(findResource(u"Orbitor/OrbitorRes.txt").asWChar()));
  for (std::string line; std::getline(file, line);) {
    int id = -1;
    // A line without a number, or with one too large for an int, leaves id at -1 and is skipped.
    // If the number ends the line, blank points at the string's closing null, which may be read.
    // Of two lines with the same id the later wins.
    const char* const blank = std::from_chars(line.data(), line.data() + line.size(), id).ptr;
    if (id >= 0 && id <= kLastTextId && *blank == ' ')
      texts[Orbitor::StringID{id}] = unescaped(blank + 1);
  }
  return texts;
}

}  // namespace krViewing
