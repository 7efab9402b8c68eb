#pragma once

#include <unordered_map>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krRTB/Signal.h"

namespace krModelDefn {

class label;
class layered_shader;
class surface_material;

// Layered shaders in a fixed order, found by the materials that they have at the moment: whoever
// holds one may change its list.
class shader_table {
 public:
  using Materials = kr::vector<kr::Reference<surface_material>>;

  int size() const { return m_shaders.size(); }
  layered_shader* operator[](int i) const { return m_shaders[i].get(); }

  layered_shader* add(const kr::Reference<layered_shader>& shader);  // answers it
  // The old one stays in memory, as hosts may still use it.
  void replace(int position, const kr::Reference<layered_shader>& shader);

  // The first one with the very same materials in the same order; null for none.
  layered_shader* find(const layered_shader& equal) const;
  layered_shader* find(const Materials& materials) const;
  // The positions of all that have a material of this name, and maybe of some that had one before.
  kr::vector<int> findUsersOf(const label* material) const;

 private:
  void follow(layered_shader& shader);
  template <class Change>
  void shaderModified(Change& change);
  void indexNewOnes() const;
  void addToIndex(int position) const;
  template <class Wanted>
  layered_shader* find(unsigned hash, const Wanted& wanted) const;

  kr::vector<kr::Reference<layered_shader>> m_shaders;
  kr::vector<kr::Reference<layered_shader>> m_replaced;
  // Positions of the first shaders by the hash of their materials, and by the name of each. Lookups
  // add the rest, and pass over shaders that no longer fit.
  mutable int m_numIndexed = 0;
  mutable std::unordered_multimap<unsigned, int> m_byMaterials;
  mutable std::unordered_multimap<const label*, int> m_byName;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
