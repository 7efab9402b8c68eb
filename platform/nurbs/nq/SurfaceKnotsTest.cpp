/*
 * Checks the surface edits from two sides. The first test applies each change to a copy and
 * expects the same shape and the same poleu, running changes that alter direction twice so that
 * they cancel. The second inserts a knot and then walks the whole net, checking links, shared knot
 * cells and node counts.
 */
#include "nq/TestShapes.h"

namespace {

using namespace shapes;

TEST(SurfaceKnots, ShapeStays) {
  const struct {
    const char* name;
    void (*change)(nq_surface*);
  } cases[] = {
      {"insert", [](nq_surface* s) { EXPECT_EQ(nq_srf_add_knu(1.2, 2, s, 1e-9), 2); }},
      {"insert across", [](nq_surface* s) { EXPECT_EQ(nq_srf_add_knv(1.2, 1, s, 1e-9), 1); }},
      {"elevate", [](nq_surface* s) { nq_srf_deg_up_u(s), nq_srf_deg_up_v(s); }},
      {"transpose twice", [](nq_surface* s) { nq_srf_trns(s), nq_srf_trns(s); }},
      {"reverse twice",
       [](nq_surface* s) {
         nq_srf_rev_dir_u(s), nq_srf_rev_dir_v(s);
         EXPECT_EQ(*s->end->ku, -1);
         nq_srf_rev_dir_u(s), nq_srf_rev_dir_v(s);
       }},
      {"map", [](nq_surface* s) { nq_srf_chv_lnu(s, 0, 1), nq_srf_chv_lnv(s, -5, 5); }},
  };
  for (int rat : {0, 1})
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name);
      Surface before = surface({3, 4, 2, rat, 0}, {2, 3, 1, 0, 0});
      Surface after(nq_copy<nq_surface>(before));
      // The value 2 is lopsided on purpose: one reversal makes it 1 and one transpose moves it to
      // polev, so only a full round trip restores it.
      after->poleu = 2;
      c.change(after);
      EXPECT_LT(distance(before, after), 1e-11);
      EXPECT_EQ(after->poleu, 2);
    }
}

TEST(SurfaceKnots, InsertionKeepsNodesAndSharesCells) {
  Surface s = surface({3, 3, 1, 0, 0}, {3, 3, 1, 0, 0});
  std::vector<nq_snd*> nodes;
  for (nq_snd* row = s->first; row; row = row->nu) nodes.push_back(row);
  const double inner = *s->first->nu->ku;
  EXPECT_EQ(nq_srf_add_knu(inner, 3, s, 1e-9), 2) << "raised to three";
  EXPECT_EQ(nq_srf_add_knu(inner, 3, s, 1e-9), 0);
  EXPECT_EQ(s->nsu, 5);
  size_t found = 0;
  // Old nodes must turn up in their old order, with new ones allowed between them.
  for (nq_snd* row = s->first; row; row = row->nu)
    found += found < nodes.size() && row == nodes[found];
  EXPECT_EQ(found, nodes.size());

  nq_snd* corner = s->first;
  while (corner->pu) corner = corner->pu;
  while (corner->pv) corner = corner->pv;
  int rows = 0;
  for (nq_snd* row = corner; row; row = row->nu, ++rows) {
    int columns = 0;
    for (nq_snd* node = row; node; node = node->nv, ++columns) {
      EXPECT_EQ(node->ku, row->ku);
      // With degree 3, the two leading lines each way hold knots only.
      EXPECT_EQ(node->crd != nullptr, rows >= 2 && columns >= 2);
      if (node->nu) {
        EXPECT_EQ(node->nu->pu, node);
        EXPECT_EQ(node->nu->kv, node->kv);
        // Cells are shared exactly when the values are equal; mapKnots relies on this to scale
        // each knot once.
        EXPECT_EQ(node->nu->ku == node->ku, *node->nu->ku == *node->ku);
      }
      if (node->nv) {
        EXPECT_EQ(node->nv->pv, node);
      }
    }
    EXPECT_EQ(columns, 3 + 5);
  }
  // The count of 3 grew by 2, and degree 3 adds 2 * 3 - 1 = 5 more rows.
  EXPECT_EQ(rows, 5 + 5);
}

}  // namespace
