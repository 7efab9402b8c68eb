/*
 * Tests the archive through its public methods and by looking at its bytes on disk: what survives
 * an update, how entries are read and positioned, which names and files are refused, and what is
 * left after damage, competing writers or a full disk. Each test gets its own folder and archive
 * path, and the helpers add a string as an entry and read it back.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <string>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/TestFolder.h"

namespace {

using krString::IString;

class PackageFileTest : public testing::Test {
 protected:
  krUtil::Error add(ioPackageFile& package, const IString& name, const std::string& data,
                    bool compress) {
    // The same source file is overwritten for each entry, so its contents and time are only those
    // of the latest addition.
    krOS::writeFile(folder.path(u"source"), data);
    return package.addEntry(folder.path(u"source"), name, compress);
  }

  // The entry's bytes, or "status n".
  std::string get(const ioPackageFile& package, const IString& name) {
    const ioPackageFileEntry* const entry = package.getEntry(name);
    ioBufferedStreamInput input;
    input.openPackageFileEntry(entry);
    // A missing entry gives an empty buffer, and the status of the stream then tells of the
    // failure.
    std::string data(entry ? entry->getSize() : 0, 0);
    data.resize(input.readData(data.data(), data.size()));
    if (input.getStatus() == 0) return data;
    return "status " + std::to_string(input.getStatus());
  }

  const krOS::TestFolder folder;
  const IString path = folder.path(u"package");
  // 600003 bytes take several rounds of the copying loop, and the different end shows whether a
  // position near it is right.
  const std::string large = std::string(600000, 'x') + "end";
};

TEST_F(PackageFileTest, KeepsWhatWasUpdated) {
  krOS::FileStatus added;
  {
    ioPackageFile package;
    ASSERT_EQ(package.open(path).num(), 0);
    EXPECT_EQ(add(package, u"\\a\\b", "one", false).num(), 0);
    // Asked for now, because the next add() writes the source file again and changes its time.
    krOS::File::query(folder.path(u"source"), added);
    EXPECT_EQ(add(package, u"c", large, true).num(), 0);
    // Additions can't be found before update().
    EXPECT_EQ(package.getEntry(u"c"), nullptr);
    EXPECT_EQ(package.update().num(), 0);
    EXPECT_EQ(get(package, u"a/b"), "one");
    add(package, u"c", "two", false);
    package.update();
    // Never updated, so closing the archive at the end of the block drops it.
    add(package, u"lost", "x", false);
  }
  ioPackageFile package;
  ASSERT_EQ(package.open(path).num(), 0);
  EXPECT_EQ(get(package, u"a\\b"), "one");
  EXPECT_EQ(get(package, u"c"), "two");
  EXPECT_EQ(get(package, u"lost"), "status 1");
  EXPECT_EQ(package.getEntry(u"a/b")->getPackage(), &package);
  EXPECT_EQ(package.getEntry(u"a/b")->getTimeStamp(), added.getLastModifiedDate());
}

TEST_F(PackageFileTest, EntriesAreStreamsWithPositions) {
  const krOS::OpenFileLimit few(16);  // so that the entry's descriptor is released
  ioPackageFile package;
  package.open(path);
  // The second round replaces the stored entry by a compressed one of the same name.
  for (const bool compress : {false, true}) {
    add(package, u"e", large, compress);
    package.update();
    ioBufferedStreamInput input;
    input.openPackageFileEntry(package.getEntry(u"e"));
    char text[4] = "";
    // Goes backward and forward, and to the place already reached: after 3 bytes from 0 the stream
    // stands at 3. For the compressed entry, each way back means decompressing from the start
    // again.
    for (const int at : {600000, 3, 599999, 0, 3, 600000}) {
      if (at == 0) input.releaseDescriptor();
      EXPECT_TRUE(input.seek(at));
      EXPECT_EQ(input.tell(), at);
      input.readData(text, 3);
      EXPECT_EQ(text, large.substr(at, 3));
    }
    input.seek(-1);
    EXPECT_EQ(input.readChar(), -1);
    EXPECT_EQ(input.getStatus(), ioBufferedStream::kEndOfData);
  }
}

TEST_F(PackageFileTest, RefusesNamesThatLeadOutAndFilesThatCannotBeAdded) {
  ioPackageFile package;
  package.open(path);
  for (const char16_t* name : {u"", u"/", u"..", u"a/../../b", u"..\\b", u"//etc/x", u"C:\\x"})
    EXPECT_EQ(add(package, name, "x", false).num(), 1) << IString(name).asUTF8();
  // Two dots are only refused as a whole step, not as part of a name.
  EXPECT_EQ(add(package, u"..a/b..", "x", false).num(), 0);
  EXPECT_EQ(package.addEntry(folder.path(u"none"), u"x", false).num(), 1);
  EXPECT_EQ(package.addEntry(path, u"x", false).num(), 1);  // would never end
}

TEST_F(PackageFileTest, RefusesDamagedFilesAndLeavesThemAlone) {
  {
    ioPackageFile package;
    package.open(path);
    add(package, u"name", "content", false);
    package.update();
  }
  const std::string whole = krOS::readFile(path);
  const std::size_t content = whole.find("content");
  // The first half of the rounds cuts the file to each shorter length, down to nothing. The second
  // half flips one bit in each byte in turn.
  for (std::size_t i = 0; i < 2 * whole.size(); ++i) {
    std::string file = whole;
    if (i < whole.size())
      file.resize(i);
    else
      file[i - whole.size()] ^= 1;
    krOS::writeFile(path, file);
    ioPackageFile package;
    const int code = package.open(path).num();
    const std::size_t flipped = i - whole.size();
    // The directory is still right, so the archive opens, and the damage only shows when the entry
    // is read.
    if (i >= whole.size() && flipped >= content && flipped < content + 7) {
      EXPECT_EQ(code, 0);
      EXPECT_EQ(get(package, u"name"), "status 7");
    } else if (i < whole.size() || flipped < 49 || flipped >= content + 7) {
      EXPECT_EQ(code, 1) << i;
      EXPECT_EQ(package.getEntry(u"name"), nullptr);
    }
    package.close();
    // Neither opening nor closing may change a refused file, not even an empty one.
    EXPECT_EQ(krOS::readFile(path), file);
  }
}

TEST_F(PackageFileTest, RefusesStoredNamesThatLeadOut) {
  {
    ioPackageFile package;
    package.open(path);
    add(package, u".._x", "content", false);
    package.update();
  }
  std::string file = krOS::readFile(path);
  // Turns the stored name into one with a ".." step, which addEntry() would not have let through.
  file[file.find(".._x") + 2] = '\\';
  // The header's 20 digits start at byte 28, and the checksum is the last 4 bytes of the file.
  const std::size_t directory = std::stoull(file.substr(28, 20)), end = file.size() - 4;
  const auto* const bytes = reinterpret_cast<const unsigned char*>(file.data());
  // With a matching checksum, only the test of the name can still refuse the archive.
  const std::uint32_t checksum = crc32_z(0, bytes + directory, end - directory);
  for (int i = 0; i < 4; ++i) file[end + i] = static_cast<char>(checksum >> 8 * i);
  krOS::writeFile(path, file);
  EXPECT_EQ(ioPackageFile().open(path).num(), 1);
}

TEST_F(PackageFileTest, OneWriterAtATimeLosesNoEntries) {
  ioPackageFile first, second;
  first.open(path);
  second.open(path);
  EXPECT_EQ(add(first, u"a", "one", false).num(), 0);
  // The first archive holds the lock since its addition.
  EXPECT_EQ(add(second, u"b", "two", false).num(), 1);
  first.update();
  first.close();
  // The lock is free now, but the header points to another directory than the one read here. Only
  // opening again helps.
  EXPECT_EQ(add(second, u"b", "two", false).num(), 1);  // it doesn't know of the other's entry
  second.open(path);
  EXPECT_EQ(add(second, u"b", "two", false).num(), 0);
  second.update();
  EXPECT_EQ(get(second, u"a") + get(second, u"b"), "onetwo");
}

TEST_F(PackageFileTest, AFullDiskLeavesTheArchiveAsItWas) {
  ioPackageFile package;
  package.open(path);
  add(package, u"a", "first", false);
  package.update();
  const std::string before = krOS::readFile(path);
  krOS::writeFile(folder.path(u"large"), large);
  {
    // Less than the large file needs, so the addition breaks off while its contents are written.
    const krOS::SizeLimit limit(1000);
    EXPECT_EQ(package.addEntry(folder.path(u"large"), u"b", false).num(), 1);
    EXPECT_EQ(package.update().num(), 0);  // there is nothing new
    package.close();
  }
  EXPECT_EQ(krOS::readFile(path), before);

  package.open(path);
  // These contents fit under the limit below, so that it is the directory that fails.
  EXPECT_EQ(add(package, u"b", std::string(500, 'x'), false).num(), 0);
  {
    // Only 10 bytes are left after the 500 of the entry. The update fails before it touches the
    // header, and close() restores the old length.
    const krOS::SizeLimit limit(before.size() + 510);  // no room for the directory
    EXPECT_EQ(package.update().num(), 1);
  }
  package.close();
  EXPECT_EQ(krOS::readFile(path), before);
}

}  // namespace
