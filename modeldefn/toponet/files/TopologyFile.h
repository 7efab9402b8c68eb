#pragma once

#include "io/PacketType.h"
#include "krNQ/packets.h"
#include "krString/IString.h"
#include "modeldefn/toponet/core/Topology.h"

// Topologies with their history in packet files: in one of their own, or in a host's. A host
// registers the kernel's packet types and those of registerTypes, and calls Topology::writePF.
namespace krModeling::CNetTopo {

class TopologyReader;

// False leaves an old file as it was.
bool write(const Topology& topology, const krString::IString& path);
// The result is the caller's, and has no history but its current state; it is null for a packet
// file without a topology. False, for a missing or damaged file, leaves it alone.
bool read(Topology*& result, const krString::IString& path);

class WriteInterface : public ioClientWriteContext {
 public:
  WriteInterface(ioWriteContext& context, krNQ::WriteInterface& nqWriter)
      : ioClientWriteContext(context), m_nqWriter(nqWriter) {}

  // For a host's packets. They can be read when their topology came before them in the file.
  void writeEntity(Entity entity);
  void writeStateHandle(kr::Reference<State> state);

  krNQ::WriteInterface& nqWriter() const { return m_nqWriter; }

 private:
  krNQ::WriteInterface& m_nqWriter;
};

// Owns what it reads until the topology is complete and found sound in all its states. From then
// on that is the host's, which finds it in getStateMap(). The states are held until the interface
// ends: those that the host doesn't hold by then are pruned.
class ReadInterface : public ioClientReadContext {
 public:
  using StateMap = kr::map<Topology*, kr::vector<kr::Reference<State>>>;

  ReadInterface(ioReadContext& context, krNQ::ReadInterface& nqReader);
  ~ReadInterface() override;

  static void registerTypes(ioPacketRegistry& registry, ReadInterface* reader);

  // Null for what hasn't been read yet, or is of another kind.
  Entity readEntity();
  void readEntity(Entity& entity) { entity = readEntity(); }
  kr::Reference<State> readStateHandle();
  void readStateHandle(kr::Reference<State>& state) { state = readStateHandle(); }

  const StateMap& getStateMap() const { return m_states; }  // the states of each, breadth first
  bool isComplete() const;  // no topology has been begun and not finished

 private:
  friend class TopologyReader;
  friend bool read(Topology*& result, const krString::IString& path);
  void addState(kr::Reference<State> state);  // under the null topology
  void finalize(Topology* topology);          // which takes them over

  StateMap m_states;
  std::unique_ptr<TopologyReader> m_reader;
};

// The reader must outlive the registry's use; null for writing.
void registerTypes(ioPacketRegistry& registry, ReadInterface* reader);

}  // namespace krModeling::CNetTopo
