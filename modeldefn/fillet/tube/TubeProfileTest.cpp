#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/tube/TubeProfile.h"

namespace msf::test {
namespace {

TEST(TubeProfile, KnowsWhereItTouches) {
  const struct {
    double w0, w1, from, to, contactX;  // 0: none
  } cases[] = {{1, 0, 0, 360, 1},    {1, 0, 30, 150, 0},  {2, 0, 300, 400, 1},
               {-1, 0, 30, 180, -1}, {-1, 0, -90, 90, 0}, {-1, 0, -200, -90, -1},
               {1, 0.5, 0, 360, 0}};
  const OwnedHeader header = newHeader();
  for (const auto& c : cases) {
    ASSERT_EQ(zs_msf_update_tube_data(header.get(), c.w0, c.w1, 5, 3, c.from, c.to), 1);
    const zs_msf_tube_data* tube = header->tube_data;
    ASSERT_EQ(tube->tangent(), c.contactX != 0) << "case " << &c - cases;
    if (!tube->tangent()) continue;
    EXPECT_TRUE(near(curvePoint(tube->tube_crv, tube->tube_w), {c.contactX, 0, 0}, 1e-3));
  }
}

TEST(TubeProfile, OnlyAChangeDropsResults) {
  const OwnedHeader header = newHeader();
  zs_msf_update_tube_data(header.get(), 1, 0, 3, 2, 0, 180);
  header->filSrf = nq_bld_srfl(plane().release());
  nq_translate(header->tube_data->tube_crv, Triple({5, 5, 5}));  // as sections leave it
  EXPECT_EQ(zs_msf_update_tube_data(header.get(), 1, 0, 3, 2, 0, 180), 1);
  EXPECT_EQ(zs_msf_update_tube_data(header.get(), 1, 0, 9, 8, 0, 180), 0);
  EXPECT_TRUE(header->filSrf);
  double v;
  zs_msf_tube_v_at_angle(header.get(), 90, &v);
  EXPECT_NEAR(v, 0.5, 1e-6);

  EXPECT_EQ(zs_msf_update_tube_data(header.get(), 1, 0, 5, 4, 200, 100), 0);
  EXPECT_FALSE(header->filSrf);
  EXPECT_EQ(header->tube_data->end_angle, 360);
  EXPECT_EQ(header->tube_data->tube_coef[0], 0);
}

}  // namespace
}  // namespace msf::test
