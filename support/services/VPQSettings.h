#pragma once

#include "krString/IString.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// Where crash and usage reporting find their installed files. The host sets it up after the Product
// and before either can use it. Takes no lock.
class VPQSettings : public Singleton<VPQSettings> {
 public:
  using IString = krString::IString;

  enum ProductMode : int { kRelease, kBeta, kPreview };

  VPQSettings(const VPQSettings& other) : Singleton(), m_values(other.m_values) {}
  VPQSettings& operator=(const VPQSettings& other);
  ~VPQSettings() = default;

  ProductMode getProductMode() const { return m_values.productMode; }
  void setProductMode(ProductMode mode) { m_values.productMode = mode; }

  // The application's key below HKEY_CURRENT_USER.
  const IString& getRegAppRoot() const { return m_values.registryRoot; }
  void setRegAppRoot(const IString& key) { m_values.registryRoot = key; }

  // The folder that the next four lie under, at first the application's. It must exist.
  void setVpqRootDir(const IString& root);
  const IString& getDZQResDirPath() const { return m_values.senderResources; }
  const IString& getDZQOptionFilePath() const { return m_values.senderOptions; }
  const IString& getQTPMapFilePath() const { return m_values.usageMap; }
  const IString& getVPQConfigFilePath() const { return m_values.configuration; }

  // The crash report, in the error-reporting directory as that is at the first call of either.
  void setMiniDumpFileName(const IString& name);
  const IString& getMiniDumpFullPath();

 private:
  friend Singleton;

  struct Values {
    ProductMode productMode = kRelease;
    IString miniDump, senderResources, senderOptions, usageMap, configuration, registryRoot;
  };

  VPQSettings();

  Values m_values;
};

}  // namespace krSupport
