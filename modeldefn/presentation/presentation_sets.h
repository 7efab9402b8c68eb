#pragma once

#include "kr/unordered_map.h"
#include "modelbase/entity/dump_file.h"
#include "modeldefn/presentation/styled_item.h"

// The four lists of a presentation. Each holds its members in order, one perhaps twice and none
// null, announces those that come and go, and passes on their changes of appearance.

namespace krModelDefn {

class model_presentation;

template <class Member, forwarding kForwarding>
class presentation_set : public entity {
 public:
  int getIndex(const Member* member) const { return m_members.find(member); }  // -1 for none

 protected:
  presentation_set() = default;

  int size() const { return m_members.size(); }
  Member* at(int i) const { return m_members[i].get(); }

  void add(const kr::Reference<Member>& member) {
    m_members.append(*this, member);
    sendMembership(member.get(), true);
  }
  // Listeners still find the member in the set. So they hear once more when it is gone, or one that
  // builds the scene graph at each change would go on showing it.
  void remove(int i) {
    const kr::Reference<Member> removed = at(i);
    m_members[i].hold(removed);
    sendMembership(removed.get(), false);
    m_members.erase(i);
    sendChange(value_changed);
  }

  bool dumpSet(dump_file& file, int level, const char* name, const char* counted) const {
    if (!entity::dump(file, level, name)) return false;
    file.dumpPart(getName(), level + 1, "name");
    file.printf("%s  num %s = %d\n", file.spaces(level + 1), counted, size());
    for (const auto& member : m_members) file.dumpPart(member.get(), level + 1);
    return true;
  }

 private:
  part_list<Member, kForwarding> m_members;
};

template <class Member, forwarding kForwarding>
class named_presentation_set : public presentation_set<Member, kForwarding> {
 public:
  const label* getName() const override { return m_name.get(); }
  void setName(const kr::Reference<label>& name) {
    m_name.set(*this, name);
    this->sendChange(name_changed);
  }

 private:
  appearance_part<label> m_name;
};

// This set and the next also pass on what joins their members, since the scene graph shows that.
class category_set
    : public named_presentation_set<presentation_category_assignment, forwarding::both> {
 public:
  using Category = presentation_category_assignment;

  int getNumCategories() const { return size(); }
  Category* getCategory(int i) const { return at(i); }
  bool isCategoryPresent(const Category* category) const { return getIndex(category) >= 0; }
  void addCategory(const kr::Reference<Category>& category) { add(category); }
  void removeCategory(int i) { remove(i); }

  bool dump(dump_file& file, int level, const char* name) const override {
    return dumpSet(file, level, name, "categories");
  }
};

class layer_set : public named_presentation_set<presentation_layer_assignment, forwarding::both> {
 public:
  using Layer = presentation_layer_assignment;

  int getNumLayers() const { return size(); }
  Layer* getLayer(int i) const { return at(i); }
  bool isLayerPresent(const Layer* layer) const { return getIndex(layer) >= 0; }
  void addLayer(const kr::Reference<Layer>& layer) { add(layer); }
  void removeLayer(int i) { remove(i); }

  bool dump(dump_file& file, int level, const char* name) const override {
    return dumpSet(file, level, name, "layers");
  }
};

class style_set : public named_presentation_set<styled_item, forwarding::appearance> {
 public:
  int getNumStyledItems() const { return size(); }
  styled_item* getItem(int i) const { return at(i); }
  bool isItemPresent(const styled_item* item) const { return getIndex(item) >= 0; }
  // An entity's first item counts, and a second one changes nothing: give the first another style.
  void addItem(const kr::Reference<styled_item>& item) { add(item); }
  void removeItem(int i) { remove(i); }

  const model_presentation* getPresentation() const { return m_owner; }  // the last that took it

  bool dump(dump_file& file, int level, const char* name) const override {
    return dumpSet(file, level, name, "styled items");
  }

 private:
  friend model_presentation;

  const model_presentation* m_owner = nullptr;
};

class textured_set : public presentation_set<textured_item, forwarding::appearance> {
 public:
  int getNumTexturedItems() const { return size(); }
  textured_item* getItem(int i) const { return at(i); }
  bool isItemPresent(const textured_item* item) const { return getIndex(item) >= 0; }
  void addItem(const kr::Reference<textured_item>& item) { add(item); }
  void removeItem(int i) { remove(i); }

  bool dump(dump_file& file, int level, const char* name) const override {
    return dumpSet(file, level, name, "textured items");
  }
};

// Finds in constant time what a style set, which may be null, said of an entity when the index was
// made. Overrides don't count.
class style_index {
 public:
  explicit style_index(const style_set* styles);

  bool isStyled(const entity* asked) const { return m_first.contains(asked); }
  // The styles of the entity's first styled item that has any; null for none.
  const presentation_style_assignment* firstStyle(const entity* asked) const;

 private:
  kr::unordered_map<const entity*, const presentation_style_assignment*> m_first;
};

}  // namespace krModelDefn
