#pragma once

#include "modeldefn/surfalign/rows/AlignSlider.h"

// For a slave whose edge 0 lies on the master, a surface or a face, already: brings row 1 into the
// master's tangent planes and, with depth 2, row 2 to its normal curvature times `kNFactor`. The
// edge row never moves.

namespace surfalign {

inline constexpr int kMostPulledColumns = 100;
inline constexpr int kThoroughRounds = 50;

}  // namespace surfalign

// The first and last column stay; so does all of a slave with fewer than four.
void zs_align_pull_CVs_to_masterSrf(nq_surface* slave, const nq_ob* master, int depth, int rounds,
                                    const zs_alignSlider* options);

// All columns move, each point only along the nearest normal of the options' `preAlignSrf`.
// 0 done; -1 and unchanged for missing input or more than kMostPulledColumns.
int zs_align_pull_CVs_along_srf_normals(nq_surface* slave, const nq_ob* master, int depth,
                                        int rounds, const zs_alignSlider* options);
