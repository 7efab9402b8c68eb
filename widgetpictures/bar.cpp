// The navigation bar: line drawings that reach 10 pixels from the middle of their button.
#include <tuple>

#include "widgetpictures/Canvas.h"

namespace krWidgetPictures {
namespace {

constexpr double kLine = 1.5;

// The bar at rest is half clear, and dark lines alone would be lost over dark scenes.
Album::Painter rimmed(Album::Painter paint) {
  // The painter is captured by value, since the result outlives this call. The rim comes last
  // because it follows all that is drawn by then.
  return [=](Canvas& c) {
    paint(c);
    c.rim(kWhite, 1);
  };
}

void cube(Canvas& c) {
  c.polygon({{0, -10}, {9, -5}, {9, 5}, {0, 10}, {-9, 5}, {-9, -5}})
      .outlined(kPaper, kSlate, kLine);
  // Three lines from the middle part the hexagon into the cube's top and two sides.
  c.lines({{-9, -5}, {0, 0}, {9, -5}}).lines({{0, 0}, {0, 10}}).stroke(kSlate, kLine);
}

void house(Canvas& c) {
  c.polygon({{0, -10}, {9, -2}, {9, 9}, {-9, 9}, {-9, -2}}).outlined(kPaper, kSlate, kLine);
  c.box(-2.5, 1, 2.5, 9).fill(kSlate);
}

// Wedge 0 is centred at the top and is the one in blue. With 4 wedges the span is 90, so it runs
// from 45 to 135 degrees and the others follow counter-clockwise.
void wheel(Canvas& c, double radius, int wedges) {
  const double span = 360.0 / wedges;
  for (int i = 0; i < wedges; ++i)
    c.sector(0.4 * radius, radius, 90 + (i - 0.5) * span, 90 + (i + 0.5) * span)
        .outlined(i == 0 ? kPaleBlue : kPaper, kSlate, 1.2);
}

// A wheel with a sign of what it is for at its lower right.
Album::Painter wheelFor(double radius, int wedges, Album::Painter sign) {
  return [=](Canvas& c) {
    c.at({-1, -1}, [&] { wheel(c, radius, wedges); });
    // A sign that reaches 10 from its middle shrinks to 5.5, so it ends 11.5 from the middle of
    // the button. That is too far for a side of 24 once the rim is added.
    c.at(
        {6, 6}, [&] { sign(c); }, 0.55);
  };
}

void orbit(Canvas& c) {
  c.circle({0, 0}, 3).fill(kBlue);
  // The arc leaves a gap from 10 to 70 degrees. The arrow head has its back at the 70 degree end
  // and points clockwise into the gap.
  c.arc({0, 0}, 8.5, 70, 370).stroke(kSlate, kLine);
  c.arrowHead({7.5, -5.5}, -35, 7).fill(kSlate);
}

void turntable(Canvas& c) {
  // The axis is drawn first, so the arc passes in front of it.
  c.lines({{0, -10}, {0, 10}}).stroke(kBlue, 2);
  c.arc({0, -6}, 11, 205, 320).stroke(kSlate, kLine);
  c.arrowHead({11, -3}, 60, 7).fill(kSlate);
}

void pan(Canvas& c) {
  // The lines stop at 7, inside the heads, which reach from 11 back to about 6. Longer ones would
  // blunt the tips with their round ends.
  c.lines({{-7, 0}, {7, 0}}).lines({{0, -7}, {0, 7}}).stroke(kSlate, 2);
  for (const double degrees : {0, 90, 180, 270}) c.arrowHead(polar(11, degrees), degrees, 6);
  c.fill(kSlate);
}

// With a sign in its glass.
Album::Painter magnifier(Album::Painter sign) {
  return [=](Canvas& c) {
    // The handle comes first, so that the glass covers its inner end.
    c.lines({{4, 4}, {9.5, 9.5}}).stroke(kSlate, 2.5);
    c.circle({-2, -2}, 8).outlined(kPaper, kSlate, kLine);
    c.at({-2, -2}, [&] { sign(c); });
  };
}

// Both bars run the same way round, so the winding rule fills the square where they cross.
void plus(Canvas& c) { c.box(-4, -1, 4, 1).box(-1, -4, 1, 4).fill(kSlate); }
void window(Canvas& c) { c.box(-4.5, -3.5, 4.5, 3.5).stroke(kSlate, 1); }
void selection(Canvas& c) { c.box(-3, -3, 3, 3).fill(kBlue); }

void everything(Canvas& c) {
  for (const double degrees : {45, 135, 225, 315}) c.arrowHead(polar(6.3, degrees), degrees, 4.3);
  c.fill(kSlate);
}

void eye(Canvas& c) {
  // The arcs meet at the corners of the eye: 12 * sin 30 = 6 cancels the shift of each centre,
  // which puts both ends at (10.4, 0) and (-10.4, 0).
  c.arc({0, 6}, 12, 30, 150).arc({0, -6}, 12, 210, 330).outlined(kPaper, kSlate, kLine);
  c.circle({0, 0}, 3.5).fill(kBlue);
}

void back(Canvas& c) {
  // Three separate pieces that touch at (3, -4) and (3, 8), where the round line ends hide the
  // joints. The upper line starts under the arrow head.
  c.lines({{-5, -4}, {3, -4}}).arc({3, 2}, 6, -90, 90).lines({{3, 8}, {-4, 8}}).stroke(kSlate, 2);
  c.arrowHead({-10, -4}, 180, 8).fill(kSlate);
}

void reel(Canvas& c) {
  c.box(-10, -8, 10, 8, 2).outlined(kPaper, kSlate, kLine);
  c.arrowHead({5, 0}, 0, 9).fill(kBlue);
}

void flat(Canvas& c) { c.word("2D", {0, 0}, 14, 21, true).fill(kSlate); }

void center(Canvas& c) {
  // The ticks stay on the path and are stroked together with the circle, which they cross at 7.
  for (const double degrees : {0, 90, 180, 270}) c.lines({polar(5, degrees), polar(10, degrees)});
  c.circle({0, 0}, 7).stroke(kSlate, kLine);
  c.circle({0, 0}, 2).fill(kBlue);
}

void fly(Canvas& c) {
  c.polygon({{10, -9}, {4, 9}, {-1, 2}, {-10, -1}}).outlined(kPaper, kSlate, kLine);
  c.lines({{10, -9}, {-1, 2}}).stroke(kSlate, 1);
}

void walk(Canvas& c) {
  c.circle({1, -8}, 2.5).fill(kSlate);
  // Body and legs are not painted yet; the stroke after the arms takes them too.
  c.lines({{0.5, -3}, {-0.5, 3}, {-5, 10}}).lines({{-0.5, 3}, {3, 6}, {4, 10}});
  c.lines({{-5, 1}, {-3, -2}, {0.5, -3}, {5, 1}}).stroke(kSlate, 2);
}

// The upper left corner of a panel, in the toolbar's own colours and widths: border 2, light 1.
void corner(Canvas& c, Color ground) {
  // The picture ends 4 from its middle, so boxes that go on to 20 show only their upper left
  // corner. The border covers -4 to -2, and the light line, centred on -1.5, covers -2 to -1.
  c.box(-4, -4, 20, 20, 5).fill({0, 0, 0, 0.5});
  // Without this the dark box would show through a half-clear ground.
  c.box(-2, -2, 20, 20, 3).erase();
  c.box(-2, -2, 20, 20, 3).fill(ground);
  c.box(-1.5, -1.5, 20, 20, 2.5).stroke(kWhite.withAlpha(0.25), 1);
}

void drawMarks(const Album& album) {
  // The turn is counter-clockwise about the middle of an 8 pixel square. The rim is not turned
  // with the drawing, as it works on the finished pixels.
  const auto add = [&](const std::string& name, double degrees, const Album::Painter& paint) {
    album.addCentered("NAVBAR" + name, 8, [&](Canvas& c) {
      c.at(
          {0, 0}, [&] { paint(c); }, 1, degrees);
    });
  };
  // Points down as drawn; turned by 90 degrees it points right.
  const auto chevron = [](Canvas& c) {
    c.lines({{-3, -1.5}, {0, 1.5}, {3, -1.5}}).stroke(kSlate, 1.3);
  };
  // An upright cross turned by 45 degrees makes the closing mark.
  add("CLOSE", 45,
      rimmed([](Canvas& c) { c.box(-4, -0.7, 4, 0.7).box(-0.7, -4, 0.7, 4).fill(kSlate); }));
  add("CUSTOMIZE", 0, rimmed([](Canvas& c) {
        c.box(-3, -3, 3, -2).box(-3, -1, 3, 0).box(-3, 1, 3, 2).fill(kSlate);
      }));
  add("FLYOUT", 0, rimmed([](Canvas& c) { c.polygon({{-3, -2}, {3, -2}, {0, 2}}).fill(kSlate); }));
  add("MOREVERTICAL", 0, rimmed(chevron));
  add("MOREHORIZONTAL", 90, rimmed(chevron));

  constexpr double kPanel = 225 / 255.0, kGrip = 187 / 255.0;
  // Turning the upper left corner counter-clockwise gives the lower left, the lower right and then
  // the upper right one.
  const std::pair<std::string, double> corners[] = {
      {"CORNERTL", 0}, {"CORNERBL", 90}, {"CORNERBR", 180}, {"CORNERTR", 270}};
  for (const auto& [name, degrees] : corners) {
    add(name, degrees, [](Canvas& c) { corner(c, {kPanel, kPanel, kPanel, 0.65}); });
    // With no alpha given, this ground is opaque, unlike the one above.
    add(name + "S", degrees, [](Canvas& c) { corner(c, {kGrip, kGrip, kGrip}); });
  }
}

}  // namespace

void drawBar(const Album& album) {
  drawMarks(album);
  // The side is the picture's size and doesn't scale the drawing. One that reaches 10, plus 0.75
  // for half its line and 1 for the rim, ends at 11.75 and just fits a side of 24. A wheel of
  // radius 10.5 ends at 12.1 and needs the larger side.
  const std::tuple<const char*, int, Album::Painter> buttons[] = {
      {"NAVBARGYROBOX", 32, cube},
      {"NAVBARFULLNAV", 32, [](Canvas& c) { wheel(c, 10.5, 7); }},
      {"NAVBARMINIFULLNAV", 32, [](Canvas& c) { wheel(c, 7, 8); }},
      {"NAVBARMINIOBJECT", 32, wheelFor(7, 4, cube)},
      {"NAVBARMINIBUILDING", 32, wheelFor(7, 4, house)},
      {"NAVBAREASYOBJECT", 32, wheelFor(10, 3, cube)},
      {"NAVBAREASYBUILDING", 32, wheelFor(10, 3, house)},
      {"NAVBAR2DWHEEL", 32, [](Canvas& c) { wheel(c, 10.5, 2); }},
      {"NAVBARPLAYREEL", 32, reel},
      {"NAVBARORBIT", 24, orbit},
      {"NAVBARORBITCON", 24, turntable},
      {"NAVBARPAN", 24, pan},
      {"NAVBARZOOM", 24, magnifier(plus)},
      {"NAVBARZOOMWIN", 24, magnifier(window)},
      {"NAVBARZOOMSEL", 24, magnifier(selection)},
      {"NAVBARZOOMALL", 24, magnifier(everything)},
      {"NAVBAR2D", 24, flat},
      {"NAVBARCENTER", 24, center},
      {"NAVBARFLY", 24, fly},
      {"NAVBAROBJECT", 24, cube},
      {"NAVBARWALK", 24, walk},
      {"HalcyonNavBarLook", 24, eye},
      {"HalcyonNavBarPreviousView", 24, back},
  };
  // The rim is added here for the whole table, so a painter listed in it should not bring its own.
  for (const auto& [name, side, paint] : buttons) album.addCentered(name, side, rimmed(paint));
}

}  // namespace krWidgetPictures
