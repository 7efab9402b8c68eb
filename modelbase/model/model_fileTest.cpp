/*
 * Checks how a model's file expands names, makes them relative to its folder, and reads and copies
 * what they lead to. Expected paths are compared as texts, so the mix of slashes counts. The last
 * test works in a TestFolder, and its steps build on the files written at its start.
 */
#include <gtest/gtest.h>

#include "krOS/TestFolder.h"
#include "modelbase/model/model.h"

namespace krModelDefn {
namespace {

using krString::IString;

TEST(model_file, ExpandsNamesAgainstItsFolder) {
  const struct {
    const char16_t *model, *name, *expanded;
  } cases[] = {
      {u"/a/b/m.tpf", u"c/d.png", u"\\a\\b/c\\d.png"},
      {u"/m.tpf", u"d.png", u"\\d.png"},
      {u"/a/m.tpf", u"/d.png", u"\\d.png"},
      {u"/a/m.tpf", u"C:/d.png", u"C:\\d.png"},
      {u"/a/m.tpf", u"/gone/././../d.png", u"\\d.png"},
      {u"/a/m.tpf", u"package://t/d.png", u"package://t/d.png"},
      {u"package://models/m.tpf", u"d.png", u"package://d.png"},
  };
  for (const auto& c : cases) {
    model m;
    m.file.setFilename(c.model);
    IString expanded;
    // Two truth values that must differ: expandFilename returns false just for names with the
    // prefix. The last row gives true although its result has the prefix.
    EXPECT_NE(m.file.expandFilename(c.name, expanded), model_file::isFilenameInPackage(c.name));
    EXPECT_STREQ(expanded.asUTF8(), IString(c.expanded).asUTF8());
  }
  EXPECT_FALSE(model_file::isFilenameInPackage(u"package://"));
}

TEST(model_file, MakesNamesRelativeToItsFolder) {
  const struct {
    const char16_t *folder, *name, *relative;
  } cases[] = {
      {u"a\\b", u"a\\c\\d.png", u"../c/d.png"}, {u"a", u"a", u""},
      {u".", u"./c/d.png", u"c/d.png"},         {u"a", u"/d.png", u"/d.png"},
      {u"/a", u"a\\d.png", u"a\\d.png"},        {u"", u"a\\d.png", u"a\\d.png"},
  };
  // The last three rows keep the name, backslashes too: the name is absolute, the folder is, or
  // there is no folder.
  for (const auto& c : cases) {
    model m;
    m.file.setFilename(c.folder, u"m.tpf");
    IString relative;
    m.file.modelRelativeFilename(c.name, relative);
    EXPECT_STREQ(relative.asUTF8(), IString(c.relative).asUTF8());
  }
}

TEST(model_file, ReadsAndCopiesFilesOrSaysThatItCouldNot) {
  const krOS::TestFolder folder;
  model m;
  m.file.setFilename(folder.path(u"m.tpf"));
  krOS::writeFile(folder.path(u"empty"), "");
  const std::string large(1 << 17, 'x');
  krOS::writeFile(folder.path(u"large"), large);

  // Filled beforehand, so that an empty result shows that readFile cleared it.
  kr::vector<char> bytes{'x'};
  EXPECT_TRUE(m.file.readFile(u"empty", bytes) && bytes.isEmpty());
  for (const char16_t* name : {u"none", u".", u"package://none", u"/dev/zero"})
    EXPECT_FALSE(m.file.readFile(name, bytes) || m.file.copyFile(name, folder.path(u"copy")));
  // The temporary limit lasts until the end of this expression, so the copies below run without
  // it.
  EXPECT_FALSE((krOS::SizeLimit(9), m.file.copyFile(u"large", folder.path(u"copy"))));
  // Copying "large" onto itself must succeed and leave its content whole.
  for (const char16_t* target : {u"copy", u"large"}) {
    EXPECT_TRUE(m.file.copyFile(u"large", folder.path(target)));
    EXPECT_EQ(krOS::readFile(folder.path(target)), large);
  }
}

}  // namespace
}  // namespace krModelDefn
