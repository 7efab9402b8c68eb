/*
 * Declares the links by which shapes are assembled: a base that knows part and assembly, a variant
 * with a transform and a scale, and a concrete shape class for each. An assembly holds its
 * relationships. A new relationship holds its assembly as well, until that takes it in and calls
 * avoidCycle2; then only a plain pointer remains, which the destroy signal clears. The setters for
 * the two ends ask the virtual validRepresentation, which the concrete classes narrow to shapes.
 */
#pragma once

#include "modelbase/product/item_defined_transformation.h"
#include "modelbase/product/representation.h"
#include "modelbase/product/scaled_placement.h"

namespace krModelDefn {

class shape_representation;

// Puts representation 1, the part, into representation 2, the assembly. Once the assembly holds the
// relationship, that no longer keeps the assembly alive, and names none after its end.
class representation_relationship : public entity {
 public:
  const label* getName() const override { return m_name.get(); }
  const text* getDescription() const { return m_description.get(); }
  void setName(const kr::Reference<label>& name);
  void setDescription(const kr::Reference<text>& description);

  representation* getRepresentation1() const { return m_part.get(); }
  // Null once an assembly that was no longer held has ended, so callers must test it.
  representation* getRepresentation2() const { return m_assembly; }
  // Nothing happens for a representation that is not valid here.
  void setRepresentation1(const kr::Reference<representation>& shape);
  void setRepresentation2(const kr::Reference<representation>& shape);  // keeps it alive again

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  representation_relationship(const kr::Reference<label>& name,
                              const kr::Reference<text>& description,
                              const kr::Reference<representation>& shape1,
                              const kr::Reference<representation>& shape2);

  // An override must refuse null as well, since the setters make no other test for it.
  virtual bool validRepresentation(const kr::Reference<representation>& shape) const {
    return shape.get();
  }

 private:
  friend shape_representation;

  void takeAssembly(const kr::Reference<representation>& shape);
  // Called by the shape that takes the relationship in. With true, this may drop the last hold on
  // the assembly and end it within the call; with false, the assembly is held again if it still
  // exists.
  void avoidCycle2(bool avoid) { m_heldAssembly = avoid ? nullptr : m_assembly; }
  // m_heldAssembly needs no reset here: it is null by then, since an assembly that is held can't
  // end.
  void assemblyDestroyed(entity*) { m_assembly = nullptr; }

  part<label, forwarding::appearance> m_name;
  part<text, forwarding::appearance> m_description;
  part<representation> m_part;
  representation* m_assembly = nullptr;
  // Either null or the same object as m_assembly. If it stayed set once the assembly lists this
  // relationship, the two would hold each other and neither would be freed. setRepresentation1
  // also reads from it whether the relationship has been taken in.
  kr::Reference<representation> m_heldAssembly;
};

class representation_relationship_with_transform : public representation_relationship {
 public:
  item_defined_transformation* getTransform() const { return m_transform.get(); }
  // Whatever their names say: the part is moved so that item 1 comes to lie on item 2.
  const representation_item* getTargetItem() const { return m_transform->getTransformItem1(); }
  const representation_item* getOriginItem() const { return m_transform->getTransformItem2(); }
  void replaceTransform(const kr::Reference<item_defined_transformation>& transform);  // not null

  void setScale(double factor) { setScale(factor, factor, factor); }
  void setScale(double x, double y, double z);
  void getScale(double& x, double& y, double& z) const { m_placement.getScale(x, y, z); }
  bool isUniformScale() const { return m_placement.isUniformScale(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  bool traverse_xform(traversal_base& traversal, bool entering) override;

 protected:
  representation_relationship_with_transform(
      const kr::Reference<label>& name, const kr::Reference<text>& description,
      const kr::Reference<representation>& shape1, const kr::Reference<representation>& shape2,
      const kr::Reference<item_defined_transformation>& transform);

 private:
  // Dereferenced without a test by getTargetItem, getOriginItem and traverse_xform, so the
  // constructor needs a transform, too.
  part<item_defined_transformation> m_transform;
  scaled_placement m_placement;
};

// The part counts as a member of the assembly.
class shape_representation_relationship : public representation_relationship {
 public:
  shape_representation_relationship(const kr::Reference<label>& name,
                                    const kr::Reference<text>& description,
                                    const kr::Reference<shape_representation>& shape1,
                                    const kr::Reference<shape_representation>& shape2);

  void traverse_container(traversal_base& traversal) override;

 protected:
  bool validRepresentation(const kr::Reference<representation>& shape) const override;
};

// The part is reached through traverse_assembly instead of traverse_container, so a traversal can
// enable the two kinds separately.
class shape_representation_relationship_with_transform
    : public representation_relationship_with_transform {
 public:
  shape_representation_relationship_with_transform(
      const kr::Reference<label>& name, const kr::Reference<text>& description,
      const kr::Reference<shape_representation>& shape1,
      const kr::Reference<shape_representation>& shape2,
      const kr::Reference<item_defined_transformation>& transform);

  void traverse_assembly(traversal_base& traversal) override;

 protected:
  bool validRepresentation(const kr::Reference<representation>& shape) const override;
};

}  // namespace krModelDefn
