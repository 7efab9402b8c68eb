#pragma once

#include "modeldefn/topology/face.h"

namespace krModelDefn {

// Faces that belong together. It passes on their changes of value and of appearance.
class connected_face_set : public topological_representation_item {
 public:
  explicit connected_face_set(const reference_list<face>& faces) { m_faces.assign(*this, faces); }

  const reference_list<face>& getFaces() const { return updateConnectedFaceSet(), m_faces.items(); }
  int getNumFaces() const { return getFaces().size(); }
  face* getFace(int i) const { return getFaces()[i].get(); }

  void replaceFaces(const reference_list<face>& faces);
  void replaceFace(int i, const kr::Reference<face>& replacement);
  void appendFace(const kr::Reference<face>& added);
  void eraseFace(int i);

  bool isFaceted() const;  // all faces are polygons, on planes or without a surface

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;
  void traverse_container(traversal_base& traversal) override;  // the faces, if `brep` is enabled

 protected:
  connected_face_set() = default;

  virtual void updateConnectedFaceSet() const {}  // before every read

 private:
  member_list<face, forwarding::both> m_faces;
};

class open_shell : public connected_face_set {
 public:
  using connected_face_set::connected_face_set;

 protected:
  open_shell() = default;
};

class closed_shell : public connected_face_set {
 public:
  using connected_face_set::connected_face_set;

 protected:
  closed_shell() = default;
};

// A shell, turned inside out if the orientation is false. Its faces are derived when they are first
// read, which is told as a change.
template <class Shell>
class oriented_shell : public Shell {
 public:
  bool getOrientation() const { return m_derived.getOrientation(); }

 protected:
  oriented_shell(const kr::Reference<Shell>& element, bool orientation);

  Shell* element() const { return m_element.get(); }
  void orient(bool orientation);
  bool dumpWithElement(dump_file& file, int level, const char* name, const char* role) const;

 private:
  void updateConnectedFaceSet() const override;
  void valueModified(value_modification& change);

  part<Shell, forwarding::appearance> m_element;
  DerivedList m_derived;
};

extern template class oriented_shell<open_shell>;
extern template class oriented_shell<closed_shell>;

class oriented_open_shell : public oriented_shell<open_shell> {
 public:
  oriented_open_shell(const kr::Reference<open_shell>& element, bool orientation)
      : oriented_shell(element, orientation) {}

  open_shell* getOpenShellElement() const { return element(); }
  void setOrientation(bool orientation) { orient(orientation); }

  bool dump(dump_file& file, int level, const char* name) const override;
};

class oriented_closed_shell : public oriented_shell<closed_shell> {
 public:
  oriented_closed_shell(const kr::Reference<closed_shell>& element, bool orientation)
      : oriented_shell(element, orientation) {}

  closed_shell* getClosedShellElement() const { return element(); }
  void setOrientation(bool orientation) {
    if (orientation != getOrientation()) orient(orientation);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
};

class vertex_shell : public topological_representation_item {
 public:
  explicit vertex_shell(const kr::Reference<vertex_loop>& extent) : m_extent(*this, extent) {}

  vertex_loop* getVertexLoop() const { return m_extent.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  part<vertex_loop, forwarding::values> m_extent;
};

// Loops without faces.
class wire_shell : public topological_representation_item {
 public:
  explicit wire_shell(const reference_list<loop>& extent) { m_loops.assign(*this, extent); }

  int getNumLoops() const { return m_loops.items().size(); }
  loop* getLoop(int i) const { return m_loops.items()[i].get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  member_list<loop> m_loops;
};

// Told by how often the edges of all bounds are used: 1 if the faces enclose a region, 0 if they
// leave it open or are polygons, -1 if they make no sense as one.
int is_closed_region(const reference_list<face>& faces);

}  // namespace krModelDefn
