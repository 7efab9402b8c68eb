#pragma once

#include "kr/vector.h"
#include "modeldefn/hierarchy/hierarchical_item.h"
#include "modeldefn/hierarchy/hierarchical_transform.h"

namespace krModelDefn {

// Members in order, which may repeat, and a transform that places them all. Indices must lie within
// the list.
class hierarchical_group : public hierarchical_item {
 public:
  hierarchical_group() = default;
  ~hierarchical_group() override;

  int dim() const override;

  int getNumItems() const { return m_items.size(); }
  hierarchical_item* getItem(int i) const { return m_items[i].get(); }
  int numInstances(const hierarchical_item* item) const;
  int findItem(const hierarchical_item* item) const;  // the first place; -1 for none

  // Nothing happens for null, nor for a group that is this one or holds it at any depth.
  virtual void appendItem(const kr::Reference<hierarchical_item>& item);
  void replaceItem(int i, kr::Reference<hierarchical_item> item);
  virtual void removeItem(int i);

  hierarchical_transform* getLocalTransform() const { return m_transform.get(); }  // may be null
  void setLocalTransform(const kr::Reference<hierarchical_transform>& transform);
  void evalLocalTransform(transformation_matrix& matrix) const;
  bool isTransformed() const;

  void handleChildValue(value_modification& cause);
  void handleChildAppearance(appearance_modification& cause) { resendMessage(cause); }
  void handleTransformMod(value_modification& cause);

  using hierarchical_item::sendMessage;
  void sendMessage(value_modification& change) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;
  void traverse_container(traversal_base& traversal) override;
  bool traverse_xform(traversal_base& traversal, bool entering) override;

 private:
  void passDown(value_modification& change) const override;
  bool mayHold(const hierarchical_item* item) const;
  void link(hierarchical_item& item);
  void unlink(hierarchical_item& item);
  void announce(const hierarchical_item* item, bool added) const;

  kr::small_vector<kr::Reference<hierarchical_item>> m_items;
  part<hierarchical_transform, forwarding::none> m_transform;
};

// A group whose places are each turned on or off and have a value: at first on, and 0. Traversals
// enter all of them. For design variants let each place be a group with a style of its own around
// the same parts, and turn on one. Who reads the model finds a scene_node_switch to choose another.
class hierarchical_switch : public hierarchical_group {
 public:
  void appendItem(const kr::Reference<hierarchical_item>& item) override;
  void removeItem(int i) override;

  bool isEnabled(int i) const { return m_choices[i].enabled; }
  void setEnabled(int i, bool enabled);
  void enableAll() { setAllEnabled(true); }
  void disableAll() { setAllEnabled(false); }
  double getValue(int i) const { return m_choices[i].value; }
  void setValue(int i, double value);

  // Enables only the first member with the smallest value above `value`, if there is one.
  void useChoiceForValue(double value);

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  struct Choice {
    bool enabled = true;
    double value = 0;
  };

  void setAllEnabled(bool enabled);

  kr::vector<Choice> m_choices;
  int m_choice = -1;  // of the last useChoiceForValue, until a setter is called
};

}  // namespace krModelDefn
