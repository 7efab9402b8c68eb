/*
 * Writes packets of typed values to a stream, as text or in binary, or reduces them to a hash.
 * startPacket opens a buffer on a stack, the write methods append to the innermost one, and
 * endPacket closes it and hands it to writePacket, so a nested packet is written before the one
 * around it. The base keeps the stack, the chunks and the objects' reference numbers;
 * ContextWriter adds an encoding, and HashWriter collects hashes instead of a file. Each start of
 * a packet or group needs its end.
 */
#include "io/WriteContext.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <exception>
#include <vector>

ioWriteContext::~ioWriteContext() {
  for (Packet* packet : m_packets) delete packet;
}

int ioWriteContext::getStatus() const {
  if (m_status != kGood || m_output.getStatus() == ioBufferedStream::kGood) return m_status;
  return m_output.getStatus() == ioBufferedStream::kDiskFull ? kDiskFull : kFailed;
}

void ioWriteContext::write(Bytes& bytes) {
  constexpr std::size_t kMost = 1 << 30;
  for (std::size_t done = 0; done < bytes.size();) {
    // writeData takes an int, so pieces stop at 2^30 bytes: 2.5 GiB go out as 1, 1 and 0.5 GiB.
    const std::size_t n = std::min(bytes.size() - done, kMost);
    m_output.writeData(bytes.data() + done, static_cast<int>(n));
    done += n;
  }
}

// Objects that an earlier file wrote may be gone, and others may have their addresses.
void ioWriteContext::startFile() {
  // Numbers go on from file to file: if the last one handed out 1 to 5, this one begins at 6. The
  // size has to be added before m_defined is cleared.
  m_firstNumber += m_defined.size();
  m_defined.clear();
  m_numbers.clear();

  // These lines are text in all encodings, so that the method can be read before anything that
  // depends on it.
  m_output.printf("ioPacketFile 1\nmethod %d\n@\n", readMethod());
  Bytes types;
  if (m_registry) {
    m_registry->initialize();
    putNumber(types, m_registry->m_types.size());
    for (const ioPacketType* type : m_registry->m_types) putName(types, type->getName());
    putPacketEnd(types);
  }
  write(types);
}

void ioWriteContext::endFile() {
  // The literal 0 selects the overload for an int, not a null type: the file ends with an empty
  // packet of type 0 that defines nothing.
  startPacket(0, nullptr);
  endPacket();
}

void ioWriteContext::startPacket(const ioPacketType* type, const void* object) {
  startPacket(type ? type->getName() : "", object);
}

void ioWriteContext::startPacket(const char* typeName, const void* object) {
  startPacket(m_registry ? m_registry->find(typeName) : -1, object);
}

void ioWriteContext::startPacket(int type, const void* object) {
  // The packet is opened all the same, so that the calls up to its endPacket still match; there
  // the negative type keeps it out of the file.
  if (type < 0) fail(kFailed);
  if (m_depth == m_packets.size()) m_packets.append(new Packet);
  m_packet = m_packets[m_depth++];
  m_packet->clear();
  m_packet->chunks.clear();
  m_packet->type = type;

  m_packet->number = type < 0 ? 0 : numberOf(object);
  define(m_packet->number);
  putNumber(*m_packet, type);
  putNumber(*m_packet, m_packet->number);
  startGroup();
}

void ioWriteContext::endPacket() {
  KR_CHECK(m_packet && m_packet->chunks.size() == 1);
  endChunk(false);
  putPacketEnd(*m_packet);
  Packet* const enclosing = --m_depth > 0 ? m_packets[m_depth - 1] : nullptr;
  // The type is looked at only now, as endChunk may have made it negative. The enclosing packet is
  // still in memory, which puts this one first in the file.
  if (m_packet->type >= 0) writePacket(*m_packet, enclosing);
  m_packet = enclosing;
}

void ioWriteContext::startSubPacket() {
  KR_CHECK(m_packet);
  startGroup();
}

// An exception may pass a group in which it has left a packet open.
void ioWriteContext::endSubPacket() {
  // The first chunk belongs to the packet itself and is left for endPacket.
  const bool hasGroup = m_packet && m_packet->chunks.size() > 1;
  KR_CHECK(hasGroup || std::uncaught_exceptions() > 0);
  if (hasGroup) endChunk(false);
}

void ioWriteContext::startChunk() {
  KR_CHECK(m_packet);
  endChunk(true);
  startGroup();
}

void ioWriteContext::startGroup() {
  // Comes first, since it may set aside room for a header: a chunk's start is where its content
  // begins, behind that.
  openChunk(*m_packet);
  m_packet->chunks.append(m_packet->size());
}

void ioWriteContext::endChunk(bool more) {
  const std::size_t start = m_packet->chunks.back();
  const std::size_t count = m_packet->size() - start;
  m_packet->chunks.eraseBack();
  if (count >= std::size_t{1} << 31) {  // has no place in the file
    fail(kFailed);
    // Makes endPacket drop the whole packet, as bit 31 of a binary header is taken by the flag for
    // more chunks.
    m_packet->type = -1;
  }
  closeChunk(*m_packet, start, count, more);
}

int ioWriteContext::numberOf(const void* object) {
  if (!object) return 0;
  // Inserts only a new object; a known one keeps its number. With m_firstNumber 6 and two objects
  // known, a new one gets 8 and slot 2 of m_defined.
  const auto place = m_numbers.insert(object, m_firstNumber + m_defined.size());
  if (place.second) m_defined.append(false);
  return place.first.value();
}

void ioWriteContext::define(int number) {
  // Null's 0 and the numbers of earlier files lie below m_firstNumber, so they are ignored.
  const int i = number - m_firstNumber;
  if (i >= 0 && i < m_defined.size()) m_defined[i] = true;
}

int ioWriteContext::writeReference(const void* object, bool define) {
  return writeReference(numberOf(object), define);
}

int ioWriteContext::writeReference(int number, bool define) {
  if (define) this->define(number);
  putReference(number);
  return number;
}

bool ioWriteContext::isReferenceDefined(const void* object) const {
  const auto place = m_numbers.find(object);
  return place != m_numbers.end() && m_defined[place.value() - m_firstNumber];
}

namespace {

using io::Bytes;
using std::size_t;

// The encodings differ in how they put the items of a file; ContextWriter does the rest.
struct Binary {
  // Values keep the machine's byte order, and the method tells readers which: 2 for little-endian
  // and 3 for big-endian, or 5 and 6 with tags.
  static constexpr int kMethod = std::endian::native == std::endian::little ? 2 : 3;
  static constexpr int kTaggedMethod = kMethod + 3;

  template <class T>
  static void put(Bytes& out, T value) {
    std::memcpy(out.extend(sizeof value), &value, sizeof value);
  }
  static void putString(Bytes& out, const char* text) { out.append(text, std::strlen(text) + 1); }
  template <class T>
  static void putArray(Bytes& out, const T* values, int count) {
    out.append(values, count * sizeof(T));
  }
  static void putTag(Bytes& out, char tag) { put(out, tag); }
  static void putPacketEnd(Bytes&) {}

  static void openChunk(Bytes& out) { out.extend(4); }
  static void closeChunk(Bytes& out, size_t start, size_t count, bool more) {
    // Bit 31 tells that another chunk follows: 12 bytes with more to come give 0x8000000C. It goes
    // into the 4 bytes that openChunk left before start.
    const std::uint32_t header = static_cast<std::uint32_t>(count) | (more ? 1u << 31 : 0);
    std::memcpy(out.data() + start - 4, &header, 4);
  }
};

struct Ascii {
  static constexpr int kMethod = 1;
  static constexpr int kTaggedMethod = 4;

  template <class T>
  static void put(Bytes& out, T value) {
    constexpr int kLongest = 32;
    // Takes room for the longest number, then gives back what was not used: 42 needs 3 characters
    // with its space, so 29 are cut off.
    char* const start = out.extend(kLongest);
    char* const end = write(start, start + kLongest - 1, value);
    *end = ' ';
    out.shrink(start + kLongest - (end + 1));
  }
  static void putString(Bytes& out, const char* text) {
    const size_t length = std::strlen(text);
    // The length comes first, so the text itself may hold spaces.
    put(out, length);
    out.append(text, length);
    out.append(" ", 1);
  }
  template <class T>
  static void putArray(Bytes& out, const T* values, int count) {
    for (int i = 0; i < count; ++i) put(out, values[i]);
  }
  static void putTag(Bytes& out, char tag) {
    const char text[2] = {tag, ' '};
    out.append(text, 2);
  }
  static void putPacketEnd(Bytes& out) { out.append("\n", 1); }

  static void openChunk(Bytes&) {}
  static void closeChunk(Bytes& out, size_t start, size_t count, bool more) {
    char header[32];
    char* end = write(header, header + 28, count);
    *end++ = ' ';
    *end++ = more ? '1' : '0';
    *end++ = ' ';
    // The count is known only now, so the header is pushed in before the content, "12 0 " for a
    // last chunk of 12 characters. Enclosing chunks start no later, so their places stay right.
    out.insert(start, header, end - header);
  }

 private:
  template <class T>
  static char* write(char* first, char* last, T value) {
    if constexpr (std::is_floating_point_v<T>) {
      // Drops the sign and payload of a NaN, which to_chars may put into the text.
      if (std::isnan(value)) value = std::numeric_limits<T>::quiet_NaN();
      return std::to_chars(first, last, value).ptr;
    } else if constexpr (sizeof(T) < sizeof(int)) {  // to_chars would take a char for a letter
      return std::to_chars(first, last, static_cast<int>(value)).ptr;
    } else {
      return std::to_chars(first, last, value).ptr;
    }
  }
};

template <class Encoding, bool kTagged, class Base = ioWriteContext>
class ContextWriter : public Base {
 public:
  template <class... Arguments>
  explicit ContextWriter(Arguments&&... arguments) : Base(arguments...) {}

  void writeBool(bool value) override { put('b', static_cast<signed char>(value)); }
  void writeInt(int value) override { put('i', value); }
  void writeUInt(unsigned int value) override { put('i', value); }
  void writeInt64(std::int64_t value) override { put('l', value); }
  void writeFloat(float value) override { put('f', value); }
  void writeDouble(double value) override { put('d', value); }
  void writeString(const char* value) override {
    putTag('s');
    Encoding::putString(out(), value ? value : "");
  }

  void writeChars(const char* values, int count) override {
    // Whether plain char is signed depends on the platform; this way the byte 0xFF is -1 in text
    // on all of them, while writeUChars puts 255.
    putArray('C', reinterpret_cast<const signed char*>(values), count);
  }
  void writeUChars(const unsigned char* values, int count) override {
    putArray('C', values, count);
  }
  void writeShorts(const short* values, int count) override { putArray('H', values, count); }
  void writeInts(const int* values, int count) override { putArray('I', values, count); }
  void writeUInts(const unsigned int* values, int count) override { putArray('I', values, count); }
  void writeFloats(const float* values, int count) override { putArray('F', values, count); }
  void writeDoubles(const double* values, int count) override { putArray('D', values, count); }

 protected:
  using Base::out;

 private:
  int readMethod() const override { return kTagged ? Encoding::kTaggedMethod : Encoding::kMethod; }
  void putNumber(Bytes& out, int number) override { Encoding::put(out, number); }
  void putName(Bytes& out, const char* name) override { Encoding::putString(out, name); }
  void putPacketEnd(Bytes& out) override { Encoding::putPacketEnd(out); }
  void putReference(int number) override { put('r', number); }
  void openChunk(Bytes& out) override { Encoding::openChunk(out); }
  void closeChunk(Bytes& out, size_t start, size_t count, bool more) override {
    Encoding::closeChunk(out, start, count, more);
  }

  void putTag(char tag) {
    if constexpr (kTagged) Encoding::putTag(out(), tag);
  }
  template <class T>
  void put(char tag, T value) {
    putTag(tag);
    Encoding::put(out(), value);
  }
  template <class T>
  void putArray(char tag, const T* values, int count) {
    // A negative count would become a huge size once multiplied by sizeof(T).
    count = std::max(count, 0);
    putTag(tag);
    // Only tagged files hold the count; otherwise a reader must know it.
    if constexpr (kTagged) Encoding::put(out(), count);
    Encoding::putArray(out(), values, count);
  }
};

// Takes two words at a time: their product has twice the length, and is folded, so that each bit of
// the result depends on all. The odd constants only keep zeros from wiping out what came before.
std::uint64_t hashOf(const void* data, size_t size, std::uint64_t seed) {
  const auto mix = [](std::uint64_t a, std::uint64_t b) {
    const unsigned __int128 product =
        static_cast<unsigned __int128>(a ^ 0x9E3779B97F4A7C15) * (b ^ 0xC2B2AE3D27D4EB4F);
    return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
  };
  const char* next = static_cast<const char*>(data);
  // The size goes in first, since the rest is padded with zeros: one zero byte and two of them
  // would otherwise hash alike.
  std::uint64_t hash = mix(seed, size), words[2] = {};
  for (; size >= sizeof words; size -= sizeof words, next += sizeof words) {
    std::memcpy(words, next, sizeof words);
    hash = mix(words[0] ^ hash, words[1]);
  }
  std::uint64_t rest[2] = {};
  std::copy_n(next, size, reinterpret_cast<char*>(rest));
  return mix(mix(rest[0] ^ hash, rest[1]), 0);
}

// Arrays needn't be copied.
struct Hashed : Binary {
  template <class T>
  static void putArray(Bytes& out, const T* values, int count) {
    put(out, hashOf(values, count * sizeof(T), 0));
  }
};

// Lets the base build packets in memory as usual, but writePacket keeps only their hashes, in a
// list for getHash and by object number for later references.
class HashWriter : public ContextWriter<Hashed, false, ioHashContext> {
 public:
  using ContextWriter::ContextWriter;

  // Equal packets count once: of things that two have in common, some become one when a file is
  // read, and others two.
  std::uint64_t getHash() const override {
    // Sorted in a copy, so that the order of packets has no effect and more can be written
    // afterwards.
    std::vector<std::uint64_t> hashes = m_packets;
    std::ranges::sort(hashes);
    hashes.erase(std::unique(hashes.begin(), hashes.end()), hashes.end());
    return std::max<std::uint64_t>(hashOf(hashes.data(), hashes.size() * sizeof hashes[0], 0), 1);
  }

  void nameObject(const void* object, const void* name, int size) override {
    const int number = numberOf(object);
    define(number);
    setHash(number, hashOf(name, size, 0));
  }

 private:
  void putReference(int number) override {
    const size_t i = number;
    // Gives 0 for an object that has no hash yet, such as one whose first packet is still open and
    // refers to itself.
    Binary::put(out(), i < m_hashes.size() ? m_hashes[i] : 0);
  }

  // One without a number belongs to the packet inside which it is written.
  void writePacket(Packet& packet, Packet* enclosing) override {
    constexpr size_t kHeader = 2 * sizeof(int);  // its type and number in this file
    const char* const type = nameOfType(packet.type);
    // The hash of the type's name stands in for the header, whose index and number change with the
    // registry and the order of objects.
    const std::uint64_t hash = hashOf(packet.data() + kHeader, packet.size() - kHeader,
                                      hashOf(type, std::strlen(type), 0));
    // The hash becomes part of the enclosing content, so here order counts, and the packet is not
    // listed by itself.
    if (packet.number == 0 && enclosing) return Binary::put(*enclosing, hash);
    if (packet.number != 0) setHash(packet.number, hash);
    m_packets.push_back(hash);
  }

  void setHash(size_t number, std::uint64_t hash) {
    if (number >= m_hashes.size()) m_hashes.resize(number + 1);
    m_hashes[number] = hash;
  }

  std::vector<std::uint64_t> m_packets, m_hashes;  // the latter by number
};

}  // namespace

ioWriteContext* ioWriteContextAlloc(ioBufferedStreamOutput& output, int method,
                                    ioPacketRegistry* registry) {
  // The method here is not the number in the file: ioWriteBinary is 1, but readMethod gives 2 or 3
  // for it.
  switch (method) {
    case ioWriteAscii:
      return new ContextWriter<Ascii, false>(output, registry);
    case ioWriteBinary:
      return new ContextWriter<Binary, false>(output, registry);
    case ioWriteTaggedAscii:
      return new ContextWriter<Ascii, true>(output, registry);
    case ioWriteTaggedBinary:
      return new ContextWriter<Binary, true>(output, registry);
  }
  return nullptr;
}

ioHashContext* ioHashContextAlloc(ioPacketRegistry* registry) { return new HashWriter(registry); }
