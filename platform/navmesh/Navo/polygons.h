#pragma once

#include <DetourNavMesh.h>

#include "krLinear/Point.h"

// Walks over Detour's polygons, for the files of NavMesh. A polygon without flags is switched off.
namespace Navo {

struct Polygon {
  Polygon(const dtNavMesh& mesh, dtPolyRef ref) : ref(ref) {
    mesh.getTileAndPolyByRefUnsafe(ref, &tile, &poly);
  }

  int size() const { return poly->vertCount; }
  krLinear::PointFlt corner(int i) const {
    return krLinear::PointFlt(tile->verts + 3 * poly->verts[i % size()]);
  }

  dtPolyRef ref;
  const dtMeshTile* tile;
  const dtPoly* poly;
};

void forEachPolygon(const dtNavMesh& mesh, auto visit) {
  for (int t = 0; t < mesh.getMaxTiles(); ++t) {
    const dtMeshTile* tile = mesh.getTile(t);
    for (int i = 0; tile->header && i < tile->header->polyCount; ++i)
      if (tile->polys[i].flags) visit(Polygon(mesh, mesh.getPolyRefBase(tile) | i));
  }
}

// visit(neighbour, number of the edge that leads there)
void forEachNeighbour(const dtNavMesh& mesh, const Polygon& polygon, auto visit) {
  for (unsigned i = polygon.poly->firstLink; i != DT_NULL_LINK; i = polygon.tile->links[i].next) {
    const Polygon neighbour(mesh, polygon.tile->links[i].ref);
    if (neighbour.poly->flags) visit(neighbour, polygon.tile->links[i].edge);
  }
}

}  // namespace Navo
