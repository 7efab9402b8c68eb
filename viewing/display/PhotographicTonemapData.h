#pragma once

namespace krViewing {

// How the light of the scene becomes a picture: a camera's exposure and the film's response. At
// first greys of 64, 128, 191 and 255 become 28, 127, 198 and 233. Colours stay nearly as they were
// chosen with a shutterSpeed of 0.486, burnHighlights 1, gammaScale 0.24 and crushBlacks 0.
// While it isn't active, light itself is shown: a grey of 128 as 55. So the exact colours of a
// scale are given on the sRGB curve: 188 is shown as 128.
class PhotographicTonemapData {
 public:
  bool IsValid() const;  // all fields lie in the ranges named below
  bool operator==(const PhotographicTonemapData&) const = default;

  bool active = true;
  float shutterSpeed = 2.566851854324341f;  // seconds, above 0
  float fNumber = 16;                       // above 0 and below 60
  float filmIso = 100;                      // above 0 and below 10,000
  float burnHighlights = 0.01f;             // 0 to 1
  float gammaScale = 0.5f;                  // 0.1 to 4
  float crushBlacks = 0.5f;                 // 0 to 1
  float saturation = 1;                     // 0 to 5
  bool useWhitePointColor = true;        // which of the next two counts; the other may be anything
  float whitePointTemperature = 6500;    // kelvin, 100 to 100,000
  float whitePointColor[3] = {1, 1, 1};  // each 0 to 1
  float vignetting = 0;                  // 0 to 25
  float gamma = 2.2f;                    // 1 to 4

 private:
  bool WhitePointIsValid() const;
};

}  // namespace krViewing
