// The services of QVR/Objects.h: class factory, attachments, memory, files, plug-ins, messages.
#include <dlfcn.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <set>

#include "QVR/Objects.h"
#include "krPicture/Text.h"

namespace QVR {
namespace Objects {
namespace {

std::atomic<std::int64_t> sDeviceMemory{0};
std::atomic<int> sReleaseCount{0};

struct Settings {
  IErrorHandler* errorHandler = nullptr;
  IFileHandler* fileHandler = nullptr;
  IPluginHandler* pluginHandler = nullptr;
  bool errorLog = true, errorDialog = false, warningLog = false;
};
Settings& settings() {
  static Settings sSettings;
  return sSettings;
}

void report(const char16_t* severity, const KString& message, const char16_t* file, int line) {
  IErrorHandler* handler = settings().errorHandler;
  if (!handler) return;
  KString texts[4] = {severity, u"", message, u""};
  handler->LogError(&texts[0], &texts[1], &texts[2], &texts[3], file, line);
}

// Blocks of one size from chunks that are never given back. Each block stands behind a header that
// names its pool, so QVRDelete needs no size.
class BlockPool : public IFixedBlockAllocator {
 public:
  union Header {
    BlockPool* pool;
    Header* next;  // in the free list
    std::max_align_t align;
  };
  static_assert(sizeof(Header) >= 16);

  BlockPool(std::size_t size, unsigned perChunk)
      : mStride((size + sizeof(Header) - 1) / sizeof(Header) + 1), mPerChunk(perChunk) {}

  void* Allocate() override {
    std::lock_guard lock(mMutex);
    if (!mFree) addChunk();
    Header* block = mFree;
    mFree = block->next;
    block->pool = this;
    return block + 1;
  }
  void free(Header* block) {
    std::lock_guard lock(mMutex);
    block->next = mFree;
    mFree = block;
  }

 private:
  void addChunk() {
    mChunks.push_back(std::make_unique<Header[]>(mStride * mPerChunk));
    for (unsigned i = mPerChunk; i-- > 0;) {
      Header* block = &mChunks.back()[i * mStride];
      block->next = mFree;
      mFree = block;
    }
  }

  const std::size_t mStride;  // in headers
  const unsigned mPerChunk;
  std::mutex mMutex;
  Header* mFree = nullptr;
  std::vector<std::unique_ptr<Header[]>> mChunks;
};

}  // namespace

void IDelete::Delete() { delete this; }

void AAttachable::RemoveAttachment(UString* name) {
  std::erase_if(mEntries, [&](const Entry& entry) { return entry.name == name; });
}

void AAttachable::Set(Entry entry) {
  for (Entry& old : mEntries)
    if (old.name == entry.name) {
      old = std::move(entry);
      return;
    }
  mEntries.push_back(std::move(entry));
}

// The factory's hold on a prototype: counted objects keep living as long as others hold them.
bool ClassFactory::AddObject(UString* name, IClone* prototype) {
  if (!name || !prototype) return false;
  auto* counted = dynamic_cast<ARefCounted*>(prototype);
  if (counted) {
    counted->AddRef();
    mPrototypes[name] = {prototype, [counted](IClone*) { counted->ReleaseRef(); }};
  } else if (Find(name) != prototype) {
    mPrototypes[name].reset(prototype);
  }
  return true;
}

bool ClassFactory::AddObject(IClone* prototype) {
  const auto* named = dynamic_cast<INamed*>(prototype);
  return named && AddObject(named->Name(), prototype);
}

IClone* ClassFactory::Find(UString* name) const {
  const auto found = mPrototypes.find(name);
  return found == mPrototypes.end() ? nullptr : found->second.get();
}

IClone* ClassFactory::Create(UString* name) const {
  IClone* prototype = Find(name);
  return prototype ? prototype->Clone() : nullptr;
}

void AMemoryMonitor::CountDeviceMemory(std::int64_t bytes) { sDeviceMemory += bytes; }

std::uint64_t AMemoryMonitor::GetUsedDeviceMemory() {
  return std::max<std::int64_t>(sDeviceMemory, 0);
}

std::uint64_t AMemoryMonitor::GetUsedSystemMemory() {
  std::uint64_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * std::uint64_t(sysconf(_SC_PAGESIZE));
}

std::uint64_t AMemoryMonitor::GetDeviceMemorySize() {
  struct sysinfo info;
  return sysinfo(&info) == 0 ? std::uint64_t(info.totalram) * info.mem_unit : 0;
}

KString IFileHandler::BaseFolder() {
  std::error_code error;
  const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
  return error ? KString(u"./") : KString(krPicture::toUtf16(program.parent_path().native() + "/"));
}

KString IFileHandler::ShaderBase() { return BaseFolder() + u"Shaders/"; }

bool IFileHandler::FindFile(KString& name, int) {
  std::u16string path = name.String();
  std::replace(path.begin(), path.end(), u'\\', u'/');
  if (path.starts_with(u"./")) path.erase(0, 2);
  if (path.empty()) return false;
  std::vector<std::u16string> places = {u""};
  if (path[0] != u'/')
    places.insert(places.end(), {BaseFolder().String(), (BaseFolder() + u"Textures/").String()});
  for (const auto& place : places) {
    struct ::stat status;
    if (OS::wstat((place + path).c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
    name = place + path;
    return true;
  }
  return false;
}

void* IPluginHandler::Attach(const KString& file) {
  return dlopen(krPicture::toUtf8(file.String()).c_str(), RTLD_NOW | RTLD_LOCAL);
}

void* IPluginHandler::Symbol(void* handle, const char* name) {
  return handle ? dlsym(handle, name) : nullptr;
}

ClassFactory& ObjModel::Factory() {
  static ClassFactory* const factory = new ClassFactory;  // used until the process ends
  return *factory;
}

IErrorHandler* ObjModel::ErrorHandler() { return settings().errorHandler; }
void ObjModel::ErrorHandler(IErrorHandler* handler) { settings().errorHandler = handler; }
bool ObjModel::ErrorLogEnabled() { return settings().errorLog; }
void ObjModel::ErrorLogEnabled(bool on) { settings().errorLog = on; }
bool ObjModel::ErrorDialogEnabled() { return settings().errorDialog; }
void ObjModel::ErrorDialogEnabled(bool on) { settings().errorDialog = on; }
bool ObjModel::WarningLogEnabled() { return settings().warningLog; }
void ObjModel::WarningLogEnabled(bool on) { settings().warningLog = on; }

IFileHandler* ObjModel::FileHandler() {
  return settings().fileHandler ? settings().fileHandler : Singleton<IFileHandler>::Instance();
}
void ObjModel::FileHandler(IFileHandler* handler) { settings().fileHandler = handler; }

IPluginHandler* ObjModel::PluginHandler() {
  return settings().pluginHandler ? settings().pluginHandler
                                  : Singleton<IPluginHandler>::Instance();
}
void ObjModel::PluginHandler(IPluginHandler* handler) { settings().pluginHandler = handler; }

AMemoryMonitor* ObjModel::mMemoryMonitor = Singleton<AMemoryMonitor>::Instance();
std::uint64_t ObjModel::mDeviceMemoryLimit = AMemoryMonitor().GetDeviceMemorySize();
std::uint64_t ObjModel::mThresholdForGPUMemoryPaging = 0;

int ObjModel::ReleaseCount() { return sReleaseCount; }
void countRelease() { ++sReleaseCount; }

// Pools live on, as their blocks may outlast any owner. Who asks again, as after a shutdown, gets
// the same one.
IFixedBlockAllocator* ObjModel::CreateFixedBlockAllocator(void*, std::size_t size, unsigned blocks,
                                                          unsigned) {
  static std::mutex sMutex;
  static auto& sPools = *new std::map<std::pair<std::size_t, unsigned>, BlockPool>;
  std::lock_guard lock(sMutex);
  return &sPools.try_emplace({size, blocks}, size, std::max(blocks, 1u)).first->second;
}

void* ObjModel::QVRNew(std::size_t size) {
  auto* block = static_cast<BlockPool::Header*>(std::malloc(sizeof(BlockPool::Header) + size));
  if (!block) throw std::bad_alloc();
  block->pool = nullptr;
  return block + 1;
}

void QVRDelete(void* data) {
  if (!data) return;
  BlockPool::Header* block = static_cast<BlockPool::Header*>(data) - 1;
  if (block->pool)
    block->pool->free(block);
  else
    std::free(block);
}

void reportError(const KString& message, const char16_t* file, int line) {
  if (settings().errorLog) report(u"QVR ERROR: ", message, file, line);
}

void reportWarning(const KString& message, const char16_t* file, int line) {
  if (settings().warningLog) report(u"QVR WARNING: ", message, file, line);
}

void reportErrorOnce(const KString& message) {
  static std::mutex sMutex;
  static std::set<std::u16string> sReported;
  {
    std::lock_guard lock(sMutex);
    if (!sReported.insert(message.String()).second) return;
  }
  reportError(message);
}

}  // namespace Objects

namespace OS {

int wstat(const char16_t* file, struct ::stat* status) {
  return file ? ::stat(krPicture::toUtf8(file).c_str(), status) : -1;
}

bool wctime(char16_t* buffer, std::size_t size, const std::time_t* time) {
  char text[26 + 40];  // years beyond 9999 are longer
  if (size < 26 || !ctime_r(time, text) || std::string_view(text).size() != 25) return false;
  std::copy_n(text, 26, buffer);
  return true;
}

std::string wcstombs(const char16_t* text) {
  return text ? krPicture::toUtf8(text) : std::string();
}

}  // namespace OS
}  // namespace QVR
