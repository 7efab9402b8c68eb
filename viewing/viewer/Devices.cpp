// The viewer's device and its three targets.
#include <algorithm>

#include "QVR/Text.h"
#include "support/application/SystemInformation.h"
#include "viewing/snapshot/QVRSnapper.h"
#include "viewing/viewer/VFxOverlay.h"
#include "viewing/viewer/Viewer.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing {

using krSupport::SystemInformation;

namespace {

// The order in which kinds of devices are tried. The graphics layer of this platform has the last.
constexpr const char16_t* kDeviceKinds[] = {
    SystemInformation::kDx11Device, SystemInformation::kDx9Device,
    SystemInformation::kDx11SoftwareDevice, SystemInformation::kOpenGLDevice};

std::size_t configuredKind(SystemInformation& system) {
  if (system.isDisplayDeviceDx9(true)) return 1;
  if (system.isDisplayDeviceDx11SW(true)) return 2;
  return system.isDisplayDeviceOpenGL(true) ? 3 : 0;
}

// Tries each kind once, from the configured one on; the setting is left at the last one tried.
AVirtualDevice* createDevice(ACreationParameters parameters) {
  SystemInformation& system = SystemInformation::instance();
  for (std::size_t kind = configuredKind(system); kind < std::size(kDeviceKinds); ++kind) {
    system.setDisplayDevice(kDeviceKinds[kind], true);
    parameters.mDeviceName = Intern(system.getDisplayDevice(false).asWChar());
    parameters.mDisplayDeviceType = system.getDisplayDeviceType();
    if (AVirtualDevice* device = Sys::CreateVirtualDevice(parameters)) return device;
  }
  return nullptr;
}

}  // namespace

AVirtualDevice* Viewer::realizeDevice() {
  ACreationParameters parameters;
  getWindowSize(parameters.mWidth, parameters.mHeight);
  parameters.mWindow = m_window->getHandle();
  parameters.mMultiSampleType = kDefaultSamples;
  AVirtualDevice* device = createDevice(parameters);
  if (!device) return nullptr;

  IFileHandler& files = *ObjModel::FileHandler();
  if (!files.ShaderBase().IsEmpty())
    files.ShaderFolder(files.ShaderBase() + u"./../support/Shaders/OpenGL");
  QVR::Text::TextSystem::Initialize(device);
  Sys::mDrawManager->VirtualDevice(device);
  return device;
}

void Viewer::deviceRestoredCallback(void* viewer, AVirtualDevice*) {
  Viewer& self = *static_cast<Viewer*>(viewer);
  self.m_restartRayTracing = true;
  self.m_snapper->setNeedRedo();
}

// A style finds its edges in the pixels, which must not be blurred before.
EMultiSampleType Viewer::getHWAALevel() const {
  return m_styleProxy && m_styleProxy->isEnabled() ? kMultiSampleNone : kDefaultSamples;
}

bool Viewer::updateTargets(int width, int height) {
  const bool resized = std::exchange(m_targetSize, {width, height}) != vec2<int>{width, height};
  const bool resampled = std::exchange(m_samples, getHWAALevel()) != getHWAALevel();
  if (resized) {
    layOutViewports();
    if (m_styleProxy->getIsMLAAEnabled()) m_styleProxy->setInvScreen({1.0 / width, 1.0 / height});
    if (m_overlay) {
      m_overlay->setSize(width, height);
      m_overlay->setUISize(getVectrixUIWidth(), getVectrixUIHeight());
    }
  }
  if (m_swapChain && !resized && !resampled) return true;
  releaseTargets(resized);
  return createTargets(width, height);
}

bool Viewer::createTargets(int width, int height) {
  const DeviceDescription description = m_device->Description();
  ACreationParameters parameters = m_device->Parameters();
  parameters.mWidth = width;
  parameters.mHeight = height;
  parameters.mFormat = description.mPresentableFormat;
  parameters.mMultiSampleType = m_samples;
  parameters.mStereo = description.mStereo && getEnableStereoFormat();

  TargetCache& cache = *getCaches()->Targets();
  m_swapChain = cache.AcquirePresentableTarget(parameters, false, false, true);
  for (AutoPtr<ATarget>* depth : {&m_depth, &m_lateDepth})
    *depth = cache.AcquireTarget(width, height, description.mDepthFormat, m_samples, 0, 1, false, 0,
                                 false, false, false);
  if (!m_swapChain || !m_depth || !m_lateDepth) releaseTargets(true);
  setTargetToDevice();
  return m_swapChain;
}

void Viewer::releaseTargets(bool clearCache) {
  for (NativeRenderer* renderer : m_renderers) renderer->setTargets(nullptr, nullptr, nullptr);
  for (ATarget* target : {static_cast<ATarget*>(m_swapChain), m_depth.Get(), m_lateDepth.Get()})
    if (target) getCaches()->Targets()->ReleaseTarget(target);
  m_swapChain = nullptr;
  m_depth = m_lateDepth = nullptr;
  m_swapPending = false;
  if (clearCache) clearTargetCache();
}

void Viewer::clearTargetCache() {
  if (!m_device) return;
  m_device->SetTargets(0, nullptr, nullptr);
  Sys::NextFrameStamp();
  // The cache keeps all it has while less memory than this is in use.
  const std::uint64_t threshold = std::exchange(ObjModel::mThresholdForGPUMemoryPaging, 0);
  TargetCache& cache = *getCaches()->Targets();
  cache.Purge(cache.Stamp());
  ObjModel::mThresholdForGPUMemoryPaging = threshold;
  setTargetToDevice();
}

void Viewer::setTargetToDevice() {
  if (ATarget* const color = m_swapChain) m_device->SetTargets(1, &color, nullptr);
}

unsigned long long Viewer::GetUsedSystemMemory() {
  return ObjModel::mMemoryMonitor->GetUsedSystemMemory();
}

unsigned long long Viewer::GetUsedDeviceMemory() {
  return ObjModel::mMemoryMonitor->GetUsedDeviceMemory();
}

}  // namespace krViewing
