#include "modelbase/model/model_product.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/representation_context.h"
#include "modelbase/product/top_shape.h"

namespace krModelDefn {

model_product::model_product() = default;

model_product::~model_product() {
  for (const kr::Reference<product_shape>& product : m_products) product->clearModel();
}

int model_product::findProductShape(const shape_definition_representation* shape) const {
  if (!m_shapes.contains(shape)) return -1;
  for (int i = 0; i < m_products.size(); ++i)
    if (m_products[i]->getShape() == shape) return i;
  return -1;
}

int model_product::addProductShape(const kr::Reference<shape_definition_representation>& shape) {
  if (!shape || findProductShape(shape.get()) >= 0) return -1;
  const kr::Reference<product_shape> product = new product_shape(shape, m_owner);
  m_owner->listenToValueModifications(product.get());
  m_owner->listenToAppearanceModifications(product.get());
  const int position = m_products.size();
  m_products.append(product);
  m_shapes.insert(shape.get());
  membership_modification change(m_owner, product.get(), true);
  m_owner->sendMessage(change);
  return position;
}

int model_product::addProductShape(kr::Reference<product_shape> product) {
  model* const from = product ? product->getModel() : nullptr;
  if (!from || from == m_owner) return -1;
  const kr::Reference<shape_definition_representation> shape = product->getShape();
  const int oldPosition = from->product.findProductShape(shape.get());
  const int position = oldPosition < 0 ? -1 : addProductShape(shape);
  if (position >= 0) from->product.removeProductShape(oldPosition);
  return position;
}

void model_product::removeProductShape(int i) {
  const kr::Reference<product_shape> product = m_products[i];
  m_products.erase(m_products.begin() + i);
  m_shapes.eraseMatching(product->getShape());
  m_owner->stopListening(product.get());
  membership_modification change(m_owner, product.get(), false);
  m_owner->sendMessage(change);
  product->clearModel();
}

int model_product::getSpecialTopProduct() const {
  for (int i = 0; i < m_products.size(); ++i) {
    const product_origin* const origin = m_products[i]->getProductDefinition()->getProductOrigin();
    if (dynamic_cast<const product_origin_top*>(origin)) return i;
  }
  return -1;
}

int model_product::createSpecialTopProduct() {
  if (const int position = getSpecialTopProduct(); position >= 0) return position;
  const kr::Reference<label> name = new label("TopProduct");
  const kr::Reference<representation_context> context = new geometric_representation_context(
      new identifier("TopProduct"), new text("TopProductContext"), 3);
  return addProductShape(kr::Reference(
      new shape_definition_representation(new product_definition(new product_origin_top, name),
                                          new shape_representation(name, context))));
}

int model_product::addExternalModel(kr::Reference<external_shape_with_transform> external) {
  if (!external) return -1;
  kr::Reference<shape_definition_representation> top =
      find_top_shape_definition_representation(m_owner);
  if (!top) top = getProductShape(createSpecialTopProduct())->getShape();
  top->getRepresentation()->relateExternalShape(external);
  return findProductShape(top.get());
}

bool model_product::modelReferencesExternalModels() {
  return m_owner->sceneGraph.required(true) && !m_owner->sceneGraph.getExternalShapes().isEmpty();
}

void model_product::traverse_assembly(traversal_base& traversal) {
  for (const kr::Reference<product_shape>& product : m_products) traversal.traverse(product.get());
}

void model_product::dump(dump_file& out, int level) const {
  out.printf("%s  num_products = %d\n", out.spaces(level + 1), m_products.size());
  for (int i = 0; i < m_products.size(); ++i) {
    krString::CString name;
    name.format("product_%d", i);
    m_products[i]->dump(out, level + 1, name.asChar());
  }
}

}  // namespace krModelDefn
