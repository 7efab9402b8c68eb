#pragma once

namespace krViewing {

// Puts the agents that frames and shadow maps name into the class factory, each under its class's
// name: this folder's but for the two filters of picking and strokes, and the bridge's. The
// graphics layer must be started, and no world or renderer made yet. A second call does no harm.
void registerDrawAgents();

}  // namespace krViewing
