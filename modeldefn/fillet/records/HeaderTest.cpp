#include "modeldefn/fillet/TestFillets.h"

namespace msf::test {
namespace {

TEST(FilletHeader, SectionsStayInOrder) {
  const OwnedHeader header = newHeader();
  const auto add = [&](double u, zs_msf_xsection* after) {
    return zs_msf_add_xsection(header.get(), zs_msf_new_xsection(u, 1, 3, {}, {}, {}, {}, {}, {}),
                               after);
  };
  zs_msf_xsection* middle = add(0.5, nullptr);
  zs_msf_xsection* first = add(0.2, middle);
  add(0.7, middle);
  add(0.3, first);
  std::vector<double> order;
  for (const zs_msf_xsection* x : *header->xsections) order.push_back(x->u);
  EXPECT_EQ(order, (std::vector{0.2, 0.3, 0.5, 0.7}));
  EXPECT_EQ(header->xsections->count, 4);
  EXPECT_EQ(zs_msf_new_xsection(0, 1, 8, {}, {}, {}, {}, {}, {}), nullptr);
}

// The address sanitizer sees what is freed twice or not at all.
TEST(FilletHeader, EntriesAreFoundAndFreeOnlyWhatTheyOwn) {
  const Surface borrowed = plane(), stranger = plane();
  const OwnedHeader header = newHeader();
  nq_surface* owned = plane().release();
  zs_msf_add_srf_to_multiSrf(header.get(), borrowed, 1, kBorrowed, 0);
  zs_msf_add_srf_to_multiSrf(header.get(), owned, 1, kOwned, 0);
  zs_msf_add_srf_to_multiSrf(header.get(), owned, 1, kDuplicate, 0);
  zs_msf_add_srf_to_multiSrf(header.get(), plane().release(), 1, kEndPatch, 0);
  zs_msf_multiSrf* side = header->multiSrf[1];
  EXPECT_EQ(zs_msf_srf_to_index(zs_msf_find_srf_in_multiSrf(header.get(), owned, 1, 3), side), 1);
  EXPECT_EQ(zs_msf_find_srf_in_multiSrf(header.get(), stranger, 1, 3), side->last());
  EXPECT_EQ(zs_msf_find_srf_in_multiSrf(header.get(), stranger, 1, 4), nullptr);
  EXPECT_EQ(zs_msf_find_srf_in_multiSrf(header.get(), owned, 0, 0), nullptr);
  zs_msf_multiSrf_srf_dbl(side, &side->first);
  EXPECT_EQ(side->count, 3);
  EXPECT_EQ(side->first->srf, owned);

  header->panelGap_data = new zs_msf_panelGap_data;
  header->panelGap_data->closeOut_srf = nq_bld_srfl(plane().release());
  for (int again = 0; again < 2; ++again)
    zs_msf_init_profileDat(header.get(), 0, nq_bld_crvl(uvLine(0, 0, 1, 1)), 0, 0, 0, 0);
  zs_msf_add_cenRail_piece(header.get(), nullptr, uvLine(0, 0, 1, 1), uvLine(0, 0, 1, 1), {}, {});
}

}  // namespace
}  // namespace msf::test
