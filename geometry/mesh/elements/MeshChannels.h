#pragma once

#include <bit>
#include <span>

#include "krGeom/CompactMesh.h"

// What editors do to whole meshes without losing anything on the way. None of it sends a notice.
namespace krGeom {

// A number that is ordered as the float: 0 equals -0, and what is no number comes last.
inline unsigned orderOf(float x) {
  if (x != x) return ~0u;
  const unsigned bits = std::bit_cast<unsigned>(x + 0.0f);
  return bits >> 31 ? ~bits : bits | 1u << 31;
}

// What a mesh's vertices have besides their places, in all of its channels. Who joins vertices asks
// whether they agree in it; else pictures are smeared along their seams. Computed normals follow
// from the triangles and don't count.
class VertexChannels {
 public:
  explicit VertexChannels(const PointMesh& mesh);  // which is referred to

  bool isEmpty() const { return m_channels.size() == 0; }  // so all agree
  bool agree(int a, int b) const;
  int compare(int a, int b) const;  // below 0 if a comes first; by the normals, then the others

 private:
  Array<const MeshAttributes*> m_channels;
};

// Vertex k of `out` becomes vertex from[k] of `mesh`, in every channel that this one has and in the
// selection. Other channels of `out` go. Both may be the same mesh.
void gatherVertices(PointMesh& out, const PointMesh& mesh, int n, const int* from);

// Adds copies of the n vertices that `from` names, in every channel and the selection.
void appendVertexCopies(PointMesh& mesh, int n, const int* from);

// Brings the vertices to their new numbers, in every channel and the selection. Where several get
// the same number, the last one's values stay, and they are selected if one of them was. The
// primitives still have to be renumbered.
void moveVertices(PointMesh& mesh, const Remap& vertices);

// The same for triangles with their normals and selection.
void moveTriangles(CompactMesh& mesh, const Remap& triangles);

// Triangle k becomes what from[k] was, with its normal and selection. Some may go, or come several
// times.
void gatherTriangles(CompactMesh& mesh, std::span<const int> from);

// Gives the vertices of all primitives their new numbers, from 0 on. Lines that lose an end go, and
// line strips keep the stretches between the vertices they lose. Triangles, strips, fans and
// polygons must not lose any.
void renumberVertices(CompactMesh& mesh, const Remap& vertices);

// Adds triangles, with normals if the others have some. Strips, fans and polygons go, since they do
// not show the new ones.
void appendTriangles(CompactMesh& mesh, int n, const MeshTriangle* triangles);

// Strips, fans and polygons, which show the triangles too and would bring back deleted ones.
void deleteTriangleRuns(CompactMesh& mesh);

}  // namespace krGeom
