#include <numbers>

#include "nq/Ring.h"
#include "nq/TestShapes.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/AreaAndVolume.h"

namespace {

using namespace shapes;
using nqi::Ring;
constexpr double pi = std::numbers::pi;
constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};
using Shell = Owned<nq_shell>;
using Face = Owned<nq_face>;

nq_face* sphere(double R) {
  const double C[3] = {5, 6, 7};
  int err = 0;
  return nq_face_srf(nq_srf_sph(C, R, &err));
}
nq_face* torus(double R, double r) {
  const double C[3] = {5, 6, 7}, axis[3] = {0, 1, 2};
  int err = 0;
  return nq_face_srf(nq_srf_tor(C, axis, R, r, &err));
}
nq_surface* tube(double r, double height) {
  const double S[3] = {1, 0, 0};
  Spline circle(nq_bs_carc_ang(O, Z, r, S, 0, 2 * pi, 3));
  return nq_srf_extr_bs(circle, Z, height, 0, height);
}

TEST(FaceBuilding, ClosedSurfacesAreClosedShells) {
  const struct {
    const char* name;
    nq_face* face;
    double volume, area;
    int poles;
  } cases[] = {{"sphere", sphere(2), 32 * pi / 3, 16 * pi, 2},
               {"torus", torus(3, 1), 6 * pi * pi, 12 * pi * pi, 0}};
  for (const auto& c : cases) {
    Shell shell(nq_bld_sh(nullptr, nullptr, nullptr, 0, c.face));
    EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 0) << c.name;
    EXPECT_NEAR(nqi::volume(shell), c.volume, 1e-6) << c.name;
    EXPECT_NEAR(nqi::faceArea(c.face), c.area, 1e-5) << c.name;
    nq_sh_set_outer(shell);
    EXPECT_EQ(shell->type, 1) << c.name;
    nq_sh_flipnrm(shell);
    EXPECT_EQ(shell->type, -1) << c.name;
    nq_sh_set_outer(shell);
    EXPECT_EQ(shell->type, -1) << c.name;
    int poles = 0;
    for (nq_tedge* edge : Ring(c.face->bnd->te)) {
      poles += nq_q_te_sing(edge, 0, 0);
      EXPECT_EQ(nq_q_te_sing(edge, 0, 0), edge->sing);
    }
    EXPECT_EQ(poles, c.poles) << c.name;
    EXPECT_LE(nq_face_calc_tolerance(c.face, 0), 1e-10) << c.name;
    EXPECT_EQ(nq_q_f_bnd_eq_srf(c.face), 1);
    EXPECT_EQ(nq_get_bnd_dir(c.face->bnd), 1);
  }
}

TEST(FaceBuilding, ThirdFaceAtAnEdge) {
  const auto edge = [](nq_curve* crv, nq_tedge* twin) {
    return nq_bld_te(nullptr, nullptr, nullptr, crv, 0, 0, -1, 0, nullptr, 0, twin);
  };
  Owned<nq_tedge> a(edge(nq_crv_line_2pt(O, X, 3), nullptr)), b(edge(nullptr, a));
  Owned<nq_tedge> c(edge(nullptr, a));
  EXPECT_EQ(a->twin, b);
  EXPECT_EQ(nq_edge_of_te(b), a->crv);
  EXPECT_EQ(c->twin, nullptr);
  ASSERT_NE(c->crv, nullptr);
  EXPECT_NE(c->crv, a->crv);
}

TEST(FaceBuilding, DividedEdgesStayTwins) {
  for (int onTwin : {0, 1}) {
    Shell shell(nq_bld_sh(nullptr, nullptr, nullptr, 0, nq_face_srf(tube(1, 2))));
    nq_tedge* seam = nullptr;
    for (nq_tedge* edge : Ring(shell->face->bnd->te))
      if (edge->twin && edge->rev == onTwin) seam = edge;
    ASSERT_NE(seam, nullptr);
    double P[3], d[2];
    nq_domain(nq_edge_of_te(seam), d);
    const double t = d[0] + 0.3 * (d[1] - d[0]);
    nq_eval1_0(t, nq_edge_of_te(seam), P);
    EXPECT_EQ(nq_te_div_at_pt(d[0], seam, P), 1);
    EXPECT_EQ(nq_te_div_at_pt(t, seam, P), 0);
    EXPECT_EQ(nq_count(shell->face->bnd), 6);
    EXPECT_LE(nq_face_calc_tolerance(shell->face, 0), 1e-10);
    for (nq_tedge* edge : Ring(shell->face->bnd->te)) {
      EXPECT_EQ(edge->next->prev, edge);
      if (edge->twin) {
        EXPECT_EQ(edge->twin->twin, edge);
        EXPECT_EQ(edge->crv == nullptr, edge->twin->crv != nullptr);
      }
      double end[2], start[2];
      nq_set_pt_soe_crv(edge->pcrv, 1, end);
      nq_set_pt_soe_crv(edge->next->pcrv, 0, start);
      EXPECT_LE(nq_v_dist(end, start, 2), 1e-14);
    }
  }
}

TEST(FaceBuilding, PlanarFaces) {
  const double S[3] = {0, 1, 0}, N[3] = {1, 1, 1}, C[3] = {1, 2, 3};
  Curve circle(nq_crv_carc_ang(C, N, 2, S, 0, 2 * pi, 3)),
      arc(nq_crv_carc_ang(C, N, 2, S, 0, 5, 3));
  Face face;
  ASSERT_EQ(NQI_createPlanarTrimSurface(circle, face.address(), 0), 0);
  EXPECT_LE(nq_face_calc_tolerance(face, 0), 1e-12);
  EXPECT_NEAR(nqi::faceArea(face), 4 * pi, 1e-9);
  EXPECT_EQ(nq_get_bnd_dir(face->bnd), 1);
  double uv[2], P[3], normal[3];
  EXPECT_EQ(nq_uv_f_act(face, 0.1, uv, nullptr), 1);
  nq_eval2_0normal(uv[0], uv[1], face, 1, P, normal);
  EXPECT_NEAR(normal[0], 1 / std::sqrt(3), 1e-9) << "the curve runs counter-clockwise";
  Face none;
  EXPECT_NE(NQI_createPlanarTrimSurface(arc, none.address(), 0), 0) << "open";
  Curve wave(nq_crv_bs(spline({3, 5, 1, 0, 2}).release()));
  EXPECT_NE(NQI_createPlanarTrimSurface(wave, none.address(), 0), 0) << "not planar";
}

// The edge passes a knot at which the surface's speed jumps.
TEST(FaceBuilding, AreaInsideACurvedEdge) {
  const double P[3][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  nq_surface* s = nq_srf_pln(P[0], P[1], P[2]);
  nq_srf_add_knu(0.5, 1, s, NQ_tol_knot);
  for (nq_snd* node = s->first->nu->nu; node; node = node->nv) node->crd[0] = 5.5;
  const Owned<nq_face> face(nq_face_srf(s));
  nq_tedge* lower = face->bnd->te;
  nq_delete(&lower->pcrv);
  lower->pcrv = nq_crv_bs(bezier(2, {{0, 0}, {0.5, 1}, {1, 0}}).release());
  EXPECT_NEAR(nqi::faceArea(face), 5.5 * 2 / 3, 1e-9);
}

}  // namespace
