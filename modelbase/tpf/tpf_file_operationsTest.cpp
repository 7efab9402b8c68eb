/*
 * Works through one tree, a/b/x, made at the start: it is copied, copied again with something
 * uncopyable in it, and linked to. The last line reads x once more, to show that no deletion
 * reached it through a link.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "krOS/TestFolder.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {
namespace {

TEST(tpf_file_operations, CopiesAndDeletesTreesButNotWhatLinksLeadTo) {
  const krOS::TestFolder folder;
  const tpf_file_operations files;
  ASSERT_TRUE(files.createDirectory(folder.path(u"a")) &&
              files.createDirectory(folder.path(u"a/b")));
  krOS::writeFile(folder.path(u"a/b/x"), "x");
  EXPECT_TRUE(files.createDirectory(folder.path(u"a")));
  EXPECT_FALSE(files.createDirectory(folder.path(u"a/b/x")));
  // With backslashes the target still names x itself. The copy below shows that x kept its text.
  EXPECT_FALSE(files.copyFile(folder.path(u"a/b/x"), folder.path(u"a\\b\\x")));

  EXPECT_TRUE(files.copyDirectory(folder.path(u"a"), folder.path(u"c")));
  EXPECT_EQ(krOS::readFile(folder.path(u"c/b/x")), "x");
  EXPECT_FALSE(files.copyDirectory(folder.path(u"a"), folder.path(u"c")));
  // A target inside its source would have to hold a copy of itself.
  EXPECT_FALSE(files.copyDirectory(folder.path(u"a"), folder.path(u"a/b/within")));

  for (const char* name : {"odd", "odd/\\"})  // as a path, the second would lead elsewhere
    ASSERT_EQ(mkdir((std::string(folder.path().asUTF8()) + '/' + name).c_str(), 0700), 0);
  EXPECT_FALSE(files.copyDirectory(folder.path(u"odd"), folder.path(u"copy")));
  // A pipe can't be copied, so the whole answers false, yet x beside it still arrives.
  ASSERT_EQ(mkfifo(folder.path(u"a/b/pipe").asUTF8(), 0600), 0);
  EXPECT_FALSE(files.copyDirectory(folder.path(u"a"), folder.path(u"d")));
  EXPECT_EQ(krOS::readFile(folder.path(u"d/b/x")), "x");

  // One link is deleted by name, the other along with the folder c that holds it.
  for (const char16_t* link : {u"link", u"c/link"})
    ASSERT_EQ(symlink(folder.path(u"a").asMultibyte(), folder.path(link).asMultibyte()), 0);
  for (const char16_t* name : {u"link", u"c", u"none"}) {
    EXPECT_TRUE(files.deleteTarget(folder.path(name)));
    EXPECT_FALSE(files.getStatus(folder.path(name)).exists());
  }
  EXPECT_EQ(krOS::readFile(folder.path(u"a/b/x")), "x");
}

}  // namespace
}  // namespace krModelDefn
