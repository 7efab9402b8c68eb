/*
 * Tests the column tools on small surfaces. One test copies columns from a master and measures the
 * joint, one compares derivative rows with direct evaluation and clears third derivatives, and one
 * takes a law of arm lengths through measuring, updating and shearing. The edge numbers matter
 * throughout: edge 2 is at v = 1 and edge 3 at u = 0.
 */
#include "modeldefn/surfalign/TestJoints.h"
#include "modeldefn/surfalign/columns/ArmSplines.h"
#include "modeldefn/surfalign/columns/ArmTools.h"
#include "modeldefn/surfalign/columns/CrossDerivatives.h"
#include "modeldefn/surfalign/columns/MasterColumns.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"

namespace surfalign::test {
namespace {

TEST(MasterColumns, CopyingNeedsTheMastersLayout) {
  const OwnedSurface master = hillMaster(), alike = hillSlave(4, 3);
  const zs_alignSlider options;
  const auto align = [&](const nq_surface* to, nq_surface* slave) {
    return zs_align_to_master_CV_columns(2, kCopyColumns, to, slave, 2, 0, 1, 5, 14, 5.5, 15,
                                         &options);
  };
  EXPECT_EQ(align(master, hillSlave(4, 4)), -1);
  EXPECT_EQ(align(withWeights(master), alike), -1);
  // The refused call above must have left `alike` unchanged, since it is used again here.
  ASSERT_EQ(align(master, alike), 0);
  const Joint joint = measureJoint(master, alike);
  EXPECT_LT(joint[0], 1e-9);
  EXPECT_LT(joint[1], 1e-4);
  EXPECT_LT(joint[2], 1e-4);
  // One length from each end is checked, so arms given to the wrong end would show: 5.5 against 5,
  // and 14 against 15.
  EXPECT_NEAR(zs_srf_align_srf_get_tan_CV_armLen(alike, 0, 1), 5.5, 1e-9);
  EXPECT_NEAR(zs_srf_align_srf_get_k_CV_armLen(alike, 0, 0), 14, 1e-9);
}

TEST(CrossDerivatives, RowsAreDerivativesAndTheThirdCanBeCleared) {
  const OwnedSurface surface = hillSlave(), rational = withWeights(surface);
  const SurfacePoint expected = evaluate(surface, 0.3, 0, 2);
  EXPECT_LT(distance(at(OwnedSpline(zs_srf_get_first_deriv_bs(surface)), 0.3), expected.Sv), 1e-9);
  EXPECT_LT(distance(at(OwnedSpline(zs_srf_get_second_deriv_bs(surface)), 0.3), expected.Svv),
            1e-9);

  zs_srf_set_D3_to_zero(surface, 2);
  // The path starts on edge 2 and runs in v, across it. Its entry 3 is the derivative that was
  // cleared.
  EXPECT_LT(pathOn(surface, {Vec(0.3, 1, 0), Vec(0, 1, 0)})[3].length(), 1e-8);
  zs_srf_set_D3_to_zero(rational, 3);
  EXPECT_LT(pathOn(rational, {Vec(0, 1, 0), Vec(1, 0, 0)})[3].length(), 1e-6);

  EXPECT_EQ(zs_srf_check_D3_CVs_forward(surface, 2), 1);
  const ControlNet net(surface);
  // The fourth point of one column goes back to where the second is, so its last leg runs
  // backwards. One such column is enough for a 0.
  store(Vec(net.inRow(2, 1, 4)), net.inRow(2, 3, 4));
  EXPECT_EQ(zs_srf_check_D3_CVs_forward(surface, 2), 0);
}

TEST(ArmSplines, MeasureUpdateAndShear) {
  const OwnedSurface surface = surfaceLike(plane, 2, 1, 1), wider = surfaceLike(plane, 2, 1, 1);
  // Scaling from the origin doubles the arms, so the update finds lengths that differ from the
  // measured ones.
  nq_scale(wider, Triple(), 2);
  EXPECT_EQ(zs_align_get_bs_of_srf_CV_armLens(surface, surface, 1, 3), nullptr);
  const OwnedSpline lengths(zs_align_get_bs_of_srf_CV_armLens(surface, surface, 1, 1));
  const int flags[] = {2, 1, 0};
  zs_align_update_bs_of_srf_CV_armLens(surface, wider, 1, 1, lengths, flags);
  zs_align_shear_bs_of_srf_CV_armLens(lengths, 10, 30);
  // The ends take the two given values. A straight law between them would have 20 in the middle,
  // so the 70 shows that the law's own shape counts.
  EXPECT_EQ(controlPoints(lengths), (std::vector<Vec>{{10, 0, 0}, {70, 0, 0}, {30, 0, 0}}));
}

}  // namespace
}  // namespace surfalign::test
