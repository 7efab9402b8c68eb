#include <cstdio>
#include <string>

#include "nq/Ring.h"
#include "nq/TestShapes.h"
#include "nq/nq_topo.h"
#include "nqInternal/records/Allocation.h"

namespace {

using namespace shapes;

// Two faces that share an edge; the first holds its curve.
Owned<nq_shell> twoFaces() {
  auto* shell = nqi::create<nq_shell>(NQ_K_SH);
  nqi::link<nq_shell>(shell, nullptr, nullptr);
  nq_tedge* before = nullptr;
  for (int i = 0; i < 2; ++i) {
    const double P[4][3] = {{0, 0, 0}, {1, 0, 0}, {0, i ? -1.0 : 1.0, 0}};
    auto* face = nqi::create<nq_face>(NQ_K_FACE);
    auto* bnd = nqi::create<nq_boundary>(NQ_K_BND);
    auto* edge = nqi::create<nq_tedge>(NQ_K_TE);
    nqi::append(shell->face, face);
    nqi::append(face->bnd, bnd);
    nqi::append(bnd->te, edge);
    face->sh = shell;
    face->srf = nq_srf_pln(P[0], P[1], P[2]);
    bnd->face = face;
    edge->bnd = bnd;
    edge->pcrv = nq_crv_line_2pt(P[0], P[1], 2);
    edge->twin = before;
    edge->tol = 0.1;
    if (before)
      before->twin = edge;
    else
      edge->crv = nq_crv_line_2pt(P[0], P[1], 3);
    before = edge;
  }
  return shell;
}
nq_tedge* edgeOf(nq_face* face) { return face->bnd->te; }

TEST(Objects, CopiesOfFacesAreTwinned) {
  Owned<nq_shell> shell = twoFaces();
  Owned<nq_shell> copy(nq_copy<nq_shell>(shell));
  nq_tedge *a = edgeOf(copy->face), *b = edgeOf(copy->face->next);
  EXPECT_EQ(a->twin, b);
  EXPECT_EQ(b->twin, a);
  EXPECT_NE(a, edgeOf(shell->face));
  EXPECT_EQ(b->crv, nullptr);
  EXPECT_EQ(copy->face->sh, copy);
  EXPECT_EQ(nq_compare(shell, copy), 0);

  Owned<nq_face> alone(nq_copy(shell->face->next));
  EXPECT_EQ(edgeOf(alone)->twin, nullptr);
  EXPECT_NE(edgeOf(alone)->crv, nullptr) << "its twin stayed behind";
}

TEST(Objects, TwinKeepsTheCurveOfADeletedFace) {
  Owned<nq_shell> shell = twoFaces();
  nq_face* first = shell->face;
  shell->face = first->next;
  nq_delete(&first);
  EXPECT_EQ(nq_count(shell), 1);
  nq_tedge* left = edgeOf(shell->face);
  EXPECT_EQ(left->twin, nullptr);
  ASSERT_NE(left->crv, nullptr);
  double P[3], box[2][3];
  EXPECT_EQ(nq_eval1_0(1, left->crv, P), 0);
  EXPECT_EQ(nq_box_get(shell, box[0], box[1]), 0);
  EXPECT_EQ(box[0][1], -1);
  EXPECT_EQ(box[1][0], 1);
}

TEST(Objects, CreatedRecordsAreEmpty) {
  for (int kind = -1; kind < 50; ++kind) {
    nq_ob* ob = nq_create(kind);
    EXPECT_EQ(nq_id_object(ob), ob ? kind : 0);
    EXPECT_EQ(nq_count(ob), 0) << kind;
    EXPECT_EQ(nq_index(ob, 0), nullptr);
    EXPECT_EQ(nq_box(ob), nullptr) << kind;
    double d[4];
    EXPECT_EQ(nq_domain(ob, d), -1) << kind;
    Owned<nq_ob> copy(nq_copy(ob));
    nq_delete(&ob);
    EXPECT_EQ(ob, nullptr);
  }
}

TEST(Objects, ComparedByContent) {
  const double P[] = {1, 2, 3}, Q[] = {1, 2, 4};
  const auto list = [](const double* point) {
    Owned<nq_cpl> points(nq_bld_cpl(nullptr, nullptr, 0, 3));
    nq_cpl_app_pt(points, point);
    return points;
  };
  EXPECT_EQ(nq_compare(list(P), list(P)), 0);
  EXPECT_EQ(nq_compare(list(P), list(Q)), 1);
  Surface s = surface({3, 3, 2, 1, 0}, {1, 2, 1, 0, 0});
  Owned<nq_osrf> near(nq_srf_prc_off(s, 0.1)), far(nq_srf_prc_off(s, 0.2));
  EXPECT_EQ(nq_compare(near, far), 1);
}

// The host's memory functions are told the same size when a block is taken and given back.
TEST(Objects, BlocksGoBackWithTheirSize) {
  static size_t taken;
  static void* (*const take)(size_t) = nq_al_mem;
  static void (*const give)(void*, size_t) = nq_dal_mem;
  nq_al_mem = [](size_t bytes) { return taken += bytes, take(bytes); };
  nq_dal_mem = [](void* address, size_t bytes) { taken -= bytes, give(address, bytes); };
  {
    const double P[4] = {};
    Owned<nq_cpl> points(nq_bld_cpl(nullptr, nullptr, 0, 4));
    nq_cpl_app_pt(points, P);
    nq_db_cpt(nq_bld_cpt(nullptr, nullptr, P, 4));
    Spline s = spline({3, 3, 1, 1, 2});
    nq_bs_add_kn(1.5, 2, s);
    Owned<nq_shell> shell = twoFaces();
  }
  nq_al_mem = take;
  nq_dal_mem = give;
  EXPECT_EQ(taken, 0);
}

std::string text(const nq_ob* ob) {
  char* data = nullptr;
  size_t size = 0;
  FILE* file = open_memstream(&data, &size);
  EXPECT_EQ(nq_write(ob, file), 0);
  std::fclose(file);
  std::string all(data, size);
  std::free(data);
  return all;
}
nq_ob* parse(std::string from, size_t* used = nullptr) {
  if (from.empty()) return nullptr;
  FILE* file = fmemopen(from.data(), from.size(), "r");
  nq_ob* ob = nq_read(file);
  if (used) *used = std::ftell(file);
  std::fclose(file);
  return ob;
}

TEST(ReadWrite, EveryKindComesBackExactly) {
  const double P[3] = {0.1, 1e-300, -1 / 3.0};
  nq_cpl* points = nq_bld_cpl(nullptr, nullptr, 0, 3);
  nq_cpl_app_pt(points, P);
  nq_cpl_app_pt(points, P);
  nq_crvl* curves = nq_bld_crvl(nq_crv_bs(spline({3, 3, 2, 1, 0}).release()));
  nq_crvl_app_crv(curves, nullptr);
  nq_ob* const objects[] = {spline({3, 3, 1, 1, 2}).release(),
                            nq_crv_line_2pt(P, P + 1, 2),
                            surface({3, 3, 2, 1, 0}, {1, 2, 1, 0, 0}).release(),
                            nq_srf_prc_off(surface({3, 3, 2, 1, 0}, {1, 2, 1, 0, 0}), 0.1),
                            nq_bld_pnt_set(1, P, nullptr, P, 1, 0, 0, 1),
                            nq_bld_srfl(nullptr),
                            curves,
                            points,
                            twoFaces().release()};
  for (nq_ob* ob : objects) {
    Owned<nq_ob> owner(ob);
    const std::string written = text(ob);
    size_t used = 0;
    Owned<nq_ob> back(parse(written + "\n 12", &used));
    ASSERT_NE(back, nullptr) << written;
    EXPECT_EQ(used, written.size()) << "what follows is the caller's";
    EXPECT_EQ(text(back), written);
    for (size_t cut = 0; cut < written.size(); cut += 1 + written.size() / 200)
      EXPECT_EQ(parse(written.substr(0, cut)), nullptr) << "cut at " << cut;
  }
}

TEST(ReadWrite, BadInput) {
  for (const char* bad : {"", "x", "spline 0 0 3 3 2000000000 0 0 0 1 1 end\n",
                          "spline 0 0 1 1 1 0 1 0 0 0 end\n",    // falling knots
                          "spline 0 0 1 1 1 0 0 nan 0 0 end\n",  //
                          "offset 1 offset 1 offset 1 null end\n", "curve 1 0 1 null end\n",
                          "face 0 0 null 1 boundary 0 1 edge 0 0 0 0 0 0 null null end\n"})
    EXPECT_EQ(parse(bad), nullptr) << bad;
}

TEST(Objects, AffineMaps) {
  Spline s = spline({3, 3, 1, 1, 0});
  Spline moved(nq_copy<nq_spline>(s));
  const double P[3] = {1, 2, 3}, axis[3] = {0, 0, 5}, by[3] = {1, 0, 0};
  nq_box(moved);
  nq_rotate(moved, P, axis, 90);
  nq_scale(moved, P, 2);
  nq_translate(moved, by);
  for (double t : {1.0, 1.7, 3.0}) {
    double A[3], B[3];
    nq_eval1_0(t, s, A);
    nq_eval1_0(t, moved, B);
    EXPECT_NEAR(B[0], P[0] - 2 * (A[1] - P[1]) + 1, 1e-13);
    EXPECT_NEAR(B[1], P[1] + 2 * (A[0] - P[0]), 1e-13);
    EXPECT_NEAR(B[2], P[2] + 2 * (A[2] - P[2]), 1e-13);
    EXPECT_EQ(nq_box_pt_eps2(nq_box(moved), B, 0), 1) << "the box was computed anew";
  }

  Owned<nq_shell> ball(nq_sh_face(nq_face_srf(nq_srf_sph(P, 1, nullptr))));
  nq_sh_set_outer(ball);
  EXPECT_EQ(ball->type, 1);
  nq_scale(ball, P, -1);
  EXPECT_EQ(ball->type, -1) << "a mirror turns it inside out";
}

}  // namespace
