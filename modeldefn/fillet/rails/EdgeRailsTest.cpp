#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/rails/EdgeRails.h"
#include "nq/nq_topo.h"

namespace msf::test {
namespace {

TEST(EdgeRails, EdgesAndFlows) {
  const Surface bare = hill();
  nq_srf_add_knv(0.5, 2, bare, NQ_tol_knot);
  const shapes::Owned<nq_face> face(nq_face_srf(nq_srf_copy(bare)));
  const struct {
    double uv[4];
    int edge, direction;
  } cases[] = {{{0, 0, 1, 0}, 0, 1},      {{1, 0, 0, 0}, 0, -1}, {{1, 0, 1, 0.4}, 1, 1},
               {{0.2, 1, 0.8, 1}, 2, -1}, {{0, 1, 0, 0}, -1, 1},  // over the double knot
               {{0, 0.5, 1, 0.5}, -1, 0}};
  const int index = 0, beyond = 1;
  for (const auto& c : cases)
    for (nq_ob* object : {(nq_ob*)+bare, (nq_ob*)+face}) {
      SCOPED_TRACE(&c - cases);
      const Curve owner(uvLine(c.uv[0], c.uv[1], c.uv[2], c.uv[3]));
      const nq_curve* rail = owner;
      EXPECT_EQ(zs_msf_is_rail_along_srf_edge(1, &object, 1, &index, &rail), c.edge);
      EXPECT_EQ(zs_msf_is_rail_along_srf_edges(1, &object, 1, &index, &rail), c.edge >= 0);
      EXPECT_EQ(zs_msf_pcrv_on_srfobj_edge(1, &object, 1, &index, &rail), c.direction != 0);
      EXPECT_EQ(zs_msf_pcrv_on_srfobj_edge(1, &object, 1, &beyond, &rail), 0);
      for (int flag : {0, 1}) {
        EXPECT_EQ(zs_msf_railWall_rail_flow(1, &object, &flag, 1, &index, &rail), c.direction > 0);
        for (int cosine : {1, -1})
          EXPECT_EQ(zs_msf_tan_tube_rail_flow(1, &object, &flag, 1, &index, &rail, cosine, 0),
                    c.direction * cosine * (1 - 2 * flag) > 0);
      }
    }
  const Curve uneven(nq_crv_bs(shapes::bezier(2, {{0, 0}, {0.2, 0}, {1, 0}}).release()));
  const nq_curve* rail = uneven;
  nq_ob* object = bare;
  EXPECT_EQ(zs_msf_is_rail_along_srf_edge(1, &object, 1, &index, &rail), -1);
}

}  // namespace
}  // namespace msf::test
