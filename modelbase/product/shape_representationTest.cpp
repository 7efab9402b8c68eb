/*
 * Tests how shapes take in items and parts, refuse rings, let go of each other and place what they
 * contain. The geometry consists of marks on the x axis; mark_finder traverses from a top entity
 * and collects where they end up, so that a chain of placements can be checked as plain numbers.
 * ChangeLog records what an entity signals, and the tests compare its text after a group of steps.
 * relate and instanceOf build the two ways in which one shape contains another.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/model/model.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/shape_representation.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

using kr::Reference;
using krLinear::Point;
using Shape = Reference<geometric_shape_representation>;

// A place on the x axis, which may be built from another.
struct mark : geometric_representation_item {
  explicit mark(double x, const Reference<mark>& base = nullptr) : x(x), base(*this, base) {}
  int dim() const override { return 2; }
  void traverse_internal(traversal_base& traversal) override { traversal.traverse(base.get()); }
  void move() { sendChange(value_changed); }

  double x;
  part<mark> base;
};

// Marks at 0 and 100 give a shift of 100. Both items must be marks, since the results of the casts
// are not tested.
void shiftBetweenMarks(const representation_item* from, const representation_item* to,
                       transformation_matrix& result) {
  const double shift = dynamic_cast<const mark*>(to)->x - dynamic_cast<const mark*>(from)->x;
  result.setIsPlacement();
  result.setTransform(krLinear::AffineMatrix().translate(shift, 0, 0));
}

Shape newShape() {
  return new geometric_shape_representation(
      nullptr, new geometric_representation_context(new identifier("id"), new text("type"), 3));
}

// The relationship is returned even if the assembly refuses it, so a test must ask the assembly
// whether it was taken.
Reference<shape_representation_relationship> relate(const Shape& part, const Shape& assembly) {
  const Reference related =
      new shape_representation_relationship(new label(""), new text(""), part, assembly);
  assembly->relateShapeRepresentation(related);
  return related;
}

// Once shiftBetweenMarks is set, x is the shift of the instance, from the mark at 0 to the one at
// x.
Reference<mapped_item> instanceOf(const Shape& shape, double x = 0) {
  return new mapped_item(new representation_map(new mark(0), shape), new mark(x));
}

// Where the marks that are members of shapes come to lie.
class mark_finder : public traversal_base {
 public:
  explicit mark_finder(const entity* top) {
    container.enable();
    assembly.enable();
    xform.enable();
    traverse(top);
  }
  bool preTraverseProperties(entity* visited) override {
    if (auto* const found = dynamic_cast<mark*>(visited)) {
      places.push_back((Point(found->x, 0, 0) * xform.getTransform(-1).getMatrix()).x);
      // Overwritten for each mark, so in the end it belongs to the last one met.
      scale = xform.getTransform(-1).getAverageScale();
    }
    return false;
  }

  std::vector<double> places;
  double scale = 0;
};

TEST(ItemCollection, KeepsItsOrderAroundHoles) {
  const Reference items = new representation_item_collection;
  const Reference<mark> a = new mark(1), b = new mark(2), c = new mark(3);
  ChangeLog log(*items);
  for (const auto& item : {a, b, c, a}) items->addItem(item);
  items->removeItem(a);
  items->removeItem(b);
  items->removeItem(b);
  items->addItem(a);
  // Eight calls give eight entries, though b is already gone when it is removed the second time.
  EXPECT_EQ(log.take(), "v7 v7 v7 v7 v7 v7 v7 v7");
  a->move();
  b->move();
  c->setName(new label("c"));
  // Three entities change, but two entries follow: b has left, so its move isn't heard.
  EXPECT_EQ(log.take(), "v00 a70");

  std::vector<const representation_item*> met;
  representation_item_collection_iterator i;
  for (i.reset(items.get()); i.valid(); i.next()) met.push_back(i.getItem());
  EXPECT_EQ(met, (std::vector<const representation_item*>{c.get(), a.get()}));
  EXPECT_EQ(listingOf(*items), R"(- entity representation_item_collection
|   items (2 items) =
|     entity (anonymous namespace)::mark
|   |   entity label "name"
|   |     shared_istring = "c"
|   |   dimension = 2
|     entity (anonymous namespace)::mark
|   |   dimension = 2
|   end of representation item collection
)");
}

TEST(ShapeRepresentation, AnItemGetsTheContextOfTheShapeThatItJoins) {
  const Shape part = newShape(), assembly = newShape();
  relate(part, assembly);
  const Reference<mark> inner = new mark(0), outer = new mark(1, inner);
  EXPECT_EQ(inner->getLengthUnit(), nullptr);
  ChangeLog log(*assembly);
  part->addItem(outer.get());
  part->addItem(outer.get());
  EXPECT_EQ(log.take(), "v07");
  // inner gets the context as the base of outer, without joining by itself. Both shapes hear of
  // the new item, and the context of the part must win over that of the assembly.
  EXPECT_EQ(inner->getGeometricRepresentationContext(), part->getContextOfItems());
  EXPECT_TRUE(part->getContextOfItems()->usingRepresentation(part.get()));
}

TEST(ShapeRepresentation, NothingComesToContainItself) {
  // Each level holds the next one twice, so there are 2^40 ways down.
  std::vector<Shape> levels{newShape()};
  for (int i = 0; i < 40; ++i) {
    levels.push_back(newShape());
    relate(levels[i], levels[i + 1]);
    levels[i + 1]->addItem(instanceOf(levels[i]).get());
  }
  const Shape bottom = levels.front(), top = levels.back();
  EXPECT_EQ(top->getNumRelationships() + top->getNumItems(), 2);
  // Each of these three attempts would close a ring: by relating a shape from far above, by
  // relating a shape to itself, and by an instance.
  relate(top, bottom);
  relate(bottom, bottom);
  bottom->addItem(instanceOf(top).get());
  EXPECT_EQ(bottom->getNumRelationships() + bottom->getNumItems(), 0);

  // levels[1] already lists this relationship, so setRepresentation1 itself must refuse top, which
  // contains levels[1]. A shape from outside the levels is accepted.
  shape_representation_relationship* const lowest = levels[1]->getRelationship(0);
  const Shape other = newShape();
  lowest->setRepresentation1(other);
  lowest->setRepresentation1(top);
  EXPECT_EQ(lowest->getRepresentation1(), other.get());
}

// Each placed part hears of every change of the shape around it, so many would take long one by
// one.
TEST(ShapeRepresentation, ManyPartsJoinInOneChange) {
  const Shape part = newShape(), assembly = newShape(), around = newShape();
  relate(assembly, around);
  kr::vector<Reference<shape_representation::placed_relationship>> places;
  // around already contains assembly and is refused, while part is taken twice, which leaves two
  // relationships.
  for (const Shape& child : {part, around, part})
    places.append(new shape_representation_relationship_with_transform(
        nullptr, nullptr, child, assembly,
        new item_defined_transformation(nullptr, nullptr, nullptr, nullptr)));
  ChangeLog log(*assembly);
  assembly->relateShapeRepresentations(places);
  EXPECT_EQ(log.take(), "v0");
  ASSERT_EQ(assembly->getNumRelationshipsWithTransform(), 2);
  for (const int i : {0, 1})
    EXPECT_EQ(assembly->getRelationshipWithTransform(i)->getRepresentation1(), part.get());
}

TEST(ShapeRepresentation, TheTopProductIsNeverAPart) {
  const Shape top = newShape(), other = newShape();
  const Reference product = new shape_definition_representation(
      new product_definition(new product_origin_top, new label("top")), top);
  relate(top, other);
  EXPECT_EQ(other->getNumRelationships(), 0);
  const Reference<mapped_item> instance = instanceOf(top);
  // The instance ends up without a mapping source, so a traversal finds nothing to enter.
  EXPECT_EQ(instance->getMappingSource(), nullptr);
  EXPECT_TRUE(mark_finder(instance.get()).places.empty());
}

TEST(ShapeRepresentation, PointersBackEndWithTheirOwners) {
  // Counted outside the block, at whose end its references are gone. A relationship and an
  // assembly that still held each other would show up as a difference.
  const int numBefore = number_of_active_entities();
  {
    Shape assembly = newShape();
    const Reference related = relate(newShape(), assembly);
    Reference<model> owner = new model;
    owner->product.addProductShape(new shape_definition_representation(
        new product_definition(nullptr, new label("car")), assembly));
    EXPECT_EQ(assembly->getModel(), owner.get());
    // The end of the model also ends the shape definition that owned the shape; the shape lives on
    // through `assembly`.
    owner.reset();
    EXPECT_EQ(assembly->getShapeDefinitionRepr(), nullptr);

    // A plain representation is refused, so the relationship keeps its old assembly and still
    // doesn't hold it. That is why the reset below can end it.
    related->setRepresentation2(new representation(nullptr, assembly->getContextOfItems()));
    EXPECT_EQ(related->getRepresentation2(), assembly.get());
    assembly.reset();
    EXPECT_EQ(related->getRepresentation2(), nullptr);
  }
  EXPECT_EQ(number_of_active_entities(), numBefore);
}

TEST(Placement, ScalesInTheOwnFrameAndOutlastsTheHook) {
  const Shape part = newShape(), middle = newShape(), top = newShape();
  part->addItem(new mark(1));
  const Reference<mapped_item> instance = instanceOf(part, 10);
  middle->addItem(instance.get());
  const Reference placed = new shape_representation_relationship_with_transform(
      new label(""), new text(""), middle, top,
      new item_defined_transformation(new label(""), new text(""), new mark(0), new mark(100)));
  top->relateShapeRepresentation(placed);
  relate(part, top);
  // Without a hook both placements are the identity, so the mark at 1 is found at 1 in both ways:
  // directly in top, and through middle and the instance.
  EXPECT_EQ(mark_finder(top.get()).places, (std::vector<double>{1, 1}));

  instance->setScale(2);
  placed->setScale(3);
  set_item_defined_transform_hook(shiftBetweenMarks);
  // Through middle, the mark goes from 1 to 2 by the scale of the instance, to 12 by its shift, to
  // 36 by the scale of the relationship and to 136 by its shift. The direct way has no placement
  // and stays at 1.
  const std::vector<double> expected{1, (1 * 2 + 10) * 3 + 100};
  EXPECT_EQ(mark_finder(top.get()).places, expected);
  set_item_defined_transform_hook(nullptr);
  // No evaluation succeeds without the hook, yet the placements from the last traversal still
  // count.
  EXPECT_EQ(mark_finder(top.get()).places, expected);
  EXPECT_EQ(mark_finder(top.get()).scale, 6);

  ChangeLog log(*instance);
  instance->setScale(0, -1e-7, 2);
  double x, y, z;
  instance->getScale(x, y, z);
  EXPECT_EQ(Point(x, y, z), Point(1e-6, -1e-6, 2));
  EXPECT_FALSE(instance->isUniformScale());
  EXPECT_EQ(log.take(), "v0");
}

TEST(ProductDefinition, IsStored) {
  product_definition definition(new product_origin_system(new identifier("system")),
                                new label("car"));
  definition.setDescription(new text("red"));
  // The comparison goes by the listings, so it covers just what these write.
  EXPECT_EQ(listingOf(*TestPackets().copyOf(definition)), listingOf(definition));
}

}  // namespace
}  // namespace krModelDefn
