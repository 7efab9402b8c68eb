#pragma once

#include "krGeom/TopoMesh.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Adds the polygons with straight edges; those of up to four corners get a surface. True when the
// topology has faces afterwards.
bool CNetFromTopoMesh(const krGeom::TopoMesh& mesh, Topology& topology);

// The first loops of the faces as polygons, turned so that neighbours agree with the first face of
// their piece. Null when they can't, and without faces or edges.
kr::Reference<krGeom::TopoMesh> CNetToTopoMesh(const Topology& topology);

}  // namespace krModeling::CNetTopo
