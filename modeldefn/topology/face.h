#pragma once

#include "modeldefn/surfaces/surface.h"
#include "modeldefn/topology/loop.h"

namespace krModelDefn {

// A loop as the bound of a face. Passed in its orientation, it has the face to its left when seen
// against the face's normal.
class face_bound : public topological_representation_item {
 public:
  face_bound(const kr::Reference<loop>& bound, bool orientation)
      : m_loop(*this, bound), m_orientation(orientation) {}

  loop* getBoundary() const { return m_loop.get(); }
  bool getOrientation() const { return m_orientation; }
  void setOrientation(bool orientation);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  part<loop, forwarding::values> m_loop;
  bool m_orientation;
};

class face_outer_bound : public face_bound {
 public:
  using face_bound::face_bound;
};

class face : public topological_representation_item {
 public:
  explicit face(const reference_list<face_bound>& bounds);  // warns of an empty list

  virtual surface* getFaceGeometry() const { return nullptr; }
  const reference_list<face_bound>& getBoundaries() const {
    return updateFaceBoundaries(), m_bounds.items();
  }
  int getNumBoundaries() const { return getBoundaries().size(); }
  face_bound* getBoundary(int i) const { return getBoundaries()[i].get(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  face() = default;

  virtual void updateFaceBoundaries() const {}  // before every read
  void replaceBoundaries(const reference_list<face_bound>& bounds);

 private:
  member_list<face_bound> m_bounds;
};

// A face on a surface; with the same sense its normal is the surface's.
class face_surface : public with_geometry<face> {
 public:
  face_surface(const kr::Reference<surface>& geometry, bool sameSense,
               const reference_list<face_bound>& bounds)
      : with_geometry(bounds), m_surface(*this, geometry), m_sameSense(sameSense) {}

  surface* getFaceGeometry() const override { return m_surface.get(); }
  void replaceFaceGeometry(const kr::Reference<surface>& geometry) {
    m_surface.replace(*this, geometry);
  }
  bool getSameSense() const { return m_sameSense; }
  void setSameSense(bool sameSense);

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  part<surface, forwarding::values> m_surface;
  bool m_sameSense;
};

// A face, turned over if the flag is false. Its bounds are derived when they are first read, which
// is told as a change.
class oriented_face : public face {
 public:
  oriented_face(const kr::Reference<face>& element, bool orientation)
      : m_element(*this, element, &oriented_face::isModified), m_derived(orientation) {}

  face* getFaceElement() const { return m_element.get(); }
  surface* getFaceGeometry() const override { return m_element->getFaceGeometry(); }
  bool getOrientation() const;  // against the surface, not against the element
  bool getElementOrientation() const { return m_derived.getOrientation(); }  // the flag itself
  void setOrientation(bool orientation);

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void updateFaceBoundaries() const override;
  void isModified(value_modification& change);

  part<face, forwarding::none> m_element;
  DerivedList m_derived;
};

// Whether the normal of a face is that of its surface; true for a face without one.
bool has_surface_sense(const face& asked);

}  // namespace krModelDefn
