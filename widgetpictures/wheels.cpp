// The seven wheels. The table of each gives its map of regions, its words, its grey picture and a
// picture for each lit wedge, so that what is lit is always what the map says.
#include "viewing/hud/TextureNames.h"
#include "viewing/orbitor/wheel/wheelShapes.h"
#include "widgetpictures/Canvas.h"

namespace krWidgetPictures {
namespace {

using Orbitor::WedgeShape;
using Orbitor::WheelShape;

// A large wheel is shown at half this size, a small one at a quarter.
constexpr int kSide = 256, kHalf = kSide / 2;

bool isLarge(const WheelShape& wheel) { return wheel.words != Orbitor::TextureID::None; }

void regionMap(Canvas& c, const WheelShape& wheel) {
  for (int y = -kHalf; y < kHalf; ++y)
    for (int x = -kHalf; x < kHalf; ++x)
      if (Orbitor::Vector3 key; regionColorAt(wheel, (x + 0.5) / kHalf, -(y + 0.5) / kHalf, key))
        c.pixel(x, y).fill({key.x, key.y, key.z});
}

void words(Canvas& c, const WheelShape& wheel) {
  constexpr double kSize = 20, kSignSize = 26, kWidth = 70;
  for (const WedgeShape& wedge : wheel.wedges) {
    const double radius = wedge.innerRadius > 0 ? (wedge.innerRadius + wedge.outerRadius) / 2 : 0;
    const Point place = polar(radius * kHalf, (wedge.fromDegrees + wedge.toDegrees) / 2);
    const std::string word = wedge.word;
    if (word == "Close" || word == "Menu")
      c.word(word == "Close" ? "×" : "≡", {place.x, place.y - 1}, kSignSize, kWidth);
    else if (const std::size_t slash = word.find('/'); slash != std::string::npos)
      c.word(word.substr(0, slash + 1), {place.x, place.y - kSize / 2}, kSize, kWidth)
          .word(word.substr(slash + 1), {place.x, place.y + kSize / 2}, kSize, kWidth);
    else
      c.word(word, place, kSize, kWidth);
    c.haloed(kSlate, kSlate, 0.4);  // a little heavier, as it is shown at half size
  }
}

void face(Canvas& c, const WheelShape& wheel, const WedgeShape* lit) {
  const double line = isLarge(wheel) ? 2 : 4;
  const auto shape = [&](const WedgeShape& wedge) -> Canvas& {
    return c.sector(wedge.innerRadius * kHalf, wedge.outerRadius * kHalf, wedge.fromDegrees,
                    wedge.toDegrees);
  };
  const Color ground = lit ? kPaper.withAlpha(0.86) : Color{0.8, 0.81, 0.83, 0.6};
  for (const WedgeShape& wedge : wheel.wedges) shape(wedge).fill(ground);
  for (const WedgeShape& wedge : wheel.wedges) shape(wedge).stroke(kMist, line);
  if (lit) shape(*lit).outlined(kPaleBlue.withAlpha(0.9), kBlue, line);
}

}  // namespace

void drawWheels(const Album& album) {
  const auto add = [&](Orbitor::TextureID picture, const Album::Painter& paint) {
    const std::filesystem::path file = krViewing::textureFileName(picture);
    album.addCentered(file.stem(), kSide, paint);
  };
  for (const WheelShape& wheel : Orbitor::kWheelShapes) {
    add(wheel.regionMap, [&](Canvas& c) { regionMap(c, wheel); });
    add(wheel.disabled, [&](Canvas& c) { face(c, wheel, nullptr); });
    if (isLarge(wheel)) add(wheel.words, [&](Canvas& c) { words(c, wheel); });
    for (const WedgeShape& wedge : wheel.wedges)
      add(wedge.picture, [&](Canvas& c) { face(c, wheel, &wedge); });
  }
}

}  // namespace krWidgetPictures
