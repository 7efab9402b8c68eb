/*
 * Tests the buffered streams by writing data and reading it back: under all combinations of
 * layers, with and without a thread pool, after seeks and cuts, and through another stream. The
 * fixture provides the one path that most tests write and read. Damaged files, a full device and a
 * broken connection show which status a failure leaves.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "io/BufferedStream.h"
#include "krOS/TestFolder.h"
#include "krThread/Pool.h"

namespace {

// Half noise, half repetition, so that some compressed blocks are stored as they are.
std::string makeData(int size) {
  // The size is the seed, so a given size yields the same data in every run.
  std::mt19937 random(size);
  std::string data(size, 'a');
  for (int i = 0; i < size / 2; ++i) data[i] = static_cast<char>(random());
  return data;
}

class BufferedStreamTest : public testing::Test {
 protected:
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"file");
};

TEST_F(BufferedStreamTest, LayersGiveBackWhatWentIn) {
  // The last size is no multiple of the step below: 1000003 bytes go out as three pieces of 300007
  // and one of 99982. With size 0 the layers are switched on and off around nothing.
  for (const int size : {0, 1, 65536, 262144, 1000003}) {
    const std::string data = makeData(size);
    // Bit 1 stands for the checksum and bit 2 for compression, so 3 has both.
    for (const int layers : {0, 1, 2, 3}) {
      ioBufferedStreamOutput output;
      output.openFile(path);
      output.writeString("head\n");
      if (layers & 1) output.checksum(true);
      if (layers & 2) output.compress(true);
      for (int i = 0; i < size; i += 300007) {
        output.writeData(data.data() + i, std::min(300007, size - i));
        // A flush amid a layer's data must not disturb what the reader gets.
        if (i == 0) output.flush();
      }
      if (layers & 2) output.compress(false);
      if (layers & 1) output.checksum(false);
      EXPECT_EQ(output.tell(), krOS::readFile(path).size() + (output.flush(), 0) * 0);
      output.printf("tail %d\n", 7);
      output.close();
      ASSERT_EQ(output.getStatus(), 0);

      // The second pass reads only a third of a layer's data. Switching the layers off must then
      // skip the rest, or the next line would not be the tail.
      for (const bool readsAll : {true, false}) {
        ioBufferedStreamInput input;
        input.openFile(path);
        char line[10];
        EXPECT_EQ(input.readLine(line, sizeof line), 5);
        if (layers & 1) input.checksum(true);
        if (layers & 2) input.compress(true);
        // Seeking is refused while a layer is on. Without one it succeeds, and the next line
        // returns behind the 5 bytes of "head\n".
        EXPECT_EQ(input.seek(0), layers == 0);
        if (layers == 0) input.seek(5);
        std::string copy(readsAll || layers == 0 ? size : size / 3, 0);
        for (int i = 0, n = copy.size(); i < n; i += 70001)
          input.readData(copy.data() + i, std::min(70001, n - i));
        EXPECT_TRUE(data.compare(0, copy.size(), copy) == 0);
        if (layers & 2) input.compress(false);
        if (layers & 1) input.checksum(false);
        EXPECT_EQ(input.readLine(line, sizeof line), 7);
        EXPECT_STREQ(line, "tail 7\n");
        // Reading exactly up to the end is no failure; it takes the further readChar() to set
        // kEndOfData.
        EXPECT_EQ(input.getStatus(), 0);
        EXPECT_EQ(input.readChar(), -1);
        EXPECT_EQ(input.getStatus(), ioBufferedStream::kEndOfData);
      }
    }
  }
}

TEST_F(BufferedStreamTest, ThreadsDontChangeWhatIsWrittenAndRead) {
  const std::string data = makeData(5'000'003);
  const auto write = [&] {
    ioBufferedStreamOutput output;
    output.openFile(path);
    output.compress(true);
    // Writes 1,000,000 bytes, then the remaining 4,000,003, with a flush after each.
    for (const int begin : {0, 1'000'000}) {
      output.writeData(data.data() + begin, begin == 0 ? 1'000'000 : int(data.size()) - begin);
      output.flush();
    }
    output.close();
    EXPECT_EQ(output.getStatus(), 0);
    return krOS::readFile(path);
  };
  // Written before the pool is installed, as the measure for the run with threads. The reads
  // further down all happen with the pool.
  const auto alone = write();
  krThread::Pool pool(3);
  krUtil::ThreadPool::install(&pool);
  EXPECT_TRUE(write() == alone);

  const auto read = [&](std::string file) {
    krOS::writeFile(path, file + "tail");
    ioBufferedStreamInput input;
    input.openFile(path);
    input.compress(true);
    std::string copy(data.size(), 0);
    // The pieces grow as 1, 3, 9, 27 and so on, so that both tiny and very large reads occur at
    // varying places.
    for (int at = 0, n = 1; input.getStatus() == 0 && at < int(data.size()); at += n, n = 3 * n)
      input.readData(copy.data() + at, std::min(n, int(data.size()) - at));
    input.compress(false);
    // The contents count only if no failure was reported. Then the "t" of the tail must follow
    // directly.
    EXPECT_TRUE(input.getStatus() != 0 || (copy == data && input.readChar() == 't'));
    return input.getStatus();
  };
  EXPECT_EQ(read(alone), 0);
  const std::size_t place = alone.size() - 1000;  // among the packed blocks
  std::string damaged = alone;
  damaged[place] ^= 1;
  EXPECT_EQ(read(damaged), ioBufferedStream::kBadCompression);
  // read() appends "tail" behind the cut, so the reader may meet bad data or too little of it. Any
  // failure will do, but not success.
  EXPECT_NE(read(alone.substr(0, place)), 0);
}

TEST_F(BufferedStreamTest, SeeksToAnyPosition) {
  const std::string data = makeData(700000);
  ioBufferedStreamOutput output;
  output.openFile(path);
  output.writeData(data.data(), data.size());
  EXPECT_TRUE(output.seek(3));
  // Replaces the byte at 3. The "!" further down goes behind the 700000 bytes, which makes 700001.
  output.writeChar('#');
  EXPECT_EQ(output.tell(), 4);
  output.seek(-1);
  output.writeChar('!');
  output.close();

  ioBufferedStreamInput input;
  input.openFile(path);
  std::mt19937 random(1);
  std::string part(300000, 0);
  for (int i = 0; i < 200; ++i) {
    // For the second hundred rounds the file has neither a descriptor nor a name. The seek in each
    // round is also what releaseDescriptor() requires before reading on.
    if (i == 100) {
      const krOS::OpenFileLimit few(12);  // some are left for the sanitizer
      input.releaseDescriptor();
      krOS::fileDelete(path);
    }
    // Starting at 4 or later avoids the "#", which differs from `data`. Odd rounds read fewer than
    // 100 bytes, even ones up to 299999.
    const int at = 4 + random() % 699000, n = random() % (i % 2 ? 100 : 300000);
    // If the round before ran into the end, this seek also has to clear kEndOfData.
    EXPECT_TRUE(input.seek(at));
    EXPECT_EQ(input.tell(), at);
    const int got = input.readData(part.data(), n);
    EXPECT_EQ(got, std::min(n, 700001 - at));
    // The "!" at 700000 is not in `data`, so the comparison stops before it although `got` may
    // include it.
    EXPECT_TRUE(data.compare(at, std::min(got, 700000 - at), part, 0, std::min(got, 700000 - at)) ==
                0);
  }
  input.seek(-1);
  EXPECT_EQ(input.tell(), 700001);
  input.seek(3);
  EXPECT_EQ(input.readChar(), '#');
}

TEST_F(BufferedStreamTest, KeepsItsFirstFailure) {
  ioBufferedStreamInput input;
  // Nothing has been written to this path yet, so the file is missing.
  input.openFile(path);
  EXPECT_EQ(input.getStatus(), ioBufferedStream::kCannotOpen);
  EXPECT_EQ(input.readChar(), -1);
  EXPECT_EQ(input.getStatus(), ioBufferedStream::kCannotOpen);

  ioBufferedStreamOutput full;
  full.openFile(u"/dev/full");
  full.writeString("x");
  // The byte is still in the buffer; only close() brings it to the full device.
  EXPECT_EQ(full.getStatus(), 0);
  full.close();
  EXPECT_EQ(full.getStatus(), ioBufferedStream::kDiskFull);
}

TEST_F(BufferedStreamTest, OpenInputSeesWhatReplacedACutOffEnd) {
  ioBufferedStreamOutput output;
  output.openFile(path);
  output.writeString("kept|lost");
  output.flush();
  ioBufferedStreamInput input;
  input.openFile(path);
  // Makes the input read ahead, so that it holds the old "lost" until resetStatus() forgets it.
  EXPECT_EQ(input.readChar(), 'k');

  output.compress(true);
  output.writeString("never written");
  // Drops the open compression layer with its text and leaves "kept|".
  EXPECT_TRUE(output.truncate(5));
  output.writeString("new|lost");
  EXPECT_TRUE(output.truncate(8));  // within the buffer
  // Only the 8 bytes of "kept|new" remain, so a cut at 9 has to fail.
  EXPECT_FALSE(output.truncate(9));
  output.close();

  input.resetStatus();
  char text[20];
  input.readLine(text, sizeof text);
  EXPECT_STREQ(text, "ept|new");
}

// Answers each request in full and remembers how much was asked for.
struct Counting : krOS::IOStream {
  std::string data;
  std::size_t taken = 0;
  int codeAtEnd = 4;
  krUtil::Error read(void* buffer, std::size_t size, std::size_t* got) override {
    *got = std::min(size, data.size() - taken);
    data.copy(static_cast<char*>(buffer), *got, taken);
    taken += *got;
    // A short answer still hands over its bytes, together with the code.
    return *got == size ? krUtil::Error() : krUtil::Error(codeAtEnd, "closed");
  }
  krUtil::Error write(const void* buffer, std::size_t size, std::size_t*) override {
    data.append(static_cast<const char*>(buffer), size);
    return krUtil::Error();
  }
};

TEST_F(BufferedStreamTest, TakesNoMoreFromOtherStreamsThanItNeeds) {
  Counting stream;
  ioBufferedStreamOutput output;
  output.openStream(stream);
  output.writeString("line\n");
  output.compress(true);
  output.writeData(std::string(1000, 'x').data(), 1000);
  output.compress(false);
  output.flush();

  ioBufferedStreamInput input;
  input.openStream(stream);
  char text[1000];
  input.readLine(text, sizeof text);
  // Just "line\n": a larger read-ahead would already have taken compressed bytes.
  EXPECT_EQ(stream.taken, 5u);
  input.compress(true);
  EXPECT_EQ(input.readData(text, 1000), 1000);
  input.compress(false);
  // Ending the layer must consume its closing part as well, and here nothing follows it.
  EXPECT_EQ(stream.taken, stream.data.size());
  EXPECT_EQ(input.getStatus(), 0);
  EXPECT_EQ(input.readChar(), -1);
}

TEST_F(BufferedStreamTest, TellsABrokenConnectionFromTheEndOfTheData) {
  for (const auto& [code, status] :
       {std::pair(4, ioBufferedStream::kEndOfData), std::pair(1, ioBufferedStream::kIOError)}) {
    Counting stream;
    stream.data = "half";
    stream.codeAtEnd = code;
    ioBufferedStreamInput input;
    input.openStream(stream);
    char text[8];
    // Both codes deliver the four bytes. For code 1 the I/O error is set first, so the short read
    // cannot replace it with kEndOfData.
    EXPECT_EQ(input.readData(text, 8), 4);
    EXPECT_EQ(input.getStatus(), status);
  }
}

}  // namespace
