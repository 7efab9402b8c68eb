#pragma once

#include "modelbase/light/light.h"
#include "modelbase/product/transformation_operator.h"

namespace krModelDefn {

// Another light, placed anew. It doesn't keep its parent alive, and has none after that one's end.
// A change of parent or transformation is passed on once after each evalPosition.
// In reading, a link that would close a ring or make a chain of over 100 is dropped.
class light_replica : public light {
 public:
  light_replica(const light* parent, const kr::Reference<transformation_operator>& transformation);

  int dim() const override { return m_parent ? m_parent->dim() : 3; }

  const light* getParentLight() const { return m_parent; }
  transformation_operator* getTransformation() const { return m_transformation.get(); }
  void replaceLight(const light* parent);  // nothing happens if that would close a ring
  void replaceTransformation(const kr::Reference<transformation_operator>& transformation);

  // For a parent that is no point light, the last position that there was. That a parent has moved
  // since the last call goes unnoticed.
  void evalPosition(krLinear::Point& position) const;

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

  void traverse_internal(traversal_base& traversal) override;
  void traverse_container(traversal_base& traversal) override;
  bool traverse_xform(traversal_base& traversal, bool entering) override;

 private:
  void setParent(const light* parent);
  void isModified(value_modification& change);
  void parentDestroyed(entity*) { m_parent = nullptr; }

  const light* m_parent = nullptr;
  part<transformation_operator, forwarding::none> m_transformation;
  mutable krLinear::Point m_position{0, 0, 0};
  mutable bool m_isEvaluated = false;
};

// Whether `parent` may become the replica's parent without closing a ring.
bool acyclic_light_replica(const light_replica* replica, const light* parent);

}  // namespace krModelDefn
