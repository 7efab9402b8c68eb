#include "modeldefn/curves/forms.h"

#include <initializer_list>

namespace krModelDefn {
namespace {

const char* nameOf(int member, std::initializer_list<const char*> names) {
  return member >= 1 && member <= int(names.size()) ? names.begin()[member - 1] : "<error>";
}

}  // namespace

const char* dump_b_spline_curve_form(b_spline_curve_form form) {
  return nameOf(form, {"PolylineForm", "CircularArc", "EllipticArc", "ParabolicArc",
                       "HyperbolicArc", "GeneralSpline", "UnspecifiedSplineForm"});
}

const char* dump_b_spline_surface_form(b_spline_surface_form form) {
  return nameOf(form,
                {"PlaneSurf", "CylindricalSurf", "ConicalSurf", "SphericalSurf", "ToroidalSurf",
                 "SurfOfRevolution", "RuledSurf", "GeneralisedCone", "QuadricSurf",
                 "SurfOfLinearExtrusion", "GeneralSurface", "UnspecifiedSurfaceForm"});
}

const char* dump_knot_type(knot_type type) {
  return nameOf(type, {"UniformKnots", "QuasiUniformKnots", "PiecewiseBezierKnots",
                       "NonUniformKnots", "UnspecifiedKnotType"});
}

const char* dump_transition_code(transition_code code) {
  return nameOf(
      code, {"Discontinuous", "Continuous", "ContSameGradient", "ContSameGradientSameCurvature"});
}

const char* dump_trimming_preference(trimming_preference preference) {
  return nameOf(preference, {"Cartesian", "Parameter", "UnspecifiedTrimmingPreference"});
}

}  // namespace krModelDefn
