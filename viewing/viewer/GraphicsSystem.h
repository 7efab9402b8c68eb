#pragma once

namespace krViewing {

class Viewer;

// What the viewers of a process share. The first one to come starts the graphics system and the
// last one to go shuts it down; so does the application's exit. All under the GraphicsLock.
namespace GraphicsSystem {

void addViewer(Viewer& viewer);
void removeViewer(Viewer& viewer);  // one that was never added is ignored
void cleanUpAllViewers();
bool hasOtherViewer(const Viewer& viewer);

// The one on whose device the scene is mirrored, or null: then the next one that draws takes its
// place, and all are woken for that. Paged data wakes its loop.
Viewer* bridgeViewer();
void setBridgeViewer(Viewer* viewer);

}  // namespace GraphicsSystem
}  // namespace krViewing
