#pragma once

#include <array>

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/Records.h"

// What an edge alignment decides before it builds anything.

namespace msf {

// How the sections lie at the start, along the fillet and at the end.
using AlignCodes = std::array<int, 3>;
enum : int { kAtStart = 0, kAlong = 1, kAtEnd = 2 };  // places in them
enum : int {
  kUnaligned = 0,     // as before; along the fillet: only its ends change
  kAlongEdges = 1,    // like the faces' edges; along the fillet: where the face changes
  kByChord = 2,       // towards the other contact; along the fillet: from one end's to the other's
  kCurvedAsEdges = 3  // as kAlongEdges, with their curvature
};
constexpr bool followsEdges(int code) { return code == kAlongEdges || code == kCurvedAsEdges; }

// Where an end that is not aligned reaches beyond a side, half of the old fillet is that side.
struct EndPatch {
  krNQ::OwnedSurface srf;
  int flip = 0;
};

struct AlignPlan {
  zs_msf_align_data data;
  AlignCodes codes = {};  // those in effect
  EndPatch patches[4];    // in the order of data.idx, behind the surfaces of their sides
  bool nothingToAlign = false;

  bool zs_msf_align_in_kept_range(double u) const {
    return data.align_flag && u > data.range_b[0] - NQ_tol_knot &&
           u < data.range_b[1] + NQ_tol_knot;
  }
};

// Plans the alignment from the source's two trim chains, which gain the curves of the patches.
AlignPlan zs_msf_eAlign_align_data(const zs_msf_header* source, const OwnedCurveList (&chains)[2],
                                   const AlignCodes& codes);

}  // namespace msf
