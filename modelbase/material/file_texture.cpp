/*
 * Keeps the bytes of a picture inside a model file and lets them leave memory and come back. A
 * file_texture holds the size and time stamp and refers to a file_texture_content, which owns the
 * bytes. On writing, the bytes are cut into slices with packets of their own; on reading, these
 * collect in an IncomingBytes that belongs to the reader's state, and the content's own packet
 * then claims them. The slices must therefore have arrived before that packet is read. For
 * unloading, the delegate moves the content to a partition and reads it back from there.
 */
#include "modelbase/material/file_texture.h"

#include <algorithm>

#include "krOS/ProtectedWrite.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_packet_registry.h"
#include "modelbase/tpf/unloadable_data.h"

namespace krModelDefn {
namespace {

constexpr char kChunkType[] = "base.model.style.file_texture_content_chunk";
// Can change without harm to existing files, as each data chunk states its own offset and length.
constexpr int kSliceBytes = 4096;
// These numbers are written to files, so existing ones must keep their values.
enum ChunkKind { kStartChunk = 0, kDataChunk = 1, kEndChunk = 2 };

// Collects the slices of one content. Memory grows with what really arrives, not with what a file
// announces.
class IncomingBytes {
 public:
  // Drops whatever an unfinished content left behind. The announced size is just noted; no memory
  // is taken for it yet.
  void start(int numBytes) {
    *this = {};
    m_announced = numBytes;
  }

  // Room for a slice; null unless it follows the last one and stays within the whole.
  char* append(int offset, int length) {
    // Before start() m_announced is -1, so even a length of 1 is too much and the slice is
    // refused. With 8 announced and 3 held, offset must be 3, and a length of 5 fits while 9 does
    // not.
    if (offset != m_size || length < 1 || length > std::int64_t(m_announced) - m_size)
      return nullptr;
    // The check above keeps this sum within m_announced, so it cannot overflow.
    if (m_size + length > m_capacity) grow(m_size + length);
    // The slice counts as arrived from here on, so the caller has to fill all of it, and before
    // the next append(), which may move the bytes.
    m_size += length;
    return m_bytes.get() + offset;
  }

  // False unless exactly so many bytes were announced and have arrived.
  bool finish(int numBytes, std::unique_ptr<char[]>& bytes) {
    const bool complete = m_announced == numBytes && m_size == numBytes;
    // On failure the caller's bytes stay untouched. The collector is reset in both cases, so
    // leftovers cannot end up in the next content.
    if (complete) bytes = std::move(m_bytes);
    *this = {};
    return complete;
  }

 private:
  void grow(int needed) {
    // Doubles the room, but takes at least what is needed and at most what was announced. For
    // 20000 bytes in slices of 4096 the capacity goes 4096, 8192, 16384, 20000. The 64-bit product
    // keeps the doubling from overflowing.
    m_capacity = int(std::clamp<std::int64_t>(std::int64_t(m_capacity) * 2, needed, m_announced));
    auto larger = std::make_unique_for_overwrite<char[]>(m_capacity);
    // m_size still counts just the old bytes here, because append() raises it after growing.
    std::copy_n(m_bytes.get(), m_size, larger.get());
    m_bytes = std::move(larger);
  }

  std::unique_ptr<char[]> m_bytes;
  int m_announced = -1, m_size = 0, m_capacity = 0;
};

}  // namespace

// ---- Slices

void registerFileTextureContentPackets(tpf_packet_registry& registry) {
  registry.add(new tpf_packet_base(kChunkType, &readFileTextureContentChunk));
}

void writeFileTextureContentChunks(tpf_write_interface& out, const file_texture_content& content) {
  const krString::CString type = tpf_packet_name("", kChunkType);
  ioWriteContext& context = out.context();
  const auto startChunkPacket = [&](std::initializer_list<int> values) {
    context.startPacket(type.asChar(), nullptr);
    for (int value : values) context.writeInt(value);
  };
  const int total = content.getNumBytes();

  // A content of 4097 bytes becomes a start, a slice of 4096 at offset 0, a slice of 1 at offset
  // 4096, and an end. An empty content has a start and an end with nothing between.
  startChunkPacket({kStartChunk, total});
  context.endPacket();
  for (int offset = 0, length; offset < total; offset += length) {
    length = std::min(kSliceBytes, total - offset);
    startChunkPacket({kDataChunk, total, offset, length});
    context.writeChars(content.getTextureContent() + offset, length);
    context.endPacket();
  }
  startChunkPacket({kEndChunk});
  context.endPacket();
}

void readFileTextureContentChunk(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  // The same object that file_texture_content::readDataFromTPF() later finishes; it carries the
  // bytes from one packet to the next.
  IncomingBytes& incoming = in.state<IncomingBytes>();
  const int kind = context.readInt();
  if (kind == kStartChunk) incoming.start(context.readInt());
  // An end chunk needs no action, since finish() judges by the byte counts whether the content is
  // complete.
  if (kind != kDataChunk) return;

  context.readInt();  // the total once more
  const int offset = context.readInt();
  const int length = in.readCount();
  if (char* slice = incoming.append(offset, length))
    context.readChars(slice, length);
  else
    context.invalidPacket();
}

// ---- file_texture_content

file_texture_content::file_texture_content(int numBytes, char* bytes)
    : m_numBytes(bytes ? std::max(numBytes, 0) : 0), m_bytes(bytes) {}

bool file_texture_content::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  file.printf("%s  numBytes = %d\n", file.spaces(level + 1), m_numBytes);
  file.printf("%s  content = 0x%p\n", file.spaces(level + 1), static_cast<void*>(m_bytes.get()));
  return true;
}

void file_texture_content::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeInt(m_numBytes);
  writeFileTextureContentChunks(out, *this);
}

bool file_texture_content::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  const int numBytes = in.context().readInt();
  // Fails if slices are missing or the sizes disagree. A negative size fails as well, because the
  // number of bytes received is never below 0. The fields change on success alone.
  if (!in.state<IncomingBytes>().finish(numBytes, m_bytes)) return false;
  m_numBytes = numBytes;
  return true;
}

void file_texture_content::readTPF(tpf_read_interface& in) {
  // The content is read first and made known afterwards, so one that fails to read is never
  // defined. In a partition file it is handed to the unloading code instead of being defined as an
  // entity.
  const kr::Reference content(new file_texture_content(0, nullptr));
  if (!content->readDataFromTPF(in))
    in.context().invalidPacket();
  else if (in.isFileTexturePartition())
    in.getTPF()->getUnload().setPartitionEntity(content);
  else
    in.defineEntity(content.get());
}

// ---- file_texture

file_texture::file_texture(int numBytes, char* bytes, int timeStamp)
    : m_timeStamp(timeStamp), m_content(new file_texture_content(numBytes, bytes)) {
  // Taken from the content, not from the parameter, because the content turns a negative size or a
  // null array into 0.
  m_numBytes = m_content->getNumBytes();
}

const char* file_texture::getTextureContent() const {
  return m_content ? m_content->getTextureContent() : nullptr;
}

// The content, or null; the texture stays loaded or unloaded as it was.
kr::Reference<file_texture_content> file_texture::borrowContent() {
  if (isLoaded() || !load()) return m_content;
  // This reference keeps the bytes alive when throwAway() makes the texture let go of its own.
  const kr::Reference<file_texture_content> content = m_content;
  throwAway();
  return content;
}

bool file_texture::copyTexture(const krString::IString& path) {
  const kr::Reference<file_texture_content> content = borrowContent();
  return content &&
         krOS::ProtectedWrite(path).write(content->getTextureContent(), content->getNumBytes());
}

// The vector is emptied before anything can fail, so after a false result it holds no old bytes.
bool file_texture::readTextureData(kr::vector<char>& bytes) {
  bytes.clear();
  const kr::Reference<file_texture_content> content = borrowContent();
  if (!content) return false;
  const char* first = content->getTextureContent();
  bytes.insert(bytes.end(), first, first + content->getNumBytes());
  return true;
}

kr::Reference<tpf_delegate> file_texture::createTPFDelegate(tpf* file) {
  return new file_texture_tpf_delegate(file, this);
}

// With a delegate the bytes can come back, so size and time stamp stay available. Without one they
// are gone for good, and both are set to 0.
void file_texture::throwAwayData() {
  m_content.reset();
  if (hasDelegate()) return;
  m_numBytes = 0;
  m_timeStamp = 0;
  sendEntityAttributeAssignment(nullptr);
}

bool file_texture::dump(dump_file& file, int level, const char* role) const {
  if (!unloadable_entity::dump(file, level, role)) return false;
  file.printf("%s  numBytes = %d\n", file.spaces(level + 1), m_numBytes);
  file.dumpPart(m_content.get(), level + 1);
  return true;
}

void file_texture::writeDataToTPF(tpf_write_interface& out) const {
  unloadable_entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeInt(m_numBytes);
  out.context().writeInt64(m_timeStamp);
  writeData(out, *this, [this] { return m_content.get(); });
}

bool file_texture::readDataFromTPF(tpf_read_interface& in) {
  if (!unloadable_entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_numBytes = std::max(in.context().readInt(), 0);
  m_timeStamp = in.context().readInt64();
  m_content = in.readReference<file_texture_content>();
  // Callers take getNumBytes() for the size of the bytes.
  if (isLoaded()) m_numBytes = m_content ? m_content->getNumBytes() : 0;
  return true;
}

void file_texture::readTPF(tpf_read_interface& in) { in.defineAndRead(new file_texture(in)); }

// ---- file_texture_tpf_delegate

bool file_texture_tpf_delegate::load() {
  if (!getOwner()) return false;
  const auto content = readPartition<file_texture_content>(tpfFileTexturePartition);
  // The size recorded in the texture has to match what the partition holds; otherwise the texture
  // does not take the content.
  if (!content || content->getNumBytes() != getOwner()->getNumBytes()) return false;
  getOwner()->loadedFileTexture(content.get());
  return true;
}

bool file_texture_tpf_delegate::unload() {
  file_texture* owner = getOwner();
  // The bytes are dropped only after the partition was written; the other order would lose them if
  // writing fails.
  if (!owner || !writePartition(tpfFileTexturePartition, owner->m_content.get())) return false;
  owner->throwAway();
  return true;
}

bool file_texture_tpf_delegate::dump(dump_file& file, int level, const char* role) const {
  if (!tpf_delegate::dump(file, level, role)) return false;
  file.printf("%s  delegate for file texture = 0x%p\n", file.spaces(level + 1), getOwner());
  return true;
}

void file_texture_tpf_delegate::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new file_texture_tpf_delegate(in));
}

}  // namespace krModelDefn
