#pragma once

#include <sys/stat.h>

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "QVR/Counting.h"
#include "QVR/Math.h"

namespace QVR {
namespace Objects {

// An interned text: equal texts are one object, which lives as long as the process.
template <class Char>
class BasicUString {
 public:
  const Char* String() const { return mText.c_str(); }
  int Length() const { return int(mText.size()); }

 private:
  template <class C>
  friend class InternTable;
  explicit BasicUString(std::basic_string<Char> text) : mText(std::move(text)) {}
  const std::basic_string<Char> mText;
};
using UString = BasicUString<char16_t>;
using UStringA = BasicUString<char>;

// Any thread, also in static initialisers. Null gives null.
UString* Intern(const char16_t* text);
UString* Intern(const char* text);  // ASCII or UTF-8
UStringA* InternA(const char* text);

class KString {
 public:
  KString() = default;
  KString(const char16_t* text) : mText(text ? text : u"") {}
  KString(const UString* text) : mText(text ? text->String() : u"") {}
  KString(std::u16string text) : mText(std::move(text)) {}

  const char16_t* String() const { return mText.c_str(); }
  int Length() const { return int(mText.size()); }
  bool IsOK() const { return true; }
  bool IsEmpty() const { return mText.empty(); }
  bool IsEnglishString() const;  // all characters below 128
  bool operator==(const KString& other) const { return mText == other.mText; }
  bool operator==(const char16_t* text) const { return mText == text; }
  KString operator+(const KString& other) const { return mText + other.mText; }

 private:
  std::u16string mText;
};

class UniqueStringTable {
 public:
  // The base, "_" and a running number: a text that nobody interned before.
  static UString* CreateUniqueName(const char16_t* base);
};

class IBaseInterface {
 public:
  virtual ~IBaseInterface() = default;
  // The object as the class of that interned name, or null. Cast the answer to exactly that class.
  virtual void* GetInterface(UString*) { return nullptr; }
  virtual UString* ClassName() { return nullptr; }
};

// What every class does that callers ask for: a static InterfaceID, GetInterface and ClassName.
#define QVR_INTERFACE(Class, Base, text)                                       \
  static ::QVR::Objects::UString* InterfaceID() {                              \
    static ::QVR::Objects::UString* const id = ::QVR::Objects::Intern(text);   \
    return id;                                                                 \
  }                                                                            \
  void* GetInterface(::QVR::Objects::UString* id) override {                   \
    return id == InterfaceID() ? static_cast<void*>(static_cast<Class*>(this)) \
                               : Base::GetInterface(id);                       \
  }                                                                            \
  ::QVR::Objects::UString* ClassName() override { return InterfaceID(); }

class IClone {
 public:
  virtual ~IClone() = default;
  virtual IClone* Clone() = 0;
};

class IDelete {
 public:
  virtual ~IDelete() = default;
  virtual void Delete();
};

class INamed {
 public:
  virtual ~INamed() = default;
  virtual UString* Name() const = 0;
};

// Named pointers that callers hang on an object. A new entry replaces the old one of its name.
class AAttachable {
 public:
  void AddVoidAttachment(UString* name, void* data) { Set({name, data, nullptr}); }
  template <class T>
  void AddRefCountedAttachment(UString* name, T* object) {
    Set({name, object, object});
  }
  void* GetAttachmentVoidData(UString* name) const {
    for (const Entry& entry : mEntries)
      if (entry.name == name) return entry.data;
    return nullptr;
  }
  void RemoveAttachment(UString* name);
  void ClearAttachments() { mEntries.clear(); }

 private:
  struct Entry {
    UString* name;
    void* data;
    AutoPtr<ARefCounted> counted;
  };
  void Set(Entry entry);
  std::vector<Entry> mEntries;
};

template <class T>
class Singleton {
 public:
  static T* Instance() { return &kr::theOnly<T>(); }
};

namespace Threads {
class Mutex {
 public:
  void Lock() { mMutex.lock(); }
  void Unlock() { mMutex.unlock(); }

 private:
  std::recursive_mutex mMutex;
};
}  // namespace Threads

template <class T>
class _ArrayList {
 public:
  int Count() const { return int(mItems.size()); }
  T& operator[](int i) { return mItems[i]; }
  const T& operator[](int i) const { return mItems[i]; }
  void Add(const T& item) { mItems.push_back(item); }
  void Insert(int i, const T& item) { mItems.insert(mItems.begin() + i, item); }
  void RemoveAt(int i) { mItems.erase(mItems.begin() + i); }
  void Clear() { mItems.clear(); }
  auto begin() { return mItems.begin(); }
  auto end() { return mItems.end(); }
  auto begin() const { return mItems.begin(); }
  auto end() const { return mItems.end(); }

 private:
  std::vector<T> mItems;
};
using StringList = _ArrayList<UString*>;

enum EFormat : int {
  kFormatNone = 0,
  kFormatRGBA8 = 46,
  kFormatBGRA8 = 52,
  kFormatBGRX8 = 53,
  kFormatRGBX8 = 54,
  kFormatRGBA32F = 66,
  kFormatRGBA16F = 67,
  kFormatRG16F = 68,
  kFormatR32F = 69,
  kFormatDepthStencil = 70,
  kFormatRG32F = 71,
};

enum EPrimitiveType : int {
  kNoPrimitives = 0,
  kLineList = 2,
  kTriangleList = 4,
  kTriangleStrip = 5
};

enum EVertexFormat : unsigned {
  kVertexPosition = 1,
  kVertexNormal = 8,
  kVertexFourFloats = 0x400,
  kVertexColor = 0x800,
  kVertexCoordinates = 0x10000,
  kVertexCoordinates2 = 0x20000,
};

enum ESceneFilter : int {
  kStoredOrder = 0,
  kDrawingOrder = 1,
  kUnsorted = 3,
  kDrawnOnly = 4,  // in drawing order, without the nodes that merged ones stand for
};

class ISpatialNode;

// Walks nodes; made by a world or a node, given back by Delete.
class IWorldIterator : public IDelete {
 public:
  virtual void MoveFirst(vec3<float> position) = 0;
  virtual ISpatialNode* MoveNext() = 0;  // null at the end
};

class ISpatialNode : public IBaseInterface {
 public:
  virtual SBox3 WorldBox() = 0;
  virtual IWorldIterator* GetIterator(ESceneFilter) { return nullptr; }
  virtual IWorldIterator* GetIterator() { return GetIterator(kStoredOrder); }
  virtual bool HasChildren() { return false; }
  virtual bool IsCell() { return false; }
  // False: ask the node to realise itself before using what it holds.
  virtual bool IsOriginal() { return false; }
};

class IWorld : public ARefCounted, public IBaseInterface {
 public:
  virtual bool Add(ISpatialNode*) = 0;
  virtual bool Remove(ISpatialNode*) = 0;
  virtual int Count() = 0;
  virtual IWorldIterator* GetIterator(ESceneFilter = kStoredOrder) = 0;
  virtual SBox3 WorldBox(double time) = 0;
  virtual void Clear() = 0;
  virtual bool IsConsolidated() { return false; }
  virtual void NodeAboutToChange(ISpatialNode*, unsigned) {}
  virtual void NodeChanged(ISpatialNode*, unsigned) {}
};

// Makes objects by name from registered prototypes, which it owns. A second registration of a
// name replaces the first.
class ClassFactory {
 public:
  bool AddObject(UString* name, IClone* prototype);
  bool AddObject(IClone* prototype);  // a fragment, under its own name
  void ReplaceObject(UString* name, IClone* prototype) { AddObject(name, prototype); }
  IClone* Create(UString* name) const;  // a clone, or null
  IClone* Find(UString* name) const;    // the prototype, or null
  bool Contains(UString* name) const { return Find(name); }
  template <class T>
  T* CreateAs(UString* name) const;  // null also when the prototype is of another class

 private:
  std::map<UString*, std::shared_ptr<IClone>> mPrototypes;
};

class IErrorHandler {
 public:
  virtual ~IErrorHandler() = default;
  // The severity is "QVR ERROR: " or "QVR WARNING: ". May throw.
  virtual void LogError(KString* severity, KString*, KString* message, KString*,
                        const char16_t* file, int line) = 0;
};

class AMemoryMonitor {
 public:
  virtual ~AMemoryMonitor() = default;
  virtual std::uint64_t GetUsedDeviceMemory();  // the layer's textures, targets and buffers
  virtual std::uint64_t GetUsedSystemMemory();  // the process's resident memory
  virtual std::uint64_t GetDeviceMemorySize();  // the machine's memory

  static void CountDeviceMemory(std::int64_t bytes);
};

class IFileHandler {
 public:
  virtual ~IFileHandler() = default;
  virtual KString BaseFolder();  // ends in "/"
  virtual KString ShaderBase();
  const KString& ShaderFolder() const { return mShaderFolder; }
  void ShaderFolder(const KString& folder) { mShaderFolder = folder; }
  // Looks for the file as named, then below the base folder and its "Textures". True: `name` is
  // now the path of an existing file. The mode has no effect.
  virtual bool FindFile(KString& name, int mode);

 private:
  KString mShaderFolder;
};

class IPluginHandler {
 public:
  virtual ~IPluginHandler() = default;
  virtual void* Attach(const KString& file);  // null when it can't be loaded
  virtual void* Symbol(void* handle, const char* name);
};

// Blocks of one size. QVRDelete gives them back.
class IFixedBlockAllocator {
 public:
  virtual ~IFixedBlockAllocator() = default;
  virtual void* Allocate() = 0;
};
void QVRDelete(void* block);

class ObjModel {
 public:
  static ClassFactory& Factory();
  static IErrorHandler* ErrorHandler();
  static void ErrorHandler(IErrorHandler* handler);
  static bool ErrorLogEnabled();
  static void ErrorLogEnabled(bool on);
  static bool ErrorDialogEnabled();
  static void ErrorDialogEnabled(bool on);
  static bool WarningLogEnabled();
  static void WarningLogEnabled(bool on);
  static IFileHandler* FileHandler();
  static void FileHandler(IFileHandler* handler);  // null: the built-in one
  static IPluginHandler* PluginHandler();
  static void PluginHandler(IPluginHandler* handler);

  static AMemoryMonitor* mMemoryMonitor;
  static std::uint64_t mDeviceMemoryLimit;
  static std::uint64_t mThresholdForGPUMemoryPaging;

  // Counts the shutdowns; allocators from before the last one are not used again.
  static int ReleaseCount();
  static IFixedBlockAllocator* CreateFixedBlockAllocator(void* heap, std::size_t size,
                                                         unsigned blocks, unsigned);
  static void* QVRNew(std::size_t size);
};

// Hand a message to the installed handler, if logging of its kind is on.
void reportError(const KString& message, const char16_t* file = u"", int line = 0);
void reportWarning(const KString& message, const char16_t* file = u"", int line = 0);
// The same, but a text that was reported before is dropped.
void reportErrorOnce(const KString& message);

class Toolkit {
 public:
  static const char* GetVersion();
  // Registers agents, fragments and effects by name; counted, like Shutdown.
  static void Initialize();
  // Frees devices and caches. The class factory keeps its entries.
  static void Shutdown();
};

template <class T>
T* ClassFactory::CreateAs(UString* name) const {
  IClone* clone = Create(name);
  if (T* object = dynamic_cast<T*>(clone)) return object;
  delete clone;
  return nullptr;
}

}  // namespace Objects

namespace OS {
// 0 when the file exists, as stat.
int wstat(const char16_t* file, struct ::stat* status);
// The time as 24 characters and a line end; false when the buffer has fewer than 26 places.
bool wctime(char16_t* buffer, std::size_t size, const std::time_t* time);
std::string wcstombs(const char16_t* text);  // UTF-8; null gives an empty text
}  // namespace OS
}  // namespace QVR
