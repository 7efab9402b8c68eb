#pragma once

#include <memory>

#include "krString/IString.h"
#include "modelbase/model/record_table.h"

namespace krModelDefn {

class label;
class layered_shader;
class material_copier;
class material_home;
class model;
class surface_material;

// The materials of one model, which have unique names.
//
// Those that come from another model are shared with it. Only materials with pictures are copied,
// since each model names its own files. Such a copy stands for its original from then on.
class own_materials {
 public:
  using IString = krString::IString;
  using Materials = kr::vector<kr::Reference<surface_material>>;

  explicit own_materials(model& owner);
  ~own_materials();

  // Positions hold until a material is erased.
  int size() const { return m_materials.size(); }
  surface_material* operator[](int i) const { return m_materials[i].record.get(); }
  surface_material* find(const IString& name) const { return m_materials.find(name); }  // or null

  static IString nameOf(const surface_material& material);  // empty for none

  void add(surface_material* material);  // one that no other model has
  void erase(const IString& name);

  // With `replace`, a material of the same name takes the other's content; without, it is false.
  bool takeOver(surface_material& original, bool replace);
  int takeOverAll(const model& other, bool replace);
  // Takes in a material that is shown here but was never imported, under a free name: a second
  // "red" becomes "red_2".
  void adopt(surface_material& shown);

  bool hasCopies() const { return !m_copies.isEmpty(); }
  // With the copies in place of their originals. Null for a shader that has none of these.
  Materials withCopies(Materials materials) const;
  kr::Reference<layered_shader> withCopies(const layered_shader& shader) const;

  void modelEnds();  // the materials may go on

 private:
  void addShared(surface_material* material);
  bool takeOver(surface_material& original, material_copier& copier, bool replace);
  IString freeNameLike(const IString& name);

  model& m_owner;
  std::shared_ptr<material_home> m_home;  // of those that no other model has
  record_table<IString, surface_material> m_materials;
  // By the label of the original, which stands for it without keeping its pictures in memory.
  kr::unordered_map<kr::Reference<const label>, kr::Reference<surface_material>> m_copies;
  kr::unordered_map<IString, int> m_lastNumbers;  // after the names of adopted materials
};

}  // namespace krModelDefn
