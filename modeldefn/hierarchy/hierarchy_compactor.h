#pragma once

namespace krModelDefn {

class entity;
class hierarchical_item;
class style_set;

// Takes the groups out of a tree that add nothing to it: empty ones, and those around a single item
// that have no name, transform or style, or can hand the first two to a group below. Every leaf
// stays at its place, and looks as before: groups with a layer, texture or group assignment stay
// too, if the styles belong to a presentation that tells of them. Root and styles are borrowed and
// may be null.
class hierarchy_compactor {
 public:
  hierarchy_compactor() = default;
  hierarchy_compactor(hierarchical_item* root, style_set* styles) { reset(root, styles); }

  void reset(hierarchical_item* root, style_set* styles) {
    m_root = root, m_styles = styles, m_removedCount = 0;
  }
  int doIt();  // the number of groups taken out since reset

 private:
  hierarchical_item* m_root = nullptr;
  style_set* m_styles = nullptr;
  int m_removedCount = 0;
};

// False for null. It searches the whole set; style_index serves for many questions.
bool isEntityStyled(const entity* asked, const style_set* styles);

}  // namespace krModelDefn
