/*
 * Finds the program's folders, files and language and remembers them. Most getters look on first
 * use, in the environment, the registry or the file system, and keep the answer under
 * m_cacheMutex; an empty value means not found yet, so the next call looks again. Files are found
 * through search paths kept by SearchPathID, with the current document's folder ahead of the
 * others. The object also owns the exit callbacks until they are run or removed.
 */
#include "support/application/ApplicationSettings.h"

#include <cstdio>
#include <filesystem>
#include <memory>

#include "krOS/Environment.h"
#include "krOS/File.h"
#include "krRegistry/Registry.h"
#include "krUtil/text.h"
#include "support/application/MachineFacts.h"
#include "support/application/Product.h"
#include "support/application/ShellHelper.h"
#include "support/parameters/ParameterConstants.h"

namespace krSupport {

using krOS::doesFileExist;
using krOS::Filename;
using krString::IString;

namespace {

// Locale, Windows code and asset library code; the two codes differ only for English.
constexpr const char16_t* kLanguages[][3] = {
    {u"en-US", u"ENU", u"eng"}, {u"fr-FR", u"FRA", u"FRA"}, {u"de-DE", u"DEU", u"DEU"},
    {u"ja-JP", u"JPN", u"JPN"}, {u"zh-CN", u"CHS", u"CHS"}, {u"zh-TW", u"CHT", u"CHT"},
    {u"cs-CZ", u"CSY", u"CSY"}, {u"es-ES", u"ESP", u"ESP"}, {u"hu-HU", u"HUN", u"HUN"},
    {u"it-IT", u"ITA", u"ITA"}, {u"ko-KR", u"KOR", u"KOR"}, {u"pt-BR", u"PTB", u"PTB"},
    {u"pl-PL", u"PLK", u"PLK"}, {u"ru-RU", u"RUS", u"RUS"}};
constexpr const char16_t* kPseudoLocale = u"te-st";  // for trying out translated texts

// For a product called Demo the suffix _PYTHON_HOME gives DEMO_PYTHON_HOME.
IString productVariable(const char16_t* suffix) {
  return IString(Product::instance().getJustName()).toUpperCase() + suffix;
}

// The key's format takes the product's name and model year. Empty when there is no such text.
IString readInstallationValue(const char16_t* keyFormat, const IString& name) {
  IString key, text;
  key.format(keyFormat, Product::instance().getJustName(), Product::instance().getModelYear());
  // A krUtil::Error counts as a missing value, so callers can go on to their next source or
  // default.
  try {
    krRegistryValue value;
    krRegistry(key, true).getValue(name, value);
    value.getData(text);
  } catch (const krUtil::Error&) {
    return {};
  }
  return text;
}

// The old setting survives when the path is missing or isn't a folder, and the result is then
// false.
bool takeIfFolder(IString& setting, const IString& path) {
  krOS::FileStatus status;
  if (krOS::File::query(path, status).num() != 0 || !status.isDirectory()) return false;
  setting = path;
  return true;
}

IString productFolderIn(ShellHelper::SpecialFolder folder) {
  const IString name = Product::instance().getFullNameNoModelYearRevisionAndNoFlavour();
  return ShellHelper::GetFolderPathAndSubDir(folder, name, false);
}

}  // namespace

ApplicationSettings::ApplicationSettings() {
  // Makes the document list at once; the const lookups only search lists that exist and can't make
  // one.
  searchPath(kDocumentSearchPath);
  for (const auto& [locale, windowsCode, assetLibraryCode] : kLanguages)
    setLanguageWindowsNacrene(locale, windowsCode, assetLibraryCode);
  krOS::GetEnv(productVariable(u"_DISABLE_DZQ"), m_disableDZQ, false);
  krOS::GetEnv(productVariable(u"_DISABLE_QTP"), m_disableQTP, false);
  krOS::GetEnv(productVariable(u"_DISABLE_DRAW_CACHE"), m_disableDrawCache, true);
}

ApplicationSettings::~ApplicationSettings() {
  while (!m_exitCallbacks.isEmpty()) {  // a callback's destructor may remove callbacks
    // The callback leaves the list before the end of the loop body destroys it, so its destructor
    // can't meet itself there. Callbacks still listed here are deleted without being run.
    const std::unique_ptr<ApplicationExitCallback> callback(m_exitCallbacks.front());
    m_exitCallbacks.eraseFront();
  }
}

bool ApplicationSettings::setSupportDirectory(const IString& path) {
  return takeIfFolder(m_supportDirectory, path);
}

bool ApplicationSettings::setSampleSceneDirectory(const IString& path) {
  return takeIfFolder(m_sampleSceneDirectory, path);
}

bool ApplicationSettings::setWorkingDirectory(const IString& path) {
  return takeIfFolder(m_workingDirectory, path);
}

const IString& ApplicationSettings::getApplicationPath() const {
  const std::lock_guard lock(m_cacheMutex);
  if (m_applicationPath.isEmpty()) {
    std::error_code ignored;
    // On Linux this link leads to the running executable. With an error code the call doesn't
    // throw, and a failure leaves the path empty.
    m_applicationPath.assign(std::filesystem::read_symlink("/proc/self/exe", ignored).c_str(),
                             krString::kMultibyte);
  }
  return m_applicationPath;
}

IString ApplicationSettings::getApplicationDirectory() const {
  return Filename(getApplicationPath()).dirname().getPath();
}

const IString& ApplicationSettings::getUserPreferencesDirectory() const {
  const std::lock_guard lock(m_cacheMutex);
  if (m_userPreferencesDirectory.isEmpty()) {
    m_userPreferencesDirectory = productFolderIn(ShellHelper::kDocuments);
    // Keeps the message to one per process, even if the directory stays empty and is looked up
    // again. The lock above guards the flag too.
    static bool sPrinted = false;
    if (!std::exchange(sPrinted, true))
      std::fprintf(stderr, "User preference directory %s\n", m_userPreferencesDirectory.asUTF8());
  }
  return m_userPreferencesDirectory;
}

IString ApplicationSettings::getCommonPreferencesDirectory() const {
  return productFolderIn(ShellHelper::kCommonDocuments);
}

IString ApplicationSettings::getSceneDocumentsDirectory() const {
  return ShellHelper::GetFolderPathAndSubDir(ShellHelper::kDocuments, IString(), false);
}

IString ApplicationSettings::getAppDataDirectory() const {
  const Product& product = Product::instance();
  const IString path = ShellHelper::GetFolderPathAndSubDir(
      ShellHelper::kLocalAppData, Filename::join(product.getCompanyName(), product.getJustName()),
      false);
  // The path is returned even if the folders can't be made, unlike in
  // getErrorReportingDirectory().
  ShellHelper::CreateFolders(path);
  return path;
}

IString ApplicationSettings::getErrorReportingDirectory() const {
  const IString& preferences = getUserPreferencesDirectory();
  // Without this check the log folder would be named with no parent before it.
  if (preferences.isEmpty()) return {};
  const IString path = Filename::join(preferences, u"ExceptionLogs");
  return ShellHelper::CreateFolders(path) ? path : IString();
}

const IString& ApplicationSettings::documentationRegistryPath() const {
  const std::lock_guard lock(m_cacheMutex);
  // The second key is the registry's place for 32-bit programs and is read only if the first gave
  // nothing.
  for (const char16_t* key : {uR"(HKEY_LOCAL_MACHINE\SOFTWARE\Tremvale\Help\%S\%S)",
                              uR"(HKEY_LOCAL_MACHINE\SOFTWARE\Wow6432Node\Tremvale\Help\%S\%S)"}) {
    if (m_documentationPath.isEmpty())
      m_documentationPath = readInstallationValue(key, u"HelpInstallPath");
  }
  return m_documentationPath;
}

const IString& ApplicationSettings::getPythonHome() const {
  const std::lock_guard lock(m_cacheMutex);
  // The flag, not an empty path, ends the search: it runs once even if it finds nothing, and not
  // at all after setPythonHome().
  if (std::exchange(m_pythonHomeSet, true)) return m_pythonHome;
  krOS::GetEnv(productVariable(u"_PYTHON_HOME"), m_pythonHome);
  if (!m_pythonHome.isEmpty()) {
    std::fprintf(stderr, "***** User defined Python install: %s\n", m_pythonHome.asUTF8());
    return m_pythonHome;
  }
  // Looks beside the executable's folder: for /opt/demo/bin/app that is /opt/demo/python.
  // getApplicationPath() locks m_cacheMutex again while it is held here, which only a recursive
  // mutex allows.
  const Filename installed(Filename(getApplicationDirectory()).dirname().getPath(), u"python");
  if (doesFileExist(installed)) m_pythonHome = installed.getPath();
  return m_pythonHome;
}

void ApplicationSettings::setPythonHome(const IString& path) {
  m_pythonHome = path;
  // Also set for an empty path, which thereby switches the search off.
  m_pythonHomeSet = true;
}

IString ApplicationSettings::getVectrixUIFile() const {
  const std::lock_guard lock(m_cacheMutex);
  // Checks the remembered file each time, so one that has since been deleted is looked for again.
  if (!doesFileExist(m_vectrixUIFile))
    m_vectrixUIFile = findFileInSearchPath(kUserInterfaceSearchPath, u"TaskUI.swf");
  return m_vectrixUIFile;
}

IString ApplicationSettings::getLogFile(int kind) const {
  constexpr const char16_t* kSuffixes[] = {u"", u".cerr.log", u".cout.log", u".perr.log",
                                           u".pout.log"};
  // The log kinds index kSuffixes directly, so both must keep the same order. A number outside the
  // range gets the bare base name.
  return m_logFileBase + kSuffixes[kind >= kErrorLog && kind <= kScriptOutputLog ? kind : 0];
}

const IString& ApplicationSettings::getLanguage() const {
  const std::lock_guard lock(m_cacheMutex);
  if (m_language.isEmpty()) {
    m_language = readInstallationValue(
        uR"(HKEY_LOCAL_MACHINE\SOFTWARE\Tremvale\%S\%S\Setup\InstallLanguage)",
        u"LUMIVIST_INSTALL_LANGUAGE");
  }
  // After this the language can't be empty: what was set comes first, then what the installation
  // recorded, then English.
  if (m_language.isEmpty()) m_language = u"en-US";
  return m_language;
}

// An empty locale keeps the present language but still ends the forcing. An unknown one is stored
// all the same; false only tells that the table doesn't have it.
bool ApplicationSettings::setLanguage(const IString& locale) {
  m_languageForced = false;
  if (locale.isEmpty()) return false;
  m_language = locale;
  return m_languages.contains(locale);
}

// Accepts a locale or either code in any case, so "deu" gives de-DE and "eng" gives en-US. The
// result is empty if nothing matches.
IString ApplicationSettings::findLocale(const IString& text) const {
  if (m_languages.contains(text)) return text;
  const auto matches = [&](const IString& name) { return text.compareNoCase(name) == 0; };
  for (const auto& [locale, codes] : m_languages)
    if (matches(locale) || matches(codes.windows) || matches(codes.assetLibrary)) return locale;
  return matches(kPseudoLocale) ? kPseudoLocale : u"";
}

bool ApplicationSettings::setForcedLanguage(const IString& text) {
  const IString locale = findLocale(text);
  setLanguage(locale);
  // Goes by the locale found, not by setLanguage(), which returns false for the pseudo locale
  // because the constructor doesn't put it in the table. Text that matches nothing leaves the
  // language as it was, unforced.
  m_languageForced = !locale.isEmpty();
  return m_languageForced;
}

const IString& ApplicationSettings::getForcedLanguage() const {
  // Static because the method returns a reference, which must outlive the call.
  static const IString none;
  return m_languageForced ? getLanguage() : none;
}

ApplicationSettings::LanguageCodes ApplicationSettings::languageCodes() const {
  const auto found = m_languages.find(getLanguage());
  // Languages outside the table, such as the pseudo locale, borrow the English codes.
  return found != m_languages.end() ? found.value() : LanguageCodes{u"ENU", u"eng"};
}

void ApplicationSettings::setLanguageWindowsNacrene(const IString& locale,
                                                    const IString& windowsCode,
                                                    const IString& assetLibraryCode) {
  // A locale already in the table gets the new codes in place of its old ones.
  m_languages[locale] = {windowsCode, assetLibraryCode};
}

IString ApplicationSettings::getLanguageRoot() const {
  return Filename::join(m_supportDirectory, u"L10N");
}

IString ApplicationSettings::getLanguageDirectory() const {
  return Filename::join(getLanguageRoot(), getLanguage());
}

// Makes the list on first use. Names with folders in them are looked for like any other.
krOS::SearchPath& ApplicationSettings::searchPath(SearchPathID id) {
  krOS::SearchPath& list = m_searchPaths[id];
  if (!list.isInitialized()) {
    list.initialize();
    list.actLikeShell(false);
  }
  return list;
}

bool ApplicationSettings::addDirectoryToSearchPath(SearchPathID id, const IString& folder) {
  krOS::SearchPath& list = searchPath(id);
  return !list.hasDirectory(folder) && list.addDirectoryToPath(folder);
}

bool ApplicationSettings::prependDirectoryToSearchPath(SearchPathID id, const IString& folder) {
  krOS::SearchPath& list = searchPath(id);
  // A folder already listed isn't moved to the front; it keeps its place and the result is false.
  return !list.hasDirectory(folder) && list.insertDirectoryInPath(folder);
}

bool ApplicationSettings::removeDirectoryFromSearchPath(SearchPathID id, const IString& folder) {
  // Asks first, since searchPath() would make a list just to remove nothing from it.
  return m_searchPaths.contains(id) && searchPath(id).removeDirectoryFromPath(folder);
}

void ApplicationSettings::clearSearchPath(SearchPathID id) {
  if (m_searchPaths.contains(id)) searchPath(id).clear();
}

IString ApplicationSettings::getDirectories(SearchPathID id) const {
  const auto list = m_searchPaths.find(id);
  return list == m_searchPaths.end() ? IString() : list.value().getDirectories();
}

void ApplicationSettings::setDocumentPath(const IString& path) {
  m_documentPath = path;
  // The previous document's folder must go before the new one is added, and an empty path leaves
  // the list empty.
  clearSearchPath(kDocumentSearchPath);
  if (path.isEmpty()) return;
  const Filename document(path);
  addDirectoryToSearchPath(kDocumentSearchPath, document.dirname().getPath());
  // A relative path such as scenes/a adds "scenes" and then the current directory.
  if (document.isAbsolute()) return;
  Filename current;
  current.getCwd();
  addDirectoryToSearchPath(kDocumentSearchPath, current.getPath());
}

// Empty if the list was never made or doesn't lead to the file.
IString ApplicationSettings::findInList(SearchPathID id, const IString& name) const {
  IString path;
  const auto list = m_searchPaths.find(id);
  if (list != m_searchPaths.end()) list.value().findFile(path, name);
  return path;
}

IString ApplicationSettings::findFileInSearchPath(SearchPathID id, const IString& name) const {
  // The document's folder wins over the list asked for, but counts only while a document is set.
  const IString path = m_documentPath.isEmpty() ? IString() : findInList(kDocumentSearchPath, name);
  return path.isEmpty() ? findInList(id, name) : path;
}

IString ApplicationSettings::findRelativeTexture(const IString& name) const {
  for (const SearchPathID id : {kDocumentSearchPath, kFirstTextureSearchPath,
                                kSecondTextureSearchPath, kThirdTextureSearchPath}) {
    if (const IString path = findInList(id, name); !path.isEmpty()) return path;
  }
  // As a last resort tries the application's own folder, then hands the name back unchanged, so
  // the result alone doesn't tell whether a file exists.
  const IString shipped = Filename::join(getApplicationDirectory(), name);
  return doesFileExist(shipped) ? shipped : name;
}

// Takes a list of alternatives, in which the last existing absolute name wins and the first
// relative one ends the search. For /a.png, /b.png, c.png the result is /b.png if it exists, else
// /a.png, and c.png is resolved only if both are missing. Without a relative name the result may
// be empty.
IString ApplicationSettings::qualifyTextureFilename(const IString& names) const {
  IString found;
  const char16_t separator = ParameterConstants::getFilenameSeparator()[0];
  for (const IString& name : krUtil::split(names, separator, true, false)) {
    if (!Filename(name).isAbsolute()) return found.isEmpty() ? findRelativeTexture(name) : found;
    if (doesFileExist(name)) found = name;
  }
  return found;
}

int ApplicationSettings::getResolutionWidth() const { return machine::screenSize().width; }
int ApplicationSettings::getResolutionHeight() const { return machine::screenSize().height; }

bool ApplicationSettings::addExitCallback(ApplicationExitCallback* callback) {
  // A callback listed twice would be deleted twice. On false the caller keeps the ownership, on
  // true it passes to the settings.
  if (!callback || m_exitCallbacks.find(callback) != m_exitCallbacks.end()) return false;
  m_exitCallbacks.append(callback);
  return true;
}

bool ApplicationSettings::removeExitCallback(ApplicationExitCallback* callback) {
  // Doesn't delete the callback, which belongs to the caller again. During runExitCallbacks() the
  // ones being run are no longer listed and can't be removed.
  return m_exitCallbacks.eraseMatching(callback) > 0;
}

bool ApplicationSettings::runExitCallbacks() {
  const auto callbacks = std::exchange(m_exitCallbacks, {});  // what they add is for the next run
  for (ApplicationExitCallback* callback : callbacks) {
    callback->run();
    // Each callback is deleted right after its run, before the next one starts, so later ones must
    // not refer to it.
    delete callback;
  }
  return !callbacks.isEmpty();
}

}  // namespace krSupport
