/*
 * Describes the space that representations share, and in the geometric case its dimension and
 * tolerances. A representation holds its context by reference and enters itself in its constructor
 * and takes itself out in its destructor.
 */
#pragma once

#include "kr/unordered_map.h"

#include "modelbase/entity/part.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/measure/tolerance_table.h"

namespace krModelDefn {

class representation;

// The space in which the items of representations lie.
class representation_context : public entity {
 public:
  representation_context(const kr::Reference<identifier>& id, const kr::Reference<text>& type)
      : m_identifier(*this, id), m_type(*this, type) {}

  const identifier* getIdentifier() const { return m_identifier.get(); }
  const text* getType() const { return m_type.get(); }
  bool usingRepresentation(const representation* user) const { return m_users.contains(user); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  friend representation;

  // Only representation may call these two, and it calls each once in its life.
  void associateRepresentation(const representation* user) { m_users.insert(user); }
  void removeRepresentation(const representation* user) { m_users.eraseMatching(user); }

  part<identifier, forwarding::appearance> m_identifier;
  part<text, forwarding::appearance> m_type;
  // Plain pointers, since references would make a ring with those that the representations hold,
  // and neither side would ever be freed. They are compared but not followed.
  kr::unordered_set<const representation*> m_users;
};

class geometric_representation_context : public representation_context {
 public:
  geometric_representation_context(const kr::Reference<identifier>& id,
                                   const kr::Reference<text>& type, int dimension)
      : representation_context(id, type), m_dimension(dimension) {}

  int dim() const { return m_dimension; }
  tolerance_table* getToleranceTable() { return m_tolerances.get(); }
  const tolerance_table* getToleranceTable() const { return m_tolerances.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  const int m_dimension;
  // Made with the context and not replaced, so getToleranceTable doesn't return null.
  const kr::Reference<tolerance_table> m_tolerances = new tolerance_table;
};

}  // namespace krModelDefn
