/*
 * Checks the curves along which a fillet meets its two sides. The cases build a fillet, fit a list
 * of trim curves for each side from its header, and mostly map these back into space to hold them
 * against the fillet's surfaces. Two cases go further: they cut faces with the curves and join the
 * fillet in, so that a gap shows up as an edge without a twin. The curves lie in the parameters of
 * the side they trim, which is why they can serve directly as cuts.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/extend/EndSurface.h"
#include "modeldefn/fillet/rolling/SidePairs.h"
#include "modeldefn/fillet/rolling/SymmetricRail.h"
#include "modeldefn/fillet/trim/SymmetricTrim.h"
#include "modeldefn/fillet/trim/TrimChains.h"
#include "modeldefn/fillet/trim/TrimCurves.h"
#include "nq/nq_intersect.h"

namespace msf::test {
namespace {

// Of curves in space that must lie on the fillet.
double lengthOnFillet(const Corner& c, const nq_crvl* trims, int side) {
  const OwnedCurveList images(zs_msf_trim_crvs_3d(c.header.get(), trims, side));
  double length = 0;
  for (const nq_crvs* member : members(images)) {
    length += nq_len_crv(member->crv, 0);
    // Both ends are among the samples, since that is where neighbouring curves have to meet.
    for (double f : {0.0, 0.3, 0.6, 1.0}) {
      const Vector P = curvePoint(member->crv, domainOf(member->crv).at(f));
      // This value stands when no surface is nearer than 1. A point needs only one of the
      // surfaces, as the fillet may be in several pieces.
      double nearest = 1;
      for (const nq_srfs* fillet : members(c.header->filSrf))
        nearest = std::min(nearest, distanceTo(fillet->srf, P));
      EXPECT_LT(nearest, 3 * kTol);
    }
  }
  return length;
}

TEST(TrimCurves, FollowTheEdgesOverAllSurfacesAndChainUp) {
  const FitOptions fits[] = {{}, {kSplitIntoPieces, 2, 0.01}, {.bez_spans = 1}};
  for (const FitOptions& fit : fits) {
    // Declared first in the loop, so it is destroyed last, after the corner and the lists have let
    // go of their memory.
    const LeakWatch leaks;
    Corner c = curvedCorner();
    RollingInput in = c.input(3);
    in.fit = fit;
    ASSERT_EQ(c.roll(in), 1);
    OwnedCurveList trims[2];
    ASSERT_EQ(zs_msf_fit_trim_crvs(c.header.get(), trims[0].address(), trims[1].address(), 1), 0);
    EXPECT_NEAR(lengthOnFillet(c, trims[0], 0), measure(c.header.get(), 0).length, 0.02);
    EXPECT_GT(lengthOnFillet(c, trims[1], 1), 40);

    // The tags have to be set before chaining, which may change the order. They then still tell
    // the curves apart in the loop below.
    zs_msf_trim_crvs_tag(trims[1]);
    // From here on a curve's own range is its stretch of the fillet's u, so it can be compared
    // with the range of the surfaces.
    ASSERT_EQ(zs_msf_trim_crvs_param_by_filSrf_u(c.header.get(), 1, trims[1]), 0);
    zs_msf_trim_crvs_chain(c.header.get(), 1, 1, trims[1].address());
    const Interval range = uRangeOf(c.header->filSrf);
    double reached = range.t0;
    int tag = 2;  // the surfaces were given against the rail
    for (const nq_crvs* member : members(trims[1])) {
      // Each curve has to begin in u where the one before it ended, and the first at the start of
      // the fillet.
      EXPECT_NEAR(domainOf(member->crv).t0, reached, 0.01);
      // Tags may repeat, where one surface gives several curves, but must not rise: 2, 1, 1, 0
      // passes and 1, 2, 0 does not.
      EXPECT_LE(member->crv->first->tag, tag);
      reached = domainOf(member->crv).t1;
      tag = member->crv->first->tag;
    }
    EXPECT_NEAR(reached, range.t1, 0.01);
    EXPECT_EQ(tag, 0);
  }
}

// Divides the face, which becomes the part near the solid's centre. The others are freed.
void cutOff(nq_shell* solid, nq_face*& face, const nq_curve* cut, const Vector& centre) {
  int added = 0, e1, e2;
  EXPECT_EQ(nq_f_split_t(face, nullptr, cut, 0, kTol, 0, &added, &e1, &e2), 0);
  std::vector<nq_face*> parts{face};
  // The new parts follow the face in its list. They are collected before any is freed, because a
  // freed part has no usable next.
  for (int i = 0; i < added; ++i) parts.push_back(parts.back()->next);
  double uv[2] = {};
  // The parts are told apart by one uv: that of the surface's point closest to the centre. If no
  // part holds it, the face stays as it was.
  rma_clspt_srf(face->srf, Triple(centre), 0, uv);
  for (nq_face* part : parts)
    if (zs_msf_f_uv_act(part, uv, kTol)) face = part;
  // The shell must not point to a part that is about to be freed, so it gets the kept one first.
  solid->face = face;
  for (nq_face* part : parts)
    if (part != face) nq_db_face(part);
}

// Rounds the edge between two faces and returns the new one. It may meet the others at its ends.
nq_face* roundEdge(nq_shell* solid, nq_face*& a, nq_face*& b, std::vector<nq_face**> others,
                   const Vector& centre) {
  // The fillet's trims cut the two faces, its sections with the other faces cut those, and all
  // these sections together cut the fillet. The face pointers are references, so the caller goes
  // on with the parts that were kept.
  Corner c;
  c.srfs[0] = {a}, c.srfs[1] = {b};
  c.flips[0] = c.flips[1] = {1};
  EXPECT_EQ(c.roll(c.input(2)), 1);
  // Made longer at both ends, the fillet runs through the other faces, and their sections can
  // cross its whole width.
  for (int end : {0, 1}) EXPECT_EQ(zs_msf_xtd_filSrf(c.header.get(), end, 0, 0, 4), 1);
  OwnedCurveList trims[2];
  EXPECT_EQ(zs_msf_fit_trim_crvs(c.header.get(), trims[0].address(), trims[1].address(), 1), 0);
  cutOff(solid, a, trims[0]->first->crv, centre);
  cutOff(solid, b, trims[1]->first->crv, centre);

  // A copy in a shell of its own, because cutOff needs a shell and the corner keeps its surface.
  const shapes::Owned fillet(nq_sh_face(nq_face_srf(nq_srf_copy(c.fillet()))));
  const Curve ends(nq_bld_crv(2));
  for (nq_face** face : others) {
    nq_Hsegs sections{*face, fillet->face, 0, kTol, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&sections), 0);
    for (const nq_xseg* section : nqi::Ring(sections.first)) {
      // uv0 is the section in the other face's parameters, and uv1 below is the same section in
      // the fillet's.
      cutOff(solid, *face, section->uv0, centre);
      for (const nq_spline* piece : nqi::Ring(section->uv1->first)) {
        // Copied, since the sections are freed at the end of this round while the ends are needed
        // after the loop. The count is kept in step by hand.
        nqi::append(ends->first, nq_bs_copy(piece));
        ++ends->n;
      }
    }
    nq_db_Hsegs_contents(&sections);
  }
  cutOff(fillet, fillet->face, ends, centre);
  // The solid takes over the face it is given, while the other one goes with its own shell.
  nq_face* round = nq_face_copy(fillet->face);
  nq_sh_join_face_e(solid, round, 1.5 * kTol, 1.5 * kTol, 0, 10);
  // With no edge left without a twin, the solid is closed again.
  EXPECT_EQ(nq_n_sh_null_twin(solid, 0), 0);
  return round;
}

TEST(TrimCurves, RoundTheEdgesAtACornerOfASolid) {
  const LeakWatch leaks;
  const Vector X(30, 0, 0);
  // The edges are square to each other or not.
  for (const auto& [Y, Z] : {std::pair(Vector(0, 20, 0), Vector(0, 0, 10)),
                             std::pair(Vector(3, 20, 0), Vector(2, 1, 10)),
                             std::pair(Vector(-6, 20, 0), Vector(2, 0, 10))}) {
    nq_face* faces[] = {nq_face_srf(parallelogram({}, Y, X)), nq_face_srf(parallelogram({}, X, Z)),
                        nq_face_srf(parallelogram({}, Y, Z)), nq_face_srf(parallelogram(X, Y, Z)),
                        nq_face_srf(parallelogram(Y, X, Z)),  nq_face_srf(parallelogram(Z, X, Y))};
    const shapes::Owned solid(nq_sh_face(faces[0]));
    for (int i = 1; i < 6; ++i) ASSERT_GT(nq_sh_join_face_e(solid, faces[i], kTol, kTol, 0, 10), 0);

    // References into the array, so that each rounding leaves the trimmed faces here for the next
    // one.
    auto& [bottom, front, left, right, back, top] = faces;
    const Vector centre = (X + Y + Z) / 2;
    nq_face* alongX = roundEdge(solid, bottom, front, {&left, &right}, centre);
    // The second fillet also meets the first one, and the third meets both, so the earlier ones
    // are among the faces to be cut.
    nq_face* alongY = roundEdge(solid, bottom, left, {&alongX, &front, &back}, centre);
    roundEdge(solid, front, left, {&alongX, &alongY, &bottom, &top}, centre);
  }
}

TEST(TrimCurves, AClosedFilletGivesWholeCircles) {
  Corner c = boss();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  OwnedCurveList trims[2];
  ASSERT_EQ(zs_msf_fit_trim_crvs(c.header.get(), trims[0].address(), trims[1].address(), 1), 0);
  for (int side : {0, 1}) {
    EXPECT_EQ(zs_msf_clip_trim_crvs_to_active(c.header.get(), side, trims[side]), 1);
    // The plane's circle has radius 12, the boss's 10 plus the fillet's 2, and so a length of
    // about 75.4. On the boss it is about 62.8.
    EXPECT_NEAR(lengthOnFillet(c, trims[side], side), 360 * kDegree * (side ? 10 : 12), 0.02);
    EXPECT_EQ(zs_msf_trim_crvs_param_by_filSrf_u(c.header.get(), side, trims[side]), 0);
  }
  // Without fillet surfaces there is nothing to fit to, and the call has to say so.
  dropSurfaces(c.header.get());
  nq_crvl *none0, *none1;
  EXPECT_EQ(zs_msf_fit_trim_crvs(c.header.get(), &none0, &none1, 1), -1);
}

// On an oval neck that stands on a dome it begins a little beside the neck's seam.
TEST(TrimCurves, AClosedFilletOfChangingRadiusLeavesNoGap) {
  Spline law;
  // The radius is 7.5 at both ends of the law, so the fillet can close on itself.
  const double at[] = {0, 0.25, 0.5, 0.75, 1}, radii[] = {7.5, 4, 3.5, 7, 7.5};
  ASSERT_EQ(zs_msf_bld_bs_fun(1, 5, at, radii, law.address()), 0);
  // The seam turns by half a radian each time, from 0 to 5.5, and so goes nearly all the way
  // round.
  for (int i = 0; i < 12; ++i) {
    // The two directions add up to 1 in the middle of the net and -1 at its corners. The surface
    // itself peaks at 0.
    const double heights[] = {-0.5, 0.5, -0.5};  // of a parabola's control points
    nq_surface* dome = nq_bld_srf(3, 1, 1, 2, 2, 0);
    int j = 0;
    for (nq_snd* row = dome->first; row; row = row->nu, ++j) {
      int k = 0;
      for (nq_snd* node = row; node; node = node->nv, ++k)
        store({60.0 * (j - 1), 60.0 * (k - 1), heights[j] + heights[k]}, node->crd);
    }
    const Triple seam({std::cos(0.5 * i), std::sin(0.5 * i), 0});
    Spline oval(nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), 10, seam, 0, 360 * kDegree, 3));
    // Squeezes the circle to half axes of 10 and 7 about (4, 10). Extruded from z = -20 to 30, it
    // passes right through the dome.
    for (nq_cnd* node = oval->first; node; node = node->next)
      store({4 + node->crd[0], 10 + 0.7 * node->crd[1], -20}, node->crd);
    nq_face *floor = nq_face_srf(dome),
            *neck = nq_face_srf(nq_srf_extr_bs(oval, Triple({0, 0, 1}), 50, 0, 1));
    Corner c;
    c.srfs[0] = {floor}, c.srfs[1] = {neck};
    c.flips[0] = c.flips[1] = {0};
    RollingInput in = c.input(5);
    in.size.law = law;
    ASSERT_EQ(c.roll(in), 1);
    OwnedCurveList trims[2];
    zs_msf_fit_trim_crvs(c.header.get(), trims[0].address(), trims[1].address(), 1);

    const shapes::Owned solid(nq_sh_face(floor)), upper(nq_sh_face(neck));
    // A point near the dome's corner keeps the part outside the neck, and one on the neck's upper
    // rim keeps the part above the fillet.
    cutOff(solid, floor, trims[0]->first->crv, {55, -55, 0});
    cutOff(upper, neck, trims[1]->first->crv, {14, 10, 30});
    for (nq_face* face : {nq_face_srf(nq_srf_copy(c.fillet())), nq_face_copy(neck)})
      EXPECT_GT(nq_sh_join_face_e(solid, face, 1.5 * kTol, 1.5 * kTol, 0, 10), 0);
    // Four sides of the dome and the top of the neck. An open seam along the fillet would add to
    // them.
    EXPECT_EQ(nq_n_sh_null_twin(solid, 0), 5) << i;  // the outer rims
  }
}

TEST(TrimCurves, GoOnAcrossTheSeamOfASide) {
  Corner c = boss();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  // The turned fillet still fits the round boss, but its ends no longer lie at the boss's seam, so
  // a trim has to cross it.
  nq_rotate(c.header->filSrf, Triple(), Triple({0, 0, 1}), 50);
  OwnedCurveList trims[2];
  ASSERT_EQ(zs_msf_fit_trim_crvs(c.header.get(), trims[0].address(), trims[1].address(), 1), 0);
  EXPECT_NEAR(lengthOnFillet(c, trims[1], 1), 3600 * kDegree, 0.02);
}

TEST(TrimCurves, ASymmetricFilletIsTrimmedByItsOwnRail) {
  const LeakWatch leaks;
  RailedCorner c;
  c.add(0, plane().release());
  c.add(1, parallelogram({}, {30, 0, 0}, {0, 0, 40}), 1);
  c.addRail(0, 0, uvLine(-10, 4, 12, 4));
  c.addRail(0, 0, uvLine(12, 4, 20, 4));
  RollingInput in = c.input(0);
  // The range ends beyond 1, so the fillet goes on past the end of the rail: it is longer than 23,
  // the rail only 20.
  const double beyondEnd[] = {0, 1.2};
  in.sides[0] = c.side(0);
  in.clip = 1;
  in.clip_range = beyondEnd;
  ASSERT_EQ(c.run(symmetricFillet, in), 1);

  Spline rail;
  ASSERT_EQ(zs_msf_symmFil_railSpline(c.header.get(), rail.address()), 0);
  // Both pieces of the rail come out as one spline over [0, 1], without the stretch before x = 0.
  EXPECT_TRUE(near(curvePoint(rail, 0), {0, 4, 0}, kTol));
  EXPECT_TRUE(near(curvePoint(rail, 1), {20, 4, 0}, kTol));
  const double length = measure(c.header.get(), 0).length;
  ASSERT_GT(length, 23);
  for (int addRail : {0, 1}) {
    OwnedCurveList trims[2];
    ASSERT_EQ(zs_msf_fit_trim_crvs_symmFil(c.header.get(), trims[0].address(), trims[1].address(),
                                           1, addRail),
              0);
    // Without addRail the first list holds only what lies beyond the rail, which is 20 less than
    // the whole length. The second list is whole either way.
    EXPECT_NEAR(lengthOnFillet(c, trims[0], 0), addRail ? length : length - 20, 0.01);
    EXPECT_NEAR(lengthOnFillet(c, trims[1], 1), length, 0.01);
  }
}

}  // namespace
}  // namespace msf::test
