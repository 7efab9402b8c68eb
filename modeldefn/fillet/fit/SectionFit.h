#pragma once

#include <vector>

#include "modeldefn/fillet/fit/SideKnots.h"
#include "modeldefn/fillet/fit/SpanCheck.h"

// One section spline (SectionSpline.h) through a run of cross-sections.

namespace msf {

// Values of `start_sel` and `end_sel`: where an end's tangent is estimated from.
enum : int { kNoTangent = -1, kFromBefore = 0, kFromBehind = 1 };

constexpr int kBezierSpansUnrepaired = 99;  // a `bez_mode`: the joints stay as they are fitted

struct FitRequest {
  int first = 0, last = 0;  // sections
  int degree = 3;           // lowered when they are too few
  int start_sel = kNoTangent, end_sel = kNoTangent;
  int deriv_step = 1;                   // between the four sections of an estimate
  std::vector<double> tangents[2];      // at the ends, instead of estimates
  std::vector<double> previousTangent;  // the end tangent of the piece before, if any
  double dist_tol = 0, angle_tol = 0;   // the latter is compared with a sine
  double min_span_len = 0;              // a span whose contacts move less is not split
  double fair = 0;
  int spans = 1;              // to begin with
  std::vector<double> knots;  // their spans - 1 inner knots, rising; empty: equal spans
  int pass_max = 10;          // at least one is made; the last only solves
  int u_max = 0;              // the most spans; 0: as many as the sections allow
  bool piece_cap = false;     // the limit holds for each of the first spans apart
  int bez_mode = 0;           // not 0: knots of full multiplicity, on sections
  double g2_tol = 0.1;        // relative difference of curvature at the joints of Bezier spans
  int knot_mode = kOwnKnots;  // a side's knots take the place of those given here
  // This surface gives its knots likewise; its line v = iso_v is side 0 of two-point sections.
  const nq_surface* iso_srf = nullptr;
  double iso_v = 0;
};

struct FitResult {
  enum Status { kDone = 0, kBadInput = 1, kNoSpline = 2, kNotSolved = 4, kAborted = 7 };
  Status status = kDone;
  krNQ::OwnedSpline spline;  // null unless done
  // The deviations as of the last check.
  Deviation sides[2];
  std::vector<double> tangents[2];  // used at the ends; empty: none
  bool at_u_max = false;            // a span that failed could not be split for u_max
};

}  // namespace msf

// Corrects the inner parameters of `sections` on its way.
msf::FitResult zs_msf_fit_xses_bs(const zs_msf_header* header, msf::FitSections& sections,
                                  const msf::FitRequest& request);
