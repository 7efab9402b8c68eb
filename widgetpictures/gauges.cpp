// What the wedges of the wheels show while they work: the rewind strip, marks, tracks and handles.
#include "widgetpictures/Canvas.h"

namespace krWidgetPictures {
namespace {

// Both are translucent: kGlass fills or haloes a shape, kEdge draws its line.
constexpr Color kGlass = kPaper.withAlpha(0.8), kEdge = kSlate.withAlpha(0.7);

// Around a picture of 64 x 64.
void bracket(Canvas& c, Color color) {
  // One bracket is drawn on the right and turned by half a circle for the left. Its inner side is
  // at 35, which leaves 3 pixels beside a picture that ends at 32.
  for (const double degrees : {0, 180})
    c.at(
        {0, 0},
        [&] {
          c.polygon(
               {{26, -40}, {40, -40}, {40, 40}, {26, 40}, {26, 35}, {35, 35}, {35, -35}, {26, -35}})
              .haloed(color, kGlass, 1);
        },
        1, degrees);
}

void missingThumbnail(Canvas& c) {
  c.box(-32, -32, 32, 32).fill(kGlass);
  c.arrowHead({-15, 0}, 180, 18).arrowHead({-1, 0}, 180, 18).fill(kMist);
}

void walkMark(Canvas& c, Color color) {
  c.circle({0, 0}, 29).outlined(kPaper.withAlpha(0.35), color, 2);
  // The heads only join the path here. The halo below paints them together with the dot.
  for (const double degrees : {0, 90, 180, 270}) c.arrowHead(polar(23, degrees), degrees, 9);
  c.circle({0, 0}, 3).haloed(color, kGlass, 1);
}

void heightTrack(Canvas& c) {
  constexpr double kReach = 43;
  // The ends are rounded by 3.5 and lie 3.5 beyond kReach, so the centre of each rounding is
  // exactly 43 from the middle.
  c.box(-3.5, -kReach - 3.5, 3.5, kReach + 3.5, 3.5).outlined(kGlass, kEdge, 1);
  c.arrowHead({0, -kReach - 17}, 90, 10)
      .arrowHead({0, kReach + 17}, 270, 10)
      .haloed(kGlass, kEdge, 1);
}

// It narrows with its handle, from 50 pixels below the centre to 16 above.
void forwardTrack(Canvas& c) {
  // This picture isn't square and goes through add, so its origin is a corner and has to be moved
  // to the middle first.
  c.at({64, 128}, [&] {
    // It is 60 wide at the bottom, just more than the 58 of HMforwardhandle, and 16 at the top.
    c.polygon({{-30, 50}, {-8, -16}, {8, -16}, {30, 50}}).outlined(kPaper.withAlpha(0.6), kEdge, 1);
    c.word("Surface", {0, -29}, 11, 120).word("Start", {0, 65}, 11, 120).haloed(kSlate, kGlass, 2);
  });
}

void rollRing(Canvas& c) {
  c.sector(39, 46, 0, 360).outlined(kGlass, kEdge, 1);
  // The ticks begin 2 pixels outside the ring and are gathered into one path for the stroke below.
  for (const double degrees : {0, 90, 180, 270}) c.lines({polar(48, degrees), polar(53, degrees)});
  c.stroke(kEdge, 2);
}

}  // namespace

void drawGauges(const Album& album) {
  const auto add = [&](const char* name, int side, const Album::Painter& paint) {
    album.addCentered(name, side, paint);
  };
  add("HMborderI", 64, [](Canvas& c) { c.box(-31, -31, 31, 31).stroke(kMist, 2); });
  add("HMborderA", 64, [](Canvas& c) { c.box(-31, -31, 31, 31).stroke(kBlue, 2); });
  add("HMbracket", 128, [](Canvas& c) { bracket(c, kSlate); });
  add("HMbracketS", 128, [](Canvas& c) { bracket(c, kBlue); });
  add("HMrewind", 64, missingThumbnail);
  add("HMwalkI", 64, [](Canvas& c) { walkMark(c, kSlate); });
  add("HMwalkA", 64, [](Canvas& c) { walkMark(c, kBlue); });
  add("HMheight", 128, heightTrack);
  add("HMheighthandleI", 32, [](Canvas& c) { c.box(-9, -1, 9, 1, 1).haloed(kMist, kEdge, 1); });
  add("HMheighthandleA", 32,
      [](Canvas& c) { c.box(-12, -3, 12, 3, 3).haloed(kPaleBlue, kBlue, 1); });
  album.add("HMforward", 128, 256, forwardTrack);
  add("HMforwardhandle", 64,
      [](Canvas& c) { c.box(-29, -4, 29, 4, 4).haloed(kPaleBlue, kBlue, 2); });
  add("HMroll", 128, rollRing);
}

}  // namespace krWidgetPictures
