/*
 * Checks that lights come back from a packet unchanged and that a light_replica follows its parent
 * and its transformation. TestPackets does the writing and reading; then listings, positions and
 * parents of the copies are compared. `shift` serves as a transformation whose effect is easy to
 * work out: it adds m_x to the x of a point.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/light/light.h"
#include "modelbase/light/light_replica.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

using kr::Reference;
using krLinear::Point;

class shift : public transformation_operator {
 public:
  int dim() const override { return 3; }
  void set(double x) {
    // The new value and the stale mark come before the message, so that a listener that asks for
    // the matrix at once gets the new one.
    m_x = x;
    m_upToDate = false;
    sendChange(value_changed);
  }

 private:
  void updateMatrix() const override {
    if (!m_upToDate) m_matrix.setTransform(krLinear::AffineMatrix().translate(m_x, 0, 0));
    m_upToDate = true;
  }

  double m_x = 0;
};

Point positionOf(const light_replica& replica) {
  Point position;
  replica.evalPosition(position);
  return position;
}

TEST(Light, EveryKindIsStored) {
  const Reference spot = new spot_light;
  spot->setPosition({1, 2, 3});
  spot->setShadows(true);
  spot->setDecay(2);
  spot->setDirection({4, 5, 6});
  spot->setSpread(30);
  spot->setBlendOffset(7);
  spot->setUpDirection({0, 1, 0});
  const Reference linear = new linear_light;
  linear->setLongAxis({7, 8, 9});
  linear->setCutOff(3);
  const Reference ambient = new ambient_light;
  ambient->setAmbientShade(0.25);
  const Reference volume = new volume_light;
  volume->lightShape() = volume_light::volume_light_shape{2};

  TestPackets file;
  const Reference<light> lights[] = {
      spot, linear, ambient, volume, new area_light, new point_light, new directional_light};
  for (const auto& original : lights) {
    // Values unlike the defaults, so that one lost on the way can't be made good by the default of
    // the copy.
    original->setName(new label("lamp"));
    original->setColour(0.1, 0.2, 0.3);
    original->setIntensity(4);
    original->enable(false);
    const Reference<light> read = file.copyOf(*original);
    EXPECT_EQ(listingOf(*read), listingOf(*original));
    EXPECT_TRUE(*read->getName() == "lamp");
  }
  EXPECT_EQ(file.copyOf(*spot)->getUpDirection(), spot->getUpDirection());
  EXPECT_EQ(file.copyOf(*spot)->getDecay(), 2);
}

TEST(LightReplica, FollowsItsParentAndItsTransformation) {
  Reference parent = new point_light;
  parent->setPosition({1, 2, 3});
  const Reference moved = new shift;
  light_replica replica(parent.get(), moved), second(&replica, moved);
  ChangeLog log(replica);
  moved->set(5);
  EXPECT_EQ(positionOf(replica), Point(6, 2, 3));
  // Of the three changes one is passed on. 5 came before any evaluation; 6 follows the one in
  // positionOf and is sent; 7 finds m_isEvaluated already cleared.
  moved->set(6);
  moved->set(7);
  EXPECT_EQ(log.take(), "v00");
  EXPECT_EQ(positionOf(replica), Point(8, 2, 3));

  // `second` hangs below `replica`, so this link would close a ring and is refused.
  replica.replaceLight(&second);
  EXPECT_EQ(replica.getParentLight(), parent.get());
  // The replica holds a bare pointer, so this ends the light, and parentDestroyed clears m_parent.
  parent.reset();
  EXPECT_EQ(replica.getParentLight(), nullptr);
  EXPECT_EQ(second.dim(), 3);
}

TEST(LightReplica, IsStoredBeforeOrAfterItsParent) {
  point_light parent;
  const Reference moved = new shift;
  moved->set(5);
  // Not evaluated before it is written, so the copy has to work out 0 + 5 from its own parent and
  // matrix.
  const light_replica replica(&parent, moved);
  for (const bool parentFirst : {false, true}) {
    TestPackets file;
    file.write([&](tpf_write_interface& out) {
      if (parentFirst) parent.writeTPF(out, true);
      out.writePart(&replica);
      out.writePart(&parent);
    });
    const auto read = [](tpf_read_interface& in) {
      const auto* const copy = in.readReference<light_replica>();
      EXPECT_EQ(copy->getParentLight(), in.readReference<light>());
      EXPECT_EQ(positionOf(*copy), Point(5, 0, 0));
    };
    EXPECT_EQ(file.read(read), tpfOk);
  }
}

TEST(LightReplica, ALongChainInAFileIsCutInAnyOrder) {
  constexpr int kCount = 500;
  std::vector<Reference<light_replica>> chain;
  for (int i = 0; i < kCount; ++i)
    chain.push_back(new light_replica(i > 0 ? chain.back().get() : nullptr, nullptr));
  // These strides share no factor with 500, so each replica is written once. 1 puts parents first;
  // 499 gives 0, 499, 498 and so on, children first after the start; 7 gives 0, 7 up to 497, then
  // 4.
  for (const int stride : {1, kCount - 1, 7}) {
    TestPackets file;
    file.write([&](tpf_write_interface& out) {
      for (int i = 0; i < kCount; ++i) out.writePart(chain[i * stride % kCount].get());
    });
    int longest = 0;
    file.read([&](tpf_read_interface& in) {
      for (int i = 0; i < kCount; ++i) {
        int links = 0;
        const light* at = in.readReference<light_replica>();
        while ((at = static_cast<const light_replica*>(at)->getParentLight())) ++links;
        longest = std::max(longest, links);
      }
    });
    // Exactly the limit of replica_chains: a smaller number would mean that links were dropped
    // without need.
    EXPECT_EQ(longest, 100) << stride;
  }
}

TEST(LightReplica, ARingInAFileIsCut) {
  const light_replica a(nullptr, nullptr), b(&a, nullptr);
  TestPackets file;
  file.write([&](tpf_write_interface& out) {
    // The packet of b, under the number of its parent.
    out.startPacket(typeid(light_replica), static_cast<const entity*>(&a));
    b.writeDataToTPF(out);
    out.endPacket();
    out.writeReference(&a);
  });
  const auto read = [](tpf_read_interface& in) {
    // The copy names itself as its parent. admit() refuses that link, and the file still reads
    // with tpfOk.
    EXPECT_EQ(in.readReference<light_replica>()->getParentLight(), nullptr);
  };
  EXPECT_EQ(file.read(read), tpfOk);
}

}  // namespace
}  // namespace krModelDefn
