#pragma once

#include "io/PacketType.h"

// Packets that a member of the client's reader reads. The reader is null for writing.
template <class Reader>
class ioMemberPacketType : public ioPacketType {
 public:
  using Read = void (Reader::*)();
  ioMemberPacketType(const char* name, Reader* reader, Read read)
      : ioPacketType(name), m_reader(reader), m_read(read) {}
  void read(ioClientReadContext&) override {
    if (m_reader) (m_reader->*m_read)();
  }

 private:
  Reader* const m_reader;
  const Read m_read;
};
