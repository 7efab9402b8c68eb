#include "krNQ/shells.h"
#include "nq/Ring.h"
#include "nq/TestShapes.h"
#include "nq/nq_topo.h"

namespace {

using namespace krNQ;
using namespace shapes;
using nqi::Ring;
using Shell = Owned<nq_shell>;

// A sphere, a torus and a square with a round hole.
Shell threeFaces() {
  const double C[3] = {}, Z[3] = {0, 0, 1}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, M[2] = {0.5, 0.5};
  const double S[2] = {1, 0.5};
  int err = 0;
  nq_face* sphere = nq_face_srf(nq_srf_sph(C, 1, &err));
  nq_face* torus = nq_face_srf(nq_srf_tor(C, Z, 3, 1, &err));
  nq_face* square = nq_face_srf(nq_srf_pln(C, X, Y));
  nq_boundary* hole = nq_bld_bnd(nullptr, square->bnd, square, 1, nullptr);
  nq_curve* uv = nq_crv_carc_ang(M, nullptr, 0.2, S, 0, 2 * M_PI, 2);
  nq_crv_rev_dir(uv);
  nq_curve* crv = nq_crv_copy(uv);
  nq_bs_dim_up(crv->first, 0);
  crv->dim = 3;
  hole->te = nq_bld_te(nullptr, nullptr, hole, crv, 1e-5, 0, -1, 0, uv, 1e-5, nullptr);
  nq_face* ring = sphere;
  nqi::append(ring, torus);
  nqi::append(ring, square);
  return nq_bld_sh(nullptr, nullptr, nullptr, 0, sphere);
}

nq_face* squareOf(nq_shell* shell) { return shell->face->prev; }

TEST(nqCheck, SoundObjects) {
  Shell shell = threeFaces();
  nqCheckInfo info;
  EXPECT_EQ(nq_check(shell, &info), 0) << (info.findings.isEmpty() ? "" : info.findings[0].msg);
  for (const Layout& k : layouts()) EXPECT_EQ(nq_check(spline(k), nullptr), 0) << name(k);
  EXPECT_EQ(nq_check(surface({3, 4, 2, 1, 0}, {2, 5, 1, 1, 2}), nullptr), 0);
  EXPECT_EQ(nq_check(nullptr, nullptr), 1);
}

TEST(nqCheck, GapsWithinTheEdgesTolerances) {
  const double P[3][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  const Owned<nq_face> face(nq_face_srf(nq_srf_pln(P[0], P[1], P[2])));
  face->bnd->te->pcrv->first->first->crd[1] = -0.002;  // outside, and away from the edge before
  EXPECT_EQ(nq_check(face, nullptr), 2);
  nq_set_face_tol(face, 0.002, 0.002);
  EXPECT_EQ(nq_check(face, nullptr), 0);
}

TEST(nqCheck, Faults) {
  const struct {
    const char* name;
    int code;
    void (*spoil)(nq_shell*);
  } cases[] = {
      {"knots", 12, [](nq_shell* s) { *s->face->srf->first->nu->ku = -1e9; }},
      {"point", 14, [](nq_shell* s) { s->face->srf->first->crd[1] = NAN; }},
      {"weight", 15, [](nq_shell* s) { s->face->srf->first->crd[3] = -1; }},
      {"nodes", 11, [](nq_shell* s) { s->face->srf->first->nu->nv->pu = nullptr; }},
      {"off the surface", 51,
       [](nq_shell* s) { nq_scale(squareOf(s)->bnd->te->crv, s->bx.max, 2); }},
      {"gap", 52,
       [](nq_shell* s) {
         nq_tedge* edge = squareOf(s)->bnd->te;
         edge->pcrv->first->first->crd[0] = 0.3;
         nq_delete(&edge->crv);
         edge->sing = 1;
       }},
      {"hole's direction", 60, [](nq_shell* s) { nq_bnd_dir_rev(squareOf(s)->bnd->prev); }},
      {"crossing", 63,
       [](nq_shell* s) {
         nq_tedge* edge = squareOf(s)->bnd->prev->te;
         const double by[3] = {0.4, 0, 0};
         nq_translate(edge->pcrv, by);
         nq_translate(edge->crv, by);
       }},
      {"twins", 71, [](nq_shell* s) { s->face->bnd->te->twin->twin = nullptr; }},
      {"agreement", 72, [](nq_shell* s) { s->face->bnd->te->rev ^= 1; }},
      {"closed", 73, [](nq_shell* s) { s->type = 1; }}};
  for (const auto& c : cases) {
    Shell shell = threeFaces();
    c.spoil(shell);
    nqCheckInfo info;
    const int count = nq_check(shell, &info);
    EXPECT_EQ(count, info.findings.size());
    bool found = false;
    for (const nqCheckFinding& finding : info.findings) found |= finding.code == c.code;
    EXPECT_TRUE(found) << c.name << ", instead "
                       << (info.findings.isEmpty() ? "nothing" : info.findings[0].msg);
  }
  Shell shell = threeFaces();
  nq_bnd_dir_rev(squareOf(shell)->bnd->prev);
  nq_o_check_allow_bad_boundary_orientation = 1;
  EXPECT_EQ(nq_check(shell, nullptr), 0);
  nq_o_check_allow_bad_boundary_orientation = 0;
}

TEST(nqCleanupShell, LeavesASoundShellAlone) {
  Shell shell = threeFaces(), before(nq_copy<nq_shell>(shell));
  nq_tedge* edge = shell->face->bnd->te;
  nqCleanupShell(shell);
  EXPECT_EQ(shell->face->bnd->te, edge);
  EXPECT_EQ(nq_compare(shell, before), 0);
  EXPECT_EQ(nq_check(shell, nullptr), 0);
}

TEST(nqCleanupShell, KeepsTwinsInOtherShells) {
  const double P[4][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}};
  Shell shell(nq_sh_face(nq_face_srf(nq_srf_pln(P[0], P[1], P[2]))));
  nq_face* other = nq_face_srf(nq_srf_pln(P[0], P[1], P[3]));
  ASSERT_EQ(nq_sh_join_face_e(shell, other, 1e-5, 1e-5, 0, 10), 1);
  nq_face* face = shell->face;
  face->next = face->prev = face;
  nq_shell* single = nq_sh_face(face);
  nqCleanupShell(single);
  single->face = nullptr;
  nq_delete(&single);
  face->next = face->prev = other;
  face->sh = shell;
  EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 6);
  EXPECT_EQ(nq_check(shell, nullptr), 0);
}

// Links as a file leaves them.
TEST(nqCleanupShell, RepairsLinks) {
  Shell shell = threeFaces();
  nq_face *face = shell->face, *square = squareOf(shell);
  for (nq_face* f : Ring(face)) {
    for (nq_boundary* bnd : Ring(f->bnd)) {
      for (nq_tedge* edge : Ring(bnd->te)) edge->bnd = nullptr, edge->prev = nullptr;
      bnd->te->prev = bnd->te->next;
      bnd->face = nullptr;
    }
    f->sh = nullptr;
    f->prev = f;
  }
  face->next->next->next = nullptr;  // a chain
  nq_tedge* side = square->bnd->te;
  side->twin = face->bnd->te;  // one way
  nq_delete(&side->crv);
  nq_delete(&square->bnd->next->te->pcrv);  // the hole
  nq_crv_chv_ln(side->next->pcrv, 5, 6);
  nqCleanupShell(shell);
  EXPECT_EQ(nq_count(shell), 3);
  EXPECT_EQ(shell->face, face);
  EXPECT_EQ(face->prev, square);
  EXPECT_EQ(nq_count(square), 1);
  EXPECT_EQ(side->twin, nullptr);
  EXPECT_NE(side->crv, nullptr);
  double d[2];
  nq_domain(side->next->pcrv, d);
  EXPECT_EQ(d[0], 0);
  nqCheckInfo info;
  EXPECT_EQ(nq_check(shell, &info), 1);  // that edge's curve lies elsewhere
  EXPECT_EQ(info.findings[0].code, 51);
  nqCleanupShell(nullptr);
}

TEST(nqPtrLoopFix, LinksThatLeadNowhere) {
  Shell shell = threeFaces();
  nq_face *sphere = shell->face, *torus = sphere->next, *square = torus->next;
  nq_boundary* lost = torus->bnd;
  nq_surface* lostSurface = torus->srf;
  torus->next = torus;       // never comes back to the first face
  torus->bnd = sphere->bnd;  // in two places
  torus->srf = reinterpret_cast<nq_surface*>(sphere);
  sphere->bnd->te->twin = reinterpret_cast<nq_tedge*>(sphere);
  nq_surface* plane = square->srf;
  nqPtrLoopFix(shell);
  EXPECT_EQ(nq_count(shell), 2);
  EXPECT_EQ(torus->bnd, nullptr);
  EXPECT_EQ(torus->srf, nullptr);
  EXPECT_EQ(torus->next, sphere);
  EXPECT_EQ(sphere->bnd->te->twin, nullptr);
  EXPECT_EQ(square->srf, plane);
  nq_delete(&lost);
  nq_delete(&lostSurface);
  square->next = square->prev = nullptr;
  nq_delete(&square);
}

TEST(nqShellFlipNorm, TurnsBackUnlessToldNotTo) {
  Shell shell = threeFaces();
  {
    nqShellFlipNorm flip(shell);
    flip.doIt();
    EXPECT_EQ(shell->face->rev, 1);
  }
  EXPECT_EQ(shell->face->rev, 0);
  {
    nqShellFlipNorm flip(shell);
    flip.doIt();
    flip.noUndo();
  }
  EXPECT_EQ(shell->face->rev, 1);
}

}  // namespace
