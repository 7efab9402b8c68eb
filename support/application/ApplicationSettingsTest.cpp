/*
 * Checks how the product's names are put together and how the settings find folders, languages and
 * textures, using files and registry values made in a test account. The fixture names the product
 * first, since variables, registry keys and folders contain that name. Most tests prepare files,
 * variables or keys and then compare what the shared settings return, so later steps in a test
 * often depend on what earlier ones left there.
 */
#include <gtest/gtest.h>

#include "krRegistry/Registry.h"
#include "support/application/ShellHelper.h"
#include "support/application/TestAccount.h"

namespace krSupport {
namespace {

using krString::IString;

class Settings : public testing::Test, protected TestAccount {
 protected:
  Settings() {
    Product::instance().setName(u"Show");
    Product::instance().setModelYear(u"2027");
  }
  static ApplicationSettings& settings() { return ApplicationSettings::instance(); }

  // Makes the parent folders first, so a nested name such as "first/maps/a.png" works on an empty
  // home. The full path comes back for use in expectations.
  IString makeFile(const IString& name, const std::string& text = {}) {
    ShellHelper::CreateFolders(krOS::Filename(home.path(name)).dirname().getPath());
    krOS::writeFile(home.path(name), text);
    return home.path(name);
  }
  static void install(const IString& key, const IString& name, const IString& text) {
    krRegistry registry;
    registry.createKey(IString(uR"(SOFTWARE\)") + key, false, u"");
    krRegistryValue value(name, krRegistryValue::kString, text);
    registry.setValue(name, value);
  }
};

TEST_F(Settings, TheProductNamesItself) {
  Product& product = Product::instance();
  product.setFlavour(u"Pro");
  EXPECT_EQ(product.getSimpleName(), u"Show 2027");
  // The revision takes the place of the year in the simple name, while the version string shows
  // both.
  product.appendToModelYearRevision(u"R2");
  EXPECT_EQ(product.getSimpleName(), u"Show R2");
  EXPECT_EQ(product.getVersionString(),
            IString(u"Tremvale Show Pro 2027 R2, Version 2027.1 (") + product.getCutId() + u")");
  product.setSkipModelYear(true);
  EXPECT_EQ(product.getFullNameNoFlavour(), u"Tremvale Show R2");
  EXPECT_EQ(Product::forceCrash(3), 3);
  // Choice 1 ends the process, so it runs in the child process of a death test; choice 3 merely
  // returns its argument.
  EXPECT_DEATH(Product::forceCrash(1), "Crash choice 1");
}

TEST_F(Settings, FoldersAreMadeOnAFreshAccount) {
  EXPECT_EQ(settings().getAppDataDirectory(), home.path(u".local/share/Tremvale/Show"));
  // Only existing folders are accepted, so success here also proves that the getter has made its
  // folder.
  EXPECT_TRUE(settings().setWorkingDirectory(settings().getAppDataDirectory()));
  EXPECT_FALSE(settings().setWorkingDirectory(makeFile(u"file")));
  EXPECT_EQ(settings().getSceneDocumentsDirectory(), home.path(u"Documents"));
  EXPECT_EQ(settings().getCommonPreferencesDirectory(), u"");

  // This entry moves the documents folder from "Documents" to "Meine Texte", and the log folder
  // below it follows.
  makeFile(u".config/user-dirs.dirs", "# folders\nXDG_DOCUMENTS_DIR=\"$HOME/Meine Texte\"\n");
  const IString logs = home.path(u"Meine Texte/Tremvale Show 2027/ExceptionLogs");
  EXPECT_EQ(settings().getErrorReportingDirectory(), logs);
  EXPECT_TRUE(krOS::doesFileExist(logs));
  // A plain file stands where the preferences folder should be, so no folder can be made below it
  // and the result is empty.
  settings().setUserPreferencesDirectory(home.path(u"file"));
  EXPECT_EQ(settings().getErrorReportingDirectory(), u"");
}

TEST_F(Settings, ReadsTheEnvironmentAndTheInstallation) {
  // Set before the first use of the settings, whose flags take their starting values from these
  // variables. Blanks and case do not matter: " YES " disables. "No" switches on the draw cache,
  // which is off without a variable.
  setVariable("SHOW_DISABLE_QTP", " YES ");
  setVariable("SHOW_DISABLE_DRAW_CACHE", "No");
  setVariable("SHOW_PYTHON_HOME", "/opt/scripts");
  install(uR"(Tremvale\Show\2027\Setup\InstallLanguage)", u"LUMIVIST_INSTALL_LANGUAGE", u"de-DE");
  install(uR"(Wow6432Node\Tremvale\Help\Show\2027)", u"HelpInstallPath", u"/opt/help");
  EXPECT_TRUE(settings().isQTPDisabled());
  EXPECT_FALSE(settings().isDZQDisabled() || settings().isDrawCacheDisabled());
  EXPECT_EQ(settings().getPythonHome(), u"/opt/scripts");
  EXPECT_EQ(settings().getLanguageNacrene(), u"DEU");
  EXPECT_EQ(settings().documentationRegistryPath(), u"/opt/help");
}

TEST_F(Settings, ALanguageIsForcedByAnyOfItsNames) {
  EXPECT_EQ(settings().getLanguage(), u"en-US");
  // The steps build on each other. The unknown "zz" is refused and leaves fr-FR in use from the
  // step before, yet the forced language becomes empty. Three-letter codes and any case are
  // accepted, and the pseudo-locale shares the code ENU.
  const struct {
    const char16_t *text, *language, *code;
    bool forced;
  } steps[] = {{u"fra", u"fr-FR", u"FRA", true},
               {u"zz", u"fr-FR", u"FRA", false},
               {u"JA-jp", u"ja-JP", u"JPN", true},
               {u"TE-ST", u"te-st", u"ENU", true}};
  for (const auto& step : steps) {
    EXPECT_EQ(settings().setForcedLanguage(step.text), step.forced);
    EXPECT_EQ(settings().getLanguage(), step.language);
    EXPECT_EQ(settings().getLanguageWindows(), step.code);
    EXPECT_EQ(settings().getForcedLanguage(), step.forced ? step.language : u"");
  }
}

TEST_F(Settings, TexturesAreLookedForBesideTheDocumentFirst) {
  const IString second = makeFile(u"second/maps/a.png"), first = makeFile(u"first/maps/a.png");
  const auto find = [](const IString& names) { return settings().qualifyTextureFilename(names); };
  // No folder is listed yet, so the first relative name that is not empty comes back unchanged.
  EXPECT_EQ(find(u"|maps/a.png|b.png"), u"maps/a.png");
  EXPECT_TRUE(settings().addDirectoryToSearchPath(SearchPathID(8), home.path(u"second")));
  // The folder is already in the list, so prepending it changes nothing and reports false.
  EXPECT_FALSE(settings().prependDirectoryToSearchPath(SearchPathID(8), home.path(u"second")));
  EXPECT_EQ(find(u"/no/such.png|maps/a.png"), second);
  // List 9 is searched before list 8, although its folder was added later.
  settings().addDirectoryToSearchPath(SearchPathID(9), home.path(u"first"));
  EXPECT_EQ(find(u"maps/a.png"), first);

  const IString beside = makeFile(u"scene/maps/a.png");
  settings().setDocumentPath(home.path(u"scene/car.scene"));
  EXPECT_EQ(find(u"maps/a.png"), beside);
  // Even a search in list 8 looks beside the document first.
  EXPECT_EQ(settings().findFileInSearchPath(SearchPathID(8), u"maps/a.png"), beside);
  // Both absolute names exist; the later one is expected, ahead of the first and of the relative
  // name that would be found beside the document.
  EXPECT_EQ(find(first + u"|" + second + u"|maps/a.png"), second);
  EXPECT_EQ(find(u"/no/such.png"), u"");
}

TEST_F(Settings, ExitCallbacksRunOnceAndAreDeleted) {
  struct Callback : ApplicationExitCallback {
    Callback(std::string& log, char name) : log(log), name(name) {}
    ~Callback() override { log += '~'; }
    void run() override {
      log += name;
      // Adds a callback while the callbacks are running, which must not disturb the round in
      // progress.
      if (name == 'a') settings().addExitCallback(new Callback(log, 'c'));
    }
    std::string& log;
    char name;
  };
  std::string log;
  auto* first = new Callback(log, 'a');
  EXPECT_TRUE(settings().addExitCallback(first));
  // A callback that is already held is refused; holding it twice would mean deleting it twice.
  EXPECT_FALSE(settings().addExitCallback(first));
  settings().addExitCallback(new Callback(log, 'b'));
  EXPECT_TRUE(settings().runExitCallbacks());
  ApplicationSettings::destruct();
  // Callbacks a and b each run and are then deleted, giving "a~b~". The one added by a does not
  // run in that round; destruct deletes it unrun, which adds the last "~".
  EXPECT_EQ(log, "a~b~~");
  EXPECT_FALSE(settings().runExitCallbacks());
}

}  // namespace
}  // namespace krSupport
