/*
 * Times writeImage() into a file against a single fwrite of the same pixels, each with opening and
 * closing its file, and removes both files afterwards.
 */
#include <cstdio>
#include <memory>

#include "image/ImagePackets.h"
#include "tools/Compare.h"

using namespace krImage;

// A picture of 64 MB as packets, and its bytes as they are.
int main() {
  TypedImage<FloatPixel4<float>> image(2048, 2048);
  fillWhite(image);
  const char* kOurs = "image-packets.tmp";
  const char* kPeer = "image-bytes.tmp";
  bench::compare(
      "image packets, binary / fwrite", 3,
      [&] {
        ioBufferedStreamOutput out;
        out.openFile(krString::IString(kOurs, krString::kUTF8));
        ioSimplePacketRegistry registry(false);
        packetFile::registerTypes(&registry, nullptr);
        const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(out, 1, &registry));
        context->startFile();
        // The 2048 * 2048 pixels of four floats go out as 16384 parcels of 1024 elements, each
        // with a reference, an offset and a count.
        packetFile::writeImage(*context, &image);
        context->endFile();
        out.close();
      },
      [&] {
        std::FILE* file = std::fopen(kPeer, "wb");
        std::fwrite(image.pixels(), sizeof(*image.pixels()), image.area(), file);
        std::fclose(file);
      });
  std::remove(kOurs);
  std::remove(kPeer);
}
