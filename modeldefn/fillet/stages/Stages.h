#pragma once

#include <functional>

#include "modeldefn/fillet/records/Settings.h"

// The stages that follow the rails, the same for all kinds of fillet: sections, fit, direction
// check, extension. A stage whose result the header still has does nothing; one that fails frees
// its result. Entry points differ in their set-up and in the codes they give to failures.

namespace msf {

struct Extension {
  int mode = 0;            // 3: refit for Bezier spans
  int type = 0;            // 0 none, 1 as far as the sides go, 2 by `lengths`
  double lengths[2] = {};  // at the start and the end, in the rail's parameter
  // Of the header's `extended_ends`, those that can be extended; asked after the fit. Empty: all.
  std::function<int(const zs_msf_header*)> worthwhileEnds = {};
};
// Out to the header's clip range.
Extension extensionToClip(const zs_msf_header* header, int mode);

struct Stages {
  int sectionsFailed = -2, fitFailed = -3, extensionFailed = -4;
  int railsCross = -3;      // 0: the directions are not checked
  int atSpanLimit = 2;      // the result when missesTolerance
  int endsBefore = kNoEnd;  // the header's `extended_ends` before the set-up
  Extension extension = {};
};

// 0 when the header has sections, else `failure` or kAborted.
int buildSections(zs_msf_header* header, int failure, int n_init = 40, int max_depth = 10);

// Whether a fitted header misses its tolerance: for lack of spans, given the fit's warning, or by
// far, over a hole, or where a surface lies upside down. A fillet narrower than its tolerance
// always does: no shape would miss it.
bool missesTolerance(const zs_msf_header* header, bool warned);

// All stages. 1 built, 0 all was there already, kAborted, or one of the given codes.
int runStages(zs_msf_header* header, const Stages& stages);

}  // namespace msf
