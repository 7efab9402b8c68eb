#pragma once

#include "modeldefn/toponet/core/Topology.h"

// Adds the kernel's trimmed faces to a topology: an edge for each curve in space, and none for
// poles. The result tells whether the topology has faces afterwards, older ones included.
namespace krModeling::CNetTopo {

// The two sides of a seam share their edge, but not their corners. So walls that are built on the
// face, as by OffsetFace, stay open there: give a closed one as a shell of one face.
bool convertFromNQ(krNQ::NQSharedHandle<nq_face> face, Topology& topology);

// Twins share their corners. The faces get the normals that the shell has at the call; the shell
// is left with its normals turned over.
bool convertFromNQ(krNQ::NQSharedHandle<nq_shell> shell, Topology& topology,
                   kr::map<nq_face*, Face>& faces);
bool convertFromNQ(krNQ::NQSharedHandle<nq_shell> shell, Topology& topology);

}  // namespace krModeling::CNetTopo
