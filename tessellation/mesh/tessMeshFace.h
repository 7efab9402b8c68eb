#pragma once

#include "geometry/plane/PointInPolygon.h"
#include "krLinear/Range.h"
#include "tessellation/mesh/tessMeshEdge.h"

namespace krTess {

struct CurveData;

// A loop of half-edges, counter-clockwise in (u, v). A corner is the start of an edge, and corners
// count from the first edge. Searches give the first that fits, or null. Functions that fill lists
// empty them first. A face without edges is a loop without corners.
class tessMeshFace final : public Pooled<tessMeshFace> {
 public:
  explicit tessMeshFace(int id) : m_id(id) {}
  ~tessMeshFace() override;

  int id() const { return m_id; }
  bool isIn() const { return m_in; }  // inside of the trimming boundary
  void setIsIn(bool in) { m_in = in; }
  bool isValid() const { return m_valid; }  // false once it is given up or found broken
  void setIsValid(bool valid) { m_valid = valid; }

  // ---- The loop

  tessMeshEdge* firstEdge() const { return m_firstEdge.get(); }
  void setEdge(const EdgeRef& edge) { m_firstEdge = edge; }
  void adoptLoop(const EdgeRef& first);  // the same, and all its edges get this face
  EdgeLoop edges() const { return EdgeLoop(firstEdge()); }
  int getNumEdges() const;  // -1 without any

  void getEdges(kr::vector<EdgeRef>& list) const;
  void getEdgesCounterClw(kr::vector<EdgeRef>& list) const { getEdges(list); }
  void getVerticesCounterClw(kr::vector<VertexRef>& list) const;
  void getVerticesCounterClw(kr::vector<UVRef>& list) const;
  void getVertexNormalsCounterClw(kr::vector<NormalRef>& list) const;

  tessMeshEdge* edgeFrom(const VertexRef& vertex) const;
  tessMeshEdge* edgeFrom(const UVRef& uv) const;
  tessMeshEdge* edgeTo(const VertexRef& vertex) const;  // the one before edgeFrom's
  tessMeshEdge* edgeTo(const UVRef& uv) const;
  tessMeshVertex* nextVertex(const VertexRef& vertex) const;
  bool hasVertex(const VertexRef& vertex) const;
  bool hasVertexUV(const UVRef& uv) const;
  bool hasEdge(const EdgeRef& edge) const;  // as the first from its vertex

  void reverse();
  // Takes the edges out of the mesh. At one whose links are not its own it stops and turns invalid.
  void unlink();
  // Turns the diagonal between this triangle and the one across its edge.
  bool swapEdge(const EdgeRef& edge);

  // ---- Searches by position; both coordinates must differ by less than tol

  tessMeshEdge* edgeFrom(const krLinear::Point2& uv, double tol) const;
  tessMeshEdge* edgeFrom(double u, double v, double tol) const { return edgeFrom({u, v}, tol); }
  tessMeshVertexUV* findVertexUV(const krLinear::Point2& uv, double tol) const;
  VertexRef findVertex(double u, double v, double tol) const;
  void findVertices(double u, double v, VertexRef& vertex, UVRef& uv, double tol) const;
  void findVertices(double u, double v, VertexRef& vertex, UVRef& uv, NormalRef& normal,
                    double tol) const;
  tessMeshEdge* findEdge(double u, double v, double tol) const;           // none at a corner
  bool setEdgeVertexNormal(double u, double v, const NormalRef& normal);  // of the corner there

  // ---- Geometry

  void getUVPoints(kr::vector<krLinear::Point2>& points) const;
  void getPoints(kr::vector<krLinear::Point>& points) const;  // each vertex once
  // The corners but those that repeat their neighbour's vertex.
  void getDistinctPoints(kr::vector<VertexRef>& vertices, kr::vector<UVRef>& uvs,
                         kr::vector<NormalRef>& normals) const;
  void getUVBBox(krLinear::Range2d& box) const;
  // Twice the area long, and against the loop's right-hand normal. False below three edges.
  bool faceNormal(krLinear::Vector& normal) const;
  // Along the loop, both ends included, repeats counted once.
  int countUniqueVerticesBetween(const VertexRef& from, const VertexRef& to) const;
  // Where a-b meets the loop, with the parameters on a-b. A corner comes with the edge that leaves
  // it, and may come twice. Returns their number.
  int findIntersections(const krLinear::Point2& a, const krLinear::Point2& b,
                        kr::vector<krLinear::Point2>& points, kr::vector<double>& parameters,
                        kr::vector<EdgeRef>& hitEdges, kr::vector<bool>& atCorner) const;
  void pointClassifyWrtFace(const krLinear::Point2& uv, krGeom::pointPolygonRelation& relation,
                            double tol) const;

  // ---- Rectangles along the axes; their sides may have further vertices

  bool isUVRectangle(double uRange[2], double vRange[2], double tol) const;
  bool isUVRectangle(krLinear::Range2d& box, double tol) const;
  // These are for rectangles only. Corners run counter-clockwise from the lower left.
  bool isPointInRectangularFace(const krLinear::Point2& uv, double tol) const;
  void getUVCorners(double uRange[2], double vRange[2], VertexRef& c0, VertexRef& c1, VertexRef& c2,
                    VertexRef& c3, double tol) const;
  void getUVCorners(double uRange[2], double vRange[2], VertexRef& c0, VertexRef& c1, VertexRef& c2,
                    VertexRef& c3, NormalRef& n0, NormalRef& n1, NormalRef& n2, NormalRef& n3,
                    double tol) const;

  // ---- Checks and debug output

  bool isFaceTriangle() const;  // degenerate edges don't count; a broken loop turns it invalid
  bool isFaceValid() const;     // three edges or more, its own, that share their (u, v) records

  void printPoints() const;  // both on standard output
  void printUVPoints() const;
  void getPointsAsLine(CurveData& data) const;    // appends getPoints
  void getUVPointsAsLine(CurveData& data) const;  // appends the closed outline

 private:
  EdgeRef m_firstEdge;
  int m_id;
  bool m_in = true;
  mutable bool m_valid = true;
};

using FaceRef = kr::Reference<tessMeshFace>;

// A triangle without degenerate edges to spare, as the edits of triangles need it. False for null.
bool hasThreeSides(const tessMeshFace* face);
// Links the three into the face's loop, which begins with the first.
void makeTriangle(tessMeshFace& face, const EdgeRef& a, const EdgeRef& b, const EdgeRef& c);

}  // namespace krTess
