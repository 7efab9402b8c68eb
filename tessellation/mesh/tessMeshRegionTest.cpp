/*
 * Runs small flat meshes of known area through edits and queries. After an edit the tests mostly
 * call checkLinks, which walks the faces, compares edges with their neighbours, twins and
 * vertices, and returns the signed (u, v) area, so one call checks both topology and geometry. The
 * later tests look corners up by their (u, v) and expect the vertices and edges that the region
 * already holds.
 */
#include <gtest/gtest.h>

#include <random>

#include "tessellation/mesh/TestRegions.h"
#include "tessellation/mesh/tessMeshRegion.h"
#include "tessellation/plane/Predicates.h"

namespace krTess::test {
namespace {

using krLinear::Point2;

double areaOf(const tessMeshFace& face) {
  kr::vector<Point2> outline;
  face.getUVPoints(outline);
  return polygonArea(outline);
}

// All rules of the links; returns the area.
double checkLinks(const tessMeshRegion& region) {
  int numEdges = 0;
  double area = 0;
  for (const FaceRef& face : region.getFaces()) {
    if (!face->firstEdge()) continue;
    EXPECT_TRUE(face->isFaceValid());
    area += areaOf(*face);
    for (tessMeshEdge* edge : face->edges()) {
      ++numEdges;
      EXPECT_EQ(edge->next()->prev(), edge);
      EXPECT_EQ(edge->next()->startVert(), edge->endVert());
      EXPECT_EQ(edge->next()->startVertNormal(), edge->endVertNormal());
      EXPECT_EQ(std::ranges::count(edge->startVert()->getEdges(), edge), 1);
      if (!edge->twin()) continue;
      EXPECT_EQ(edge->twin()->twin(), edge);
      EXPECT_EQ(edge->twin()->startVert(), edge->endVert());
    }
  }
  // Each edge of a face should be listed once at its start vertex, so taking away the lengths of
  // the lists must give zero. A negative rest means that a vertex still lists an edge of no face.
  for (const VertexRef& vertex : region.getVertices()) numEdges -= vertex->getNumEdges();
  EXPECT_EQ(numEdges, 0);
  return area;
}

TEST(tessMeshRegion, RandomEditsKeepLinksAndAreaAndLeaveNothingBehind) {
  // Read before the block that owns the region and compared after the block has destroyed it, so
  // an edge that outlives its mesh shows up as a difference.
  const int edgesBefore = tessMeshEdge::numAllocated();
  {
    FlatRegion flat;
    for (int i = 0; i < 9; ++i) flat.square(i % 3, i / 3);
    std::mt19937 random(1);
    int numDone[5] = {};
    const auto newCorner = [&](const Point2& uv) {
      return tessMeshCorner{flat->createVertex({uv.x, uv.y, 0}, kEdgeVertex),
                            flat->createUVVertex(uv), flat->createVertexNormal({0, 0, 1})};
    };
    for (int step = 0; step < 300; ++step) {
      const FaceRef face = flat->face(random() % flat->getFaceCount());
      if (!face->firstEdge()) continue;
      const EdgeRef edge = random() % 2 ? face->firstEdge() : face->firstEdge()->next();
      // The point lies on the edge, for example at (0.4, 0) between (0, 0) and (1, 0), so the
      // outline keeps its shape and the area must stay 9.
      const auto [v, uv, n] = newCorner(edge->startUV() + (edge->endUV() - edge->startUV()) * 0.4);
      switch (const int edit = random() % 5) {
        case 0:
          numDone[edit] += bool(flat->splitEdge(edge, v, uv, n));
          break;
        case 1:
          numDone[edit] += flat->splitTriangularEdge(edge, v, uv, n);
          break;
        case 2:
          numDone[edit] += flat->splitTriangularFace(face, v, uv, n);
          break;
        case 3:
          numDone[edit] += face->swapEdge(edge);
          break;
        default:
          numDone[edit] += flat->mergeFaces(edge);
          // Runs whether or not the merge succeeded, so squares and loops that gained corners are
          // cut up too.
          flat->triangulateSimplePolygon(face, false);
      }
      ASSERT_NEAR(checkLinks(*flat.region), 9, 1e-9) << step;
    }
    // Edits may be refused, so without this count the loop could pass while hardly testing one of
    // them.
    for (const int count : numDone) EXPECT_GT(count, 5);
    flat->reverse();
    EXPECT_NEAR(checkLinks(*flat.region), -9, 1e-9);
  }
  EXPECT_EQ(tessMeshEdge::numAllocated(), edgesBefore);
}

TEST(tessMeshRegion, EarsStayOutOfTheNotch) {
  FlatRegion flat;
  flat.ell();
  // With true the L stays uncut. With false its six corners give 6 - 2 = 4 triangles, and their
  // positive areas show that none is folded over the notch.
  flat->triangulate(true);
  EXPECT_FALSE(flat->isTriangularMesh());
  flat->triangulate(false);
  EXPECT_TRUE(flat->isTriangularMesh());
  EXPECT_EQ(flat->getFaceCount(), 4);
  for (const FaceRef& face : flat->getFaces()) EXPECT_GT(areaOf(*face), 0);

  const FaceRef broken = flat.square(5, 5);
  // One foreign (u, v) record is enough to make the face invalid. The area of 3 at the end is that
  // of the L alone, so no piece of the square is left.
  broken->firstEdge()->setEndVertUV(new tessMeshVertexUV(6, 5));
  flat->triangulate(false);
  EXPECT_EQ(flat->removeInvalidFaces(), 1);
  EXPECT_EQ(broken->getNumEdges(), -1);
  EXPECT_EQ(checkLinks(*flat.region), 3);
}

TEST(tessMeshRegion, ASeamGetsARecordOnEachSide) {
  FlatRegion flat;
  const tessMeshCorner low = flat.at(0, 0.2), high = flat.at(0, 0.9);
  // Both vertices are used twice, at u = 0 and at u = 1, so the left and right sides are twins
  // within one face. Splitting the left side at v = 0.7 must also create a record at (1, 0.7) for
  // the right side, and the area stays 1 * 0.7.
  const FaceRef tube = flat->createQuad(low.vertex, low.uv, low.vertex, flat.at(1, 0.2).uv,
                                        high.vertex, flat.at(1, 0.9).uv, high.vertex, high.uv);
  const EdgeRef seam = tube->edgeFrom(high.uv);
  ASSERT_TRUE(seam->isOnSeam());
  const tessMeshCorner middle = flat.at(0, 0.7);
  const EdgeRef rest = flat->splitEdge(seam, middle.vertex, middle.uv);
  EXPECT_EQ(rest->start().uv, middle.uv);
  EXPECT_EQ(rest->twin()->endUV(), Point2(1, 0.7));
  EXPECT_EQ(rest->twin()->end().uv, flat->getVerticesUV().back());
  EXPECT_NEAR(checkLinks(*flat.region), 0.7, 1e-12);
}

TEST(tessMeshRegion, ChainsCutFacesAndBorderVerticesGo) {
  FlatRegion flat;
  const FaceRef square = flat.square(0, 0);
  const tessMeshCorner a = flat.at(0, 0), inner = flat.at(0.75, 0.25), b = flat.at(1, 1);
  // A single cut must end on the outline, and inner lies inside the square. As the middle of a
  // chain from corner to corner it is accepted: the part below the chain has the area 0.5 - 0.25 =
  // 0.25.
  EXPECT_FALSE(flat->splitFace(square, a.vertex, inner.vertex, a.uv, inner.uv));
  const FaceRef cutOff =
      flat->splitFace(square, {a.vertex, inner.vertex, b.vertex}, {a.uv, inner.uv, b.uv},
                      {a.normal, inner.normal, b.normal});
  EXPECT_EQ(areaOf(*cutOff), 0.25);
  EXPECT_EQ(checkLinks(*flat.region), 1);
  EXPECT_FALSE(flat->removeBoundaryVertex(inner.vertex));

  FlatRegion pair;
  pair.square(0, 0);
  pair->triangulate(false);
  // Taking the corner away leaves the triangle (1, 0), (1, 1), (0, 1). As that is the last face,
  // the next removal is refused.
  EXPECT_TRUE(pair->removeBoundaryVertex(pair.at(0, 0).vertex));
  EXPECT_EQ(checkLinks(*pair.region), 0.5);
  EXPECT_FALSE(pair->removeBoundaryVertex(pair.at(1, 1).vertex));
}

TEST(tessMeshRegion, EdgesAndRectanglesAroundAVertex) {
  FlatRegion flat;
  const FaceRef faces[] = {flat.square(0, 0), flat.square(-1, -1), flat.square(0, -1),
                           flat.square(-1, 0)};
  const VertexRef centre = flat.at(0, 0).vertex;
  const auto to = [&](double u, double v) { return centre->edgeTo(flat.at(u, v).vertex.get()); };
  tessMeshVertex::Edges sorted;
  centre->getEdgesCCW(sorted);
  // The edge to (1, 0) comes from the first square and so has the angle 0. The one to (0, -1) is
  // at -pi/2 and sorts before it, and the one to (-1, 0) is at pi and comes last.
  EXPECT_EQ(sorted, (tessMeshVertex::Edges{to(0, -1), to(1, 0), to(0, 1), to(-1, 0)}));
  kr::vector<tessMeshEdge*> between;
  centre->getEdgesBetween(to(-1, 0), to(1, 0), between);
  EXPECT_EQ(between, kr::vector{to(0, -1)});

  EXPECT_EQ(flat->findFaceInDir(centre, {0, 0}, {3, -1}, 1e-6), faces[2]);
  EXPECT_EQ(flat->getUVQuad({-0.5, 0.5}), faces[3]);
  EXPECT_FALSE(flat->getUVQuad({2, 0}));
}

TEST(tessMeshFace, RectanglesMayHaveMoreVertices) {
  FlatRegion flat;
  const FaceRef face = flat.polygon({{1, 0}, {3, 0}, {3, 2}, {0, 2}, {0, 0}});
  krLinear::Range2d box;
  EXPECT_FALSE(flat.ell()->isUVRectangle(box, 1e-6));
  // All three corners are corners of the box too, so comparing points with the box is not enough
  // to refuse a triangle.
  EXPECT_FALSE(flat.polygon({{5, 0}, {6, 0}, {6, 1}})->isUVRectangle(box, 1e-6));
  EXPECT_TRUE(face->isUVRectangle(box, 1e-6));
  EXPECT_EQ(box, krLinear::Range2d({0, 0}, {3, 2}));
  double u[2], v[2];
  VertexRef c[4];
  face->getUVCorners(u, v, c[0], c[1], c[2], c[3], 1e-6);
  for (int i = 0; const Point2 p : {Point2(0, 0), {3, 0}, {3, 2}, {0, 2}})
    EXPECT_EQ(c[i++], flat.at(p.x, p.y).vertex);
  krLinear::Vector normal;
  face->faceNormal(normal);
  // The normal is not of unit length: it is twice the area of 3 * 2, and points down for a
  // counter-clockwise loop.
  EXPECT_EQ(normal, krLinear::Vector(0, 0, -12));
}

TEST(tessMeshFace, PointsAndSegmentsAgainstAConcaveFace) {
  FlatRegion flat;
  const FaceRef ell = flat.ell();
  krGeom::pointPolygonRelation relation;
  ell->pointClassifyWrtFace({1.5, 1.5}, relation, 1e-6);
  EXPECT_EQ(relation, krGeom::kOutsidePolygon);
  EXPECT_EQ(ell->findEdge(1.5, 1, 1e-6), ell->firstEdge());
  EXPECT_FALSE(ell->findEdge(1, 1, 1e-6));

  kr::vector<Point2> points;
  kr::vector<double> parameters;
  kr::vector<EdgeRef> edges;
  kr::vector<bool> atCorner;
  // The segment meets the notch corner (1, 1) halfway, once for each side that ends there, and
  // both hits are reported with the edge that leaves the corner. It then meets the left side at
  // (0, 0.5), three quarters of the way along.
  ASSERT_EQ(ell->findIntersections({3, 2}, {-1, 0}, points, parameters, edges, atCorner), 3);
  EXPECT_EQ(atCorner, (kr::vector{true, true, false}));
  EXPECT_TRUE(edges[0] == ell->firstEdge()->next() && edges[1] == edges[0]);
  EXPECT_NEAR(parameters[2], 0.75, 1e-12);

  const struct {
    Point2 a, b;
    bool splits;
  } cases[] = {{{0, 0}, {1, 1}, true},
               {{2, 1}, {1, 2}, false},   // outside
               {{2, 0}, {1, 2}, false},   // crosses a side
               {{0, 0}, {2, 0}, false}};  // is a side
  for (const auto& c : cases) {
    const tessMeshCorner a = flat.at(c.a.x, c.a.y), b = flat.at(c.b.x, c.b.y);
    // A new reference for each case, so that a face found earlier cannot pass for a result.
    FaceRef found;
    flat->findSplitFace(a.vertex, a.uv, b.vertex, b.uv, found);
    EXPECT_EQ(found == ell, c.splits) << c.a.x << " to " << c.b.x;
  }
}

}  // namespace
}  // namespace krTess::test
