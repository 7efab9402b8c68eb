#pragma once

#include <cstdint>
#include <typeinfo>

#include "io/BufferedStream.h"
#include "io/Bytes.h"
#include "io/PacketType.h"
#include "io/ReferenceTable.h"
#include "io/WriteContext.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"

// Reads packet files. Damage never leads outside a packet: from the first wrong value on, all
// reads give zeros or "", and the file ends after this packet with its status. So packet types may
// read on without tests, but must check a count (bytesLeft) before they take memory for it.
class ioReadContext : public ioContext {
 public:
  int getStatus() const override { return m_status; }

  // Reads every packet up to the end of the file through its type's read().
  void readFile(ioClientReadContext& client);
  // Goes on to a further file on the stream. What was read stays known by its reference numbers.
  // False when no file of the same encoding follows.
  bool reusePacketFile();
  void halt() { fail(kHalted); }  // after this packet

  // See ioWriteContext. Leaving a group skips what was not read.
  void startSubPacket();
  void endSubPacket();
  void nextChunk();
  bool isChunkPresent() const { return m_chunk.present; }       // false behind the last one
  bool hasPacketData() const { return m_next != m_chunk.end; }  // in this chunk
  std::int64_t bytesLeft() const { return m_chunk.end - m_next; }

  // A packet with a number must bind it to an object, or to null, while it is read.
  int getPacketReference() const { return m_number; }  // 0 for none
  virtual void definePacketReference(void* object) { defineReference(m_number, object); }
  // The type is for those who refer to the object, see getDefinition.
  void defineReference(int number, void* object, const std::type_info& type = typeid(void));
  void readReferenceDefinition(void* object) { defineReference(readReference(), object); }

  virtual int readReference() = 0;
  // The object, or null as long as its packet has not been read.
  void* readReferenceUsage();
  void* readReferenceUsage(int& number);
  void* findReference(int number) const { return getDefinition(number).object; }
  struct Definition {
    void* object = nullptr;
    const std::type_info* type = nullptr;  // null as long as there is none
  };
  Definition getDefinition(int number) const { return m_references.get(number); }
  // Fills the pointer at `slot` now or when the object's packet is read, which may be never. The
  // slot must exist until the end of the file.
  void readReferenceUsage(void* slot, int = 0);
  void resolveReference(int number, void* slot, int = 0);  // sets it to null meanwhile

  virtual bool readBool() = 0;
  virtual int readInt() = 0;
  virtual unsigned int readUInt() = 0;
  virtual std::int64_t readInt64() = 0;
  virtual float readFloat() = 0;
  virtual double readDouble() = 0;
  virtual const char* readString() = 0;  // valid until the next read

  void readBool(bool& value) { value = readBool(); }
  void readInt(int& value) { value = readInt(); }
  void readUInt(unsigned int& value) { value = readUInt(); }
  void readInt64(std::int64_t& value) { value = readInt64(); }
  void readFloat(float& value) { value = readFloat(); }
  void readDouble(double& value) { value = readDouble(); }

  virtual void readChars(char* values, int count) = 0;
  virtual void readUChars(unsigned char* values, int count) = 0;
  virtual void readShorts(short* values, int count) = 0;
  virtual void readInts(int* values, int count) = 0;
  virtual void readUInts(unsigned int* values, int count) = 0;
  virtual void readFloats(float* values, int count) = 0;
  virtual void readDoubles(double* values, int count) = 0;

 protected:
  ioReadContext(ioBufferedStreamInput& input, ioPacketRegistry* registry, int method)
      : ioContext(registry), m_input(input), m_method(method) {}

  struct ChunkHeader {
    std::int64_t count = -1;  // invalid
    bool more = false;
  };

  // The encodings fill in these. The first ones read from the stream, which may end.
  virtual int getNumber() = 0;
  virtual bool getName(krString::CString& name) = 0;
  virtual void getPacketEnd() {}
  virtual void getChunkHeader(io::Bytes& out) = 0;  // its bytes as they stand
  virtual ChunkHeader parseChunkHeader(const char*& next, const char* end) = 0;

  void corrupt();      // all further values of this packet are missing
  void streamEnded();  // sets the status
  bool getBytes(io::Bytes& out, std::int64_t count);

  ioBufferedStreamInput& m_input;
  const char* m_next = nullptr;  // in the chunk at hand
  const char* chunkEnd() const { return m_chunk.end; }

 private:
  friend ioReadContext* ioReadContextAlloc(ioBufferedStreamInput&, ioPacketRegistry*);

  struct Chunk {
    const char* end = nullptr;
    bool more = false;
    bool present = false;
  };
  struct Pending {
    void* slot;
    int previous;
    ioPacketType* type;
  };

  static int readHeader(ioBufferedStreamInput& input);
  bool readTypes();
  bool readPacket(ioClientReadContext& client);
  bool readBody();
  ChunkHeader readChunkHeader();
  bool isPacketDefined();
  void dropPending();
  void enterChunk(const char* limit);
  void await(int number, void* slot);

  const int m_method;
  bool m_headerRead = true;
  kr::vector<ioPacketType*> m_types;  // by their index in the file; null for unknown ones

  io::Bytes m_storage;
  const char* m_bodyEnd = nullptr;
  Chunk m_chunk;
  kr::vector<Chunk> m_outer;  // of the groups around the one at hand
  int m_number = 0;
  ioPacketType* m_type = nullptr;

  io::ReferenceTable<Definition> m_references;
  kr::vector<Pending> m_pending;              // slots that wait for an object
  kr::unordered_map<int, int> m_lastPending;  // of those that wait for a number
};

// Null when no packet file begins at the stream's position. The caller owns the context; stream
// and registry must outlive it.
ioReadContext* ioReadContextAlloc(ioBufferedStreamInput& input, ioPacketRegistry* registry);
