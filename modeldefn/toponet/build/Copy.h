#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/build/Expansion.h"
#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/core/Topology.h"

// Copies of entities inside their topology. The result, which is also announced, tells what became
// of what.
namespace krModeling::CNetTopo {

// The vertices lie where their sources do; edges get no curves and faces no surfaces.
kr::Reference<CopyAnnotation> copyEntities(Topology& topology, Expansion& expansion);
kr::Reference<CopyAnnotation> copyEntities(Topology& topology, const kr::set<Entity>& entities);

// Mode 0 ignores the matrix, 1 announces a move, any other a transformation. Edges that share a
// curve have copies that share one.
kr::Reference<CopyAnnotation> copyEntitiesWithGeometry(Topology& topology, Expansion& expansion,
                                                       const krLinear::AffineMatrix& matrix,
                                                       int mode, const Tolerances& tolerances);
kr::Reference<CopyAnnotation> copyEntitiesWithGeometry(Topology& topology,
                                                       const kr::set<Entity>& entities,
                                                       const krLinear::AffineMatrix& matrix,
                                                       int mode, const Tolerances& tolerances);

}  // namespace krModeling::CNetTopo
