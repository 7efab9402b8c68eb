/*
 * Builds small faces, joins them one by one to a shell with nq_sh_join_face_e and looks at the
 * shell that comes out. The number returned is that of the joined stretches; edges that
 * closeCorners pairs or drops afterwards do not count in it. A face that was joined belongs to the
 * shell from then on, while one that was refused stays with the test. The sizes are chosen around
 * the tolerance, so that each test reaches a particular rule for short stretches, divided edges or
 * corners.
 */
#include <numbers>

#include "krNQ/shells.h"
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

// The faces of a box, every second one seen from inside.
std::vector<nq_face*> boxFaces(double a, double b, double c) {
  std::vector<nq_face*> faces;
  const double size[3] = {a, b, c};
  for (int dir = 0; dir < 3; ++dir)
    for (int end : {0, 1}) {
      // All three points lie at the same end of `dir`; the second and third go along the two other
      // axes. For dir 2, end 1 of a 2 x 3 x 4 box they are (0, 0, 4), (2, 0, 4) and (0, 3, 4).
      // Both ends use the same two directions, so their normals agree and joining has to turn one
      // of them.
      double P[3][3] = {};
      for (int i = 0; i < 3; ++i) {
        P[i][dir] = end * size[dir];
        if (i > 0) P[i][(dir + i) % 3] = size[(dir + i) % 3];
      }
      faces.push_back(nq_face_srf(nq_srf_pln(P[0], P[1], P[2])));
    }
  return faces;
}

// Corners minus edges plus faces. Halving the half-edges is right only for a closed shell, where
// each edge is there twice: a box gives 8 - 24 / 2 + 6 = 2.
int euler(const nq_shell* shell) {
  int faces = 0, halfEdges = 0;
  std::vector<std::array<double, 3>> corners;
  for (const nq_face* face : Ring(shell->face)) {
    ++faces;
    for (const nq_boundary* bnd : Ring(face->bnd))
      for (const nq_tedge* edge : Ring(bnd->te)) {
        if (edge->sing) continue;
        ++halfEdges;
        for (int end : {0, 1}) {
          std::array<double, 3> P;
          nq_set_pt_soe_crv(nq_edge_of_te(edge), end, P.data());
          // Far below the least box height of 0.001, so that corners across the flat box stay
          // apart.
          const auto same = [&](const auto& Q) { return nq_v_dist(P.data(), Q.data(), 3) < 1e-5; };
          if (std::ranges::none_of(corners, same)) corners.push_back(P);
        }
      }
  }
  return int(corners.size()) - halfEdges / 2 + faces;
}

TEST(FaceJoining, BoxFromFacesInAnyOrder) {
  std::vector<int> order = {0, 1, 2, 3, 4, 5};
  std::mt19937 random(1);
  for (int run = 0; run < 20; ++run) {
    const double height = run % 2 ? 4 : 0.001;
    std::vector<nq_face*> faces = boxFaces(2, 3, height);
    std::ranges::shuffle(order, random);
    Shell shell(nq_sh_face(faces[order[0]]));
    std::vector<int> left(order.begin() + 1, order.end());
    // A face opposite to the first one finds no common edge until a side has been joined, so the
    // rest is offered again. A face that joined leaves the list at once and is not offered twice.
    while (!left.empty()) {
      const size_t before = left.size();
      std::erase_if(
          left, [&](int i) { return nq_sh_join_face_e(shell, faces[i], 1e-4, 1e-4, 0, 10) > 0; });
      // Without progress in a round the loop would not end.
      ASSERT_LT(left.size(), before);
    }
    // Joining sets `sh` only on the face that it adds, not on the one that the shell began with.
    shell->face->sh = shell;
    EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 0);
    EXPECT_EQ(euler(shell), 2);
    const double volume = nqi::volume(shell);
    // Added faces are turned to match the shell, so the first face decides whether the whole box
    // is inside out, and the volume may be negative.
    EXPECT_NEAR(std::abs(volume), 6 * height, 1e-12);
    nq_sh_set_outer(shell);
    EXPECT_EQ(shell->type, volume > 0 ? 1 : -1);
    EXPECT_EQ(krNQ::nq_check(shell, nullptr), 0);
  }
}

TEST(FaceJoining, JoinsPartsOfEdges) {
  // A half disc on a longer straight edge, its arc against a full cylinder's rim.
  const double P[4][3] = {{-3, 0, 0}, {3, 0, 0}, {-3, -1, 0}}, S[3] = {1, 0, 0};
  Curve disc(nq_crv_carc_ang(O, Z, 1, S, 0, pi, 3));
  const double ends[2][3] = {{-1, 0, 0}, {1, 0, 0}};
  // Closes the outline from the arc's end at (-1, 0, 0) back to its start at (1, 0, 0).
  nq_crv_app_bs(disc, nq_bs_line_2pt(ends[0], ends[1], 3));
  nq_face* half = nullptr;
  ASSERT_EQ(NQI_createPlanarTrimSurface(disc, &half, 0), 0);
  Shell shell(nq_bld_sh(nullptr, nullptr, nullptr, 0, nq_face_srf(nq_srf_pln(P[0], P[1], P[2]))));
  EXPECT_EQ(nq_sh_join_face_e(shell, half, 1e-4, 1e-4, 0, 10), 1);
  // The straight edge from -3 to 3 is cut at -1 and 1, so the plane's four edges become six.
  EXPECT_EQ(nq_count(shell->face->bnd), 6);
  Spline circle(nq_bs_arclen_cir_3pt(S, Y, ends[0], 3, nullptr));  // another parameterisation
  nq_face* tube = nq_face_srf(nq_srf_extr_bs(circle, Z, 2, 0, 2));
  EXPECT_EQ(nq_sh_join_face_e(shell, tube, 1e-4, 1e-4, 0, 10), 1);
  // Twice the tolerance is what adoptCurve lets pass before it fits a new (u, v) curve.
  EXPECT_LE(nq_face_calc_tolerance(tube, 0), 2e-4);
  EXPECT_LE(nq_face_calc_tolerance(half, 0), 2e-4);
  EXPECT_EQ(krNQ::nq_check(shell, nullptr), 0);
  const double far[3] = {0, 9, 9};
  Face away(nq_face_srf(nq_srf_pln(far, X, Y)));
  // No edge is shared, so the face is not added and its owner here still has to free it.
  EXPECT_EQ(nq_sh_join_face_e(shell, away, 1e-4, 1e-4, 0, 10), 0);
  EXPECT_EQ(nq_count(shell), 3);
}

// A floor that ends a little beside its corner passes within the tolerance of the short edge there.
TEST(FaceJoining, AShortEdgeWaitsForItsNeighbour) {
  constexpr double kTolerance = 0.01;
  const double corners[][3] = {{0, 0, 0}, {0.015, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  Curve outline(nq_crv_line_2pt(corners[4], corners[0], 3));
  for (int i : {0, 1, 2, 3}) nq_crv_app_bs(outline, nq_bs_line_2pt(corners[i], corners[i + 1], 3));
  nq_face* plate = nullptr;
  ASSERT_EQ(NQI_createPlanarTrimSurface(outline, &plate, 0), 0);
  // The floor's edge starts 0.008 from the plate's corner and 0.007 from the end of the short
  // edge, both within 0.01. The long edge must take the whole floor edge, and the short one must
  // stay open.
  const double floor[][3] = {{0.008, 0, 0}, {1, 0, 0}, {0.008, 0, -1}};
  Shell shell(nq_sh_face(nq_face_srf(nq_srf_pln(floor[0], floor[1], floor[2]))));
  EXPECT_EQ(nq_sh_join_face_e(shell, plate, kTolerance, kTolerance, 0, 10), 1);
  nq_face* sliver = nq_face_srf(nq_srf_pln(corners[0], corners[1], Z));
  // The short edge measures 1.5 tolerances, so only the second round takes it, as the whole of
  // both curves.
  EXPECT_EQ(nq_sh_join_face_e(shell, sliver, kTolerance, kTolerance, 0, 10), 1);
}

// Three triangles around a point, whose corners lie apart in turn. Their sides do by less than the
// tolerance.
TEST(FaceJoining, NoPieceOfAnEdgeIsLeftAtACorner) {
  constexpr double kTolerance = 0.01;
  const double rim[][3] = {{2, 0, 0}, {-1, 2, 0}, {-1, -2, 0}};
  for (double shift : {0.9, -0.9, 1.08, -1.08}) {  // tolerances
    nq_face* faces[3] = {};
    for (int i : {0, 1, 2}) {
      // At 1.08 the corners lie 0.0108 apart, more than the tolerance, but the slanting sides only
      // 0.0108 * 2 / sqrt(5) = 0.0097. The third side runs along the shift itself and stays on its
      // neighbour's line.
      const double corner[3] = {shift * i * kTolerance, 0, 0};
      Curve outline(nq_crv_line_2pt(corner, rim[i], 3));
      nq_crv_app_bs(outline, nq_bs_line_2pt(rim[i], rim[(i + 1) % 3], 3));
      nq_crv_app_bs(outline, nq_bs_line_2pt(rim[(i + 1) % 3], corner, 3));
      ASSERT_EQ(NQI_createPlanarTrimSurface(outline, &faces[i], 0), 0);
    }
    Shell shell(nq_sh_face(faces[0]));
    for (int i : {1, 2})
      EXPECT_EQ(nq_sh_join_face_e(shell, faces[i], kTolerance, kTolerance, 0, 10), i);
    // Just the three outer sides; the pieces around the middle are gone.
    EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 3);
    EXPECT_EQ(krNQ::nq_check(shell, nullptr), 0);
  }
}

// As where holes cross at a small angle: the floor ends there in a spike that no neighbour has.
TEST(FaceJoining, ASpikeAtACornerGoes) {
  constexpr double kTolerance = 0.01;
  // The spike's two edges are about 0.015 long each. Their sum of 0.03 is below the four
  // tolerances up to which closeCorners drops neighbouring edges.
  const double corners[][3] = {{0, 0, 0}, {2, 0, 0},     {2, 3, 0},
                               {0, 3, 0}, {0, 0.001, 0}, {-1.5 * kTolerance, 0, 0}};
  Curve outline(nq_crv_line_2pt(corners[5], corners[0], 3));
  for (int i = 0; i < 5; ++i) nq_crv_app_bs(outline, nq_bs_line_2pt(corners[i], corners[i + 1], 3));
  nq_face* floor = nullptr;
  ASSERT_EQ(NQI_createPlanarTrimSurface(outline, &floor, 0), 0);
  Shell shell(nq_sh_face(floor));
  for (nq_face* face : boxFaces(2, 3, 4)) {
    // Only the box's own floor stays below z = 1; the one with the spike takes its place.
    const bool isFloor = nq_box(face)->max[2] < 1;
    if (isFloor)
      nq_delete(&face);
    else
      EXPECT_GT(nq_sh_join_face_e(shell, face, kTolerance, kTolerance, 0, 10), 0);
  }
  EXPECT_EQ(nq_count(shell), 6);
  EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 0);
  EXPECT_EQ(krNQ::nq_check(shell, nullptr), 0);
}

// Two strips with a small step between them.
TEST(FaceJoining, AShortEdgeOfTwoNeighboursIsShared) {
  constexpr double kTolerance = 0.01;
  // The step of 0.005 is below 0.9 tolerances, so joinEdges passes it over in both rounds.
  // closeCorners then makes its two edges twins, as they belong to different faces.
  const double corners[][3] = {{0, 0.05, 0}, {0.5, 0.05, 0}, {0.5, 0.055, 0}, {1, 0.055, 0}};
  nq_face* strips[2] = {};
  for (int i : {0, 1}) {
    const double ends[][3] = {{1, 0.1 * i, 0}, {0, 0.1 * i, 0}};
    Curve outline(nq_crv_line_2pt(corners[0], corners[1], 3));
    for (int k : {1, 2}) nq_crv_app_bs(outline, nq_bs_line_2pt(corners[k], corners[k + 1], 3));
    nq_crv_app_bs(outline, nq_bs_line_2pt(corners[3], ends[0], 3));
    nq_crv_app_bs(outline, nq_bs_line_2pt(ends[0], ends[1], 3));
    nq_crv_app_bs(outline, nq_bs_line_2pt(ends[1], corners[0], 3));
    ASSERT_EQ(NQI_createPlanarTrimSurface(outline, &strips[i], 0), 0);
  }
  const Shell shell(nq_sh_face(strips[0]));
  // The two long pieces; the step is not counted.
  EXPECT_EQ(nq_sh_join_face_e(shell, strips[1], kTolerance, kTolerance, 0, 10), 2);
  EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 6);
  EXPECT_EQ(krNQ::nq_check(shell, nullptr), 0);
  // Six edges each show that the step was kept and not cut out.
  for (const nq_face* strip : strips) EXPECT_EQ(nq_count(strip->bnd), 6);
}

TEST(FaceJoining, APinholeStays) {
  const double centre[3] = {0.5, 0.5, 0}, right[3] = {2, 0, 0}, behind[3] = {1, 1, 0};
  // The rim is about 0.031 long, less than four tolerances, so its length alone would make it a
  // gap. With two arcs isRing says no, as twice the chord, 0.02, exceeds the arc's 0.016; what
  // keeps the hole is that its boundary has no edges besides the rim.
  for (const int arcs : {1, 2}) {
    const Shell shell(nq_sh_face(nq_face_srf(nq_srf_pln(O, X, Y))));
    const auto arc = [&](int i) {
      Spline part(
          nq_bs_carc_ang(centre, Z, 0.005, X, 2 * pi * i / arcs, 2 * pi * (i + 1) / arcs, 3));
      nq_bs_dim_down(part, 2);
      return part.release();
    };
    const Curve hole(nq_crv_bs(arc(0)));
    for (int i = 1; i < arcs; ++i) nq_crv_app_bs(hole, arc(i));
    int added = 0, e1, e2;
    ASSERT_EQ(nq_f_split_t(shell->face, nullptr, hole, 0, 1e-5, 0, &added, &e1, &e2), 0);
    ASSERT_EQ(added, 1);
    // Removing the disc that was split off leaves the hole's edges open.
    nq_db_face(shell->face->next);
    nq_face* neighbour = nq_face_srf(nq_srf_pln(X, right, behind));
    EXPECT_EQ(nq_sh_join_face_e(shell, neighbour, 0.01, 0.01, 0, 10), 1);
    // Two squares with one common side have 4 + 4 - 2 = 6 open edges, and the hole adds its arcs.
    EXPECT_EQ(nq_n_sh_null_twin(shell, 0), 6 + arcs);
  }
}

}  // namespace
