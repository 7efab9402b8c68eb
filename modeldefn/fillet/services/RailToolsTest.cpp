/*
 * Checks on flat surfaces that flips settle along a rail, and that a rail is cut to the stretches
 * where the sections touch an object.
 */
#include "modeldefn/fillet/services/RailTools.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

TEST(RailTools, FlipsFollowTheFirstSurface) {
  const Surface up = plane(), down = plane({}, {1, 0, 0}, {0, -1, 0});
  nq_ob* const srfs[] = {up, down, up};
  const Curve line = uvLine(0, 0, 1, 0);
  const nq_curve* const rail[] = {line, line, line};
  const int order[] = {2, 1, 0};
  // Indexed by surface, while the rail runs from surface 2 to surface 0. Surface 2 keeps its 0,
  // surface 1 looks down and gets 1, and the 2 of surface 0, which counts as flipped, is cleared.
  int flips[] = {2, 0, 0};
  EXPECT_EQ(zs_msf_flip_array_1rail(srfs, flips, 3, order, rail), 0);
  EXPECT_EQ(std::vector(flips, flips + 3), (std::vector{0, 1, 0}));
}

TEST(RailTools, ARailIsCutToTheStretchesOnAnObject) {
  const Surface own = plane(), other = plane();
  const OwnedHeader header = newHeader();
  for (nq_ob* srf : {+own, +other}) zs_msf_add_srf_to_multiSrf(header.get(), srf, 0, 0, 0);
  const std::string on = "oo-oo---oo-";  // sections 4 apart
  for (size_t i = 0; i < on.size(); ++i) {
    zs_msf_multiSrf_srf* entry = zs_msf_index_to_srf(on[i] != 'o', header->multiSrf[0]);
    zs_msf_add_xsection(
        header.get(),
        zs_msf_new_xsection(4.0 * i, 1, 1, entry, nullptr, nullptr, nullptr, nullptr, nullptr),
        nullptr);
  }
  const Spline rail(nq_bs_line_2pt(Triple(), Triple({100, 0, 0}), 3));
  std::vector<double> ends;
  for (nq_spline* piece : nqi::Ring(zs_msf_trim_rail3d_to_obj(header.get(), own, 0, rail))) {
    ends.insert(ends.end(), {domainOf(piece).t0, domainOf(piece).t1});
    nq_delete(&piece);
  }
  // The margin is 5. The stretches 0 to 4 and 12 to 16 meet halfway at 8; the last, 32 to 36, gets
  // its full margin both ways.
  EXPECT_EQ(ends, (std::vector<double>{0, 8, 8, 21, 27, 41}));
  EXPECT_FALSE(zs_msf_trim_rail3d_to_obj(header.get(), own, 1, rail));
}

}  // namespace
}  // namespace msf::test
