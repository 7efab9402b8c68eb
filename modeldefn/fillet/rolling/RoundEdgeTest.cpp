#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/rolling/RoundEdge.h"
#include "modeldefn/fillet/rolling/TestCorners.h"

namespace msf::test {
namespace {

const int kFirst[] = {0, 0};

RoundEdgeInput along(const Corner& c, double radius, const nq_curve* const* edges, int n = 1) {
  return {c.input(radius), {n, edges, {kFirst, kFirst}}};
}

TEST(RoundEdge, RunsWithItsEdgesAndTheirLaw) {
  const LeakWatch watch;
  const Spline law = shapes::bezier(1, {{2}, {3}, {4}});
  for (double start : {0, 30}) {
    Corner c = wedge();
    Curve first(nq_crv_line_2pt(Triple({start, 0, 0}), Triple({15, 0, 0}), 3));
    Curve second(nq_crv_line_2pt(Triple({15, 0, 0}), Triple({30 - start, 0, 0}), 3));
    const nq_curve* edges[] = {first, second};
    RoundEdgeInput in = along(c, 0, edges, 2);
    in.fillet.size.law = law;
    ASSERT_EQ(c.run(roundEdge, in), 1);
    EXPECT_EQ(c.header->radius, 3);
    EXPECT_TRUE(near(c.at(0, 0), {start, 2, 0}, kTol));
    EXPECT_TRUE(near(c.at(1, 1), {30 - start, 0, 4}, kTol));
    EXPECT_EQ(c.run(roundEdge, in), 0);
    EXPECT_NEAR(c.header->cenRail->u1 - c.header->cenRail->u0, 33, kTol);
  }
}

TEST(RoundEdge, AShortEdgeGetsAShortFillet) {
  Corner c = wedge();
  Curve edge(nq_crv_line_2pt(Triple({10, 0, 0}), Triple({20, 0, 0}), 3));
  for (double radius : {2, 5}) {
    ASSERT_EQ(c.run(roundEdge, along(c, radius, edge.address())), 1);
    EXPECT_TRUE(near(c.at(0, 0), {9.5, radius, 0}, kTol));
    EXPECT_TRUE(near(c.at(1, 0), {20.5, radius, 0}, kTol));
  }
}

TEST(RoundEdge, AClosedOneStartsWithItsEdge) {
  const LeakWatch watch;
  Corner c = boss();
  Curve edge(
      nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({0, 1, 0}), 0, 360 * kDegree, 3));
  RoundEdgeInput in = along(c, 1, edge.address());
  in.ends = kBothEnds;
  in.xtd_type = 1;
  ASSERT_EQ(c.run(roundEdge, in), 1);
  EXPECT_TRUE(near(c.at(0, 0), {0, 11, 0}, 10 * kTol));
  EXPECT_LT(c.at(0.25, 0).x, -10.9);
  const FilletMeasure m = measure(c.header.get(), 1);
  EXPECT_LT(m.gap(), kTol);
  EXPECT_LT(m.sine(), kAngleTol);
}

// Where its radius leaps at the seam, too, a closed edge has no ends to extend.
TEST(RoundEdge, AClosedOneEndsAtItsSeam) {
  Curve edge(
      nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({0, 1, 0}), 0, 360 * kDegree, 3));
  const Spline law = shapes::bezier(1, {{0.5}, {4}});
  for (int chordType : {0, 1}) {
    Corner c = boss();
    RoundEdgeInput in = along(c, 0, edge.address());
    in.fillet.size = {0, law, chordType};
    in.ends = kBothEnds;
    in.xtd_type = 1;
    ASSERT_EQ(c.run(roundEdge, in), 1);
    EXPECT_TRUE(chordType || near(c.at(0, 0), {0, 10.5, 0}, kTol));
    for (int i = 0; i <= 20; ++i) EXPECT_LT(c.at(i / 20.0, 0).length(), 14 + kTol);
  }
}

// A square with round corners, whose straight sides have no handles.
TEST(RoundEdge, RunsRoundAnOutlineWithoutHandles) {
  const LeakWatch watch;
  Curve outline(nq_bld_crv(3));
  for (int i = 0; i < 4; ++i) {
    const double angle = 90 * kDegree * i;
    const Vector out(std::cos(angle), std::sin(angle), 0), on(-out.y, out.x, 0);
    Spline side(nq_Bez_get(3, 0, 0, 3));
    int k = 0;
    for (nq_cnd* node = side->first; node; node = node->next, ++k)
      store(20 * out + (k < 2 ? -10 : 10) * on, node->crd);
    nq_crv_app_bs(outline, side.release());
    nq_crv_app_bs(outline, nq_bs_carc_ang(Triple(10 * (out + on)), Triple(Vector::zAxis), 10,
                                          Triple(20 * out + 10 * on), 0, 90 * kDegree, 3));
  }
  Corner c;
  c.add(0, plane().release());
  c.add(1, nq_srf_extr_bs(Spline(nq_bs_crv(outline)), Triple(Vector::zAxis), 20, 0, 1));
  ASSERT_GT(c.run(roundEdge, along(c, 1, outline.address())), 0);
  const FilletMeasure m = measure(c.header.get(), 1);
  EXPECT_NEAR(m.length, 80 + 11 * 360 * kDegree, 0.3);
  EXPECT_LT(m.gap(), 10 * kTol);
}

// The middle of the ring lies in a notch too.
TEST(RoundEdge, CoversARingWithNotchesAtItsJoints) {
  for (int faces : {6, 1}) {
    Corner c = boss();
    c.srfs[1].clear();
    std::vector<Curve> arcs;
    std::vector<const nq_curve*> edges;
    std::vector<int> first(6), own(6);
    for (int i = 0; i < 6; ++i) {
      const auto arc = [&](double margin) {
        return nq_crv_carc_ang(Triple(), Triple(Vector::zAxis), 10, Triple(Vector::xAxis),
                               (60 * i + margin) * kDegree, (60 * i + 60 - margin) * kDegree, 3);
      };
      edges.push_back(arcs.emplace_back(arc(0)));
      own[i] = std::min(i, faces - 1);
      if (i < faces)
        c.add(1, nq_srf_extr_bs(Curve(arc(3))->first, Triple(Vector::zAxis), 20, 0, 1));
    }
    c.flips[1].resize(faces);
    const RoundEdgeInput in{c.input(1), {6, edges.data(), {first.data(), own.data()}}};
    ASSERT_EQ(c.run(roundEdge, in), 2);
    const FilletMeasure m = measure(c.header.get(), 1);
    EXPECT_NEAR(m.length, 11 * (60 * faces - 6) * kDegree, 0.2);
    EXPECT_LT(m.gap(), kTol);
  }
}

TEST(RoundEdge, BridgesANotchOnTheSurfaceAndSaysSo) {
  Corner c = boss();
  // The floor ends at x = 11, which the contact circle of radius 12 passes.
  const shapes::Owned shell(nq_sh_face(nq_face_srf(plane().release())));
  int added, e1, e2;
  ASSERT_GE(nq_f_split_t(shell->face, nullptr, Curve(uvLine(11, -100, 11, 100)), 0, kTol, 0, &added,
                         &e1, &e2),
            0);
  const double origin[] = {0, 0};
  c.srfs[0][0] = zs_msf_f_uv_act(shell->face, origin, 0) ? shell->face : shell->face->next;
  Curve edge(
      nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({0, -1, 0}), 0, 250 * kDegree, 3));
  ASSERT_EQ(c.run(roundEdge, along(c, 2, edge.address())), 2);
  const FilletMeasure m = measure(c.header.get(), 2);
  EXPECT_GT(m.sides[0].outside, 0);
  EXPECT_LT(m.gap(), kTol);
}

// The contact on a slanted wall turns quickly where the edge's bend is hardly wider than the ball.
TEST(RoundEdge, StaysTangentInABendOfNearlyItsRadius) {
  const Spline parabola(nq_Bez_get(2, 0, 0, 3));  // of radius 3 in its middle
  double x = -6;
  for (nq_cnd* node = parabola->first; node; node = node->next, x += 6)
    store({x, x == 0 ? -6.0 : 6.0, 0}, node->crd);
  Curve edge(nq_crv_bs(nq_bs_copy(parabola)));
  for (double radius : {2.4, 2.766, 3.0}) {
    Corner c;
    c.add(0, plane().release());
    c.add(1, nq_srf_extr_bs(parabola, Triple(unit({0.15, 0.075, 1})), 15, 0, 1));
    ASSERT_EQ(c.run(roundEdge, along(c, radius, edge.address())), 1);
    const FilletMeasure m = measure(c.header.get(), radius, 801);
    EXPECT_LT(m.gap(), kTol) << radius;
    EXPECT_LT(m.sine(), kAngleTol) << radius;
  }
}

TEST(RoundEdge, RefusesEdgesThatAreNone) {
  Corner c = wedge();
  Curve edge(nq_crv_line_2pt(Triple(), Triple({30, 0, 0}), 3)), none;
  EXPECT_EQ(c.run(roundEdge, along(c, 0, edge.address())), 0);
  EXPECT_FALSE(c.header);
  EXPECT_EQ(c.run(roundEdge, along(c, 2, none.address())), -1);
  EXPECT_EQ(c.run(roundEdge, along(c, 2, nullptr)), -1);
  RoundEdgeInput in = along(c, 2, edge.address());
  const int outside = 1;
  in.chain.idx[1] = &outside;
  EXPECT_EQ(c.run(roundEdge, in), -1);
  EXPECT_EQ(c.run(roundEdge, along(c, 50, edge.address())), -2);
}

}  // namespace
}  // namespace msf::test
