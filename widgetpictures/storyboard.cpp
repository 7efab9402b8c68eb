// The storyboard. Its names are light, so its grounds are dark. Frames and buttons of a tile are
// each as large as the tile, with the button where the storyboard looks for the pointer.
#include <tuple>

#include "widgetpictures/Canvas.h"

namespace krWidgetPictures {
namespace {

constexpr Color kGround = kSlate.withAlpha(0.88), kAmber{0.95, 0.72, 0.3};
// In pixels, the same for both sizes of tile: from 45 to 64 below the middle of the large one,
// from 13 to 32 in the small one.
constexpr double kLabelBand = 19;

// Signs about the origin, some 10 pixels wide.
using Sign = void (*)(Canvas&, Color);

void play(Canvas& c, Color color) { c.polygon({{-3, -5}, {5, 0}, {-3, 5}}).fill(color); }
void pause(Canvas& c, Color color) { c.box(-4, -4, -1, 4).box(1, -4, 4, 4).fill(color); }
void stop(Canvas& c, Color color) { c.box(-4, -4, 4, 4).fill(color); }

void close(Canvas& c, Color color) {
  c.lines({{-3.5, -3.5}, {3.5, 3.5}}).lines({{-3.5, 3.5}, {3.5, -3.5}}).stroke(color, 1.6);
}

void loop(Canvas& c, Color color) {
  // The arc covers 290 degrees and leaves a gap of 70 at the upper right, where the head goes.
  c.arc({0, 0}, 4.2, 80, 370).stroke(color, 1.5);
  c.arrowHead({4, -3.6}, -15, 5).fill(color);
}

void once(Canvas& c, Color color) {
  // The shaft stops at 1, short of the bar at 4.5, to leave room for the head.
  c.lines({{-5, 0}, {1, 0}}).lines({{4.5, -4}, {4.5, 4}}).stroke(color, 1.5);
  c.arrowHead({3.5, 0}, 0, 5.5).fill(color);
}

void target(Canvas& c, Color color) {
  c.circle({0, 0}, 4.3).stroke(color, 1.3);
  c.circle({0, 0}, 1.6).fill(color);
}

struct Tile {
  // So size gives PRSMALLBORDERNORMAL where item gives PRSHOTPLAY.
  std::string item, size;  // in the names of its buttons, and of its frames
  int side;
  // Negative y is up. A button has to end above the label band: the lower one of a shot reaches 4
  // + 8 = 12, and the band begins at 13.
  Point play, goTo;  // from the middle
  double buttonRadius;
};

void frame(Canvas& c, const Tile& tile, Color line) {
  const double half = tile.side / 2;
  c.box(-half, half - kLabelBand, half, half).fill(kGround);
  // Drawn after the band so that the line stays whole across it, and 1 pixel inside so that its
  // width of 2 isn't cut off. Between line and band the picture stays clear.
  c.box(1 - half, 1 - half, half - 1, half - 1, 1).stroke(line, 2);
}

void newTile(Canvas& c, const Tile& tile, Color line) {
  const double half = tile.side / 2, arm = tile.side / 8;
  c.box(1 - half, 1 - half, half - 1, half - 1, 1).outlined(kGround, line, 2);
  // These are divisions of whole numbers: the arms are 16 and 8 long, the strokes 5 and 2 wide.
  c.lines({{-arm, 0}, {arm, 0}}).lines({{0, -arm}, {0, arm}}).stroke(kPaper, tile.side / 24);
}

void drawTile(const Album& album, const Tile& tile) {
  const auto add = [&](const std::string& name, const Album::Painter& paint) {
    album.addCentered("PR" + name, tile.side, paint);
  };
  const std::pair<const char*, Color> frames[] = {{"NORMAL", kGround},
                                                  {"HIGHLIGHTED", kPaleBlue},
                                                  {"SELECTED", kAmber},
                                                  {"SELECTEDHIGHLIGHTED", {1, 0.86, 0.58}}};
  // The painters hold references to the loop's variables, so they are good only during the turn
  // that makes them.
  for (const auto& [state, line] : frames)
    add(tile.size + "BORDER" + state, [&](Canvas& c) { frame(c, tile, line); });
  add(tile.size + "NEWSLIDENORMAL", [&](Canvas& c) { newTile(c, tile, kMist); });
  add(tile.size + "NEWSLIDEHLIGHTED", [&](Canvas& c) { newTile(c, tile, kPaleBlue); });

  const std::tuple<const char*, Sign, Point> buttons[] = {
      {"PLAY", play, tile.play}, {"PAUSE", pause, tile.play}, {"TARGET", target, tile.goTo}};
  for (const auto& [name, sign, place] : buttons)
    for (const bool lit : {false, true})
      add(tile.item + name + (lit ? "HIGHLIGHT" : ""), [&](Canvas& c) {
        // Half a pixel less, as the outline of 1 adds it again.
        c.circle(place, tile.buttonRadius - 0.5).outlined(lit ? kBlue : kGround, kPaper, 1);
        // Signs are drawn for a radius of 9.5, so they grow by 1.05 on a button of 10 and shrink
        // to 0.84 on one of 8.
        c.at(
            place, [&] { sign(c, kPaper); }, tile.buttonRadius / 9.5);
      });
}

void drawTitle(const Album& album) {
  // One painter serves both heights because it measures from the top and needs only the first 26
  // rows.
  const auto title = [](Canvas& c) {
    c.box(7, 0, 193, 26, 5).fill(kGround);
    c.word("Storyboard", {49, 13}, 12, 72).fill(kPaper);
  };
  album.add("PRTITLETALL", 512, 256, title);
  album.add("PRTITLESHORT", 512, 128, title);

  const auto add = [&](const std::string& name, Sign sign, Color ground) {
    // A sign some 10 wide leaves about 3 pixels of ground on each side.
    album.addCentered(name, 16, [&](Canvas& c) {
      c.box(-8, -8, 8, 8, 3).fill(ground);
      sign(c, kPaper);
    });
  };
  // So faint that what lies behind the button shows through.
  constexpr Color kPlain = kPaper.withAlpha(0.12);
  const std::pair<std::string, Sign> buttons[] = {{"PRCLOSEBUTTON", close},
                                                  {"PRPAUSEBUTTON", pause},
                                                  {"PRPLAYBUTTON", play},
                                                  {"PRSTOPBUTTON", stop}};
  for (const auto& [name, sign] : buttons) {
    add(name, sign, kPlain);
    add(name + "HIGHTLIGHT", sign, kBlue);
    add(name + "PRESS", sign, kMist);
  }
  // These two have no PRESS picture and so stay out of the table.
  add("PRLOOPBUTTON", loop, kPlain);
  add("PRLOOPBUTTONHIGHTLIGHT", loop, kBlue);
  add("PRNOLOOPBUTTON", once, kPlain);
  add("PRNOLOOPBUTTONHIGHLIGHT", once, kBlue);
}

}  // namespace

void drawStoryboard(const Album& album) {
  // Both buttons keep within the 64 from middle to edge: 47 + 10 = 57.
  drawTile(album, {"SEQUENCE", "", 128, {47, -46}, {47, 30}, 10});
  drawTile(album, {"SHOT", "SMALL", 64, {20, -20}, {20, 4}, 8});
  drawTitle(album);
  // Behind the open sequence and the beginning of its row of shots.
  album.add("PRSEQUENCEOPEN", 256, 256, [](Canvas& c) {
    // The halves put a line of 1 on whole pixels, from 0 to 1 at the left, so it stays sharp.
    c.box(0.5, 46.5, 135.5, 254.5, 4).outlined(kPaleBlue.withAlpha(0.6), kBlue.withAlpha(0.6), 1);
  });
  // Where a dragged tile would go: as high as a tile, which is half the picture.
  album.add("PRSHOTBAR", 8, 128, [](Canvas& c) { c.box(2, 30, 6, 98, 2).fill(kAmber); });
  // 132 high, a tile of 128 with 2 more at each end, just as the bar above has 68 for 64.
  album.add("PRSEQUENCEBAR", 8, 256, [](Canvas& c) { c.box(2, 62, 6, 194, 2).fill(kAmber); });
}

}  // namespace krWidgetPictures
