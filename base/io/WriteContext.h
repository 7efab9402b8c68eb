#pragma once

#include <cstddef>
#include <cstdint>

#include "io/BufferedStream.h"
#include "io/Bytes.h"
#include "io/PacketType.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"

// What writing and reading packet files have in common.
class ioContext {
 public:
  enum Status {
    kGood = 0,
    kFailed = 1,
    kUnreadable = 2,
    kCorrupt = 4,  // cut short, a wrong count or tag, an unknown packet type
    kDiskFull = 5,
    kHalted = 6,
    kBadChecksum = 7
  };

  virtual ~ioContext() = default;
  ioContext(const ioContext&) = delete;
  ioContext& operator=(const ioContext&) = delete;

  bool good() const { return getStatus() == kGood; }
  virtual int getStatus() const = 0;  // the first failure

  void associateRegistry(ioPacketRegistry* registry) { m_registry = registry; }
  void invalidPacket() { fail(kCorrupt); }  // the packet at hand makes no sense

  // Whether this file defines the object already (writers only).
  virtual bool isReferenceDefined(const void*) const { return false; }

 protected:
  explicit ioContext(ioPacketRegistry* registry) : m_registry(registry) {}
  void fail(Status status) {
    if (m_status == kGood) m_status = status;
  }

  ioPacketRegistry* m_registry;
  int m_status = kGood;
};

// Writes packet files, several in a row if asked to. Objects are known by their addresses; readers
// and writers must pass the same pointer type for an object.
class ioWriteContext : public ioContext {
 public:
  ~ioWriteContext() override;

  int getStatus() const override;

  void startFile();
  void endFile();

  // With an object, the packet defines the object's reference number. A packet that is started
  // inside another comes before it in the file. Packets of an unknown type are left out.
  void startPacket(const ioPacketType* type, const void* object);
  void startPacket(const char* typeName, const void* object);
  void endPacket();

  // Groups of values that readers can skip. A group consists of chunks, and a reader that expects
  // fewer chunks leaves out the rest; the first one begins with the group.
  void startSubPacket();
  void endSubPacket();
  void startChunk();

  // The object's number, 0 for null, otherwise counted from 1 in order of first appearance.
  virtual int writeReference(const void* object, bool define);
  virtual int writeReference(int number, bool define);
  bool isReferenceDefined(const void* object) const override;

  virtual void writeBool(bool value) = 0;
  virtual void writeInt(int value) = 0;
  virtual void writeUInt(unsigned int value) = 0;
  virtual void writeInt64(std::int64_t value) = 0;
  virtual void writeFloat(float value) = 0;
  virtual void writeDouble(double value) = 0;
  virtual void writeString(const char* value) = 0;

  virtual void writeChars(const char* values, int count) = 0;
  virtual void writeUChars(const unsigned char* values, int count) = 0;
  virtual void writeShorts(const short* values, int count) = 0;
  virtual void writeInts(const int* values, int count) = 0;
  virtual void writeUInts(const unsigned int* values, int count) = 0;
  virtual void writeFloats(const float* values, int count) = 0;
  virtual void writeDoubles(const double* values, int count) = 0;

 protected:
  using Bytes = io::Bytes;

  struct Packet : Bytes {
    int type = 0, number = 0;        // 0 if it defines no object
    kr::vector<std::size_t> chunks;  // where the open ones begin, the innermost last
  };

  ioWriteContext(ioBufferedStreamOutput& output, ioPacketRegistry* registry)
      : ioContext(registry), m_output(output) {}

  virtual void writePacket(Packet& packet, Packet* /*enclosing*/) { write(packet); }
  const char* nameOfType(int type) const { return m_registry->m_types[type]->getName(); }
  int numberOf(const void* object);
  void define(int number);

  // The encodings fill in these.
  virtual int readMethod() const = 0;
  virtual void putNumber(Bytes& out, int number) = 0;
  virtual void putName(Bytes& out, const char* name) = 0;
  virtual void putPacketEnd(Bytes&) {}
  virtual void putReference(int number) = 0;
  virtual void openChunk(Bytes& out) = 0;
  virtual void closeChunk(Bytes& out, std::size_t start, std::size_t count, bool more) = 0;

  Bytes& out() {  // of the packet at hand
    KR_CHECK(m_packet);
    return *m_packet;
  }

 private:
  void startPacket(int type, const void* object);
  void startGroup();
  void endChunk(bool more);
  void write(Bytes& bytes);

  ioBufferedStreamOutput& m_output;
  kr::vector<Packet*> m_packets;  // kept for further packets at the same depth
  int m_depth = 0;
  Packet* m_packet = nullptr;  // the innermost open one

  kr::unordered_map<const void*, int> m_numbers;
  kr::vector<bool> m_defined;  // by number, less the first of this file
  int m_firstNumber = 1;
};

// The tagged methods write a type tag before each value.
enum ioWriteMethod : int {
  ioWriteAscii = 0,
  ioWriteBinary = 1,
  ioWriteTaggedAscii = 2,
  ioWriteTaggedBinary = 3
};

// Null unless the method is an ioWriteMethod. The caller owns the context; stream and registry must
// outlive it.
ioWriteContext* ioWriteContextAlloc(ioBufferedStreamOutput& output, int method,
                                    ioPacketRegistry* registry);

// Writes no file, but tells by a number what one would hold: the same number whichever packets come
// first, in every build and on every machine. A reference counts as the content of its object's
// packet, so copies of an object count as much as the object itself; if that comes later, as null.
class ioHashContext : public ioWriteContext {
 public:
  virtual std::uint64_t getHash() const = 0;  // of all packets that were written; never 0

  // For an object that needs no packet, as it has a name that lasts.
  virtual void nameObject(const void* object, const void* name, int size) = 0;

  // In the packet at hand. What was written since a place can be left out again, in whole values
  // and groups of one chunk.
  std::size_t tell() { return out().size(); }
  void cutBack(std::size_t place) { out().shrink(out().size() - place); }

  int getStatus() const override { return m_status; }

 protected:
  explicit ioHashContext(ioPacketRegistry* registry) : ioWriteContext(m_nowhere, registry) {}

 private:
  ioBufferedStreamOutput m_nowhere;  // never opened
};

ioHashContext* ioHashContextAlloc(ioPacketRegistry* registry);  // the caller owns it
