#pragma once

#include <cstdio>
#include <span>

#include "tessellation/mesh/tessMeshFace.h"
#include "tessellation/plane/Tess2dTriangulate.h"
#include "tessellation/plane/TessGreedyTriangulate.h"

namespace krTess {

// Scratch lists that a region lends to its callers.
struct meshRegionWorkspace {
  kr::vector<VertexRef> vertices;
  kr::vector<NormalRef> normals;
  kr::vector<UVRef> uvs;
};
struct meshRegionTriangulationWorkspace {
  kr::vector<int> indices;
  kr::vector<FaceRef> faces;
  kr::vector<krLinear::Point> points;
  kr::vector<krLinear::Point2> uvs;
};

// A half-edge mesh that lies in space and in a surface's (u, v) at once. The two sides of a seam
// share their vertices but not their (u, v) records.
//
// The region holds its faces and what it has created. A face's id is its index: faces that are
// given up stay in the list, invalid. A region and its elements serve one thread at a time.
class tessMeshRegion : public kr::ReferenceCount {
 public:
  const kr::vector<FaceRef>& getFaces() const { return m_faces; }
  const kr::vector<VertexRef>& getVertices() const { return m_vertices; }
  const kr::vector<UVRef>& getVerticesUV() const { return m_uvs; }
  FaceRef face(int i) const { return m_faces[i]; }
  VertexRef vertex(int i) const { return m_vertices[i]; }
  int getFaceCount() const { return m_faces.size(); }
  int getVertexCount() const { return m_vertices.size(); }
  int getEdgeCount() const { return m_edgeCount; }  // all that were ever made

  // ---- Building

  tessMeshVertex* createVertex(const krLinear::Point& point, tessMeshVertexType type);
  tessMeshVertexUV* createUVVertex(const krLinear::Point2& uv);
  tessMeshVertexNormal* createVertexNormal(const krLinear::Vector& normal);

  // Of two corners or more. Each edge becomes the twin of the first that runs the other way.
  FaceRef createFace(std::span<const tessMeshCorner> corners);
  FaceRef createFace(const kr::vector<VertexRef>& vertices, const kr::vector<UVRef>& uvs,
                     const kr::vector<NormalRef>& normals = {});
  FaceRef createTriangle(VertexRef a, UVRef uvA, VertexRef b, UVRef uvB, VertexRef c, UVRef uvC);
  FaceRef createTriangle(VertexRef a, UVRef uvA, NormalRef nA, VertexRef b, UVRef uvB, NormalRef nB,
                         VertexRef c, UVRef uvC, NormalRef nC);
  FaceRef createQuad(VertexRef a, UVRef uvA, VertexRef b, UVRef uvB, VertexRef c, UVRef uvC,
                     VertexRef d, UVRef uvD);
  FaceRef createQuad(VertexRef a, UVRef uvA, NormalRef nA, VertexRef b, UVRef uvB, NormalRef nB,
                     VertexRef c, UVRef uvC, NormalRef nC, VertexRef d, UVRef uvD, NormalRef nD);

  void reverse();
  int removeInvalidFaces();  // unlinks them; their number

  // ---- Editing

  // These put a vertex into an edge and its twin, and return the edge's second half. Without a
  // normal the first halves keep that of their old end, and the second halves have none.
  EdgeRef splitNonSeamEdge(EdgeRef edge, VertexRef vertex, UVRef uv, NormalRef normal = nullptr);
  EdgeRef splitNonSeamEdge(EdgeRef edge, VertexRef vertex, double u, double v);
  // The twin's side gets the second records.
  EdgeRef splitSeamEdge(EdgeRef edge, VertexRef vertex, UVRef uv, UVRef twinUV,
                        NormalRef normal = nullptr, NormalRef twinNormal = nullptr);
  // On a seam, which must run along u or v, it makes the record for the twin's side.
  EdgeRef splitEdge(EdgeRef edge, VertexRef vertex, UVRef uv, NormalRef normal = nullptr);

  // These cut along a chain through the face, whose ends are known by their (u, v) records. The new
  // face gets the loop from the chain's start to its end. Null when an end is not on the loop.
  FaceRef splitFace(FaceRef face, const kr::vector<VertexRef>& vertices,
                    const kr::vector<UVRef>& uvs, const kr::vector<NormalRef>& normals = {});
  FaceRef splitFace(FaceRef face, VertexRef from, VertexRef to, UVRef fromUV, UVRef toUV,
                    NormalRef fromNormal = nullptr, NormalRef toNormal = nullptr);

  // One triangle into three, and the two at an edge into four. False for other faces.
  bool splitTriangularFace(FaceRef face, VertexRef vertex, UVRef uv, NormalRef normal);
  bool splitTriangularEdge(EdgeRef edge, VertexRef vertex, UVRef uv, NormalRef normal);

  // The edge's face takes in its twin's. False unless these are two valid faces.
  bool mergeFaces(EdgeRef edge);
  // Merges the faces around a vertex of an open border, then cuts the corner off. False when less
  // than a triangle would remain or the faces don't become one; the merges then stay.
  bool removeBoundaryVertex(VertexRef vertex);

  // Ear clipping of the valid faces that are inside; a broken one turns invalid. Clockwise faces
  // are not supported: with that flag nothing happens.
  void triangulate(bool clockwise);
  void triangulateSimplePolygon(FaceRef face, bool clockwise);

  // ---- Queries; lists are appended to, a face once for each edge or pair of edges that has it

  void getVertexFaces(const VertexRef& vertex, kr::vector<FaceRef>& faces) const;
  void getVertexFaces(const VertexRef& vertex, const krLinear::Point2& uv,
                      kr::vector<FaceRef>& faces, double tol) const;
  void getCommonFaces(const VertexRef& a, const VertexRef& b, kr::vector<FaceRef>& faces) const;

  FaceRef getUVQuad(const krLinear::Point2& uv) const;  // the first rectangle that holds the point
  // The rectangle that the way from the vertex, at uv, towards the target enters. Null also when a
  // face of another shape comes first.
  FaceRef findFaceInDir(const VertexRef& vertex, const krLinear::Point2& uv,
                        const krLinear::Point2& target, double tol) const;
  // The face that a new edge between the two would cut in two; null for none.
  void findSplitFace(const VertexRef& a, const UVRef& uvA, const VertexRef& b, const UVRef& uvB,
                     FaceRef& face) const;

  // For debugging; quadratic. Only triangles, none degenerate, and none that repeats another in the
  // same order of corners or with two of them exchanged.
  bool isTriangularMesh() const;
  void dumpTesselation(std::FILE* file, bool uv) const;  // each face's outline, see TextDumps.h

  // ---- Lent to callers; the region itself uses none of these

  meshRegionWorkspace& regionWorkSpace(bool clear);
  meshRegionTriangulationWorkspace& triangulationWorkSpace(bool clear);
  void clearRegionWorkSpace();
  void clearTriangulationWorkSpace();  // and the other one
  TessGreedyTriangulate& greedyTriangulator() { return m_greedyTriangulator; }
  Tess2dTriangulate& earTriangulator() { return m_earTriangulator; }

 private:
  FaceRef appendFace();
  EdgeRef createEdge(const tessMeshCorner& start, const tessMeshCorner& end, tessMeshFace* face);
  EdgeRef splitSide(const EdgeRef& edge, const tessMeshCorner& corner);
  EdgeRef splitBothSides(const EdgeRef& edge, const tessMeshCorner& corner,
                         const tessMeshCorner& twinCorner);
  FaceRef splitLoop(const EdgeRef& leavingStart, const EdgeRef& leavingEnd,
                    std::span<const tessMeshCorner> chain);
  void triangulateCCWFace(const FaceRef& face);

  kr::vector<FaceRef> m_faces;
  kr::vector<VertexRef> m_vertices;
  kr::vector<UVRef> m_uvs;
  kr::vector<NormalRef> m_normals;
  int m_edgeCount = 0;

  meshRegionTriangulationWorkspace m_triangulationWorkspace;
  meshRegionWorkspace m_regionWorkspace;
  TessGreedyTriangulate m_greedyTriangulator;
  Tess2dTriangulate m_earTriangulator;
};

// Parallel lists as corners; the normals may be missing.
kr::vector<tessMeshCorner> cornersOf(const kr::vector<VertexRef>& vertices,
                                     const kr::vector<UVRef>& uvs,
                                     const kr::vector<NormalRef>& normals);

// Regions, in the order in which they were added.
class tessMesh {
 public:
  const kr::Reference<tessMeshRegion>& region(int i) const { return m_regions[i]; }
  void addRegion(const kr::Reference<tessMeshRegion>& region) { m_regions.append(region); }

 private:
  kr::vector<kr::Reference<tessMeshRegion>> m_regions;
};

}  // namespace krTess
