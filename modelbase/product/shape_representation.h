#pragma once

#include "modelbase/product/representation.h"
#include "modelbase/product/representation_relationship.h"

namespace krModelDefn {

class external_shape_with_transform;
class mapped_item;
class model;
class ring_search;
class shape_definition_representation;

// A shape: its own items, and the shapes that are assembled into it. It passes on the changes of
// those shapes.
class shape_representation : public representation {
 public:
  using relationship = shape_representation_relationship;
  using placed_relationship = shape_representation_relationship_with_transform;

  shape_representation(const kr::Reference<label>& name,
                       const kr::Reference<representation_context>& context);
  ~shape_representation() override;

  // Representation 1 is the part, representation 2 this shape. Nothing happens if the part is the
  // top product's shape or contains this one.
  void relateShapeRepresentation(const kr::Reference<relationship>& related);
  void relateShapeRepresentation(const kr::Reference<placed_relationship>& related);
  // Sends one change for all of them, since each placed part hears of every change of this shape.
  void relateShapeRepresentations(const kr::vector<kr::Reference<placed_relationship>>& related);
  void relateExternalShape(const kr::Reference<external_shape_with_transform>& shape);
  // Takes the parts out again, with one change, too; removeItem tells where they are shown then.
  // Relationships that aren't here don't matter.
  void removeRelationships(const kr::vector<kr::Reference<placed_relationship>>& related);

  int getNumRelationships() const { return m_relationships.size(); }
  int getNumRelationshipsWithTransform() const { return m_placedRelationships.size(); }
  int getNumExternalShapes() const { return m_externalShapes.size(); }
  relationship* getRelationship(int i) const { return m_relationships[i].get(); }
  placed_relationship* getRelationshipWithTransform(int i) const {
    return m_placedRelationships[i].get();
  }
  external_shape_with_transform* getExternalShape(int i) const { return m_externalShapes[i].get(); }

  // Null as long as nothing owns it.
  shape_definition_representation* getShapeDefinitionRepr() const { return m_owner; }
  model* getModel() const;
  // Whether it is or was a product's, and so measured in the unit of its context. Other shapes have
  // the unit of the shape around them, unless one is set in their context.
  bool hasBeenPart() const { return m_hasBeenPart; }

  static bool isRepresentationTheTop(const representation* shape);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_container(traversal_base& traversal) override;
  void traverse_assembly(traversal_base& traversal) override;

 private:
  friend shape_definition_representation;

  template <class Relationship>
  void relate(const kr::Reference<Relationship>& related,
              kr::vector<kr::Reference<Relationship>>& list);
  bool mayHold(const representation* part, ring_search& rings) const;
  void ownedByShapeDefinitionRep(shape_definition_representation* owner) {
    m_owner = owner;
    m_hasBeenPart = true;
  }

  kr::vector<kr::Reference<relationship>> m_relationships;
  kr::vector<kr::Reference<placed_relationship>> m_placedRelationships;
  part_list<external_shape_with_transform> m_externalShapes;
  shape_definition_representation* m_owner = nullptr;
  bool m_hasBeenPart = false;
};

// A shape of geometric items and instances. It gives its context to each geometric item that joins.
class geometric_shape_representation : public shape_representation {
 public:
  geometric_shape_representation(const kr::Reference<label>& name,
                                 const kr::Reference<representation_context>& context);

  // Both take null. An instance of something that contains this shape is refused.
  void addItem(mapped_item* item);
  void addItem(geometric_representation_item* item);

 private:
  void gsrModified(value_modification& change);
};

// Whether `target` is neither the shape, or the instanced shape, nor found anywhere below it.
bool acyclic_representation(const shape_representation* shape, const shape_representation* target);
bool acyclic_mapped_item_use(const mapped_item* item, const shape_representation* target);

}  // namespace krModelDefn
