/*
 * Checks the conversion of settings for the tessellators, their way through a file and back, and
 * the messages they send and receive. Copies are made by writing settings to packets and reading
 * them again. The checks of listening clear the modified flag first, so that only the message sent
 * afterwards can raise it.
 */
#include <gmock/gmock.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/lod/tessellation_settings.h"
#include "modelbase/tpf/TestPackets.h"
#include "tessellation/TessellationProperties.h"

namespace krModelDefn {
namespace {

TEST(tessellation_settings, LengthsAreConvertedToTheModelsUnit) {
  tessellation_settings settings(new label("fine"));
  settings.setChordalDeviation(0.5);
  settings.setMaxChordLength(40);
  settings.setNormalTolerance(15);
  // Not a member of the enum, so the conversion must skip it and keep the default sample type, as
  // checked below.
  settings.setSampleType(tessellation_settings::sampleType(0));
  EXPECT_EQ(createTessellationProperties(&settings, 0.01)->getChordalDeviation(), 0.5);
  settings.setLinearUnit(new length_si_unit(si_milli));
  // There is a unit now, but a magnitude of -1 gives nothing to convert to, so the length stays as
  // it is.
  EXPECT_EQ(createTessellationProperties(&settings, -1)->getChordalDeviation(), 0.5);

  const auto properties = createTessellationProperties(&settings, 0.01);
  // 0.5 * 0.001 / 0.01, from millimetres to centimetres.
  EXPECT_DOUBLE_EQ(properties->getChordalDeviation(), 0.05);
  EXPECT_DOUBLE_EQ(properties->getMaxChordLength(), 4);
  EXPECT_EQ(properties->getNormalTolerance(), 15);
  const krTess::TessellationProperties defaults(krTess::TessellationProperties::kTessellationOn);
  EXPECT_EQ(properties->getSampleType(), defaults.getSampleType());
  EXPECT_EQ(properties->getMaxSpanSubdivisions(), defaults.getMaxSpanSubdivisions());
  EXPECT_FALSE(createTessellationProperties(nullptr, 1));
}

TEST(tessellation_settings, EverySetterCountsAndSurvivesAFile) {
  using Settings = tessellation_settings;
  // Each entry must set a value that differs from the default, or the comparison with the plain
  // settings would find no difference. A new setter needs an entry here.
  const std::function<void(Settings&)> changes[] = {
      [](Settings& s) { s.setTessellationType(tessellation_external); },
      [](Settings& s) { s.setIsTessellation(false); },
      [](Settings& s) { s.setIsAdaptive(false); },
      [](Settings& s) { s.setSampleType(Settings::SampleKnotValues); },
      [](Settings& s) { s.setNumSamples(4); },
      [](Settings& s) { s.setGenerateStrips(false); },
      [](Settings& s) { s.setChordalDeviation(1); },
      [](Settings& s) { s.setMaxChordLength(2); },
      [](Settings& s) { s.setMinChordLength(3); },
      [](Settings& s) { s.setNormalTolerance(4); },
      [](Settings& s) { s.setMaxSpanSubdivisions(5); },
      [](Settings& s) { s.setLinearUnit(new length_si_unit(si_centi)); }};
  const Settings plain(new label("level"));
  for (const auto& change : changes) {
    Settings settings(new label("level"));
    change(settings);
    // Asked of the changed settings on purpose: the plain ones have no unit and would accept the
    // one set by the last entry.
    EXPECT_FALSE(settings.equivalent(plain, true));
    const auto copy = TestPackets().copyOf(settings);
    ASSERT_TRUE(copy);
    EXPECT_TRUE(settings.equivalent(*copy, true) && copy->isModified());

    Settings other(new label("other"));
    ChangeLog log(other);
    other.assign(settings);
    // One message for a whole assignment, also when the unit is replaced.
    EXPECT_EQ(log.take(), "v6");
    EXPECT_TRUE(settings.equivalent(other, false) && !settings.equivalent(other, true));
  }
  EXPECT_FALSE(TestPackets().copyOf(plain)->isModified());
  EXPECT_THAT(listingOf(plain), testing::HasSubstr("rel max chord length = unset"));
}

TEST(tessellation_settings, HearOnlyTheirPresentUnit) {
  const kr::Reference unit(new length_si_unit(si_milli));
  tessellation_settings settings(nullptr);
  const auto isHeard = [&] {
    settings.clearModified();
    value_modification change(unit.get(), value_changed);
    unit->sendMessage(change);
    return settings.isModified();
  };
  settings.setLinearUnit(unit);
  EXPECT_TRUE(isHeard());
  // Raises the flag itself, but isHeard clears it before the unit speaks.
  settings.setToDefault();
  EXPECT_FALSE(isHeard());
  settings.setLinearUnit(unit);
  // The source has no unit, so assigning it must cut the connection too.
  settings.assign(tessellation_settings(nullptr));
  EXPECT_FALSE(isHeard());
}

}  // namespace
}  // namespace krModelDefn
