#pragma once

#include "kr/small_vector.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

class hierarchical_group;

// A node of the assembly tree. Groups hold their members; an item may be a member of several and
// knows each. A change climbs to all groups above, wrapped once for each level. A group's own value
// changes also descend to all below it. A tree belongs to one thread at a time.
class hierarchical_item : public geometric_representation_item {
 public:
  // Each group once, however often it holds the item, in the order in which they came.
  int getNumParents() const { return m_parents.size(); }
  hierarchical_group* getParent(int i) const { return m_parents[i].group; }
  int findParent(const hierarchical_group* group) const;  // -1 for none

  void handleParentValue(value_modification& cause);

  void sendMessage(value_modification& change) const override { sendMessageUp(change); }
  void sendMessage(appearance_modification& change) const override;
  void resendMessage(value_modification& cause) const override;
  void resendMessage(appearance_modification& cause) const override;

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  hierarchical_item() = default;

  void sendMessageUp(value_modification& change) const;
  virtual void passDown(value_modification&) const {}

 private:
  friend hierarchical_group;

  struct Membership {
    hierarchical_group* group;
    int count;
  };

  kr::small_vector<Membership> m_parents;
};

}  // namespace krModelDefn
