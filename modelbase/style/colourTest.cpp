/*
 * Sends colours through packets and checks that the copies have the expected names and components,
 * and that a listing shows the numbers in its fixed format.
 */
#include <gmock/gmock.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/style/colour.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

TEST(colour, ValuesAndNamesSurviveAFile) {
  const struct {
    kr::Reference<colour> original;
    const char16_t* name;
    // What the copy must have, after clamping: -0.5 and 2 went in and 0 and 1 come out.
    double red, green, blue;
  } cases[] = {{new colour_rgb(new label("odd"), -0.5, 0.5, 2), u"odd", 0, 0.5, 1},
               {new pre_defined_colour(u"MaGenta"), u"magenta", 1, 0, 1},
               {new pre_defined_colour(u"orange"), u"red", 1, 0, 0},
               {new pre_defined_colour(pre_defined_colour::cyan), u"cyan", 0, 1, 1}};
  for (const auto& c : cases) {
    const kr::Reference<colour> copy = TestPackets().copyOf(*c.original);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->getName()->asIString(), c.name);
    EXPECT_TRUE(copy->isSameRGB(c.red, c.green, c.blue, 1e-15));
    // Off by exactly the tolerance, which must not count as the same.
    EXPECT_FALSE(copy->isSameRGB(c.red, c.green, c.blue + 0.25, 0.25));
  }
  // Pins the text literally: red has six decimals, the others four.
  EXPECT_THAT(listingOf(*cases[0].original),
              testing::HasSubstr("(red, green, blue) = (0.000000, 0.5000 1.0000)"));
}

}  // namespace
}  // namespace krModelDefn
