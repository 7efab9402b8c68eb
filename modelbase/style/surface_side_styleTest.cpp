/*
 * Checks that styles report changes to their watchers and survive being written to packets and
 * read back. The tests lean on helpers: copyOf returns what comes back from the packets, listingOf
 * gives an entity's dump as text, and ChangeLog collects change messages until take returns and
 * clears them. Comparing two listings covers the listed fields at once; what a listing leaves out
 * is compared separately.
 */
#include <gmock/gmock.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/style/point_style.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

using testing::HasSubstr;

// Nests the colour two levels deep, so a change to it has several steps to climb. A null colour
// still yields a fill style.
kr::Reference<surface_side_style> filledWith(colour* filling) {
  return new surface_side_style(
      kr::Reference(new fill_area_style(new fill_area_style_colour(filling))));
}

TEST(curve_style, FontsFromNamesAndPatterns) {
  using enum limited_curve_font;
  EXPECT_EQ(createLimitedCurveFontFromName(u"chain_double_dash"), chain_double_dash);
  // The capital letter keeps this name from matching, and an unknown name falls back to
  // continuous.
  EXPECT_EQ(createLimitedCurveFontFromName(u"Dashed"), continuous);
  EXPECT_EQ(createLimitedCurveFontFromPattern(0, 0), continuous);
  EXPECT_EQ(createLimitedCurveFontFromPattern(1, 1), dashed);
  EXPECT_EQ(createLimitedCurveFontFromPattern(1, 2), dotted);
}

TEST(point_style, UnknownMarkerIsReadAsADot) {
  point_style style;
  style.setMarkerSize(3);
  style.setMarkerColour(new colour_rgb(0, 1, 0));
  style.setMarkerType(marker_type::triangle);
  EXPECT_EQ(listingOf(*TestPackets().copyOf(style)), listingOf(style));
  style.setMarkerType(marker_type(7));
  EXPECT_THAT(listingOf(style), HasSubstr("marker_type = unknown"));
  EXPECT_EQ(TestPackets().copyOf(style)->getMarkerType(), marker_type::dot);
}

TEST(surface_side_style, ChangesClimbOnceForEachUse) {
  const kr::Reference filling(new colour_rgb(1, 0, 0));
  const kr::Reference lines(new curve_style);
  const auto style = filledWith(filling.get());
  const surface_style_usage usage(surface_side::both, style);
  ChangeLog log(usage), own(*style);

  filling->setRGB(0, 0, 1);
  // One entry, although the message passed through both fill objects and the style on its way to
  // the usage.
  EXPECT_EQ(log.take(), "a77775");
  // Drops what the colour change left in this log, so that the next take shows the setters alone.
  own.take();
  style->setBoundaryStyle(lines);
  style->setSilhouetteStyle(lines);
  style->setName(new label("skin"));
  EXPECT_EQ(own.take(), "v8 a5 v8 a5 a0");
  lines->setCurveWidth(2);
  // The same curve style now fills two slots, and one change to it is reported once for each.
  EXPECT_EQ(own.take(), "a75 a75");
  style->setBoundaryStyle(nullptr);
  lines->setCurveWidth(3);
  // The first two entries come from clearing the slot. After that a single use is left, hence a
  // single a75.
  EXPECT_EQ(own.take(), "v8 a5 a75");
}

TEST(surface_side_style, NothingOfItIsLostInAFile) {
  const auto style = filledWith(new colour_rgb(0.5, 0, 1));
  // Each call makes a separate style with its own width, so one that came back in the wrong slot
  // would be noticed. Silhouette and segmentation stay empty to cover gaps between the slots.
  const auto lines = [](double width) {
    const kr::Reference result(new curve_style);
    result->setCurveWidth(width);
    result->setCurveFont(limited_curve_font::chain_double_dash);
    return result;
  };
  style->setBoundaryStyle(lines(1));
  style->setControlGridStyle(lines(2));
  style->setParameterLineStyle(lines(3));
  // The counts differ from the default of 2, and the flag below from its default of true, so a
  // value that wasn't read would show. They are listed only because a parameter line style is set.
  style->setDirectionCount(4, 5);
  style->setDirectionCountSurface(false);
  style->setLayeredShader(new layered_shader({new surface_material(new label("paint"))}));
  style->setTextureMapping(new texture_mapping);
  texture_mapping& mapping = *style->getTextureMapping();
  mapping.setTransform(krLinear::AffineMatrix(3.0));
  mapping.setProjection(texture_projection(2));
  mapping.setWrap(wrap_clamp, wrap_none);
  const surface_style_usage usage(surface_side::negative, style);

  const auto copy = TestPackets().copyOf(usage);
  ASSERT_TRUE(copy);
  EXPECT_EQ(listingOf(*copy), listingOf(usage));
  EXPECT_THAT(listingOf(*copy), HasSubstr("direction count full surface = false"));
  EXPECT_EQ(copy->getStyle()->getControlGridStyle()->getCurveWidth(), 2);
  // The listing has no entry for the mapping, so it is compared directly. The next line makes sure
  // that equality doesn't hold for just any two mappings.
  EXPECT_TRUE(*copy->getStyle()->getTextureMapping() == mapping);
  EXPECT_FALSE(texture_mapping() == mapping);
  ChangeLog log(*copy);
  const_cast<curve_style*>(copy->getStyle()->getControlGridStyle())->setCurveWidth(3);
  EXPECT_EQ(log.take(), "a775");
}

TEST(surface_side_style, PartsMayBeMissing) {
  // The fill exists but has no colour, so getRGB ends at the fill and returns false.
  const auto copy = TestPackets().copyOf(*filledWith(nullptr));
  ASSERT_TRUE(copy);
  double red, green, blue;
  EXPECT_FALSE(copy->getRGB(red, green, blue));
  const surface_style_usage empty(surface_side::both, nullptr);
  EXPECT_THAT(listingOf(*TestPackets().copyOf(empty)), HasSubstr("surface_side = both"));
}

}  // namespace
}  // namespace krModelDefn
