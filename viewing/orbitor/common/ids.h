#pragma once

// The codes by which navigation and its host name keys, cursors, pictures, texts and menus. Any
// number may be cast to them; a widget names the pictures and texts that only it uses by itself.
namespace Orbitor {

// The host chooses the physical keys. Codes from 3 to 12 mean what the tool or widget at work makes
// of them; the names are those of the walking tools.
enum class KeyID : int {
  Shift = 0,
  Ctrl = 1,
  Wheel = 2,  // opens the navigation wheel
  Up = 3,
  Down = 4,
  Right = 5,
  Left = 6,
  Cancel = 8,
  Boost = 11,
};

enum class CursorID : int {
  Hidden = 0,
  Orbit = 1,
  Zoom = 2,
  Pan = 3,
  Look = 4,
  LookAt = 5,
  Walk = 6,
  FlyForward = 7,
  FlyBack = 8,
  FlyRight = 9,
  FlyLeft = 10,
  FlyForwardRight = 11,
  FlyForwardLeft = 12,
  FlyBackRight = 13,
  FlyBackLeft = 14,
  AlternateFlyForward = 15,  // to 22: the eight above once more, in their order
  OffModel = 23,
  OverGyrobox = 24,
  Arrow = 26,
  NoRequest = 27,
};

// 0 to 15 the cube, 16 to 101 the wheels, 102 to 146 the storyboard, 147 to 183, 186 and 187 the
// navigation bar.
enum class TextureID : int { None = 185 };

// The range gives the style of a text's icon; see Renderer::GetStringTexture.
enum class StringID : int {
  PointAtModel = 31,
  PivotLabel = 41,
  WalkNeedsPerspective = 99,
  FlyNeedsPerspective = 100,
  None = 102,
};

// 0 to 3 are the menus of the wheels.
enum class MenuID : int { Gyrobox = 4, Storyboard = 5, None = 8 };

enum class ModelID : int { PivotSphere = 0, PivotHalo = 1 };

}  // namespace Orbitor
