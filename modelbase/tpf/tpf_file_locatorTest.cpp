#include <gtest/gtest.h>
#include <unistd.h>

#include "modelbase/model/TestModels.h"

namespace krModelDefn {
namespace {

TEST(tpf_file_locator, TakesAFileOnceWhateverItIsCalledAndLeavesNoEmptyOnes) {
  const krOS::TestFolder folder;
  for (const char16_t* name : {u"a", u"out"}) krOS::Filename(folder.path(name)).makeDir();
  for (const char16_t* name : {u"a/screw.tpf", u"out/Screw.tpf"})
    krOS::writeFile(folder.path(name), "model");
  // So it looks on a disk that makes no difference between capitals.
  ASSERT_EQ(symlink("Screw.tpf", folder.path(u"out/screw.tpf").asUTF8()), 0);
  const kr::Reference<model> m = new model;
  {
    tpf_file_locator locator(kSingleDirectory, folder.path(u"out"));
    const auto place = [&](const char16_t* name) {
      return locator.place({tpf_file_kind::kExternalModel, *m, folder.path(name)});
    };
    EXPECT_EQ(place(u"out/Screw.tpf").newName, u"Screw.tpf");
    const tpf_logical_file other = place(u"a/screw.tpf");
    EXPECT_EQ(other.newName, u"screw,dup_2.tpf");
    EXPECT_TRUE(other.namesakes.isEmpty());  // the first will be written over
    EXPECT_TRUE(krOS::doesFileExist(other.path));
  }
  int entries = -1;  // without the folder itself
  for (krOS::DirectoryIterator at(folder.path(u"out")); at.valid(); at.next()) ++entries;
  EXPECT_EQ(entries, 2);
}

}  // namespace
}  // namespace krModelDefn
