/*
 * Tests how changes climb from parts to owners, how connections end, what a dump lists, how a
 * collection follows its items, and in which order a traversal visits. Most tests build small
 * graphs of `node` and compare a short text with the expected one: ChangeLog spells out the chain
 * of each change, and the Traversal fixture writes a letter on entering a node and a mark on
 * leaving it. A wrong order, a missing step or a doubled connection thus shows up in the text.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/entity/entity.h"
#include "modelbase/entity/entity_ptr_collection.h"
#include "modelbase/entity/part.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {
namespace {

using kr::Reference;

// Its entity doesn't lie at its own address, as with all geometry.
struct node : virtual entity {
  using entity::connectSignals;
  using entity::disconnectSignals;
  using entity::listenTo;
  using entity::sendChange;

  explicit node(char letter = '?') : letter(letter) {}
  void count(value_modification&) { ++numCounted; }

  void traverse_internal(traversal_base& t) override { t.traverse(first.get()); }
  void traverse_container(traversal_base& t) override {
    for (const auto& member : members) t.traverse(member.get());
  }
  void traverse_assembly(traversal_base& t) override { t.traverse(second.get()); }
  // The matrix must not change between entering and leaving: the identity test decides both times,
  // and a push needs its pop.
  bool traverse_xform(traversal_base& t, bool entering) override {
    if (matrix.isIdentity()) return false;
    entering ? t.xform.pushTransform(this, matrix) : t.xform.popTransform(this);
    return true;
  }

  char letter;
  int numCounted = 0;
  part<node> first, second;
  part_list<node> members;
  transformation_matrix matrix;
};

struct special_node : node {
  using node::node;
};

// The top holds the leaf directly and also through the middle, so it reports one change twice.
// With mesh_changed as 5 and value_changed as 0, the direct way gives "05" and the longer one
// "005"; appearance likewise gives "76" and "776".
TEST(Entity, ChangesClimbToEveryOwner) {
  const int numBefore = number_of_active_entities();
  {
    const Reference<node> top = new node, middle = new node, leaf = new node;
    middle->first.set(*middle, leaf);
    top->first.set(*top, middle);
    top->members.append(*top, leaf);
    EXPECT_EQ(number_of_active_entities(), numBefore + 3);
    ChangeLog log(*top);
    leaf->sendChange(mesh_changed);
    leaf->sendChange(switch_changed);
    EXPECT_EQ(log.take(), "v05 v005 a76 a776");
    EXPECT_EQ(log.lastOrigin(), leaf.get());

    // The chain here runs from the middle to the leaf, so the top isn't in it.
    value_modification root(leaf.get(), mesh_changed), wrapped(middle.get(), root, value_changed);
    EXPECT_TRUE(wrapped.entityPresent(leaf.get()));
    EXPECT_FALSE(wrapped.entityPresent(top.get()));
  }
  EXPECT_EQ(number_of_active_entities(), numBefore);
}

TEST(Entity, EachRoleHasItsOwnConnection) {
  const Reference<node> shared = new node;
  Reference<node> owner = new node;
  owner->first.set(*owner, shared);
  owner->second.set(*owner, shared, &node::count);
  for (int i = 0; i < 40; ++i) owner->members.append(*owner, shared);  // they move as it grows
  while (owner->members.size() > 1) owner->members.erase(0);
  ChangeLog log(*owner);

  // Replacing sends "v8" and ends the first role alone. disconnectSignals doesn't touch the
  // connections that parts made. What remains is `second`, whose values go to `count`, and one
  // member: a value is passed on once, as "v00", but an appearance twice, as "a70 a70".
  owner->first.replace(*owner, nullptr);
  owner->disconnectSignals(shared.get());
  shared->sendChange(value_changed);
  shared->sendChange(name_changed);
  EXPECT_EQ(log.take(), "v8 v00 a70 a70");
  EXPECT_EQ(owner->numCounted, 1);

  owner->connectSignals(shared.get());
  owner.reset();
  EXPECT_FALSE(shared->valueSignal.isConnected() || shared->appearanceSignal.isConnected());
}

// Both owners use the same slot on the same signal, so the object has to tell them apart; `other`
// must go on counting.
TEST(Entity, DisconnectingFindsTheSlotsOfDerivedClasses) {
  const Reference<node> owner = new node, other = new node, source = new node;
  owner->listenTo(source->valueSignal, &node::count);
  other->listenTo(source->valueSignal, &node::count);
  owner->disconnectSignals(source.get());
  source->sendChange(value_changed);
  EXPECT_EQ(owner->numCounted, 0);
  EXPECT_EQ(other->numCounted, 1);
}

TEST(DumpFile, NumbersLinesAndPointsBack) {
  const krOS::TestFolder folder;
  const Reference<label> name = new label("wheel");
  name->setStepID(7);
  dump_file file;
  EXPECT_FALSE(file.open(folder.path(u"missing/dump")));
  ASSERT_TRUE(file.open(folder.path(u"dump")));
  file.header();
  name->dump(file, 0, nullptr);
  EXPECT_FALSE(name->dump(file, 3, "name"));
  file.close();
  const std::regex varying("0x[0-9A-F]{16}|at: .{24}");
  EXPECT_EQ(std::regex_replace(krOS::readFile(folder.path(u"dump")), varying, "*"),
            "00001:------------------------------------------------\n"
            "00002:ModelDefn dump file *\n"
            "00003:\n"
            "00004:- entity class krModelDefn::label (refs = 1, ptr = *, id = 7)\n"
            "00005:|   shared_istring = \"wheel\"\n"
            "00006:|   |   entity class krModelDefn::label \"name\" (refs = 1, ptr = *, id = 7)"
            " written on line 4\n");
}

// The file is never opened, yet it notes entities. The second emplace destroys the first node and
// builds another at the same address; unless the end of the first is noticed, the new one would
// pass for already listed.
TEST(DumpFile, ListsWhatLiesWhereAnotherWas) {
  dump_file file;
  std::optional<node> place;
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(place.emplace().dump(file, 0, nullptr)) << i;
}

struct node_set : named_entity_ptr_collection {
  using named_entity_ptr_collection::addItemToCollection;
  using named_entity_ptr_collection::removeItemFromCollection;
  bool isItemValid(const entity* item) const override { return dynamic_cast<const node*>(item); }
};

// Four "v7" come from three new items and one duplicate, which is announced but not stored. The
// label is refused silently, "a0" is the new name, and the item that dies leaves without a
// message: 3 - 1 = 2.
TEST(EntityCollection, FollowsTheLivesOfItsItems) {
  Reference<node> items[] = {new node, new node, new node};
  const Reference<label> name = new label("set");
  Reference<node_set> set = new node_set;
  ChangeLog log(*set);
  for (const auto& item : items) set->addItemToCollection(item.get());
  set->addItemToCollection(items[0].get());
  set->addItemToCollection(name.get());
  set->setName(name);
  items[1].reset();
  EXPECT_EQ(log.take(), "v7 v7 v7 v7 a0");
  EXPECT_EQ(set->getNumItems(), 2);

  // Removes the item at hand before next(), which the iterator has to survive.
  for (named_entity_ptr_collection_iterator i(set.get()); i.valid(); i.next())
    set->removeItemFromCollection(i.getItem());
  EXPECT_EQ(log.take(), "v7 v7");
  EXPECT_NE(listingOf(*set).find("start of items for \n|   <empty>\n"), std::string::npos);

  // One item was removed earlier and the other is still inside when the set dies; neither may keep
  // a connection to it.
  set->addItemToCollection(items[2].get());
  set.reset();
  EXPECT_FALSE(items[0]->destroySignal.isConnected() || items[2]->destroySignal.isConnected());
}

// a is built from b, contains c, which contains d, and e, and has f assembled below it.
class Traversal : public testing::Test, public traversal_base {
 public:
  // The mark is a template argument because a slot receives nothing but the entity.
  template <char kMark>
  void note(entity*) {
    text += kMark;
  }

 protected:
  Traversal() {
    a->first.set(*a, new node('b'));
    a->members.append(*a, c);
    a->members.append(*a, new node('e'));
    a->second.set(*a, new node('f'));
    c->members.append(*c, new node('d'));
    on(callback.every(), &Traversal::enter);
    on(callback.post_every(), &Traversal::note<')'>);
  }

  void on(traversal_callback::visit_signal& signal, void (Traversal::*slot)(entity*)) {
    signal.addCallback(new krRTB::MemberFunction(this, slot), signalClient);
  }
  void enter(entity* visited) {
    // A static_cast can't lead down from a virtual base. The letter is written before the action
    // runs, so it appears even when the action stops the walk.
    text += dynamic_cast<node*>(visited)->letter;
    if (text.back() == letter) action();
  }
  void postTraverseSanityTest() override { text += '.'; }

  // Watches for the node `at` and runs `does` on entering it; the default 0 matches no node. The
  // text is emptied for the next walk.
  std::string walk(char at = 0, std::function<void()> does = {}) {
    letter = at, action = does;
    traverse(a.get());
    return std::exchange(text, {});
  }

  const Reference<node> a = new node('a'), c = new special_node('c');
  std::string text;
  char letter = 0;
  std::function<void()> action;
};

TEST_F(Traversal, GoesWhereItIsTold) {
  EXPECT_EQ(walk(), "a).");
  container.enable();
  EXPECT_EQ(walk(), "acd))e)).");
  // With all three enabled, what a node is built from comes first, then its contents, then what is
  // assembled below it.
  internal.enable();
  assembly.enable();
  EXPECT_EQ(walk(), "ab)cd))e)f)).");
  // Pruning at c skips d, but c is still left with its own mark and the walk goes on to e.
  EXPECT_EQ(walk('c', [&] { prune(); }), "ab)c)e)f)).");
  // Invalidating at d skips e and f, though d, c and a are still left in order. Until reset,
  // further walks visit nothing.
  EXPECT_EQ(walk('d', [&] { invalidate(); }), "ab)cd))).");
  EXPECT_EQ(walk(), "");
  reset();

  on(callback.unHandledType(), &Traversal::note<'?'>);
  // Pruning in the callback for every entity also keeps "?" from being written for a.
  EXPECT_EQ(walk('a', [&] { prune(); }), "a).");
  on(callback.type(typeid(special_node)), &Traversal::note<'<'>);
  on(callback.post_type(typeid(special_node)), &Traversal::note<'>'>);
  // c has callbacks for its type, so it gets "<" and ">" where the others get "?".
  EXPECT_EQ(walk(), "a?b?)c<d?))>e?)f?)).");
}

TEST_F(Traversal, InnerTransformsActFirst) {
  a->matrix.setTransform(krLinear::AffineMatrix().scale(2));
  c->matrix.setTransform(krLinear::AffineMatrix().translate(1, 0, 0));
  container.enable();
  xform.enable();
  krLinear::Point moved;
  walk('d', [&] {
    // At d, whose matrix is the identity, -1 is the transform of c together with that of a. The
    // shift acts first: (1, 1, 1) becomes (2, 1, 1), then doubled (4, 2, 2). The other order would
    // give (3, 2, 2).
    moved = krLinear::Point(1, 1, 1) * xform.getTransform(-1).getMatrix();
    EXPECT_EQ(xform.getLocalTransform(-1).getMatrix(), c->matrix.getMatrix());
    EXPECT_EQ(xform.getEntity(0), a.get());
    EXPECT_EQ(getPath()->getPrevious()->getItem(), c.get());
    EXPECT_EQ(getDepth(), 3);
    invalidate();
  });
  EXPECT_EQ(moved, krLinear::Point(4, 2, 2));
  // Though the walk was broken off at d, the transforms and the path must have been taken down
  // again.
  EXPECT_TRUE(xform.getTransform(-1).isIdentity());
  EXPECT_EQ(getPath(), nullptr);
}

}  // namespace
}  // namespace krModelDefn
