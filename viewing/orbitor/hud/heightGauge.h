#pragma once

#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {

// What drawHeightGauge uses; whoever calls it holds them.
inline constexpr TextureID kHeightGauge{95}, kHeightStartHandle{96}, kHeightHandle{97};

// A track with one handle for the height at the start of a move and one for the height now, each
// from 0 at the floor to 1. Inside an overlay pass.
inline void drawHeightGauge(Renderer& renderer, const Vector2& center, double start, double now) {
  // The measures of the pictures, in pixels.
  constexpr double kHalfSize = 64, kTrack = 86, kHandleHalfSize = 16;
  const auto handleAt = [&](double height) {
    return Box2(center + Vector2(0, (height - 0.5) * kTrack), Vector2(kHandleHalfSize));
  };
  drawTexture(renderer, kHeightGauge, {center, Vector2(kHalfSize)});
  drawTexture(renderer, kHeightStartHandle, handleAt(start));
  drawTexture(renderer, kHeightHandle, handleAt(now));
}

}  // namespace Orbitor
