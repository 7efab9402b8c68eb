/*
 * Compares writing and reading a compressed stream with zlib's gzFile on the same data, and prints
 * both file sizes. The reading half uses the files that the writing half leaves behind, so their
 * order matters.
 */
#include <zlib.h>

#include <cmath>
#include <vector>

#include "io/BufferedStream.h"
#include "krOS/TestFolder.h"
#include "tools/Compare.h"

// 16 MB of coordinates, as meshes have them.
int main() {
  // 4 << 20 floats of 4 bytes make 16 steps of 1 MB, with no shorter last one.
  constexpr int kCount = 4 << 20, kBytes = kCount * sizeof(float), kStep = 1 << 20;
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"ours"), peerPath = folder.path(u"peer");
  std::vector<float> values(kCount), copy(kCount);
  // Rounding leaves at most 201 different values, from -12.5 to 12.5 in steps of 1/8, so there is
  // something to compress.
  for (int i = 0; i < kCount; ++i) values[i] = std::round(100 * std::sin(i * 1e-3f)) / 8;
  const char* const bytes = reinterpret_cast<const char*>(values.data());
  char* const out = reinterpret_cast<char*>(copy.data());

  bench::compare(
      "compressed stream, written", 1.05,
      [&] {
        ioBufferedStreamOutput stream;
        stream.openFile(path);
        stream.compress(true);
        // The destructor ends the layer and flushes, so this is timed just as gzclose() is.
        for (int i = 0; i < kBytes; i += kStep) stream.writeData(bytes + i, kStep);
      },
      [&] {
        const gzFile file = gzopen(peerPath.asUTF8(), "wb4");
        gzbuffer(file, 256 * 1024);
        for (int i = 0; i < kBytes; i += kStep) gzwrite(file, bytes + i, kStep);
        gzclose(file);
      },
      3);
  std::printf("%lld bytes, peer %lld\n", static_cast<long long>(ioBufferedStream::fileSize(path)),
              static_cast<long long>(ioBufferedStream::fileSize(peerPath)));

  bench::compare(
      "compressed stream, read", 1.05,
      [&] {
        ioBufferedStreamInput stream;
        stream.openFile(path);
        stream.compress(true);
        for (int i = 0; i < kBytes; i += kStep) stream.readData(out + i, kStep);
      },
      [&] {
        const gzFile file = gzopen(peerPath.asUTF8(), "rb");
        gzbuffer(file, 256 * 1024);
        for (int i = 0; i < kBytes; i += kStep) gzread(file, out + i, kStep);
        gzclose(file);
      });
}
