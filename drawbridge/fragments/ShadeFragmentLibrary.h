#pragma once

namespace krDrawBridge {

// Registers the shade fragments, from which materials, lights and shadows are put together, in the
// class factory of the graphics layer. The layer's toolkit must have been started: some graphs hold
// its fragments. Only the first call of a process does anything. For the thread that draws.
void buildShadeFragmentLibrary();

}  // namespace krDrawBridge
