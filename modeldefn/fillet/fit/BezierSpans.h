#pragma once

#include "modeldefn/fillet/fit/FitSections.h"

// Fits each span of a section spline by itself, so that spans only share their end sections. S is
// in Bezier form and has its knots on sections, from `first` to `last`.
//
// 0, or 1 when a span could not be solved; that span stays as it was.
int zs_msf_fit_bez_spans(const msf::FitSections& sections, int first, int last, nq_spline* S);
