/*
 * Checks containment, line crossings, inner points and areas on small faces whose answers can be
 * worked out by hand or by a plain second method. Most boundaries are built directly in (u, v)
 * without 3-D curves, by `polygon` or by single edges. Closed surfaces get loops that lie whole
 * periods away or run right around, since there a boundary need not close in (u, v). Where a
 * surface is owned by a face that is used again, its boundaries are deleted between the cases.
 */
#include <numbers>

#include "nq/Ring.h"
#include "nq/TestShapes.h"
#include "nq/nq_intersect.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/AreaAndVolume.h"

namespace {

using namespace shapes;
using nqi::Ring;
constexpr double pi = std::numbers::pi;
constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};
using Face = Owned<nq_face>;

nq_surface* tube(double r, double height) {
  const double S[3] = {1, 0, 0};
  Spline circle(nq_bs_carc_ang(O, Z, r, S, 0, 2 * pi, 3));
  return nq_srf_extr_bs(circle, Z, height, 0, height);
}

// A closed loop of (u, v) lines through the points, edges without 3-D curves.
nq_boundary* polygon(nq_face* face, const std::vector<std::array<double, 2>>& points,
                     int hole = 0) {
  // Goes in at the end of the ring, so the first polygon stays face->bnd and holes follow it.
  nq_boundary* bnd =
      nq_bld_bnd(nullptr, face->bnd ? face->bnd->prev : nullptr, face, hole, nullptr);
  if (!face->bnd) face->bnd = bnd;
  nq_tedge* edge = nullptr;
  for (size_t i = 0; i < points.size(); ++i) {
    // The last line returns to the first point through the remainder. Each edge is built behind
    // the one before.
    nq_curve* uv =
        nq_crv_line_t2pt(0, 1, points[i].data(), points[(i + 1) % points.size()].data(), 2);
    edge = nq_bld_te(nullptr, edge, bnd, nullptr, 1e-5, 0, -1, 0, uv, 1e-5, nullptr);
    if (!bnd->te) bnd->te = edge;
  }
  return bnd;
}

// Against the number of crossings with a fine polyline.
TEST(FacePoints, PointsInAFace) {
  Face face(nq_bld_face(nullptr, nullptr, nullptr, nq_srf_pln(O, X, Y), 0, 0, nullptr));
  // Widens the parameter range so that the points from -10 to 10 that are tried below stay within
  // the surface.
  nq_srf_chv_lnu(face->srf, -12, 12);
  nq_srf_chv_lnv(face->srf, -12, 12);
  for (const Layout& k : {Layout{3, 8, 1, 0, 2}, Layout{2, 6, 1, 1, 2}, Layout{1, 7, 1, 0, 0}}) {
    face->bnd = nq_bld_bnd(nullptr, nullptr, face, 0, nullptr);
    nq_curve* loop = nq_crv_bs(spline(k, 2).release());
    face->bnd->te = nq_bld_te(nullptr, nullptr, face->bnd, nullptr, 0, 0, -1, 0, loop, 0, nullptr);
    std::vector<std::array<double, 2>> line;
    double d[2];
    nq_domain(loop, d);
    for (int i = 0; i <= 4000; ++i)
      nq_eval1_0(d[0] + i * (d[1] - d[0]) / 4000, loop, line.emplace_back().data());
    line.push_back(line.front());
    std::mt19937 random(2);
    int inside = 0;
    for (int i = 0; i < 1000; ++i) {
      const double uv[2] = {random() % 2000 / 100.0 - 10, random() % 2000 / 100.0 - 10};
      bool odd = false;
      double nearest = 1;
      for (size_t j = 0; j + 1 < line.size(); ++j) {
        const auto &A = line[j], &B = line[j + 1];
        nearest = std::min(nearest, nq_v_dist(A.data(), uv, 2));
        // Counts the crossings to the right of the point. With > at both ends a shared corner
        // counts for just one of its segments, and level segments drop out before the division by
        // their height.
        if ((A[1] > uv[1]) != (B[1] > uv[1]))
          odd ^= A[0] + (uv[1] - A[1]) / (B[1] - A[1]) * (B[0] - A[0]) > uv[0];
      }
      inside += odd;
      // Next to the curve the polyline may be on the other side of the point, so such points are
      // left out.
      if (nearest < 0.05) continue;
      // A value that the function does not use, which shows that it writes the status.
      int status = 5;
      EXPECT_EQ(nq_q_f_uv_act(face, uv, &status), odd) << name(k);
      EXPECT_EQ(status, !odd);
    }
    // Guards against loops so small that nearly all points would be outside.
    EXPECT_GT(inside, 20);
    nq_delete(&face->bnd);
  }
}

TEST(FacePoints, CornersAndHoles) {
  Face face(nq_bld_face(nullptr, nullptr, nullptr, nq_srf_pln(O, X, Y), 0, 0, nullptr));
  nq_boundary* outer = polygon(face, {{0, 0}, {1, 0.5}, {1, 1}, {0, 1}});
  // These points run clockwise, which makes the loop a hole with direction -1.
  nq_boundary* hole = polygon(face, {{0.2, 0.5}, {0.2, 0.8}, {0.6, 0.8}, {0.6, 0.5}}, 1);
  // The slanting lower side is at v = 0.25 for u = 0.5, so (0.5, 0.2) lies just below it. NaN has
  // to count as outside.
  const struct {
    double uv[2];
    int inside;
  } cases[] = {{{0.1, 0.5}, 1},  // level with two corners
               {{0.3, 0.5}, 1},  // on the hole's edge
               {{0.3, 0.6}, 0}, {{0.1, 0.8}, 1}, {{0.7, 0.8}, 1},    {{-1, 1}, 0}, {{-1, 0.5}, 0},
               {{0, 0}, 1},     {{0.5, 0.2}, 0}, {{1, 1 + 1e-6}, 0}, {{NAN, 0}, 0}};
  for (const auto& c : cases)
    EXPECT_EQ(nq_q_f_uv_act(face, c.uv, nullptr), c.inside) << c.uv[0] << " " << c.uv[1];
  EXPECT_EQ(nq_get_bnd_dir(hole), -1);
  EXPECT_EQ(nq_q_bnd_type_x(hole, nullptr), 1);
  EXPECT_EQ(nq_q_bnd_ins_bnd(hole, outer), 1);
  EXPECT_EQ(nq_q_bnd_ins_bnd(outer, hole), 0);
  // The unit square less the triangle under the slanting side, 1 - 0.25, and less the hole of 0.4
  // x 0.3.
  EXPECT_NEAR(nqi::faceArea(face), 0.75 - 0.12, 1e-14);
  nq_bnd_dir_rev(hole);
  EXPECT_EQ(nq_get_bnd_dir(hole), 1);
  EXPECT_EQ(hole->te->rev, 1);

  int n;
  double* at;
  nq_x_bnd_rayu(0.4, face, 1e-5, &n, &at);
  // The line u = 0.4 meets the slanting side at 0.2, the hole at 0.5 and 0.8 and the top at 1.
  ASSERT_EQ(n, 4);
  EXPECT_NEAR(at[0], 0.2, 1e-9);
  EXPECT_NEAR(at[2], 0.8, 1e-9);
  nq_dal_dbl(&at, n);
  nq_x_bnd_rayv(0.5, face, 1e-5, &n, &at);
  // This line runs along the hole's lower edge and through the corner at (1, 0.5), so only an even
  // count is asked for, not a certain one.
  EXPECT_EQ(n % 2, 0);
  nq_dal_dbl(&at, n);
  EXPECT_EQ(nq_face_sub_trim(face), 0);
  double d[4];
  nq_domain(face, d);
  EXPECT_EQ(d[2], 1);
}

// The first of the lines that are searched passes along the hole, and no other stretch is as long.
TEST(FacePoints, AnInnerPointKeepsAwayFromEdges) {
  Face face(nq_bld_face(nullptr, nullptr, nullptr, nq_srf_pln(O, X, Y), 0, 0, nullptr));
  polygon(face, {{0, 0}, {1, 0}, {1, 1}, {0, 1}});
  polygon(face, {{0.1 + 1e-7, 0.5}, {0.5, 0.9}, {0.9, 0.5}, {0.5, 0.1}}, 1);
  double uv[2];
  // A step of 0 becomes 0.1, so the first line is u = 0.1, only 1e-7 from the hole's corner.
  ASSERT_EQ(nq_uv_f_act(face, 0, uv, nullptr), 1);
  // The sum is 0.4 on the hole's edges and at (0.1, 0.5), the middle of that first line; 0.45
  // demands a point clearly away from both.
  EXPECT_GT(std::abs(uv[0] - 0.5) + std::abs(uv[1] - 0.5), 0.45) << uv[0] << " " << uv[1];
}

// The left side comes to lie right before the seam, by rounding.
TEST(FacePoints, AreaOfAWindowSomeTurnsAway) {
  Face face(nq_bld_face(nullptr, nullptr, nullptr, tube(1, 4), 0, 0, nullptr));
  int below = 0;
  for (int i = 1; i < 100; ++i) {
    // A different range each time makes the rounding of the shifted window differ.
    nq_srf_chv_lnu(face->srf, 0.1 * i, 0.1 * i + 0.7);
    double d[4];
    nq_domain(face, d);
    const double period = d[2] - d[0], left = d[0] - 3 * period, right = left + 0.25 * period;
    // Counts the windows whose left side, moved back by three periods, falls just short of the
    // domain's start. The check after the loop makes sure that this happened at all.
    below += left + 3 * period < d[0];
    polygon(face, {{left, 1}, {right, 1}, {right, 3}, {left, 3}});
    // A quarter turn at radius 1 times a height of 2 gives pi / 2 * 2.
    EXPECT_NEAR(nqi::faceArea(face), pi, 1e-9) << i;
    nq_delete(&face->bnd);
  }
  EXPECT_GT(below, 0);

  int err = 0;
  const double O[3] = {}, Z[3] = {0, 0, 1};
  Face ring(nq_bld_face(nullptr, nullptr, nullptr, nq_srf_tor(O, Z, 5, 2, &err), 0, 0, nullptr));
  double d[4], areas[2][2];
  nq_domain(ring, d);
  for (int dir : {0, 1})
    for (int away : {0, 1}) {
      // The torus is closed both ways; dir 0 moves the window three periods along u, dir 1 along
      // v, and the area must not change.
      const double u = d[0] + 3 * away * (1 - dir) * (d[2] - d[0]),
                   v = d[1] + 3 * away * dir * (d[3] - d[1]), du = d[2] - d[0], dv = d[3] - d[1];
      polygon(ring, {{u, v}, {u + 0.7 * du, v}, {u + 0.7 * du, v + 0.6 * dv}, {u, v + 0.6 * dv}});
      areas[dir][away] = nqi::faceArea(ring);
      nq_delete(&ring->bnd);
    }
  for (const auto& [here, there] : areas) EXPECT_NEAR(here, there, 1e-9);
}

// Loops around a tube that has no seam edge; lower and upper end at v = 1 and v = 3.
TEST(FacePoints, LoopsAroundAClosedSurface) {
  Face face(nq_bld_face(nullptr, nullptr, nullptr, tube(1, 4), 0, 0, nullptr));
  double d[4];
  nq_domain(face, d);
  // A single edge whose ends meet only on the surface, not in (u, v). With u rising the face lies
  // above it, with u falling below it.
  const auto loop = [&](double from, double to, double v) {
    const double A[2] = {from, v}, B[2] = {to, v};
    nq_boundary* bnd = nq_bld_bnd(nullptr, nullptr, face, 0, nullptr);
    bnd->te = nq_bld_te(nullptr, nullptr, bnd, nullptr, 0, 0, -1, 0,
                        nq_crv_line_t2pt(0, 1, A, B, 2), 0, nullptr);
    return bnd;
  };
  // Lets a loop start away from the seam and end beyond it, while the other one starts at the
  // seam.
  const double third = (d[2] - d[0]) / 3;
  const struct {
    const char* name;
    std::vector<nq_boundary*> loops;
    double area;
    int inside[3];  // at v = 0.5, 2, 3.5
  } cases[] = {{"between", {loop(d[0], d[2], 1), loop(d[2], d[0], 3)}, 4 * pi, {0, 1, 0}},
               {"from elsewhere",
                {loop(d[0] + third, d[2] + third, 1), loop(d[2], d[0], 3)},
                4 * pi,
                {0, 1, 0}},
               {"above", {loop(d[0], d[2], 1)}, 6 * pi, {0, 1, 1}},
               {"below", {loop(d[2], d[0], 3)}, 6 * pi, {1, 1, 0}}};
  // The areas are 2 pi times the height that is left: 2 between the loops, 3 above v = 1 or below
  // v = 3.
  for (const auto& c : cases) {
    face->bnd = nullptr;
    for (nq_boundary* bnd : c.loops) nqi::append(face->bnd, bnd);
    EXPECT_NEAR(nqi::faceArea(face), c.area, 1e-9) << c.name;
    for (int i = 0; i < 3; ++i)
      for (double f : {0.0, 0.4, 0.9}) {
        // f = 0 puts the point on the seam itself.
        const double uv[2] = {d[0] + f * (d[2] - d[0]), 0.5 + 1.5 * i};
        EXPECT_EQ(nq_q_f_uv_act(face, uv, nullptr), c.inside[i]) << c.name << " " << i << " " << f;
      }
    double uv[2], after[4];
    EXPECT_EQ(nq_uv_f_act(face, 0.1, uv, nullptr), 1);
    Owned<nq_face> cut(nq_copy<nq_face>(face));
    nq_face_sub_trim(cut);
    nq_domain(cut, after);
    EXPECT_EQ(after[2] - after[0], d[2] - d[0]) << c.name;
    // Two loops bound v on both sides and cut it to 1 to 3; a single one leaves the full height of
    // 4, and u keeps its whole turn in each case.
    EXPECT_EQ(after[3] - after[1], c.loops.size() == 2 ? 2 : 4) << c.name;
    nq_boxdel(face);
    EXPECT_EQ(nq_box(face)->max[2], 4) << c.name << ", as the control points go";
    while (face->bnd) {
      nq_boundary* bnd = face->bnd;
      // The next boundary is noted before this one goes; the last one in the ring is its own next.
      face->bnd = bnd->next == bnd ? nullptr : bnd->next;
      nq_delete(&bnd);
    }
  }
}

TEST(FacePoints, NearTheBoundary) {
  Face face(nq_face_srf(nq_srf_pln(O, X, Y)));
  const struct {
    double uv[2];
    int code;
  } cases[] = {{{0.5, 0.5}, 3}, {{0.5, 0.995}, 2}, {{0.5, 1}, 2}};
  for (const auto& c : cases) {
    nq_tedge* edge = nullptr;
    double t, P[3];
    EXPECT_EQ(nq_act_pt_face(face, c.uv, 0.01, &edge, &t), c.code);
    // An edge is reported exactly when the point is within the tolerance of one.
    EXPECT_EQ(edge != nullptr, c.code == 2);
    if (!edge) continue;
    nq_eval1_0(t, nq_edge_of_te(edge), P);
    EXPECT_NEAR(P[0], 0.5, 1e-9);
    EXPECT_NEAR(P[1], 1, 1e-9);
  }
  nq_face_sub_trim(face);
  nq_boundary* bnd = face->bnd;
  for (nq_tedge* edge : Ring(bnd->te))
    for (nq_cnd* node = edge->pcrv->first->first; node; node = node->next)
      nq_V_aA(0.5, node->crd, node->crd, 2);  // a quarter of the square
  // The curves in space shrink with the (u, v) curves; otherwise nearness, measured in space,
  // would not fit the side found in (u, v).
  for (nq_tedge* edge : Ring(bnd->te)) nq_scale(edge->crv, O, 0.5);
  nq_set_bnd_mono(bnd);
  // The face now ends at u = 0.5: the first point is 0.005 beyond it, within the tolerance, and
  // the second 0.2.
  const double out[2][2] = {{0.505, 0.2}, {0.7, 0.2}};
  EXPECT_EQ(nq_act_pt_face(face, out[0], 0.01, nullptr, nullptr), -2);
  EXPECT_EQ(nq_act_pt_face(face, out[1], 0.01, nullptr, nullptr), -3);
}

}  // namespace
