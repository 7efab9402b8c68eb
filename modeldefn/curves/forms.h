#pragma once

// How B-splines are shaped, how their knots are spaced and how curves are joined and trimmed.
namespace krModelDefn {

enum b_spline_curve_form : int {
  PolylineForm = 1,
  CircularArc,
  EllipticArc,
  ParabolicArc,
  HyperbolicArc,
  GeneralSpline,
  UnspecifiedSplineForm,
};

enum b_spline_surface_form : int {
  PlaneSurf = 1,
  CylindricalSurf,
  ConicalSurf,
  SphericalSurf,
  ToroidalSurf,
  SurfOfRevolution,
  RuledSurf,
  GeneralisedCone,
  QuadricSurf,
  SurfOfLinearExtrusion,
  GeneralSurface,
  UnspecifiedSurfaceForm,
};

enum knot_type : int {
  UniformKnots = 1,
  QuasiUniformKnots,
  PiecewiseBezierKnots,
  NonUniformKnots,
  UnspecifiedKnotType,
};

// How a segment of a composite curve joins the next one.
enum transition_code : int {
  Discontinuous = 1,
  Continuous,
  ContSameGradient,
  ContSameGradientSameCurvature,
};

// Which description of a trim holds where both are given.
enum trimming_preference : int {
  Cartesian = 1,
  Parameter,
  UnspecifiedTrimmingPreference,
};

// The member's name, or "<error>" for a number that is none.
const char* dump_b_spline_curve_form(b_spline_curve_form form);
const char* dump_b_spline_surface_form(b_spline_surface_form form);
const char* dump_knot_type(knot_type type);
const char* dump_transition_code(transition_code code);
const char* dump_trimming_preference(trimming_preference preference);

}  // namespace krModelDefn
