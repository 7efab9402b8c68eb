#pragma once

#include <span>
#include <tuple>

#include "kr/pair.h"
#include "modeldefn/toponet/core/Annotation.h"
#include "modeldefn/toponet/core/History.h"
#include "modeldefn/toponet/core/Navigation.h"

namespace krModeling::CNetTopo {

class CloneInfo;

// A network of vertices, edges and faces that need not be manifold, with the history of its edits.
// It owns its entities; curves and surfaces are shared and never changed in place. Every change
// goes through it, lands in the open transaction and keeps the invariants of Invariants.h. One
// thread at a time may use it; signals run on that thread.
//
// Handles must be this topology's. An operation that is given a null handle, or whose stated
// condition doesn't hold, changes nothing and returns null or false.
class Topology : public kr::ReferenceCount {
 public:
  using CoedgeList = kr::vector<Coedge>;

  Topology() = default;
  ~Topology() override;
  Topology(const Topology&) = delete;
  Topology& operator=(const Topology&) = delete;

  // Sent for each field, also in the middle of an operation; not for attributes, undo and redo.
  krRTB::Signal3Args<Topology&, Entity, ModType> modifiedSignal;
  // Sent at the end of each outermost annotated operation.
  krRTB::Signal2Args<Topology&, Annotations&> annotationSignal;

  // ---- The entities in the order of their creation; null follows the last

  int numVertices() const { return list<VertexData>().count; }
  int numEdges() const { return list<EdgeData>().count; }
  int numCoedges() const { return list<CoedgeData>().count; }
  int numLoops() const { return list<LoopData>().count; }
  int numFaces() const { return list<FaceData>().count; }
  Vertex firstVertex() const { return list<VertexData>().first; }
  Edge firstEdge() const { return list<EdgeData>().first; }
  Coedge firstCoedge() const { return list<CoedgeData>().first; }
  Loop firstLoop() const { return list<LoopData>().first; }
  Face firstFace() const { return list<FaceData>().first; }
  Vertex next(Vertex vertex) const { return after(vertex.data()); }
  Edge next(Edge edge) const { return after(edge.data()); }
  Coedge next(Coedge coedge) const { return after(coedge.data()); }
  Loop next(Loop loop) const { return after(loop.data()); }
  Face next(Face face) const { return after(face.data()); }

  template <class T>
  const EntityList<T>& list() const {
    return std::get<EntityList<T>>(m_lists);
  }

  // ---- Making and deleting

  Vertex allocVertex();
  Vertex allocVertex(const krLinear::Point& position);
  Edge allocEdge(Vertex v1, Vertex v2);  // with one coedge and without a curve
  Face allocFace(SurfaceRef surface);
  // The edges should make a closed chain; `reversed` ones are run through from v2 to v1. The loop
  // of a hole runs against the face's first one.
  Loop allocLoop(Face face, const kr::vector<Edge>& edges, const kr::vector<bool>& reversed);
  Loop allocLoop(Face face, Edge e0, bool r0);
  Loop allocLoop(Face face, Edge e0, bool r0, Edge e1, bool r1);
  Loop allocLoop(Face face, Edge e0, bool r0, Edge e1, bool r1, Edge e2, bool r2);
  Loop allocLoop(Face face, Edge e0, bool r0, Edge e1, bool r1, Edge e2, bool r2, Edge e3, bool r3);

  // See Deleter for taking along what hangs on them.
  void deleteVertex(Vertex vertex);  // one without edges
  void deleteEdge(Edge edge);        // one that no loop uses
  void deleteLoop(Loop loop);        // its edges stay
  void deleteFace(Face face);        // with its loops

  // ---- Geometry and attributes

  void setPosition(Vertex vertex, const krLinear::Point& position);
  void clearPosition(Vertex vertex);  // the point stays, but isn't valid
  void setCurve(Edge edge, SplineRef curve, double t0, double t1, bool reversed,
                ModType type = kModReplaced);
  void setParamCurve(Coedge coedge, SplineRef curve, ModType type = kModReplaced);
  void setSurface(Face face, SurfaceRef surface, ModType type = kModReplaced);
  void setFaceOrientation(Face face, bool reversed, ModType type = kModReplaced);
  void declareEntityConsistent(Entity entity);  // only an annotation
  void setAttribute(Entity entity, const krString::CString& name, const krOS::Uuid& value);
  void clearAttribute(Entity entity, const krString::CString& name);

  // ---- Restructuring. The geometry of what is new is the caller's business.

  // The edge ends at the new vertex, and newEdge goes on from there, on the same curve.
  Vertex splitEdge(Edge edge, Edge& newEdge);
  // Makes l2 a part of l1 by an edge from v1, on l1, to v2, on l2.
  Edge connectLoops(Loop l1, Vertex v1, Loop l2, Vertex v2);
  Edge connectLoops(Coedge c1, Coedge c2);  // the same between the ends of two coedges
  // Cuts between two vertices of the first loop. The face keeps the part with that loop's first
  // coedge; the new face has the same surface and is not reversed.
  Edge splitFace(Face face, Vertex a, Vertex b, Face& newFace);
  Edge splitFace(Face face, Vertex a, Vertex b);
  // Cuts between the ends of two coedges; the new face is oriented like the old.
  Edge splitFace(Face face, Coedge c1, Coedge c2, Face& newFace);
  Edge splitFace(Face face, Coedge c1, Coedge c2);
  void moveLoop(Loop loop, Face face);  // it becomes the last of that face, which may be its own
  // Moves the loop to a new face, which shares a new closed edge with the old.
  Edge separateLoopFromFace(Loop loop);
  // Gives the coedge a copy of its edge, which must have a curve and a further coedge.
  bool detachCoedge(Coedge coedge);
  // Moves the edge's end at `vertex`, both ends of a closed edge, to newVertex. That is made when
  // it is null, and must not be an end of the edge.
  bool detachEdgeAtVertex(Edge edge, Vertex vertex, Vertex& newVertex);
  // These two don't turn parameter curves.
  void reverseCoedge(Coedge coedge);
  void reverseLoop(Loop loop);

  // A copy with curves, surfaces and attribute identifiers of its own, and without the history. It
  // is the caller's. `info` learns what became of what.
  Topology* clone(CloneInfo* info = nullptr) const;

  // ---- History

  // Closes the edits since the last state into a new one; without any it gives the current one.
  kr::Reference<State> createState() { return m_history.createState(); }
  // Edits since the last state are lost. A null or foreign state changes nothing.
  void setState(kr::Reference<State> state) { m_history.setState(state); }
  krString::CString getStateDebugString() const { return m_history.getDebugString(); }
  Transaction* getCurrentTransaction() { return m_history.getCurrentTransaction(); }

  void writePF(WriteInterface& out) const;  // with the history

 private:
  friend class Annotator;
  friend class TopologyReader;
  class Operation;

  Annotator* getAnnotator() const { return m_annotator; }
  void setAnnotator(Annotator* annotator) { m_annotator = annotator; }

  template <class T>
  T* after(const T* record) const {
    return record && record->next != list<T>().first ? record->next : nullptr;
  }

  // The templates that store and set fields stand in Editing.h.
  template <class Owner, class T>
  void store(Owner& owner, T& field, std::type_identity_t<T> value);
  template <class Record, class T>
  void set(Record* record, T& field, std::type_identity_t<T> value, ModType type = kModReplaced);
  template <class T>
  T* create();
  template <class T>
  void destroy(T* record);

  CoedgeData* allocCoedge(EdgeData* edge, bool reversed);
  LoopData* allocLoop(FaceData* face);
  Loop allocLoop(Face face, std::span<const Edge> edges, std::span<const bool> reversed);
  void deleteCoedge(CoedgeData* coedge);

  // A vertex's ring is entered at the first coedge of its first edge.
  void linkAround(CoedgeData* coedge, VertexData* vertex);
  void unlinkAround(CoedgeData* coedge, VertexData* vertex);
  void linkAroundEnds(CoedgeData* coedge);
  void unlinkAroundEnds(CoedgeData* coedge);
  void leaveFirstCoedge(CoedgeData* coedge);                // another one becomes the edge's first
  void leaveFirstEdge(EdgeData* edge, VertexData* vertex);  // another one becomes the vertex's
  void chain(CoedgeData* from, CoedgeData* to);             // in their loop
  void linkToFace(LoopData* loop, FaceData* face);
  void unlinkFromFace(LoopData* loop);

  void attachCEtoCELoop(CoedgeData* half, CoedgeData* coedge);
  kr::pair<CoedgeData*, CoedgeData*> connectLoops(Vertex a, Vertex b, Coedge x, Coedge y);
  Edge joinLoops(Vertex a, Vertex b, Coedge x, Coedge y);
  Edge splitLoop(Loop loop, Vertex a, Vertex b, Coedge x, Coedge y, Face& newFace);

  template <class T>
  void createCopies(const Topology& source, CloneInfo& info);
  void copyFields(const Topology& source, CloneInfo& info);

  std::tuple<EntityList<VertexData>, EntityList<EdgeData>, EntityList<CoedgeData>,
             EntityList<LoopData>, EntityList<FaceData>>
      m_lists;
  StateManager m_history;
  Annotator* m_annotator = nullptr;  // the innermost
};

}  // namespace krModeling::CNetTopo
