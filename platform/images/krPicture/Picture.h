#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Pictures from files: PNG, JPEG, TIFF, BMP and Radiance HDR, told apart by their content. The
// functions keep no state and may run on any thread.
namespace krPicture {

struct Picture {
  int width = 0, height = 0;
  bool isFloat = false;
  bool isLinear = false;  // light values, as HDR files hold them, instead of display values
  // R, G, B, A, top row first; the one that isFloat names. Alpha is not multiplied in.
  std::vector<std::uint8_t> bytes;
  std::vector<float> floats;
};

// Both return false, and leave an empty picture, when the file is missing, damaged, cut short or
// larger than 32768 pixels on a side. Samples of more than 8 bits become floats, whole numbers
// scaled to 0 ... 1.
bool describe(const char16_t* file, Picture& picture);  // size and isFloat only
bool load(const char16_t* file, Picture& picture);

// Writes a PNG file, or for floats a Radiance file, which has no alpha. What fails leaves the old
// file.
bool save(const char16_t* file, const Picture& picture);

// The name as the system takes it: UTF-8 (see Text.h) with "/".
std::string systemPath(const char16_t* file);

}  // namespace krPicture
