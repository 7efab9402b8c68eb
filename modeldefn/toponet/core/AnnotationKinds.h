/*
 * Records what an operation on the topology did, with the handles and values a listener needs to
 * follow it. An operation adds one through Operation::annotate or Annotator::add, and the
 * annotator hangs it into the tree that the outermost operation sends.
 * Annotation::getModifications walks that tree: the kinds derived from EntityAnnotation append
 * their one entity and change type, while the others inherit the empty onGetModifications and
 * leave this to what hangs below them. Entities are held as handles and topologies as plain
 * pointers, so an annotation keeps none of them alive.
 */
#pragma once

#include "krLinear/Line.h"
#include "krLinear/Matrix.h"
#include "modeldefn/toponet/core/Annotation.h"

// The annotations that the operations of this library leave.
namespace krModeling::CNetTopo {

// ---- Changes of one entity

class EntityAnnotation : public Annotation {
 public:
  Entity entity() const { return m_mod.entity; }

 protected:
  EntityAnnotation(const krString::CString& name, Entity entity, ModType type)
      : Annotation(name), m_mod{entity, type} {}
  // Joins the verb and the type, so "alloc" and an edge give "allocEdge". It is static because the
  // derived constructors call it before their base exists.
  static krString::CString withTypeName(const char* verb, Entity entity) {
    return krString::CString(verb) + entity.getTypeName();
  }
  // Only appends: getModifications gathers a whole tree in one vector, so clearing it here would
  // lose what other annotations have reported.
  void onGetModifications(kr::vector<EntityMod>& out) const override { out.append(m_mod); }

  EntityMod m_mod;
};

class AllocEntityAnnotation : public EntityAnnotation {
 public:
  // Topology::create adds it last, when the record is already linked into its list and counted.
  explicit AllocEntityAnnotation(Entity entity)
      : EntityAnnotation(withTypeName("alloc", entity), entity, kModCreated) {}
};

class DeleteEntityAnnotation : public EntityAnnotation {
 public:
  // The handle tells which entity went, not that it is still part of the topology.
  explicit DeleteEntityAnnotation(Entity entity)
      : EntityAnnotation(withTypeName("delete", entity), entity, kModDeleted) {}
};

class ReverseEntityAnnotation : public EntityAnnotation {
 public:
  explicit ReverseEntityAnnotation(Entity entity)
      : EntityAnnotation(withTypeName("reverse", entity), entity, kModReversed) {}
};

class SetConsistentAnnotation : public EntityAnnotation {
 public:
  // The name carries no type name, unlike those of the kinds above; ask entity() for the type.
  explicit SetConsistentAnnotation(Entity entity)
      : EntityAnnotation("setConsistent", entity, kModConsistent) {}
};

class SetGeometryAnnotation : public EntityAnnotation {
 public:
  // The caller chooses the change type, where the other kinds fix theirs, so read type() instead
  // of concluding it from the class.
  SetGeometryAnnotation(Entity entity, ModType type)
      : EntityAnnotation("setGeometry", entity, type) {}
  ModType type() const { return m_mod.type; }
};

// A change of an attribute; it reports no modification.
class AttributeAnnotation : public Annotation {
 public:
  // The name is put together for display: an edge and "color" give "attribute Edge color". The
  // bare attribute name is kept beside it, so that nobody has to take the text apart.
  AttributeAnnotation(Entity entity, const krString::CString& attributeName)
      : Annotation(krString::CString("attribute ") + entity.getTypeName() + " " + attributeName),
        m_entity(entity),
        m_attributeName(attributeName) {}
  Entity entity() const { return m_entity; }
  krString::CString attributeName() const { return m_attributeName; }

 private:
  Entity m_entity;
  krString::CString m_attributeName;
};

class SplitEdgeAnnotation : public EntityAnnotation {
 public:
  // Reports only the edge that was split. The new edge is merely carried along and doesn't show up
  // in this annotation's own modifications.
  SplitEdgeAnnotation(Edge edge, Edge newEdge)
      : EntityAnnotation("splitEdge", edge, kModSplit), m_newEdge(newEdge) {}
  Edge edge() const { return entity().asEdge(); }
  Edge newEdge() const { return m_newEdge; }

 private:
  Edge m_newEdge;
};

// What a constructor isn't given is null.
class SplitFaceAnnotation : public EntityAnnotation {
 public:
  // Common part of all three constructors. The other two delegate to it and set their pair in the
  // body, since a delegating constructor can't initialize members itself.
  SplitFaceAnnotation(Face face, Face newFace, Edge newEdge)
      : EntityAnnotation("splitFace", face, kModSplit), m_newFace(newFace), m_newEdge(newEdge) {}
  SplitFaceAnnotation(Face face, Face newFace, Edge newEdge, Vertex vertex1, Vertex vertex2)
      : SplitFaceAnnotation(face, newFace, newEdge) {
    m_vertex1 = vertex1, m_vertex2 = vertex2;
  }
  SplitFaceAnnotation(Face face, Face newFace, Edge newEdge, Coedge coedge1, Coedge coedge2)
      : SplitFaceAnnotation(face, newFace, newEdge) {
    m_coedge1 = coedge1, m_coedge2 = coedge2;
  }
  Face face() const { return entity().asFace(); }
  Face newFace() const { return m_newFace; }
  Edge newEdge() const { return m_newEdge; }
  Vertex vertex1() const { return m_vertex1; }
  Vertex vertex2() const { return m_vertex2; }
  Coedge coedge1() const { return m_coedge1; }
  Coedge coedge2() const { return m_coedge2; }

 private:
  Face m_newFace;
  Edge m_newEdge;
  Vertex m_vertex1, m_vertex2;
  Coedge m_coedge1, m_coedge2;
};

// ---- Operations on many entities; the modifications stand in the annotations below them

class DeleteAnnotation : public Annotation {
 public:
  // Deleter::apply adds it before it deletes anything, so that annotations made by the single
  // deletions hang below it.
  DeleteAnnotation() : Annotation("delete") {}
};

class ExtendAnnotation : public Annotation {
 public:
  ExtendAnnotation() : Annotation("extend") {}
};

class ExtrudeAnnotation : public Annotation {
 public:
  ExtrudeAnnotation() : Annotation("extrude") {}
};

class OffsetAnnotation : public Annotation {
 public:
  OffsetAnnotation() : Annotation("offset") {}
};

class CloneAnnotation : public Annotation {
 public:
  // Neither topology is owned, so the pointers are good only as long as both topologies live.
  CloneAnnotation(Topology* source, Topology* copy) : Annotation("clone"), m_a(source), m_b(copy) {}
  Topology* getA() const { return m_a; }
  Topology* getB() const { return m_b; }

 private:
  Topology *m_a, *m_b;
};

class CopyAnnotation : public Annotation {
 public:
  CopyAnnotation() : Annotation("copy") {}

  // Declaring a source again replaces its earlier copy. Coedges have no map here.
  void declareCopy(Vertex source, Vertex copy) { vertices[source] = copy; }
  void declareCopy(Edge source, Edge copy) { edges[source] = copy; }
  void declareCopy(Face source, Face copy) { faces[source] = copy; }
  void declareCopy(Loop source, Loop copy) { loops[source] = copy; }
  // An unknown source is entered with a null copy.
  Vertex getCopy(Vertex source) { return vertices[source]; }
  // Looking up an unknown source inserts it, which is why these methods aren't const. To ask
  // without changing the map, use find() on the public map itself.
  Edge getCopy(Edge source) { return edges[source]; }
  Face getCopy(Face source) { return faces[source]; }
  Loop getCopy(Loop source) { return loops[source]; }

  kr::map<Vertex, Vertex> vertices;
  kr::map<Edge, Edge> edges;
  kr::map<Face, Face> faces;
  kr::map<Loop, Loop> loops;
};

// What joins each copied vertex and edge to its copy.
class JoinAnnotation : public Annotation {
 public:
  JoinAnnotation() : Annotation("join") {}

  kr::map<Vertex, Edge> edges;
  kr::map<Edge, Face> faces;
};

class RevolveAnnotation : public Annotation {
 public:
  RevolveAnnotation() : Annotation("revolve") {}

  // Not a constructor argument: the maker sets it on the finished annotation, and it stays false
  // otherwise.
  bool closed = false;
};

class SymmetryAnnotation : public Annotation {
 public:
  explicit SymmetryAnnotation(const krLinear::Plane& plane)
      : Annotation("symmetry"), m_plane(plane) {}
  krLinear::Plane plane() const { return m_plane; }

 private:
  krLinear::Plane m_plane;
};

class TransformAnnotation : public Annotation {
 public:
  // Both values are copied, so the annotation doesn't depend on the caller's matrix.
  TransformAnnotation(const krLinear::AffineMatrix& matrix, int description)
      : Annotation("transform"), m_matrix(matrix), m_description(description) {}
  krLinear::AffineMatrix matrix() const { return m_matrix; }
  int description() const { return m_description; }

 private:
  krLinear::AffineMatrix m_matrix;
  int m_description;
};

// ---- Sweeps, which clients make

class SweepEdgeAnnotation : public Annotation {
 public:
  Edge profile() const { return m_profile; }
  Face sweep() const { return m_sweep; }
  Edge profileOpposite() const { return m_profileOpposite; }

 protected:
  // Protected, so a sweep is always made through a derived kind, which passes its name and adds
  // its rails. A listener that needs just the profile and the face can treat the kinds below alike
  // through this class.
  SweepEdgeAnnotation(const krString::CString& name, Edge profile, Face sweep, Edge profileOpposite)
      : Annotation(name), m_profile(profile), m_sweep(sweep), m_profileOpposite(profileOpposite) {}

 private:
  Edge m_profile;
  Face m_sweep;
  Edge m_profileOpposite;
};

class MonorailEdgeAnnotation : public SweepEdgeAnnotation {
 public:
  MonorailEdgeAnnotation(Edge profile, Edge rail, Face sweep, Edge profileOpposite,
                         Edge railOpposite, Vertex corner)
      : SweepEdgeAnnotation("monorail", profile, sweep, profileOpposite),
        m_rail(rail),
        m_railOpposite(railOpposite),
        m_corner(corner) {}
  Edge rail() const { return m_rail; }
  Edge railOpposite() const { return m_railOpposite; }
  Vertex corner() const { return m_corner; }

 private:
  Edge m_rail, m_railOpposite;
  Vertex m_corner;
};

class BirailEdgeAnnotation : public SweepEdgeAnnotation {
 public:
  BirailEdgeAnnotation(Edge profile, Edge rail1, Edge rail2, Face sweep, Edge profileOpposite)
      : SweepEdgeAnnotation("birail", profile, sweep, profileOpposite),
        m_rail1(rail1),
        m_rail2(rail2) {}
  Edge rail1() const { return m_rail1; }
  Edge rail2() const { return m_rail2; }

 private:
  Edge m_rail1, m_rail2;
};

}  // namespace krModeling::CNetTopo
