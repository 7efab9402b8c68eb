#include <gtest/gtest.h>

#include "krNQ/Owned.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/TestOutput.h"
#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/model/TestDefinition.h"
#include "modeldefn/model/check/gbsf_check.h"
#include "modeldefn/model/check/kernel_check.h"
#include "modeldefn/model/check/summary.h"
#include "modeldefn/model/check/write_nq.h"
#include "modeldefn/sets/geometric_set.h"
#include "modeldefn/sets/solid_model.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

namespace {

// A box and a spline, placed twice.
struct Checks : testing::Test, TestDefinition {
  Checks() {
    auto* const part = product({new manifold_solid_brep(skin), openSpline()});
    auto* const top = product();
    for (const double x : {0, 1000}) instance(top, part, shift(x));
  }

  nq_shell* fittedShell() {
    owner->splineFit.required();
    return owner->persistent.getPersistent(skin.get())->getEntitySplineFit()->getShell().get();
  }

  std::vector<krNQ::Owned<nq_ob>> objectsIn(const std::string& name) {
    std::vector<krNQ::Owned<nq_ob>> objects;
    std::FILE* const file = std::fopen((prefix + name).c_str(), "rb");
    while (nq_ob* const next = file ? nq_read(file) : nullptr) objects.emplace_back(next);
    if (file) std::fclose(file);
    return objects;
  }

  const kr::Reference<closed_shell> skin = new closed_shell(SolidMaker().box());
  const krOS::TestFolder folder;
  const std::string prefix = krOS::systemPath(folder.path(u"debug")).asChar();
};

TEST_F(Checks, TheSummaryCountsEachEntityOnce) {
  const TestOutput output;
  summarize_model(krOS::AppOutput::getInstance(), owner.get());
  EXPECT_TRUE(output.has("Model Summary:\n\tmapped_item: 2\n\tmodel_definition: 1\n"));
  EXPECT_TRUE(output.has("Geometry Items:\n\t\tb_spline_curve: 1\n"));
  EXPECT_TRUE(output.has("Container Items:\n\t\tclosed_shell: 1\n\t\tface_surface: 6\n"));
}

TEST_F(Checks, DebugFilesHoldEachInstanceInItsPlace) {
  for (const auto& [mask, count] : {std::pair{1, 26}, {2, 12}, {4, 2}, {7, 4}, {8, 0}}) {
    write_nq(definition, prefix.c_str(), obj_type_select(mask));
    const auto objects = objectsIn("");
    ASSERT_EQ(std::ssize(objects), count) << mask;
    for (int i = 0; i < count; ++i) EXPECT_EQ(nq_box(objects[i])->min[0] > 500, i >= count / 2);
  }
  EXPECT_LT(nq_box(fittedShell())->max[0], 500);

  write_nq_boundaries(prefix.c_str(), fittedShell()->face->next->bnd, true);
  EXPECT_EQ(objectsIn("1.nq").size(), 4u);
  EXPECT_EQ(objectsIn("1.nq_pcurves.nq").size(), 4u);
}

TEST_F(Checks, ABadFaceIsFound) {
  const auto report = [&](int option) {
    testing::internal::CaptureStdout();
    const int count = debug_check_scene_graph(owner, option);
    return testing::internal::GetCapturedStdout() + std::to_string(count);
  };
  EXPECT_TRUE(report(2).ends_with("shell is clean.\n0"));
  EXPECT_EQ(debug_check_model(definition, {}), 0);

  fittedShell()->face->next->next->bnd->te->pcrv->first->first->crd[0] += 0.5;
  EXPECT_TRUE(report(0).ends_with("LIGHT\n0"));
  EXPECT_TRUE(report(7).ends_with("failed with 1/3 bad faces.\n2"));
  EXPECT_TRUE(report(2).ends_with("failed with 1/6 bad faces.\n2"));
  EXPECT_EQ(debug_check_model(definition, {}), 2);
}

TEST(GbsfCheck, TakesSetsOfSoundCurvesAndTheirInstances) {
  TestDefinition d;
  const kr::Reference set = new geometric_set;
  set->addCurve(new circle(slantedPlacement(), 1));
  set->addCurve(openSpline());
  const auto instanceOf = [&](representation* shape) {
    auto* const assembly = d.product();
    assembly->addItem(
        new mapped_item(new representation_map(slantedPlacement(), shape), slantedPlacement()));
    return assembly;
  };
  auto* const assembly = instanceOf(d.product({set}));
  EXPECT_TRUE(gbsf_check(assembly));
  EXPECT_FALSE(gbsf_check(instanceOf(assembly)));
  EXPECT_FALSE(gbsf_check(d.product({slantedPlacement()})));
  EXPECT_FALSE(gbsf_check(lineThrough({}, {1, 0, 0}).get()));
  set->addCurve(new polyline({0, 0, 0}, {1, 0, 0}, 3));
  EXPECT_FALSE(gbsf_check(assembly));
}

}  // namespace

}  // namespace krModelDefn
