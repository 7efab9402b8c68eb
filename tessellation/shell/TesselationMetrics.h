#pragma once

#include <cstdint>

namespace krTess {

enum tessTimer : std::int32_t {
  kShellTimer,
  kBoundaryTimer,
  kSurfaceTimer,
  kSplitFacesTimer,
  kStitchFaceTimer,
  kClassifyTimer,
  kImprintTimer,
  kTriangulationTimer,
  kTriStripTimer,
};

// Times the phases of shell tessellations. This class does nothing; after `enable`, `getInstance`
// gives one that prints on the application output. All threads share it, so its figures mean
// something only while one shell is tessellated at a time.
class TesselationMetrics {
 public:
  virtual ~TesselationMetrics() = default;

  static TesselationMetrics& getInstance();
  static void enable();  // for good
  static const char* getName(tessTimer timer);

  virtual void start(tessTimer) {}
  virtual void stop(tessTimer, int /*level*/) {}  // prints the time since `start` at that level
  virtual void imprintPoint() {}
  virtual void report() {}  // the sums since `reset`
  virtual void reset() {}
};

}  // namespace krTess
