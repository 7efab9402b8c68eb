/*
 * Numbers the corners of a region's faces and writes them with their strips and fans into a
 * compact mesh. The reset in init comes first, then each new triangle, strip or fan numbers the
 * corners not met before, and generate copies everything out. A number is the corner's place in
 * m_vertices, which is also its place in the mesh.
 */
#include "tessellation/mesh/TessToCompactConverter.h"

#include <algorithm>

#include "tessellation/mesh/tessMeshRegion.h"

namespace krTess {

void TessToCompactConverter::init(const tessMeshRegion* region, krGeom::CompactMesh* mesh) {
  constexpr int kNotEntered = -2;
  m_mesh = mesh;
  m_vertices.clear();
  m_triangles.clear();
  m_strips = m_fans = {};
  for (const FaceRef& face : region->getFaces())
    for (const tessMeshEdge* edge : face->edges()) {
      // A number left by an earlier conversion would make enterVertex take the corner as known and
      // return a wrong index.
      edge->startVertUV()->setCompactConvertIndex(kNotEntered);
      edge->endVertUV()->setCompactConvertIndex(kNotEntered);
    }
}

int TessToCompactConverter::enterVertex(const tessMeshEdge* edge) {
  const tessMeshVertexUV& record = *edge->endVertUV();
  // Half-edges that share a record but differ in their normals all get the normal of the first one
  // entered.
  if (record.getCompactConvertIndex() < 0) {
    record.setCompactConvertIndex(m_vertices.size());
    m_vertices.append(edge);
  }
  return record.getCompactConvertIndex();
}

void TessToCompactConverter::newTriangle(const tessMeshEdge* a, const tessMeshEdge* b,
                                         const tessMeshEdge* c) {
  for (const tessMeshEdge* edge : {a, b, c}) m_triangles.append(enterVertex(edge));
}

void TessToCompactConverter::add(Sequences& sequences,
                                 const kr::vector<const tessMeshEdge*>& edges) {
  for (const tessMeshEdge* edge : edges) sequences.vertices.append(enterVertex(edge));
  sequences.lengths.append(edges.size());
}

void TessToCompactConverter::generateVertices() {
  m_mesh->resizeVertexArray(m_vertices.size());
  m_mesh->allocUVArray();
  m_mesh->allocNormalArray();
  for (int i = 0; i < m_vertices.size(); ++i) {
    const tessMeshCorner& corner = m_vertices[i]->end();
    const krLinear::Point2& uv = corner.uv->point();
    const krLinear::Point p = m_useUV ? krLinear::Point(uv.x, uv.y, 0) : corner.vertex->point();
    const krLinear::Vector n = corner.normal ? corner.normal->normal() : krLinear::Vector(0, 0, 0);
    m_mesh->getVertices()[i].set(p.x, p.y, p.z);
    m_mesh->getNormals()[i].set(n.x, n.y, n.z);
    m_mesh->getUVs()[i].set(uv.x, uv.y);
  }
}

void TessToCompactConverter::generate() {
  KR_CHECK(m_mesh);
  generateVertices();

  const int numTriangles = m_triangles.size() / 3;
  // Single triangles count as strips of three: one strip of four and two triangles give ten points
  // and the lengths 4, 3, 3.
  m_mesh->resizeTriStripArrays(m_strips.vertices.size() + m_triangles.size(),
                               m_strips.lengths.size() + numTriangles);
  int* afterStrips = std::ranges::copy(m_strips.vertices, m_mesh->getTriStripPoints()).out;
  std::ranges::copy(m_triangles, afterStrips);
  afterStrips = std::ranges::copy(m_strips.lengths, m_mesh->getTriStripLengths()).out;
  std::fill_n(afterStrips, numTriangles, 3);

  m_mesh->resizeTriFanArrays(m_fans.vertices.size(), m_fans.lengths.size());
  std::ranges::copy(m_fans.vertices, m_mesh->getTriFanPoints());
  std::ranges::copy(m_fans.lengths, m_mesh->getTriFanLengths());

  // The triangle array is emptied and filled only after the strips and fans are in place.
  m_mesh->resizeTriangleArray(0);
  m_mesh->fullyPopulateTriangleArray();
}

}  // namespace krTess
