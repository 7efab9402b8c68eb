/*
 * Checks surfaces in two ways. A table of cases, each with a maker, its deviations and its ranges,
 * feeds the parameterised tests, which try derivatives, normals, projection, fitting, edges and
 * unbounded ranges on each entry. Single tests then cover what one class alone promises, such as
 * poles, apexes and refused arguments. Small makers build the surfaces, mostly on a slanted
 * placement, so that mixed-up axes show. A new surface class needs an entry in the table and,
 * where it behaves unlike the rest, a trait.
 */
#include <gtest/gtest.h>

#include <random>

#include "krLinear/operations.h"
#include "modelbase/entity/TestEntities.h"
#include "modelbase/product/representation_context.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/pcurve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/fit/surface_curve_projector.h"
#include "modeldefn/items/affine_transformation_operator.h"
#include "modeldefn/surfaces/TestSurfaces.h"
#include "modeldefn/surfaces/blend_bound_surface.h"
#include "modeldefn/surfaces/blended_edge_surface.h"
#include "modeldefn/surfaces/conical_surface.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/surfaces/cylindrical_surface.h"
#include "modeldefn/surfaces/elliptical_conical_surface.h"
#include "modeldefn/surfaces/offset_surface.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "modeldefn/surfaces/reparametrised_surface.h"
#include "modeldefn/surfaces/ruled_surface.h"
#include "modeldefn/surfaces/spherical_surface.h"
#include "modeldefn/surfaces/surface_of_linear_extrusion.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "modeldefn/surfaces/surface_replica.h"
#include "modeldefn/surfaces/toroidal_surface.h"

// What every surface promises, tried on each class.
namespace krModelDefn {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;
using Surface = kr::Reference<surface>;
using Curve = kr::Reference<curve>;

// Bits, so that a case can have several; without any, the patch is exact, runs with the surface
// and has its normal along su x sv.
enum trait {
  kApproximate = 1,  // no exact patch
  kAgainst = 2,      // the normal runs against su x sv
  kUReversed = 4,    // in the patch
  kNoPatch = 8,
  kNeedsWeights = 16,  // there is no patch without them
  kUnevenV = 32,       // in the patch
};

// An aggregate: an entry may stop after any member and leaves the rest at its default. The surface
// is made by a function, so each test gets a fresh one and may change it.
struct Case {
  const char* name;
  std::function<Surface()> make;
  int traits = 0;
  parametric_domain u = {}, v = {};  // the surface's own unless given
};

// Not closed, even if it spans a full turn; a case that needs a closed range writes it out with
// true.
parametric_domain span(double from, double to) { return {from, to, false}; }

Surface cylinder() { return new cylindrical_surface(slantedPlacement(), 7); }
Surface sphere() { return new spherical_surface(slantedPlacement(), 12); }
Surface cone(double angle) { return new conical_surface(slantedPlacement(), 4, angle); }
// The major radius is 8, so a minor radius of 12 makes the tube reach across the axis, and `outer`
// chooses which part of it is meant.
Surface torus(double minor = 3, bool outer = false) {
  return new toroidal_surface(slantedPlacement(), 8, minor, true, outer);
}
Surface ellipticalCone(double a, double b, double sine, double cosine) {
  // The ellipse has a slanted placement of its own besides that of the surface.
  return new elliptical_conical_surface(
      slantedPlacement(), new ellipse(create_axis2_placement_3d(1, 2, 3, 0, 1, 1, 1, 0, 0), a, b),
      sine, cosine);
}
Surface extruded(const Curve& swept) {
  return new surface_of_linear_extrusion(swept, new vector(Vector(0.3, 0, 2)));
}
Surface revolved(const Curve& profile) {
  return new surface_of_revolution(profile, zAxisPlacement());
}
Surface trimmed(const Surface& basis, double u1, double u2, double v1, double v2,
                bool uSense = true, bool vSense = true) {
  return new rectangular_trimmed_surface(basis, u1, u2, v1, v2, uSense, vSense);
}
Surface offset(const Surface& basis, double by) { return new offset_surface(basis, by, false); }
// Changes the given surface itself and returns it; no copy is made.
Surface flipped(const Surface& basis) { return basis->setOrientation(false), basis; }
Surface scaled(const Surface& parent, double x, double y, double z) {
  krLinear::AffineMatrix m;
  // The frame also moves the parent and gives it a quarter turn about z, so that swapped axes are
  // noticed. One negative factor makes it a mirror image.
  m.setFrame({1, 2, 3}, {0, x, 0}, {-y, 0, 0}, {0, 0, z});
  return new surface_replica(parent, new affine_transformation_operator_3d(m));
}
Surface remapped(const Surface& basis, bool reversed, bool transposed) {
  const kr::Reference result = new reparametrised_surface(basis);
  // 10 units become 3, so a derivative that misses the factor 0.3 fails the comparison with
  // differences.
  result->mapUDomain(0, 10, 5, 8);
  result->reverseU(reversed);
  result->transposeSurface(transposed);
  return result;
}
Curve arc(double radius, double z, double from, double to) {
  return new trimmed_curve(new circle(uprightAt(0, 0, z), radius), from, to, true);
}
Surface ruled(const Curve& from, const Curve& to, ruled_surface::form form, int direction = 0) {
  return new ruled_surface(from, to, form, direction, 0);
}
// A ball of radius 2 between a floor and a post of radius 8.
Surface blendAroundPost() {
  // The spine is where the ball's centre runs: at height 2 above the floor and at 8 + 2 = 10 from
  // the axis, so it is 2 away from both sides.
  return new blended_edge_surface(Surface(new plane(uprightAt(0, 0, 0))),
                                  Surface(new cylindrical_surface(uprightAt(0, 0, 0), 8)),
                                  new circle(uprightAt(0, 0, 2), 10),
                                  new positive_length_measure(2));
}
// The blend on a ramp, so that its arcs differ.
Surface blendOnRamp() {
  // Normalised to a length of 1, up.z is about 0.857, the cosine of the slope.
  const Normal up(0.6, 0, 1);
  const auto ramp = [&](double z) {
    return create_axis2_placement_3d(0, 0, z, up.x, 0, up.z, 1, 0, 0);
  };
  // A plane raised by 2 / 0.857 = 2.33 along z is 2 away from the ramp at right angles. The
  // ellipse, 11.66 by 10, is the cut of that plane through a cylinder of radius 10, so its points
  // stay 2 away from the post.
  return new blended_edge_surface(
      Surface(new plane(ramp(0))), Surface(new cylindrical_surface(uprightAt(0, 0, 0), 8)),
      new ellipse(ramp(2 / up.z), 10 / up.z, 10), new positive_length_measure(2));
}

constexpr auto kByParameter = ruled_surface::by_parameter;

// The names become part of the test names, so they must be unique and made of letters, digits and
// underscores. Where no range is given, the surface's own must be bounded. One name is also
// compared in RangesWithoutEndsGiveNoPatch.
const Case kCases[] = {
    {"plane", [] { return new plane(slantedPlacement()); }, 0, span(-3, 10), span(2, 5)},
    {"cylinder", cylinder, 0, {}, span(-4, 9)},
    {"cylinder_across_seam", cylinder, 0, span(-70, 45), span(1, 2)},
    {"cone", [] { return cone(0.5); }, 0, {-100, 260, true}, span(-4, 9)},
    {"cone_narrowing", [] { return cone(-0.5); }, 0, span(10, 200), span(-4, 6)},
    {"cone_beyond_apex_flipped", [] { return flipped(cone(0.5)); }, kAgainst, {}, span(-20, -9)},
    {"cone_from_apex", [] { return createCone(slantedPlacement(), 1, 0.7, -6); }},
    {"sphere", sphere},
    {"sphere_part", sphere, 0, span(300, 430), span(-20, 90)},
    {"sphere_huge", [] { return createSphere(slantedPlacement(), 1000); }},
    {"torus", [] { return torus(); }},
    {"torus_across_seams", [] { return torus(); }, 0, span(-50, 70), span(200, 500)},
    {"torus_outer_spindle", [] { return torus(12, true); }},
    {"torus_inner_spindle", [] { return torus(12); }, kAgainst | kUReversed, span(20, 250)},
    {"torus_through_its_axis",
     [] { return new toroidal_surface(slantedPlacement(), 8, 12, false, false); }, kAgainst,
     span(20, 250), span(135, 220)},
    {"elliptical_cone", [] { return ellipticalCone(6, 2, 0.6, 0.8); }, 0, span(-1, 2)},
    {"elliptical_cone_wide", [] { return ellipticalCone(1, 9, 0.6, -0.8); }, 0, span(-1, 1),
     span(250, 400)},
    {"elliptical_cylinder", [] { return ellipticalCone(6, 2, 0, 1); }, 0, span(-1, 2)},
    {"extruded_spline_part", [] { return extruded(openSpline()); }, 0, span(0.4, 2.2),
     span(-1, 30)},
    {"extruded_across_seam", [] { return extruded(periodicSpline()); }, 0, span(6.5, 10),
     span(0, 3)},
    {"extruded_flat_ellipse",
     [] { return extruded(new ellipse(create_axis2_placement_2d_at_origin(), 5, 3)); },
     0,
     {},
     span(0, 3)},
    {"extruded_hyperbola", [] { return extruded(new hyperbola(uprightAt(0, 0, 0), 2, 1)); }, 0,
     span(-3, 4.5), span(0, 3)},
    {"revolved_spline_part", [] { return revolved(openSpline()); }, 0, {}, span(0.4, 2.2)},
    {"revolved_skew_line",
     [] {
       // The line passes the axis at a distance of 1 and climbs, so it sweeps a hyperboloid: at
       // height 1 its radius is the root of 2.
       return revolved(lineThrough({1, 0, 0}, {0, 1, 1}));
     },
     0,
     {},
     span(-2, 3)},
    {"revolved_across_axis",
     [] {
       // The first leg runs from x = -3 to x = 1 and meets the axis after three quarters, so the
       // surface has a pole in its inside. The corner at x = 1 adds a crease.
       return revolved(new polyline({-3, 0, 1}, {1, 0, 2}, {5, 0, 1.1}, 3));
     },
     0,
     {},
     span(0.1, 0.7)},
    {"b_spline", hillyPatch},
    {"b_spline_periodic", tubePatch},
    {"trimmed_across_seam", [] { return trimmed(cylinder(), 300, 60, 0, 5); }},
    {"trimmed_one_reversed", [] { return trimmed(sphere(), 40, 250, -30, 60, false); }, kAgainst},
    {"trimmed_both_reversed", [] { return trimmed(hillyPatch(), 1.7, 0.2, 0.9, 0.1); }},
    {"trimmed_spline_across_seam", [] { return trimmed(tubePatch(), 7, 4.5, 2.2, 3); }},
    {"trimmed_spline_across_v_seam",
     [] { return trimmed(remapped(conePatch(5, 3), false, true), 5, 5.3, 3, 1); }, kNeedsWeights},
    {"trimmed_twice",
     [] { return trimmed(createTorus(slantedPlacement(), 8, 3, false, false), 20, 110, 205, 65); },
     kAgainst},
    {"trimmed_leaning_tube",
     [] {
       // The circle lies in a slanted plane and is swept along (0.3, 0, 2), so the tube is not a
       // right cylinder. The outer trim lies within the inner one in both directions.
       return trimmed(trimmed(extruded(new circle(slantedPlacement(), 7)), 10, 300, 0, 5), 20, 200,
                      1, 4);
     }},
    {"offset_spline", [] { return offset(hillyPatch(), 1.5); }, kApproximate},
    {"offset_sphere", [] { return offset(sphere(), -3); }, kApproximate},
    {"offset_cone", [] { return offset(cone(0.5), 2); }, kApproximate, {}, span(0, 9)},
    {"offset_of_flipped", [] { return offset(flipped(torus()), 1); }, kApproximate | kAgainst},
    {"offset_of_mirrored", [] { return offset(scaled(cylinder(), 1, 2, -1), 1); }, kApproximate,
     span(300, 400), span(0, 4)},
    {"offset_trimmed_across_seam", [] { return trimmed(offset(tubePatch(), 2), 7, 4.5, 2, 3); },
     kApproximate},
    {"replica_enlarged", [] { return scaled(sphere(), 30, 10, 20); }},
    {"replica_mirrored", [] { return scaled(hillyPatch(), 1, -1, 1); }},
    {"in_radians", [] { return reparameteriseToRadians(torus()); }},
    {"remapped_reversed", [] { return remapped(hillyPatch(), true, false); }, kAgainst},
    {"remapped_transposed_flipped", [] { return flipped(remapped(cylinder(), true, true)); }, 0,
     span(2, 6)},
    {"curve_bounded", [] { return new curve_bounded_surface(sphere(), {}); }, kNoPatch},
    {"inner_spindle_trimmed_twice",
     [] { return trimmed(trimmed(torus(12), 20, 250, 140, 220), 10, 90, 5, 60); }, kAgainst},
    {"ruled_arcs", [] { return ruled(arc(5, 0, 0, 170), arc(8, 4, 20, 190), kByParameter); }},
    {"ruled_arc_and_line",
     [] {
       return ruled(arc(20, 0, 0, 90), new polyline({0, 30, 9}, {12, -9, 4}, 3), kByParameter, 1);
     },
     kApproximate},
    {"ruled_by_length",
     [] {
       // The spline and the line run at different speeds, so matching by length shifts the points
       // along the rails; the patch may follow that less evenly, hence kUnevenV.
       return ruled(openSpline(), new polyline({0, 0, 9}, {14, 1, 9}, 3),
                    ruled_surface::by_arc_length);
     },
     kApproximate | kUnevenV},
    {"offset_ruled_by_length",
     [] {
       // The offset takes over the uneven parameters of the ruled surface, and so needs the same
       // trait.
       return offset(ruled(openSpline(), new polyline({0, 0, 9}, {14, 1, 9}, 3),
                           ruled_surface::by_arc_length),
                     0.3);
     },
     kApproximate | kUnevenV},
    {"ruled_trimmed",
     [] {
       return trimmed(ruled(openSpline(), new polyline({0, 0, 9}, {14, 1, 9}, 3), kByParameter),
                      0.1, 0.8, 0.3, 0.6);
     },
     kApproximate},
    {"ruled_flat_trimmed",
     [] {
       // Both rails lie in the plane z = 0. The middle ruling joins (14.1, 14.1) on the arc to
       // (20, 20) on the line.
       return trimmed(
           ruled(arc(20, 0, 0, 90), new polyline({40, 0, 0}, {0, 40, 0}, 3), kByParameter), 0.2,
           0.8, 0, 1);
     },
     kApproximate},
    {"ruled_flat_trimmed_to_all_and_again",
     [] {
       const Surface flat =
           ruled(arc(20, 0, 0, 90), new polyline({40, 0, 0}, {0, 40, 0}, 3), kByParameter);
       // The inner trim keeps the whole surface, so the outer one has to give the same part as in
       // the case before.
       return trimmed(trimmed(flat, 0, 1, 0, 1), 0.2, 0.8, 0, 1);
     },
     kApproximate},
    {"ruled_to_point",
     [] {
       // The rulings meet in the point at v = 1; the samples stop at 0.977, short of that pole.
       return new ruled_surface(Curve(new circle(slantedPlacement(), 3)),
                                kr::Reference<point>(new cartesian_point(5, 0, 9)), kByParameter, 0,
                                0);
     }},
    {"blend_bound",
     [] {
       return new blend_bound_surface(sphere(), arc(25, 3, 0, 80), new positive_length_measure(1));
     },
     kNoPatch},
    {"blend", blendAroundPost, kApproximate},
    {"blend_part_on_ramp", blendOnRamp, kApproximate, span(-100, 150), span(0.2, 0.9)},
    {"blend_to_curve",
     [] {
       // The circle at height 3 is nearer the axis than the spine by the root of 3 and 1 higher,
       // so it is 2 away from it, just as the plane is.
       return new blended_edge_surface(Curve(new circle(uprightAt(0, 0, 3), 10 - std::sqrt(3.0))),
                                       Surface(new plane(uprightAt(0, 0, 0))), arc(10, 2, 0, 100),
                                       new positive_length_measure(2));
     },
     kApproximate},
};

// The fixture for the table. googletest builds it anew for each test and case, so a turned
// orientation or a filled cache doesn't reach the next one.
class EverySurface : public testing::TestWithParam<Case> {
 protected:
  bool has(trait wanted) const { return GetParam().traits & wanted; }
  static double at(const parametric_domain& range, double share) {
    return range.min() + share * range.size();
  }

  // Away from knots and poles.
  template <class Visit>
  void forSamples(Visit visit) const {
    // Uneven shares, so that the 24 points miss places such as the middle or a quarter, where
    // symmetry could hide an error. The margins to the ends also leave room for the steps of the
    // differences.
    for (double s : {0.013, 0.171, 0.337, 0.583, 0.769, 0.991})
      for (double t : {0.021, 0.283, 0.619, 0.977}) visit(at(m_u, s), at(m_v, t));
  }

  // By distance, since arcs keep their shape but not their speed; then the parameters, roughly.
  void expectCovers(const b_spline_surface& patch, double tolerance) const {
    // The patch must have the range that was asked for, not just the right shape.
    for (const auto& [own, wanted] :
         {std::pair(patch.uDomain(), m_u), std::pair(patch.vDomain(), m_v)}) {
      EXPECT_NEAR(own.min(), wanted.min(), 1e-9);
      EXPECT_NEAR(own.max(), wanted.max(), 1e-9);
    }
    const auto onPatch = [&](double u, double v) {
      // Mirrors u within its range: with 20 to 250, a u of 20 is looked up at 250.
      return patch.evalPoint(has(kUReversed) ? m_u.min() + m_u.max() - u : u, v);
    };
    // Compares corners at equal parameters, which a patch that runs the wrong way fails even if
    // its shape is right.
    for (double u : {m_u.min(), m_u.max()})
      for (double v : {m_v.min(), m_v.max()})
        EXPECT_LE(distance(onPatch(u, v), m_surface->evalPoint(u, v)), tolerance);
    double farthest = 0, drift = 0;
    for (int i = 0; i <= 22; ++i)
      for (int j = 0; j <= 6; ++j) {
        // The power moves the inner rows off equal shares, 0.5 to 0.467, and keeps both ends.
        const double u = at(m_u, i / 22.0), v = at(m_v, std::pow(j / 6.0, 1.1));
        const Point p = m_surface->evalPoint(u, v);
        double s, t;
        // From the surface to the patch first: this finds parts that the patch leaves out.
        ASSERT_TRUE(patch.project(p, s, t));
        farthest = std::max(farthest, distance(p, patch.evalPoint(s, t)));
        // Then from the patch back to the surface: this finds parts of the patch that stray from
        // it or reach beyond it.
        const Point q = onPatch(u, v);
        ASSERT_TRUE(project_at_right_angles(*m_surface, q, s, t));
        farthest = std::max(farthest, distance(q, m_surface->evalPoint(s, t)));
        // The distance at equal parameters, which may be far larger than the tolerance when the
        // speeds differ.
        drift = std::max(drift, distance(p, q));
      }
    EXPECT_LE(farthest, tolerance);
    // Scaled by the size of the patch: with a diagonal of 100 the drift may be 3, or 10 for an
    // uneven v.
    EXPECT_LE(drift, (has(kUnevenV) ? 0.1 : 0.03) * box_diagonal(patch.getSurface()));
  }

  // Hands back the fitter it was given, so that a call can follow directly.
  surface_fitter& prepared(surface_fitter& fitter) const {
    fitter.setUDomain(m_u);
    fitter.setVDomain(m_v);
    return fitter;
  }

  // The ranges below may ask this surface for its domains, so it must be declared, and thereby
  // made, before them.
  const Surface m_surface = GetParam().make();
  // A range left out of the case is not bounded, and the surface's own takes its place.
  const parametric_domain m_u = GetParam().u.isBounded() ? GetParam().u : m_surface->uDomain();
  const parametric_domain m_v = GetParam().v.isBounded() ? GetParam().v : m_surface->vDomain();
};

TEST_P(EverySurface, DerivativesAgreeWithDifferences) {
  struct Values {
    Values(const surface& of, double u, double v) { of.eval(u, v, p, su, sv); }
    Point p;
    Vector su, sv;
  };
  // Steps in proportion to the range, as a parameter may span 360 degrees or less than 1.
  const double du = 1e-5 * m_u.size(), dv = 1e-5 * m_v.size();
  forSamples([&](double u, double v) {
    Point p;
    Vector su, sv, suu, suv, svv;
    m_surface->eval(u, v, p, su, sv, suu, suv, svv);
    const Values here(*m_surface, u, v), east(*m_surface, u + du, v), west(*m_surface, u - du, v),
        north(*m_surface, u, v + dv), south(*m_surface, u, v - dv);
    // Compared as changes over the whole range.
    const double w = m_u.size(), h = m_v.size(), size = su.length() * w + sv.length() * h;
    // The overloads must agree with each other almost to rounding, as they describe the same
    // surface.
    EXPECT_LT(distance(p, here.p) + distance(p, m_surface->evalPoint(u, v)), 1e-12 * size);
    EXPECT_LT((su - here.su).length() * w + (sv - here.sv).length() * h, 1e-12 * size);
    // Central differences have an error of about the square of the step, 1e-10 of the range, so
    // 1e-6 leaves ample room.
    EXPECT_LT((su - (east.p - west.p) / (2 * du)).length() * w, 1e-6 * size);
    EXPECT_LT((sv - (north.p - south.p) / (2 * dv)).length() * h, 1e-6 * size);
    // Wider than for the first derivatives, because some classes get the second ones by
    // differences themselves. The factor w * w turns them into a change over the range.
    EXPECT_LT((suu - (east.su - west.su) / (2 * du)).length() * w * w, 1e-3 * size);
    EXPECT_LT((suv - (north.su - south.su) / (2 * dv)).length() * w * h, 1e-3 * size);
    EXPECT_LT((svv - (north.sv - south.sv) / (2 * dv)).length() * h * h, 1e-3 * size);
  });
}

TEST_P(EverySurface, TheOrientationTurnsTheNormalAndNothingElse) {
  // Two passes: the first with the orientation as made, the second after it has been turned.
  for (double side : {1, -1}) {
    forSamples([&](double u, double v) {
      Point p, same;
      Vector su, sv;
      Normal n;
      m_surface->eval(u, v, p, su, sv);
      m_surface->eval(u, v, same, n);
      EXPECT_LT(distance(p, same), 1e-11);
      // The product of two normals is the cosine between them, so 1 means the same direction and
      // -1 the opposite one.
      EXPECT_NEAR(n * Normal(cross(su, sv)), has(kAgainst) ? -side : side, 1e-9);
    });
    const Point before = m_surface->evalPoint(at(m_u, 0.3), at(m_v, 0.3));
    // Turned rather than set, since flipped cases start with false.
    m_surface->setOrientation(!m_surface->getOrientation());
    // Compared exactly: the orientation must not enter the point even as rounding.
    EXPECT_EQ(m_surface->evalPoint(at(m_u, 0.3), at(m_v, 0.3)), before);
  }
}

TEST_P(EverySurface, ProjectingAPointGivesItBack) {
  const auto projector = createSurfacePointProjector(m_surface.get());
  forSamples([&](double u, double v) {
    const Point p = m_surface->evalPoint(u, v);
    double s, t;
    ASSERT_TRUE(m_surface->project(p, s, t));
    // By distance and not by parameters, since on a seam or a self-intersection others may name
    // the same point.
    EXPECT_LT(distance(m_surface->evalPoint(s, t), p), 1e-7) << u << " " << v;
    // With u and v as the place to start from, the projector must come back to these very
    // parameters.
    ASSERT_TRUE(projector->project(p, s, t, u, v));
    EXPECT_NEAR(s, u, 1e-6 * m_u.size());
    EXPECT_NEAR(t, v, 1e-6 * m_v.size());

    // A point beside it must not end much farther away than it was put. Cones and replicas don't
    // measure at right angles.
    const Point beside = p + m_surface->evalNormal(u, v) * 0.01;
    ASSERT_TRUE(m_surface->project(beside, s, t));
    EXPECT_LT(distance(m_surface->evalPoint(s, t), beside), 0.02) << u << " " << v;
  });
}

TEST_P(EverySurface, ThePatchHoldsTheToleranceAndLeavesTheSurfaceAlone) {
  constexpr double kTolerance = 0.002;
  // Evaluates and projects once before the listing is taken, or caches filled by the fitting would
  // look like changes.
  m_surface->evalPoint(m_u.mid(), m_v.mid());  // the listing shows caches
  m_surface->evalNormal(m_u.mid(), m_v.mid());
  double s, t;
  m_surface->project(Point(1, 2, 3), s, t);
  const std::string before = listingOf(*m_surface);
  // Records messages from here on; fitting must send none.
  ChangeLog changes(*m_surface);
  enum { kPlain, kNoWeights, kRaised, kByArcLength };
  // The same surface is fitted four times, so a setting must leave nothing behind for the next.
  for (int setting : {kPlain, kNoWeights, kRaised, kByArcLength}) {
    SCOPED_TRACE(setting);
    const auto table = tableWithTolerance(kTolerance);
    table->setAllowRationalSurfaces(setting != kNoWeights);
    table->setArcLengthParam(setting == kByArcLength);
    surface_fitter fitter(table.get());
    if (setting == kRaised) fitter.setUDegree(5), fitter.setVDegree(4);
    const bool possible = !has(kNoPatch) && !(setting == kNoWeights && has(kNeedsWeights));
    // A refusal is tested like a success: the result must be false where a trait says so.
    ASSERT_EQ(prepared(fitter).fitSurface(m_surface.get()), possible);
    // The count is compared with a bool: one patch if there can be one, otherwise none.
    ASSERT_EQ(fitter.getNumSurfaces(), possible);
    if (!possible) continue;

    const b_spline_surface& patch = *fitter.getSurface(0);
    if (setting == kPlain) {
      // Asked only in the plain setting, because without weights a spline can't follow a circle
      // exactly.
      EXPECT_EQ(fitter.isExact(), !has(kApproximate));
    }
    if (setting == kNoWeights) {
      EXPECT_FALSE(patch.isRational());
    }
    if (setting == kRaised) {
      EXPECT_EQ(std::pair(patch.getUDegree(), patch.getVDegree()), std::pair(5, 4));
    }
    // A closed surface must give a closed patch for a full turn and an open one for a part of it.
    if (m_surface->isUDomainClosed()) {
      EXPECT_EQ(patch.isUClosed(), m_u.isClosed());
    }
    if (m_surface->isVDomainClosed()) {
      EXPECT_EQ(patch.isVClosed(), m_v.isClosed());
    }
    // An exact patch is held to 1e-7, far below the 0.002 that an approximate one may use.
    expectCovers(patch, fitter.isExact() ? 1e-7 : kTolerance);
  }
  EXPECT_EQ(changes.take(), "");
  EXPECT_EQ(listingOf(*m_surface), before);
}

TEST_P(EverySurface, AnEdgeIsTakenOntoThePatch) {
  constexpr double kTolerance = 0.01;
  // The patch and the edge get a tenth of the tolerance, so their errors leave most of it to the
  // projection.
  const auto table = tableWithTolerance(kTolerance / 10);
  table->setTrimFit(kTolerance);
  // A straight line through the parameters, slanted so that both of them change along the edge.
  const Curve aslant = new pcurve(m_surface, new polyline({at(m_u, 0.05), at(m_v, 0.4), 0},
                                                          {at(m_u, 0.35), at(m_v, 0.6), 0}, 2));
  curve_fitter ofEdge(table.get());
  // The edge becomes a spline in space, which no longer knows the parameters it came from.
  ASSERT_TRUE(ofEdge.fitCurve(aslant.get()));
  const auto edge = ofEdge.getSingleCurve();
  const auto projector = createSurfaceCurveProjector(m_surface.get(), surface_fitter(table.get()));
  projector->preProject(edge.get());
  bool missed;
  const auto uv = projector->project(edge.get(), nullptr, nullptr, false, missed);
  // Without a patch there is nothing to take the edge onto, so the projection must fail just
  // there.
  ASSERT_EQ(uv && !missed, !has(kNoPatch));
  // The step is a sixteenth, which is exact in binary, so the loop ends with t = 1 itself. Without
  // a result it is skipped.
  for (double t = 0; uv && t <= 1; t += 0.0625) {
    const Point there = uv->evalPoint(t);
    // Measured on the projector's own surface, since the parameters belong to that one.
    EXPECT_LT(distance(projector->getSurface()->evalPoint(there.x, there.y), edge->evalPoint(t)),
              kTolerance);
  }
}

TEST_P(EverySurface, RangesWithoutEndsGiveNoPatch) {
  const auto table = tableWithTolerance(0.1);
  surface_fitter fitter(table.get());
  // With no range set the surface's own counts, which will do only if it is bounded in both
  // directions.
  EXPECT_EQ(fitter.fitSurface(m_surface.get()), m_surface->isBounded() && !has(kNoPatch));
  // Surfaces that are always fitted whole don't look at the ranges.
  const bool isWhole = dynamic_cast<bounded_surface*>(m_surface.get()) ||
                       std::string(GetParam().name) == "replica_mirrored";
  // In turn a range without an end, one that is no number, an empty one and one that runs
  // backwards.
  for (const parametric_domain& range : {span(0, HUGE_VAL), span(NAN, 1), span(1, 1), span(2, 1)}) {
    fitter.reset();
    // u and v are set properly first, then v is replaced, so that it alone can be the cause of a
    // refusal.
    prepared(fitter).setVDomain(range);
    EXPECT_EQ(fitter.fitSurface(m_surface.get()), isWhole && !has(kNoPatch)) << range.min();
  }
}

// Without a prefix the names are short, and the last argument adds the name of the case instead of
// its number.
INSTANTIATE_TEST_SUITE_P(, EverySurface, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

// ---- What single classes promise

TEST(Surfaces, ChangesOfPartsArriveAndAreFollowed) {
  // The placements below share this point, so moving it alone must move the surfaces that rest on
  // them.
  const kr::Reference centre = new cartesian_point(0, 0, 0);
  const kr::Reference position = new axis2_placement_3d(centre);
  const Curve ring = new circle(position, 3);
  const Surface flat = new plane(position);
  const Surface surfaces[] = {
      flat,
      new cylindrical_surface(position, 2),
      createSphere(position, 2),
      reparameteriseToRadians(new toroidal_surface(position, 5, 1, false, false)),
      new elliptical_conical_surface(position, new ellipse(uprightAt(0, 0, 0), 2, 1), 0, 1),
      extruded(ring),
      new surface_of_revolution(lineThrough({9, 0, 0}, {0, 0, 1}), new axis1_placement(centre)),
      ruled(ring, new circle(uprightAt(0, 0, 9), 3), ruled_surface::by_arc_length),
      scaled(offset(new curve_bounded_surface(flat, {}), 1), 1, 1, 1),
      new blend_bound_surface(flat, arc(5, 7, 0, 200), new positive_length_measure(1))};
  for (const Surface& watched : surfaces) {
    SCOPED_TRACE(&watched - surfaces);
    ChangeLog changes(*watched);
    Point before;
    for (double shift : {0.5, 1.0, 1.5}) {
      // Degrees get 80; radians, the range from 0 to 1 and unbounded domains, whose length is -1,
      // get 0.6.
      const double u = watched->getUParametricLength() > 7 ? 80 : 0.6;
      const Point p = watched->evalPoint(u, 0.3);
      // Each pass must give a point away from that of the pass before; a cache that missed the
      // move would repeat it.
      EXPECT_GT(distance(p, std::exchange(before, p)), 0.1);
      double s, t;
      // Projection must follow the move as well, with the caches that it may hold.
      ASSERT_TRUE(watched->project(p, s, t));
      EXPECT_LT(distance(watched->evalPoint(s, t), p), 1e-7);
      // Moved after the evaluation, so the next pass sees it. The last move only has to send a
      // message.
      centre->set(shift, 0, shift);
      EXPECT_NE(changes.take(), "");
    }
  }
}

TEST(Surfaces, PolesAreReported) {
  // The point comes first, so the pole is at v = 0 and the arc at v = 1.
  const Surface pointed = new ruled_surface(kr::Reference<point>(new cartesian_point(0, 0, 5)),
                                            arc(1, 0, 0, 90), kByParameter, 0, 0);
  // Where the tube meets the axis: 8 + 12 cos v = 0 gives about 131.8 degrees.
  const double pole = std::acos(-8.0 / 12) / kRadiansPerDegree;
  const struct {
    Surface of;
    double u, v;
    int bits;
  } cases[] = {{sphere(), 5, 90, 4},
               {sphere(), 5, -90, 8},
               {sphere(), 5, 89, 0},
               {cone(std::atan(1)), 5, -4, 4},
               {cone(0), 5, 0, 0},
               {torus(12, true), 0, pole, 4},
               {torus(12), 0, pole, 8},
               {torus(), 0, 0, 0},
               {ellipticalCone(2, 1, 0.5, -0.8), 2, 0, 2},
               {ellipticalCone(2, 1, 0.5, 0.8), -2, 0, 1},
               {createSphere(slantedPlacement(), 1), 0, 180, 4},
               {pointed, 0.5, 0, 4},
               {pointed, 0.5, 1, 0}};
  for (const auto& c : cases) EXPECT_EQ(c.of->isSingular(c.u, c.v, 1e-9), c.bits) << &c - cases;
  // The normal is the same along a ruling through the point, so at the pole it can be taken from
  // the rest of the ruling.
  EXPECT_EQ(pointed->evalNormal(0.3, 0), pointed->evalNormal(0.3, 0.5));
}

TEST(plane, MapsEdgesOfLowDegreeExactly) {
  const Surface flat = new plane(slantedPlacement());
  const auto table = tableWithTolerance(0.01);
  curve_fitter ofEdge(table.get());
  ASSERT_TRUE(ofEdge.fitCurve(
      Curve(new trimmed_curve(new circle(slantedPlacement(), 2), 0, 90, true)).get()));
  // A given start, 1e-9 away from the foot of the arc's first point, so the result shows whether
  // it was taken over.
  const double start[] = {2 + 1e-9, 0};
  bool missed = true;
  const auto uv = createSurfaceCurveProjector(flat.get(), surface_fitter(table.get()))
                      ->project(ofEdge.getCurve(0), start, nullptr, false, missed);
  ASSERT_TRUE(uv && !missed);
  // A plane maps space to parameters linearly, so the degree of the edge is kept and no new fit is
  // needed.
  EXPECT_EQ(uv->getDegree(), 3);
  // Far closer than the 1e-9 by which the start was moved: the curve begins at the given value
  // itself.
  EXPECT_NEAR(uv->evalPoint(0).x, start[0], 1e-14);
  // The curve in the plane keeps the parameter of the edge, so 33 names the same place on both.
  const Point there = uv->evalPoint(33);
  EXPECT_LT(distance(flat->evalPoint(there.x, there.y), ofEdge.getCurve(0)->evalPoint(33)), 1e-8);
}

TEST(conical_surface, APatchStopsAtTheApex) {
  const auto table = tableWithTolerance(0.01);
  surface_fitter fitter(table.get());
  // The radius 4 + v reaches 0 at -4, so the range from -6 is cut there.
  fitter.setVDomain(-6, 3);
  const Surface whole = cone(std::atan(1));
  ASSERT_TRUE(fitter.fitSurface(whole.get()));
  const b_spline_surface& patch = *fitter.getSurface(0);
  EXPECT_NEAR(patch.vDomain().min(), -4, 1e-12);
  EXPECT_LT(distance(patch.evalPoint(90, 1), whole->evalPoint(90, 1)), 1e-12);
  EXPECT_TRUE(patch.isSingular(0, -4, 1e-9));
  // A cone without an angle or without a height is refused with null.
  EXPECT_FALSE(createCone(slantedPlacement(), 1, 0, 5) ||
               createCone(slantedPlacement(), 1, 0.5, 0));
}

TEST(conical_surface, TakesTheAngleInTheUnitThatAContextBrings) {
  const kr::Reference context =
      new geometric_representation_context(new identifier("id"), new text("3D"), 3);
  context->getToleranceTable()->setPlaneAngleUnitToDegree();
  // The 45 is given before the unit is known; only the context makes it an angle in degrees.
  const kr::Reference inDegrees = new conical_surface(slantedPlacement(), 1, 45);
  // Four surfaces lie between the context and the cone, and each has to pass it on.
  const Surface wrapped =
      scaled(offset(remapped(trimmed(inDegrees, 0, 90, 0, 1), false, false), 1), 1, 1, 1);
  setGRIContext(wrapped.get(), context);
  // With radius 1 and a slope of 1 the apex is at -1.
  EXPECT_NEAR(inDegrees->getApexParameter(), -1, 1e-12);
}

TEST(elliptical_conical_surface, EndsAtItsApexUnderAnyParameters) {
  const Surface pointed = ellipticalCone(6, 2, 0.5, 0.8);
  double u, v;
  // The size falls to 0 at u = -1 / 0.5 = -2; a point asked for at -5 is the apex, and projects to
  // -2.
  ASSERT_TRUE(pointed->project(pointed->evalPoint(-5, 30), u, v));
  EXPECT_EQ(u, -2);
  const parametric_domain mapped = remapped(pointed, true, false)->uDomain();
  // Reversed, the end at the apex becomes the upper one, and the open side the lower. At 0.3 per
  // unit the apex lies 0.6 from the 5 that stands for 0.
  EXPECT_TRUE(mapped.hasUpperBound() && !mapped.hasLowerBound());
  EXPECT_DOUBLE_EQ(mapped.max(), 5.6);
}

TEST(surface_of_linear_extrusion, IsNotValidAlongItsCurve) {
  krString::CString message;
  // The line runs along twice the direction of the extrusion, (0.3, 0, 2), so the sweep has no
  // area.
  EXPECT_FALSE(extruded(lineThrough({}, {0.6, 0, 4}))->valid(&message));
  EXPECT_TRUE(std::string(message.asChar())
                  .starts_with("Invalid surface_of_linear_extrusion named: (unknown)\n"));
  EXPECT_TRUE(extruded(openSpline())->valid(&message));
  // The same string is used again: a valid surface must also clear the reason left by the call
  // before.
  EXPECT_EQ(message, "");
}

TEST(surface_of_revolution, ACurveOnTheAxisHasNoFoot) {
  double u = 1, v = 2;
  EXPECT_FALSE(revolved(lineThrough({}, {0, 0, 1}))->project({1, 0, 0}, u, v));
  // A failed projection leaves both parameters as they were.
  EXPECT_EQ(std::pair(u, v), std::pair(1.0, 2.0));
}

TEST(rectangular_trimmed_surface, APointOutsideGoesToTheNearerBound) {
  const Surface basis = cylinder(), part = trimmed(basis, 0, 120, 0, 5);
  double u, v;
  // 359.9 is 0.1 away from the start across the seam but 239.9 from the end, so u goes to 0; the 7
  // is cut to 5.
  ASSERT_TRUE(part->project(basis->evalPoint(359.9, 7), u, v));
  EXPECT_EQ(std::pair(u, v), std::pair(0.0, 5.0));
  // 200 is 80 past the end and 160 before the start, so u goes to 120.
  ASSERT_TRUE(part->project(basis->evalPoint(200, -1), u, v));
  EXPECT_EQ(std::pair(u, v), std::pair(120.0, 0.0));
}

TEST(offset_surface, HoldsItsFeetBeyondAFoldOfTheBasis) {
  const struct {
    const char* name;
    Surface basis;
    double by, tolerance;  // two sheets that meet in a cusp may be mistaken for each other there
    parametric_domain v = {};
  } cases[] = {
      {"cylinder", cylinder(), -20, 1e-9, span(-4, 9)},
      {"cone", cone(0.5), -20, 1e-9, span(0, 9)},
      {"sphere", sphere(), -30, 1e-9},
      {"torus", torus(), -5, 1e-9},
      {"wave", extruded(openSpline()), 20, 0.1, span(-1, 30)},
      {"hills", hillyPatch(), -30, 0.1},
  };
  // A fixed seed, so that a failure comes again in the next run.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share;
  for (const auto& c : cases) {
    const Surface wide = offset(c.basis, c.by);
    const parametric_domain u = wide->uDomain(), v = c.v.isBounded() ? c.v : wide->vDomain();
    for (int i = 0; i < 200; ++i) {
      const Point p =
          wide->evalPoint(u.min() + share(random) * u.size(), v.min() + share(random) * v.size());
      double s, t;
      ASSERT_TRUE(wide->project(p, s, t));
      // Compares points, as several feet may belong to one point where the sheets cross.
      EXPECT_LT(distance(wide->evalPoint(s, t), p), c.tolerance) << c.name;
    }
  }
}

TEST(offset_surface, HasDerivativesAtAPoleAndNoPatchAcrossACrease) {
  Point p;
  Vector su, sv;
  offset(sphere(), 3)->eval(30, 90, p, su, sv);
  // The sphere of radius 12 grows to 15: along a meridian the speed is 15 per radian, while su
  // vanishes at the pole.
  EXPECT_NEAR(sv.length(), 15 * kRadiansPerDegree, 1e-8);
  EXPECT_NEAR(su.length(), 0, 1e-8);
  const auto table = tableWithTolerance(0.01);
  surface_fitter fitter(table.get());
  fitter.setVDomain(0, 1);
  // At the corner (5, 0, 0) the normal jumps by a right angle, so the two offset sides don't join
  // to one continuous patch.
  EXPECT_FALSE(fitter.fitSurface(
      offset(extruded(new polyline({0, 0, 0}, {5, 0, 0}, {5, 5, 0}, 3)), 1).get()));
}

TEST(surface_replica, RefusesARing) {
  const kr::Reference move =
      new affine_transformation_operator_3d(krLinear::AffineMatrix::Identity);
  const kr::Reference inner = new surface_replica(sphere(), move),
                      outer = new surface_replica(inner, move);
  // The outer replica already rests on the inner one, so making it the parent of the inner one
  // would close a ring. Both the check and the replacement must refuse.
  EXPECT_FALSE(acyclic_surface_replica(inner.get(), outer.get()) ||
               inner->replaceParentSurface(outer));
  // After the refusal a harmless parent is still accepted.
  EXPECT_TRUE(inner->replaceParentSurface(cylinder()));
}

TEST(curve_bounded_surface, TheLastOuterBoundaryCounts) {
  const kr::Reference bounded = new curve_bounded_surface(
      sphere(), {new outer_boundary_curve({}, false), nullptr, new boundary_curve({}, false)});
  bounded->appendBoundary(new outer_boundary_curve({}, false));
  // The null was dropped, so the appended boundary has index 2. It counts rather than the one at
  // 0, which is an outer boundary too.
  EXPECT_EQ(bounded->getOuterBoundaryIndex(), 2);
  bounded->eraseBoundary(2);
  EXPECT_EQ(bounded->getOuterBoundaryIndex(), 0);
  bounded->replaceBoundaryCurve(0, new boundary_curve({}, false));
  // With the last outer boundary replaced by an ordinary one, the edge of the surface itself takes
  // that part.
  EXPECT_TRUE(bounded->getIsImplicitOuter());
}

TEST(ruled_surface, MatchesByLengthAndRefusesOddBases) {
  const kr::Reference strip = new ruled_surface(
      Curve(new polyline({0, 0, 0}, {1, 0, 0}, {10, 0, 0}, 3)),
      Curve(new polyline({0, 1, 0}, {10, 1, 0}, 3)), ruled_surface::by_arc_length, 0, 0);
  // Half of the length 10 is x = 5, although the middle vertex lies at x = 1.
  EXPECT_NEAR(strip->evalPoint(0.5, 0).x, 5, 1e-9);
  strip->replaceForm(kByParameter);
  // By parameter the halves of the range belong to the two legs, so 0.5 is the middle vertex. The
  // new form must drop what was kept for the lengths.
  EXPECT_NEAR(strip->evalPoint(0.5, 0).x, 1, 1e-9);

  const auto table = tableWithTolerance(0.01);
  surface_fitter fitter(table.get());
  // No curve at all, and a line without ends, which can't be matched from 0 to 1.
  for (const Curve& odd : {Curve(), Curve(lineThrough({}, {1, 0, 0}))}) {
    strip->replaceBasis1(odd);
    EXPECT_FALSE(strip->valid(nullptr) || fitter.fitSurface(strip.get()));
  }
  const kr::Reference<point> apex = new cartesian_point(0, 0, 1);
  // The second rail is still the endless line, so a point for the first one doesn't make the strip
  // valid.
  strip->replaceBasis0(apex);
  EXPECT_FALSE(strip->valid(nullptr));
  // Two points span a line at most, never a surface.
  strip->replaceBasis1(apex);
  EXPECT_FALSE(strip->valid(nullptr) || fitter.fitSurface(strip.get()));
}

TEST(blended_edge_surface, TouchesAConeAtRightAngles) {
  const Surface mound = new conical_surface(uprightAt(0, 0, 0), 10, -std::atan(1));
  // The cone has radius 10 - z. The centre at height 1 and 9 + the root of 2 from the axis is 1
  // away from it at right angles, and 1 above the floor.
  const Surface blend =
      new blended_edge_surface(Surface(new plane(uprightAt(0, 0, 0))), mound,
                               arc(9 + std::sqrt(2), 1, 0, 90), new positive_length_measure(1));
  const Point contact = blend->evalPoint(0, 1);
  // The contact lies on the cone itself, where x + z = 10 at y = 0.
  EXPECT_NEAR(contact.x + contact.z, 10, 1e-12);
}

TEST(blended_edge_surface, RunsOnPastTheEndOfASide) {
  // The floor ends at y = 0, while the spine goes on to y = -10, so half of the blend lies past
  // that end.
  const Surface floor = trimmed(new plane(uprightAt(0, 0, 0)), -20, 20, 0, 20);
  const Surface post = new cylindrical_surface(uprightAt(0, 0, 0), 8);
  const Surface blend =
      new blended_edge_surface(floor, post, arc(10, 2, 90, 270), new positive_length_measure(2));
  const auto table = tableWithTolerance(0.01);
  surface_fitter fitter(table.get());
  ASSERT_TRUE(fitter.fitSurface(blend.get()));
  // u counts from the start of the arc, so 180 is its end at 270 degrees. The contact goes on
  // straight below the spine, as if the floor had no end.
  EXPECT_LT(distance(fitter.getSurface(0)->evalPoint(180, 0), Point(0, -10, 0)), 0.2);

  fitter.setUDegree(2);
  EXPECT_FALSE(fitter.fitSurface(blend.get()));
  // Back to a degree that can be fitted, so that only the radius 0 can be the reason for the next
  // refusal.
  fitter.setUDegree(3);
  EXPECT_FALSE(fitter.fitSurface(Surface(new blended_edge_surface(floor, post, arc(8, 0, 0, 90),
                                                                  new positive_length_measure(0)))
                                     .get()));
}

}  // namespace

}  // namespace krModelDefn
