#include <gtest/gtest.h>

#include "support/application/ShellHelper.h"
#include "support/application/TestAccount.h"

namespace krSupport {
namespace {

const ITEMIDLIST* asList(const unsigned char* bytes) {
  return reinterpret_cast<const ITEMIDLIST*>(bytes);
}

TEST(ShellHelper, JoinsAndWalksItemLists) {
  const unsigned char one[] = {3, 0, 'a', 0, 0}, two[] = {4, 0, 'b', 'c', 3, 0, 'd', 0, 0};
  ITEMIDLIST* three = ShellHelper::Append(asList(one), asList(two));
  ITEMIDLIST* first = ShellHelper::DuplicateSingleItemID(three);
  EXPECT_EQ(ShellHelper::GetSize(three), 12u);
  EXPECT_TRUE(ShellHelper::IsEqual(first, asList(one)));
  EXPECT_FALSE(ShellHelper::IsEqual(first, three));
  EXPECT_TRUE(ShellHelper::IsEqual(ShellHelper::GetNextItemID(three), asList(two)));
  EXPECT_FALSE(ShellHelper::GetNextItemID(first));
  EXPECT_TRUE(ShellHelper::IsEqual(nullptr, asList(one + 3)));
  ShellHelper::Free(three);
  ShellHelper::Free(first);
}

TEST(ShellHelper, APathThatIsTooLongForTheBufferIsRefused) {
  const TestAccount account;
  const unsigned room = ShellHelper::kMaxPath - 1 - account.home.path(u"Desktop/").length();
  char16_t path[ShellHelper::kMaxPath];
  for (const unsigned length : {room, room + 1}) {
    const krString::IString name(length, u'x');
    EXPECT_EQ(
        ShellHelper::GetFolderPathAndSubDir(ShellHelper::kDesktop, name.asWChar(), path, true),
        length == room);
    EXPECT_EQ(krOS::doesFileExist(account.home.path(u"Desktop/") + name), length == room);
  }
  EXPECT_FALSE(ShellHelper::IsDesktopFolder(path));
  EXPECT_TRUE(ShellHelper::IsDesktopFolder(account.home.path(u"Desktop/").asWChar()));
}

}  // namespace
}  // namespace krSupport
