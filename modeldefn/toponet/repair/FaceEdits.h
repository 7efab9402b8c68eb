#pragma once

#include "modeldefn/toponet/core/Topology.h"

// Turning faces over and cutting them loose. Null handles change nothing.
namespace krModeling::CNetTopo {

bool isFaceClosed(Face face);    // it uses an edge twice, as along a seam
bool isFaceSingular(Face face);  // its boundary passes a pole

void reverseFace(Topology& topology, Face face);  // loops, parameter curves and normal

// Of the given edges, those that end at the vertex go to one new vertex in the same place.
void detachEdgesAtVertex(Topology& topology, const kr::set<Edge>& edges, Vertex vertex);
// Detaches all edges of the faces, also those that other faces share.
void detachFaces(Topology& topology, const kr::set<Face>& faces, Vertex vertex);
// The face gets its own copies of the edges that it shares with others, and of their vertices.
// Changes nothing when one of these has no curve.
void detachFace(Topology& topology, Face face);

}  // namespace krModeling::CNetTopo
