/*
 * Draws small pictures with cairo and writes them as PNG files. Shape methods only add to the
 * context's current path; a painting method such as fill or stroke then colours the path and
 * clears it, so shapes that are to share a colour are chained before one painting call. Angles are
 * turned from counter-clockwise degrees into cairo's clockwise radians here, and callers need not
 * care. Album gives each picture a fresh canvas, lets a painter draw on it and saves the result.
 */
#include "widgetpictures/Canvas.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace krWidgetPictures {
namespace {

double radians(double degrees) { return degrees * std::numbers::pi / 180; }

}  // namespace

// The sine is subtracted because y grows downwards: polar(10, 90) is (0, -10), straight up.
Point polar(double radius, double degrees, Point center) {
  return {center.x + radius * std::cos(radians(degrees)),
          center.y - radius * std::sin(radians(degrees))};
}

Canvas::Canvas(int width, int height)
    : m_surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height)),
      m_cairo(cairo_create(m_surface)) {
  cairo_set_line_cap(m_cairo, CAIRO_LINE_CAP_ROUND);
  cairo_set_line_join(m_cairo, CAIRO_LINE_JOIN_ROUND);
}

Canvas::~Canvas() {
  cairo_destroy(m_cairo);
  cairo_surface_destroy(m_surface);
}

// Only the matrix and the other settings are restored. The path is no part of them, so shapes
// added inside `draw` stay where they were put and can be painted after this returns.
void Canvas::at(Point origin, const std::function<void()>& draw, double scale, double degrees) {
  cairo_save(m_cairo);
  cairo_translate(m_cairo, origin.x, origin.y);
  cairo_scale(m_cairo, scale, scale);
  cairo_rotate(m_cairo, -radians(degrees));
  draw();
  cairo_restore(m_cairo);
}

// Shapes

Canvas& Canvas::lines(std::initializer_list<Point> points) {
  // With no current point the first cairo_line_to acts as a move, so nothing joins these lines to
  // the shape before them.
  cairo_new_sub_path(m_cairo);
  for (const Point& point : points) cairo_line_to(m_cairo, point.x, point.y);
  return *this;
}

Canvas& Canvas::polygon(std::initializer_list<Point> points) {
  lines(points);
  cairo_close_path(m_cairo);
  return *this;
}

// Four quarter circles, from the lower right corner round by the left. cairo_arc draws the
// straight sides itself, as it joins each arc to the current point. With radius 0 the arcs shrink
// to sharp corners.
Canvas& Canvas::box(double left, double top, double right, double bottom, double radius) {
  cairo_new_sub_path(m_cairo);
  cairo_arc(m_cairo, right - radius, bottom - radius, radius, 0, radians(90));
  cairo_arc(m_cairo, left + radius, bottom - radius, radius, radians(90), radians(180));
  cairo_arc(m_cairo, left + radius, top + radius, radius, radians(180), radians(270));
  cairo_arc(m_cairo, right - radius, top + radius, radius, radians(270), radians(360));
  cairo_close_path(m_cairo);
  return *this;
}

Canvas& Canvas::pixel(int x, int y) {
  cairo_rectangle(m_cairo, x, y, 1, 1);
  return *this;
}

Canvas& Canvas::circle(Point center, double radius) { return arc(center, radius, 0, 360); }

Canvas& Canvas::arc(Point center, double radius, double from, double to) {
  cairo_new_sub_path(m_cairo);
  // Negated angles and the negative direction together run counter-clockwise on the screen, from
  // `from` to a larger `to`.
  cairo_arc_negative(m_cairo, center.x, center.y, radius, -radians(from), -radians(to));
  return *this;
}

// The outer edge runs counter-clockwise and the inner one back again. In a full ring these
// opposite directions make cairo's winding rule leave the hole open. With `inner` 0 a part of a
// circle still needs the inner arc, which is then just the centre, to become a wedge; a full disc
// needs none.
Canvas& Canvas::sector(double inner, double outer, double from, double to) {
  arc({0, 0}, outer, from, to);
  if (to - from >= 360) cairo_new_sub_path(m_cairo);  // a ring has no radial edge
  if (inner > 0 || to - from < 360) cairo_arc(m_cairo, 0, 0, inner, -radians(to), -radians(from));
  cairo_close_path(m_cairo);
  return *this;
}

// The two barbs lie 35 degrees off the line back from the tip. A head of length 10 is therefore
// about 8.2 long and 11.5 wide.
Canvas& Canvas::arrowHead(Point tip, double degrees, double length) {
  return polygon({tip, polar(length, degrees + 145, tip), polar(length, degrees - 145, tip)});
}

Canvas& Canvas::word(const std::string& text, Point center, double size, double width, bool bold) {
  cairo_select_font_face(m_cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL,
                         bold ? CAIRO_FONT_WEIGHT_BOLD : CAIRO_FONT_WEIGHT_NORMAL);
  cairo_set_font_size(m_cairo, size);
  cairo_text_extents_t capital, extents;
  cairo_text_extents(m_cairo, "H", &capital);
  cairo_text_extents(m_cairo, text.c_str(), &extents);
  cairo_save(m_cairo);
  cairo_translate(m_cairo, center.x, center.y);
  // Only the width is squeezed: a word 100 wide with 80 to fit in is scaled by 0.8. The scale is
  // gone again before the caller paints, so a stroke around the letters keeps an even width.
  cairo_scale(m_cairo, std::min(1.0, width / extents.width), 1);
  cairo_move_to(m_cairo, -extents.x_bearing - extents.width / 2, capital.height / 2);
  cairo_text_path(m_cairo, text.c_str());
  cairo_restore(m_cairo);
  return *this;
}

// Painting

void Canvas::use(Color c) { cairo_set_source_rgba(m_cairo, c.red, c.green, c.blue, c.alpha); }

void Canvas::fill(Color color) {
  use(color);
  cairo_fill(m_cairo);
}

void Canvas::stroke(Color color, double width) {
  use(color);
  cairo_set_line_width(m_cairo, width);
  cairo_stroke(m_cairo);
}

// The line is centred on the edge, so half its width covers the inside colour.
void Canvas::outlined(Color inside, Color line, double width) {
  use(inside);
  cairo_fill_preserve(m_cairo);
  stroke(line, width);
}

void Canvas::haloed(Color color, Color rim, double rimWidth) {
  use(rim);
  // The fill covers the inner half of this line: a rim of 2 is stroked 4 wide and 2 remain
  // outside.
  cairo_set_line_width(m_cairo, 2 * rimWidth);
  cairo_stroke_preserve(m_cairo);
  fill(color);
}

// Lays the picture's own shape under it, moved to all sides.
void Canvas::rim(Color color, double width) {
  // The copy holds the shape as it was. Masking with the picture itself would let each pass spread
  // the colour of the one before.
  Canvas shape(cairo_image_surface_get_width(m_surface), cairo_image_surface_get_height(m_surface));
  cairo_set_source_surface(shape.m_cairo, m_surface, 0, 0);
  cairo_paint(shape.m_cairo);

  cairo_save(m_cairo);
  // Width and shift count in whole picture pixels, even if this is called inside `at`.
  cairo_identity_matrix(m_cairo);
  // Paints beneath what is there, so the drawing itself keeps its colours, though half-clear parts
  // let the rim through.
  cairo_set_operator(m_cairo, CAIRO_OPERATOR_DEST_OVER);
  use(color);
  for (int degrees = 0; degrees < 360; degrees += 45) {
    const Point shift = polar(width, degrees);
    cairo_mask_surface(m_cairo, shape.m_surface, shift.x, shift.y);
  }
  cairo_restore(m_cairo);
}

void Canvas::erase() {
  // Clears what the path covers, whatever the source colour. The default operator must come back,
  // or later painting would clear too.
  cairo_set_operator(m_cairo, CAIRO_OPERATOR_CLEAR);
  cairo_fill(m_cairo);
  cairo_set_operator(m_cairo, CAIRO_OPERATOR_OVER);
}

void Canvas::save(const std::filesystem::path& file) const {
  // A cairo context keeps its first error and ignores later drawing, so one check here also
  // catches failures from the constructor on.
  cairo_status_t status = cairo_status(m_cairo);
  if (status == CAIRO_STATUS_SUCCESS) status = cairo_surface_write_to_png(m_surface, file.c_str());
  if (status != CAIRO_STATUS_SUCCESS)
    throw std::runtime_error(file.string() + ": " + cairo_status_to_string(status));
}

Album::Album(std::filesystem::path folder) : m_folder(std::move(folder)) {
  std::filesystem::create_directories(m_folder);
}

void Album::add(const std::string& name, int width, int height, const Painter& paint) const {
  Canvas canvas(width, height);
  paint(canvas);
  canvas.save(m_folder / (name + ".png"));
}

void Album::addCentered(const std::string& name, int side, const Painter& paint) const {
  // Dividing by 2.0 keeps the half pixel of an odd side.
  add(name, side, side, [&](Canvas& c) { c.at({side / 2.0, side / 2.0}, [&] { paint(c); }); });
}

}  // namespace krWidgetPictures
