/*
 * Describes a change by its sender, its kind and, where it was passed on, a pointer to the record
 * that caused it. Value and appearance changes are two families, and their constructors take a
 * cause of the same family only. That rule lets causedBy() and getRoot() cast down without a
 * check, so a new kind of record has to keep it. Nothing here owns the entities or the causes it
 * points to.
 */
#pragma once

// Change records. One is built on the stack of whoever sends it and lives only while it is sent. An
// owner that passes a part's change on wraps it in a record of its own, so a listener gets a chain
// whose root names the entity that really changed.
namespace krModelDefn {

class entity;

enum value_modification_type : int {
  value_changed = 0,  // also a part's change that is passed on
  tolerance_changed = 1,
  transform_changed = 2,
  spline_changed = 3,
  mesh_changed = 5,
  tessellation_changed = 6,
  membership_changed = 7,
  attribute_assigned = 8
};

// Numbered apart from the value types: name_changed and value_changed are both 0, so a number
// means something only together with isValue().
enum appearance_modification_type : int {
  name_changed = 0,
  description_changed = 1,
  layer_number_changed = 3,
  appearance_changed = 5,
  switch_changed = 6,
  part_appearance_changed = 7
};

class modification {
 public:
  virtual ~modification() = default;

  bool isValue() const { return m_isValueChange; }
  bool isAppearance() const { return !m_isValueChange; }
  const entity* getEntity() const { return m_entity; }  // the sender
  bool isRoot() const { return !m_cause; }
  bool entityPresent(const entity* wanted) const;  // as sender anywhere in the chain

 protected:
  modification(const entity* sender, bool isValueChange)
      : m_isValueChange(isValueChange), m_entity(sender) {}
  // Keeps the address of the cause, which therefore has to outlive this record.
  modification(const entity* sender, const modification& cause, bool isValueChange)
      : m_isValueChange(isValueChange), m_entity(sender), m_cause(&cause) {}
  // Protected, so that a record cannot be copied through the base and lose its type. A copy of a
  // derived record points to the same cause and is bound by the same lifetime.
  modification(const modification&) = default;
  modification& operator=(const modification&) = default;

  const modification* getCause() const { return m_cause; }
  const modification* getRootCause() const;

 private:
  bool m_isValueChange;
  const entity* m_entity;
  const modification* m_cause = nullptr;
};

class value_modification : public modification {
 public:
  value_modification(const entity* sender, value_modification_type type)
      : modification(sender, true), m_type(type) {}
  // The non-const reference keeps a temporary from being given as the cause, whose address would
  // soon dangle.
  value_modification(const entity* sender, value_modification& cause, value_modification_type type)
      : modification(sender, cause, true), m_type(type) {}

  value_modification_type getType() const { return m_type; }
  // Null for a root, since the cast leaves null as it is.
  const value_modification* causedBy() const {
    return static_cast<const value_modification*>(getCause());
  }
  // Never null: a root gives itself.
  const value_modification* getRoot() const {
    return static_cast<const value_modification*>(getRootCause());
  }

 private:
  value_modification_type m_type;
};

class appearance_modification : public modification {
 public:
  appearance_modification(const entity* sender, appearance_modification_type type)
      : modification(sender, false), m_type(type) {}
  appearance_modification(const entity* sender, appearance_modification& cause,
                          appearance_modification_type type)
      : modification(sender, cause, false), m_type(type) {}

  appearance_modification_type getType() const { return m_type; }
  const appearance_modification* causedBy() const {
    return static_cast<const appearance_modification*>(getCause());
  }
  const appearance_modification* getRoot() const {
    return static_cast<const appearance_modification*>(getRootCause());
  }

 private:
  appearance_modification_type m_type;
};

// Has no constructor with a cause, so it is a root itself; an owner that passes it on wraps it in
// another record.
class membership_modification : public value_modification {
 public:
  membership_modification(const entity* collection, const entity* item, bool add)
      : value_modification(collection, membership_changed), m_item(item), m_add(add) {}

  bool isAdd() const { return m_add; }
  bool isRemove() const { return !m_add; }
  const entity* getItem() const { return m_item; }

 private:
  const entity* m_item;
  bool m_add;
};

class entity_attribute_assignment : public value_modification {
 public:
  entity_attribute_assignment(const entity* owner, const entity* newPart)
      : value_modification(owner, attribute_assigned), m_newPart(newPart) {}

  const entity* getNewEntity() const { return m_newPart; }  // null when it was cleared

 private:
  const entity* m_newPart;
};

// Unlike the two above, it can wrap another value change, of whatever type, and then still says
// transform_changed.
class transform_modification : public value_modification {
 public:
  transform_modification(const entity* sender, bool pivot)
      : value_modification(sender, transform_changed), m_pivot(pivot) {}
  transform_modification(const entity* sender, value_modification& cause, bool pivot)
      : value_modification(sender, cause, transform_changed), m_pivot(pivot) {}

  bool isPivot() const { return m_pivot; }

 private:
  bool m_pivot;
};

}  // namespace krModelDefn
