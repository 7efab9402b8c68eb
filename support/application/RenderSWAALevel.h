#pragma once

#include <cstdint>

namespace krSupport {

// How much anti-aliasing is done in software. Higher numbers mean more.
enum RenderSWAALevel : std::int32_t { kLowestSWAALevel = 0 };

}  // namespace krSupport
