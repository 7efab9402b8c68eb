#include <gtest/gtest.h>

#include "modelbase/model/model.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/top_shape.h"

namespace krModelDefn {
namespace {

geometric_shape_representation* addProduct(model& m, const char* name) {
  auto* shape = new geometric_shape_representation(
      new label(name),
      new geometric_representation_context(new identifier("id"), new text("3D"), 3));
  m.product.addProductShape(kr::Reference(new shape_definition_representation(
      new product_definition(new product_origin_system(new identifier("test")), new label(name)),
      shape)));
  return shape;
}

std::string topsOf(const model& m) {
  kr::vector<kr::Reference<shape_definition_representation>> tops;
  find_top_shape_definition_representations(&m, tops);
  std::string names;
  for (const auto& top : tops) names += top->getRepresentation()->getName()->asUTF8();
  return names;
}

TEST(top_shape, SeveralTopsAreAssembledUnderOne) {
  const kr::Reference<model> m = new model;
  EXPECT_FALSE(find_top_shape_definition_representation(m.get()));
  auto *a = addProduct(*m, "a"), *b = addProduct(*m, "b"), *c = addProduct(*m, "c");
  b->relateShapeRepresentation(
      kr::Reference(new shape_representation_relationship(nullptr, nullptr, a, b)));
  c->addItem(new mapped_item(new representation_map(nullptr, b), nullptr));
  EXPECT_EQ(topsOf(*m), "c");
  EXPECT_EQ(find_top_shape_definition_representation(m.get())->getRepresentation(), c);

  addProduct(*m, "d");
  EXPECT_EQ(topsOf(*m), "cd");
  const auto top = find_top_shape_definition_representation(m.get());
  EXPECT_EQ(find_top_shape_definition_representation(m.get()), top);
  ASSERT_EQ(top->getRepresentation()->getNumRelationshipsWithTransform(), 2);
  EXPECT_EQ(top->getRepresentation()->getRelationshipWithTransform(1)->getName()->asIString(),
            u"related d");
}

}  // namespace
}  // namespace krModelDefn
