#pragma once

#include <cmath>
#include <span>

#include "viewing/orbitor/common/ids.h"
#include "viewing/orbitor/values/Vector3.h"

// Where the wedges of the seven wheels lie. The wheels' pictures and region maps are drawn from
// these tables, and the wheels take their key colours from them. Nothing here needs linking.
//
// A picture runs from -1 to 1 with y up. Angles are degrees, counter-clockwise from the right.
namespace Orbitor {

struct WedgeShape {
  TextureID picture;  // the whole wheel with this wedge lit
  Vector3 color;      // in the region map
  double innerRadius, outerRadius;
  double fromDegrees, toDegrees;
  const char* word;
};

struct WheelShape {
  TextureID regionMap;
  TextureID words;     // None on the small wheels, which show a label for the lit wedge
  TextureID disabled;  // the wheel with nothing lit
  std::span<const WedgeShape> wedges;
};

namespace wheelShapes {

// A large wheel is a ring of wedges round a hub, which is one too, so that every word has room to
// stand upright.
inline constexpr double kHub = 0.33, kRim = 0.97;
// A small wheel leaves room for its label below it. Its hub belongs to no wedge: it is opaque black
// in the region map.
inline constexpr double kMiniHub = 0.26, kMiniRim = 0.66;
// The buttons Close and Menu reach from the rim into the corners of the picture. They show a sign
// in place of their word.
inline constexpr double kButton = 1.17;

constexpr WedgeShape closeButton(int picture) {
  return {TextureID{picture}, {0, 1, 1}, kRim, kButton, 35, 55, "Close"};
}
constexpr WedgeShape menuButton(int picture, const Vector3& color) {
  return {TextureID{picture}, color, kRim, kButton, 305, 325, "Menu"};
}
constexpr WedgeShape hub(int picture, const Vector3& color, const char* word) {
  return {TextureID{picture}, color, 0, kHub, 0, 360, word};
}
// One of `count` equal ones; they run clockwise from the top.
constexpr WedgeShape wedge(int picture, const Vector3& color, int index, int count,
                           const char* word, double inner = kHub, double outer = kRim) {
  const double span = 360.0 / count, middle = 90 - index * span;
  return {TextureID{picture}, color, inner, outer, middle - span / 2, middle + span / 2, word};
}
constexpr WedgeShape miniWedge(int picture, const Vector3& color, int index, int count,
                               const char* word) {
  return wedge(picture, color, index, count, word, kMiniHub, kMiniRim);
}

// clang-format off
inline constexpr WedgeShape kViewObject[] = {
    closeButton(19), menuButton(20, {0, 0.5, 0}),
    hub(22, {0, 0, 1}, "Center"),
    wedge(24, {0, 1, 0}, 0, 3, "Zoom"),
    wedge(23, {1, 0, 0}, 1, 3, "Orbit"),
    wedge(21, {1, 1, 0}, 2, 3, "Rewind")};
inline constexpr WedgeShape kTourBuilding[] = {
    closeButton(28), menuButton(29, {0, 0.5, 0}),
    hub(32, {1, 0, 0}, "Look"),
    wedge(31, {0, 1, 0}, 0, 3, "Forward"),
    wedge(33, {1, 1, 0}, 1, 3, "Up/down"),
    wedge(30, {0, 0, 1}, 2, 3, "Rewind")};
inline constexpr WedgeShape kFullNavigation[] = {
    closeButton(37), menuButton(38, {0.5, 0, 0.5}),
    hub(46, {0.5, 0.5, 0.5}, "Center"),
    wedge(41, {1, 1, 0}, 0, 7, "Zoom"),
    wedge(40, {0, 0, 1}, 1, 7, "Orbit"),
    wedge(42, {0, 1, 0}, 2, 7, "Pan"),
    wedge(44, {0.5, 0, 0}, 3, 7, "Walk"),
    wedge(45, {0, 0.5, 0}, 4, 7, "Up/down"),
    wedge(39, {1, 0, 0}, 5, 7, "Rewind"),
    wedge(43, {0, 0, 0.5}, 6, 7, "Look")};
inline constexpr WedgeShape kTwoD[] = {
    closeButton(75), menuButton(76, {0, 0.5, 0}),
    hub(72, {0, 1, 0}, "Pan"),
    wedge(74, {1, 0, 0}, 0, 2, "Zoom"),
    wedge(73, {0, 0, 1}, 1, 2, "Rewind")};
inline constexpr WedgeShape kMiniViewObject[] = {
    miniWedge(51, {1, 1, 0}, 0, 4, "Zoom"),
    miniWedge(50, {0, 0, 1}, 1, 4, "Orbit"),
    miniWedge(52, {0, 1, 0}, 2, 4, "Pan"),
    miniWedge(49, {1, 0, 0}, 3, 4, "Rewind")};
inline constexpr WedgeShape kMiniTourBuilding[] = {
    miniWedge(55, {0.5, 0, 0}, 0, 4, "Walk"),
    miniWedge(57, {0, 0, 0.5}, 1, 4, "Look"),
    miniWedge(56, {0, 0.5, 0}, 2, 4, "Up/down"),
    miniWedge(58, {1, 0, 0}, 3, 4, "Rewind")};
inline constexpr WedgeShape kMiniFullNavigation[] = {
    miniWedge(63, {1, 1, 0}, 0, 8, "Zoom"),
    miniWedge(62, {0, 0, 1}, 1, 8, "Orbit"),
    miniWedge(64, {0, 1, 0}, 2, 8, "Pan"),
    miniWedge(66, {0.5, 0, 0}, 3, 8, "Walk"),
    miniWedge(68, {0, 0.5, 0}, 4, 8, "Up/down"),
    miniWedge(61, {1, 0, 0}, 5, 8, "Rewind"),
    miniWedge(67, {0, 0, 0.5}, 6, 8, "Look"),
    miniWedge(65, {0.5, 0.5, 0}, 7, 8, "Center")};
// clang-format on

}  // namespace wheelShapes

// In the order of Helmdial::WheelType.
inline constexpr WheelShape kWheelShapes[] = {
    {TextureID{17}, TextureID{16}, TextureID{18}, wheelShapes::kViewObject},
    {TextureID{26}, TextureID{25}, TextureID{27}, wheelShapes::kTourBuilding},
    {TextureID{35}, TextureID{34}, TextureID{36}, wheelShapes::kFullNavigation},
    {TextureID{70}, TextureID{69}, TextureID{71}, wheelShapes::kTwoD},
    {TextureID{47}, TextureID::None, TextureID{48}, wheelShapes::kMiniViewObject},
    {TextureID{53}, TextureID::None, TextureID{54}, wheelShapes::kMiniTourBuilding},
    {TextureID{59}, TextureID::None, TextureID{60}, wheelShapes::kMiniFullNavigation}};

// The colour of the region map at a point of the picture; false where the map is clear.
inline bool regionColorAt(const WheelShape& wheel, double x, double y, Vector3& color) {
  const double radius = std::hypot(x, y), degrees = std::atan2(y, x) / kRadiansPerDegree;
  for (const WedgeShape& wedge : wheel.wedges) {
    const double into = std::fmod(degrees - wedge.fromDegrees + 720, 360);
    if (radius >= wedge.innerRadius && radius < wedge.outerRadius &&
        into < wedge.toDegrees - wedge.fromDegrees) {
      color = wedge.color;
      return true;
    }
  }
  color = Vector3::Zero;
  return radius < wheelShapes::kMiniRim;
}

}  // namespace Orbitor
