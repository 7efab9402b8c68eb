#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "krNQ/shells.h"
#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/brepfit/brep_fitter.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/curves/create_b_spline_curve.h"
#include "modeldefn/curves/offset_curve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/curves/surface_curve.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "modeldefn/surfaces/surface_of_linear_extrusion.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "modeldefn/topology/reversal.h"
#include "nq/Ring.h"
#include "nq/nq_topo.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestOutput.h"
#include "tessellation/TestShells.h"

namespace krModelDefn {
namespace {

using krLinear::Point;
using krLinear::Vector;
using krTess::test::CapturedOutput;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr double kPi = std::numbers::pi;

kr::Reference<brep_fitter> fitSolid(const face_list& faces, double tolerance = 1e-4) {
  const kr::Reference<brep_fitter> fitter = fitterWithTolerance(tolerance);
  fitter->add(kr::Reference(new closed_shell(faces)).get(), true);
  EXPECT_TRUE(fitter->fitShell());
  return fitter;
}

template <class Face>
kr::Reference<brep_fitter> fitAlone(const kr::Reference<Face>& only, double tolerance = 1e-4,
                                    bool rational = true) {
  const kr::Reference<brep_fitter> fitter = fitterWithTolerance(tolerance, rational);
  fitter->add(only.get());
  EXPECT_TRUE(fitter->fitShell());
  return fitter;
}

krTess::test::Measures measure(const brep_fitter& fitter, double scale = 1) {
  krTess::TesselateShell tessellator(fitter.getShell().get(),
                                     krTess::test::adaptive(2e-3 * scale, 10));
  tessellator.compute();
  return krTess::test::measure(krTess::test::faceMeshes(tessellator));
}

void expectSolid(const brep_fitter& fitter, double volume, double scale = 1) {
  ASSERT_TRUE(fitter.getShell());
  EXPECT_TRUE(fitter.getShellFitValid());
  EXPECT_EQ(fitter.getShell()->type, 1);
  krNQ::nqCheckInfo info;
  EXPECT_EQ(krNQ::nq_check(fitter.getShell().get(), &info), 0) << info.findings[0].msg;
  const krTess::test::Measures measures = measure(fitter, scale);
  EXPECT_EQ(measures.emptyMeshes, 0);
  EXPECT_EQ(measures.openEdges, 0);
  EXPECT_NEAR(measures.volume / std::pow(scale, 3), volume, 0.005 * std::abs(volume));
}

std::vector<int> mappingOf(const brep_fitter& fitter) {
  kr::vector<int> mapping;
  fitter.getFaceMapping(mapping);
  return {mapping.begin(), mapping.end()};
}

// The same faces on B-splines, whose seams can't be moved out of the way.
face_list onSplines(const face_list& faces) {
  for (const auto& each : faces) {
    auto& changed = dynamic_cast<face_surface&>(*each);
    const surface* geometry = changed.getFaceGeometry();
    surface_fitter fitter(tableWithTolerance(1e-6).get());
    if (!geometry->uDomain().isClosed()) continue;
    if (const auto* cone = dynamic_cast<const conical_surface*>(geometry))
      fitter.setVDomain(cone->getApexParameter(), 0);
    else if (geometry->vDomain().isUnbounded())
      fitter.setVDomain(0, 5);
    EXPECT_TRUE(fitter.fitSurface(geometry));
    changed.replaceFaceGeometry(fitter.getSurface(0));
  }
  return faces;
}

struct Solid {
  const char* name;
  face_list (SolidMaker::*make)(double, bool);
  double volume;
};

class Solids : public testing::TestWithParam<Solid> {};

TEST_P(Solids, BecomeClosedShellsWhereverTheSeamLies) {
  const auto make = GetParam().make;
  for (double angle : {0.0, 1.0, 90.0, 200.0})
    for (bool seam : {false, true}) {
      SCOPED_TRACE(testing::Message() << angle << " degrees, seam edge " << seam);
      const face_list faces = (SolidMaker().*make)(angle, seam);
      const kr::Reference<brep_fitter> fitter = fitSolid(faces);
      expectSolid(*fitter, GetParam().volume);
      EXPECT_EQ(int(mappingOf(*fitter).size()), faces.size());
      SCOPED_TRACE("on B-splines");
      expectSolid(*fitSolid(onSplines(faces)), GetParam().volume);
    }
}

TEST_P(Solids, AtOtherScales) {
  const auto make = GetParam().make;
  for (double scale : {0.01, 1e4})
    for (bool seam : {false, true})
      expectSolid(*fitSolid((SolidMaker(scale).*make)(30, seam), 1e-3), GetParam().volume, scale);
}

// Rings become periodic cubics without a break, which lie a little off the surfaces.
TEST_P(Solids, WithoutRationalCurves) {
  const auto make = GetParam().make;
  const kr::Reference<tolerance_table> table = tableWithTolerance(1e-4);
  table->setAllowRationalCurves(false);
  for (bool seam : {false, true}) {
    brep_fitter fitter(curve_fitter(table.get()), surface_fitter(table.get()), {});
    fitter.add(kr::Reference(new closed_shell(onSplines((SolidMaker().*make)(0, seam)))).get(),
               true);
    ASSERT_TRUE(fitter.fitShell());
    expectSolid(fitter, GetParam().volume);
  }
}

// Every curve is shifted by a few times the tolerance, so the seam cuts specks off the edges.
TEST_P(Solids, WithEdgesThatMissEachOther) {
  const auto make = GetParam().make;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> shift(-3e-4, 3e-4);
  for (int round = 0; round < 6; ++round) {
    SCOPED_TRACE(round);
    const face_list faces = (SolidMaker().*make)(0, true);
    std::set<const edge*> shifted;
    for (const auto& each : faces)
      for (const auto& bound : each->getBoundaries())
        for (const auto& use : dynamic_cast<edge_loop&>(*bound->getBoundary()).getEdgeList()) {
          auto& moved = dynamic_cast<edge_curve&>(*use->getEdgeElement());
          if (!shifted.insert(&moved).second) continue;
          const Vector by{shift(random), shift(random), shift(random)};
          const curve* geometry = moved.getEdgeGeometry();
          const auto* ring = dynamic_cast<const circle*>(geometry);
          cartesian_point* anchor =
              ring
                  ? ring->getAxis()->getLocation()
                  : dynamic_cast<cartesian_point*>(dynamic_cast<const line*>(geometry)->getPoint());
          const Point to = anchor->evalPoint() + by;
          anchor->set(to.x, to.y, to.z);
        }
    expectSolid(*fitSolid(round % 2 ? onSplines(faces) : faces), GetParam().volume);
  }
}

INSTANTIATE_TEST_SUITE_P(brep_fitter, Solids,
                         testing::Values(Solid{"cylinder", &SolidMaker::cylinder, 20 * kPi},
                                         Solid{"cone", &SolidMaker::cone, 12 * kPi},
                                         Solid{"sphere", &SolidMaker::sphere, 32 * kPi / 3},
                                         Solid{"torus", &SolidMaker::torus, 10 * kPi* kPi},
                                         Solid{"drilledPlate", &SolidMaker::drilledPlate,
                                               24 - kPi}),
                         [](const auto& solid) { return solid.param.name; });

// The circles cross the seam, go round a pole, and run through the poles or along the seam.
TEST(brep_fitter, AnyCircleCutsASphereInTwo) {
  std::mt19937 random(1);
  std::normal_distribution<double> normal;
  std::vector<std::pair<Vector, double>> cuts = {
      {{0, 0, 1}, 0}, {{1, 0, 0}, 0}, {{0, 1, 0}, 0}, {{1, 0, 0}, 1}, {{1, 0, 1}, std::sqrt(2.0)}};
  while (cuts.size() < 12)
    cuts.emplace_back(Vector(normal(random), normal(random), normal(random)), random() % 18 / 10.0);
  for (auto [axis, height] : cuts)
    for (bool spline : {false, true}) {
      SCOPED_TRACE(testing::Message() << axis.x << " " << axis.y << " " << axis.z << " at "
                                      << height << " spline " << spline);
      axis.normalize();
      SolidMaker maker;
      const Point centre = Point() + axis * height;
      const Point start =
          centre + axis.orthogonalVector().normalized() * std::sqrt(4 - height * height);
      const auto rim = maker.arc(centre, axis, start, start);
      const double cap = kPi * (2 - height) * (2 - height) * (4 + height) / 3;
      for (bool above : {true, false}) {
        const face_list faces = {
            new face_surface(maker.ball(), true,
                             {new face_outer_bound(new edge_loop({forth(rim)}), above)}),
            maker.flat(centre, above ? -axis : axis, {boundOf({back(rim)}, above)})};
        const auto fitter = fitSolid(spline ? onSplines(faces) : faces);
        const double volume = above ? cap : 32 * kPi / 3 - cap;
        expectSolid(*fitter, volume, 1);

        const kr::Reference<curve> ring = dynamic_cast<edge_curve&>(*rim).getEdgeGeometry();
        const auto bounded = fitAlone(kr::Reference(new curve_bounded_surface(
            maker.ball(), {new outer_boundary_curve(
                              {new composite_curve_segment(ring, above, Continuous)}, false)})));
        EXPECT_NEAR(measure(*bounded).area, 4 * kPi * (above ? 2 - height : 2 + height), 0.1);
      }
    }
}

// Two lie across the seam of the ring, one as a wavy line. Another boundary is the plate's own rim.
// As the outer boundary, each bounds a label.
TEST(brep_fitter, AnEngravingIsAHoleInTheWholeSurface) {
  const SolidMaker maker;
  const kr::Reference<surface> sheet = new plane(maker.at({})),
                               wall = new cylindrical_surface(maker.at({}), 20),
                               plate = new rectangular_trimmed_surface(sheet, 0, 100, 0, 50, true,
                                                                       true),
                               ring =
                                   new rectangular_trimmed_surface(wall, 0, 360, 0, 50, true, true);
  const struct {
    kr::Reference<surface> whole;
    double from, to, bottom, top, wave, area, label;
  } cases[] = {{plate, 20, 30, 20, 30, 0, 4900, 100},
               {plate, 0, 100, 0, 50, 0, 5000, 5000},
               {ring, 345, 375, 10, 30, 0, 2000 * kPi - 200 * kPi / 3, 200 * kPi / 3},
               {ring, 315, 405, 24, 26, 15, 2000 * kPi - 20 * kPi, 20 * kPi}};
  for (const auto& c : cases)
    for (bool turned : {false, true}) {
      SCOPED_TRACE(testing::Message() << &c - cases << ", turned " << turned);
      kr::vector<kr::Reference<cartesian_point>> outline;
      const krLinear::Point2 corners[] = {
          {c.from, c.bottom}, {c.to, c.bottom}, {c.to, c.top}, {c.from, c.top}, {c.from, c.bottom}};
      for (int i = 0; i <= 40; ++i) {
        const int k = (turned ? 43 - i : i + 3) % 40, side = k / 10;
        const double share = k / 10.0 - side,
                     u = std::lerp(corners[side].x, corners[side + 1].x, share),
                     v = std::lerp(corners[side].y, corners[side + 1].y, share);
        outline.append(new cartesian_point(c.whole->evalPoint(u, v + c.wave * std::sin(u / 6))));
      }
      const reference_list<composite_curve_segment> closed = {new composite_curve_segment(
          kr::Reference<curve>(new polyline(outline)), true, Continuous)};
      const std::pair<kr::Reference<boundary_curve>, double> faces[] = {
          {new boundary_curve(closed, false), c.area},
          {new outer_boundary_curve(closed, false), c.label}};
      for (const auto& [boundary, area] : faces) {
        const auto fitter =
            fitAlone(kr::Reference(new curve_bounded_surface(c.whole, {boundary})), 0.1);
        EXPECT_TRUE(fitter->getShellFitValid());
        EXPECT_NEAR(measure(*fitter).area, area, 0.005 * area);
      }
    }
}

// Its chords leave the ring by many tolerances where the seam lies, and by far less elsewhere when
// they are uneven.
TEST(brep_fitter, ARoundEngravingMayBeAPolyline) {
  constexpr double kRadius = 20, kHalfAngle = 100, kHalfHeight = 10, kArc = kRadius * kPi / 180;
  const kr::Reference<surface> ring = new rectangular_trimmed_surface(
      kr::Reference<surface>(new cylindrical_surface(SolidMaker().at({}), kRadius)), 0, 360, 0, 50,
      true, true);
  for (double uneven : {0.0, 0.45}) {
    SCOPED_TRACE(uneven);
    kr::vector<kr::Reference<cartesian_point>> outline;
    for (int i = 0; i <= 100; ++i) {
      const double angle = i * kPi / 50 - uneven * std::sin(i * kPi / 25);
      outline.append(new cartesian_point(
          ring->evalPoint(7 + kHalfAngle * std::cos(angle), 25 + kHalfHeight * std::sin(angle))));
    }
    const kr::Reference<boundary_curve> hole =
        new boundary_curve({new composite_curve_segment(kr::Reference<curve>(new polyline(outline)),
                                                        true, Continuous)},
                           false);
    const auto fitter = fitAlone(kr::Reference(new curve_bounded_surface(ring, {hole})), 5e-3);
    EXPECT_TRUE(fitter->getShellFitValid());
    EXPECT_NEAR(measure(*fitter).area, 360 * kArc * 50 - kPi * kHalfAngle * kArc * kHalfHeight, 10);
  }
}

// The window lies across the seam, beside it on either side, and away from it.
TEST(brep_fitter, AWindowInACylinderIsFilledByItsPane) {
  for (double from : {-20.0, 0.0, -40.0, 100.0}) {
    SCOPED_TRACE(from);
    SolidMaker maker;
    const face_list plain = maker.cylinder(0, false);
    const auto corner = [&](double angle, double z) {
      return Point(0, 0, z) + maker.toward(from + angle) * 2;
    };
    const kr::Reference<loop> window =
        new edge_loop({forth(maker.arc({0, 0, 1}, {0, 0, 1}, corner(0, 1), corner(40, 1))),
                       maker.straight(corner(40, 1), corner(40, 3)),
                       back(maker.arc({0, 0, 3}, {0, 0, 1}, corner(0, 3), corner(40, 3))),
                       maker.straight(corner(0, 3), corner(0, 1))});
    surface* wall = plain[0]->getFaceGeometry();
    const face_list faces = {
        new face_surface(
            wall, true,
            {plain[0]->getBoundary(0), new face_bound(window, false), plain[0]->getBoundary(1)}),
        new face_surface(wall, true, {new face_bound(window, true)}), plain[1], plain[2]};
    expectSolid(*fitSolid(faces), 20 * kPi);
    expectSolid(*fitSolid(onSplines(faces)), 20 * kPi);
  }
}

TEST(brep_fitter, OneRingMayBeBothRimsOfATorus) {
  for (double angle : {0.0, 91.0}) {
    SCOPED_TRACE(angle);
    SolidMaker maker;
    const Point centre = Point() + maker.toward(angle) * 5;
    const Point start = centre + maker.toward(angle) * 0.6 + Vector(0, 0, 0.8);
    const auto rim = maker.arc(centre, maker.toward(angle + 90), start, start);
    expectSolid(*fitSolid({new face_surface(maker.tube(), true, maker.band(rim, rim, nullptr))}),
                10 * kPi * kPi);
  }
}

// The loop turns right round at the foot of the seam, into a notch whose side crosses the seam by
// far less than the tolerance.
TEST(brep_fitter, AnEdgeMayLeaveTheSeamAtATangent) {
  SolidMaker maker;
  const kr::Reference<surface> wall = new cylindrical_surface(maker.at({}), 2);
  krNQ::nqCompactSpline bow(1, 2, 0, 2, false);
  std::ranges::copy(std::array{0., 0., 0., 1., 1., 1.}, bow.knots - 2);
  std::ranges::copy(std::array{0., 0., -0.1, 2., 90., 3.}, bow.cvs);
  const kr::Reference uv =
      new pcurve(wall, create_b_spline_curve(bow, UnspecifiedSplineForm, false));
  const Point foot(2, 0, 0), head(2, 0, 5), peak(0, 2, 3), corner(0, 2, 0);
  const kr::Reference<edge> side =
      new edge_curve(maker.vertexAt(foot), maker.vertexAt(peak),
                     new surface_curve(nullptr, uv, nullptr, PcurveS1), true);
  const auto fitter = fitAlone(kr::Reference(new face_surface(
      wall, true,
      {boundOf({back(maker.ring({0, 0, 5}, 2, 0)), maker.straight(head, foot), forth(side),
                maker.straight(peak, corner), forth(maker.arc({}, {0, 0, 1}, corner, foot)),
                maker.straight(foot, head)})})));
  EXPECT_TRUE(fitter->getShellFitValid());
  EXPECT_NEAR(measure(*fitter).area, (20 - 13.0 / 6) * kPi, 0.1);
}

// An eighth of a ball, on a patch whose pole has come apart by less than the tolerance.
TEST(brep_fitter, ASideThatIsTooShortForAnEdgeIsAPole) {
  SolidMaker maker;
  surface_fitter eighth(tableWithTolerance(1e-6).get());
  eighth.setUDomain(0, 90);
  eighth.setVDomain(0, 90);
  ASSERT_TRUE(eighth.fitSurface(maker.ball().get()));
  krNQ::nqCompactSurface net = eighth.getSurface(0)->getSurface();
  double* const atPole = net.cvs + (net.getNumVCVs() - 1) * net.strideV;
  atPole[0] -= 5e-4;
  atPole[(net.getNumUCVs() - 1) * net.strideU] += 5e-4;
  net.modified();
  const Point a(2, 0, 0), b(0, 2, 0), tip(0, 0, 2);
  const kr::Reference<face> octant = new face_surface(
      create_b_spline_surface(net, UnspecifiedSurfaceForm, false), true,
      {boundOf({forth(maker.arc({}, {0, 0, 1}, a, b)), forth(maker.arc({}, {1, 0, 0}, b, tip)),
                forth(maker.arc({}, {0, 1, 0}, tip, a))})});
  const auto fitter = fitAlone(octant, 0.01);
  int poles = 0;
  for (const nq_tedge* side : nqi::Ring(fitter->getShell()->face->bnd->te)) poles += side->sing;
  EXPECT_EQ(poles, 1);
  EXPECT_NEAR(measure(*fitter).area, 2 * kPi, 0.02);
}

// The corner of a rounded box, from a file that keeps hundredths.
TEST(brep_fitter, AnEdgeMayPassThePoleOfASmallBall) {
  SolidMaker maker;
  const Point a(2, 0, 0), b(0, 2, 0), tip(0, -0.01, 2);
  const auto fitter = fitAlone(
      kr::Reference(new face_surface(
          maker.ball(), true,
          {boundOf({forth(maker.arc({}, {0, 0, 1}, a, b)), forth(maker.arc({}, {1, 0, 0}, b, tip)),
                    forth(maker.arc({}, {0, 1, 0}, tip, a))})})),
      0.1);
  EXPECT_TRUE(fitter->getShellFitValid());
  EXPECT_NEAR(measure(*fitter).area, 2 * kPi, 0.05);
}

TEST(brep_fitter, AFaceThatTheSeamCutsIsMappedOnceForEachPiece) {
  const face_list faces = onSplines(SolidMaker().cylinder(90, true));
  const auto fitter = fitSolid({faces[1], faces[0], faces[1], faces[2]});  // one is listed twice
  EXPECT_THAT(mappingOf(*fitter), ElementsAre(0, 1, 1, 3));
  EXPECT_EQ(fitter->getNumSurfaces(), 3);
  EXPECT_EQ(fitter->getNumEdges(), 3);
}

TEST(brep_fitter, NormalsFollowTheFacesWhateverTheParametersDo) {
  face_list faces = SolidMaker().drilledPlate(0, false);
  for (const auto& each : faces) {
    each->getFaceGeometry()->setOrientation(false);
    dynamic_cast<face_surface&>(*each).setSameSense(!has_surface_sense(*each));
  }
  expectSolid(*fitSolid(faces), 24 - kPi);

  const auto cavity = fitterWithTolerance(1e-4);
  cavity->add(shell_reversed(kr::Reference(new closed_shell(faces)).get()).get(), false);
  ASSERT_TRUE(cavity->fitShell());
  EXPECT_EQ(cavity->getShell()->type, -1);
  EXPECT_NEAR(measure(*cavity).volume, kPi - 24, 0.05);
}

// The arcs are far from the patch's own speed, and the lids know nothing of the pcurves.
TEST(brep_fitter, EdgesMayBeKnownOnlyInTheParameterPlane) {
  SolidMaker maker;
  const kr::Reference<surface> wall = new cylindrical_surface(maker.at({}), 2);
  const auto rim = [&](double z, double from, double to) -> kr::Reference<edge> {
    const kr::Reference uv = new pcurve(wall, new polyline({-10, z, 0}, {340, z, 0}, 2));
    const kr::Reference rest = new pcurve(wall, new polyline({200, z, 0}, {400, z, 0}, 2));
    const auto end = [&](double angle) {
      return maker.vertexAt(Point(0, 0, z) + maker.toward(angle) * 2);
    };
    return new edge_curve(end(from), end(to),
                          new surface_curve(nullptr, from < to ? uv : rest, nullptr, PcurveS1),
                          true);
  };
  const kr::Reference<loop> bottom =
                                new edge_loop({forth(rim(0, 20, 250)), forth(rim(0, 250, 20))}),
                            top = new edge_loop({forth(rim(5, 20, 250)), forth(rim(5, 250, 20))});
  expectSolid(
      *fitSolid({maker.flat({}, {0, 0, -1}, {new face_bound(bottom, false)}),
                 maker.flat({0, 0, 5}, {0, 0, 1}, {new face_bound(top, true)}),
                 new face_surface(wall, true,
                                  {new face_bound(bottom, true), new face_bound(top, false)})}),
      20 * kPi);
}

// Each boundary is one edge with corners, and the outer one runs the wrong way.
TEST(brep_fitter, TrimsACurveBoundedSurface) {
  const auto square = [](double a, double b) -> reference_list<composite_curve_segment> {
    const kr::Reference<curve> corners =
        new polyline({{a, a, 0}, {a, b, 0}, {b, b, 0}, {b, a, 0}, {a, a, 0}}, 3);
    return {new composite_curve_segment(corners, true, Continuous)};
  };
  const auto fitter = fitAlone(kr::Reference(new curve_bounded_surface(
      new plane(create_axis2_placement_3d_at_origin()),
      {new boundary_curve(square(1, 2), false), new outer_boundary_curve(square(0, 4), false)})));
  EXPECT_TRUE(fitter->getShellFitValid());
  EXPECT_NEAR(measure(*fitter).area, 15, 1e-5);
  EXPECT_EQ(nq_n_sh_null_twin(fitter->getShell().get(), 0), 8);
}

TEST(brep_fitter, ABoundaryMayComeBackAlongItsSeamOnAnotherCurve) {
  const auto meridian = [](bool up) -> kr::Reference<composite_curve_segment> {
    const kr::Reference half = new trimmed_curve(
        new circle(create_axis2_placement_3d(0, 0, 0, 0, -1, 0, 1, 0, 0), 2), 270, 90, true);
    return new composite_curve_segment(half, up, Continuous);
  };
  const auto fitter = fitAlone(kr::Reference(new curve_bounded_surface(
      new spherical_surface(create_axis2_placement_3d_at_origin(), 2),
      {new outer_boundary_curve({meridian(true), meridian(false)}, false)})));
  EXPECT_TRUE(fitter->getShellFitValid());
  EXPECT_NEAR(measure(*fitter).area, 16 * kPi, 0.5);
}

TEST(brep_fitter, FitsAgainFromAnUntouchedInput) {
  SolidMaker maker;
  face_list faces = maker.box();
  // A face that lacks an edge bends its own copies only.
  edge_list edges =
      dynamic_cast<edge_loop*>(faces[0]->getBoundary(0)->getBoundary())->getEdgeList();
  edges.eraseBack();
  faces[0] = maker.flat({}, {0, 0, -1}, {boundOf(edges)});
  const CapturedOutput output(1);
  const auto fitter = fitSolid(faces);
  ASSERT_TRUE(fitter->fitShell());
  EXPECT_THAT(output.text(), HasSubstr("An input CLOSED_SHELL is not properly defined."));
  EXPECT_THAT(output.text(), HasSubstr("The largest gap found was: 1.000000"));
  EXPECT_EQ(fitter->getNumEdges(), 12);
  EXPECT_EQ(fitter->getShell()->type, 0);
  EXPECT_THAT(mappingOf(*fitter), ElementsAre(0, 1, 2, 3, 4, 5));
  for (const nq_face* built = fitter->getShell()->face->next; built != fitter->getShell()->face;
       built = built->next)
    EXPECT_LT(built->bnd->te->tol, 1e-3);
}

TEST(brep_fitter, UnpairsAFaceThatIsInsideOutAndTurnsALoopThatIs) {
  face_list faces = SolidMaker().box();
  faces[2] = face_reversed(faces[2].get());
  const CapturedOutput output(1);
  const auto fitter = fitSolid(faces);
  EXPECT_EQ(fitter->getShell()->type, 0);
  EXPECT_EQ(nq_n_sh_null_twin(fitter->getShell().get(), 0), 8);
  EXPECT_EQ(krNQ::nq_check(fitter->getShell().get(), nullptr), 0);
  EXPECT_THAT(output.text(), HasSubstr("Faces with edges that have been unpaired: 4\n"));

  faces = SolidMaker().box();
  faces[2]->getBoundary(0)->setOrientation(false);
  expectSolid(*fitSolid(faces), 24);
  EXPECT_THAT(output.text(), HasSubstr("Faces with orientation problems: 1\n"));
}

TEST(brep_fitter, ASliverThatLosesItsShortEdgeIsNoHoleInItsSurface) {
  SolidMaker maker;
  const Point a(2, 0, 0), b(2, 0, 1), c = Point(0, 0, 1) + maker.toward(1e-4) * 2;
  const kr::Reference<face> sliver = new face_surface(new cylindrical_surface(maker.at({}), 2),
                                                      true, {boundOf(maker.polygon({a, c, b}))});
  EXPECT_LT(measure(*fitAlone(sliver)).area, 1e-4);
}

TEST(brep_fitter, AnEdgeFarBelowTheToleranceStaysOnlyInASliver) {
  const struct {
    double nearEnd, farEnd;
    int edges;
  } cases[] = {{5e-4, 5e-4, 4}, {5e-4, 1, 3}, {3e-3, 1, 4}};
  for (const double scale : {1.0, 0.05})  // the same in another unit
    for (const auto& [nearEnd, farEnd, edges] : cases) {
      const auto fitter =
          fitAlone(SolidMaker(scale).flat({{0, 0, 0}, {1, 0, 0}, {1, farEnd, 0}, {0, nearEnd, 0}}),
                   0.01 * scale);
      EXPECT_TRUE(fitter->getShellFitValid());
      EXPECT_EQ(nq_n_sh_null_twin(fitter->getShell().get(), 0), edges) << nearEnd << ", " << farEnd;
    }
}

TEST(brep_fitter, AHoleBelowTheToleranceIsLeftOutAndARimIsATip) {
  constexpr double kRadius = 0.0025;
  for (bool seam : {false, true}) {
    SolidMaker maker;
    const auto rim = maker.ring({}, 3, 10), tip = maker.ring({0, 0, 4}, kRadius, 10);
    const face_list stump = {
        new face_surface(new conical_surface(maker.at({}), 3, -std::atan((3 - kRadius) / 4)), true,
                         SolidMaker::band(rim, tip, seam ? maker.lineBetween(rim, tip) : nullptr)),
        maker.lid(rim, 0, false), maker.lid(tip, 4, true)};
    for (const auto& [faces, volume] :
         {std::pair(maker.drilledPlate(30, seam, kRadius), 24.0), {stump, 12 * kPi}}) {
      const auto solid = measure(*fitSolid(faces, 0.1));
      EXPECT_EQ(solid.openEdges, 0);
      EXPECT_NEAR(solid.volume, volume, 0.005 * volume);
    }
  }
}

// The rim of a tip is near its pole and the seam all round, wherever it starts.
TEST(brep_fitter, ATipMayBeHardlyWiderThanTheTolerance) {
  constexpr double kTolerance = 1e-3;
  for (double radius : {1.2 * kTolerance, 3 * kTolerance})
    for (int angle = 0; angle < 360; angle += 50) {
      SCOPED_TRACE(testing::Message() << radius << " from " << angle << " degrees on");
      SolidMaker maker;
      const auto rim = maker.ring({}, 2, 30), tip = maker.ring({0, 0, 2}, radius, angle);
      const kr::Reference<surface> cone =
          new conical_surface(maker.at({}), 2, std::atan(radius / 2 - 1));
      for (const auto& [whole, volume] :
           {std::pair(cone, 8 * kPi / 3), {maker.ball(), 16 * kPi / 3}}) {
        const auto fitter = fitSolid({new face_surface(whole, true, maker.band(rim, tip, nullptr)),
                                      maker.lid(rim, 0, false), maker.lid(tip, 2, true)},
                                     kTolerance);
        EXPECT_TRUE(fitter->getShellFitValid());
        EXPECT_NEAR(measure(*fitter).volume, volume, 0.005 * volume);
      }
    }
}

kr::Reference<surface> turned(const SolidMaker& maker, const kr::Reference<curve>& profile) {
  return new surface_of_revolution(
      profile, new axis1_placement(new cartesian_point(maker.inWorld(Point())),
                                   new direction(maker.inWorld(Vector(0, 0, 1)))));
}

kr::Reference<surface> turnedRing(const SolidMaker& maker, double away, double radius) {
  return turned(maker, new circle(maker.at({away, 0, 0}, {0, -1, 0}), radius));
}

// A quarter turn of a ring, which crosses its axis, twice almost at once, or only touches it.
TEST(brep_fitter, ARingMayPassThroughTheAxisAboutWhichItTurns) {
  constexpr double kRadius = 0.7;
  for (const double away : {0.05, 0.2, 0.69, kRadius - 1e-7, kRadius}) {
    SolidMaker maker;
    const auto ringAt = [&](double angle) {
      const Point centre = Point() + maker.toward(angle) * away;
      const Point start = centre + maker.toward(angle) * kRadius;
      return maker.arc(centre, maker.toward(angle - 90), start, start);
    };
    const auto first = ringAt(70), last = ringAt(160);
    const auto fitter = fitAlone(kr::Reference(new face_surface(
        turnedRing(maker, away, kRadius), true, {boundOf({forth(last)}), boundOf({back(first)})})));
    double area = 0;  // by the way that each part of the ring goes
    for (int i = 0; i < 3600; ++i)
      area += std::abs(away + kRadius * std::cos(i * kPi / 1800)) * kPi / 2 * kRadius * kPi / 1800;
    EXPECT_TRUE(fitter->getShellFitValid()) << away;
    EXPECT_NEAR(measure(*fitter).area, area, 0.01 * area) << away;
  }
}

// A quarter turn of the outer part of such a ring, a few millimetres drawn in metres. On a B-spline
// the point where the edges meet lies inside the domain.
TEST(brep_fitter, EdgesMayBeginWhereARingMeetsItsAxis) {
  constexpr double kScale = 0.002, kRadius = 0.7, kAway = 0.68;
  const double half = std::acos(-kAway / kRadius), height = kRadius * std::sin(half),
               area = kPi * kRadius * (kAway * half + height);
  for (const double angle : {0, 5, 10}) {
    SolidMaker maker(kScale);
    const auto arcAt = [&](double degrees) {
      return maker.arc(Point() + maker.toward(degrees) * kAway, maker.toward(degrees - 90),
                       {0, 0, -height}, {0, 0, height});
    };
    const kr::Reference<face> quarter =
        new face_surface(turnedRing(maker, kAway, kRadius * kScale), true,
                         {boundOf({forth(arcAt(angle + 90)), back(arcAt(angle))})});
    const auto fitter = fitAlone(onSplines({quarter})[0], 1e-3 * kScale);
    EXPECT_TRUE(fitter->getShellFitValid()) << angle;
    EXPECT_NEAR(measure(*fitter, kScale).area / (kScale * kScale), area, 0.01 * area) << angle;
  }
}

// A quarter of the nose of a bullet: the inner part of such a ring.
TEST(brep_fitter, EdgesMayMeetAtAPointedTip) {
  for (const double away : {0.75, 0.79, 0.82})
    for (const double angle : {0, 30}) {
      SolidMaker maker;
      const auto onRim = [&](double degrees) {
        return Point() + maker.toward(degrees) * (1 - away);
      };
      const auto side = [&](double degrees) {
        return maker.arc(Point() - maker.toward(degrees) * away, maker.toward(degrees - 90),
                         onRim(degrees), {0, 0, std::sqrt(1 - away * away)});
      };
      const auto rim = maker.arc({}, {0, 0, 1}, onRim(angle), onRim(angle + 90));
      const auto fitter = fitAlone(kr::Reference(
          new face_surface(turnedRing(maker, away, 1), false,
                           {boundOf({forth(rim), forth(side(angle + 90)), back(side(angle))})})));
      EXPECT_LT(fitter->getShell()->face->bnd->te->tol, 1e-3) << away << ", " << angle;
    }
}

// Around its axis, a circle cuts off the tip of the part on which it lies. A ring that touches the
// axis has both tips of its one part there.
TEST(brep_fitter, ATurnedRingThatCrossesItsAxisHasTwoParts) {
  constexpr double kRadius = 5;
  const double tip = std::acos(-0.6);
  SolidMaker maker;
  const struct {
    double away, rim, tip, opposite;  // angles on the ring, of both tips
  } parts[] = {{3, kPi / 2, tip, -tip},
               {3, kPi - std::asin(0.6), tip, 2 * kPi - tip},
               {kRadius, kPi / 2, kPi, -kPi}};
  for (const auto& part : parts) {
    const auto areaTo = [&](double angle) {
      return 2 * kPi * kRadius *
             std::abs(part.away * (angle - part.rim) +
                      kRadius * (std::sin(angle) - std::sin(part.rim)));
    };
    const auto circle = maker.ring({0, 0, kRadius * std::sin(part.rim)},
                                   std::abs(part.away + kRadius * std::cos(part.rim)), 0);
    for (const kr::Reference<surface>& whole :
         {turnedRing(maker, part.away, kRadius),
          kr::Reference<surface>(
              new toroidal_surface(maker.at({}), part.away, kRadius, false, true))}) {
      std::vector<double> areas;
      for (const bool sense : {true, false})
        areas.push_back(measure(*fitAlone(kr::Reference(
                                    new face_surface(whole, sense, {boundOf({forth(circle)})}))))
                            .area);
      std::ranges::sort(areas);
      EXPECT_NEAR(areas[0], areaTo(part.tip), 0.01 * areas[0]);
      EXPECT_NEAR(areas[1], areaTo(part.opposite), 0.01 * areas[1]);
    }
  }
}

// Its seam edge goes right up to the tip, which an approximated ring has elsewhere. The first ring
// is almost a ball, on whose parts approximated edges may lie alike.
TEST(brep_fitter, ACapOfATurnedRingWithoutRationalCurves) {
  for (const double away : {-1e-4, 0.2, 0.3}) {
    SolidMaker maker;
    const double height = std::sqrt(1 - away * away);
    const auto rim = maker.ring({}, 1 + away, 0),
               seam = maker.arc({away, 0, 0}, {0, -1, 0}, {1 + away, 0, 0}, {0, 0, height});
    const kr::Reference<face> cap = new face_surface(
        turnedRing(maker, away, 1), true, {boundOf({forth(rim), forth(seam), back(seam)})});
    const double area = 2 * kPi * (height + away * std::acos(-away));
    EXPECT_NEAR(measure(*fitAlone(cap, 1e-4, false)).area, area, 0.01 * area);
  }
}

// Most of a ball, on the longer side of an arc that begins on the other.
TEST(brep_fitter, ADomeMayBeTheLongerHalfOfItsArc) {
  SolidMaker maker;
  const kr::Reference<curve> ring = new circle(maker.at({}, {0, -1, 0}), 1);
  const auto rim = maker.ring({0, 0, -0.5}, std::sqrt(0.75), 0);
  const kr::Reference<face> dome = new face_surface(
      turned(maker, new trimmed_curve(ring, 30, 240, true)), false, {boundOf({forth(rim)})});
  EXPECT_NEAR(measure(*fitAlone(dome)).area, 3 * kPi, 0.1);
}

// The face lies on the half to whose left its outline runs.
TEST(brep_fitter, APanelMayRunMostOfTheWayRoundASymmetricProfile) {
  constexpr double kTurn = 270;
  for (const bool first : {true, false}) {
    SCOPED_TRACE(testing::Message() << "first half " << first);
    SolidMaker maker;
    const auto corner = [&](double angle, double z) {
      return Point(0, 0, z) + maker.toward(angle) * std::sqrt(1 - z * z);
    };
    const auto parallel = [&](double z) {
      return maker.arc({0, 0, z}, {0, 0, 1}, corner(0, z), corner(kTurn, z));
    };
    const auto side = [&](double angle) {
      return maker.arc({}, maker.toward(angle - 90), corner(angle, -0.9), corner(angle, 0.9));
    };
    const edge_list outline = {forth(parallel(-0.9)), forth(side(kTurn)), back(parallel(0.9)),
                               back(side(0))};
    const kr::Reference<face> panel =
        new face_surface(turnedRing(maker, 0, 1), first, {boundOf(outline)});
    EXPECT_NEAR(measure(*fitAlone(panel)).area, 2.7 * kPi, 0.1);
  }
}

// The surface covers the ball twice, once with its normal inward.
TEST(brep_fitter, ACircleTurnedAboutItsOwnMiddleIsABall) {
  for (const bool sense : {true, false})
    for (const double bottom : {0.0, -1.6}) {
      SolidMaker maker;
      const Point a(2, 0, 0), b(0, 2, 0), tip(0, 0, 2);
      const auto rim = maker.ring({0, 0, bottom}, 1.2, 0);
      const auto seam = maker.arc({}, {0, -1, 0}, {1.2, 0, -1.6}, tip);
      const edge_list octant = {forth(maker.arc({}, {0, 0, 1}, a, b)),
                                forth(maker.arc({}, {1, 0, 0}, b, tip)),
                                forth(maker.arc({}, {0, 1, 0}, tip, a))},
                      knob = {forth(rim), forth(seam), back(seam)};
      const auto fitter = fitAlone(kr::Reference(
          new face_surface(turnedRing(maker, 0, 2), sense, {boundOf(bottom < 0 ? knob : octant)})));
      EXPECT_TRUE(fitter->getShellFitValid());
      EXPECT_NEAR(measure(*fitter).area, bottom < 0 ? 14.4 * kPi : 2 * kPi, 0.1) << sense;
    }
}

// Halfway the two parts of its surface are nearer to each other than the tolerance.
TEST(brep_fitter, ASlantedEllipseThatIsAlmostRoundIsNoBall) {
  constexpr double kA = 1, kB = 1.005;
  SolidMaker maker;
  const auto ellipseAt = [&](double angle) -> kr::Reference<curve> {
    return new ellipse(
        maker.at({}, maker.toward(angle - 90), maker.toward(angle) + Vector(0, 0, 1)), kA, kB);
  };
  const Point tip(0, 0, kA * kB * std::sqrt(2 / (kA * kA + kB * kB)));
  const auto meridian = [&](double angle) -> kr::Reference<edge> {
    return new edge_curve(maker.vertexAt(Point() - tip.asVector()), maker.vertexAt(tip),
                          ellipseAt(angle), true);
  };
  const auto fitter = fitAlone(kr::Reference(new face_surface(
      turned(maker, ellipseAt(0)), true, {boundOf({forth(meridian(270)), back(meridian(0))})})));
  EXPECT_TRUE(fitter->getShellFitValid());
  EXPECT_NEAR(measure(*fitter).area, 3 * kPi, 0.1);
}

// Each profile goes on behind the axis, which it meets 2 above a circle of radius 1.
TEST(brep_fitter, ADomeEndsWhereItsProfileMeetsTheAxis) {
  const SolidMaker frame;
  const auto ellipseFrom = [&](const Vector& x) { return frame.at({}, {0, -1, 0}, x); };
  const struct {
    const char* name;
    kr::Reference<curve> profile;
    double volume;
  } cases[] = {
      {"ellipse", new ellipse(ellipseFrom({1, 0, 0}), 1, 2), 4 * kPi / 3},
      {"trimmed ellipse", createEllipse(ellipseFrom({1, 0, 0}), 1, 2), 4 * kPi / 3},
      {"parabola", new parabola(frame.at({0, 0, 2}, {0, 1, 0}, {0, 0, -1}), 0.125), kPi},
      {"hyperbola", new hyperbola(frame.at({0, 0, 3}, {0, 1, 0}, {0, 0, -1}), 1, std::sqrt(0.125)),
       5 * kPi / 6},
      {"line", lineThrough(frame.inWorld(Point(1, 0, 0)), frame.inWorld(Vector(-1, 0, 2))),
       2 * kPi / 3}};
  for (const auto& [name, profile, volume] : cases)
    for (const bool seam : {false, true}) {
      SCOPED_TRACE(testing::Message() << name << ", seam edge " << seam);
      SolidMaker maker;
      const auto rim = maker.ring({}, 1, 0);
      edge_list edges = {forth(rim)};
      if (seam) {
        const kr::Reference<edge> side =
            new edge_curve(rim->getEdgeStart(), maker.vertexAt({0, 0, 2}), profile, true);
        edges.append({forth(side), back(side)});
      }
      expectSolid(*fitSolid({new face_surface(turned(maker, profile), true, {boundOf(edges)}),
                             maker.lid(rim, 0, false)}),
                  volume);
    }
}

// Such a line covers its plane twice, with opposite normals.
TEST(brep_fitter, AWasherMayBeFlatOnLinesThatTurn) {
  for (const double direction : {-1, 1}) {
    SolidMaker maker;
    const auto wall = [&](double radius, bool outward) {
      const auto bottom = maker.ring({}, radius, 0), top = maker.ring({0, 0, 1}, radius, 0);
      return std::tuple(new face_surface(new cylindrical_surface(maker.at({}), radius), outward,
                                         maker.band(bottom, top, nullptr, outward)),
                        bottom, top);
    };
    const auto flat = [&](double z, const reference_list<face_bound>& bounds) {
      return new face_surface(turned(maker, lineThrough(maker.inWorld(Point(3, 0, z)),
                                                        maker.inWorld(Vector(direction, 0, 0)))),
                              true, bounds);
    };
    const auto [outside, outerBottom, outerTop] = wall(2, true);
    const auto [inside, innerBottom, innerTop] = wall(1, false);
    expectSolid(
        *fitSolid({outside, inside,
                   flat(0, {boundOf({back(outerBottom)}), boundOf({forth(innerBottom)})}),
                   flat(1, maker.band(outerTop, innerTop, maker.lineBetween(outerTop, innerTop)))}),
        3 * kPi);
  }
}

// Polylines, and cubics without handles, as drawing programs write them. The second outline has
// most of its points far from its tip. A wall may start elsewhere than its edges.
TEST(brep_fitter, AnOutlineWithCornersMayBeOneEdge) {
  std::vector<Point> fan;
  for (int i = -10; i <= 10; ++i) fan.push_back(Point() + SolidMaker::toward(i) * 50);
  fan.emplace_back(40, 0, 0);
  const std::pair<std::vector<Point>, double> outlines[] = {
      {{{0, 0, 0}, {8, -2, 0}, {20, 0, 0}, {8, 2, 0}}, 80}, {fan, 178.03}};
  for (const auto& [corners, volume] : outlines)
    for (const int degree : {1, 3})
      for (const int wallStart : {0, 2}) {
        SCOPED_TRACE(testing::Message() << corners.size() << " corners, degree " << degree
                                        << ", wall from " << wallStart);
        SolidMaker maker;
        const int count = int(corners.size());
        const auto outline = [&, &corners = corners](int first, double z) {
          control_points points;
          kr::vector<int> multiplicities;
          kr::vector<double> knots;
          for (int i = 0; i <= count; ++i) {
            const bool isEnd = i == 0 || i == count;
            const Point p = maker.inWorld(corners[(first + i) % count] + Vector(0, 0, z));
            for (int k = 0; k < (isEnd ? (degree + 1) / 2 : degree); ++k)
              points.append(new cartesian_point(p));
            multiplicities.append(isEnd ? degree + 1 : degree);
            knots.append(i);
          }
          return create_b_spline_curve_with_knots(points, multiplicities, knots, degree, true,
                                                  false);
        };
        const auto rim = [&, &corners = corners](double z) -> kr::Reference<edge> {
          const kr::Reference<vertex> start = maker.vertexAt(corners[0] + Vector(0, 0, z));
          return new edge_curve(start, start, outline(0, z), true);
        };
        const kr::Reference<edge> bottom = rim(0), top = rim(2);
        const kr::Reference<surface> wall = new surface_of_linear_extrusion(
            outline(wallStart, 0), new vector(maker.inWorld(Vector(0, 0, 1))));
        expectSolid(
            *fitSolid({new face_surface(wall, true,
                                        maker.band(bottom, top, maker.lineBetween(bottom, top))),
                       maker.lid(bottom, 0, false), maker.lid(top, 2, true)}),
            volume);
      }
}

// The only edges of a ball or a ring are those of a hole that is dropped or hardly wide enough.
TEST(brep_fitter, ATinyHoleLeavesTheWholeBall) {
  constexpr double kDepth = 0.5;
  const Vector outward(1, 0, 0);
  const SolidMaker frame;
  const Point middle = frame.inWorld(Point());
  const kr::Reference turnedBall = new surface_of_revolution(
      new trimmed_curve(new circle(frame.at({}, {0, -1, 0}), 2), 270, 90, true),
      new axis1_placement(new cartesian_point(middle),
                          new direction(frame.inWorld(Vector(0, 0, 1)))));
  const struct {
    kr::Reference<surface> whole;
    double volume, tube, mouth;
  } cases[] = {{frame.ball(), 32 * kPi / 3, 2, 0},
               {frame.tube(), 10 * kPi * kPi, 1, 5},
               {turnedBall, 32 * kPi / 3, 2, 0}};
  for (double radius : {0.0025, 0.008})
    for (const auto& c : cases) {
      SolidMaker maker;
      const auto ringAt = [&](double x) {
        return maker.arc({x, 0, 0}, outward, {x, radius, 0}, {x, radius, 0});
      };
      const double x = c.mouth + std::sqrt(c.tube * c.tube - radius * radius);
      const auto rim = ringAt(x), floor = ringAt(x - kDepth);
      const face_list faces = {
          new face_surface(c.whole, true, {boundOf({back(rim)})}),
          new face_surface(new cylindrical_surface(maker.at({}, outward), radius), false,
                           SolidMaker::band(floor, rim, nullptr, false)),
          maker.flat({x - kDepth, 0, 0}, outward, {boundOf({forth(floor)})})};
      const auto solid = measure(*fitSolid(faces, 0.1));
      EXPECT_EQ(solid.openEdges, 0);
      EXPECT_NEAR(solid.volume, c.volume, 0.005 * c.volume) << &c - cases << ", " << radius;
    }
}

TEST(brep_fitter, AnAlmostFlatConeKeepsItsFace) {
  for (double scale : {1.0, 1e-3}) {
    SolidMaker maker(scale);
    const kr::Reference<face> washer = new face_surface(
        new conical_surface(maker.at({}), 0, std::atan(1e6)), true,
        maker.band(maker.ring({0, 0, 1e-6}, 1, 30), maker.ring({0, 0, 2e-6}, 2, 70), nullptr));
    const auto fitter = fitAlone(washer, 1e-4 * scale);
    EXPECT_TRUE(fitter->getShellFitValid());
    EXPECT_NEAR(measure(*fitter, scale).area / (scale * scale), 3 * kPi, 0.05);
  }
}

TEST(brep_fitter, APolygonIsAFaceAndAnEdgeWithoutACurveIsStraight) {
  const auto square = [](double from, double to, double z) {
    return kr::vector<Point>{{from, from, z}, {to, from, z}, {to, to, z}, {from, to, z}};
  };
  const auto bound = [](const kr::vector<Point>& corners, bool orientation) {
    return new face_bound(new poly_loop(corners), orientation);
  };
  face_list chimney;
  for (double z : {0, 5})
    chimney.append(new face({bound(square(1, 2, z), z == 0), bound(square(0, 3, z), z > 0)}));
  for (const auto& [from, to] : {std::pair(0, 3), {2, 1}})
    for (int i = 0; i < 4; ++i) {
      const auto low = square(from, to, 0), high = square(from, to, 5);
      const int next = (i + 1) % 4;
      chimney.append(new face({bound({low[i], low[next], high[next], high[i]}, from < to)}));
    }
  expectSolid(*fitSolid(chimney), 40);

  const face_list can = SolidMaker().cylinder(0, true);
  auto& rim = dynamic_cast<edge_loop&>(*can[0]->getBoundary(0)->getBoundary());
  const kr::Reference<edge> seam = new edge(rim.getEdgeStart(1), rim.getEdgeEnd(1));
  for (int i : {1, 3}) rim.getEdge(i)->replaceEdgeElement(seam, i == 1);
  expectSolid(*fitSolid(can), 20 * kPi);
}

TEST(brep_fitter, AThirdFaceAtAnEdgeGetsACurveOfItsOwn) {
  SolidMaker maker;
  face_list faces = maker.box();
  faces.append(maker.flat({{2, 0, 0}, {0, 0, 0}, {1, -1, -1}}));
  const auto fitter = fitSolid(faces);
  EXPECT_EQ(fitter->getShell()->type, 0);
  EXPECT_EQ(nq_n_sh_null_twin(fitter->getShell().get(), 0), 3);
  EXPECT_EQ(krNQ::nq_check(fitter->getShell().get(), nullptr), 0);
}

TEST(brep_fitter, BadFacesAreReportedAndNeverPassAsValid) {
  SolidMaker maker;
  const auto triangle = [&](double size, double z) {
    return boundOf(maker.polygon({{0, 0, z}, {size, 0, z}, {0, size, z}}));
  };
  const kr::Reference<edge> bare = new edge(maker.vertexAt({2, 0, 0}), maker.vertexAt({2, 0, 0}));
  const auto parallel = [&](double z) {
    return boundOf({forth(maker.ring({0, 0, z}, std::sqrt(4 - z * z), 0))});
  };
  edge_list lacksSide = maker.polygon({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
  lacksSide.eraseBack();
  const struct {
    kr::Reference<face> input;
    bool isBuilt;
    const char* message;
  } cases[] = {
      {new face({triangle(1, 0)}), false, "an input surface is invalid and will be ignored"},
      {maker.flat({}, {0, 0, 1}, {}), false, "could not be fitted"},
      {maker.flat({}, {0, 0, 1}, {new face_bound(new poly_loop(kr::vector<Point>(3)), true)}),
       false, "All the edges in a boundary are smaller"},
      {maker.flat({}, {0, 0, 1}, {triangle(5e-6, 0)}), false,
       "All the edges in a boundary are smaller"},
      {new face_surface(maker.ball(), true, {triangle(1, 50)}), true, "endpoint projections"},
      {new face_surface(maker.ball(), true, {boundOf({forth(bare)})}), true,
       "no edges in the loop"},
      {new face_surface(maker.ball(), true, {parallel(0), parallel(1)}), true, "invalid topology"},
      {new face_surface(new cylindrical_surface(maker.at({}), 2), true, {parallel(0)}), true,
       "has a bad fit"},
      {new face_surface(turned(maker, lineThrough(maker.inWorld(Point(2, 0, 0)),
                                                  maker.inWorld(Vector(1, 0, 1)))),
                        true, {parallel(0)}),
       true, "has a bad fit"},
      {maker.flat({}, {0, 0, 1}, {boundOf(lacksSide)}), true, "has a bad fit"},
      {maker.flat({}, {0, 0, 1}, {triangle(1, 0.1)}), true, "has a bad fit"},
  };
  for (const auto& c : cases) {
    const CapturedOutput output(1);
    const auto fitter = fitAlone(c.input);
    EXPECT_FALSE(fitter->getShellFitValid()) << c.message;
    EXPECT_EQ(bool(fitter->getShell()), c.isBuilt) << c.message;
    EXPECT_THAT(output.text(), HasSubstr(c.message));
    EXPECT_THAT(output.text(), HasSubstr("Bad faces: 1\n"));
  }
}

// The arcs cross the slot of an open tube, and their feet stay behind on its rim.
TEST(brep_fitter, AFaceWhoseCurvesStrayFromTheirEdgesIsBad) {
  SolidMaker maker;
  surface_fitter tube(tableWithTolerance(1e-3).get());
  tube.setUDomain(0, 350);
  tube.setVDomain(-1, 2);
  ASSERT_TRUE(tube.fitSurface(kr::Reference(new cylindrical_surface(maker.at({}), 2)).get()));
  const auto on = [](double degrees, double z) {
    return Point(0, 0, z) + SolidMaker::toward(degrees) * 2;
  };
  const auto arcAt = [&](double z) {
    return maker.arc({0, 0, z}, {0, 0, 1}, on(335, z), on(75, z));
  };
  const edge_list window{forth(arcAt(0)), maker.straight(on(75, 0), on(75, 1)), back(arcAt(1)),
                         maker.straight(on(335, 1), on(335, 0))};
  const CapturedOutput output(1);
  const auto fitter = fitAlone(
      kr::Reference(new face_surface(tube.getSurface(0), true, {boundOf(window, false)})), 1e-2);
  EXPECT_FALSE(fitter->getShellFitValid());
  EXPECT_THAT(output.text(), HasSubstr("has a bad fit"));
}

// An offset is torn at the corner of its basis.
TEST(brep_fitter, AnEdgeThatCannotBeFittedTakesOnlyItsFacesAlong) {
  const face_list faces = SolidMaker().box();
  const auto& rim = dynamic_cast<const edge_loop&>(*faces[0]->getBoundary(0)->getBoundary());
  auto& torn = dynamic_cast<edge_curve&>(*rim.getEdge(0)->getEdgeElement());
  const Point start = torn.getEdgeStart()->eval(), end = torn.getEdgeEnd()->eval();
  const kr::Reference<curve> bent = new polyline(start, start + Vector(0, 0, 1), end, 3);
  torn.replaceEdgeGeometry(new offset_curve_3d(bent, 0.1, Vector(1, 0, 0), false), true);

  const kr::Reference<brep_fitter> fitter = fitterWithTolerance(1e-4);
  fitter->add(kr::Reference(new closed_shell(faces)).get(), true);
  EXPECT_FALSE(fitter->fitShell());
  EXPECT_EQ(fitter->getStatus(), brep_fitter::fit_edge_failed);
  EXPECT_EQ(mappingOf(*fitter).size(), 4u);
  EXPECT_FALSE(fitter->getShellFitValid());
}

TEST(brep_fitter, AnEdgeThatCannotBeFittedEndsTheFit) {
  const kr::Reference fitter = new brep_fitter(curve_fitter(nullptr), surface_fitter(nullptr), {});
  EXPECT_EQ(fitter->getStatus(), brep_fitter::fit_not_run);
  EXPECT_TRUE(fitter->fitShell());  // of nothing
  EXPECT_FALSE(fitter->getShell());
  fitter->add(SolidMaker().cylinder(0, false)[0].get());  // circles need a table
  EXPECT_FALSE(fitter->fitShell());
  EXPECT_EQ(fitter->getStatus(), brep_fitter::fit_edge_failed);
  EXPECT_FALSE(fitter->getShell());
}

}  // namespace
}  // namespace krModelDefn
