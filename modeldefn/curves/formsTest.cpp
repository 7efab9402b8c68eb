#include <gtest/gtest.h>

#include "modeldefn/curves/forms.h"

namespace krModelDefn {
namespace {

TEST(forms, NamesEndWhereTheMembersEnd) {
  EXPECT_STREQ(dump_b_spline_curve_form(UnspecifiedSplineForm), "UnspecifiedSplineForm");
  EXPECT_STREQ(dump_b_spline_surface_form(UnspecifiedSurfaceForm), "UnspecifiedSurfaceForm");
  EXPECT_STREQ(dump_transition_code(Discontinuous), "Discontinuous");
  EXPECT_STREQ(dump_trimming_preference(Parameter), "Parameter");
  for (int none : {-1, 0, 6}) EXPECT_STREQ(dump_knot_type(knot_type(none)), "<error>");
}

}  // namespace
}  // namespace krModelDefn
