/*
 * Checks units, measures and tolerance tables by what a caller can see of them.
 * TestPackets::copyOf stores an object and reads it back, so one expectation covers both making
 * and storing it. ChangeLog notes what an object announces, and take() gives that as text. Several
 * tests fix the fallback rules: which value is used when a unit or tolerance is absent or out of
 * range.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/measure/tolerance_table.h"
#include "modelbase/measure/unit.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

using kr::Reference;

TEST(Unit, IsMadeFromItsNameAndStored) {
  // "own" is what the unit calls itself, and "common" is what name_of_length_unit calls its
  // magnitude, empty if that length isn't in its list. A conversion unit has a single name, so its
  // abbreviation is still "INCH".
  const struct {
    const char* given;
    double metres;
    const char *own, *common;
  } cases[] = {{"Meters", 1, "m", "m"},         {"MM", 0.001, "mm", "mm"},
               {"km", 1000, "Km", "km"},        {"microns", 1e-6, "um", ""},
               {"in", 0.0254, "INCH", "in"},    {"Feet", 0.3048, "FOOT", "ft"},
               {"yards", 0.9144, "YARD", "yd"}, {"mile", 1609.344, "MILE", "mi"},
               {"nmile", 1852, "NMILE", ""}};
  TestPackets file;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.given);
    const Reference<length_unit> unit = file.copyOf(*create_length_unit(c.given));
    EXPECT_DOUBLE_EQ(unit->evalMagnitude(), c.metres);
    EXPECT_STREQ(unit->getUnitName(true)->asUTF8(), c.own);
    EXPECT_STREQ(name_of_length_unit(unit.get(), true).asChar(), c.common);
  }
  for (const char* unknown : {"", "s", "inches"}) EXPECT_FALSE(create_length_unit(unknown));
  EXPECT_EQ(unit_conversion_factor(create_length_unit("mm").get(), create_length_unit("m").get()),
            1000);
  // A prefix of 42 comes back as no prefix and doesn't make the unit unreadable.
  EXPECT_EQ(file.copyOf(length_si_unit(static_cast<si_prefix>(42)))->getSIPrefix(), si_no_prefix);
}

TEST(Unit, OneThatCannotBeEvaluatedIsLeftOutOfItsTable) {
  Reference<length_unit> endless = create_length_unit("m");
  // 200 links are twice what endsSoon lets pass. With a factor of 1 each, the unit would come to 1
  // metre, so the 0.001 expected below can't be its own magnitude but is the default millimetre.
  for (int i = 0; i < 200; ++i)
    endless = new length_conversion_unit(
        new label("X"), new length_measure_with_unit(new length_measure(1), endless));
  const Reference<length_unit> cases[] = {
      endless, new length_conversion_unit(new label("X"), nullptr),
      new length_conversion_unit(new label("X"),
                                 new length_measure_with_unit(new length_measure(1), nullptr))};
  for (const auto& unit : cases) {
    tolerance_table table;
    table.setLengthUnit(unit);
    EXPECT_EQ(TestPackets().copyOf(table)->getLengthUnit()->evalMagnitude(), 0.001);
  }
}

TEST(Measure, AnnouncesItsValueAndStaysPositive) {
  // Zero and -3 both end as 1e-6, and the two calls of set give two entries in the log. The plain
  // parameter_value below keeps its -4.
  positive_length_measure radius(0.0);
  EXPECT_EQ(radius.eval(), 1e-6);
  ChangeLog log(radius);
  radius.set(-3);
  EXPECT_EQ(radius.eval(), 1e-6);
  radius.set(2);
  EXPECT_EQ(log.take(), "v0 v0");
  TestPackets file;
  EXPECT_EQ(file.copyOf(radius)->eval(), 2);
  EXPECT_EQ(file.copyOf(positive_plane_angle_measure(3))->eval(), 3);
  EXPECT_EQ(file.copyOf(parameter_value(-4))->eval(), -4);
}

TEST(ToleranceTable, FallsBackOnTheDefaults) {
  const int numBefore = number_of_active_entities();
  tolerance_table table;
  EXPECT_EQ(table.getG1Tolerance(), 0.08726646259971647);
  // The one new entity is the table itself: getting a default leaves no other behind.
  EXPECT_EQ(number_of_active_entities(), numBefore + 1);
  EXPECT_EQ(table.getDisplayLengthUnit()->evalMagnitude(), 0.001);
  EXPECT_TRUE(table.getShrinkTrimSurfaces() && !table.getArcLengthParam() &&
              !table.getUseTovraFitter());

  ChangeLog log(table);
  // The setters differ in what they do with low values: the fit tolerance of -5 ends as 1e-6, the
  // trim gap of 0 is kept, and the G2 tolerance of -1 ends as 0.1, not as the 0.5 set before.
  table.setFitTolerance(-5);
  table.setTrimGap(0);
  table.setG2Tolerance(0.5);
  table.setG2Tolerance(-1);
  table.setPlaneAngleUnitToDegree();
  EXPECT_EQ(log.take(), "v1 v1 v1 v1");
  EXPECT_EQ(table.getFitTolerance(), 1e-6);
  EXPECT_EQ(table.getTrimGap(), 0);
  EXPECT_EQ(table.getG2Tolerance(), 0.1);
  EXPECT_DOUBLE_EQ(plane_angle_measure(90).evalAsRadians(table.getPlaneAngleUnit()),
                   std::numbers::pi / 2);
}

TEST(ToleranceTable, ADefaultLengthIsTheSameInEveryUnit) {
  tolerance_table table;
  EXPECT_EQ(table.getFitTolerance(), 0.1);
  // The default lengths are fixed in millimetres and given in the table's unit: 0.1 mm reads as
  // 0.0001 in metres. The angle tolerance doesn't depend on the length unit.
  for (const auto& [unit, millimetres] : {std::pair("m", 1000.0), {"in", 25.4}}) {
    table.setLengthUnit(create_length_unit(unit));
    EXPECT_DOUBLE_EQ(table.getFitTolerance() * millimetres, 0.1);
    EXPECT_DOUBLE_EQ(table.getTrimFit() * millimetres, 0.01);
    EXPECT_DOUBLE_EQ(table.getTrimGap() * millimetres, 1);
    EXPECT_EQ(table.getG1Tolerance(), defaultToleranceTable().getG1Tolerance());
  }
}

TEST(ToleranceTable, AListenerMayPutItBack) {
  struct Keeper {
    void restore(value_modification&) {
      // This runs inside the table's own signal, and the assignment raises that signal again.
      // Calls that change nothing must stay silent, or restore would call itself without end.
      table = wanted;
      table.setLengthUnit(create_length_unit("in"));
      table.setPlaneAngleUnitToDegree();
    }
    tolerance_table table, wanted;
    krRTB::SignalClient client;
  } keeper;
  keeper.wanted.setLengthUnit(create_length_unit("in"));
  ChangeLog log(keeper.table);
  keeper.table.valueSignal.addCallback(new krRTB::MemberFunction(&keeper, &Keeper::restore),
                                       keeper.client);
  keeper.table.setLengthUnit(create_length_unit("ft"));
  keeper.table.setTrimFit(3);
  EXPECT_EQ(log.take(), "v1 v1 v1 v1");  // each change and its answer
  EXPECT_DOUBLE_EQ(keeper.table.getLengthUnit()->evalMagnitude(), 0.0254);
  EXPECT_FALSE(keeper.table.isTrimFitSet());
}

TEST(ToleranceTable, IsCopiedStoredAndListed) {
  tolerance_table table;
  table.setPlaneAngleUnitToDegree();
  table.setDisplayLengthUnit(create_length_unit("ft"));
  table.setDisplayAngularUnitInDegree(false);
  table.setG1Tolerance(std::numbers::pi);
  table.setArcLengthParam(true);
  table.setShrinkTrimSurfaces(false);
  table.setUseTovraFitter(true);
  // Copied by the constructor first and then through a packet, so the expectations below cover
  // both ways.
  const Reference<tolerance_table> read = TestPackets().copyOf(tolerance_table(table));
  EXPECT_TRUE(read->getUseTovraFitter() && !read->isDisplayAngularUnitInDegree());
  EXPECT_TRUE(*read->getDisplayLengthUnit()->getUnitName(false) == "FOOT");
  // Settings that the listing doesn't show are checked above. The factor 0.017453 is pi / 180, one
  // degree in radians.
  EXPECT_EQ(listingOf(*read), R"(- entity tolerance_table
|     entity plane_angle_conversion_unit "plane angle unit"
|   |   entity label "name"
|   |     shared_istring = "DEGREE"
|   |   entity plane_angle_measure_with_unit "conversion_factor"
|   |     entity plane_angle_measure
|   |   |   value = 0.017453
|   |   |   entity plane_angle_si_unit
|   |   |     prefix: (none) name: radian
|   G1 tolerance = 3.141593 (180.000000 deg)
|   shrink trim surfaces = false
|   use arc-length parameterization = true
)");
}

}  // namespace
}  // namespace krModelDefn
