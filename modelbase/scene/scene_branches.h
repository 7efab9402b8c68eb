#pragma once

#include "kr/vector.h"
#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/scene/scene_node.h"

// The scene nodes that hold other nodes. All are made by a scene_node_allocator, which owns the
// children too.
namespace krModelDefn {

class product_definition;
class tolerance_table;

class scene_node_group : public scene_node {
 public:
  int getNumItems() const { return m_items.size(); }
  scene_node* getItem(int i) const { return m_items[i]; }
  virtual int addItem(scene_node* item);  // its index; -1 for null

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  bool refersTo(const scene_node* node) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;

  bool dumpGroupHeader(dump_file& file, int level) const { return scene_node::dump(file, level); }
  void dumpGroupContent(dump_file& file, int level) const;
  // The group's own values, with null for the items that the file fails to name.
  kr::vector<scene_node*> readItems(tpf_read_interface& in);

 private:
  kr::vector<scene_node_link<>> m_items;
};

// A group whose items can be turned on and off: design variants, or levels chosen by distance. A
// part that is placed four times has four switches of one name, each with a choice of its own. In a
// model that was opened for editing choose in the hierarchical_switch: sceneGraph.required() takes
// the choices from there.
class scene_node_switch : public scene_node_group {
 public:
  int addItem(scene_node* item) override;  // enabled, with the value 1

  bool isEnabled(int i) const { return m_choices[i].enabled; }
  int numEnabled() const;
  void setEnabled(int i, bool enabled);
  void enableAll() { setAllEnabled(true); }
  void disableAll() { setAllEnabled(false); }

  double getValue(int i) const { return m_choices[i].value; }
  void setValue(int i, double value);
  // Enables only the first item with the smallest value above `value`, if there is one. True when
  // that is another choice than the last call made.
  bool useChoiceForValue(double value);

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 private:
  struct Choice {
    bool enabled = true;
    double value = 1;
  };

  void setAllEnabled(bool enabled);

  kr::vector<Choice> m_choices;  // one for each item
  int m_currentChoice = -1;
};

// One use of a node that may have others.
class scene_node_reference : public scene_node {
 public:
  scene_node* getItem() { return m_item; }  // may be null
  const scene_node* getItem() const { return m_item; }

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  bool refersTo(const scene_node* node) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;

  bool dumpReferenceHeader(dump_file& file, int level) const {
    return scene_node::dump(file, level);
  }
  void dumpReferenceContent(dump_file& file, int level) const;

 private:
  friend scene_node_allocator;

  void setReference(scene_node* item) { m_item = item; }

  scene_node_link<> m_item;
};

// Places its item.
class scene_node_transform : public scene_node_reference {
 public:
  scene_node_transform();

  const transformation_matrix& getTransform() const { return m_transform; }
  void setTransform(const transformation_matrix& transform);

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;

 private:
  void traverseNode(scene_graph_traversal& traversal);
  void traverseWithMirrorImage(scene_graph_traversal& traversal);

  transformation_matrix m_transform;
};

// The top of a product's shape. All below it is measured in the part's unit of length, and is
// scaled to the unit of the part that encloses it.
class scene_node_part : public scene_node_reference {
 public:
  scene_node_part();
  scene_node_part(const scene_node_part&);
  scene_node_part& operator=(const scene_node_part&);
  ~scene_node_part() override;

  double getUnitMagnitude() const { return m_unitMagnitude; }  // 0 or less: not known
  const tolerance_table* getToleranceTable() const { return m_tolerances.get(); }
  const product_definition* getProductDefinition() const { return m_product.get(); }

  // The factor from one unit to the one around it; 1 when either is not known.
  static double unitScale(double magnitude, double enclosingMagnitude) {
    return magnitude > 0 && enclosingMagnitude > 0 ? magnitude / enclosingMagnitude : 1;
  }

  bool dump(dump_file& file, int level) const override;
  void traverse(scene_graph_traversal& traversal) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  void writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  void update(scene_node_initializer& run) override;

 private:
  friend scene_node_allocator;

  kr::Reference<const tolerance_table> m_tolerances;
  kr::Reference<const product_definition> m_product;
  double m_unitMagnitude = 1;
};

}  // namespace krModelDefn
