#pragma once

#include <string>

// The effects that the drawing styles are made of, in the order in which they run:
//   "styleNearest" the depths of what may hide a label
//   "styleEdges"   where normals, objects or depths jump, as lines of one pixel
//   "styleLines"   these with halos cut out and their steps filled
//   "styleFill"    the picture blurred, in steps of light or posterised
//   "stylePencil"  that as hatching
//   "styleInk"     that with contrast, and the lines over it in their widths
// Their input "view" is the whole view in the target's pixels: x, y, width, height.
namespace QVR::Devices {

constexpr int kNumRasters = 8;   // of hatching, from light to dark
constexpr int kNumPencils = 12;  // of different colours

inline std::string numbered(const char* name, int i, bool twoDigits = false) {
  return name + std::string(twoDigits && i < 10 ? "0" : "") + std::to_string(i);
}

void registerStyleEffects();

}  // namespace QVR::Devices
