// What cube, bar and wheel add to a frame, in processor time: on the viewer's own thread, which is
// the libraries' share and has the aim, and on all threads, on which the software driver draws.
#include <cstdio>
#include <ctime>
#include <filesystem>

#include "krWindow/Window.h"
#include "support/application/ApplicationSettings.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/viewer/Viewer.h"

namespace {

using namespace krViewing;

constexpr int kFrames = 10, kRounds = 40;

double milliseconds(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * 1e3 + now.tv_nsec * 1e-6;
}

struct Cost {
  double process = 1e300, thread = 1e300;
};

// Keeps the cheapest frame, which other work on the machine has disturbed least. Reading a pixel
// waits for the driver.
void timeFrames(Viewer& viewer, Cost& best) {
  for (int i = 0; i < kFrames; ++i) {
    const double process = milliseconds(CLOCK_PROCESS_CPUTIME_ID);
    const double thread = milliseconds(CLOCK_THREAD_CPUTIME_ID);
    viewer.setActivityStatus(true);
    viewer.step();
    unsigned char pixel[4];
    static_cast<NativeRenderer*>(viewer.getImplementation())
        ->copyRenderedBuffer(pixel, kLowDynamicRange, {0, 0}, {1, 1}, kWriteAll);
    best.process = std::min(best.process, milliseconds(CLOCK_PROCESS_CPUTIME_ID) - process);
    best.thread = std::min(best.thread, milliseconds(CLOCK_THREAD_CPUTIME_ID) - thread);
  }
}

}  // namespace

int main() {
  const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
  krSupport::ApplicationSettings::instance().addDirectoryToSearchPath(
      krSupport::kResourceSearchPath, (build / "resources").u16string().c_str());
  krWindow::useDisplay(false);
  Viewer viewer;
  OrbitorInterface adapter;
  viewer.initialize(nullptr);
  PhotographicTonemapData plain;
  plain.active = false;
  viewer.SetTonemapParameters(plain);
  viewer.getCamera(0)->setView({-5, 7, 4}, {0, 0, 0}, {0, 0, 1});
  viewer.setOrbitor(&adapter);
  static_cast<Display&>(viewer).realize();
  adapter.enableCube(true);
  adapter.enableNavBar(true, false);
  adapter.onMouseMove(0, 0);
  adapter.onFullNavigationWheel();

  Cost with, without;
  for (int round = 0; round < kRounds; ++round) {
    viewer.setOrbitor(&adapter);
    timeFrames(viewer, with);
    viewer.setOrbitor(nullptr);
    timeFrames(viewer, without);
  }
  constexpr double kAtMost = 0.3;  // a fiftieth of a frame at 60 a second, which nobody feels
  const double added = with.thread - without.thread;
  std::printf(
      "cube, bar and wheel add %.3f ms to a frame of %.3f ms, %.3f ms of it on the viewer's "
      "thread; there at most %.1f ms  %s\n",
      with.process - without.process, without.process, added, kAtMost,
      added <= kAtMost ? "ok" : "MISSED");
}
