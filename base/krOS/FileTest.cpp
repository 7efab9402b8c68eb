/*
 * Tries the file code of krOS on real files in a TestFolder. Several system functions are defined
 * again at the top; they hand the call on to the system unless a switch makes them refuse, which
 * brings about refusals, full disks and failing disks whenever a test needs them. The switches are
 * global, so a test that sets one has to put it back before the next test runs. Tests that need a
 * second user or group skip themselves where the system doesn't allow one.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "krOS/File.h"
#include "krOS/MappedFile.h"
#include "krOS/ProtectedWrite.h"
#include "krOS/SearchPath.h"
#include "krOS/TestFolder.h"
#include "krOS/pictureFile.h"

namespace {

bool sRefusesGroups = false, sRefusesModes = false, sRefusesMemory = false,
     sRefusesNewFiles = false, sRefusesLists = false, sIsMounted = false, sIsSomeoneElse = false,
     sIsFull = false;
int sDiskError = 0;
std::string_view sUndeletable;

// What a file server of NFS version 4 keeps. A change of the mode replaces it.
constexpr std::string_view kServerListName = "system.nfs4_acl";
std::string sServerList;

// Fails the way system calls do, with -1 and the reason in errno.
int refuse(int reason = EPERM) {
  errno = reason;
  return -1;
}

}  // namespace

// These take the place of the system's own.
extern "C" int fchown(int file, uid_t owner, gid_t group) noexcept {
  return sRefusesGroups ? refuse() : syscall(SYS_fchown, file, owner, group);
}
// While a test keeps a server list, setting the mode overwrites it. The text that is left in the
// end tells whether fchmod or fsetxattr came last.
extern "C" int fchmod(int file, mode_t mode) noexcept {
  if (!sServerList.empty()) sServerList = "of the mode";
  return sRefusesModes ? refuse() : syscall(SYS_fchmod, file, mode);
}
// Unlike the others, this function returns its error instead of setting errno. The full disk
// leaves the file half grown: asked for 14 bytes from 0, it makes the file 7 long, and the caller
// has to undo that.
extern "C" int posix_fallocate(int file, off_t begin, off_t size) {
  return sIsFull ? (ftruncate(file, begin + size / 2), ENOSPC)
                 : -syscall(SYS_fallocate, file, 0, begin, size);
}
extern "C" ssize_t process_vm_readv(pid_t process, const iovec* to, unsigned long numTo,
                                    const iovec* from, unsigned long numFrom,
                                    unsigned long flags) noexcept {
  return sRefusesMemory ? refuse()
                        : syscall(SYS_process_vm_readv, process, to, numTo, from, numFrom, flags);
}
extern "C" int fsetxattr(int file, const char* name, const void* value, size_t size,
                         int flags) noexcept {
  if (name == kServerListName) {
    sServerList.assign(static_cast<const char*>(value), size);
    return 0;
  }
  return sRefusesLists ? refuse() : syscall(SYS_fsetxattr, file, name, value, size, flags);
}
// Comparing with a string_view compares the texts, not the pointers. Without a server list the
// answer is 0 bytes, not an error.
extern "C" ssize_t getxattr(const char* path, const char* name, void* value, size_t size) noexcept {
  return name == kServerListName ? ssize_t(sServerList.copy(static_cast<char*>(value), size))
                                 : syscall(SYS_getxattr, path, name, value, size);
}
extern "C" int fsync(int file) {
  return sDiskError != 0 ? refuse(sDiskError) : syscall(SYS_fsync, file);
}
// The name is compared as the caller gives it. deleteWithContents() passes bare names below its
// first folder, so "x" is found at any depth there.
extern "C" int unlinkat(int folder, const char* name, int flags) noexcept {
  return name == sUndeletable ? refuse() : syscall(SYS_unlinkat, folder, name, flags);
}
// Adding 1000 gives an id that differs from the real one, whoever runs the tests.
extern "C" uid_t geteuid() noexcept { return syscall(SYS_geteuid) + (sIsSomeoneElse ? 1000 : 0); }
// File::query() comes through here too, but doesn't look at the attributes.
extern "C" int statx(int folder, const char* path, int flags, unsigned mask,
                     struct statx* info) noexcept {
  const int result = syscall(SYS_statx, folder, path, flags, mask, info);
  if (sIsMounted) info->stx_attributes |= STATX_ATTR_MOUNT_ROOT;
  return result;
}
// AT_EACCESS asks for the effective user, as eaccess() does.
extern "C" int eaccess(const char* path, int rights) noexcept {
  return sRefusesNewFiles ? refuse() : faccessat(AT_FDCWD, path, rights, AT_EACCESS);
}

namespace krOS {
namespace {

using krString::IString;

// Makes a symbolic link at `path`, though the system's link() makes hard ones. A failed ASSERT
// leaves only this function, and the test goes on.
void link(const IString& target, const IString& path) {
  ASSERT_EQ(symlink(systemPath(target).asChar(), systemPath(path).asChar()), 0);
}

TEST(File, TellsWhatAPathLeadsTo) {
  const TestFolder folder;
  writeFile(folder.path(u"a"), "four");
  FileStatus status;
  EXPECT_EQ(File::query(folder.path(u"a"), status).num(), 0);
  EXPECT_TRUE(status.exists() && status.isFile() && status.readable() && !status.isDirectory());
  EXPECT_EQ(status.getSize(), 4);
  EXPECT_EQ(File::query(folder.path() + u'/', status).num(), 0);
  EXPECT_TRUE(status.isDirectory());
  // A missing file gives no error, and the status must forget the folder it described before.
  EXPECT_EQ(File::query(folder.path(u"missing"), status).num(), 0);
  EXPECT_FALSE(status.exists());
  EXPECT_STREQ(File::query(IString(), status).message(), "Invalid Path");
}

TEST(File, ReadsAndWrites) {
  const TestFolder folder;
  File file(folder.path(u"a"));
  // Before the first open(), isValid() asks whether the file is there; afterwards it asks whether
  // it is open.
  EXPECT_FALSE(file.isValid());
  EXPECT_EQ(file.open(File::kRead).num(), ENOENT);
  EXPECT_EQ(file.open(File::kWrite | File::kBinary).num(), 0);
  std::size_t n;
  EXPECT_EQ(file.write("hello", 5, &n).num(), 0);
  EXPECT_EQ(n, 5u);
  // The file is open for writing only, so the system refuses to read from it with EBADF.
  char buffer[10];
  EXPECT_EQ(file.read(buffer, 10, &n).num(), EBADF);
  file.close();
  // kAppend alone neither empties the file nor allows reading. The "!" goes behind "hello", which
  // makes the 6 bytes read below.
  file.open(File::kAppend);
  file.write("!", 1, nullptr);
  file.open(File::kRead);
  EXPECT_EQ(file.read(buffer, 10, &n).num(), 0);
  EXPECT_EQ(std::string(buffer, n), "hello!");
}

TEST(File, CopiesAndRenamesWithoutLosingAnything) {
  const TestFolder folder;
  const IString a = folder.path(u"a"), b = folder.path(u"b"), alias = folder.path(u"alias");
  writeFile(a, "new");
  writeFile(b, "old");
  link(a, alias);
  // A mode unlike the usual one for new files, so that the check at the end can tell whether it
  // came along with the copy.
  chmod(systemPath(a).asChar(), 0640);
  EXPECT_NE(fileCopy(a, b, false).num(), 0);
  EXPECT_NE(fileRename(a, b).num(), 0);
  EXPECT_EQ(readFile(b), "old");
  // The alias leads to `a` itself, so source and target are one file. It must be refused before
  // anything is written.
  EXPECT_NE(fileCopy(a, alias, true).num(), 0);
  EXPECT_EQ(readFile(a), "new");
  link(u"/dev/null", folder.path(u"device"));
  EXPECT_NE(fileCopy(a, folder.path(u"device"), true).num(), 0);
  EXPECT_TRUE(doesFileExist(folder.path(u"device")));
  {
    // "new" has 3 bytes, so both copies break off with EFBIG. The first must leave the old `b`
    // alone, since only a temporary file was written; the second must delete the unfinished `c`.
    const SizeLimit limit(2);
    EXPECT_EQ(fileCopy(a, b, true).num(), EFBIG);
    EXPECT_EQ(fileCopy(a, folder.path(u"c"), true).num(), EFBIG);
  }
  EXPECT_EQ(readFile(b), "old");
  EXPECT_FALSE(doesFileExist(folder.path(u"c")));
  EXPECT_EQ(fileCopy(a, b, true).num(), 0);
  EXPECT_EQ(readFile(b), "new");
  struct stat info;
  stat(systemPath(b).asChar(), &info);
  EXPECT_EQ(info.st_mode & 0777, 0640u);
  EXPECT_EQ(fileRename(a, folder.path(u"c")).num(), 0);
  EXPECT_FALSE(doesFileExist(a));
}

// A folder with files, a subfolder and a link that leads out of it.
struct Tree {
  // Has to stay the first member: the paths below are made from it, and members are set up in the
  // order of their declaration.
  TestFolder folder;
  IString top = folder.path(u"top"), outside = folder.path(u"outside");
  Tree() {
    // `top` comes before the folder in it, which could not be made otherwise.
    for (const IString& path : {top, top + u"/m", outside}) Filename(path).makeDir();
    for (const IString& path : {top + u"/z", top + u"/a", top + u"/m/x", outside + u"/kept"})
      writeFile(path, "x");
    link(outside, top + u"/n");
    // No path of ours: it would lead to the file outside.
    std::ofstream(std::string(top.asUTF8()) + "/..\\outside\\kept") << "odd";
  }
};

TEST(DirectoryIterator, VisitsAllInOrderAndFollowsNoLinks) {
  const Tree tree;
  std::string visited, pruned;
  for (DirectoryIterator at(tree.top); at.valid(); at.next())
    visited +=
        std::string(at.onDirectory() ? "[" : "") + Filename(at.getName()).basename().asUTF8();
  // "[" marks folders. "x" follows directly on "m", the folder that holds it, and "n" has no
  // bracket because a link below the start counts as a file. The name with backslashes doesn't
  // appear.
  EXPECT_EQ(visited, "[topa[mxnz");
  DirectoryIterator all(tree.top);
  // Nothing has been read yet. The odd name turns up only when next() reads `top`, and
  // isComplete() is false from then on.
  EXPECT_TRUE(all.isComplete());
  while (all.valid()) all.next();
  EXPECT_FALSE(all.isComplete());
  for (DirectoryIterator at(tree.top); at.valid(); at.next()) {
    pruned += Filename(at.getName()).basename().asUTF8();
    // prune() takes effect at the next next(), so "m" itself is still visited and only "x" is
    // missing from the text.
    if (Filename(at.getName()).basename() == u"m") at.prune();
  }
  EXPECT_EQ(pruned, "topamnz");
  EXPECT_FALSE(DirectoryIterator(tree.top + u"/a").valid());
  // As the starting point a link is followed, and the paths found go on from the link's own path.
  DirectoryIterator throughLink(tree.top + u"/n");
  throughLink.next();
  EXPECT_EQ(throughLink.getName(), tree.top + u"/n/kept");
}

TEST(File, DeletesFoldersButNotWhatLinksLeadTo) {
  const Tree tree;
  EXPECT_NE(File(tree.top).deleteSelf(File::kOnlyIfEmpty).num(), 0);
  // The slash at the end would make the system look at the folder behind the link. It has to go
  // first, so that only the link is deleted.
  EXPECT_EQ(File(tree.top + u"/n/").deleteSelf(0).num(), 0);
  sUndeletable = "x";
  // Deleting "m" and `top` fails as well, with ENOTEMPTY. EPERM shows that the reason from the
  // bottom is handed up through both folders.
  EXPECT_EQ(File(tree.top).deleteSelf(0).num(), EPERM);
  sUndeletable = {};
  int left = 0;
  for (DirectoryIterator at(tree.top); at.valid(); at.next()) ++left;
  EXPECT_EQ(left, 3);  // it went on, and only "x" and its two folders are there
  // `top` can only go when it is empty, so the name with backslashes must be gone too. The
  // iterator leaves such names out, but deletion works with names relative to an open folder.
  EXPECT_EQ(File(tree.top).deleteSelf(0).num(), 0);
  EXPECT_FALSE(doesFileExist(tree.top));
  EXPECT_EQ(readFile(tree.outside + u"/kept"), "x");
}

// Writes "new" over a file that holds "old".
TEST(ProtectedWrite, ReplacesTheFileAtTheEndOnly) {
  // The first round replaces the file in the way that init() chooses, the second writes over it.
  // Callers must see the same result.
  for (const bool copies : {false, true}) {
    const TestFolder folder;
    const IString main = folder.path(u"a.txt");
    writeFile(main, "old text");
    chmod(systemPath(main).asChar(), 0640);
    {
      // Goes out of scope without finalize(), as when saving is broken off. The old text must
      // stay, and the count at the end shows that the temporary file has gone.
      ProtectedWrite broken(main);
      ASSERT_TRUE(broken.init());
      writeFile(broken.getTempFilename().getPath(), "half");
      EXPECT_EQ(broken.getTempFilename().baseSuffix(), u"txt");
    }
    EXPECT_EQ(readFile(main), "old text");
    ProtectedWrite write(main);
    if (copies) write.useCopyStrategy();
    EXPECT_TRUE(write.init());
    // Nothing is at the temporary path yet. This failure must not use the object up: the same one
    // succeeds below, once the file is written.
    EXPECT_FALSE(write.finalize());
    EXPECT_EQ(write.getStatus(), ProtectedWrite::kNothingWritten);
    writeFile(write.getTempFilename().getPath(), "new");
    EXPECT_TRUE(write.finalize());
    EXPECT_EQ(readFile(main), "new");
    struct stat info;
    stat(systemPath(main).asChar(), &info);
    EXPECT_EQ(info.st_mode & 0777, 0640u);
    int entries = -1;  // without the folder itself
    for (DirectoryIterator at(folder.path()); at.valid(); at.next()) ++entries;
    EXPECT_EQ(entries, 1);
  }
}

TEST(ProtectedWrite, ReplacesWhatALinkLeadsTo) {
  const TestFolder folder;
  Filename(folder.path(u"store")).makeDir();
  writeFile(folder.path(u"store/file"), "old");
  link(folder.path(u"store/file"), folder.path(u"a.txt"));
  ProtectedWrite write(folder.path(u"a.txt"));
  EXPECT_TRUE(write.init());
  // The suffix comes from the name that was asked for, "a.txt", and not from "file", to which the
  // link leads.
  EXPECT_EQ(write.getTempFilename().baseSuffix(), u"txt");
  writeFile(write.getTempFilename().getPath(), "new");
  EXPECT_TRUE(write.finalize());
  EXPECT_EQ(readFile(folder.path(u"store/file")), "new");
}

TEST(ProtectedWrite, TwoOfOneFileKeepApart) {
  const TestFolder folder;
  // The second name has 254 bytes, and Linux allows 255. A temporary name that only added
  // something to it would be too long.
  for (const std::string& trunk : {std::string("a"), std::string(250, 'a')}) {
    const IString main = folder.path(IString((trunk + ".txt").c_str(), krString::kUTF8));
    ProtectedWrite first(main), second(main);
    ASSERT_TRUE(first.init());
    writeFile(first.getTempFilename().getPath(), "whole");
    ASSERT_TRUE(second.init());
    writeFile(second.getTempFilename().getPath(), "half");
    // The second writer has started meanwhile, and its "half" must not get into the first one's
    // file.
    EXPECT_TRUE(first.finalize());
    EXPECT_EQ(readFile(main), "whole");
  }
}

TEST(ProtectedWrite, NeighboursCanNeitherReadNorRedirectIt) {
  const TestFolder folder;
  const IString main = folder.path(u"a.txt"), secret = folder.path(u"secret");
  writeFile(main, "old");
  writeFile(secret, "key");
  for (const IString& path : {main, secret}) chmod(systemPath(path).asChar(), 0600);
  // Follows links, and gives 0 if nothing is there.
  const auto modeOf = [](const IString& path) {
    struct stat info;
    return stat(systemPath(path).asChar(), &info) == 0 ? info.st_mode & 0777 : 0;
  };
  ProtectedWrite write(main);
  ASSERT_TRUE(write.init());
  const IString temporary = write.getTempFilename().getPath();
  // A link waits at the temporary path. If create() followed it, the new text would end up in
  // `secret`.
  link(secret, temporary);
  EXPECT_FALSE(write.create());
  EXPECT_EQ(write.getStatus(), ProtectedWrite::kOldFileInTheWay);
  fileDelete(temporary);
  EXPECT_EQ(write.create().write("new", 3), 3u);
  EXPECT_EQ(modeOf(temporary), 0600u);

  // Now the target may be read by everybody. If finalize() passed that mode on through the link,
  // `secret` would be open to everybody too, so its 0600 is checked.
  chmod(systemPath(main).asChar(), 0644);
  fileDelete(temporary);
  link(secret, temporary);
  EXPECT_FALSE(write.finalize());
  EXPECT_EQ(modeOf(secret), 0600u);

  ASSERT_TRUE(write.init());
  EXPECT_TRUE(write.create());
  // This time no link but another regular file takes the place of the one that create() made.
  // finalize() must notice that, or `main` would hold the contents of `secret`.
  ASSERT_EQ(
      rename(systemPath(secret).asChar(), systemPath(write.getTempFilename().getPath()).asChar()),
      0);
  EXPECT_FALSE(write.finalize());
  EXPECT_EQ(readFile(main), "old");
}

TEST(ProtectedWrite, KeepsGroupAndModeUnlessTheSystemRefuses) {
  constexpr gid_t kGroup = 12345;
  // If the old group can't be kept, the saver's group gets no more than everybody has: of 0664 the
  // group's 6 becomes 4, of 0660 it becomes 0. A refused mode does no harm where the file already
  // has the right one, such as 0600, but otherwise saving fails and the old text stays.
  const struct {
    mode_t mode;
    bool refusesGroups, refusesModes, succeeds;
    mode_t newMode;
  } cases[] = {
      {0660, false, false, true, 0660},
      {0660, true, false, true, 0600},  // not for the saver's own group
      {0664, true, false, true, 0644},  // which may do what everybody may
      {0600, false, true, true, 0600},  // as on a share where all files look alike
      {0664, false, true, false, 0664},
  };
  for (const auto& c : cases) {
    const TestFolder folder;
    const IString main = folder.path(u"a");
    writeFile(main, "old");
    if (chown(systemPath(main).asChar(), -1, kGroup) != 0) GTEST_SKIP() << "needs a second group";
    chmod(systemPath(main).asChar(), c.mode);
    // Set only after the last way to skip, so that no switch stays on for other tests.
    sRefusesGroups = c.refusesGroups;
    sRefusesModes = c.refusesModes;
    EXPECT_EQ(ProtectedWrite(main).write("new", 3), c.succeeds);
    sRefusesGroups = sRefusesModes = false;
    struct stat info;
    stat(systemPath(main).asChar(), &info);
    EXPECT_EQ(readFile(main), c.succeeds ? "new" : "old");
    EXPECT_EQ(info.st_mode & 0777, c.newMode);
    EXPECT_EQ(info.st_gid == kGroup, !c.refusesGroups);
  }
}

TEST(ProtectedWrite, KeepsTheListOfThoseWhoMayUseTheFile) {
  // Laid out as the system keeps an entry, in 8 bytes, so that whole vectors can be copied to and
  // from the attribute. An id of -1 means none.
  struct Entry {
    std::uint16_t kind = 0, rights = 0;
    std::uint32_t id = -1;
    bool operator==(const Entry&) const = default;
  };
  constexpr char kName[] = "system.posix_acl_access";
  constexpr std::uint32_t kVersion = 2, kOther = 1234, kFormer = 4321;
  const Entry owner{1, 6}, group{4, 4}, most{16, 6}, others{32, 0};
  const std::uint32_t self = geteuid();
  // In the last case the new file belongs to the saver, whose own entry is therefore dropped. The
  // former owner gets an entry with the 6 it had, and the former group one with its 4, while the
  // saver's group gets 0.
  const struct {
    bool refusesOwners, refusesLists;
    std::vector<Entry> before, after;
  } cases[] = {
      {false,
       false,
       {owner, {2, 6, kOther}, group, most, others},
       {owner, {2, 6, kOther}, group, most, others}},
      {false, true, {owner, {2, 6, kOther}, group, most, others}, {}},
      {true,
       false,
       {owner, {2, 6, self}, group, most, others},
       {owner, {2, 6, kFormer}, {4, 0}, {8, 4, kFormer}, most, others}},
  };
  for (const auto& c : cases) {
    const TestFolder folder;
    const IString main = folder.path(u"a");
    const krString::CString path = systemPath(main);
    writeFile(main, "old");
    // The longest list has 6 entries, which makes 4 + 6 * 8 = 52 bytes.
    char list[100];
    std::memcpy(list, &kVersion, sizeof kVersion);
    std::memcpy(list + sizeof kVersion, c.before.data(), c.before.size() * sizeof(Entry));
    if (chown(path.asChar(), kFormer, kFormer) != 0 ||
        setxattr(path.asChar(), kName, list, sizeof kVersion + c.before.size() * sizeof(Entry), 0))
      GTEST_SKIP() << "needs another user, and a disk with access control lists";
    sRefusesGroups = c.refusesOwners;
    sRefusesLists = c.refusesLists;
    EXPECT_TRUE(ProtectedWrite(main).write("new", 3));
    sRefusesGroups = sRefusesLists = false;
    const ssize_t size = getxattr(path.asChar(), kName, list, sizeof list);
    // Without a list getxattr() gives -1, and the vector stays empty, as the second case expects.
    std::vector<Entry> now(size > 0 ? (size - sizeof kVersion) / sizeof(Entry) : 0);
    if (!now.empty()) std::memcpy(now.data(), list + sizeof kVersion, now.size() * sizeof(Entry));
    EXPECT_EQ(now, c.after);
    struct stat info;
    stat(path.asChar(), &info);
    // With a list, the group's digit of the mode shows `most`, here 6. When the list is refused,
    // the group must fall back to its own 4, or it would gain the right to write.
    EXPECT_EQ(info.st_mode & 0777, c.refusesLists ? 0640u : 0660u);
  }
}

TEST(ProtectedWrite, KeepsTheListOfAFileServerUnlessTheGroupChanges) {
  for (const bool refusesGroups : {false, true}) {
    const TestFolder folder;
    const IString main = folder.path(u"a");
    writeFile(main, "old");
    if (chown(systemPath(main).asChar(), -1, 12345) != 0) GTEST_SKIP() << "needs a second group";
    sServerList = "shared with one";
    sRefusesGroups = refusesGroups;
    EXPECT_TRUE(ProtectedWrite(main).write("new", 3));
    sRefusesGroups = false;
    // The list has to be set after the mode, which overwrites it. With another group it must not
    // be carried over at all. The exchange also empties the list, so that fchmod leaves it alone
    // in later tests.
    EXPECT_EQ(std::exchange(sServerList, ""), refusesGroups ? "of the mode" : "shared with one");
  }
}

TEST(ProtectedWrite, WritesOverAFileThatNoneMayReplace) {
  const Filename home = Filename(TestFolder().path()).dirname();
  // Each reason alone must lead to writing over the file: no new file may be made beside it,
  // something is mounted on it, or it belongs to someone else.
  for (bool* const reason : {&sRefusesNewFiles, &sIsMounted, &sIsSomeoneElse}) {
    const TestFolder folder;
    const IString main = folder.path(u"main");
    writeFile(main, "old and longer");
    // The sticky bit lets everybody write into the folder, but keeps them from replacing each
    // other's files there. Without it, belonging to someone else would be no obstacle.
    chmod(systemPath(folder.path()).asChar(), 01777);
    const char* const before = std::getenv("TMPDIR");
    const std::string temporary = before ? before : "";
    setenv("TMPDIR", folder.path().asUTF8(), true);  // someone else gets another folder there
    struct stat old, now;
    stat(systemPath(main).asChar(), &old);
    *reason = true;
    ProtectedWrite file(main);
    EXPECT_TRUE(file.init() && file.usesCopyStrategy());
    // Though TMPDIR is this very folder, the temporary file must lie in another one and not beside
    // `main`.
    EXPECT_NE(file.getTempFilename().dirname().getPath(), folder.path());
    EXPECT_TRUE(ProtectedWrite(main).write("new", 3));
    *reason = false;
    setenv("TMPDIR", temporary.c_str(), true);
    stat(systemPath(main).asChar(), &now);
    EXPECT_EQ(readFile(main), "new");
    // The same inode shows that the file was written over. A replacement would have brought a new
    // one.
    EXPECT_EQ(now.st_ino, old.st_ino);
  }
  File(home).deleteSelf(File::kOnlyIfEmpty);  // the process goes on with another
}

TEST(ProtectedWrite, WritesOverAFileOnlyWithRoomForAllAndOneAfterTheOther) {
  const TestFolder folder;
  const IString main = folder.path(u"main");
  writeFile(main, "old");
  const auto writeOver = [&] {
    ProtectedWrite file(main);
    file.useCopyStrategy();
    return file.write("new and longer", 14);
  };
  sIsFull = true;
  EXPECT_FALSE(writeOver());
  // Read when the ProtectedWrite in writeOver() is already destroyed, so its destructor must leave
  // errno as it was.
  EXPECT_EQ(errno, ENOSPC);
  sIsFull = false;
  EXPECT_EQ(readFile(main), "old");

  // flock() locks belong to the opened file and not to the process, so this one also holds up a
  // writer in another thread.
  Descriptor other(main, O_WRONLY);
  ASSERT_EQ(flock(other.get(), LOCK_EX), 0);
  std::thread second([&] { EXPECT_TRUE(writeOver()); });
  // Gives the second thread time to reach the lock. If it is slower, the check below proves less,
  // but doesn't fail.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(readFile(main), "old");
  other.close();
  second.join();
  EXPECT_EQ(readFile(main), "new and longer");
}

// The system gives a process 65530 maps, and no memory without them. Other things take 60,000 here.
TEST(ProtectedWrite, ManyFilesOfAnAssemblyLeaveTheProcessItsMemory) {
  constexpr int kTaken = 60'000, kFiles = 6000, kPage = 4096;
  // The pages can't be used at first. Making every other one readable gives neighbours different
  // rights, so the system can't join them, and each takes a map of its own.
  void* const pages = mmap(nullptr, kTaken * kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  for (int i = 1; i < kTaken; i += 2)
    mprotect(static_cast<char*>(pages) + i * kPage, kPage, PROT_READ);
  const TestFolder folder;
  // Declared after the folder and so destroyed before it, while the temporary files can still be
  // removed.
  std::vector<std::unique_ptr<ProtectedWrite>> files;
  // About 5,500 maps are left. If each of the 6,000 files kept one, they would run out before the
  // loop ends.
  for (int i = 0; i < kFiles; ++i) {
    files.push_back(std::make_unique<ProtectedWrite>(folder.path(u"a")));
    ASSERT_TRUE(files.back()->init() && files.back()->create());
  }
  void* const more = mmap(nullptr, kPage, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  EXPECT_NE(more, MAP_FAILED);
  munmap(more, kPage);
  munmap(pages, kTaken * kPage);
  EXPECT_TRUE(files.back()->finalize());
}

TEST(ProtectedWrite, SavesWhereTheDiskKnowsNoWaitButNotWhereItFails) {
  const TestFolder folder;
  // EINVAL and ENOTSUP say that the disk can't wait for the data, which is no reason to refuse
  // saving. EIO says that data may be lost.
  for (const int reason : {EINVAL, ENOTSUP, EIO}) {
    sDiskError = reason;
    EXPECT_EQ(ProtectedWrite(folder.path(u"a")).write("new", 3), reason != EIO);
    sDiskError = 0;
  }
}

TEST(ProtectedWrite, RefusesImpossiblePlaces) {
  const TestFolder folder;
  writeFile(folder.path(u"file"), "x");
  ProtectedWrite missing(folder.path(u"none/a")), inFile(folder.path(u"file/a")),
      onFolder(folder.path());
  // All three must fail for all three to run: the first success would end the || and leave the
  // others without a status.
  EXPECT_FALSE(missing.init() || inFile.init() || onFolder.init());
  EXPECT_EQ(missing.getStatus(), ProtectedWrite::kFolderMissing);
  EXPECT_EQ(inFile.getStatus(), ProtectedWrite::kNotAFolder);
  EXPECT_EQ(onFolder.getStatus(), ProtectedWrite::kNotWritable);
}

TEST(ProtectedWrite, WritesIntoWhatNoFileCanReplace) {
  const TestFolder folder;
  const IString fifo = folder.path(u"pipe"), device = folder.path(u"device");
  mkfifo(systemPath(fifo).asChar(), 0600);
  link(u"/dev/null", device);
  EXPECT_TRUE(ProtectedWrite(device).write("new", 3));
  EXPECT_FALSE(ProtectedWrite(IString(u"/dev/full")).write("new", 3));
  // Opening a pipe to write normally waits for a reader. ENXIO is the answer to those who won't
  // wait, so saving must not hang here.
  EXPECT_FALSE(ProtectedWrite(fifo).write("new", 3));  // nobody reads it
  EXPECT_EQ(errno, ENXIO);

  // Linux opens a pipe for both directions without waiting, so this descriptor serves as the
  // reader that was missing above.
  const Descriptor pipe(fifo, O_RDWR), file(folder.path(u"file"), O_RDWR | O_CREAT);
  ASSERT_EQ(file.write("old and longer", 14), 14u);
  // The file lives on through its descriptor but has no name left that a new file could take. The
  // path in /proc still leads to it.
  fileDelete(folder.path(u"file"));
  IString nameless;
  nameless.format("/proc/self/fd/%d", file.get());
  char text[8] = {};
  for (const IString& path : {fifo, nameless}) EXPECT_TRUE(ProtectedWrite(path).write("new", 3));
  EXPECT_EQ(read(pipe.get(), text, sizeof text), 3);
  EXPECT_STREQ(text, "new");
  // 3 bytes and not 14: the rest of the longer old text must be cut off.
  EXPECT_EQ(file.readAt(0, text, sizeof text), 3);
  EXPECT_STREQ(text, "new");

  FileStatus status;
  File::query(fifo, status);
  EXPECT_TRUE(status.exists() && !status.isFile());
  EXPECT_TRUE(doesFileExist(device));
}

TEST(ProtectedWrite, SurvivesWhoeverStopsReadingItsPipe) {
  const TestFolder folder;
  const IString fifo = folder.path(u"pipe");
  mkfifo(systemPath(fifo).asChar(), 0600);
  // Without O_NONBLOCK this would wait for a writer that only comes later. The next line makes
  // reading wait again.
  Descriptor pipe(fifo, O_RDONLY | O_NONBLOCK);
  fcntl(pipe.get(), F_SETFL, 0);
  std::thread reader([&] {
    // Reading gives 0 as long as no writer has opened the pipe. After the first byte the pipe is
    // closed, while the writer is still busy.
    for (char first; pipe.read(&first, 1) == 0;) std::this_thread::yield();
    pipe.close();
  });
  const std::string text(1 << 20, 'x');  // more than a pipe holds
  // The system answers writing to a pipe without readers with SIGPIPE, which would end the whole
  // test program. It must come back as a mere failure.
  EXPECT_FALSE(ProtectedWrite(fifo).write(text.data(), text.size()));
  reader.join();
}

TEST(MappedFile, ReadsOrFailsAlsoWhereASandboxForbidsTheUsualWay) {
  const TestFolder folder;
  for (const bool refuses : {false, true}) {
    sRefusesMemory = refuses;
    writeFile(folder.path(u"a"), std::string(10000, 'a') + "end");
    const Descriptor file(folder.path(u"a"), O_RDWR);
    const MappedFile map(file, 5000, 5003);
    char text[8] = {};
    // The map begins at 5000, so offset 5000 in it is byte 10000 of the file, where "end" begins.
    // Only 3 of the 8 bytes asked for are left.
    EXPECT_EQ(map.readAt(5000, text, sizeof text), 3);
    EXPECT_STREQ(text, "end");
    ASSERT_EQ(ftruncate(file.get(), 0), 0);
    // Touching mapped memory that the shortened file no longer reaches raises SIGBUS. Both ways of
    // reading must give -1 instead.
    EXPECT_EQ(map.readAt(5000, text, sizeof text), -1);
  }
  sRefusesMemory = false;
}

TEST(pictureFile, KnowsRareFormatsButNoOtherFiles) {
  using namespace std::string_view_literals;
  // The sv literals keep zero bytes that would end a plain C string. "\x1C" stands apart from
  // "ftyp" because the "f" would count as one more hexadecimal digit.
  for (const std::string_view start :
       {"P6\r\n12 7"sv, "PF\n196 196"sv, "P7\nWIDTH 1"sv, "\x59\xA6\x6A\x95\0\0"sv,
        "FORM\0\0\x18\x9CILBM"sv, "RIFF\1\0\0\0WEBP"sv,
        "\0\0\0\x1C"
        "ftypavif"sv,
        "\xFF\x4F\xFF\x51\0"sv, "/* XPM */"sv})
    EXPECT_TRUE(beginsLikePicture(start)) << start;
  // The counterparts of some pictures above: "RIFF" and "ftyp" also begin sounds and films, so the
  // letters after them must decide.
  for (const std::string_view start : {"-----BEGIN OPENSSH"sv, "ssh-rsa AAAA"sv, "#!/bin/sh"sv,
                                       "Password: x"sv, "PK\3\4"sv, "RIFF\1\0\0\0WAVE"sv,
                                       "\0\0\0\x1C"
                                       "ftypisom"sv,
                                       "SQLite format 3"sv, ""sv})
    EXPECT_FALSE(beginsLikePicture(start)) << start;
}

TEST(pictureFile, WaitsForAPictureThatAFileServerHasLent) {
  const TestFolder folder;
  const IString path = folder.path(u"a.png");
  writeFile(path, "GIF8");
  const Descriptor file(path, O_RDWR);
  // Static, because a signal handler can't capture anything.
  static int sLent;
  sLent = file.get();
  // Opening a file that is lent sends SIGIO to the holder and waits until it gives the file back,
  // which this handler does. It must be in place before the lease, since SIGIO ends a program that
  // doesn't handle it.
  const auto before = std::signal(SIGIO, [](int) { fcntl(sLent, F_SETLEASE, F_UNLCK); });
  if (fcntl(sLent, F_SETLEASE, F_WRLCK) == 0) {  // not every disk can
    EXPECT_TRUE(openPicture(path));
  }
  std::signal(SIGIO, before);
}

TEST(SearchPath, TakesTheFirstFolderThatHasTheFile) {
  const TestFolder folder;
  const IString a = folder.path(u"a"), b = folder.path(u"b");
  for (const IString& path : {a, b, b + u"/sub"}) Filename(path).makeDir();
  writeFile(b + u"/x", "x");
  writeFile(b + u"/sub/y", "y");
  SearchPath path;
  path.initialize();
  EXPECT_TRUE(path.addDirectoryToPath(b));
  EXPECT_TRUE(path.insertDirectoryInPath(a));
  EXPECT_FALSE(path.addDirectoryToPath(folder.path(u"none")));
  // `a` was inserted in front of `b`, though it came later. The missing folder was refused and
  // left no trace.
  EXPECT_EQ(path.getDirectories(), a + u';' + b);

  IString found;
  EXPECT_TRUE(path.findFile(found, u"x"));
  EXPECT_EQ(found, b + u"/x");
  // A whole path is accepted as it is. Here one string is both the name and the result, so it must
  // not be emptied before it is read.
  EXPECT_TRUE(path.findFile(found, found));
  // As in a shell, a name with a slash isn't looked for in the folders until actLikeShell(false).
  EXPECT_FALSE(path.findFile(found, u"sub/y"));
  path.actLikeShell(false);
  EXPECT_TRUE(path.findFile(found, u"sub/y"));
  EXPECT_TRUE(path.removeDirectoryFromPath(b));
  EXPECT_FALSE(path.findFile(found, u"x"));
  // A search that fails must not leave the path of the one before.
  EXPECT_TRUE(found.isEmpty());
}

}  // namespace
}  // namespace krOS
