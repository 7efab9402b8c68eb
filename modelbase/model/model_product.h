#pragma once

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class external_shape_with_transform;
class product_shape;
class shape_definition_representation;
class traversal_base;

// The model's products. What adds or finds one answers its position, or -1.
class model_product : public model_aspect {
 public:
  model_product();
  ~model_product();

  int getNumProducts() const { return m_products.size(); }
  product_shape* getProductShape(int i) { return m_products[i].get(); }
  const product_shape* getProductShape(int i) const { return m_products[i].get(); }
  int findProductShape(const shape_definition_representation* shape) const;

  int addProductShape(const kr::Reference<shape_definition_representation>& shape);
  // Moves it from another model. The parts of an assembly have to be moved, too: it still shows
  // them as a part's own shapes, but they are no products here.
  int addProductShape(kr::Reference<product_shape> product);
  // What is placed in an assembly is shown there as before, as a shape of the assembly's own.
  void removeProductShape(int i);

  // The product that stands above all others in a model with several tops.
  int getSpecialTopProduct() const;
  int createSpecialTopProduct();  // unless there is one

  int addExternalModel(kr::Reference<external_shape_with_transform> external);  // to the top
  bool modelReferencesExternalModels();

  void traverse_assembly(traversal_base& traversal);
  void dump(dump_file& out, int level) const;

 private:
  kr::vector<kr::Reference<product_shape>> m_products;
  kr::unordered_set<const shape_definition_representation*> m_shapes;  // so adding needs no search
};

}  // namespace krModelDefn
