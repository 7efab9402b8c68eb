#pragma once

#include <random>

#include "modeldefn/toponet/TestNetworks.h"
#include "modeldefn/toponet/core/Deleter.h"

namespace krModeling::CNetTopo::test {

// For tests: any operation of a topology on entities chosen by chance, also null and unfit ones.
class RandomEdits {
 public:
  explicit RandomEdits(unsigned seed) : m_random(seed) {}
  int below(size_t n) { return int(m_random() % n); }

  void edit(Topology& t) {
    const Vertex v = pick(t, t.firstVertex(), t.numVertices());
    const Vertex w = pick(t, t.firstVertex(), t.numVertices());
    const Edge e = pick(t, t.firstEdge(), t.numEdges());
    const Coedge c = pick(t, t.firstCoedge(), t.numCoedges());
    const Loop l = pick(t, t.firstLoop(), t.numLoops());
    const Loop m = pick(t, t.firstLoop(), t.numLoops());
    const Face f = pick(t, t.firstFace(), t.numFaces());
    const Coedge a = pickIn(f ? f.firstLoop() : Loop()), b = pickIn(f ? f.firstLoop() : Loop());
    const auto start = [](Coedge coedge) { return coedge ? coedge.v1() : Vertex(); };
    Edge newEdge;
    Vertex target = below(2) ? w : Vertex();
    Deleter deleter;
    switch (below(t.numCoedges() > 60 ? 24 : 20)) {  // large ones tend to shrink
      case 0:
        t.allocVertex(point());
        break;
      case 1:
        setLineCurve(t, t.allocEdge(v, w));
        break;
      case 2:
        addLoop(t, t.allocFace(surface()), corners(t));
        break;
      case 3:
        if (f) addLoop(t, f, corners(t));
        break;
      case 4:
        t.splitEdge(e, newEdge);
        break;
      case 5:
        t.splitFace(f, start(a), below(4) ? start(b) : v);
        break;
      case 6:
        t.splitFace(f, a, below(4) ? b : c);
        break;
      case 7: {
        const Vertex on = start(pickIn(l));
        below(2) ? t.connectLoops(l, on, m, start(pickIn(m))) : t.connectLoops(c, a);
        break;
      }
      case 8:
        t.separateLoopFromFace(l), t.moveLoop(m, f);
        break;
      case 9:
        t.detachCoedge(c);
        break;
      case 10:
        if (e) t.detachEdgeAtVertex(e, below(2) ? e.v1() : e.v2(), target);
        break;
      case 11:
        t.reverseLoop(l), t.reverseCoedge(below(4) ? Coedge() : c);
        break;
      case 12:
        t.setPosition(v, point()), t.clearPosition(w);
        break;
      case 13:
        t.setAttribute(e, below(2) ? "a" : "b", krOS::Uuid(m_random() % 3, 0, 0, 0));
        break;
      case 14:
        t.setParamCurve(c, e ? e.curve() : nullptr), t.setFaceOrientation(f, below(2));
        break;
      case 15:
        t.deleteVertex(v), t.deleteEdge(e);
        break;
      case 16:
        t.deleteLoop(l);
        break;
      case 17:
        t.deleteFace(f);
        break;
      case 18:
      case 20:
        deleter.deleteFace(f);
        break;
      case 19:
      case 21:
        deleter.deleteEdge(e);
        break;
      default:
        deleter.deleteVertex(v);
    }
    deleter.apply(t);
  }

 private:
  template <class H>
  H pick(const Topology& t, H handle, int count) {
    for (int steps = below(count + 1); steps > 0; --steps) handle = t.next(handle);
    return handle;
  }
  Coedge pickIn(Loop loop) {
    return loop && loop.size() ? coedgesOf(loop)[below(loop.size())] : Coedge();
  }
  Point point() { return {double(below(1000)), double(below(1000)), 0}; }
  SurfaceRef surface() { return new krNQ::nqCompactSurface(krTess::test::unitSquare()); }
  std::vector<Vertex> corners(Topology& t) {
    std::vector<Vertex> corners(1 + below(4));
    for (Vertex& corner : corners) {
      corner = pick(t, t.firstVertex(), t.numVertices());
      if (!corner) corner = t.allocVertex(point());
    }
    return corners;
  }

  std::mt19937 m_random;
};

}  // namespace krModeling::CNetTopo::test
