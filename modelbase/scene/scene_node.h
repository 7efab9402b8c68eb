#pragma once

#include <cstdint>

#include "kr/ReferenceCount.h"
#include "krString/CString.h"
#include "modelbase/entity/bounding_box.h"

namespace krModelDefn {

class curve_style;
class dump_file;
class entity_lod;
class label;
class layered_shader;
class persistent_entity;
class point_style;
class scene_graph;
class scene_graph_traversal;
class scene_node_allocator;
class scene_node_initializer;
class surface_side_style;
class tpf_read_interface;
class tpf_write_interface;

// What every node of a scene graph has: the entity that it shows, a box, a layer and its looks.
//
// A node belongs to the allocator that made it. Parents hold plain pointers, and a node may have
// several parents. Nodes have no locks: one thread at a time works on a graph.
class scene_node {
 public:
  scene_node(const scene_node&);
  scene_node& operator=(const scene_node&);
  virtual ~scene_node();

  virtual bool dump(dump_file& file, int level) const;
  virtual void traverse(scene_graph_traversal& traversal) = 0;
  // Brings the links to the levels of detail and the boxes up to date, here and below.
  virtual void initialize();
  // True for the node itself and its children. References pass the question on to their item.
  virtual bool refersTo(const scene_node* node) = 0;
  // Writes the node and those below it, each once in a file.
  virtual void writeTPF(const scene_graph* graph, tpf_write_interface& out) const;
  // False if there is exactly one way from a parent to the node: only others can be met again.
  bool mayRecur() const { return m_numLinks != 1; }
  // Whether the tree below, as written or read last, has more levels than the call stack is sure to
  // hold, as what walks it recurses, or more leaves than a walk comes to an end with. A leaf counts
  // for each path to it, and a small file may hold 2^40 paths.
  bool isTooLarge() const { return m_height > kMostLevels || m_numLeaves > kMostLeaves; }

  // Only a damaged file leaves a node without an entity.
  persistent_entity* getEntity() { return m_entity.get(); }
  const persistent_entity* getEntity() const { return m_entity.get(); }
  entity_lod* getEntityLOD() { return m_lod.get(); }
  const entity_lod* getEntityLOD() const { return m_lod.get(); }
  void setLODPtr();  // to the entity's present record

  const label* getName() const { return m_name.get(); }
  void getTypeName(krString::CString& name) const;
  krString::CString getTypeName() const;

  // In the space of the node's parent. It takes in what is hidden or disabled, too, but no mirror
  // images of symmetric layers, and is unbounded when there is nothing.
  bounding_box& getBoundingBox() { return m_box; }
  const bounding_box& getBoundingBox() const { return m_box; }

  // An index into the graph's layers, negative for none. An override of 0 or more wins.
  int getLayerIndex() const { return m_layerOverride >= 0 ? m_layerOverride : m_layer; }
  void setLayerIndex(int index) { edit(m_layer, index); }
  void setLayerOverrideIndex(int index) { m_layerOverride = index; }

  bool getVisible() const { return m_visible; }
  void setVisible(bool visible) { edit(m_visible, visible); }

  const point_style* getPointStyle() const { return m_pointStyle.get(); }
  const curve_style* getCurveStyle() const { return m_curveStyle.get(); }
  const surface_side_style* getSurfaceStyle(bool front) const { return side(front).style.get(); }
  // The node's own shader, else that of the side's style.
  const layered_shader* getLayeredShader(bool front) const;
  void setPointStyle(const point_style* style);
  void setCurveStyle(const curve_style* style);
  void setSurfaceStyle(bool front, const surface_side_style* style);
  void setLayeredShader(bool front, const layered_shader* shader);

 protected:
  scene_node();

  virtual void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const;
  virtual bool readDataFromTPF(tpf_read_interface& in);
  // The node's own share of initialize(). Children are reached through `run`.
  virtual void update(scene_node_initializer& run) = 0;

  void setBoundingBox();  // from the levels of detail, else from the spline fit
  void clearLODPtr();
  void setName(const label* name);
  // Nodes send no changes, but their model has to know that it was edited.
  template <class Value>
  void edit(Value& value, const Value& to) const {
    if (value == to) return;
    value = to;
    noteEdit();
  }
  void noteEdit() const;

  // Reads a reference to a child. Null also for one that would close a ring.
  scene_node* readChild(tpf_read_interface& in);
  // The body of each kind's readTPF: has the packet's graph make the node, and reads it.
  template <class Kind>
  static void readNode(tpf_read_interface& in, Kind* (scene_node_allocator::*make)()) {
    if (scene_node_allocator* allocator = readAllocator(in)) (allocator->*make)()->readPacket(in);
  }
  void writeChild(const scene_graph* graph, tpf_write_interface& out,
                  const scene_node* child) const;

 private:
  friend scene_node_allocator;
  friend scene_node_initializer;

  struct Side {
    kr::Reference<const surface_side_style> style;
    kr::Reference<const layered_shader> shader;
  };

  template <class Kind>
  friend class scene_node_link;

  static constexpr short kMostLevels = 1000;  // both far beyond any real assembly
  static constexpr int kMostLeaves = 1'000'000'000;

  void standOver(const scene_node& child) const;
  Side& side(bool front) { return front ? m_front : m_back; }
  const Side& side(bool front) const { return front ? m_front : m_back; }
  void setEntity(persistent_entity* record);
  static scene_node_allocator* readAllocator(tpf_read_interface& in);
  void readPacket(tpf_read_interface& in);
  void writeStyles(tpf_write_interface& out) const;
  void readStyles(tpf_read_interface& in);

  // What every walk reads comes first, into one cache line.
  int m_layer = -1;
  int m_layerOverride = -1;
  bool m_visible = true;
  std::uint8_t m_numLinks = 0;  // that were ever made to this node; 2 for more
  mutable short m_height = 0;   // levels below, as written or read last
  mutable int m_numLeaves = 0;
  int m_reserved = -1;  // only carried from file to file
  kr::Reference<persistent_entity> m_entity;
  kr::Reference<entity_lod> m_lod;
  kr::Reference<const label> m_name;
  kr::Reference<const point_style> m_pointStyle;
  kr::Reference<const curve_style> m_curveStyle;
  Side m_front, m_back;
  bounding_box m_box;
};

// A parent's pointer to a child, which counts those that are made. A child with a single one can't
// be met twice by a walk that meets its parent once.
template <class Kind = scene_node>
class scene_node_link {
 public:
  scene_node_link(Kind* child = nullptr) : m_child(child) {
    if (child && child->m_numLinks < 2) ++child->m_numLinks;
  }
  scene_node_link(const scene_node_link& other) : scene_node_link(other.m_child) {}
  scene_node_link(scene_node_link&&) noexcept = default;
  scene_node_link& operator=(const scene_node_link& other) {
    return *this = scene_node_link(other);
  }
  scene_node_link& operator=(scene_node_link&&) noexcept = default;

  operator Kind*() const { return m_child; }
  Kind* operator->() const { return m_child; }

 private:
  Kind* m_child;
};

// Base of the kinds that show something themselves.
class scene_leaf : public scene_node {
 public:
  bool refersTo(const scene_node* node) override { return node == this; }

 protected:
  scene_leaf() = default;
  ~scene_leaf() override = default;

  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;
};

}  // namespace krModelDefn

template <class Kind>
inline constexpr bool kr::relocatable<krModelDefn::scene_node_link<Kind>> = true;
