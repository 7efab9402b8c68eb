#pragma once

#include "krNQ/NQShared.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/light/light.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/style/surface_side_style.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/hierarchy/hierarchical_item.h"
#include "modeldefn/items/point.h"
#include "modeldefn/sets/geometric_mesh.h"
#include "modeldefn/surfaces/surface.h"

// The leaves of the assembly tree. Each holds one thing, which must not be null, and passes its
// value changes on.
//
// Meshes have single precision, so a shape with national coordinates in itself, 5,000 km from its
// origin, gets one in steps of half a metre. Let it begin near its origin, and place it by a
// matrix.

namespace krGeom {
class CompactMesh;
}

namespace krModelDefn {

class closed_shell;
class curve_bounded_surface;
class face;
class open_shell;

class hierarchical_geometry : public hierarchical_item {
 protected:
  hierarchical_geometry() = default;
};

// What the leaves that hold an entity share.
template <class Base, class Content>
class hierarchical_leaf : public Base {
 public:
  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override {
    if (!Base::dump(file, level, name)) return false;
    dumpValues(file, level + 1);
    file.dumpPart(content(), level + 1);
    return true;
  }
  void traverse_internal(traversal_base& traversal) override { traversal.traverse(content()); }

 protected:
  explicit hierarchical_leaf(const kr::Reference<Content>& held) : m_content(*this, held) {}

  Content* content() const { return m_content.get(); }
  virtual void dumpValues(dump_file&, int /*level*/) const {}

 private:
  const part<Content, forwarding::values> m_content;
};

class hierarchical_point : public hierarchical_leaf<hierarchical_geometry, cartesian_point> {
 public:
  explicit hierarchical_point(const kr::Reference<cartesian_point>& held)
      : hierarchical_leaf(held) {}

  cartesian_point* getPoint() const { return content(); }
  int dim() const override { return content()->dim(); }
};

class hierarchical_curve : public hierarchical_leaf<hierarchical_geometry, bounded_curve> {
 public:
  explicit hierarchical_curve(const kr::Reference<bounded_curve>& held) : hierarchical_leaf(held) {}

  bounded_curve* getCurve() const { return content(); }
  int dim() const override { return content()->dim(); }
};

class hierarchical_surface : public hierarchical_leaf<hierarchical_geometry, bounded_surface> {
 public:
  hierarchical_surface(const kr::Reference<bounded_surface>& held, bool orientation)
      : hierarchical_leaf(held), m_orientation(orientation) {}

  bounded_surface* getSurface() const { return content(); }
  bool getOrientation() const { return m_orientation; }  // false turns the surface over
  void setOrientation(bool orientation);

 private:
  void dumpValues(dump_file& file, int level) const override;

  bool m_orientation;
};

// Faces that are still to be fitted. The getters of the kinds that it doesn't hold give null.
class hierarchical_brep : public hierarchical_leaf<hierarchical_geometry, representation_item> {
 public:
  explicit hierarchical_brep(const kr::Reference<curve_bounded_surface>& held);
  explicit hierarchical_brep(const kr::Reference<face>& held);
  explicit hierarchical_brep(const kr::Reference<open_shell>& held);
  hierarchical_brep(const kr::Reference<closed_shell>& held, bool outer);

  representation_item* getContent() const { return content(); }
  curve_bounded_surface* getCurveBoundedSurface() const;
  face* getFace() const;
  open_shell* getOpenShell() const;
  closed_shell* getClosedShell() const;
  bool getClosedOuter() const { return m_closedOuter; }

 private:
  void dumpValues(dump_file& file, int level) const override;

  bool m_closedOuter = false;
};

class hierarchical_geometric_mesh
    : public hierarchical_leaf<hierarchical_geometry, geometric_mesh> {
 public:
  explicit hierarchical_geometric_mesh(const kr::Reference<geometric_mesh>& held)
      : hierarchical_leaf(held) {}

  geometric_mesh* getMesh() const { return content(); }
  void flipNormal();  // of all levels of detail, which it loads

  bool traverse_xform(traversal_base& traversal, bool entering) override;
};

// A mesh with one level of detail; null for null. One without normals is shaded as if it were round
// all over: examples/show/MeshFile.cpp gives a mesh normals that keep its edges sharp.
kr::Reference<hierarchical_geometric_mesh> createHierarchicalGeomMesh(krGeom::CompactMesh* mesh);

class hierarchical_light : public hierarchical_leaf<hierarchical_item, light> {
 public:
  explicit hierarchical_light(const kr::Reference<light>& held) : hierarchical_leaf(held) {}

  light* getLight() const { return content(); }
  int dim() const override { return content()->dim(); }
};

class hierarchical_external_model : public hierarchical_leaf<hierarchical_item, external_shape> {
 public:
  explicit hierarchical_external_model(const kr::Reference<external_shape>& held)
      : hierarchical_leaf(held) {}

  external_shape* getExternalModel() const { return content(); }

  void traverse_internal(traversal_base&) override {}
  void traverse_assembly(traversal_base& traversal) override { traversal.traverse(content()); }
};

// A finished shell of the kernel, which it shares with whoever holds the handle.
class hierarchical_shell : public hierarchical_geometry {
 public:
  using ShellHandle = krNQ::NQSharedHandle<nq_shell>;
  using FaceStyles = kr::vector<kr::Reference<surface_side_style>>;

  hierarchical_shell(const ShellHandle& shell, bool orientation)
      : m_shell(shell), m_orientation(orientation) {}

  const ShellHandle& getShell() const { return m_shell; }
  void replaceShell(const ShellHandle& shell);
  bool getOrientation() const { return m_orientation; }
  void setOrientation(bool orientation);

  // Styles of faces count only if there is an entry, which may be null, for each face.
  const FaceStyles& getFaceStyles() const { return m_faceStyles; }
  void setFaceStyles(const FaceStyles& styles);
  void setFaceStyles(const kr::vector<const surface_side_style*>& styles);

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  hierarchical_shell() = default;

 private:
  ShellHandle m_shell;
  FaceStyles m_faceStyles;
  bool m_orientation = true;
};

}  // namespace krModelDefn
