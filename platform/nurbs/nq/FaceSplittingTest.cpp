#include <numbers>

#include "krNQ/shells.h"
#include "nq/Ring.h"
#include "nq/TestShapes.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/AreaAndVolume.h"

namespace {

using namespace shapes;
using nqi::Ring;
using Shell = Owned<nq_shell>;
constexpr double pi = std::numbers::pi;
constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};

nq_face* square() { return nq_face_srf(nq_srf_pln(O, X, Y)); }

nq_spline* circle(double x, double y, double r) {
  const double C[2] = {x, y}, S[2] = {x + 1, y};
  return nq_bs_carc_ang(C, nullptr, r, S, 0, 2 * pi, 2);
}

// A round hole, with its edge in space.
void addHole(nq_face* face, double x, double y, double r) {
  nq_curve* uv = nq_crv_bs(circle(x, y, r));
  nq_crv_rev_dir(uv);
  int err = 0;
  nq_boundary* bnd = nq_bld_bnd(nullptr, face->bnd, face, 1, nullptr);
  bnd->te = nq_bld_te(nullptr, nullptr, bnd, nq_crv_fit_bs_uv(uv->first, face->srf, 1e-6, 0, &err),
                      1e-5, 0, -1, 0, uv, 1e-5, nullptr);
}

using Lines = std::vector<std::array<double, 4>>;
nq_curve* lines(const Lines& ends) {
  nq_curve* c = nq_bld_crv(2);
  for (const auto& e : ends) {
    nqi::append(c->first, nq_bs_line_2pt(e.data(), e.data() + 2, 2));
    ++c->n;
  }
  return c;
}

// Cuts the only face of a shell. Areas must add up, twins agree, and every edge lie on its faces.
void expectSplit(const char* name, nq_face* face, nq_curve* cut, int expected) {
  Curve owner(cut);
  Shell shell(nq_bld_sh(nullptr, nullptr, nullptr, 0, face));
  ASSERT_EQ(krNQ::nq_check(shell, nullptr), 0) << name;
  const double area = nqi::faceArea(face);
  const int open = nq_n_sh_null_twin(shell, 0);
  const nq_tedge* first = face->bnd->te;
  int added, e1, e2;
  EXPECT_EQ(nq_f_split_t(face, nullptr, cut, 0, 1e-5, 0, &added, &e1, &e2), 0) << name;
  EXPECT_EQ(added, expected) << name;
  EXPECT_EQ(e1 | e2, 0);
  EXPECT_EQ(nq_count(shell), 1 + expected) << name;
  EXPECT_TRUE(expected > 0 || face->bnd->te == first);
  double sum = 0;
  int bounds = 0;
  for (const nq_face* part : Ring(shell->face)) {
    const double a = nqi::faceArea(part);
    EXPECT_GT(a, 0) << name;
    sum += a;
    EXPECT_EQ(part->sh, shell);
    bounds += nq_count(part);
  }
  EXPECT_GE(bounds, 1 + expected);
  EXPECT_NEAR(sum, area, 1e-5) << name;
  EXPECT_TRUE(open > 0 || nq_n_sh_null_twin(shell, 0) == 0) << name;
  krNQ::nqCheckInfo info;
  EXPECT_EQ(krNQ::nq_check(shell, &info), 0)
      << name << ": " << (info.findings.isEmpty() ? "" : info.findings[0].msg);
}

TEST(FaceSplitting, PlaneFaces) {
  const auto withHole = [] {
    nq_face* face = square();
    addHole(face, 0.5, 0.5, 0.2);
    return face;
  };
  expectSplit("in two", square(), lines({{-1, 0.3, 2, 0.3}}), 1);
  expectSplit("ends on the edges", square(), lines({{0, 0.3, 1, 0.6}}), 1);
  expectSplit("from corner to corner", square(), lines({{0, 0, 1, 1}}), 1);
  expectSplit("in nine", square(),
              lines({{0.3, 0, 0.3, 1}, {0.6, 0, 0.6, 1}, {0, 0.3, 1, 0.3}, {0, 0.6, 1, 0.6}}), 8);
  expectSplit("two lines that meet", square(), lines({{0, 0.3, 0.5, 0.5}, {0.5, 0.5, 1, 0.3}}), 1);
  expectSplit("off the edge by a tiny piece", square(),
              lines({{0, 0.3, 1.2e-5, 0.3}, {1.2e-5, 0.3, 1, 0.6}}), 1);
  expectSplit("an open end", square(), lines({{0, 0.3, 0.5, 0.5}}), 0);
  expectSplit("one with an open end", square(), lines({{0.2, -1, 0.2, 2}, {0.1, 0.5, 0.7, 0.5}}),
              1);
  expectSplit("along an edge", square(), lines({{0, 0, 1, 0}}), 0);
  expectSplit("past the face", square(), lines({{2, 0, 2, 1}}), 0);
  expectSplit("the same line twice", square(), lines({{0.5, 0, 0.5, 1}, {0.5, 1, 0.5, 0}}), 1);
  expectSplit("a disc", square(), nq_crv_bs(circle(0.5, 0.5, 0.3)), 1);
  expectSplit("a disc over the edge", square(), nq_crv_bs(circle(0.9, 0.5, 0.3)), 1);
  expectSplit("a disc beside the hole", withHole(), nq_crv_bs(circle(0.2, 0.2, 0.1)), 1);
  expectSplit("a disc around the hole", withHole(), nq_crv_bs(circle(0.5, 0.5, 0.3)), 1);
  expectSplit("through the hole", withHole(), lines({{0, 0.5, 1, 0.45}}), 1);
  expectSplit("beside the hole", withHole(), lines({{0.1, 0, 0.1, 1}}), 1);
  expectSplit("to the hole only", withHole(), lines({{0, 0.5, 0.5, 0.5}}), 0);
  expectSplit("touches the hole", withHole(), lines({{0, 0.7, 1, 0.7}}), 1);
}

// Rounding makes a straight cut turn back and forth, here at 0.4 and right behind that.
TEST(FaceSplitting, AStraightCutIsOneEdge) {
  constexpr double kNoise = 1e-13, a = 0.4, b = 0.4005;
  const double steps[] = {a * b, a * b - (a + b) / 2, (1 - a) * (1 - b)};  // of (t - a) (t - b)
  nq_spline* line = nq_Bez_get(3, 0, 0, 2);
  nq_cnd* node = line->first;
  for (int i = 0; i < 3; ++i, node = node->next) {
    node->next->crd[0] = node->crd[0] + kNoise / 3 * steps[i];
    node->next->crd[1] = (i + 1) / 3.0;
  }
  const Curve cut(nq_crv_bs(line));
  nq_surface* plane = nq_srf_pln(O, X, Y);
  nq_srf_chv_lnu(plane, -0.5, 0.5);
  const Shell shell(nq_sh_face(nq_face_srf(plane)));
  int added, e1, e2;
  EXPECT_EQ(nq_f_split_t(shell->face, nullptr, cut, 0, 0.001, 0, &added, &e1, &e2), 0);
  EXPECT_EQ(added, 1);
  for (const nq_face* part : Ring(shell->face)) EXPECT_EQ(nq_count(part->bnd), 4);
}

TEST(FaceSplitting, AHoleAlongAPeriodicCurveHasItsArea) {
  nq_arc_place place;
  nq_arc_prec precision;
  NQI_setArcPlacement(&place, O, X, Y, 2);
  NQI_setArcPrecisionByTolerance(&precision, 1e-7);
  const double middle[] = {0.5, 0.5, 0};
  Curve ring(nq_crv_bs(NQI_createArc(&place, &precision, 0.3, 0, 2 * pi, 3, 2)));
  nq_translate(ring, middle);
  Shell shell(nq_sh_face(square()));
  int added, e1, e2;
  ASSERT_EQ(nq_f_split_t(shell->face, nullptr, ring, 0, 1e-5, 0, &added, &e1, &e2), 0);
  ASSERT_EQ(added, 1);
  const double a = nqi::faceArea(shell->face), b = nqi::faceArea(shell->face->next);
  EXPECT_NEAR(std::min(a, b), 0.09 * pi, 1e-5);
}

TEST(FaceSplitting, ClosedSurfaces) {
  int err = 0;
  const auto sphere = [&] { return nq_face_srf(nq_srf_sph(O, 2, &err)); };
  const auto torus = [&] { return nq_face_srf(nq_srf_tor(O, Z, 3, 1, &err)); };
  double d[4];
  Owned<nq_face> like(sphere());
  nq_domain(like, d);
  const auto u = [&](double f) { return d[0] + f * (d[2] - d[0]); };
  const auto v = [&](double f) { return d[1] + f * (d[3] - d[1]); };
  expectSplit("a parallel", sphere(), lines({{u(0.4), v(0), u(0.4), v(1)}}), 1);
  expectSplit("a meridian", sphere(), lines({{u(0), v(0.3), u(1), v(0.3)}}), 1);
  expectSplit("a cap at the seam", sphere(),
              lines({{u(0.3), v(0), u(0.3), v(0.2)},
                     {u(0.3), v(0.2), u(0.6), v(0.2)},
                     {u(0.6), v(0.2), u(0.6), v(0)}}),
              1);
  like = torus();
  nq_domain(like, d);
  expectSplit("across a torus", torus(), lines({{u(0.3), v(0), u(0.3), v(1)}}), 1);
  expectSplit("around it", torus(), lines({{u(0), v(0.3), u(1), v(0.3)}}), 1);
  expectSplit("both", torus(), lines({{u(0), v(0.3), u(1), v(0.3)}, {u(0.3), v(0), u(0.3), v(1)}}),
              3);
}

// A tube between two circles, without a seam edge.
TEST(FaceSplitting, LoopsAroundATube) {
  double d[4];
  const auto tube = [&] {
    Spline profile(nq_bs_carc_ang(O, Z, 1, X, 0, 2 * pi, 3));
    nq_face* face =
        nq_bld_face(nullptr, nullptr, nullptr, nq_srf_extr_bs(profile, Z, 3, 0, 3), 0, 0, nullptr);
    nq_domain(face, d);
    for (int top : {0, 1}) {
      const double A[2] = {d[0], 3.0 * top}, B[2] = {d[2], 3.0 * top};
      nq_curve* uv =
          top ? nq_crv_line_t2pt(-d[2], -d[0], B, A, 2) : nq_crv_line_t2pt(d[0], d[2], A, B, 2);
      nq_boundary* bnd = nq_bld_bnd(nullptr, face->bnd, face, 0, nullptr);
      if (!top) face->bnd = bnd;
      bnd->te =
          nq_bld_te(nullptr, nullptr, bnd, nq_crv_bs(nq_bs_srf_v(3.0 * top, face->srf, nullptr)),
                    1e-5, top, -1, 0, uv, 1e-5, nullptr);
    }
    return face;
  };
  Owned<nq_face> like(tube());
  const auto u = [&](double f) { return d[0] + f * (d[2] - d[0]); };
  expectSplit("one line opens it only", tube(), lines({{u(0.3), 0, u(0.3), 3}}), 0);
  expectSplit("two lines", tube(), lines({{u(0.3), 0, u(0.3), 3}, {u(0.7), 0, u(0.7), 3}}), 1);
  expectSplit("one at the joint", tube(), lines({{u(0), 0, u(0), 3}, {u(0.7), 0, u(0.7), 3}}), 1);
  expectSplit("a ring", tube(), lines({{u(0), 1, u(1), 1}}), 1);
}

TEST(FaceSplitting, AnyCurves) {
  int err = 0, added = 0, e1, e2, faces = 0;
  for (unsigned seed = 0; seed < 60; ++seed) {
    Shell shell(nq_bld_sh(nullptr, nullptr, nullptr, 0,
                          seed % 3 == 0   ? square()
                          : seed % 3 == 1 ? nq_face_srf(nq_srf_sph(O, 2, &err))
                                          : nq_face_srf(nq_srf_tor(O, Z, 3, 1, &err))));
    nq_face* face = shell->face;
    std::mt19937 random(seed);
    double d[4];
    nq_domain(face, d);
    const auto place = [&](double* uv) {  // some lie beyond the edges or seams
      for (int c : {0, 1}) uv[c] = d[c] + (random() / 4294967296.0 * 1.2 - 0.1) * (d[2 + c] - d[c]);
    };
    Curve cut(nq_bld_crv(2));
    for (cut->n = 0; cut->n < int(1 + seed % 5); ++cut->n) {
      nq_spline* s = spline({3, int(1 + random() % 4), 1, 0, 0}, 2, seed).release();
      for (nq_cnd* node = s->first; node; node = node->next) place(node->crd);
      nqi::append(cut->first, s);
    }
    const double area = nqi::faceArea(face);
    ASSERT_EQ(nq_f_split_t(face, nullptr, cut, 0, 1e-4, 0, &added, &e1, &e2), 0) << seed;
    double sum = 0;
    for (const nq_face* part : Ring(shell->face)) sum += nqi::faceArea(part);
    EXPECT_NEAR(sum, area, 1e-3 * area) << seed;
    EXPECT_EQ(krNQ::nq_check(shell, nullptr), 0) << seed;
    faces += added;
  }
  EXPECT_GT(faces, 300);
}

TEST(FaceSplitting, PartsOfACurveInAFace) {
  Owned<nq_face> face(square());
  addHole(face, 0.5, 0.5, 0.2);
  Curve uv(lines({{-1, 0.5, 1.5, 0.5}, {0, 0, 0.5, 0}, {2, 0, 3, 0}}));
  int status = 0;
  nq_tedge* parts = nq_pcrv_or_crv_to_tedls(face, uv, 0, 1e-5, &status);
  const double ends[3][4] = {{0, 0.5, 0.3, 0.5}, {0.7, 0.5, 1, 0.5}, {0, 0, 0.5, 0}};
  ASSERT_EQ(nqi::length(parts), 3);
  int i = 0;
  for (const nq_tedge* edge : Ring(parts)) {
    for (int end : {0, 1}) {
      double x[2], P[3];
      nq_set_pt_soe_crv(edge->pcrv, end, x);
      nq_set_pt_soe_crv(edge->crv, end, P);
      EXPECT_NEAR(x[0], ends[i][2 * end], 1e-5);
      EXPECT_NEAR(x[1], ends[i][2 * end + 1], 1e-5);
      EXPECT_LE(nq_v_dist(x, P, 2), 1e-12);
    }
    ++i;
  }
  nq_db_tedl(&parts);
  EXPECT_EQ(parts, nullptr);

  Curve past(lines({{2, 0, 3, 0}}));
  EXPECT_EQ(nq_pcrv_or_crv_to_tedls(face, past, 0, 1e-5, &status), nullptr);
  EXPECT_EQ(status, 0);
}

TEST(FaceSplitting, PartsOfACurveInSpaceThatLieInAFace) {
  Owned<nq_face> face(square());
  addHole(face, 0.5, 0.5, 0.2);
  const double rim = std::sqrt(0.03);  // of the hole at x = 0.4, from its middle
  const struct {
    const char* name;
    std::vector<std::array<double, 3>> corners;
    std::vector<double> ends;  // of the parts, in y
  } cases[] = {
      {"across the hole", {{0.4, 0, 0}, {0.4, 0.9, 0}}, {0, 0.5 - rim, 0.5 + rim, 0.9}},
      {"far above", {{0.4, 0, 6}, {0.4, 0.9, 6}}, {}},
      {"just too high", {{0.4, 0, 3e-5}, {0.4, 0.9, 3e-5}}, {}},
      {"through it", {{0.1, 0.1, -1}, {0.1, 0.3, 1}}, {}},
      {"aslant past a corner", {{0.4, -1, 0}, {2.4, 1, 0}}, {}},
      {"aslant over an edge", {{0, -0.1, 0}, {0.2, 0.1, 0}}, {0, 0.1}},
      {"lifting off", {{0.1, 0, 0}, {0.1, 0.25, 0}, {0.1, 0.5, 1}}, {0, 0.25}},
      {"dipping in", {{0.1, 0, 1}, {0.1, 0.25, 0}, {0.1, 0.5, 0}, {0.1, 0.6, 1}}, {0.25, 0.5}},
  };
  for (const auto& c : cases) {
    Curve space(nq_crv_bs(spline({1, int(c.corners.size()) - 1, 1, 0, 0}).release()));
    nq_cnd* node = space->first->first;
    for (const auto& P : c.corners) {
      std::ranges::copy(P, node->crd);
      node = node->next;
    }
    int status = 0;
    nq_tedge* parts = nq_pcrv_or_crv_to_tedls(face, space, 1, 1e-5, &status);
    EXPECT_EQ(status, 0) << c.name;
    std::vector<double> ends;
    for (const nq_tedge* edge : Ring(parts))
      for (int end : {0, 1}) {
        double P[3];
        nq_set_pt_soe_crv(edge->crv, end, P);
        ends.push_back(P[1]);
      }
    ASSERT_EQ(ends.size(), c.ends.size()) << c.name;
    for (size_t i = 0; i < ends.size(); ++i) EXPECT_NEAR(ends[i], c.ends[i], 3e-5) << c.name;
    nq_db_tedl(&parts);
  }
}

TEST(FaceSplitting, BadInputLeavesTheFaceAlone) {
  Owned<nq_face> face(square());
  Curve good(lines({{0, 0.5, 1, 0.5}})), empty(nq_bld_crv(2)), nan(lines({{0, NAN, 1, 0.5}}));
  Curve space(nq_crv_line_2pt(O, X, 3));
  int added = 5, e1 = 0, e2 = 0;
  for (const nq_curve* c : {+empty, +space, static_cast<nq_curve*>(nullptr)}) {
    EXPECT_LT(nq_f_split_t(face, nullptr, c, 0, 1e-5, 0, &added, &e1, &e2), 0);
    EXPECT_EQ(added, 0);
    EXPECT_EQ(e1, 1);
  }
  nq_f_split_t(face, nullptr, nan, 0, 1e-5, 0, &added, &e1, &e2);
  EXPECT_EQ(added, 0);
  nq_delete(&face->bnd->te->pcrv);
  EXPECT_LT(nq_f_split_t(face, nullptr, good, 0, 1e-5, 0, &added, &e1, &e2), 0);
  EXPECT_EQ(nq_count(face->bnd), 4);
}

}  // namespace
