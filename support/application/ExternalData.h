#pragma once

#include <atomic>

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "support/application/ScriptLock.h"
#include "support/objects/Singleton.h"
#include "support/objects/Thing.h"

namespace krSupport {

// Something that the host knows and the viewer shows, such as its list of environments. The host
// marks it when it has changed, on any thread; the viewer brings it up to date before reading.
class ExternalData : public kr::Thing {
 public:
  // With `useScriptLock`, onSynchronize runs under the lock of the host's scripts.
  explicit ExternalData(bool useScriptLock) : m_scriptLock(makeScriptLock(useScriptLock)) {}

  void markUnsynchronized() { m_unsynchronized = true; }
  bool isUnsynchronized() const { return m_unsynchronized; }
  // True if it was marked and is up to date now. After a failure it stays marked.
  bool synchronize();

 protected:
  ~ExternalData() override = default;

  virtual bool onSynchronize() { return true; }

 private:
  std::atomic<bool> m_unsynchronized = false;
  const std::unique_ptr<krPython::Tunnel> m_scriptLock;
};

// External data that is a list, which onSynchronize fills.
template <class T>
class ListExternalData : public ExternalData {
 public:
  using ExternalData::ExternalData;

  int getCount() const { return m_elements.size(); }
  const T& getElement(int index) const { return m_elements[index]; }

 protected:
  kr::vector<T> m_elements;
};

// The host's sources, one for each type. It registers them before the viewer runs.
class ExternalDataAccess : public Singleton<ExternalDataAccess> {
 public:
  enum DataType : int { kEnvironments, kRecentFiles, kCamera, kStyles, kShots };
  // The fields of an item; those of a type begin at ten times its number.
  enum Parameter : int {
    kEnvironmentId = 0,
    kEnvironmentLabel,
    kEnvironmentPath,
    kEnvironmentThumbnailPath,
    kRecentFileLabel = 10,
    kRecentFilePath,
    kRecentFileThumbnailPath,
    kCameraFocalLength = 20,
    kCameraCompensation,
    kStyleId = 30,
    kStyleLabel,
    kStyleThumbnailPath,
    kShotId = 40,
    kShotLabel,
    kShotThumbnailPath
  };

  bool registerAccess(DataType type, ExternalData& source);  // false if the type has one
  bool deregisterAccess(DataType type) { return m_sources.eraseMatching(type) > 0; }
  bool isRegistered(DataType type) const { return m_sources.contains(type); }
  kr::Reference<ExternalData> getData(DataType type) const;  // or null
  bool hasUnsynchronizedData() const;

  // Unknown numbers have empty names; unknown names give kCamera.
  static const krString::IString& getTypeName(DataType type);
  static DataType getTypeFromName(const krString::IString& name);
  static const krString::IString& getParameterName(Parameter parameter);

 private:
  friend Singleton;

  ExternalDataAccess() = default;
  ~ExternalDataAccess() = default;

  kr::unordered_map<int, kr::Reference<ExternalData>> m_sources;
};

}  // namespace krSupport
