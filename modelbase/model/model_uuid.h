#pragma once

#include "kr/unordered_map.h"
#include "krOS/Uuid.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

// Finds the model's handles by their UUIDs. Of two with the same UUID it knows the first.
class model_uuid : public model_aspect {
 public:
  void registerUUID(const persistent_entity* handle);
  void deregisterUUID(const persistent_entity* handle);
  persistent_entity* getEntity(const krOS::Uuid& id) const;  // null for none

  void dump(dump_file& out, int level) const;

 private:
  kr::unordered_map<krOS::Uuid, persistent_entity*> m_handles;
};

}  // namespace krModelDefn
