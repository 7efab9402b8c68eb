#include "viewing/display/PhotographicTonemapData.h"

#include <algorithm>

namespace krViewing {
namespace {

// Both are false for what is not a number.
bool within(float value, float least, float most) { return value >= least && value <= most; }
bool between(float value, float below, float above) { return value > below && value < above; }

}  // namespace

bool PhotographicTonemapData::IsValid() const {
  return shutterSpeed > 0 && between(fNumber, 0, 60) && between(filmIso, 0, 10000) &&
         within(burnHighlights, 0, 1) && within(gammaScale, 0.1f, 4) && within(crushBlacks, 0, 1) &&
         within(saturation, 0, 5) && WhitePointIsValid() && within(vignetting, 0, 25) &&
         within(gamma, 1, 4);
}

bool PhotographicTonemapData::WhitePointIsValid() const {
  if (!useWhitePointColor) return within(whitePointTemperature, 100, 100000);
  return std::ranges::all_of(whitePointColor, [](float channel) { return within(channel, 0, 1); });
}

}  // namespace krViewing
