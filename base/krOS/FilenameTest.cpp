#include <gtest/gtest.h>

#include <cstdlib>

#include "krOS/Filename.h"
#include "krOS/TestFolder.h"

namespace krOS {
namespace {

std::string text(const krString::IString& wide) { return wide.asUTF8(); }

TEST(Filename, NormalizesAndTakesPathsApart) {
  const struct {
    const char16_t* path;
    const char *normal, *folder, *name, *trunk, *suffix;
    bool absolute;
  } cases[] = {
      {u"a/b.tar.gz", "a/b.tar.gz", "a", "b.tar.gz", "b.tar", "gz", false},
      {u"C:\\x\\\\y\\", "C:/x/y", "C:/x", "y", "y", "", true},
      {u"/x", "/x", "/", "x", "x", "", true},
      {u"/", "/", "/", "", "", "", true},
      {u"C:/x", "C:/x", "C:/", "x", "x", "", true},
      {u"name", "name", ".", "name", "name", "", false},
      {u"a/./b/../.x", "a/.x", "a", ".x", "", "x", false},
      {u"../../a.", "../../a.", "../..", "a.", "a", "", false},
      {u"/../a", "/a", "/", "a", "a", "", true},
      {u"a/..", ".", ".", ".", ".", "", false},
      {u"", "", ".", "", "", "", false},
  };
  for (const auto& c : cases) {
    const Filename file((krString::IString(c.path)));
    const std::string path = text(c.path);
    EXPECT_EQ(text(file.getPath()), c.normal) << path;
    EXPECT_EQ(text(file.dirname().getPath()), c.folder) << path;
    EXPECT_EQ(text(file.basename()), c.name) << path;
    EXPECT_EQ(text(file.baseTrunk()), c.trunk) << path;
    EXPECT_EQ(text(file.baseSuffix()), c.suffix) << path;
    EXPECT_EQ(file.isAbsolute(), c.absolute) << path;
  }
}

TEST(Filename, Joins) {
  EXPECT_EQ(text(Filename::join(u"", u"b")), "b");
  EXPECT_EQ(text(Filename::join(u"a\\", u"b")), "a\\b");
  EXPECT_EQ(text(Filename::join(u"X:", u"b")), "X:b");
  EXPECT_EQ(text(Filename::join(u"a", u"b", u"c")), "a/b/c");
}

TEST(Filename, TemporaryNamesStayInTheirPrivateFolder) {
  const Filename first = createTmpFilename(u"../../etc/x", u"t/..");
  EXPECT_NE(first.getPath(), createTmpFilename(u"x", u"t").getPath());
  EXPECT_EQ(text(first.dirname().getPath()),
            text(createTmpFilename(u"x", u"t").dirname().getPath()));
  const krString::IString longName(250, u'\u20AC');
  for (const Filename& file : {first, createTmpFilename(longName, longName)}) {
    writeFile(file.getPath(), "x");
    EXPECT_TRUE(doesFileExist(file));
    fileDelete(file);
  }
}

TEST(Filename, AWrongTemporaryFolderIsReplaced) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the folder is chosen once in a process
  EXPECT_EXIT(
      {
        setenv("TMPDIR", "/none", 1);
        std::exit(doesFileExist(createTmpFilename(u"x", u"t").dirname()) ? 7 : 1);
      },
      testing::ExitedWithCode(7), "");
}

TEST(Filename, NamesThatAreNoUTF8ReachTheirFile) {
  const TestFolder folder;
  const krString::IString name("\xFFx\xC3\xA4", krString::kMultibyte);
  writeFile(folder.path(name), "x");
  DirectoryIterator at(folder.path());
  at.next();
  EXPECT_EQ(at.getName(), folder.path(name));
  EXPECT_EQ(readFile(at.getName()), "x");
  EXPECT_TRUE(systemPath(krString::IString(krString::View<char16_t>(u"a\0b", 3))).isEmpty());
}

}  // namespace
}  // namespace krOS
