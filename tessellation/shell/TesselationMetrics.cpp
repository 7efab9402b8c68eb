/*
 * Adds up the time of each tessellation phase in a stopwatch of its own and prints it. getInstance
 * gives a shared object that does nothing until enable has been called, and a shared recording one
 * from then on. start keeps the reading of the watch and stop subtracts it, so a watch can sum
 * many runs while stop prints just the latest. A mutex guards the watches, the readings and the
 * point count.
 */
#include "tessellation/shell/TesselationMetrics.h"

#include <atomic>
#include <iterator>

#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"

namespace krTess {

namespace {

// Indexed by tessTimer, so the order has to be that of the enum. The arrays of RealMetrics take
// their length from here.
constexpr const char* kTimerNames[] = {"total shell tessellation",
                                       "boundary tessellation",
                                       "surface tessellation",
                                       "split faces",
                                       "stitch face",
                                       "point/quad classify",
                                       "imprint boundaries",
                                       "constrained triangulation",
                                       "tri-strip face"};
constexpr int kNumTimers = std::size(kTimerNames);

bool isTimer(tessTimer timer) { return timer >= 0 && timer < kNumTimers; }

std::atomic<bool> sEnabled = false;

class RealMetrics : public TesselationMetrics {
 public:
  void start(tessTimer timer) override {
    const krThread::Lock lock(m_mutex);
    if (isTimer(timer)) m_startReadings[timer] = m_watches[timer].start();
  }

  void stop(tessTimer timer, int level) override {
    if (!isTimer(timer)) return;
    const krThread::Lock lock(m_mutex);
    // If earlier runs left the watch at 5.0 and it now reads 5.3, this run took 0.3.
    const double seconds = m_watches[timer].stop() - m_startReadings[timer];
    m_output(level, "Tessellation: %s elapsed %s\n", getName(timer), m_output.elapsed(seconds));
  }

  void imprintPoint() override {
    const krThread::Lock lock(m_mutex);
    ++m_numImprinted;
  }

  void report() override {
    if (m_output.getLevel() == 0) return;
    const krThread::Lock lock(m_mutex);
    m_output("Tessellation statistics:\n");
    for (int i = 0; i < kNumTimers; ++i)
      if (const double seconds = m_watches[i].check(); seconds > 0)
        m_output("    %s : %s\n", kTimerNames[i], m_output.elapsed(seconds));
    if (m_numImprinted > 0) m_output("    points imprinted : %d\n", m_numImprinted);
  }

  void reset() override {
    const krThread::Lock lock(m_mutex);
    // The start readings may stay, since the next start overwrites them.
    for (krOS::StopWatch& watch : m_watches) watch.clear();
    m_numImprinted = 0;
  }

 private:
  krThread::Mutex m_mutex;
  krOS::StopWatch m_watches[kNumTimers];
  double m_startReadings[kNumTimers] = {};
  int m_numImprinted = 0;
  const krOS::AppOutputStream& m_output = krOS::AppOutput::getInstance();
};

}  // namespace

TesselationMetrics& TesselationMetrics::getInstance() {
  // A caller that holds on to this reference records nothing even after enable, and has to call
  // getInstance again.
  static TesselationMetrics sIdle;
  if (!sEnabled) return sIdle;
  static RealMetrics sRecording;
  return sRecording;
}

void TesselationMetrics::enable() { sEnabled = true; }

const char* TesselationMetrics::getName(tessTimer timer) {
  return isTimer(timer) ? kTimerNames[timer] : "error";
}

}  // namespace krTess
