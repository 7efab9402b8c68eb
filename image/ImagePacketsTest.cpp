/*
 * Sends images through packet files held in memory and compares what comes back. The write()
 * helpers put a caller's data into a packet named test, with the image packets written from within
 * it, and return the file as a string. The read() helpers parse such a string and hand the context
 * to a callback when that packet turns up. A file too damaged to get that far leaves the callback
 * uncalled, and the image stays null.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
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
    // m_next moves by what was copied, so it can't pass the end, where copy() would throw; at the
    // end a read yields 0 bytes and no error.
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

// One packet beside those of the images.
std::string write(int method, std::function<void(ioWriteContext&)> body) {
  Memory file;
  ioBufferedStreamOutput out;
  out.openStream(file);
  ioSimplePacketRegistry registry(false);
  packetFile::registerTypes(&registry, nullptr);
  registry.supportedType(new ioPacketType("test"));
  const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(out, method, &registry));
  context->startFile();
  context->startPacket("test", nullptr);
  body(*context);
  context->endPacket();
  context->endFile();
  // The output is buffered, so the bytes are taken only once it is closed.
  out.close();
  return file.bytes;
}

void read(const std::string& bytes, std::function<void(ioReadContext&)> body) {
  struct Type : ioPacketType {
    using ioPacketType::ioPacketType;
    void read(ioClientReadContext& client) override { body(client.getReadContext()); }
    std::function<void(ioReadContext&)> body;
  };
  Memory file;
  file.bytes = bytes;
  ioBufferedStreamInput in;
  in.openStream(file);
  ioSimplePacketRegistry registry(true);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(in, &registry));
  if (!context) return;
  // Declared after the context and therefore destroyed before it; the packet types registered next
  // call into this reader.
  Context reader(*context);
  packetFile::registerTypes(&registry, &reader);
  auto* type = new Type("test");
  type->body = std::move(body);
  registry.supportedType(type);
  context->readFile(reader);
}

// The packet refers to the image, as a model's bitmap does.
std::string write(const Image& image, int method) {
  return write(method, [&](ioWriteContext& context) {
    packetFile::writeImage(context, &image);
    context.writeReference(&image, false);
  });
}

kr::Reference<Image> read(const std::string& bytes) {
  kr::Reference<Image> image;
  read(bytes, [&](ioReadContext& context) {
    // Takes a reference of its own while the packet is read, since the reader lets go of its
    // images when it is destroyed.
    image = Context::imageAt(context, context.readReferenceUsage());
  });
  return image;
}

TEST(ImagePackets, EveryTypeComesBackBitForBit) {
  // Even one element per pixel makes 33 * 40 = 1320, more than a parcel, so the images of all
  // types start out without memory.
  for (int type = kPixelUChar; type <= kPixelFloat4; ++type)
    for (const int method : {0, 1}) {
      const kr::Reference<Image> image(imageCreateByType(PixelTypeId(type)));
      image->setSize(33, 40);
      image->setWrap(true, false);
      auto* bytes = static_cast<unsigned char*>(image->data());
      const std::size_t count = image->area() * image->sizeofPixel();
      // Bytes 1024 apart differ, as 1024 % 123 is 40, so a parcel put in the wrong place shows.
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
  // Pixels of doubles have no element type, so the reference reads as null.
  EXPECT_FALSE(read(write(TypedImage<FloatPixel3<double>>(2, 2), 1)));
}

TEST(ImagePackets, DamagedFilesDoNoHarm) {
  TypedImage<Byte4> image(20, 20);
  fillWhite(image);
  const std::string bytes = write(image, 1);
  // No result is checked: cut or inverted bytes may change the image, but reading them must end
  // without a crash.
  for (std::size_t length = 0; length < bytes.size(); length += 7) read(bytes.substr(0, length));
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::string damaged = bytes;
    damaged[i] = static_cast<char>(~damaged[i]);
    read(damaged);
  }
}

TEST(ImagePackets, ASizeNeedsPixelsThatVouchForIt) {
  const auto withOneParcel = [](int side) {
    return read(write(1, [&](ioWriteContext& context) {
      // No image exists here; the address of side serves as the identity that the parcel and the
      // last reference name.
      context.startPacket("kr.ub.image", &side);
      for (const int value : {int(kPixelUChar), side, side}) context.writeInt(value);
      context.writeBool(false);
      context.writeBool(false);
      context.endPacket();
      context.startPacket("kr.ub.image.parcel", nullptr);
      context.writeReference(&side, false);
      context.writeInt(1024);
      context.writeInt(1024);
      context.writeChars(std::string(1024, 'x').data(), 1024);
      context.endPacket();
      context.writeReference(&side, false);
    }));
  };
  // 46000 * 46000 = 2116000000 still fits an int, but one parcel vouches for only 1024 + 16 * 1024
  // = 17408 elements. The 4096 of the smaller image are within that.
  EXPECT_FALSE(withOneParcel(46000));
  const kr::Reference<Image> image = withOneParcel(64);
  ASSERT_TRUE(image);
  EXPECT_EQ(std::string(static_cast<const char*>(image->data()), 4096),
            std::string(1024, 0) + std::string(1024, 'x') + std::string(2048, 0));
}

TEST(ImagePackets, KeepLighting) {
  const auto makeMap = [](float light) {
    kr::Reference image(new TypedImage<FloatPixel3<float>>(40, 20));
    std::fill_n(image->pixels(), image->area(), FloatPixel3<float>(light));
    return image;
  };
  const auto probe = makeMap(1), specular = makeMap(2);
  // The second map is null: its entry with key 8 must be read without upsetting the first.
  const Image* const maps[] = {specular.get(), nullptr};
  std::string file = write(1, [&](ioWriteContext& context) {
    context.startSubPacket();
    context.writeBool(true);
    Irradiance irradiance;
    irradiance.green(3, 3) = 0.5;
    packetFile::writeIrradiance(context, irradiance);
    packetFile::writeImage(context, probe.get());
    context.writeReference(probe.get(), false);
    context.writeInt(2);
    for (const Image* image : maps) {
      packetFile::writeImage(context, image);
      context.startSubPacket();
      context.writeInt(image ? 7 : 8);
      context.writeReference(image, false);
      context.endSubPacket();
    }
    context.endSubPacket();
  });

  // Samples nothing, so the specular map has to come from the file, where key 7 leads to it.
  struct Unusable : ReflectanceFunction {
    void sampleBrdf(ReflectanceArray&, FloatPixel3<double>&) const override {}
  } function;
  function.setKey(7);
  // The first round reads the packet written by hand, the second what ImageBasedLighting itself
  // wrote with method 0.
  for (int i = 0; i < 2; ++i) {
    ImageBasedLighting lighting;
    read(file, [&](ioReadContext& context) { lighting.readSubPacket(context); });
    ASSERT_TRUE(lighting.haveUsableLightProbe());
    EXPECT_EQ(imageAverage(*lighting.getReflectionMap()->image()).r, 1);
    Irradiance irradiance;
    lighting.getIrradiance(irradiance, nullptr);
    EXPECT_EQ(irradiance.green(3, 3), 0.5);
    const EnvironmentMap* map = lighting.getSpecularMap(function, nullptr);
    ASSERT_TRUE(map);
    EXPECT_EQ(imageAverage(*map->image()).r, 2);
    file = write(0, [&](ioWriteContext& context) { lighting.writeSubPacket(context); });
  }
  for (std::size_t length = 0; length < file.size(); length += 97)
    read(file.substr(0, length),
         [](ioReadContext& context) { ImageBasedLighting().readSubPacket(context); });
}

}  // namespace
}  // namespace krImage
