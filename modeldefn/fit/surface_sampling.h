#pragma once

#include "modeldefn/fit/curve_on_surface.h"

namespace krModelDefn {

// A polynomial surface on the evaluator's domains. If the settings give no spans, the knots are
// those that two curves in each direction need, halved while the tolerance is missed. A direction
// gets at most 120 spans. False, with the last attempt as result if there was one, unless the
// tolerance holds.
bool sample_and_fit_spline_surface_to_points(const surface_evaluator& source,
                                             const point_fitter_settings& settings,
                                             krNQ::nqCompactSurface& result);

}  // namespace krModelDefn
