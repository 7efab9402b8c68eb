/*
 * Tests TopoMesh editing in two ways: long random runs and small meshes with known results. In the
 * random runs, faultIn checks the links after each step, linksOf shows that a refused edit changed
 * nothing, and shapeOf shows that shape-keeping edits leave a closed surface closed. The small
 * tests fix which handles, faces and points survive an operation, mostly on the two triangles of
 * Square or a grid from addGrid. Most meshes get their twins from linkTwins after the triangles
 * are allocated. The last test settles points on corners and edges.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "krGeom/TopoMeshFaults.h"

namespace krGeom {
namespace {

using krLinear::Point;
using test::faultIn;
using Vertices = std::vector<TopoMeshVertex>;

// Every link of the mesh that can be read.
std::vector<std::size_t> linksOf(const TopoMesh& mesh) {
  std::vector<std::size_t> links;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    links.push_back(v.hash());
    // The loop has no step of its own, as next() returns the current edge and moves on.
    for (TopoMeshEdgeVertexIterator it(v); it.valid();) links.push_back(it.next().hash());
  }
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    for (const TopoMeshEdge& i : {e, e.next(), e.prev(), e.twin()}) links.push_back(i.hash());
  }
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) {
    links.insert(links.end(), {f.hash(), f.edge().hash()});
  }
  return links;
}

// Links edges that join the same vertices, whichever way they run.
void linkTwins(TopoMesh& mesh) {
  // The key is a set, so an edge from a to b and one from b to a share a slot, and so do two that
  // run the same way.
  std::map<std::set<TopoMeshVertex>, TopoMeshEdge> open;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    // Skipping linked edges lets this be called again after more triangles are added.
    if (e.twin()) continue;
    TopoMeshEdge& other = open[{e.firstVertex(), e.secondVertex()}];
    if (other)
      mesh.setTwins(e, std::exchange(other, {}));
    else
      other = e;
  }
}

Vertices addVertices(TopoMesh& mesh, int n) {
  Vertices v;
  // The height grows by 0.1 per vertex, so no two vertices of one call share a position.
  for (int i = 0; i < n; ++i) v.push_back(mesh.allocVertex({std::cos(i), std::sin(i), i * 0.1}));
  return v;
}

enum Kind { kClosed, kOpen, kWronglyWound };

// A grid of triangles; a closed one is a torus, a wrongly wound one an open grid with some
// triangles turned over.
void addGrid(TopoMesh& mesh, int size, Kind kind) {
  // A closed grid has as many vertices as cells along a side, so `at` wraps around; an open one
  // has one more and never wraps. Size 6 gives 36 or 49 vertices, and 72 triangles either way.
  const int stride = kind == kClosed ? size : size + 1;
  const Vertices v = addVertices(mesh, stride * stride);
  const auto at = [&](int x, int y) { return v[y % stride * stride + x % stride]; };
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) {
      mesh.allocTriangle(at(x, y), at(x + 1, y), at(x + 1, y + 1));
      if (kind == kWronglyWound && (x + y) % 3 == 0) {
        // Turned over, this triangle runs the diagonal from (x + 1, y + 1) to (x, y), just as the
        // first one does, so these twins run the same way.
        mesh.allocTriangle(at(x, y), at(x, y + 1), at(x + 1, y + 1));
      } else {
        mesh.allocTriangle(at(x, y), at(x + 1, y + 1), at(x, y + 1));
      }
    }
  }
  linkTwins(mesh);
}

// Applies random edits to a mesh it does not own; the seed makes a run repeatable. The order of
// the cases in step matters: the first 10 are the ones that keep the shape, and the first 5 are
// the ones left for a large mesh. A new edit has to be placed accordingly and counted in
// m_numEdits.
class RandomEditor {
 public:
  // With `keepsShape` it only makes edits that neither open nor close the surface.
  RandomEditor(TopoMesh& mesh, int seed, bool keepsShape = false)
      : m_mesh(mesh), m_random(seed), m_numEdits(keepsShape ? 10 : 16) {}

  // Makes one edit and returns its name; `refused` when it says that it did nothing.
  const char* step(bool& refused) {
    const TopoMeshEdge e = edge(), other = edge();
    const TopoMeshFace f = e.face();
    const Point p(m_random() % 100, m_random() % 100, 0);
    TopoMeshEdge across = e;  // some corner of the face
    for (int i = m_random() % f.numVertices(); i > 0; --i) across = across.next();
    refused = false;
    const int edit = m_random() % m_numEdits;
    // Above 150 faces the 16 numbers fold onto the first five cases: 12, for example, becomes 2,
    // deleteVertex.
    switch (m_mesh.numFaces() > 150 ? edit % 5 : edit) {  // a large mesh only shrinks
      case 0:
        // The comma makes the edit and sets `refused` before the name is returned; the cases below
        // use the same form.
        return refused = !m_mesh.contractEdge(e), "contractEdge";
      case 1:
        return refused = !m_mesh.deleteEdge(e), "deleteEdge";
      case 2: {
        const int before = m_mesh.numVertices();
        m_mesh.deleteVertex(e.firstVertex());
        // Judged by the number of vertices, not by the face that deleteVertex returns.
        return refused = m_mesh.numVertices() == before, "deleteVertex";
      }
      case 3:
        return refused = !m_mesh.swapEdge(e), "swapEdge";
      case 4:
        // The copy may number its elements anew, so the handles drawn above must not be used after
        // this; the case returns at once.
        return m_mesh = TopoMesh(m_mesh), "copy";
      case 5:
        return m_mesh.subdivideEdge(e, p), "subdivideEdge";
      case 6:
      case 7:
        return m_mesh.subdivideFace(f, p), "subdivideFace at a point";
      case 8:
        refused = !m_mesh.subdivideFace(f, e.firstVertex(), across.firstVertex());
        return "subdivideFace";
      case 9:
        m_mesh.subdivideFace(f, e.firstVertex(), across.firstVertex(), {p, p, p});
        return "subdivideFace with a chain";
      case 10:
        // Deletes a face in one of four draws; the other three leave the mesh alone.
        return m_random() % 4 ? "nothing" : (m_mesh.deleteFace(f), "deleteFace");
      case 11:
        for (const TopoMeshEdge a : {e, e.next()}) {
          TopoMeshBoundaryIterator boundary(a);
          // The partner is either the next edge along the boundary, which closes a seam from its
          // end, or a random edge that may be far away. Both must be without a twin to be merged.
          const TopoMeshEdge b = m_random() % 2 ? boundary.nextEdge() : other;
          if (!a.twin() && b && !b.twin()) {
            return refused = !m_mesh.mergeVertices(a, b), "mergeVertices";
          }
        }
        return "nothing";
      case 12:
        return m_mesh.splitEdge(e), "splitEdge";
      case 13:
        return m_mesh.splitVertex(e.firstVertex(), e), "splitVertex";
      case 14:
        return m_mesh.splitVertex(e, across), "splitVertex between edges";
      default:
        // The last side runs from the end of e back to its start, so linkTwins can join it to e if
        // e is on a boundary. `other` may start at an end of e, which gives a triangle with a
        // repeated vertex.
        m_mesh.allocTriangle(e.firstVertex(), other.firstVertex(), e.secondVertex());
        return linkTwins(m_mesh), "allocTriangle";
    }
  }

 private:
  TopoMeshEdge edge() {
    TopoMeshEdge e = m_mesh.firstEdge();
    // The mesh must hold at least one edge, as the remainder needs a divisor other than zero.
    for (int i = m_random() % m_mesh.numEdges(); i > 0; --i) e = e.nextEdge();
    return e;
  }

  TopoMesh& m_mesh;
  std::mt19937 m_random;
  const int m_numEdits;
};

TEST(TopoMesh, StaysSoundInLongRandomEditing) {
  for (const Kind kind : {kClosed, kOpen, kWronglyWound}) {
    for (int seed = 0; seed < 3; ++seed) {
      TopoMesh mesh;
      addGrid(mesh, 6, kind);
      ASSERT_EQ(faultIn(mesh), "");
      RandomEditor editor(mesh, seed);
      for (int step = 0; step < 1000; ++step) {
        // Deletions can use up the mesh, so a separate grid is added when fewer than 20 faces
        // remain. This comes before the snapshot, which must show the mesh just before the edit.
        if (mesh.numFaces() < 20) addGrid(mesh, 4, kind);
        const auto before = linksOf(mesh);
        bool refused;
        const char* edit = editor.step(refused);
        ASSERT_EQ(faultIn(mesh), "")
            << edit << ", kind " << kind << ", seed " << seed << ", step " << step;
        if (refused) {
          // An edit that reports failure must leave the links as they were, not merely in a sound
          // state.
          ASSERT_EQ(linksOf(mesh), before) << edit;
        }
      }
    }
  }
}

// Vertices - edges + faces, and how many edges lie on a boundary or run the way of their twins.
std::pair<int, int> shapeOf(const TopoMesh& mesh) {
  // numEdges counts half-edges, hence the division. A tetrahedron has 4 vertices, 12 half-edges
  // and 4 faces: 4 - 6 + 4 = 2.
  int euler = mesh.numFaces() - mesh.numEdges() / 2, faults = 0;
  // Vertices without an edge belong to no surface and would spoil the sum.
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) euler += bool(v.edge());
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    // One comparison finds both faults: a missing twin has a null first vertex, and a twin that
    // runs the same way starts where e starts.
    faults += e.twin().firstVertex() != e.secondVertex();
  }
  return {euler, faults};
}

void addTetrahedron(TopoMesh& mesh) {
  const Vertices v = addVertices(mesh, 4);
  // The three triangles around vertex 0 are (0, 1, 2), (0, 2, 3) and (0, 3, 1). The base below is
  // (1, 3, 2), so its sides run against theirs.
  for (int i = 0; i < 3; ++i) mesh.allocTriangle(v[0], v[1 + i], v[1 + (i + 1) % 3]);
  mesh.allocTriangle(v[1], v[3], v[2]);
  linkTwins(mesh);
}

TEST(TopoMesh, SpheresAndToriStayWhatTheyAre) {
  for (int seed = 0; seed < 6; ++seed) {
    TopoMesh mesh;
    const bool isTorus = seed % 2;
    if (isTorus)
      addGrid(mesh, 6, kClosed);
    else
      addTetrahedron(mesh);
    // A sphere gives 2 and a torus 0; the torus here starts with 36 - 108 + 72. The second number
    // is 0 because a closed, evenly wound surface has no faulty edges.
    const std::pair expected(isTorus ? 0 : 2, 0);
    ASSERT_EQ(shapeOf(mesh), expected);
    RandomEditor editor(mesh, seed, true);
    for (int step = 0; step < 700; ++step) {
      bool refused;
      const char* edit = editor.step(refused);
      ASSERT_EQ(faultIn(mesh), "") << edit;
      ASSERT_EQ(shapeOf(mesh), expected) << edit << ", seed " << seed << ", step " << step;
    }
  }
}

// The loop of a face from its first half-edge on, as places in the list.
std::vector<int> loopOf(TopoMeshFace f, const Vertices& v) {
  std::vector<int> loop;
  TopoMeshEdge e = f.edge();
  for (int i = 0; i < f.numVertices(); ++i, e = e.next()) {
    // A vertex that is not in the list shows up as the size of the list.
    loop.push_back(int(std::find(v.begin(), v.end(), e.firstVertex()) - v.begin()));
  }
  return loop;
}

using Loop = std::vector<int>;

// Two triangles (0, 1, 2) and (0, 2, 3), a square with a diagonal.
struct Square {
  // The members are initialised in this order, and each needs the ones before it: vertices need
  // the mesh, and triangles need the vertices. The twins are linked last, in the constructor.
  TopoMesh mesh;
  Vertices v = addVertices(mesh, 4);
  TopoMeshFace f = mesh.allocTriangle(v[0], v[1], v[2]);
  TopoMeshFace g = mesh.allocTriangle(v[0], v[2], v[3]);
  Square() { linkTwins(mesh); }
  TopoMeshEdge edge(int a, int b) const { return TopoMesh::findEdge(v[a], v[b]); }
};

TEST(TopoMesh, ReadsAndBuilds) {
  Square s;
  EXPECT_EQ(loopOf(s.f, s.v), (Loop{0, 1, 2}));
  EXPECT_EQ(s.edge(2, 0).twin(), s.edge(0, 2));
  EXPECT_EQ(s.edge(0, 2).secondVertex(), s.v[2]);
  EXPECT_FALSE(s.edge(1, 3));
  // The edge a face gives for a vertex is the one that starts there, not the one that ends there.
  EXPECT_EQ(s.f.adjacent(s.v[2]), s.edge(2, 0));
  EXPECT_EQ(s.v[1].adjacent(s.v[0]), s.f);
  EXPECT_FALSE(s.v[1].adjacent(s.v[3]));
  EXPECT_EQ(s.v[0].valence(), 2);
  EXPECT_EQ(s.v[1].edge(), s.edge(1, 2));
  EXPECT_TRUE(s.v[0].onBoundary() && s.f.hasBoundaryEdge() && s.f.isTriangle());
  const Point c = s.f.centroid();
  // The corners have heights 0, 0.1 and 0.2.
  EXPECT_NEAR(c.z, 0.1, 1e-15);

  EXPECT_FALSE(s.mesh.allocTriangle(s.v[0], s.v[1], {}));
  EXPECT_FALSE(s.mesh.allocFace({s.v[0], s.v[1]}));
  // Still two triangles of three half-edges, so the refused allocations above left nothing behind.
  EXPECT_EQ(s.mesh.numEdges(), 6);
  s.mesh.setFirstEdge(s.v[0], s.edge(0, 2));
  EXPECT_EQ(s.v[0].edge(), s.edge(0, 2));
  EXPECT_EQ(faultIn(s.mesh), "");

  // Null handles have null links and lie nowhere.
  EXPECT_FALSE(TopoMeshEdge().next().twin().face().edge().firstVertex().edge());
  EXPECT_FALSE(TopoMeshVertex().onBoundary() || TopoMesh::findEdge({}, s.v[0]));
  EXPECT_FALSE(TopoMesh().firstVertex() || TopoMesh().firstEdge() || TopoMesh().firstFace());
  EXPECT_NE(TopoMeshEntity(s.v[0]), TopoMeshEntity(s.f));
  EXPECT_EQ(TopoMeshEntity(s.f).face(), s.f);
  EXPECT_FALSE(TopoMeshEntity(s.f).vertex());
}

TEST(TopoMesh, DeletedElementsAreSkippedAndNeverReturn) {
  Square s;
  const TopoMeshFace f = s.f;
  s.mesh.deleteFace(f);
  // The handle of a deleted face has lost its edge but can still step to the next face that
  // exists.
  EXPECT_FALSE(f.edge());
  EXPECT_EQ(f.next(), s.g);
  EXPECT_EQ(s.mesh.firstFace(), s.g);
  EXPECT_FALSE(s.v[1].edge());
  // The same three corners give a new handle, so an old one cannot come to mean another face.
  EXPECT_NE(s.mesh.allocTriangle(s.v[0], s.v[1], s.v[2]), f);
  EXPECT_FALSE(s.mesh.deleteVertex(s.mesh.allocVertex({7, 8, 9})));
  const TopoMesh copy(s.mesh);
  EXPECT_EQ(faultIn(copy), "");
  // The face made first is deleted, yet the copy numbers its edges from 0.
  EXPECT_EQ(copy.firstEdge().hash(), 0u);
  EXPECT_EQ(copy.firstFace().edge().firstVertex().point(), s.v[0].point());
}

TEST(TopoMesh, SubdivideEdgeKeepsTheStart) {
  Square s;
  const TopoMeshEdge e = s.edge(0, 2), t = e.twin();
  s.v.push_back(s.mesh.subdivideEdge(e, {5, 5, 5}));
  // e runs from 0 to 2 in g and its twin from 2 to 0 in f. Both keep their start and now end at
  // the new vertex 4, so t is paired with the edge after e.
  EXPECT_EQ(loopOf(s.g, s.v), (Loop{0, 4, 2, 3}));
  EXPECT_EQ(loopOf(s.f, s.v), (Loop{0, 1, 2, 4}));
  EXPECT_EQ(e.twin().firstVertex(), s.v[4]);
  EXPECT_EQ(e.next().twin(), t);
}

TEST(TopoMesh, SubdivideFaceKeepsTheRightPart) {
  // A cut from a to b normally leaves f the part that runs from b round to a, closed by the new
  // edge from a to b: cutting 1 to 3 keeps 3, 4, 0, 1 and makes 1, 2, 3. The last case differs:
  // the part from 1 to 2 is a single edge, and f is expected to keep the longer part.
  const struct {
    const char* name;
    int a, b, chain;
    Loop kept, made;  // the chain's vertices are 5 and 6
  } cases[] = {
      {"a cut", 1, 3, 0, {3, 4, 0, 1}, {1, 2, 3}},
      {"the first edge stays", 3, 1, 0, {1, 2, 3}, {3, 4, 0, 1}},
      {"neighbours", 1, 2, 0, {0, 1, 2, 3, 4}, {}},
      {"the same vertex", 1, 1, 2, {0, 1, 2, 3, 4}, {}},
      {"a chain", 1, 3, 2, {3, 4, 0, 1, 5, 6}, {1, 2, 3, 6, 5}},
      {"a chain beside an edge", 1, 2, 2, {2, 3, 4, 0, 1, 5, 6}, {1, 2, 6, 5}},
      {"a chain against an edge", 2, 1, 2, {2, 3, 4, 0, 1, 6, 5}, {1, 2, 5, 6}},
  };
  for (const auto& c : cases) {
    TopoMesh mesh;
    Vertices v = addVertices(mesh, 5);
    const TopoMeshFace f = mesh.allocFace({v[0], v[1], v[2], v[3], v[4]});
    const auto chain = kr::vector<Point>(c.chain);
    if (c.chain) {
      mesh.subdivideFace(f, v[c.a], v[c.b], chain);
    } else if (const TopoMeshEdge e = mesh.subdivideFace(f, v[c.a], v[c.b])) {
      EXPECT_EQ(e.face(), f);
      EXPECT_EQ(e.firstVertex(), v[c.a]);
      EXPECT_EQ(e.secondVertex(), v[c.b]);
    }
    // The vertices of the chain follow the five allocated first, so they take places 5 and 6 in
    // the list.
    for (TopoMeshVertex w = v[4].next(); w; w = w.next()) v.push_back(w);
    // Loops are compared as rings, because the edge a face starts from is not part of what is
    // tested here.
    const auto sameLoop = [](Loop loop, const Loop& expected) {
      for (std::size_t i = 0; i < loop.size() && loop != expected; ++i) {
        std::rotate(loop.begin(), loop.begin() + 1, loop.end());
      }
      return loop == expected;
    };
    EXPECT_TRUE(sameLoop(loopOf(f, v), c.kept)) << c.name;
    // A new face follows f. Where nothing was cut there is none, and the null face gives the empty
    // loop expected.
    EXPECT_TRUE(sameLoop(loopOf(f.next(), v), c.made)) << c.name;
    EXPECT_EQ(faultIn(mesh), "") << c.name;
  }
}

TEST(TopoMesh, SubdivideFaceAtAPointKeepsTheFirstSide) {
  Square s;
  s.v.push_back(s.mesh.subdivideFace(s.g, {0, 0, 0}));
  // g starts with the edge from 0 to 2, and keeps the triangle on that side; two new faces take
  // the others.
  EXPECT_EQ(loopOf(s.g, s.v), (Loop{0, 2, 4}));
  EXPECT_EQ(s.mesh.numFaces(), 4);
  EXPECT_EQ(s.v[4].valence(), 3);
  EXPECT_FALSE(s.v[4].onBoundary());
  const TopoMeshFace merged = s.mesh.deleteVertex(s.v[4]);
  // Deleting the inner vertex joins its three triangles into one again.
  EXPECT_EQ(merged.numVertices(), 3);
  EXPECT_EQ(s.mesh.numFaces(), 2);
}

TEST(TopoMesh, SwapEdgeTurnsItTowardsItsOwnThirdCorner) {
  Square s;
  const TopoMeshEdge e = s.edge(0, 2);  // in g, whose third corner is 3
  ASSERT_TRUE(s.mesh.swapEdge(e));
  // e ran from 0 to 2 with corner 3 on its own side and 1 across. It now ends at 3, which leaves g
  // with corners 1, 3, 0 and f with 3, 1, 2.
  EXPECT_EQ(e, s.edge(1, 3));
  EXPECT_EQ(e.face(), s.g);
  EXPECT_TRUE(s.g.adjacent(s.v[0]) && s.f.adjacent(s.v[2]));
  EXPECT_FALSE(s.mesh.swapEdge(s.edge(0, 1))) << "a boundary edge";
}

TEST(TopoMesh, DeleteEdgeKeepsItsOwnFace) {
  Square s;
  EXPECT_EQ(s.mesh.deleteEdge(s.edge(0, 2)), s.g);
  // g takes over the corner of f, and its loop now starts at the edge that followed the deleted
  // one.
  EXPECT_EQ(loopOf(s.g, s.v), (Loop{2, 3, 0, 1}));
  EXPECT_FALSE(s.mesh.deleteEdge(s.edge(0, 1))) << "a boundary edge";
}

TEST(TopoMesh, ContractEdgeRefusesToPinch) {
  TopoMesh mesh;
  addGrid(mesh, 4, kOpen);
  const auto edge = [&](int a, int b) { return TopoMesh::findEdge({&mesh, a}, {&mesh, b}); };
  // The grid has rows of five, so this is the diagonal from (1, 1) to (2, 2). Contracting it
  // removes one of 25 vertices and the two triangles beside it, of 32.
  const TopoMeshEdge inner = edge(6, 12);
  const TopoMeshVertex end = inner.secondVertex();
  const Point p = end.point();
  ASSERT_TRUE(mesh.contractEdge(inner));
  EXPECT_EQ(end.point(), p);
  EXPECT_EQ(mesh.numVertices(), 24);
  EXPECT_EQ(mesh.numFaces(), 30);

  TopoMesh strip;  // its inner edge joins both sides of the boundary
  const Vertices v = addVertices(strip, 6);
  for (int i = 0; i < 4; ++i) {
    // The triangles are (0, 1, 2), (2, 1, 3), (2, 3, 4) and (4, 3, 5); swapping two corners in odd
    // steps keeps the winding even. Contracting the edge from 2 to 3 would leave the halves joined
    // at a single vertex.
    strip.allocTriangle(v[i + i % 2], v[i + 1 - i % 2], v[i + 2]);
  }
  linkTwins(strip);
  EXPECT_FALSE(strip.contractEdge(TopoMesh::findEdge(v[2], v[3])));

  Square s;
  s.mesh.deleteFace(s.g);
  EXPECT_FALSE(s.mesh.contractEdge(s.edge(0, 1))) << "would leave an edge without a face";
}

TEST(TopoMesh, OpensAndClosesASeam) {
  TopoMesh mesh;
  addGrid(mesh, 2, kOpen);  // vertices 0 to 8 in rows of three
  const auto edge = [&](int a, int b) { return TopoMesh::findEdge({&mesh, a}, {&mesh, b}); };
  const TopoMeshEdge in = edge(3, 4), out = edge(4, 5);
  const TopoMeshEdge inTwin = in.twin(), outTwin = out.twin();
  // Opens the edge from the boundary inwards: vertex 3 becomes two, while both sides still share
  // 4.
  mesh.splitVertex(in.firstVertex(), in);
  EXPECT_EQ(mesh.numVertices(), 10);
  EXPECT_EQ(in.secondVertex(), inTwin.firstVertex());
  EXPECT_NE(in.firstVertex(), inTwin.secondVertex());
  // The other half of the middle row opens as well, which doubles 4 and 5 and leaves two pieces of
  // six vertices.
  mesh.splitEdge(out);
  EXPECT_EQ(mesh.numVertices(), 12) << "two pieces";
  EXPECT_NE(in.secondVertex(), inTwin.firstVertex());
  EXPECT_EQ(faultIn(mesh), "");

  const Point kept = in.secondVertex().point();
  // Joins the two copies of 3 and of 4, and the next call those of 5, so 12 vertices become 10 and
  // then 9. The points of the first argument's edge are kept.
  EXPECT_TRUE(mesh.mergeVertices(in, inTwin));
  EXPECT_TRUE(mesh.mergeVertices(out, outTwin));
  EXPECT_EQ(mesh.numVertices(), 9);
  EXPECT_EQ(in.secondVertex().point(), kept);
  EXPECT_EQ(in.twin(), inTwin);
  EXPECT_FALSE(mesh.mergeVertices(edge(1, 2), edge(2, 5))) << "1 and 5 are neighbours";
  EXPECT_EQ(faultIn(mesh), "");
}

TEST(TopoMesh, ALoopEdgeClosesNoSeam) {
  TopoMesh mesh;
  const Vertices v = addVertices(mesh, 5);
  const TopoMeshEdge e = mesh.allocTriangle(v[0], v[1], v[2]).edge();
  // With corner 3 given twice, the first edge of this triangle starts and ends there. Merging it
  // with e would have to make 3 both 0 and 1.
  const TopoMeshEdge loop = mesh.allocTriangle(v[3], v[3], v[4]).edge();
  EXPECT_FALSE(mesh.mergeVertices(e, loop)) << "one vertex cannot go into two";
  EXPECT_EQ(faultIn(mesh), "");
}

TEST(TopoMesh, SplitsAnInnerVertexAlongTwoEdges) {
  TopoMesh mesh;
  addGrid(mesh, 4, kOpen);  // rows of five; 12 lies in the middle
  const auto edge = [&](int a, int b) { return TopoMesh::findEdge({&mesh, a}, {&mesh, b}); };
  const TopoMeshEdge in = edge(11, 12), out = edge(12, 13), inTwin = in.twin();
  // Both ends of the cut, 11 and 13, lie inside the grid and stay single; only 12 is doubled. The
  // copy goes to the twins' side, at the same point.
  mesh.splitVertex(in, out);
  EXPECT_EQ(mesh.numVertices(), 26);
  EXPECT_EQ(in.secondVertex(), out.firstVertex());
  EXPECT_EQ(in.firstVertex(), inTwin.secondVertex());
  EXPECT_EQ(inTwin.firstVertex().point(), out.firstVertex().point());
  EXPECT_EQ(faultIn(mesh), "");

  // The hole has four edges, and a walk along it comes back.
  TopoMeshBoundaryIterator boundary(in);
  TopoMeshEdge before, after;
  boundary.getPrevNextEdges(before, after);
  EXPECT_EQ(after, in);
  EXPECT_EQ(before, boundary.prevEdge());
  // The edge after `in` is expected although prevEdge was called just before, so looking back does
  // not move the walk.
  EXPECT_EQ(boundary.nextEdge(), out);
  // Passes the twin of `out`, the third of the hole's four edges.
  boundary.nextEdge();
  EXPECT_EQ(boundary.nextEdge(), inTwin);
  EXPECT_EQ(boundary.nextEdge(), in);
  // Started from the vertex with false, the walk goes the other way: `in` follows `out`.
  boundary.reset(out.firstVertex(), false);
  EXPECT_EQ(boundary.edge(), out);
  EXPECT_EQ(boundary.nextEdge(), in);
}

TEST(TopoMesh, BoundaryWalksReturnOnWronglyWoundMeshes) {
  TopoMesh mesh;
  addGrid(mesh, 5, kWronglyWound);
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    if (e.twin()) continue;
    TopoMeshBoundaryIterator boundary(e);
    // The first call of nextEdge counts as step 1, so a full round gives the number of boundary
    // edges, four sides of 5. The limit ends a walk that never comes back to e.
    int steps = 1;
    while (boundary.nextEdge() != e && steps < 1000) ++steps;
    EXPECT_EQ(steps, 20);
  }
}

TEST(TopoMeshPoint, SettlesOnCornersAndEdges) {
  TopoMesh mesh;
  const Vertices v = {mesh.allocVertex({0, 0, 0}), mesh.allocVertex({4, 0, 0}),
                      mesh.allocVertex({0, 4, 0}), mesh.allocVertex({4, 4, 0})};
  // f and g halve a square of side 4 and share the side between 1 and 2, which runs from 1 to 2 in
  // f and from 2 to 1 in g.
  const TopoMeshFace f = mesh.allocTriangle(v[0], v[1], v[2]);
  const TopoMeshFace g = mesh.allocTriangle(v[1], v[3], v[2]);
  linkTwins(mesh);
  const auto pointAt = [&](TopoMeshFace face, double x, double y) {
    TopoMeshCoord coord;
    EXPECT_TRUE(coord.setFromPoint(face, {x, y, 0}));
    return TopoMeshPoint(coord, 0.1);
  };
  // The first point is about 0.054 from vertex 1, within the tolerance of 0.1; the second is far
  // from all sides.
  const TopoMeshPoint corner = pointAt(f, 3.95, 0.02), inside = pointAt(f, 1, 1);
  const TopoMeshPoint edge = pointAt(f, 1, 3.05), sameEdge = pointAt(g, 1, 3);
  EXPECT_EQ(corner.vertex(), v[1]);
  EXPECT_EQ(corner.position(), Point(4, 0, 0));
  EXPECT_EQ(inside.type(), 2);
  EXPECT_EQ(edge.edge(), TopoMesh::findEdge(v[1], v[2]));
  double w0, w1;
  sameEdge.getEdgeWeights(w0, w1);  // from 2 to 1
  EXPECT_DOUBLE_EQ(w0, 0.75);
  EXPECT_DOUBLE_EQ(w1, 0.25);
  EXPECT_FALSE(edge.equivalent(sameEdge));
  // The same place named from the other side: 0.25 of (4, 0) and 0.75 of (0, 4) give (1, 3).
  EXPECT_TRUE(sameEdge.equivalent(TopoMeshPoint(edge.edge(), f, 0.25, 0.75)));

  EXPECT_EQ(corner.adjacent(TopoMeshPoint(v[3])), g);
  EXPECT_EQ(edge.adjacent(TopoMeshPoint(v[3])), g);
  EXPECT_EQ(inside.adjacent(sameEdge), f);
  // The point lies only in f and vertex 3 only in g, so no face holds both.
  EXPECT_FALSE(inside.adjacent(TopoMeshPoint(v[3])));
  EXPECT_TRUE(corner.onBoundary());
  EXPECT_FALSE(edge.onBoundary() || inside.onBoundary());
}

}  // namespace
}  // namespace krGeom
