/*
 * Checks materials and what hangs below them: the visiting, saving and copying of slots, the
 * passing on of changes, the search through colour balances, the depth limit in reading and the
 * editing of layered shaders. The first test marks each part with a number and compares the order
 * in which an iterator meets them. Those on changes attach a ChangeLog once the objects are built,
 * then compare what each step adds; take also empties the log, so each expectation covers only the
 * steps since the last one.
 */
#include <gmock/gmock.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

// The material belongs to no model, so nothing here keeps its name unique.
kr::Reference<surface_material> newMaterial(const char* name) {
  return new surface_material(new label(name));
}

// Every slot holds its own number, counted in the order in which they are visited.
kr::Reference<surface_material> fullMaterial() {
  // Thirteen slots give fifteen numbers, 0 to 14, because two lie deeper: 9 is the alpha of the
  // transparency's constant and 11 a texture in the bump map's colour balance.
  const auto m = newMaterial("full");
  m->setShaderImplementation("own");
  m->setDiffuseValue(new constant_value_channel(0));
  m->getDiffuse(true)->setColour(new rgb_channel(1, 0, 0));
  m->getSpecular(true)->setColour(new rgb_channel(2, 0, 0));
  m->getSpecularExponent(true)->setValue(new constant_value_channel(3));
  m->getReflection(true)->setColour(new rgb_channel(4, 0, 0));
  m->getReflectivity(true)->setValue(new constant_value_channel(5));
  // A file texture carries its number as its file name, a constant as its value. Both kinds are
  // used so that both branches of an assignment are walked.
  m->getEccentricity(true)->setTexture(new file_texture_value_channel(u"6"));
  m->getSpecularRolloff(true)->setValue(new constant_value_channel(7));
  m->getTransparency(true)->setColour(new rgb_channel(8, 0, 0));
  m->getTransparency(true)->getColour()->setAlpha(new file_texture_value_channel(u"9"));
  m->setBumpMap(new file_texture_colour_channel(u"10"));
  m->getBumpMap()->setColourBalance(new colour_balance);
  m->getBumpMap()->getColourBalance()->setRGBAoffset(new colour_assignment);
  m->getBumpMap()->getColourBalance()->getRGBAoffset()->setTexture(
      new file_texture_colour_channel(u"11"));
  m->setDisplacementMap(new file_texture_colour_channel(u"12"));
  m->getEmission(true)->setColour(new rgb_channel(13, 0, 0));
  m->getAmbient(true)->setColour(new rgb_channel(14, 0, 0));
  return m;
}

std::string numbersOf(surface_material* material) {
  // Only channels add text; the hooks for assignments keep their empty bodies, so an assignment
  // shows up through its contents.
  struct Numbers : surface_material_iterator {
    using surface_material_iterator::surface_material_iterator;
    void visitFileTexture(file_texture_colour_channel* c) override {
      add(c->getFilename().asUTF8());
    }
    void visitFileTexture(file_texture_value_channel* c) override {
      add(c->getFilename().asUTF8());
    }
    void visitConstant(constant_value_channel* c) override {
      add(std::to_string(int(c->getValue())));
    }
    void visitConstant(rgb_channel* c) override {
      float red, green, blue;
      c->getRGB(red, green, blue);
      add(std::to_string(int(red)));
    }
    // Each number is followed by a space, the last one too, which is why the expected text ends in
    // one.
    void add(const std::string& number) { text += number + " "; }
    std::string text;
  } numbers(material);
  numbers.iterate();
  return numbers.text;
}

TEST(surface_material, EverySlotIsVisitedSavedAndCopied) {
  const auto original = fullMaterial(), copied = newMaterial("copy");
  const auto read = TestPackets().copyOf(*original);
  ASSERT_TRUE(read);
  copied->copyContentFrom(original.get());
  for (const auto& material : {original, read, copied})
    EXPECT_EQ(numbersOf(material.get()), "0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 ");
  // The listing covers more than the numbers do, so a field that is lost on the way through the
  // packets shows here.
  EXPECT_EQ(listingOf(*read), listingOf(*original));
  EXPECT_THAT(listingOf(*copied), testing::HasSubstr("name = copy"));
  EXPECT_EQ(numbersOf(nullptr), "");
}

TEST(surface_material, HearsAnAssignmentAsLongAsAnySlotHoldsIt) {
  const auto material = newMaterial("paint");
  const kr::Reference constant(new rgb_channel(1, 1, 1));
  const kr::Reference shared(new colour_assignment);
  shared->setColour(kr::Reference<colour_channel>(constant));
  material->setDiffuse(shared);
  material->setAmbient(shared);
  ChangeLog log(*material);
  // The assignment is still the diffuse one, so the material must go on hearing it: the alpha set
  // on the constant below travels through the shared assignment to the log.
  material->setAmbient(nullptr);
  EXPECT_EQ(log.take(), "v8 a5");
  constant->setAlpha(new constant_value_channel(1));
  EXPECT_EQ(log.take(), "a775");
  shared->setColour(kr::Reference<colour_channel>());
  EXPECT_EQ(log.take(), "");
}

TEST(colour_assignment, FindsOthersThroughBalances) {
  const kr::Reference a(new colour_assignment), b(new colour_assignment), c(new colour_assignment);
  const auto balanceOf = [](colour_assignment& assignment) {
    assignment.setTexture(new file_texture_colour_channel(u"x.png"));
    assignment.getTexture()->setColourBalance(new colour_balance);
    return assignment.getTexture()->getColourBalance();
  };
  // Builds a chain: the texture of a leads by its offset to b, and the texture of b by its factor
  // to c. So a finds c two steps away, while no assignment counts as referring to itself.
  balanceOf(*a)->setRGBAoffset(b);
  balanceOf(*b)->setRGBAmult(c);
  EXPECT_TRUE(a->references(b.get()) && a->references(c.get()));
  EXPECT_FALSE(a->references(a.get()) || b->references(a.get()) || c->references(a.get()));
}

TEST(colour_balance, DeepNestingInAFileIsCut) {
  // Parts are read from the inside out, and a balance that would be level 101 is dropped, after
  // which counting starts again at 0. Of 101 levels the outermost goes, leaving 0. Of 250 the
  // 101st and the 202nd go, and the 48 outside the latter remain.
  for (const auto& [written, expected] : {std::pair(100, 100), {101, 0}, {250, 48}}) {
    kr::Reference<texture_colour_channel> top = new file_texture_colour_channel(u"x.png");
    for (int i = 0; i < written; ++i) {
      const kr::Reference term(new colour_assignment);
      term->setTexture(top);
      // The former top moves inside: each round puts a new texture around it, so the last one made
      // is the outermost.
      top = new file_texture_colour_channel(u"x.png");
      top->setColourBalance(new colour_balance);
      top->getColourBalance()->setRGBAoffset(term);
    }
    const auto read = TestPackets().copyOf(*top);
    ASSERT_TRUE(read);
    int depth = 0;
    for (auto* at = read.get(); at->getColourBalance(); ++depth)
      at = at->getColourBalance()->getRGBAoffset()->getTexture();
    EXPECT_EQ(depth, expected);
  }
}

TEST(layered_shader, EditsKeepOrderAndConnections) {
  const auto a = newMaterial("a"), b = newMaterial("b"), c = newMaterial("c");
  // Null entries are not kept, neither here nor when appended: after b goes in at 1 the list is a,
  // b, a.
  layered_shader shader({a, nullptr, a});
  ChangeLog log(shader);
  shader.insertShader(1, b);
  shader.appendShader(nullptr);
  EXPECT_TRUE(shader.isEqual({a, b, a}));
  shader.eraseShader(0);
  shader.replaceShader(0, c);
  EXPECT_TRUE(shader.isEqual({c, a}));
  EXPECT_EQ(log.take(), "a5 a5 v8");
  // Two entries for three materials: b was replaced and is no longer heard, while a still is,
  // though one of its two places was erased.
  for (const auto& material : {a, b, c}) material->setShaderType("metal");
  EXPECT_EQ(log.take(), "a75 a75");

  layered_shader shorter({b});
  c->setShaderType("glass");
  // Copies by position into the materials already held: b stays in the list and takes over the
  // "glass" of c.
  shorter.copyContentFrom(&shader);
  EXPECT_EQ(b->getShaderType(), "glass");
  EXPECT_FALSE(shorter.isEqual(&shader));
}

}  // namespace
}  // namespace krModelDefn
