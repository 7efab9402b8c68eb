/*
 * Writes domains, a box and logicals into test packets, reads them back and checks the values. The
 * first test runs over domains with both, one or no bounds, the second over packets that end early
 * or hold a code of no state. The objects read into start out different from what is expected, so
 * a read that did nothing would fail.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/bounding_box.h"
#include "modelbase/entity/logical.h"
#include "modelbase/entity/parametric_domain.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

TEST(ParametricDomain, MissingBoundsAreInfiniteAlsoAfterStoring) {
  parametric_domain above(0, 1, true), below(0, 1, true);
  // Both start closed. Had the flag outlived the bound, contains() would accept -0.2 for above,
  // where false is expected.
  above.removeUpperBound();
  below.removeLowerBound();
  const struct {
    parametric_domain domain;
    const char* text;
    double size, lowest, highest;  // -5 and 5, clamped
    bool hasLow, hasHigh;
  } cases[] = {{{0, 1, false}, "(0, 1)", 1, 0, 1, false, false},
               {{0, 1, true}, "(0, 1)", 1, 0, 1, true, true},
               {above, "(0, infinity)", -1, 0, 5, false, true},
               {below, "(-infinity, 1)", -1, -5, 1, true, false},
               {{krLinear::Range1d(), false}, "(-infinity, infinity)", -1, -5, 5, true, true}};
  TestPackets file;
  for (const auto& c : cases) {
    parametric_domain read(7, 8, false);
    file.write([&](auto& out) { c.domain.writeDataToTPF(out); });
    file.read([&](auto& in) { read.readDataFromTPF(in); });
    SCOPED_TRACE(c.text);
    EXPECT_STREQ(read.toString().asChar(), c.text);
    EXPECT_EQ(read.size(), c.size);
    EXPECT_EQ(read.clamp(-5), c.lowest);
    EXPECT_EQ(read.clamp(5), c.highest);
    // 0.2 outside is beyond the tolerance of 0.1 and 0.05 outside is within it, so the last check
    // holds for every case.
    EXPECT_EQ(read.contains(-0.2, 0.1), c.hasLow);
    EXPECT_EQ(read.contains(1.2, 0.1), c.hasHigh);
    EXPECT_TRUE(read.contains(-0.05, 0.1) && read.contains(1.05, 0.1));
  }
}

TEST(Values, ComeBackAlsoFromOlderAndOddPackets) {
  const bounding_box box({1, 2, 3}, {4, 5, 6});
  TestPackets file;
  file.write([&](tpf_write_interface& out) {
    box.writeDataToTPF(out);
    logical(false).writeDataToTPF(out);
    {
      const sub_packet group(out);
      // Unknown is stored as 3, so 4 is the first code past the states.
      out.context().writeInt(4);
    }
    // Ends after the closed flag, without the chunk of bound flags, and its numbers 1 and 0 are in
    // reverse order.
    const sub_packet withoutBoundFlags(out);
    out.context().writeDouble(1);
    out.context().writeDouble(0);
    out.context().writeBool(false);
  });
  bounding_box readBox;
  logical no, odd = true;
  parametric_domain domain(0, 1, false);
  const auto read = [&](tpf_read_interface& in) {
    readBox.readDataFromTPF(in);
    EXPECT_TRUE(no.readDataFromTPF(in));
    EXPECT_FALSE(odd.readDataFromTPF(in));
    domain.readDataFromTPF(in);
  };
  ASSERT_EQ(file.read(read), tpfOk);
  EXPECT_EQ(readBox, box);
  EXPECT_TRUE(no.isFalse() && odd.isUnknown());
  EXPECT_FALSE(domain.hasLowerBound() || domain.hasUpperBound());
}

}  // namespace
}  // namespace krModelDefn
