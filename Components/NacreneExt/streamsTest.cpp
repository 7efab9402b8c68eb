/*
 * Tests the memory stream's moves, gaps and buffer handover, and the file stream's detaching,
 * truncation and error reports. The moves are checked from a table, with a fresh stream for each
 * entry and operation. Write failures are provoked with /dev/full, so the system must have that
 * device.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "Components/NacreneExt/FileDataStream.h"
#include "Components/NacreneExt/VQCMemStream.h"
#include "krOS/TestFolder.h"

namespace NacreneExt {
namespace {

using namespace core::io;

// Shortens the text to what was really read, so that short reads can be compared too.
std::string readSome(IDataReader& stream, std::size_t size) {
  std::string text(size, 0);
  text.resize(stream.read(text.data(), size));
  return text;
}

TEST(VQCMemStream, MovesWithinTenBytesFromTheFourth) {
  using Move = std::int64_t (VQCMemStream::*)(std::int64_t, teStreamPosition);
  const Move moves[] = {&VQCMemStream::rseek, &VQCMemStream::rfind, &VQCMemStream::wseek,
                        &VQCMemStream::wfind};
  // The positions are those after rseek, rfind, wseek and wfind, starting from 3 of 10. For {5, 2}
  // the target is 10 + 5 = 15: rseek stops at 10, rfind stays at 3, and the writing moves reach
  // 15. The last case has an unknown `whence`.
  const struct {
    int offset, whence, positions[4];
  } cases[] = {{7, 0, {7, 7, 7, 7}},   {-5, 0, {0, 3, 0, 3}}, {100, 0, {10, 3, 100, 100}},
               {2, 1, {5, 5, 5, 5}},   {-4, 2, {6, 6, 6, 6}}, {5, 2, {10, 3, 15, 15}},
               {-20, 2, {0, 3, 0, 3}}, {6, 7, {6, 3, 3, 3}}};
  for (const auto& c : cases)
    for (int i = 0; i < 4; ++i) {
      const Move move = moves[i];
      VQCMemStream stream;
      stream.write("0123456789", 10);
      stream.rseek(3, fromStart);
      EXPECT_EQ((stream.*move)(c.offset, teStreamPosition(c.whence)), c.positions[i])
          << c.offset << " from " << c.whence << ", operation " << i;
      // Moving beyond the end may lengthen the buffer but must not add data.
      EXPECT_EQ(stream.dataSize(), 10u);
    }
}

TEST(VQCMemStream, GivesBackWhatWasWritten) {
  VQCMemStream stream;
  stream.openForWrite();
  stream.wseek(2, fromStart);
  stream.write("abc", 3);
  // Writing left the shared position at 5, the end of the data.
  EXPECT_EQ(readSome(stream, 9), "");
  char start[3];
  EXPECT_TRUE(stream.fill(start, 3));
  EXPECT_EQ(std::string(start, 3), std::string("\0\0a", 3));
  stream.rseek(3, fromStart);
  EXPECT_EQ(readSome(stream, 9), "bc");

  stream.open(4);  // cuts the data too
  EXPECT_EQ(readSome(stream, 9).size(), 4u);
  // The argument is evaluated first, so the stream is already empty when it takes its own block
  // back. That block has exactly 4 bytes because of the open(4) above.
  stream.open(stream.releaseBufferToCaller(), 4);
  EXPECT_EQ(readSome(stream, 9), std::string("\0\0ab", 4));
}

struct Attachment : IDataAttachment {
  bool mayDetach() override { return agrees; }
  bool mayReattach() override { return agrees; }
  void detached(bool succeeded) override { log += succeeded ? "D" : "d"; }
  void reattached(bool succeeded) override { log += succeeded ? "R" : "r"; }
  bool agrees = false;
  std::string log;
};

TEST(FileDataStream, ResumesAfterDetachingAndCutsAtThePosition) {
  const krOS::TestFolder folder;
  FileDataStream stream(folder.path(u"f").asWChar(), u"wb+", 4096);
  ASSERT_TRUE(stream.open());
  stream.write("0123456789", 10);
  stream.rseek(4, fromStart);
  Attachment attachment;
  EXPECT_FALSE(stream.detachFromRead(&attachment));
  attachment.agrees = true;
  EXPECT_TRUE(stream.detachFromRead(&attachment));
  EXPECT_FALSE(stream.availableToRead());
  EXPECT_TRUE(stream.reattachToRead(&attachment));
  // The refused detachment logs "d", the granted one "D" and the return "R".
  EXPECT_EQ(attachment.log, "dDR");
  EXPECT_EQ(readSome(stream, 2), "45");

  // Two bytes read from position 4 lead to 6, so "x" replaces the "6" and the file is cut at 7.
  stream.wseek(0, fromCurrent);
  stream.write("x", 1);
  EXPECT_TRUE(stream.truncate());
  EXPECT_EQ(krOS::readFile(folder.path(u"f")), "012345x");
}

TEST(FileDataStream, TellsOfFailures) {
  FileDataStream buffered(u"/dev/full", u"wb", 4096);
  ASSERT_TRUE(buffered.open());
  buffered.write("a", 1);
  // The buffer held the byte back, so the full device shows only now. The second close has nothing
  // left to write.
  EXPECT_FALSE(buffered.close());
  EXPECT_TRUE(buffered.close());

  // Without a buffer the write itself meets the full device and throws.
  FileDataStream direct(u"/dev/full", u"wb", 0);
  ASSERT_TRUE(direct.open());
  testing::internal::CaptureStderr();
  char byte;
  EXPECT_THROW(direct.write("a", 1), core::IOException);
  EXPECT_THROW(direct.read(&byte, 1), core::IOException);
  EXPECT_THROW(direct.fill(&byte, 1), core::NotImplementedException);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "File write error\nFile read error\nFileDataStream::fill is not implemented\n");
}

}  // namespace
}  // namespace NacreneExt
