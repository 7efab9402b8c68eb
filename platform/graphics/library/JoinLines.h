#pragma once

#include <vector>

#include "QVR/Math.h"

namespace QVR::Graphics {

using Polyline = std::vector<vec2<float>>;

// Joins lines that go on from one to the next, so that a stroke runs on: each goes on with the line
// that turns least, and by no more than 45 degrees. `ends` has two for each line, which must have a
// length, in pixels; what lies in the same quarter of one is the same place.
std::vector<Polyline> joinLines(const std::vector<vec2<float>>& ends);

}  // namespace QVR::Graphics
