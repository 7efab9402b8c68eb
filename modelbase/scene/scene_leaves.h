#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "modelbase/scene/scene_node.h"

// The scene nodes that show something. All are made by a scene_node_allocator.
namespace krModelDefn {

class external_shape;
class light;

class scene_light : public scene_leaf {
 public:
  scene_light();
  scene_light(const scene_light&);
  scene_light& operator=(const scene_light&);
  ~scene_light() override;

  kr::Reference<light> get() const;
  void set(const kr::Reference<light>& source);  // a named light names the node too

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 private:
  kr::Reference<light> m_light;
};

class scene_point : public scene_leaf {
 public:
  bool isPointSet() const { return m_isSet; }
  const krLinear::Point& getPoint() const { return m_point; }
  void setPoint(const krLinear::Point& point);

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 private:
  bool m_isSet = false;
  krLinear::Point m_point;
};

// Curves, meshes and surfaces find their geometry through their entity's fit and levels of detail.
class scene_curve : public scene_leaf {
 public:
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
};

class scene_mesh : public scene_leaf {
 public:
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
};

class scene_surface : public scene_leaf {
 public:
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
};

// Stands for an entity that shows nothing.
class scene_null : public scene_leaf {
 public:
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
};

// Faces that belong together. Face i is mesh i of each level of detail.
class scene_shell : public scene_leaf {
 public:
  scene_shell();
  scene_shell(const scene_shell&);
  scene_shell& operator=(const scene_shell&);
  ~scene_shell() override;

  bool getOuter() const { return m_isOuter; }  // false: a void in a solid
  void setOuter(bool outer) { m_isOuter = outer; }

  int numFaces();               // asks the entity's fit or meshes as long as the number is 0
  void setNumFaces(int count);  // drops all face styles

  // The face's own style, or what a rule has put in its place; null for none.
  const surface_side_style* getFaceStyle(int face, bool front) const;
  const surface_side_style* getOwnFaceStyle(int face, bool front) const;
  void setFaceStyle(int face, bool front, const surface_side_style* style);
  void overrideFaceStyle(int face, bool front, const surface_side_style* style);
  void dropFaceOverrides();
  int numFaceStyles(bool front) const { return (front ? m_frontStyles : m_backStyles).size(); }

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;
  void updateNumFaces();

 private:
  using FaceStyles = kr::vector<kr::Reference<const surface_side_style>>;

  bool m_isOuter = true;
  int m_numFaces = 0;
  FaceStyles m_frontStyles, m_backStyles;  // empty until a face gets a style
  FaceStyles m_faceOverrides;              // the same; front and back of each face
};

// A solid: its outer shell first, then its voids.
class scene_brep : public scene_leaf {
 public:
  int numShells() const { return m_shells.size(); }
  scene_shell* getShell(int i) const { return m_shells[i]; }
  void addShell(scene_shell* shell);

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  bool refersTo(const scene_node* node) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;

 private:
  kr::vector<scene_node_link<scene_shell>> m_shells;
};

// Another model, shown as a whole. Nothing is shown while that model isn't loaded.
class scene_external_model : public scene_leaf {
 public:
  scene_external_model();
  scene_external_model(const scene_external_model&);
  scene_external_model& operator=(const scene_external_model&);
  ~scene_external_model() override;

  // Only a damaged file leaves the node without a shape.
  external_shape* getExternalShape() { return m_shape.get(); }
  const external_shape* getExternalShape() const { return m_shape.get(); }

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;

 private:
  friend scene_node_allocator;

  const scene_graph* getExternalGraph();

  kr::Reference<external_shape> m_shape;
};

}  // namespace krModelDefn
