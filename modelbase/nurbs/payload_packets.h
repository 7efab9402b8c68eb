#pragma once

#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"

// NURBS geometry in model files: compact curves and surfaces, and shells with all their records.
namespace krModelDefn {

class tpf_packet_registry;
class tpf_read_interface;
class tpf_write_interface;

void registerNurbsPayloadPackets(tpf_packet_registry& registry);

// Each writes the object's packets, once in a partition, and nothing for null. Refer to the object
// with the context's writeReference.
void writeToPacketFile(tpf_write_interface& out, const krNQ::nqCompactSpline* spline);
void writeToPacketFile(tpf_write_interface& out, const krNQ::nqCompactSurface* surface);
void writeToPacketFile(tpf_write_interface& out, const nq_shell* shell);

// Each reads such a reference. All who name one object share it. A curve or surface whose sizes or
// knots make no sense is null; a coordinate that is not finite has become 1.
kr::Reference<krNQ::nqCompactSpline> readCompactSplineReference(tpf_read_interface& in);
kr::Reference<krNQ::nqCompactSurface> readCompactSurfaceReference(tpf_read_interface& in);
krNQ::NQSharedHandle<nq_shell> readShellReference(tpf_read_interface& in);

}  // namespace krModelDefn
