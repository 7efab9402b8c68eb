#pragma once

namespace krPicture {

// Pictures of all directions, z up. Their shape tells how they are laid out: a mirror ball when
// square, a standing or a lying cross of cube faces at 3 : 4 or 4 : 3, else latitude and longitude,
// with +y at the left and right edges, +x a quarter in and +z on top.
bool isBall(int width, int height);
bool isCross(int width, int height);
inline bool isLatLong(int width, int height) {
  return !isBall(width, height) && !isCross(width, height);
}

// A place in pixels from the upper left corner, and the part of the picture that it lies in: pixels
// on both sides of that part's border don't belong together.
struct PanoramaPlace {
  float x, y;
  int left, top, right, bottom;
};

// Where a picture shows a direction of length 1.
PanoramaPlace placeOfDirection(int width, int height, float dx, float dy, float dz);

}  // namespace krPicture
