/*
 * Builds a half-edge mesh from corners. Points, (u, v) records and normals are first created in
 * the region's lists; the triangle and quad forms then pass their corners to the one `createFace`
 * that makes and links the edges. Twins are found through the vertices' edge lists, so adjoining
 * faces must share vertex objects, and equal positions are not enough.
 */
#include "tessellation/mesh/tessMeshRegion.h"

// Building a region. See also RegionEditing.cpp and RegionQueries.cpp.

namespace krTess {

// `uvs`, and `normals` unless empty, need an entry for each vertex. Without normals the corners
// get null.
kr::vector<tessMeshCorner> cornersOf(const kr::vector<VertexRef>& vertices,
                                     const kr::vector<UVRef>& uvs,
                                     const kr::vector<NormalRef>& normals) {
  kr::vector<tessMeshCorner> corners;
  for (int i = 0; i < vertices.size(); ++i)
    corners.append({vertices[i], uvs[i], normals.isEmpty() ? nullptr : normals[i]});
  return corners;
}

// The id is the list's size before the append, hence the vertex's index. The region's list holds
// the reference; the returned pointer is borrowed.
tessMeshVertex* tessMeshRegion::createVertex(const krLinear::Point& point,
                                             tessMeshVertexType type) {
  m_vertices.append(new tessMeshVertex(m_vertices.size(), point, type));
  return m_vertices.back().get();
}

tessMeshVertexUV* tessMeshRegion::createUVVertex(const krLinear::Point2& uv) {
  m_uvs.append(new tessMeshVertexUV(uv));
  return m_uvs.back().get();
}

tessMeshVertexNormal* tessMeshRegion::createVertexNormal(const krLinear::Vector& normal) {
  m_normals.append(new tessMeshVertexNormal(normal));
  return m_normals.back().get();
}

FaceRef tessMeshRegion::appendFace() {
  m_faces.append(new tessMeshFace(m_faces.size()));
  return m_faces.back();
}

// The edge setters don't touch the vertices' lists, so the edge is entered at its start here.
// Without that, later faces could not find it as a twin.
EdgeRef tessMeshRegion::createEdge(const tessMeshCorner& start, const tessMeshCorner& end,
                                   tessMeshFace* face) {
  const EdgeRef edge = new tessMeshEdge(m_edgeCount++);
  edge->setStart(start);
  edge->setEnd(end);
  edge->setFace(face);
  start.vertex->addEdge(edge.get());
  return edge;
}

// Corners a, b, c give a-b, b-c and, through the remainder, c-a. If another face then brings b-a,
// the search at its end vertex a finds a-b, and the two become twins.
FaceRef tessMeshRegion::createFace(std::span<const tessMeshCorner> corners) {
  KR_CHECK(corners.size() >= 2);
  const FaceRef face = appendFace();
  EdgeRef last;
  for (size_t i = 0; i < corners.size(); ++i) {
    const EdgeRef edge = createEdge(corners[i], corners[(i + 1) % corners.size()], face.get());
    const EdgeRef twin = edge->endVert()->edgeTo(edge->startVert());
    // A degenerate edge is already in the list being searched and runs back to the same vertex, so
    // it could be found as its own twin.
    if (twin && !edge->isEdgeDegenerate()) linkTwins(edge, twin);
    if (last)
      linkEdges(last, edge);
    else
      face->setEdge(edge);
    last = edge;
  }
  // The loop closes only here, so until then a walk along the face would end at the last edge
  // made.
  linkEdges(last, face->firstEdge());
  return face;
}

FaceRef tessMeshRegion::createFace(const kr::vector<VertexRef>& vertices,
                                   const kr::vector<UVRef>& uvs,
                                   const kr::vector<NormalRef>& normals) {
  return createFace(cornersOf(vertices, uvs, normals));
}

FaceRef tessMeshRegion::createTriangle(VertexRef a, UVRef uvA, VertexRef b, UVRef uvB, VertexRef c,
                                       UVRef uvC) {
  return createTriangle(a, uvA, nullptr, b, uvB, nullptr, c, uvC, nullptr);
}

FaceRef tessMeshRegion::createTriangle(VertexRef a, UVRef uvA, NormalRef nA, VertexRef b, UVRef uvB,
                                       NormalRef nB, VertexRef c, UVRef uvC, NormalRef nC) {
  const tessMeshCorner corners[] = {{a, uvA, nA}, {b, uvB, nB}, {c, uvC, nC}};
  return createFace(corners);
}

FaceRef tessMeshRegion::createQuad(VertexRef a, UVRef uvA, VertexRef b, UVRef uvB, VertexRef c,
                                   UVRef uvC, VertexRef d, UVRef uvD) {
  return createQuad(a, uvA, nullptr, b, uvB, nullptr, c, uvC, nullptr, d, uvD, nullptr);
}

FaceRef tessMeshRegion::createQuad(VertexRef a, UVRef uvA, NormalRef nA, VertexRef b, UVRef uvB,
                                   NormalRef nB, VertexRef c, UVRef uvC, NormalRef nC, VertexRef d,
                                   UVRef uvD, NormalRef nD) {
  const tessMeshCorner corners[] = {{a, uvA, nA}, {b, uvB, nB}, {c, uvC, nC}, {d, uvD, nD}};
  return createFace(corners);
}

// Both edges of a twin pair are turned, so they still run in opposite directions. Reversing one
// face alone would break that.
void tessMeshRegion::reverse() {
  for (const FaceRef& face : m_faces) face->reverse();
}

// Unlinked faces stay in the list to keep ids equal to indices. They also stay invalid, so a later
// call counts them again.
int tessMeshRegion::removeInvalidFaces() {
  int count = 0;
  for (const FaceRef& face : m_faces) {
    if (face->isValid()) continue;
    face->unlink();
    ++count;
  }
  return count;
}

// The caller gets the region's own lists, not a copy. A later call with `clear` empties them for
// whoever still uses them, and without it the old contents remain.
meshRegionWorkspace& tessMeshRegion::regionWorkSpace(bool clear) {
  if (clear) clearRegionWorkSpace();
  return m_regionWorkspace;
}

meshRegionTriangulationWorkspace& tessMeshRegion::triangulationWorkSpace(bool clear) {
  if (clear) clearTriangulationWorkSpace();
  return m_triangulationWorkspace;
}

void tessMeshRegion::clearRegionWorkSpace() {
  auto& [vertices, normals, uvs] = m_regionWorkspace;
  vertices.clear(), normals.clear(), uvs.clear();
}

// Empties the vertex, normal and (u, v) lists of the other workspace too, so a caller using both
// must clear this one before filling either.
void tessMeshRegion::clearTriangulationWorkSpace() {
  auto& [indices, faces, points, uvs] = m_triangulationWorkspace;
  indices.clear(), faces.clear(), points.clear(), uvs.clear();
  clearRegionWorkSpace();
}

}  // namespace krTess
