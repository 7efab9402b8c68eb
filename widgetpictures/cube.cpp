// The orientation cube. It tints faces, words and letters itself, so these are white.
#include "widgetpictures/Canvas.h"

namespace krWidgetPictures {
namespace {

constexpr int kTile = 128;
constexpr const char* kFaces[] = {"TOP", "BOTTOM", "RIGHT", "LEFT", "BACK", "FRONT"};

void faceMap(Canvas& c) {
  c.box(0, 0, kTile, 6 * kTile).fill({0.86, 0.87, 0.89});
  for (int top = 0; top < 6 * kTile; top += kTile)
    c.box(4, top + 4, kTile - 4, top + kTile - 4, 6).fill(kWhite);
}

// The first tile has its upper edge at the front, so its word is turned to be read from there. The
// arrows beside a face show that tile from row 77 down, where no letter may reach.
void faceWords(Canvas& c) {
  for (int i = 0; i < 6; ++i) {
    const auto write = [&] { c.word(kFaces[i], {0, 0}, 31, kTile - 14, true).fill(kWhite); };
    c.at({kTile / 2, (i + 0.5) * kTile - 1}, write, 1, i == 0 ? 180 : 0);
  }
}

void shadow(Canvas& c) {
  for (int half = 62; half > 24; half -= 2)
    c.box(-half, -half, half, half, half - 22).fill(kWhite.withAlpha((63 - half) * 0.005));
}

void compassRing(Canvas& c, Color inside, Color line) {
  c.sector(0.68 * 128, 0.90 * 128, 0, 360).outlined(inside, line, 3);
}

// They lie on the ground with the upper edge of each tile at the front. Each is turned to have its
// feet outside, so that the nearest is upright from wherever one looks.
void compassLetters(Canvas& c) {
  constexpr std::pair<const char*, double> kLetters[] = {
      {"N", 180}, {"S", 0}, {"W", -90}, {"E", 90}};
  double middle = 32;
  for (const auto& [letter, degrees] : kLetters) {
    const auto write = [&] { c.word(letter, {0, 0}, 52, 50, true).haloed(kWhite, kSlate, 4); };
    c.at({32, middle}, write, 1, degrees);
    middle += 64;
  }
}

// It keeps clear of the bottom: drawn small, the last rows would show again above the roof.
void home(Canvas& c) {
  c.polygon({{0, -13},
             {14, 0},
             {9, 0},
             {9, 11},
             {3, 11},
             {3, 3},
             {-3, 3},
             {-3, 11},
             {-9, 11},
             {-9, 0},
             {-14, 0}});
}

void padlock(Canvas& c) {
  c.at({0, -3}, [&] { c.sector(7, 9.5, 0, 180); });
  c.box(-11, -3, 11, 13, 2);
}

void menu(Canvas& c) { c.polygon({{-12, -6}, {12, -6}, {0, 9}}); }

void paintButton(Canvas& c, bool lit) {
  c.haloed(lit ? kPaleBlue : kPaper, lit ? kBlue : kSlate, 2);
}

// Two arrows that run from the diagonal round the cube, whose middle lies near the lower left.
void rollArrows(Canvas& c, int lit) {
  constexpr double kRadius = 102;
  c.at({13, 115}, [&] {
    c.sector(kRadius - 4, kRadius + 4, 50, 66).arrowHead(polar(kRadius, 76), 161, 23);
    paintButton(c, lit == 0);
    c.sector(kRadius - 4, kRadius + 4, 24, 40).arrowHead(polar(kRadius, 14), -71, 23);
    paintButton(c, lit == 1);
  });
}

}  // namespace

void drawCube(const Album& album) {
  album.add("GYfacemap", kTile, 6 * kTile, faceMap);
  album.add("GYfacetext", kTile, 6 * kTile, faceWords);
  album.add("GYedge", 64, 8, [](Canvas& c) { c.box(0, 0, 64, 8).fill(kWhite); });
  album.addCentered("GYshadow", 128, shadow);
  album.addCentered("GYcompass", 256, [](Canvas& c) {
    compassRing(c, kMist.withAlpha(0.75), kSlate.withAlpha(0.6));
  });
  album.addCentered("GYcompassS", 256, [](Canvas& c) { compassRing(c, kPaleBlue, kBlue); });
  album.add("GYcompasstext", 64, 256, compassLetters);

  const std::pair<std::string, Album::Painter> buttons[] = {
      {"GYhome", home}, {"GYlock", padlock}, {"GYcontext", menu}};
  for (const auto& [name, shape] : buttons)
    for (const bool lit : {false, true})
      album.addCentered(name + (lit ? "S" : ""), 32, [&](Canvas& c) {
        shape(c);
        paintButton(c, lit);
      });

  album.add("GYarrows", 128, 128, [](Canvas& c) { rollArrows(c, -1); });
  album.add("GYarrowsS0", 128, 128, [](Canvas& c) { rollArrows(c, 0); });
  album.add("GYarrowsS1", 128, 128, [](Canvas& c) { rollArrows(c, 1); });
}

}  // namespace krWidgetPictures
