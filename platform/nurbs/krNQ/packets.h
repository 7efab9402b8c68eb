#pragma once

#include "io/PacketType.h"
#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"

// Compact curves and surfaces in packet files.

namespace krNQ {

// The first use of an object writes it, ahead of the packet at hand; every use writes a reference.
class WriteInterface : public ioClientWriteContext {
 public:
  explicit WriteInterface(ioWriteContext& context) : ioClientWriteContext(context) {}

  void writeNQCompactSplineHandle(const kr::Reference<nqCompactSpline>& spline);
  void writeNQCompactSurfaceHandle(const kr::Reference<nqCompactSurface>& surface);
};

// Holds on to all objects that it has read.
class ReadInterface : public ioClientReadContext {
 public:
  explicit ReadInterface(ioReadContext& context) : ioClientReadContext(context) {}

  void readNQCompactSplineHandle(kr::Reference<nqCompactSpline>& spline);
  void readNQCompactSurfaceHandle(kr::Reference<nqCompactSurface>& surface);

  // What the packet types do.
  void readSpline();
  void readSurface();

 private:
  kr::unordered_map<void*, kr::Reference<nqCompactSpline>> m_splines;
  kr::unordered_map<void*, kr::Reference<nqCompactSurface>> m_surfaces;
};

// The reader must outlive the registry's use; null for writing.
void registerPackets(ReadInterface* reader, ioPacketRegistry& registry);

// The contents of an object within a packet, for packets that hold one themselves. Reading gives an
// empty object when they are damaged. A coordinate that is not finite is read as 1.
void writeBody(ioWriteContext& context, const nqCompactSpline& s);
void writeBody(ioWriteContext& context, const nqCompactSurface& s);
void readBody(ioReadContext& context, nqCompactSpline& s);
void readBody(ioReadContext& context, nqCompactSurface& s);

}  // namespace krNQ
