#include "support/application/PerformanceMonitor.h"

#include <algorithm>
#include <numeric>

#include "support/application/MachineFacts.h"

namespace krSupport {
namespace {

constexpr int kMaxQualityLevel = 100;
constexpr int kMaxMinFPS = 100;
constexpr int kMaxAntiAliasLevel = 9;

}  // namespace

krRTB::SignalArg<int> PerformanceMonitor::sigQualityModeChanged;

void PerformanceMonitor::addSample(double frameSeconds) {
  const std::lock_guard lock(m_mutex);
  m_frameTimes.insert(m_frameTimes.begin(), frameSeconds);
  if (m_frameTimes.size() > m_historyLength) m_frameTimes.eraseBack();
}

double PerformanceMonitor::getAverageFrameTime(int numFrames) const {
  const std::lock_guard lock(m_mutex);
  const int count = std::min(numFrames, m_frameTimes.size());
  if (count <= 0) return 0;
  return std::accumulate(m_frameTimes.begin(), m_frameTimes.begin() + count, 0.0) / count;
}

void PerformanceMonitor::setAndAnnounce(std::atomic<int>& setting, int value) {
  if (setting.exchange(value) != value) sigQualityModeChanged.send(m_qualityMode);
}

void PerformanceMonitor::setQualityMode(int mode) { setAndAnnounce(m_qualityMode, mode); }

void PerformanceMonitor::setQualityLevel(int level) {
  setAndAnnounce(m_qualityLevel, std::clamp(level, 0, kMaxQualityLevel));
}

void PerformanceMonitor::setMinFPS(int framesPerSecond) {
  setAndAnnounce(m_minFPS, std::clamp(framesPerSecond, 0, kMaxMinFPS));
}

void PerformanceMonitor::setLockMode_AntiAliasQualityLevel(int level) {
  m_lockModeAntiAliasLevel = std::clamp(level, 0, kMaxAntiAliasLevel);
}

void PerformanceMonitor::setAutoMode_AntiAliasQualityLevel(int level) {
  m_autoModeAntiAliasLevel = std::clamp(level, 0, kMaxAntiAliasLevel);
}

void PerformanceMonitor::getScreenSize(int& width, int& height) const {
  const std::lock_guard lock(m_mutex);
  width = m_screenWidth;
  height = m_screenHeight;
}

void PerformanceMonitor::setScreenSize(int width, int height) {
  const std::lock_guard lock(m_mutex);
  m_screenWidth = width;
  m_screenHeight = height;
}

unsigned long long PerformanceMonitor::getProcessMemorySize() const {
  return machine::processMemory().residentKB;
}

unsigned long long PerformanceMonitor::getProcessPageMemorySize() const {
  return machine::processMemory().dataKB;
}

}  // namespace krSupport
