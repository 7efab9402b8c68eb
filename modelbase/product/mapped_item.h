#pragma once

#include "kr/unordered_map.h"
#include "modelbase/model/hash_by_place.h"
#include "modelbase/product/representation.h"
#include "modelbase/product/scaled_placement.h"

namespace krModelDefn {

class mapped_item;

// A representation to be instanced, and the item that gives its own frame, measured in its own
// unit.
class representation_map : public entity {
 public:
  representation_map(const kr::Reference<representation_item>& origin,
                     const kr::Reference<representation>& mapped)
      : m_origin(*this, origin), m_mapped(mapped) {}

  representation_item* getMappingOrigin() const { return m_origin.get(); }
  representation* getMappedRepresentation() const { return m_mapped.get(); }
  bool isUsedByMappedItem(const mapped_item* item) const { return m_users.contains(item); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  friend mapped_item;

  void associateMappedItem(const mapped_item* item) { m_users.insert(item); }
  void mappedItemDestroyed(const mapped_item* item) { m_users.eraseMatching(item); }

  const part<representation_item, forwarding::values> m_origin;
  const kr::Reference<representation> m_mapped;
  kr::unordered_set<const mapped_item*, hash_by_place> m_users;
};

// An instance: the map's representation, with its origin carried onto the target.
class mapped_item : public representation_item {
 public:
  // The top product's shape is never instanced: an item made for it has no source.
  mapped_item(const kr::Reference<representation_map>& source,
              const kr::Reference<representation_item>& target);
  ~mapped_item() override;

  representation_map* getMappingSource() const { return m_source.get(); }
  representation_item* getMappingTarget() const { return m_target.get(); }

  void setScale(double factor) { setScale(factor, factor, factor); }
  void setScale(double x, double y, double z);
  void getScale(double& x, double& y, double& z) const { m_placement.getScale(x, y, z); }
  bool isUniformScale() const { return m_placement.isUniformScale(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;
  void traverse_assembly(traversal_base& traversal) override;
  bool traverse_xform(traversal_base& traversal, bool entering) override;

 private:
  part<representation_map> m_source;
  part<representation_item> m_target;
  scaled_placement m_placement;
};

}  // namespace krModelDefn
