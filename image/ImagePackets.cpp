/*
 * Writes images as a header packet followed by parcels of pixel elements, and rebuilds them from
 * such packets. On reading, a header makes an Incoming through add(), kept under its image's
 * address; later parcels look it up by the reference they carry and fill it, so a header has to
 * precede its parcels. imageAt() resolves references by searching a list of live readers, which is
 * shared by all contexts and guarded by a mutex. Offsets and counts in parcels are elements, such
 * as one float of a pixel, not bytes.
 */
#include "image/ImagePackets.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "io/MemberPacketType.h"

namespace krImage::packetFile {
namespace {

// In elements, so a parcel can end within a pixel: with three floats each, 1024 elements are 341
// pixels and one float.
constexpr int kParcel = 1024;

// How the pixel array of a type travels.
enum Element { kNothing, kChars, kShorts, kInts, kFloats };

// Types that yield kNothing get a header but no parcels, and read back as a null reference.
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

void readElements(ioReadContext& context, Element element, void* to, int count) {
  switch (element) {
    case kChars:
      return context.readChars(static_cast<char*>(to), count);
    case kShorts:
      return context.readShorts(static_cast<short*>(to), count);
    case kInts:
      return context.readInts(static_cast<int*>(to), count);
    case kFloats:
      return context.readFloats(static_cast<float*>(to), count);
    case kNothing:
      return;
  }
}

std::mutex sReadersMutex;
// The vector is never deleted, so a reader destroyed during program exit still finds it. Callers
// hold sReadersMutex.
std::vector<std::pair<ioReadContext*, ReadInterface*>>& readers() {
  static auto& sReaders = *new std::vector<std::pair<ioReadContext*, ReadInterface*>>;
  return sReaders;
}

}  // namespace

void registerTypes(ioPacketRegistry* registry, ReadInterface* reader) {
  const auto add = [&](const char* name, void (ReadInterface::*member)()) {
    registry->supportedType(new ioMemberPacketType(name, reader, member));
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
  // Checked before the first packet starts, so a refused image leaves no header behind. Offsets
  // travel as int, hence the limit.
  if (total > std::numeric_limits<int>::max()) return;

  context.startPacket("kr.ub.image", image);
  context.writeInt(image->pixelTypeId());
  context.writeInt(image->xSize());
  context.writeInt(image->ySize());
  context.writeBool(image->wrapX());
  context.writeBool(image->wrapY());
  context.endPacket();

  const char* data = static_cast<const char*>(image->data());
  // Counted in 64 bits, since the last step may pass the int range and the byte offset can be four
  // times the element offset. 5280 elements make five parcels of 1024 and one of 160.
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

// An image while it is read. Its first parcels wait here until they vouch for its size.
class ReadInterface::Incoming {
 public:
  Incoming(ioReadContext& context, Image* image, int xSize, int ySize)
      : m_context(context), m_image(image), m_xSize(xSize), m_ySize(ySize) {
    // An image of up to 1024 elements, an empty one included, gets its memory here, before a
    // parcel comes.
    allocateIfDue();
  }

  Image* image() const { return m_isAllocated ? m_image.get() : nullptr; }
  Element element() const { return elementOf(m_image->pixelTypeId()); }

  // Reads offset and count of a parcel, and then has `read(to, count)` fetch its elements. One that
  // doesn't lie in the image is passed by.
  template <class Read>
  void readParcel(Read read) {
    const std::int64_t offset = m_context.readInt();
    const int count = m_context.readInt(), size = sizeOf(element());
    // offset is 64 bits wide, so the sum can't overflow.
    if (offset < 0 || count < 0 || offset + count > total()) return;
    if (m_isAllocated) return read(static_cast<char*>(m_image->data()) + offset * size, count);
    // Tested before the buffer is made, so a false count can't claim more elements than there are
    // bytes left.
    if (count > m_context.bytesLeft()) return m_context.invalidPacket();
    m_early.push_back({offset * size, std::vector<char>(std::size_t(count) * size)});
    // data() of an empty vector may be null, so nothing is read into it.
    if (count > 0) read(m_early.back().bytes.data(), count);
    m_arrived += count;
    allocateIfDue();
  }

 private:
  struct Parcel {
    std::int64_t position;  // in bytes
    std::vector<char> bytes;
  };
  static constexpr int kShare = 16;  // so little is copied twice that it doesn't show in the time

  std::int64_t total() const {
    return std::int64_t{m_xSize} * m_ySize * elementsPerPixel(*m_image);
  }

  // Due once total() is at most 1024 + 16 * m_arrived, which is 17408 elements after one full
  // parcel. readParcel() no longer gets here once there is memory, so the pixels are set up once.
  void allocateIfDue() {
    if (total() > kParcel + kShare * m_arrived) return;
    try {
      m_image->setSize(m_xSize, m_ySize);
    } catch (const std::bad_alloc&) {
      return m_context.invalidPacket();
    }
    // Has to come before the waiting parcels are copied in, or it would blacken them too.
    fillBlackLater(*m_image);
    for (const Parcel& parcel : std::exchange(m_early, {}))
      std::ranges::copy(parcel.bytes, static_cast<char*>(m_image->data()) + parcel.position);
    m_isAllocated = true;
  }

  ioReadContext& m_context;
  const kr::Reference<Image> m_image;
  const int m_xSize, m_ySize;
  std::vector<Parcel> m_early;
  std::int64_t m_arrived = 0;  // elements
  bool m_isAllocated = false;
};

ReadInterface::ReadInterface(ioReadContext& context)
    : ioClientReadContext(context), m_context(context) {
  std::lock_guard lock(sReadersMutex);
  readers().emplace_back(&context, this);
}

// Takes the entry out, so that imageAt() doesn't reach a destroyed reader.
ReadInterface::~ReadInterface() {
  std::lock_guard lock(sReadersMutex);
  std::erase_if(readers(), [&](const auto& entry) { return entry.second == this; });
}

Image* ReadInterface::imageAt(ioReadContext& context, void* object) {
  std::lock_guard lock(sReadersMutex);
  for (const auto& [readContext, reader] : readers()) {
    // Several readers may share a context, so the search goes on when one doesn't know the object.
    const Incoming* const incoming = readContext == &context ? reader->find(object) : nullptr;
    if (!incoming) continue;
    if (!incoming->image()) context.invalidPacket();
    return incoming->image();
  }
  return nullptr;
}

ReadInterface::Incoming* ReadInterface::find(void* object) const {
  const auto found = m_images.find(object);
  return found == m_images.end() ? nullptr : found->second.get();
}

void ReadInterface::add(PixelTypeId type, int xSize, int ySize, bool wrapX, bool wrapY) {
  const kr::Reference<Image> image(imageCreateByType(type));
  // Divided rather than multiplied, so nothing overflows. With four elements per pixel most is
  // 536870911, and a width of 46000 allows at most 11671 rows.
  const std::int64_t most = std::numeric_limits<int>::max() / elementsPerPixel(*image);
  if (xSize > 0 && ySize > most / xSize) return m_context.invalidPacket();
  image->setWrap(wrapX, wrapY);
  m_images[image.get()] =
      std::make_unique<Incoming>(m_context, image.get(), std::max(xSize, 0), std::max(ySize, 0));
  m_context.definePacketReference(image.get());
}

void ReadInterface::readImage() {
  // Declarators are evaluated from left to right, so the fields are read in the order in which
  // writeImage() wrote them.
  const int type = m_context.readInt(), xSize = m_context.readInt(), ySize = m_context.readInt();
  const bool wrapX = m_context.readBool(), wrapY = m_context.readBool();
  // An unknown type still defines its reference, as null; its parcels then find no Incoming and
  // are passed over.
  if (elementOf(type) != kNothing)
    add(PixelTypeId(type), xSize, ySize, wrapX, wrapY);
  else
    m_context.definePacketReference(nullptr);
}

void ReadInterface::readBitmap() {
  const int kind = m_context.readInt(), xSize = m_context.readInt(), ySize = m_context.readInt();
  m_context.nextChunk();
  // The wrap flags are optional: where the chunk is missing or empty they aren't read, and both
  // stay false.
  const bool newer = m_context.isChunkPresent() && m_context.hasPacketData();
  const bool wrapX = newer && m_context.readBool(), wrapY = newer && m_context.readBool();
  if (kind == 1 || kind == 4)
    add(kind == 1 ? kPixelUChar : kPixelByte4, xSize, ySize, wrapX, wrapY);
  else
    m_context.definePacketReference(nullptr);
}

void ReadInterface::readImageParcel() {
  Incoming* const incoming = find(m_context.readReferenceUsage());
  if (!incoming) return;
  incoming->readParcel(
      [&](void* to, int count) { readElements(m_context, incoming->element(), to, count); });
}

void ReadInterface::readBitmapParcel() {
  Incoming* const incoming = find(m_context.readReferenceUsage());
  // These parcels hold bytes, so an image of wider elements isn't filled from them.
  if (!incoming || incoming->element() != kChars) return;
  incoming->readParcel(
      [&](void* to, int count) { m_context.readUChars(static_cast<unsigned char*>(to), count); });
}

void writeIrradiance(ioWriteContext& context, const Irradiance& irradiance) {
  context.startSubPacket();
  // readIrradiance() takes the matrices in this same order, 16 doubles each.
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
