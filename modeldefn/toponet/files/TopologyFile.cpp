/*
 * Saves one topology to a file of its own and reads back its present state. write() streams to the
 * path that ProtectedWrite creates, and finalizes only after the packets and the closed stream
 * both report success. Reading ties a knot: the context needs the registry, the readers need the
 * context, and the packet types need the readers, so read() gives the registry its two pointers
 * last, before readFile.
 */
#include "modeldefn/toponet/files/TopologyFile.h"

#include "io/BufferedStream.h"
#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "krOS/ProtectedWrite.h"
#include "modeldefn/toponet/files/TopologyReader.h"

namespace krModeling::CNetTopo {
namespace {

class Registry : public ioPacketRegistry {
 public:
  using ioPacketRegistry::ioPacketRegistry;
  void registerAllTypes() override {
    krNQ::registerPackets(nqReader, *this);
    registerTypes(*this, reader);
  }

  krNQ::ReadInterface* nqReader = nullptr;
  ReadInterface* reader = nullptr;
};

bool writePackets(const Topology& topology, ioBufferedStreamOutput& stream) {
  Registry registry(false);
  const std::unique_ptr<ioWriteContext> context(
      ioWriteContextAlloc(stream, ioWriteTaggedBinary, &registry));
  krNQ::WriteInterface nqWriter(*context);
  WriteInterface writer(*context, nqWriter);
  context->startFile();
  topology.writePF(writer);
  context->endFile();
  return context->good();
}

}  // namespace

bool write(const Topology& topology, const krString::IString& path) {
  krOS::ProtectedWrite protection(path);
  if (!protection.init()) return false;
  ioBufferedStreamOutput stream;
  stream.openFile(protection.create());
  if (stream.getStatus() != ioBufferedStream::kGood) return false;
  const bool written = writePackets(topology, stream);
  // Closing can be the first to meet a write error, so the status is asked once more before the
  // file is finalized.
  stream.close();
  return written && stream.getStatus() == ioBufferedStream::kGood && protection.finalize();
}

bool read(Topology*& result, const krString::IString& path) {
  ioBufferedStreamInput stream;
  stream.openFile(path);
  if (stream.getStatus() != ioBufferedStream::kGood) return false;
  Registry registry(true);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(stream, &registry));
  if (!context) return false;
  krNQ::ReadInterface nqReader(*context);
  ReadInterface reader(*context, nqReader);
  reader.m_reader->keepOnlyPresent();
  registry.nqReader = &nqReader, registry.reader = &reader;
  context->readFile(reader);

  // Owns each accepted topology before the checks below, so one that was read ahead of a damaged
  // packet is freed on failure, as is a second one on success.
  std::vector<std::unique_ptr<Topology>> found;
  for (auto it = reader.getStateMap().begin(); it != reader.getStateMap().end(); ++it)
    found.emplace_back(it.key());
  if (!context->good() || !reader.isComplete()) return false;
  result = found.empty() ? nullptr : found[0].release();
  return true;
}

}  // namespace krModeling::CNetTopo
