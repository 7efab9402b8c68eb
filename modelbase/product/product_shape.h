#pragma once

#include "modelbase/product/product_definition.h"
#include "modelbase/product/shape_representation.h"

// A model holds product shapes. Each holds a shape_definition_representation, and that the
// product's definition and its shape. The pointers back are null when the owner is gone.
namespace krModelDefn {

class product_shape;

class shape_definition_representation : public entity {
 public:
  // Neither may be null.
  shape_definition_representation(const kr::Reference<product_definition>& definition,
                                  const kr::Reference<shape_representation>& shape);
  ~shape_definition_representation() override;

  product_definition* getProductDefinition() const { return m_definition.get(); }
  shape_representation* getRepresentation() const { return m_representation.get(); }
  product_shape* getProductShape() const { return m_owner; }
  model* getModel() const;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;

 private:
  friend product_shape;

  void ownedByProductShape(product_shape* owner) { m_owner = owner; }

  const kr::Reference<product_definition> m_definition;
  const part<shape_representation> m_representation;
  product_shape* m_owner = nullptr;
};

class product_shape : public entity {
 public:
  ~product_shape() override;

  shape_definition_representation* getShape() const { return m_shape.get(); }
  product_definition* getProductDefinition() const { return m_shape->getProductDefinition(); }
  model* getModel() const { return m_model; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_assembly(traversal_base& traversal) override;

 protected:
  friend class model_product;  // which makes them, and clears the model when it lets one go

  product_shape(const kr::Reference<shape_definition_representation>& shape, model* owner);
  void clearModel() { m_model = nullptr; }

 private:
  const part<shape_definition_representation> m_shape;
  model* m_model;
};

}  // namespace krModelDefn
