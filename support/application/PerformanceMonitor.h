#pragma once

#include <atomic>
#include <mutex>

#include "kr/vector.h"
#include "krRTB/Signal.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// Where the renderer meets the user's wishes for quality: the one reports its frame times and
// counts, the other sets modes and levels. The viewer's thread and the host's may use it at once,
// but only one thread at a time sets what sends the signal.
class PerformanceMonitor : public Singleton<PerformanceMonitor> {
 public:
  enum QualityMode { kAutomaticQuality, kFixedQuality, kFullQuality };

  explicit PerformanceMonitor(int historyLength = 100) : m_historyLength(historyLength) {}

  void addSample(double frameSeconds);
  double getAverageFrameTime(int numFrames) const;  // of the newest ones; 0 without any
  double getLastFrameTime() const { return getAverageFrameTime(1); }
  int getHistoryLength() const { return m_historyLength; }  // so many samples are kept

  // Sent with the mode, on the setter's thread, when one of these three changes.
  static krRTB::SignalArg<int> sigQualityModeChanged;
  int getQualityMode() const { return m_qualityMode; }
  void setQualityMode(int mode);
  // At first 0, which means the coarsest levels of detail. A viewer at rest doesn't choose finer
  // ones by itself.
  int getQualityLevel() const { return m_qualityLevel; }
  void setQualityLevel(int level);  // kept within 0 to 100
  int getMinFPS() const { return m_minFPS; }
  void setMinFPS(int framesPerSecond);  // likewise

  // The levels are kept within 0 to 9.
  int getLockMode_AntiAliasQualityLevel() const { return m_lockModeAntiAliasLevel; }
  void setLockMode_AntiAliasQualityLevel(int level);
  int getAutoMode_AntiAliasQualityLevel() const { return m_autoModeAntiAliasLevel; }
  void setAutoMode_AntiAliasQualityLevel(int level);
  bool getAutoMode_IncreaseAntiAliasOnIdle() const { return m_increaseAntiAliasOnIdle; }
  void setAutoMode_IncreaseAntiAliasOnIdle(bool on) { m_increaseAntiAliasOnIdle = on; }
  bool getAutoMode_EnableAntiAliasOnIdle() const { return m_enableAntiAliasOnIdle; }
  void setAutoMode_EnableAntiAliasOnIdle(bool on) { m_enableAntiAliasOnIdle = on; }

  // The setters return the value before.
  bool getIgnoreIdleMode() const { return m_ignoreIdleMode; }
  bool setIgnoreIdleMode(bool on) { return m_ignoreIdleMode.exchange(on); }
  bool getForceAlwaysDraw() const { return m_forceAlwaysDraw; }
  bool setForceAlwaysDraw(bool on) { return m_forceAlwaysDraw.exchange(on); }

  void getScreenSize(int& width, int& height) const;
  void setScreenSize(int width, int height);
  int getRefreshRate() const { return m_refreshRate; }
  void setRefreshRate(int value) { m_refreshRate = value; }

  // What the scene has become in the renderer, for the statistics.
  int getOriginalNodeCount() const { return m_originalNodeCount; }
  void setOriginalNodeCount(int value) { m_originalNodeCount = value; }
  int getEffectiveNodeCount() const { return m_effectiveNodeCount; }
  void setEffectiveNodeCount(int value) { m_effectiveNodeCount = value; }
  int getConsolidatedNodeCount() const { return m_consolidatedNodeCount; }
  void setConsolidatedNodeCount(int value) { m_consolidatedNodeCount = value; }
  int getEffectInstanceCount() const { return m_effectInstanceCount; }
  void setEffectInstanceCount(int value) { m_effectInstanceCount = value; }
  int getGraphicSchemeCount() const { return m_graphicSchemeCount; }
  void setGraphicSchemeCount(int value) { m_graphicSchemeCount = value; }

  unsigned long long getProcessMemorySize() const;      // resident, in KB; 0 if unknown
  unsigned long long getProcessPageMemorySize() const;  // all its data, resident or not
  int getProcessHandleCount() const { return -1; }      // is not measured

 private:
  void setAndAnnounce(std::atomic<int>& setting, int value);

  const int m_historyLength;
  mutable std::mutex m_mutex;       // for the next three
  kr::vector<double> m_frameTimes;  // the newest first
  int m_screenWidth = 0, m_screenHeight = 0;

  std::atomic<int> m_qualityMode = kAutomaticQuality;
  std::atomic<int> m_qualityLevel = 0;
  std::atomic<int> m_minFPS = 20;
  std::atomic<int> m_lockModeAntiAliasLevel = 0;
  std::atomic<int> m_autoModeAntiAliasLevel = 0;
  std::atomic<bool> m_increaseAntiAliasOnIdle = false;
  std::atomic<bool> m_enableAntiAliasOnIdle = false;
  std::atomic<bool> m_ignoreIdleMode = false;
  std::atomic<bool> m_forceAlwaysDraw = false;
  std::atomic<int> m_refreshRate = 0;
  std::atomic<int> m_originalNodeCount = 0;
  std::atomic<int> m_effectiveNodeCount = 0;
  std::atomic<int> m_consolidatedNodeCount = 0;
  std::atomic<int> m_effectInstanceCount = 0;
  std::atomic<int> m_graphicSchemeCount = 0;
};

}  // namespace krSupport
