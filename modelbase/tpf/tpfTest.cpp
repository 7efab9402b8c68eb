/*
 * Exercises unload files and model files end to end: blobs are moved out to an unload file, saved
 * into a model file, read back and loaded again, with full disks, overwritten or shortened files,
 * packages and changes of mode in between. The fixture shares one open unload file and one model
 * path among its helpers. written() leaves the offset of the blob's holder in modelOffset and
 * read() looks there, so a read must follow the write it belongs to, or set the offset itself.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <random>

#include "io/PackageFile.h"
#include "modelbase/tpf/TestPackets.h"
#include "modelbase/tpf/TestUnloadable.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_registry.h"

namespace krModelDefn {
namespace {

using kr::Reference;
using krString::CString;
using krString::IString;

class TPF : public testing::Test {
 protected:
  TPF() { unloadFile->open(); }

  std::int64_t unloadSize() const { return unloadFile->getUnload().tell(); }
  // The unload file has no name and isn't counted, while a temporary file left behind by a save
  // would be.
  int numFiles() const {
    const std::filesystem::directory_iterator files(folder.path().asUTF8());
    return static_cast<int>(std::distance(begin(files), end(files)));
  }

  // Points at a range chosen by hand, so that a test can name an offset without having written
  // anything there.
  struct place : tpf_delegate {
    place(tpf* file, std::int64_t offset, std::int64_t size) : tpf_delegate(file) {
      unloaded(offset, size);
    }
    bool load() override { return false; }
    bool unload() override { return false; }
  };

  // The blob's partition, if it is unloaded, and then the blob in place of a model.
  Reference<tpf> written(test_blob& blob) {
    const Reference<tpf> file = new tpf(path, tpfWriteMode);
    file->open();
    file->writeDynamicHeaderPartition(-1, 0);
    // Must come before the holder is written: the blob's delegate is stored with the offset of its
    // copy, and fails the file if there is none.
    blob.copyUnloadedData(*file);
    modelOffset = file->getUnload().tell();
    file->writeEntityToPartition(tpfModelPartition, newHolder(blob).get());
    // Still open, so that the caller can choose between close(), discard() and holdBack().
    return file;
  }
  Reference<test_blob> read(const Reference<tpf>& file) {
    // With a null file the place isn't valid(), so its destructor frees no partition. The file is
    // asked directly, past the check in tpf_delegate::readEntity.
    const place model(nullptr, modelOffset, 0);
    file->open();
    const Reference<entity> found = file->readEntityFromPartition(&model, tpfModelPartition);
    file->close();
    // The result takes its reference before found gives up its own. A missing entity or one of
    // another type gives null.
    return dynamic_cast<test_blob*>(found.get());
  }
  Reference<test_blob> read() { return read(new tpf(path, tpfReadMode)); }

  // Like a model, it writes its parts with references.
  static Reference<entity> newHolder(const entity& held) {
    // Passes true whatever it is given. It refers to the blob without owning it, so the blob must
    // outlive the holder.
    struct holder : entity {
      explicit holder(const entity& held) : held(held) {}
      void writeTPF(tpf_write_interface& out, bool) const override { held.writeTPF(out, true); }
      const entity& held;
    };
    return new holder(held);
  }

  // Declared before path and unloadFile, which are initialised from it, and therefore destroyed
  // after them.
  const krOS::TestFolder folder;
  const IString path = folder.path(u"model.tpf");
  test_blob::types types;
  Reference<tpf> unloadFile = new tpf(folder.path(u"unload"), tpfUnloadMode);
  std::int64_t modelOffset = 0;
};

TEST_F(TPF, UnloadingWritesOnlyWhatHasChanged) {
  test_blob a("first"), b("second");
  // Without a file, and with nothing written yet, unloading must fail and leave the data in
  // memory.
  EXPECT_FALSE(a.unloadToUnloadFile(nullptr) || !a.isLoaded());
  EXPECT_TRUE(a.unloadToUnloadFile(unloadFile.get()));
  EXPECT_FALSE(a.isLoaded());
  EXPECT_EQ(a.loaded(), "first");
  {
    const TestVariable otherEncoding("TOVRA_TPF_ASCII");
    EXPECT_TRUE(b.unloadToUnloadFile(unloadFile.get()));
  }
  const std::int64_t size = unloadSize();
  // Partitions are appended, so b, the last one written, ends where the file ends.
  EXPECT_EQ(b.getDelegate()->getOffset() + b.getDelegate()->getSize(), size);
  EXPECT_TRUE(a.unloadToUnloadFile(nullptr));  // it lies there already
  EXPECT_EQ(unloadSize(), size);

  a.set("changed");
  EXPECT_TRUE(a.unloadToUnloadFile(unloadFile.get()));
  // b lies behind a's outdated partition and must be unharmed by a's being written anew.
  EXPECT_EQ(b.loaded(), "second");
  EXPECT_EQ(a.loaded(), "changed");
}

// The file has no name, but the system lists it among the open ones.
std::int64_t sizeOnDisk(const IString& removedFile) {
  for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
    // With an error code, a link that can't be read gives an empty path, which matches nothing,
    // instead of an exception.
    std::error_code noLink;
    const auto target = std::filesystem::read_symlink(open.path(), noLink);
    struct stat info;
    if (target == std::string(removedFile.asUTF8()) + " (deleted)" &&
        stat(open.path().c_str(), &info) == 0)
      return info.st_blocks * 512;
  }
  return -1;
}

TEST_F(TPF, AnUnloadFileGivesUpTheSpaceOfWhatIsGoneAndNothingElse) {
  // The fixed seed gives the same sequence in every run, so a failing round can be repeated.
  std::mt19937 random(1);
  std::vector<std::pair<Reference<test_blob>, CString>> blobs(40);
  for (int i = 0; i < 3000; ++i) {
    auto& [blob, expected] = blobs[random() % blobs.size()];
    // An existing blob is checked in half of its rounds. Otherwise it gets new bytes, or a new
    // object takes its place, and both make its old partition useless.
    if (blob && random() % 2) {
      ASSERT_EQ(blob->loaded(), expected) << i;
    } else {
      expected = CString(random() % 100'000, char('a' + i % 26));
      if (blob && random() % 2)
        blob->set(expected);
      else
        blob = new test_blob(expected);
    }
    ASSERT_TRUE(blob->unloadToUnloadFile(unloadFile.get()));
  }
  // About 1500 rounds write 50,000 bytes on average, some 75 million in all, while the 40 blobs
  // alive hold less than 4 million. The gap between the two limits is space that was given back.
  EXPECT_GT(unloadSize(), 50'000'000);
  EXPECT_LT(sizeOnDisk(unloadFile->getFilename()), 25'000'000);
}

TEST_F(TPF, AFullDiskCostsNoUnloadedData) {
  test_blob earlier("earlier"), fresh(CString(5000, 'f')), changed("old");
  earlier.unloadToUnloadFile(unloadFile.get());
  changed.unloadToUnloadFile(unloadFile.get());
  changed.set(CString(5000, 'c'));
  const std::int64_t size = unloadSize();
  // Each amount is too small for 5000 bytes, so writing breaks off at once or midway. As a failed
  // partition is cut off again, size stays right for the next round.
  for (const int room : {0, 100, 3000, 3000}) {
    const FullDisk full(size + room);
    EXPECT_FALSE(fresh.unloadToUnloadFile(unloadFile.get()));
    EXPECT_FALSE(changed.unloadToUnloadFile(unloadFile.get()));
    EXPECT_EQ(unloadSize(), size);
    EXPECT_EQ(earlier.loaded(), "earlier");
    // Its partition is still in the file, so this needs no room even on the full disk.
    EXPECT_TRUE(earlier.unloadToUnloadFile(unloadFile.get()));
  }
  EXPECT_TRUE(fresh.unloadToUnloadFile(unloadFile.get()));
  EXPECT_TRUE(changed.unloadToUnloadFile(unloadFile.get()));
  EXPECT_EQ(fresh.loaded(), CString(5000, 'f'));
  EXPECT_EQ(changed.loaded(), CString(5000, 'c'));
}

TEST_F(TPF, UnloadedDataOutlivesSavingOverItsFile) {
  for (const bool inPlace : {false, true}) {
    const TestVariable strategy("VINDO_PROTECTED_WRITE_USE_COPY", inPlace);
    test_blob original("mesh"), other(CString(9000, 'o'));
    original.unloadToUnloadFile(unloadFile.get());
    ASSERT_TRUE(written(original)->close());
    const Reference<test_blob> first = read();
    ASSERT_TRUE(first && !first->isLoaded());
    // Copies first's data out of the very file that this save replaces. Afterwards first points
    // into content that no longer has a name, and the next save does the same to second.
    ASSERT_TRUE(written(*first)->close());
    const Reference<test_blob> second = read();
    ASSERT_TRUE(written(other)->close());

    for (test_blob* blob : {&original, first.get(), second.get()})
      EXPECT_EQ(blob->loaded(), "mesh");
    EXPECT_EQ(read()->loaded(), other.loaded());
  }
}

TEST_F(TPF, ASaveThatFailsAnywhereLeavesTheOldFile) {
  test_blob old("old"), blob(CString(2000, 'n'));
  blob.unloadToUnloadFile(unloadFile.get());
  written(blob)->close();
  const std::int64_t size = ioBufferedStream::fileSize(path);
  written(old)->close();
  const std::string before = krOS::readFile(path);
  // The room shrinks by 211 bytes a time from one byte too few, so that the save fails at many
  // different places.
  for (std::int64_t room = size - 1; room >= 0; room -= 211) {
    const FullDisk full(room);
    const Reference<tpf> file = written(blob);
    // Clears the status only; close() must still know that something failed since the file was
    // opened.
    file->resetStatus();
    EXPECT_FALSE(file->close()) << room;
  }
  written(blob)->discard();
  EXPECT_EQ(krOS::readFile(path), before);
  EXPECT_EQ(numFiles(), 1);

  const Reference<tpf> held = written(blob);
  held->holdBack();
  EXPECT_TRUE(held->close());
  EXPECT_EQ(krOS::readFile(path), before);
  EXPECT_TRUE(held->putInPlace());
  EXPECT_EQ(read()->loaded(), blob.loaded());
}

// Each blob lies in one of two files, in its own order, and may be asked for twice.
TEST_F(TPF, UnloadedDataIsCopiedOnceHoweverItLies) {
  const Reference<tpf> otherFile = new tpf(folder.path(u"other"), tpfUnloadMode);
  otherFile->open();
  std::mt19937 random(1);
  std::vector<std::pair<Reference<test_blob>, CString>> blobs;
  kr::vector<const tpf_delegate*> delegates;
  std::int64_t size = 0;
  for (int i = 0; i < 300; ++i) {
    // Every fiftieth blob, six in all, may have up to 600,000 bytes; the others stay below 3000
    // and may be empty.
    const CString bytes(random() % (i % 50 ? 3000 : 600'000), char('a' + i % 26));
    const Reference<test_blob> blob = new test_blob(bytes);
    ASSERT_TRUE(blob->unloadToUnloadFile((random() % 10 ? unloadFile : otherFile).get()));
    blobs.emplace_back(blob, bytes);
    delegates.append(blob->getDelegate());
    size += blob->getDelegate()->getSize();
  }
  // Swaps disturb the order within the files, and the insertions below name some delegates twice.
  for (int i = 0; i < 20; ++i) std::swap(delegates[random() % 300], delegates[random() % 300]);
  for (int i = 0; i < 20; ++i)
    delegates.insert(delegates.begin() + random() % 300, delegates[random() % 300]);

  const Reference<tpf> file = new tpf(path, tpfWriteMode);
  file->open();
  EXPECT_TRUE(file->copyPartitions(delegates) && file->copyPartitions(delegates));
  // No header was written here, so the position is the sum of the partitions, each counted once
  // despite the duplicates and the second call.
  EXPECT_EQ(file->getUnload().tell(), size);
  std::vector<std::int64_t> places;
  for (const auto& [blob, bytes] : blobs) {
    places.push_back(file->getUnload().tell());
    file->writeEntityToPartition(tpfModelPartition, newHolder(*blob).get());
  }
  ASSERT_TRUE(file->close());
  for (int i = 0; i < 300; ++i) {
    // read() looks for the holder here, and written() wasn't used to set it.
    modelOffset = places[i];
    const Reference<test_blob> found = read();
    ASSERT_TRUE(found && !found->isLoaded()) << i;
    ASSERT_EQ(found->loaded(), blobs[i].second) << i;
  }
}

TEST_F(TPF, AnotherModelCopiedIntoTheFileIsNotTakenForTheOldOne) {
  test_blob mine("mine"), others("none");
  for (test_blob* const blob : {&mine, &others}) blob->unloadToUnloadFile(unloadFile.get());
  written(others)->close();
  const std::string other = krOS::readFile(path);
  written(mine)->close();
  // Two objects from the same file: one stays unloaded, the other has its data in memory before
  // the file changes.
  const Reference<test_blob> unloaded = read(), loaded = read();
  EXPECT_EQ(loaded->loaded(), "mine");
  // Opened without truncation or replacement, so the bytes change within the same file that the
  // two objects point into.
  const krOS::Descriptor file(path, O_WRONLY);
  ASSERT_EQ(file.write(other.data(), other.size()), other.size());

  EXPECT_EQ(unloaded->loaded(), "(lost)");
  const Reference<tpf> copy = new tpf(folder.path(u"copy"), tpfWriteMode);
  copy->open();
  EXPECT_FALSE(unloaded->copyUnloadedData(*copy));
  // The partition it came from can't be relied on any more, so the data may leave memory only for
  // a new place.
  EXPECT_FALSE(loaded->unloadToUnloadFile(nullptr));
  EXPECT_TRUE(loaded->unloadToUnloadFile(unloadFile.get()));
  EXPECT_EQ(loaded->loaded(), "mine");
}

TEST_F(TPF, WhatCouldNotBeCopiedIsNotTakenForCopied) {
  test_blob blob(CString(5000, 'b'));
  blob.unloadToUnloadFile(unloadFile.get());
  written(blob)->close();
  const Reference<test_blob> found = read();
  // Cuts the file in the midst of the blob's 5000 bytes, while found still points to all of them.
  std::filesystem::resize_file(path.asUTF8(), 2000);
  const Reference<tpf> copy = new tpf(folder.path(u"copy"), tpfWriteMode);
  copy->open();
  EXPECT_FALSE(found->copyUnloadedData(*copy));
  // The failed attempt must leave no record of a copy, or the second one would wrongly succeed.
  EXPECT_FALSE(copy->holdsDataOf(*found->getDelegate()) || found->copyUnloadedData(*copy));

  constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();
  // The first range ends exactly at kMost, since 100 + (kMost - 100) = kMost, which valid() still
  // accepts. The second begins there, and adding its 200 would overflow.
  const place damaged(unloadFile.get(), 100, kMost - 100), next(unloadFile.get(), kMost, 200);
  EXPECT_FALSE(copy->copyPartitions({&damaged, &next}));
  EXPECT_FALSE(copy->close());
}

TEST_F(TPF, ADelegateIsNotWrittenWithoutItsData) {
  test_blob blob("data");
  blob.unloadToUnloadFile(unloadFile.get());
  // Nothing was copied into this output, so the delegate has no offset to store there.
  EXPECT_EQ(TestPackets().write([&](auto& out) { out.writePart(blob.getDelegate()); }),
            tpfInternalError);
  EXPECT_EQ(TestPackets().copyOf(blob)->loaded(), "data");  // in its own packet
  EXPECT_FALSE(blob.isLoaded());
}

TEST_F(TPF, UnloadedDataIsLoadedFromAPackage) {
  for (const bool compressed : {false, true}) {
    test_blob blob("packed");
    blob.unloadToUnloadFile(unloadFile.get());
    written(blob)->close();
    ioPackageFile package;
    package.open(folder.path(u"package"));
    package.addEntry(path, u"master", compressed);
    package.update();
    const ioPackageFileEntry& entry = *package.getEntry(u"master");
    EXPECT_TRUE(isFileTPF(&entry));
    // A package entry can only be read, so opening it for writing must fail.
    EXPECT_FALSE(Reference(new tpf(entry, tpfWriteMode))->open());
    const Reference<test_blob> found = read(new tpf(entry, tpfReadMode));
    package.close();
    // Loaded only now that the package is closed, through the file that the delegate holds.
    EXPECT_EQ(found->loaded(), "packed");
  }
}

TEST_F(TPF, ModesSignalsAndTheRegistry) {
  struct log {
    void closed(tpf*) { text += 'c'; }
    // The mode is read inside the callback, so it must be set before the signal is sent.
    void reopened(tpf* file) { text += file->getFileMode() == tpfReadMode ? 'r' : 'u'; }
    std::string text;
  } log;
  unloadFile->closedSignal.addCallback(new krRTB::MemberFunction(&log, &log::closed));
  unloadFile->reopenedSignal.addCallback(new krRTB::MemberFunction(&log, &log::reopened));
  const tpf_registry& registry = tpf_registry::getInstance();
  const int numListed = registry.getNumFiles(), numOpen = registry.getNumOpenFiles();

  EXPECT_TRUE(unloadFile->reopenForRead() && unloadFile->reopenForUnload() && unloadFile->close());
  EXPECT_FALSE(unloadFile->close());
  EXPECT_EQ(registry.getNumOpenFiles(), numOpen - 1);
  EXPECT_TRUE(unloadFile->reopenForUnload());
  unloadFile.reset();
  // The two reopenings give "cr" and "cu", close() gives "c", the failed close() nothing, the last
  // reopening "u", and the destruction "c".
  EXPECT_EQ(log.text, "crcucuc");
  EXPECT_EQ(registry.getNumFiles(), numListed - 1);
  EXPECT_EQ(numFiles(), 0);
}

}  // namespace
}  // namespace krModelDefn
