// A walk whose every step is confirmed by the link back can't enter a circle from outside, so it
// returns to its start. Rings that hold only rightful members hold all when the numbers add up.
#include "modeldefn/toponet/core/Invariants.h"

#include <vector>

namespace krModeling::CNetTopo {
namespace {

constexpr std::uint8_t kListed = 1;

template <class T>
bool isListed(const T* record) {
  return record && record->marks & kListed;
}

// The records of one list, marked for as long as it lives.
template <class T>
struct Listed {
  // Stops at null or at a marked record, so it ends whatever the links are. While one of these
  // lives, a second for the same type would find its records marked already and collect none.
  explicit Listed(const Topology& topology) {
    const EntityList<T>& list = topology.list<T>();
    for (T* record = list.first; record && !isListed(record); record = record->next) {
      record->marks |= kListed;
      records.push_back(record);
      // The walk can close only at the first record: another one's prev already names its
      // predecessor in the walk, so the last record would fail this test.
      isRing = isRing && record->next && record->next->prev == record;
    }
    isRing = isRing && int(records.size()) == list.count;
  }
  ~Listed() {
    for (T* record : records) record->marks &= ~kListed;
  }

  std::vector<T*> records;
  bool isRing = true;
};

// The number of members, -1 for a broken ring.
template <class T>
int ringSize(T* first, auto belongs, auto next, auto prev) {
  // An empty ring is valid and counts 0; a member that is its own neighbour on both sides counts
  // 1.
  if (!first) return 0;
  if (!isListed(first) || !belongs(first)) return -1;
  int size = 0;
  T* member = first;
  do {
    T* following = std::invoke(next, member);
    // The mark is tested first because the other two tests read through the pointer, which may be
    // null.
    if (!isListed(following) || !belongs(following) || std::invoke(prev, following) != member)
      return -1;
    member = following;
    ++size;
  } while (member != first);
  return size;
}

const char* checkEdges(const Listed<EdgeData>& edges, const Listed<CoedgeData>& coedges) {
  // These links are confirmed first, as the loop below reads through them, and so does
  // checkVertices later.
  for (const EdgeData* e : edges.records) {
    if (!isListed(e->v1) || !isListed(e->v2)) return "an edge lacks a vertex";
    if (!isListed(e->firstCoedge) || e->firstCoedge->edge != e) return "an edge lacks its coedge";
  }
  for (const CoedgeData* c : coedges.records) {
    if (!isListed(c->edge)) return "a coedge lacks its edge";
    // Both ends of a closed edge lie at one vertex, so its coedge is in one ring there and the
    // second pair of links stays null.
    if (c->edge->v1 == c->edge->v2 && (c->nextAtEnd || c->prevAtEnd))
      return "a coedge of a closed edge is in two rings";
    if (!c->loop && (c->nextInLoop || c->prevInLoop)) return "a coedge without loop has neighbours";
    // If an edge has a first coedge without a loop and another with one, the other is reported
    // here, since both need a loop to share the edge.
    if (c != c->edge->firstCoedge && (!c->loop || !c->edge->firstCoedge->loop))
      return "a coedge without loop is not its edge's only one";
  }
  return nullptr;
}

const char* checkVertices(const Listed<VertexData>& vertices, const Listed<CoedgeData>& coedges) {
  std::int64_t missing = 0;
  // Counts the places that the rings must fill. An open edge with two coedges adds 4, two at each
  // end; a closed one with two adds 2.
  for (CoedgeData* c : coedges.records) missing += Coedge(c).periodic() ? 1 : 2;
  for (VertexData* v : vertices.records) {
    // Skipping is no gap: if edges do end at this vertex, their coedges stay in the count and are
    // reported at the end.
    if (!v->firstEdge) continue;
    if (!isListed(v->firstEdge)) return "a vertex has an edge that is gone";
    const int size = ringSize(
        v->firstEdge->firstCoedge,
        [v](CoedgeData* c) { return adjacent(Edge(c->edge), Vertex(v)); },
        [v](CoedgeData* c) { return c->nextAt(v); }, [v](CoedgeData* c) { return c->prevAt(v); });
    if (size < 0) return "the ring around a vertex is broken";
    missing -= size;
  }
  return missing ? "a coedge is missing around a vertex" : nullptr;
}

const char* checkLoops(const Listed<LoopData>& loops, const Listed<CoedgeData>& coedges) {
  std::int64_t missing = 0;
  // A coedge whose loop isn't listed is counted too. No ring takes it off again, so it shows up as
  // missing.
  for (const CoedgeData* c : coedges.records) missing += c->loop != nullptr;
  for (LoopData* loop : loops.records) {
    const int size = ringSize(
        loop->firstCoedge, [loop](CoedgeData* c) { return c->loop == loop; },
        &CoedgeData::nextInLoop, &CoedgeData::prevInLoop);
    if (size < 0) return "the ring of a loop is broken";
    missing -= size;
  }
  return missing ? "a coedge is missing in its loop" : nullptr;
}

const char* checkFaces(const Listed<FaceData>& faces, const Listed<LoopData>& loops) {
  // Starts from all loops, so one without a face is a fault, while a face without loops is not.
  std::int64_t missing = loops.records.size();
  for (FaceData* face : faces.records) {
    const int size = ringSize(
        face->firstLoop, [face](LoopData* loop) { return loop->face == face; },
        &LoopData::nextInFace, &LoopData::prevInFace);
    if (size < 0) return "the ring of a face is broken";
    missing -= size;
  }
  return missing ? "a loop is missing in its face" : nullptr;
}

}  // namespace

const char* findBrokenInvariant(const Topology& topology) {
  // All five kinds are marked before the first check because links lead from one kind to another.
  // The marks go away on every return.
  const Listed<VertexData> vertices(topology);
  const Listed<EdgeData> edges(topology);
  const Listed<CoedgeData> coedges(topology);
  const Listed<LoopData> loops(topology);
  const Listed<FaceData> faces(topology);
  if (!vertices.isRing || !edges.isRing || !coedges.isRing || !loops.isRing || !faces.isRing)
    return "a list is broken";
  // Must come before checkVertices, which follows the links between coedges, edges and vertices
  // without testing them for null.
  if (const char* fault = checkEdges(edges, coedges)) return fault;
  if (const char* fault = checkVertices(vertices, coedges)) return fault;
  if (const char* fault = checkLoops(loops, coedges)) return fault;
  return checkFaces(faces, loops);
}

}  // namespace krModeling::CNetTopo
