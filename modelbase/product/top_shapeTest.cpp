/*
 * Checks how tops are found, gathered under the special top product and released from it, and
 * which unit of length that product ends up with. The models are built from products with short
 * names, and results are compared as the names strung together, so one string checks both the
 * choice of parts and their order. The tests call the search repeatedly on the same model, because
 * each call starts from what the previous one left under the special top.
 */
#include <gtest/gtest.h>

#include "modelbase/measure/unit.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/top_shape.h"

namespace krModelDefn {
namespace {

// The product added to the model refers to the shape; the plain pointer returned is for the test
// to relate or fill it further.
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
  // A model without products has no top, and no special one is made for it.
  EXPECT_FALSE(find_top_shape_definition_representation(m.get()));
  auto *a = addProduct(*m, "a"), *b = addProduct(*m, "b"), *c = addProduct(*m, "c");
  // Both ways of being used are covered: a is part of b by a relationship, b is part of c by an
  // instance. That leaves c.
  b->relateShapeRepresentation(
      kr::Reference(new shape_representation_relationship(nullptr, nullptr, a, b)));
  c->addItem(new mapped_item(new representation_map(nullptr, b), nullptr));
  EXPECT_EQ(topsOf(*m), "c");
  EXPECT_EQ(find_top_shape_definition_representation(m.get())->getRepresentation(), c);

  addProduct(*m, "d");
  // Listing the tops does not assemble them, so c and d are still two.
  EXPECT_EQ(topsOf(*m), "cd");
  const auto top = find_top_shape_definition_representation(m.get());
  // The second call finds the special top as the single one and returns it, without stacking
  // another above it.
  EXPECT_EQ(find_top_shape_definition_representation(m.get()), top);
  ASSERT_EQ(top->getRepresentation()->getNumRelationshipsWithTransform(), 2);
  EXPECT_EQ(top->getRepresentation()->getRelationshipWithTransform(1)->getName()->asIString(),
            u"related d");
}

// Loose parts stand under the special top product only as long as they are loose, and here.
TEST(top_shape, PartsLeaveTheSpecialTopAgain) {
  const auto assembledIn = [](model& m) {
    const auto top = find_top_shape_definition_representation(&m);
    std::string names;
    for (int i = 0; i < top->getRepresentation()->getNumRelationshipsWithTransform(); ++i)
      names += top->getRepresentation()
                   ->getRelationshipWithTransform(i)
                   ->getRepresentation1()
                   ->getName()
                   ->asUTF8();
    return names;
  };
  const kr::Reference<model> m = new model, other = new model;
  auto* const a = addProduct(*m, "a");
  for (const char* const name : {"b", "c", "d"}) addProduct(*m, name);
  EXPECT_EQ(assembledIn(*m), "abcd");
  // Now a is used by e as well as loose, so it leaves; e is a new top and is appended behind the
  // others.
  addProduct(*m, "e")->addItem(new mapped_item(new representation_map(nullptr, a), nullptr));
  EXPECT_EQ(assembledIn(*m), "bcde");
  // The products are a, b, c, d, the special top and e, so index 1 is b.
  m->product.removeProductShape(1);
  EXPECT_EQ(assembledIn(*m), "cde");
  addProduct(*other, "f");
  // With b gone, index 1 is c. Joining the other model takes it from this one, and there it is
  // gathered with f.
  other->product.addProductShape(m->product.getProductShape(1));
  EXPECT_EQ(assembledIn(*m), "de");
  EXPECT_EQ(assembledIn(*other), "fc");
}

// Lengths without a unit, such as the deviation of meshes, count in that of the top.
TEST(top_shape, TheSpecialTopHasTheUnitOfItsParts) {
  const auto tableOf = [](const representation& shape) {
    return dynamic_cast<geometric_representation_context&>(*shape.getContextOfItems())
        .getToleranceTable();
  };
  const struct {
    const char *first, *second;
    double unit;
    bool isPlaced = false;  // something is, and in millimetres
  } cases[] = {{"m", "m", 1}, {"in", "in", 0.0254}, {"m", "in", 0.001}, {"m", "m", 0.001, true}};
  // Two metres or two inches are taken over. Mixed units leave the top at 0.001, and so does the
  // external shape in the last case, although its parts agree on metres.
  for (const auto& c : cases) {
    const kr::Reference<model> m = new model;
    for (const char* const unit : {c.first, c.second})
      tableOf(*addProduct(*m, unit))->setLengthUnit(create_length_unit(unit));
    // The special top is created ahead of the search here, so that it already holds something when
    // its unit is considered.
    if (c.isPlaced)
      m->product.getProductShape(m->product.createSpecialTopProduct())
          ->getShape()
          ->getRepresentation()
          ->relateExternalShape(
              new external_shape_with_transform(new external_shape(m.get(), new label("far.tpf"))));
    const auto top = find_top_shape_definition_representation(m.get());
    EXPECT_DOUBLE_EQ(tableOf(*top->getRepresentation())->getLengthUnit()->evalMagnitude(), c.unit);
  }
}

}  // namespace
}  // namespace krModelDefn
