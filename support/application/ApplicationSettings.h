#pragma once

#include <mutex>

#include "kr/list.h"
#include "kr/map.h"
#include "krOS/SearchPath.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// The lists of folders in which files are looked for. A host may use other numbers too.
enum SearchPathID : int {
  kDocumentSearchPath = 2,  // looked at before any other; setDocumentPath fills it
  kUserInterfaceSearchPath = 7,
  kFirstTextureSearchPath = 9,
  kSecondTextureSearchPath = 8,
  kThirdTextureSearchPath = 12,
  kResourceSearchPath = 13,  // files in the user's language
};

class ApplicationExitCallback {
 public:
  virtual ~ApplicationExitCallback() = default;
  virtual void run() = 0;
};

// Where the application lives and works, and in which language. The host fills it, after the
// Product, before other threads read it; from then on any number of them may. A folder that is
// unknown is empty text.
class ApplicationSettings : public Singleton<ApplicationSettings> {
 public:
  using IString = krString::IString;

  enum LogKind { kLogBase, kErrorLog, kOutputLog, kScriptErrorLog, kScriptOutputLog };

  // Only existing folders are taken.
  const IString& getSupportDirectory() const { return m_supportDirectory; }
  bool setSupportDirectory(const IString& path);
  const IString& getSampleSceneDirectory() const { return m_sampleSceneDirectory; }
  bool setSampleSceneDirectory(const IString& path);
  const IString& getWorkingDirectory() const { return m_workingDirectory; }
  bool setWorkingDirectory(const IString& path);

  const IString& getCompanionDirectory() const { return m_companionDirectory; }
  void setCompanionDirectory(const IString& value) { m_companionDirectory = value; }
  const IString& getLastOpenPath() const { return m_lastOpenPath; }
  void setLastOpenPath(const IString& value) { m_lastOpenPath = value; }
  const IString& getTempDirectory() const { return m_tempDirectory; }
  void setTempDirectory(const IString& value) { m_tempDirectory = value; }
  const IString& getProductTemporaryDirectory() const { return m_productTemporaryDirectory; }
  void setProductTemporaryDirectory(const IString& value) { m_productTemporaryDirectory = value; }
  const IString& getUnzipTemporaryDirectory() const { return m_unzipTemporaryDirectory; }
  void setUnzipTemporaryDirectory(const IString& value) { m_unzipTemporaryDirectory = value; }

  // The library of material assets.
  const IString& getNacreneAssetsLibraryDirectory() const {
    return m_nacreneAssetsLibraryDirectory;
  }
  void setNacreneAssetsLibraryDirectory(const IString& value) {
    m_nacreneAssetsLibraryDirectory = value;
  }
  const IString& getNacreneAssetsLibraryFilename() const { return m_nacreneAssetsLibraryFilename; }
  void setNacreneAssetsLibraryFilename(const IString& value) {
    m_nacreneAssetsLibraryFilename = value;
  }
  const IString& getNacreneAssetsLibraryDefinition() const {
    return m_nacreneAssetsLibraryDefinition;
  }
  void setNacreneAssetsLibraryDefinition(const IString& value) {
    m_nacreneAssetsLibraryDefinition = value;
  }
  const IString& getNacreneAssetsLibraryTexture() const { return m_nacreneAssetsLibraryTexture; }
  void setNacreneAssetsLibraryTexture(const IString& value) {
    m_nacreneAssetsLibraryTexture = value;
  }
  const IString& getNacreneAssetsLibraryId() const { return m_nacreneAssetsLibraryId; }
  void setNacreneAssetsLibraryId(const IString& value) { m_nacreneAssetsLibraryId = value; }

  // Crash reports, usage reports and the draw cache. The variables <NAME>_DISABLE_DZQ, _QTP and
  // _DRAW_CACHE, with the product's name in capitals, say how they begin; the cache is off without.
  bool isDZQDisabled() const { return m_disableDZQ; }
  void setDisableDZQ(bool value) { m_disableDZQ = value; }
  bool isQTPDisabled() const { return m_disableQTP; }
  void setDisableQTP(bool value) { m_disableQTP = value; }
  bool isDrawCacheDisabled() const { return m_disableDrawCache; }
  void setDisableDrawCache(bool value) { m_disableDrawCache = value; }

  bool getReleaseAllMemory() const { return m_releaseAllMemory; }
  void setReleaseAllMemory(bool value) { m_releaseAllMemory = value; }
  bool useObjectBasedModels() const { return m_useObjectBasedModels; }
  void setUseObjectBasedModels(bool value) { m_useObjectBasedModels = value; }

  const IString& getApplicationPath() const;  // of the running program
  IString getApplicationDirectory() const;
  const IString& getUserPreferencesDirectory() const;  // unless set: among the user's documents
  void setUserPreferencesDirectory(const IString& path) { m_userPreferencesDirectory = path; }
  IString getCommonPreferencesDirectory() const;
  IString getSceneDocumentsDirectory() const;
  IString getAppDataDirectory() const;  // these two make their folder
  IString getErrorReportingDirectory() const;
  const IString& documentationRegistryPath() const;  // of the installed help

  // Unless set: <NAME>_PYTHON_HOME, or "python" beside the application's folder.
  const IString& getPythonHome() const;
  void setPythonHome(const IString& path);

  IString getVectrixUIFile() const;  // the one that was set, if it exists, else it is searched for
  void setVectrixUIFile(const IString& path) { m_vectrixUIFile = path; }
  IString ffmpeg() const { return {}; }  // no movie encoder comes with the application

  void setLogFileBase(const IString& base) { m_logFileBase = base; }
  IString getLogFile(int kind) const;  // the base with the suffix of a LogKind
  bool getIsLogFileSet() const { return !m_logFileBase.isEmpty(); }

  // A locale such as "de-DE". Unless set: that of the installation, or "en-US".
  const IString& getLanguage() const;
  bool setLanguage(const IString& locale);  // takes any, and tells whether it is a known one
  // Takes a known locale or one of its two codes, in any case, or the pseudo-locale "te-st".
  bool setForcedLanguage(const IString& text);
  const IString& getForcedLanguage() const;  // empty unless the language was forced
  // The three-letter codes that installers and the library of material assets use.
  IString getLanguageWindows() const { return languageCodes().windows; }
  IString getLanguageNacrene() const { return languageCodes().assetLibrary; }
  void setLanguageWindowsNacrene(const IString& locale, const IString& windowsCode,
                                 const IString& assetLibraryCode);
  IString getLanguageRoot() const;
  IString getLanguageDirectory() const;

  // These tell whether the list changed; it holds existing folders, each once.
  bool addDirectoryToSearchPath(SearchPathID id, const IString& folder);
  bool prependDirectoryToSearchPath(SearchPathID id, const IString& folder);
  bool removeDirectoryFromSearchPath(SearchPathID id, const IString& folder);
  void clearSearchPath(SearchPathID id);
  IString getDirectories(SearchPathID id) const;  // joined by ";"
  const IString& getDocumentPath() const { return m_documentPath; }
  void setDocumentPath(const IString& path);
  IString findFileInSearchPath(SearchPathID id, const IString& name) const;  // or empty
  // The file for a texture value, which may name several with "|" between them. A relative name
  // that is found nowhere comes back as it is, an absolute one as empty text.
  IString qualifyTextureFilename(const IString& names) const;

  // Of the first screen, in pixels; 0 without one.
  int getResolutionWidth() const;
  int getResolutionHeight() const;

  bool getInitializationStarted() const { return m_initializationStarted; }
  void setInitializationStarted() { m_initializationStarted = true; }
  bool getInitializationComplete() const { return m_initializationComplete; }
  void setInitializationComplete(unsigned long) { m_initializationComplete = true; }
  void setOkayToCloseSplashWindow() { m_initializationComplete = true; }

  // A work-around that hosts still ask for and that is off for good.
  bool getBug268359workAround() const { return false; }
  void setBug268359workAround(bool) {}

  // The settings own a callback from adding until it is removed, and delete it after it has run.
  bool addExitCallback(ApplicationExitCallback* callback);
  bool removeExitCallback(ApplicationExitCallback* callback);
  bool runExitCallbacks();  // the oldest first; false if there were none

  // Ends usage reporting. Unless the host is to release all memory, it then runs the exit
  // callbacks, deletes the product's and the unzip temporary folder and ends the process with
  // status 0.
  void exit();

 private:
  friend Singleton;

  struct LanguageCodes {
    IString windows, assetLibrary;
  };

  ApplicationSettings();
  ~ApplicationSettings();

  LanguageCodes languageCodes() const;
  IString findLocale(const IString& text) const;
  krOS::SearchPath& searchPath(SearchPathID id);
  IString findInList(SearchPathID id, const IString& name) const;
  IString findRelativeTexture(const IString& name) const;

  kr::map<SearchPathID, krOS::SearchPath> m_searchPaths;
  kr::map<IString, LanguageCodes> m_languages;
  kr::list<ApplicationExitCallback*> m_exitCallbacks;

  IString m_supportDirectory;
  IString m_sampleSceneDirectory;
  IString m_workingDirectory;
  IString m_documentPath;
  IString m_logFileBase;
  IString m_companionDirectory;
  IString m_lastOpenPath;
  IString m_tempDirectory;
  IString m_productTemporaryDirectory;
  IString m_unzipTemporaryDirectory;
  IString m_nacreneAssetsLibraryDirectory;
  IString m_nacreneAssetsLibraryFilename;
  IString m_nacreneAssetsLibraryDefinition;
  IString m_nacreneAssetsLibraryTexture;
  IString m_nacreneAssetsLibraryId;
  bool m_disableDZQ = false;
  bool m_disableQTP = false;
  bool m_disableDrawCache = true;
  bool m_releaseAllMemory = true;
  bool m_useObjectBasedModels = true;
  bool m_languageForced = false;
  bool m_initializationStarted = false;
  bool m_initializationComplete = false;

  // Worked out by their first reader.
  mutable std::recursive_mutex m_cacheMutex;
  mutable IString m_applicationPath;
  mutable IString m_userPreferencesDirectory;
  mutable IString m_documentationPath;
  mutable IString m_language;
  mutable IString m_vectrixUIFile;
  mutable IString m_pythonHome;
  mutable bool m_pythonHomeSet = false;
};

}  // namespace krSupport
