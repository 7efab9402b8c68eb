#pragma once

#include <cairo.h>

#include <filesystem>
#include <functional>
#include <initializer_list>
#include <string>

namespace krWidgetPictures {

struct Color {
  double red, green, blue, alpha = 1;
  constexpr Color withAlpha(double other) const { return {red, green, blue, other}; }
};

// The look: slate on paper, and one blue for what lies under the pointer.
constexpr Color kWhite{1, 1, 1};
constexpr Color kPaper{0.96, 0.965, 0.97};
constexpr Color kMist{0.62, 0.65, 0.69};
constexpr Color kSlate{0.18, 0.21, 0.26};
constexpr Color kBlue{0, 0.38, 0.75};
constexpr Color kPaleBlue{0.71, 0.84, 0.95};

struct Point {
  double x, y;
};

Point polar(double radius, double degrees, Point center = {0, 0});

// A clear picture to draw on. Places are pixels with y down; angles are degrees, counter-clockwise
// from the right. Shapes add up to a path until one of the painting calls uses it up.
class Canvas {
 public:
  Canvas(int width, int height);
  ~Canvas();
  Canvas(const Canvas&) = delete;
  void operator=(const Canvas&) = delete;

  // `draw` works with the origin there, and `scale` pixels to its unit.
  void at(Point origin, const std::function<void()>& draw, double scale = 1, double degrees = 0);

  Canvas& lines(std::initializer_list<Point> points);
  Canvas& polygon(std::initializer_list<Point> points);
  Canvas& box(double left, double top, double right, double bottom, double radius = 0);
  Canvas& pixel(int x, int y);
  Canvas& circle(Point center, double radius);
  Canvas& arc(Point center, double radius, double from, double to);
  Canvas& sector(double inner, double outer, double from, double to);  // about the origin
  Canvas& arrowHead(Point tip, double degrees, double length);
  // Centred by the height of its capitals; squeezed if it is wider than `width`.
  Canvas& word(const std::string& text, Point center, double size, double width, bool bold = false);

  void fill(Color color);
  void stroke(Color color, double width);
  void outlined(Color inside, Color line, double width);
  // With a rim around it, so that it shows on any ground.
  void haloed(Color color, Color rim, double rimWidth);
  // The same for all that is drawn so far.
  void rim(Color color, double width);
  void erase();

  void save(const std::filesystem::path& file) const;  // as PNG; throws when that fails

 private:
  void use(Color color);

  cairo_surface_t* m_surface;
  cairo_t* m_cairo;
};

// The folder that the pictures go to.
class Album {
 public:
  explicit Album(std::filesystem::path folder);

  using Painter = std::function<void(Canvas&)>;
  void add(const std::string& name, int width, int height, const Painter& paint) const;
  // A square with the origin in its middle.
  void addCentered(const std::string& name, int side, const Painter& paint) const;

 private:
  std::filesystem::path m_folder;
};

void drawCube(const Album& album);
void drawWheels(const Album& album);
void drawGauges(const Album& album);
void drawStoryboard(const Album& album);
void drawBar(const Album& album);

}  // namespace krWidgetPictures
