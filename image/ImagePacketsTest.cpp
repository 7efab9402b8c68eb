#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "image/ImageBasedLighting.h"
#include "image/ImageConvert.h"
#include "image/ImagePackets.h"

namespace krImage {
namespace {

// Packet files in memory.
class Memory : public krOS::IOStream {
 public:
  krUtil::Error read(void* to, std::size_t count, std::size_t* got) override {
    count = bytes.copy(static_cast<char*>(to), count, m_next);
    m_next += count;
    if (got) *got = count;
    return {};
  }
  krUtil::Error write(const void* from, std::size_t count, std::size_t* written) override {
    bytes.append(static_cast<const char*>(from), count);
    if (written) *written = count;
    return {};
  }
  std::string bytes;

 private:
  std::size_t m_next = 0;
};

using Context = krImage::packetFile::ReadInterface;

// A packet that refers to the image before it, as a model's bitmap does.
struct Holder : ioPacketType {
  explicit Holder(ioReadContext** context) : ioPacketType("test.holder"), context(context) {}
  void read(ioClientReadContext&) override {
    image = Context::imageAt(**context, (*context)->readReferenceUsage());
  }
  ioReadContext** context;
  kr::Reference<Image> image;
};

std::string write(const Image& image, int method) {
  Memory file;
  ioBufferedStreamOutput out;
  out.openStream(file);
  ioSimplePacketRegistry registry(false);
  packetFile::registerTypes(&registry, nullptr);
  registry.supportedType(new ioPacketType("test.holder"));
  const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(out, method, &registry));
  context->startFile();
  packetFile::writeImage(*context, &image);
  context->startPacket("test.holder", nullptr);
  context->writeReference(&image, false);
  context->endPacket();
  context->endFile();
  out.close();
  return file.bytes;
}

kr::Reference<Image> read(const std::string& bytes) {
  Memory file;
  file.bytes = bytes;
  ioBufferedStreamInput in;
  in.openStream(file);
  ioSimplePacketRegistry registry(true);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(in, &registry));
  if (!context) return nullptr;
  ioReadContext* plain = context.get();
  Context reader(*context);
  packetFile::registerTypes(&registry, &reader);
  auto* holder = new Holder(&plain);
  registry.supportedType(holder);
  context->readFile(reader);
  return holder->image;
}

TEST(ImagePackets, EveryTypeComesBackBitForBit) {
  for (int type = kPixelUChar; type <= kPixelFloat4; ++type)
    for (const int method : {0, 1}) {
      const kr::Reference<Image> image(imageCreateByType(PixelTypeId(type)));
      image->setSize(33, 40);
      image->setWrap(true, false);
      auto* bytes = static_cast<unsigned char*>(image->data());
      const std::size_t count = image->area() * image->sizeofPixel();
      for (std::size_t i = 0; i < count; ++i)
        bytes[i] = static_cast<unsigned char>(i % 123 + i / 1000);
      const kr::Reference<Image> copy = read(write(*image, method));
      ASSERT_TRUE(copy) << type;
      EXPECT_EQ(copy->pixelTypeId(), type);
      EXPECT_EQ(copy->xSize(), 33);
      EXPECT_TRUE(copy->wrapX() && !copy->wrapY());
      EXPECT_EQ(std::memcmp(copy->data(), bytes, count), 0) << type << " method " << method;
    }
  const kr::Reference<Image> empty = read(write(TypedImage<float>(), 1));
  ASSERT_TRUE(empty);
  EXPECT_EQ(empty->area(), 0);
  EXPECT_FALSE(read(write(TypedImage<FloatPixel3<double>>(2, 2), 1)));
}

TEST(ImagePackets, DamagedFilesDoNoHarm) {
  TypedImage<Byte4> image(20, 20);
  fillWhite(image);
  const std::string bytes = write(image, 1);
  for (std::size_t length = 0; length < bytes.size(); length += 7) read(bytes.substr(0, length));
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::string damaged = bytes;
    damaged[i] = static_cast<char>(~damaged[i]);
    read(damaged);
  }
}

}  // namespace
}  // namespace krImage
