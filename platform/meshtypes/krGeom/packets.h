#pragma once

#include "io/PacketType.h"
#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

// Meshes in packet files.
namespace krGeom::packetFile {

// Keeps every mesh that defined a packet reference, and the last one, as long as it lives.
class ReadInterface : public ioClientReadContext {
 public:
  explicit ReadInterface(ioReadContext& context) : ioClientReadContext(context) {}

  // The mesh read last, or null. The flag has no effect.
  CompactMesh* getLastMesh(bool) const { return m_lastMesh.get(); }

  // Reads the body of a mesh packet. Nothing in it is trusted: a kind of primitive with wrong
  // counts or indices is left out, a wrong number of vertices gives an empty mesh.
  void readMesh();

 private:
  kr::Reference<CompactMesh> m_lastMesh;
  kr::vector<kr::Reference<CompactMesh>> m_defined;
};

// The reader is null where only writing is meant.
void registerTypes(ioPacketRegistry* registry, ReadInterface* reader);

// Writes one packet with all storeable channels, positions times scale; nothing for null. With
// `define` the packet defines the mesh, as a CompactMesh*, for references from other packets.
void writeMesh(ioWriteContext& context, const CompactMesh* mesh, double scale, bool define);

}  // namespace krGeom::packetFile
