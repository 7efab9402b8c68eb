#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "krGeom/TopoMesh.h"

namespace krGeom {
namespace {

using krLinear::Point;
using Vertices = std::vector<TopoMeshVertex>;

// Every link of the mesh that can be read.
std::vector<std::size_t> linksOf(const TopoMesh& mesh) {
  std::vector<std::size_t> links;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    links.push_back(v.hash());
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

class EdgeSet {
 public:
  bool insert(TopoMeshEdge e) {  // false when it was there
    if (m_has.size() <= e.hash()) m_has.resize(e.hash() + 1);
    if (m_has[e.hash()]) return false;
    ++m_size;
    m_has[e.hash()] = true;
    return true;
  }
  bool has(TopoMeshEdge e) const { return e && e.hash() < m_has.size() && m_has[e.hash()]; }
  int size() const { return m_size; }

 private:
  std::vector<char> m_has;
  int m_size = 0;
};

// The first thing wrong with the links, or nothing.
std::string faultIn(const TopoMesh& mesh) {
  EdgeSet edges, inLoops, inStars, inFans;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) edges.insert(e);
  if (edges.size() != mesh.numEdges()) return "number of edges";

  int numFaces = 0, numVertices = 0;
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next(), ++numFaces) {
    TopoMeshEdge e = f.edge();
    do {
      if (!edges.has(e)) return "a face holds a deleted edge";
      if (!inLoops.insert(e)) return "an edge is in two loops";
      if (e.face() != f) return "an edge names another face";
      if (e.next().prev() != e) return "next and prev disagree";
      e = e.next();
    } while (e != f.edge());
  }
  if (numFaces != mesh.numFaces()) return "number of faces";
  if (inLoops.size() != edges.size()) return "an edge is in no loop";

  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next(), ++numVertices) {
    TopoMeshEdgeVertexIterator all(v), fan(v, false);
    if (all.edge() != v.edge()) return "a vertex's first edge is not the first in its list";
    while (const TopoMeshEdge e = all.next()) {
      if (!edges.has(e)) return "a vertex lists a deleted edge";
      if (!inStars.insert(e)) return "a vertex lists an edge twice";
      if (e.firstVertex() != v) return "a vertex lists an edge that starts elsewhere";
    }
    while (const TopoMeshEdge e = fan.next()) {
      if (e.firstVertex() != v || !inFans.insert(e)) return "the walk around a vertex";
    }
    if (v.edge() && !inFans.has(v.edge())) return "the walk misses the vertex's first edge";
  }
  if (numVertices != mesh.numVertices()) return "number of vertices";
  if (inStars.size() != edges.size()) return "an edge is in no vertex's list";

  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    const TopoMeshEdge t = e.twin();
    if (!t) continue;
    if (t == e || t.twin() != e || !edges.has(t)) return "twins";
    const TopoMeshVertex a = e.firstVertex(), b = e.secondVertex();
    const bool sameWay = t.firstVertex() == a && t.secondVertex() == b;
    if (!sameWay && (t.firstVertex() != b || t.secondVertex() != a)) return "ends of twins";
  }
  return "";
}

// Links edges that join the same vertices, whichever way they run.
void linkTwins(TopoMesh& mesh) {
  std::map<std::set<TopoMeshVertex>, TopoMeshEdge> open;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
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
  for (int i = 0; i < n; ++i) v.push_back(mesh.allocVertex({std::cos(i), std::sin(i), i * 0.1}));
  return v;
}

enum Kind { kClosed, kOpen, kWronglyWound };

// A grid of triangles; a closed one is a torus, a wrongly wound one an open grid with some
// triangles turned over.
void addGrid(TopoMesh& mesh, int size, Kind kind) {
  const int stride = kind == kClosed ? size : size + 1;
  const Vertices v = addVertices(mesh, stride * stride);
  const auto at = [&](int x, int y) { return v[y % stride * stride + x % stride]; };
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) {
      mesh.allocTriangle(at(x, y), at(x + 1, y), at(x + 1, y + 1));
      if (kind == kWronglyWound && (x + y) % 3 == 0) {
        mesh.allocTriangle(at(x, y), at(x, y + 1), at(x + 1, y + 1));
      } else {
        mesh.allocTriangle(at(x, y), at(x + 1, y + 1), at(x, y + 1));
      }
    }
  }
  linkTwins(mesh);
}

class RandomEditor {
 public:
  RandomEditor(TopoMesh& mesh, int seed) : m_mesh(mesh), m_random(seed) {}

  // Makes one edit and returns its name; `refused` when it says that it did nothing.
  const char* step(bool& refused) {
    const TopoMeshEdge e = edge(), other = edge();
    const TopoMeshFace f = e.face();
    const Point p(m_random() % 100, m_random() % 100, 0);
    TopoMeshEdge across = e;  // some corner of the face
    for (int i = m_random() % f.numVertices(); i > 0; --i) across = across.next();
    refused = false;
    // A large mesh only shrinks.
    switch (m_random() % (m_mesh.numFaces() > 150 ? 7 : 16)) {
      case 0:
        return refused = !m_mesh.contractEdge(e), "contractEdge";
      case 1:
        return refused = !m_mesh.deleteEdge(e), "deleteEdge";
      case 2:
        return m_random() % 4 ? "nothing" : (m_mesh.deleteFace(f), "deleteFace");
      case 3: {
        const int before = m_mesh.numVertices();
        m_mesh.deleteVertex(e.firstVertex());
        return refused = m_mesh.numVertices() == before, "deleteVertex";
      }
      case 4:
        return refused = !m_mesh.swapEdge(e), "swapEdge";
      case 5:
        for (const TopoMeshEdge a : {e, e.next()}) {
          TopoMeshBoundaryIterator boundary(a);
          const TopoMeshEdge b = m_random() % 2 ? boundary.nextEdge() : other;
          if (!a.twin() && b && !b.twin()) {
            return refused = !m_mesh.mergeVertices(a, b), "mergeVertices";
          }
        }
        return "nothing";
      case 6:
        m_mesh = TopoMesh(m_mesh);
        return "copy";
      case 7:
        return m_mesh.subdivideEdge(e, p), "subdivideEdge";
      case 8:
      case 9:
        return m_mesh.subdivideFace(f, p), "subdivideFace at a point";
      case 10:
        refused = !m_mesh.subdivideFace(f, e.firstVertex(), across.firstVertex());
        return "subdivideFace";
      case 11:
        m_mesh.subdivideFace(f, e.firstVertex(), across.firstVertex(), {p, p, p});
        return "subdivideFace with a chain";
      case 12:
        return m_mesh.splitEdge(e), "splitEdge";
      case 13:
        return m_mesh.splitVertex(e.firstVertex(), e), "splitVertex";
      case 14:
        return m_mesh.splitVertex(e, across), "splitVertex between edges";
      default:
        m_mesh.allocTriangle(e.firstVertex(), other.firstVertex(), e.secondVertex());
        return linkTwins(m_mesh), "allocTriangle";
    }
  }

 private:
  TopoMeshEdge edge() {
    TopoMeshEdge e = m_mesh.firstEdge();
    for (int i = m_random() % m_mesh.numEdges(); i > 0; --i) e = e.nextEdge();
    return e;
  }

  TopoMesh& m_mesh;
  std::mt19937 m_random;
};

TEST(TopoMesh, StaysSoundInLongRandomEditing) {
  for (const Kind kind : {kClosed, kOpen, kWronglyWound}) {
    for (int seed = 0; seed < 4; ++seed) {
      TopoMesh mesh;
      addGrid(mesh, 6, kind);
      ASSERT_EQ(faultIn(mesh), "");
      RandomEditor editor(mesh, seed);
      for (int step = 0; step < 1000; ++step) {
        if (mesh.numFaces() < 20) addGrid(mesh, 4, kind);
        const auto before = linksOf(mesh);
        bool refused;
        const char* edit = editor.step(refused);
        ASSERT_EQ(faultIn(mesh), "")
            << edit << ", kind " << kind << ", seed " << seed << ", step " << step;
        if (refused) {
          ASSERT_EQ(linksOf(mesh), before) << edit;
        }
      }
    }
  }
}

}  // namespace
}  // namespace krGeom
