#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "cadclient/Locator.h"
#include "krOS/TestFolder.h"
#include "krRegistry/Registry.h"

namespace tovraAPI {
namespace {

using krString::CString;
using krString::IString;

constexpr char16_t kKey[] = u"HKEY_LOCAL_MACHINE\\SOFTWARE\\Tremvale\\Common\\Transfera\\7.0";
constexpr char16_t kOldKey[] = u"HKEY_LOCAL_MACHINE\\SOFTWARE\\Vindo\\Common\\Transfera\\2.0";

class Locator : public testing::Test {
 protected:
  Locator() {
    setenv("XDG_CONFIG_HOME", folder.path().asMultibyte(), 1);  // of the registry
    unsetenv("COMMONPROGRAMFILES");
    unsetenv("COMMONPROGRAMFILES(X86)");
  }

  static void store(const char16_t* key, const char16_t* name, const IString& text) {
    krRegistry registry(u"HKEY_LOCAL_MACHINE");
    registry.createKey(key, true, u"");
    krRegistryValue value(name, krRegistryValue::kString, text);
    registry.setValue(name, value);
  }

  static std::string located(const char* version) {
    return getTovraLocation(version).getPath().asUTF8();
  }

  const krOS::TestFolder folder;
};

TEST_F(Locator, FindsNothingWithoutAnInstallation) {
  EXPECT_EQ(located("7.0"), "");
  EXPECT_TRUE(getTovraVersion(current).isEmpty());
  EXPECT_TRUE(getTovraInternalVersion(current).isEmpty());
}

TEST_F(Locator, ReadsTheRegistry) {
  store(kOldKey, u"Location", u"/old");
  EXPECT_EQ(located("7.0"), "/old/bin/Tovra/tovra.exe");
  EXPECT_EQ(located("8.0"), "/old/bin/Tovra/tovra.exe");
  store(kKey, u"Version", u"7.0.1");
  EXPECT_EQ(located("7.0"), "");  // the version's own key counts, even without a location
  EXPECT_EQ(getTovraVersion(current), IString(u"7.0.1"));
  store(kKey, u"DisplayVersion", u"Seven");
  store(kKey, u"Location", u"/new");
  EXPECT_EQ(getTovraVersion(current), IString(u"Seven"));
  EXPECT_EQ(getTovraInternalVersion(current), IString(u"7.0.1"));
  EXPECT_EQ(located("7.0"), "/new/bin/Tovra/tovra.exe");
  store(kKey, u"Version", IString(300, u'7'));
  EXPECT_TRUE(getTovraInternalVersion(current).isEmpty());
}

TEST_F(Locator, PrefersTheCommonFiles) {
  store(kKey, u"Location", u"/registered");
  const auto place = [&](const char* edition) {
    const std::filesystem::path root = folder.path().asMultibyte();
    const auto program = root / "Tremvale Shared" / edition / "bin/Tovra/tovra.exe";
    std::filesystem::create_directories(program.parent_path());
    std::ofstream(program) << "x";
    return program.string();
  };
  const std::string plain = place("Transfera2013");
  EXPECT_EQ(located("7.0"), "/registered/bin/Tovra/tovra.exe");
  setenv("COMMONPROGRAMFILES(X86)", folder.path().asMultibyte(), 1);
  EXPECT_EQ(located("7.0"), plain);
  const std::string wide = place("Transfera2013 (64-bit)");
  EXPECT_EQ(located("7.0"), plain);
  setenv("COMMONPROGRAMFILES", folder.path().asMultibyte(), 1);
  EXPECT_EQ(located("7.0"), wide);
  EXPECT_EQ(located("3.1"), "");
  const std::string old = place("Transfera2009");
  EXPECT_EQ(located("3.1"), old);
}

}  // namespace
}  // namespace tovraAPI
