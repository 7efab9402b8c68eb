/*
 * Reads packet files in one of six encodings. ioReadContextAlloc() reads the header and picks the
 * encoding; readFile() then reads the list of type names and packet after packet. A packet's body
 * is brought into memory whole, and m_next moves through it up to the end of the chunk at hand,
 * while m_outer holds the chunks around it. References to objects not known yet wait in m_pending
 * until defineReference() fills their slots. A failure sets the status, and the loops stop once
 * good() is false.
 */
#include "io/ReadContext.h"

#include <bit>
#include <charconv>
#include <cstring>

#include "krOS/AppOutput.h"

// Three lines of text, the same in every encoding. Returns the method, 0 for anything else.
int ioReadContext::readHeader(ioBufferedStreamInput& input) {
  char line[32];
  input.readLine(line, sizeof line);
  if (std::strcmp(line, "ioPacketFile 1\n") != 0) return 0;
  input.readLine(line, sizeof line);
  // The digit counts only if the rest of the line fits: "method 3\n" gives 3, while "method 12\n"
  // fails at line[8].
  const int method = line[7] - '0';
  if (std::strncmp(line, "method ", 7) != 0 || method < 1 || method > 6 || line[8] != '\n')
    return 0;
  input.readLine(line, sizeof line);
  return std::strcmp(line, "@\n") == 0 ? method : 0;
}

bool ioReadContext::reusePacketFile() {
  if (readHeader(m_input) != m_method) return false;
  m_headerRead = true;
  m_status = kGood;
  return true;
}

void ioReadContext::readFile(ioClientReadContext& client) {
  struct End {  // also after an exception
    ioReadContext& context;
    ~End() { context.dropPending(); }
  } end{*this};
  // Each header allows one call. The first was read by ioReadContextAlloc(), later ones by
  // reusePacketFile(); without one, the stream does not stand at a list of types.
  if (!std::exchange(m_headerRead, false)) fail(kFailed);
  if (good() && readTypes())
    while (readPacket(client)) {
    }
}

// Maps the file's type indices to the registry's types: if the file lists "io.end", "A", "B" and
// the registry lacks "A", packets of type 2 still go to "B". An unknown name is no failure until a
// packet uses it.
bool ioReadContext::readTypes() {
  if (m_registry) m_registry->initialize();
  m_types.clear();
  krString::CString name;
  for (int left = getNumber(); left > 0 && good(); --left) {
    if (!getName(name)) return false;
    const int index = m_registry ? m_registry->find(name) : -1;
    m_types.append(index < 0 ? nullptr : m_registry->m_types[index]);
  }
  getPacketEnd();
  return good();
}

// False after the last packet and after any failure.
bool ioReadContext::readPacket(ioClientReadContext& client) {
  // getNumber() gives 0 on failure, which would look like the last packet, so good() is tested
  // before the numbers are used.
  const int type = getNumber();
  m_number = getNumber();
  if (!good()) return false;
  m_type = type >= 0 && type < m_types.size() ? m_types[type] : nullptr;
  if (type != 0 && !m_type) {
    fail(kCorrupt);
    return false;
  }
  // The last packet, type 0, has a body too. It is read and its end consumed, so that a further
  // file can follow.
  if (!readBody()) return false;
  if (type != 0) {
    client.prePacketRead();
    m_type->read(client);
    client.postPacketRead();
  }
  getPacketEnd();  // not before, since the body may lie in the stream's buffer
  return type != 0 && good() && isPacketDefined();
}

// Brings the whole packet into memory. It is read where it lies if the stream has it in one piece.
bool ioReadContext::readBody() {
  m_outer.clear();
  m_storage.clear();
  const ChunkHeader first = readChunkHeader();
  if (!good()) return false;
  // Only a body of one chunk is taken from the stream's buffer, since the length of several is not
  // known before their headers are read.
  m_next = first.more ? nullptr : m_input.take(static_cast<int>(first.count));
  m_bodyEnd = m_next + first.count;
  if (!m_next) {
    // Drops the first header, which m_chunk replaces below. Later headers stay in front of their
    // chunks, where enterChunk() parses them again: binary chunks of 10 and 6 bytes give 10 + 4 +
    // 6 = 20 bytes, the second chunk running from 14 to 20.
    m_storage.clear();
    for (ChunkHeader chunk = first; getBytes(m_storage, chunk.count) && chunk.more;)
      chunk = readChunkHeader();
    if (!good()) return false;
    m_next = m_storage.data();
    m_bodyEnd = m_next + m_storage.size();
  }
  m_chunk = {m_next + first.count, first.more, true};
  return true;
}

// Keeps the header's bytes in the storage, since those of later chunks belong to the body.
ioReadContext::ChunkHeader ioReadContext::readChunkHeader() {
  const std::size_t start = m_storage.size();
  getChunkHeader(m_storage);
  if (!good()) return {0, false};
  const char* next = m_storage.data() + start;
  const ChunkHeader header = parseChunkHeader(next, m_storage.data() + m_storage.size());
  if (header.count >= 0) return header;
  fail(kCorrupt);
  return {0, false};
}

// In steps, so that a false count takes no more memory than there is data.
bool ioReadContext::getBytes(io::Bytes& out, std::int64_t count) {
  constexpr std::int64_t kStep = 1 << 20;
  while (count > 0) {
    const int wanted = static_cast<int>(std::min(count, kStep));
    if (m_input.readData(out.extend(wanted), wanted) != wanted) {
      streamEnded();
      return false;
    }
    count -= wanted;
  }
  return true;
}

void ioReadContext::streamEnded() {
  // Also called when the stream is fine but an item in it is malformed; that case and a plain
  // early end both become kCorrupt.
  switch (m_input.getStatus()) {
    case ioBufferedStream::kBadChecksum:
      return fail(kBadChecksum);
    case ioBufferedStream::kCannotOpen:
    case ioBufferedStream::kIOError:
      return fail(kUnreadable);
    default:
      return fail(kCorrupt);
  }
}

// Leaves nothing to read: with every end at m_next, later values fail to parse, bytesLeft() is 0
// and isChunkPresent() is false, so loops over chunks end. The outer chunks are closed too, or
// endSubPacket() would bring back one that still holds data.
void ioReadContext::corrupt() {
  fail(kCorrupt);
  m_bodyEnd = m_next;
  m_chunk = {m_next, false, false};
  for (Chunk& chunk : m_outer) chunk = m_chunk;
}

// Reads the header of the group's next chunk, which ends before `limit`.
void ioReadContext::enterChunk(const char* limit) {
  const ChunkHeader header = parseChunkHeader(m_next, limit);
  // parseChunkHeader() has moved m_next behind the header, so the count is compared with what is
  // left after it. No chunk reaches beyond its limit.
  if (header.count < 0 || header.count > limit - m_next) return corrupt();
  m_chunk = {m_next + header.count, header.more, true};
}

void ioReadContext::startSubPacket() {
  m_outer.append(m_chunk);
  enterChunk(m_chunk.end);
}

void ioReadContext::endSubPacket() {
  KR_CHECK(!m_outer.isEmpty());
  while (m_chunk.more) nextChunk();
  m_next = m_chunk.end;
  m_chunk = m_outer.back();
  m_outer.eraseBack();
}

// Behind the last chunk, present is false but end stays, so m_next equals it and a value asked for
// now fails. A further call changes nothing.
void ioReadContext::nextChunk() {
  m_next = m_chunk.end;
  if (m_chunk.more)
    enterChunk(m_outer.isEmpty() ? m_bodyEnd : m_outer.back().end);
  else
    m_chunk.present = false;
}

void ioReadContext::defineReference(int number, void* object, const std::type_info& type) {
  if (number == 0) return;
  m_references[number] = {object, &type};
  if (m_lastPending.isEmpty()) return;
  const auto last = m_lastPending.find(number);
  if (last == m_lastPending.end()) return;
  // The slots for one number form a chain from last to first. If 5 was awaited at indices 0 and 2,
  // m_lastPending holds 2, whose previous is 0, whose previous is -1. Filled entries stay in
  // m_pending, since removing them would shift the other indices; their null slot tells
  // dropPending() to skip them.
  for (int i = last.value(); i >= 0; i = m_pending[i].previous)
    std::memcpy(std::exchange(m_pending[i].slot, nullptr), &object, sizeof object);
  m_lastPending.erase(last);
}

void* ioReadContext::readReferenceUsage() {
  int number;
  return readReferenceUsage(number);
}

void* ioReadContext::readReferenceUsage(int& number) {
  number = readReference();
  return findReference(number);
}

void ioReadContext::readReferenceUsage(void* slot, int) { await(readReference(), slot); }

void ioReadContext::resolveReference(int number, void* slot, int) {
  std::memset(slot, 0, sizeof(void*));
  await(number, slot);
}

void ioReadContext::await(int number, void* slot) {
  const Definition known = getDefinition(number);
  // Tests the type and not the object, because a number may be bound to null. Nothing is ever
  // stored for 0, so its slot gets null at once.
  if (number == 0 || known.type) {
    std::memcpy(slot, &known.object, sizeof known.object);
    return;
  }
  // insert() gives the entry already there or a new one with -1, the end of the chain. Its old
  // value must go into the new Pending before it is overwritten.
  int& last = m_lastPending.insert(number, -1).first.value();
  m_pending.append({slot, last, m_type});
  last = m_pending.size() - 1;
}

bool ioReadContext::isPacketDefined() {
  if (m_number == 0 || getDefinition(m_number).type) return true;
  const auto& output = krOS::AppOutput::getInstance();
  output.error("ioPacketFile: A packet type: '%s'\n", m_type->getName());
  output.error("  had a reference associated with it but no \n");
  output.error("  definition was provided by the client code.\n");
  output.error("  The undefined reference is: %d.\n", m_number);
  fail(kCorrupt);
  return false;
}

// The slots may be gone before the next file is read. Each type hears once that some stayed empty.
void ioReadContext::dropPending() {
  // Types are told last, when both lists are empty. This runs in a destructor in readFile(), so
  // hasUnresolvedPointer() must not throw.
  kr::vector<ioPacketType*> types;
  for (const Pending& pending : m_pending) {
    if (!pending.slot) continue;
    if (std::find(types.begin(), types.end(), pending.type) == types.end())
      types.append(pending.type);
  }
  m_pending.clear();
  m_lastPending.clear();
  for (ioPacketType* type : types) type->hasUnresolvedPointer();
}

namespace {

template <class T>
T reversed(T value) {
  char bytes[sizeof(T)];
  std::memcpy(bytes, &value, sizeof value);
  std::reverse(bytes, bytes + sizeof value);
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// The encodings differ in how they find the items of a file. parse() and the like return false
// when nothing fitting stands at `next`.
template <bool kSwap>
struct Binary {
  template <class T>
  static bool parse(const char*& next, const char* end, T& value) {
    if (end - next < static_cast<std::ptrdiff_t>(sizeof value)) return false;
    std::memcpy(&value, next, sizeof value);
    if constexpr (kSwap && sizeof value > 1) value = reversed(value);
    next += sizeof value;
    return true;
  }
  static bool parseTag(const char*& next, const char* end, char tag) {
    return next != end && *next++ == tag;
  }
  template <class T>
  static bool parseArray(const char*& next, const char* end, T* values, int count) {
    const std::ptrdiff_t size = count * static_cast<std::ptrdiff_t>(sizeof(T));
    if (end - next < size) return false;
    if (size) std::memcpy(values, next, size);
    if constexpr (kSwap && sizeof(T) > 1)
      for (int i = 0; i < count; ++i) values[i] = reversed(values[i]);
    next += size;
    return true;
  }
  static const char* parseString(const char*& next, const char* end, io::Bytes&) {
    const void* const zero = next == end ? nullptr : std::memchr(next, 0, end - next);
    if (!zero) return nullptr;
    return std::exchange(next, static_cast<const char*>(zero) + 1);
  }

  static bool getItem(ioBufferedStreamInput& input, io::Bytes& out) {
    return input.readData(out.extend(4), 4) == 4;
  }
  static bool getChunkHeader(ioBufferedStreamInput& input, io::Bytes& out) {
    return getItem(input, out);
  }
  static bool parseChunkHeader(const char*& next, const char* end, std::int64_t& count,
                               bool& more) {
    std::uint32_t header;
    if (!parse(next, end, header)) return false;
    // The top bit tells whether another chunk follows, the others give the count: 0x80000010 is 16
    // bytes with more to come.
    count = header & 0x7FFFFFFF;
    more = header >> 31;
    return true;
  }
  static bool getPacketEnd(ioBufferedStreamInput&) { return true; }
};

// Numbers end with a space, so that one cut off by the end of a chunk is rejected and not taken
// for a shorter one: "12 " gives 12, "12" at the end fails.
struct Ascii {
  template <class T>
  static bool parse(const char*& next, const char* end, T& value) {
    std::conditional_t<std::is_floating_point_v<T>, T, std::int64_t> number;
    const auto [stop, error] = std::from_chars(next, end, number);
    if (error != std::errc() || stop == end || *stop != ' ') return false;
    value = static_cast<T>(number);  // the low bits
    next = stop + 1;
    return true;
  }
  static bool parseTag(const char*& next, const char* end, char tag) {
    if (end - next < 2 || next[0] != tag || next[1] != ' ') return false;
    next += 2;
    return true;
  }
  template <class T>
  static bool parseArray(const char*& next, const char* end, T* values, int count) {
    for (int i = 0; i < count; ++i)
      if (!parse(next, end, values[i])) return false;
    return true;
  }
  static const char* parseString(const char*& next, const char* end, io::Bytes& copy) {
    std::int64_t length;
    // In "5 hello ", next stands at the h after the length, next[5] must be the space, and next
    // then moves on by 6. The length is tested first, so that next[length] lies before the end.
    if (!parse(next, end, length) || length < 0 || length >= end - next || next[length] != ' ')
      return nullptr;
    copy.clear();
    copy.append(next, length);
    copy.append("", 1);
    next += length + 1;
    return copy.data();
  }

  static bool getItem(ioBufferedStreamInput& input, io::Bytes& out) {
    // Enough for the longest 64-bit number, 20 characters with its sign, and the space. Without a
    // limit, damaged data without spaces would be collected to its end.
    constexpr int kLongest = 24;
    for (int i = 0; i < kLongest; ++i) {
      const int c = input.readChar();
      if (c < 0) return false;
      *out.extend(1) = static_cast<char>(c);
      if (c == ' ') return true;
    }
    return false;
  }
  static bool getChunkHeader(ioBufferedStreamInput& input, io::Bytes& out) {
    return getItem(input, out) && getItem(input, out);
  }
  static bool parseChunkHeader(const char*& next, const char* end, std::int64_t& count,
                               bool& more) {
    return parse(next, end, count) && parse(next, end, more) && count < std::int64_t{1} << 31;
  }
  static bool getPacketEnd(ioBufferedStreamInput& input) { return input.readChar() == '\n'; }
};

// The encoding is chosen once, in ioReadContextAlloc(), and not at each value. With kTagged, a
// letter for the kind stands before each value or array and must match the call, so a reader that
// asks for another kind fails instead of misreading.
template <class Encoding, bool kTagged>
class ContextReader : public ioReadContext {
 public:
  using ioReadContext::ioReadContext;

  int readReference() override { return get<int>('r'); }
  bool readBool() override { return get<signed char>('b') != 0; }
  int readInt() override { return get<int>('i'); }
  unsigned int readUInt() override { return get<unsigned int>('i'); }
  std::int64_t readInt64() override { return get<std::int64_t>('l'); }
  float readFloat() override { return get<float>('f'); }
  double readDouble() override { return get<double>('d'); }
  const char* readString() override {
    if (hasTag('s'))
      if (const char* text = Encoding::parseString(m_next, chunkEnd(), m_text)) return text;
    corrupt();
    return "";
  }

  void readChars(char* values, int count) override {
    getArray('C', reinterpret_cast<signed char*>(values), count);
  }
  void readUChars(unsigned char* values, int count) override { getArray('C', values, count); }
  void readShorts(short* values, int count) override { getArray('H', values, count); }
  void readInts(int* values, int count) override { getArray('I', values, count); }
  void readUInts(unsigned int* values, int count) override { getArray('I', values, count); }
  void readFloats(float* values, int count) override { getArray('F', values, count); }
  void readDoubles(double* values, int count) override { getArray('D', values, count); }

 private:
  bool hasTag(char tag) {
    if constexpr (kTagged) return Encoding::parseTag(m_next, chunkEnd(), tag);
    return true;
  }
  template <class T>
  T get(char tag) {
    T value;
    if (hasTag(tag) && Encoding::parse(m_next, chunkEnd(), value)) return value;
    corrupt();
    return T();
  }
  template <class T>
  void getArray(char tag, T* values, int count) {
    // Only tagged encodings store an array's length: "I 3 7 8 9 " fits readInts() with a count of
    // 3, while a count of 2 is corrupt. Without tags, written stays equal to count.
    int written = count;
    if (count >= 0 && hasTag(tag) && (!kTagged || Encoding::parse(m_next, chunkEnd(), written)) &&
        written == count && Encoding::parseArray(m_next, chunkEnd(), values, count))
      return;
    corrupt();
    // parseArray() may have filled some values before it failed, so all are set to zero.
    std::fill_n(values, std::max(count, 0), T());
  }

  int getNumber() override {
    m_item.clear();
    int number = 0;
    if (!Encoding::getItem(m_input, m_item)) {
      streamEnded();
      return 0;
    }
    const char* next = m_item.data();
    if (!Encoding::parse(next, next + m_item.size(), number)) fail(kCorrupt);
    return number;
  }
  bool getName(krString::CString& name) override {
    m_item.clear();
    if constexpr (std::is_same_v<Encoding, Ascii>) {
      const int length = getNumber();
      // getNumber() has left the digits in m_item, and they must not become part of the name.
      m_item.clear();
      if (!good() || !getBytes(m_item, length)) return false;
      if (m_input.readChar() != ' ') {
        streamEnded();
        return false;
      }
      m_item.append("", 1);
    } else {
      do {
        const int c = m_input.readChar();
        if (c < 0) {
          streamEnded();
          return false;
        }
        *m_item.extend(1) = static_cast<char>(c);
      } while (m_item.data()[m_item.size() - 1]);
    }
    name.assign(m_item.data());
    return true;
  }
  void getPacketEnd() override {
    if (good() && !Encoding::getPacketEnd(m_input)) streamEnded();
  }
  void getChunkHeader(io::Bytes& out) override {
    if (!Encoding::getChunkHeader(m_input, out)) streamEnded();
  }
  ChunkHeader parseChunkHeader(const char*& next, const char* end) override {
    ChunkHeader header;
    // The encoding may have set the count before it failed, so it is made invalid here.
    if (!Encoding::parseChunkHeader(next, end, header.count, header.more)) header.count = -1;
    return header;
  }

  io::Bytes m_item, m_text;
};

}  // namespace

ioReadContext* ioReadContextAlloc(ioBufferedStreamInput& input, ioPacketRegistry* registry) {
  // Methods 2 and 5 are little-endian, 3 and 6 big-endian; bytes are swapped only where the file
  // differs from the host. 4 to 6 are 1 to 3 with tags.
  constexpr bool kBigHost = std::endian::native == std::endian::big;
  const int method = ioReadContext::readHeader(input);
  switch (method) {
    case 1:
      return new ContextReader<Ascii, false>(input, registry, method);
    case 2:
      return new ContextReader<Binary<kBigHost>, false>(input, registry, method);
    case 3:
      return new ContextReader<Binary<!kBigHost>, false>(input, registry, method);
    case 4:
      return new ContextReader<Ascii, true>(input, registry, method);
    case 5:
      return new ContextReader<Binary<kBigHost>, true>(input, registry, method);
    case 6:
      return new ContextReader<Binary<!kBigHost>, true>(input, registry, method);
  }
  return nullptr;
}
