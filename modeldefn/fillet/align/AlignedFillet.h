#pragma once

#include "modeldefn/fillet/align/AlignData.h"

// One run of an edge alignment: a fillet on free rails, which are the trim curves of the old one.

// The header of such a fillet, before its rails are paired; the caller's also after a failure. The
// curves must lie end to end. 0, -1 for bad surfaces or curves, -10 aborted.
int zs_msf_init_eAlign(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                       nq_ob* const* srfs1, const int* flips1, int crvCount0, const int* idx0,
                       const nq_curve* const* crvs0, int crvCount1, const int* idx1,
                       const nq_curve* const* crvs1, double distTol, double angleTol,
                       const int* code, int xsectType, const double* centralK, int xsectMode,
                       int fitSplitMode, int fitSplitSide, double fitSplitDist, int fitPassMax,
                       int fitUMax, int uDegree, int joinMode, int bezSpans,
                       zs_msf_header** header);

namespace msf {

struct AlignRequest {
  AlignCodes codes = {};
  int u_degree = 3, join_mode = 1, bez_spans = 0;  // in place of the source's
  bool matchSides = false;                         // the fit's rows follow a side along its edge
  bool onePiece = false;
};

constexpr int kNothingToAlign = 3;

struct AlignedFillet {
  int result = 0;                  // as zs_msf_eAlign, or kNothingToAlign
  OwnedSurfaceList surfaces = {};  // with the results 0 and 2
  std::array<double, 6> max_dev = {};
};

// The source has fitted surfaces, and is as it was afterwards.
AlignedFillet zs_msf_eAlign_core(zs_msf_header* source, const AlignRequest& request);

}  // namespace msf
