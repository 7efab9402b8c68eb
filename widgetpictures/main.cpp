// drawWidgetPictures FOLDER: writes the pictures that viewing/hud/TextureNames.cpp names.
#include <cstdio>
#include <exception>

#include "widgetpictures/Canvas.h"

// The try spans the whole function, so a throw from the album or a drawing ends in the message and
// 1. Wrong usage gives 2.
int main(int argc, char** argv) try {
  using namespace krWidgetPictures;
  if (argc != 2) {
    std::fputs("usage: drawWidgetPictures FOLDER\n", stderr);
    return 2;
  }
  const Album album(argv[1]);
  // A throw skips the drawings after it.
  for (const auto draw : {drawCube, drawWheels, drawGauges, drawStoryboard, drawBar}) draw(album);
  return 0;
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
