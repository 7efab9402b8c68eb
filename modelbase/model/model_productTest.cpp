#include <gtest/gtest.h>

#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/product/product_shape.h"

namespace krModelDefn {
namespace {

struct Listener {
  explicit Listener(const model& m) {
    m.valueSignal.addCallback(new krRTB::MemberFunction(this, &Listener::changed), client);
  }
  void changed(value_modification&) { ++count; }

  int count = 0;
  krRTB::SignalClient client;
};

TEST(model_product, MovedProductIsHeardByItsNewModelOnly) {
  const kr::Reference<model> a = new model, b = new model;
  const kr::Reference<external_shape_with_transform> external =
      new external_shape_with_transform(new external_shape(a.get(), new label("x.tpf")));
  EXPECT_EQ(a->product.getSpecialTopProduct(), -1);
  ASSERT_EQ(a->product.addExternalModel(external), 0);
  EXPECT_EQ(a->product.createSpecialTopProduct(), 0);
  const kr::Reference<shape_definition_representation> shape =
      a->product.getProductShape(0)->getShape();
  EXPECT_EQ(shape->getRepresentation()->getExternalShape(0), external.get());

  const Listener ofA(*a), ofB(*b);
  EXPECT_EQ(a->product.addProductShape(shape), -1);
  EXPECT_EQ(a->product.addProductShape(kr::Reference(a->product.getProductShape(0))), -1);
  EXPECT_EQ(b->product.addProductShape(kr::Reference(a->product.getProductShape(0))), 0);
  EXPECT_EQ(a->product.getNumProducts(), 0);
  EXPECT_EQ(shape->getModel(), b.get());

  external->setTransform(external->getTransform());
  EXPECT_EQ(ofA.count, 1);
  EXPECT_EQ(ofB.count, 2);
}

}  // namespace
}  // namespace krModelDefn
