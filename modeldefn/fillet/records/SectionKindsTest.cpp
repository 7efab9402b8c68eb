/*
 * Checks the freeform section types against a table of continuities, and the rule that decides
 * whether existing sections are kept. The first test builds a type from each pair of continuities
 * 0 to 3 and puts it to the queries, so construction and queries must agree. The second runs rows
 * of inputs, each with its expected answer.
 */
#include <gtest/gtest.h>

#include "modeldefn/fillet/records/SectionKinds.h"

namespace {

TEST(SectionKinds, FreeformTypesTellTheirContinuities) {
  const auto queries = {zs_msf_q_G0_freeform_xsectType_side, zs_msf_q_G1_freeform_xsectType_side,
                        zs_msf_q_G2_freeform_xsectType_side, zs_msf_q_G3_freeform_xsectType_side};
  const int types[4][4] = {{11, 12, 15, 31}, {13, 17, 19, 33}, {18, 20, 21, 35}, {30, 32, 34, 36}};
  for (int c0 = 0; c0 < 4; ++c0)
    for (int c1 = 0; c1 < 4; ++c1) {
      const int type = zs_msf_get_freeform_xsectType(c0, c1, 0);
      EXPECT_EQ(type, types[c0][c1]);
      // A side fixes its position and as many derivatives as its continuity, c0 + c1 + 2
      // conditions in all, one more than the degree: type 19 joins G1 to G2 with degree 4.
      EXPECT_EQ(zs_msf_get_freeform_xsectType_deg(type), c0 + c1 + 1);
      EXPECT_EQ(zs_msf_q_G2_on_side_from_xsectType(1, type), c1 >= 2);
      EXPECT_EQ(zs_msf_q_freeform_shoulder_mode(type, 6), c0 > 0 && c1 > 0);
      int c = 0;
      for (const auto query : queries) {
        EXPECT_EQ(query(0, type), c == c0);
        EXPECT_EQ(query(1, type), c == c1);
        EXPECT_EQ(query(2, type), c == c0 && c == c1);
        ++c;
      }
    }
  EXPECT_EQ(zs_msf_get_freeform_xsectType(0, 1, 1), 14);
  EXPECT_EQ(zs_msf_get_freeform_xsectType(1, 0, 1), 16);
  EXPECT_EQ(zs_msf_get_freeform_xsectType(4, 0, 0), 0);
}

TEST(SectionKinds, SectionsAreKeptWhenWhatTheyUseIsUnchanged) {
  const struct {
    int type, changedK, mode, oldMode, changedOption, kept;
  } cases[] = {{0, 0, 1, 2, 1, 1},  {1, 0, 0, 0, 0, 0},  {1, 1, 0, 0, 0, 1},  {3, 1, 0, 0, 0, 0},
               {2, -1, 3, 3, 1, 0}, {2, -1, 5, 5, 1, 1}, {2, 0, 0, 0, 1, 1},  {27, 0, 5, 5, 0, 0},
               {2, -1, 0, 1, 0, 0}, {12, 0, 6, 0, 0, 1}, {14, 1, 0, 0, 0, 0}, {17, -1, 6, 0, 0, 0},
               {28, -1, 0, 0, 0, 0}};
  for (const auto& c : cases) {
    // The old values are 0, so changedK picks the side whose value becomes 1; -1 matches neither
    // side and leaves both unchanged.
    const double old[] = {0, 0}, K[] = {double(c.changedK == 0), double(c.changedK == 1)};
    EXPECT_EQ(zs_msf_xsectType_centralK_compat(c.type, c.type, K, old, c.mode, c.oldMode,
                                               c.changedOption, 0),
              c.kept)
        << "case " << &c - cases;
  }
}

}  // namespace
