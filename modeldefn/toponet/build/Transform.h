#pragma once

#include "krLinear/Line.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/build/Expansion.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// The target becomes the source's mirror image. An edge gets only its curve, with the given flag.
void makeSymmetric(Topology& topology, Vertex source, Vertex target, const krLinear::Plane& plane);
void makeSymmetric(Topology& topology, Edge source, Edge target, const krLinear::Plane& plane,
                   bool reversed);

// Maps the entities and all they are made of. Vertices follow however small the step, so the
// tolerances play no part. The description goes into the annotation; 1 stands for a mere move.
void transformEntities(const Tolerances& tolerances, Topology& topology, Expansion& expansion,
                       const krLinear::AffineMatrix& matrix, int description);
void transformEntities(const Tolerances& tolerances, Topology& topology,
                       const kr::set<Entity>& entities, const krLinear::AffineMatrix& matrix,
                       int description);
void transformEntity(const Tolerances& tolerances, Topology& topology, Entity entity,
                     const krLinear::AffineMatrix& matrix, int description);
// All faces; what no face uses stays.
void transform(const Tolerances& tolerances, Topology& topology,
               const krLinear::AffineMatrix& matrix, int description);

}  // namespace krModeling::CNetTopo
