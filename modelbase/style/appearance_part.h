#pragma once

#include "modelbase/entity/part.h"
#include "modelbase/entity/shared_string.h"

// What the styles, channels and materials have in common.
//
// A change climbs from a colour or channel to everything that holds it, as an appearance change.
// Any part may be null. Nothing here has a lock.
namespace krModelDefn {

template <class T>
using appearance_part = part<T, forwarding::appearance>;

// What a setter does: announces the new part, and then that the owner looks different.
template <class T>
void assignAppearance(entity& owner, appearance_part<T>& slot, const kr::Reference<T>& value) {
  slot.replace(owner, value);
  appearance_modification change(&owner, appearance_changed);
  owner.sendMessage(change);
}

// Base of the styles, which may all have a name. It adds no level to their packets.
class named_style : public entity {
 public:
  const label* getName() const override { return m_name.get(); }
  void setName(const kr::Reference<label>& name);

  bool dump(dump_file& file, int level, const char* role) const override;

 protected:
  named_style() = default;

  void writeName(tpf_write_interface& out) const { writeV1LabelToTPF(out, m_name.reference()); }
  void readName(tpf_read_interface& in) { m_name.hold(readV1LabelFromTPF(in)); }
  // For the styles of scene nodes: these pass nothing on, so the model itself hears of changes.
  void tellModel(const tpf_read_interface& in) const;

 private:
  appearance_part<label> m_name;
};

}  // namespace krModelDefn
