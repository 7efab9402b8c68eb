#pragma once

#include "krString/IString.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// What the running product calls itself. The host sets it first of all, since folders, registry
// keys and environment variables are named after it. Takes no lock.
class Product : public Singleton<Product> {
 public:
  using IString = krString::IString;

  const IString& getJustName() const { return m_name; }
  void setName(const IString& value) { m_name = value; }
  const IString& getFlavour() const { return m_flavour; }
  void setFlavour(const IString& value) { m_flavour = value; }
  const IString& getWantedFlavour() const { return m_wantedFlavour; }
  void setWantedFlavour(const IString& value) { m_wantedFlavour = value; }
  const IString& getMinorVersion() const { return m_minorVersion; }
  void setMinorVersion(const IString& value) { m_minorVersion = value; }
  const IString& getInternalVersion() const { return m_internalVersion; }
  void setInternalVersion(const IString& value) { m_internalVersion = value; }
  const IString& getPlatformInfo() const { return m_platformInfo; }
  void setPlatformInfo(const IString& value) { m_platformInfo = value; }
  const IString& getFullCopyright() const { return m_fullCopyright; }
  void setFullCopyright(const IString& value) { m_fullCopyright = value; }

  // The indices are those of the resource file; -1 means none.
  const IString& getBrandingSuite() const { return m_brandingSuite; }
  void setBrandingSuite(const IString& value) { m_brandingSuite = value; }
  const IString& getBrandingResourceFile() const { return m_brandingResourceFile; }
  void setBrandingResourceFile(const IString& value) { m_brandingResourceFile = value; }
  int getBrandingIndexProductName() const { return m_brandingIndexProductName; }
  void setBrandingIndexProductName(int value) { m_brandingIndexProductName = value; }
  int getBrandingIndexProductRevision() const { return m_brandingIndexProductRevision; }
  void setBrandingIndexProductRevision(int value) { m_brandingIndexProductRevision = value; }
  int getBrandingIndexSplashImage() const { return m_brandingIndexSplashImage; }
  void setBrandingIndexSplashImage(int value) { m_brandingIndexSplashImage = value; }
  int getBrandingIndexAboutImage() const { return m_brandingIndexAboutImage; }
  void setBrandingIndexAboutImage(int value) { m_brandingIndexAboutImage = value; }
  int getBrandingIndexProductSuite() const { return m_brandingIndexProductSuite; }
  void setBrandingIndexProductSuite(int value) { m_brandingIndexProductSuite = value; }

  const IString& getModelYear() const { return m_modelYear; }
  void setModelYear(const IString& value) { m_modelYear = value; }
  bool getSkipModelYear() const { return m_skipModelYear; }
  void setSkipModelYear(bool value) { m_skipModelYear = value; }
  const IString& getModelYearRevision() const { return m_modelYearRevision; }
  void setModelYearRevision(const IString& value) { m_modelYearRevision = value; }
  void appendToModelYearRevision(const IString& text) { m_modelYearRevision += text; }

  const IString& getCompanyName() const;
  const IString& getCutId() const;  // these two tell which build this is
  const IString& getChangeSet() const;
  IString getBuildId() const { return getCutId() + u'-' + getChangeSet(); }

  // Company, name, flavour, model year and revision, as far as they are set.
  IString getFullName(bool withFlavour, bool withRevision) const;
  IString getFullNameFlavoured() const { return getFullName(true, true); }
  IString getFullNameNoFlavour() const { return getFullName(false, true); }
  IString getFullNameNoModelYearRevisionAndNoFlavour() const { return getFullName(false, false); }
  IString getSimpleName() const;      // the name and the revision, or else the model year
  IString getProductVersion() const;  // "<model year>.<minor version>"
  IString getVersionString() const;   // the line that users see

  // For trying out crash reports: 1 and 2 end in a memory fault, 3 and 4 return their kind, any
  // other aborts.
  static int forceCrash(int kind);

 private:
  friend Singleton;

  Product() = default;
  ~Product() = default;

  IString m_name = u"NoName";
  IString m_flavour;
  IString m_wantedFlavour;
  IString m_minorVersion = u"1";
  IString m_internalVersion = u"1.0.0";
  IString m_platformInfo;
  IString m_fullCopyright = u"Copyright";
  IString m_brandingSuite;
  IString m_brandingResourceFile;
  int m_brandingIndexProductName = -1;
  int m_brandingIndexProductRevision = -1;
  int m_brandingIndexSplashImage = -1;
  int m_brandingIndexAboutImage = -1;
  int m_brandingIndexProductSuite = -1;
  IString m_modelYear;
  bool m_skipModelYear = false;
  IString m_modelYearRevision;
};

}  // namespace krSupport
