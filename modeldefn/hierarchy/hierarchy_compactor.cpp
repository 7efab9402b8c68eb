#include "modeldefn/hierarchy/hierarchy_compactor.h"

#include "modelbase/entity/shared_string.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/presentation/presentation_sets.h"

namespace krModelDefn {

namespace {

// Works from the leaves up, and enters a shared group once.
class Compaction {
 public:
  explicit Compaction(const style_set* styles) : m_styles(styles) {}

  int run(hierarchical_group& root) {
    compactMembers(root);
    if (root.getNumParents() == 0) return m_removed + (root.getNumItems() == 0);
    const kr::Reference held = &root;
    if (prepareRemoval(root)) spliceOut(root, nullptr, 0);
    return m_removed;
  }

 private:
  void compactMembers(hierarchical_group& parent) {
    for (int i = 0; i < parent.getNumItems();) {
      const kr::Reference group = dynamic_cast<hierarchical_group*>(parent.getItem(i));
      if (group && m_entered.insert(group).second) {
        compactMembers(*group);
        // Groups that were taken out below may have stood in this one too.
        if (i >= parent.getNumItems() || parent.getItem(i) != group.get())
          i = parent.findItem(group.get());
        const bool isEmpty = group->getNumItems() == 0;
        if (prepareRemoval(*group)) spliceOut(*group, &parent, i);
        if (isEmpty) continue;
      }
      ++i;
    }
  }

  // If the group can go, hands its name and transform to its member.
  bool prepareRemoval(hierarchical_group& group) const {
    if (group.getNumItems() == 0) return true;
    if (group.getNumItems() > 1 || group.getNumParents() != 1 || m_styles.isStyled(&group) ||
        dynamic_cast<hierarchical_switch*>(&group))
      return false;
    if (!group.getName() && !group.isTransformed()) return true;

    auto* const heir = dynamic_cast<hierarchical_group*>(group.getItem(0));
    if (!heir || heir->getNumParents() != 1 || (group.getName() && heir->getName())) return false;
    if (group.getName()) heir->setName(new label(group.getName()->asIString()));
    if (group.isTransformed()) {
      transformation_matrix matrix;
      heir->evalLocalTransform(matrix);
      matrix.postMult(group.getLocalTransform()->evalMatrix());
      heir->setLocalTransform(new hierarchical_transform_matrix(matrix.getMatrix()));
    }
    return true;
  }

  // One place of the group may be known, which saves the search of a wide parent.
  void spliceOut(hierarchical_group& group, hierarchical_group* knownParent, int knownPlace) {
    const kr::Reference heir = group.getNumItems() > 0 ? group.getItem(0) : nullptr;
    if (heir) group.removeItem(0);
    const auto vacate = [&](hierarchical_group& parent, int place) {
      heir ? parent.replaceItem(place, heir) : parent.removeItem(place);
    };
    if (knownParent) vacate(*knownParent, knownPlace);
    while (group.getNumParents() > 0) {
      hierarchical_group& parent = *group.getParent(group.getNumParents() - 1);
      vacate(parent, parent.findItem(&group));
    }
    ++m_removed;
  }

  const style_index m_styles;
  kr::unordered_set<kr::Reference<hierarchical_group>> m_entered;
  int m_removed = 0;
};

}  // namespace

int hierarchy_compactor::doIt() {
  if (auto* const root = dynamic_cast<hierarchical_group*>(m_root))
    m_removedCount += Compaction(m_styles).run(*root);
  return m_removedCount;
}

bool isEntityStyled(const entity* asked, const style_set* styles) {
  for (int i = 0; asked && styles && i < styles->getNumStyledItems(); ++i)
    if (styles->getItem(i)->getItem() == asked) return true;
  return false;
}

}  // namespace krModelDefn
