#pragma once

#include "viewing/render/Names.h"

namespace krViewing {

// Puts the passes of a NativeRenderer, and the two that draw an environment's shadow, into the
// class factory, for the life of the process. Only the first call does anything. It must come
// before any renderer, proxy or shadow manager is made.
void registerRendererScripts();

}  // namespace krViewing
