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

// The hub belongs to no wedge: it is opaque black in the region map.
inline constexpr double kHub = 0.1, kMiniHub = 0.3;
inline constexpr double kRing = 0.6;  // between the inner and the outer wedges of the full wheel
inline constexpr double kRim = 0.98;
// The buttons Close and Menu reach from the rim into the corners of the picture. They show a sign
// in place of their word.
inline constexpr double kButton = 1.2;

constexpr WedgeShape closeButton(int picture) {
  return {TextureID{picture}, {0, 1, 1}, kRim, kButton, 35, 55, "Close"};
}
constexpr WedgeShape menuButton(int picture, const Vector3& color) {
  return {TextureID{picture}, color, kRim, kButton, 305, 325, "Menu"};
}

// clang-format off
inline constexpr WedgeShape kViewObject[] = {
    closeButton(19), menuButton(20, {0, 0.5, 0}),
    {TextureID{21}, {1, 1, 0},       kHub, kRim, 225, 315, "Rewind"},
    {TextureID{22}, {0, 0, 1},       kHub, kRim, 315, 405, "Center"},
    {TextureID{23}, {1, 0, 0},       kHub, kRim, 135, 225, "Orbit"},
    {TextureID{24}, {0, 1, 0},       kHub, kRim,  45, 135, "Zoom"}};
inline constexpr WedgeShape kTourBuilding[] = {
    closeButton(28), menuButton(29, {0, 0.5, 0}),
    {TextureID{30}, {0, 0, 1},       kHub, kRim, 225, 315, "Rewind"},
    {TextureID{31}, {0, 1, 0},       kHub, kRim,  45, 135, "Forward"},
    {TextureID{32}, {1, 0, 0},       kHub, kRim, 135, 225, "Look"},
    {TextureID{33}, {1, 1, 0},       kHub, kRim, 315, 405, "Up/down"}};
inline constexpr WedgeShape kFullNavigation[] = {
    closeButton(37), menuButton(38, {0.5, 0, 0.5}),
    {TextureID{39}, {1, 0, 0},       kRing, kRim, 225, 315, "Rewind"},
    {TextureID{40}, {0, 0, 1},       kRing, kRim, 135, 225, "Orbit"},
    {TextureID{41}, {1, 1, 0},       kRing, kRim,  45, 135, "Zoom"},
    {TextureID{42}, {0, 1, 0},       kRing, kRim, 315, 405, "Pan"},
    {TextureID{43}, {0, 0, 0.5},     kHub, kRing, 135, 225, "Look"},
    {TextureID{44}, {0.5, 0, 0},     kHub, kRing, 315, 405, "Walk"},
    {TextureID{45}, {0, 0.5, 0},     kHub, kRing, 225, 315, "Up/down"},
    {TextureID{46}, {0.5, 0.5, 0.5}, kHub, kRing,  45, 135, "Center"}};
inline constexpr WedgeShape kTwoD[] = {
    closeButton(75), menuButton(76, {0, 0.5, 0}),
    {TextureID{73}, {0, 0, 1},       kHub, kRim, 210, 330, "Rewind"},
    {TextureID{74}, {1, 0, 0},       kHub, kRim,  90, 210, "Zoom"},
    {TextureID{72}, {0, 1, 0},       kHub, kRim, 330, 450, "Pan"}};
inline constexpr WedgeShape kMiniViewObject[] = {
    {TextureID{49}, {1, 0, 0},       kMiniHub, kRim, 225, 315, "Rewind"},
    {TextureID{50}, {0, 0, 1},       kMiniHub, kRim, 135, 225, "Orbit"},
    {TextureID{51}, {1, 1, 0},       kMiniHub, kRim,  45, 135, "Zoom"},
    {TextureID{52}, {0, 1, 0},       kMiniHub, kRim, 315, 405, "Pan"}};
inline constexpr WedgeShape kMiniTourBuilding[] = {
    {TextureID{55}, {0.5, 0, 0},     kMiniHub, kRim,  45, 135, "Walk"},
    {TextureID{56}, {0, 0.5, 0},     kMiniHub, kRim, 315, 405, "Up/down"},
    {TextureID{57}, {0, 0, 0.5},     kMiniHub, kRim, 135, 225, "Look"},
    {TextureID{58}, {1, 0, 0},       kMiniHub, kRim, 225, 315, "Rewind"}};
inline constexpr WedgeShape kMiniFullNavigation[] = {
    {TextureID{61}, {1, 0, 0},       kMiniHub, kRim, 247.5, 292.5, "Rewind"},
    {TextureID{62}, {0, 0, 1},       kMiniHub, kRim, 157.5, 202.5, "Orbit"},
    {TextureID{63}, {1, 1, 0},       kMiniHub, kRim,  67.5, 112.5, "Zoom"},
    {TextureID{64}, {0, 1, 0},       kMiniHub, kRim, 337.5, 382.5, "Pan"},
    {TextureID{65}, {0.5, 0.5, 0},   kMiniHub, kRim, 112.5, 157.5, "Center"},
    {TextureID{66}, {0.5, 0, 0},     kMiniHub, kRim,  22.5,  67.5, "Walk"},
    {TextureID{67}, {0, 0, 0.5},     kMiniHub, kRim, 202.5, 247.5, "Look"},
    {TextureID{68}, {0, 0.5, 0},     kMiniHub, kRim, 292.5, 337.5, "Up/down"}};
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
  return radius < wheelShapes::kRim;
}

}  // namespace Orbitor
