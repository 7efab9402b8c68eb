// AVirtualDevice of QVR/Devices.h, and how much memory the machine and the device have.
#include <sys/sysinfo.h>

#include <filesystem>

#include "krPicture/Text.h"
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {
namespace {

std::vector<AutoPtr<AVirtualDevice>>& devices() {
  static auto* const all = new std::vector<AutoPtr<AVirtualDevice>>;
  return *all;
}

std::atomic<int> sFrameStamp{0};

}  // namespace

AVirtualDevice::AVirtualDevice(const ACreationParameters& parameters)
    : mParameters(parameters), mData(std::make_unique<DeviceData>(*this)), mCaches(*this) {
  if (!mData->IsOpen()) mData.reset();
}

AVirtualDevice::~AVirtualDevice() { Close(); }

void AVirtualDevice::Close() {
  if (!mData) return;
  mData->Use();
  mCaches.Effects()->Clear();
  mCaches.Textures()->Clear();
  mCaches.Targets()->Clear();
  mData.reset();
}

void AVirtualDevice::BeginFrame() {
  if (!mData) return;
  ++mData->mSchemeStamp;
  if (mData->mFrameDepth++ > 0) return;
  mData->Use();
  ++mData->mFrames;
  mData->NewPass();
  mData->EmptyTrash();
  mData->mStream.NextFrame();
  Sys::NextFrameStamp();
}

void AVirtualDevice::EndFrame() {
  if (!mData || mData->mFrameDepth == 0 || --mData->mFrameDepth > 0) return;
  mData->Use();
  glFlush();
}

void AVirtualDevice::ReleaseThread() {
  if (mData) mData->ReleaseThread();
}

int AVirtualDevice::UpdateStamp() const { return mData ? mData->mFrames : 0; }
int AVirtualDevice::StateGeneration() const { return mData ? mData->mGeneration : 0; }

void AVirtualDevice::SetTargets(int n, ATarget* const* colors, ATarget* depth) {
  if (mData) mData->mTargets.Set(n, colors, depth);
}
ATarget* AVirtualDevice::Target(int i) const { return mData ? mData->mTargets.Color(i) : nullptr; }
ATarget* AVirtualDevice::DepthTarget() const { return mData ? mData->mTargets.Depth() : nullptr; }

// Clears within the viewport, whatever the states are.
void AVirtualDevice::Clear(int flags, const vec4<float>& color, float depth, int stencil) {
  if (!mData) return;
  mData->BindTargets();
  mData->mTargets.MarkDrawn();
  if (ATarget* const depths = flags & kClearDepth ? DepthTarget() : nullptr)
    depths->HoldsMarkers(false);
  DrawState& state = mData->mState;
  RasterizerValues rasterizer = state.rasterizer->Values();
  rasterizer.scissorEnable = true;
  RenderStateCache& states = *mCaches.RenderStates();
  const DrawState before =
      std::exchange(state, {states.Acquire(rasterizer), states.Acquire(DepthStencilValues{}),
                            states.Acquire(BlendValues{}), state.viewport, state.viewport});
  mData->ApplyStates();
  // All at once: a driver may fill each part of a target by a draw of its own.
  glClearColor(color.x, color.y, color.z, color.w);
  glClearDepthf(depth);
  glClearStencil(stencil);
  glClear((flags & kClearColor ? GL_COLOR_BUFFER_BIT : 0) |
          (flags & kClearDepth ? GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT : 0));
  state = before;
}

void AVirtualDevice::Viewport(const vec4<float>& area) {
  if (mData) mData->mState.viewport = area;
}
vec4<float> AVirtualDevice::Viewport() const {
  return mData ? mData->mState.viewport : vec4<float>{0, 0, 1, 1};
}
void AVirtualDevice::ScissorRect(const vec4<float>& area) {
  if (mData) mData->mState.scissor = area;
}
vec4<float> AVirtualDevice::ScissorRect() const {
  return mData ? mData->mState.scissor : vec4<float>{0, 0, 1, 1};
}

#define QVR_DEVICE_STATE(Class, Name, member)                                                  \
  Class* AVirtualDevice::Name() const { return mData ? mData->mState.member.Get() : nullptr; } \
  void AVirtualDevice::Name(Class* state) {                                                    \
    if (mData && state) mData->mState.member = state;                                          \
  }                                                                                            \
  void AVirtualDevice::Push##Name() {                                                          \
    if (mData) mData->m##Name##s.Push(mData->mState.member);                                   \
  }                                                                                            \
  void AVirtualDevice::Pop##Name(int) {                                                        \
    if (mData) mData->m##Name##s.Pop(mData->mState.member);                                    \
  }
QVR_DEVICE_STATE(ARasterizerState, RasterizerState, rasterizer)
QVR_DEVICE_STATE(ADepthStencilState, DepthStencilState, depthStencil)
QVR_DEVICE_STATE(ABlendState, BlendState, blend)
#undef QVR_DEVICE_STATE

void AVirtualDevice::OpenStates() {}
void AVirtualDevice::CloseStates() {}
void AVirtualDevice::BeginDraw() {
  if (mData) mData->Use();
}
void AVirtualDevice::EndDraw() {}

bool AVirtualDevice::IsLinearizable(EFormat format) const {
  return format == kFormatRGBA8 || format == kFormatBGRA8 || format == kFormatBGRX8 ||
         format == kFormatRGBX8;
}

// There is no screen to wait for.
bool AVirtualDevice::SynchronizedSwap(bool) { return true; }

void AVirtualDevice::CopyTexture(ASimpleTexture* from, int fromLevel, ASimpleTexture* to,
                                 int toLevel) {
  if (!from || !to || from->Format() != to->Format()) return;
  ISurface *source = from->Surface(fromLevel), *target = to->Surface(toLevel);
  if (!source || !target) return;
  const auto rows = [](const ASimpleTexture& texture, int level) {
    return std::max(texture.Height() >> level, 1);
  };
  int sourcePitch, targetPitch;
  const auto* read = static_cast<const unsigned char*>(source->Lock(kLockRead, &sourcePitch));
  auto* write = static_cast<unsigned char*>(target->Lock(kLockWrite, &targetPitch));
  for (int y = std::min(rows(*from, fromLevel), rows(*to, toLevel)); y-- > 0;)
    std::copy_n(read + std::size_t(y) * sourcePitch, std::min(sourcePitch, targetPitch),
                write + std::size_t(y) * targetPitch);
  source->Unlock();
  target->Unlock();
}

bool AVirtualDevice::CompileEffect(const char* text, int length, int, int) {
  if (!mData || !text || length <= 0) return false;
  const GLuint shader = mData->Compile(GL_FRAGMENT_SHADER, std::string(text, length));
  if (shader) glDeleteShader(shader);
  return shader;
}

AVirtualDevice* Sys::CreateVirtualDevice(const ACreationParameters& parameters) {
  static UString* const known = Intern(u"VirtualDeviceGL");
  if (parameters.mDeviceName != known) return nullptr;
  AutoPtr<AVirtualDevice> device(new AVirtualDevice(parameters));
  if (!device->IsOpen()) return nullptr;
  devices().push_back(device);
  return device;
}

void Sys::RemoveVirtualDevice(AVirtualDevice* device) {
  if (!device) return;
  if (mDrawManager && mDrawManager->VirtualDevice() == device) mDrawManager->VirtualDevice(nullptr);
  device->Close();
  std::erase_if(devices(), [&](const auto& other) { return other.Get() == device; });
}

void removeAllDevices() {
  while (!devices().empty()) Sys::RemoveVirtualDevice(devices().back());
}

int Sys::FrameStamp() { return sFrameStamp; }
int Sys::NextFrameStamp() { return ++sFrameStamp; }

std::map<UString*, SystemShaderParameter>& Sys::ShaderParameters() {
  static auto* const parameters = new std::map<UString*, SystemShaderParameter>;
  return *parameters;
}

namespace {
IImageHandler* sImageHandler = nullptr;
KString& temporaryFolder() {
  std::error_code error;
  static KString sFolder(krPicture::toUtf16(std::filesystem::temp_directory_path(error).native()));
  return sFolder;
}
}  // namespace

IImageHandler* Sys::ImageHandler() {
  return sImageHandler ? sImageHandler : Singleton<XvimImageHandler>::Instance();
}
void Sys::ImageHandler(IImageHandler* handler) { sImageHandler = handler; }
const KString& Sys::ApplicationTempDirectory() { return temporaryFolder(); }
void Sys::ApplicationTempDirectory(const KString& folder) { temporaryFolder() = folder; }

DrawManager* Sys::mDrawManager = Singleton<DrawManager>::Instance();
Win32MemoryQuery* Sys::mMemoryQueryHandler = Singleton<Win32MemoryQuery>::Instance();

std::uint64_t Win32MemoryQuery::TotalMemory() const {
  struct sysinfo info;
  return sysinfo(&info) == 0 ? std::uint64_t(info.totalram) * info.mem_unit : 0;
}
std::uint64_t Win32MemoryQuery::AvailableMemory() const {
  struct sysinfo info;
  return sysinfo(&info) == 0 ? std::uint64_t(info.freeram + info.bufferram) * info.mem_unit : 0;
}

}  // namespace QVR::Devices
