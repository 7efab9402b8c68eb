#include "image/ImagePackets.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <new>
#include <vector>

namespace krImage::packetFile {
namespace {

constexpr int kParcel = 1024;

// How the pixel array of a type travels.
enum Element { kNothing, kChars, kShorts, kInts, kFloats };

Element elementOf(int type) {
  switch (type) {
    case kPixelUChar:
    case kPixelByte4:
      return kChars;
    case kPixelHalf4:
      return kShorts;
    case kPixelUInt:
    case kPixelInt4:
      return kInts;
    case kPixelFloat:
    case kPixelFloat3:
    case kPixelFloat4:
      return kFloats;
    default:
      return kNothing;
  }
}
int sizeOf(Element element) { return element == kChars ? 1 : element == kShorts ? 2 : 4; }

int elementsPerPixel(const Image& image) {
  return image.sizeofPixel() / sizeOf(elementOf(image.pixelTypeId()));
}
std::int64_t countElements(const Image& image) { return image.area() * elementsPerPixel(image); }

class imagePacket : public ioPacketType {
 public:
  imagePacket(const char* name, ReadInterface* reader, void (ReadInterface::*member)())
      : ioPacketType(name), m_reader(reader), m_member(member) {}
  void read(ioClientReadContext&) override {
    if (m_reader) (m_reader->*m_member)();
  }

 private:
  ReadInterface* m_reader;
  void (ReadInterface::*m_member)();
};

std::mutex sReadersMutex;
std::vector<std::pair<ioReadContext*, ReadInterface*>>& readers() {
  static auto& sReaders = *new std::vector<std::pair<ioReadContext*, ReadInterface*>>;
  return sReaders;
}

}  // namespace

void registerTypes(ioPacketRegistry* registry, ReadInterface* reader) {
  const auto add = [&](const char* name, void (ReadInterface::*member)()) {
    registry->supportedType(new imagePacket(name, reader, member));
  };
  add("kr.ub.image", &ReadInterface::readImage);
  add("kr.ub.image.parcel", &ReadInterface::readImageParcel);
  add("kr.ub.bitmap", &ReadInterface::readBitmap);
  add("kr.ub.bitmap.parcel", &ReadInterface::readBitmapParcel);
}

void writeImage(ioWriteContext& context, const Image* image) {
  if (!image) return;
  const Element element = elementOf(image->pixelTypeId());
  const std::int64_t total = element == kNothing ? 0 : countElements(*image);
  if (total > std::numeric_limits<int>::max()) return;

  context.startPacket("kr.ub.image", image);
  context.writeInt(image->pixelTypeId());
  context.writeInt(image->xSize());
  context.writeInt(image->ySize());
  context.writeBool(image->wrapX());
  context.writeBool(image->wrapY());
  context.endPacket();

  const char* data = static_cast<const char*>(image->data());
  for (std::int64_t offset = 0; offset < total; offset += kParcel) {
    const int count = int(std::min<std::int64_t>(kParcel, total - offset));
    const void* from = data + offset * sizeOf(element);
    context.startPacket("kr.ub.image.parcel", nullptr);
    context.writeReference(image, false);
    context.writeInt(int(offset));
    context.writeInt(count);
    switch (element) {
      case kChars:
        context.writeChars(static_cast<const char*>(from), count);
        break;
      case kShorts:
        context.writeShorts(static_cast<const short*>(from), count);
        break;
      case kInts:
        context.writeInts(static_cast<const int*>(from), count);
        break;
      case kFloats:
        context.writeFloats(static_cast<const float*>(from), count);
        break;
      case kNothing:
        break;
    }
    context.endPacket();
  }
}

ReadInterface::ReadInterface(ioReadContext& context)
    : ioClientReadContext(context), m_context(context) {
  std::lock_guard lock(sReadersMutex);
  readers().emplace_back(&context, this);
}

ReadInterface::~ReadInterface() {
  std::lock_guard lock(sReadersMutex);
  std::erase_if(readers(), [&](const auto& entry) { return entry.second == this; });
}

Image* ReadInterface::imageAt(ioReadContext& context, void* object) {
  std::lock_guard lock(sReadersMutex);
  for (const auto& [readContext, reader] : readers())
    if (readContext == &context)
      if (Image* image = reader->find(object)) return image;
  return nullptr;
}

Image* ReadInterface::find(void* object) const {
  return m_known.contains(object) ? static_cast<Image*>(object) : nullptr;
}

// The pixels start at zero, since parcels may be missing.
void ReadInterface::add(PixelTypeId type, int xSize, int ySize, bool wrapX, bool wrapY) {
  kr::Reference<Image> image(imageCreateByType(type));
  const std::int64_t most = std::numeric_limits<int>::max() / elementsPerPixel(*image);
  if (xSize > 0 && ySize > most / xSize) return m_context.invalidPacket();
  try {
    image->setSize(xSize, ySize);
  } catch (const std::bad_alloc&) {
    return m_context.invalidPacket();
  }
  fillBlackLater(*image);  // a false size costs no memory
  image->setWrap(wrapX, wrapY);
  m_context.definePacketReference(image.get());
  m_known.insert(image.get());
  m_images.append(image);
}

void ReadInterface::readImage() {
  const int type = m_context.readInt(), xSize = m_context.readInt(), ySize = m_context.readInt();
  const bool wrapX = m_context.readBool(), wrapY = m_context.readBool();
  if (elementOf(type) != kNothing)
    add(PixelTypeId(type), xSize, ySize, wrapX, wrapY);
  else
    m_context.definePacketReference(nullptr);
}

void ReadInterface::readBitmap() {
  const int kind = m_context.readInt(), xSize = m_context.readInt(), ySize = m_context.readInt();
  m_context.nextChunk();
  const bool newer = m_context.isChunkPresent() && m_context.hasPacketData();
  const bool wrapX = newer && m_context.readBool(), wrapY = newer && m_context.readBool();
  if (kind == 1 || kind == 4)
    add(kind == 1 ? kPixelUChar : kPixelByte4, xSize, ySize, wrapX, wrapY);
  else
    m_context.definePacketReference(nullptr);
}

// The image of a parcel whose elements all lie in it, else null.
Image* ReadInterface::readParcel(std::int64_t& offset, int& count) {
  Image* image = find(m_context.readReferenceUsage());
  if (!image) return nullptr;
  offset = m_context.readInt();
  count = m_context.readInt();
  return offset >= 0 && count >= 0 && offset + count <= countElements(*image) ? image : nullptr;
}

void ReadInterface::readImageParcel() {
  std::int64_t offset;
  int count;
  Image* image = readParcel(offset, count);
  if (!image) return;
  const Element element = elementOf(image->pixelTypeId());
  void* to = static_cast<char*>(image->data()) + offset * sizeOf(element);
  switch (element) {
    case kChars:
      return m_context.readChars(static_cast<char*>(to), count);
    case kShorts:
      return m_context.readShorts(static_cast<short*>(to), count);
    case kInts:
      return m_context.readInts(static_cast<int*>(to), count);
    case kFloats:
      return m_context.readFloats(static_cast<float*>(to), count);
    case kNothing:
      return;
  }
}

void ReadInterface::readBitmapParcel() {
  std::int64_t offset;
  int count;
  Image* image = readParcel(offset, count);
  if (image && elementOf(image->pixelTypeId()) == kChars)
    m_context.readUChars(static_cast<unsigned char*>(image->data()) + offset, count);
}

void writeIrradiance(ioWriteContext& context, const Irradiance& irradiance) {
  context.startSubPacket();
  for (const auto* matrix : {&irradiance.red, &irradiance.green, &irradiance.blue})
    context.writeDoubles(matrix->data(), 16);
  context.endSubPacket();
}

void readIrradiance(ioReadContext& context, Irradiance& irradiance) {
  context.startSubPacket();
  for (auto* matrix : {&irradiance.red, &irradiance.green, &irradiance.blue})
    context.readDoubles(matrix->data(), 16);
  context.endSubPacket();
}

}  // namespace krImage::packetFile
